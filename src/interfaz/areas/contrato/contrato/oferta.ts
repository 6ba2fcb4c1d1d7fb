// Importar los precios de la oferta del contratista a las partidas del contrato.
import { operarConConfirmacion } from "../../../kit/dialogos";

/** Pide el archivo de la oferta y pone sus precios en el contrato; nulo si no se llegó a aplicar. */
export const importarPreciosOferta = () =>
  operarConConfirmacion("contrato:oferta", {}, "Precios de la oferta", "Aplicar", { devolver: ["lineas"] });
