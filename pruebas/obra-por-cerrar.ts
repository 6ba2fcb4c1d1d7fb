// Una obra grande lista para cerrar sus meses uno tras otro, como los cierra quien la lleva.
import { addDays } from "@marevia/shared/base/dates";
import { NP_MAX } from "@marevia/shared/base/periodos";
import type { ObraSesion } from "../src/main/db/sesion";
import { PuenteMotor } from "../src/main/puente/puente";
import { type MedidasObra, type ObraGrande, obraGrande } from "./obra-grande";

/**
 * Replaces the start date that obraGrande gives the project, so month 1 begins on the first day of
 * the year.
 */
const INICIO = "2025-01-01";
const DIAS_DEL_MES = 30.4;

/** Con sus documentos y los índices de su fórmula. */
export function obraPorCerrar({ periodos = 12, avancesPorPeriodo = 200, ...resto }: MedidasObra): ObraGrande {
  const grande = obraGrande({ periodos, avancesPorPeriodo, ...resto });
  // Rounds up to whole days: 12 × 30.4 = 364.8 becomes 365.
  const plazo = Math.ceil(periodos * DIAS_DEL_MES);
  // The cut-off goes back to 1 so that closing starts from the first month; obraGrande leaves it
  // at the last.
  Object.assign(grande.proyecto[0]!, {
    ...{ codigo: "G-1", corte: 1, inicio: INICIO, fecha_ppto: "2024-11-01", modif_val: "Independiente" },
    ...{ plazo, plazo_orig: plazo, ded_ad: "Sí", ret: 0.05, reaj_tipo: "Fórmula polinómica" },
  });
  for (const partida of grande.contrato) Object.assign(partida, { doc: "Contrato", fecha: "2024-12-01" });
  for (const monomio of grande.reajuste_monomio) monomio.iu_dic25 = 100;
  // Relies on the rows coming grouped by month, avancesPorPeriodo in each. With 200 per month, row
  // 205 is dated 2025-02-07. Date.UTC carries months beyond December into the next year.
  grande.avances.forEach((avance, i) => {
    const dia = new Date(Date.UTC(2025, Math.floor(i / avancesPorPeriodo), 2 + (i % 25)));
    Object.assign(avance, { doc: "Planilla", fecha: dia.toISOString().slice(0, 10) });
  });
  return grande;
}

/** Quien la calcula después de terminado el plazo. */
export function puentePorCerrar(sesion: ObraSesion): PuenteMotor {
  const { plazo } = sesion.db.obtener("proyecto", "proyecto")!;
  // The date is worked out once from the stored term, so it stays fixed while the months are
  // closed.
  const hoy = addDays(INICIO, Number(plazo) + DIAS_DEL_MES);
  return new PuenteMotor(
    sesion,
    () => {},
    () => hoy,
  );
}

/**
 * Closes the month at the current cut-off and then moves it forward, so repeated calls close
 * consecutive months. A failed closing throws before the cut-off moves, and NP_MAX is its ceiling.
 */
export function cerrarMes(sesion: ObraSesion, puente: PuenteMotor): void {
  const { corte } = sesion.db.obtener("proyecto", "proyecto")!;
  const cierre = puente.cerrarPeriodo({ usuario: "Ana", fecha: `${puente.hoyIso()}T10:00:00` });
  if (!cierre.ok) throw new Error(`${cierre.mensaje} ${cierre.detalle}`);
  sesion.guardarFilas("proyecto", [{ id: "proyecto", corte: Math.min(NP_MAX, Number(corte) + 1) }]);
}
