// El texto de un archivo DXF: cómo se decodifica, cómo se parte en pares y qué dice de sí mismo.
import type { Par } from "./dxf-valores";
import { ErrorPlano } from "./error-plano";

const CABECERA = 256 * 1024;
const CON_IDENTIDAD = 512 * 1024;
const TROZO = 512 * 1024;
/** AutoCAD 2007: desde esa versión el archivo es UTF-8. */
const PRIMERA_UTF8 = 1021;

const esDibujo = (inicio: string): string => {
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
  return inicio;
};

/** El texto del archivo en trozos de líneas enteras: de una sola vez detendría a las demás ventanas. */
export function* decodificarDxf(bytes: Buffer): Generator<string, void> {
  const inicio = esDibujo(bytes.toString("latin1", 0, CABECERA));
  const [, version = 0] = /\$ACADVER[ \t]*\r?\n[ \t]*1[ \t]*\r?\n[ \t]*AC(\d{4})/.exec(inicio) ?? [];
  const codificacion = Number(version) >= PRIMERA_UTF8 ? "utf8" : "latin1";
  const marca = codificacion === "utf8" && bytes.toString("utf8", 0, 3) === "\uFEFF";
  for (let i = marca ? 3 : 0; i < bytes.length; ) {
    const salto = bytes.indexOf(10, i + TROZO);
    const fin = salto < 0 ? bytes.length : salto + 1;
    yield bytes.toString(codificacion, i, fin);
    i = fin;
  }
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

/** Las líneas van de dos en dos: un código y su valor. Cada trozo trae líneas enteras. */
export function* pares(trozos: Iterable<string>): Generator<Par, void> {
  let codigo: number | null = null;
  for (const texto of trozos) {
    for (let i = 0; i < texto.length; ) {
      const salto = texto.indexOf("\n", i);
      const fin = salto < 0 ? texto.length : salto;
      if (codigo === null) {
        // Un código al final del archivo no tiene valor.
        if (salto < 0) return;
        codigo = codigoDeGrupo(texto, i, fin);
      } else {
        const conRetorno = fin > i && texto.charCodeAt(fin - 1) === RETORNO;
        yield { codigo, valor: texto.slice(i, conRetorno ? fin - 1 : fin) };
        codigo = null;
      }
      i = fin + 1;
    }
  }
}

/** El identificador que el dibujo conserva aunque cambie de nombre. */
export const huellaDxf = (bytes: Buffer): string | null =>
  /\$FINGERPRINTGUID[ \t]*\r?\n[ \t]*2[ \t]*\r?\n[ \t]*(\{?[0-9a-f-]{20,}\}?)/i
    .exec(bytes.toString("latin1", 0, CON_IDENTIDAD))?.[1]
    ?.toUpperCase() ?? null;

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
