// Las vistas del control de cada mes, sus cierres y la liquidación.
import { modoDelPeriodo, modoValorizacion } from "@marevia/engine/compute/modo-cierre";
import { rechazoDeReapertura } from "@marevia/shared/cierres/reapertura";
import { estadoDeLiquidacion } from "@marevia/shared/norma/estado-tramite";
import { fechaPe } from "@marevia/shared/norma/plazos-habiles";
import { lectorDe } from "../../db/edicion/permisos";
import { filasContratoSubp, subpDeDetalle } from "../../servicios/cierre/cierres-subpresupuesto";
import { inventarioValorizado, resolucionDe } from "../../servicios/cierre/constatacion";
import { controlesConstatacion } from "../../servicios/cierre/constatacion-controles";
import { cuentaMancomunada } from "../../servicios/cierre/cuenta-mancomunada";
import { comparativoLiquidacion } from "../../servicios/cierre/liquidacion-comparativo";
import { tramiteLiquidacion } from "../../servicios/cierre/liquidacion-contrato";
import { cuadroF01, liquidacionSaldada } from "../../servicios/cierre/liquidacion-f01";
import { f01Subpresupuestos } from "../../servicios/cierre/liquidacion-subp";
import type { ClaveF01, F01Subpresupuesto } from "../../servicios/cierre/liquidacion-tipos";
import { metradoFinal } from "../../servicios/cierre/metrado-final";
import { estadoRecepcion } from "../../servicios/cierre/recepcion";
import { fechaRecepcion } from "../../servicios/contrato/garantias-fiel";
import { avisosDelPrograma } from "../../servicios/contrato/programa-en-uso";
import { avisosDelCierre } from "../../servicios/ejecucion/avances-borrador";
import { alineadas } from "../../servicios/filas";
import { lineasReajustePropio } from "../../servicios/indices/reajuste-formulas";
import {
  anotaciones,
  fechasRegistro,
  filasRegistro,
  sinNombresInternos,
  TIPOS_REGISTRO,
} from "../../servicios/registro";
import { cierrePresentado } from "../cierre-presentacion";
import { liquidacionPresentada } from "../revision/presentada";
import { textoApp, textosVista } from "../textos";
import {
  type Contexto,
  cabeceraCorte,
  estadoCierre,
  penalidadDe,
  revisionDe,
  ultimoCerrado,
  type Vista,
} from "./comunes";
import { anexador, unir } from "./filas";

/**
 * Tables scanned for flagged rows. The order here is the order in which their rows reach the
 * screen, since the results are joined table by table.
 */
const TABLAS_REVISADAS = [
  "recursos",
  "partidas",
  "apu",
  "metrados",
  "contrato",
  "modificaciones",
  "avances",
  "programa",
  "costos",
  "cobros",
] as const;

/**
 * The least that the scan needs from a computed row, so tables with different columns can go
 * through the same loop.
 */
type Observable = { readonly id: string; readonly est?: string; readonly val?: string };

/** Las filas que el motor observa, con lo que hace falta para encontrarlas. */
function filasPorRevisar({ sesion, r }: Contexto) {
  return TABLAS_REVISADAS.flatMap(tabla => {
    // The rows of modificaciones sit one level deeper in the engine result than those of the other
    // tables.
    const calculadas: readonly Observable[] = tabla === "modificaciones" ? r.modificaciones.filas : r[tabla];
    // Pairs stored rows with computed ones; the result is called with the position in calculadas,
    // so that list must not be filtered before the lookup.
    const guardadas = alineadas(sesion.db.listado<string>(tabla), calculadas);
    return calculadas.flatMap(({ id, est, val }, i) => {
      // When est is present it decides, and val is read only in its absence. Texts that begin with
      // neither "Revisar" nor "#" drop the row, because flatMap adds nothing for an empty array.
      const mensaje = est ?? val ?? "";
      if (!mensaje.startsWith("Revisar") && !mensaje.startsWith("#")) return [];
      const fila = guardadas(i);
      return {
        tabla,
        id,
        referencia: fila?.ref || fila?.cod || fila?.num || fila?.par || "",
        par: fila?.par ?? null,
        campo: est === undefined ? "Validación" : "Estado",
        mensaje: textoApp(mensaje),
      };
    });
  });
}

const AJUSTES = ["aav", "dav", "dr", "drAj"] as const;

/**
 * Assembles the closing screen for the period that the closing state names. If that period is not
 * a number, fila stays undefined and the fields taken from it fall back to null, an empty object
 * or today's date.
 */
function cierre(c: Contexto) {
  const { sesion, r, hoy } = c;
  const revision = revisionDe(c);
  // Starts from cierrePresentado instead of the engine's own closing. Taking detalle out here
  // keeps it away from textosVista, so it is sent with its texts untouched.
  const { detalle, ...estado } = estadoCierre(c, revision, cierrePresentado(sesion, r));
  const { periodo } = estado;
  const ultimo = ultimoCerrado(sesion);
  // Periods count from 1 and the array from 0, so period 3 is calendario[2]. This holds while the
  // calendar is in order and without gaps.
  const fila = typeof periodo === "number" ? r.calendario[periodo - 1] : undefined;
  // Keeps numeric adjustments other than zero: aav 0, dav 150 and dr null leave just { dav: 150 }.
  const ajustes = AJUSTES.flatMap(campo => {
    const valor = fila?.[campo];
    return typeof valor === "number" && valor !== 0 ? [[campo, valor] as const] : [];
  });
  return {
    _cab: cabeceraCorte(c),
    fechaSugerida: fechaPe(fila?.fin) || fechaPe(hoy),
    cierre: { ...textosVista(estado), detalle },
    revision: { bloqueos: revision.bloqueos },
    ultimoCerrado: ultimo,
    avisos: [...avisosDelCierre(sesion, r).avisos, ...avisosDelPrograma(sesion, r)],
    recibida: fechaRecepcion(sesion) !== null,
    noReabre: ultimo === null ? null : rechazoDeReapertura(lectorDe(sesion.db), ultimo),
    ajustes: Object.fromEntries(ajustes),
    reajustePropio: lineasReajustePropio(r, fila),
    pen: penalidadDe(fila),
    reajDif: modoValorizacion(r).reajDif,
    pago: fila && "detr" in fila ? { detr: fila.detr, rigv: fila.rigv, abono: fila.abono } : null,
    ajustesRotulos: fila
      ? { ingresados: fila.ingresados ?? [], draj: fila.draj ?? 0, drdoc: fila.drdoc ?? null }
      : {},
  };
}

const conSubp = anexador<{ subp: string | null }>();

/** El detalle de un período; sin período, el del último que lo tiene. */
function detalleDeCierres({ sesion, r, params }: Contexto) {
  const detalle = sesion.db.listado("cierre_detalle");
  // The numeric comparison matters: the default sort compares as text and would put 10 before 2,
  // making at(-1) the wrong latest period. Rows without a period are left out.
  const periodos = [...new Set(detalle.flatMap(({ per }) => per ?? []))].sort((a, b) => a - b);
  const per = params.per === "todos" ? null : Number(params.per ?? periodos.at(-1)) || null;
  const contrato = filasContratoSubp(sesion, r);
  // A row's own subp wins; if it is empty, the contract rows are used to find one, and null is
  // sent when neither gives a value.
  return {
    filas: conSubp(per === null ? detalle : detalle.filter(fila => fila.per === per), fila => ({
      subp: fila.subp || subpDeDetalle(fila, contrato).subp || null,
    })),
    per,
    periodos,
  };
}

/**
 * Filters the log and returns it in reverse order. total counts all the entries, not the filtered
 * ones, so the screen can show both figures.
 */
function registro({ sesion, params }: Contexto) {
  const todas = anotaciones(sesion);
  const filtro = Object.fromEntries(
    ["tipo", "desde", "hasta"].flatMap(campo => {
      // Empty or non-text parameters are not treated as filters; with none left, the whole log is
      // used.
      const valor = params[campo];
      return typeof valor === "string" && valor !== "" ? [[campo, valor]] : [];
    }),
  );
  const filas = Object.keys(filtro).length > 0 ? filasRegistro(todas, filtro) : todas;
  // toReversed returns a new array, so the list from anotaciones keeps its order. Dates and
  // internal names are rewritten after filtering, on copies of the rows.
  return {
    filas: filas.toReversed().map(fila => ({
      ...fila,
      detalle: sinNombresInternos(fechasRegistro(fila.detalle)),
      antes: fechasRegistro(fila.antes),
      despues: fechasRegistro(fila.despues),
    })),
    total: todas.length,
    tipos: TIPOS_REGISTRO,
  };
}

function liquidacionDelContrato({ sesion, r, hoy }: Contexto) {
  const { db } = sesion;
  // The f01 obtained here is also handed to f01Subpresupuestos, so the breakdown by subp starts
  // from the same figures as the total.
  const { f01, filas: comparativo } = comparativoLiquidacion(sesion, r, hoy);
  // Names with an underscore are taken out just to leave them off the response: the inventory
  // comes from inventarioValorizado, and the account's movements from their own table as
  // filasCuenta.
  const { inventario: _inventario, ...resolucion } = resolucionDe(sesion);
  const { filas: inventario, ...inventarioTotal } = inventarioValorizado(sesion);
  const { filas: _movimientos, ...cuenta } = cuentaMancomunada(sesion);
  return {
    f01,
    f01Subp: f01Subpresupuestos(sesion, r, hoy, f01).map(resumenF01),
    tramite: tramiteLiquidacion(sesion, r, hoy),
    filas: db
      .listado("liquidacion_tramite")
      .map(fila => ({ ...fila, estado: estadoDeLiquidacion(fila) || null })),
    conceptos: db.listado("liq_conceptos"),
    comparativo,
    filasComparativo: db.listado("liq_comparativo"),
    resolucion,
    constatacion: db.listado("constatacion"),
    inventario: unir(sesion, "inventario_obra", inventario),
    inventarioTotal,
    controlesResolucion: controlesConstatacion(sesion, r),
    cuenta,
    filasCuenta: db.listado("cuenta_mancomunada"),
  };
}

function resumenF01({ subp, desc, doc, motivo, saldo, cobrado, netoCalculado, filas }: F01Subpresupuesto) {
  // A concept that is absent from filas counts as 0, so both amounts are numbers.
  const calculado = (clave: ClaveF01): number => filas.find(fila => fila.clave === clave)?.calculado ?? 0;
  return {
    subp,
    desc,
    doc,
    motivo,
    saldo,
    cobrado,
    neto: netoCalculado,
    valorizacion: calculado("valorizacion"),
    reajuste: calculado("reajuste"),
  };
}

/**
 * "satisfies" checks that each entry is a Vista while keeping the exact keys in the type.
 */
export const VISTAS_CIERRE = {
  revision: c => {
    // The review must come first, since estadoCierre uses its blocking count to decide whether the
    // period can close.
    const revision = revisionDe(c);
    const { estado, listo } = estadoCierre(c, revision);
    return {
      filas: filasPorRevisar(c),
      revision: textosVista(revision),
      cierre: { estado: textoApp(estado), listo },
    };
  },

  cierre,

  cierres: ({ sesion, r }) => {
    const guardados = sesion.db.listado("cierres");
    // Penalties are shown for all closings or for none: with 0 and 250 stored both appear, while
    // with only zeros or blanks each row gets null.
    const conPenalidad = guardados.some(({ pen }) => (pen ?? 0) !== 0);
    // Spread order sets which value wins: the engine's row for the same period overrides the
    // stored one, and modo and pen override both. A closing without an engine row keeps its stored
    // values.
    return {
      // Las bases del reparto son del motor, y ocupan más que todo lo demás.
      filas: guardados.map(({ bases_fad: _, ...guardado }) => ({
        ...guardado,
        ...r.cierres.find(({ per }) => per === guardado.per),
        modo: modoDelPeriodo(r, guardado.per ?? 0),
        pen: conPenalidad ? guardado.pen : null,
      })),
    };
  },

  cierredetalle: detalleDeCierres,
  liquidacion: ({ sesion, r, hoy, proyecto }) => ({
    liquidacion: liquidacionPresentada(r, liquidacionSaldada(sesion, r, hoy)),
    f01: cuadroF01(sesion, r, hoy),
    proyecto,
  }),
  registro,

  recepcion: ({ sesion, r, hoy, proyecto }) => ({
    estado: estadoRecepcion(sesion, r, hoy),
    filas: sesion.db.listado("recepcion"),
    obs: sesion.db.listado("recepcion_obs"),
    entregables: sesion.db.listado("entregables"),
    metrado: metradoFinal(sesion, r),
    diasMoraRegistrados: proyecto?.dias_mora_rec ?? null,
  }),

  liq_contrato: liquidacionDelContrato,
} satisfies Record<string, Vista>;
