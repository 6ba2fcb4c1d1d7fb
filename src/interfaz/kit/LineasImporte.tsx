// Las líneas de un resumen de importes: cada concepto con su monto, y el neto destacado.
import { Fragment, type ReactNode } from "react";
import { CeldaNumero } from "./Insignia";

interface LineaImporte {
  clave: string;
  rotulo: string;
  valor: unknown;
  decimales?: number;
  /** Se destaca: es a lo que llega el resumen. */
  neto?: boolean;
}

interface PropsLineasImporte<L> {
  lineas: readonly L[];
  /** Atributo de datos que lleva la clave de cada línea. */
  atributo: string;
  motivo?: string;
  /** Las líneas destacadas llevan su símbolo. */
  moneda?: string;
  /** Cómo se escribe el rótulo, si no es solo su texto. */
  rotulo?: (linea: L) => ReactNode;
}

/** Términos y valores para la lista de definiciones de quien las pide. */
export const LineasImporte = <L extends LineaImporte>(props: PropsLineasImporte<L>) =>
  props.lineas.map(linea => {
    const clase = linea.neto ? "linea-neto" : undefined;
    return (
      <Fragment key={linea.clave + linea.rotulo}>
        <dt className={clase}>{props.rotulo?.(linea) ?? linea.rotulo}</dt>
        <dd className={clase} {...{ [props.atributo]: linea.clave }}>
          <CeldaNumero
            v={linea.valor}
            dec={linea.decimales}
            motivo={props.motivo}
            moneda={linea.neto ? props.moneda : undefined}
          />
        </dd>
      </Fragment>
    );
  });
