// Importar metrados de otra obra: qué partidas se copian y a cuáles de esta.
import { formatoNumero } from "../../../nucleo/formato";
import type { FuenteObra } from "./destinos";
import { type PropsDestino, SelectorDestino } from "./SelectorDestino";

/**
 * Adds the selection to the destination props, which this step passes on without using them.
 */
interface PropsPartidas extends PropsDestino {
  /**
   * Its partidas are replaced when the subpresupuesto changes, since their matches are searched
   * again.
   */
  fuente: FuenteObra;
  /** Las claves de las que se importan. */
  elegidas: ReadonlySet<string>;
  /**
   * Takes the complete new selection, not the difference from the previous one.
   */
  elegir: (elegidas: ReadonlySet<string>) => void;
}

/**
 * Choosing what to copy and choosing where it goes are separate: the boxes change elegidas, while
 * each SelectorDestino records its decision through the remaining props. A partida is left out by
 * unticking it, so the selector is not given conOmitir here. The «Todas» box compares sizes only,
 * which relies on the claves being unique and on elegidas holding claves of this list.
 */
export function PasoPartidas({ fuente, elegidas, elegir, ...destino }: PropsPartidas) {
  const { nombre, partidas } = fuente;
  const alternar = (clave: string) => {
    // Works on a copy because the set belongs to the parent's state: React skips the update when
    // it receives the same reference, and the boxes would not change.
    const nuevas = new Set(elegidas);
    // delete returns false when the key was not there, and that is when it is added. From {a, b},
    // toggling b leaves {a}, and toggling c gives {a, b, c}.
    if (!nuevas.delete(clave)) nuevas.add(clave);
    elegir(nuevas);
  };
  return (
    <section className="imp-paso">
      <h3>2. Partidas de {nombre}</h3>
      <p className="bloque-nota">
        Se copian sus filas tal como están (grupos, barras de acero, factores). Un vínculo a una partida que
        no se importa pasa a cantidad directa con su valor.
      </p>
      <div className="imp-tabla">
        <table className="tabla met-larga imp-de-obra">
          <thead>
            <tr>
              <th>
                <input
                  type="checkbox"
                  aria-label="Todas"
                  title="Todas"
                  checked={elegidas.size === partidas.length}
                  onChange={evento =>
                    elegir(new Set(evento.target.checked ? partidas.map(({ clave }) => clave) : []))
                  }
                />
              </th>
              <th>Ítem</th>
              <th>Partida</th>
              <th>Und.</th>
              <th className="num">Filas</th>
              <th className="num">Metrado</th>
              <th>En esta obra</th>
            </tr>
          </thead>
          <tbody>
            {partidas.map(partida => {
              // Here nfilas and met come already computed with the source; nothing is recalculated
              // in this table.
              const { clave, item, desc, und, nfilas, met } = partida;
              return (
                <tr key={clave}>
                  <td>
                    <input
                      type="checkbox"
                      aria-label={`Importar ${item}`}
                      checked={elegidas.has(clave)}
                      onChange={() => alternar(clave)}
                    />
                  </td>
                  <td className="justa">{item}</td>
                  <td>{desc}</td>
                  <td>{und}</td>
                  <td className="num">{nfilas}</td>
                  <td className="num">{formatoNumero(met)}</td>
                  <td>
                    <SelectorDestino partida={partida} {...destino} />
                  </td>
                </tr>
              );
            })}
          </tbody>
        </table>
      </div>
    </section>
  );
}
