// Una obra del tamaño de las de verdad, siempre igual: para medir y para probar a escala.
import { addDays } from "@marevia/shared/base/dates";
import { type Fila, type NombreTabla, TABLES } from "@marevia/shared/catalogo";

export interface MedidasObra {
  partidas?: number;
  /** Líneas de análisis, repartidas entre las partidas. */
  apu?: number;
  /**
   * Includes the four labour categories. At least two other resources are generated, so a value
   * below 6 still gives 6.
   */
  recursos?: number;
  /** Filas de planilla, repartidas entre las partidas; sin ellas, cada una lleva su metrado directo. */
  metrados?: number;
  /** Meses de ejecución: programa, índices y avances. */
  periodos?: number;
  avancesPorPeriodo?: number;
}

type Tablas =
  | "proyecto"
  | "recursos"
  | "partidas"
  | "apu"
  | "metrados"
  | "contrato"
  | "programa"
  | "avances"
  | "reajuste_monomio"
  | "reajuste_indice"
  | "reajuste_tipo";
/**
 * The rows are ordinary mutable objects, and obraPorCerrar depends on that to adjust them in
 * place.
 */
export type ObraGrande = { [T in Tablas]: Fila<T>[] };

const INICIO = "2025-01-15";
/**
 * With ten sections to a chapter, a chapter holds 250 partidas.
 */
const POR_SECCION = 25;
const SECCIONES = 10;
const MANO_DE_OBRA = [
  ["Capataz", 32.4],
  ["Operario", 27.9],
  ["Oficial", 21.8],
  ["Peón", 19.7],
] as const;
const MATERIALES = ["Cemento Portland tipo I", "Acero corrugado fy 4200", "Arena gruesa", "Madera tornillo"];
const EQUIPOS = ["Mezcladora de concreto", "Vibrador", "Camión volquete", "Retroexcavadora"];
const TRABAJOS = ["Excavación de zanjas", "Concreto en zapatas", "Encofrado de muros", "Tarrajeo de muros"];
/**
 * The coefficients add up to 1. Position gives both the monomial number and the base index, 400 +
 * 50 × i, which the monthly indices repeat, so the order must be the same in both tables.
 */
const MONOMIOS = [
  ["Mano de obra", "47", 0.38],
  ["Cemento", "21", 0.22],
  ["Acero", "03", 0.18],
  ["Índice general de precios", "39", 0.22],
] as const;

const dos = (n: number): string => String(n).padStart(2, "0");
const centimos = (n: number): number => Math.round(n * 100) / 100;

/** Números que parecen azar y son los mismos en cada corrida. */
function sorteo(): (min: number, max: number) => number {
  // The state lives in the closure, so a new sorteo starts the same series again. The product
  // stays below 2^53, so the arithmetic is exact and gives the same numbers on any machine.
  let estado = 7;
  return (min, max) => {
    estado = (estado * 48_271) % 2_147_483_647;
    return min + (estado / 2_147_483_647) * (max - min);
  };
}

/** Completa con vacíos las columnas que no se dan, como salen de la base de datos. */
function filas<T extends NombreTabla>(tabla: T, dadas: readonly Partial<Fila<T>>[]): Fila<T>[] {
  // The given row is spread last, so it can replace the generated id, as the project does with its
  // fixed "proyecto".
  const vacia = Object.fromEntries(TABLES[tabla].fields.map(({ key }) => [key, null]));
  return dadas.map((fila, i) => ({ id: `${tabla}-${i + 1}`, ord: i + 1, ...vacia, ...fila }) as Fila<T>);
}

export function obraGrande({
  partidas = 5000,
  apu = partidas * 6,
  recursos = 900,
  metrados = 0,
  periodos = 12,
  avancesPorPeriodo = 200,
}: MedidasObra = {}): ObraGrande {
  // One generator serves the whole work, so the values depend on the order of the calls:
  // resources, partidas, contract prices and then analysis. An extra draw in the middle changes
  // whatever comes after it.
  const entre = sorteo();
  const listaRecursos = filas("recursos", recursosDe(recursos, entre));
  const listaPartidas = filas("partidas", partidasDe(partidas, entre));
  // The filter drops the titles but keeps the same row objects, so what planillasDe changes in
  // them also shows in the partidas returned.
  const items = listaPartidas.filter(({ tipo }) => tipo === "Partida");
  // Must be built before the measurement sheets: planillasDe sets metd to null, and cbase has to
  // copy the quantity while it is still there.
  const contrato = filas(
    "contrato",
    items.map(({ item, cod, desc, und, metd }) => ({
      item,
      cod,
      desc,
      und,
      cbase: metd,
      pu: centimos(entre(8, 900)),
      origen: "Base",
      estado: "Aprobado",
    })),
  );
  const meses = Array.from({ length: periodos }, (_, i) => i + 1);
  // Programmes last up to three months and are cut at the last one. With 12 periods, a partida
  // starting in month 11 lasts 2 and one starting in month 12 lasts 1.
  return {
    proyecto: filas("proyecto", [{ id: "proyecto", ...parametros(periodos) }]),
    recursos: listaRecursos,
    partidas: listaPartidas,
    apu: filas("apu", analisisDe(items, listaRecursos, apu, entre)),
    metrados: filas("metrados", planillasDe(items, metrados)),
    contrato,
    programa: filas(
      "programa",
      contrato.map(({ cod }, i) => ({
        par: cod,
        ini: 1 + (i % periodos),
        dur: Math.min(3, periodos - (i % periodos)),
      })),
    ),
    avances: filas(
      "avances",
      meses.flatMap(per =>
        Array.from({ length: avancesPorPeriodo }, (_, i) => {
          // Each month takes the next block of the contract and wraps round at the end. With 200
          // per month, month 1 covers positions 200 to 399 and month 2 goes on from 400.
          const partida = contrato[(per * avancesPorPeriodo + i) % contrato.length]!;
          return {
            ref: `AV-${per}-${i + 1}`,
            fecha: addDays(INICIO, (per - 1) * 30 + (i % 28)),
            par: partida.cod,
            cant: centimos(partida.cbase! * 0.1),
            estado: "Aprobado",
          };
        }),
      ),
    ),
    reajuste_monomio: filas(
      "reajuste_monomio",
      MONOMIOS.map(([elem, iu, coef], i) => ({ num: i + 1, elem, iu, coef, io: 400 + i * 50 })),
    ),
    reajuste_indice: filas(
      "reajuste_indice",
      meses.flatMap(per =>
        MONOMIOS.map((_, i) => ({ num: i + 1, per, valor: centimos((400 + i * 50) * (1 + per * 0.004)) })),
      ),
    ),
    reajuste_tipo: filas(
      "reajuste_tipo",
      meses.map(per => ({ per, tipo: "Definitivo" })),
    ),
  };
}

/**
 * A month counts as 30 days here, the same step used to date the progress rows. Columns left out,
 * such as ret, stay null when filas completes the row.
 */
const parametros = (periodos: number): Partial<Fila<"proyecto">> => ({
  nombre: "Mejoramiento del servicio educativo",
  sistema: "Precios unitarios",
  regimen: "Ley 32069",
  moneda: "PEN",
  inicio: INICIO,
  plazo: periodos * 30,
  plazo_orig: periodos * 30,
  gg: 0.1,
  ut: 0.08,
  igv: 0.18,
  reaj: "Sí",
  reaj_base: "Valorización (CD+GG+U)",
  base_io: "1992",
  area_iu: "1",
  version_calculo: "2",
  apu_redondeo: "Tipo S10",
  amort: "Proporcional",
  ret_base: "Total con IGV",
  corte: periodos,
});

type Azar = (min: number, max: number) => number;

/**
 * Labour must come first, because analisisDe separates it from the rest by position and not by
 * type.
 */
function recursosDe(cuantos: number, entre: Azar): Partial<Fila<"recursos">>[] {
  const mano = MANO_DE_OBRA.map(([desc, precio], i) => ({
    cod: `MO${dos(i + 1)}`,
    desc,
    precio,
    tipo: "Mano de obra",
    und: "hh",
    iu: "47",
  }));
  // The minimum of two guarantees one piece of equipment at index 0 and one material at index 1,
  // so the list analisisDe cycles through is never empty. Both kinds share the numbering: EQ0001
  // is followed by MT0002.
  const otros = Array.from({ length: Math.max(2, cuantos - mano.length) }, (_, i) => {
    const equipo = i % 5 === 0;
    const nombres = equipo ? EQUIPOS : MATERIALES;
    return {
      cod: `${equipo ? "EQ" : "MT"}${String(i + 1).padStart(4, "0")}`,
      desc: `${nombres[i % nombres.length]} ${i + 1}`,
      tipo: equipo ? "Equipo" : "Material",
      und: equipo ? "hm" : "kg",
      precio: centimos(equipo ? entre(15, 320) : entre(0.5, 90)),
      iu: equipo ? "48" : "21",
    };
  });
  return [...mano, ...otros];
}

/**
 * The count covers just the partidas, and titles are added on top: 5,000 partidas bring 20
 * chapters and 200 sections, 5,220 rows in total.
 */
function partidasDe(cuantas: number, entre: Azar): Partial<Fila<"partidas">>[] {
  const lista: Partial<Fila<"partidas">>[] = [];
  for (let i = 0; i < cuantas; i++) {
    // Partida 275 falls in section 11, counted from zero, which is chapter 02 and subtitle 02.02,
    // and its item is 02.02.01.
    const seccion = Math.floor(i / POR_SECCION);
    const titulo = dos(Math.floor(seccion / SECCIONES) + 1);
    const subtitulo = `${titulo}.${dos((seccion % SECCIONES) + 1)}`;
    // The chapter goes in before its first section, and the section before its first partida, so
    // the list keeps item order.
    if (i % (POR_SECCION * SECCIONES) === 0)
      lista.push({ item: titulo, tipo: "Título", desc: `Capítulo ${titulo}` });
    if (i % POR_SECCION === 0) lista.push({ item: subtitulo, tipo: "Título", desc: `Sección ${subtitulo}` });
    const item = `${subtitulo}.${dos((i % POR_SECCION) + 1)}`;
    lista.push({
      item,
      cod: item,
      tipo: "Partida",
      desc: `${TRABAJOS[i % TRABAJOS.length]} ${i + 1}`,
      und: i % 2 ? "m2" : "m3",
      rend: centimos(entre(4, 120)),
      jor: 8,
      metd: centimos(entre(5, 2500)),
    });
  }
  return lista;
}

function planillasDe(partidas: readonly Fila<"partidas">[], cuantas: number): Partial<Fila<"metrados">>[] {
  return Array.from({ length: cuantas }, (_, i) => {
    // Spreads the sheets in consecutive blocks: with 10 partidas and 20 sheets, sheet 5 belongs to
    // partida 2. If there are fewer sheets than partidas, those without one keep their direct
    // quantity.
    const partida = partidas[Math.floor((i * partidas.length) / cuantas)]!;
    // Changes the shared row on purpose: a partida with sheets no longer carries a direct
    // quantity.
    partida.metd = null;
    const alto = partida.und === "m3" ? 0.4 : null;
    return { par: partida.cod, tipo: "Fila", elem: `Eje ${i + 1}`, veces: 2, largo: 3, ancho: 1.5, alto };
  });
}

function analisisDe(
  partidas: readonly Fila<"partidas">[],
  recursos: readonly Fila<"recursos">[],
  cuantas: number,
  entre: Azar,
): Partial<Fila<"apu">>[] {
  const mano = recursos.slice(0, MANO_DE_OBRA.length);
  const otros = recursos.slice(MANO_DE_OBRA.length);
  return Array.from({ length: cuantas }, (_, i) => {
    const partida = Math.floor((i * partidas.length) / cuantas);
    const par = partidas[partida]!.cod;
    // Las primeras líneas de cada partida son su cuadrilla; las demás, materiales y equipos distintos.
    const linea = i - Math.ceil((partida * cuantas) / partidas.length);
    // The first three positions take Operario, Oficial and Peón; the + 1 skips Capataz. Crews come
    // out in halves, from 0.5 to 2.
    if (linea < mano.length - 1) {
      return { par, rec: mano[linea + 1]!.cod, met: "Cuadrilla", cuad: Math.round(entre(1, 4)) / 2 };
    }
    // Consecutive positions give different resources as long as a partida has no more of these
    // lines than there are resources in the list. The factor 7 makes neighbouring partidas start
    // at different points.
    const { cod, tipo } = otros[(partida * 7 + linea) % otros.length]!;
    return tipo === "Equipo"
      ? { par, rec: cod, met: "Cuadrilla", cuad: 0.5 }
      : { par, rec: cod, met: "Cantidad", cant: Math.round(entre(0.02, 9) * 1e4) / 1e4, desp: 0.05 };
  });
}
