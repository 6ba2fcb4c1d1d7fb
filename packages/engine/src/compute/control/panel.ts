// El panel de la obra: el estado del período de corte, sus indicadores y los datos de los gráficos.
import type { CalcPanel, Celda, FilaCal } from "../../tipos";
import {
  blank,
  cat,
  cell,
  chk,
  div,
  eq,
  FIXED,
  iferror,
  isErr,
  isnum,
  le,
  N,
  NAE,
  num2,
  str,
} from "../../util/xl";
import type { Ctx } from "../ctx";
import { filaDeCorte, type ObraValorizada, porcentaje, sumarCostos, TIPOS_COSTO } from "./comun";

export interface DatosPanel extends ObraValorizada {
  /** Comprobaciones de la revisión que bloquean el cierre. */
  bloqueos: number;
  listoParaCerrar: boolean;
  /** Contrato vigente con IGV. */
  totalVigente: Celda;
  capitulos: readonly { readonly item: Celda; readonly desc: Celda; readonly vig: Celda }[];
}

/**
 * The charts get exactly this many slots, filled or not; chapters after the twelfth are not shown.
 */
const CAPITULOS = 12;
const LETRAS = 24;

function estadoDe(ctx: Ctx, d: DatosPanel): Celda {
  // Without a valid cut there is no calendar row to read, so the request to choose one is returned
  // before filaDeCorte is called.
  if (isErr(ctx.Corte)) return `Elija el período de corte (1 a ${ctx.np}) en la celda de la derecha`;
  // The last two parts are spread from arrays that may be empty, so an absent notice leaves no
  // loose separator in the joined text.
  return cell(() => {
    const { per, mes, estado } = filaDeCorte(ctx, d.calendario);
    return [
      cat("Período ", per),
      str(mes),
      str(estado),
      `Cierres: ${d.cerrados}`,
      `Bloqueos en Revisión: ${d.bloqueos}`,
      ...(ctx.cfgOK ? [] : ["Complete la configuración del proyecto"]),
      ...(d.listoParaCerrar ? ["Listo para cerrar"] : []),
    ].join(" · ");
  });
}

function textoSpi(ctx: Ctx, spi: Celda): string {
  // The threshold itself passes: with pSPI at 0.8, an index of 0.79 is below it and 0.8 is within
  // it.
  if (!isnum(spi)) return "Sin programa al corte";
  const umbral = N(ctx.P.pSPI);
  return `${spi < umbral ? "Por debajo del" : "Dentro del"} umbral (${FIXED(umbral, 2)})`;
}

function textoCpi(cpi: Celda): string {
  if (!isnum(cpi)) return "Sin costos reales registrados";
  // A ratio of exactly 1 counts as within what was valued.
  return cpi < 1 ? "Costo real mayor que lo valorizado" : "Costo real dentro de lo valorizado";
}

export function panel(ctx: Ctx, d: DatosPanel): CalcPanel {
  const { pNombre, pCliente } = ctx.P;
  const { cdVigente } = d;
  // A function and not a value, so the row is looked up inside each formula and a failure there
  // stays within the iferror of that indicator.
  const fila = () => filaDeCorte(ctx, d.calendario);
  // Reads one column of the cut row through chk. For the progress indicator, a cdea of 1,000 over
  // a cdVigente of 5,000 gives 0.2.
  const columna = (c: keyof FilaCal): Celda => chk(fila()[c]!);
  // A main figure that fails shows "REVISAR", while its subtitle, built with texto below, is just
  // left empty.
  const valor = (formula: () => Celda) => iferror(() => chk(formula()), "REVISAR");
  const texto = (formula: () => string) => iferror(formula, "");
  // An empty slot becomes null here, and later an empty label with NAE as its value, so labels and
  // values keep the same length and order.
  const capitulos = Array.from({ length: CAPITULOS }, (_, i) => {
    const capitulo = d.capitulos[i];
    return capitulo && !blank(capitulo.item) ? capitulo : null;
  });
  return {
    titulo: blank(pNombre)
      ? "Configure el proyecto en la hoja Proyecto"
      : cat(pNombre, ...(blank(pCliente) ? [] : [" · ", pCliente])),
    estado: estadoDe(ctx, d),
    kpis: {
      contrato: valor(() => d.totalVigente),
      contratoSub: texto(() => `Costo directo vigente: ${FIXED(cdVigente, 2)}`),
      avance: valor(() => (eq(cdVigente, 0) ? "n.a." : div(num2(columna("cdea")), num2(cdVigente)))),
      avanceSub: texto(() => `Programado al corte: ${porcentaje(columna("cdpa"), cdVigente)}`),
      neto: valor(() => columna("neto")),
      netoSub: texto(() => {
        const { per, mes, estado } = fila();
        return cat("Valorización N° ", per, " · ", mes, " · ", estado);
      }),
      spi: valor(() => columna("spi")),
      spiSub: texto(() => textoSpi(ctx, columna("spi"))),
      cpi: valor(() => columna("cpi")),
      cpiSub: texto(() => textoCpi(columna("cpi"))),
    },
    capCat: capitulos.map(c => (c ? cell(() => cat(c.item, " ", str(c.desc).slice(0, LETRAS))) : "")),
    capVal: capitulos.map(c => (c ? c.vig : NAE)),
    costoTipo: TIPOS_COSTO.map(tipo =>
      cell(() => sumarCostos(d, (f, per) => eq(f.tipo, tipo) && le(per, ctx.Corte))),
    ),
  };
}
