// Una pregunta al asistente con los datos de la obra de una ventana.
import { ErrorUsuario } from "@marevia/shared/base/errores";
import { HERRAMIENTAS } from "@marevia/shared/ia/herramientas";
import { AiClient, type PedidoTurno, type RespuestaTurno } from "@marevia/shared/nube/ia";
import type { ObraSesion } from "../db/sesion";
import { exigirMismaObra } from "../programa/guardas";
import { proyectoDe } from "../servicios/filas";
import { type Consulta, ejecutarHerramienta } from "./herramientas";

/** Un modelo tarda más que cualquier otra petición. */
const ESPERA_MS = 300_000;

/**
 * Only an exact 0 turns the assistant off; a missing row or an empty value leaves it on.
 */
export function exigirAsistente({ db }: ObraSesion): void {
  if (db.obtener("proyecto", "proyecto")?.ia_activa === 0) {
    throw new ErrorUsuario("El asistente de IA está apagado para esta obra (Proyecto).", "ia_apagada");
  }
}

function contextoObra(sesion: ObraSesion) {
  const proyecto = proyectoDe(sesion);
  if (!proyecto) return {};
  const { codigo, moneda, corte } = proyecto as Readonly<Record<string, unknown>>;
  // Optional data is left out unless it has the right type. Any currency other than "USD" is sent
  // as "PEN".
  return {
    obra: {
      nombre: sesion.nombre,
      ...(typeof codigo === "string" && { codigo }),
      moneda: moneda === "USD" ? "USD" : "PEN",
      ...(typeof corte === "number" && { corte }),
    },
  };
}

const MENSAJES: Readonly<Record<string, string>> = {
  cuota_agotada: "Se agotó su cuota de IA de este mes.",
  red: "Sin conexión con Marevia Cloud: la IA necesita internet.",
};

type Pregunta = Pick<PedidoTurno, "modulo" | "mensajes"> & { contexto?: PedidoTurno["contexto"] };

/**
 * Runs one turn with the tools allowed for the task and gives the final answer. Tool calls made
 * along the way come back through the callback and are executed against the same window's project.
 */
export async function preguntar(
  consulta: Consulta,
  { modulo, mensajes, contexto }: Pregunta,
  propios: Readonly<Record<string, string>> = {},
): Promise<RespuestaTurno> {
  const { app, obra, tarea } = consulta;
  exigirAsistente(obra.s);
  const cliente = new AiClient(app.nube!.cliente(ESPERA_MS), llamada => {
    // The user may open another project while the model is thinking, so this is checked before
    // each tool touches data and again when the answer arrives.
    exigirMismaObra(obra);
    obra.v.enviar("ia:delta", { tipo: "herramienta", nombre: llamada.nombre });
    return ejecutarHerramienta(consulta, llamada);
  });
  try {
    // The caller's `contexto` is spread last, so it wins over the project data when a key repeats.
    const respuesta = await cliente.turno({
      tarea,
      modulo,
      mensajes,
      contexto: { ...contextoObra(obra.s), ...contexto },
      herramientas: HERRAMIENTAS.filter(({ tareas }) => tareas.includes(tarea)).map(
        ({ nombre, descripcion, parametros }) => ({ nombre, descripcion, parametros }),
      ),
    });
    exigirMismaObra(obra);
    return respuesta;
  } catch (error) {
    const codigo = error instanceof ErrorUsuario ? (error.codigo ?? "") : "";
    // The caller's own message for a code goes before the general one. Without either, the
    // original error is thrown on; otherwise the code is kept so that callers can still tell the
    // cases apart.
    const mensaje = propios[codigo] ?? MENSAJES[codigo];
    throw mensaje ? new ErrorUsuario(mensaje, codigo) : error;
  }
}
