/**
 * Falla si un valor llegaría a la página distinto de como salió: JSON vuelve nulos los NaN y los
 * infinitos, y texto las fechas. Un campo `undefined` solo desaparece.
 */
export function exigirJson(valor: unknown, donde = "datos"): void {
  if (typeof valor === "number" && !Number.isFinite(valor)) throw new Error(`${donde} es ${valor}`);
  if (typeof valor === "bigint" || typeof valor === "function") throw new Error(`${donde} no cabe en JSON`);
  if (typeof valor !== "object" || valor === null) return;
  const simple = Array.isArray(valor) || Object.prototype.toString.call(valor) === "[object Object]";
  if (!simple) throw new Error(`${donde} es un ${valor.constructor.name}, que no cabe en JSON`);
  for (const [campo, suyo] of Object.entries(valor)) {
    if (suyo === undefined && Array.isArray(valor)) throw new Error(`${donde}.${campo} es undefined`);
    exigirJson(suyo, `${donde}.${campo}`);
  }
}
