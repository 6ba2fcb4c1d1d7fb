// Los insumos del presupuesto que el catálogo del almacén todavía no tiene.
import type { DocumentoGestion } from "@marevia/shared/gestion/modelo";
import { normalizarCodigo } from "@marevia/shared/gestion/modelo-codigos";
import type { ObraSesion } from "../../db/sesion";
import { texto } from "../filas";

export interface MaterialPorCrear {
  codigo: string;
  nombre: string;
  unidad: string;
}

export function materialesPorCrear(
  { db }: Pick<ObraSesion, "db">,
  { materiales }: Pick<DocumentoGestion, "materiales">,
): MaterialPorCrear[] {
  const catalogo = new Set(materiales.map(({ codigo }) => normalizarCodigo(codigo)));
  return db
    .listado("recursos")
    .filter(({ tipo, cod, und }) => tipo === "Material" && texto(cod) !== "" && und !== "%MO")
    .filter(({ cod }) => !catalogo.has(normalizarCodigo(cod)))
    .map(({ cod, desc, und }) => ({ codigo: texto(cod), nombre: texto(desc), unidad: texto(und) }));
}
