// La lista con que una obra nueva llega a valorizarse, con el paso que toca resaltado.

import { conImpuesto } from "@marevia/shared/texto/internacional";
import { Boton } from "../../../kit/Boton";
import { Icono } from "../../../kit/Icono";
import { disponibleInternacional } from "../../../marco/fichas";
import { navegarA, useEstado } from "../../../nucleo/estado";
import { PASOS_INICIALES } from "../../../textos/inicio";
import type { DatosPanel } from "./datos";

/**
 * Joins two sources by id: the titles, texts and target screens come from PASOS_INICIALES, and
 * pasos just says which are done. The order and numbering are those of the fixed list after
 * filtering, so a step left out leaves no gap in the numbers.
 */
export function PrimerosPasos({ pasos }: Pick<DatosPanel, "pasos">) {
  const internacional = useEstado(e => e.modoInternacional);
  const completa = useEstado(e => e.internacionalObraCompleta);
  // Un paso que lleva a una pantalla que este modo no ofrece devolvería aquí mismo.
  const posibles = PASOS_INICIALES.filter(
    ({ pantalla }) => !internacional || disponibleInternacional(pantalla, completa),
  );
  // A step whose id does not come in pasos is not in the set, and so is treated as pending.
  const hechos = new Set(pasos.filter(({ hecho }) => hecho).map(({ id }) => id));
  // The first pending step, even if later ones are done: with the first and third done, the second
  // is highlighted. When none is pending this is undefined and no row or button stands out.
  const actual = posibles.find(({ id }) => !hechos.has(id))?.id;
  return (
    <section className="primeros-pasos" aria-labelledby="primeros-pasos">
      <h2 id="primeros-pasos">Primeros pasos</h2>
      <p>Siga este orden; cada paso usa lo que dejó el anterior.</p>
      <ol>
        {posibles.map(({ id, titulo, texto, boton, pantalla }, i) => {
          // Checked before the current step when choosing the class and the mark, so a finished
          // step shows the tick instead of its number.
          const hecho = hechos.has(id);
          return (
            <li key={id} className={hecho ? "hecho" : id === actual ? "actual" : undefined}>
              <span className="paso-marca" role="img" aria-label={hecho ? "Hecho" : `Paso ${i + 1}`}>
                {hecho ? <Icono n="check" t={14} /> : i + 1}
              </span>
              <div>
                <h3>{titulo}</h3>
                <p>{conImpuesto(texto)}</p>
              </div>
              <Boton
                chico
                variante={id === actual ? "primario" : undefined}
                onClick={() => navegarA(pantalla)}
              >
                {boton}
              </Boton>
            </li>
          );
        })}
      </ol>
      <p>Con estos pasos listos, registre los avances de cada mes y valorice desde la regla de períodos.</p>
    </section>
  );
}
