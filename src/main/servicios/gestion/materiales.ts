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
 * Por id de material, la clave de su recurso: el de su código o, si en Recursos se le cambió el código, el que tiene
 * su nombre y su unidad.
 */
export function recursosDeMateriales(
  sesion: Pick<ObraSesion, "db">,
  { materiales }: ConMateriales,
): ReadonlyMap<string, string> {
  const recursos = recursosMaterial(sesion);
  const codigos = new Set(recursos.map(({ clave }) => clave));
  const catalogo = new Set(materiales.map(({ codigo }) => normalizarCodigo(codigo)));
  const libres = new Map(
    recursos
      .filter(({ clave }) => !catalogo.has(clave))
      .map(({ clave, cod, desc, und }) => [identidad(texto(desc) || cod, und), clave]),
  );
  return new Map(
    materiales.flatMap(({ id, codigo, nombre, unidad }) => {
      const suyo = normalizarCodigo(codigo);
      const recurso = codigos.has(suyo) ? suyo : libres.get(identidad(nombre, unidad));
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
