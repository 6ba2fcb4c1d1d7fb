// Desde qué cuantía la obra lleva supervisor y no basta un inspector.
import type { ResultadoMotor } from "@marevia/engine/tipos";
import { importeVisible } from "@marevia/shared/base/centimos";
import { datosDelAnio } from "@marevia/shared/norma/datos-anuales";
import { cita, esPublico } from "@marevia/shared/norma/regimen";
import { f2 } from "@marevia/shared/texto/formato-num";
import { enSoles, SOLES, simboloMoneda } from "@marevia/shared/texto/moneda";
import { type Lectura, numero, type Proyecto, proyectoDe } from "../filas";
import { type ItemControl, revisar } from "../item-control";
import { estadoOferta } from "./oferta";

const INTERNACIONAL = "Según contrato internacional";
/**
 * Typed as unknown so that includes accepts control_tipo even when it is missing, without a cast.
 */
const INSPECTORES: readonly unknown[] = ["Inspector", "Equipo de inspectores"];
/** Desde este año la ley de presupuesto exceptúa a los contratos de uso internacional. */
const CON_EXCEPCION = 2022;

/**
 * The order of the tests matters: 2026 also satisfies the comparison with CON_EXCEPCION and would
 * receive the general wording if it were not handled first. A year such as 2021 gets just the
 * norm.
 */
function salvedad(anio: number, norma: string): string {
  if (anio === 2026)
    return `Según la ${norma}, en los contratos estandarizados de ingeniería y construcción de uso internacional rigen las reglas del propio contrato.`;
  return anio >= CON_EXCEPCION
    ? `${norma}. En modelos contractuales de ingeniería de uso estándar internacional, compruebe la cláusula de supervisión.`
    : `${norma}.`;
}

/**
 * Not exclusive findings: with an inspector, both the accumulated amount and the cuantía can add
 * an item. Nothing is examined for a project that is not public.
 */
export function controlesSupervision(sesion: Lectura, r: ResultadoMotor): ItemControl[] {
  const proyecto: Proyecto = proyectoDe(sesion) ?? {};
  if (!esPublico(proyecto)) return [];
  const { control_tipo: control } = proyecto;
  // Uses || so that a blank date, and not just a missing one, gives way to the next. The chosen
  // date decides both the year of the wording and the row of annual data.
  const fecha = proyecto.fecha_conv || proyecto.contrato_fecha || proyecto.inicio;
  const anio = Number(fecha?.slice(0, 4));
  const datos = datosDelAnio(fecha);
  const en = (texto: string, valor: ItemControl["resultado"], esperado: string) =>
    revisar(texto, valor, esperado, "Proyecto");
  const internacional = (texto: string) => en(texto, control ?? null, "Sustento contractual");
  // Without data for the year there is no threshold to compare with, so just the international
  // choice, which can be questioned without figures, gets a notice.
  if (!datos)
    return control === INTERNACIONAL
      ? [
          internacional(
            "Compruebe la fecha de convocatoria y la disposición aplicable a la supervisión. El ejercicio está fuera de la tabla verificada.",
          ),
        ]
      : [];

  const umbral = enSoles(f2(datos.supervisor));
  const nota = salvedad(anio, datos.normaSupervision);
  const simbolo = simboloMoneda(proyecto);
  const items: ItemControl[] = [];
  if (control === INTERNACIONAL)
    items.push(
      internacional(
        anio < CON_EXCEPCION
          ? `${nota} Para este ejercicio no se presume una excepción a la supervisión por contrato internacional. Revise el sustento y el umbral de ${umbral}.`
          : `${nota} Verifique la cláusula aplicable y la modalidad de control antes de determinar si corresponde un supervisor. La selección no acredita por sí sola la excepción.`,
      ),
    );
  // The threshold is in soles, so amounts in another currency must not reach the comparisons
  // below. The early return avoids that and keeps the international item if it was already added.
  if (simbolo !== SOLES) {
    if (INSPECTORES.includes(control))
      items.push(
        en(
          `Compruebe la cuantía y la valorización acumulada en moneda nacional antes de comparar con el umbral de ${umbral}. ${nota}`,
          simbolo,
          SOLES,
        ),
      );
    return items;
  }

  const corte = numero(r.cierre.periodo) ?? 0;
  // Adds tot up to and including the corte period; an unreadable total adds 0. With corte 3,
  // periods 1, 2 and 3 count and 4 does not.
  const acumulado = importeVisible(
    r.calendario.filter(({ per }) => per <= corte).reduce((suma, { tot }) => suma + (numero(tot) ?? 0), 0),
  );
  // The accumulated amount must exceed the threshold by more than 0.005, whereas the cuantía below
  // is flagged as soon as it equals it. A missing cuantía counts as 0.
  if (INSPECTORES.includes(control) && acumulado > datos.supervisor + 0.005)
    items.push(
      en(
        `La valorización acumulada al período ${corte} es ${enSoles(f2(acumulado))} con IGV. Supera el umbral de ${umbral} para el control con ${control!.toLowerCase()} (${cita(proyecto, "RLGCP 186.4", "RLCE 176.2")}). Verifique si corresponde contratar al supervisor. ${nota}`,
        acumulado,
        `≤ ${umbral}`,
      ),
    );
  const { cuantia } = estadoOferta(sesion, r);
  if (control !== INTERNACIONAL && control !== "Supervisor" && (cuantia ?? 0) >= datos.supervisor)
    items.push(
      en(
        `La cuantía de ${enSoles(f2(cuantia))} alcanza el umbral de supervisión obligatoria de ${umbral} en ${anio}. ${nota}`,
        control || "Sin indicar",
        anio >= CON_EXCEPCION ? "Supervisor o regla contractual aplicable" : "Supervisor",
      ),
    );
  return items;
}
