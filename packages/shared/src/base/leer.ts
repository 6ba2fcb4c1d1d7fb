// Cómo se lee un valor guardado o recibido, que puede traer cualquier cosa.
export const texto = (v: unknown): string => (v === null || v === undefined ? "" : String(v).trim());
/** Los códigos de partidas, documentos, fórmulas e índices se comparan por su clave. */
export const clave = (v: unknown): string => texto(v).toUpperCase();
const SIGNO_DE_NUMERO = /N\.?\s*[°º˚]|(?<!\p{L})N(?:RO|O|UM)\.?(?=\s*\d)|(?<=^|\s)N[.\s]+(?=\d)/gu;
/** El número de un documento como lo lee una persona: «R.G. N° 050-2026» es «RG 50/2026». */
export const numeroDocumento = (v: unknown): string =>
  clave(v)
    .normalize("NFD")
    .replace(/[\u0300-\u036f]/g, "")
    .replace(SIGNO_DE_NUMERO, " ")
    .replace(/[^\p{L}\d]+/gu, " ")
    .replace(/(?<!\d) | (?!\d)|(?<!\d)0+(?=\d)/g, "") || clave(v);
export const vacio = (v: unknown): boolean => texto(v) === "";
export const numero = (v: unknown): number | null => (typeof v === "number" && Number.isFinite(v) ? v : null);
export const positivo = (v: unknown): v is number => (numero(v) ?? 0) > 0;
/** Para comparar textos: sin tildes, sin mayúsculas y sin espacios alrededor. */
export const normaliza = (v: string): string =>
  v
    .normalize("NFD")
    .replace(/[\u0300-\u036f]/g, "")
    .toLowerCase()
    .trim();
/** Solo lo que ya es texto: de una petición no se acepta otra cosa. */
export const soloTexto = (v: unknown): string => (typeof v === "string" ? v.trim() : "");
export const esRegistro = (v: unknown): v is Readonly<Record<string, unknown>> =>
  typeof v === "object" && v !== null && !Array.isArray(v);
