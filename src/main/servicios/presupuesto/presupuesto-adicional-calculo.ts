// El presupuesto propio de un adicional o de un deductivo vinculado, calculado aparte del expediente.
import type { ResultadoMotor } from "@marevia/engine/tipos";
import { centimos } from "@marevia/shared/base/centimos";
import type { FilaObra } from "@marevia/shared/base/tipos";
import { claveRegimen } from "@marevia/shared/norma/regimen";
import { incidenciaModificaciones } from "../contrato/incidencia";
import { clave, deCodigo, type Lectura, numero, porId, proyectoDe, texto } from "../filas";
import { correrPropio, tasasContrato } from "./presupuesto-adicional-entrada";
import {
  esDelAdicional,
  estadoGeneral,
  estadosAdicional,
  estadosDocumento,
  type Revisado,
  soloPartidas,
} from "./presupuesto-adicional-estados";
import { type PartidaPropia, PROPIO_VACIO, type PresupuestoPropio } from "./presupuesto-adicional-tipos";
import { subpresupuestosPropios, TIPO_SUBP_DV } from "./subpresupuestos-filas";

/** Lo piden varias vistas tras cada cambio. */
const calculados = new WeakMap<
  Lectura,
  { version: number | undefined; porCodigo: Map<string, PresupuestoPropio> }
>();

/**
 * Returns the budget of one subpresupuesto, or null if its code is not among the session's own
 * ones. Results are kept per session and code, but r is not part of the key: within one version of
 * the data, the first result calculated is the one every later call gets.
 */
export function presupuestoPropio(
  sesion: Lectura,
  r: ResultadoMotor,
  cod: unknown,
): PresupuestoPropio | null {
  const { version } = sesion.db;
  let hechos = calculados.get(sesion);
  // A new version discards the codes of this session together, since a change in any table may
  // alter any budget. The engine run itself can still be reused, because correrPropio compares the
  // rows it depends on.
  if (!hechos || hechos.version !== version)
    calculados.set(sesion, (hechos = { version, porCodigo: new Map() }));
  const buscado = clave(cod);
  const hecho = hechos.porCodigo.get(buscado);
  if (hecho) return hecho;
  const subp = subpresupuestosPropios(sesion).find(fila => clave(fila.cod) === buscado);
  // A missing code is not remembered, so it is looked up again on each call.
  if (!subp) return null;
  const propio = calcularPropio(sesion, r, subp);
  hechos.porCodigo.set(buscado, propio);
  return propio;
}

function calcularPropio(sesion: Lectura, r: ResultadoMotor, subp: FilaObra): PresupuestoPropio {
  const { db } = sesion;
  const { cod, doc } = subp;
  const tasas = tasasContrato(sesion, r);
  const reg = deCodigo(db.listado("modif_docs"), "cod", doc)[0] ?? null;
  // Common base for both kinds of budget. Whatever a branch does not fill in keeps its value from
  // PROPIO_VACIO.
  const empezado: PresupuestoPropio = {
    ...PROPIO_VACIO,
    id: subp.id,
    cod: texto(cod),
    desc: texto(subp.desc),
    tipo: texto(subp.tipo),
    doc: texto(doc),
    formula: texto(subp.formula),
    reg,
    regimen: texto(proyectoDe(sesion)?.regimen),
    utPct: tasas.ut,
    igvPct: tasas.igv,
    plazo: numero(reg?.plazo_dias),
    formulaRegistrada: deCodigo(db.listado("reajuste_monomio"), "formula", doc).toSorted(
      (a, b) => Number(a.num) - Number(b.num),
    ),
  };
  // Leaves before the engine is run: a deductivo takes its figures from the contract's
  // modifications.
  if (empezado.tipo === TIPO_SUBP_DV) return conDeductivo(sesion, r, empezado);

  const privado = claveRegimen(empezado.regimen) === "Privado";
  const ggPropio = numero(subp.gg_pct);
  // The fallback applies only to null, so a percentage of 0 counts as written and does not bring
  // in the contract's.
  const gg = ggPropio ?? tasas.gg;
  // The subpresupuesto's own utility is used only under the private regime; elsewhere the
  // contract's rate applies, and deUtilidad reports the difference.
  const ut = (privado ? numero(subp.ut_pct) : null) ?? tasas.ut;
  const lineasGg = deCodigo(db.listado("gg_desagregado"), "pres", cod);
  // The last argument tells the engine where general expenses come from: with lines registered it
  // uses the breakdown and gets no percentage; without them it gets gg.
  const { input, r: calculo } = correrPropio(sesion, subp, { gg, ut }, empezado.plazo, lineasGg.length > 0);
  const { estimado } = calculo.presupuesto;
  const gastos = (lineasGg.length > 0 && calculo.gastosGenerales) || null;
  const contratada = (par: string) => deCodigo<FilaObra>(db.listado("contrato"), "cod", par)[0];
  const partidas = partidasPropias(deCodigo(db.listado("partidas"), "subp", cod), calculo, contratada);
  const n = soloPartidas(partidas).length;
  const enContrato = soloPartidas(partidas).filter(p =>
    esDelAdicional(contratada(p.cod), empezado.doc),
  ).length;
  // Looks at ggPropio and not at gg, which by now may hold the contract's rate. The label decides
  // which message deGastos gives.
  const sinGastos = ggPropio === null ? "Contrato" : "Porcentaje";
  const propio: PresupuestoPropio = {
    ...empezado,
    partidas,
    n,
    cd: numero(estimado.cd),
    gg: numero(estimado.gg),
    ut: numero(estimado.ut),
    sub: numero(estimado.sub),
    igv: numero(estimado.igv),
    tot: numero(estimado.tot),
    ggFijos: gastos?.fijos ?? null,
    ggVariables: gastos?.variables ?? null,
    ggPct: gastos ? gastos.pct : gg,
    ggFuente: gastos ? "Desagregado" : sinGastos,
    utPct: ut,
    gastos,
    lineasGg,
    enContrato,
    aprobado: enContrato > 0 && enContrato === n,
    r: calculo,
    input,
  };
  // The observations come last because they read the finished budget, including n, enContrato and
  // aprobado.
  return conEstados(propio, estadosAdicional({ sesion, propio, subp, utContrato: tasas.ut, contratada }));
}

const conEstados = (propio: PresupuestoPropio, estados: readonly string[]): PresupuestoPropio => ({
  ...propio,
  estados,
  est: estadoGeneral(estados),
});

/**
 * Joins each stored row with its engine result by id. A row the engine did not return keeps null
 * figures and an empty est, which dePartidas does not report.
 */
function partidasPropias(
  filas: readonly FilaObra[],
  calculo: ResultadoMotor,
  contratada: Revisado["contratada"],
): PartidaPropia[] {
  const calculadas = porId(calculo.partidas);
  const detalle = porId(calculo.presupuesto.detalle);
  return filas.map(fila => {
    const calc = calculadas.get(fila.id);
    const tipo = texto(fila.tipo);
    const cod = texto(fila.cod);
    const [met, rend] = [numero(calc?.met), numero(fila.rend)];
    // Days need a positive quantity and a positive yield, which also avoids dividing by zero. In
    // the rounding up below, 10 / 4 gives 3 days, while the 1e-9 keeps a quotient such as
    // 3.0000000000000004 at 3 instead of 4.
    const conDias = tipo === "Partida" && met !== null && met > 0 && rend !== null && rend > 0;
    const delContrato = contratada(cod);
    return {
      id: fila.id,
      item: texto(fila.item),
      tipo,
      cod,
      desc: texto(fila.desc),
      und: texto(fila.und),
      met,
      pu: numero(calc?.pu),
      parc: numero(calc?.parc) ?? numero(detalle.get(fila.id)?.parc),
      est: calc?.est ?? "",
      rend,
      dias: conDias ? Math.ceil(met / rend - 1e-9) : null,
      tipoPrecio: texto(delContrato?.tipo_precio),
      acta: texto(delContrato?.acta),
    };
  });
}

/** Un deductivo no tiene partidas nuevas: sus cifras son las que sus modificaciones quitan del contrato. */
function conDeductivo(sesion: Lectura, r: ResultadoMotor, empezado: PresupuestoPropio): PresupuestoPropio {
  const { cod, doc } = empezado;
  const asignadas = deCodigo(sesion.db.listado("partidas"), "subp", cod);
  const propio = { ...empezado, n: asignadas.filter(({ tipo }) => tipo === "Partida").length };
  const estados = estadosDocumento(propio);
  // Any partida assigned here is reported but adds nothing to the amounts, which come from the
  // modifications.
  if (propio.n > 0)
    estados.push(
      `Revisar: un deductivo vinculado no lleva partidas nuevas: registre en Modificaciones las partidas del contrato que se deducen (a precios del contrato) con el documento ${doc}`,
    );
  const deduce = incidenciaModificaciones(sesion, r).docs.find(d => clave(d.doc) === clave(doc));
  if (!deduce) {
    estados.push(
      `Aviso: registre en Modificaciones las partidas que deduce el ${doc} (tipo Deductivo vinculado)`,
    );
    return conEstados(propio, estados);
  }
  const { cd, gg, ut, igv, total, est } = deduce;
  // The subtotal is cd + gg + ut passed through centimos. With cd 1000 and gg 100, ggPct is 0.1;
  // with cd 0 it is null, avoiding a division by zero. The document's own observations follow
  // those already gathered.
  return conEstados(
    {
      ...propio,
      cd,
      gg,
      ut,
      igv,
      tot: total,
      sub: centimos(cd + gg + ut),
      ggPct: cd === 0 ? null : gg / cd,
      aprobado: deduce.estado === "Aprobado",
    },
    [...estados, ...est],
  );
}
