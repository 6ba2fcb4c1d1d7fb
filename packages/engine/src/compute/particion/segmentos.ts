// A qué documentos se debe cada partida: la obra principal, los adicionales y los mayores metrados. Cada
// tramo lleva sus propias tasas y su fórmula de reajuste.
import { agruparPor } from "@marevia/shared/base/agrupar-por";
import { clave, texto } from "@marevia/shared/base/leer";
import { r2 } from "@marevia/shared/base/round";
import type {
  CalcContrato,
  CalcModificacion,
  Celda,
  FilaContrato,
  FilaEntrada,
  FilaModificacion,
} from "../../tipos";
import { eq, isnum, siNumero } from "../../util/xl";
import type { Ctx } from "../ctx";
import { FORMULA_BASE, formulaPorSubp } from "../formulas";
import { reglasGgPublicas, utilidadPropiaAplica } from "../reglas-regimen";

export const idDeParte = (cod: unknown, parte: string): string => `${clave(cod)}|${parte}`;

/** El contrato y sus modificaciones; cada cálculo va en el orden de sus filas. */
export interface Contratado {
  contrato: readonly FilaContrato[];
  calcContrato: readonly CalcContrato[];
  mods: readonly FilaModificacion[];
  calcMods: readonly CalcModificacion[];
}

export interface SegmentoParte {
  /** Posición de la partida en el contrato, desde 1. */
  fila: number;
  cod: string;
  desc: string;
  subp: string;
  tipo: "OP" | "AD" | "MM";
  clave: string;
  /** Partida y documento, como los guardan los cierres. */
  id: string;
  /** Documento del adicional, vacío en los demás. */
  doc: string;
  limite: number;
  pu: number;
  tg: number;
  tu: number;
  /** La tasa de gastos generales no es la de la obra. */
  propiaGg: boolean;
  formula: string;
}

/** Lo que le toca a un tramo en un período. */
export interface Porcion {
  cant: number;
  cd: number;
  acum: number;
}
export type LineaPeriodo = Readonly<SegmentoParte & Porcion>;

/** La última línea de cada tramo: casi ninguna edición la cambia, y una obra grande tiene miles. */
const ultimas = new WeakMap<SegmentoParte, LineaPeriodo>();

export function lineaDe(s: SegmentoParte, { cant, cd, acum }: Porcion): LineaPeriodo {
  const ultima = ultimas.get(s);
  if (ultima?.cant === cant && ultima.cd === cd && ultima.acum === acum) return ultima;
  const linea = { ...s, cant, cd, acum };
  ultimas.set(s, linea);
  return linea;
}

interface Cambio {
  par: string;
  clase: "adicional" | "mayor" | "deductivo";
  cant: number;
  doc: string;
}

interface Documento {
  doc: string;
  cant: number;
}

/** Una partida con los campos propios que la normalización no conserva. */
interface Linea {
  f: FilaContrato;
  cruda: FilaEntrada | undefined;
}

const esAdicional = (f: FilaContrato): boolean => eq(f.origen, "Adicional");
const esAprobada = (f: FilaContrato): boolean => eq(f.estado, "Aprobado");

const claseDe = (tipo: Celda): Cambio["clase"] =>
  eq(tipo, "Adicional") ? "adicional" : eq(tipo, "Mayor metrado") ? "mayor" : "deductivo";

const cambiosPorPartida = ({ mods, calcMods }: Contratado): Map<string, Cambio[]> =>
  agruparPor(
    mods.flatMap((m, i) =>
      eq(m.estado, "Aprobado") && calcMods[i]?.val === "OK" && isnum(m.cant)
        ? [{ par: clave(m.par), clase: claseDe(m.tipo), cant: m.cant, doc: texto(m.doc) }]
        : [],
    ),
    c => c.par,
  );

const documentoDe = (f: FilaContrato, cambio: Cambio): string =>
  (esAdicional(f) && texto(f.doc)) || cambio.doc;

/** Cantidad de cada adicional de la partida, en el orden en que aparecen. */
function adicionales(f: FilaContrato, cambios: readonly Cambio[]): Map<string, Documento> {
  const documentos = new Map<string, Documento>();
  const sumar = (doc: string, cant: number) => {
    const previo = documentos.get(clave(doc));
    if (previo) previo.cant += cant;
    else documentos.set(clave(doc), { doc, cant });
  };
  if (esAdicional(f)) sumar(texto(f.doc), siNumero(f.cbase));
  for (const c of cambios) if (c.clase === "adicional") sumar(documentoDe(f, c), c.cant);
  return documentos;
}

/** Lo que un deductivo quita de más a la obra principal sale de los adicionales, del último al primero. */
function descontar(documentos: ReadonlyMap<string, Documento>, exceso: number): void {
  let falta = exceso;
  for (const d of [...documentos.values()].reverse()) {
    const quita = Math.min(Math.max(0, d.cant), falta);
    d.cant -= quita;
    falta -= quita;
  }
}

const sumarClase = (cambios: readonly Cambio[], clase: Cambio["clase"]): number =>
  cambios.reduce((s, c) => (c.clase === clase ? s + c.cant : s), 0);

class Tasas {
  readonly #gastosDelDocumento = new Map<string, number>();
  readonly #formulas = new Map<string, string>();
  readonly #porSubp: ReadonlyMap<string, string>;
  readonly #sinGgMm: boolean;
  readonly #utilidadPropia: boolean;

  constructor(
    readonly ctx: Ctx,
    cdPorDocumento: ReadonlyMap<string, number>,
  ) {
    const { modifDocs, reajusteMonomios } = ctx.input;
    this.#porSubp = formulaPorSubp(ctx.input);
    this.#sinGgMm = reglasGgPublicas(ctx);
    this.#utilidadPropia = utilidadPropiaAplica(ctx);
    for (const d of modifDocs) {
      const cd = cdPorDocumento.get(clave(d.cod)) ?? 0;
      if (!isnum(d.gg_monto) || cd <= 0 || this.#gastosDelDocumento.has(clave(d.cod))) continue;
      this.#gastosDelDocumento.set(clave(d.cod), d.gg_monto / cd);
    }
    for (const m of reajusteMonomios) {
      if (isnum(m.coef) && texto(m.formula) !== "") this.#formulas.set(clave(m.formula), texto(m.formula));
    }
  }

  /** La tasa de gastos generales; null cuando rige la de la obra. */
  gastosPropios({ f, cruda }: Linea, tipo: SegmentoParte["tipo"], doc: string): number | null {
    if (tipo === "MM" && this.#sinGgMm) return 0;
    const deDocumento = tipo === "AD" ? this.#gastosDelDocumento.get(clave(doc)) : undefined;
    const deLinea = tipo === "AD" && esAdicional(f) && isnum(cruda?.gg_ad) ? cruda.gg_ad : null;
    return deDocumento ?? deLinea ?? this.ctx.tasaSubp(f.subp, "gg");
  }

  utilidad({ f, cruda }: Linea, tipo: SegmentoParte["tipo"]): number {
    const general = siNumero(this.ctx.P.pUT);
    if (tipo !== "AD") return this.ctx.tasaSubp(f.subp, "ut") ?? general;
    return this.#utilidadPropia && isnum(cruda?.ut_ad) ? cruda.ut_ad : general;
  }

  formula({ f }: Linea, doc: string): string {
    return (
      (doc === "" ? undefined : this.#formulas.get(clave(doc))) ??
      this.#porSubp.get(clave(f.subp)) ??
      FORMULA_BASE
    );
  }
}

function costoPorDocumento(
  contrato: readonly FilaContrato[],
  cambios: ReadonlyMap<string, Cambio[]>,
): Map<string, number> {
  const costos = new Map<string, number>();
  const cargar = (doc: string, monto: number) =>
    costos.set(clave(doc), (costos.get(clave(doc)) ?? 0) + r2(monto));
  for (const f of contrato) {
    if (!isnum(f.pu)) continue;
    for (const c of cambios.get(clave(f.cod)) ?? []) {
      if (c.clase === "adicional") cargar(documentoDe(f, c), c.cant * f.pu);
    }
    if (esAdicional(f) && esAprobada(f) && isnum(f.cbase) && f.cbase !== 0)
      cargar(texto(f.doc), f.cbase * f.pu);
  }
  return costos;
}

/** Los tramos de cada partida, en el orden en que se llenan; vacío en una partida que no se valoriza. */
export function segmentosDelContrato(ctx: Ctx, contratado: Contratado): SegmentoParte[][] {
  const { contrato } = contratado;
  const cambios = cambiosPorPartida(contratado);
  const tasas = new Tasas(ctx, costoPorDocumento(contrato, cambios));
  const general = siNumero(ctx.P.pGG);

  return contrato.map((f, i) => {
    const { pu } = f;
    if (!esAprobada(f) || !isnum(pu)) return [];
    const linea: Linea = { f, cruda: ctx.input.contrato[i] };
    const suyos = cambios.get(clave(f.cod)) ?? [];
    const segmento = (tipo: SegmentoParte["tipo"], limite: number, doc = ""): SegmentoParte => {
      const propia = tasas.gastosPropios(linea, tipo, doc);
      const parte = tipo === "AD" ? `AD:${clave(doc)}` : tipo;
      return {
        fila: i + 1,
        cod: texto(f.cod),
        desc: texto(f.desc),
        subp: texto(f.subp),
        tipo,
        clave: parte,
        id: idDeParte(f.cod, parte),
        doc,
        limite,
        pu,
        tg: propia ?? general,
        tu: tasas.utilidad(linea, tipo),
        propiaGg: propia !== null,
        formula: tasas.formula(linea, doc),
      };
    };

    // Casi todas las partidas son solo de la obra principal.
    if (suyos.length === 0 && !esAdicional(f)) return [segmento("OP", Math.max(0, siNumero(f.cbase)))];
    const documentos = adicionales(f, suyos);
    const base = esAdicional(f) ? 0 : siNumero(f.cbase);
    const deducido = sumarClase(suyos, "deductivo");
    descontar(documentos, Math.max(0, deducido - base));
    const mayores = sumarClase(suyos, "mayor");
    return [
      segmento("OP", Math.max(0, base - deducido)),
      ...[...documentos.values()].map(d => segmento("AD", d.cant, d.doc)),
      ...(mayores === 0 ? [] : [segmento("MM", mayores)]),
    ];
  });
}

/** El programa valoriza los mayores metrados con gastos generales aunque la valorización no los pague. */
export function segmentosDelPrograma(
  ctx: Ctx,
  contrato: readonly FilaContrato[],
  segmentos: readonly (readonly SegmentoParte[])[],
): (readonly SegmentoParte[])[] {
  return segmentos.map((suyos, i) => {
    if (!suyos.some(s => s.tipo === "MM")) return suyos;
    const f = contrato[i]!;
    const propia = ctx.input.contrato[i]?.gg_ad;
    const tg = esAdicional(f) && isnum(propia) ? propia : (ctx.tasaSubp(f.subp, "gg") ?? siNumero(ctx.P.pGG));
    return suyos.map(s => (s.tipo === "MM" ? { ...s, tg } : s));
  });
}
