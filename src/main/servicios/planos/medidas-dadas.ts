// Las medidas que los planos dieron a cada elemento: lo que en la planilla no coincide con ninguna lo corrigió
// alguien. De cada una se guarda solo su resumen.
import { createHash } from "node:crypto";
import { texto } from "@marevia/shared/base/leer";
import { MEDIDAS_PLANOS } from "../../db/apertura";
import type { ObraDb } from "../../db/filas/obra-db";

const LARGO = 10;
/** Las más viejas se olvidan: sus filas se tratan como corregidas. */
const MAXIMO = 60_000;

export function resumenMedidas(elemento: string, medidas: readonly unknown[]): string {
  const valores = medidas.map(valor => (typeof valor === "number" ? Number(valor.toFixed(6)) : texto(valor)));
  return createHash("sha256")
    .update(JSON.stringify([elemento, ...valores]))
    .digest("hex")
    .slice(0, LARGO);
}

const guardadas = (db: ObraDb): string[] => db.getLocal(MEDIDAS_PLANOS)?.split(" ") ?? [];

export const medidasDadas = (db: ObraDb): ReadonlySet<string> => new Set(guardadas(db));

export const recordarMedidas = (db: ObraDb, nuevas: readonly string[]): void =>
  db.setLocal(MEDIDAS_PLANOS, [...new Set([...guardadas(db), ...nuevas])].slice(-MAXIMO).join(" "));
