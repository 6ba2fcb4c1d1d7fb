// La cabecera de cada pantalla: su icono, su título, su resumen y sus botones.
import type { ReactNode } from "react";
import { useEstado } from "../nucleo/estado";
import { Acciones } from "./Acciones";
import { AyudaFlujo } from "./AyudaFlujo";
import { BarraPeriodo, type PeriodoPropio } from "./BarraPeriodo";
import { Icono } from "./Icono";
import { ICONO_PANTALLA } from "./iconos";
import { PestanasHermanas } from "./PestanasHermanas";

export interface PropsCabecera {
  titulo: ReactNode;
  /** Recuento o resumen, bajo el título. */
  sub?: ReactNode;
  subTitulo?: string;
  /** Muestra la barra de períodos. */
  regla?: boolean;
  /** Para las pantallas que eligen un período propio en lugar del de corte. */
  periodo?: PeriodoPropio;
  /** Las acciones. */
  children?: ReactNode;
}

export function CabeceraPantalla({ titulo, sub, subTitulo, regla, periodo, children }: PropsCabecera) {
  const icono = useEstado(e => ICONO_PANTALLA[e.pantalla]);
  return (
    <header className="cabecera">
      <div className="cab-titulo">
        {icono && <Icono n={icono} t={20} />}
        <div className="cab-nombre">
          <h1>{titulo}</h1>
          {sub && (
            <div className="cab-sub" title={subTitulo ?? (typeof sub === "string" ? sub : undefined)}>
              {sub}
            </div>
          )}
        </div>
        <Acciones>{children}</Acciones>
        <AyudaFlujo />
      </div>
      <PestanasHermanas />
      {regla && <BarraPeriodo periodo={periodo} />}
    </header>
  );
}

export const SeparadorCabecera = () => <span className="cab-sep" aria-hidden="true" />;
