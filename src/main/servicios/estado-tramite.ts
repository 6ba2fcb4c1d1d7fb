// En qué va un trámite. Nadie cambia el «Borrador» con que nace: las fechas escritas dicen más que él.

import { esFecha } from "../../common/plazos-habiles";
import type { Fila } from "../../common/schema/index";
import { texto } from "./filas";

type Tramite<T extends "val_estado" | "liquidacion_tramite"> = Readonly<Partial<Fila<T>>> | null | undefined;
type Paso = readonly [cumplido: boolean, estado: string];

/** El que se eligió y, si es «Borrador» o ninguno, el último que muestran sus datos. */
const segunDatos = (elegido: unknown, pasos: readonly Paso[]): string => {
  const escrito = texto(elegido);
  if (escrito !== "" && escrito !== "Borrador") return escrito;
  return pasos.find(([cumplido]) => cumplido)?.[1] ?? escrito;
};

export const estadoDeValorizacion = (t: Tramite<"val_estado">): string =>
  segunDatos(t?.estado, [
    [esFecha(t?.f_subsana), "Subsanada"],
    [(t?.observado ?? 0) > 0, "Observada"],
    [esFecha(t?.f_presenta) || esFecha(t?.f_informe), "Presentada"],
  ]);

export const estadoDeLiquidacion = (t: Tramite<"liquidacion_tramite">): string =>
  segunDatos(t?.estado, [
    [esFecha(t?.f_pago), "Pagada"],
    [esFecha(t?.f_consentida), "Consentida"],
    [esFecha(t?.f_pronuncia), texto(t?.resultado) || "Con pronunciamiento"],
    [esFecha(t?.f_presenta), "Presentada"],
  ]);
