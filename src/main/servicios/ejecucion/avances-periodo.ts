// Hoja de avances del período de corte: lo registrado en cada partida frente a lo vigente.
import type { LineaValorizacion, ResultadoMotor } from "@marevia/engine/tipos";
import { agruparPor } from "@marevia/shared/base/agrupar-por";
import type { Fila } from "@marevia/shared/catalogo";
import type { SesionLectura } from "../../db/filas/lectura";
import { clave, numero, porResultado, texto } from "../filas";
import { periodoDeLaObra } from "../horizonte";
import { subpPorCod } from "../presupuesto/titulos-periodo";
import { filasPorRegistro } from "./sustentos";

/**
 * A stored advance ready for the sheet. A missing quantity stays null instead of becoming 0, so
 * that observacion can point it out.
 */
export interface RegistroAvancePeriodo {
  id: string;
  ref: string;
  fecha: string;
  estado: string;
  doc: string;
  cant: number | null;
  /** Filas de su planilla de metrado ejecutado. */
  npl: number;
}

export interface LineaAvancesPeriodo {
  id: string;
  item: string;
  cod: string;
  desc: string;
  und: string;
  subp?: string;
  pu: LineaValorizacion["pu"];
  cvig: LineaValorizacion["cvig"];
  /**
   * When this is null, acum, saldo and pct are null as well.
   */
  ant: number | null;
  /** Lo registrado, aprobado o no; en un período cerrado, lo valorizado. */
  act: number | null;
  acum: number | null;
  saldo: number | null;
  /**
   * A fraction, not a percentage: 100.5 out of 100 gives 1.005. Null when the quantity in force is
   * zero or missing.
   */
  pct: number | null;
  /** Lo registrado sin aprobar. */
  borr: number;
  estado: "" | "Aprobado" | "Borrador" | "Aprobado y borrador";
  registros: readonly RegistroAvancePeriodo[];
  /**
   * Empty when there is nothing to remark; "Cerrado" in a closed period.
   */
  est: string;
}

export interface HojaAvancesPeriodo {
  per: number;
  mes: string;
  estado: string;
  ini: string | null;
  fin: string | null;
  cerrado: boolean;
  lineas: readonly LineaAvancesPeriodo[];
  /** Avances con una partida que no está en el contrato. */
  sinPartida: number;
  borradores: number;
}

type Avance = Readonly<Fila<"avances">>;

const SIN_REGISTROS: readonly RegistroAvancePeriodo[] = [];
/**
 * Quantities are rounded to six decimals, so a difference of one unit in the last place is let
 * through: a balance of -0.000001 raises no remark, -0.000002 does.
 */
const MARGEN = 1e-6;
/**
 * Removes binary noise from sums: 0.1 + 0.2 becomes 0.3.
 */
const r6 = (x: number): number => Math.round(x * 1e6) / 1e6;
/**
 * An advance without a quantity adds 0.
 */
const sumar = (registros: readonly RegistroAvancePeriodo[]): number =>
  r6(registros.reduce((suma, { cant }) => suma + (cant ?? 0), 0));
const aprobado = ({ estado }: { estado: string }): boolean => estado === "Aprobado";

export const periodoAvances = porResultado(
  (sesion: SesionLectura, r: ResultadoMotor): HojaAvancesPeriodo | null => {
    const per = periodoDeLaObra(r, r.config.corte);
    // Periods count from 1 and the calendar array from 0, so this relies on the calendar being in
    // order and without gaps.
    const fila = per === null ? undefined : r.calendario[per - 1];
    if (per === null || !fila) return null;
    const { mes, estado, ini, fin } = fila;
    const cerrado = estado === "Cerrado";

    const planillas = filasPorRegistro(sesion, "avance");
    // The computed result tells which period an advance belongs to; its content comes from the
    // stored row. An advance no longer stored is left out.
    const delPeriodo = r.avances.flatMap(avance => {
      const guardado = avance.per === per ? sesion.db.obtener("avances", avance.id) : null;
      return guardado ? [{ par: clave(guardado.par), ...registro(guardado, planillas) }] : [];
    });
    const porPartida = agruparPor(delPeriodo, ({ par }) => par);
    const subps = subpPorCod(sesion, per);
    const lineas = r.valorizacion.lineas
      .filter(({ cod }) => texto(cod) !== "")
      .map(valorizada => {
        const cod = texto(valorizada.cod);
        const subp = subps.get(cod);
        // The lookup goes through clave on both sides, so an advance written for "a" reaches item
        // "A", while the line keeps the code as the contract has it.
        const linea = lineaDe(valorizada, cod, porPartida.get(clave(cod)) ?? SIN_REGISTROS, cerrado);
        return subp ? { ...linea, subp } : linea;
      });
    // Built from the lines shown, so sinPartida counts exactly the advances that found no line to
    // appear in.
    const contratadas = new Set(lineas.map(({ cod }) => clave(cod)));
    return {
      ...{ per, mes, estado, ini, fin, cerrado, lineas },
      sinPartida: delPeriodo.filter(({ par }) => !contratadas.has(par)).length,
      borradores: delPeriodo.filter(avance => !aprobado(avance)).length,
    };
  },
);

const registro = (
  { id, ref, fecha, estado, doc, cant }: Avance,
  planillas: ReadonlyMap<string, number>,
): RegistroAvancePeriodo => ({
  ...{ id, ref: texto(ref), fecha: texto(fecha), estado: texto(estado), doc: texto(doc) },
  ...{ cant: numero(cant), npl: planillas.get(id) ?? 0 },
});

function lineaDe(
  valorizada: LineaValorizacion,
  cod: string,
  registros: readonly RegistroAvancePeriodo[],
  cerrado: boolean,
): LineaAvancesPeriodo {
  const { pu = null, cvig = null } = valorizada;
  const ant = numero(valorizada.cant_ant);
  // An open period adds up the records, drafts included: 30 approved and 10.5 in draft give 40.5.
  // A closed one keeps the valued quantity, whatever the records say.
  const act = cerrado ? numero(valorizada.cant_act) : sumar(registros);
  const vigente = numero(cvig);
  // With 60 before and 40.5 now the total is 100.5, and against 100 in force the balance is -0.5.
  const acum = ant === null || act === null ? null : r6(ant + act);
  const saldo = vigente === null || acum === null ? null : r6(vigente - acum);
  // Son miles: un objeto escrito de una vez se arma y se envía mucho más rápido.
  return {
    id: `l:${cod}`,
    item: texto(valorizada.item),
    cod,
    desc: texto(valorizada.desc),
    und: texto(valorizada.und),
    pu,
    cvig,
    ant,
    act,
    acum,
    saldo,
    pct: vigente && acum !== null ? acum / vigente : null,
    borr: registros.length === 0 ? 0 : sumar(registros.filter(avance => !aprobado(avance))),
    estado: estadoDe(registros),
    registros,
    est: cerrado ? "Cerrado" : observacion(acum, saldo, registros, texto(valorizada.est)),
  };
}

function estadoDe(registros: readonly RegistroAvancePeriodo[]): LineaAvancesPeriodo["estado"] {
  // This goes first because every returns true on an empty list, which would make an item without
  // records "Approved".
  if (registros.length === 0) return "";
  if (registros.every(aprobado)) return "Aprobado";
  return registros.some(aprobado) ? "Aprobado y borrador" : "Borrador";
}

function observacion(
  acum: number | null,
  saldo: number | null,
  registros: readonly RegistroAvancePeriodo[],
  est: string,
): string {
  // Only the first remark that applies is returned, with the sheet's own checks ahead of the
  // engine's text. A total of -3 is reported as negative even if a quantity is also missing.
  if (acum !== null && acum < -MARGEN) return "Revisar: el acumulado quedaría negativo";
  if (saldo !== null && saldo < -MARGEN) return "Revisar: excede la cantidad vigente";
  if (registros.some(({ cant }) => cant === null)) return "Revisar: avance sin cantidad";
  // Other engine states, such as an OK, are not remarks and leave the cell empty.
  return est.startsWith("Revisar") ? est : "";
}
