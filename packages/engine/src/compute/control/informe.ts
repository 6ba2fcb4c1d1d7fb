// El informe mensual: los indicadores y los importes del período de corte.
import { r2 } from "@marevia/shared/base/round";
import type { CalcInforme, Celda, FilaCal } from "../../tipos";
import { cat, cell, chk, div, iferror, isnum, N, num2, siNumero } from "../../util/xl";
import type { Ctx } from "../ctx";
import { filaDeCorte, type ObraValorizada, porcentaje } from "./comun";

/**
 * `rreg` carries its own sign: −10 lowers the result. What was withheld on account of advances is
 * subtracted only in version 2, and siNumero lets an empty `dav` or `dr` count as 0.
 */
function reajusteNeto(ctx: Ctx, f: FilaCal): number {
  const retenido = ctx.v2 ? siNumero(f.dav) + siNumero(f.dr) : 0;
  return r2(num2(f.reaj) - num2(f.ddir) - num2(f.dmat) + num2(f.rreg) - retenido);
}

/**
 * In version 2, 300 + 50 + 7 gives 357; version 1 would stop at 350.
 */
const amortizado = (ctx: Ctx, f: FilaCal): number =>
  num2(f.adir) + num2(f.amat) + (ctx.v2 ? siNumero(f.aav) : 0);

/**
 * The comparison is strict, so an SPI equal to the threshold is within it. A text such as "n.a."
 * adds no sentence.
 */
function lecturaSpi(ctx: Ctx, spi: Celda | undefined): string {
  if (!isnum(spi)) return "";
  return spi < N(ctx.P.pSPI)
    ? "El SPI está por debajo del umbral definido; documente causas y medidas."
    : "El SPI está dentro del umbral definido.";
}

/** `abiertos` son los asientos de la bitácora sin cerrar. */
export function informe(
  ctx: Ctx,
  { calendario, cdVigente }: Pick<ObraValorizada, "calendario" | "cdVigente">,
  abiertos: number,
): CalcInforme {
  const { pNombre, pResp, pSup } = ctx.P;
  // A function and not a value: without a valid cutoff it throws, and it has to do so inside each
  // cell or iferror, so that the report still comes out with its other fields.
  const fila = () => filaDeCorte(ctx, calendario);
  const columna = (c: keyof FilaCal) => () => chk(fila()[c]!);
  // chk makes an error held as the result count as a failure too, so it also ends in "Revisar".
  const oRevisar = (formula: () => Celda): Celda => iferror(() => chk(formula()), "Revisar");
  return {
    titulo: cell(() => {
      const { per, mes, estado } = fila();
      return cat(pNombre, " · Período ", per, " (", mes, ") · ", estado);
    }),
    izquierda: {
      cdvig: cdVigente,
      cdpa: cell(columna("cdpa")),
      cdea: oRevisar(columna("cdea")),
      avance: oRevisar(() => div(num2(fila().cdea), num2(cdVigente))),
      spi: oRevisar(columna("spi")),
      cra: oRevisar(columna("cra")),
      cpi: oRevisar(columna("cpi")),
    },
    derecha: {
      v: oRevisar(columna("v")),
      reajNeto: oRevisar(() => reajusteNeto(ctx, fila())),
      amort: oRevisar(() => amortizado(ctx, fila())),
      sub: oRevisar(columna("sub")),
      igv: oRevisar(columna("igv")),
      tot: oRevisar(columna("tot")),
      ret: oRevisar(columna("ret")),
      neto: oRevisar(columna("neto")),
    },
    lectura: iferror(() => {
      // Any failure here, be it the row, a percentage or the SPI, replaces the whole text, not
      // just its sentence.
      const { cdea, cdpa, spi } = fila();
      const avance = `El avance económico acumulado a costo directo es ${porcentaje(cdea, cdVigente)} frente a ${porcentaje(cdpa, cdVigente)} programado.`;
      return `${avance} ${lecturaSpi(ctx, chk(spi))} Bitácora: ${abiertos} ${abiertos === 1 ? "registro abierto" : "registros abiertos"}.`;
    }, "Complete contrato, programa y avances del período para generar la lectura."),
    firmas: { residente: pResp, supervisor: pSup },
  };
}
