// El capítulo que alguien borró de una vez: si vuelve una de sus partidas, vuelven las demás.
import { clave, texto } from "@marevia/shared/base/leer";
import type { FilaNube } from "@marevia/shared/nube/formato";
import { jsonAFila } from "@marevia/shared/sync/filas";
import { fmtHlc, parseHlc } from "@marevia/shared/sync/hlc";
import { agrupadas, type FilasQueSiguen } from "../db/edicion/seguir-codigos";
import type { FilaParcial } from "../db/filas/filas-db";
import type { ObraDb } from "../db/filas/obra-db";

/** Las filas de un borrado llevan sellos seguidos. */
const DE_UNA_VEZ_MS = 2000;

const filaDe = ({ id, data }: FilaNube): FilaParcial => ({ ...jsonAFila(data ?? {}), id });

/** Lo que se borró con esa partida en los títulos que vuelven con ella, con su análisis y sus metrados. */
export function borradasConElla(db: ObraDb, id: string, titulos: readonly FilaParcial[]): FilasQueSiguen[] {
  const sello = parseHlc(db.hlcDe("partidas", id) ?? "");
  if (!sello || titulos.length === 0) return [];
  const [desde, hasta] = [-1, 1].map(signo => fmtHlc(sello.ms + signo * DE_UNA_VEZ_MS, 0, ""));
  const vuelven = new Set([id, ...titulos.map(titulo => titulo.id)]);
  const partidas = db
    .borradasEntre("partidas", desde!, hasta)
    .filter(fila => !vuelven.has(fila.id) && parseHlc(fila.hlc)?.nodo === sello.nodo)
    .map(filaDe)
    .filter(
      ({ item, subp, cod }) =>
        titulos.some(una => clave(una.subp) === clave(subp) && texto(item).startsWith(`${una.item}.`)) &&
        !(clave(cod) && agrupadas(db, "partidas", "cod").has(clave(cod))),
    );
  const codigos = new Set(partidas.map(({ cod }) => clave(cod)).filter(Boolean));
  // Las líneas se quitan aparte, después.
  const lineas = (["apu", "metrados"] as const).map(tabla => ({
    tabla,
    filas: db
      .borradasEntre(tabla, desde!)
      .map(filaDe)
      .filter(({ par }) => codigos.has(clave(par))),
  }));
  return partidas.length > 0 ? [{ tabla: "partidas", filas: partidas }, ...lineas] : [];
}
