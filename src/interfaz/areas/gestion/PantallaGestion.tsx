// Las pantallas de la gestión de obra: su cabecera, sus pestañas, sus avisos y exportar los registros o el kárdex.
import { useMemo } from "react";
import { Boton } from "../../kit/Boton";
import { CabeceraPantalla } from "../../kit/CabeceraPantalla";
import { BotonMostrarAyuda, NotaAyuda } from "../../kit/NotaAyuda";
import { Pestanas } from "../../kit/Pestanas";
import { fechaCorta } from "../../nucleo/formato";
import { exportarPdf, exportarXlsx, invocarConAviso } from "../../nucleo/peticiones";
import { avisarArchivo } from "./archivo";
import { avisoAmbiguas, lineasColisiones } from "./avisos";
import { datosEscritos } from "./campos";
import { DialogoEvidencias } from "./DialogoEvidencias";
import { FormularioAnular } from "./FormularioAnular";
import { FormularioRegistro } from "./FormularioRegistro";
import type { Gestion, PropsGestion } from "./gestion";
import { franjaDe, vistaDe } from "./pestanas";
import { SECCIONES, type Seccion, tituloPestana } from "./titulos";
import { useGestion } from "./useGestion";
import { hoyDe } from "./vistas/fecha-base";
import "./gestion.css";

async function exportarRegistros() {
  const hecho = await invocarConAviso("gestion:exportar");
  // A falsy result ends here with no notice of its own; the path is read, for the message and for
  // `avisarArchivo`, only once a result exists.
  if (hecho) avisarArchivo(`Registros exportados: ${hecho.ruta}`, hecho.ruta);
}

/**
 * Each notice has its own condition, so several can show together and, when none holds, nothing is
 * drawn. The ambiguity notice is left out on the "cronograma" tab even when there is text for it.
 */
function Avisos({ gestion: { g, vista, pestana, impedimento } }: PropsGestion) {
  // Both results depend on `g` alone and are kept while its reference stays the same, so changing
  // tabs does not compute them again. A `g` modified in place would leave the old notices on
  // screen.
  const ambiguas = useMemo(() => avisoAmbiguas(g), [g]);
  const colisiones = useMemo(() => lineasColisiones(g), [g]);
  const { demo } = vista;
  return (
    <>
      {impedimento && <p className="ges-aviso">{impedimento}</p>}
      {ambiguas && pestana !== "cronograma" && <p className="ges-aviso">{ambiguas}</p>}
      {colisiones.length > 0 && (
        <details className="ges-aviso">
          <summary>
            <strong>Códigos que solo difieren en mayúsculas, espacios o variantes de escritura.</strong>{" "}
            Vienen de datos anteriores y no se fusionan automáticamente. Edite uno de ellos; vista previa del
            código sugerido:
          </summary>
          <ul>
            {colisiones.map(linea => (
              <li key={linea}>{linea}</li>
            ))}
          </ul>
        </details>
      )}
      {demo && (
        <NotaAyuda>
          <strong>{demo.descripcion}</strong> Lectura del caso al {fechaCorta(demo.fecha)}. Caso ficticio con
          obra en ejecución. Recorra los mismos frentes en planificación, compras, Lean y campo; los
          pendientes permiten practicar el seguimiento.
        </NotaAyuda>
      )}
    </>
  );
}

/**
 * The strip depends on section and tab and may be missing, while the view depends only on the tab.
 * The view's `key` is the tab, so changing tabs mounts it afresh; without it, two tabs served by
 * the same component would share local state and refs.
 */
function Contenido({ seccion, gestion }: PropsGestion & { seccion: Seccion }) {
  const { pestana } = gestion;
  // The capital initial matters: JSX takes a lowercase name for an HTML tag instead of the
  // component held in the variable.
  const Franja = franjaDe(seccion, pestana);
  const Vista = vistaDe(pestana);
  return (
    <>
      {Franja && <Franja gestion={gestion} />}
      <Vista key={pestana} gestion={gestion} />
    </>
  );
}

/**
 * With `compartida` false and `revision` 7 this reads "Registros locales · revisión 7".
 */
const resumenDe = ({ vista, g }: Gestion): string =>
  `${vista.compartida ? "Gestión compartida" : "Registros locales"} · revisión ${g.revision}`;

/** Una de las seis pantallas del documento de gestión: la sección dice cuál. */
export function PantallaGestion({ seccion }: { seccion: Seccion }) {
  const { titulo, pestanas } = SECCIONES[seccion];
  // Must stay above the early return below, since React needs the same hooks called in the same
  // order on every render.
  const pantalla = useGestion(seccion);
  const { gestion, error, editor, evidencias } = pantalla;
  // Until there is a `gestion`, only the title and one line are drawn: the error if it has text,
  // otherwise the loading message. Everything after this block can therefore use `gestion` without
  // checking it.
  if (!gestion) {
    return (
      <>
        <CabeceraPantalla titulo={titulo} />
        <p className="ges-espera" role="status">
          {error || "Cargando los registros de la obra…"}
        </p>
      </>
    );
  }
  const { vista, g, editable, permite, ocupado, operar } = gestion;
  // Only "anular_parte" has a form of its own; every other action takes the general one. With no
  // editor open the general form is also picked here, but nothing is drawn because the markup
  // below asks for `editor` first.
  const Formulario = editor?.accion === "anular_parte" ? FormularioAnular : FormularioRegistro;
  // The form's `key` is the JSON of action, table and data: a request that differs in any of them
  // mounts a new form, while a redraw with the same three keeps what is being typed. `escrito` is
  // not part of the key. When `agregar` opens a form for another table, it hands over the current
  // request with what was typed so far and the field it was asked from.
  return (
    <div className="ges-pantalla">
      <CabeceraPantalla titulo={titulo} sub={resumenDe(gestion)}>
        <Boton
          variante="primario"
          disabled={!editable}
          title="Guardar en el archivo de la obra (Ctrl+S)"
          onClick={() => invocarConAviso("obra:guardar", undefined, "Obra guardada.")}
        >
          Guardar obra
        </Boton>
        <Boton onClick={pantalla.actualizar}>Actualizar</Boton>
        {seccion === "logistica" && (
          <Boton {...permite("guardar", "materiales")} onClick={pantalla.crearCatalogo}>
            Crear catálogo desde Insumos
          </Boton>
        )}
        <Boton
          icono="xlsx"
          title="Un libro con todas las listas, el kárdex y el balance de materiales"
          onClick={exportarRegistros}
        >
          Exportar registros
        </Boton>
        {seccion === "logistica" && (
          <>
            <Boton icono="pdf" onClick={() => exportarPdf("balance_materiales")}>
              Balance de materiales
            </Boton>
            <Boton icono="pdf" onClick={() => exportarPdf("kardex")}>
              Kárdex
            </Boton>
            <Boton icono="xlsx" onClick={() => exportarXlsx("kardex")}>
              Kárdex (Excel)
            </Boton>
          </>
        )}
        <BotonMostrarAyuda />
      </CabeceraPantalla>
      {pestanas.length > 1 && (
        <Pestanas
          className="pestanas ges-pestanas"
          rotulo="Vistas de gestión"
          pestanas={pestanas.map(id => ({ id, titulo: tituloPestana(id) }))}
          actual={gestion.pestana}
          alElegir={gestion.irATab}
        />
      )}
      <Avisos gestion={gestion} />
      <Contenido seccion={seccion} gestion={gestion} />
      {evidencias && (
        <DialogoEvidencias
          {...evidencias}
          g={g}
          permiso={permite("adjuntar_evidencia", evidencias.tabla)}
          cerrar={pantalla.cerrarEvidencias}
          actualizar={pantalla.actualizar}
        />
      )}
      {editor && (
        <Formulario
          key={JSON.stringify([editor.accion, editor.tabla, editor.datos])}
          pedido={editor}
          g={g}
          hoy={hoyDe(gestion)}
          inicioObra={vista.inicioObra}
          ocupado={ocupado}
          error={error}
          impedimento={gestion.impedimento}
          cerrar={() => pantalla.cerrarEditor()}
          guardar={async valores => {
            // The typed values are turned into the data to send using the request itself and the
            // `g` of this render, before anything is awaited.
            const datos = datosEscritos(editor, valores, g);
            // The action and table come from the open request, so this same path serves both new
            // records and "anular_parte".
            const registro = await operar(editor.accion, datos, editor.tabla);
            // The form closes only with a truthy result; after a failure it stays open with its
            // contents, and `error` reaches it as a prop. The saved record is passed on here,
            // whereas `cerrar` calls `cerrarEditor` with no argument, which is how a save and a
            // cancel are told apart.
            if (registro) pantalla.cerrarEditor(registro);
          }}
          agregar={(tabla, nombre, campo, escrito) =>
            gestion.abrirFormulario(tabla, { nombre }, { pedido: { ...editor, escrito }, campo })
          }
        />
      )}
    </div>
  );
}
