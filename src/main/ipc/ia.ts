// Los canales del asistente. Contestan solo si el servidor lo ofrece y la obra lo permite.
import { ErrorUsuario } from "@marevia/shared/base/errores";
import { esRegistro, soloTexto } from "@marevia/shared/base/leer";
import { NP_MAX } from "@marevia/shared/base/periodos";
import { leerCuota, type Mensaje } from "@marevia/shared/nube/ia";
import { type RespuestaChat, TIPOS_INFORME_IA } from "@marevia/shared/programa/ia";
import type { CanalInvoke } from "@marevia/shared/programa/ipc";
import { ahoraLocalIso as ahoraLocal } from "@marevia/shared/texto/hora-local";
import { autorDe } from "../db/edicion/permisos";
import { rolVisible } from "../db/edicion/registro";
import { abrirInforme, exportarInforme, guardarInforme, listarInformes } from "../ia/historial";
import { datosInforme, procesarInforme, seccionesDe } from "../ia/informes";
import { Propuestas, pasosDe } from "../ia/propuestas";
import { exigirAsistente, preguntar } from "../ia/turno";
import type { AppVantrel } from "../programa/app";
import { editable, type ObraDeVentana, obraDe } from "../programa/guardas";
import { type Datos, manejarGrupo } from "../programa/registro";
import { completar } from "./datos";
import type { OpcionesSistema } from "./opciones";

/**
 * Built afresh by registrarIa for each call: datos and exigirEditable belong to that call, while
 * propuestas is the one store shared by every call of the same registration.
 */
interface Pedido extends ObraDeVentana {
  app: AppVantrel;
  dirRenderer: string;
  propuestas: Propuestas;
  datos: Datos;
  /** Falla si su rol no puede escribir esa tabla, o si la obra está en solo lectura. */
  exigirEditable: (tabla: string) => void;
}

/**
 * Counts messages, not characters. The cut in leerMensajes keeps the newest ones, so the question
 * itself is never dropped.
 */
const MAX_MENSAJES = 40;

/** De la página solo llega lo dicho: las llamadas a herramientas son de un solo turno. */
function leerMensajes(mensajes: unknown): Mensaje[] {
  // A value that is not an array counts as an empty list, and an entry with another role or
  // without text is dropped by itself, without rejecting the rest.
  const leidos = (Array.isArray(mensajes) ? mensajes : []).flatMap((mensaje): Mensaje[] => {
    const { rol, texto } = esRegistro(mensaje) ? mensaje : {};
    return (rol === "usuario" || rol === "asistente") && soloTexto(texto)
      ? [{ rol, texto: soloTexto(texto) }]
      : [];
  });
  // Checked after the filter, so an empty list fails here too. With a question, a reply and then a
  // blank question, the blank one has been dropped, the reply is last and the call is refused.
  if (leidos.at(-1)?.rol !== "usuario") throw new ErrorUsuario("Escriba su pregunta.");
  return leidos.slice(-MAX_MENSAJES);
}

/**
 * Turns the conversation into one turn of the assistant and keeps the changes it proposes. Nothing
 * is written to the obra here: the reply carries the stored proposal, and aplicar does the editing
 * in a later call.
 */
async function chat(pedido: Pedido): Promise<RespuestaChat> {
  const { app, v, s, motor, datos, propuestas } = pedido;
  const mensajes = leerMensajes(datos.mensajes);
  // The cast holds because leerMensajes has already thrown unless the last entry is a user
  // message.
  const { texto: pregunta } = mensajes.at(-1) as { texto: string };
  // Kept in a variable because cambios starts empty and is read again once preguntar has returned.
  // The partida comes from the question itself: "revise la partida 01.02 por favor" gives 01.02,
  // and a question that names none leaves it undefined.
  const consulta = {
    app,
    obra: { v, s, motor },
    tarea: soloTexto(datos.tarea) || "asistente",
    partida: /\bpartida (\S+)/i.exec(pregunta)?.[1],
    cambios: [],
  };
  const modulo = soloTexto(datos.modulo) || "general";
  const { texto, cuota, incompleta } = await preguntar(consulta, { modulo, mensajes });
  // Media propuesta confunde más que ninguna.
  if (incompleta)
    throw new ErrorUsuario("La respuesta quedó incompleta. Pregunte por algo más concreto.", "ia_error");
  return { texto, cuota, propuesta: propuestas.guardar(s, consulta.cambios) };
}

/**
 * The permission, the assistant, the type and the period are all checked before preguntar runs, so
 * a bad request costs no turn.
 */
async function informe({ app, v, s, motor, datos, exigirEditable }: Pedido) {
  exigirEditable("informe_ia");
  exigirAsistente(s);
  // An unknown type falls through to rechazar. As that returns never, the destructured pair keeps
  // its type without a further check.
  const [tipo, titulo] =
    TIPOS_INFORME_IA.find(([clave]) => clave === datos.tipo) ?? rechazar("Elija qué informe quiere.");
  const per = Number(datos.per);
  // Number turns null and an empty string into 0, which the lower bound refuses; 2.5 and NaN fail
  // the integer test.
  if (!Number.isInteger(per) || per < 1 || per > NP_MAX) rechazar("Elija el período del informe.");
  // The same object goes to the assistant as context and later to procesarInforme, so the text is
  // processed against the very data it was written from.
  const contenido = datosInforme(s, motor, per, motor.hoyIso());
  const texto = `Redacte el «${titulo}» del período ${per} de esta obra, en secciones con párrafos. Use solo los hechos que están en los datos. Toda cifra va con marcadores {{ruta}} de contexto.datos.`;
  const respuesta = await preguntar(
    { app, obra: { v, s, motor }, tarea: "informe", cambios: [] },
    {
      modulo: "informe",
      mensajes: [{ rol: "usuario", texto }],
      contexto: { datos: contenido, tipo_informe: tipo, per },
    },
  );
  const secciones = seccionesDe(respuesta, titulo);
  // Sections alone are not enough: at least one paragraph must hold something besides blanks. This
  // comes before guardarInforme, so a failed report leaves no entry in the history.
  if (respuesta.incompleta || !secciones.some(({ parrafos }) => parrafos.some(p => p.trim()))) {
    throw new ErrorUsuario("El informe quedó incompleto y no se guardó. Pídalo de nuevo.", "ia_error");
  }
  const guardado = guardarInforme(s, { tipo, titulo, per }, procesarInforme(secciones, contenido));
  app.notificarObra(v);
  return { informe: guardado, cuota: respuesta.cuota };
}

const rechazar = (mensaje: string): never => {
  throw new ErrorUsuario(mensaje);
};

/** Un solo paso que deshacer, con las comprobaciones de una edición escrita a mano. */
function aplicar(pedido: Pedido) {
  const { app, v, s, motor, datos, propuestas, exigirEditable } = pedido;
  const renglones = propuestas.aceptar(s, datos.propuesta, datos.aceptados);
  // Permission is asked table by table while the steps are being built, before the session is
  // touched. One forbidden table therefore stops the whole proposal with nothing applied.
  const pasos = pasosDe(s.db, renglones).map(({ tabla, filas }) => {
    exigirEditable(tabla);
    return { tabla, filas: completar(tabla, { v, s, motor }, filas) };
  });
  const { usuario, rol } = autorDe(s.db);
  // The edit and its log entry share one group, which is what makes them a single step to undo.
  // The callback returns the result of the edit because the avisos are taken from it.
  const { avisos } = s.edicionesJuntas(() => {
    const hecho = s.editarVarias("Propuesta del asistente", pasos);
    s.anotarRegistro({
      fecha: ahoraLocal(s.db.now()),
      accion: "Propuesta del asistente",
      usuario: usuario ?? "",
      rol: rolVisible(rol),
      detalle: renglones
        .map(({ motivo }) => motivo)
        .join(" · ")
        .slice(0, 500),
    });
    return hecho;
  });
  // Reached only if the edit succeeded; when it throws, the proposal is not discarded here.
  propuestas.descartar(datos.propuesta);
  app.notificarObra(v);
  // Put off to a later turn of the event loop, so the recalculation does not hold up this reply.
  setImmediate(() => motor.adelantar());
  return { aplicados: renglones.length, avisos: avisos.map(({ campo, mensaje }) => `${campo}: ${mensaje}`) };
}

/**
 * The satisfies check ties each key to a known channel and still keeps the exact return type of
 * each handler, which RespuestasIa needs.
 */
const CANALES = {
  "ia:chat": chat,
  "ia:informe": informe,
  "ia:aplicarPropuesta": aplicar,
  "ia:descartarPropuesta": ({ propuestas, datos }: Pedido) => {
    propuestas.descartar(datos.propuesta);
    return true;
  },
  "ia:uso": async ({ app }: Pedido) => leerCuota(await app.nube!.cliente().get("/api/v1/ia/uso")),
  "ia:informes": ({ s }: Pedido) => listarInformes(s),
  "ia:informeAbrir": ({ s, datos }: Pedido) => abrirInforme(s, datos.id),
  "ia:informeExportar": ({ app, dirRenderer, datos, ...obra }: Pedido) =>
    exportarInforme(app, dirRenderer, obra, datos),
} satisfies Partial<Record<CanalInvoke, (pedido: Pedido) => unknown>>;

export type RespuestasIa = {
  readonly [C in keyof typeof CANALES]: Awaited<ReturnType<(typeof CANALES)[C]>>;
};

export function registrarIa(app: AppVantrel, { dirRenderer }: Pick<OpcionesSistema, "dirRenderer">): void {
  // Created once per registration and not per call: a proposal stored by ia:chat has to be found
  // later by ia:aplicarPropuesta.
  const propuestas = new Propuestas();
  manejarGrupo(
    app,
    Object.fromEntries(
      Object.entries(CANALES).map(([canal, atender]) => [
        canal,
        (remitente, datos) => {
          // Bound to the sender of this call. It runs when a handler asks for it, so channels that
          // only read never demand write permission.
          const exigirEditable = (tabla: string) => void editable(app, remitente, tabla);
          return atender({ ...obraDe(app, remitente), app, dirRenderer, propuestas, datos, exigirEditable });
        },
      ]),
    ),
  );
}
