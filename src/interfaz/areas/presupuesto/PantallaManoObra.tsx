// La pantalla de Mano de obra: el jornal de cada categoría y su costo por hora-hombre.
import { COLUMNAS_GRILLA } from "../../columnas";
import type { FilaGrilla } from "../../grilla/tipos";
import { useEstado } from "../../nucleo/estado";
import { numeroOGuion } from "../../nucleo/formato";
import { PantallaTabla } from "../../tabla/PantallaTabla";
import { BandaManoObra } from "./mano-obra/BandaManoObra";
import { BloquesManoObra } from "./mano-obra/BloquesManoObra";

/**
 * Shows the labour categories as an editable table, with a band of actions above and further
 * blocks below, both fed by the data of the same view. International mode changes the explanatory
 * note here, while the columns, the view and the table stay the same. The screen calculates
 * nothing itself: day and hour costs arrive in the rows.
 */
const NOTA =
  "Costo de la hora-hombre de construcción civil desde sus componentes: costo por día = jornal básico + BUC + beneficios y aportes (según su base) + movilidad; hh = costo por día ÷ jornada. La tabla 2026 (R.M. 197-2025-TR, vigente del 01/01/2026 al 31/12/2026) trae los jornales, la BUC, la movilidad y los componentes verificados; los demás quedan sin valor para que los registre con su fuente. No se usa un % único de «leyes sociales».";
const NOTA_INTERNACIONAL =
  "Costo de la hora-hombre de construcción desde sus componentes: costo por día = jornal básico + bonificaciones + prestaciones y aportes del empleador + movilidad; hh = costo por día ÷ jornada. Use «Cargar plantilla internacional» para iniciar con categorías y cargas sociales editables según la legislación o convenio local.";

/**
 * An absent category becomes empty text, because a template string would otherwise print
 * "undefined"; the three amounts go through numeroOGuion for the same reason.
 */
const contexto = ({ cat, jornal, dia, hh }: FilaGrilla): string =>
  `${cat ?? ""} — jornal ${numeroOGuion(jornal)} · por día ${numeroOGuion(dia)} · hh ${numeroOGuion(hh)}`;

export function PantallaManoObra() {
  // Read through the state hook, so the note follows the mode if it changes while the screen is
  // open.
  const internacional = useEstado(e => e.modoInternacional);
  return (
    <PantallaTabla
      titulo="Mano de obra"
      vista="mano_obra"
      tabla="mo_categorias"
      columnas={COLUMNAS_GRILLA.mo_categorias}
      idGrid="mo-categorias"
      nota={internacional ? NOTA_INTERNACIONAL : NOTA}
      contexto={contexto}
      arriba={datos => <BandaManoObra datos={datos} />}
      abajo={datos => <BloquesManoObra datos={datos} />}
    />
  );
}
