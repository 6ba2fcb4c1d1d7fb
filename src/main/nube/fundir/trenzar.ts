// Una fila que dos cambiaron a la vez, columna por columna.

import { texto } from "@marevia/shared/base/leer";
import { REVISADAS } from "@marevia/shared/nube/aprobado";
import type { VersionNube } from "@marevia/shared/nube/formato";
import { abrir, cerrar } from "@marevia/shared/nube/respuestas";
import { cambiadas, type DatosSync, mismoValor } from "@marevia/shared/sync/filas";
import type { SelloHlc } from "@marevia/shared/sync/hlc";

/** Lo que se ve, y se aprueba, de una vez: si los dos lo cambiaron, queda lo de uno entero. */
export const juntasDe = (tbl: string): readonly string[] =>
  tbl in REVISADAS ? [...REVISADAS[tbl]!, "estado", ...(tbl === "avances" ? ["par", "fecha"] : [])] : [];

export const sonIguales = (
  una: VersionNube | null | undefined,
  otra: VersionNube,
  salvo?: string,
): boolean =>
  una
    ? una.deleted === otra.deleted &&
      (!!una.deleted ||
        cambiadas(una.data, { ...una.data, ...otra.data }).every(columna => columna === salvo))
    : !!otra.deleted;

/**
 * Una fila que los dos cambiaron: de cada columna, lo de quien la escribió; si fueron los dos, lo último. Lo que se ve de una
 * vez queda entero: lo de uno con lo del otro no lo vio nadie. En una `planilla`, lo que el servidor tiene.
 */
export function trenzar(
  tbl: string,
  antes: DatosSync | null,
  mia: DatosSync,
  enNube: DatosSync,
  planilla: boolean,
  sellos: Record<"aqui" | "alla", (columna: string) => SelloHlc>,
  /** Se quiere en ella lo que ya había. */
  reafirmada: Record<"aqui" | "alla", (columna: string) => boolean>,
): { normal: DatosSync; perdidas: string[]; ganadas: string[] } {
  const [era, suya, hay] = [antes, mia, enNube].map(data => abrir(tbl, data)) as [
    DatosSync,
    DatosSync,
    DatosSync,
  ];
  const queda = { ...hay };
  const [perdidas, ganadas]: [string[], string[]] = [[], []];
  const juntas = juntasDe(tbl);
  const sueltas = Object.keys({ ...era, ...hay, ...suya }).filter(columna => !juntas.includes(columna));
  for (const grupo of [juntas, ...sueltas.map(columna => [columna])]) {
    const cambiadas = (otra: DatosSync) => grupo.filter(columna => !mismoValor(era[columna], otra[columna]));
    const mias = [...new Set([...cambiadas(suya), ...grupo.filter(reafirmada.aqui)])];
    const suyas = [...new Set([...cambiadas(hay), ...grupo.filter(reafirmada.alla)])];
    const distintas = grupo.filter(columna => !mismoValor(suya[columna], hay[columna]));
    if (mias.length === 0 || distintas.length === 0) continue;
    const cerrada = planilla && grupo === juntas;
    const ultimo = (cuales: readonly string[], sello: (columna: string) => SelloHlc) =>
      cuales.map(sello).sort().at(-1) ?? "";
    const choca = suyas.length > 0 || cerrada;
    if (choca && (cerrada || ultimo(mias, sellos.aqui) <= ultimo(suyas, sellos.alla))) {
      perdidas.push(...mias.filter(columna => distintas.includes(columna) && columna !== "ord"));
      continue;
    }
    for (const columna of choca ? distintas : mias) queda[columna] = suya[columna] ?? null;
    ganadas.push(...suyas.filter(columna => distintas.includes(columna) && columna !== "ord"));
  }
  return { normal: cerrar(tbl, queda, mia, enNube), perdidas, ganadas };
}

export const mesDe = (fila: DatosSync | null): string => texto(fila?.fecha).slice(0, "2026-01".length);
