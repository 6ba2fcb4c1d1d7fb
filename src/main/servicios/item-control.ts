// Cómo se escribe el hallazgo de una comprobación.
import type { FilaRevision, ResultadoMotor } from "@marevia/engine/tipos";
import { fechaPe } from "@marevia/shared/norma/plazos-habiles";
import type { NombreHoja } from "@marevia/shared/programa/hojas";
import type { ObraSesion } from "../db/sesion";

/** Un hallazgo de las comprobaciones de un área; la Revisión lo muestra como una fila más. */
export interface ItemControl extends FilaRevision {
  estado: "OK" | "Revisar" | "Informativo";
  /** La pantalla donde se corrige; vacío si no hay una. */
  hoja: NombreHoja | "";
}

/** Las comprobaciones de un área; `hoy` es una fecha ISO. */
export type Controlar = (sesion: ObraSesion, r: ResultadoMotor, hoy: string) => readonly ItemControl[];

type Hallazgo = [
  /** Una frase completa: dice el registro, la regla y, si corresponde, la cita legal. */
  texto: string,
  valor: string | number | null,
  esperado: string | number | null,
  ir: ItemControl["hoja"],
];

const con =
  (estado: ItemControl["estado"]) =>
  (...[comprobacion, resultado, esperado, hoja]: Hallazgo): ItemControl => ({
    comprobacion,
    resultado: fechaPe(resultado) || resultado,
    criterio: String(esperado ?? ""),
    bloquea: "No",
    estado,
    hoja,
  });

export const revisar = con("Revisar");
export const informar = con("Informativo");
export const conforme = con("OK");

/** Lo que impide cerrar el período: también lo rechaza `puente/bloqueos-cierre.ts`. */
export const bloquear = (...hallazgo: Hallazgo): ItemControl => ({ ...revisar(...hallazgo), bloquea: "Sí" });

/** La forma del texto que concuerda con la cantidad. */
export const segun = (n: number, uno: string, varios: string): string => (n === 1 ? uno : varios);

/** La "s" de más de uno. */
export const plural = (n: number): string => (n > 1 ? "s" : "");

/** La observación sin la palabra que dice su gravedad, si es una de esas. */
export const sinGravedad = (estado: string, palabras: readonly string[] = ["Revisar", "Aviso"]): string =>
  palabras.some(palabra => estado.startsWith(`${palabra}: `))
    ? estado.slice(estado.indexOf(": ") + 2)
    : estado;

/** Los primeros; "…" dice que hay más. */
export const listaCorta = <T>(
  elementos: readonly T[],
  escribir: (elemento: T) => string = String,
  maximo = 4,
): string => elementos.slice(0, maximo).map(escribir).join(", ") + (elementos.length > maximo ? "…" : "");
