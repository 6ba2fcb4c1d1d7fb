// Muchas partidas de una vez a la biblioteca: una obra entera, uno de sus subpresupuestos o un catálogo leído.
import { agruparPor } from "@marevia/shared/base/agrupar-por";
import { toIso } from "@marevia/shared/base/dates";
import { ErrorUsuario } from "@marevia/shared/base/errores";
import type { TablaBiblioteca } from "@marevia/shared/sync/tablas";
import { deCorrido, enTramos } from "../../db/filas/en-tramos";
import type { ObraSesion } from "../../db/sesion";
import { proyectoDe, type Registro, texto } from "../filas";
import type { FilasBiblioteca } from "./biblioteca-filas";
import { analisisDe, lineasDe } from "./biblioteca-partidas";

export interface LotePartidas {
  /** Con sus títulos, que dan la categoría de las que vienen debajo. */
  partidas: readonly Registro[];
  /**
   * Lines with no `rec`, or whose `par` is not a valid partida of this same batch, are left out.
   */
  apu: readonly Registro[];
  recursos: readonly Registro[];
  categoria?: string;
  etiquetas?: string;
  origen?: string;
  /** También los recursos que ningún análisis usa. */
  incluirRecursosSueltos?: boolean;
}
/**
 * Counts what is left after filtering and merging repeated codes, not the rows received.
 */
export interface ConteoLote {
  partidas: number;
  lineas: number;
  recursos: number;
}

export async function guardarLotePartidas(
  biblioteca: FilasBiblioteca,
  lote: LotePartidas,
): Promise<ConteoLote> {
  // One transaction covers the whole batch. Publishing comes after it, so the file is written and
  // the listeners are told once, not once per partida.
  const conteo = biblioteca.base.transaccion(() => deCorrido(escribirLote(biblioteca, lote)));
  await biblioteca.publicar();
  return conteo;
}

/** Miles de partidas, sin detener las ventanas. Llegan al disco todas juntas. */
export async function guardarLoteEnTramos(
  biblioteca: FilasBiblioteca,
  lote: LotePartidas,
): Promise<ConteoLote> {
  const conteo = await enTramos(escribirLote(biblioteca, lote));
  await biblioteca.publicar();
  return conteo;
}

/**
 * Both savers run this generator. The input is checked before the first write, so a batch with
 * nothing valid throws with the library untouched. Each yield falls after a whole row or a whole
 * analysis, so a pause never splits the replacement of one analysis.
 */
function* escribirLote(biblioteca: FilasBiblioteca, lote: LotePartidas): Generator<undefined, ConteoLote> {
  const partidas = partidasValidas(lote);
  const lineas = agruparPor(
    lote.apu.filter(({ par, rec }) => texto(rec) && partidas.has(texto(par))),
    ({ par }) => texto(par),
  );
  const recursos = recursosValidos(lote, new Set([...lineas.values()].flat().map(({ rec }) => texto(rec))));
  if (partidas.size === 0 && recursos.size === 0) {
    throw new ErrorUsuario("No se encontraron partidas ni recursos válidos para guardar en la biblioteca.");
  }

  const marca = { origen: texto(lote.origen) || "Usuario", actualizado: toIso(Date.now()) };
  // A blank batch value keeps the labels each partida already had.
  const etiquetas = texto(lote.etiquetas);
  const escribir = escritor(biblioteca);
  // `item` has already served to find the category and is not kept. `marca` is spread last, so it
  // replaces any origin or date the row carried.
  yield* escribir("bib_partidas", partidas, partida => ({
    ...partida,
    item: null,
    etiquetas: etiquetas || partida.etiquetas,
    ...marca,
  }));
  // Goes through all the partidas, not just those with lines, so one that arrives without analysis
  // loses its earlier one.
  yield* reemplazarAnalisis(biblioteca, partidas.keys(), lineas);
  yield* escribir("bib_recursos", recursos, recurso => ({ ...recurso, ...marca }));
  return {
    partidas: partidas.size,
    lineas: [...lineas.values()].reduce((total, suyas) => total + suyas.length, 0),
    recursos: recursos.size,
  };
}

type PorCodigo = ReadonlyMap<string, Registro>;

/** Por código y con su categoría; si un código se repite vale la última. */
function partidasValidas({ partidas, categoria }: LotePartidas): PorCodigo {
  const fija = texto(categoria);
  const titulos = new Map<string, string>();
  let ultimoTitulo: string | null = null;
  const validas = new Map<string, Registro>();
  for (const fila of partidas) {
    const [item, cod, desc] = [texto(fila.item), texto(fila.cod), texto(fila.desc)];
    if (fila.tipo === "Título" && desc) {
      if (item) titulos.set(item, desc);
      ultimoTitulo = desc;
    }
    if (fila.tipo !== "Partida" || !cod || !desc) continue;
    // Batch category first, then the row's own, then the nearest title by item number, then the
    // last title seen; null if there is none. With titles 02 and 02.01 already read, item 02.02
    // gets the title of 02 even though 02.01 came last.
    const propia = fija || texto(fila.categoria) || (tituloDe(item, titulos) ?? ultimoTitulo);
    // A repeated code keeps its first position in the map but takes the last row's data. New rows
    // get their order in the library from that position.
    validas.set(cod, { ...fila, cod, categoria: propia });
  }
  return validas;
}

/** El título más cercano por encima: para 02.03.01, el de 02.03 o el de 02. */
function tituloDe(item: string, titulos: ReadonlyMap<string, string>): string | undefined {
  // Cuts at the last dot, then at the one before: 02.03.01 is cut at index 5, then at 2, and the
  // search ends at -1. An item without dots never enters the loop.
  for (let fin = item.lastIndexOf("."); fin > 0; fin = item.lastIndexOf(".", fin - 1)) {
    const titulo = titulos.get(item.slice(0, fin));
    if (titulo) return titulo;
  }
  return undefined;
}

/** Los que la importación de un presupuesto inventa para las partidas que llegaron sin análisis. */
const esSintetico = ({ cod, sust }: Registro): boolean =>
  /^SP_/i.test(texto(cod)) && /sin hoja APU|precio unitario directo/i.test(texto(sust));

function recursosValidos(lote: LotePartidas, usados: ReadonlySet<string>): PorCodigo {
  const { recursos, incluirRecursosSueltos = true } = lote;
  const validos = new Map<string, Registro>();
  for (const recurso of recursos) {
    const cod = texto(recurso.cod);
    if (!cod || !texto(recurso.desc)) continue;
    // A used resource enters even if it is synthetic; that check only holds back the loose ones.
    if (usados.has(cod) || (incluirRecursosSueltos && !esSintetico(recurso))) {
      validos.set(cod, { ...recurso, cod });
    }
  }
  return validos;
}

/** Lo que ya estaba conserva su lugar; lo nuevo va al final. */
function escritor(biblioteca: FilasBiblioteca) {
  return function* (
    tabla: "bib_partidas" | "bib_recursos",
    filas: PorCodigo,
    preparar: (fila: Registro) => Registro,
  ): Generator<undefined, void> {
    // Sorted by order, so `suyas[0]` is the first live row of its code and gives the place to
    // keep.
    const previas = agruparPor(
      biblioteca.base.filas<{ id: string; cod: string; ord: number }>(
        `SELECT id, cod, ord FROM ${tabla} WHERE deleted = 0 ORDER BY ord, rowid`,
      ),
      ({ cod }) => cod,
    );
    let ultimo = biblioteca.ordMaximo(tabla);
    for (const [cod, fila] of filas) {
      const suyas = previas.get(cod) ?? [];
      // The id comes from the code, so saving again overwrites the same row. `++ultimo` runs only
      // for new codes: with a maximum of 7 they get 8, 9 and so on.
      const id = biblioteca.insertar(tabla, preparar(fila), suyas[0]?.ord ?? ++ultimo);
      // Leaves a single live row per code.
      for (const previa of suyas) if (previa.id !== id) biblioteca.borrar(tabla, previa.id);
      yield;
    }
  };
}

function* reemplazarAnalisis(
  biblioteca: FilasBiblioteca,
  codigos: Iterable<string>,
  lineas: ReadonlyMap<string, readonly Registro[]>,
): Generator<undefined, void> {
  const tabla: TablaBiblioteca = "bib_apu";
  for (const cod of codigos) {
    const previas = lineasDe(biblioteca, cod);
    const escritas = new Set(
      (lineas.get(cod) ?? []).map((linea, i) =>
        biblioteca.insertar(tabla, { ...linea, par: cod, rec: texto(linea.rec) }, i + 1),
      ),
    );
    for (const id of previas) if (!escritas.has(id)) biblioteca.borrar(tabla, id);
    yield;
  }
}

export async function guardarObra(
  biblioteca: FilasBiblioteca,
  sesion: ObraSesion,
  datos: Registro,
): Promise<ConteoLote> {
  const { db } = sesion;
  const subp = texto(datos.subp);
  const partidas = db.listado("partidas").filter(fila => !subp || fila.subp === subp);
  if (!partidas.some(({ tipo, cod }) => tipo === "Partida" && texto(cod))) {
    throw new ErrorUsuario(
      subp
        ? `El subpresupuesto ${subp} no tiene partidas para guardar en la biblioteca.`
        : "La obra aún no tiene partidas registradas para guardar en la biblioteca.",
    );
  }
  const nombre = texto(proyectoDe(sesion)?.nombre);
  // The full lists of analysis and resources are passed even for one subpresupuesto: the batch
  // drops what its partidas do not use, and loose resources are admitted only for a whole obra.
  // With neither a given origin nor a project name, `origen` stays blank and becomes "Usuario".
  return guardarLotePartidas(biblioteca, {
    partidas,
    apu: analisisDe(sesion),
    recursos: db.listado("recursos"),
    categoria: texto(datos.categoria),
    etiquetas: texto(datos.etiquetas),
    origen: texto(datos.origen) || (nombre && `Obra: ${nombre}`),
    incluirRecursosSueltos: !subp,
  });
}
