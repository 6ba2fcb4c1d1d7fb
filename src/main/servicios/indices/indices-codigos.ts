// Con qué código, en qué base y en qué mes se busca el índice de un monomio.

import { MESES } from "@marevia/engine/util/textos";
import { ErrorUsuario } from "@marevia/shared/base/errores";
import { positivo } from "@marevia/shared/base/leer";
import type { Fila } from "@marevia/shared/catalogo";
import { areaIuValida, type BaseIu, baseIuDeMes, reagrupadoEn2025 } from "@marevia/shared/indices/iu";
import type { Biblioteca } from "../biblioteca/biblioteca";
import { type Lectura, numero, type Registro, texto } from "../filas";

export type LectorIu = Pick<Biblioteca, "valorIu">;
export type Monomio = Readonly<Fila<"reajuste_monomio">> & { num: number };

/**
 * Los campos de cada índice de un monomio: su código, su valor base y el de cada período, su peso y los del
 * adelanto y el enlace.
 */
export const INDICES_MONOMIO = [
  { iu: "iu", io: "io", valor: "valor", peso: "w1", iam: "iam", dic25: "iu_dic25" },
  { iu: "iu2", io: "io2", valor: "valor2", peso: "w2", iam: "iam2", dic25: "iu_dic25_2" },
  { iu: "iu3", io: "io3", valor: "valor3", peso: "w3", iam: "iam3", dic25: "iu_dic25_3" },
] as const;

export const monomiosDe = ({ db }: Lectura): Monomio[] =>
  db
    .listado("reajuste_monomio")
    .filter(
      (fila): fila is typeof fila & { num: number } => numero(fila.num) !== null && texto(fila.iu) !== "",
    );

export function exigirMonomios(sesion: Lectura): Monomio[] {
  const monomios = monomiosDe(sesion);
  if (monomios.length === 0)
    throw new ErrorUsuario("Registre primero los monomios de la fórmula en Reajuste.");
  return monomios;
}

export const siPositivo = (v: unknown): number | null => (positivo(v) ? v : null);

/** El mes "aaaamm" del índice de un período; en la versión 2, el del pago. Null sin una fecha legible. */
export function mesDelIndice(inicio: unknown, versionDos: boolean): string | null {
  const [, anio, mes] = /^(\d{4})-(\d{2})/.exec(texto(inicio)) ?? [];
  return anio ? sumarMeses(`${anio}${mes}`, versionDos ? 1 : 0) : null;
}

function sumarMeses(aaaamm: string, n: number): string {
  const meses = Number(aaaamm.slice(0, 4)) * 12 + Number(aaaamm.slice(4)) - 1 + n;
  return String(Math.floor(meses / 12) * 100 + (meses % 12) + 1);
}

export const rotuloMes = (aaaamm: string): string =>
  `${MESES[Number(aaaamm.slice(4)) - 1]}-${aaaamm.slice(2, 4)}`;

/** `iu25` solo lo tiene el primer índice del monomio. */
export function codigoEnBase({ iu, iu25 }: { iu?: unknown; iu25?: unknown }, base: BaseIu): string {
  const cod = texto(iu);
  return base === "1992" ? cod : texto(iu25) || (reagrupadoEn2025(cod) ?? cod);
}

/** El de uno de los índices de un monomio, vacío si no lo tiene. */
export const codigoDe = (m: Monomio, { iu }: (typeof INDICES_MONOMIO)[number], base: BaseIu): string =>
  codigoEnBase({ iu: m[iu], iu25: iu === "iu" ? m.iu25 : null }, base);

/** Dónde se busca un índice de ese mes; null si la obra no tiene un área válida para su base. */
export function plazaDe(proyecto: Registro, mes: string): { mes: string; base: BaseIu; area: string } | null {
  const base = baseIuDeMes(mes);
  const area = texto(base === "2025" ? proyecto.area_iu25 : proyecto.area_iu);
  return areaIuValida(base, area) ? { mes, base, area } : null;
}
export type Plaza = NonNullable<ReturnType<typeof plazaDe>>;

/** Hasta cuántos meses se corrige una fecha mal escrita. */
const MESES_CORREGIDOS = 24;

interface IndiceDeFecha {
  /** El que le corresponde ahora; null si su mes no está publicado. */
  valor: number | null;
  /** El publicado de su mes, cuando el usuario escribió otro. */
  publicado?: number;
}

/**
 * El índice de una fecha de la obra. Uno ya escrito que es el publicado de un mes cercano lo trajo el programa
 * antes de que se corrigiera la fecha, y la sigue; si no lo es de ninguno lo escribió el usuario, y se queda.
 */
export function indiceDeFecha(
  escrito: number | null,
  mes: string,
  publicadoEn: (aaaamm: string) => number | null,
): IndiceDeFecha {
  const publicado = publicadoEn(mes);
  if (escrito === null || escrito === publicado) return { valor: publicado };
  for (let n = 1; n <= MESES_CORREGIDOS; n++)
    if ([-n, n].some(k => publicadoEn(sumarMeses(mes, k)) === escrito)) return { valor: publicado };
  return publicado === null ? { valor: escrito } : { valor: escrito, publicado };
}

const MESES_A_CUENTA = 3;

/** El último publicado antes de ese mes, sin cambiar de base. */
export function indiceACuenta(
  biblioteca: LectorIu,
  cod: string,
  { mes, base, area }: Plaza,
): { valor: number; mes: string } | null {
  for (let atras = 1; atras <= MESES_A_CUENTA; atras++) {
    const anterior = sumarMeses(mes, -atras);
    if (baseIuDeMes(anterior) !== base) return null;
    const publicado = biblioteca.valorIu(area, cod, anterior, base);
    if (publicado) return { valor: publicado.valor, mes: anterior };
  }
  return null;
}
