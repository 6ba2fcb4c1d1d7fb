// Las partes de la vista de metrados.

import type { Vistas } from "../../../main/engine/vistas";
import { invocarConAviso } from "../../nucleo/peticiones";

type Vista = Vistas["metrados"];

/** La vista, pedida con sus planillas. */
export type DatosMetrados = Extract<Vista, { readonly arbol: readonly object[] }>;
export type NodoMetrados = DatosMetrados["arbol"][number];
export type PlanillaPartida = NonNullable<DatosMetrados["planilla"]>;
export type FilaPlanilla = PlanillaPartida["filas"][number];
export type FilaContinua = NonNullable<DatosMetrados["continua"]>[number];
export type ResumenDiametro = PlanillaPartida["diametros"][number];

export const conPlanillas = (datos: Vista | null): DatosMetrados | null =>
  datos && "arbol" in datos ? (datos as DatosMetrados) : null;

/** Lo que responden las operaciones de la planilla que la pantalla usa. */
export interface RespuestaPlanilla {
  readonly id?: string | null;
  readonly item?: string;
  readonly cod?: string;
  readonly lineas?: number;
  readonly avisos?: readonly (string | { readonly campo: string; readonly mensaje: string })[];
}

/** Null si no se pudo; el usuario ya lo sabe. */
export const operar = (
  datos: { op: string } & Record<string, unknown>,
  textoOk?: string | ((respuesta: RespuestaPlanilla) => string),
): Promise<RespuestaPlanilla | null> =>
  invocarConAviso(
    "metrados:operar",
    datos,
    typeof textoOk === "function" ? respuesta => textoOk(respuesta as RespuestaPlanilla) : textoOk,
  ) as Promise<RespuestaPlanilla | null>;
