// Lo que se repite en las vistas de gestión.
import { type ReactNode, useState } from "react";
import { Bloque } from "../../../kit/Bloque";
import { TarjetaKpi } from "../../../kit/TarjetaKpi";

interface Tarjeta {
  etq: string;
  valor: ReactNode;
  sub?: string;
  alerta?: boolean;
  /** La pestaña que abre. */
  pestana?: string;
  /** Lo que además elige en ella. */
  alAbrir?: () => void;
}

interface PropsTarjetas {
  tarjetas: readonly Tarjeta[];
  /** La pestaña a la vista. */
  actual?: string;
  irATab?: (pestana: string) => void;
  children?: ReactNode;
}

/** Cifras en una fila; las que abren una pestaña se pulsan. */
export const Tarjetas = ({ tarjetas, actual, irATab, children }: PropsTarjetas) => (
  <div className={irATab ? "ges-tarjetas ges-franja" : "ges-tarjetas"}>
    {tarjetas.map(({ pestana, alAbrir, ...tarjeta }) =>
      pestana ? (
        <button
          key={tarjeta.etq}
          type="button"
          className="ges-tarjeta-boton"
          title={tarjeta.sub}
          aria-pressed={pestana === actual}
          onClick={() => {
            alAbrir?.();
            irATab?.(pestana);
          }}
        >
          <TarjetaKpi {...tarjeta} />
        </button>
      ) : (
        <TarjetaKpi key={tarjeta.etq} {...tarjeta} />
      ),
    )}
    {children}
  </div>
);

interface PropsParte {
  /** En gris, junto al título. */
  rotulo?: string;
  titulo: string;
  extra?: ReactNode;
  children: ReactNode;
}

export const Parte = ({ rotulo, titulo, extra, children }: PropsParte) => (
  <Bloque
    titulo={titulo}
    extra={
      <>
        {rotulo && <span className="ges-rotulo">{rotulo}</span>}
        {extra && <span className="ges-extra">{extra}</span>}
      </>
    }
  >
    {children}
  </Bloque>
);

export const Ficha = ({ rotulo, titulo, extra, children }: PropsParte) => (
  <li className="ges-ficha">
    {rotulo && <span className="ges-rotulo">{rotulo}</span>}
    <h3>{titulo}</h3>
    {extra && <div>{extra}</div>}
    {children}
  </li>
);

interface PropsFecha {
  rotulo: string;
  valor: string;
  alCambiar: (fecha: string) => void;
}

/** Mientras se teclea, el año pasa por 0002 o 20266. */
const esReal = (fecha: string): boolean => /^20\d\d-/.test(fecha);

/** Conserva la fecha anterior hasta que lo escrito sea otra de verdad. */
export function CampoFecha({ rotulo, valor, alCambiar }: PropsFecha) {
  const [escrita, escribir] = useState<string | null>(null);
  return (
    <label className="cab-selector">
      {rotulo}
      <input
        type="date"
        max="2099-12-31"
        value={escrita ?? valor}
        onChange={({ target }) => {
          escribir(target.value);
          if (esReal(target.value)) alCambiar(target.value);
        }}
        onBlur={() => escribir(null)}
      />
    </label>
  );
}
