// Lo que acompaña al formulario: si el motor puede calcular la obra, el asistente y las notas.

import type { Vistas } from "../../../../respuestas";
import { Icono } from "../../../kit/Icono";
import { fechaDmaOGuion, numeroOGuion, textoConteo } from "../../../nucleo/formato";
import { suavizarMayusculas, textoPantalla } from "../../../nucleo/palabras";
import { guardarEnTabla } from "../../../nucleo/peticiones";
import { campoDeMensaje, NOTAS_PROYECTO } from "../../../textos/proyecto";

type ConfigObra = Vistas["proyecto"]["config"];

/**
 * Builds one sentence from three values. An ok configuration may still carry a message, which then
 * reads as an exception ("completa salvo: …"). When it is not ok, the state text leads, with
 * "Revisar configuración" as the fallback if that text is empty.
 */
function textoValidacion({ ok, estado, mensaje }: ConfigObra): string {
  const dicho = ok
    ? mensaje
      ? "Configuración completa salvo"
      : "Configuración completa para el cálculo"
    : suavizarMayusculas(estado) || "Revisar configuración";
  return mensaje ? `${dicho}: ${textoPantalla(mensaje)}` : dicho;
}

function Validacion({ config, proyecto, irACampo }: Omit<PropsLateral, "puedeEditar">) {
  const { ok, mensaje, corte, fin, np } = config;
  // A pending message is enough to show the alert icon, even when ok is true.
  const bien = ok && !mensaje;
  // Decides between a button that jumps to the field and plain text, for messages that can't be
  // tied to a field.
  const campo = campoDeMensaje(mensaje, proyecto);
  return (
    <section className="validacion">
      <h2>Validación del cálculo</h2>
      <p className={bien ? "est-ok" : "est-rev"}>
        <Icono n={bien ? "check" : "alerta"} />
        {campo ? (
          <button type="button" className="enlace" onClick={() => irACampo(campo)}>
            {textoValidacion(config)}
          </button>
        ) : (
          <span>{textoValidacion(config)}</span>
        )}
      </p>
      <dl className="pares">
        <dt>Período de corte</dt>
        <dd>{numeroOGuion(corte, 0)}</dd>
        <dt>Fecha de término vigente</dt>
        <dd>{fechaDmaOGuion(fin)}</dd>
        <dt>Períodos de valorización</dt>
        <dd>{typeof np === "number" ? textoConteo(np, "mes", "meses") : "—"}</dd>
      </dl>
    </section>
  );
}

/**
 * Stores 1 or 0, not a boolean, in the single "proyecto" row. The promise is not awaited, and the
 * checkbox takes its mark from the project data, so it shows what those data say and not the click
 * itself.
 */
const permitirIa = (permitir: boolean) =>
  void guardarEnTabla("proyecto", [{ id: "proyecto", ia_activa: permitir ? 1 : 0 }], "IA de la obra");

export interface PropsLateral {
  config: ConfigObra;
  /**
   * Partial because the screen passes an empty object when the view has no project row, so any
   * field may be undefined here.
   */
  proyecto: Partial<NonNullable<Vistas["proyecto"]["proyecto"]>>;
  puedeEditar: boolean;
  irACampo: (clave: string) => void;
}

/**
 * The assistant counts as allowed unless ia_activa is exactly 0. A project with no value for it
 * therefore shows the box ticked, and a comparison with 1 would turn it off for those projects.
 */
export const Lateral = ({ config, proyecto, puedeEditar, irACampo }: PropsLateral) => (
  <aside className="lateral-proyecto">
    <Validacion config={config} proyecto={proyecto} irACampo={irACampo} />
    <section>
      <h2>Asistente de IA en esta obra</h2>
      <label className="marca-casilla">
        <input
          type="checkbox"
          checked={proyecto.ia_activa !== 0}
          disabled={!puedeEditar}
          onChange={evento => permitirIa(evento.target.checked)}
        />
        Permitir el asistente de IA en esta obra
      </label>
      <p>
        Apagado, el panel IA no envía consultas sobre esta obra. La IA nunca escribe en la obra: solo propone
        cambios que usted aplica o descarta.
      </p>
    </section>
    <details>
      <summary>Cómo se usan estos datos</summary>
      <ul>
        {NOTAS_PROYECTO.map(nota => (
          <li key={nota}>{nota}</li>
        ))}
      </ul>
    </details>
  </aside>
);
