// La planilla de un avance o de una modificación como se muestra: sus filas, su total y qué cambió desde que
// se llenó.
import { agruparPor } from "@marevia/shared/base/agrupar-por";
import { texto } from "@marevia/shared/base/leer";
import { memorizar } from "@marevia/shared/base/memorizar";
import type { Fila } from "@marevia/shared/catalogo";
import { conFilaDeCierre, periodoDeFecha } from "@marevia/shared/cierres/politica";
import { tablaAcero } from "@marevia/shared/metrados/metrados-acero";
import type { FormaPlanilla } from "@marevia/shared/metrados/metrados-planilla";
import type { SesionLectura } from "../../db/filas/lectura";
import { proyectoDe } from "../filas";
import { type AmbitoSustento, DUENO_SUSTENTO, refDe, TABLA_SUSTENTO } from "./sustentos-ambito";
import {
  aceroDeObra,
  aceroFijado,
  type CalculoSustento,
  calcularSustento,
  type FilaSustento,
  formaFijada,
  mismaCantidad,
  type PartidaDeSustento,
  partidaDe,
  partidaFijada,
} from "./sustentos-calculo";

type ConDb = Pick<SesionLectura, "db">;
export type DuenoSustento = Readonly<Fila<"avances"> | Fila<"modificaciones">>;

/**
 * The calculation of the sheet plus what the screen needs around it: the owner, the item, the
 * reason it is locked and whether its total still matches the stored quantity.
 */
export interface HojaSustento extends CalculoSustento {
  readonly amb: AmbitoSustento;
  /** Qué cambió en la partida o en la tabla de acero después de llenarla. */
  readonly cambioForma: string | null;
  readonly reg: {
    readonly id: string;
    readonly ref: string;
    readonly par: string;
    readonly cant: number | null;
    readonly estado: string | null;
    readonly fecha: string | null;
    readonly doc: string | null;
    readonly tipo: string | null;
  };
  /**
   * The form and unit here are those the rows were filled with, which can differ from the item's
   * present ones; cambioForma explains the difference.
   */
  readonly partida: Record<"cod" | "desc" | "und" | "item", string> & { readonly forma: FormaPlanilla };
  /** Por qué no se edita. */
  readonly bloqueado: string | null;
  /** Si el total es la cantidad del registro. */
  readonly coincide: boolean;
}

const NOMBRE_FORMA: Readonly<Record<FormaPlanilla, string>> = {
  lin: "longitud (m)",
  area: "área (m2)",
  vol: "volumen (m3)",
  secc: "secciones",
  acero: "acero",
  cant: "cantidad",
};

// ——— Las filas de cada registro ———

const porRegistro = memorizar((filas: readonly FilaSustento[]) => agruparPor(filas, ({ reg }) => texto(reg)));
/**
 * Built on porRegistro, so that counting and listing share one memorised grouping of the same
 * listing. A record without rows is absent from the map, not present with 0.
 */
const conteo = memorizar(
  (filas: readonly FilaSustento[]): ReadonlyMap<string, number> =>
    new Map([...porRegistro(filas)].map(([reg, suyas]) => [reg, suyas.length])),
);

/** En su orden. */
export const filasDe = ({ db }: ConDb, ambito: AmbitoSustento, reg: string): readonly FilaSustento[] =>
  porRegistro(db.listado(TABLA_SUSTENTO[ambito])).get(reg) ?? [];

/** Cuántas filas tiene la planilla de cada registro. */
export const filasPorRegistro = ({ db }: ConDb, ambito: AmbitoSustento): ReadonlyMap<string, number> =>
  conteo(db.listado(TABLA_SUSTENTO[ambito]));

/** El período cerrado que protege la planilla de un avance. Una modificación no tiene. */
export function periodoCerradoDe(
  sesion: ConDb,
  ambito: AmbitoSustento,
  { fecha }: Pick<DuenoSustento, "fecha">,
): number | null {
  // Progress rows are tied to a period by their date; contract changes stay editable whatever is
  // closed.
  if (ambito === "modif") return null;
  const cerrados = conFilaDeCierre(sesion.db.listado("cierres"));
  // Leaving here also keeps Math.max below from running on an empty set, which would give
  // -Infinity.
  if (cerrados.size === 0) return null;
  // When the date yields no period, the last closed one is assumed, so the sheet counts as locked.
  // With 1 and 2 closed and no usable date, the result is 2.
  const per = periodoDeFecha(proyectoDe(sesion)?.inicio, fecha) ?? Math.max(...cerrados);
  return cerrados.has(per) ? per : null;
}

// ——— La vista ———

export function vistaSustento(sesion: ConDb, ambito: AmbitoSustento, id: string): HojaSustento | null {
  const { db } = sesion;
  const dueno: DuenoSustento | null = db.obtener(DUENO_SUSTENTO[ambito], id);
  if (!dueno) return null;
  const filas = filasDe(sesion, ambito, id);
  const proyecto = proyectoDe(sesion);
  // Two readings of the item are kept apart: actual is how it stands today, partida how the rows
  // fixed it. The view shows the second and compares it with the first to report changes.
  const actual = partidaDe(db, dueno.par);
  const partida = partidaFijada(filas, actual);
  const calculo = calcularSustento(filas, actual, proyecto);
  const cerrado = periodoCerradoDe(sesion, ambito, dueno);
  const { par, cant, estado, fecha, doc } = dueno;
  // Either, both or neither notice may apply; empty ones are dropped before joining. The steel
  // table is compared only for a sheet kept by steel, as no other form would show a difference
  // worth reporting.
  const cambios = [
    cambioDeForma(filas, partida, actual),
    partida.forma === "acero" ? cambioDeAcero(filas, aceroDeObra(proyecto), cerrado !== null) : "",
  ];
  // Blank owner fields become null here. An empty sheet always reports coincide as true, since it
  // has no total that could contradict a quantity entered by hand.
  return {
    ...calculo,
    amb: ambito,
    cambioForma: cambios.filter(Boolean).join(" ") || null,
    reg: {
      id,
      ref: texto(refDe(ambito, dueno)),
      par: texto(par),
      cant,
      estado: estado || null,
      fecha: fecha || null,
      doc: doc || null,
      tipo: ("tipo" in dueno && dueno.tipo) || null,
    },
    partida: {
      cod: partida.cod,
      desc: texto(partida.desc),
      und: texto(partida.und),
      item: texto(partida.item),
      forma: partida.forma,
    },
    bloqueado:
      cerrado === null
        ? null
        : `El período ${cerrado} está cerrado: la planilla se conserva como se valorizó.`,
    coincide: filas.length === 0 || mismaCantidad(calculo.total, cant),
  };
}

/**
 * Gives wording such as "acero en kg", and leaves out the unit when it is blank.
 */
const medida = (forma: FormaPlanilla, und: unknown) =>
  `${NOMBRE_FORMA[forma]}${texto(und) ? ` en ${texto(und)}` : ""}`;

function cambioDeForma(
  filas: readonly FilaSustento[],
  partida: PartidaDeSustento,
  actual: PartidaDeSustento,
): string {
  // Rows that fix no form have nothing to conserve, so no notice is given. Otherwise a change of
  // unit alone is enough: a sheet filled in kg is reported when the item moves to m2.
  const fijada = formaFijada(filas);
  if (!fijada || (fijada.forma === actual.forma && texto(fijada.und) === texto(actual.und))) return "";
  return `Esta planilla se llenó por ${medida(partida.forma, fijada.und)}; la partida hoy se mide por ${medida(actual.forma, actual.und)}. La planilla conserva su forma.`;
}

function cambioDeAcero(filas: readonly FilaSustento[], actual: string, cerrado: boolean): string {
  // Null means that the rows carry no fixed table. The closing changes the wording because a
  // locked sheet will not be edited, so it cannot promise that the next edit adopts the new table.
  const fijado = aceroFijado(filas);
  if (fijado === null || mismaTabla(fijado, actual)) return "";
  return cerrado
    ? "La tabla de acero de la obra cambió después del cierre: esta planilla conserva la tabla con que se valorizó."
    : "La tabla de acero de la obra cambió después de la última edición de esta planilla: conserva la anterior; al editarla, toma la nueva y su total pasa a la cantidad.";
}

/**
 * Identical texts are settled without parsing. Otherwise the parsed entries are compared, so a
 * table written differently but with the same content does not raise a notice.
 */
const mismaTabla = (a: string, b: string): boolean =>
  a === b || JSON.stringify([...tablaAcero(a)]) === JSON.stringify([...tablaAcero(b)]);
