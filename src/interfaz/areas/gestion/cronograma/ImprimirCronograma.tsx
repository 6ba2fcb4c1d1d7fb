// Imprimir el cronograma (diagrama de Gantt) en A3 o A4, con su vista previa y su PDF.
import { useState } from "react";
import { Boton } from "../../../kit/Boton";
import { Modal } from "../../../kit/Modal";
import { invocar } from "../../../nucleo/puente";
import { avisarArchivo } from "../archivo";
import { usePedido } from "../pedido";
import { Alerta, CamposPlan, type DatosCampo } from "./CampoPlan";
import { finDelPlan } from "./filas";
import type { PropsVentanaPlan } from "./IntercambioMsProject";

/**
 * Each `clave` must match a key of the `opciones` state, since a change is written straight under
 * it. Fields with `opciones` offer a fixed choice; the two others are dates.
 */
const CAMPOS: readonly DatosCampo<"papel" | "orientacion" | "desde" | "hasta" | "escala">[] = [
  {
    clave: "papel",
    rotulo: "Papel",
    opciones: [
      ["A3", "A3"],
      ["A4", "A4"],
    ],
  },
  {
    clave: "orientacion",
    rotulo: "Orientación",
    opciones: [
      ["horizontal", "Horizontal"],
      ["vertical", "Vertical"],
    ],
  },
  { clave: "desde", rotulo: "Desde", tipo: "date" },
  { clave: "hasta", rotulo: "Hasta", tipo: "date" },
  {
    clave: "escala",
    rotulo: "Escala",
    opciones: [
      ["semana", "Semana · 28 días por banda"],
      ["mes", "Mes · 84 días por banda"],
    ],
  },
];

/**
 * Leaves out `libre` because nothing in this window proposes a change to the plan.
 */
interface PropsImprimir extends Omit<PropsVentanaPlan, "libre"> {
  /** La línea base comparada; vacía si no hay. */
  base: string;
}

export function ImprimirCronograma({ g, base, cerrar }: PropsImprimir) {
  // The function runs only on mount, so a plan that changes while the window is open does not
  // overwrite the dates chosen here.
  const [opciones, fijarOpciones] = useState(() => {
    const { inicio } = g.config;
    // When the plan gives no end, the range starts and ends on the same day instead of lacking its
    // second date.
    const hasta = finDelPlan(g) || inicio;
    return { papel: "A3", orientacion: "horizontal", desde: inicio, hasta, escala: "semana" };
  });
  // Holds the last preview requested. Changing an option does not redraw it; that takes another
  // press.
  const [html, fijarHtml] = useState("");
  const { error, pedir } = usePedido();
  // Rebuilt on each render and shared by both requests, so the PDF follows the options now on
  // screen, even if the preview was made with others.
  const pedido = { ...opciones, base };
  const ver = () => pedir(async () => fijarHtml((await invocar("plan:vistaPdf", pedido)).html));
  const generar = () =>
    pedir(async () => {
      const hecho = await invocar("plan:pdf", pedido);
      // With no result there is no path to announce, and the window stays open with its options
      // intact.
      if (!hecho) return;
      avisarArchivo(`Cronograma PDF: ${hecho.ruta}`, hecho.ruta);
      cerrar();
    });
  return (
    <Modal
      titulo="Imprimir cronograma"
      cerrarRotulo="Cerrar diálogo"
      className="crono-ventana"
      alCerrar={cerrar}
      pie={
        <>
          <Boton onClick={ver}>Ver vista previa</Boton>
          <Boton variante="primario" icono="pdf" onClick={generar}>
            Generar PDF
          </Boton>
        </>
      }
    >
      <Alerta texto={error} />
      <CamposPlan
        campos={CAMPOS}
        valores={opciones}
        alCambiar={(clave, valor) => fijarOpciones(antes => ({ ...antes, [clave]: valor }))}
      />
      <p className="crono-nota">
        Las bandas repiten actividades, fechas y leyenda. El PDF incluye la línea base seleccionada, fecha de
        estado y espacios de aprobación.
      </p>
      {html && (
        <iframe
          className="crono-impreso"
          title="Vista previa de impresión del cronograma"
          sandbox=""
          srcDoc={html}
        />
      )}
    </Modal>
  );
}
