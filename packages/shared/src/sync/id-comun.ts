// El id de lo que el programa crea con lo que la obra ya tiene: dos personas que lo piden sin conexión crean la misma
// fila, y no dos.
import { sha256 } from "../gestion/huella";

export const idComun = (...partes: readonly unknown[]): string =>
  sha256(JSON.stringify(partes)).replace(/^(.{8})(.{4})(.{4})(.{4})(.{12}).*$/, "$1-$2-$3-$4-$5");
