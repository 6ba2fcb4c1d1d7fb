// La pantalla de Recursos: el catálogo de materiales, mano de obra, equipos y subcontratos, con sus precios.
import { conImpuesto, etiquetaImpuesto } from "@marevia/shared/texto/internacional";
import { COLUMNAS_GRILLA } from "../../columnas";
import type { FilaGrilla } from "../../grilla/tipos";
import { numeroOGuion } from "../../nucleo/formato";
import { PantallaTabla } from "../../tabla/PantallaTabla";
import { unirPartes } from "./textos";

const NOTA =
  "Precios sin IGV. Tipo: Mano de obra, Material, Equipo o Subcontrato. Para herramientas como % de la mano de obra use la unidad %MO (el precio se calcula en el APU). IU: código del Índice Unificado del INEI. Para un adicional registre el precio base y en Sustento escriba [Deflactación AAAA-MM AAAA-MM precio Io Ip enlace] seguido del documento. Indique primero el mes base y luego el de pacto. El enlace es obligatorio al cruzar diciembre de 2025.";

/**
 * Text that identifies the selected resource: code, description and unit before the dash; type,
 * price and index after it. An empty iu is passed as it is, without the "IU" prefix, so that no
 * label stands without its value.
 */
const contexto = ({ cod, desc, und, tipo, precio, iu }: FilaGrilla): string =>
  `${unirPartes(cod, desc, und)} — ${unirPartes(tipo, `Precio sin ${etiquetaImpuesto()} ${numeroOGuion(precio)}`, iu && `IU ${iu}`)}`;

/**
 * A component and not a fixed element, so conImpuesto is applied to the note on each render.
 * Computed once at module level, the text would keep the tax name in force when the module loaded.
 */
export const PantallaRecursos = () => (
  <PantallaTabla
    titulo="Recursos"
    vista="recursos"
    tabla="recursos"
    columnas={COLUMNAS_GRILLA.recursos}
    xlsx="insumos"
    xlsxRotulo="Relación de insumos"
    nota={conImpuesto(NOTA)}
    contexto={contexto}
  />
);
