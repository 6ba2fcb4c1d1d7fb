// Los totales del presupuesto y la partida elegida en el detalle.

import { simboloMoneda } from "@marevia/shared/texto/moneda";
import { esNumeroFinito } from "@marevia/shared/texto/valor-motivo";
import { BarraReparto } from "../../../kit/BarraReparto";
import { CeldaNumero } from "../../../kit/Insignia";
import { LineasImporte } from "../../../kit/LineasImporte";
import { navegarA } from "../../../nucleo/estado";
import { formatoNumero } from "../../../nucleo/formato";
import { type FilaDetalle, PIE, type PiePresupuesto, rotuloPie } from "./datos";

/**
 * Subtotal and total stay out of the bar because they would count the same money again next to the
 * parts that make them up.
 */
const REPARTIDOS = ["cd", "gg", "ut", "igv"] as const;

interface PropsResumen {
  estimado: PiePresupuesto;
  moneda: string;
  partida: FilaDetalle | null;
}

/**
 * The total stands alone at the top, so it is filtered out of the lines below, which do keep the
 * subtotal. Amounts pass as they come, including the texts that say why a number is missing. With
 * no chosen item, the last section is not drawn.
 */
export function ResumenCostos({ estimado, moneda, partida }: PropsResumen) {
  const simbolo = simboloMoneda({ moneda });
  return (
    <aside className="resumen-costos" aria-label="Resumen de costos">
      <h2>Resumen de costos</h2>
      <p className="resumen-alcance">Estimado de toda la obra · {simbolo}</p>
      <p className="resumen-total">
        <CeldaNumero v={estimado.tot} moneda={moneda} />
      </p>
      <BarraReparto
        partes={REPARTIDOS.map(clave => ({ rotulo: rotuloPie(clave), valor: estimado[clave] }))}
      />
      <dl className="lineas-importe">
        <LineasImporte
          atributo="data-concepto"
          lineas={PIE.filter(clave => clave !== "tot").map(clave => ({
            clave,
            rotulo: rotuloPie(clave),
            valor: estimado[clave],
          }))}
        />
      </dl>
      {partida && <PartidaElegida partida={partida} simbolo={simbolo} />}
    </aside>
  );
}

/**
 * Shows the multiplication behind an item, quantity by unit price, and its partial as received,
 * without multiplying here. The link carries the table and the row id, so the other area knows
 * which item was meant.
 */
function PartidaElegida({ partida, simbolo }: { partida: FilaDetalle; simbolo: string }) {
  const { id, item, desc, und, met, pu, parc } = partida;
  // Only a finite number gets the currency symbol. A null or a reason text goes to the formatter
  // alone, so no symbol appears in front of something that is not an amount.
  const conSimbolo = (valor: unknown) =>
    esNumeroFinito(valor) ? `${simbolo} ${formatoNumero(valor)}` : formatoNumero(valor);
  return (
    <section className="partida-elegida">
      <h3>Partida {item}</h3>
      <p>{desc}</p>
      <p>
        {formatoNumero(met)} {und} × {conSimbolo(pu)}
      </p>
      <p>
        <b>Parcial {conSimbolo(parc)}</b>
      </p>
      <button
        type="button"
        className="enlace"
        onClick={() => navegarA("partidas", { tabla: "partidas", fila: id })}
      >
        Ver análisis unitario →
      </button>
    </section>
  );
}
