// Las vistas del contrato y de lo que lo cambia.

import { tieneReajusteEnLiquidacion } from "@marevia/engine/compute/modo-cierre";
import type { ResultadoMotor } from "@marevia/engine/tipos";
import { isIsoDate } from "@marevia/shared/base/dates";
import { r2 } from "@marevia/shared/base/round";
import { estadoModifVisible, tipoModifVisible } from "@marevia/shared/catalogo";
import { REAJ_TIPO_INEI } from "@marevia/shared/catalogo/rotulos";
import { esFormulaDeSubpresupuestos } from "@marevia/shared/cierres/formulas";
import { opcionesKa } from "@marevia/shared/indices/ka";
import { esPublico } from "@marevia/shared/norma/regimen";
import { saldosAdelantos } from "../../servicios/contrato/adelantos";
import { camAdelantos } from "../../servicios/contrato/adelantos-cam";
import { devolucionPendiente } from "../../servicios/contrato/adelantos-devolucion";
import { vistaAmpliaciones } from "../../servicios/contrato/ampliaciones";
import { vistaApuOferta } from "../../servicios/contrato/apu-oferta";
import { vistaGarantias } from "../../servicios/contrato/garantias";
import { incidenciaModificaciones } from "../../servicios/contrato/incidencia";
import { vistaMayores } from "../../servicios/contrato/mayores-controles";
import { vistaPenalidades } from "../../servicios/contrato/penalidades";
import { vistaVersiones } from "../../servicios/contrato/programa-actualizacion";
import { ajustesDelCalendario } from "../../servicios/contrato/programa-calculo";
import { notaAcumulado } from "../../servicios/contrato/programa-versiones";
import { filasPorRegistro, vistaSustento } from "../../servicios/ejecucion/sustentos";
import { deCodigo } from "../../servicios/filas";
import { regularizacionesPorOrigen } from "../../servicios/indices/regularizaciones";
import { listaSubpresupuestos } from "../../servicios/presupuesto/subpresupuestos-filas";
import { titulos } from "../../servicios/presupuesto/titulos-periodo";
import { obraDelCorte } from "../al-cerrar";
import { type Contexto, curvaDelPeriodo, rotuloMesIndice, type Vista } from "./comunes";
import { anexador, conDescripcion, conItem, contarAdjuntos, unir } from "./filas";

/**
 * Only the string "2" turns the second version on. Without a project the optional chaining yields
 * undefined, so the result is false.
 */
const esV2 = ({ proyecto }: Contexto): boolean => proyecto?.version_calculo === "2";

/**
 * Created once for the module because anexador keeps its results in a WeakMap inside the returned
 * function. Created per request, that memory would start empty and unchanged rows would get new
 * objects each time.
 */
const presentar = anexador<{ tipo: unknown; estado: unknown; _npl: number }>();

/** Las modificaciones con las palabras de la ley vigente. Lo guardado no cambia. */
function filasModificaciones({ sesion, r }: Contexto) {
  // Maps a record id to its count. An id that is absent from the map becomes 0 below.
  const sustentos = filasPorRegistro(sesion, "modif");
  // The joined row goes through conDescripcion and then presentar. Each step looks up its earlier
  // result by the row object it receives, so a new object at one step forces new ones after it.
  const filas = conDescripcion(sesion, unir(sesion, "modificaciones", r.modificaciones.filas));
  // The state is translated only for "Mayor metrado", tested on the stored type and not on the
  // visible one. Both names are laid over a frozen copy, so the stored row keeps its own words.
  return presentar(filas, ({ id, tipo, estado }) => ({
    tipo: tipoModifVisible(tipo),
    estado: tipo === "Mayor metrado" ? estadoModifVisible(estado) : estado,
    _npl: sustentos.get(id) ?? 0,
  }));
}

/**
 * Non-strings and empty strings go first, then repeats: ["B", null, "A", "B", ""] gives ["A",
 * "B"]. The sort compares character codes, not a language's alphabet, so accented capitals come
 * after "Z". Spreading the set makes a new array, so sorting leaves the input alone.
 */
const ordenados = (nombres: readonly unknown[]): string[] =>
  [...new Set(nombres.filter(n => typeof n === "string" && n !== ""))].sort() as string[];

/**
 * These fields are taken from the period's calendar in every row, also in those after the cutoff.
 */
const PROGRAMADO = ["cdp", "cdpa", "spi"] as const;
/**
 * The three extra fields are replaced only up to the cutoff; later rows keep today's values for
 * them.
 */
const HASTA_EL_CORTE = [...PROGRAMADO, "cr", "cra", "cpi"] as const;

/** Como en los papeles del mes que se mira: una ampliación, otro programa o un costo posteriores lo cambian. */
const comoSusPapeles = ({ calendario, config }: ResultadoMotor, hoy: ResultadoMotor["calendario"]) =>
  calendario === hoy
    ? hoy
    : hoy.map((fila, i) => {
        // The cutoff counts from 1 and the index from 0: with corte 3, rows 0, 1 and 2 take the
        // longer list and row 3 onwards the shorter. A null corte converts to 0 and an undefined
        // one to NaN, and in both cases no row counts as closed.
        const campos = i < Number(config.corte) ? HASTA_EL_CORTE : PROGRAMADO;
        // Rows are paired by position. If the period's calendar is shorter than today's, the extra
        // rows receive undefined in these fields, which replaces today's value instead of leaving
        // it visible.
        return { ...fila, ...Object.fromEntries(campos.map(campo => [campo, calendario[i]?.[campo]])) };
      });

/**
 * Using satisfies checks each builder against Vista without widening it, so the exact return types
 * stay available to the Vistas type in index.ts.
 */
export const VISTAS_CONTRATO = {
  contrato: ({ sesion, r, proyecto }) => ({
    filas: unir(sesion, "contrato", r.contrato),
    presupuesto: r.presupuesto,
    titulos: titulos(sesion),
    regimen: proyecto?.regimen ?? null,
  }),

  modificaciones: c => {
    const { sesion, r, params, proyecto } = c;
    const { adicionales, deductivos, neto } = r.modificaciones;
    // A row whose mbase is not a number adds 0, which keeps a null or a text from spoiling the
    // sum. Rounding waits for the total, so fractions are not lost row by row.
    const base = r.contrato.reduce((suma, { mbase }) => suma + (typeof mbase === "number" ? mbase : 0), 0);
    // The detail of a single record is built only when params.reg is a string; otherwise sustento
    // is null and the list travels without it.
    return {
      filas: filasModificaciones(c),
      adjuntos: contarAdjuntos(sesion, "modificaciones"),
      resumen: { adicionales, deductivos, neto },
      original: r2(base),
      sumaAlzada: proyecto?.sistema === "Suma alzada",
      sustento: typeof params.reg === "string" ? vistaSustento(sesion, "modif", params.reg) : null,
      incidencia: incidenciaModificaciones(sesion, r),
      docs: sesion.db.listado("modif_docs"),
    };
  },

  programa: ({ sesion, r }) => {
    // Computed over the whole calendar at once and read back by index, so the result must keep the
    // calendar's length and order.
    const ajustes = ajustesDelCalendario(r.calendario);
    return {
      filas: conItem(sesion, conDescripcion(sesion, unir(sesion, "programa", r.programa))),
      calendario: r.calendario.map(({ per, mes, cdp, cdpa }, i) => ({
        ...{ per, mes, cdp, cdpa },
        ajuste: ajustes[i]!,
      })),
      titulos: titulos(sesion),
      notaAcumulado: notaAcumulado(sesion),
      ...vistaVersiones(sesion, r),
    };
  },

  calendario: c => {
    const { sesion, r, proyecto } = c;
    const v2 = esV2(c);
    // Two results live side by side here: delMes.r belongs to the period being looked at and r to
    // the work as it stands today. When both share the same calendar object, comoSusPapeles
    // returns it untouched.
    const delMes = obraDelCorte(sesion, c.motor, c.hoy);
    // True as soon as one row holds a number in one of the given fields. A 0 counts as entered;
    // null or undefined does not.
    const ingresado = (...campos: ("aavm" | "davm" | "drajm")[]) =>
      r.calendario.some(fila => campos.some(campo => typeof fila[campo] === "number"));
    // The first comparison also proves that the project exists, so the later reads need no
    // optional chaining. An unset reaj_atraso counts as applying, since only "No aplicar" switches
    // it off.
    const retiene =
      proyecto?.reaj === "Sí" && esPublico(proyecto.regimen) && proyecto.reaj_atraso !== "No aplicar";
    // ingAv and ingRet stay true while a figure is entered, even if the project's own condition no
    // longer holds; outside version 2 both are false. Manual entries are keyed by per, so with two
    // for the same period the last one listed wins.
    return {
      calendario: comoSusPapeles(delMes.r, r.calendario),
      ...curvaDelPeriodo(sesion, delMes, r),
      manual: Object.fromEntries(sesion.db.listado("calendario_manual").map(({ per, id }) => [per, { id }])),
      amort: proyecto?.amort ?? null,
      amortMat: (v2 && proyecto?.amort_mat) || null,
      amortAv: (v2 && proyecto?.amort_av) || null,
      ingAv: v2 && ((proyecto?.ad_av ?? 0) > 0 || ingresado("aavm", "davm")),
      ingRet: v2 && (retiene || ingresado("drajm")),
    };
  },

  reajuste: c => {
    const { sesion, r, proyecto } = c;
    const { db } = sesion;
    const v2 = esV2(c);
    // Without a valid start date, or outside version 2, mesIndice falls back to the calendar's own
    // month. A row with an invalid ini does the same.
    const conMesIndice = v2 && isIsoDate(proyecto?.inicio);
    const monomios = db.listado("reajuste_monomio");
    const formulas = monomios.map(({ formula }) => formula);
    // Only approved additionals contribute their document. A name already used by a stored formula
    // is still listed, because both sources are joined below.
    const documentos = db
      .listado("contrato")
      .filter(({ origen, estado }) => origen === "Adicional" && estado === "Aprobado")
      .map(({ doc }) => doc);
    // Both name lists split on esFormulaDeSubpresupuestos with opposite conditions, so a non-empty
    // formula name lands in exactly one of them. ordenados removes the repeats that arise when
    // several monomials share a formula.
    return {
      adelantos: opcionesKa(proyecto ?? {}, db.listado("adelantos")),
      reajuste: r.reajuste,
      monomios,
      indices: db.listado("reajuste_indice"),
      tipos: db.listado("reajuste_tipo"),
      calendario: r.calendario.map(({ per, mes, estado, ini }) => ({
        per,
        mes,
        estado,
        mesIndice: conMesIndice && isIsoDate(ini) ? rotuloMesIndice(ini) : mes,
      })),
      v2,
      adicionales: ordenados([...documentos, ...formulas]).filter(
        nombre => !esFormulaDeSubpresupuestos(nombre),
      ),
      formulasSubp: ordenados([
        // El de un adicional nombra así su agrupamiento; en Reajuste, su fórmula lleva el documento.
        ...listaSubpresupuestos(sesion).map(({ formula }) => formula),
        ...formulas,
      ]).filter(nombre => esFormulaDeSubpresupuestos(nombre)),
      inei: r.config.inei === true || proyecto?.reaj_tipo === REAJ_TIPO_INEI,
      factores: db.listado("factores_inei"),
      reajDif: r.config.reajDif === true,
      tieneReajusteDiferido: tieneReajusteEnLiquidacion(r),
      regularizaciones: db.listado("regularizaciones"),
      porOrigen: regularizacionesPorOrigen(sesion, r),
      ineiDatos: {
        tipo: proyecto?.inei_tipo ?? null,
        area: proyecto?.inei_area ?? null,
        fechaPpto: proyecto?.fecha_ppto ?? null,
        desde: proyecto?.inei_desde ?? null,
      },
    };
  },

  garantias: ({ sesion, r, hoy }) => {
    // Kept in a variable because it is used twice: its fields are spread first and then its filas
    // are replaced by the joined rows. Reversing that order would bring back the unjoined ones.
    const oferta = vistaApuOferta(sesion);
    // An input whose code matches no resource gets an undefined desc; with several matches the
    // first one is used.
    return {
      ...vistaGarantias(sesion, r, hoy),
      adelantos: sesion.db.listado("adelantos"),
      saldosAdelantos: saldosAdelantos(sesion, r, hoy),
      adelantoCam: sesion.db.listado("adelanto_cam").map(fila => ({
        ...fila,
        desc: deCodigo(sesion.db.listado("recursos"), "cod", fila.insumo)[0]?.desc,
      })),
      camAdelantos: camAdelantos(sesion, r),
      devolucion: devolucionPendiente(sesion, r),
      apuOferta: { ...oferta, filas: unir(sesion, "apu_oferta", oferta.filas) },
    };
  },

  // Both results are merged into one object, so a field name present in both would keep the value
  // from vistaMayores.
  ampliaciones: ({ sesion, r, hoy }) => ({
    ...vistaAmpliaciones(sesion, r, hoy),
    ...vistaMayores(sesion, r, hoy),
  }),

  penalidades: ({ sesion, r }) => vistaPenalidades(sesion, r),
} satisfies Record<string, Vista>;
