// Los análisis de precios de la oferta frente a los precios del contrato.
import { agruparPor } from "@marevia/shared/base/agrupar-por";
import { memorizar } from "@marevia/shared/base/memorizar";
import { r2, roundHalfAwayFromZero } from "@marevia/shared/base/round";
import type { Fila, NombreTabla, Opcion } from "@marevia/shared/catalogo";
import { f2 } from "@marevia/shared/texto/formato-num";
import { clave, deCodigo, type Lectura, numero, proyectoDe, texto } from "../filas";
import { type ItemControl, listaCorta, revisar, segun } from "../item-control";

export interface LineaApuOferta {
  /** Código de la partida. */
  par: string;
  insumo: string;
  desc: string;
  und: string;
  cant: number;
  precio: number;
}

type Cantidades = Pick<LineaApuOferta, "cant" | "precio">;

/** Con este «Redondeo del APU» se redondea cada parcial, y no solo su suma. */
const PARCIALES_REDONDEADOS = "Tipo S10" satisfies Opcion<"proyecto", "apu_redondeo">;
/**
 * A session without a project row counts as not rounding partials.
 */
export const redondeaParciales = (sesion: Lectura): boolean =>
  proyectoDe(sesion)?.apu_redondeo === PARCIALES_REDONDEADOS;

/**
 * The quantity goes to 4 decimals before it is multiplied, so 0.12345 enters as 0.1235. Outside
 * that mode the product keeps its full precision and rounding is left to the sum in puApu.
 */
const parcialApu = (cant: number, precio: number, redondeado: boolean): number =>
  redondeado ? r2(roundHalfAwayFromZero(cant, 4) * precio) : cant * precio;

/**
 * The total passes through r2 in both modes; redondeado only decides whether the partials were
 * rounded beforehand. An empty list gives r2 of 0.
 */
export const puApu = (lineas: readonly Cantidades[], redondeado: boolean): number =>
  r2(lineas.reduce((suma, { cant, precio }) => suma + parcialApu(cant, precio, redondeado), 0));

type Listado<T extends NombreTabla> = readonly Readonly<Fila<T>>[];

/**
 * Lines with no item code, quantity or price are left out of the sums. A quantity or price of 0 is
 * kept, because only null is dropped.
 */
const utilizables = (filas: Listado<"apu_oferta">): (LineaApuOferta & { id: string })[] =>
  filas.flatMap(({ id, cant, precio, ...fila }) => {
    const par = texto(fila.par);
    if (par === "" || cant === null || precio === null) return [];
    return {
      id,
      par,
      insumo: texto(fila.insumo),
      desc: texto(fila.desc),
      und: texto(fila.und),
      cant,
      precio,
    };
  });

interface PartidaApuOferta {
  par: string;
  desc: string;
  und: string;
  /** Cuántas tiene su análisis. */
  lineas: number;
  puApu: number;
  /** Null si la partida no está en el contrato. */
  puContrato: number | null;
  /**
   * Contract price minus APU price, so it is positive when the contract pays more than its
   * analysis adds up to. It is null whenever puContrato is null.
   */
  diferencia: number | null;
}

/** Son decenas de miles de líneas y casi ninguna edición las cambia. */
const analisis = memorizar(
  (apu: Listado<"apu_oferta">, contrato: Listado<"contrato">, proyecto: Listado<"proyecto">) => {
    // The memorized function receives three listings and no session, so the rounding mode is read
    // from the project listing. Anything else the result came to depend on would have to be passed
    // in as an argument too.
    const s10 = proyecto[0]?.apu_redondeo === PARCIALES_REDONDEADOS;
    // Lines are grouped by clave(par), so spellings that share a key form one item. The item then
    // shows the code as its first line wrote it.
    const partidas = [...agruparPor(utilizables(apu), ({ par }) => clave(par))].map(
      ([cod, lineas]): PartidaApuOferta => {
        // Only the first contract row found for the code supplies the price, description and unit.
        const contratada = deCodigo(contrato, "cod", cod)[0];
        const pu = puApu(lineas, s10);
        const puContrato = numero(contratada?.pu);
        return {
          par: lineas[0]!.par,
          desc: texto(contratada?.desc),
          und: texto(contratada?.und),
          lineas: lineas.length,
          puApu: pu,
          puContrato,
          diferencia: puContrato === null ? null : r2(puContrato - pu),
        };
      },
    );
    // Unlike partidas, this keeps one entry per stored row, including the incomplete ones, whose
    // partial is null. A caller can therefore match results to rows by id without gaps.
    const filas = apu.map(({ id, cant, precio }) => ({
      id,
      parcial: cant === null || precio === null ? null : parcialApu(cant, precio, s10),
    }));
    return { filas, partidas, s10 };
  },
);

/**
 * Callers share this single entry point, so the view and the checks below work from the same
 * analysis.
 */
export const vistaApuOferta = ({ db }: Lectura) =>
  analisis(db.listado("apu_oferta"), db.listado("contrato"), db.listado("proyecto"));

export function controlesApuOferta(sesion: Lectura): readonly ItemControl[] {
  const { partidas } = vistaApuOferta(sesion);
  // A null difference is read as 0, which keeps items without a contract price out of this list;
  // they are reported through ajenas instead. The 0.005 margin lets a gap of 0.01 count while
  // ignoring floating-point residue.
  const distintas = partidas.filter(({ diferencia }) => Math.abs(diferencia ?? 0) > 0.005);
  const ajenas = partidas.filter(({ puContrato }) => puContrato === null);
  const items: ItemControl[] = [];
  if (distintas.length > 0) {
    const n = distintas.length;
    const sujeto = segun(n, "Una partida de Contrato tiene", `${n} partidas de Contrato tienen`);
    const lista = listaCorta(distintas, p => `${p.par} (contrato ${f2(p.puContrato)}; APU ${f2(p.puApu)})`);
    items.push(
      revisar(
        `${sujeto} un precio unitario distinto de la suma de su APU de la oferta: ${lista}. El contrato se perfecciona con la oferta: importe de nuevo la oferta o corrija su APU`,
        n,
        "0",
        "Garantías",
      ),
    );
  }
  // At most one entry is added for each kind of finding, with the number of items inside it, and
  // nothing is added when there are none.
  if (ajenas.length > 0)
    items.push(
      revisar(
        `APU de la oferta de partidas que no están en Contrato: ${listaCorta(ajenas, ({ par }) => par, 5)}`,
        ajenas.length,
        "0",
        "Garantías",
      ),
    );
  return items;
}
