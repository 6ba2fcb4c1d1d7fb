// Las vistas de la obra y su presupuesto.

import { FALTA_PRECIO } from "@marevia/engine/compute/presupuesto/recursos";
import { lineasApu } from "@marevia/engine/sheets/ficha-apu";
import type { ResultadoMotor } from "@marevia/engine/tipos";
import type { Fila } from "@marevia/shared/catalogo";
import { FORMULA_CONTRATO } from "@marevia/shared/cierres/formulas";
import { plazoCalculado } from "../../servicios/contrato/ampliaciones-plazos";
import { deCodigo } from "../../servicios/filas";
import { vistaCatalogoIu } from "../../servicios/indices/catalogo-iu";
import { listaCorta } from "../../servicios/item-control";
import { vistaMetrados } from "../../servicios/metrados/metrados";
import { vistaCotizaciones } from "../../servicios/presupuesto/cotizaciones";
import { vistaEquiposHm } from "../../servicios/presupuesto/equipos-hm";
import { vistaGastos } from "../../servicios/presupuesto/gastos-generales";
import { hojaResumen, leerFirmasPresupuesto } from "../../servicios/presupuesto/hoja-resumen";
import { vistaManoObra } from "../../servicios/presupuesto/mano-obra";
import { enOrdenDePartidas } from "../../servicios/presupuesto/orden-impreso";
import {
  calculoPropios,
  fichaPropia,
  polinomicasPropias,
} from "../../servicios/presupuesto/presupuesto-adicional";
import {
  insumosPorSubp,
  redondeoInsumos,
  vistaSubpresupuestos,
} from "../../servicios/presupuesto/subpresupuestos";
import {
  listaSubpresupuestos,
  todosSubpresupuestos,
} from "../../servicios/presupuesto/subpresupuestos-filas";
import { resumenSubpresupuestos } from "../../servicios/presupuesto/subpresupuestos-resumen";
import { textosVista } from "../textos";
import { type Contexto, ultimoCerrado, type Vista } from "./comunes";
import { anexador, contarAdjuntos, type FilaVista, unir, unirDePartida } from "./filas";
import { panel } from "./panel";

type ConTabla = "partidas" | "apu" | "metrados";

/**
 * Las filas de la tabla con lo calculado, también lo de los presupuestos propios de los adicionales. Con `par`,
 * solo las de esa partida.
 */
function unirConPropios<N extends ConTabla>(
  { sesion, r }: Contexto,
  tabla: N,
  par: string | null = null,
): readonly FilaVista<N, ResultadoMotor[N][number]>[] {
  // These rows are computed apart from the engine result and go after the expediente's own, so the
  // join below sees both as one table.
  const propias: readonly ResultadoMotor[N][number][] = calculoPropios(sesion, r)[tabla];
  // Only `apu` has a shortcut by partida, through `lineasApu`; `partidas` and `metrados` start
  // from the whole table and are narrowed by `unirDePartida`.
  const delExpediente = tabla === "apu" && par !== null ? lineasApu(r, par) : r[tabla];
  // With no rows to add, the array already at hand goes on as it is, which spares copying a long
  // table.
  const calculadas = propias.length > 0 ? [...delExpediente, ...propias] : delExpediente;
  return par === null ? unir(sesion, tabla, calculadas) : unirDePartida(sesion, tabla, calculadas, par);
}

/** Los que se pueden elegir: sin código no hay qué filtrar. */
const codigoYNombre = (filas: readonly Pick<Fila<"subpresupuestos">, "cod" | "desc">[]) =>
  filas.flatMap(({ cod, desc }) => (cod ? { cod, desc } : []));
/**
 * An empty string, a missing parameter and a value of another type all become null, so the views
 * have one "nothing chosen" value to test.
 */
const textoLleno = (v: unknown): string | null => (typeof v === "string" && v !== "" ? v : null);
const conFilas = ({ sesion }: Contexto, tabla: string): boolean => sesion.db.listado(tabla).length > 0;

const conPartida = anexador<Pick<Fila<"partidas">, "tipo" | "subp">>();

/**
 * A null `mono` means that a row names the index but gives it no monomial.
 */
type Asignacion = { id: string; mono: number | null };

/** El monomio de cada índice, por fórmula; vale la primera fila que lo asigna. */
function asignacionesPorFormula({ sesion }: Contexto): Record<string, Record<string, Asignacion>> {
  // The maps have no prototype: on a plain object an index code equal to an inherited name, such
  // as "constructor", would look already assigned and `??=` would skip it.
  const porFormula: Record<string, Record<string, Asignacion>> = Object.create(null);
  for (const { id, iu, mono, formula } of sesion.db.listado("polinomica")) {
    if (!iu) continue;
    // A row without a formula goes under FORMULA_CONTRATO. The inner map is created at the first
    // row of each formula, so a formula without usable rows has no key.
    const suyas = (porFormula[formula || FORMULA_CONTRATO] ??= Object.create(null) as Record<
      string,
      Asignacion
    >);
    // If index 21 comes first with monomial 1 and later with 4 under the same formula, 1 stays. A
    // first row with a null monomial also keeps its place, because what `??=` looks at is the
    // object and not its `mono`.
    suyas[iu] ??= { id, mono };
  }
  return porFormula;
}

/**
 * Each key is the name of a view and each value builds its data from the context. With
 * `satisfies`, the entries are checked against `Vista` and still keep their own precise return
 * types.
 */
export const VISTAS_PRESUPUESTO = {
  panel,

  proyecto: c => {
    const { sesion, r, hoy, proyecto } = c;
    // The start is locked as soon as there is a last closed period. The computed term is worked
    // out only when extensions are recorded; otherwise it is null.
    const datos = {
      config: r.config,
      inicioBloqueado: ultimoCerrado(sesion) !== null,
      conContrato: conFilas(c, "contrato"),
      plazoCalculado: conFilas(c, "ampliaciones") ? plazoCalculado(sesion, hoy) : null,
    };
    // The project row is added after `textosVista` and not passed through it, so what the user
    // typed reaches the screen unchanged.
    return { ...textosVista(datos), proyecto };
  },

  recursos: ({ sesion, r }) => ({
    filas: unir(sesion, "recursos", r.recursos),
    adjuntos: contarAdjuntos(sesion, "recursos"),
  }),

  partidas: c => ({
    filas: unirConPropios(c, "partidas"),
    presupuesto: c.r.presupuesto.estimado,
    subpresupuestos: codigoYNombre(todosSubpresupuestos(c.sesion)),
  }),

  // An empty `par` and a missing one are different requests: the first returns no lines, while
  // with neither `par` nor `id` the code becomes null and the lines of the whole obra come back
  // with a null `partida`.
  apu: c => {
    // Sin partida elegida no hay líneas que mostrar; las de toda la obra son decenas de miles.
    if (c.params.par === "") return { filas: [], par: null, partida: null };
    // Por su fila, sigue siendo el de la misma partida aunque tome otro código.
    const id = textoLleno(c.params.id);
    const par = textoLleno(id ? c.sesion.db.obtener("partidas", id)?.cod : c.params.par);
    const filas = unirConPropios(c, "apu", par);
    if (par === null) return { filas, par, partida: null };
    // `String` lets a line with a null or missing state go through the comparison without
    // throwing. The match is by prefix, so text after the FALTA_PRECIO mark does not matter.
    const sinPrecio = filas.find(({ est }) => String(est).startsWith(FALTA_PRECIO));
    return {
      filas,
      /** El primer recurso de la partida que no tiene precio. */
      recursoSinPrecio: deCodigo(c.sesion.db.listado("recursos"), "cod", sinPrecio?.rec)[0]?.id,
      par,
      partida:
        unirConPropios(c, "partidas").find(p => p.tipo === "Partida" && (id ? p.id === id : p.cod === par)) ??
        null,
    };
  },

  // The adicionales' own budgets are asked first and the engine's card is used only when they have
  // none for that code. Without a code there is no card, but the list of partidas still comes,
  // with the own codes at its end.
  ficha: ({ sesion, motor, r, params }) => {
    const cod = textoLleno(params.cod);
    const { partidas } = r.listas;
    const propias = calculoPropios(sesion, r).codigos;
    return {
      ficha: cod ? (fichaPropia(sesion, r, cod) ?? motor.ficha(cod)) : null,
      partidas: propias.length > 0 ? [...partidas, ...propias] : partidas,
    };
  },

  metrados: c => {
    const { sesion, motor, params } = c;
    // Las de cada planilla van en ella.
    if (params.planilla) return { filas: [], ...vistaMetrados(sesion, motor, params) };
    // Without `planilla`, an empty or missing `par` becomes null and brings the metrados of every
    // partida.
    return { filas: unirConPropios(c, "metrados", textoLleno(params.par)) };
  },

  presupuesto: ({ sesion, r, proyecto }) => {
    // Indexed by id once, so that the detail below does not search the whole table for each of its
    // lines.
    const partidas = new Map(sesion.db.listado("partidas").map(partida => [partida.id, partida]));
    // The lines take the printing order first and then receive `tipo` and `subp`. A line whose id
    // is not in the table gets null in both.
    const detalle = conPartida(enOrdenDePartidas(sesion, r.presupuesto.detalle), ({ id }) => {
      const { tipo = null, subp = null } = partidas.get(id) ?? {};
      return { tipo, subp };
    });
    return {
      presupuesto: { ...r.presupuesto, detalle },
      config: r.config,
      proyecto,
      hoja: hojaResumen(sesion, r),
      firmas: leerFirmasPresupuesto(proyecto?.ppto_firmas),
      conceptos: sesion.db.listado("ppto_conceptos"),
      subp: resumenSubpresupuestos(sesion, r),
    };
  },

  insumos: ({ sesion, r, params }) => {
    // One value decides both the rows and their rounding, so the two speak of the same scope: null
    // is the whole obra. It also goes back to the screen as the filter in use.
    const subp = textoLleno(params.subp);
    return {
      filas: subp === null ? r.insumos : insumosPorSubp(sesion, r, subp),
      redondeo: redondeoInsumos(sesion, r, subp),
      subp,
      subpresupuestos: codigoYNombre(listaSubpresupuestos(sesion)),
    };
  },

  polinomica: c => {
    const { sesion, r } = c;
    const asignacionesPor = asignacionesPorFormula(c);
    // `asignaciones` repeats the F1 part of `asignacionesPor`, or an empty object when F1 has no
    // rows. An insumo counts as lacking its index only if it has a cost; one at zero is not
    // listed. A single coefficient above zero is enough for `reajusteConFormula`, and a null one
    // counts as zero.
    return {
      polinomica: r.polinomica,
      polinomicas: r.polinomicas ?? null,
      adicionales: polinomicasPropias(sesion, r),
      subtotal: r.presupuesto.estimado.sub,
      recursosSinIu: listaCorta(
        r.insumos.filter(({ iu, costo }) => !iu && costo),
        ({ cod, desc }) => `${cod} ${desc}`,
      ),
      asignaciones: asignacionesPor.F1 ?? {},
      asignacionesPor,
      monoCfg: sesion.db.listado("polinomica_mono"),
      reajusteConFormula: sesion.db.listado("reajuste_monomio").some(({ coef }) => (coef ?? 0) > 0),
      contrato: conFilas(c, "contrato"),
    };
  },

  iu: ({ sesion }) => ({ filas: unir(sesion, "iu", vistaCatalogoIu(sesion)) }),
  gastos: ({ sesion, r }) => vistaGastos(sesion, r),
  subpresupuestos: ({ sesion, r, proyecto }) => ({ ...vistaSubpresupuestos(sesion, r), proyecto }),
  mano_obra: ({ sesion, r }) => vistaManoObra(sesion, r),
  equipos_hm: ({ sesion, r }) => vistaEquiposHm(sesion, r),
  cotizaciones: ({ sesion, r }) => vistaCotizaciones(sesion, r),
} satisfies Record<string, Vista>;
