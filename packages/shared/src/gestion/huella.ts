// SHA-256 de un texto, igual en los dos procesos.
import { sha256 as calcular } from "@noble/hashes/sha2.js";
import { bytesToHex } from "@noble/hashes/utils.js";

type Resumir = (texto: string) => string;

let resumir: Resumir = texto => bytesToHex(calcular(new TextEncoder().encode(texto)));

/** El proceso principal pone la de su plataforma, que da lo mismo y tarda mucho menos. */
export const instalarSha256 = (propia: Resumir): void => void (resumir = propia);

/** En hexadecimal y minúsculas. */
export const sha256 = (texto: string): string => resumir(texto);
