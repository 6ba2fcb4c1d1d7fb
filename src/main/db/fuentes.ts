// Los códigos que admite un campo que señala a otra tabla.
import type { FilaObra } from "@marevia/shared/tipos";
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

interface Codigos {
  version: number;
  codigos: ReadonlySet<string>;
}
const guardados = new WeakMap<ObraDb, Map<string, Codigos>>();

/** En el orden de la tabla; se vuelven a reunir solo cuando la tabla cambia. */
export function codigosDeFuente(db: ObraDb, fuente: string): ReadonlySet<string> {
  if (!Object.hasOwn(FUENTES, fuente)) return new Set();
  let porFuente = guardados.get(db);
  if (!porFuente) guardados.set(db, (porFuente = new Map()));
  const version = db.versionTabla(fuente);
  const previos = porFuente.get(fuente);
  if (previos?.version === version) return previos.codigos;
  const codigos = new Set<string>();
  for (const fila of db.listado(fuente)) {
    const codigo = FUENTES[fuente]!(fila);
    if (codigo !== null && codigo !== "") codigos.add(String(codigo));
  }
  porFuente.set(fuente, { version, codigos });
  return codigos;
}
