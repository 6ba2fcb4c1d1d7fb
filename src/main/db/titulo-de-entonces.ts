// La partida que se borró y vuelve: va a su título, donde otra persona lo haya puesto, y no toma un ítem ya ocupado.
import { agruparPor } from "@marevia/shared/agrupar-por";
import { clave, texto } from "@marevia/shared/leer";
import { memorizar } from "@marevia/shared/memorizar";
import type { CambioFila, FilaObra } from "@marevia/shared/tipos";
import { compararItem } from "../../common/agrupar";
import { padreDe, siguienteItem } from "../../common/metrados-planilla";
import { ganchosPuerta } from "./ganchos";
import type { ObraDb } from "./obra-db";

/** De cada partida que un paso borró o creó: su título y las que repetían su ítem, por sus id. */
export type TitulosDeEntonces = ReadonlyMap<string, { titulo: string; repetian: readonly string[] }>;

export const lugarDe = (fila: Readonly<Record<string, unknown>> | null, item = texto(fila?.item)): string =>
  `${clave(fila?.subp)} ${item}`;

export const titulosPorLugar = memorizar(
  (filas: readonly FilaObra[]): ReadonlyMap<string, FilaObra> =>
    new Map(filas.flatMap(fila => (fila.tipo === "Título" ? [[lugarDe(fila), fila]] : []))),
);

export function titulosDeEntonces(db: ObraDb, cambios: readonly CambioFila[]): TitulosDeEntonces | undefined {
  const dePartidas = cambios.filter(({ tbl }) => tbl === "partidas");
  const sueltas = dePartidas.filter(({ antes, despues }) => !antes !== !despues);
  if (sueltas.length === 0 || !db.registraOutbox) return undefined;
  const filas = db.listado("partidas") as readonly FilaObra[];
  const hoy = titulosPorLugar(filas);
  const items = new Set(sueltas.map(({ antes, despues }) => (antes ?? despues)!.item));
  const porLugar = agruparPor(
    filas.filter(({ item }) => items.has(item)),
    fila => lugarDe(fila),
  );
  const previos = titulosPorLugar(dePartidas.flatMap(({ antes }) => antes ?? []));
  return new Map(
    sueltas.map(({ id, antes, despues }) => {
      const fila = (antes ?? despues)!;
      const lugar = lugarDe(fila, padreDe(texto(fila.item)));
      const titulo = ((antes && previos.get(lugar)) ?? hoy.get(lugar))?.id ?? "";
      return [id, { titulo, repetian: (porLugar.get(lugarDe(fila)) ?? []).map(otra => otra.id) }];
    }),
  );
}

/** Los mismos cambios, con lo que vuelve o se mueve en su lugar de hoy. */
export function enSuTituloDeHoy(
  db: ObraDb,
  cambios: readonly CambioFila[],
  titulos: TitulosDeEntonces | undefined,
  alReves: boolean,
): readonly CambioFila[] {
  const [desde, hasta] = alReves ? (["despues", "antes"] as const) : (["antes", "despues"] as const);
  const dePartidas = new Map(
    cambios.flatMap(cambio => (cambio.tbl === "partidas" ? [[cambio.id, cambio]] : [])),
  );
  const hoy = new Map((db.listado("partidas") as readonly FilaObra[]).map(fila => [fila.id, fila]));
  const vuelven = [...dePartidas.values()].flatMap(({ id, [desde]: previa, [hasta]: fila }) =>
    !previa && fila?.item && !hoy.has(id) ? fila : [],
  );
  /** Las que el mismo paso lleva a otro lugar, y las que ya volvieron. */
  const puestas = new Map(
    [...dePartidas.values()].flatMap(({ id, [desde]: previa, [hasta]: fila }) =>
      previa && fila && hoy.has(id) && lugarDe(previa) !== lugarDe(fila) ? [[id, fila]] : [],
    ),
  );
  // Quien movió una numeró toda la lista, y después otro la numeró o le agregó algo.
  const movida = [...puestas.keys()].map(id => db.selloDe("partidas", id, "item")).sort()[0];
  const tocadas = db.sql.listas("SELECT id FROM partidas WHERE hlc > ?", movida ?? null);
  const despues = new Set(tocadas.map(([id]) => id));
  const sePusoDespues = (id: string) =>
    despues.has(id) && ["item", "ord"].some(columna => db.selloDe("partidas", id, columna) > movida!);
  const otraLista =
    movida !== undefined &&
    [...hoy.values()].some(({ id, ord }) => {
      const previa = dePartidas.get(id)?.[desde];
      return previa ? previa.ord !== ord : sePusoDespues(id);
    });
  if (vuelven.length === 0 && !otraLista) return cambios;

  const quietas = [...hoy.values()].filter(({ id }) => !dePartidas.has(id));
  const ocupantes = agruparPor(quietas, fila => lugarDe(fila));
  const movidas = new Map(otraLista ? puestas : []);
  for (const fila of vuelven.sort((a, b) => compararItem(a.item, b.item))) {
    const { titulo: id = "", repetian = [] } = titulos?.get(fila.id) ?? {};
    const titulo = puestas.get(id) ?? hoy.get(id);
    const antes = padreDe(texto(fila.item));
    const padre = texto(titulo?.item) || antes;
    const nueva = {
      ...fila,
      item: padre + texto(fila.item).slice(antes.length),
      subp: (titulo ?? fila).subp ?? null,
    };
    // La que ya repetía su ítem cuando se borró lo sigue repitiendo.
    if (ocupantes.get(lugarDe(nueva))?.some(otra => !repetian.includes(otra.id))) {
      const suyas = [...quietas, ...puestas.values()].filter(({ subp }) => clave(subp) === clave(nueva.subp));
      nueva.item = siguienteItem(suyas, padre);
    }
    puestas.set(fila.id, nueva);
    if (lugarDe(nueva) !== lugarDe(fila)) movidas.set(fila.id, nueva);
  }
  if (movidas.size === 0) return cambios;
  const lista = [...new Map([...hoy, ...movidas]).values()];
  for (const [fila, ord] of ganchosPuerta().ordenesDeLosDos(lista, ({ id }) => movidas.has(id)))
    movidas.set(fila.id, { ...fila, ord });
  return cambios.map(cambio => {
    const { tbl, id, [desde]: previa, [hasta]: fila } = cambio;
    const actual = tbl === "partidas" ? hoy.get(id) : undefined;
    const suya = tbl === "partidas" ? movidas.get(id) : undefined;
    if (!otraLista || !actual || !previa || !fila) return suya ? { ...cambio, [hasta]: suya } : cambio;
    const { ord } = actual;
    return { ...cambio, [desde]: { ...previa, ord }, [hasta]: suya ?? { ...fila, ord } };
  });
}
