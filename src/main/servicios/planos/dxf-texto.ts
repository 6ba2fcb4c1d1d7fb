// El texto de un archivo DXF: cómo se decodifica, cómo se parte en pares y qué dice de sí mismo.
import { Registro, type TextoDxf } from "./dxf-valores";
import { ErrorPlano } from "./error-plano";

const CABECERA = 256 * 1024;
const CON_IDENTIDAD = 512 * 1024;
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

/** En qué se escribió el archivo, por su principio. Los textos se descifran uno a uno, cuando hacen falta. */
export function decodificarDxf(bytes: Buffer): TextoDxf {
  const inicio = esDibujo(bytes.toString("latin1", 0, CABECERA));
  const [, version = 0] = /\$ACADVER[ \t]*\r?\n[ \t]*1[ \t]*\r?\n[ \t]*AC(\d{4})/.exec(inicio) ?? [];
  const codificacion = Number(version) >= PRIMERA_UTF8 ? "utf8" : "latin1";
  if (codificacion === "utf8" && bytes.toString("utf8", 0, 3) === "\uFEFF") bytes.fill(" ", 0, 3);
  return { bytes, codificacion };
}

/** Una malla de terreno llega a millones; lo que pasa de aquí llenaría la memoria. */
const MAX_PARES = 5_000_000;

const CERO = 48;
const ESPACIO = 32;
const RETORNO = 13;
const SALTO = 10;

/** El código de grupo de la línea que va de `desde` a `hasta`. */
function codigoDeGrupo(bytes: Buffer, desde: number, hasta: number): number {
  let i = desde;
  while (bytes[i] === ESPACIO) i++;
  const primera = i;
  let codigo = 0;
  for (; i < hasta; i++) {
    const cifra = bytes[i]! - CERO;
    if (cifra < 0 || cifra > 9) break;
    codigo = codigo * 10 + cifra;
  }
  if (i > primera && (i === hasta || (i === hasta - 1 && bytes[i] === RETORNO))) return codigo;
  const linea = bytes.toString("latin1", desde, hasta).trim();
  const n = Number(linea);
  if (linea === "" || !Number.isFinite(n)) {
    throw new ErrorPlano("El archivo no es un DXF válido (código de grupo ilegible).");
  }
  return n;
}

function finDeLinea(bytes: Buffer, desde: number): number {
  let i = desde;
  while (i < bytes.length && bytes[i] !== SALTO) i++;
  return i;
}

/**
 * Las líneas van de dos en dos, un código y su valor, y cada código 0 empieza un registro. Da siempre el
 * mismo, ya con otros pares: quien lo necesite después debe copiarlo. Devuelve desde dónde seguir cuando haya
 * más archivo, o null si el dibujo terminó.
 */
export function* pares(texto: TextoDxf, esFinal = true): Generator<Registro, number | null> {
  const { bytes } = texto;
  const registro = new Registro(texto);
  let inicio = 0;
  for (let i = 0; ; ) {
    const finCodigo = finDeLinea(bytes, i);
    const desde = finCodigo + 1;
    const hasta = finDeLinea(bytes, desde);
    // Un código al final del archivo no tiene valor.
    if (desde >= bytes.length || (hasta >= bytes.length && !esFinal)) break;
    const codigo = codigoDeGrupo(bytes, i, finCodigo);
    if (codigo === 0) {
      if (registro.largo > 0) yield registro;
      registro.empezar(desde, hasta);
      if (registro.tipo === "EOF") return null;
      inicio = i;
    }
    // Lo que venga antes del primer registro son comentarios.
    else if (registro.largo === MAX_PARES) {
      throw new ErrorPlano(
        "El DXF tiene una entidad demasiado grande o está dañado. Expórtelo de nuevo sin ella.",
      );
    } else if (registro.largo > 0) registro.agregar(codigo, desde, hasta);
    i = hasta + 1;
    if (registro.largo === 0) inicio = i;
  }
  // Sin su fin, el archivo está cortado y su último registro también: medirlo daría otra cosa.
  return esFinal ? null : inicio;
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
