// Las líneas base guardadas del cronograma, con sus fechas originales.
import { EstadoVacio } from "../../../kit/Insignia";
import { fechaCorta, textoConteo, unirPuntos } from "../../../nucleo/formato";
import { GuardarLineaBase } from "../GuardarLineaBase";
import type { PropsGestion } from "../gestion";
import { fechaHoraLima } from "../historial";
import { Ficha } from "./piezas";

/**
 * Shows the baselines kept for the schedule, below the control that saves a new one. The list
 * comes from the document `g` on each render, in stored order and with no state here, so a new
 * baseline appears once `gestion` carries a document that includes it.
 */
export const LineasBase = ({ gestion }: PropsGestion) => (
  <>
    <div className="banda">
      <GuardarLineaBase gestion={gestion} />
    </div>
    <Guardadas gestion={gestion} />
  </>
);

function Guardadas({ gestion: { g } }: PropsGestion) {
  // Only the list gives way to the notice; the save control is rendered by the parent and stays on
  // screen.
  if (g.lineasBase.length === 0) {
    return (
      <EstadoVacio titulo="Todavía no hay una línea base">
        <p>
          Guarde la primera línea base desde Cronograma operativo para comparar la planificación posterior.
        </p>
      </EstadoVacio>
    );
  }
  // Counts and dates come from the `cronograma` held in each baseline, not from the current
  // activities. Reading `g.actividades` here would show today's dates under the label of original
  // ones.
  return (
    <ul className="ges-fichas">
      {g.lineasBase.map(({ id, nombre, fecha, autor, programa, cronograma }) => (
        <Ficha key={id} rotulo="LÍNEA BASE CONSERVADA" titulo={nombre}>
          <p>{unirPuntos(fechaHoraLima(fecha), autor)}</p>
          <p>
            {programa
              ? `Programa ${unirPuntos(programa.cod, programa.tipo, programa.doc)}`
              : "Sin versión del programa aprobada"}
          </p>
          <p>
            {textoConteo(cronograma.length, "actividad", "actividades")} ·{" "}
            {textoConteo(cronograma.filter(({ critica }) => critica).length, "crítica", "críticas")}
          </p>
          <details className="desplegable">
            <summary>Consultar fechas originales</summary>
            <ul className="ges-lista">
              {cronograma.map(fila => (
                <li key={fila.id}>
                  {fila.codigo} · {fechaCorta(fila.inicio)} → {fechaCorta(fila.fin)}
                </li>
              ))}
            </ul>
          </details>
        </Ficha>
      ))}
    </ul>
  );
}
