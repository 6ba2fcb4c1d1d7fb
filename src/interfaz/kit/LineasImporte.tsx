import { Fragment } from "react";
import { CeldaNumero } from "./Insignia";

interface LineaImporte {
  clave: string;
  rotulo: string;
  valor: unknown;
}

interface PropsLineasImporte {
  lineas: readonly LineaImporte[];
  /** Atributo de datos que lleva la clave de cada línea. */
  atributo: string;
  motivo?: string;
}

/** Términos y valores para la lista de definiciones de quien las pide. */
export const LineasImporte = ({ lineas, atributo, motivo }: PropsLineasImporte) =>
  lineas.map(({ clave, rotulo, valor }) => (
    <Fragment key={clave}>
      <dt>{rotulo}</dt>
      <dd {...{ [atributo]: clave }}>
        <CeldaNumero v={valor} motivo={motivo} />
      </dd>
    </Fragment>
  ));
