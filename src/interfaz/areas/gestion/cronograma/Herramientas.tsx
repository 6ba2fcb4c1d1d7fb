// Las dos barras del cronograma y su leyenda.
import { permisoGestion } from "@marevia/shared/gestion/permisos";
import { useState } from "react";
import { Acciones } from "../../../kit/Acciones";
import { Boton } from "../../../kit/Boton";
import { SelectorCabecera } from "../../../kit/SelectorCabecera";
import { textoConteo } from "../../../nucleo/formato";
import type { Gestion } from "../gestion";
import { agruparEnResumen, cambiarFechaEstado, reordenar, subirNivel } from "./cambios";
import { ESCALAS, type Escala } from "./geometria";
import type { EditorPlan } from "./useEditorPlan";

interface PropsHerramientas {
  gestion: Gestion;
  editor: EditorPlan;
}

export const AVISO_PASOS = "Hasta 20 pasos de esta sesión. Se pierden al cerrar la obra y no se comparten.";

const ayudaPaso = (verbo: string, etiqueta: string | null, pasos: number): string =>
  `${etiqueta ? `${verbo}: ${etiqueta} · ` : ""}${textoConteo(pasos, "paso", "pasos")}. ${AVISO_PASOS}`;

const PASOS = [
  ["deshacer", "Deshacer", "siguienteDeshacer"],
  ["rehacer", "Rehacer", "siguienteRehacer"],
] as const;

export function BarraPlan({ gestion: { libre, vista, rol }, editor }: PropsHerramientas) {
  const { historial } = vista;
  // Quien planifica no siempre puede volver atrás lo planificado.
  const vedado = permisoGestion(rol, "revertir_planificacion");
  const { ampliado, elegida, abrirVentana } = editor;
  return (
    <div className="banda">
      <Acciones>
        <Boton presionado={ampliado} onClick={() => editor.ampliar(!ampliado)}>
          {ampliado ? "Volver a vista completa" : "Ampliar cronograma"}
        </Boton>
        <Boton icono="nuevo" disabled={!libre} onClick={editor.agregar}>
          Actividad / hito
        </Boton>
        <Boton
          disabled={!libre || !elegida}
          title={elegida ? undefined : "Elija una actividad."}
          onClick={() => elegida && abrirVentana({ que: "actividad", fila: elegida })}
        >
          Editar selección
        </Boton>
        {PASOS.map(([que, verbo, siguiente]) => (
          <Boton
            key={que}
            icono={que}
            disabled={!libre || vedado !== null || historial[que] === 0}
            title={vedado ?? ayudaPaso(verbo, historial[siguiente], historial[que])}
            onClick={() => editor.mover(que)}
          >
            {verbo} cambio
          </Boton>
        ))}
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
        <Boton icono="ayuda" title="Cómo usar el cronograma" onClick={() => abrirVentana({ que: "guia" })} />
      </Acciones>
    </div>
  );
}

/** Se propone al salir del campo o con Enter: cada tecla pasa por fechas que nadie quiso. */
function FechaEstado({ valor, max, disabled, alCambiar }: PropsFechaEstado) {
  const [escrita, escribir] = useState(valor);
  const terminar = () => {
    if (escrita && escrita !== valor) alCambiar(escrita);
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
interface PropsFechaEstado {
  valor: string;
  max: string;
  disabled: boolean;
  alCambiar: (fecha: string) => void;
}

export function BarraVista({
  gestion: { g, vista, libre },
  editor,
  base,
  corte,
}: PropsHerramientas & { base: string; corte: string }) {
  const { mirada, mirar, elegida, proponer } = editor;
  const sinElegir = elegida ? undefined : "Elija una actividad.";
  const conElegida = libre && elegida;
  const mover = (pasos: 1 | -1) => conElegida && proponer(() => reordenar(g, elegida, pasos));
  return (
    <div className="banda crono-barra-vista">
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
        <Boton
          disabled={!conElegida}
          title="Subir actividad"
          ariaLabel="Subir actividad"
          onClick={() => mover(-1)}
        >
          ↑
        </Boton>
        <Boton
          disabled={!conElegida}
          title="Bajar actividad"
          ariaLabel="Bajar actividad"
          onClick={() => mover(1)}
        >
          ↓
        </Boton>
      </Acciones>
    </div>
  );
}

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

export const Leyenda = () => (
  <ul className="crono-leyenda" aria-label="Leyenda">
    {LEYENDA.map(([clave, signo, texto]) => (
      <li key={clave}>
        {signo && <i data-signo={clave}>{signo}</i>} {texto}
      </li>
    ))}
  </ul>
);
