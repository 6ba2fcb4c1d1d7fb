// Los índices unificados que guarda la biblioteca: su catálogo y sus valores de cada mes.
import { ErrorUsuario } from "@marevia/shared/base/errores";
import { areaIuValida, esMesIu, NOMBRES_IU, REAGRUPADOS_2025 } from "@marevia/shared/indices/iu";
import { texto } from "../filas";
import type { FilasBiblioteca } from "./biblioteca-filas";

export interface ValorIndiceIu {
  base?: string;
  /** "1" a "6" en la base 1992 y "1" a "13" en la 2025. */
  area: string;
  cod: string;
  /** Mes, "aaaamm". */
  yyyymm: string;
  valor: number;
  tipo: string;
  fuente: string;
}
export interface IndicePublicado {
  valor: number;
  tipo: string;
}

/** Códigos que solo existen en la base 2025 y el que les toca en la de 1992. */
const EQUIVALENTE_1992: Readonly<Record<string, string>> = {
  "47-1": "47",
  "81": "30",
  "82": "06",
  "83": "39",
  "84": "44",
  "85": "51",
  "86": "54",
  "87": "61",
  "88": "60",
  "89": "66",
  "90": "72",
  "91": "30",
  "92": "32",
  "93": "39",
  "94": "48",
  "95": "49",
};

/** El código con que una obra de esa base lleva el índice; null cuando no tiene uno. */
export function adaptarIuSegunBase(iu: unknown, base: string): string | null {
  const cod = texto(iu);
  const destino = base === "2025" ? "2025" : "1992";
  const otro = (destino === "2025" ? REAGRUPADOS_2025 : EQUIVALENTE_1992)[cod];
  return [cod, otro].find(c => c !== undefined && NOMBRES_IU[destino].has(c)) ?? null;
}

/** Cada equipo agrega los códigos que falten, siempre con la misma identidad: no hay nada que subir. */
export function completarCatalogo(biblioteca: FilasBiblioteca): void {
  biblioteca.base.transaccion(() => {
    for (const base of ["1992", "2025"] as const) {
      const hay = new Set(catalogoIu(biblioteca, base).map(({ cod }) => cod));
      let ord = 0;
      for (const [cod, desc] of NOMBRES_IU[base]) {
        ord++;
        if (!hay.has(cod)) biblioteca.insertar("iu_catalogo", { base, cod, desc }, ord, false);
      }
    }
  });
}

export const catalogoIu = ({ base: sql }: FilasBiblioteca, base: string): { cod: string; desc: string }[] =>
  sql.filas(
    `SELECT cod, coalesce("desc", '') AS "desc" FROM iu_catalogo
     WHERE deleted = 0 AND base = ? ORDER BY ord, rowid`,
    base,
  );

export function valorIu(
  { base: sql }: FilasBiblioteca,
  area: string | number,
  cod: string,
  mes: string,
  base: string,
): IndicePublicado | null {
  const fila = sql.fila<{ valor: number; tipo: string | null }>(
    "SELECT valor, tipo FROM iu_valores WHERE base = ? AND area = ? AND cod = ? AND yyyymm = ? AND deleted = 0",
    base,
    area,
    cod,
    mes,
  );
  return fila ? { valor: Number(fila.valor), tipo: fila.tipo || "Definitivo" } : null;
}

export function ultimoMesIu({ base: sql }: FilasBiblioteca): string | null {
  const mes = sql.valor("SELECT max(yyyymm) FROM iu_valores WHERE deleted = 0");
  return mes == null ? null : String(mes);
}

/** Agrega o corrige los valores; devuelve cuántos cambiaron algo. */
export async function cargarValoresIu(
  biblioteca: FilasBiblioteca,
  valores: readonly ValorIndiceIu[],
): Promise<number> {
  const cambiados = biblioteca.base.transaccion(() => valores.filter(v => cargarValor(biblioteca, v)).length);
  if (cambiados > 0) await biblioteca.publicar();
  return cambiados;
}

function cargarValor(biblioteca: FilasBiblioteca, dado: ValorIndiceIu): boolean {
  const fila = { ...dado, base: dado.base ?? "1992" };
  const { base, area, cod, yyyymm, valor, tipo } = fila;
  if (!esMesIu(yyyymm) || !areaIuValida(base, area) || !Number.isFinite(valor) || valor <= 0) {
    throw new ErrorUsuario("Revise la base, área, mes y valor del índice IU.");
  }
  const previo = valorIu(biblioteca, area, cod, yyyymm, base);
  if (previo?.valor === valor && previo.tipo === tipo) return false;
  biblioteca.insertar("iu_valores", fila, 0);
  return true;
}
