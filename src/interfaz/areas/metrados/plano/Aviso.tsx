// Los avisos al sacar metrados de un plano: lo que hay que verificar antes de usar las cantidades.
import type { ReactNode } from "react";
import { Icono } from "../../../kit/Icono";

/** Siempre a la vista: de esto depende que las cantidades sirvan. */
export const Aviso = ({ children }: { children: ReactNode }) => (
  <p className="plano-aviso">
    <Icono n="alerta" t={13} /> {children}
  </p>
);
