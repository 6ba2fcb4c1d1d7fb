// Lo que revisan y muestran otras pantallas de los presupuestos propios: observaciones, adicionales de
// versiones anteriores y gastos generales de cada presupuesto.
import { gastosGenerales } from "@marevia/engine/compute/gastos-generales";
import type { DesagregadoGg, ResultadoMotor } from "@marevia/engine/tipos";
import type { FilaObra } from "@marevia/shared/tipos";
import { fechaPe } from "../../common/plazos-habiles";
import type { ItemControl } from "../../common/tipos-vistas";
import type { ObraSesion } from "../db/sesion";
import { clave, deCodigo, numero, porId, proyectoDe, texto } from "./filas";
import { incidenciaModificaciones } from "./incidencia";
import { informar, revisar, sinGravedad } from "./item-control";
import { presupuestoPropio } from "./presupuesto-adicional-calculo";
import { listaDePrecios, recursosPactadosSinDeflactar } from "./presupuesto-adicional-precios";
import {
  esSubpPropio,
  subpresupuestosPropios,
  TIPO_SUBP_ADICIONAL,
  TIPO_SUBP_DV,
  todosSubpresupuestos,
} from "./subpresupuestos-filas";
import { resumenSubpresupuestos } from "./subpresupuestos-resumen";

/** Un adicional cuyas partidas se escribieron en Contrato con su precio, sin presupuesto propio. */
export interface AdicionalHeredado {
  doc: string;
  cd: number | null;
  total: number | null;
  partidas: number;
  texto: string;
}

/**
 * Goes by origin and document; the price itself is not looked at.
 */
const conPrecioEscrito = (fila: FilaObra): boolean => fila.origen === "Adicional" && texto(fila.doc) !== "";

/**
 * Takes the documents named in contract rows, removes those that have an additional budget of
 * their own, and looks up the figures of the rest in the incidence of modifications. A document
 * that is missing there, or annulled, does not appear. Documents are compared through clave on
 * both sides.
 */
export function adicionalesHeredados(sesion: ObraSesion, r: ResultadoMotor): AdicionalHeredado[] {
  const propios = subpresupuestosPropios(sesion).filter(fila => fila.tipo === TIPO_SUBP_ADICIONAL);
  const conPresupuesto = new Set(propios.map(fila => clave(fila.doc)));
  const contratados = sesion.db.listado("contrato").filter(conPrecioEscrito);
  const heredados = new Set(contratados.map(fila => clave(fila.doc)).filter(doc => !conPresupuesto.has(doc)));
  // Leaves before computing the incidence when there is nothing to look up.
  if (heredados.size === 0) return [];
  // A modification row counts towards a document by its doc, or by its num when doc is blank.
  const modificaciones = sesion.db.listado("modificaciones");
  return (incidenciaModificaciones(sesion, r)?.docs ?? [])
    .filter(d => d.tipo === "Adicional" && d.estado !== "Anulado" && heredados.has(clave(d.doc)))
    .map(d => {
      const doc = texto(d.doc);
      return {
        doc,
        cd: numero(d.cd),
        total: numero(d.total),
        partidas: modificaciones.filter(fila => clave(texto(fila.doc) || fila.num) === clave(doc)).length,
        texto: `${doc}: adicional heredado (migración): sus partidas tienen el PU escrito en Contrato, sin APU ni desagregado de gastos generales propio; conserva sus valores`,
      };
    });
}

/**
 * Own budgets come first, with one item per state they report; then each inherited additional,
 * with one notice and, if it applies, the warning about undeflated prices.
 */
export function controlesPresupuestosPropios(sesion: ObraSesion, r: ResultadoMotor): ItemControl[] {
  const propios = subpresupuestosPropios(sesion).flatMap(subp => {
    // The assertion relies on the code coming from the own subbudgets just listed.
    const { tipo, doc, cod, estados } = presupuestoPropio(sesion, r, subp.cod)!;
    const clase = tipo === TIPO_SUBP_DV ? "deductivo vinculado" : "adicional";
    return estados.map(estado => {
      // The state's opening word decides the severity: "Revisar..." becomes an item to review and
      // anything else a notice.
      const anotar = estado.startsWith("Revisar") ? revisar : informar;
      const frase = `Presupuesto del ${clase} ${doc} (subpresupuesto ${cod}): ${sinGravedad(estado)}`;
      return anotar(frase, doc, "OK", "Subpresupuestos");
    });
  });
  const heredados = adicionalesHeredados(sesion, r).flatMap(({ doc, texto: frase }) => [
    informar(frase, doc, "—", "Modificaciones"),
    ...sinDeflactar(sesion, doc),
  ]);
  return [...propios, ...heredados];
}

/**
 * Returns one item at most, naming all the affected resources together. It gathers the codes of
 * the document's contract rows without repeats and asks which of their agreed prices are still
 * undeflated.
 */
function sinDeflactar(sesion: ObraSesion, doc: string): ItemControl[] {
  const suyas = deCodigo(sesion.db.listado("contrato"), "doc", doc).filter(conPrecioEscrito);
  const precios = recursosPactadosSinDeflactar(sesion, new Set(suyas.map(fila => clave(fila.cod))));
  if (precios.length === 0) return [];
  const base = fechaPe(proyectoDe(sesion)?.fecha_ppto);
  return [
    revisar(
      `Presupuesto del adicional ${doc}: precios pactados con fecha posterior al presupuesto base (${base}) sin deflactar en ${listaDePrecios(precios)} (Opiniones OSCE 087-2019/DTN y 007-2024/DTN; D.S. 011-79-VC, art. 2)`,
      doc,
      "Deflactado a fecha base",
      "Contrato",
    ),
  ];
}

// ——— Gastos generales de cada presupuesto ———

export type LineaGastos = FilaObra & { tcalc: number | null; parcial: number | null; est: string };

/**
 * What one subbudget shows: its saved lines with their calculated amounts, and a summary. The
 * amounts are null when they could not be calculated, which is different from zero.
 */
export interface GastosDePresupuesto {
  cod: string;
  desc: string;
  tipo: string;
  doc: string;
  propio: boolean;
  /**
   * False for subbudgets that are not own ones. An additional counts as approved also when
   * enContrato is above zero, even if its own flag says otherwise.
   */
  aprobado: boolean;
  filas: LineaGastos[];
  resumen: {
    cd: number | null;
    plazo: number | null;
    fijos: number | null;
    variables: number | null;
    total: number | null;
    pct: number | null;
    /**
     * The engine's state or, without a calculation, "Sin costo directo" if there are lines and
     * "Sin desagregado" if there are none.
     */
    estado: string;
  };
}

/** Las líneas guardadas con lo que el motor calculó de cada una. */
export function lineasCalculadas(
  lineas: readonly FilaObra[],
  gastos: DesagregadoGg | null,
  sinCalcular = "",
): LineaGastos[] {
  // Joined by id, not by position, so the engine may return fewer lines or another order.
  const calculadas = porId(gastos?.filas ?? []);
  return lineas.map(linea => {
    // A line the engine did not return gets null amounts and the sinCalcular text as its state.
    // The defaults replace undefined, not null.
    const { tiempo = null, parcial = null, est = sinCalcular } = calculadas.get(linea.id) ?? {};
    // The calculated fields go last so that they win over a saved field of the same name.
    return { ...linea, tcalc: tiempo, parcial, est };
  });
}

/**
 * The common result of the two routes below, so gastosPorPresupuesto can treat both kinds of
 * budget alike.
 */
interface Calculo {
  cd: number | null;
  plazo: number | null;
  gastos: DesagregadoGg | null;
  aprobado: boolean;
}

function calculoExpediente(
  sesion: ObraSesion,
  r: ResultadoMotor,
  { id, cod }: FilaObra,
  lineas: readonly FilaObra[],
): Calculo {
  const proyecto = proyectoDe(sesion);
  // Missing rates count as zero, whereas a missing term stays null.
  const [ut, igv] = [proyecto?.ut ?? 0, proyecto?.igv ?? 0];
  // The assertion requires the summary to hold a row with this subbudget's id.
  const cd = resumenSubpresupuestos(sesion, r).filas.find(fila => fila.id === id)!.cd;
  const plazo = proyecto?.plazo ?? null;
  // With no lines or no positive direct cost the engine is not called and gastos stays null.
  const conGastos = lineas.length > 0 && cd > 0;
  const gastos = conGastos ? gastosGenerales(lineas, cd, ut, igv, plazo, texto(cod)) : null;
  return { cd, plazo, gastos, aprobado: false };
}

function calculoAdicional(sesion: ObraSesion, r: ResultadoMotor, cod: string): Calculo {
  const { cd, plazo, gastos, aprobado, enContrato } = presupuestoPropio(sesion, r, cod)!;
  return { cd, plazo, gastos, aprobado: aprobado || enContrato > 0 };
}

/**
 * Goes through every subbudget, picks its saved lines by code and takes the calculation from one
 * route or the other, depending on whether it is an own one.
 */
export function gastosPorPresupuesto(sesion: ObraSesion, r: ResultadoMotor): GastosDePresupuesto[] {
  const todas = sesion.db.listado("gg_desagregado");
  return todosSubpresupuestos(sesion).flatMap(subp => {
    const cod = texto(subp.cod);
    const propio = esSubpPropio(subp);
    // Subbudgets without a code cannot be matched to lines, and own linked deductives are left out
    // of this list.
    if (cod === "" || (propio && subp.tipo === TIPO_SUBP_DV)) return [];
    const lineas = deCodigo(todas, "pres", cod);
    const { cd, plazo, gastos, aprobado } = propio
      ? calculoAdicional(sesion, r, cod)
      : calculoExpediente(sesion, r, subp, lineas);
    // The text reaches lines without a result. With three lines and a direct cost of 0 in a
    // subbudget that is not own, each line says "Revisar..." and the summary "Sin costo directo".
    const sinCalcular = cd !== null && cd > 0 ? "" : "Revisar: el presupuesto aún no tiene costo directo";
    const { fijos = null, variables = null, total = null, pct = null } = gastos ?? {};
    const estado = gastos?.estado ?? (lineas.length > 0 ? "Sin costo directo" : "Sin desagregado");
    return {
      cod,
      desc: texto(subp.desc),
      tipo: texto(subp.tipo),
      doc: texto(subp.doc),
      propio,
      aprobado,
      filas: lineasCalculadas(lineas, gastos, sinCalcular),
      resumen: { cd, plazo, fijos, variables, total, pct, estado },
    };
  });
}
