// Una obra con sus meses ya cerrados por el motor, lista para recibirse y liquidarse.
import type { ResultadoMotor } from "@marevia/engine/tipos";
import type { ContextoSesion } from "../db/apertura";
import type { ObraSesion } from "../db/sesion";
import { abrirObra, type Tablas } from "./obra-de-prueba";
import { PuenteMotor } from "./puente";

export interface ObraCerrada {
  sesion: ObraSesion;
  puente: PuenteMotor;
  r(): ResultadoMotor;
}

export const HOY = "2024-09-02";

export function cerrarMeses(sesion: ObraSesion, meses = 3): ObraCerrada {
  const puente = new PuenteMotor(
    sesion,
    () => {},
    () => HOY,
  );
  for (let corte = 1; corte <= meses; corte++) {
    sesion.guardarFilas("proyecto", [{ id: "proyecto", corte }]);
    const cierre = puente.cerrarPeriodo({ usuario: "Ana", fecha: HOY });
    if (!cierre.ok) throw new Error(cierre.mensaje);
  }
  return { sesion, puente, r: () => puente.resultado() };
}

export const cerrarObra = (ctx: ContextoSesion, tablas: Tablas = {}, meses?: number): ObraCerrada =>
  cerrarMeses(abrirObra(ctx, tablas), meses);
