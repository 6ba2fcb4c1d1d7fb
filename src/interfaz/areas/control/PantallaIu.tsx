// El catálogo de índices unificados (IU) del INEI; fuera del Perú, de índices de precios.
import { COLUMNAS_GRILLA } from "../../columnas";
import { useEstado } from "../../nucleo/estado";
import { PantallaTabla } from "../../tabla/PantallaTabla";

/**
 * Shows the price index catalogue as a plain editable table, choosing its title and note by the
 * international mode.
 */
const NOTA =
  "Catálogo de códigos del INEI para asignar cada recurso a su Índice Unificado. Puede completarse o corregirse según la publicación vigente del INEI. Los valores mensuales de los índices se ingresan en Reajuste (o con Completar índices).";
const NOTA_INTERNACIONAL =
  "Catálogo de códigos de índices de precios de construcción para agrupar cada recurso en la fórmula polinómica de reajuste. Puede adaptarlos según los índices estadísticos oficiales de su país.";

export function PantallaIu() {
  // Read as a subscription, so switching mode changes the title and note at once. The view, the
  // table and the columns are the same in both modes.
  const internacional = useEstado(e => e.modoInternacional);
  return (
    <PantallaTabla
      titulo={internacional ? "Índices de precios" : "Índices IU"}
      vista="iu"
      tabla="iu"
      columnas={COLUMNAS_GRILLA.iu}
      nota={internacional ? NOTA_INTERNACIONAL : NOTA}
    />
  );
}
