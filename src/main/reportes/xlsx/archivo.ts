// De un libro vacío a los bytes de su archivo.
import { createRequire } from "node:module";
import type { Cell, Workbook } from "exceljs";

/**
 * La biblioteca tarda en cargar y se pide al exportar. Sin espera, para que las hojas se armen con la obra
 * tal como está al pedirlas.
 */
export function nuevoLibro(): Workbook {
  const { Workbook }: typeof import("exceljs") = createRequire(import.meta.url)("exceljs");
  return new Workbook();
}

const MAX_TEXTO = 32_767;
const MAX_FORMULA = 8192;

/** Lo que haría que la hoja de cálculo diera el archivo por dañado. */
function sanear(celda: Cell): void {
  const { value } = celda;
  if (typeof value === "number") {
    if (!Number.isFinite(value)) celda.value = null;
  } else if (typeof value === "string") {
    if (value.length > MAX_TEXTO) celda.value = `${value.slice(0, MAX_TEXTO - 1)}…`;
  } else if (celda.formula) {
    const { formula, result } = celda;
    const falla = typeof result === "number" && !Number.isFinite(result);
    if (formula.length > MAX_FORMULA) celda.value = falla ? null : result;
    else if (falla) celda.value = { formula };
  }
}

export async function bytesDelLibro(libro: Workbook): Promise<Uint8Array> {
  libro.eachSheet(hoja => hoja.eachRow(fila => fila.eachCell(sanear)));
  libro.calcProperties.fullCalcOnLoad = true;
  return (await libro.xlsx.writeBuffer()) as unknown as Uint8Array;
}
