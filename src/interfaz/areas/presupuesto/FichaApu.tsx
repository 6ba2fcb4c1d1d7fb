// La ficha de una partida: cuánto de su precio es de cada tipo de recurso.

import { esNumeroFinito } from "@marevia/shared/texto/valor-motivo";
import { BarraReparto } from "../../kit/BarraReparto";
import { CeldaNumero, Insignia } from "../../kit/Insignia";
import { capitalizar } from "../../nucleo/palabras";
import type { Ficha } from "./partidas/datos";

/**
 * Draws the read-only card of one partida, from the ficha it receives and without state of its
 * own. The same blocks feed the distribution bar and the table, in the same order, and each table
 * row carries its position counted from 1 in data-parte. The bar needs a finite unit cost above
 * zero; the table and the total are drawn in any case and leave the value to the number cell.
 */
export function FichaApu({ ficha, moneda }: { ficha: Ficha | null; moneda: string }) {
  // A ficha without a code is treated like no ficha: the placeholder keeps the aside in place.
  if (!ficha?.cod) return <aside className="ficha-apu vacia">Ficha de la partida</aside>;
  const { cod, item, desc, undPor, cu, bloques, control } = ficha;
  return (
    <aside className="ficha-apu" aria-label={`Ficha ${cod}`}>
      <h3>Precio unitario · {undPor}</h3>
      <p className="ficha-precio">
        <CeldaNumero v={cu} moneda={moneda} />
      </p>
      {esNumeroFinito(cu) && cu > 0 && (
        <BarraReparto
          partes={bloques.map(({ titulo, subtotal }) => ({ rotulo: capitalizar(titulo), valor: subtotal }))}
        />
      )}
      <table>
        <tbody>
          {bloques.map(({ tipo, titulo, subtotal }, i) => (
            <tr key={tipo}>
              <td>
                <i data-parte={i + 1} /> {capitalizar(titulo)}
              </td>
              <td className="num">
                <CeldaNumero v={subtotal} />
              </td>
            </tr>
          ))}
          <tr className="total">
            <td>Costo unitario por {undPor}</td>
            <td className="num">
              <CeldaNumero v={cu} />
            </td>
          </tr>
        </tbody>
      </table>
      <p className="ficha-partida">
        <b>Ficha {cod}</b> {item}
        <br />
        {desc}
      </p>
      <Insignia texto={control} />
    </aside>
  );
}
