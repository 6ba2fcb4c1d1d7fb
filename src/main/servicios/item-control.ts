// Cómo se escribe el hallazgo de una comprobación.
import type { FilaRevision, ResultadoMotor } from "@marevia/engine/tipos";
import { fechaPe } from "../../common/plazos-habiles";
import type { ItemControl } from "../../common/tipos-vistas";
import type { ObraSesion } from "../db/sesion";

/** Las comprobaciones de un área; `hoy` es una fecha ISO. */
export type Controlar = (sesion: ObraSesion, r: ResultadoMotor, hoy: string) => readonly ItemControl[];

type Hallazgo = [
  texto: string,
  valor: ItemControl["valor"],
  esperado: ItemControl["esperado"],
  ir: ItemControl["ir"],
];

const con =
  (estado: ItemControl["estado"]) =>
  (...[texto, valor, esperado, ir]: Hallazgo): ItemControl => ({
    texto,
    valor: fechaPe(valor) || valor,
    esperado,
    estado,
    ir,
  });

export const revisar = con("Revisar");
export const informar = con("Informativo");
export const conforme = con("OK");

/** El hallazgo como una fila de la Revisión. */
export const enRevision = ({ texto, valor, esperado, estado, ir, bloquea }: ItemControl): FilaRevision => ({
  comprobacion: texto,
  resultado: valor,
  criterio: String(esperado ?? ""),
  bloquea: bloquea === "Sí" ? "Sí" : "No",
  estado,
  hoja: ir,
});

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
