// Una barra de colores que muestra cuánto pesa cada parte de un costo.
import { esNumeroFinito } from "@marevia/shared/texto/valor-motivo";

export interface ParteReparto {
  rotulo: string;
  valor: unknown;
}

/** Una barra partida según el peso de cada parte; lo que falta o es negativo no ocupa lugar. */
export const BarraReparto = ({ partes }: { partes: readonly ParteReparto[] }) => (
  <div className="barra-reparto" aria-hidden="true">
    {partes.map(
      ({ rotulo, valor }, i) =>
        esNumeroFinito(valor) &&
        valor > 0 && <span key={rotulo} title={rotulo} data-parte={i + 1} style={{ flexGrow: valor }} />,
    )}
  </div>
);
