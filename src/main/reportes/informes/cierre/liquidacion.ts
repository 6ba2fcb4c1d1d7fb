// La conciliación de la liquidación y, aparte, el resultado económico del contratista.
import type { HojaLiquidacion, ResultadoMotor } from "@marevia/engine/tipos";
import { conImpuesto } from "@marevia/shared/texto/internacional";
import type { Proyecto } from "../../../servicios/filas";
import { firmas, firmasRoles } from "../../firmas";
import { esc, n4 } from "../../pagina";
import { celda, seccion } from "../../piezas";

type Filas = HojaLiquidacion["filas"];
/** La liquidación ya es la que se presenta. */
type Resultado = Pick<ResultadoMotor, "liquidacion">;

/** Lo que el contratista no entrega con la liquidación. */
export const seccionInterna = (seccion: string): boolean => seccion.startsWith("RESULTADO");

/**
 * Only the first letter keeps its case: "SALDOS" becomes "Saldos".
 */
export const tituloSeccion = (seccion: string): string =>
  seccion.slice(0, 1) + seccion.slice(1).toLowerCase();

/** Lo que se busca primero. */
const RESULTADOS: ReadonlySet<string> = new Set(["Neto valorizado", "Saldo neto por cobrar"]);

/**
 * Expects the rows in the order they are to be printed, as it neither sorts nor merges them.
 */
function tablasLiquidacion(filas: readonly Filas[number][], moneda: string): string {
  const bloques: { nombre: string; html: string }[] = [];
  for (const { seccion: nombre, rotulo, valor } of filas) {
    // A new block opens when the section differs from the previous row's. SALDOS, OTROS, SALDOS
    // therefore gives three blocks, two with the same title.
    if (bloques.at(-1)?.nombre !== nombre) bloques.push({ nombre, html: "" });
    // The currency goes only before numbers; a text value such as an error mark passes through n4
    // alone.
    const importe = typeof valor === "number" ? `${esc(moneda)} ${n4(valor)}` : n4(valor);
    // The match is made on the original label, before conImpuesto can alter it.
    const estilo = RESULTADOS.has(rotulo) ? ' style="font-weight:700"' : "";
    // A last block is sure to exist, because the first row has already opened one above.
    bloques.at(-1)!.html += `<tr${estilo}><td>${esc(conImpuesto(rotulo))}</td>${celda(importe)}</tr>`;
  }
  return bloques
    .map(({ nombre, html }) => {
      const tabla = `<table class="resumen" style="width:75%"><colgroup><col><col style="width:92pt"></colgroup><tbody>${html}</tbody></table>`;
      return seccion(tituloSeccion(nombre), tabla, "bloque");
    })
    .join("");
}

export function liquidacion(r: Resultado, moneda: string, proyecto: Proyecto): string {
  const { filas, estado } = r.liquidacion;
  // resultadoInterno applies the same test without the negation, so each row falls into exactly
  // one of the two documents.
  const delContrato = filas.filter(({ seccion }) => !seccionInterna(seccion));
  return `<div class="sub">Conciliación de la liquidación</div>${tablasLiquidacion(delContrato, moneda)}
<div class="bloque"><p><b>${esc(estado)}</b></p>${firmas(proyecto)}</div>`;
}

const NOTA_INTERNA =
  "Resultado a costo directo de los períodos cerrados: costo directo valorizado menos el costo real registrado en Costos. Es información de gestión del contratista; no la firma el supervisor ni se presenta con la liquidación.";

export function resultadoInterno(r: Resultado, moneda: string): string {
  const { filas, firmas: quienes } = r.liquidacion;
  const internas = filas.filter(({ seccion }) => seccionInterna(seccion));
  // Only the resident is taken from the sheet's signers, in keeping with the note that the
  // supervisor does not sign this result.
  return `<div class="sub"><b>Uso interno: no forma parte de la liquidación del contrato.</b></div>${tablasLiquidacion(internas, moneda)}
<div class="nota">${NOTA_INTERNA}</div><div style="width:50%;margin:auto">${firmasRoles([{ nombre: quienes.residente, rol: "Residente de obra" }])}</div>`;
}
