/**
 * Converts bytes to Base64 and back, in the standard and URL alphabets. Both encoders share
 * codificar and differ in the last two signs and the padding; one decoder reads either. Text goes
 * through utf8 first.
 */
const ESTANDAR = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/";
const PARA_URL = `${ESTANDAR.slice(0, 62)}-_`;
const VALOR = new Map([...ESTANDAR, ...PARA_URL].map((c, i) => [c, i % 64]));

export const utf8 = (texto: string): Uint8Array => new TextEncoder().encode(texto);

function codificar(bytes: Uint8Array, alfabeto: string): string {
  let texto = "";
  for (let i = 0; i < bytes.length; i += 3) {
    const n = (bytes[i]! << 16) | ((bytes[i + 1] ?? 0) << 8) | (bytes[i + 2] ?? 0);
    // One leftover byte needs two signs and two need three: "M" gives "TQ", which base64Encode
    // pads to "TQ==".
    const cifras = Math.min(bytes.length - i, 3) + 1;
    for (let k = 0; k < cifras; k++) texto += alfabeto[(n >> (18 - 6 * k)) & 63];
  }
  return texto;
}

export function base64Encode(bytes: Uint8Array): string {
  const texto = codificar(bytes, ESTANDAR);
  return texto.padEnd(Math.ceil(texto.length / 4) * 4, "=");
}

export const base64urlEncode = (bytes: Uint8Array): string => codificar(bytes, PARA_URL);

/** Acepta los dos alfabetos, con o sin relleno. */
export function base64Decode(texto: string): Uint8Array {
  const limpio = texto.replace(/=+$/, "");
  // A single leftover sign carries only 6 bits, too few for a byte.
  if (!/^[A-Za-z0-9+/_-]*$/.test(limpio) || limpio.length % 4 === 1) throw new Error("Base64 inválido");
  const bytes = new Uint8Array(Math.floor((limpio.length * 3) / 4));
  let acumulado = 0;
  let bits = 0;
  let n = 0;
  for (const c of limpio) {
    acumulado = ((acumulado << 6) | VALOR.get(c)!) & 0xffff;
    bits += 6;
    if (bits >= 8) {
      bits -= 8;
      bytes[n++] = (acumulado >> bits) & 255;
    }
  }
  return bytes;
}
export const base64urlDecode = base64Decode;
