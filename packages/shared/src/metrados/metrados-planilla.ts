// Qué es una fila de planilla de metrados, qué medidas usa cada partida y cómo se numeran sus ítems.

import { clave, esRegistro, texto, vacio } from "../base/leer";
import { r2 } from "../base/round";
import type { ValorFila } from "../base/tipos";
import type { Fila } from "../catalogo";
import { LISTAS } from "../catalogo";

type CampoMetrado = Exclude<keyof Fila<"metrados">, "id" | "ord">;
/** Una fila de `metrados`, guardada o por guardar; también la de una planilla de sustento. */
export type FilaMetrado = { readonly id: string; readonly ord: number } & {
  readonly [C in CampoMetrado]?: ValorFila;
};
/** Un título o una partida del presupuesto. */
export type FilaPartida = { readonly id: string; readonly ord: number } & {
  readonly [C in Exclude<keyof Fila<"partidas">, "id" | "ord">]?: ValorFila;
};

export const esNoNegativo = (v: unknown): v is number =>
  typeof v === "number" && Number.isFinite(v) && v >= 0;
export const esPartida = ({ tipo }: { readonly [campo: string]: unknown }): boolean => tipo === "Partida";

// ——— Formas de medir ———

export type FormaPlanilla = "lin" | "area" | "vol" | "secc" | "acero" | "cant";
const DIMENSIONES = ["largo", "ancho", "alto"] as const;
export type Dimension = (typeof DIMENSIONES)[number];

export const METODO_FORMA: Readonly<Record<FormaPlanilla, string>> = {
  lin: "Longitud",
  area: "Área",
  vol: "Volumen",
  secc: "Secciones",
  acero: "Directo",
  cant: "Directo",
};
export const NOMBRE_FORMA_CORTO: Readonly<Record<FormaPlanilla, string>> = {
  lin: "en metros: solo largo",
  area: "en m2",
  vol: "en m3",
  secc: "por secciones",
  acero: "de acero",
  cant: "por cantidad",
};
const MEDIDAS_FORMA: Readonly<Record<FormaPlanilla, readonly Dimension[]>> = {
  lin: ["largo"],
  area: DIMENSIONES,
  vol: DIMENSIONES,
  secc: DIMENSIONES,
  acero: [],
  cant: [],
};
/** "Medidas" depende además de la unidad. */
const PLANTILLA_FORMA: ReadonlyMap<unknown, FormaPlanilla> = new Map([
  ["Secciones", "secc"],
  ["Acero", "acero"],
  ["Cantidad", "cant"],
]);

const UNIDADES: readonly (readonly [forma: FormaPlanilla, unidades: string])[] = [
  ["lin", "m ml mt mts mtl metro metros"],
  ["area", "m2 mt2 mts2 mc"],
  ["vol", "m3 mt3 mts3 mc3"],
  ["acero", "kg kgs kgf t tn ton tm"],
];
const FORMA_UNIDAD: ReadonlyMap<string, FormaPlanilla> = new Map(
  UNIDADES.flatMap(([forma, unidades]) => unidades.split(" ").map(u => [u, forma] as const)),
);
const EN_TONELADAS = new Set(["t", "tn", "ton", "tm"]);

/** Aquí "ml" sigue siendo "ml": solo se quita lo que varía al escribir la misma unidad. */
export const unidadNormal = (und: unknown): string =>
  String(und ?? "")
    .toLowerCase()
    .replaceAll("²", "2")
    .replaceAll("³", "3")
    .replace(/[.\s]/g, "");
export const formaDeUnidad = (und: unknown): FormaPlanilla => FORMA_UNIDAD.get(unidadNormal(und)) ?? "cant";
/** El acero se pesa en kilos; una partida puede llevarlo en toneladas. */
export const factorUnidadAcero = (und: unknown): number => (EN_TONELADAS.has(unidadNormal(und)) ? 0.001 : 1);

type ParaForma = Pick<FilaPartida, "plantilla" | "und">;

export function formaPartida(partida: ParaForma | null, filas: readonly FilaMetrado[] = []): FormaPlanilla {
  const porUnidad = formaDeUnidad(partida?.und);
  const plantilla = partida?.plantilla;
  if (plantilla === "Medidas") return porUnidad === "lin" || porUnidad === "area" ? porUnidad : "vol";
  const elegida = PLANTILLA_FORMA.get(plantilla);
  if (elegida) return elegida;
  if (porUnidad !== "vol" || filas.some(({ tipo }) => tipo === "Fila")) return porUnidad;
  const anteriores = filas.filter(({ tipo }) => vacio(tipo));
  const porSecciones = anteriores.length > 0 && anteriores.every(({ metodo }) => metodo === "Secciones");
  return porSecciones ? "secc" : "vol";
}

/** La plantilla que conviene fijar en una partida de volumen, para que su forma no dependa de sus filas. */
export function plantillaAFijar(
  partida: ParaForma | null,
  filas: readonly FilaMetrado[] = [],
): "Secciones" | "Medidas" | null {
  if (!partida || !vacio(partida.plantilla) || formaDeUnidad(partida.und) !== "vol") return null;
  return formaPartida(partida, filas) === "secc" ? "Secciones" : "Medidas";
}

type Medidas = { readonly [D in Dimension]?: unknown };
export const dimsLlenas = (fila: Medidas): Dimension[] => DIMENSIONES.filter(d => !vacio(fila[d]));
export const medidasSobrantes = (fila: Medidas, forma: FormaPlanilla): Dimension[] =>
  dimsLlenas(fila).filter(d => !MEDIDAS_FORMA[forma].includes(d));

/** Si una fila de la planilla anterior se lee igual con la forma de su partida. */
export function legadoCompatible(fila: FilaMetrado, forma: FormaPlanilla): boolean {
  const llenas = dimsLlenas(fila);
  if (fila.metodo === "Directo") return llenas.length === 0;
  return (
    fila.metodo === METODO_FORMA[forma] &&
    medidasSobrantes(fila, forma).length === 0 &&
    !(forma === "area" && llenas.length === 3)
  );
}

// ——— Cantidad de una fila ———

type Clasica = { readonly [campo: string]: unknown };
/** Con alguno de estos ya es una medida. */
export const MEDIDA_CLASICA = [
  "par",
  "elem",
  "metodo",
  "veces",
  "largo",
  "ancho",
  "alto",
  "cdir",
  "peso",
  "oper",
] as const;
const sinDato = (v: unknown): boolean => v === null || v === undefined || v === "";

const CASI_CERO = 2 ** -48;
/** Suma de hoja de cálculo: dos números opuestos que solo difieren en el error binario dan cero. */
export function sumaLO(a: number, b: number): number {
  const suma = a + b;
  return a * b < 0 && Math.abs(suma) < Math.abs(a) * CASI_CERO ? 0 : suma;
}

const areaMedia = (inicial: unknown, final: unknown) =>
  esNoNegativo(inicial) && esNoNegativo(final) ? sumaLO(inicial, final) / 2 : null;
/** Lo que multiplica a las veces, en el orden del motor: otro orden puede cambiar un céntimo. */
const METODOS: ReadonlyMap<string, (f: Clasica) => readonly unknown[]> = new Map([
  ["directo", f => [f.cdir]],
  ["longitud", f => [f.largo]],
  ["acero", f => [f.largo, f.peso]],
  ["área", f => [f.largo, f.ancho]],
  ["volumen", f => [f.largo, f.ancho, f.alto]],
  ["secciones", f => [f.largo, areaMedia(f.ancho, f.alto)]],
]);
/** La cantidad que el motor da a una fila clásica: null si tiene algo mal, undefined si está vacía. */
export function metradoClasico(fila: object): number | null | undefined {
  const f = fila as Clasica;
  if (MEDIDA_CLASICA.every(campo => sinDato(f[campo]))) return undefined;
  const oper = sinDato(f.oper) ? "suma" : String(f.oper).toLowerCase();
  const medidas = METODOS.get(String(f.metodo ?? "").toLowerCase())?.(f);
  const factores = [sinDato(f.veces) ? 1 : f.veces, ...(medidas ?? [null])];
  if ((oper !== "suma" && oper !== "resta") || !factores.every(esNoNegativo)) return null;
  const cantidad = r2(factores.reduce((a, b) => a * b));
  return oper === "resta" && cantidad !== 0 ? -cantidad : cantidad;
}

// ——— Ítems, códigos y especialidades ———

const nivelDe = (item: string): number => item.split(".").length;

/** El ítem de su título. */
export const padreDe = (item: string): string => item.slice(0, Math.max(0, item.lastIndexOf(".")));

/** El ítem que sigue bajo un título; sin título, el del primer nivel. */
export function siguienteItem(
  partidas: readonly Readonly<Record<string, unknown>>[],
  padre?: string | null,
): string {
  const prefijo = padre ? `${padre}.` : "";
  const nivel = nivelDe(prefijo);
  let mayor = 0;
  for (const { item } of partidas) {
    const suyo = texto(item);
    if (!suyo.startsWith(prefijo) || nivelDe(suyo) !== nivel) continue;
    const n = Number(suyo.slice(prefijo.length));
    if (n > mayor) mayor = n;
  }
  return prefijo + String(mayor + 1).padStart(2, "0");
}

const PROPUESTO = /^P(\d+)$/i;

export function siguienteCodigo(partidas: readonly Pick<FilaPartida, "cod">[]): string {
  const numeros = partidas.map(({ cod }) => Number(PROPUESTO.exec(texto(cod))?.[1] ?? 0));
  const mayor = numeros.reduce((a, b) => Math.max(a, b), 0);
  return `P${String(mayor + 1).padStart(4, "0")}`;
}

export const SIN_ESPECIALIDAD = "Sin especialidad";

/** La especialidad de cada fila, por id: la del título de primer nivel de su subpresupuesto. */
export function especialidades(partidas: readonly FilaPartida[]): ReadonlyMap<string, string> {
  const lugar = (subp: unknown, capitulo: string) => `${clave(subp)}|${capitulo}`;
  const deCapitulo = new Map<string, string>();
  for (const { tipo, item, esp, subp } of partidas) {
    const capitulo = texto(item);
    if (tipo === "Título" && !capitulo.includes(".") && typeof esp === "string" && esp !== "")
      deCapitulo.set(lugar(subp, capitulo), esp);
  }
  return new Map(
    partidas.map(({ id, item, subp }) => [
      id,
      deCapitulo.get(lugar(subp, texto(item).split(".")[0]!)) ?? SIN_ESPECIALIDAD,
    ]),
  );
}

// ——— Configuración de las planillas de la obra ———

const MAX_FIRMA = 200;
export const MAX_CLAVE_FIRMA = 60;
const MAX_SECTOR = 60;
const MAX_SECTORES = 200;

/** El nombre de una especialidad puede ser más largo que como se guarda. */
const entera = (clave: string): string =>
  LISTAS.especialidad.find(esp => esp.slice(0, MAX_CLAVE_FIRMA) === clave) ?? clave;

/** Quién firma, por especialidad; "General" y "Revisado" valen para todas. */
export function leerFirmas(guardadas: unknown): Readonly<Record<string, string>> {
  try {
    const firmas: unknown = typeof guardadas === "string" ? JSON.parse(guardadas) : null;
    if (!esRegistro(firmas)) return {};
    return Object.fromEntries(
      Object.entries(firmas).flatMap(([clave, firma]) =>
        typeof firma === "string" ? [[entera(clave), firma.slice(0, MAX_FIRMA)]] : [],
      ),
    );
  } catch {
    return {};
  }
}

/** Uno por línea. */
export function leerSectores(escritos: unknown): string[] {
  const sectores = new Map<string, string>();
  for (const linea of String(escritos ?? "").split(/\r?\n/)) {
    const sector = linea.trim().slice(0, MAX_SECTOR);
    const minusculas = sector.toLowerCase();
    if (sector && !sectores.has(minusculas)) sectores.set(minusculas, sector);
  }
  return [...sectores.values()].slice(0, MAX_SECTORES);
}

/** El sustento de una cantidad directa que pasó a la planilla. */
export const ANTES_DIRECTO = "Antes en Partidas y APU";
export const filaDeMetradoDirecto = (cdir: number | null) => ({
  tipo: "Fila",
  elem: "Metrado directo",
  cdir,
  sust: ANTES_DIRECTO,
});
