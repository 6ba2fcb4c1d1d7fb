// Qué materiales comprar y qué equipos usar cada mes, según el programa valorizado y los análisis de precios.
import type { ApuCalculado, ResultadoMotor } from "@marevia/engine/tipos";
import { importeVisible } from "@marevia/shared/base/centimos";
import { positivo } from "@marevia/shared/base/leer";
import { memorizar } from "@marevia/shared/base/memorizar";
import type { Fila, NombreTabla } from "@marevia/shared/catalogo";
import { clave, type Lectura, numero, porId, texto } from "../filas";
import { calculoPropios } from "../presupuesto/presupuesto-adicional";
import { type ProgramadoPorPartida, programadoPorPartida } from "./programa-calculo";

type TipoAdquisicion = "Material" | "Equipo";

/**
 * Needs of one resource over the months, or of one resource within a subbudget when split that
 * way.
 */
export interface LineaAdquisicion {
  cod: string;
  desc: string;
  und: string;
  tipo: TipoAdquisicion;
  iu: string;
  /** Meses que se adelanta la compra de un material. */
  anticipo: number;
  /** Cantidad de cada mes, desde el primero. */
  meses: number[];
  /** Las mismas, sin redondear. */
  exactos: number[];
  /**
   * Rounded from the exact sum, so it can differ by cents from adding up the rounded months.
   */
  total: number;
  /** Cantidad que pide el contrato vigente. */
  contrato: number;
  /**
   * Programmed minus contract: positive when the programme asks for more than the current
   * contract.
   */
  diferencia: number;
  /** Sin IGV. */
  precio: number | null;
  /** Solo al calcular por subpresupuesto; vacío si la partida no tiene. */
  subp?: string;
}

/**
 * Narrows the type as well as filtering, so resources of other kinds stay out of the calendar.
 */
const esAdquisicion = (tipo: unknown): tipo is TipoAdquisicion => tipo === "Material" || tipo === "Equipo";
const DIAS_DEL_MES = 30;
const colador = new Intl.Collator("es");

type Listado<T extends NombreTabla> = readonly Readonly<Fila<T>>[];
type Aportes = readonly Pick<ApuCalculado, "id" | "aporte">[];

/** Lo piden los adelantos tras cada cambio, y casi ninguno lo toca. */
const calendario = memorizar(
  (
    apu: Listado<"apu">,
    recursos: Listado<"recursos">,
    contrato: Listado<"contrato">,
    vigentes: ResultadoMotor["contrato"],
    programado: ProgramadoPorPartida,
    aportes: Aportes,
    propios: Aportes,
  ) => {
    // Lives as long as the memoised data does: new inputs get a new map, so a stored calendar
    // cannot outlast the tables it came from.
    const hechos = new Map<string, readonly LineaAdquisicion[]>();
    return (np: number, porSubp: boolean): readonly LineaAdquisicion[] => {
      // Month count and split both change the lines, so both form the key, as in "12|false".
      const cual = `${np}|${porSubp}`;
      let hecho = hechos.get(cual);
      if (!hecho) {
        const datos = { apu, recursos, contrato, vigentes, programado, aportes: [...aportes, ...propios] };
        // The stored list itself is handed to later callers, hence the readonly type: changing it
        // would alter what they receive.
        hechos.set(cual, (hecho = repartir(datos, np, porSubp)));
      }
      return hecho;
    };
  },
);

/**
 * One shared array, so that having no own analyses passes the same reference on each call instead
 * of a new empty list.
 */
const SIN_PROPIOS: Aportes = [];

export function calendarioAdquisicion(
  sesion: Lectura,
  r: ResultadoMotor,
  np: number,
  { porSubp = false } = {},
): readonly LineaAdquisicion[] {
  const { db } = sesion;
  const propios = calculoPropios(sesion, r).apu;
  return calendario(
    db.listado("apu"),
    db.listado("recursos"),
    db.listado("contrato"),
    r.contrato,
    programadoPorPartida(sesion, r),
    r.apu,
    propios.length > 0 ? propios : SIN_PROPIOS,
  )(np, porSubp);
}

interface Datos {
  apu: Listado<"apu">;
  recursos: Listado<"recursos">;
  contrato: Listado<"contrato">;
  vigentes: ResultadoMotor["contrato"];
  programado: ProgramadoPorPartida;
  aportes: Aportes;
}

/**
 * Goes through the analysis rows, joins each with its resource and contract item, and accumulates
 * quantities per resource. Codes are compared through clave on both sides, while contributions and
 * current quantities are matched by id.
 */
function repartir(datos: Datos, np: number, porSubp: boolean): LineaAdquisicion[] {
  const { programado } = datos;
  const vigentes = porId(datos.vigentes);
  const recursos = new Map(datos.recursos.map(fila => [clave(fila.cod), fila]));
  const contrato = new Map(datos.contrato.map(fila => [clave(fila.cod), fila]));
  const aportes = new Map(datos.aportes.map(({ id, aporte }) => [id, aporte]));

  const lineas = new Map<string, LineaAdquisicion & { enContrato: number }>();
  for (const { id, par, rec } of datos.apu) {
    const recurso = recursos.get(clave(rec));
    // A blank item code is not looked up, since it could match a contract row whose code is blank
    // too.
    const partida = clave(par) === "" ? undefined : contrato.get(clave(par));
    const aporte = aportes.get(id);
    // Skips rows lacking a resource, a contract item or a numeric contribution. An item price of
    // zero is skipped too, because the programmed amount is divided by it below.
    if (!recurso || !partida?.pu || typeof aporte !== "number") continue;
    const { tipo } = recurso;
    if (!esAdquisicion(tipo) || clave(recurso.und) === "%MO") continue;

    const subp = porSubp ? clave(partida.subp) : "";
    // The same resource used by several items adds up in one line; the subbudget part stays empty
    // unless the split was asked for.
    const cual = `${subp}|${clave(rec)}`;
    let linea = lineas.get(cual);
    if (!linea) {
      // Lead days are rounded up to whole months of 30: 45 days give 2, 30 give 1, and a missing
      // or negative value gives 0.
      linea = {
        cod: texto(recurso.cod),
        desc: texto(recurso.desc),
        und: texto(recurso.und),
        tipo,
        iu: texto(recurso.iu),
        anticipo: Math.ceil(Math.max(0, recurso.suministro_dias ?? 0) / DIAS_DEL_MES),
        meses: [],
        exactos: new Array<number>(np).fill(0),
        total: 0,
        contrato: 0,
        diferencia: 0,
        precio: numero(recurso.precio),
        ...(porSubp && { subp }),
        enContrato: 0,
      };
      lineas.set(cual, linea);
    }
    // Equipment is needed in the month of the work itself, so its lead does not shift anything.
    const antes = tipo === "Material" ? linea.anticipo : 0;
    const montos = programado.get(clave(par)) ?? [];
    // Amount divided by unit price gives units of the item, and the contribution turns them into
    // resource. With 5,000 programmed in the fourth month, a price of 50 and a contribution of
    // 0.2, 20 units are needed; a lead of 2 puts them in the second month. Purchases that would
    // fall before the start go to the first month.
    for (let mes = 0; mes < Math.min(np, montos.length); mes++)
      linea.exactos[Math.max(0, mes - antes)]! += aporte * (montos[mes]! / partida.pu);
    linea.enContrato += aporte * (numero(vigentes.get(partida.id)?.cvig) ?? 0);
  }

  return [...lineas.values()]
    .map(({ enContrato, ...linea }) => {
      // Added from the unrounded months: three months of 0.004 each show as 0.00, yet the total
      // shows 0.01.
      const total = linea.exactos.reduce((suma, cantidad) => suma + cantidad, 0);
      return {
        ...linea,
        meses: linea.exactos.map(importeVisible),
        total: importeVisible(total),
        contrato: importeVisible(enContrato),
        diferencia: importeVisible(total - enContrato),
      };
    })
    .sort(
      (a, b) =>
        colador.compare(a.subp ?? "", b.subp ?? "") ||
        colador.compare(a.tipo, b.tipo) ||
        colador.compare(a.cod, b.cod),
    );
}

/**
 * Las del contrato vigente que no tienen análisis en Partidas y APU, porque su partida se borró o cambió de código:
 * de ellas no se sabe qué comprar.
 */
export function sinAnalisis(sesion: Lectura, r: ResultadoMotor): Listado<"contrato"> {
  const { db } = sesion;
  // Joins the engine's contributions with those from calculoPropios, the same two sources the
  // calendar uses, so both agree on what counts as analysed.
  const aportes = porId<Aportes[number]>([...r.apu, ...calculoPropios(sesion, r).apu]);
  const conAporte = db.listado("apu").filter(({ id }) => typeof aportes.get(id)?.aporte === "number");
  const analizadas = new Set(conAporte.map(({ par }) => clave(par)));
  const vigentes = porId(r.contrato);
  // Keeps the items whose code has no row with a numeric contribution. Those without a positive
  // current quantity are left out, as they ask for no purchase.
  return db
    .listado("contrato")
    .filter(({ id, cod }) => !analizadas.has(clave(cod)) && positivo(vigentes.get(id)?.cvig));
}

/** Lo que cuesta lo que se compra; sin precio no se sabe. */
export const montoDe = ({ total, precio }: Pick<LineaAdquisicion, "total" | "precio">): number | null =>
  precio === null ? null : importeVisible(total * precio);
