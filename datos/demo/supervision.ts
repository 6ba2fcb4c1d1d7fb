// Lo que el inspector informó sobre la valorización de abril.
import type { Registro } from "./tipos";

/**
 * `checklist` is a single JSON text. The two spreads merge into one flat object of ten marks; a
 * key repeated in the second would replace the one in the first.
 */
export const INFORME_DE_ABRIL: Registro<"sup_informe"> = {
  f_informe: "2026-05-08",
  ruta: "Sin afectación de la ruta crítica",
  calidad:
    "El concreto de las zapatas llegó al 80 % de su resistencia a los 7 días. El relleno alcanzó el 96 % del Proctor modificado.",
  recomendacion: "Los metrados coinciden con lo ejecutado. Se recomienda pagar la valorización N° 1.",
  checklist: JSON.stringify({
    ...{ metrados: true, especificaciones: true, calidad: true, fotos: true, cuaderno: true },
    ...{ personal: true, seguridad: true, programa: true, penalidades: true, planos: true },
  }),
};
