// Qué texto del Reglamento de la Ley 30225 rige una obra: depende de la fecha de su convocatoria.
import { isIsoDate } from "../base/dates";
import { regimenDe } from "./regimen";

/** D.S. 162-2021-EF. */
const VIGENCIA_DS162 = "2021-07-12";
/** D.S. 234-2022-EF. */
const VIGENCIA_DS234 = "2022-10-28";

type Obra = { readonly regimen?: unknown; readonly fecha_conv?: unknown } | null | undefined;

export const rlceAnterior162 = (obra: Obra): boolean =>
  isIsoDate(obra?.fecha_conv) && obra.fecha_conv < VIGENCIA_DS162;

/** Lo que hay que cotejar con las bases antes de tramitar; null cuando rige el texto consolidado. */
export function revisionVersionRlce(obra: Obra): string | null {
  if (regimenDe(obra) !== "Ley 30225") return null;
  const convocatoria = obra?.fecha_conv;
  const inicio = "Revisar la versión del RLCE aplicable: ";
  if (!isIsoDate(convocatoria))
    return `${inicio}falta la fecha de convocatoria. Se muestra el texto consolidado con sus modificatorias; coteje las bases y el contrato antes de tramitar.`;
  if (convocatoria < VIGENCIA_DS162)
    return `${inicio}convocatoria anterior al 12/07/2021. El comité conserva el plazo anterior de dos días hábiles; coteje las bases y el contrato para las demás reglas modificadas. No se alteran los cierres.`;
  if (convocatoria < VIGENCIA_DS234)
    return `${inicio}convocatoria anterior al D.S. 234-2022-EF. Coteje con las bases y el contrato las citas de oferta, suspensión y consultas del texto consolidado. No se alteran los cierres.`;
  return null;
}
