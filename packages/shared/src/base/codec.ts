// De bytes a texto en base 64 y de vuelta: fotos, adjuntos y otros archivos.
const ESTANDAR = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/";
const PARA_URL = `${ESTANDAR.slice(0, 62)}-_`;
const NINGUNO = 255;
const VALOR = new Uint8Array(128).fill(NINGUNO);
for (const alfabeto of [ESTANDAR, PARA_URL]) for (let i = 0; i < 64; i++) VALOR[alfabeto.charCodeAt(i)] = i;

const CODIFICADOR = new TextEncoder();
const DECODIFICADOR = new TextDecoder();
const CIFRAS = CODIFICADOR.encode(ESTANDAR);

export const utf8 = (texto: string): Uint8Array => CODIFICADOR.encode(texto);

// Por bytes y no por texto: un adjunto de 10 MB no puede detener el programa dos segundos.
export function base64Encode(bytes: Uint8Array): string {
  const salida = new Uint8Array(Math.ceil(bytes.length / 3) * 4).fill(61);
  let k = 0;
  for (let i = 0; i < bytes.length; i += 3) {
    const n = (bytes[i]! << 16) | ((bytes[i + 1] ?? 0) << 8) | (bytes[i + 2] ?? 0);
    salida[k++] = CIFRAS[n >> 18]!;
    salida[k++] = CIFRAS[(n >> 12) & 63]!;
    if (i + 1 < bytes.length) salida[k++] = CIFRAS[(n >> 6) & 63]!;
    if (i + 2 < bytes.length) salida[k++] = CIFRAS[n & 63]!;
  }
  return DECODIFICADOR.decode(salida);
}

/** Acepta los dos alfabetos, con o sin relleno. */
export function base64Decode(texto: string): Uint8Array {
  let largo = texto.length;
  while (largo > 0 && texto.charCodeAt(largo - 1) === 61) largo--;
  if (largo % 4 === 1) throw new Error("Base64 inválido");
  const bytes = new Uint8Array(Math.floor((largo * 3) / 4));
  let acumulado = 0;
  let bits = 0;
  let n = 0;
  for (let i = 0; i < largo; i++) {
    const valor = VALOR[texto.charCodeAt(i)] ?? NINGUNO;
    if (valor === NINGUNO) throw new Error("Base64 inválido");
    acumulado = ((acumulado << 6) | valor) & 0xffff;
    bits += 6;
    if (bits >= 8) {
      bits -= 8;
      bytes[n++] = acumulado >> bits;
    }
  }
  return bytes;
}
