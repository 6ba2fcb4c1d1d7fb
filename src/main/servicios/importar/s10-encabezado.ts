// Lo que está sobre la tabla del presupuesto de S10: los datos de la obra y en qué columna va cada cosa.
import type { HojaLibro } from "../leer-libro";
import { fechaIsoDeValor } from "./s10-celdas";
import type { RevisorS10 } from "./s10-revisor";

/** Dónde las pone S10, contadas desde la de la descripción. */
const TRAS_DESC = { und: 1, metrado: 2, pu: 3, parcial: 4 } as const;
type Medida = keyof typeof TRAS_DESC;
/** Desde 1; 0 si la tabla no tiene esa columna. */
type ColumnasS10 = Record<"item" | "desc" | Medida, number>;

/** El título de cada columna, y los que solo valen si ninguna otra lo tiene. */
const TITULOS: Readonly<Record<keyof ColumnasS10, readonly RegExp[]>> = {
  item: [/^(n[°º.]?\s?)?[íi]tems?$/],
  desc: [/^(descrip|(partida|concepto|actividad)(e?s)?$)/],
  und: [/^(unid|und\.?$|u\.?\s*m\.?$)/],
  metrado: [/^metrad/, /^cant/],
  pu: [/^(?!.*parcial)(precio(?!.*total)|(.*\s)?[pc]\.?\s*u\b|.*\bunit)/],
  parcial: [/parcial/, /^sub\s?total/, /total|^importe|^monto|^p\.?\s?t\b/],
};
/** Junto al costo de sus partes, vale el total. */
const ES_PARTE = /mano de obra|\bm\.?\s?o\b|\bmat\b|material|\beq\b|equipo|herramienta|subcontrat/;
const VUELTAS = Math.max(...Object.values(TITULOS).map(titulos => titulos.length));

interface Datos {
  nombre: string;
  subpresupuesto: string;
  ubicacion: string;
  cliente: string;
  fechaPpto: string | null;
}
export interface EncabezadoS10 extends Datos {
  /** Primera fila de la tabla. */
  desde: number;
  columnas: ColumnasS10;
  /** Las que hacen falta para saber cuánto cuesta y no están. */
  faltan: string[];
}

/** Cada rótulo, el dato que lo sigue y lo que no puede ser ese dato. */
const ROTULOS: readonly (readonly [
  rotulo: RegExp,
  dato: Exclude<keyof Datos, "fechaPpto">,
  salvo?: RegExp,
])[] = [
  [/^(presupuesto|obra)$/, "nombre", /^presupuesto$/],
  [/^subpresupuesto$/, "subpresupuesto"],
  [/^(ubicaci|lugar$)/, "ubicacion"],
  [/^cliente$/, "cliente", /^costo/],
];
const ROTULO_FECHA = /^(costo al|fecha)/;

const MAX_FILAS = 30;
const MAX_COLUMNAS = 12;

interface TextoDeFila {
  columna: number;
  escrito: string;
  minusculas: string;
}

/** Excel parte los títulos en varias líneas. */
const enUnaLinea = (escrito: string): string => escrito.toLowerCase().replace(/\s+/g, " ");

function textosDe(hoja: HojaLibro, fila: number, revisor: RevisorS10): TextoDeFila[] {
  return Array.from({ length: MAX_COLUMNAS }, (_, i) => revisor.texto(hoja, fila, i + 1)).flatMap(
    (escrito, i) => (escrito ? [{ columna: i + 1, escrito, minusculas: enUnaLinea(escrito) }] : []),
  );
}

/** El que nombra esa fila, en la cabecera que algunos libros repiten; vacío si no lo hace. */
export function subpresupuestoDe(hoja: HojaLibro, fila: number, revisor: RevisorS10): string {
  const textos = textosDe(hoja, fila, revisor);
  return textos[0]?.minusculas === "subpresupuesto" ? (textos[1]?.escrito ?? "") : "";
}

/** Null si la hoja no tiene una tabla de presupuesto. */
export function leerEncabezado(hoja: HojaLibro, revisor: RevisorS10): EncabezadoS10 | null {
  const datos: Datos = { nombre: "", subpresupuesto: "", ubicacion: "", cliente: "", fechaPpto: null };
  for (let fila = 1; fila <= Math.min(MAX_FILAS, hoja.filas.length); fila++) {
    const textos = textosDe(hoja, fila, revisor);
    if (esTabla(textos)) {
      const columnas = columnasDe(textos, textosDe(hoja, fila + 1, revisor), columna =>
        hoja.filas.some((_, i) => i >= fila && revisor.texto(hoja, i + 1, columna) !== ""),
      );
      const faltan = NECESARIAS.flatMap(([columna, nombre]) => (columnas[columna] === 0 ? nombre : []));
      return { ...datos, desde: fila + 1, columnas, faltan };
    }
    for (const [i, { minusculas }] of textos.entries()) {
      const valor = textos.slice(i + 1).find(otro => otro.minusculas !== minusculas);
      if (!valor) break;
      const [, dato, salvo] = ROTULOS.find(([rotulo]) => rotulo.test(minusculas)) ?? [];
      if (dato && !salvo?.test(valor.minusculas)) datos[dato] ||= valor.escrito;
      if (ROTULO_FECHA.test(minusculas)) datos.fechaPpto ??= leerFecha(hoja, fila, valor.columna, revisor);
    }
  }
  return null;
}

const NECESARIAS = [
  ["metrado", "metrado"],
  ["pu", "precio unitario"],
] as const;

const tiene = (textos: readonly TextoDeFila[], titulo: RegExp): boolean =>
  textos.some(({ minusculas }) => titulo.test(minusculas));
const esTabla = (textos: readonly TextoDeFila[]): boolean =>
  [...TITULOS.item, ...TITULOS.desc].every(titulo => tiene(textos, titulo));

interface Titulada {
  /** El título de la columna y, si lo completa el de encima, los dos juntos. */
  escritos: readonly string[];
  largo: number;
  esParte: boolean;
}
const titulada = (propio: string, grupo = ""): Titulada => ({
  escritos: grupo === "" ? [propio] : [propio, `${propio} ${grupo}`],
  largo: propio.length,
  esParte: ES_PARTE.test(propio),
});

/**
 * Bajo un título combinado, como «COSTO», la fila siguiente nombra cada una de sus columnas; bajo el de una sola,
 * lo completa.
 */
function subtitulos(encima: ReadonlyMap<number, Titulada>, debajo: readonly TextoDeFila[]) {
  const conSubtitulo = new Set(debajo.map(({ columna }) => columna));
  const combinados = new Map<number, Titulada>();
  const sueltos = new Map<number, Titulada>();
  let grupo = "";
  for (const { columna, minusculas } of debajo) {
    const [propio] = encima.get(columna)?.escritos ?? [];
    const cubreOtra = !encima.has(columna + 1) && conSubtitulo.has(columna + 1);
    if (propio !== undefined) grupo = cubreOtra ? propio : "";
    else if (!conSubtitulo.has(columna - 1)) grupo = "";
    if (grupo !== "") combinados.set(columna, titulada(minusculas, grupo));
    else sueltos.set(columna, titulada(minusculas, propio));
  }
  return { combinados, sueltos };
}

function columnasDe(
  titulos: readonly TextoDeFila[],
  debajo: readonly TextoDeFila[],
  conDatos: (columna: number) => boolean,
): ColumnasS10 {
  const encima = new Map(titulos.map(({ columna, minusculas }) => [columna, titulada(minusculas)]));
  const columnas: ColumnasS10 = { item: 0, desc: 0, und: 0, metrado: 0, pu: 0, parcial: 0 };
  const buscar = (vuelta: number, claves = Object.keys(columnas) as (keyof ColumnasS10)[]) => {
    for (const clave of claves) {
      const titulo = TITULOS[clave][vuelta];
      if (!titulo || columnas[clave] > 0) continue;
      const tomadas = new Set(Object.values(columnas));
      // Entre «Metrado» y «Metrado ejecutado», o «Parcial» y «Parcial con IGV», vale el que no agrega nada.
      const [suya] = [...encima]
        .filter(([columna, { escritos }]) => !tomadas.has(columna) && escritos.some(e => titulo.test(e)))
        .sort(([, a], [, b]) => Number(a.esParte) - Number(b.esParte) || a.largo - b.largo);
      if (suya) columnas[clave] = suya[0];
    }
  };
  buscar(0, ["item", "desc"]);
  if (debajo.some(({ columna }) => columna === columnas.item || columna === columnas.desc)) buscar(0);
  else {
    const { combinados, sueltos } = subtitulos(encima, debajo);
    for (const [columna, titulo] of combinados) encima.set(columna, titulo);
    buscar(0);
    for (const [columna, titulo] of sueltos) encima.set(columna, titulo);
    buscar(0);
  }
  for (let vuelta = 1; vuelta < VUELTAS; vuelta++) buscar(vuelta);
  for (const clave of Object.keys(TRAS_DESC) as Medida[]) {
    const columna = columnas.desc + TRAS_DESC[clave];
    if (columnas[clave] === 0 && !encima.has(columna) && conDatos(columna)) columnas[clave] = columna;
  }
  return columnas;
}

function leerFecha(hoja: HojaLibro, fila: number, columna: number, revisor: RevisorS10): string | null {
  const fecha = fechaIsoDeValor(revisor.lector.leer(hoja, fila, columna));
  return revisor.admitido(hoja, fila, "proyecto.fecha_ppto", fecha, revisor.texto(hoja, fila, columna));
}

/** La fecha que acompaña a su rótulo en lo alto de otra hoja. */
export function buscarFecha(hoja: HojaLibro, revisor: RevisorS10): string | null {
  for (let fila = 1; fila <= 10; fila++) {
    for (let columna = 1; columna <= 10; columna++) {
      if (!/fecha|costo al/i.test(revisor.texto(hoja, fila, columna))) continue;
      for (let c = columna + 1; c <= 10; c++) {
        const fecha = leerFecha(hoja, fila, c, revisor);
        if (fecha) return fecha;
      }
    }
  }
  return null;
}
