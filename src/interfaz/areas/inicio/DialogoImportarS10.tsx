// Lo que se leyó de un presupuesto exportado de S10, para confirmarlo antes de importarlo.

import { mensajeDe } from "@marevia/shared/base/errores";
import { type ReactNode, useState } from "react";
import type { Respuestas } from "../../../respuestas";
import { Boton } from "../../kit/Boton";
import { Insignia } from "../../kit/Insignia";
import { Modal } from "../../kit/Modal";
import { mostrarAviso } from "../../nucleo/avisos";
import { navegarA } from "../../nucleo/estado";
import {
  fechaDmaOGuion,
  formatoMoneda,
  formatoNumero,
  formatoPorcentaje,
  textoConteo,
} from "../../nucleo/formato";
import { mostrarError } from "../../nucleo/peticiones";
import { invocar } from "../../nucleo/puente";
import "./importar-s10.css";

/**
 * The response may be null; this type is the case in which a book was actually read.
 */
export type PreviaAbierta = NonNullable<Respuestas["s10:previa"]>;
type PreviaS10 = PreviaAbierta["previa"];

export interface PropsImportarS10 {
  /** Null mientras la ventana está cerrada. */
  abierto: PreviaAbierta | null;
  /**
   * Decides the request that is sent, the options on view and whether the app moves to "partidas"
   * afterwards.
   */
  modo: "nueva" | "enObra";
  onCerrar: () => void;
}

/**
 * Limits the rows drawn in the sample table; the heading uses the same constant, so both agree.
 */
const MAX_MUESTRA = 25;
/**
 * Tolerance for comparing costs. The comparison is strict, so a difference of 0.009 matches and
 * one of 0.01 does not.
 */
const CENTIMO = 0.01;

/**
 * The token as key makes React mount a new window for each book opened, so the name, choices and
 * error of the previous one do not carry over. With null nothing is mounted and the state is
 * discarded.
 */
export const DialogoImportarS10 = ({ abierto, ...resto }: PropsImportarS10) =>
  abierto && <Ventana key={abierto.token} abierto={abierto} {...resto} />;

/**
 * Holds no state of its own: the tick shown is the one the parent passes, and bloqueada freezes it
 * while an import runs.
 */
interface PropsMarca {
  marcada: boolean;
  alCambiar: (marcada: boolean) => void;
  bloqueada: boolean;
  children: ReactNode;
}

const Marca = ({ marcada, alCambiar, bloqueada, children }: PropsMarca) => (
  <label className="marca-casilla">
    <input
      type="checkbox"
      checked={marcada}
      disabled={bloqueada}
      onChange={evento => alCambiar(evento.target.checked)}
    />
    {children}
  </label>
);

/**
 * The keys of opciones are the values sent with the request and their texts are just labels, so a
 * label can be reworded freely but a key cannot.
 */
interface PropsEleccion {
  id: string;
  pregunta: string;
  opciones: Readonly<Record<string, string>>;
  /**
   * An empty string selects the "Seleccione…" entry and means that nothing has been chosen yet.
   */
  elegida: string;
  alElegir: (opcion: string) => void;
  bloqueada: boolean;
}

/** Algo que el libro no resuelve: sin elegirlo no se importa. */
const Eleccion = ({ id, pregunta, opciones, elegida, alElegir, bloqueada }: PropsEleccion) => (
  <div className="s10-aviso">
    <label htmlFor={id}>{pregunta}</label>
    <select id={id} value={elegida} disabled={bloqueada} onChange={evento => alElegir(evento.target.value)}>
      <option value="">Seleccione…</option>
      {Object.entries(opciones).map(([valor, rotulo]) => (
        <option key={valor} value={valor}>
          {rotulo}
        </option>
      ))}
    </select>
  </div>
);

/**
 * The label doubles as the React key, so labels must not repeat within one list.
 */
const Pares = ({ pares }: { pares: readonly (readonly [rotulo: string, valor: ReactNode])[] }) => (
  <dl className="s10-pares">
    {pares.map(([rotulo, valor]) => (
      <div key={rotulo}>
        <dt>{rotulo}</dt>
        <dd>{valor}</dd>
      </div>
    ))}
  </dl>
);

/**
 * The counts are shown without decimals. The constant assertion keeps each row as a label and
 * number pair, so the map below receives n as a number.
 */
const Estructura = ({ conteo }: Pick<PreviaS10, "conteo">) => (
  <section>
    <h3>Estructura detectada</h3>
    <Pares
      pares={(
        [
          ["Títulos jerárquicos", conteo.titulos],
          ["Partidas", conteo.partidas],
          ["Insumos / recursos", conteo.recursos],
          ["Subpartidas (APU_Subpartidas)", conteo.subpartidas],
          ["Líneas de APU", conteo.lineasApu],
          ["Insumos con IU INEI", conteo.recursosConIu],
        ] as const
      ).map(([rotulo, n]) => [rotulo, formatoNumero(n, 0)])}
    />
  </section>
);

/** Lo que el libro no dice no cambia lo de la obra. */
const porcentajeOGuion = (tasa: number | null): string => (tasa === null ? "—" : formatoPorcentaje(tasa));

/**
 * Compares the direct cost stated in the book with the one calculated from its contents. The badge
 * has three outcomes: exact match, the amount of the difference, or a text saying that there is
 * nothing to compare with.
 */
function Verificacion({ totalesS10, totalesCalculados }: PreviaS10) {
  const { cd, diferenciaCd } = totalesCalculados;
  // The book may lack a direct cost. Checking for null keeps a stated cost of 0 comparable, which
  // a plain truth test would not.
  const comparable = totalesS10.cd !== null;
  // The absolute value makes the sign irrelevant: differences of 0.004 and -0.004 both match,
  // while -0.35 is shown as a difference with its sign.
  const cuadra = comparable && Math.abs(diferenciaCd) < CENTIMO;
  const diferencia = comparable ? `Dif. ${formatoMoneda(diferenciaCd)}` : "Sin costo con que comparar";
  return (
    <section>
      <h3>
        Verificación aritmética (Tipo S10){" "}
        <Insignia
          texto={cuadra ? `Cuadre exacto ${formatoMoneda(0)}` : diferencia}
          clase={cuadra ? "est-ok" : "est-rev"}
        />
      </h3>
      <Pares
        pares={[
          ["Costo directo S10", comparable ? formatoMoneda(totalesS10.cd) : "—"],
          ["Costo directo calculado", <b key="cd">{formatoMoneda(cd)}</b>],
          [
            "Gastos generales / Utilidad",
            `${porcentajeOGuion(totalesS10.ggPct)} · ${porcentajeOGuion(totalesS10.utPct)}`,
          ],
          ["IGV", porcentajeOGuion(totalesS10.igvPct)],
          ["Presupuesto total S10", formatoMoneda(totalesS10.total)],
        ]}
      />
    </section>
  );
}

/**
 * actual describes what the obra holds now and llega is the calculated direct cost of the book. A
 * null cd means that the current cost is not known.
 */
interface PropsCambio {
  actual: NonNullable<PreviaAbierta["presupuestoDeObra"]>;
  llega: number;
  reemplazar: boolean;
}
function Cambio({ actual: { partidas, metrados, cd }, llega, reemplazar }: PropsCambio) {
  // Left out entirely when there are no metrados rows, so the sentence reads on without a zero.
  const planilla = metrados > 0 ? ` y ${textoConteo(metrados, "fila de metrados", "filas de metrados")}` : "";
  // Replacing leaves just the incoming cost; adding needs the current one. With 1000 now and 250
  // arriving, the result is 250 when replacing and 1250 when adding. If the current cost is null
  // the sum is unknown and its sentence is omitted, but replacing still gives a figure.
  const quedara = reemplazar ? llega : cd === null ? null : cd + llega;
  return (
    <p className="bloque-nota">
      Hoy la obra tiene {textoConteo(partidas, "partida", "partidas")}
      {planilla}, con un costo directo {cd === null ? "por revisar" : `de ${formatoMoneda(cd)}`}.{" "}
      {quedara !== null && (
        <>
          Después de importar será de <b>{formatoMoneda(quedara)}</b>.
        </>
      )}
    </p>
  );
}

/**
 * Two different counts meet here: partidas is the sample and total is the number in the whole
 * book. A sample of 40 from 300 reads "25 de 300"; a sample of 8 reads "8 de 300". The row key
 * joins item and code, so that pair has to be unique within the sample.
 */
const Muestra = ({ partidas, total }: { partidas: PreviaS10["muestraPartidas"]; total: number }) => (
  <details open>
    <summary>
      Vista previa de partidas ({Math.min(MAX_MUESTRA, partidas.length)} de {formatoNumero(total, 0)})
    </summary>
    <div className="s10-muestra">
      <table className="tabla">
        <thead>
          <tr>
            <th>Ítem</th>
            <th>Descripción</th>
            <th>Und.</th>
            {["Metrado", "PU S10", "PU Calc.", "Parcial"].map(rotulo => (
              <th key={rotulo} className="num">
                {rotulo}
              </th>
            ))}
          </tr>
        </thead>
        <tbody>
          {partidas.slice(0, MAX_MUESTRA).map(({ cod, item, desc, und, metrado, puS10, puCalc, parcial }) => (
            <tr key={`${item} ${cod}`}>
              <td className="justa fija">{item}</td>
              <td>{desc}</td>
              <td>{und}</td>
              <td className="num">{formatoNumero(metrado)}</td>
              <td className="num">{formatoNumero(puS10)}</td>
              <td className="num">{formatoNumero(puCalc)}</td>
              <td className="num">{formatoNumero(parcial)}</td>
            </tr>
          ))}
        </tbody>
      </table>
    </div>
  </details>
);

/**
 * Holds the choices made before importing and sends them in one request. previa is only read:
 * changing an option alters what will be sent and the estimated cost, not the figures read from
 * the book. Questions appear only when they apply, and the import button waits for their answers.
 */
function Ventana({ abierto, modo, onCerrar }: PropsImportarS10 & { abierto: PreviaAbierta }) {
  const { token, previa, gastosDeObra, presupuestoDeObra, subpresupuestoNuevo } = abierto;
  const { encabezado, esquemaAmbiguo, avisos, conteo } = previa;
  const esNueva = modo === "nueva";
  // Starts with the name found in the book and is the user's from then on; a missing name becomes
  // empty text so that the input stays controlled.
  const [nombre, fijarNombre] = useState(encabezado.nombre ?? "");
  // Sent with both kinds of import. An answer is demanded only when the book's codes admit more
  // than one reading.
  const [esquema, fijarEsquema] = useState("");
  // This and the next two start ticked and are sent only when importing into an existing obra; a
  // new one ignores them.
  const [reemplazar, fijarReemplazar] = useState(true);
  // Its box is shown only when not replacing and when the book brings a proposed subpresupuesto,
  // but the value is included in the request either way.
  const [aparte, fijarAparte] = useState(true);
  const [conPie, fijarConPie] = useState(true);
  const [gastos, fijarGastos] = useState("");
  // The one checkbox offered in both modes, and the only one that starts unticked.
  const [enBiblioteca, fijarEnBiblioteca] = useState(false);
  const [ocupado, fijarOcupado] = useState(false);
  const [error, fijarError] = useState("");

  const { ggPct } = previa.totalesS10;
  // Asks only when there is a real conflict: an existing obra, its percentages about to be
  // applied, a rate in the book and detailed expenses in the obra. The null checks let a rate of 0
  // count as a rate, so 0 against detailed expenses still asks.
  const preguntarGastos = !esNueva && conPie && ggPct !== null && gastosDeObra !== null;
  // Worked out on each render, so unticking the percentages box withdraws the expenses question
  // and frees the button at once. A missing name is not part of it; that is reported on clicking.
  const falta = (esquemaAmbiguo && !esquema) || (preguntarGastos && !gastos);

  // Both requests resolve to the same shape, a message or null, so the caller handles them alike.
  const pedir = (): Promise<{ mensaje: string } | null> => {
    const comunes = { token, esquema, guardarEnBiblioteca: enBiblioteca };
    return esNueva
      ? invocar("s10:importarNueva", { ...comunes, nombre: nombre.trim() })
      : invocar("s10:importarEnObra", { ...comunes, reemplazar, aparte, actualizarProyecto: conPie, gastos });
  };

  // The window closes only on a result. A null reply or a failure leaves it open with every choice
  // in place, ready for another try.
  const importar = async () => {
    // Trimmed before checking, so a name made of spaces is refused; the request sends the trimmed
    // form too.
    if (esNueva && !nombre.trim()) {
      fijarError("Escriba el nombre de la obra antes de importar.");
      return;
    }
    // Set before the wait so that the buttons and fields are disabled for as long as the request
    // lasts.
    fijarOcupado(true);
    // Removes the message of an earlier attempt, which would otherwise stay beside the one in
    // progress.
    fijarError("");
    try {
      const hecho = await pedir();
      // Null is neither success nor error: no notice is given and the window stays as it was.
      if (hecho) {
        mostrarAviso("ok", hecho.mensaje);
        onCerrar();
        // Goes after closing, and only for a new obra; an import into the current one leaves the
        // user on the same screen.
        if (esNueva) navegarA("partidas");
      }
    } catch (fallo) {
      // The failure is shown twice on purpose of place: the text stays inside the window beside
      // the buttons, and mostrarError also handles it outside.
      fijarError(mensajeDe(fallo));
      mostrarError(fallo);
    } finally {
      // Runs after success, null and failure alike; without it a failed import would leave the
      // window locked, since closing is refused while busy.
      fijarOcupado(false);
    }
  };

  // Serves both the Cancel button and the window's own close action, so neither route can dismiss
  // the window while an import is running.
  const cancelar = () => {
    if (!ocupado) onCerrar();
  };

  return (
    <Modal
      className="importar-s10"
      nombre="Importar presupuesto S10"
      titulo={
        <>
          Importar presupuesto de S10 (Excel){" "}
          {previa.modoDetectado === "completo" ? (
            <Insignia texto="Libro completo con APU" clase="est-ok" />
          ) : (
            <Insignia texto="Solo hoja Presupuesto" clase="est-rev" />
          )}
        </>
      }
      alCerrar={cancelar}
      pie={
        <>
          {error && (
            <p className="s10-error" role="alert">
              {error}
            </p>
          )}
          <Boton disabled={ocupado} onClick={cancelar}>
            Cancelar
          </Boton>
          <Boton variante="primario" disabled={ocupado || falta} onClick={importar}>
            {ocupado ? "Importando…" : esNueva ? "Crear obra e importar S10" : "Importar en esta obra"}
          </Boton>
        </>
      }
    >
      {esNueva ? (
        <div className="campo">
          <label htmlFor="s10-nombre">Nombre de la obra nueva</label>
          <input
            id="s10-nombre"
            value={nombre}
            disabled={ocupado}
            onChange={evento => {
              // Typing also clears the error, so the notice about the missing name disappears as
              // soon as the user starts to correct it.
              fijarNombre(evento.target.value);
              fijarError("");
            }}
          />
        </div>
      ) : (
        <>
          <Marca marcada={reemplazar} alCambiar={fijarReemplazar} bloqueada={ocupado}>
            Reemplazar las partidas, metrados y recursos actuales de esta obra (puede deshacer con Ctrl+Z)
          </Marca>
          {presupuestoDeObra && (
            <Cambio actual={presupuestoDeObra} llega={previa.totalesCalculados.cd} reemplazar={reemplazar} />
          )}
          {!reemplazar && subpresupuestoNuevo && (
            <Marca marcada={aparte} alCambiar={fijarAparte} bloqueada={ocupado}>
              Como subpresupuesto aparte: {subpresupuestoNuevo.cod} {subpresupuestoNuevo.desc}
            </Marca>
          )}
          <Marca marcada={conPie} alCambiar={fijarConPie} bloqueada={ocupado}>
            Aplicar porcentajes del pie (GG, Utilidad, IGV), modo «Tipo S10» y datos de cabecera en Proyecto
          </Marca>
        </>
      )}
      <Marca marcada={enBiblioteca} alCambiar={fijarEnBiblioteca} bloqueada={ocupado}>
        Guardar también estas partidas, APUs e insumos en mi Biblioteca personal (para otras obras y el
        Asistente IA)
      </Marca>
      <Pares
        pares={[
          ["Archivo", previa.archivo],
          ["Costo al", fechaDmaOGuion(encabezado.fechaPpto)],
          ...(encabezado.cliente ? [["Cliente / Entidad", encabezado.cliente] as const] : []),
          ...(encabezado.ubicacion ? [["Ubicación", encabezado.ubicacion] as const] : []),
        ]}
      />
      <div className="s10-bloques">
        <Estructura conteo={conteo} />
        <Verificacion {...previa} />
      </div>
      {esquemaAmbiguo && (
        <Eleccion
          id="s10-esquema"
          pregunta="Confirme la posición del IU. Los códigos admiten dos interpretaciones y el conteo es provisional."
          opciones={{
            clasico: "Clásico · dos primeros dígitos",
            prefijado: "Con prefijo · tercer y cuarto dígito",
            sin_indice: "Sin IU · se pone en Recursos",
          }}
          elegida={esquema}
          alElegir={fijarEsquema}
          bloqueada={ocupado}
        />
      )}
      {preguntarGastos && (
        <Eleccion
          id="s10-gastos"
          pregunta="Esta obra tiene sus gastos generales detallados y el libro trae una tasa. Elija cuáles valen."
          opciones={{
            obra: `Los de la obra, detallados · ${formatoMoneda(gastosDeObra)}`,
            libro: `Los del libro · ${formatoPorcentaje(ggPct)} del costo directo`,
          }}
          elegida={gastos}
          alElegir={fijarGastos}
          bloqueada={ocupado}
        />
      )}
      {avisos.length > 0 && (
        <ul className="s10-aviso">
          {avisos.map(aviso => (
            <li key={aviso}>{aviso}</li>
          ))}
        </ul>
      )}
      <Muestra partidas={previa.muestraPartidas} total={conteo.partidas} />
    </Modal>
  );
}
