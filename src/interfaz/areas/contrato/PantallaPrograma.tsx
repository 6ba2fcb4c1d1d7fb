// La programación valorizada: en qué meses se ejecuta cada partida del contrato y por cuánto.
import { conTitulos, esSintetica } from "@marevia/shared/metrados/agrupar";
import { COLUMNAS_GRILLA } from "../../columnas";
import type { FilaGrilla } from "../../grilla/tipos";
import { numeroOGuion, textoCadena, textoConteo, unirPuntos } from "../../nucleo/formato";
import { PantallaTabla } from "../../tabla/PantallaTabla";
import { claseFilaTitulo, conSangria } from "../../textos/filas";
import { AccesosPlan } from "../gestion/cronograma/AccesosPlan";
import { AvisoActualizacionPrograma } from "./programa/AvisoActualizacion";
import { GanttMensual } from "./programa/GanttMensual";
import type { DatosPrograma } from "./programa/gantt";
import { TablaRegla80, VersionesPrograma } from "./programa/VersionesPrograma";
import "./programa/programa.css";

/**
 * This text states the rule the user must keep: the percentages of one partida add up to 100
 * across its tramos. Nothing here checks that sum. Two rows of 60% and 40% complete a partida, and
 * a single row with an empty percentage already counts as 100%.
 */
const NOTA =
  "Distribución del costo directo vigente por período (mes calendario), agrupada por los títulos del presupuesto. Una partida puede tener varios tramos (filas) con su porcentaje; la suma por partida debe ser 100%. Porcentaje vacío = 100%.";

/**
 * Only the pdesc column is wrapped by conSangria, and the rest pass through untouched. Computing
 * the list once at module level keeps the same array reference across renders.
 */
const COLUMNAS = COLUMNAS_GRILLA.programa.map(columna =>
  columna.campo === "pdesc" ? conSangria(columna) : columna,
);

/**
 * The titles come with the view's data, not from the rows, so both arguments are needed. mprog is
 * the one field named for summing, which is why a title row can show an amount of its own.
 */
const agrupar = (filas: readonly FilaGrilla[], { titulos }: DatosPrograma): readonly FilaGrilla[] =>
  conTitulos(filas, titulos, {
    // The budget item lives in _item, while par is the field that receives the code on a title
    // row.
    item: ({ _item }) => textoCadena(_item),
    campoItem: "par",
    campoDesc: "pdesc",
    sumas: ["mprog"],
  });

/**
 * Synthetic title rows return early because they have no start or duration to describe. On
 * ordinary rows, ini and dur are used only when they are numbers; otherwise an empty string goes
 * to unirPuntos. With ini 3 and dur 2 the text carries "Inicio P3" and a count of two months.
 */
function contexto(fila: FilaGrilla): string {
  const { par, pdesc, ini, dur, mprog } = fila;
  if (esSintetica(fila)) return `${par} ${pdesc} — Monto programado ${numeroOGuion(mprog)}`;
  return `${unirPuntos(par, pdesc)} — ${unirPuntos(
    typeof ini === "number" ? `Inicio P${ini}` : "",
    typeof dur === "number" ? textoConteo(dur, "mes", "meses") : "",
    `Monto del tramo ${numeroOGuion(mprog)}`,
  )}`;
}

export const PantallaPrograma = () => (
  <PantallaTabla
    titulo="Programación valorizada"
    vista="programa"
    tabla="programa"
    columnas={COLUMNAS}
    transformar={agrupar}
    claseFila={claseFilaTitulo}
    contexto={contexto}
    nota={NOTA}
    acciones={<AccesosPlan />}
    arriba={datos => <AvisoActualizacionPrograma datos={datos} />}
    abajo={datos =>
      (datos._cab.np ?? 0) > 0 && (
        <>
          <GanttMensual datos={datos} />
          <VersionesPrograma datos={datos} />
          <TablaRegla80 {...datos} />
        </>
      )
    }
  />
);
