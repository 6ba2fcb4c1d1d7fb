// Las versiones del programa y una ampliación de plazo por lluvias.
import type { Registro } from "./tipos";

/** La del contrato, que controla abril. */
export const PROGRAMA_CONTRACTUAL = {
  tipo: "Contractual",
  motivo: "Programa presentado para el perfeccionamiento del contrato",
  doc: "Contrato N° 012-2026-MDT",
  aprobada: "2026-03-30",
} as const;

export const AMPLIACION = {
  cod: "AP-01",
  causal: "a) Atraso o paralización no atribuible al contratista",
  f_ini: "2026-05-04",
  as_ini: "9",
  f_fin: "2026-05-06",
  as_fin: "10",
  f_solicitud: "2026-05-12",
  dias_sol: 3,
  f_opinion: "2026-05-15",
  dias_sup: 3,
  resolucion: "R.G.M. N° 031-2026-MDT",
  res_fecha: "2026-05-21",
  autoridad: "Gerencia municipal",
  dias_apr: 3,
  estado: "Aprobada",
  sust: "Registro de lluvias del 4 al 6 de mayo",
} as const satisfies Registro<"ampliaciones">;

/** La que sigue a la ampliación. */
export const PROGRAMA_ACTUALIZADO = {
  tipo: "Actualizado por ampliación",
  motivo: "Tres días más por lluvias y el subdren del AD-01",
  doc: AMPLIACION.cod,
  aprobada: "2026-05-27",
} as const;
