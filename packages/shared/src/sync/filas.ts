// La forma en que viaja una fila, y la revisión de lo que llega.

import { base64Decode, base64Encode } from "../base/codec";
import { esRegistro } from "../base/leer";
import { fieldOf } from "../catalogo";
import {
  COLUMNAS_SYNC,
  MAX_BYTES_ADJUNTO,
  MAX_TEXTO_CELDA,
  TABLAS_OBRA,
  type TipoColumnaSync,
} from "./tablas";

type ValorSync = string | number | null | { $b64: string };
export type DatosSync = Record<string, ValorSync>;
type ValorBase = string | number | bigint | Uint8Array | null | undefined;

const RE_B64 = /^[A-Za-z0-9+/]*={0,2}$/;
/** El período que se mira lo elige cada equipo: no sale de él, y lo que llega no lo toca. */
const DE_CADA_EQUIPO = "corte";
const NO_VIAJAN = ["id", "hlc", "deleted", DE_CADA_EQUIPO];

type ResultadoDatos = { ok: true } | { ok: false; motivo: string };
const rechazo = (motivo: string): ResultadoDatos => ({ ok: false, motivo });

function falloBlob(valor: unknown): string | null {
  if (!esRegistro(valor) || Object.keys(valor).length !== 1 || typeof valor.$b64 !== "string") {
    return " debe ser { $b64 } o null.";
  }
  const texto = valor.$b64;
  if (texto.length % 4 !== 0 || !RE_B64.test(texto)) return ": base64 inválido.";
  const relleno = texto.endsWith("==") ? 2 : texto.endsWith("=") ? 1 : 0;
  return (texto.length / 4) * 3 - relleno > MAX_BYTES_ADJUNTO ? ": el adjunto supera 10 MB." : null;
}

function falloValor(donde: string, tipo: TipoColumnaSync, valor: unknown, maximo?: number): string | null {
  if (valor === null) return null;
  if (tipo === "blob") {
    const fallo = falloBlob(valor);
    return fallo && donde + fallo;
  }
  const texto = typeof valor === "string";
  const numero = Number.isFinite(valor);
  if (tipo === "escalar" && !texto && !numero) {
    return "Se esperaba texto, un número válido o una celda vacía.";
  }
  if (tipo === "num" && !numero) return "Se esperaba un número válido o una celda vacía.";
  if (tipo === "txt" && !texto) return "Se esperaba texto o una celda vacía.";
  return texto && valor.length > (maximo ?? MAX_TEXTO_CELDA) ? `${donde}: texto demasiado largo.` : null;
}

function falloAdjunto({ ref_tbl, ref_id }: Record<string, unknown>): string | null {
  if (ref_tbl != null && (ref_tbl === "adjuntos" || !(TABLAS_OBRA as readonly unknown[]).includes(ref_tbl))) {
    return `adjuntos.ref_tbl no es una tabla de la obra: ${String(ref_tbl).slice(0, 40)}`;
  }
  return typeof ref_id === "string" && ref_id.length > 100 ? "adjuntos.ref_id no válido." : null;
}

/** Lo que llega de fuera se revisa entero antes de tocar la base de datos. */
export function validarDatosFila(tabla: string, datos: unknown): ResultadoDatos {
  if (!Object.hasOwn(COLUMNAS_SYNC, tabla)) return rechazo(`Tabla desconocida: ${tabla}`);
  if (datos == null) return { ok: true };
  if (!esRegistro(datos)) return rechazo("data debe ser un objeto.");
  const columnas = COLUMNAS_SYNC[tabla]!;
  for (const columna of Object.keys(datos)) {
    if (!Object.hasOwn(columnas, columna)) {
      return rechazo(`Columna desconocida en ${tabla}: ${columna.slice(0, 50)}`);
    }
    const maximo = fieldOf(tabla, columna)?.max;
    const fallo = falloValor(`${tabla}.${columna}`, columnas[columna]!, datos[columna], maximo);
    if (fallo) return rechazo(fallo);
  }
  const fallo = tabla === "adjuntos" ? falloAdjunto(datos) : null;
  return fallo ? rechazo(fallo) : { ok: true };
}

export function filaAJson(
  fila: Readonly<Record<string, ValorBase>>,
  excluir: readonly string[] = NO_VIAJAN,
): DatosSync {
  const datos: DatosSync = {};
  for (const columna of Object.keys(fila)) {
    if (excluir.includes(columna)) continue;
    const valor = fila[columna];
    datos[columna] =
      valor instanceof Uint8Array
        ? { $b64: base64Encode(valor) }
        : typeof valor === "bigint"
          ? Number(valor)
          : (valor ?? null);
  }
  return datos;
}

export function jsonAFila(datos: Readonly<DatosSync>): Record<string, string | number | Uint8Array | null> {
  const fila: Record<string, string | number | Uint8Array | null> = {};
  for (const columna of Object.keys(datos)) {
    // La traen los programas y los archivos anteriores.
    if (columna === DE_CADA_EQUIPO) continue;
    const valor = datos[columna] ?? null;
    fila[columna] = typeof valor === "object" && valor && "$b64" in valor ? base64Decode(valor.$b64) : valor;
  }
  return fila;
}

export const mismoValor = (a: unknown, b: unknown) =>
  a === b || JSON.stringify(a ?? null) === JSON.stringify(b ?? null);

type Datos = Readonly<Record<string, unknown>> | null | undefined;

/** Las columnas que viajan y difieren. */
export const cambiadas = (antes: Datos, despues: Datos): string[] =>
  Object.keys({ ...antes, ...despues }).filter(
    columna => !NO_VIAJAN.includes(columna) && !mismoValor(antes?.[columna], despues?.[columna]),
  );

/** Las dos filas existen y solo difieren en esas columnas. */
export const soloCambia = (antes: Datos, despues: Datos, columnas: readonly string[]): boolean =>
  !!antes && !!despues && cambiadas(antes, despues).every(columna => columnas.includes(columna));

/** Quien solo elige otro período no cambia la obra. */
export const soloMira = (antes: Datos, despues: Datos): boolean =>
  !!antes && DE_CADA_EQUIPO in antes && soloCambia(antes, despues, []);
