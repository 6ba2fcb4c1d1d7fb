// Las comprobaciones de todas las áreas, reunidas: lo que completa la Revisión y puede impedir un cierre.
import type { ResultadoMotor } from "@marevia/engine/tipos";
import { Memoria } from "@marevia/engine/util/memoria";
import type { ObraDb } from "../db/obra-db";
import type { ObraSesion } from "../db/sesion";
import { leerGestion } from "../gestion/servicio";
import { controlesAdelantos } from "../servicios/adelantos";
import { controlesAmpliaciones } from "../servicios/ampliaciones";
import { controlesApuOferta } from "../servicios/apu-oferta";
import { controlesCalidad } from "../servicios/calidad";
import { controlesSubpCierres } from "../servicios/cierres-subpresupuesto";
import { controlesContrato } from "../servicios/contrato-ficha";
import { controlesIndicesMetrados } from "../servicios/controles-indices-metrados";
import { controlesRecursos } from "../servicios/controles-recursos";
import { controlesRegimen } from "../servicios/controles-regimen";
import { controlesCostosCobros } from "../servicios/costos";
import { controlesCronograma } from "../servicios/cronograma-contrato";
import { controlesCuaderno } from "../servicios/cuaderno";
import { controlesCierres } from "../servicios/huellas-cierre";
import { controlesLean } from "../servicios/impacto-capitulos";
import { controlesIncidencia } from "../servicios/incidencia";
import { controlesInfobras } from "../servicios/infobras";
import type { Controlar } from "../servicios/item-control";
import { controlesLiquidacion } from "../servicios/liquidacion-contrato";
import { controlesEstadoObra } from "../servicios/panel-contractual";
import { controlesPenalidades } from "../servicios/penalidades";
import { controlesPresupuestosPropios } from "../servicios/presupuesto-adicional";
import { controlesPrograma } from "../servicios/programa-versiones";
import { controlesReajuste } from "../servicios/reajuste-controles";
import { controlesRecepcion } from "../servicios/recepcion";
import { resumenSubpresupuestos } from "../servicios/subpresupuestos";
import { listaSubpresupuestos } from "../servicios/subpresupuestos-filas";
import { controlesSupervisor } from "../servicios/supervisor";
import { controlesValorizacion } from "../servicios/valorizacion-tramite";
import type { DatosExpediente } from "./controles-115/datos";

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
export const ORDEN_CONTROLES: readonly Controlar[] = [
  recursosSiCambian,
  controlesIndicesMetrados,
  controlesApuOferta,
  controlesContrato,
  controlesIncidencia,
  controlesAmpliaciones,
  controlesPrograma,
  controlesCronograma,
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

const reunir = (sesion: ObraSesion, r: ResultadoMotor, hoy: string): DatosExpediente => ({
  subpresupuestos: listaSubpresupuestos(sesion),
  reajusteMonomios: sesion.db.listado("reajuste_monomio"),
  partidas: sesion.db.listado("partidas"),
  subp: resumenSubpresupuestos(sesion, r),
  contrato: sesion.db.listado("contrato"),
  recursos: ORDEN_CONTROLES.flatMap(controlar => controlar(sesion, r, hoy)),
});

/** Se reúne una vez por escritura, resultado y día: lo piden el panel, la revisión y el cierre. */
export const datosExpediente = (sesion: ObraSesion, r: ResultadoMotor, hoy: string): DatosExpediente =>
  memoriaDe(sesion).etapa("expediente", [sesion.db.version, r, hoy], () => reunir(sesion, r, hoy), 1);
