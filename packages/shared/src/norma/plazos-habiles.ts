// Días hábiles del Perú: de lunes a viernes, sin feriados nacionales ni los no laborables de la obra.
import { addDays, DAY, diffDays, month, parseIso, toIso, year } from "../base/dates";
import { parseFechas } from "../texto/valores";

const FIJOS = [
  "01-01",
  "05-01",
  "06-07",
  "06-29",
  "07-23",
  "07-28",
  "07-29",
  "08-06",
  "08-30",
  "10-08",
  "11-01",
  "12-08",
  "12-09",
  "12-25",
];

const soloDia = (fecha: string): string => fecha.slice(0, 10);

/** Una fecha ISO, con hora o sin ella. */
export const esFecha = (v: unknown): v is string => typeof v === "string" && /^\d{4}-\d{2}-\d{2}/.test(v);
/** "dd/mm/aaaa"; vacío si no es una fecha. */
export const fechaPe = (v: unknown): string => (esFecha(v) ? soloDia(v).split("-").reverse().join("/") : "");
export const sumarDias = (desde: string, n: number): string => addDays(soloDia(desde), n);
/** Días calendario de `a` a `b`. */
export const diasEntre = (a: string, b: string): number => diffDays(soloDia(b), soloDia(a));

/** El mismo día `n` meses después, o el último de ese mes si no llega a tenerlo. */
export function masMeses(desde: string, n: number): string {
  const ultimo = new Date(Date.UTC(year(desde), month(desde) + n, 0));
  ultimo.setUTCDate(Math.min(Number(desde.slice(8, 10)), ultimo.getUTCDate()));
  return toIso(ultimo.getTime());
}

/** Domingo de Pascua (cómputo gregoriano anónimo). */
export function pascua(anio: number): string {
  const div = (x: number, y: number) => Math.floor(x / y);
  const a = anio % 19;
  const b = div(anio, 100);
  const c = anio % 100;
  const g = div(b - div(b + 8, 25) + 1, 3);
  const h = (19 * a + b - div(b, 4) - g + 15) % 30;
  const l = (32 + 2 * (b % 4) + 2 * div(c, 4) - h - (c % 4)) % 7;
  const n = h + l - 7 * div(a + 11 * h + 22 * l, 451) + 114;
  const [mes, dia] = [div(n, 31), (n % 31) + 1].map(x => String(x).padStart(2, "0"));
  return `${anio}-${mes}-${dia}`;
}

export function feriadosNacionales(anio: number): string[] {
  const domingo = pascua(anio);
  return [...FIJOS.map(f => `${anio}-${f}`), addDays(domingo, -3), addDays(domingo, -2)].sort();
}

export const feriadosDe = (extra: string, anios: Iterable<number>): Set<string> =>
  new Set([...[...new Set(anios)].flatMap(feriadosNacionales), ...parseFechas(extra)]);

/** Calendario de una obra; carga los feriados de cada año la primera vez que hacen falta. */
export class Habiles {
  readonly extra: string;
  readonly anios = new Set<number>();
  readonly feriados = new Set<string>();

  constructor(extra: unknown = "") {
    this.extra = typeof extra === "string" ? extra : "";
  }

  asegurar(anio: number): void {
    if (this.anios.has(anio)) return;
    this.anios.add(anio);
    for (const dia of feriadosDe(this.extra, [anio])) this.feriados.add(dia);
  }

  esHabil(fecha: string): boolean {
    return this.#habil(parseIso(soloDia(fecha)));
  }

  #habil(instante: number): boolean {
    const fecha = new Date(instante);
    const semana = fecha.getUTCDay();
    if (semana === 0 || semana === 6) return false;
    this.asegurar(fecha.getUTCFullYear());
    return !this.feriados.has(toIso(instante));
  }

  /** El día en que vence un plazo de `n` días hábiles contado desde el siguiente a `desde`. */
  sumar(desde: string, n: number): string {
    let t = parseIso(soloDia(desde));
    for (let cuenta = 0; cuenta < n; ) {
      t += DAY;
      if (this.#habil(t)) cuenta++;
    }
    return toIso(t);
  }

  /** Días hábiles después de `a` y hasta `b`, incluido. */
  entre(a: string, b: string): number {
    const hasta = parseIso(soloDia(b));
    let cuenta = 0;
    for (let t = parseIso(soloDia(a)) + DAY; t <= hasta; t += DAY) if (this.#habil(t)) cuenta++;
    return cuenta;
  }
}

/** Un calendario ya hecho, o los días no laborables con que hacerlo. */
export const calendarioHabil = (habiles?: unknown): Habiles =>
  habiles instanceof Habiles ? habiles : new Habiles(habiles);

const desdeHabil = (fecha: string, calendario: Habiles): string => {
  let dia = fecha;
  while (!calendario.esHabil(dia)) dia = addDays(dia, 1);
  return dia;
};

/** Vencimiento de `n` días calendario; si cae en día no hábil pasa al siguiente hábil. */
export const venceCalendario = (desde: string, n: number, habiles?: unknown): string =>
  desdeHabil(sumarDias(desde, n), calendarioHabil(habiles));

export const primerHabilDelMes = (mes: string, habiles?: unknown): string =>
  desdeHabil(`${mes.slice(0, 7)}-01`, calendarioHabil(habiles));
