// Lo que un cierre valorizó no cambia: avances y planillas, costos, calendario, informe, inicio, plazo y contrato.
import { texto } from "../base/leer";
import { COMO_CORREGIR_AVANCES } from "../base/periodos";
import type { CambioFila, LectorObra, PermisosRegla } from "../base/tipos";
import { marcasDe } from "../catalogo";
import { periodoDelTermino } from "./calendario";
import { difieren, difierenNum } from "./comparar";
import { reglaCostos } from "./costos";
import { reglaContratoConCierres, reglaPartidaConAvance, sinAprobar, ubicador } from "./partidas";
import {
  hayCierres,
  type Periodos,
  periodoCerrado,
  periodosConCierre,
  proyectoDe,
  rechazoPeriodo,
  SIN_PERMISOS,
  ultimoDe,
} from "./politica";

type Cambios = readonly CambioFila[];
/**
 * A rule that accepts the changes returns nothing; one that rejects throws at the first offending
 * row. `cerrados` is never empty here, because reglasPeriodos returns before calling a rule when
 * there are no closings.
 */
type Regla = (lector: LectorObra, cambios: Cambios, cerrados: Periodos, permisos: PermisosRegla) => void;

/**
 * A sheet row takes its period from the avance that its `reg` points to. Both sides of the change
 * are looked up, so a row can neither leave an avance of a closed period nor be attached to one.
 */
const reglaPlanilla: Regla = (lector, cambios, cerrados) => {
  const periodo = ubicador(proyectoDe(lector)?.inicio, cerrados);
  for (const { antes, despues } of cambios)
    for (const reg of [texto(antes?.reg), texto(despues?.reg)]) {
      const avance = reg ? lector.obtener("avances", reg) : null;
      const per = avance && periodo(avance.fecha);
      if (!per || !cerrados.has(per)) continue;
      const cual = `avance ${texto(avance.ref)}`.trim();
      throw rechazoPeriodo(
        `El período ${per} está cerrado: la planilla de metrado ejecutado del ${cual} se conserva como se valorizó. ${COMO_CORREGIR_AVANCES}`,
      );
    }
};

const delInforme = () => "está cerrado: sus textos, fotos y leyendas se conservan.";
const COMO_SE_DICE: Readonly<Record<string, (per: number) => string>> = {
  informe_residente: delInforme,
  informe_foto: delInforme,
  galeria_uso: delInforme,
  calendario_manual: per =>
    `${per} está cerrado: sus montos del Calendario se conservan como se aplicaron al cerrarlo.`,
};
const seConserva = (per: number) => `${per} está cerrado: lo que se registró en él se conserva.`;

function reglaDelPeriodo(tabla: string, cambios: Cambios, cerrados: Periodos): void {
  // periodoCerrado tries the old row before the new one, so moving a row out of a closed period is
  // rejected just like moving one in. Only the first match in the batch reaches the message.
  const per = cambios.map(cambio => periodoCerrado(cambio, cerrados)).find(Boolean);
  if (per)
    throw rechazoPeriodo(
      `El período ${(COMO_SE_DICE[tabla] ?? seConserva)(per)} Reabra el último período si necesita corregirlo.`,
    );
}

const reglaPlazo: Regla = (_, cambios, cerrados) => {
  const ultimo = ultimoDe(cerrados);
  for (const { antes, despues } of cambios) {
    if (difieren(antes?.inicio, despues?.inicio))
      throw rechazoPeriodo(
        `Hay períodos cerrados (hasta el ${ultimo}): la fecha de inicio no se cambia porque movería los períodos ya valorizados. Para cambiarla, reabra los períodos cerrados.`,
      );
    // Other edits to the project pass even when its term already ends before the last closed
    // period.
    if (!difierenNum(antes?.plazo, despues?.plazo) && !difierenNum(antes?.dias_susp, despues?.dias_susp))
      continue;
    const np = periodoDelTermino(despues);
    // Una obra atrasada ya cerró períodos después de su término: ampliarlo no la contradice.
    const npAntes = periodoDelTermino(antes);
    // With period 6 as the last one closed, moving the end from 8 to 5 is rejected, and so is 4 to
    // 3; 4 to 5 passes because it lengthens the term, and 8 to 6 because it still covers period 6.
    // An end that cannot be worked out (null) is not judged.
    if (np !== null && np < ultimo && (npAntes === null || np < npAntes))
      throw rechazoPeriodo(
        `El plazo terminaría en el período ${np}, antes del período ${ultimo}, que ya está cerrado.`,
      );
  }
};

const COMO_VALORIZAR = "Este no se valorizó: póngale una fecha del período abierto.";

const reglaAvances: Regla = (lector, cambios, cerrados) => {
  const periodo = ubicador(proyectoDe(lector)?.inicio, cerrados);
  for (const { antes, despues } of cambios) {
    // El que no se valorizó puede pasar a un mes abierto o borrarse.
    const pendiente = antes !== null && sinAprobar(antes);
    // A pending avance is checked only where it lands, any other on both sides. With periods 1 and
    // 2 closed, a pending one dated in 2 may move to 3 but not to 1; one already valued in 2
    // cannot move at all.
    for (const fila of [pendiente ? null : antes, despues]) {
      const per = fila && periodo(fila.fecha);
      if (!per || !cerrados.has(per)) continue;
      const ref = texto(fila.ref);
      throw rechazoPeriodo(
        `El período ${per} está cerrado: sus avances no se modifican${ref ? ` (avance ${ref})` : ""}. ${pendiente ? COMO_VALORIZAR : COMO_CORREGIR_AVANCES}`,
      );
    }
  }
};

const reglaContrato: Regla = (lector, cambios, _, permisos) => {
  for (const cambio of cambios) reglaPartidaConAvance(lector, cambio, permisos);
  // hayCierres asks for a closing in state «Cerrado», while `cerrados` counts closings in any
  // state. With only reopened periods, the check above still runs and this one does not.
  if (hayCierres(lector)) reglaContratoConCierres(lector, cambios, permisos);
};

/**
 * A Map finds nothing for a table called "constructor"; a plain object would return an inherited
 * member.
 */
const REGLAS = new Map<string, Regla>([
  ["planilla_avance", reglaPlanilla],
  ["proyecto", reglaPlazo],
  ["avances", reglaAvances],
  ["costos", reglaCostos],
  ["contrato", reglaContrato],
]);

/** Cuenta todo período con fila de cierre, en cualquier estado. */
export function reglasPeriodos(
  lector: LectorObra,
  tabla: string,
  cambios: Cambios,
  permisos: PermisosRegla = SIN_PERMISOS,
): void {
  const regla = REGLAS.get(tabla);
  const delPeriodo = marcasDe(tabla).cierre === "periodo";
  if (!regla && !delPeriodo) return;
  const cerrados = periodosConCierre(lector);
  if (cerrados.size === 0) return;
  // A table can have both the catalogue mark and its own rule. The mark is judged first, so its
  // message wins when both would reject.
  if (delPeriodo) reglaDelPeriodo(tabla, cambios, cerrados);
  regla?.(lector, cambios, cerrados, permisos);
}
