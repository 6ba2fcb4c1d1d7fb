// Lo que muestran las pantallas, por nombre.
import type { ResultadoMotor } from "@marevia/engine/tipos";
import type { NombreVista } from "@marevia/shared/programa/ipc";
import type { CabeceraVista, DatosVista } from "@marevia/shared/programa/tipos-vistas";
import type { ObraSesion } from "../../db/sesion";
import { proyectoDe } from "../../servicios/filas";
import type { PuenteMotor } from "../puente";
import { VISTAS_CIERRE } from "./cierre";
import { cabecera, type Parametros, type Vista } from "./comunes";
import { VISTAS_CONTRATO } from "./contrato";
import { VISTAS_EJECUCION } from "./ejecucion";
import { VISTAS_GESTION } from "./gestion";
import { VISTAS_PRESUPUESTO } from "./presupuesto";

/**
 * A name repeated across groups would silently keep the builder spread last. The satisfies clause
 * makes compilation fail if a NombreVista has no builder.
 */
const VISTAS = {
  ...VISTAS_PRESUPUESTO,
  ...VISTAS_CONTRATO,
  ...VISTAS_EJECUCION,
  ...VISTAS_CIERRE,
  ...VISTAS_GESTION,
} satisfies Readonly<Record<NombreVista, Vista>>;

/** Lo que trae cada vista, como lo declara quien la arma. */
export type Vistas = {
  /**
   * Derived from each builder's return type, so changing what a view returns changes this type
   * with no second declaration to update.
   */
  readonly [N in NombreVista]: { readonly _cab: CabeceraVista } & ReturnType<(typeof VISTAS)[N]>;
};

/** Una vista al día con la obra. */
export const construirVista = (
  sesion: ObraSesion,
  motor: PuenteMotor,
  vista: NombreVista,
  params: Parametros = {},
): DatosVista => construirVistaCon(sesion, motor, vista, params, motor.resultado());

function construirVistaCon(
  sesion: ObraSesion,
  motor: PuenteMotor,
  vista: NombreVista,
  params: Parametros,
  r: ResultadoMotor,
): DatosVista {
  // The name may come from outside the type system at run time. Checking own properties rejects
  // inherited ones such as "toString", which a plain lookup would find and call.
  if (!Object.hasOwn(VISTAS, vista)) throw new Error(`Vista desconocida: ${vista}`);
  const cab = cabecera(sesion, r);
  const proyecto = proyectoDe(sesion);
  // The view is spread after the header, so a builder that returns its own _cab, as informe does,
  // replaces this one.
  return { _cab: cab, ...VISTAS[vista]({ sesion, motor, r, params, hoy: motor.hoyIso(), cab, proyecto }) };
}
