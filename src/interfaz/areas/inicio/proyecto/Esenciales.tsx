// Qué falta para poder presupuestar y programar, y el atajo a cada dato.

import type { Vistas } from "../../../../respuestas";
import { Boton } from "../../../kit/Boton";
import { Progreso } from "../../../kit/Progreso";
import { textoPantalla } from "../../../nucleo/palabras";
import { campoDeMensaje, hitosVigentes } from "../../../textos/proyecto";
import type { FilaProyecto } from "./reglas";

interface PropsEsenciales {
  proyecto: FilaProyecto;
  config: Vistas["proyecto"]["config"];
  /**
   * True while the form is filtered to the essential fields. The parent owns that filter, so the
   * button here only asks for the switch through alAlternar.
   */
  internacional: boolean;
  /** Solo se ven los parámetros esenciales. */
  activo: boolean;
  alAlternar: () => void;
  irACampo: (clave: string) => void;
}

export function Esenciales({
  proyecto,
  config,
  internacional,
  activo,
  alAlternar,
  irACampo,
}: PropsEsenciales) {
  // Replaces each milestone's listo function with its result for this project, so everything below
  // reads a plain boolean.
  const hitos = hitosVigentes(internacional).map(hito => ({ ...hito, listo: hito.listo(proyecto) }));
  // Feeds both the heading and the progress bar: 3 ready out of 4 would show 75.
  const listos = hitos.filter(({ listo }) => listo).length;
  const completo = listos === hitos.length;
  // Stays empty until every milestone is ready, so calculation messages don't compete with missing
  // basic data. After that it holds the configuration message, or a generic text when the
  // configuration is not ok but gives none. A non-empty value adds the link and withholds the
  // "bien" tone, even with the bar at 100.
  const porCompletar = completo
    ? textoPantalla(config.mensaje) || (config.ok ? "" : "revise la configuración")
    : "";
  // Field the configuration message points to. When there is none, the link goes to "moneda". The
  // milestone list below has its own campo, which hides this one inside the map.
  const campo = campoDeMensaje(config.mensaje, proyecto);
  return (
    <section className="esenciales">
      <div className="esenciales-cab">
        <div>
          <h2>
            Configuración esencial de arranque: {listos} de {hitos.length} listos
          </h2>
          <p>
            {completo
              ? `Datos base completos para presupuestar y programar.${porCompletar && " Para valorizar y cerrar: "}`
              : "Complete primero los hitos pendientes o active Inicio rápido para ocultar parámetros avanzados."}
            {porCompletar && (
              <button type="button" className="enlace" onClick={() => irACampo(campo ?? "moneda")}>
                {porCompletar}
              </button>
            )}
          </p>
        </div>
        <Boton variante={activo ? undefined : "primario"} onClick={alAlternar}>
          {activo ? "Ver las 12 secciones completas" : "Inicio rápido (solo esenciales)"}
        </Boton>
      </div>
      <Progreso
        rotulo="Configuración esencial"
        valor={Math.round((listos / hitos.length) * 100)}
        tono={completo && !porCompletar ? "bien" : undefined}
      />
      <ul className="hitos">
        {hitos.map(({ id, etiqueta, campo, listo }) => (
          <li key={id}>
            <button type="button" className={listo ? "hito listo" : "hito"} onClick={() => irACampo(campo)}>
              {listo ? "✓ " : "○ "}
              {etiqueta}
            </button>
          </li>
        ))}
      </ul>
    </section>
  );
}
