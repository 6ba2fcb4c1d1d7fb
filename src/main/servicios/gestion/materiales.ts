// Los materiales del almacén y los recursos del presupuesto de que salen.
import type { DocumentoGestion } from "@marevia/shared/gestion/modelo";
import { normalizarCodigo } from "@marevia/shared/gestion/modelo-codigos";
import type { ObraSesion } from "../../db/sesion";
import { texto } from "../filas";

export interface MaterialPorCrear {
  codigo: string;
  nombre: string;
  unidad: string;
}

type ConMateriales = Pick<DocumentoGestion, "materiales">;

const identidad = (nombre: unknown, unidad: unknown) =>
  `${normalizarCodigo(nombre)}\n${normalizarCodigo(unidad) || "UND"}`;

const recursosMaterial = ({ db }: Pick<ObraSesion, "db">) =>
  db
    .listado("recursos")
    .filter(({ tipo, cod }) => tipo === "Material" && texto(cod) !== "")
    .map(recurso => ({ ...recurso, cod: texto(recurso.cod), clave: normalizarCodigo(recurso.cod) }));

/**
 * Por id de material, la clave de su recurso: el de su código, salvo que ahora sea otro de los materiales; si no, el que
 * tiene su nombre y su unidad.
 */
export function recursosDeMateriales(
  sesion: Pick<ObraSesion, "db">,
  { materiales }: ConMateriales,
): ReadonlyMap<string, string> {
  const deRecurso = new Map(
    recursosMaterial(sesion).map(({ clave, cod, desc, und }) => [clave, identidad(texto(desc) || cod, und)]),
  );
  const catalogo = materiales.map(({ id, codigo, nombre, unidad }) => ({
    id,
    clave: normalizarCodigo(codigo),
    suya: identidad(nombre, unidad),
  }));
  const iguales = new Set(
    catalogo.flatMap(({ clave, suya }) => (deRecurso.get(clave) === suya ? clave : [])),
  );
  const cambiados = new Set(catalogo.flatMap(({ clave, suya }) => (iguales.has(clave) ? [] : suya)));
  const porNombre = new Map(
    [...deRecurso].filter(([clave]) => !iguales.has(clave)).map(([clave, suya]) => [suya, clave]),
  );
  return new Map(
    catalogo.flatMap(({ id, clave, suya }) => {
      const enSuCodigo = deRecurso.get(clave);
      const conserva = enSuCodigo !== undefined && (iguales.has(clave) || !cambiados.has(enSuCodigo));
      const recurso = conserva ? clave : porNombre.get(suya);
      return recurso ? [[id, recurso]] : [];
    }),
  );
}

/** Los recursos que el catálogo del almacén todavía no tiene. */
export function materialesPorCrear(sesion: Pick<ObraSesion, "db">, g: ConMateriales): MaterialPorCrear[] {
  const conMaterial = new Set(recursosDeMateriales(sesion, g).values());
  return recursosMaterial(sesion)
    .filter(({ clave, und }) => und !== "%MO" && !conMaterial.has(clave))
    .map(({ cod, desc, und }) => ({ codigo: cod, nombre: texto(desc), unidad: texto(und) }));
}
