// F-05 y F-13: las valorizaciones con sus índices definitivos y los intereses por pagos tardíos.
import type { ResultadoMotor } from "@marevia/engine/tipos";
import { importeVisible } from "@marevia/shared/base/centimos";
import { cita } from "@marevia/shared/norma/regimen";
import { notable, sumar } from "../../../servicios/cierre/liquidacion-contexto";
import type { LiquidacionF01 } from "../../../servicios/cierre/liquidacion-tipos";
import { cerradosDe } from "../../../servicios/cierre/metrado-final";
import { desgloseMetradoFinal } from "../../../servicios/cierre/metrado-final-desglose";
import { interesesLegales } from "../../../servicios/contrato/penalidades";
import { type Lectura, leerProyecto, numero } from "../../../servicios/filas";
import { porRegularizar } from "../../../servicios/indices/regularizaciones";
import type { FormatoLiquidacion } from "../formatos-tipos";

/**
 * Lists the closed periods with the adjustment fixed at closing beside the recalculated one, then
 * a row for the final measurement when its difference is notable. Open periods are left out of
 * both rows and totals.
 */
export function formatoF05(sesion: Lectura, r: ResultadoMotor, f01: LiquidacionF01): FormatoLiquidacion {
  const { proyecto, txt } = leerProyecto(sesion);
  const cerrados = cerradosDe(sesion);
  const filas = r.calendario
    .filter(({ per }) => cerrados.has(per))
    .map(f => {
      // Anything that doesn't read as a number counts as zero here, so one unusable deduction
      // doesn't spoil the subtraction.
      const monto = (valor: unknown) => numero(valor) ?? 0;
      // The adjustment less its four deductions, rounded once at the end: 50 − 4.48 − 10 − 0 − 0
      // gives 35.52.
      const reajNeto = importeVisible(
        monto(f.reaj) - monto(f.ddir) - monto(f.dmat) - monto(f.dav) - monto(f.dr),
      );
      // Null is kept apart from zero: zero means the recalculation changed nothing, null that
      // there is none, and then recalc stays empty too.
      const rsug = numero(f.rsug);
      return {
        ...{ per: f.per, mes: f.mes, v: monto(f.v), k: numero(f.k), reajNeto, kvig: numero(f.kvig), rsug },
        recalc: rsug === null ? null : importeVisible(reajNeto + rsug),
        pend: porRegularizar(r, f),
      };
    });
  // Difference in the valuation taken from the F-01 settlement; without that row it is zero and
  // only the periods count.
  const ajuste = f01.filas.find(({ clave }) => clave === "valorizacion")?.saldo ?? 0;
  const { reajMf, hayKDef, kUnico } = desgloseMetradoFinal(sesion, r);
  const conMetradoFinal = notable(ajuste);
  // The final measurement is adjusted only if the contract has adjustment, the difference is
  // notable and there is a definitive K. If any of these fails, its row shows the amount alone and
  // adds nothing to the adjustment totals.
  const seReajusta = txt("reaj") === "Sí" && conMetradoFinal && hayKDef;
  const reajuste = seReajusta ? reajMf : 0;
  // Nothing was closed for this row, so its whole adjustment is at once the recalculated amount,
  // the difference and what remains pending: 120 − 0 = 120.
  const delMetrado = seReajusta
    ? { reajNeto: 0, kvig: kUnico, recalc: reajuste, rsug: reajuste, pend: reajuste }
    : {};
  const tipoK = r.config.inei === true ? "num4" : "num3";
  // In the totals, a period without recalculation counts with its closed adjustment. With 100
  // closed and a difference of 5, plus 200 closed and no difference, recalc adds up to 105 + 200 =
  // 305, which is the 300 closed plus the 5 of rsug.
  return {
    id: "F-05",
    titulo: "F-05 · Valorizaciones recalculadas",
    cols: [
      { clave: "per", titulo: "Val. N°", tipo: "int", ancho: 7 },
      { clave: "mes", titulo: "Mes", ancho: 12 },
      { clave: "v", titulo: "Valorización (CD + GG + U)", tipo: "num", ancho: 14 },
      { clave: "k", titulo: "K del cierre", tipo: tipoK, ancho: 8 },
      { clave: "reajNeto", titulo: "Reajuste neto cerrado", tipo: "num", ancho: 13 },
      { clave: "kvig", titulo: "K con índices vigentes", tipo: tipoK, ancho: 9 },
      { clave: "recalc", titulo: "Reajuste neto recalculado", tipo: "num", ancho: 13 },
      { clave: "rsug", titulo: "Diferencia (regularización)", tipo: "num", ancho: 13 },
      { clave: "pend", titulo: "Pendiente de registrar", tipo: "num", ancho: 12 },
    ],
    filas: [...filas, ...(conMetradoFinal ? [{ mes: "Metrado final", v: ajuste, ...delMetrado }] : [])],
    total: {
      mes: "Total",
      v: sumar([...filas.map(({ v }) => v), ajuste]),
      reajNeto: sumar(filas.map(({ reajNeto }) => reajNeto)),
      recalc: sumar([...filas.map(({ recalc, reajNeto }) => recalc ?? reajNeto), reajuste]),
      rsug: sumar([...filas.map(({ rsug }) => rsug ?? 0), reajuste]),
      pend: sumar([...filas.map(({ pend }) => pend ?? 0), reajuste]),
    },
    nota: `Por período de origen: el reajuste neto de deducciones con los índices vigentes (definitivos) menos el del cierre es la regularización (${cita(proyecto, "RLGCP 209.2", "RLCE 38.3", "D.S. 011-79-VC, art. 7 A a, según contrato")}); la pendiente es la que no se registró en una valorización posterior ni en la liquidación.${conMetradoFinal ? " La fila «Metrado final» es la diferencia de la valorización con el metrado final (o el inventario), con la utilidad pactada y su reajuste polinómico definitivo." : ""}`,
  };
}

/**
 * One row per late payment given by interesesLegales. Only the interest is totalled, and a row
 * whose interest is unknown adds zero to it while its own cell stays empty.
 */
export function formatoF13(sesion: Lectura): FormatoLiquidacion {
  // Each row is copied, so changing a cell of the table doesn't alter the object that
  // interesesLegales returned.
  const filas = interesesLegales(sesion).map(fila => ({ ...fila }));
  return {
    id: "F-13",
    titulo: "F-13/F-14 · Intereses legales",
    cols: [
      { clave: "ref", titulo: "Ref.", ancho: 8 },
      { clave: "per", titulo: "Val. N°", tipo: "int", ancho: 7 },
      { clave: "concepto", titulo: "Concepto", ancho: 14 },
      { clave: "importe", titulo: "Importe pagado", tipo: "num", ancho: 13 },
      { clave: "vence", titulo: "Fecha legal de pago", tipo: "fecha", ancho: 11 },
      { clave: "pago", titulo: "Fecha de pago", tipo: "fecha", ancho: 11 },
      { clave: "dias", titulo: "Días", tipo: "int", ancho: 6 },
      { clave: "factor", titulo: "Factor", tipo: "num4", ancho: 9 },
      { clave: "interes", titulo: "Interés", tipo: "num", ancho: 12 },
      { clave: "metodo", titulo: "Método", ancho: 18 },
    ],
    filas,
    total: { ref: "Total", interes: sumar(filas.map(({ interes }) => interes ?? 0)) },
    nota: "Pagos de valorizaciones confirmados después de su fecha límite (Cobros: «Vence»). Interés referencial con la tasa o los factores acumulados registrados en Proyecto; los reajustes por regularizar no generan intereses.",
  };
}
