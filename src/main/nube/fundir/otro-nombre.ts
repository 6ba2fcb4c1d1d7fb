// El código, el número o el ítem que otro usó a la vez: lo de aquí toma el que sigue.
import { clave, texto } from "@marevia/shared/base/leer";
import { marcasDe, quienesNombran } from "@marevia/shared/catalogo";
import { claveFila } from "@marevia/shared/nube/formato";
import { type DatosSync, mismoValor } from "@marevia/shared/sync/filas";
import { CodigosLibres } from "../../db/edicion/codigos-libres";
import { agrupadas, tieneCitas } from "../../db/edicion/seguir-codigos";
import type { Caer, Encuentro, Queda, Quedan } from "./encuentro";
import { lugarDe, siguiente } from "./lugares";
import { comoSeLlama, leerCita } from "./nombres";

/** Lo de aquí que tomó otro código, número o ítem. */
export interface Renombrada {
  tbl: string;
  columna: string;
  de: string;
  a: string;
}

export function conOtroNombre(en: Encuentro, quedan: Quedan): Renombrada[] {
  const libres = new CodigosLibres(en.db);
  const tomados = new Map<string, "suyo" | "nuevo">();
  const renombradas = [...quedan.values()].flatMap(queda => {
    const { tbl } = queda;
    const columnas = [comoSeLlama(tbl), marcasDe(tbl).numero];
    return tbl === "cierres"
      ? []
      : columnas.flatMap(columna =>
          columna ? (renombrar(en, queda, columna, quedan, libres, tomados) ?? []) : [],
        );
  });
  return renombradas;
}

function renombrar(
  en: Encuentro,
  { tbl, id, normal }: Queda,
  columna: string,
  quedan: Quedan,
  libres: CodigosLibres,
  tomados: Map<string, "suyo" | "nuevo">,
): Renombrada | null {
  const enNube = en.normal(tbl, id);
  const previo = normal?.[columna];
  if (!normal || clave(previo) === "" || (enNube && mismoValor(enNube[columna], previo))) return null;
  const ocupado = (nombre: unknown): boolean => {
    // El que una persona repite a mano queda como lo escribió.
    const tomado = tomados.get(`${tbl} ${columna} ${clave(nombre)}`);
    if (tomado && (tomado === "nuevo" || nombre !== previo)) return true;
    if (esperanA(en, tbl, id, nombre, quedan)) return true;
    return (agrupadas(en.db, tbl, columna).get(clave(nombre)) ?? []).some(otra => {
      const cual = claveFila({ tbl, id: otra.id });
      const suya = quedan.get(cual);
      const sigue = !suya || (suya.normal && clave(suya.normal[columna]) === clave(nombre));
      // Con el que ya tenía puede haber otra, y aquí se veía; uno nuevo no lo tiene nadie.
      const sinVer = nombre !== previo || en.distintas.has(cual) || en.fuera.has(cual);
      return otra.id !== id && sigue && sinVer;
    });
  };
  let nombre = previo as string | number;
  while (ocupado(nombre))
    nombre = typeof nombre === "number" ? nombre + 1 : libres.seguirA(tbl, String(nombre));
  tomados.set(`${tbl} ${columna} ${clave(nombre)}`, nombre === previo ? "suyo" : "nuevo");
  normal[columna] = nombre;
  if (nombre === previo) return null;
  // El asiento lleva su número también en la referencia.
  if (columna === "asiento" && texto(normal.ref).endsWith(String(previo)))
    normal.ref = texto(normal.ref).slice(0, -String(previo).length) + nombre;
  return { tbl, columna, de: String(previo), a: String(nombre) };
}

/** Dos que agregan a la misma partida el mismo recurso: con los dos, costaría el doble. */
export function sinInsumosDobles(en: Encuentro, quedan: Quedan, cae: Caer): void {
  const dice = (normal: Readonly<DatosSync>) => `${normal.par} ${normal.rec}`;
  const deOtros = new Set(
    [...en.llegaron].flatMap(([cual, { tbl, id }]) => {
      const normal = tbl === "apu" && !quedan.has(cual) && !en.era(cual) ? en.normal(tbl, id) : null;
      return normal ? dice(normal) : [];
    }),
  );
  for (const [cual, { tbl, normal }] of quedan) {
    if (tbl === "apu" && normal && !en.suyas.get(cual)?.base && deOtros.has(dice(normal)))
      cae(cual, "Otra persona puso en esa partida el mismo recurso.");
  }
}

/** Hay filas con ese código, de algo que se borró, y aquí nadie vio que pasaran a ser de esta. */
function esperanA(en: Encuentro, tbl: string, id: string, nombre: unknown, quedan: Quedan): boolean {
  if (!tieneCitas(tbl)) return false;
  return quienesNombran(tbl).some(([tabla, campo]) =>
    (agrupadas(en.db, tabla, campo).get(clave(nombre)) ?? []).some(fila => {
      const cual = claveFila({ tbl: tabla, id: fila.id });
      const queda = quedan.get(cual);
      const normal = queda ? queda.normal : en.normal(tabla, fila.id);
      if (!normal || leerCita(normal[campo]) || clave(normal[campo]) !== clave(nombre)) return false;
      const aqui = en.era(cual);
      const vista = aqui && !aqui.deleted ? en.aqui.normal(tabla, aqui.data ?? {})[campo] : null;
      return leerCita(vista)?.id !== id;
    }),
  );
}

/** Dos partidas no quedan en el mismo ítem. Da las que tomaron otro. */
export function conOtroItem(en: Encuentro, quedan: Quedan): readonly Queda[] {
  const movidas = [...quedan.values()].filter(({ tbl, id, normal }) => {
    const enNube = tbl === "partidas" && normal?.item ? en.normal(tbl, id) : undefined;
    return enNube !== undefined && lugarDe(enNube) !== lugarDe(normal);
  });
  if (movidas.length === 0) return [];
  const suyas = new Set(movidas.map(({ id }) => id));
  const ocupados = new Set<string>();
  for (const { id } of en.db.listado("partidas")) {
    const queda = quedan.get(claveFila({ tbl: "partidas", id }));
    const normal = queda ? queda.normal : en.normal("partidas", id);
    if (normal?.item && !suyas.has(id)) ocupados.add(lugarDe(normal));
  }
  return movidas.filter(({ normal }) => {
    const pedido = normal!.item;
    while (ocupados.has(lugarDe(normal))) normal!.item = siguiente(texto(normal!.item));
    ocupados.add(lugarDe(normal));
    return normal!.item !== pedido;
  });
}
