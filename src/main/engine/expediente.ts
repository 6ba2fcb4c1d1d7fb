// Las comprobaciones de todas las áreas, reunidas: lo que completa la Revisión y puede impedir un cierre.
import type { ResultadoMotor } from "@marevia/engine/tipos";
import type { NombreTabla } from "../../common/schema/index";
import type { ItemControl } from "../../common/tipos-vistas";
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

type Controlar = (sesion: ObraSesion, r: ResultadoMotor, hoy: string) => readonly ItemControl[];

interface Familia {
  readonly controlar: Controlar;
  /** Todo lo que lee. Mientras no cambie, sus hallazgos se conservan; sin declararlo, corre siempre. */
  readonly lee?: {
    readonly tablas: readonly NombreTabla[];
    readonly partes: readonly (keyof ResultadoMotor)[];
  };
}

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
export const ORDEN_CONTROLES: readonly Familia[] = [
  {
    controlar: controlesRecursos,
    lee: {
      tablas: ["proyecto", "recursos", "mo_categorias", "mo_componentes", "apu", "partidas", "cotizaciones"],
      partes: ["partidas", "insumos"],
    },
  },
  { controlar: controlesIndicesMetrados },
  { controlar: controlesApuOferta },
  { controlar: controlesContrato },
  { controlar: controlesIncidencia },
  { controlar: controlesAmpliaciones },
  { controlar: controlesPrograma },
  { controlar: controlesCronograma },
  { controlar: controlesValorizacion },
  { controlar: controlesAdelantos },
  { controlar: controlesPenalidades },
  { controlar: controlesReajuste },
  { controlar: controlesCierres },
  { controlar: controlesCuaderno },
  { controlar: controlesSupervisor },
  { controlar: controlesCostosCobros },
  { controlar: controlesCalidad },
  { controlar: controlesInfobras },
  { controlar: controlesRecepcion },
  { controlar: controlesLiquidacion },
  { controlar: controlesEstadoObra },
  { controlar: controlesDeGestion },
  { controlar: controlesRegimen },
  { controlar: controlesPresupuestosPropios },
  { controlar: controlesSubpCierres },
];

interface Hallazgos {
  leido: readonly unknown[];
  items: readonly ItemControl[];
}
const hallazgos = new WeakMap<ObraDb, Map<Familia, Hallazgos>>();

function controlar(familia: Familia, sesion: ObraSesion, r: ResultadoMotor, hoy: string) {
  const { lee } = familia;
  if (!lee) return familia.controlar(sesion, r, hoy);
  const { db } = sesion;
  let suyos = hallazgos.get(db);
  if (!suyos) hallazgos.set(db, (suyos = new Map()));
  const leido = [hoy, ...lee.tablas.map(tabla => db.listado(tabla)), ...lee.partes.map(parte => r[parte])];
  const previos = suyos.get(familia);
  if (previos?.leido.every((dato, i) => dato === leido[i])) return previos.items;
  const items = familia.controlar(sesion, r, hoy);
  suyos.set(familia, { leido, items });
  return items;
}

const reunir = (sesion: ObraSesion, r: ResultadoMotor, hoy: string) => ({
  subpresupuestos: listaSubpresupuestos(sesion),
  reajusteMonomios: sesion.db.listado("reajuste_monomio"),
  partidas: sesion.db.listado("partidas"),
  subp: resumenSubpresupuestos(sesion, r),
  contrato: sesion.db.listado("contrato"),
  recursos: ORDEN_CONTROLES.flatMap(familia => controlar(familia, sesion, r, hoy)),
});
type DatosExpediente = ReturnType<typeof reunir>;

interface Reunido {
  version: number;
  r: ResultadoMotor;
  hoy: string;
  datos: DatosExpediente;
}
const reunidos = new WeakMap<ObraSesion, Reunido>();

/** Se reúne una vez por escritura, resultado y día: lo piden el panel, la revisión y el cierre. */
export function datosExpediente(sesion: ObraSesion, r: ResultadoMotor, hoy: string): DatosExpediente {
  const { version } = sesion.db;
  const previo = reunidos.get(sesion);
  if (previo?.version === version && previo.r === r && previo.hoy === hoy) return previo.datos;
  const datos = reunir(sesion, r, hoy);
  reunidos.set(sesion, { version, r, hoy, datos });
  return datos;
}
