// Lo que falta registrar antes de presentar el F-01: meses por cerrar y la culminación de la obra.
import type { ResultadoMotor } from "@marevia/engine/tipos";
import { fechaPe } from "@marevia/shared/norma/plazos-habiles";
import { f2 } from "@marevia/shared/texto/formato-num";
import { simboloMoneda } from "@marevia/shared/texto/moneda";
import { type Lectura, leerProyecto, numero } from "../filas";
import { segun } from "../item-control";
import { notable, sumar } from "./liquidacion-contexto";
import { cerradosDe } from "./metrado-final";
import { desgloseMetradoFinal } from "./metrado-final-desglose";

interface PeriodosAbiertos {
  pers: readonly { per: number; mes: string; cd: number }[];
  cd: number;
}

export function periodosAbiertosConAvance(
  sesion: Lectura,
  { calendario, liquidacion }: Pick<ResultadoMotor, "calendario" | "liquidacion">,
): PeriodosAbiertos {
  const cerrados = cerradosDe(sesion);
  const pers = liquidacion.abiertos.flatMap(({ per, cd }) =>
    cerrados.has(per) || !notable(cd) ? [] : [{ per, mes: calendario[per - 1]?.mes ?? `P${per}`, cd }],
  );
  return { pers, cd: sumar(pers.map(({ cd }) => cd)) };
}

/** Sin punto final: quien lo muestra lo agrega o continúa la frase. */
export function avisoPeriodosAbiertos(sesion: Lectura, r: ResultadoMotor): string | null {
  const { pers, cd } = periodosAbiertosConAvance(sesion, r);
  const n = pers.length;
  if (n === 0) return null;
  const { hay, inventario } = desgloseMetradoFinal(sesion, r);
  const unitarios = leerProyecto(sesion).txt("sistema") !== "Suma alzada";
  // Con metrados finales, lo ejecutado de las demás partidas cuenta como el suyo, también el de estos meses.
  const alcance =
    hay && !inventario && unitarios
      ? "este cuadro ya cuenta ese metrado como metrado final, pero no la amortización, la retención ni las penalidades de su valorización"
      : `este cuadro solo cuenta las valorizaciones cerradas y no incluye ${segun(n, "ese período", "esos períodos")} (su valorización, su reajuste ni su amortización de adelantos)`;
  return `${segun(n, "El período", "Los períodos")} ${pers.map(({ per, mes }) => `${per} (${mes})`).join(", ")} ${segun(n, "sigue abierto", "siguen abiertos")} con avances aprobados por ${f2(cd)} de costo directo: ${alcance}. Cierre ${segun(n, "el período", "los períodos")} antes de presentar la liquidación`;
}

/** Lo que se regulariza en un mes que no tiene obra y nadie cerró: ni ese mes lo pagó ni la liquidación lo cuenta. */
export function avisoRegularizacionSinCobrar(sesion: Lectura, r: ResultadoMotor): string | null {
  if (r.config.reajDif) return null;
  const cerrados = cerradosDe(sesion);
  const conObra = new Set(periodosAbiertosConAvance(sesion, r).pers.map(({ per }) => per));
  const tabla = sesion.db.listado("regularizaciones").map(({ cobro, monto }) => ({ per: cobro, monto }));
  const escritas = r.calendario.map(({ per, rreg }) => ({ per, monto: numero(rreg) }));
  const suyas = (tabla.length > 0 ? tabla : escritas).filter(
    ({ per, monto }) => per !== null && !cerrados.has(per) && !conObra.has(per) && notable(monto ?? 0),
  );
  if (suyas.length === 0) return null;
  const periodos = [...new Set(suyas.map(({ per }) => per))].join(", ");
  return `La regularización de reajuste por ${f2(sumar(suyas.map(({ monto }) => monto ?? 0)))} se cobra en la valorización ${periodos}, que sigue abierta: este cuadro no la incluye. Ciérrela o, si ya no habrá otra valorización, quite esa regularización en Reajuste para que entre en la liquidación`;
}

/** Sin la culminación, una obra que terminó a tiempo lleva mora hasta su último mes ejecutado. */
export function avisoMoraSinCulminacion(sesion: Lectura, r: ResultadoMotor): string | null {
  const { proyecto, txt, num } = leerProyecto(sesion);
  const { dias = 0, mora } = r.liquidacion.penalidades ?? {};
  const contados = txt("fecha_culminacion") === "" && num("dias_atraso") === null;
  if (!contados || !notable(mora ?? 0) || txt("estado_obra") === "Resuelta") return null;
  return `La penalidad por mora (${simboloMoneda(proyecto)} ${f2(mora)}) cuenta ${dias} ${segun(dias, "día", "días")} de atraso porque falta la «Fecha de culminación de la obra». Regístrela en Proyecto → Plazo: si no es posterior al término vigente (${fechaPe(r.config.fin)}), no hay mora`;
}
