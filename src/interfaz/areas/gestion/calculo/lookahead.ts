// Las próximas semanas: qué actividades tocan y cuáles ya se pueden ejecutar.
import { addDays, diffDays } from "@marevia/shared/base/dates";
import { lunesDeFecha } from "@marevia/shared/gestion/lps-calculos";
import { type DocumentoGestion, porId } from "@marevia/shared/gestion/modelo";
import { actividadesEntre } from "@marevia/shared/gestion/modelo-lean";
import { redondear } from "@marevia/shared/gestion/modelo-lectores";
import { producidoActividad } from "@marevia/shared/gestion/modelo-partes";
import { unirPuntos } from "../../../nucleo/formato";
import { faltantesDe, impedimentosDe, restriccionesAbiertas } from "./preparacion";

type EstadoIte = "con_restricciones" | "material_faltante" | "ite_libre";

interface DiaLookahead {
  fecha: string;
  semanaIdx: number;
  letraDia: string;
  esDomingo: boolean;
}

export interface FilaLookahead {
  actividad: ReturnType<typeof actividadesEntre>[number];
  frenteNombre: string;
  responsableNombre: string;
  restriccionesAbiertas: number;
  /**
   * A subset of the open ones: those whose limit date is earlier than the base date, so one due
   * that same day is not yet overdue.
   */
  restriccionesVencidas: number;
  materialesFaltantes: number;
  impedimentosTexto: readonly string[];
  /**
   * Open restrictions win over missing material, so an activity with both shows con_restricciones
   * and its shortage is seen only in materialesFaltantes.
   */
  estadoIte: EstadoIte;
  comprometidaEnSemana: boolean;
  avanceConfirmado: number;
  /**
   * Capped at 100 when more was produced than planned, and 0 when the activity has no quantity to
   * divide by.
   */
  pctFisico: number;
  /** Una por día mostrado. */
  diasActivos: readonly boolean[];
}

export interface DatosLookahead {
  inicio: string;
  fin: string;
  semanas: number;
  dias: readonly DiaLookahead[];
  filas: readonly FilaLookahead[];
  totalHorizonte: number;
  listasIte: number;
  bloqueadas: number;
  /**
   * Null when no activity falls in the horizon, which is different from 0, where there are some
   * and none is ready.
   */
  pctIte: number | null;
  /** Las que debieron terminar antes. */
  atrasadas: number;
}

/**
 * Reference for finding the weekday: whole weeks away from a Sunday is another Sunday, so a
 * remainder of 0 marks one.
 */
const UN_DOMINGO = "1970-01-04";

function diasDe(inicio: string, semanas: number, conDomingos: boolean): DiaLookahead[] {
  // Sundays are dropped after the days are numbered, so semanaIdx does not shift: index 7 opens
  // week 2 whether or not index 6 is shown.
  return Array.from({ length: semanas * 7 }, (_, i) => {
    const fecha = addDays(inicio, i);
    // For a date before the reference the remainder may be negative, which is why the letter
    // lookup adds 7 first: -1 becomes 6, the last letter.
    const dia = diffDays(fecha, UN_DOMINGO) % 7;
    return {
      fecha,
      semanaIdx: Math.floor(i / 7) + 1,
      letraDia: "DLMXJVS"[(dia + 7) % 7]!,
      esDomingo: dia === 0,
    };
  }).filter(({ esDomingo }) => conDomingos || !esDomingo);
}

export function datosLookahead(
  g: DocumentoGestion,
  fechaBase: string,
  semanasPedidas = 4,
  conDomingos = false,
): DatosLookahead {
  // Rounded and held between 2 and 8 weeks: 1 becomes 2, 4.4 becomes 4 and 12 becomes 8.
  const semanas = Math.min(8, Math.max(2, Math.round(semanasPedidas)));
  const inicio = lunesDeFecha(fechaBase);
  // The end is inclusive: 4 weeks reach 27 days after the starting Monday.
  const fin = addDays(inicio, semanas * 7 - 1);
  const dias = diasDe(inicio, semanas, conDomingos);
  const [frentes, personas] = [porId(g.frentes), porId(g.personas)];
  const comprometidas = new Set(g.compromisos.map(({ actividad }) => actividad));

  // Each activity of the horizon is judged through the per-activity helpers of preparacion, and
  // diasActivos follows the order of dias, so both must come from the same list for the columns to
  // line up.
  const filas = actividadesEntre(g, inicio, fin).map((actividad): FilaLookahead => {
    const { id, cantidad } = actividad;
    const abiertas = restriccionesAbiertas(g, id);
    const materialesFaltantes = faltantesDe(g, id).filter(({ faltante }) => faltante > 0).length;
    const avanceConfirmado = producidoActividad(g, id);
    const frente = frentes.get(actividad.frente);
    return {
      actividad,
      frenteNombre: frente ? unirPuntos(frente.codigo, frente.nombre) : "Sin frente",
      responsableNombre: personas.get(actividad.responsable)?.nombre || "Sin asignar",
      restriccionesAbiertas: abiertas.length,
      restriccionesVencidas: abiertas.filter(({ hasta }) => hasta < fechaBase).length,
      materialesFaltantes,
      impedimentosTexto: impedimentosDe(g, id),
      estadoIte:
        abiertas.length > 0
          ? "con_restricciones"
          : materialesFaltantes > 0
            ? "material_faltante"
            : "ite_libre",
      comprometidaEnSemana: comprometidas.has(id),
      avanceConfirmado,
      pctFisico: cantidad > 0 ? Math.min(100, redondear((avanceConfirmado / cantidad) * 100)) : 0,
      diasActivos: dias.map(({ fecha }) => fecha >= actividad.inicio && fecha <= actividad.fin),
    };
  });
  // Whatever is not ite_libre counts as blocked, so listasIte and bloqueadas add up to the total:
  // 3 ready out of 4 leave 1 blocked and a pctIte of 75.
  const listasIte = filas.filter(({ estadoIte }) => estadoIte === "ite_libre").length;
  return {
    ...{ inicio, fin, semanas, dias, filas, listasIte },
    atrasadas: filas.filter(({ actividad }) => actividad.atrasada).length,
    totalHorizonte: filas.length,
    bloqueadas: filas.length - listasIte,
    pctIte: filas.length === 0 ? null : redondear((listasIte / filas.length) * 100),
  };
}
