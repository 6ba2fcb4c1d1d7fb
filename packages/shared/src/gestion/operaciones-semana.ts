// El plan semanal, desde que se compromete hasta que se cierra, y lo que impide cumplirlo.
import { addDays } from "../base/dates";
import { ErrorUsuario } from "../base/errores";
import { buscar, type DocumentoGestion } from "./modelo";
import { alertaReapertura, cumplido, impedimentos, ppc, validarAbastecimiento } from "./modelo-lean";
import { redondear, texto } from "./modelo-lectores";
import { producidoActividad, producidoCompromiso } from "./modelo-partes";
import type { RegistroG } from "./modelo-tablas";
import { type AplicarAccion, cambiar, corregir, pedido } from "./operaciones-borrador";
import { rotuloRegistro } from "./rotulos";

/** El último de los siete días del plan. */
export const finSemana = ({ inicio }: RegistroG<"semanas">): string => addDays(inicio, 6);

/** El último que se trabaja: desde él se puede cerrar. */
function ultimoDia({ config }: DocumentoGestion, plan: RegistroG<"semanas">): string {
  // Offsets run from the latest day back to the second, so `find` stops at the last worked one.
  // With Monday to Saturday worked, offset 6 (Sunday) fails and offset 5 (Saturday) is returned;
  // if Saturday is a holiday, Friday is. When none of the six is worked, the seventh day stands.
  const dias = [6, 5, 4, 3, 2, 1].map(n => addDays(plan.inicio, n));
  // A bare date string is parsed as midnight UTC, so the weekday must be read in UTC too; `getDay`
  // would give the previous day west of Greenwich.
  const seTrabaja = (dia: string) =>
    config.laborables.includes(new Date(dia).getUTCDay()) && !config.feriados.includes(dia);
  return dias.find(seTrabaja) ?? finSemana(plan);
}

const compromisosDe = (g: DocumentoGestion, semana: string) => g.compromisos.filter(c => c.semana === semana);

/**
 * The state changes on the last line, after the checks for readiness, material and quantity, so a
 * refused plan stays a draft.
 */
export const comprometer: AplicarAccion = (g, { datos }, { ahora, autor }) => {
  const plan = pedido(g, "semanas", datos);
  if (plan.estado !== "Borrador") throw new ErrorUsuario("El plan ya fue comprometido.");
  const propios = compromisosDe(g, plan.id);
  if (propios.length === 0) throw new ErrorUsuario("Agregue compromisos antes de confirmar el plan.");
  for (const { actividad } of propios) {
    const [primero] = impedimentos(g, actividad);
    if (primero !== undefined) throw new ErrorUsuario(`Actividad no preparada: ${primero}`);
  }
  const vigentes = new Set([
    plan.id,
    ...g.semanas.filter(({ estado }) => estado === "Comprometida").map(({ id }) => id),
  ]);
  // Adds up what is still owed per activity, over this plan and the other committed weeks.
  // Commitments of other drafts and of closed weeks are left out.
  const prometido = new Map<string, number>();
  for (const c of [
    ...propios,
    ...g.compromisos.filter(c => c.semana !== plan.id && vigentes.has(c.semana)),
  ]) {
    // Work already produced against the commitment is subtracted here because the activity's
    // production is added below; otherwise it would count twice. Of 10 promised with 4 done, 6
    // remain. The floor of zero keeps an overfulfilled commitment from hiding what another one
    // owes.
    const falta = Math.max(0, c.cantidad - producidoCompromiso(g, c.id));
    prometido.set(c.actividad, (prometido.get(c.actividad) ?? 0) + falta);
  }
  // The activities are checked together, since two of them can each have enough material alone and
  // still fall short when they share it.
  validarAbastecimiento(g, [...prometido.keys()]);
  for (const [id, falta] of prometido) {
    const { codigo, cantidad } = buscar(g, "actividades", id);
    // With a quantity of 30, 11 produced outside the commitment and 20 promised give 31 and are
    // refused; exactly 30 passes.
    if (redondear(producidoActividad(g, id) + falta) > cantidad) {
      throw new ErrorUsuario(`Los compromisos superan la cantidad pendiente de ${codigo}.`);
    }
  }
  cambiar(g, "semanas", plan, { estado: "Comprometida", fechaCompromiso: ahora, autor });
};

export const causa: AplicarAccion = (g, { datos }) => {
  const compromiso = pedido(g, "compromisos", datos);
  if (buscar(g, "semanas", compromiso.semana).estado === "Cerrada") {
    throw new ErrorUsuario("La semana está cerrada.");
  }
  cambiar(g, "compromisos", compromiso, { causa: texto(datos, "causa"), accion: texto(datos, "accion") });
};

export const cerrarSemana: AplicarAccion = (g, { datos }, { ahora, hoy }) => {
  const plan = pedido(g, "semanas", datos);
  if (plan.estado !== "Comprometida") throw new ErrorUsuario("Primero comprometa el plan semanal.");
  // ISO dates compare correctly as plain strings.
  if (hoy < ultimoDia(g, plan)) throw new ErrorUsuario("La semana todavía no ha terminado.");
  // A recorded cause is enough to close, but it does not turn the commitment into a fulfilled one
  // for the percentage.
  const sinCausa = compromisosDe(g, plan.id).filter(c => !c.causa && !cumplido(g, c));
  if (sinCausa.length > 0) {
    const cuales = sinCausa.map(c => rotuloRegistro(g, "actividades", c.actividad)).join("; ");
    throw new ErrorUsuario(
      `Registre la causa y acción de cada compromiso incumplido: en Compromisos, botón «Causa / mejora». Falta en ${cuales}. Lo que sí se hizo cuenta al confirmar su parte de campo.`,
    );
  }
  // The percentage is calculated while the plan is still committed and is then stored with the
  // closure.
  cambiar(g, "semanas", plan, { estado: "Cerrada", fechaCierre: ahora, ppc: ppc(g, plan.id).ppc });
};

export const reabrirSemana: AplicarAccion = (g, { datos }, { ahora, autor, hoy }) => {
  const plan = pedido(g, "semanas", datos);
  const motivo = texto(datos, "motivo");
  if (plan.estado !== "Cerrada") throw new ErrorUsuario("Solo se reabre una semana cerrada.");
  // The alert is worked out from the closed plan, before `corregir` changes its state and clears
  // its closing data.
  const { alerta } = alertaReapertura(g, plan, hoy);
  const nota = corregir(g, "semanas", plan, motivo, {
    estado: "Comprometida",
    ppc: undefined,
    fechaCierre: undefined,
    reabiertaEn: ahora,
    reabiertaPor: autor,
  });
  return alerta === null ? nota : { ...nota, alerta };
};

/**
 * Gives the closing state for each table, and its keys double as the list of tables that `liberar`
 * accepts.
 */
const CERRADOS = { restricciones: "Liberada", incidencias: "Cerrada" } as const;

export const liberar: AplicarAccion = (g, { datos }, { ahora }) => {
  const tabla = texto(datos, "tabla") as keyof typeof CERRADOS;
  // The cast above checks nothing at run time. `hasOwn` also refuses inherited names such as
  // "toString", which `in` would let through.
  if (!Object.hasOwn(CERRADOS, tabla)) throw new ErrorUsuario("Seleccione un registro válido.");
  const registro = pedido(g, tabla, datos);
  if (registro.estado !== "Abierta") throw new ErrorUsuario("El registro ya está cerrado.");
  const evidencia = texto(datos, "evidencia");
  cambiar(g, tabla, registro, { estado: CERRADOS[tabla], evidencia, fechaCierre: ahora });
};
