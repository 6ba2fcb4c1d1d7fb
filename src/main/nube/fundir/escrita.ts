// Lo que nombra cada fila se escribe otra vez con el nombre que tiene hoy, también en las de otros.
import { clave, texto } from "@marevia/shared/base/leer";
import type { FilaObra } from "@marevia/shared/base/tipos";
import { quienesNombran } from "@marevia/shared/catalogo";
import { compararItem } from "@marevia/shared/metrados/agrupar";
import { padreDe } from "@marevia/shared/metrados/metrados-planilla";
import { claveFila } from "@marevia/shared/nube/formato";
import { cambiadas, type DatosSync, jsonAFila } from "@marevia/shared/sync/filas";
import { ganchosPuerta } from "../../db/edicion/ganchos";
import { editables } from "../../db/edicion/permisos";
import { agrupadas } from "../../db/edicion/seguir-codigos";
import type { Encuentro, Queda, Quedan } from "./encuentro";
import { Items } from "./lugares";
import { comoSeLlama, leerCita } from "./nombres";

/** Las filas que cambian en el servidor, como se guardan. */
export function escribirNombres(en: Encuentro, quedan: Quedan): Queda[] {
  const deHoy = (tbl: string, id: string) =>
    quedan.get(claveFila({ tbl, id }))?.normal ?? en.normal(tbl, id) ?? {};
  const items = new Items(deHoy);
  const escritas = new Map<string, Queda>();
  const porVer = [...quedan.values()];
  // The list grows while it is walked: rows pushed below get their turn in this same loop, so a
  // rename also reaches what follows from it. The check on escritas skips repeats and ends cycles.
  for (const queda of porVer) {
    const cual = claveFila(queda);
    if (escritas.has(cual)) continue;
    const normal = queda.normal && conNombres(en, queda.tbl, queda.id, queda.normal, quedan);
    // conNombres leaves links between partidas alone, so the item comes from here, worked out from
    // the row as it was before its names were replaced.
    if (normal && queda.tbl === "partidas") Object.assign(normal, items.lugar(queda.id, queda.normal!));
    escritas.set(cual, { ...queda, normal });
    for (const [tbl, id] of siguenA(en, queda, normal)) {
      const suya = quedan.has(claveFila({ tbl, id })) ? null : en.normal(tbl, id);
      if (suya) porVer.push({ tbl, id, normal: suya });
    }
  }
  // Goes after the loop because it compares final items, and before the filter because it can add
  // rows whose only change is ord.
  for (const tabla of ["partidas", "contrato"] as const) ordenar(en, escritas, tabla);
  const puedeEscribir = editables(en.db);
  // A row goes up if its live server copy differs, if it is alive only here, or if it is deleted
  // here and the server does not already hold it as deleted. A reaffirmed one goes up even when
  // equal.
  return [...escritas.values()].filter(({ tbl, id, normal }) => {
    const reafirma = en.suyas.get(claveFila({ tbl, id }))?.clase === "reafirma";
    if (reafirma && puedeEscribir(tbl)) return true;
    const enNube = en.viva(tbl, id);
    return enNube && normal ? cambiadas(enNube, normal).length > 0 : normal || !en.enNube(tbl, id)?.deleted;
  });
}

function conNombres(en: Encuentro, tbl: string, id: string, normal: DatosSync, quedan: Quedan): DatosSync {
  const enNube = en.viva(tbl, id);
  const data = { ...normal };
  for (const [columna, valor] of Object.entries(normal)) {
    const cita = leerCita(valor);
    if (!cita || (tbl === "partidas" && cita.tabla === "partidas")) continue;
    const { tabla, id: citada } = cita;
    const suya = quedan.get(claveFila({ tbl: tabla, id: citada }))?.normal ?? en.viva(tabla, citada);
    // reg and ref_id hold the id itself, so a rename does not touch them.
    const nombre = columna === "reg" || columna === "ref_id" ? citada : suya?.[comoSeLlama(tabla)!];
    // When clave sees no difference the server's own spelling stays, so the row is not sent for
    // that column. Its type is kept too: with "3" on the server and a new name 4, the column gets
    // "4".
    const habia = enNube?.[columna];
    // La que se quedó sin código no deja a las demás sin el que tenían.
    if (clave(nombre) === "")
      data[columna] = en.suyas.get(claveFila({ tbl, id }))?.mia.data?.[columna] ?? habia ?? null;
    else if (clave(habia) === clave(nombre)) data[columna] = habia!;
    else
      data[columna] =
        typeof habia === "string" && typeof nombre === "number" ? `${nombre}` : (nombre ?? null);
  }
  return data;
}

/** Lo que otros tienen con el nombre que aquí cambió. */
function siguenA(en: Encuentro, { tbl, id }: Queda, data: DatosSync | null): [tabla: string, id: string][] {
  const antes = en.viva(tbl, id);
  const columna = comoSeLlama(tbl);
  if (!antes || !data || !columna) return [];
  // The old name only finds candidates; the citation must also resolve to this id, so a row naming
  // another one with the same text stays out. A code left empty drags nobody along.
  const nombre = clave(antes[columna]);
  const citan =
    nombre !== "" && !["", nombre].includes(clave(data[columna]))
      ? quienesNombran(tbl).flatMap(([tabla, campo]) =>
          (agrupadas(en.db, tabla, campo).get(nombre) ?? [])
            .filter(fila => leerCita(en.normal(tabla, fila.id)?.[campo])?.id === id)
            .map((fila): [string, string] => [tabla, fila.id]),
        )
      : [];
  // A moved title brings in only its direct children, found by its old item and subp. A child that
  // is also a title brings in the next level on its own turn in the loop.
  const seMovio = antes.item !== data.item || clave(antes.subp) !== clave(data.subp);
  if (tbl !== "partidas" || data.tipo !== "Título" || !seMovio) return citan;
  const suyas = en.db
    .listado("partidas")
    .filter(({ item, subp }) => padreDe(texto(item)) === antes.item && clave(subp) === clave(antes.subp));
  return [...citan, ...suyas.map((fila): [string, string] => ["partidas", fila.id])];
}

/** Un capítulo, o un subpresupuesto, empieza otra vez más abajo. */
function estaRevuelta(filas: readonly FilaObra[]): boolean {
  // Last row seen of each subp. With subp A, B, A, the third row finds that its previous one is
  // not the row just above, so the list counts as jumbled.
  const ultimas = new Map<string, FilaObra>();
  return filas.some((fila, i) => {
    const suyo = clave(fila.subp);
    const previa = ultimas.get(suyo);
    ultimas.set(suyo, fila);
    return !!previa && (previa !== filas[i - 1] || compararItem(previa.item, fila.item) > 0);
  });
}

/** Las partidas que puso o movió uno y las que puso el otro van en la lista según su ítem. */
function ordenar(en: Encuentro, escritas: Map<string, Queda>, tabla: "partidas" | "contrato"): void {
  // For a new row en.viva gives null, not undefined, so it counts as moved; undefined marks rows
  // of another table or without an item.
  const movidas = [...escritas.values()].filter(({ tbl, id, normal }) => {
    const enNube = tbl === tabla && normal?.item ? en.viva(tbl, id) : undefined;
    return enNube !== undefined && (enNube?.item !== normal!.item || enNube?.ord !== normal!.ord);
  });
  if (movidas.length === 0) return;
  const suyas = new Set(movidas.map(({ id }) => id));
  for (const { tbl, id } of en.distintas.values()) if (tbl === tabla) suyas.add(id);
  const lista = new Map((en.db.listado(tabla) as readonly FilaObra[]).map(fila => [fila.id, fila]));
  for (const { tbl, id, normal } of escritas.values())
    if (tbl === tabla && normal) lista.set(id, { ...jsonAFila(normal), id } as FilaObra);
    else if (tbl === tabla) lista.delete(id);
  const filas = [...lista.values()]
    .filter(({ item }) => item)
    .sort((a, b) => a.ord - b.ord || (a.id < b.id ? -1 : 1));
  // Como la puso una persona, queda.
  if (!estaRevuelta(filas) || estaRevuelta(filas.filter(({ id }) => !suyas.has(id)))) return;
  // Only ord changes. A row not yet in escritas is taken from the server and joins the list; if
  // its ord comes out the same, the filter in escribirNombres drops it.
  for (const [{ id }, ord] of ganchosPuerta().ordenesDeLosDos(filas, ({ id }) => suyas.has(id))) {
    const cual = claveFila({ tbl: tabla, id });
    const normal = escritas.get(cual)?.normal ?? en.viva(tabla, id)!;
    escritas.set(cual, { ...escritas.get(cual), tbl: tabla, id, normal: { ...normal, ord } });
  }
}
