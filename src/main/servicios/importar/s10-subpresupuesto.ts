// El subpresupuesto de un libro de S10 que se suma a una obra.
import { FORMULA_CONTRATO } from "@marevia/shared/cierres/formulas";
import type { PasoEdicion } from "../../db/ediciones";
import type { ObraSesion } from "../../db/sesion";
import { clave } from "../filas";
import { COD_SUBP, conSubpresupuestos, todosSubpresupuestos } from "../presupuesto/subpresupuestos-filas";
import { pasosUnico, UNICO } from "../presupuesto/subpresupuestos-operar";

export interface SubpresupuestoNuevo {
  cod: string;
  desc: string;
}

/** El que nombra el libro («002 ARQUITECTURA») y la obra no tiene. */
export function subpresupuestoNuevo(sesion: ObraSesion, rotulo: string): SubpresupuestoNuevo | null {
  const [cod = "", ...desc] = rotulo.trim().split(/\s+/);
  if (!COD_SUBP.test(cod) || sesion.db.contar("partidas") === 0) return null;
  const hay = todosSubpresupuestos(sesion).map(fila => clave(fila.cod));
  // El de las partidas que la obra ya tiene.
  const porCrear = conSubpresupuestos(sesion) ? [] : [UNICO];
  return hay.includes(cod) || porCrear.some(unico => unico === cod || hay.includes(unico))
    ? null
    : { cod, desc: desc.join(" ") };
}

export const pasosAparte = (sesion: ObraSesion, nuevo: SubpresupuestoNuevo): PasoEdicion[] => [
  ...(conSubpresupuestos(sesion) ? [] : pasosUnico(sesion)),
  { tabla: "subpresupuestos", filas: [{ ...nuevo, tipo: "Expediente", formula: FORMULA_CONTRATO }] },
];
