// Un archivo enorme agotaría la memoria del programa, con todas sus obras abiertas: se mira su tamaño antes de leerlo.
import { readFile, stat } from "node:fs/promises";
import { basename } from "node:path";
import { ErrorUsuario } from "@marevia/shared/base/errores";

const MB = 1024 * 1024;

/** `consejo` dice qué elegir en su lugar. */
export async function leerLimitado(ruta: string, maximoMb: number, consejo: string): Promise<Buffer> {
  const { size } = await stat(ruta);
  if (size > maximoMb * MB) {
    throw new ErrorUsuario(
      `«${basename(ruta)}» pesa ${Math.ceil(size / MB)} MB y se leen hasta ${maximoMb}. No se importó nada: ${consejo}`,
      "tamano",
    );
  }
  return readFile(ruta);
}
