// Importar metrados: la partida de destino, y el metrado que tendrá si se le agregan filas o se reemplazan.
import { numeroOGuion } from "../../../nucleo/formato";
import { ListaLarga } from "../ListaLarga";
import {
  type Decisiones,
  decisionActual,
  type Llegada,
  type llegadasDe,
  opcionesDestino,
  type opcionesPorUnidad,
  rotuloDestino,
} from "./destinos";

export interface PropsDestino {
  decisiones: Decisiones;
  decidir: (clave: string, valor: string) => void;
  porUnidad: ReturnType<typeof opcionesPorUnidad>;
  llegadas: ReturnType<typeof llegadasDe>;
}

interface PropsSelector extends PropsDestino {
  partida: Parameters<typeof opcionesDestino>[0] & { readonly desc: string };
  conOmitir?: boolean;
  sinFilas?: boolean;
}

/** Lo que la partida elegida ya tiene y lo que tendrá, según se agregue o se reemplace. */
function LoQueTendra({ hoy, llega }: Llegada) {
  const suma = hoy === null || llega === null ? null : hoy + llega;
  return (
    <small className="imp-llegada">
      Tiene {numeroOGuion(hoy)}. Agregar: {numeroOGuion(suma)}. Reemplazar: {numeroOGuion(llega)}.
    </small>
  );
}

/** La partida de la obra que recibe las filas. */
export function SelectorDestino(props: PropsSelector) {
  const { partida, decisiones, decidir, porUnidad, llegadas, conOmitir = false, sinFilas } = props;
  const valor = decisionActual(partida, decisiones);
  const llegada = sinFilas ? undefined : llegadas.get(valor);
  return (
    <>
      <ListaLarga
        valor={valor}
        rotulo={rotuloDestino(valor, partida, porUnidad)}
        opciones={() => opcionesDestino(partida, porUnidad, conOmitir)}
        alElegir={elegido => decidir(partida.clave, elegido)}
        ariaLabel={`Destino de ${partida.desc}`}
        disabled={sinFilas}
        invalida={valor === "" && !sinFilas}
      />
      {llegada && <LoQueTendra {...llegada} />}
    </>
  );
}
