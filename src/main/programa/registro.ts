// Toda petición de una página pasa por aquí: su origen, el permiso de escritura y el sobre de la respuesta.
import { ErrorUsuario, mensajeDe } from "@marevia/shared/base/errores";
import { esRegistro } from "@marevia/shared/base/leer";
import { CANALES_INVOKE, type CanalInvoke, type RespuestaIpc } from "@marevia/shared/programa/ipc";
import { ErrorValidacion } from "../db/filas/errores";
import { mensajeUsuario } from "../db/filas/mensaje-usuario";
import type { Invocacion } from "../escritorio/contrato";
import type { NivelLog } from "./entorno";
import { type ContextoEscritura, verificarCanal } from "./permisos";
import { ORIGEN_APP } from "./ventana";

/** Lo que envía la página, sin comprobar. */
export type Datos = Readonly<Record<string, unknown>>;
/**
 * May return a value or a promise, and reports failure by throwing or rejecting. An undefined
 * result reaches the page as null.
 */
export type Manejador = (remitente: Invocacion, datos: Datos) => unknown;
type Anotar = (mensaje: string, error: unknown) => void;

const registrados = new Map<string, { canal: CanalInvoke; manejador: Manejador; anotar?: Anotar }>();
/**
 * Until a provider is configured every request is treated as coming from a window without an obra,
 * so `verificarCanal` is not run.
 */
let contextoDe: (remitente: Invocacion) => ContextoEscritura | null = () => null;

/** Nulo para una ventana sin obra: no hay nada que proteger. */
export function configurarContextoEscritura(proveedor: typeof contextoDe): void {
  contextoDe = proveedor;
}

/** Un segundo manejador del mismo canal reemplaza al primero. */
export function manejar(canal: CanalInvoke, manejador: Manejador, anotar?: Anotar): void {
  // The type alone is no guarantee, because `manejarGrupo` casts plain object keys to
  // `CanalInvoke`.
  if (!CANALES_INVOKE.includes(canal)) throw new Error(`Canal no declarado: ${canal}`);
  registrados.set(canal, { canal, manejador, anotar });
}

/** Los canales de un área; sus fallos inesperados van al registro del programa. */
export function manejarGrupo(
  app: { log(nivel: NivelLog, mensaje: string, datos?: unknown): void },
  grupo: Partial<Record<CanalInvoke, Manejador>>,
): void {
  for (const [canal, manejador] of Object.entries(grupo)) {
    manejar(canal as CanalInvoke, manejador, (mensaje, error) => app.log("error", mensaje, error));
  }
}

/** Nunca falla: todo error es una respuesta. */
export async function atenderInvocacion(invocacion: Invocacion): Promise<RespuestaIpc> {
  // The slash belongs to the comparison: without it, a host that merely begins with the same text
  // would match.
  if (!invocacion.direccion.startsWith(`${ORIGEN_APP}/`)) return { ok: false, error: "Origen no permitido." };
  const registrado = registrados.get(invocacion.canal);
  if (!registrado) return { ok: false, error: `Canal no permitido: ${invocacion.canal}` };
  const { canal, manejador, anotar } = registrado;
  // Declared outside the `try` because the `catch` needs it. If obtaining the context itself
  // fails, it is still null and the message for no obra applies.
  let contexto: ContextoEscritura | null = null;
  try {
    contexto = contextoDe(invocacion);
    if (contexto) verificarCanal(canal, contexto);
    // `visto` is taken out here, so handlers don't find it in their data. Anything that is not a
    // record becomes an empty object.
    const { visto, ...datos } = esRegistro(invocacion.datos) ? invocacion.datos : {};
    const hacer = () => manejador(invocacion, datos);
    // With a context that offers `atender` and a numeric `visto`, the handler runs inside
    // `atender`; otherwise it runs directly. The `await` must stay inside the `try`, or a rejected
    // promise would escape instead of becoming an answer.
    const data = await (contexto?.atender && typeof visto === "number"
      ? contexto.atender(visto, hacer)
      : hacer());
    // Only null and undefined become null; false, 0 and an empty string reach the page unchanged.
    return { ok: true, data: data ?? null };
  } catch (error) {
    const respuesta = sobreDeError(error, contexto ? undefined : MSG_SIN_OBRA);
    // An error with a code, or any `ErrorUsuario` even without one, is an expected answer and is
    // not logged.
    if (!respuesta.codigo && !(error instanceof ErrorUsuario)) {
      anotar?.(`IPC ${canal}: ${mensajeDe(error)}`, error);
    }
    return respuesta;
  }
}

const MSG_SIN_OBRA = "Marevia no pudo hacerlo. Sus obras están como las dejó: vuelva a intentar.";

function sobreDeError(error: unknown, imprevisto?: string): RespuestaIpc & { ok: false } {
  if (error instanceof ErrorValidacion) {
    const { errores, message } = error;
    // The page shows one sentence but receives the whole list: with errors for Precio and Unidad,
    // the text is that of Precio and `detalle` holds both.
    return { ok: false, error: errores[0]?.mensaje ?? message, codigo: "validacion", detalle: errores };
  }
  if (error instanceof ErrorUsuario) {
    return { ok: false, error: error.message, codigo: error.codigo, detalle: error.detalle };
  }
  // Anything can be thrown, even null, hence the optional access. A `codigo` that is not a string
  // is dropped.
  const codigo = (error as { codigo?: unknown } | null)?.codigo;
  return {
    ok: false,
    error: mensajeUsuario(error, imprevisto),
    codigo: typeof codigo === "string" ? codigo : undefined,
  };
}
