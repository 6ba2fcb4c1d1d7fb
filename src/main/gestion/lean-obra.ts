// Lo que el presupuesto ya sabe del trabajo: cuánto ejecutar de cada partida y con cuántas horas.
import type { ResultadoMotor } from "@marevia/engine/tipos";
import { fijar } from "@marevia/shared/gestion/modelo";
import { redondear } from "@marevia/shared/gestion/modelo-lectores";
import type { Fila } from "../../common/schema/index";
import { EQUIPOS_HM } from "../db/apertura";
import type { ObraSesion } from "../db/sesion";
import { clave, numero, texto } from "../servicios/filas";
import { leerEquiposHm } from "../servicios/presupuesto/equipos-hm-guardado";
import { memoriaDe } from "./memoria";

/**
 * One item of the budget or the contract with its quantity and hours. Totals multiply the already
 * rounded quantity and unit hours, then round again, so they follow from the figures stored beside
 * them.
 */
export interface MetaPartida {
  cod: string;
  item: string;
  desc: string;
  und: string;
  metrado: number;
  /** Rendimiento por día; null si no tiene. */
  rend: number | null;
  /** Horas por día. */
  jor: number;
  /** Horas-hombre y horas-máquina por unidad y en total. */
  hhUnit: number;
  hmUnit: number;
  hhTotal: number;
  hmTotal: number;
  /**
   * First segment of item: "03.02.01" gives "03", and an empty item gives "01".
   */
  cap: string;
  capNombre: string;
  enContrato: boolean;
}

export interface MetasLean {
  /** Por código en mayúsculas. */
  metasPartida: Readonly<Record<string, MetaPartida>>;
  disponible: { partidasConMetrado: number; capitulos: number; recursosMo: number; recursosEq: number };
}

/**
 * Negative or unreadable values become 0, which lets callers chain fallbacks with ||.
 */
const positivo = (v: unknown): number => Math.max(0, numero(v) ?? 0);
/**
 * A blank state counts as in use, the same as "Aprobado".
 */
export const enUso = ({ estado }: { readonly estado: unknown }): boolean =>
  texto(estado) === "" || estado === "Aprobado";

const HORAS = { hh: "Mano de obra", hm: "Equipo" } as const;
type Horas = keyof typeof HORAS;
/**
 * Unit and type must agree: "HH" with "Mano de obra" gives hh, but "hh" with "Equipo" gives null.
 * Units such as "%MO" add no hours.
 */
const claseHoras = (tipo: unknown, und: unknown): Horas | null => {
  const unidad = texto(und).toLowerCase();
  return (unidad === "hh" || unidad === "hm") && HORAS[unidad] === tipo ? unidad : null;
};

/** Lo que una línea de análisis aporta por unidad, cuando el motor no lo dice. */
function aporteDe(linea: Fila<"apu">, partida: Fila<"partidas">, horas: Horas): number {
  const jornada = positivo(partida.jor) || 8;
  // Equipment lines prefer the equipment's own daily output and fall back to the general one.
  const rend = (horas === "hm" && positivo(partida.rend_eq)) || positivo(partida.rend);
  // Crew hours per unit: 2 workers × 8 hours / 40 units a day = 0.4. Without a daily output the
  // result is 0, not a division by zero.
  if (linea.met === "Cuadrilla") return rend > 0 ? (positivo(linea.cuad) * jornada) / rend : 0;
  if (linea.met !== "Cantidad") return 0;
  const merma = numero(linea.desp) ?? 0;
  // Waste is a fraction of the gross amount: 1.9 with 0.05 gives 1.9 / 0.95 = 2. Values outside 0
  // to 1, and 1 itself, count as no waste, so the divisor stays positive.
  return positivo(linea.cant) / (1 - (merma >= 0 && merma < 1 ? merma : 0));
}

/**
 * Rows without a code are left out; when a code repeats, the last row wins.
 */
const porCodigo = <F extends { readonly cod: unknown }>(filas: readonly F[]): ReadonlyMap<string, F> =>
  new Map(filas.filter(({ cod }) => texto(cod) !== "").map(fila => [clave(fila.cod), fila]));

/**
 * Adds up hours per unit for each item from the analysis lines, then builds the targets from
 * budget items, and last from contract rows the budget lacks. Works without an engine result,
 * using the stored figures.
 */
function calcular(sesion: ObraSesion, r: ResultadoMotor | null): MetasLean {
  const { db } = sesion;
  const recursos = porCodigo(db.listado("recursos"));
  const filas = db.listado("partidas");
  const partidas = porCodigo(filas.filter(({ tipo }) => tipo === "Partida"));
  const enContrato = porCodigo(db.listado("contrato").filter(enUso));
  // Only top-level titles, those whose item has no dot, name a chapter.
  const titulos = filas.filter(
    f => f.tipo === "Título" && texto(f.item) !== "" && !texto(f.item).includes("."),
  );
  const capitulos = new Map(titulos.map(f => [texto(f.item), texto(f.desc) || texto(f.item)]));
  const calculadas = new Map(r?.partidas.map(p => [p.id, p]));
  const aportes = new Map(r?.apu.map(a => [a.id, a]));

  const porUnidad = { hh: new Map<string, number>(), hm: new Map<string, number>() };
  for (const linea of db.listado("apu")) {
    const cod = clave(linea.par);
    if (cod === "") continue;
    const calculada = aportes.get(linea.id);
    const recurso = recursos.get(clave(linea.rec));
    const partida = partidas.get(cod);
    let aporte = positivo(calculada?.aporte);
    let horas: Horas | null = null;
    // A positive engine figure decides alone: if its type and unit are not hours, the line is
    // skipped without trying the stored data.
    if (aporte > 0) horas = claseHoras(calculada!.tipo, calculada!.und);
    else if (recurso && partida) {
      horas = claseHoras(recurso.tipo, recurso.und);
      if (horas) aporte = aporteDe(linea, partida, horas);
    }
    // Several lines of one item add up, with labour and machine hours kept apart.
    if (horas && aporte > 0) porUnidad[horas].set(cod, (porUnidad[horas].get(cod) ?? 0) + aporte);
  }

  const metas: Record<string, MetaPartida> = {};
  // Reads the sums in porUnidad, so it must run after the analysis lines have been gone through.
  const agregar = (
    cod: unknown,
    datos: Pick<MetaPartida, "und" | "rend" | "jor" | "enContrato">,
    m: number,
    f: {
      readonly item?: unknown;
      readonly desc?: unknown;
    },
  ) => {
    const item = texto(f.item);
    const cap = item.split(".")[0] || "01";
    const metrado = redondear(m);
    const hhUnit = redondear(porUnidad.hh.get(clave(cod)) ?? 0);
    const hmUnit = redondear(porUnidad.hm.get(clave(cod)) ?? 0);
    metas[clave(cod)] = {
      cod: texto(cod),
      item,
      desc: texto(f.desc) || texto(cod),
      und: datos.und,
      metrado,
      rend: datos.rend,
      jor: datos.jor,
      hhUnit,
      hmUnit,
      hhTotal: redondear(metrado * hhUnit),
      hmTotal: redondear(metrado * hmUnit),
      cap,
      capNombre: capitulos.get(cap) ?? `Capítulo ${cap}`,
      enContrato: datos.enContrato,
    };
  };
  for (const [cod, partida] of partidas) {
    const contrato = enContrato.get(cod);
    const calculada = calculadas.get(partida.id);
    // First positive quantity wins: engine, then budget, then contract base.
    const metrado = positivo(calculada?.met) || positivo(partida.metd) || positivo(contrato?.cbase);
    agregar(
      partida.cod,
      {
        und: texto(contrato?.und) || texto(partida.und) || "und",
        rend: positivo(partida.rend) || null,
        jor: positivo(calculada?.jore) || positivo(partida.jor) || 8,
        enContrato: !!contrato,
      },
      metrado,
      partida,
    );
  }
  for (const fila of db.listado("contrato")) {
    // Budget items keep their entry, and of repeated contract codes the first stays. Rows not in
    // use still enter, marked enContrato false.
    if (texto(fila.cod) === "" || clave(fila.cod) in metas) continue;
    const und = texto(fila.und) || "und";
    agregar(fila.cod, { und, rend: null, jor: 8, enContrato: enUso(fila) }, positivo(fila.cbase), fila);
  }

  const conMetrado = Object.values(metas).filter(({ metrado }) => metrado > 0).length;
  const deTipo = (tipo: string) =>
    db.listado("recursos").filter(recurso => recurso.tipo === tipo && recurso.und !== "%MO").length;
  // Equipment sheets whose code is already among the resources are left out, so they are not
  // counted twice.
  const fichas = leerEquiposHm(sesion).filter(f => texto(f.codigo) !== "" && !recursos.has(clave(f.codigo)));
  return fijar({
    metasPartida: metas,
    disponible: {
      partidasConMetrado: conMetrado,
      capitulos: capitulos.size || (conMetrado > 0 ? 1 : 0),
      recursosMo: deTipo("Mano de obra"),
      recursosEq: deTipo("Equipo") + fichas.length,
    },
  });
}

/** Se vuelve a sacar solo cuando cambia el presupuesto. */
export function extraerMetasLean(sesion: ObraSesion, r: ResultadoMotor | null): MetasLean {
  const { db } = sesion;
  const tablas = (["partidas", "contrato", "recursos", "apu"] as const).map(tabla => db.listado(tabla));
  // Must list everything calcular reads: an input left out could change while the remembered
  // result stayed. Of the engine result, calcular uses only partidas and apu.
  const lee = [...tablas, r?.partidas, r?.apu, db.getLocal(EQUIPOS_HM)];
  return memoriaDe(db).etapa("metas", lee, () => calcular(sesion, r), 1);
}
