// Los materiales del almacén y los recursos del presupuesto de que salen.
import type { DocumentoGestion } from "@marevia/shared/gestion/modelo";
import { normalizarCodigo } from "@marevia/shared/gestion/modelo-codigos";
import { type Lectura, texto } from "../filas";

export interface MaterialPorGuardar {
  /** Si ya está en el catálogo. */
  id?: string;
  codigo: string;
  nombre: string;
  unidad: string;
}

type ConMateriales = Pick<DocumentoGestion, "materiales">;

const identidad = (nombre: unknown, unidad: unknown) =>
  `${normalizarCodigo(nombre)}\n${normalizarCodigo(unidad) || "UND"}`;

const recursosMaterial = ({ db }: Lectura) =>
  db
    .listado("recursos")
    .filter(({ tipo, cod }) => tipo === "Material" && texto(cod) !== "")
    .map(recurso => ({ ...recurso, cod: texto(recurso.cod), clave: normalizarCodigo(recurso.cod) }));

/**
 * Por id de material, la clave de su recurso. En Recursos se cambian los códigos, y el de uno puede pasar a otro: es el
 * que tiene su nombre y su unidad o, si nadie más lo reclama, el de su código.
 */
export function recursosDeMateriales(
  sesion: Lectura,
  { materiales }: ConMateriales,
): ReadonlyMap<string, string> {
  const recursos = new Map(
    recursosMaterial(sesion).map(({ clave, cod, desc, und }) => [clave, identidad(texto(desc) || cod, und)]),
  );
  const catalogo = materiales.map(({ id, codigo, nombre, unidad }) => ({
    id,
    codigo: normalizarCodigo(codigo),
    suyo: identidad(nombre, unidad),
  }));
  const iguales = new Set(
    catalogo.flatMap(({ codigo, suyo }) => (recursos.get(codigo) === suyo ? codigo : [])),
  );
  const movidos = new Map(
    [...recursos].flatMap(([clave, suyo]) => (iguales.has(clave) ? [] : [[suyo, clave]])),
  );
  const hallados = new Map<string, string>();
  for (const { id, codigo, suyo } of catalogo) {
    const clave = iguales.has(codigo) ? codigo : movidos.get(suyo);
    if (clave === undefined) continue;
    hallados.set(id, clave);
    movidos.delete(suyo);
  }
  const reclamados = new Set(hallados.values());
  for (const { id, codigo } of catalogo)
    if (!hallados.has(id) && recursos.has(codigo) && !reclamados.has(codigo)) hallados.set(id, codigo);
  return hallados;
}

/**
 * Los recursos que el catálogo del almacén todavía no tiene. Si su código lo conserva en el catálogo un material que en
 * Recursos ya tiene otro, ese va antes, con el suyo.
 */
export function materialesPorCrear(sesion: Lectura, g: ConMateriales): MaterialPorGuardar[] {
  const recursos = recursosMaterial(sesion);
  const deMateriales = recursosDeMateriales(sesion, g);
  const conMaterial = new Set(deMateriales.values());
  const codigos = new Map(recursos.map(({ clave, cod }) => [clave, cod]));
  const ocupados = new Map(g.materiales.map(material => [normalizarCodigo(material.codigo), material]));
  /** Null si el código lo tiene uno que ya no está en Recursos. */
  const desocupar = (clave: string): MaterialPorGuardar[] | null => {
    const material = ocupados.get(clave);
    if (!material) return [];
    const nuevo = deMateriales.get(material.id);
    const antes = nuevo === undefined ? null : desocupar(nuevo);
    if (!antes) return null;
    ocupados.delete(clave);
    ocupados.set(nuevo!, material);
    const { id, nombre, unidad } = material;
    return [...antes, { id, codigo: codigos.get(nuevo!)!, nombre, unidad }];
  };
  return recursos
    .filter(({ clave, und }) => und !== "%MO" && !conMaterial.has(clave))
    .flatMap(({ clave, cod, desc, und }) => {
      const movidos = desocupar(clave);
      return movidos ? [...movidos, { codigo: cod, nombre: texto(desc), unidad: texto(und) }] : [];
    });
}
