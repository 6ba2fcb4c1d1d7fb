// El cronograma de la obra con las partidas de un adicional. Lo guardado no cambia.
import type { ResultadoMotor } from "@marevia/engine/tipos";
import { isIsoDate } from "@marevia/shared/base/dates";
import { ErrorUsuario } from "@marevia/shared/base/errores";
import type { DocumentoGestion } from "@marevia/shared/gestion/modelo";
import type { IdentidadReporte } from "@marevia/shared/texto/membrete";
import type { ObraSesion } from "../../db/sesion";
import { clave } from "../filas";
import { exportarProject } from "../gestion/project-xml";
import { leerGestion } from "../gestion/servicio";
import type { PartidaPropia } from "../presupuesto/presupuesto-adicional-tipos";
import { datosExpedienteAdicional, partidasNuevas } from "./expediente-adicional";
import { insertarFragnet } from "./fragnet";
import { dia } from "./observar";

export const MSG_SIN_PROGRAMA_OBRA =
  "El cronograma de Gestión no tiene las actividades de la obra: el «programa vigente con el adicional» solo llevaría las partidas del adicional. Registre o importe el cronograma de la obra en Gestión (Cronograma) y vuelva a exportar.";

export interface CronogramaConAdicional {
  g: DocumentoGestion;
  /** Códigos de las partidas que el cronograma no tenía. */
  agregadas: readonly string[];
  /** Cuántas actividades son de la obra y no de este adicional. */
  propias: number;
}

/** Nulo cuando el guardado está dañado. */
export function leerGestionSegura(sesion: Pick<ObraSesion, "db">): DocumentoGestion | null {
  // A readable document without activities is returned as it is, so callers must look at propias
  // to notice an empty schedule.
  try {
    return leerGestion(sesion);
  } catch {
    return null;
  }
}

type Actividades = Pick<DocumentoGestion, "actividades">;

/** Qué actividades ejecutan esas partidas: las que las nombran o llevan su código. */
export function cotejarCronograma({ actividades }: Actividades, partidas: readonly PartidaPropia[]) {
  // An activity belongs to the addition if either its partida or its codigo matches. With partidas
  // N-1 and N-2 and two activities, for C-1 and n-2, the second is in suyas, N-1 is in faltan and
  // propias is 1.
  const codigos = new Set(partidas.map(({ cod }) => clave(cod)));
  const suyas = actividades.filter(a => codigos.has(clave(a.partida)) || codigos.has(clave(a.codigo)));
  const programados = new Set(suyas.flatMap(({ partida, codigo }) => [clave(partida), clave(codigo)]));
  return {
    suyas,
    faltan: partidas.filter(({ cod }) => !programados.has(clave(cod))),
    propias: actividades.length - suyas.length,
  };
}

export function cronogramaConAdicional(
  sesion: ObraSesion,
  r: ResultadoMotor,
  doc: string,
): CronogramaConAdicional | null {
  const leida = leerGestionSegura(sesion);
  if (!leida) return null;
  const datos = datosExpedienteAdicional(sesion, r, doc);
  const { faltan, propias } = cotejarCronograma(leida, partidasNuevas(datos));
  // Also the way out when datos is null, since partidasNuevas then gives an empty list. The
  // document goes back unchanged.
  if (faltan.length === 0) return { g: leida, agregadas: [], propias };
  // The registered date may carry a time: "2026-03-15T10:00" becomes 2026-03-15. Without a valid
  // date, desde is left out of the activity altogether, as spreading an empty string adds nothing.
  const resolucion = dia(datos?.reg?.res_fecha);
  const desde = isIsoDate(resolucion) ? resolucion : "";
  // The new activities enter without predecessors, and last one day when dias is null.
  const conFragnet = insertarFragnet(
    leida,
    faltan.map(({ cod, desc, dias }) => ({
      ...{ codigo: cod, nombre: `${doc} · ${desc}`, duracion: dias ?? 1, predecesoras: "" },
      ...(desde && { desde }),
    })),
  );
  // insertarFragnet is given no partida, quantity or unit, so this second pass fills them in by
  // code. It does not touch the activities that were already there, because a code in faltan
  // matches none of them.
  const agregadas = new Map(faltan.map(partida => [clave(partida.cod), partida]));
  const actividades = conFragnet.actividades.map(actividad => {
    const partida = agregadas.get(clave(actividad.codigo));
    return partida
      ? { ...actividad, partida: partida.cod, cantidad: partida.met ?? 0, unidad: partida.und }
      : actividad;
  });
  return { g: { ...conFragnet, actividades }, agregadas: faltan.map(({ cod }) => cod), propias };
}

/** El mismo cronograma, para abrirlo en MS Project. */
export function xmlProgramaAdicional(
  sesion: ObraSesion,
  r: ResultadoMotor,
  doc: string,
  { membrete, ocultarMarcaSoftware }: Pick<IdentidadReporte, "membrete" | "ocultarMarcaSoftware">,
): string {
  const cronograma = cronogramaConAdicional(sesion, r, doc);
  // Two different refusals. Null is a save that cannot be read; propias at zero is a schedule that
  // holds nothing of the work itself. Without the second, a file with the addition alone would go
  // out as the program of the whole work.
  if (!cronograma) throw new ErrorUsuario("El cronograma de Gestión no se puede leer.");
  if (cronograma.propias === 0) throw new ErrorUsuario(MSG_SIN_PROGRAMA_OBRA);
  const nombre = `${sesion.nombre} - Programa con el adicional ${doc}`;
  return exportarProject(cronograma.g, nombre, membrete, ocultarMarcaSoftware);
}
