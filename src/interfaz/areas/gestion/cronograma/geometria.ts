// Dónde va cada cosa en el diagrama: de fechas a píxeles.
import { DAY, parseIso, toIso } from "@marevia/shared/base/dates";
import type { TipoEnlace } from "@marevia/shared/gestion/cronograma-enlaces";

/** La columna de los nombres, que quien mira ensancha. */
export const ANCHO_NOMBRES = { inicial: 480, angosto: 340, minimo: 220, maximo: 900 } as const;
export const ALTO_FILA_GANTT = 28;
export const ALTO_CABECERA_GANTT = 36;
/** A qué altura de su fila llega y sale una flecha. */
const LINEA = 14;
const ANCHO_MINIMO_BARRA = 8;
const ANCHO_HITO = 12;

export const ESCALAS = ["Ajustar", "Día", "Semana", "Mes"] as const;
export type Escala = (typeof ESCALAS)[number];
/** Píxeles por día y días entre marcas. */
const FIJAS: Readonly<Record<Exclude<Escala, "Ajustar">, readonly [px: number, paso: number]>> = {
  Día: [42, 1],
  Semana: [14, 7],
  Mes: [5, 30],
};

export interface Tramo {
  readonly inicio: string;
  readonly fin: string;
}
export interface Caja {
  readonly izq: number;
  readonly ancho: number;
}

export interface Eje {
  /** Píxeles por día. */
  readonly px: number;
  /** Días entre marcas. */
  readonly paso: number;
  readonly marcas: number;
  /** De toda el área de tiempo. */
  readonly ancho: number;
  posicion(fecha: string): number;
  caja(tramo: Tramo, hito?: boolean): Caja;
  fechaMarca(marca: number): string;
}

const dia = (fecha: string): number => parseIso(fecha) / DAY;

/** `area` es el ancho visible; el eje puede medir más. */
export function crearEje(
  tramos: readonly Tramo[],
  inicioCalendario: string,
  escala: Escala,
  area: number,
): Eje {
  let primero = Number.POSITIVE_INFINITY;
  let ultimo = Number.NEGATIVE_INFINITY;
  for (const { inicio, fin } of tramos) {
    primero = Math.min(primero, dia(inicio));
    ultimo = Math.max(ultimo, dia(fin));
  }
  if (tramos.length === 0) primero = dia(inicioCalendario);
  const dias = tramos.length === 0 ? 30 : ultimo - primero + 3;
  const [px, paso] =
    escala === "Ajustar" ? [Math.max(2, area / dias), Math.max(1, Math.ceil(dias / 9))] : FIJAS[escala];
  const posicion = (fecha: string): number => (dia(fecha) - primero) * px;
  return {
    px,
    paso,
    marcas: Math.ceil(dias / paso),
    ancho: Math.max(area, dias * px),
    posicion,
    caja: ({ inicio, fin }, hito) => ({
      izq: posicion(inicio),
      ancho: hito ? ANCHO_HITO : Math.max(ANCHO_MINIMO_BARRA, (dia(fin) - dia(inicio) + 1) * px),
    }),
    fechaMarca: marca => toIso((primero + marca * paso) * DAY),
  };
}

/** Dónde empieza el punto con que se enlaza un extremo, sin salirse del área. */
export const izquierdaPunto = (extremo: number, { ancho }: Eje): number =>
  Math.min(Math.max(1, extremo - 5), ancho - 10);

/** El recorrido de una flecha. Las filas se cuentan desde arriba. */
export function recorridoFlecha(
  tipo: TipoEnlace,
  previa: Caja & { fila: number },
  sucesora: Caja & { fila: number },
): string {
  const desdeFin = tipo.startsWith("F");
  const x1 = previa.izq + (desdeFin ? previa.ancho : 0);
  const x2 = sucesora.izq + (tipo.endsWith("F") ? sucesora.ancho : 0);
  const y1 = previa.fila * ALTO_FILA_GANTT + LINEA;
  const y2 = sucesora.fila * ALTO_FILA_GANTT + LINEA;
  return `M${x1} ${y1}H${x1 + (desdeFin ? 12 : -12)}V${y2 - 11}H${x2 - 10}V${y2}H${x2}`;
}

/** Los elementos que caen en lo visible, con algunos más a cada lado. */
export function ventana(desde: number, largo: number, paso: number, total: number, holgura: number) {
  return {
    desde: Math.max(0, Math.floor(desde / paso) - holgura),
    hasta: Math.min(total, Math.ceil((desde + largo) / paso) + holgura),
  };
}
