// Una planilla de metrado y las filas que el motor lee en su lugar.
import { vacio } from "@marevia/shared/base/leer";
import type { FilaObra } from "@marevia/shared/base/tipos";
import type { TablaAcero } from "@marevia/shared/metrados/metrados-acero";
import {
  esNoNegativo,
  type FilaMetrado,
  type FilaPartida,
  type FormaPlanilla,
} from "@marevia/shared/metrados/metrados-planilla";

/** Lo que se calculó de una fila, además de su cantidad. */
export interface DerivadoFila {
  readonly forma: FormaPlanilla;
  /** Veces del grupo por el factor de la fila. */
  readonly mult?: number;
  readonly metodo?: string | null;
  /** Fila de la planilla anterior, con su propio método. */
  readonly legado?: true;
  /** Lleva una cantidad directa donde se esperaban medidas. */
  readonly directa?: true;
  readonly nota?: true;
  readonly vinculado?: number;
  /** De una barra, con sus ganchos y empalmes. */
  readonly longPieza?: number;
  /** De todas las barras de la fila; negativa si descuenta. */
  readonly longitud?: number;
  readonly diam?: string | null;
  readonly kgm?: number | null;
}

/** Las barras de un diámetro en una partida: se pesan juntas. */
export interface AcumuladoAcero {
  readonly par: string;
  readonly clave: string;
  readonly diam: string;
  readonly lbl: string;
  readonly longitud: number;
  readonly bruto: number;
  readonly kgm: number;
  readonly filas: readonly string[];
  readonly ok: boolean;
}

export interface PlanillaLeida {
  readonly partida: FilaPartida | null;
  readonly filas: readonly FilaMetrado[];
  readonly acero: TablaAcero;
  /** El metrado de la partida vinculada, o por qué no lo hay. */
  vincular(cod: string): number | string;
}

/** Una fila de la planilla y la que el motor lee en su lugar; null si no lee ninguna. */
export interface FilaAdaptada {
  readonly fila: FilaMetrado;
  readonly salida: FilaObra | null;
  readonly derivado: DerivadoFila;
  readonly error?: string;
}

export interface PlanillaAdaptada {
  readonly forma: FormaPlanilla;
  readonly filas: readonly FilaAdaptada[];
  /** Las barras por diámetro, con el id de la fila que las reúne. */
  readonly acero: readonly { readonly id: string; readonly acumulado: AcumuladoAcero }[];
}

type Medidas = { readonly [C in "veces" | "largo" | "ancho" | "alto" | "cdir" | "peso"]?: number | null };

/** Una fila como la mide el motor. */
export const clasica = (f: FilaMetrado, metodo: string, medidas: Medidas = {}): FilaObra =>
  Object.freeze({
    id: f.id,
    ord: f.ord,
    ref: f.ref ?? null,
    par: f.par ?? null,
    elem: f.elem ?? null,
    metodo,
    veces: medidas.veces ?? null,
    largo: medidas.largo ?? null,
    ancho: medidas.ancho ?? null,
    alto: medidas.alto ?? null,
    cdir: medidas.cdir ?? null,
    peso: medidas.peso ?? null,
    oper: f.oper ?? null,
    sust: f.sust ?? null,
  });

/** Lo que se obtiene de una fila. */
export type Adaptada = Omit<FilaAdaptada, "fila">;

/** Vacío cuenta como el valor dado; lo que no es un número admisible, null. */
export const leido = (v: unknown, vacioEs: number): number | null =>
  vacio(v) ? vacioEs : esNoNegativo(v) ? v : null;
