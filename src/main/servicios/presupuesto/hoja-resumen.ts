// La hoja resumen del presupuesto y quién firma sus documentos.
import type { ResultadoMotor } from "@marevia/engine/tipos";
import { r2 } from "@marevia/shared/base/round";
import { porcentaje } from "@marevia/shared/texto/formato-num";
import { esModoInternacional, etiquetaImpuesto, IGV_VIGENTE } from "@marevia/shared/texto/internacional";
import { type Lectura, numero, type Proyecto, proyectoDe, type Registro, texto } from "../filas";
import { partesPorSubpresupuesto } from "./gastos-generales-presupuestos";
import { resumenSubpresupuestos } from "./subpresupuestos-resumen";

/**
 * One line of the sheet. The tax takes either the key "igv" or the pair "igv1" and "igv2", not
 * both forms at once; "ggf" and "ggv" appear only when the fixed and variable parts are known.
 */
export interface LineaHoja {
  clave: "cd" | "gg" | "ggf" | "ggv" | "ut" | "sub" | "igv1" | "igv2" | "igv" | "tot";
  concepto: string;
  /**
   * Null means that the amount is not known, which is not the same as 0.
   */
  monto: number | null;
  /** "nota" detalla la línea anterior. */
  clase?: "nota" | "sub" | "tot";
}

export interface HojaResumen {
  lineas: LineaHoja[];
  /** Supervisión, expediente y otros conceptos que no son la obra. */
  fuera: { concepto: string; monto: number | null }[];
  /** La obra con todos ellos; null si falta alguno. */
  totalProyecto: number | null;
  /** Costos por metro cuadrado techado. */
  m2: { area: number; total: number | null; cd: number | null } | null;
}

/** Cada año una parte mayor de la tasa es del IPM, en milésimos. */
export function repartoIgv(anio: number): { igv: number; ipm: number } {
  // Starts at 20 thousandths up to 2025, adds 5 each year and stops at 40 from 2029 on. For 2026
  // that is 25: an IPM of 2.5 % and an IGV of 15.5 %.
  const ipm = 20 + 5 * Math.min(4, Math.max(0, anio - 2025));
  // The IGV is what remains of the rate in force, so both shares add up to it whatever the year.
  return { igv: (IGV_VIGENTE * 1000 - ipm) / 1000, ipm: ipm / 1000 };
}

/** El año con que empieza una fecha; sin fecha, el de hoy. */
export const anioDe = (fecha: unknown): number =>
  Number(texto(fecha).slice(0, 4)) || new Date().getFullYear();

/**
 * Demands the exact rate in force because repartoIgv splits that one; with another rate, the two
 * shares would not add up to the tax charged.
 */
export const detallaIgv = (proyecto: Proyecto, tasa: number | null): boolean =>
  !esModoInternacional() && proyecto.igv_detalle === "Sí" && tasa === IGV_VIGENTE;

/**
 * The project's own label is used only when the regime is none of the three known ones; under
 * those, the label is fixed.
 */
export function rotuloTotal({ regimen, rotulo_total }: Proyecto): string {
  if (regimen === "Ley 32069") return "Presupuesto de obra (cuantía de la contratación)";
  if (regimen === "Ley 30225") return "Valor referencial";
  return regimen === "Privado" ? "Presupuesto total" : texto(rotulo_total) || "Total";
}

/** Rigen las tasas propias de los subpresupuestos del expediente. */
export const pieSubpActivo = (sesion: Lectura, r: ResultadoMotor): boolean =>
  resumenSubpresupuestos(sesion, r).pieMotor;

/**
 * A missing figure or a zero divisor gives null, so a label or a cost simply goes without its rate
 * instead of showing Infinity or NaN.
 */
const dividir = (a: number | null, b: number | null): number | null =>
  a === null || b === null || b === 0 ? null : a / b;
/**
 * Keeps null apart, so that a missing amount is not rounded into a 0.
 */
const alCentimo = (x: number | null): number | null => (x === null ? null : r2(x));
/** " (10.00 %)", o nada sin la tasa. */
const entreParentesis = (tasa: number | null): string => (tasa === null ? "" : ` (${porcentaje(tasa)})`);

export function hojaResumen(sesion: Lectura, r: ResultadoMotor): HojaResumen {
  // Without a project the sheet is still built, with no rates and the general label for the total.
  const proyecto: Proyecto = proyectoDe(sesion) ?? {};
  const { estimado } = r.presupuesto;
  const [cd, tot] = [numero(estimado.cd), numero(estimado.tot)];
  const area = numero(proyecto.area_techada) ?? 0;
  const fuera = conceptosFuera(sesion, tot);
  // The total of the works goes in the list too, so its absence also leaves the project total
  // without a figure.
  const montos = [tot, ...fuera.map(({ monto }) => monto)];
  // With no outside concepts there is no project total either, since it would only repeat that of
  // the works.
  const completo = fuera.length > 0 && montos.every(monto => monto !== null);
  return {
    lineas: lineasDe(sesion, proyecto, r),
    fuera,
    totalProyecto: completo ? r2(montos.reduce<number>((suma, monto) => suma + monto!, 0)) : null,
    m2: area > 0 ? { area, total: alCentimo(dividir(tot, area)), cd: alCentimo(dividir(cd, area)) } : null,
  };
}

function lineasDe(sesion: Lectura, proyecto: Proyecto, r: ResultadoMotor): LineaHoja[] {
  const porSubp = pieSubpActivo(sesion, r);
  const { estimado } = r.presupuesto;
  const [cd, gg, ut] = [numero(estimado.cd), numero(estimado.gg), numero(estimado.ut)];
  // With rates by sub-budget no single rate applies, so the label shows the effective one: 120
  // over a direct cost of 1000 reads as 12.00 % of the CD. Otherwise it shows the rate it is
  // given.
  const conTasa = (concepto: string, monto: number | null, general: number | null): string => {
    if (!porSubp) return concepto + entreParentesis(general);
    const tasa = dividir(monto, cd);
    return `${concepto} (por subpresupuesto${tasa === null ? "" : `: ${porcentaje(tasa)} del CD`})`;
  };
  // In percentage mode the lines do not form the amount, so they must not be shown as its parts.
  const general = proyecto.gg_modo === "Desagregado" ? r.gastosGenerales : undefined;
  // With rates by sub-budget the parts come only from the sub-budgets, never from the main
  // breakdown, even if that one has lines. If they cannot be determined, both notes are left out.
  const gastos = porSubp ? partesPorSubpresupuesto(sesion, r) : general;
  const parteGg = (clave: "ggf" | "ggv", nombre: string, monto: unknown): LineaHoja => ({
    clave,
    concepto: `    ${nombre}${entreParentesis(dividir(numero(monto), cd))}`,
    monto: numero(monto),
    clase: "nota",
  });
  // The order is that of the sum: cost, expenses and profit up to the subtotal, then tax and
  // total. The rate of the expenses is worked out from the amounts because the project has none
  // while it uses a breakdown; that of the profit is read from the project.
  return [
    { clave: "cd", concepto: "Costo directo", monto: cd },
    { clave: "gg", concepto: conTasa("Gastos generales", gg, dividir(gg, cd)), monto: gg },
    ...(gastos ? [parteGg("ggf", "Fijos", gastos.fijos), parteGg("ggv", "Variables", gastos.variables)] : []),
    { clave: "ut", concepto: conTasa("Utilidad", ut, numero(proyecto.ut)), monto: ut },
    { clave: "sub", concepto: "Subtotal", monto: numero(estimado.sub), clase: "sub" },
    ...lineasImpuesto(proyecto, numero(estimado.sub), numero(estimado.igv)),
    { clave: "tot", concepto: rotuloTotal(proyecto), monto: numero(estimado.tot), clase: "tot" },
  ];
}

function lineasImpuesto(proyecto: Proyecto, sub: number | null, impuesto: number | null): LineaHoja[] {
  const tasa = numero(proyecto.igv);
  // A missing tax also ends up in the single line, as there is nothing to split.
  if (impuesto === null || !detallaIgv(proyecto, tasa)) {
    // The reason for an exemption is shown only with a rate of exactly 0; a reason left over from
    // before does not appear next to a rate that is charged.
    const motivo = tasa === 0 ? texto(proyecto.igv_motivo) : "";
    const concepto = etiquetaImpuesto() + entreParentesis(tasa) + (motivo && ` · ${motivo}`);
    return [{ clave: "igv", concepto, monto: impuesto }];
  }
  const { igv, ipm } = repartoIgv(anioDe(proyecto.fecha_ppto));
  // Only this part is calculated and rounded; the IPM is the tax minus this part. Rounding each on
  // its own could leave a céntimo of difference from the tax line of the budget.
  const parteIgv = alCentimo(sub === null ? null : sub * igv);
  return [
    { clave: "igv1", concepto: `IGV (${porcentaje(igv)})`, monto: parteIgv },
    {
      clave: "igv2",
      concepto: `IPM (${porcentaje(ipm)})`,
      monto: parteIgv === null ? null : r2(impuesto - parteIgv),
    },
  ];
}

/**
 * A value is a rate only when the base is the percentage of the works; with another base it is the
 * amount itself. 0.05 over a total of 1357 gives 67.85.
 */
function conceptosFuera({ db }: Lectura, tot: number | null): HojaResumen["fuera"] {
  return db.listado("ppto_conceptos").flatMap(fila => {
    const concepto = texto(fila.desc);
    const valor = numero(fila.valor);
    // A row without a description is dropped altogether, while one without a value stays with a
    // null amount and so marks the project total as incomplete.
    if (concepto === "") return [];
    if (valor === null || fila.base !== "% del presupuesto de obra") return [{ concepto, monto: valor }];
    return [
      {
        concepto: concepto + entreParentesis(valor),
        monto: tot === null ? null : r2(tot * valor),
      },
    ];
  });
}

// ——— Firmas ———

const CARGOS = ["Elaborado por", "Revisado por", "Aprobado por"] as const;

export interface FirmaPresupuesto {
  cargo: (typeof CARGOS)[number];
  /** Con su colegiatura. */
  nombre: string;
}

function leerJson(valor: unknown): Registro {
  try {
    // Object() turns null into an empty object and wraps a number or a boolean, so looking up a
    // name on the result does not throw. What is not text is read as having no signatures.
    return Object(typeof valor === "string" ? JSON.parse(valor) : {});
  } catch {
    // Text that is not JSON leaves the positions without names instead of preventing the document
    // from being produced.
    return {};
  }
}

/** Siempre los tres cargos, en su orden; quien falte queda sin nombre. */
export function leerFirmasPresupuesto(valor: unknown): FirmaPresupuesto[] {
  const nombres = leerJson(valor);
  // Goes through the fixed positions and not the stored keys, so an unknown key is ignored and the
  // order does not depend on how they were saved.
  return CARGOS.map(cargo => ({ cargo, nombre: texto(nombres[cargo]) }));
}
