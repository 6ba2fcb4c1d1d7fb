// Lo que el cálculo lee de las bases que guardó un cierre.
import { leerBase, leerBases, leerPartes } from "@marevia/shared/cierres/bases";
import { isIsoDate } from "@marevia/shared/dates";
import { clave, esRegistro } from "@marevia/shared/leer";
import type { FilaEntrada } from "../entrada";
import type { ParteValorizada } from "../tipos";
import { esCerradoExacto, perDe } from "./cerrados";

type Registro = { readonly [clave: string]: unknown };

/** El reparto por documento que se guardó al cerrar; undefined si falta o está dañado. */
export const leerPartesCierre = (cierre: Registro) =>
  leerPartes(cierre) as readonly ParteValorizada[] | undefined;

/** Último día del período como quedó al cerrarlo. */
export function finDelCierre(cierre: Registro): string | null {
  const fin = leerBase(cierre, "~fin");
  return isIsoDate(fin) ? fin : null;
}

const numerosPorFormula = (r: Registro): Map<string, number> =>
  new Map(
    Object.entries(r).flatMap(([nombre, v]) =>
      typeof v === "number" && !nombre.startsWith("~") ? [[clave(nombre), v] as const] : [],
    ),
  );

/** Monto programado del período y su parte en cada fórmula adicional. */
export function programaDelCierre(cierre: Registro): { v: number; ad: ReadonlyMap<string, number> } | null {
  const prog = leerBase(cierre, "~prog");
  if (!esRegistro(prog) || typeof prog.v !== "number") return null;
  return { v: prog.v, ad: esRegistro(prog.ad) ? numerosPorFormula(prog.ad) : new Map() };
}

/** Base de cada fórmula adicional en el período; null si el cierre no guardó bases legibles. */
export function basesDeFormulas(cierre: Registro): ReadonlyMap<string, number> | null {
  const bases = leerBases(cierre);
  return bases && numerosPorFormula(bases);
}

function idsDe(cierre: Registro, clave: "~adelantos" | "~penalidades"): readonly string[] | null {
  const ids = leerBase(cierre, clave);
  return Array.isArray(ids) ? ids.map(String) : null;
}

/** Los adelantos que existían al cerrar, por id. */
export const adelantosDelCierre = (cierre: Registro) => idsDe(cierre, "~adelantos");
/** Y las penalidades; null en los cierres de antes de guardarlas. */
export const penalidadesDelCierre = (cierre: Registro) => idsDe(cierre, "~penalidades");

const VALORES_DE_INDICE = ["valor", "valor2", "valor3"] as const;
type ValoresDeIndice = readonly unknown[];
const valoresDe = (indice: Registro): ValoresDeIndice =>
  VALORES_DE_INDICE.map(campo => indice[campo] ?? null);

/** Los índices, por id, como los leyó el cierre de ese período; falta el que ninguno guardó. */
function indicesGuardados(cierres: readonly Registro[], per: number): Map<string, ValoresDeIndice> {
  const hasta = cierres
    .filter(cierre => esCerradoExacto(cierre) && (perDe(cierre) ?? 0) <= per)
    .sort((a, b) => perDe(a)! - perDe(b)!);
  const guardados = new Map<string, ValoresDeIndice>();
  for (const cierre of hasta) {
    const suyos = leerBase(cierre, "~indices");
    if (!esRegistro(suyos)) continue;
    for (const [id, valores] of Object.entries(suyos)) if (Array.isArray(valores)) guardados.set(id, valores);
  }
  return guardados;
}

/** Lo que un cierre guarda de sus índices: los que los anteriores no tienen o tienen con otro valor. */
export function indicesAlCerrar(
  indices: readonly FilaEntrada[],
  cierres: readonly Registro[],
  per: number,
): Registro | undefined {
  const guardados = indicesGuardados(cierres, per - 1);
  const nuevos = indices.flatMap(indice => {
    const valores = valoresDe(indice);
    const igual = guardados.get(indice.id)?.every((valor, i) => valor === valores[i]);
    return igual || (perDe(indice) ?? per + 1) > per ? [] : [[indice.id, valores] as const];
  });
  return nuevos.length > 0 ? Object.fromEntries(nuevos) : undefined;
}

/** Los índices como los leyó el cierre de ese período; null si siguen igual. */
export function indicesDelCierre<F extends { readonly id: string }>(
  indices: readonly F[],
  cierres: readonly Registro[],
  per: number,
): readonly F[] | null {
  const guardados = indicesGuardados(cierres, per);
  let cambio = false;
  const suyos = indices.map(indice => {
    const valores = guardados.get(indice.id);
    if (!valores || valoresDe(indice).every((valor, i) => valor === valores[i])) return indice;
    cambio = true;
    return Object.freeze({
      ...indice,
      ...Object.fromEntries(VALORES_DE_INDICE.map((campo, i) => [campo, valores[i]])),
    });
  });
  return cambio ? suyos : null;
}
