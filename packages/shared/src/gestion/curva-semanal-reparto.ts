// Cómo se reparte el peso de cada actividad entre las semanas, y lo que se produjo en cada una.
import { addDays, DAY, diffDays, parseIso, toIso } from "../base/dates";
import { lunesDeFecha } from "./lps-calculos";
import type { ConfigGestion, FilaCronograma } from "./modelo";
import { esFecha } from "./modelo-lectores";

export type Montos = Readonly<Record<string, number>>;
export type Filas = readonly FilaCronograma[];

const MAX_SEMANAS = 520;

export const dosDecimales = (x: number): number => Math.round(x * 100) / 100 + 0;
export const sumar = (valores: Iterable<number>): number => [...valores].reduce((suma, v) => suma + v, 0);

// ——— Los días ———

/** El 1 de enero de 1970 fue jueves. */
const diaSemana = (instante: number): number => (instante / DAY + 4) % 7;

/** Los días que se trabajan de una actividad dentro de una semana. */
function diasActivosEnRango(
  inicio: string,
  fin: string,
  lunes: string,
  domingo: string,
  laborables: ReadonlySet<number>,
  feriados: ReadonlySet<string>,
): number {
  const desde = parseIso(inicio > lunes ? inicio : lunes);
  const hasta = parseIso(fin < domingo ? fin : domingo);
  let dias = 0;
  for (let i = 0, dia = desde; i < 10 && dia <= hasta; i++, dia += DAY) {
    if (laborables.has(diaSemana(dia)) && !(feriados.size > 0 && feriados.has(toIso(dia)))) dias++;
  }
  return dias;
}

const habilesDe = ({ laborables }: ConfigGestion) =>
  new Set(laborables?.length ? laborables : [1, 2, 3, 4, 5, 6]);

/** Qué parte de lo que una actividad trabaja en esa semana cae hasta ese día. */
export function parteHasta(
  { inicio, fin }: FilaCronograma,
  semana: Semana,
  dia: string,
  config: ConfigGestion,
): number {
  const [habiles, libres] = [habilesDe(config), new Set(config.feriados)];
  const hasta = (ultimo: string) => diasActivosEnRango(inicio, fin, semana.inicio, ultimo, habiles, libres);
  const dias = hasta(semana.fin);
  return dia >= semana.fin || dias === 0 ? 1 : hasta(dia) / dias;
}

export interface Semana {
  inicio: string;
  fin: string;
}

export function semanasEntre(fechas: readonly string[]): Semana[] {
  const orden = [...fechas].sort();
  const ultima = orden.at(-1)!;
  const semanas: Semana[] = [];
  for (
    let lunes = lunesDeFecha(orden[0]!);
    lunes <= ultima && semanas.length < MAX_SEMANAS;
    lunes = addDays(lunes, 7)
  ) {
    semanas.push({ inicio: lunes, fin: addDays(lunes, 6) });
  }
  return semanas;
}

/** Reparte el peso de cada fila entre las semanas según los días que se trabaja en cada una. */
export function repartidor(semanas: readonly Semana[], config: ConfigGestion) {
  const habiles = habilesDe(config);
  const libres = new Set(config.feriados);
  const enteras: number[] = [];
  const indiceDe = (fecha: string): number => Math.floor(diffDays(fecha, semanas[0]!.inicio) / 7);
  return ({ inicio, fin }: FilaCronograma, peso: number, sumarA: (i: number, peso: number) => void): void => {
    const [primera, ultima] = [indiceDe(inicio), Math.min(indiceDe(fin), semanas.length - 1)];
    const dias: number[] = [];
    for (let i = primera; i <= ultima; i++) {
      const { inicio: lunes, fin: domingo } = semanas[i]!;
      const entera = inicio <= lunes && fin >= domingo;
      const suyos =
        (entera ? enteras[i] : undefined) ?? diasActivosEnRango(inicio, fin, lunes, domingo, habiles, libres);
      if (entera) enteras[i] = suyos;
      dias.push(suyos);
    }
    const total = sumar(dias);
    if (total === 0) sumarA(Math.min(primera, semanas.length - 1), peso);
    else for (const [i, d] of dias.entries()) if (d > 0) sumarA(primera + i, (peso * d) / total);
  };
}

// ——— Los pesos ———

export const esfuerzo = ({ duracion }: FilaCronograma): number => Math.max(1, Number(duracion) || 1);

/** El monto de cada partida, repartido entre sus actividades por su duración; null si ninguna lo tiene. */
export function pesosPorMonto(filas: Filas, partidaDe: PartidaDe, montos: Montos): number[] | null {
  const porPartida = new Map<string, number>();
  for (const fila of filas) {
    const partida = partidaDe(fila);
    porPartida.set(partida, (porPartida.get(partida) ?? 0) + esfuerzo(fila));
  }
  const pesos = filas.map(fila => {
    const partida = partidaDe(fila);
    const monto = Object.hasOwn(montos, partida) ? montos[partida]! : 0;
    return monto > 0 ? (monto * esfuerzo(fila)) / porPartida.get(partida)! : 0;
  });
  return sumar(pesos) > 0 ? pesos : null;
}
export type PartidaDe = (fila: FilaCronograma) => string;

export const conFechas = (filas: Filas): Filas =>
  filas.filter(({ resumen, inicio, fin }) => !resumen && esFecha(inicio) && esFecha(fin));

// ——— Lo producido ———

/** Anota cada cantidad en su semana; lo que pasa de la meta de la actividad no cuenta. */
export class Produccion {
  readonly porSemana: number[];
  readonly alCorte = new Map<string, number>();
  readonly #hecho = new Map<string, number>();

  constructor(
    readonly semanas: readonly Semana[],
    readonly indiceCorte: number,
  ) {
    this.porSemana = semanas.map(() => 0);
  }

  conAvance(id: string): boolean {
    return this.#hecho.has(id);
  }

  aplicar({ id, cantidad: meta }: FilaCronograma, peso: number, cantidad: number, fecha: string): void {
    if (!(peso > 0 && meta > 0 && cantidad > 0)) return;
    const antes = this.#hecho.get(id) ?? 0;
    const ahora = Math.min(meta, antes + cantidad);
    this.#hecho.set(id, ahora);
    const dias = diffDays(fecha, this.semanas[0]!.inicio);
    const i = Math.min(this.semanas.length - 1, Math.max(0, Math.floor(dias / 7)));
    const ganado = (peso * (ahora - antes)) / meta;
    this.porSemana[i]! += ganado;
    if (i <= this.indiceCorte) this.alCorte.set(id, (this.alCorte.get(id) ?? 0) + ganado);
  }
}

export const porFecha = <F extends { readonly fecha: string }>(filas: readonly F[], corte: string): F[] =>
  filas
    .filter(({ fecha }) => fecha <= corte)
    .sort((a, b) => (a.fecha < b.fecha ? -1 : Number(a.fecha > b.fecha)));
