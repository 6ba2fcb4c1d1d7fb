// Qué habría que regularizar de cada período cerrado con los índices de hoy, y qué cambió desde su cierre.
import { texto } from "@marevia/shared/base/leer";
import type { Celda, ColumnaCal, FilaCal } from "../../tipos";
import { eq, iferror, isErr, isnum, num2, ROUND, siNumero } from "../../util/xl";
import { seDeduceAvance } from "../ctx";
import { detalleCierres } from "../detalle-cierres";
import { huellaCambiada } from "../huellas";
import { imputarRegularizaciones, MEDIO_CENTIMO } from "../regularizaciones";
import {
  columnaMateriales,
  deducirAvance,
  deducirDirecto,
  deducirMateriales,
  diferenciaPorFormula,
  porTextoMateriales,
  seDeduce,
} from "./adelantos";
import type { Cal, Regla } from "./cal";
import { reajustar } from "./periodo";

/**
 * Gives a closed period today's K; open periods, works without reajuste and a K in error all give
 * "".
 */
export const kVigente: Regla = (c, f) => {
  const k = c.cerrado(f.per) && c.conReajuste ? c.kDe(f.per) : "";
  return isErr(k) ? "" : k;
};

/**
 * The closing's ing field is a comma list such as "aav, dav". Entries are trimmed and compared
 * whole, and "dav" there means the deduction was typed in.
 */
const ingresoDeduccion = (c: Cal, n: number): boolean =>
  texto(c.cierre(n)?.ing)
    .split(",")
    .some(x => x.trim() === "dav");

const monto = (f: FilaCal, col: ColumnaCal): number => num2(f[col]);

/**
 * Returning the stored dav for a typed deduction makes its difference in sugerida zero, so a new K
 * leaves it as entered. With pAdAv at zero or less, or nothing amortised, the result is 0 and
 * sugerida gives any stored dav back in full.
 */
function deduccionAvanceVigente(c: Cal, f: FilaCal, k: number): number {
  if (num2(c.ctx.P.pAdAv) <= 0 || monto(f, "aav") === 0) return 0;
  if (ingresoDeduccion(c, f.per)) return monto(f, "dav");
  return seDeduceAvance(c.ctx) ? deducirAvance(c, f, k) : 0;
}

/** Lo que cambia el reajuste de un cierre con el K vigente, neto de lo que cambian sus deducciones. */
export const sugerida: Regla = (c, f) => {
  const k = c.kDe(f.per);
  // An empty string says that nothing can be calculated, while 0 says that nothing changed.
  if (!c.cerrado(f.per) || !c.conReajuste || !isnum(k)) return "";
  const deduce = seDeduce(c);
  const directo = deduce && monto(f, "adir") !== 0 ? deducirDirecto(c, f, k) : 0;
  const materiales = deduce && monto(f, columnaMateriales(c)) !== 0 ? deducirMateriales(c, f, k) : 0;
  // With formulas the equal-K shortcut is off, since a formula's own K can move while this one
  // stays put.
  const sinCambio = c.formulas.length === 0 && Math.abs(k - num2(f.k)) < 1e-9;
  let diferencia = sinCambio ? 0 : ROUND(reajustar(c, f, k) - monto(f, "reaj"), 2);
  // Larger deductions shrink the suggestion: if reaj goes from 100 to 130, the direct deduction
  // from 20 to 26 and materials stay at 10, the result is 30 - 6 = 24.
  diferencia -= directo - monto(f, "ddir") + (materiales - monto(f, "dmat"));
  if (c.v2) diferencia -= deduccionAvanceVigente(c, f, k) - monto(f, "dav");
  return ROUND(diferencia, 2);
};

/** Los cierres anteriores a las huellas por fórmula dedujeron los adelantos solo con la del contrato. */
export const deduccionPorFormulas: Regla = (c, f) => {
  const aplica =
    c.formulas.length > 0 && c.cerrado(f.per) && seDeduce(c) && !c.ctx.inei && c.d.rj.estado === "OK";
  // The "h2:" prefix identifies closings that already deducted by formula, so they get no second
  // correction.
  if (!aplica || texto(c.cierre(f.per)?.huella_formula).startsWith("h2:")) return "";
  const directo = monto(f, "adir") === 0 ? 0 : diferenciaPorFormula(c, f, "adir");
  const conAvance = monto(f, "aav") !== 0 && seDeduceAvance(c.ctx) && !ingresoDeduccion(c, f.per);
  return ROUND(directo + (conAvance ? diferenciaPorFormula(c, f, "aav") : 0), 2);
};

interface Cambio {
  formula: boolean;
  indices: boolean;
}

/** La fórmula o los índices de un cierre ya no son los que guardó. */
function cambiosDesdeElCierre(c: Cal): ReadonlyMap<number, Cambio> {
  const { input, memoria } = c.ctx;
  const { proyecto } = input;
  const lee = [
    input.cierres,
    input.cierreDetalle,
    input.contrato,
    input.subpresupuestos,
    input.reajusteMonomios,
    input.reajusteIndices,
    input.adelantos,
    proyecto.inicio,
    proyecto.base_io,
    proyecto.fecha_ad_dir,
    proyecto.fecha_ad_mat,
    proyecto.fecha_ad_av,
  ];
  return memoria.etapa("huellas", lee, () => {
    const detalle = detalleCierres(c.ctx, input.cierreDetalle);
    const cambios = new Map<number, Cambio>();
    for (const { per } of c.filas) {
      // Open periods and closings without a record get no entry, which esCandidata and marcaDe
      // read as unchanged.
      const cierre = c.cerrado(per) ? c.cierre(per) : undefined;
      if (cierre)
        cambios.set(
          per,
          huellaCambiada(input, per, () => detalle.periodo(per), cierre),
        );
    }
    return cambios;
  });
}

const esProvisional = (c: Cal, n: number): boolean => eq(c.guardado(n, "tipoidx"), "Provisional");

const notable = (v: Celda | undefined): v is number => isnum(v) && Math.abs(v) >= MEDIO_CENTIMO;

/** El período cerrado tiene algo que regularizar, y no solo una diferencia de cálculo. */
function esCandidata(c: Cal, f: FilaCal, cambio: Cambio | undefined): boolean {
  if (!c.cerrado(f.per) || !isnum(f.rsug)) return false;
  // Provisional indices are enough in both versions, so this test has to come before the exit for
  // version 1.
  if (esProvisional(c, f.per)) return true;
  if (!c.v2) return false;
  const cierre = c.cierre(f.per);
  const porTexto = porTextoMateriales(c) && texto(cierre?.huella_formula) === "";
  // The size of rsug alone qualifies a closing only under inei, or when materials are deducted by
  // text and no formula fingerprint was stored. Otherwise one of the first four reasons is needed.
  return (
    texto(cierre?.ver_calc) === "1" ||
    cambio?.formula === true ||
    cambio?.indices === true ||
    notable(f.ddf) ||
    ((c.ctx.inei || porTexto) && notable(f.rsug))
  );
}

/** Regularización que se pagó en un período. */
const pagada = (c: Cal, f: FilaCal): Celda => {
  const v = c.cerrado(f.per) ? c.guardado(f.per, "rreg") : (f.rregm ?? 0);
  return siNumero(v);
};

const DEL_CIERRE = ["rsug", "kvig", "ddf", "rprog", "dmatA"] as const;

/** Un cierre hecho con otros parámetros se compara con lo que ellos darían hoy. */
function copiarHistorica(f: FilaCal, historica: FilaCal): void {
  for (const col of DEL_CIERRE) {
    // Without the delete, a column the historical row lacks would keep the value worked out with
    // today's parameters.
    if (historica[col] === undefined) delete f[col];
    else f[col] = historica[col];
  }
}

/**
 * Both changes together give "FI", or just "F" when the closing is provisional.
 */
const marcaDe = (cambio: Cambio | undefined, provisional: boolean): string =>
  (cambio?.formula ? "F" : "") + (cambio?.indices && !provisional ? "I" : "");

/** Después de esta fila alguien registró una regularización. */
const regularizadaDespues = (c: Cal, f: FilaCal): boolean =>
  c.filas.slice(f.per).some(x => notable(x.rregm) || notable(c.guardado(x.per, "rreg")));

/** Segundo recorrido: las sugerencias de todos los cierres contra todo lo que ya se pagó. */
export function marcarRegularizaciones(c: Cal): void {
  // The first loop gathers all suggestions and payments before any allocation, because a payment
  // in a later period can settle an earlier closing; the second writes the outcome to the rows. If
  // the fingerprint comparison fails, the empty map lets the rest go on with no closing seen as
  // changed.
  const cambios = iferror(() => cambiosDesdeElCierre(c), new Map<number, Cambio>());
  const sugeridas = new Map<number, number>();
  const pagos = new Map<number, number>();
  const historicas = new Map<number, FilaCal>();
  for (const f of c.filas) {
    const historica = c.cerrado(f.per) ? c.d.historico?.(f.per) : null;
    if (historica) {
      historicas.set(f.per, historica);
      // Has to happen before f.rsug is read below, so that the amount collected is the historical
      // one.
      copiarHistorica(f, historica);
    }
    const candidata = historica ? isnum(historica.rsugp) : esCandidata(c, f, cambios.get(f.per));
    if (candidata && isnum(f.rsug)) sugeridas.set(f.per, f.rsug);
    const pago = pagada(c, f);
    if (notable(pago)) pagos.set(f.per, pago);
  }
  // Records without a numeric origin or a finite amount are dropped and settle nothing.
  const imputaciones = c.ctx.input.regularizaciones.flatMap(({ origen, monto: m }) =>
    isnum(origen) && isnum(m) && Number.isFinite(m) ? [{ origen, monto: m }] : [],
  );
  const pendientes = imputarRegularizaciones(sugeridas, pagos, imputaciones);

  for (const f of c.filas) {
    const historica = historicas.get(f.per);
    const provisional = c.cerrado(f.per) && esProvisional(c, f.per);
    const marca = historica ? historica.huella : c.conReajuste && marcaDe(cambios.get(f.per), provisional);
    if (marca) f.huella = marca;
    f.rsugp = pendientes.get(f.per) ?? "";
    // Version 2 looks at the balance still pending. Version 1 flags a provisional closing by its
    // full rsug, and only while no later row has a regularisation: for period 2,
    // regularizadaDespues slices from index 2, which is period 3.
    const sugiere = c.v2 ? notable(f.rsugp) : provisional && notable(f.rsug) && !regularizadaDespues(c, f);
    f.rsugf = sugiere ? 1 : 0;
  }
}
