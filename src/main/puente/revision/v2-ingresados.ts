// Los montos que el usuario escribió en el Calendario en lugar de los del programa.
import type { FilaCalendario } from "@marevia/engine/tipos";
import { cita } from "@marevia/shared/norma/regimen";
import { f2 } from "@marevia/shared/texto/formato-num";
import { numero, texto } from "../../servicios/filas";
import { notable } from "../../servicios/indices/regularizaciones";
import { type ItemControl, informar, revisar } from "../../servicios/item-control";
import type { ObraV2 } from "./obra";

/**
 * The three checks are independent and may name the same period, for instance when a typed amount
 * has no effect and the subtotal is negative too.
 */
export const montosIngresados = (obra: ObraV2): ItemControl[] => [
  ...noCalculados(obra),
  ...sinEfecto(obra),
  ...subtotalesNegativos(obra),
];

const documento = ({ drdoc }: FilaCalendario): string => texto(drdoc);

/**
 * The keys are the marks found in a period's "ingresados". For "dr" the amount shown is the
 * adjustment, draj, not the whole retention of the period.
 */
const LINEAS: Readonly<Record<string, (fila: FilaCalendario) => string>> = {
  aav: fila => `amortización del adelanto por avance ${f2(fila.aav)}`,
  dav: fila => `deducción de reajuste del adelanto por avance ${f2(fila.dav)}`,
  dr: fila => `ajuste de la retención por atraso ${f2(fila.draj)} (${documento(fila) || "sin documento"})`,
};

function noCalculados({ hastaElCorte }: ObraV2): ItemControl[] {
  const lineas = hastaElCorte.flatMap(fila =>
    (fila.ingresados ?? []).flatMap(clave => {
      // A mark without an entry in the table produces no line, so it is neither listed nor counted
      // in the result.
      const linea = LINEAS[clave]?.(fila);
      return linea ? [`P${fila.per} ${linea}`] : [];
    }),
  );
  if (lineas.length === 0) return [];
  // One undocumented adjustment up to the cut is enough to turn the whole row from informative to
  // revision and to change its advice, even if the other amounts have their support.
  const sinDocumento = hastaElCorte.some(fila => fila.ingresados?.includes("dr") && !documento(fila));
  const consejo = sinDocumento
    ? "Registre el documento que sustenta cada ajuste de la retención (columna «Documento del ajuste de retención»)"
    : "Verifique que coincidan con lo aprobado por la entidad";
  return [
    (sinDocumento ? revisar : informar)(
      `Montos ingresados a mano en Calendario, que no calculó el programa: ${lineas.join("; ")}. ${consejo}`,
      lineas.length,
      "—",
      "Calendario",
    ),
  ];
}

function sinEfecto({ hastaElCorte }: ObraV2): ItemControl[] {
  // Compares what was typed with what the calendar ended up using, and only in periods that are
  // not closed. A typed adjustment of 5 with 0 applied gives one line, and a typed deduction of 8
  // with 0 applied gives another, so a single period can count twice.
  const montos = hastaElCorte
    .filter(({ estado }) => estado !== "Cerrado")
    .flatMap(({ per, drajm, draj, davm, dav }) => [
      ...((numero(drajm) ?? 0) !== 0 && (numero(draj) ?? 0) === 0
        ? [
            `P${per} ajuste de la retención (la retención por atraso no aplica: régimen, reajuste o «No aplicar»)`,
          ]
        : []),
      ...(numero(davm) !== null && notable(davm! - (numero(dav) ?? 0))
        ? [
            `P${per} deducción del adelanto por avance (no hay amortización de ese adelanto en el período o la obra no tiene reajuste)`,
          ]
        : []),
    ]);
  if (montos.length === 0) return [];
  return [
    revisar(
      `Montos escritos en Calendario que no se aplican: ${montos.join("; ")}. Bórrelos o revise los datos de Proyecto`,
      montos.length,
      "0",
      "Calendario",
    ),
  ];
}

function subtotalesNegativos({ proyecto, hastaElCorte }: ObraV2): ItemControl[] {
  // Ignores a negative of up to half a cent, which the text would print as zero; a missing
  // subtotal counts as 0.
  const negativos = hastaElCorte.filter(({ sub }) => (numero(sub) ?? 0) < -0.005);
  if (negativos.length === 0) return [];
  const periodos = negativos.map(({ per, sub }) => `P${per} (${f2(sub)})`).join(", ");
  return [
    revisar(
      `Subtotal negativo en ${periodos}: revise los montos ingresados en Calendario y las amortizaciones; lo que no alcance a descontarse en una valorización se toma en las siguientes o en la liquidación (${cita(proyecto, "RLGCP 180.4", "RLCE 183.3")})`,
      negativos.length,
      "0",
      "Calendario",
    ),
  ];
}
