// Lo que un cierre guardó de los mayores gastos y costos: se presentó así y nada posterior lo cambia.

import { proyectoDelCierre } from "@marevia/engine/compute/modo-cierre";
import { esRegistro } from "@marevia/shared/base/leer";
import { memorizar } from "@marevia/shared/base/memorizar";
import type { Fila } from "@marevia/shared/catalogo";
import { leerBase } from "@marevia/shared/cierres/bases";
import { clave, type Lectura, type Proyecto, proyectoDe, type Registro, texto } from "../filas";
import { cierresCerrados } from "../periodos-cerrados";

/** La obra con los parámetros que regían al cerrar el período; abierto, los de hoy. */
export function proyectoEnPeriodo(sesion: Lectura, per: number | null): Proyecto {
  const proyecto = proyectoDe(sesion);
  if (!proyecto) return {};
  const cierre = per === null ? undefined : cierresCerrados(sesion).get(per);
  return ((cierre && proyectoDelCierre(proyecto, cierre)) ?? proyecto) as Proyecto;
}

export type TipoMayores = "mgg" | "mcd" | "valorizaciones";
type Guardados = Readonly<Record<TipoMayores, readonly Registro[]>>;

const registros = (valor: unknown): Registro[] => (Array.isArray(valor) ? valor.filter(esRegistro) : []);

const leerGuardados = memorizar((cierres: readonly Readonly<Fila<"cierres">>[]): Guardados => {
  const mayores = cierres
    .filter(({ estado }) => texto(estado) === "Cerrado")
    .map(cierre => leerBase(cierre, "~mayores"))
    .filter(esRegistro);
  const deTipo = (tipo: TipoMayores) => mayores.flatMap(m => registros(m[tipo]));
  return { mgg: deTipo("mgg"), mcd: deTipo("mcd"), valorizaciones: deTipo("valorizaciones") };
});

/** Los de todos los períodos cerrados. Un cierre dañado o anterior a este registro no aporta ninguno. */
export const mayoresGuardados = ({ db }: Lectura): Guardados => leerGuardados(db.listado("cierres"));

/** El período con que se presentó la valorización de ese documento; null si ningún cierre la guardó. */
export function periodoPresentado({ db }: Lectura, doc: string): number | null {
  const laGuardo = (cierre: Readonly<Fila<"cierres">>) =>
    leerGuardados([cierre]).valorizaciones.some(({ cod }) => clave(cod) === clave(doc));
  return (doc && db.listado("cierres").findLast(laGuardo)?.per) || null;
}

/** Una valorización se reconoce por su clave; un documento, por su id. */
const identidad = (fila: { readonly clave?: unknown; readonly id?: unknown }): string =>
  texto(fila.clave) || texto(fila.id);

/** Por su identidad; si dos cierres guardaron la misma, vale la última. */
export const guardadosPorIdentidad = <T extends object>(
  sesion: Lectura,
  tipo: TipoMayores,
): ReadonlyMap<string, T> =>
  new Map(mayoresGuardados(sesion)[tipo].map(fila => [identidad(fila), fila as T]));

/** Los documentos cuyo N° ya es de otro: del que lo llevó a un cierre o, sin él, del primero de la tabla. */
export function conNumeroAjeno(sesion: Lectura, tipo: "mgg" | "mcd"): ReadonlySet<string> {
  const duenos = new Map(mayoresGuardados(sesion)[tipo].map(({ cod, id }) => [clave(cod), texto(id)]));
  const ajenos = new Set<string>();
  for (const { id, cod } of sesion.db.listado<"mgg" | "mcd">(tipo)) {
    const numero = clave(cod);
    if (numero === "") continue;
    if (!duenos.has(numero)) duenos.set(numero, id);
    if (duenos.get(numero) !== id) ajenos.add(id);
  }
  return ajenos;
}

export const numeroAjeno = (cod: string): string =>
  `Revisar: el N° ${cod} ya es de otro documento; escriba uno propio, también en sus comprobantes`;

/** Con qué se reconoce la valorización de un documento. */
export function clavesDe(sesion: Lectura, tipo: "MGG" | "MCD") {
  const ajenos = conNumeroAjeno(sesion, tipo === "MGG" ? "mgg" : "mcd");
  return ({ id, cod }: { readonly id: string; readonly cod: string }): string =>
    `${tipo}:${(ajenos.has(id) ? "" : clave(cod)) || id}`;
}

/** Lo guardado ocupa el lugar de lo calculado; lo que ya no está en la obra va al final. */
export function conservarMayores<T extends object>(
  sesion: Lectura,
  tipo: TipoMayores,
  actuales: readonly T[],
): readonly T[] {
  const guardados = guardadosPorIdentidad<T>(sesion, tipo);
  if (guardados.size === 0) return actuales;
  const conservados = actuales.map(fila => guardados.get(identidad(fila)) ?? fila);
  const presentes = new Set(conservados.map(identidad));
  return [...conservados, ...[...guardados].flatMap(([id, fila]) => (presentes.has(id) ? [] : [fila]))];
}
