// Las modificaciones del contrato: adicionales, mayores metrados y deductivos, con su incidencia y su sustento.
import { clave } from "@marevia/shared/base/leer";
import { conImpuesto } from "@marevia/shared/texto/internacional";
import { useCallback, useMemo, useRef, useState } from "react";
import type { ApiGrilla, FilaGrilla, FilaParcial } from "../../grilla/tipos";
import { Boton } from "../../kit/Boton";
import { mostrarAviso } from "../../nucleo/avisos";
import { fechaCorta, formatoNumero, formatoPorcentaje, numeroOGuion, unirPuntos } from "../../nucleo/formato";
import { usePermisoEdicion, useTextoRegimen } from "../../nucleo/permisos";
import { exportarPdf, exportarXlsx, guardarEnTabla, invocarConAviso } from "../../nucleo/peticiones";
import { useVista } from "../../nucleo/vistas";
import { BloqueGrilla } from "../../tabla/BloqueGrilla";
import { PantallaTabla } from "../../tabla/PantallaTabla";
import { unica } from "../../textos/filas";
import { EditorSustento } from "../metrados/sustento/EditorSustento";
import { agregarPartida } from "./modificaciones/agregar";
import { columnasModificaciones } from "./modificaciones/columnas";
import {
  agruparDocumentos,
  type DatosModificaciones,
  esDocumento,
  filasDocumento,
  grupoDeFila,
  repartirDocumento,
} from "./modificaciones/documentos";
import "./modificaciones/modificaciones.css";

const NOTA =
  "Cada documento (resolución, solicitud) agrupa sus partidas: su fila lleva la fecha, el estado, el monto y el % acumulado; al editarlos ahí, cambian en todas sus partidas. Cada partida modifica la cantidad vigente de una partida del contrato: escriba la cantidad en positivo (el tipo da el signo) o llénela con su planilla de sustento, abajo. Para una partida nueva, créela primero en Contrato con origen Adicional y cantidad base 0.";

/**
 * Describes two kinds of row that share the grid: a document, with its date, state and accumulated
 * percentage, and one of its items, with its quantity.
 */
function contexto(fila: FilaGrilla): string {
  const { num, tipo, par, pdesc, cant, monto, doc, fecha, estado, _pac, _npl } = fila;
  const suMonto = `Monto (CD) ${numeroOGuion(monto)}`;
  if (esDocumento(fila)) {
    // The type check lets an accumulated 0 through, which a plain truth test would drop, and
    // leaves out a row where the figure is not a number.
    const acumulado = typeof _pac === "number" ? `${formatoPorcentaje(_pac)} acumulado` : "";
    // Only the first finding of the document is shown.
    const hallazgo = grupoDeFila(fila)?.incidencia?.est[0];
    return `${doc} — ${unirPuntos(fechaCorta(fecha), estado, suMonto, acumulado, hallazgo)}`;
  }
  // A missing _npl turns into NaN, which is not greater than 0, so the row simply does not mention
  // a sheet.
  return `${unirPuntos(num, tipo, par, pdesc)} — ${unirPuntos(
    `Cantidad ${numeroOGuion(cant)}`,
    suMonto,
    Number(_npl) > 0 ? "con planilla de sustento" : "",
  )}`;
}

/**
 * The success notice is built from the path in the reply, so it names where the file was really
 * saved.
 */
const exportarPrograma = (doc: string) =>
  invocarConAviso<{ ruta: string }>(
    "obra:exportarProgramaAdicional",
    { doc },
    ({ ruta }) => `Programa guardado: ${ruta}`,
  );

const Cifra = ({ rotulo, valor }: { rotulo: string; valor: unknown }) => (
  <span>
    {rotulo} <span className="num">{numeroOGuion(valor)}</span>
  </span>
);

/** De dónde sale la cantidad de la partida elegida. */
function Sustento({ hoja }: { hoja: DatosModificaciones["sustento"] }) {
  // The support sheet has its own permission, separate from the one for the modifications table.
  const editable = usePermisoEdicion("planilla_modif");
  // hoja is empty while no item is selected; the hint then takes the editor's place.
  return (
    <div className="bloque modif-planilla">
      {hoja ? (
        <EditorSustento hoja={hoja} editable={editable} />
      ) : (
        <p className="bloque-nota">
          Elija una partida de un documento para ver o llenar su planilla de sustento (mayor metrado,
          deductivo o adicional).
        </p>
      )}
    </div>
  );
}

/** Cuánto cambió el contrato con todo lo aprobado. */
function Incidencia({ incidencia, resumen }: Pick<DatosModificaciones, "incidencia" | "resumen">) {
  const { mc, sumPA, sumMM, sumPDV, pct, reducciones } = incidencia;
  // A null percentage means there is no figure to show, so it reads as a dash instead of 0 %.
  const enPct = (valor: number | null) => (valor === null ? "—" : `${formatoNumero(valor)} %`);
  return (
    <dl className="bloque modif-tira">
      <dt>{conImpuesto(`Incidencia (contrato original con IGV ${numeroOGuion(mc)}):`)}</dt>
      <dd>
        <Cifra rotulo="ΣPA" valor={sumPA} />
        <Cifra rotulo="ΣMM" valor={sumMM} />
        <Cifra rotulo="ΣPDV" valor={sumPDV} />
        <b className="num">{enPct(pct)}</b>
        <span>Reducciones {enPct(reducciones.pct)} (tope 25 %)</span>
      </dd>
      <dt>Resumen aprobado (CD):</dt>
      <dd>
        <Cifra rotulo="Adicionales y mayores metrados" valor={resumen.adicionales} />
        <Cifra rotulo="Deductivos" valor={resumen.deductivos} />
        <b>
          <Cifra rotulo="Neto" valor={resumen.neto} />
        </b>
      </dd>
    </dl>
  );
}

/** Los aprobados que todavía no están en la lista de abajo. */
function PorAnotar({ incidencia, docs }: Pick<DatosModificaciones, "incidencia" | "docs">) {
  const editable = usePermisoEdicion("modif_docs");
  // Codes are compared after clave on both sides; comparing them raw would offer again a document
  // whose code is merely written differently.
  const anotados = new Set(docs.map(({ cod }) => clave(cod)));
  // Only documents in the exact state "Aprobado" are offered, and each drops out once its code is
  // in docs.
  const faltan = incidencia.docs.filter(
    ({ doc, estado }) => estado === "Aprobado" && !anotados.has(clave(doc)),
  );
  // Returns after the hook has run, as React requires hooks to be called on every render.
  if (!editable) return null;
  // One button per document that is still to be noted. An empty date is saved as null, not as
  // empty text.
  return faltan.map(({ doc, tipo, fecha }) => (
    <Boton
      key={doc}
      chico
      title="Lo anota abajo con el documento, el tipo y la fecha que ya tiene"
      onClick={() =>
        guardarEnTabla(
          "modif_docs",
          [{ cod: doc, tipo, res_fecha: fecha || null }],
          "Anotar el documento de modificación",
        )
      }
    >
      Anotar {doc}
    </Boton>
  ));
}

/**
 * Ignores the rows handed over by the table and rebuilds them from the view's data, because the
 * document rows do not come as such in the response and are grouped from it.
 */
const alAgrupar = (_: readonly FilaGrilla[], datos: DatosModificaciones) => filasDocumento(datos);

/**
 * Selecting an item changes the view's parameters, and the response then brings that item's
 * support sheet for the block below. Edits go the other way: those made on a document row are
 * spread over its items before being saved. The toolbar works on the row selected at the moment of
 * the click.
 */
export function PantallaModificaciones() {
  const editable = usePermisoEdicion("modificaciones");
  const segunRegimen = useTextoRegimen();
  const norma = segunRegimen(
    "Directiva de la Contraloría; RLGCP 194",
    "Directiva de la Contraloría; RLCE 205 y 206",
  );
  // Starts with a space because it is glued to the end of the button titles. The empty third text
  // also serves as a condition in the documents heading, where it removes the word "Contraloría".
  const deContraloria = segunRegimen(" de la Contraloría", " de la Contraloría", "");
  // Keeps the same column array until the citation changes, instead of building one on every
  // render.
  const columnas = useMemo(() => columnasModificaciones(norma), [norma]);
  const grilla = useRef<ApiGrilla>(null);
  const [conPlanilla, verPlanilla] = useState(true);
  // Id of the selected item; undefined when nothing or a document row is selected.
  const [reg, elegir] = useState<string>();
  const params = reg ? { reg } : {};
  // PantallaTabla receives these same params. If the two differed, the toolbar and the table would
  // be working from different requests.
  const { datos } = useVista("modificaciones", params);
  // A document row has no sheet of its own, so selecting one clears the item and the block below
  // returns to its hint.
  const alSeleccionar = useCallback(
    (fila: FilaGrilla) => elegir(esDocumento(fila) ? undefined : fila.id),
    [],
  );

  // A function, not a value: the selection lives in the grid and must be read at the click, not at
  // the last render.
  const elegida = () => grilla.current?.filasSeleccionadas()[0];
  // Wraps an action that needs a document code and returns the click handler for it.
  const conDocumento = (hacer: (doc: string) => unknown) => () => {
    // Any selected row leads to its document, whether it is the document row or one of its items.
    // With no group from the selection, unica is tried on the grouped documents.
    const doc = (grupoDeFila(elegida()) ?? unica(datos && agruparDocumentos(datos)))?.doc;
    if (doc) return hacer(doc);
    mostrarAviso("aviso", "Seleccione un documento (o una de sus partidas).");
  };
  // Unlike conDocumento, this has no fallback when nothing is selected: the new item must go into
  // a document that the user pointed at.
  const agregar = () => {
    const fila = elegida();
    const grupo = grupoDeFila(fila);
    // The selected row is passed along with its group, so agregarPartida receives both. If the
    // data has not loaded, the notice below appears instead.
    if (datos && grupo) return agregarPartida(datos, grupo, fila);
    mostrarAviso("aviso", "Seleccione un documento o una de sus partidas.");
  };
  const guardar = (editadas: FilaParcial[], etiqueta: string) => {
    // Separates what was typed on document rows from what was typed on items, using the current
    // document rows to know which items each one covers. Saving the edits unsplit would send rows
    // that are groupings and not records of the table.
    const { filas, conDocumento: delDocumento } = repartirDocumento(
      editadas,
      datos ? filasDocumento(datos) : [],
    );
    // Once an edit touches a document row, the save is labelled as a document change; otherwise it
    // keeps the label given by the grid.
    return guardarEnTabla("modificaciones", filas, delDocumento ? "Documento de la modificación" : etiqueta);
  };

  // Below the table, docs and sustento are taken apart and the rest of the response is passed to
  // Incidencia. The Planilla button only hides the sheet: the selected item and its request stay
  // as they are.
  return (
    <PantallaTabla
      titulo="Modificaciones"
      vista="modificaciones"
      params={params}
      tabla="modificaciones"
      columnas={columnas}
      transformar={alAgrupar}
      claseFila={fila => (esDocumento(fila) ? "fila-doc" : undefined)}
      contexto={contexto}
      nota={NOTA}
      apiRef={grilla}
      onGuardar={guardar}
      onSeleccionar={alSeleccionar}
      acciones={
        <>
          {editable && (
            <>
              <Boton onClick={() => datos && agregarPartida(datos)}>Nuevo documento</Boton>
              <Boton onClick={agregar}>Agregar partida al documento</Boton>
            </>
          )}
          <Boton
            icono="pdf"
            title="Planilla de sustento del documento elegido (o de todos) con firmas"
            onClick={() => {
              // Does not use conDocumento because this export also works without a document: empty
              // parameters ask for the sheets of all of them.
              const doc = grupoDeFila(elegida())?.doc;
              return exportarPdf("sustento_modif", doc ? { doc } : {});
            }}
          >
            PDF de sustento
          </Boton>
          <Boton
            icono="pdf"
            title={`Expediente del adicional: hoja resumen con la incidencia y su tramo, presupuesto, deductivo vinculado, APU y acta, GG, fórmula, metrados y duración, cuadro del monto del contrato, programa y hoja de verificación${deContraloria}`}
            onClick={conDocumento(doc => exportarPdf("expediente_adicional", { doc }))}
          >
            Expediente del documento
          </Boton>
          <Boton
            icono="xlsx"
            title={`Hojas editables: resumen, presupuesto, gastos generales, APU, fórmula, metrados, duración y verificación${deContraloria}`}
            onClick={conDocumento(doc => exportarXlsx("expediente_adicional", { doc }))}
          >
            Expediente (Excel)
          </Boton>
          <Boton
            title="Cronograma de Gestión con las partidas del adicional, en MS Project XML"
            onClick={conDocumento(exportarPrograma)}
          >
            Programa (MS Project)
          </Boton>
          <Boton
            presionado={conPlanilla}
            title="Mostrar u ocultar la planilla de sustento de la partida elegida"
            onClick={() => verPlanilla(!conPlanilla)}
          >
            Planilla
          </Boton>
        </>
      }
      abajo={({ docs, sustento, ...resto }) => (
        <>
          {conPlanilla && <Sustento hoja={sustento} />}
          <Incidencia {...resto} />
          <BloqueGrilla
            titulo={`Documentos de modificación (resolución, ${deContraloria && "Contraloría, "}asientos, plazos y GG propio del adicional)`}
            extra={<PorAnotar incidencia={resto.incidencia} docs={docs} />}
            tabla="modif_docs"
            filas={docs}
            filaNueva
            vacio="Sin documentos registrados. Anote en la fila nueva el código del documento y su resolución."
          />
        </>
      )}
    />
  );
}
