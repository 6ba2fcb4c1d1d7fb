// Las dos barras del cronograma y su leyenda.

import { normaliza } from "@marevia/shared/base/leer";
import { ordenEDT } from "@marevia/shared/gestion/cronograma";
import { useState } from "react";
import { Acciones } from "../../../kit/Acciones";
import { Boton } from "../../../kit/Boton";
import { SelectorCabecera } from "../../../kit/SelectorCabecera";
import { textoConteo } from "../../../nucleo/formato";
import { CAMPOS_COLECCION } from "../campos";
import type { Gestion } from "../gestion";
import { permisoPara } from "../lo-primero";
import { agruparEnResumen, cambiarFechaEstado, quitar, reordenar, subirNivel, tieneHijas } from "./cambios";
import { ESCALAS, type Escala } from "./geometria";
import type { EditorPlan } from "./useEditorPlan";

/**
 * `gestion` brings the document and the permissions; `editor` brings the selection, the windows
 * and the way to propose a change.
 */
interface PropsHerramientas {
  gestion: Gestion;
  editor: EditorPlan;
}

export const AVISO_PASOS = "Hasta 20 pasos de esta sesión. Se pierden al cerrar la obra y no se comparten.";

/**
 * The label of the step goes first and is dropped when null. With "Deshacer" and the label "Mover
 * A01", the text begins "Deshacer: Mover A01 · ", then come the count and the notice.
 */
const ayudaPaso = (verbo: string, etiqueta: string | null, pasos: number): string =>
  `${etiqueta ? `${verbo}: ${etiqueta} · ` : ""}${textoConteo(pasos, "paso", "pasos")}. ${AVISO_PASOS}`;

/**
 * The first item serves as icon, as key of the counter in `historial` and as argument of
 * `editor.mover`; the third is the key of the next step's label. `as const` keeps them as literal
 * types, so those lookups are checked.
 */
const PASOS = [
  ["deshacer", "Deshacer", "siguienteDeshacer"],
  ["rehacer", "Rehacer", "siguienteRehacer"],
] as const;

/** Se propone al salir del campo o con Enter: cada tecla pasa por fechas que nadie quiso. */
function FechaEstado({ valor, max, disabled, alCambiar }: PropsFechaEstado) {
  // Reads `valor` only on mount. The toolbar passes the date as `key` too, so a new status date
  // mounts the field afresh.
  const [escrita, escribir] = useState(valor);
  const terminar = () => {
    // An emptied field or the date already in force proposes nothing.
    if (escrita && escrita !== valor) alCambiar(escrita);
    // Goes back to the date in force, because a proposal is not yet a change. If the 10th is in
    // force and the 17th is typed, Enter proposes the 17th and the field shows the 10th again.
    // Leaving the field afterwards then finds both equal and does not propose twice.
    escribir(valor);
  };
  return (
    <label className="cab-selector">
      Fecha de estado
      <input
        type="date"
        value={escrita}
        max={max}
        disabled={disabled}
        onChange={({ target }) => escribir(target.value)}
        onBlur={terminar}
        onKeyDown={({ key }) => {
          if (key === "Enter") terminar();
        }}
      />
    </label>
  );
}
/**
 * `valor` is the date in force, not the one being typed; `alCambiar` receives only a non-empty
 * date that differs from it.
 */
interface PropsFechaEstado {
  valor: string;
  max: string;
  disabled: boolean;
  alCambiar: (fecha: string) => void;
}

/** Ctrl+F llega aquí: lo escrito elige la actividad, y Enter la siguiente que lo diga. */
function BuscarActividad({ gestion: { g }, editor: { manos, elegida } }: PropsHerramientas) {
  const [texto, escribir] = useState("");
  // `siguiente` is false while typing, so the chosen activity stays if it still matches, and true
  // on Enter, which starts after it.
  const ir = (buscado: string, siguiente: boolean) => {
    // Blank text leaves an empty list, as the empty pieces of the split are filtered out.
    const palabras = normaliza(buscado).split(/\s+/).filter(Boolean);
    const orden = ordenEDT(g.actividades);
    // With five activities and the one at index 2 chosen, typing gives 2 and Enter gives 3. With
    // none chosen, `findIndex` gives -1, so typing gives -1 and Enter 0.
    const desde = orden.findIndex(({ id }) => id === elegida?.id) + (siguiente ? 1 : 0);
    // Turns the list so the search wraps round: from 3 the order is 3, 4, 0, 1, 2, with the chosen
    // one last. The clamp to 0 matters because `slice(-1)` would start at the last activity.
    const rotada = [...orden.slice(Math.max(0, desde)), ...orden.slice(0, Math.max(0, desde))];
    // Each word must appear somewhere in the code, name or partida, in any order and even inside a
    // longer word. Both sides pass through `normaliza`, so they are compared in the same form.
    const hallada = rotada.find(({ codigo, nombre, partida }) => {
      const suyo = normaliza(`${codigo} ${nombre} ${partida}`);
      return palabras.every(palabra => suyo.includes(palabra));
    });
    // `every` is true for an empty list, so without the length check clearing the box would move
    // the selection.
    if (palabras.length > 0 && hallada) manos.elegir(hallada.id);
  };
  return (
    <input
      type="search"
      className="crono-buscar"
      aria-label="Buscar actividad"
      placeholder="Buscar actividad…"
      value={texto}
      onChange={({ target }) => {
        escribir(target.value);
        // Takes the value from the event because `texto` still holds the previous one until the
        // next render.
        ir(target.value, false);
      }}
      onKeyDown={({ key, currentTarget }) => {
        if (key === "Enter") ir(texto, true);
        // Moves the focus from the box to the chart. It depends on the class names `crono` and
        // `crono-marco`, and does nothing if either is absent.
        if (key === "ArrowDown")
          currentTarget.closest(".crono")?.querySelector<HTMLElement>(".crono-marco")?.focus();
      }}
    />
  );
}

/**
 * `base` is the id of the line being compared, and `corte` is the status date.
 */
interface PropsBarra extends PropsHerramientas {
  base: string;
  corte: string;
}

/**
 * Changes to the plan are handed to `proponer` as functions that build them; nothing here writes
 * to the document. View settings go through `mirar` and the windows through `abrirVentana`.
 */
export function BarraPlan({ gestion, editor, base, corte }: PropsBarra) {
  const { g, libre, vista, permite } = gestion;
  const { historial } = vista;
  // Quien planifica no siempre puede volver atrás lo planificado.
  const { title: vedado } = permite("revertir_planificacion");
  const { ampliado, elegida, abrirVentana, mirada, mirar, proponer } = editor;
  // The lack of permission is told before the lack of a selection. It is undefined when neither
  // applies, which lets buttons with a further reason add it through `??`.
  const sinElegir = permite("planificar").title ?? (elegida ? undefined : "Elija una actividad.");
  // Holds the activity itself when editing is possible, not just true, so the handlers that check
  // it can pass `elegida` on without it being undefined.
  const conElegida = libre && elegida;
  // Disables removal: an activity with others under it has to be emptied first.
  const conHijas = elegida !== undefined && tieneHijas(g, elegida);
  // -1 moves the activity up and 1 moves it down.
  const mover = (pasos: 1 | -1) => conElegida && proponer(() => reordenar(g, elegida, pasos));
  return (
    <div className="banda crono-barra-vista">
      <BuscarActividad gestion={gestion} editor={editor} />
      <SelectorCabecera
        rotulo="Escala"
        valor={mirada.escala}
        opciones={ESCALAS.map(escala => [escala, escala])}
        alCambiar={escala => mirar({ escala: escala as Escala })}
      />
      <SelectorCabecera
        rotulo="Línea base"
        valor={base}
        opciones={[
          ["", "Sin comparación"],
          ...g.lineasBase.map(
            ({ id, nombre, programa }) =>
              [id, programa ? `${nombre} (programa ${programa.cod})` : nombre] as const,
          ),
        ]}
        alCambiar={id => mirar({ base: id })}
      />
      <FechaEstado
        key={corte}
        valor={corte}
        max={vista.hoy}
        disabled={!libre}
        alCambiar={fecha => proponer(() => cambiarFechaEstado(g, fecha))}
      />
      <Acciones>
        <Boton
          icono="nuevo"
          {...permisoPara(gestion, CAMPOS_COLECCION.actividades, "planificar")}
          onClick={editor.agregar}
        >
          Actividad / hito
        </Boton>
        <Boton
          disabled={!conElegida}
          title={sinElegir}
          onClick={() => elegida && abrirVentana({ que: "actividad", fila: elegida })}
        >
          Editar selección
        </Boton>
        {PASOS.map(([que, verbo, siguiente]) => (
          <Boton
            key={que}
            icono={que}
            disabled={!libre || vedado !== undefined || historial[que] === 0}
            title={vedado ?? ayudaPaso(verbo, historial[siguiente], historial[que])}
            onClick={() => editor.mover(que)}
          >
            {verbo} cambio
          </Boton>
        ))}
        <Boton presionado={ampliado} onClick={() => editor.ampliar(!ampliado)}>
          {ampliado ? "Volver a vista completa" : "Ampliar cronograma"}
        </Boton>
        <Boton
          title="Propuestas: programación valorizada, adquisición de materiales y curva S"
          onClick={() => abrirVentana({ que: "propuestas" })}
        >
          Propuestas
        </Boton>
        <Boton
          title="Intercambio con MS Project en XML (experimental)"
          onClick={() => abrirVentana({ que: "msproject" })}
        >
          MS Project (XML)
        </Boton>
        <Boton icono="pdf" onClick={() => abrirVentana({ que: "imprimir" })}>
          Imprimir / PDF
        </Boton>
        <Boton
          disabled={!conElegida}
          title={sinElegir}
          onClick={() => conElegida && proponer(() => agruparEnResumen(g, elegida, vista.inicioObra))}
        >
          Agrupar en resumen
        </Boton>
        <Boton
          disabled={!conElegida || !elegida.padre}
          title={sinElegir ?? (elegida?.padre ? undefined : "La actividad ya está en el nivel principal.")}
          onClick={() => conElegida && proponer(() => subirNivel(g, elegida))}
        >
          Subir nivel
        </Boton>
        <Boton disabled={!conElegida} title={sinElegir} onClick={() => mover(-1)}>
          Subir actividad
        </Boton>
        <Boton disabled={!conElegida} title={sinElegir} onClick={() => mover(1)}>
          Bajar actividad
        </Boton>
        <Boton
          disabled={!conElegida || conHijas}
          title={sinElegir ?? (conHijas ? "Quite antes sus actividades, o súbalas de nivel." : undefined)}
          onClick={() => conElegida && proponer(() => quitar(g, elegida))}
        >
          Quitar actividad
        </Boton>
        <Boton onClick={() => abrirVentana({ que: "guia" })}>Cómo usar el cronograma</Boton>
      </Acciones>
    </div>
  );
}

/**
 * The first item is the React key and also reaches the `data-signo` attribute, so renaming it
 * affects whatever selects by that attribute.
 */
const LEYENDA = [
  ["critica", "●", "Crítica"],
  ["holgura", "●", "Con holgura"],
  ["resumen", "━", "Resumen EDT"],
  ["hito", "◆", "Hito"],
  ["base", "▬", "Gris: línea base"],
  ["real", "▬", "Azul: fechas reales hasta el corte"],
  ["fisico", "", "Tramo oscuro: avance físico"],
  ["corte", "┆", "Fecha de estado"],
] as const;

/**
 * An entry with no sign gets no `<i>`, only its text.
 */
export const Leyenda = () => (
  <ul className="crono-leyenda" aria-label="Leyenda">
    {LEYENDA.map(([clave, signo, texto]) => (
      <li key={clave}>
        {signo && <i data-signo={clave}>{signo}</i>} {texto}
      </li>
    ))}
  </ul>
);
