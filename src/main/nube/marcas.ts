// Varias respuestas viajan juntas en una columna, como las casillas de un trámite: si dos personas escriben a la vez
// respuestas distintas, quedan las de ambas.
import { esRegistro } from "@marevia/shared/leer";
import { distintas, JUNTAS, type Respuestas, respuestasDe } from "@marevia/shared/nube/respuestas";
import { cambiadas } from "@marevia/shared/sync/filas";
import { isTableName } from "../../common/schema/index";
import type { ObraDb } from "../db/obra-db";
import type { FilaConflicto } from "../db/remotas";
import { DE_SISTEMA, filaDeHoy, leerVersiones, RECHAZADA, type Versiones } from "./lo-perdido";
import { editables } from "./repetidas";

/** La firma o el diámetro que se quita no deja rastro: no se juntan solos, y los trae de vuelta quien los perdió. */
const SIN_RASTRO: readonly string[] = ["ppto_firmas", "met_firmas", "met_acero"];

const vanJuntas = (tabla: string, columna: string): boolean =>
  columna === JUNTAS[tabla] || SIN_RASTRO.includes(columna);

const comoTexto = (respuesta: unknown) => (esRegistro(respuesta) ? JSON.stringify(respuesta) : respuesta);

/** Cada respuesta en que difieren dos versiones de una de esas columnas, con lo que dice cada una. */
export function respuestasDiscutidas(
  tabla: string,
  columna: string,
  una: unknown,
  otra: unknown,
): [cual: string, una: unknown, otra: unknown][] {
  if (!vanJuntas(tabla, columna)) return [];
  const [unas, otras] = [una, otra].map(respuestasDe) as [Respuestas, Respuestas];
  return Object.keys({ ...unas, ...otras })
    .filter(cual => distintas(unas[cual], otras[cual]))
    .map(cual => [cual, comoTexto(unas[cual]), comoTexto(otras[cual])]);
}

/** De esas respuestas se perdieron solo las discutidas: las demás están como hoy. */
export function sobreLasDeHoy(db: ObraDb, { tbl, row_id }: FilaConflicto, versiones: Versiones): Versiones {
  const { gana, pierde, difieren } = versiones;
  const columnas = difieren.filter(columna => vanJuntas(tbl, columna));
  const fila = columnas.length > 0 && filaDeHoy(db, tbl, row_id, pierde);
  if (!fila) return versiones;
  const todas = columnas.flatMap(columna => {
    const [ganaron, suyas, hoy] = [gana, pierde, fila].map(version => respuestasDe(version[columna]));
    const perdidas = Object.entries(suyas!).filter(([cual, suya]) => distintas(ganaron![cual], suya));
    const soloQuito = perdidas.length === 0 && SIN_RASTRO.includes(columna);
    return soloQuito ? [] : [[columna, JSON.stringify({ ...hoy, ...Object.fromEntries(perdidas) })]];
  });
  return { ...versiones, pierde: { ...pierde, ...Object.fromEntries(todas) } };
}

/** Devuelve las tablas que cambió. */
export function juntarMarcas(db: ObraDb): string[] {
  const puede = editables(db);
  const cambiaron = new Set<string>();
  for (const conflicto of db.conflictos()) {
    const { tbl: tabla } = conflicto;
    const columna = JUNTAS[tabla];
    if (!columna || !isTableName(tabla) || !puede(tabla) || conflicto.origen?.startsWith(RECHAZADA)) continue;
    const [gana, pierde] = leerVersiones(conflicto);
    const fila = filaDeHoy(db, tabla, conflicto.row_id, pierde);
    if (!fila || gana.borrada || pierde.borrada) continue;
    const [ganaron, suyas, hoy] = [gana, pierde, fila].map(version => respuestasDe(version[columna]));
    const solas = Object.entries(suyas!).filter(([casilla]) => !Object.hasOwn(ganaron!, casilla));
    if (solas.length === 0) continue;
    if (solas.some(([casilla]) => !Object.hasOwn(hoy!, casilla))) {
      const juntas = { ...Object.fromEntries(solas), ...hoy };
      db.escribir(tabla, { id: fila.id, [columna]: JSON.stringify(juntas) });
      cambiaron.add(tabla);
    }
    const discutidas = Object.keys(suyas!).some(
      casilla => Object.hasOwn(ganaron!, casilla) && distintas(ganaron![casilla], suyas![casilla]),
    );
    const otras = cambiadas(gana, pierde).some(otra => otra !== columna && !DE_SISTEMA.has(otra));
    if (!discutidas && !otras) db.olvidarConflicto(conflicto.id);
  }
  return [...cambiaron];
}
