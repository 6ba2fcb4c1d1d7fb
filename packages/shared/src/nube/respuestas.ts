// Varias respuestas viajan juntas en una columna, como las casillas de un trámite. Cada una se combina aparte: de dos
// personas que cambian respuestas distintas quedan las de ambas, y de la misma, la última.
import { esRegistro, texto } from "../base/leer";
import { cambiadas, type DatosSync } from "../sync/filas";

export const JUNTAS: Readonly<Record<string, readonly string[]>> = {
  val_estado: ["checklist"],
  sup_informe: ["checklist"],
  informe_residente: ["opciones"],
  proyecto: ["ppto_firmas", "met_firmas", "met_acero"],
};

function respuestasDe(guardadas: unknown): Readonly<DatosSync> {
  try {
    const respuestas: unknown = JSON.parse(texto(guardadas));
    return esRegistro(respuestas) ? (respuestas as DatosSync) : {};
  } catch {
    return {};
  }
}

const SEPARADOR = ":";

/** La columna en que viaja esa respuesta; vacía, si no es de una respuesta. */
export const juntaDe = (columna: string): string => /^(\w+):./.exec(columna)?.[1] ?? "";

export const cualDe = (columna: string): string => columna.slice(juntaDe(columna).length + SEPARADOR.length);

/** La fila con cada respuesta como una columna más: `opciones:numero`. */
export function abrir(tbl: string, data: DatosSync | null): DatosSync {
  const juntas = JUNTAS[tbl];
  if (!juntas || !data) return data ?? {};
  const abierta = { ...data };
  for (const junta of juntas) {
    const respuestas = Object.entries(respuestasDe(data[junta]));
    if (respuestas.length > 0) delete abierta[junta];
    for (const [cual, respuesta] of respuestas) abierta[junta + SEPARADOR + cual] = respuesta;
  }
  return abierta;
}

/** Como se guarda. Si las respuestas son las de una de esas versiones, con su mismo texto. */
export function cerrar(
  tbl: string,
  abierta: DatosSync,
  ...versiones: readonly (DatosSync | null)[]
): DatosSync {
  const cerrada = Object.fromEntries(Object.entries(abierta).filter(([columna]) => !juntaDe(columna)));
  for (const junta of JUNTAS[tbl] ?? []) {
    const suyas = Object.entries(abierta).filter(([columna]) => juntaDe(columna) === junta);
    if (suyas.length === 0) continue;
    const respuestas = Object.fromEntries(
      suyas.flatMap(([columna, respuesta]) => (respuesta === null ? [] : [[cualDe(columna), respuesta]])),
    );
    const igual = versiones.find(
      version => cambiadas(respuestasDe(version?.[junta]), respuestas).length === 0,
    );
    const escritas = Object.keys(respuestas).length > 0 ? JSON.stringify(respuestas) : null;
    cerrada[junta] = igual ? (igual[junta] ?? null) : escritas;
  }
  return cerrada;
}
