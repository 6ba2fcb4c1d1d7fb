// Los códigos que admite un campo que señala a otra tabla.
import { mismosCampos } from "@marevia/engine/util/memoria";
import type { FilaObra } from "@marevia/shared/base/tipos";
import type { ObraDb } from "./obra-db";

const deCodigo = (fila: FilaObra): unknown => fila.cod;
const FUENTES: Readonly<Record<string, (fila: FilaObra) => unknown>> = {
  partidas: fila => (fila.tipo === "Partida" ? fila.cod : null),
  recursos: deCodigo,
  contrato: deCodigo,
  iu: deCodigo,
  subpresupuestos: deCodigo,
  bitacora: fila => fila.ref,
};

/** Con qué se reconoce un código; la primera línea basta. */
const nombreDe = ({ desc, und, titulo, hechos }: FilaObra): string =>
  [desc ?? titulo ?? hechos, und].filter(Boolean).join(" · ").split("\n", 1)[0]!;

/** Todo lo que se lee de una fila: escribir un metrado o un precio no cambia ningún código ni su nombre. */
const CAMPOS = ["tipo", "cod", "ref", "desc", "titulo", "hechos", "und"];

interface Codigos {
  version: number;
  /** De las que salieron. */
  filas: readonly FilaObra[];
  codigos: ReadonlySet<string>;
  /** En el mismo orden. */
  nombres: readonly string[];
}
const guardados = new WeakMap<ObraDb, Map<string, Codigos>>();

const NINGUNO: Codigos = { version: 0, filas: [], codigos: new Set(), nombres: [] };

function deFuente(db: ObraDb, fuente: string): Codigos {
  if (!Object.hasOwn(FUENTES, fuente)) return NINGUNO;
  let porFuente = guardados.get(db);
  if (!porFuente) guardados.set(db, (porFuente = new Map()));
  const version = db.versionTabla(fuente);
  const previos = porFuente.get(fuente);
  if (previos?.version === version) return previos;
  const filas = mismosCampos(previos?.filas, db.listado(fuente), CAMPOS);
  if (previos && previos.filas === filas) {
    previos.version = version;
    return previos;
  }
  const nombres = new Map<string, string>();
  for (const fila of filas) {
    const codigo = FUENTES[fuente]!(fila);
    if (codigo === null || codigo === "" || nombres.has(String(codigo))) continue;
    nombres.set(String(codigo), nombreDe(fila));
  }
  const nuevos = { version, filas, codigos: new Set(nombres.keys()), nombres: [...nombres.values()] };
  porFuente.set(fuente, nuevos);
  return nuevos;
}

/** En el orden de la tabla; se vuelven a reunir solo cuando la tabla cambia. */
export const codigosDeFuente = (db: ObraDb, fuente: string): ReadonlySet<string> =>
  deFuente(db, fuente).codigos;

export const nombresDeFuente = (db: ObraDb, fuente: string): readonly string[] =>
  deFuente(db, fuente).nombres;
