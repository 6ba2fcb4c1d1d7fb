// Las partes de la vista de metrados.

import type { Vistas } from "../../../respuestas";
import { invocarConAviso } from "../../nucleo/peticiones";

type Vista = Vistas["metrados"];

/** La vista, pedida con sus planillas. */
export type DatosMetrados = Extract<Vista, { readonly arbol: readonly object[] }>;
export type NodoMetrados = DatosMetrados["arbol"][number];
/** Las grillas piden filas a las que se les pueda leer cualquier campo. */
type Fila<F> = { readonly [C in keyof F]: F[C] };
type Planilla = NonNullable<DatosMetrados["planilla"]>;
export type FilaPlanilla = Fila<Planilla["filas"][number]>;
export type PlanillaPartida = Omit<Planilla, "filas"> & { readonly filas: readonly FilaPlanilla[] };
export type FilaContinua = Fila<NonNullable<DatosMetrados["continua"]>[number]>;
export type ResumenDiametro = PlanillaPartida["diametros"][number];

export const conPlanillas = (datos: Vista | null): DatosMetrados | null =>
  datos && "arbol" in datos ? (datos as DatosMetrados) : null;

/** Lo que responden las operaciones de la planilla que la pantalla usa. */
export interface RespuestaPlanilla {
  readonly id?: string | null;
  readonly item?: string;
  readonly cod?: string;
  readonly lineas?: number;
  /** De una planilla de sustento; null si tiene filas por revisar. */
  readonly total?: number | null;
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
