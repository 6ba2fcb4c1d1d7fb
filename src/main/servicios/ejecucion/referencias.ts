// La referencia que lleva cada avance, costo y cobro desde que nace.
import { texto } from "@marevia/shared/base/leer";
import type { ObraSesion } from "../../db/sesion";
import type { Pedido } from "../operaciones";

const PREFIJOS = { avances: "AV-", costos: "CO-", cobros: "CB-" } as const;
type ConReferencia = keyof typeof PREFIJOS;

interface Serie {
  prefijo: string;
  numero: number;
  ancho: number;
}
const escribir = ({ prefijo, numero, ancho }: Serie): string => prefijo + String(numero).padStart(ancho, "0");

/** Da una tras otra: siguen la numeración que más usa la obra, con las escritas que llegan a la vez. */
export function referencias(
  { db }: ObraSesion,
  tabla: ConReferencia,
  llegan: readonly Pedido[] = [],
): () => string {
  const series = new Map<string, Serie & { usos: number; ultimo: number }>();
  const usadas = new Set<string>();
  for (const [i, { ref }] of [...db.listado(tabla), ...llegan].entries()) {
    const escrita = texto(ref);
    usadas.add(escrita.toUpperCase());
    // Con más de 15 cifras un número ya no distingue al siguiente.
    const [, prefijo, digitos] = /^(\p{L}[\p{L}-]*)(\d{1,15})$/u.exec(escrita) ?? [];
    if (prefijo === undefined || digitos === undefined) continue;
    const clave = prefijo.toUpperCase();
    const serie = series.get(clave) ?? { prefijo, numero: 0, ancho: 0, usos: 0, ultimo: 0 };
    series.set(clave, {
      ...serie,
      numero: Math.max(serie.numero, Number(digitos)),
      ancho: digitos.length,
      usos: serie.usos + 1,
      ultimo: i,
    });
  }
  const [mayor] = [...series.values()].sort((a, b) => b.usos - a.usos || b.ultimo - a.ultimo);
  const serie = { prefijo: PREFIJOS[tabla], ancho: 3, numero: 0, ...mayor };
  return () => {
    do serie.numero++;
    while (usadas.has(escribir(serie).toUpperCase()));
    return escribir(serie);
  };
}

/** Las filas nuevas que nadie numeró. */
export function conSuReferencia(
  sesion: ObraSesion,
  tabla: "costos" | "cobros",
  filas: readonly Pedido[],
): readonly Pedido[] {
  const sinNumero = ({ id, ref }: Pedido) =>
    texto(ref) === "" && (typeof id !== "string" || !sesion.db.obtener(tabla, id));
  if (!filas.some(sinNumero)) return filas;
  const ref = referencias(sesion, tabla, filas);
  return filas.map(fila => (sinNumero(fila) ? { ...fila, ref: ref() } : fila));
}
