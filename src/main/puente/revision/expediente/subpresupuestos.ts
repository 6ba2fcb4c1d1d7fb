// Los subpresupuestos del expediente: sus códigos, sus partidas y el pie de cada uno.

import { r2 } from "@marevia/shared/base/round";
import { cifra } from "@marevia/shared/texto/formato-num";
import { type ItemControl, revisar, segun, sinGravedad } from "../../../servicios/item-control";
import type { Expediente } from "./datos";

/**
 * Rows accumulate in filas block by block, so their order in the result is the order of the
 * blocks. An inactive or absent subp gives an empty list, and nothing after that guard has to
 * check subp again.
 */
export function controlesDeSubpresupuestos({ subp, gastosSubp, contrato }: Expediente): ItemControl[] {
  if (!subp?.activo) return [];
  const filas = subp.filas
    .filter(({ est }) => est.startsWith("Revisar"))
    .map(({ cod, est }) =>
      revisar(`Subpresupuesto ${cod}: ${sinGravedad(est)}`, cod, "OK", "Subpresupuestos"),
    );
  const { n } = subp.sinSubp;
  // The else further down makes the two findings exclusive: while some item has no subpresupuesto,
  // the mismatch of the sum is not reported as well.
  if (n > 0)
    filas.push(
      revisar(
        `${segun(n, "Una partida no tiene", `${n} partidas no tienen`)} subpresupuesto. Con subpresupuestos, cada partida pertenece a uno y a su fórmula polinómica (D.S. 011-79-VC, art. 4). Asígnelas en Partidas y APU`,
        n,
        "0",
        "Partidas y APU",
      ),
    );
  // Sin un precio no hay costo directo con que comparar, y de eso ya se avisa.
  else if (subp.cd !== null && !subp.cuadra)
    filas.push(
      revisar(
        "La suma de los subpresupuestos no es el costo directo del presupuesto",
        "Diferencia",
        "0.00",
        "Subpresupuestos",
      ),
    );
  if (subp.pieModo === "Pie por subpresupuesto" && subp.pieFalta)
    filas.push(
      revisar(
        `Pie por subpresupuesto (GG, utilidad e IGV propios de cada uno): ${subp.pieFalta}`,
        "Pie por subpresupuesto",
        "Pie general",
        "Proyecto",
      ),
    );

  // Con el contrato aprobado, sus tasas ya no siguen al desagregado. Un céntimo es del redondeo del pie.
  const distintos = gastosSubp.filter(
    ({ gastos, delPresupuesto }) =>
      delPresupuesto !== null && Math.abs(r2(gastos.total - delPresupuesto)) > 0.01,
  );
  // Compared only while there are no contract rows. With rows present, these differences are left
  // out of the list.
  if (contrato.length === 0 && distintos.length > 0) {
    // Nulls add 0. Both sums run over the same distintos, so the two amounts in the message cover
    // the same codes.
    const suma = (montos: readonly (number | null)[]) =>
      cifra(montos.reduce<number>((s, m) => s + (m ?? 0), 0));
    const enPresupuesto = suma(distintos.map(({ delPresupuesto }) => delPresupuesto));
    const desagregados = suma(distintos.map(({ gastos }) => gastos.total));
    filas.push(
      revisar(
        `Los gastos generales de ${distintos.map(({ cod }) => cod).join(", ")} suman ${enPresupuesto} en el presupuesto y ${desagregados} en su desagregado: su tasa es de antes de cambiar el presupuesto o el desagregado. Pulse «Tasas desde el desagregado» en Subpresupuestos`,
        enPresupuesto,
        desagregados,
        "Subpresupuestos",
      ),
    );
  }

  const total = subp.pie?.tot ?? null;
  const alternativa = subp.sumaAlternativa?.tot ?? null;
  // All four conditions are needed for a comparison. As these are constants, testing comparable
  // also narrows total and alternativa to numbers for the arithmetic below.
  const comparable = subp.pieMotor && !subp.sumaPies && total !== null && alternativa !== null;
  // Half a cent is the threshold, so floating-point residue is ignored while a real cent counts:
  // 1000.00 against 1000.01 is reported, with a difference of 0.01.
  if (comparable && Math.abs(alternativa - total) >= 0.005) {
    // The extra advice is added only when contract rows exist; otherwise the empty text leaves the
    // sentence unchanged.
    const conDocumento =
      contrato.length > 0
        ? " (con el contrato aprobado cambia el monto del contrato: use «Cambios contractuales…» con su documento)"
        : "";
    filas.push(
      revisar(
        `Pie por subpresupuesto: el GG, la utilidad y el IGV se redondean una vez sobre el total (criterio anterior; total ${cifra(total)}). La suma de los pies de cada subpresupuesto (D.S. 011-79-VC, art. 4) da ${cifra(alternativa)} (diferencia ${cifra(alternativa - total)}). Para usarla, elija «Suma de los pies de cada subpresupuesto» en Proyecto → «Pie por subpresupuesto: redondeo»${conDocumento}`,
        cifra(total),
        cifra(alternativa),
        "Proyecto",
      ),
    );
  }
  return filas;
}
