// El texto de un archivo DXF: cómo se decodifica, cómo se parte en pares y qué dice de sí mismo.
import type { Par } from "./dxf-valores";
import { ErrorPlano } from "./error-plano";
import { copiar } from "./textos";

const CABECERA = 256 * 1024;
const CON_IDENTIDAD = 512 * 1024;
/** AutoCAD 2007: desde esa versión el archivo es UTF-8. */
const PRIMERA_UTF8 = 1021;

export function decodificarDxf(bytes: Buffer): string {
  const inicio = bytes.toString("latin1", 0, 32);
  if (inicio.startsWith("AutoCAD Binary DXF")) {
    throw new ErrorPlano(
      "El DXF está en formato binario. Guárdelo como DXF ASCII (en AutoCAD: Guardar como → DXF; en Opciones, formato ASCII).",
    );
  }
  if (/^AC10\d\d/.test(inicio)) {
    throw new ErrorPlano(
      "El archivo es un DWG. Guárdelo como DXF (en AutoCAD: Guardar como → DXF) y vuelva a cargarlo.",
    );
  }
  const version = /\$ACADVER[ \t]*\r?\n[ \t]*1[ \t]*\r?\n[ \t]*AC(\d{4})/.exec(
    bytes.toString("latin1", 0, CABECERA),
  )?.[1];
  const texto = bytes.toString(Number(version ?? 0) >= PRIMERA_UTF8 ? "utf8" : "latin1");
  return texto.startsWith("\uFEFF") ? texto.slice(1) : texto;
}

const CERO = 48;
const ESPACIO = 32;
const RETORNO = 13;

/** El código de grupo de la línea que va de `desde` a `hasta`. */
function codigoDeGrupo(texto: string, desde: number, hasta: number): number {
  let i = desde;
  while (texto.charCodeAt(i) === ESPACIO) i++;
  const primera = i;
  let codigo = 0;
  for (; i < hasta; i++) {
    const cifra = texto.charCodeAt(i) - CERO;
    if (cifra < 0 || cifra > 9) break;
    codigo = codigo * 10 + cifra;
  }
  if (i > primera && (i === hasta || (i === hasta - 1 && texto.charCodeAt(i) === RETORNO))) return codigo;
  const linea = texto.slice(desde, hasta).trim();
  const n = Number(linea);
  if (linea === "" || !Number.isFinite(n)) {
    throw new ErrorPlano("El archivo no es un DXF válido (código de grupo ilegible).");
  }
  return n;
}

/** Las líneas van de dos en dos: un código y su valor. */
export function* pares(texto: string): Generator<Par, void> {
  let i = 0;
  while (i < texto.length) {
    const finCodigo = texto.indexOf("\n", i);
    if (finCodigo < 0) return;
    const codigo = codigoDeGrupo(texto, i, finCodigo);
    const salto = texto.indexOf("\n", finCodigo + 1);
    const fin = salto < 0 ? texto.length : salto;
    const conRetorno = fin > finCodigo + 1 && texto.charCodeAt(fin - 1) === RETORNO;
    yield { codigo, valor: texto.slice(finCodigo + 1, conRetorno ? fin - 1 : fin) };
    i = fin + 1;
  }
}

/** El identificador que el dibujo conserva aunque cambie de nombre. */
export function huellaDxf(texto: string): string | null {
  const hallada = /\$FINGERPRINTGUID[ \t]*\r?\n[ \t]*2[ \t]*\r?\n[ \t]*(\{?[0-9a-f-]{20,}\}?)/i.exec(
    texto.slice(0, CON_IDENTIDAD),
  )?.[1];
  return hallada === undefined ? null : copiar(hallada.toUpperCase());
}

const METROS: Readonly<Record<number, number>> = {
  1: 0.0254,
  2: 0.3048,
  4: 0.001,
  5: 0.01,
  6: 1,
  7: 1000,
  10: 0.9144,
  14: 0.1,
};
/** Metros por unidad del dibujo según su `$INSUNITS`; null si no declara una conocida. */
export const metrosPorUnidadDxf = (insunits: number): number | null => METROS[insunits] ?? null;
