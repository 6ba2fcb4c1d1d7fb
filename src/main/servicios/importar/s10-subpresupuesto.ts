// El subpresupuesto de un libro de S10 que se suma a una obra.
import { FORMULA_CONTRATO } from "@marevia/shared/cierres/formulas";
import type { PasoEdicion } from "../../db/ediciones";
import type { ObraSesion } from "../../db/sesion";
import { clave, proyectoDe, texto } from "../filas";
import { COD_SUBP, conSubpresupuestos, todosSubpresupuestos } from "../presupuesto/subpresupuestos-filas";
import { pasosUnico, UNICO } from "../presupuesto/subpresupuestos-operar";

export interface SubpresupuestoDeLibro {
  cod: string;
  desc: string;
}

/** «002 ARQUITECTURA». */
function leerRotulo(rotulo: unknown): SubpresupuestoDeLibro | null {
  const [cod = "", ...desc] = texto(rotulo).split(/\s+/);
  return COD_SUBP.test(cod) ? { cod, desc: desc.join(" ") } : null;
}

/** El de las partidas que la obra ya tiene, si todavía no se dividió. */
const porCrear = (sesion: ObraSesion): SubpresupuestoDeLibro | null =>
  conSubpresupuestos(sesion)
    ? null
    : (leerRotulo(proyectoDe(sesion)?.subp_libro) ?? { cod: UNICO, desc: "" });

/** El que nombra el libro y la obra no tiene. */
export function subpresupuestoNuevo(sesion: ObraSesion, rotulo: string): SubpresupuestoDeLibro | null {
  const nuevo = leerRotulo(rotulo);
  if (!nuevo || sesion.db.contar("partidas") === 0) return null;
  const hay = todosSubpresupuestos(sesion).map(({ cod }) => clave(cod));
  const primero = porCrear(sesion)?.cod;
  return hay.includes(nuevo.cod) || primero === nuevo.cod || hay.includes(primero ?? "") ? null : nuevo;
}

export function pasosAparte(sesion: ObraSesion, nuevo: SubpresupuestoDeLibro): PasoEdicion[] {
  const primero = porCrear(sesion);
  return [
    ...(primero ? pasosUnico(sesion, primero) : []),
    { tabla: "subpresupuestos", filas: [{ ...nuevo, tipo: "Expediente", formula: FORMULA_CONTRATO }] },
  ];
}
