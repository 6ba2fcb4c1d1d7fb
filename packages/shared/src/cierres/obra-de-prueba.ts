// Una obra en memoria para probar las reglas sin base de datos.
import { expect } from "vitest";
import type { CambioFila, FilaObra, LectorObra, PermisosRegla, ValorFila } from "../base/tipos";
import { conCambios } from "./comparar";
import { verificarReglasCierre } from "./contrato";
import { ErrorReglaCierre, SIN_PERMISOS } from "./politica";

type Campos = Record<string, ValorFila | undefined>;
export type Obra = Record<string, Campos[]>;

/** Sin `id`, cada fila toma el de su posición: "1", "2"… La del proyecto se llama "proyecto". */
export function lectorDePrueba(obra: Obra): LectorObra {
  const tablas = new Map(
    Object.entries(obra).map(([tabla, filas]) => [
      tabla,
      filas.map((f, i) => ({ id: tabla === "proyecto" ? tabla : `${i + 1}`, ord: i + 1, ...f }) as FilaObra),
    ]),
  );
  const listar = (tabla: string) => tablas.get(tabla) ?? [];
  return { listar, obtener: (tabla, id) => listar(tabla).find(f => f.id === id) ?? null };
}

const permitir = (...que: string[]): PermisosRegla => ({
  para: (tabla, campo) => que.includes(tabla) || (campo !== undefined && que.includes(`${tabla}.${campo}`)),
  formula: () => que.includes("formula"),
  indices: () => que.includes("indices"),
});

/**
 * El rechazo de un cambio, o null. Se examina con la fila sin escribir (como al deshacer) y ya escrita
 * (como al editar): las dos veces debe salir lo mismo.
 */
export function rechazo(
  obra: Obra,
  tabla: string,
  id: string | null,
  campos: Campos | null,
  permisos = SIN_PERMISOS,
): string | null {
  const sinEscribir = lectorDePrueba(obra);
  const antes = id === null ? null : sinEscribir.obtener(tabla, id);
  if (id !== null && !antes) throw new Error(`Falta la fila ${id} de ${tabla}`);
  const despues = campos && ({ id: "nueva", ord: 99, ...antes, ...campos } as FilaObra);
  const cambios: CambioFila[] = [{ tbl: tabla, id: (antes ?? despues)!.id, antes, despues }];
  const filas = conCambios(sinEscribir.listar(tabla), cambios, "despues");
  const escrita: LectorObra = {
    listar: t => (t === tabla ? filas : sinEscribir.listar(t)),
    obtener: (t, i) => (t === tabla ? (filas.find(f => f.id === i) ?? null) : sinEscribir.obtener(t, i)),
  };
  const [alDeshacer, alEditar] = [sinEscribir, escrita].map(lector => {
    try {
      verificarReglasCierre(lector, tabla, cambios, permisos);
      return null;
    } catch (error) {
      if (error instanceof ErrorReglaCierre) return error.message;
      throw error;
    }
  });
  expect(alDeshacer).toBe(alEditar);
  return alEditar ?? null;
}

/** Qué se intenta, en qué tabla y fila (null: una nueva), con qué campos (null: borrarla) y qué responde. */
export type Caso = [string, string, string | null, Campos | null, string | null, string?];

/** El último dato de un caso es el permiso que levanta el rechazo; sin él, ninguno lo levanta. */
export function comprobar(obra: Obra, [, tabla, id, campos, mensaje, levanta]: Caso): void {
  const error = rechazo(obra, tabla, id, campos);
  if (mensaje === null) {
    expect(error).toBeNull();
    return;
  }
  expect(error).toContain(mensaje);
  const permisos = levanta ? permitir(levanta) : permitir(tabla, "formula", "indices");
  const conPermiso = rechazo(obra, tabla, id, campos, permisos);
  if (levanta) expect(conPermiso).toBeNull();
  else expect(conPermiso).toContain(mensaje);
}
