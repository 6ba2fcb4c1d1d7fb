// En qué va un trámite. Nadie cambia el «Borrador» con que nace: las fechas escritas dicen más que él.

import { texto } from "../base/leer";
import type { Fila } from "../catalogo";
import { diaDe } from "../cierres/calendario";

type Tramite<T extends "val_estado" | "liquidacion_tramite"> = Readonly<Partial<Fila<T>>> | null | undefined;
type Paso = readonly [cumplido: unknown, estado: string];

/** El que se eligió y, si es «Borrador» o ninguno, el último que muestran sus datos. */
const segunDatos = (elegido: unknown, pasos: readonly Paso[]): string => {
  const escrito = texto(elegido);
  if (escrito !== "" && escrito !== "Borrador") return escrito;
  return pasos.find(([cumplido]) => cumplido)?.[1] ?? escrito;
};

export const estadoDeValorizacion = (t: Tramite<"val_estado">): string =>
  segunDatos(t?.estado, [
    [diaDe(t?.f_subsana), "Subsanada"],
    [(t?.observado ?? 0) > 0, "Observada"],
    [diaDe(t?.f_presenta) || diaDe(t?.f_informe), "Presentada"],
  ]);

export const estadoDeLiquidacion = (t: Tramite<"liquidacion_tramite">): string =>
  segunDatos(t?.estado, [
    [diaDe(t?.f_pago), "Pagada"],
    [diaDe(t?.f_consentida), "Consentida"],
    [diaDe(t?.f_pronuncia), texto(t?.resultado) || "Con pronunciamiento"],
    [diaDe(t?.f_presenta), "Presentada"],
  ]);

/** Los cobros que pagan la valorización de su período: les rige el mismo plazo. */
export const pagaValorizacion = (concepto: unknown): boolean =>
  concepto === "Valorización" || concepto === "Detracción";
