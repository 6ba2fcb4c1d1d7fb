// Las planillas de metrados impresas: la completa, la de acero, el resumen y la de sectores.
import { soloTexto } from "@marevia/shared/base/leer";
import { TITULOS } from "../../claves";
import type { CtxReporte, Cuerpo } from "../../contexto";
import { pdfAcero } from "./metrados-acero";
import { modeloMetrados } from "./metrados-modelo";
import type { CuerpoPlanilla } from "./metrados-piezas";
import { pdfPlanilla, pdfResumen } from "./metrados-planilla";
import { pdfSector } from "./metrados-sector";

/**
 * Ties the title and page orientation to the function that renders the body, so cuerpoMetrados can
 * switch between kinds of sheet without branching.
 */
interface TipoPdf {
  readonly titulo: string;
  readonly horizontal: boolean;
  readonly cuerpo: CuerpoPlanilla;
}
const PLANILLA: TipoPdf = { titulo: TITULOS.metrados, horizontal: true, cuerpo: pdfPlanilla };
/**
 * The keys are the values opciones.tipo may take. A missing or unknown one falls back to PLANILLA
 * in cuerpoMetrados instead of failing.
 */
export const TIPOS_PDF: ReadonlyMap<string, TipoPdf> = new Map([
  ["planilla", PLANILLA],
  ["acero", { titulo: "Planilla de acero", horizontal: true, cuerpo: pdfAcero }],
  ["resumen", { titulo: "Resumen de metrados", horizontal: false, cuerpo: pdfResumen }],
  ["sector", { titulo: "Metrado por sector", horizontal: false, cuerpo: pdfSector }],
]);

export function cuerpoMetrados({ sesion, motor, opciones }: CtxReporte): Cuerpo {
  // An empty value becomes null, which is also what planillaYResumen passes to its bodies. The
  // same null leaves the subtitle out of the result.
  const esp = soloTexto(opciones.esp) || null;
  const { cuerpo, titulo, horizontal } = TIPOS_PDF.get(soloTexto(opciones.tipo)) ?? PLANILLA;
  return {
    cuerpo: cuerpo(modeloMetrados(sesion, motor), esp),
    titulo,
    horizontal,
    ...(esp ? { subtitulo: `Especialidad: ${esp}` } : {}),
  };
}

/** Dentro del expediente de costos. */
export function planillaYResumen({ sesion, motor }: CtxReporte): string {
  // The model is built once and handed to both bodies, so the sheet and its summary start from the
  // same data.
  const modelo = modeloMetrados(sesion, motor);
  return `${pdfPlanilla(modelo, null)}<h3 class="salto">Resumen de metrados</h3>${pdfResumen(modelo, null)}`;
}
