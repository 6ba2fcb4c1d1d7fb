// Las vistas de la ejecución: avances, costos, cobros, cuaderno e informes.
import { reajusteDelPeriodoEnLiquidacion } from "@marevia/engine/compute/modo-cierre";
import { periodoDeFecha } from "@marevia/shared/cierres/politica";
import { notaAcumulado } from "../../servicios/contrato/programa-versiones";
import { periodoAvances } from "../../servicios/ejecucion/avances-periodo";
import { estEnsayo, partidasValidasEnsayo } from "../../servicios/ejecucion/calidad";
import { conciliacionCobros, indicadoresCosto } from "../../servicios/ejecucion/costos";
import { estadoFilasBitacora } from "../../servicios/ejecucion/cuaderno";
import { calcularFlujoCajaObra } from "../../servicios/ejecucion/flujo-caja";
import { avanceMensual, eventosRegistro } from "../../servicios/ejecucion/infobras";
import { filasPorRegistro, vistaSustento } from "../../servicios/ejecucion/sustentos";
import { titulos } from "../../servicios/presupuesto/titulos-periodo";
import { obraDelCorte } from "../al-cerrar";
import { vistaInforme } from "../informe-residente/modelo";
import { nombreCuaderno } from "../revision/presentada";
import { textoApp, textosVista } from "../textos";
import { type Contexto, cabeceraCorte, penalidadDe, type Vista } from "./comunes";
import { anexador, conDescripcion, contarAdjuntos, unir } from "./filas";
import { valorizacion } from "./valorizacion";

/**
 * These two live at module level so that their memory of finished rows lasts between requests. An
 * unchanged row that receives the same fields comes back as the same object.
 */
const conSustento = anexador<{ val: unknown; _npl: number }>();
const conEstado = anexador<{ est: string }>();

function filasAvances({ sesion, r }: Contexto) {
  // Counts by record id; an advance without supports gets 0.
  const sustentos = filasPorRegistro(sesion, "avance");
  const filas = conDescripcion(sesion, unir(sesion, "avances", r.avances));
  // Only a text val goes through textoApp. Numbers and nulls pass as they are, so figures are not
  // turned into text.
  return conSustento(filas, ({ id, val }) => ({
    val: typeof val === "string" ? textoApp(val) : val,
    _npl: sustentos.get(id) ?? 0,
  }));
}

export const VISTAS_EJECUCION = {
  // Gives one of three shapes. params.periodo takes precedence and may carry a record's detail
  // too; a record alone returns just that detail; with neither, the full list travels.
  avances: c => {
    const { sesion, r, params } = c;
    // Computed before the branches because two of them use it. Without a string in params.reg it
    // is null, and vistaSustento is not called.
    const sustento = typeof params.reg === "string" ? vistaSustento(sesion, "avance", params.reg) : null;
    // Los avances de toda la obra son decenas de miles: solo viajan a la lista que los muestra.
    if (params.periodo)
      return { periodo: periodoAvances(sesion, r), titulos: titulos(sesion, r.config.corte), sustento };
    // Leaves before the rows are joined, so whoever asks for a single record must not expect filas
    // or adjuntos.
    if (sustento) return { sustento };
    return { filas: filasAvances(c), adjuntos: contarAdjuntos(sesion, "avances") };
  },

  valorizacion,

  costos: ({ sesion, r }) => ({
    filas: conDescripcion(sesion, unir(sesion, "costos", r.costos)),
    adjuntos: contarAdjuntos(sesion, "costos"),
    indicadores: indicadoresCosto(sesion, r),
    flujoCaja: calcularFlujoCajaObra(sesion, r),
  }),

  cobros: ({ sesion, r, hoy }) => ({
    filas: unir(sesion, "cobros", r.cobros),
    conciliacion: conciliacionCobros(sesion, r, hoy),
    flujoCaja: calcularFlujoCajaObra(sesion, r),
  }),

  bitacora: ({ sesion, r }) => {
    // States come from the whole stored log in one pass, not row by row, and are then looked up by
    // id. A row without an entry is shown as "OK".
    const estados = estadoFilasBitacora(sesion.db.listado("bitacora"));
    return {
      filas: conEstado(unir(sesion, "bitacora", r.bitacora), ({ id }) => ({ est: estados.get(id) ?? "OK" })),
      adjuntos: contarAdjuntos(sesion, "bitacora"),
    };
  },

  // The engine is asked only for a non-empty string ref; otherwise cuaderno is null while refs
  // still gives the list to choose from.
  cuaderno: ({ motor, r, params, proyecto }) => ({
    cuaderno: typeof params.ref === "string" && params.ref !== "" ? motor.cuaderno(params.ref) : null,
    refs: r.listas.bitacora,
    nombreCuaderno: nombreCuaderno(proyecto),
  }),

  informe: c => {
    // This r belongs to the cutoff and is not c.r, today's result. The report text comes from the
    // first, while the penalty and the deferred adjustment below read the second.
    const { r, contractual } = obraDelCorte(c.sesion, c.motor, c.hoy);
    // This _cab replaces the general header, because construirVistaCon spreads the view after its
    // own. The penalty row is found by position: corte 3 reads calendario[2]. Without a cutoff the
    // index is -1, so penalidadDe receives undefined, and reajDif is false without consulting the
    // engine.
    return {
      _cab: cabeceraCorte(c),
      informe: textosVista(r.informe),
      notaAcumulado: notaAcumulado(contractual),
      proyecto: c.proyecto,
      pen: penalidadDe(c.r.calendario[(c.cab.corte ?? 0) - 1]),
      reajDif: c.cab.corte !== null && reajusteDelPeriodoEnLiquidacion(c.r, c.cab.corte),
    };
  },

  informe_residente: ({ sesion, motor, params, hoy }) => vistaInforme(sesion, motor, params.per, hoy),

  ensayos: ({ sesion, proyecto }) => {
    // Worked out once and shared by all the tests, instead of being rebuilt for each row.
    const { codigos, delContrato } = partidasValidasEnsayo(sesion);
    // Undefined when there is no project, and passed on like that to both the period and the state
    // of each test.
    const inicio = proyecto?.inicio;
    return {
      filas: sesion.db.listado("ensayos").map(ensayo => ({
        ...ensayo,
        per: periodoDeFecha(inicio, ensayo.fecha),
        est: estEnsayo(ensayo, inicio, codigos, delContrato),
      })),
    };
  },

  infobras: ({ sesion, motor, proyecto, hoy }) => {
    // Progress and the accumulated note use the cutoff's result and its contractual part; events,
    // components and the other tables are read from the current session.
    const { r, contractual } = obraDelCorte(sesion, motor, hoy);
    return {
      avance: avanceMensual(contractual, r, sesion),
      notaAcumulado: notaAcumulado(contractual),
      eventos: eventosRegistro(sesion),
      componentes: sesion.db.listado("inv_componentes"),
      problematica: sesion.db.listado("problematica"),
      valEstado: sesion.db.listado("val_estado"),
      datos: {
        cui: proyecto?.cui ?? null,
        infobras: proyecto?.infobras ?? null,
        latitud: proyecto?.latitud ?? null,
        longitud: proyecto?.longitud ?? null,
      },
    };
  },
} satisfies Record<string, Vista>;
