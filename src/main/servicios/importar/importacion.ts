// Un libro de la edición anterior pasa a ser una obra nueva.
import { controlDeImportados } from "@marevia/engine/compute/control/cierres";
import { TABLA_DE_CLAVE } from "@marevia/engine/entrada";
import { ErrorUsuario, mensajeDe } from "@marevia/shared/base/errores";
import type { FilaObra } from "@marevia/shared/base/tipos";
import { type NombreTabla, TABLES } from "@marevia/shared/catalogo";
import { type Lectura050, readWorkbook050 } from "@marevia/xlsx050/index";
import type { Fila050, Input050 } from "@marevia/xlsx050/input";
import type { ContextoSesion } from "../../db/apertura";
import { ObraSesion } from "../../db/sesion";
import { leerLibro } from "../leer-libro";

interface Importacion050 {
  sesion: ObraSesion;
  avisos: string[];
  /** Filas escritas en cada tabla. */
  filas: Record<string, number>;
}

export async function importarLibro050(
  ctx: ContextoSesion,
  bytes: Uint8Array,
  ruta: string | null,
): Promise<Importacion050> {
  const { input, avisos } = leer050(await leerLibro(bytes));
  const sesion = ObraSesion.nueva(ctx, ruta);
  try {
    const filas = volcarInput(sesion, input);
    if (ruta) await sesion.guardar({ forzarRespaldo: true });
    return { sesion, avisos, filas };
  } catch (error) {
    await sesion.cerrar({ guardar: false });
    throw error;
  }
}

export function leer050(libro: Parameters<typeof readWorkbook050>[0]): Lectura050 {
  try {
    return readWorkbook050(libro);
  } catch (error) {
    throw new ErrorUsuario(mensajeImportacion(error));
  }
}

/** Por qué no se leyó un libro, para ponerlo después de dos puntos. */
export function mensajeImportacion(error: unknown): string {
  const mensaje = mensajeDe(error);
  if (error instanceof ErrorUsuario) return mensaje;
  if (/hoja/i.test(mensaje)) {
    const frase = mensaje.replace(/\.?$/, ".");
    return `${frase.charAt(0).toLowerCase()}${frase.slice(1)} ¿Es un libro de Marevia 0.5.0?`;
  }
  // Sin una sola tilde y con palabras, es de una biblioteca en inglés.
  const enIngles = !/[^\s!-~]/.test(mensaje) && /[a-z]{4}/i.test(mensaje);
  return enIngles ? "el libro no tiene el formato de Marevia 0.5.0 o está dañado." : mensaje;
}

/**
 * El libro lleva en cada cierre su propio número de control. Los cierres íntegros toman el de este programa: sin
 * él no se podría cerrar otro mes.
 */
function conControl({ cierres = [], cierreDetalle = [] }: Partial<Input050>): Input050["cierres"] {
  const controles = controlDeImportados(cierres, cierreDetalle);
  return cierres.map(cierre => ({ ...cierre, ctrl: controles.get(cierre.per as number) ?? cierre.ctrl! }));
}

/** Escribe todo tal como estaba en el libro: ni las validaciones ni las reglas de cierre le tocan. */
function volcarInput({ db, historial }: ObraSesion, leida: Partial<Input050>): Record<string, number> {
  const input = { ...leida, cierres: conControl(leida) };
  const cuentas: Record<string, number> = {};
  db.transaccion(() => {
    for (const { id } of db.listado("iu")) db.borrar("iu", id);
    for (const [clave, tabla] of Object.entries(TABLA_DE_CLAVE)) {
      const leido = input[clave as keyof Input050] ?? [];
      const filas = Array.isArray(leido) ? leido : [{ ia_activa: 1, ...leido }];
      for (const [i, fila] of filas.entries()) db.escribir(tabla, aFila(tabla, fila, i + 1));
      cuentas[tabla] = filas.length;
    }
  });
  historial.limpiar();
  db.vaciarOutbox();
  return cuentas;
}

/** Todos los campos de la tabla: los que el libro no tiene quedan vacíos. */
function aFila(tabla: NombreTabla, fila: Partial<Fila050>, posicion: number): FilaObra {
  const campos = TABLES[tabla].fields.map(({ key }) => {
    const valor = fila[key];
    return [key, valor === undefined || valor === "" || valor === "#N/A" ? null : valor];
  });
  const { id, ord } = fila;
  return { ...Object.fromEntries(campos), ...(id && { id }), ord: typeof ord === "number" ? ord : posicion };
}
