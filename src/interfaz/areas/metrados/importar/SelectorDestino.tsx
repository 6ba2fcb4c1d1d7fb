import { ListaLarga } from "../ListaLarga";
import {
  type Decisiones,
  decisionActual,
  opcionesDestino,
  type opcionesPorUnidad,
  rotuloDestino,
} from "./destinos";

export interface PropsDestino {
  decisiones: Decisiones;
  decidir: (clave: string, valor: string) => void;
  porUnidad: ReturnType<typeof opcionesPorUnidad>;
}

interface PropsSelector extends PropsDestino {
  partida: Parameters<typeof opcionesDestino>[0] & { readonly desc: string };
  conOmitir?: boolean;
  sinFilas?: boolean;
}

/** La partida de la obra que recibe las filas. */
export function SelectorDestino(props: PropsSelector) {
  const { partida, decisiones, decidir, porUnidad, conOmitir = false, sinFilas } = props;
  const valor = decisionActual(partida, decisiones);
  return (
    <ListaLarga
      valor={valor}
      rotulo={rotuloDestino(valor, partida, porUnidad)}
      opciones={() => opcionesDestino(partida, porUnidad, conOmitir)}
      alElegir={elegido => decidir(partida.clave, elegido)}
      ariaLabel={`Destino de ${partida.desc}`}
      disabled={sinFilas}
      invalida={valor === "" && !sinFilas}
    />
  );
}
