// Fierro corrugado en las planillas de metrados: diámetros, pesos, ganchos y la tabla propia de cada obra.
import { esRegistro, numero, vacio } from "../base/leer";
import { roundHalfAwayFromZero } from "../base/round";

export interface Diametro {
  readonly k: string;
  readonly lbl: string;
  readonly kgm: number;
}

/** En el orden en que se listan los diámetros. */
export const DIAMETROS: readonly Diametro[] = [
  { k: "6mm", lbl: "6 mm", kgm: 0.222 },
  { k: "1/4", lbl: '1/4"', kgm: 0.25 },
  { k: "8mm", lbl: "8 mm", kgm: 0.395 },
  { k: "3/8", lbl: '3/8"', kgm: 0.56 },
  { k: "12mm", lbl: "12 mm", kgm: 0.888 },
  { k: "1/2", lbl: '1/2"', kgm: 0.994 },
  { k: "5/8", lbl: '5/8"', kgm: 1.552 },
  { k: "3/4", lbl: '3/4"', kgm: 2.235 },
  { k: "7/8", lbl: '7/8"', kgm: 3.042 },
  { k: "1", lbl: '1"', kgm: 3.973 },
  { k: "1 1/8", lbl: '1 1/8"', kgm: 5.06 },
  { k: "1 1/4", lbl: '1 1/4"', kgm: 6.404 },
  { k: "1 3/8", lbl: '1 3/8"', kgm: 7.907 },
];
/** Un diámetro fuera de la tabla, que se pesa con el kg/m de su fila. */
export const DIAM_OTRO = "otro";

const POR_CLAVE: ReadonlyMap<string, Diametro> = new Map(DIAMETROS.map(d => [d.k, d]));
const POSICION: ReadonlyMap<string, number> = new Map(DIAMETROS.map(({ k }, i) => [k, i]));
export const esDiametro = (k: unknown): k is string => POR_CLAVE.has(k as string);
/** Lugar del diámetro en las listas; los demás van al final. */
export const ordenDiametro = (k: string): number => POSICION.get(k) ?? DIAMETROS.length;

/** Diámetro nominal en milímetros; las barras de 6 mm no tienen gancho normado. */
export const DB_MM: ReadonlyMap<string, number> = new Map([
  ["1/4", 6.35],
  ["8mm", 8],
  ["3/8", 9.525],
  ["12mm", 12],
  ["1/2", 12.7],
  ["5/8", 15.875],
  ["3/4", 19.05],
  ["7/8", 22.225],
  ["1", 25.4],
  ["1 1/8", 28.65],
  ["1 1/4", 32.26],
  ["1 3/8", 35.81],
]);

const ESTRIBO_FINO_MM = 15.875;
const ESTRIBO_MAXIMO_MM = 25.4;

type AnguloGancho = 90 | 135 | 180;

/** Diámetro interior de doblado, en diámetros de barra. */
function doblado(d: number, angulo: AnguloGancho): number {
  if (angulo === 135 && d <= ESTRIBO_FINO_MM) return 4;
  return d <= ESTRIBO_MAXIMO_MM ? 6 : 8;
}
const EXTREMO_RECTO: Readonly<Record<AnguloGancho, (d: number) => number>> = {
  90: d => 12 * d,
  135: d => Math.max(8 * d, 75),
  180: d => Math.max(4 * d, 65),
};

/** Largo que añade un gancho de la norma E.060, en metros, al milímetro superior. */
export function ganchoCorte(diam: string, angulo: AnguloGancho): number | null {
  const d = DB_MM.get(diam);
  if (d === undefined || (angulo === 135 && d > ESTRIBO_MAXIMO_MM)) return null;
  const arco = (Math.PI * (doblado(d, angulo) * d + d) * angulo) / 360;
  return Math.ceil(arco + EXTREMO_RECTO[angulo](d)) / 1000;
}

/** Ganchos que la obra puede cargar en su tabla; el cálculo solo lee la de la obra. */
export const GANCHOS_E060: ReadonlyMap<
  string,
  { readonly gancho: number | null; readonly gancho180: number | null; readonly ganchoEstribo: number | null }
> = new Map(
  [...DB_MM.keys()].map(k => [
    k,
    { gancho: ganchoCorte(k, 90), gancho180: ganchoCorte(k, 180), ganchoEstribo: ganchoCorte(k, 135) },
  ]),
);

// ——— Cómo se escribe un diámetro ———

const FRACCIONES: readonly (readonly [caracter: string, escrita: string])[] = [
  ["½", "1/2"],
  ["¼", "1/4"],
  ["¾", "3/4"],
  ["⅛", "1/8"],
  ["⅜", "3/8"],
  ["⅝", "5/8"],
  ["⅞", "7/8"],
];
/** Las barras #2 a #11 de la norma ASTM. */
const EN_OCTAVOS = ["1/4", "3/8", "1/2", "5/8", "3/4", "7/8", "1", "1 1/8", "1 1/4", "1 3/8"];
const ASTM: ReadonlyMap<string, string> = new Map(EN_OCTAVOS.map((k, i) => [`#${i + 2}`, k]));

const conocido = (k: string): string | null => (POR_CLAVE.has(k) ? k : null);

/** El diámetro que nombra un texto; null si ninguno. */
export function normalizarDiam(escrito: unknown): string | null {
  let t = String(escrito ?? "")
    .trim()
    .toLowerCase();
  if (t === "" || t === DIAM_OTRO) return t || null;
  t = t
    .replace(/^(ø|phi|fi)\s*/, "")
    .replace(/[″”"]|pulg(adas?)?\.?/g, "")
    .replace(/in\.?$/, "")
    .replace(/(\d)([½¼¾⅛⅜⅝⅞])/g, "$1 $2")
    .replace(/\s+/g, " ")
    .trim();
  for (const [caracter, escrita] of FRACCIONES) t = t.replace(caracter, escrita);
  const mm = /^(\d+(?:[.,]\d+)?)\s*mm$/.exec(t)?.[1];
  if (mm) return conocido(`${Number(mm.replace(",", "."))}mm`);
  return ASTM.get(t.replace(/\s/g, "")) ?? conocido(t.replace(/\s*-\s*/g, " "));
}

/** Las tablas de barras dan el peso con tres decimales. */
export const kgmVisible = (kgm: number): number => roundHalfAwayFromZero(kgm, 3);

export function etiquetaDiam(diam: unknown, kgm?: unknown): string {
  if (vacio(diam)) return "";
  if (diam === DIAM_OTRO) {
    return vacio(kgm) ? DIAM_OTRO : `${DIAM_OTRO} (${typeof kgm === "number" ? kgmVisible(kgm) : kgm} kg/m)`;
  }
  return POR_CLAVE.get(diam as string)?.lbl ?? String(diam);
}

/** El diámetro que pesa eso según la tabla estándar. */
export const diamDePeso = (kgm: unknown): string | null =>
  typeof kgm === "number" ? (DIAMETROS.find(d => Math.abs(d.kgm - kgm) < 0.0005)?.k ?? null) : null;

// ——— La tabla de acero de la obra ———

export interface AceroDiametro extends Diametro {
  /** Longitudes en metros de un gancho, de un gancho de estribo y de un empalme. */
  readonly gancho: number | null;
  readonly ganchoEstribo: number | null;
  readonly empalme: number | null;
  /** La obra le dio otro kg/m que el estándar. */
  readonly propio: boolean;
}
export type TablaAcero = ReadonlyMap<string, AceroDiametro>;

function leerJson(texto: unknown): unknown {
  if (typeof texto !== "string") return texto;
  try {
    return JSON.parse(texto);
  } catch {
    return undefined;
  }
}

/** La tabla con que se pesa; sin valores propios, la estándar. */
export function tablaAcero(guardada: unknown): TablaAcero {
  const propios = leerJson(guardada);
  return new Map(
    DIAMETROS.map(({ k, lbl, kgm }) => {
      const propio = esRegistro(propios) && Object.hasOwn(propios, k) ? propios[k] : null;
      const valores = esRegistro(propio) ? propio : {};
      const peso = numero(valores.kgm);
      const valido = peso !== null && peso > 0;
      return [
        k,
        {
          k,
          lbl,
          kgm: valido ? peso : kgm,
          gancho: numero(valores.gancho),
          ganchoEstribo: numero(valores.ganchoEstribo),
          empalme: numero(valores.empalme),
          propio: valido && peso !== kgm,
        },
      ];
    }),
  );
}

const LONGITUDES = { gancho: "gancho", ganchoEstribo: "gancho de estribo", empalme: "empalme" } as const;
const LARGO_MAXIMO = 100;

type TablaRevisada = { ok: true; json: string | null } | { ok: false; error: string };
const rechazada = (error: string): TablaRevisada => ({ ok: false, error });

/** La tabla como se guarda, o qué valor no se admite. */
export function normalizarTablaAcero(dada: unknown): TablaRevisada {
  if (dada === null || dada === undefined || dada === "") return { ok: true, json: null };
  const tabla = leerJson(dada);
  if (!esRegistro(tabla)) return rechazada("La tabla de acero no es válida.");
  const propios: [string, Record<string, number>][] = [];
  for (const [k, valores] of Object.entries(tabla)) {
    const diametro = POR_CLAVE.get(k);
    if (!diametro) return rechazada(`Diámetro desconocido en la tabla de acero: ${k.slice(0, 20)}`);
    if (!esRegistro(valores)) continue;
    const leidos: Record<string, number> = {};
    for (const campo of ["kgm", "gancho", "ganchoEstribo", "empalme"] as const) {
      const valor = valores[campo];
      if (vacio(valor)) continue;
      const n = typeof valor === "number" ? valor : Number(String(valor).replace(",", "."));
      const admitido = n >= 0 && n <= LARGO_MAXIMO && !(campo === "kgm" && n === 0);
      if (!admitido) {
        const motivo =
          campo === "kgm"
            ? "el kg/m debe ser mayor que 0"
            : `la longitud de ${LONGITUDES[campo]} debe estar entre 0 y ${LARGO_MAXIMO} m`;
        return rechazada(`Ø ${diametro.lbl}: ${motivo}.`);
      }
      if (campo !== "kgm" || n !== diametro.kgm) leidos[campo] = n;
    }
    if (Object.keys(leidos).length > 0) propios.push([k, leidos]);
  }
  return { ok: true, json: propios.length > 0 ? JSON.stringify(Object.fromEntries(propios)) : null };
}

// ——— Las filas de acero que ve el motor ———

const ID_ACERO = "acero~";
/** El id de la fila que reúne las barras de un diámetro en una partida. */
export const idAcero = (par: string, clave: string): string => `${ID_ACERO}${par}~${clave}`;
