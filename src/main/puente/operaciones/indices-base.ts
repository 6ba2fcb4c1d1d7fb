// Los índices base (Io) de una fórmula recién copiada son los del mes del presupuesto.
import type { FilaSalida } from "@marevia/engine/tipos";
import { texto, vacio } from "@marevia/shared/base/leer";
import { baseIuDeMes } from "@marevia/shared/indices/iu";
import type { Registro } from "../../servicios/filas";
import { INDICES_MONOMIO } from "../../servicios/indices/indices-codigos";

/** El valor publicado de un índice en un mes "aaaamm", o null. */
export type IndicePublicado = (iu: string, mes: string, base: string, area: number) => number | null;

/** Diciembre de 2025 es la base: todos sus índices valen 100. */
const MES_BASE_2025 = "202512";

/** Completa los que faltan y dice cuántos; uno registrado no se toca, aunque sea 0. */
export function sugerirIo(
  monomios: readonly FilaSalida[],
  proyecto: Registro,
  indice: IndicePublicado,
): number {
  const [, anio, mesPpto] = /^(\d{4})-(\d{2})/.exec(texto(proyecto.fecha_ppto)) ?? [];
  const base = texto(proyecto.base_io);
  if (!anio || (base !== "1992" && base !== "2025")) return 0;
  const mes = `${anio}${mesPpto}`;
  const area = Number(base === "2025" ? proyecto.area_iu25 : proyecto.area_iu) || 0;
  const publicado = (iu: string): number | null => {
    const valor = area > 0 && baseIuDeMes(mes) === base ? indice(iu, mes, base, area) : null;
    return valor ?? (base === "2025" && mes === MES_BASE_2025 ? 100 : null);
  };

  let sugeridos = 0;
  for (const monomio of monomios) {
    for (const campos of INDICES_MONOMIO) {
      const iu = texto(monomio[campos.iu]);
      if (iu === "" || !vacio(monomio[campos.io])) continue;
      const valor = publicado(iu);
      if (valor === null || !Number.isFinite(valor) || valor <= 0) continue;
      monomio[campos.io] = valor;
      sugeridos++;
    }
  }
  return sugeridos;
}
