// El reajuste de la obra frente a sus reglas: D.S. 011-79-VC, D.S. 022-80-VC y el reglamento del régimen.

import {
  REAJ_EN_LIQUIDACION,
  reajusteDelPeriodoEnLiquidacion,
  tieneReajusteEnLiquidacion,
} from "@marevia/engine/compute/modo-cierre";
import { usoIndices } from "@marevia/engine/compute/regularizaciones";
import type { ResultadoMotor } from "@marevia/engine/tipos";
import { LISTAS } from "@marevia/shared/catalogo";
import { DED_LITERAL, DMAT_TEXTO, REAJ_TIPO_INEI } from "@marevia/shared/catalogo/rotulos";
import { FORMULA_CONTRATO } from "@marevia/shared/cierres/formulas";
import { cita, esPublico } from "@marevia/shared/norma/regimen";
import { f2 } from "@marevia/shared/texto/formato-num";
import { AMORT_MAT_UTILIZADO } from "@marevia/shared/valorizacion/amortizacion-materiales";
import { clave, type Lectura, leerProyecto, numero, type ProyectoLeido, texto } from "../filas";
import { type ItemControl, informar, revisar, segun } from "../item-control";
import { cierresCerrados, tiposDeIndice } from "../periodos-cerrados";
import { controlesIndicesDistintos } from "./indices-escritos";
import { controlesFactoresInei } from "./reajuste-factores-inei";
import {
  conIndiceDefinitivo,
  esDeMas,
  estaCerrado,
  notable,
  regularizacionesPorOrigen,
  sumar,
} from "./regularizaciones";
import { controlesRegularizaciones } from "./regularizaciones-controles";

/** Períodos cuyo reajuste va a la liquidación y todavía no tienen índices definitivos. */
export function indicesPendientesLiquidacion(sesion: Lectura, r: ResultadoMotor): number[] {
  // Unless the adjustment goes to the settlement, no index can be pending for it.
  if (!tieneReajusteEnLiquidacion(r)) return [];
  const tipos = tiposDeIndice(sesion);
  const cierres = cierresCerrados(sesion);
  return r.calendario
    .filter(fila => {
      const cerrado = estaCerrado(fila);
      const cierre = cierres.get(fila.per);
      // A closed period is judged by what its closing recorded, and an open one by having cost in
      // the calendar. An open period with no cost needs no index, even if its K cannot be read.
      const valorizado = cerrado ? usoIndices(cierre ?? {}) : (numero(fila.cde) ?? 0) > 0;
      if (!valorizado || !reajusteDelPeriodoEnLiquidacion(r, fila.per)) return false;
      const tipo = tipos.get(fila.per);
      // A period closed as provisional stops being pending once its index type is now
      // «Definitivo». With the type still empty, it remains pending.
      const cerroProvisional = cerrado && texto(cierre?.tipoidx) === "Provisional";
      // Besides the declared type, a K that is not a number, such as «#N/A», counts as pending.
      // For closed periods the current K must be readable too, since having one at closing does
      // not prove that there is one now.
      return (
        tipo === "Provisional" ||
        (cerroProvisional && tipo !== "Definitivo") ||
        numero(fila.k) === null ||
        (cerrado && numero(fila.kvig) === null)
      );
    })
    .map(({ per }) => per);
}

export function controlesReajuste(sesion: Lectura, r: ResultadoMotor): ItemControl[] {
  const obra = leerProyecto(sesion);
  const { txt } = obra;
  // Calculated before the exit below because these findings are returned even when the work has no
  // adjustment.
  const regularizaciones = controlesRegularizaciones(sesion, r);
  if (txt("reaj") !== "Sí" && !tieneReajusteEnLiquidacion(r)) return regularizaciones;
  // With INEI factors there is no polynomial formula, so the formula and index controls give way
  // to those of the factors.
  const inei = txt("reaj_tipo") === REAJ_TIPO_INEI;
  const version2 = txt("version_calculo") === "2";
  // The order of this list is the order of the result, and the tests compare it as such. The
  // controls on choosing payment in the settlement look at what the project says, while the next
  // ones look at whether the engine really applies it. A version 1 project can therefore get the
  // first without the second.
  return [
    ...regularizaciones,
    ...(esPublico(txt("regimen")) ? deObraPublica(obra, inei) : []),
    ...(inei ? [] : [...deLaFormula(sesion, obra), ...controlesIndicesDistintos(sesion, r)]),
    ...(txt("reaj_momento") === REAJ_EN_LIQUIDACION ? deReajusteEnLiquidacion(obra, r) : []),
    ...(tieneReajusteEnLiquidacion(r) ? deLiquidacionConReajuste(sesion, obra, r) : []),
    ...(version2 && !r.config.reajDif ? deRegularizacionesRegistradas(sesion, r) : []),
    ...deIndicesACuenta(sesion, obra),
    ...deAdelantos(obra, version2 && !inei),
    ...(inei ? controlesFactoresInei(sesion, obra) : []),
  ];
}

function deObraPublica({ proyecto, txt, monto }: ProyectoLeido, inei: boolean): ItemControl[] {
  const filas: ItemControl[] = [];
  // Only an explicit «No» is reported, and only if some advance has an amount; an empty answer
  // passes.
  if (txt("ded_ad") === "No" && monto("ad_dir") + monto("ad_mat") + monto("ad_av") > 0)
    filas.push(
      revisar(
        "Con adelantos, el reajuste que no corresponde se deduce (D.S. 011-79-VC, art. 7, D y E): «¿Deducir el reajuste por adelantos?» está en No",
        "No",
        "Sí",
        "Proyecto",
      ),
    );
  if (txt("reaj_base") === "Costo directo")
    filas.push(
      revisar(
        "En la obra pública, K se aplica al monto de la valorización (CD + GG + U): la fórmula ya tiene el monomio de gastos generales y utilidad (D.S. 011-79-VC, arts. 2 y 7 A a)",
        "Costo directo",
        "Valorización (CD+GG+U)",
        "Proyecto",
      ),
    );
  if (inei)
    filas.push(
      revisar(
        `Los factores del INEI de edificación son para obras del sector privado; la obra pública se reajusta con la fórmula polinómica del expediente (${cita(proyecto, "RLGCP 209.2", "RLCE 38.3 y 38.4")}; D.S. 011-79-VC)`,
        "Factores INEI",
        "Fórmula polinómica",
        "Proyecto",
      ),
    );
  return filas;
}

/** De cada fórmula de la obra, F1 a F8, a los índices de sus monomios. */
function indicesPorFormula({ db }: Lectura): [formula: string, indices: ReadonlySet<string>][] {
  const formulas = new Map<string, Set<string>>();
  for (const { formula, coef, iu, iu2, iu3, iu25 } of db.listado("reajuste_monomio")) {
    // Rows without a formula name belong to the contract. Names go through `clave`, so «f2» and
    // «F2» end up in the same set.
    const nombre = clave(formula) || FORMULA_CONTRATO;
    // A row with no main index still counts if it has a positive coefficient. Names outside F1 to
    // F8, such as those of additionals, are not examined.
    if ((!texto(iu) && (numero(coef) ?? 0) <= 0) || !/^F[1-8]$/.test(nombre)) continue;
    // The formula is registered even if no index is added. `deLaFormula` relies on this: it skips
    // the index checks for an empty set but still counts the formula towards the limit of four.
    const indices = formulas.get(nombre) ?? new Set();
    for (const codigo of [iu, iu2, iu3, iu25].map(texto)) if (codigo) indices.add(codigo);
    formulas.set(nombre, indices);
  }
  // Comparing as text is enough because the names have a single digit.
  return [...formulas].sort(([a], [b]) => (a < b ? -1 : 1));
}

function deLaFormula(sesion: Lectura, { txt }: ProyectoLeido): ItemControl[] {
  const formulas = indicesPorFormula(sesion);
  const filas: ItemControl[] = [];
  for (const [nombre, indices] of formulas) {
    if (indices.size === 0) continue;
    const delContrato = nombre === FORMULA_CONTRATO;
    const formula = delContrato ? "del contrato" : nombre;
    if (!indices.has("39"))
      filas.push(
        informar(
          `Ningún monomio de la fórmula ${formula} usa el IU 39 (índice general de precios al consumidor) para los gastos generales y la utilidad (D.S. 011-79-VC, ${delContrato ? "art. 5 d" : "arts. 2 y 5 d"})`,
          "Sin IU 39",
          "IU 39",
          "Reajuste",
        ),
      );
    // Either of the two codes satisfies the rule, so a formula with only 47-1 is not reported.
    if (!indices.has("47") && !indices.has("47-1"))
      filas.push(
        informar(
          `Ningún monomio de la fórmula ${formula} usa el IU 47 o 47-1 (mano de obra incluidas leyes sociales; D.S. 011-79-VC, art. 2)`,
          "Sin IU 47",
          "IU 47 / 47-1",
          "Reajuste",
        ),
      );
  }

  const nombres = formulas.map(([nombre]) => nombre);
  // Using F5 or a later one is enough, whatever the count: a work with just F1 and F5 has two
  // formulas and is still reported.
  if (nombres.length <= 4 && !nombres.some(nombre => nombre >= "F5")) return filas;
  // The two findings exclude each other: the justification is requested only once the diverse
  // nature has been declared.
  if (txt("diversa") !== "Sí")
    filas.push(
      revisar(
        "Se emplean más de 4 fórmulas polinómicas (F5 a F8) en Reajuste sin declarar «Obras de diversa naturaleza» en Proyecto: cada obra tiene hasta un máximo de 4 fórmulas, y hasta 8 solo cuando existan obras de diversa naturaleza (D.S. 011-79-VC, art. 4)",
        nombres.join(", "),
        "Máx. 4 fórmulas (o diversa = Sí)",
        "Proyecto",
      ),
    );
  else if (!txt("diversa_just"))
    filas.push(
      revisar(
        "Se emplean más de 4 fórmulas polinómicas (F5 a F8) con «Obras de diversa naturaleza = Sí», pero falta sustentar la «Justificación de más de 4 fórmulas» en Proyecto (D.S. 011-79-VC, art. 4)",
        "Sin justificación",
        "Justificación sustentada",
        "Proyecto",
      ),
    );
  return filas;
}

function deReajusteEnLiquidacion({ txt, monto }: ProyectoLeido, r: ResultadoMotor): ItemControl[] {
  const filas: ItemControl[] = [];
  if (txt("version_calculo") !== "2")
    filas.push(
      revisar(
        "El pago del reajuste en la liquidación solo se calcula con la versión de cálculo 2",
        txt("version_calculo") || "1",
        "2",
        "Proyecto",
      ),
    );
  if (txt("regimen") === "Ley 30225")
    filas.push(
      revisar(
        "En la Ley 30225 el reajuste se paga en las valorizaciones (RLCE 195): la opción «En la liquidación» es del Reglamento de la Ley 32069 (art. 209.4) y no se aplica en esta obra",
        REAJ_EN_LIQUIDACION,
        "En cada valorización",
        "Proyecto",
      ),
    );
  // A negative amount is reported as well, because either sign would be added to an adjustment
  // that already includes it.
  if (monto("reg_final") !== 0)
    filas.push(
      revisar(
        "Con el reajuste en la liquidación, la regularización ya está en el reajuste diferido: deje en 0 la «Regularización de reajuste en la liquidación» de Proyecto",
        monto("reg_final"),
        0,
        "Proyecto",
      ),
    );
  // Closed periods are left out, since their regularizations belong to a calculation already
  // fixed; only what can still be edited is reported.
  if (r.calendario.some(fila => !estaCerrado(fila) && notable(numero(fila.rreg) ?? 0)))
    filas.push(
      revisar(
        "Con el reajuste en la liquidación, no se registran regularizaciones en el Calendario: no entran en el pago del período",
        "Con regularización",
        "Sin regularización",
        "Calendario",
      ),
    );
  return filas;
}

function deLiquidacionConReajuste(
  sesion: Lectura,
  { proyecto }: ProyectoLeido,
  r: ResultadoMotor,
): ItemControl[] {
  const filas: ItemControl[] = [];
  const faltan = indicesPendientesLiquidacion(sesion, r);
  if (faltan.length > 0)
    filas.push(
      revisar(
        `Reajuste en la liquidación: faltan los índices definitivos de ${segun(faltan.length, "el período", "los períodos")} ${faltan.join(", ")}. La liquidación se presenta en su plazo con los índices publicados y su reajuste se regulariza cuando se publiquen los definitivos del mes en que debió pagarse cada valorización (${cita(proyecto, "RLGCP 209.2 y 209.4", "RLCE 195")})`,
        faltan.length,
        0,
        "Reajuste",
      ),
    );
  // A closing without the «Sí» mark paid its adjustment in its own valuation, so an empty mark
  // counts as paid.
  const pagados = [...cierresCerrados(sesion)].filter(([, cierre]) => texto(cierre.reaj_dif) !== "Sí");
  if (r.config.reajDif && pagados.length > 0)
    filas.push(
      informar(
        "Hay períodos cerrados con el reajuste pagado en su valorización: en la liquidación solo entra su regularización",
        pagados.map(([per]) => per).join(", "),
        "—",
        "Cierre",
      ),
    );
  return filas;
}

function deRegularizacionesRegistradas(sesion: Lectura, r: ResultadoMotor): ItemControl[] {
  const tabla = sesion.db.listado("regularizaciones");
  // With nothing registered yet the pending amounts are only informed; from the first row in the
  // table they become something to revise.
  const hallazgo = tabla.length > 0 ? revisar : informar;
  const deMas = esDeMas(sesion);
  // Origins with a definitive closing are left to `controlesRegularizaciones`, which compares them
  // with that closing; including them here would report the same difference twice.
  const pendientes = regularizacionesPorOrigen(sesion, r)
    .filter(origen => notable(origen.dif) && origen.tipoCierre !== "Definitivo" && !deMas(origen))
    .map(origen => {
      const { per, mes, sugerida, registrada, pendiente, dif } = origen;
      // The advice appears only when there is something pending and the definitive index is known,
      // because without that index the proposal has no figure to start from.
      const proponer =
        pendiente !== null && conIndiceDefinitivo(origen) ? ": use «Proponer regularizaciones»" : "";
      return hallazgo(
        `Regularización del reajuste del período ${per} (${mes}): sugerida ${f2(sugerida)}, registrada ${f2(registrada)}, pendiente ${f2(dif)}${proponer}`,
        registrada,
        sugerida,
        "Reajuste",
      );
    });
  // Collecting in the same period is also wrong: origin 3 with collection 3 is reported, even for
  // an amount of 0. Rows still missing either period are skipped.
  const adelantadas = tabla.flatMap(({ origen, cobro }) =>
    origen === null || cobro === null || cobro > origen
      ? []
      : [
          revisar(
            `La regularización del período ${origen} se cobra en el período ${cobro}: debe cobrarse en una valorización posterior, cuando se publique el índice`,
            cobro,
            `> ${origen}`,
            "Reajuste",
          ),
        ],
  );
  return [...pendientes, ...adelantadas, ...finalQueNoCoincide(r)];
}

/** Queda de más al reabrir y volver a cerrar el período del que salió. */
function finalQueNoCoincide({ liquidacion: { valores } }: ResultadoMotor): ItemControl[] {
  const final = numero(valores.regularizacionFinal) ?? 0;
  const diferencia = numero(valores.regularizacionPendiente) ?? 0;
  // Silent when nothing was entered in the project or when what was entered leaves no difference.
  if (!notable(final) || !notable(diferencia)) return [];
  // The pending amount is what remains after the one entered, so adding both gives the right
  // figure: 66.72 with -66.72 pending gives 0.00, which is what the project should hold.
  const falta = sumar([final, diferencia]);
  return [
    revisar(
      `La «Regularización de reajuste en la liquidación» de Proyecto (${f2(final)}) no es la que falta registrar (${f2(falta)}): corríjala, porque el saldo por cobrar la suma`,
      final,
      falta,
      "Proyecto",
    ),
  ];
}

function deIndicesACuenta({ db }: Lectura, { proyecto }: ProyectoLeido): ItemControl[] {
  // Sorting works on the array made by `filter`, so the order of the table is not altered. A row
  // without a period goes first, as 0, and is shown as «P—».
  const aCuenta = db
    .listado("reajuste_tipo")
    .filter(({ a_cuenta }) => texto(a_cuenta) !== "")
    .sort((a, b) => (a.per ?? 0) - (b.per ?? 0));
  if (aCuenta.length === 0) return [];
  const norma = cita(proyecto, "RLGCP 209.2", "RLCE 38.3 y 195", "D.S. 011-79-VC, art. 7 A a");
  const meses = aCuenta.map(({ per, a_cuenta }) => `P${per ?? "—"} (${texto(a_cuenta)})`).join(", ");
  return [
    informar(
      `Índices a cuenta (último publicado a la fecha de la solicitud de pago, ${norma}) en ${meses}: use «Completar índices» cuando el INEI publique los del mes y regularice`,
      aCuenta.length,
      0,
      "Reajuste",
    ),
  ];
}

/**
 * The first option of each list is offered as the expected value in the findings below, so
 * reordering the catalogue would change what they recommend.
 */
const [DIRECTO_CON_KA] = LISTAS.dedMetodo;
const [MATERIALES_FORMATO_21] = LISTAS.dmatMetodo;

function deAdelantos({ proyecto, txt, monto }: ProyectoLeido, conFormulaV2: boolean): ItemControl[] {
  const filas: ItemControl[] = [];
  const deduce = txt("ded_ad") === "Sí";
  // The materials advance uses its own amortization if it has one and otherwise the general one,
  // so leaving it empty is not a missing answer.
  const amortizacion = txt("amort_mat") || txt("amort");
  const utilizado = amortizacion === AMORT_MAT_UTILIZADO;
  // Compared by prefix, because the stored option carries the calculation expression after this
  // label.
  const textoDel7D = txt("dmat_metodo").startsWith(DMAT_TEXTO);
  const enEfectivo = monto("ad_dir") + monto("ad_av") > 0;

  // Needs a cash advance, direct or for additionals, and the deduction switched on; otherwise the
  // chosen method affects no amount.
  if (conFormulaV2 && enEfectivo && deduce && txt("ded_metodo").startsWith(DED_LITERAL))
    filas.push(
      revisar(
        "La norma deduce el reajuste que no corresponde por adelanto en efectivo desde el mes de su otorgamiento (Ka): D = A·(K/Ka − 1) (D.S. 011-79-VC art. 7 E mod. D.S. 006-86-VC; R.M. 050-87-VC-1400; Opinión 076-2010/DTN). El método «Literal 7 E: A·(K − 1)» omite el coeficiente Ka. Cambie «Deducción del reajuste por adelantos en efectivo» en Proyecto (con períodos cerrados, con «Cambios contractuales…»); los períodos cerrados no cambian",
        txt("ded_metodo"),
        DIRECTO_CON_KA,
        "Proyecto",
      ),
    );
  // Applies to public works even if the deduction is off, because it concerns how the advance is
  // amortized and not how the adjustment is deducted.
  if (conFormulaV2 && monto("ad_mat") > 0 && esPublico(txt("regimen")) && !utilizado)
    filas.push(
      revisar(
        `La norma amortiza el adelanto para materiales por el material utilizado en cada valorización, afectado por Ima/Imo (D.S. 022-80-VC art. 3; ${cita(proyecto, "RLGCP 180.2", "RLCE 183.2")}). Cambie «Amortización del adelanto para materiales» en Proyecto (con períodos cerrados, con «Cambios contractuales…»)`,
        amortizacion || "—",
        AMORT_MAT_UTILIZADO,
        "Proyecto",
      ),
    );
  // This finding and the last one cannot coincide: this one requires amortization by material used
  // and the other requires its absence.
  if (conFormulaV2 && monto("ad_mat") > 0 && utilizado && deduce && textoDel7D)
    filas.push(
      revisar(
        "La norma deduce el reajuste del adelanto para materiales hasta su total utilización en correspondencia con la amortización del D.S. 022-80-VC: «Formato 21: A·(Imr − Ima)/Imo» = amortización × (Imr − Ima)/Ima (D.S. 011-79-VC art. 7 D mod. D.S. 022-80-VC). La combinación «Texto del art. 7 D b» con «Material utilizado» mezcla bases de precios incompatibles. Cambie «Deducción por el adelanto para materiales» en Proyecto (con períodos cerrados, con «Cambios contractuales…»)",
        txt("dmat_metodo"),
        MATERIALES_FORMATO_21,
        "Proyecto",
      ),
    );
  // It depends on neither the calculation version nor an amount, so it only informs that the
  // chosen option has no effect.
  if (textoDel7D && !utilizado)
    filas.push(
      informar(
        "La deducción «Texto del art. 7 D b» solo cambia el cálculo con la amortización «Material utilizado»",
        amortizacion,
        AMORT_MAT_UTILIZADO,
        "Proyecto",
      ),
    );
  return filas;
}
