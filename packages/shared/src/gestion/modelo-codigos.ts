// Códigos que se leen igual aunque se escriban distinto.
import { agruparPor } from "../base/agrupar-por";
import { memorizar } from "../base/memorizar";
import { CAMPOS_G, TABLAS_G, type TablaG } from "./modelo-tablas";

/** La clave con que se comparan: sin mayúsculas, espacios repetidos ni caracteres invisibles. */
export const normalizarCodigo = (codigo: unknown): string =>
  String(codigo ?? "")
    .normalize("NFKC")
    .replace(/[\u200B-\u200D\u2060\uFEFF]/g, "")
    .replace(/\s+/g, " ")
    .trim()
    .toUpperCase();

/**
 * The fields are unknown and optional because lists of different shape pass through here: some
 * records have a name and others only a supplier.
 */
interface ConCodigo {
  readonly id: string;
  readonly codigo?: unknown;
  readonly nombre?: unknown;
  readonly proveedor?: unknown;
}

export interface ColisionCodigos {
  tabla: TablaG;
  clave: string;
  registros: { id: string; codigo: string; nombre: string }[];
  /** Por id, un código libre para cada registro menos el primero. */
  sugerencias: Record<string, string>;
}
type Grupo = Omit<ColisionCodigos, "tabla">;

const gruposDe = memorizar((registros: readonly ConCodigo[]): readonly Grupo[] => {
  // Records without a code are left out; otherwise they would all share the empty key and be
  // reported as a collision.
  const conCodigo = registros.filter(({ codigo }) => String(codigo ?? "") !== "");
  const grupos = agruparPor(conCodigo, ({ codigo }) => normalizarCodigo(codigo));
  // As many groups as records means that no code repeats, so the rest of the work is skipped.
  if (grupos.size === conCodigo.length) return [];
  // Starts with the keys in use and also takes each suggestion given, so two suggestions never
  // match each other or an existing code.
  const usadas = new Set(grupos.keys());
  const libre = (codigo: string): string => {
    let n = 2;
    // Compared in normalized form. With "A-1", "a-1" and "A-1-2", the second record finds "A-1-2"
    // taken and is offered "a-1-3".
    while (usadas.has(normalizarCodigo(`${codigo}-${n}`))) n++;
    usadas.add(normalizarCodigo(`${codigo}-${n}`));
    return `${codigo}-${n}`;
  };
  return [...grupos]
    .filter(([, grupo]) => grupo.length > 1)
    .map(([clave, grupo]) => ({
      clave,
      registros: grupo.map(r => ({
        id: r.id,
        codigo: String(r.codigo),
        nombre: String(r.nombre || r.proveedor || ""),
      })),
      sugerencias: Object.fromEntries(grupo.slice(1).map(r => [r.id, libre(String(r.codigo).trim())])),
    }));
});

/**
 * Worked out once from the field definitions, so a list that gains a codigo field enters the check
 * by itself. Codes are compared only within their own list.
 */
const CON_CODIGO = TABLAS_G.filter(tabla => "codigo" in CAMPOS_G[tabla]);

export const colisionesCodigos = (
  g: Readonly<Record<TablaG, readonly { readonly id: string }[]>>,
): ColisionCodigos[] => CON_CODIGO.flatMap(tabla => gruposDe(g[tabla]).map(grupo => ({ tabla, ...grupo })));
