// La partida que se borró y vuelve: va a su título, donde otra persona lo haya puesto, y no toma un ítem ya ocupado.
import { clave, texto } from "@marevia/shared/leer";
import { BORRADA } from "@marevia/shared/nube/combinar";
import type { CambioFila, FilaObra } from "@marevia/shared/tipos";
import { compararItem } from "../../common/agrupar";
import { padreDe, siguienteItem } from "../../common/metrados-planilla";
import { ganchosPuerta } from "./ganchos";
import type { ObraDb } from "./obra-db";

/** El título de cada partida que un paso borró o creó, por sus id. */
export type TitulosDeEntonces = ReadonlyMap<string, string>;

export const lugarDe = (fila: Readonly<Record<string, unknown>> | null, item = texto(fila?.item)): string =>
  `${clave(fila?.subp)} ${item}`;

export const titulosPorLugar = (filas: readonly FilaObra[]): Map<string, FilaObra> =>
  new Map(filas.flatMap(fila => (fila.tipo === "Título" ? [[lugarDe(fila), fila]] : [])));

export function titulosDeEntonces(db: ObraDb, cambios: readonly CambioFila[]): TitulosDeEntonces | undefined {
  const dePartidas = cambios.filter(({ tbl }) => tbl === "partidas");
  const sueltas = dePartidas.filter(({ antes, despues }) => !antes !== !despues);
  if (sueltas.length === 0 || !db.registraOutbox) return undefined;
  const hoy = titulosPorLugar(db.listado("partidas") as readonly FilaObra[]);
  const previos = titulosPorLugar(dePartidas.flatMap(({ antes }) => antes ?? []));
  return new Map(
    sueltas.flatMap(({ id, antes, despues }) => {
      const fila = (antes ?? despues)!;
      const lugar = lugarDe(fila, padreDe(texto(fila.item)));
      const titulo = (antes && previos.get(lugar)) ?? hoy.get(lugar);
      return titulo ? [[id, titulo.id]] : [];
    }),
  );
}

/** Los mismos cambios, con lo que vuelve en su lugar de hoy. */
export function enSuTituloDeHoy(
  db: ObraDb,
  cambios: readonly CambioFila[],
  titulos: TitulosDeEntonces | undefined,
  alReves: boolean,
): readonly CambioFila[] {
  const [desde, hasta] = alReves ? (["despues", "antes"] as const) : (["antes", "despues"] as const);
  const dePartidas = cambios.filter(({ tbl }) => tbl === "partidas");
  const vuelven = dePartidas.flatMap(({ id, [desde]: previa, [hasta]: fila }) =>
    !previa && fila?.item && !db.obtener("partidas", id) ? fila : [],
  );
  if (vuelven.length === 0) return cambios;

  const delPaso = new Set(dePartidas.map(({ id }) => id));
  const hoy = db.listado("partidas") as readonly FilaObra[];
  const quietas = hoy.filter(({ id }) => !delPaso.has(id));
  const ocupantes = new Map(quietas.map(fila => [lugarDe(fila), fila]));
  /** Las que el mismo paso lleva a otro lugar, y las que ya volvieron. */
  const puestas = new Map(
    dePartidas.flatMap(({ id, [desde]: previa, [hasta]: fila }) =>
      previa && fila && lugarDe(previa) !== lugarDe(fila) ? [[id, fila]] : [],
    ),
  );
  const movidas = new Map<string, FilaObra>();
  for (const fila of vuelven.sort((a, b) => compararItem(a.item, b.item))) {
    const id = titulos?.get(fila.id) ?? "";
    const titulo = puestas.get(id) ?? (db.obtener("partidas", id) as FilaObra | null);
    const antes = padreDe(texto(fila.item));
    const padre = texto(titulo?.item) || antes;
    const nueva = {
      ...fila,
      item: padre + texto(fila.item).slice(antes.length),
      subp: (titulo ?? fila).subp ?? null,
    };
    const ocupante = ocupantes.get(lugarDe(nueva));
    // La que ya repetía su ítem cuando se borró lo sigue repitiendo.
    if (ocupante && db.selloDe("partidas", ocupante.id, "item") > db.selloDe("partidas", fila.id, BORRADA)) {
      const suyas = [...quietas, ...puestas.values()].filter(({ subp }) => clave(subp) === clave(nueva.subp));
      nueva.item = siguienteItem(suyas, padre);
    }
    puestas.set(fila.id, nueva);
    if (lugarDe(nueva) !== lugarDe(fila)) movidas.set(fila.id, nueva);
  }
  if (movidas.size === 0) return cambios;
  const ordenes = ganchosPuerta().ordenesDeLosDos([...hoy, ...movidas.values()], ({ id }) => movidas.has(id));
  for (const [fila, ord] of ordenes) movidas.set(fila.id, { ...fila, ord });
  return cambios.map(cambio =>
    cambio.tbl === "partidas" && movidas.has(cambio.id)
      ? { ...cambio, [hasta]: movidas.get(cambio.id)! }
      : cambio,
  );
}
