// La regla del 80 %: lo valorizado acumulado frente a lo programado, por período.

import type { ResultadoMotor } from "@marevia/engine/tipos";
import { r2 } from "@marevia/shared/base/round";
import { leerBase } from "@marevia/shared/cierres/bases";
import { etiquetaImpuesto } from "@marevia/shared/texto/internacional";
import { type Lectura, numero, proyectoDe, texto } from "../filas";
import { cierresCerrados } from "../periodos-cerrados";
import { leerSnapshot, reprogramadaDesde, versionesVigentes } from "./programa-versiones";

export const BASE80_VALORIZACION = "Valorización sin IGV";
export const BASE80_CD = "Costo directo";
export type Base80 = typeof BASE80_VALORIZACION | typeof BASE80_CD;

export const base80De = (proyecto: { readonly base80?: unknown } | null): Base80 =>
  texto(proyecto?.base80) === BASE80_VALORIZACION ? BASE80_VALORIZACION : BASE80_CD;

export const rotuloBase80 = (base: Base80): string =>
  base === BASE80_CD
    ? "costo directo"
    : `valorización sin ${etiquetaImpuesto()}: CD + GG + utilidad, sin reajuste`;

/** Un 80 % exacto no está por debajo, aunque el binario quede un pelo corto. */
export const estaBajo80 = (ia: number | null | undefined): boolean =>
  typeof ia === "number" && ia < 0.8 - 1e-9;

/** En porcentaje; lo que no llega al 80 % nunca se lee como 80.00. */
export const porcentaje80 = (ia: number): number =>
  estaBajo80(ia) ? Math.min(r2(ia * 100), 79.99) : r2(ia * 100);

/** Los montos son acumulados; los de la base elegida, en `prog` y `ejec`. */
export interface Indicador80 {
  per: number;
  mes: string;
  cdProg: number | null;
  cdEjec: number | null;
  prog: number | null;
  ejec: number | null;
  /** Ejecutado ÷ programado, sin redondear. */
  ia: number | null;
  cdProgAcel: number | null;
  progAcel: number | null;
  iaAcel: number | null;
  base: Base80;
  /** Convierte un costo directo en valorización; 1 cuando se compara el costo directo. */
  factor: number;
}

/** Lo que el contrato vigente valoriza por cada sol de costo directo. */
export function factorValorizacion({ presupuesto: { vigente } }: ResultadoMotor): number {
  const cd = numero(vigente.cd);
  return cd ? 1 + (numero(vigente.gg) ?? 0) / cd + (numero(vigente.ut) ?? 0) / cd : 1;
}

const cociente = (ejecutado: number | null, programado: number | null): number | null =>
  ejecutado !== null && programado ? ejecutado / programado : null;

export function indicadores80(sesion: Lectura, r: ResultadoMotor, otraBase?: Base80): readonly Indicador80[] {
  const base = otraBase ?? base80De(proyectoDe(sesion));
  const deHoy = factorValorizacion(r);
  const cerrados = cierresCerrados(sesion);
  const enCentimos = (monto: number | null) => (monto === null ? null : r2(monto));
  const { acelerado } = versionesVigentes(sesion);
  const congelado = acelerado && leerSnapshot(acelerado);
  const rigeDesde = acelerado?.desde ?? 1;
  const reprogramada = reprogramadaDesde(sesion);
  let valorizado = 0;
  let cdAcelerado = 0;
  return r.calendario.map(({ per, mes, estado, cde, cdpa, cdea, v }) => {
    valorizado = r2(valorizado + (numero(v) ?? 0));
    const comoSeEjecuto = per < reprogramada && estado === "Cerrado";
    cdAcelerado = r2(cdAcelerado + (numero(comoSeEjecuto ? cde : congelado?.cd[per - 1]) ?? 0));
    const [cdProg, cdEjec] = [numero(cdpa), numero(cdea)];
    const cdProgAcel = congelado && per >= rigeDesde ? cdAcelerado : null;
    // Un mes cerrado conserva el del contrato de entonces.
    const alCerrar = numero(leerBase(cerrados.get(per) ?? {}, "~factor"));
    const factor = base === BASE80_CD ? 1 : (alCerrar ?? deHoy);
    const enBase = (cd: number | null) => (cd === null ? null : cd * factor);
    const ejec = base === BASE80_CD || cdEjec === null ? cdEjec : valorizado;
    return {
      per,
      mes,
      cdProg,
      cdEjec,
      prog: enCentimos(enBase(cdProg)),
      ejec,
      ia: cociente(ejec, enBase(cdProg)),
      cdProgAcel,
      progAcel: enCentimos(enBase(cdProgAcel)),
      iaAcel: cociente(ejec, enBase(cdProgAcel)),
      base,
      factor,
    };
  });
}
