// Las comprobaciones de todas las áreas, reunidas: lo que completa la Revisión y puede impedir un cierre.
import type { ResultadoMotor } from "@marevia/engine/tipos";
import { Memoria } from "@marevia/engine/util/memoria";
import type { ObraDb } from "../db/filas/obra-db";
import type { ObraSesion } from "../db/sesion";
import { controlesSubpCierres } from "../servicios/cierre/cierres-subpresupuesto-controles";
import { controlesCierres } from "../servicios/cierre/huellas-cierre";
import { liquidada } from "../servicios/cierre/liquidacion-contrato";
import { controlesLiquidacion } from "../servicios/cierre/liquidacion-controles";
import { controlesRecepcion } from "../servicios/cierre/recepcion-controles";
import { controlesAdelantos } from "../servicios/contrato/adelantos-controles";
import { controlesAmpliaciones } from "../servicios/contrato/ampliaciones";
import { controlesApuOferta } from "../servicios/contrato/apu-oferta";
import { controlesContrato } from "../servicios/contrato/contrato-ficha";
import { controlesRegimen } from "../servicios/contrato/controles-regimen";
import { controlesCronograma } from "../servicios/contrato/cronograma-contrato";
import { controlesIncidencia } from "../servicios/contrato/incidencia-controles";
import { controlesEstadoObra } from "../servicios/contrato/panel-contractual";
import { controlesPenalidades } from "../servicios/contrato/penalidades-controles";
import { controlesPrograma } from "../servicios/contrato/programa-controles";
import { controlesBorradores } from "../servicios/ejecucion/avances-borrador";
import { controlesCalidad } from "../servicios/ejecucion/calidad";
import { controlesCostosCobros } from "../servicios/ejecucion/costos";
import { controlesCuaderno } from "../servicios/ejecucion/cuaderno";
import { controlesInfobras } from "../servicios/ejecucion/infobras";
import { controlesLean } from "../servicios/ejecucion/lean-contraste";
import { controlesSupervisor } from "../servicios/ejecucion/supervisor";
import { controlesValorizacion } from "../servicios/ejecucion/valorizacion-tramite";
import { leerGestion } from "../servicios/gestion/servicio";
import { controlesReajuste } from "../servicios/indices/reajuste-controles";
import type { Controlar } from "../servicios/item-control";
import { controlesIndicesMetrados } from "../servicios/presupuesto/controles-indices-metrados";
import { controlesRecursos } from "../servicios/presupuesto/controles-recursos";
import { gastosDeSubpresupuestos } from "../servicios/presupuesto/gastos-generales-presupuestos";
import { controlesPresupuestosPropios } from "../servicios/presupuesto/presupuesto-adicional-controles";
import { listaSubpresupuestos } from "../servicios/presupuesto/subpresupuestos-filas";
import { resumenSubpresupuestos } from "../servicios/presupuesto/subpresupuestos-resumen";
import type { DatosExpediente } from "./revision/expediente/datos";

const memorias = new WeakMap<ObraDb, Memoria>();
function memoriaDe({ db }: ObraSesion): Memoria {
  const memoria = memorias.get(db) ?? new Memoria();
  memorias.set(db, memoria);
  return memoria;
}

/** Todo lo que lee `controlesRecursos`. Es la más lenta: mientras nada de esto cambie, vale lo que halló. */
export const LEE_RECURSOS = {
  tablas: ["proyecto", "recursos", "mo_categorias", "mo_componentes", "apu", "partidas", "cotizaciones"],
  partes: ["partidas", "insumos"],
} as const;
const recursosSiCambian: Controlar = (sesion, r) => {
  const tablas = LEE_RECURSOS.tablas.map(tabla => sesion.db.listado(tabla));
  const partes = LEE_RECURSOS.partes.map(parte => r[parte]);
  return memoriaDe(sesion).etapa("recursos", [...tablas, ...partes], () => controlesRecursos(sesion, r), 1);
};

/** Una gestión que no se puede leer se avisa en su pantalla: aquí solo deja sin sus comprobaciones. */
const controlesDeGestion: Controlar = sesion => {
  let documento: ReturnType<typeof leerGestion>;
  try {
    documento = leerGestion(sesion);
  } catch {
    return [];
  }
  return controlesLean(sesion, documento);
};

/** En el orden en que se leen en la Revisión. */
const ORDEN_CONTROLES: readonly Controlar[] = [
  recursosSiCambian,
  controlesIndicesMetrados,
  controlesApuOferta,
  controlesContrato,
  controlesIncidencia,
  controlesAmpliaciones,
  controlesPrograma,
  controlesCronograma,
  controlesBorradores,
  controlesValorizacion,
  controlesAdelantos,
  controlesPenalidades,
  controlesReajuste,
  controlesCierres,
  controlesCuaderno,
  controlesSupervisor,
  controlesCostosCobros,
  controlesCalidad,
  controlesInfobras,
  controlesRecepcion,
  controlesLiquidacion,
  controlesEstadoObra,
  controlesDeGestion,
  controlesRegimen,
  controlesPresupuestosPropios,
  controlesSubpCierres,
];

function reunir(sesion: ObraSesion, r: ResultadoMotor, hoy: string): DatosExpediente {
  const subp = resumenSubpresupuestos(sesion, r);
  return {
    subpresupuestos: listaSubpresupuestos(sesion),
    reajusteMonomios: sesion.db.listado("reajuste_monomio"),
    partidas: sesion.db.listado("partidas"),
    subp,
    gastosSubp: subp.pieMotor ? gastosDeSubpresupuestos(sesion, r) : [],
    contrato: sesion.db.listado("contrato"),
    liquidada: liquidada(sesion),
    recursos: ORDEN_CONTROLES.flatMap(controlar => controlar(sesion, r, hoy)),
  };
}

/** Se reúne una vez por escritura, resultado y día: lo piden el panel, la revisión y el cierre. */
export const datosExpediente = (sesion: ObraSesion, r: ResultadoMotor, hoy: string): DatosExpediente =>
  memoriaDe(sesion).etapa("expediente", [sesion.db.version, r, hoy], () => reunir(sesion, r, hoy), 1);
