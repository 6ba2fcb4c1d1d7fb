// Lo que el presupuesto ya sabe del trabajo: cuánto ejecutar de cada partida y con cuántas horas.
import type { ResultadoMotor } from "@marevia/engine/tipos";
import type { Fila } from "@marevia/shared/catalogo";
import { fijar } from "@marevia/shared/gestion/modelo";
import { redondear } from "@marevia/shared/gestion/modelo-lectores";
import { EQUIPOS_HM } from "../../db/apertura";
import type { ObraSesion } from "../../db/sesion";
import { clave, numero, porId, texto } from "../filas";
import { leerEquiposHm } from "../presupuesto/equipos-hm-guardado";
import { memoriaDe } from "./memoria";

/**
 * Joins budget items, contract lines, unit analyses and resources into one entry per code with its
 * quantities and hours. The hours per unit are added up first, because both passes that build
 * entries read them: one over the budget items, the other over contract lines whose code has no
 * entry yet. Positive engine figures take precedence, and stored rows fill the gaps, also when
 * there is no engine result. The outcome is memoized against the inputs it was drawn from.
 */
export interface MetaPartida {
  cod: string;
  item: string;
  desc: string;
  und: string;
  metrado: number;
  /** Lo contratado, con las modificaciones aprobadas. */
  vigente: number;
  /** Rendimiento por día; null si no tiene. */
  rend: number | null;
  /** Horas por día. */
  jor: number;
  /** Horas-hombre y horas-máquina por unidad y en total. */
  hhUnit: number;
  hmUnit: number;
  hhTotal: number;
  hmTotal: number;
  cap: string;
  capNombre: string;
  enContrato: boolean;
}

export interface MetasLean {
  /** Por código en mayúsculas. */
  metasPartida: Readonly<Record<string, MetaPartida>>;
  disponible: { partidasConMetrado: number; capitulos: number; recursosMo: number; recursosEq: number };
}

const esPartida = ({ tipo }: Fila<"partidas">): boolean => tipo === "Partida";
/**
 * Turns null and negative values into 0, which lets the || chains below move on to the next
 * source.
 */
const positivo = (v: unknown): number => Math.max(0, numero(v) ?? 0);
/**
 * A blank status counts as in use, just like an approved one.
 */
const enUso = ({ estado }: { readonly estado: unknown }): boolean =>
  texto(estado) === "" || estado === "Aprobado";

const HORAS = { hh: "Mano de obra", hm: "Equipo" } as const;
type Horas = keyof typeof HORAS;
/**
 * Unit and type must agree: "HH" with "Mano de obra" gives hh, but "hh" with "Equipo" gives null,
 * and so does equipment measured in any other unit.
 */
const claseHoras = (tipo: unknown, und: unknown): Horas | null => {
  const unidad = texto(und).toLowerCase();
  return (unidad === "hh" || unidad === "hm") && HORAS[unidad] === tipo ? unidad : null;
};

/** Lo que una línea de análisis aporta por unidad, cuando el motor no lo dice. */
function aporteDe(linea: Fila<"apu">, partida: Fila<"partidas">, horas: Horas): number {
  const jornada = positivo(partida.jor) || 8;
  // Machine hours prefer the equipment yield and fall back to the general one; labour uses the
  // general one directly.
  const rend = (horas === "hm" && positivo(partida.rend_eq)) || positivo(partida.rend);
  // A crew of 2 over an 8-hour day yielding 40 units gives 2 * 8 / 40 = 0.4 hours per unit.
  // Without a yield the result is 0, which avoids dividing by zero.
  if (linea.met === "Cuadrilla") return rend > 0 ? (positivo(linea.cuad) * jornada) / rend : 0;
  if (linea.met !== "Cantidad") return 0;
  // Waste is a fraction of what is consumed: 0.5 with 0.05 waste gives 0.5 / 0.95, about 0.526.
  // Values outside 0 to 1, or exactly 1, are ignored so the divisor stays positive.
  const merma = numero(linea.desp) ?? 0;
  return positivo(linea.cant) / (1 - (merma >= 0 && merma < 1 ? merma : 0));
}

/**
 * Rows without a code are dropped, and when a code repeats the last row wins.
 */
const porCodigo = <F extends { readonly cod: unknown }>(filas: readonly F[]): ReadonlyMap<string, F> =>
  new Map(filas.filter(({ cod }) => texto(cod) !== "").map(fila => [clave(fila.cod), fila]));

type PorUnidad = Readonly<Record<Horas, ReadonlyMap<string, number>>>;

function horasPorUnidad({ db }: ObraSesion, r: ResultadoMotor | null): PorUnidad {
  const recursos = porCodigo(db.listado("recursos"));
  const partidas = porCodigo(db.listado("partidas").filter(esPartida));
  const calculadas = new Map(r?.apu.map(a => [a.id, a]));
  const horas = { hh: new Map<string, number>(), hm: new Map<string, number>() };
  // Several lines of one item add up under its code; a zero contribution leaves no entry, which
  // metaDe reads as 0.
  const sumar = (clase: Horas | null, cod: string, aporte: number) => {
    if (clase && aporte > 0) horas[clase].set(cod, (horas[clase].get(cod) ?? 0) + aporte);
  };
  for (const linea of db.listado("apu")) {
    const cod = clave(linea.par);
    const calculada = calculadas.get(linea.id);
    const aporte = positivo(calculada?.aporte);
    // A positive engine contribution settles the line, even if its unit is not hours, so the
    // stored figures are not added on top of it.
    if (aporte > 0) {
      sumar(claseHoras(calculada!.tipo, calculada!.und), cod, aporte);
      continue;
    }
    const recurso = recursos.get(clave(linea.rec));
    const partida = partidas.get(cod);
    const clase = recurso ? claseHoras(recurso.tipo, recurso.und) : null;
    // The fallback needs the resource for its class and the item for its yield and working day;
    // lacking either, the line adds nothing.
    if (clase && partida) sumar(clase, cod, aporteDe(linea, partida, clase));
  }
  return horas;
}

type Propio = Pick<MetaPartida, "und" | "metrado" | "vigente" | "rend" | "jor" | "enContrato">;
type Fuente = { readonly [C in "cod" | "item" | "desc"]?: unknown };

function metaDe(
  { cod, item, desc }: Fuente,
  { metrado: sinRedondear, ...propio }: Propio,
  horas: PorUnidad,
  capitulos: ReadonlyMap<string, string>,
): MetaPartida {
  // The chapter is the first segment of the item number: "02.03.01" belongs to "02", and a blank
  // number goes to "01".
  const cap = texto(item).split(".")[0] || "01";
  // Quantity and unit hours are rounded before being multiplied, so the totals follow from the
  // figures returned beside them.
  const metrado = redondear(sinRedondear);
  const hhUnit = redondear(horas.hh.get(clave(cod)) ?? 0);
  const hmUnit = redondear(horas.hm.get(clave(cod)) ?? 0);
  return {
    cod: texto(cod),
    item: texto(item),
    desc: texto(desc) || texto(cod),
    ...propio,
    metrado,
    hhUnit,
    hmUnit,
    hhTotal: redondear(metrado * hhUnit),
    hmTotal: redondear(metrado * hmUnit),
    cap,
    capNombre: capitulos.get(cap) ?? `Capítulo ${cap}`,
  };
}

function calcular(sesion: ObraSesion, r: ResultadoMotor | null): MetasLean {
  const { db } = sesion;
  const contrato = db.listado("contrato");
  const enContrato = porCodigo(contrato.filter(enUso));
  const filas = db.listado("partidas");
  // Only top-level titles name chapters: "02" qualifies, "02.01" does not.
  const titulos = filas.filter(({ tipo, item }) => tipo === "Título" && /^[^.]+$/.test(texto(item)));
  const capitulos = new Map(titulos.map(f => [texto(f.item), texto(f.desc) || texto(f.item)]));
  const calculadas = new Map(r?.partidas.map(p => [p.id, p]));
  const horas = horasPorUnidad(sesion, r);
  const vigentes = porId(r?.contrato ?? []);
  const vigente = (fila?: Fila<"contrato">) => redondear(positivo(vigentes.get(fila?.id ?? "")?.cvig));

  const metas: Record<string, MetaPartida> = {};
  for (const [cod, partida] of porCodigo(filas.filter(esPartida))) {
    const contratada = enContrato.get(cod);
    const calculada = calculadas.get(partida.id);
    // Quantity takes the first positive source: engine, then the item's own, then the contract
    // base. With 0 from the engine, 120 in the item and 100 in the contract, it is 120.
    const propio = {
      und: texto(contratada?.und) || texto(partida.und) || "und",
      metrado: positivo(calculada?.met) || positivo(partida.metd) || positivo(contratada?.cbase),
      vigente: vigente(contratada),
      rend: positivo(partida.rend) || null,
      jor: positivo(calculada?.jore) || positivo(partida.jor) || 8,
      enContrato: !!contratada,
    };
    metas[cod] = metaDe(partida, propio, horas, capitulos);
  }
  // Goes over all coded contract lines, not just those in use; the others still get an entry, with
  // enContrato false.
  for (const [cod, fila] of porCodigo(contrato)) {
    if (cod in metas) continue;
    const propio = {
      und: texto(fila.und) || "und",
      metrado: positivo(fila.cbase),
      vigente: vigente(fila),
      rend: null,
      jor: 8,
      enContrato: enUso(fila),
    };
    metas[cod] = metaDe(fila, propio, horas, capitulos);
  }

  const conMetrado = Object.values(metas).filter(({ metrado }) => metrado > 0).length;
  const recursos = db.listado("recursos").filter(({ und }) => und !== "%MO");
  const codigos = porCodigo(db.listado("recursos"));
  // Compared with the full resource list, so a machine sheet whose code is already a resource is
  // not counted twice.
  const fichas = leerEquiposHm(sesion).filter(f => texto(f.codigo) !== "" && !codigos.has(clave(f.codigo)));
  // With no chapter titles but some quantity, one chapter is reported.
  return fijar({
    metasPartida: metas,
    disponible: {
      partidasConMetrado: conMetrado,
      capitulos: capitulos.size || (conMetrado > 0 ? 1 : 0),
      recursosMo: recursos.filter(({ tipo }) => tipo === "Mano de obra").length,
      recursosEq: recursos.filter(({ tipo }) => tipo === "Equipo").length + fichas.length,
    },
  });
}

/** Se vuelve a sacar solo cuando cambia el presupuesto. */
export function extraerMetasLean(sesion: ObraSesion, r: ResultadoMotor | null): MetasLean {
  const { db } = sesion;
  const tablas = (["partidas", "contrato", "recursos", "apu"] as const).map(tabla => db.listado(tabla));
  // Must list whatever calcular depends on: an input left out here could change and the remembered
  // result would still be served.
  const lee = [...tablas, r?.partidas, r?.contrato, r?.apu, db.getLocal(EQUIPOS_HM)];
  return memoriaDe(db).etapa("metas", lee, () => calcular(sesion, r), 1);
}
