// La gestión de una obra compartida: el servidor tiene la que vale, aplica cada operación y aquí queda una copia.
import { randomUUID } from "node:crypto";
import { base64Encode } from "@marevia/shared/base/codec";
import { ErrorUsuario } from "@marevia/shared/base/errores";
import { soloTexto } from "@marevia/shared/base/leer";
import {
  consultaDe,
  juntar,
  type ListaG,
  leFaltan,
  perdidasAlJuntar,
  quienCambio,
  ultimaOperacion,
} from "@marevia/shared/gestion/copias";
import {
  type DocumentoGestion,
  deId,
  huellaPlan,
  type PlanGestion,
  porId,
} from "@marevia/shared/gestion/modelo";
import { TABLAS_G, type TablaG } from "@marevia/shared/gestion/modelo-tablas";
import { MSG_OTRA_VENTANA } from "@marevia/shared/gestion/operaciones";
import type { OperacionGestion } from "@marevia/shared/gestion/operaciones-borrador";
import { reponeGestion } from "@marevia/shared/gestion/permisos";
import { type PlanPropuesto, sobrePlanDeHoy } from "@marevia/shared/gestion/plan-de-dos";
import { sembradosDeMas } from "@marevia/shared/gestion/sembrados";
import { vinculoAvance } from "@marevia/shared/gestion/vinculos";
import type { ObraSesion } from "../../db/sesion";
import { registrarPlanDeNube } from "./deshacer-plan";
import { leerArchivoElegido, sha256DeBytes } from "./evidencias";
import { campo, type Enlace, enlazar, MSG_SIN_GESTION } from "./nube-enlace";
import {
  bajarEvidencias,
  comandoEvidencia,
  evidenciasEnNube,
  Faltantes,
  subirEvidencias,
} from "./nube-evidencias";
import { anotarPerdidos, MOTIVO_DE_NUBE, MOTIVO_VOLVERA, olvidarVueltos } from "./nube-perdidos";
import { anotarEventos, documentoDeTexto, leerGestion, ponerGestion } from "./servicio";

const MSG_OTRA_PERSONA =
  "Otra persona actualizó esta obra y no se hizo lo que usted pidió. Revise lo que cambió y, si todavía corresponde, vuelva a intentar.";
const MSG_SIN_RESPUESTA =
  "Marevia Cloud no respondió, y no se sabe si quedó guardado. Cuando vuelva la conexión, repita lo mismo: si ya estaba, no se duplica.";
const MSG_EN_SERIE =
  "Otra persona registró algo en esta obra mientras se traían los datos, y pueden faltar algunos. Pulse otra vez para traer los que falten.";
const MSG_APARTADA =
  "La gestión de obra de este equipo tenía registros que la nube no conoce. Quedó la de la nube; los de aquí están en Nube → Conflictos y en un respaldo de la obra.";
const MSG_FALTAN =
  "Al servidor le faltan los últimos registros de la gestión de obra. Volverán cuando sincronice el Residente o el Administrador; mientras tanto están en Nube → Conflictos.";
const MSG_CRONOGRAMA =
  " Para volver al cronograma de este equipo, pulse «Deshacer cambio» en Cronograma operativo antes de cerrar la obra.";
const MSG_JUNTAS =
  "Este equipo y la nube tenían registros de gestión de obra que el otro no conocía. Quedaron todos, los de aquí con otro código si ya estaba usado; la de antes está en un respaldo de la obra.";
const MSG_CHOQUES =
  "Este equipo y la nube tenían registros de gestión de obra que el otro no conocía. Quedaron los de ambos, los de aquí con otro código si ya estaba usado; de lo que ambos cambiaron quedó lo de la nube, y lo de aquí está en Nube → Conflictos y en un respaldo de la obra.";

// ——— La copia local ———

/**
 * Deja en la obra el documento del servidor. Lo que solo estaba aquí se aparta y se dice. `deNube` es el que había en
 * el servidor si ese se juntó con el de aquí.
 */
function copiar(
  { sesion, avisar }: Enlace,
  documento: DocumentoGestion,
  deNube = documento,
): DocumentoGestion {
  if (sesion.estaCerrada) return documento;
  const local = leerGestion(sesion);
  // No con el texto recibido: al leerlo se ordena y se completa.
  if (local.revision === documento.revision && JSON.stringify(local) === JSON.stringify(documento))
    return local;
  const { db } = sesion;
  const aparta = leFaltan(deNube, local);
  const repone = reponeGestion(db.rolGuardado().rol);
  if (aparta) sesion.respaldarOperacion("gestion-de-este-equipo");
  const conocidos = new Set(local.auditoria.map(({ id }) => id));
  const nuevas = documento.auditoria.filter(({ id }) => !conocidos.has(id));
  const cambio = quienCambio(deNube, local);
  // Otro equipo pudo juntar las dos copias, y lo de aquí se perdió allí, si no se había perdido ya.
  const yaPerdidas = perdidasAlJuntar(local.auditoria);
  const sePerdioAlli = (registro: string, operaciones: readonly string[] = []) =>
    operaciones.length === 0 ||
    operaciones.some(id => conocidos.has(id) && !yaPerdidas.has(`${registro} ${id}`));
  const perdidosAlJuntar = new Set(
    nuevas.flatMap(({ perdidos = [], perdieron = [] }) =>
      perdidos.filter((registro, i) => sePerdioAlli(registro, perdieron[i])),
    ),
  );
  const deMas = deNube === documento ? null : sembradosDeMas(local, deNube);
  /** Lo que solo estaba aquí y se juntó: a lo más, con otro código o en lo que ya estaba planeado. */
  const seJunto = (tabla: ListaG, id: string) =>
    !porId<{ id: string }>(deNube[tabla]).has(id) &&
    (porId<{ id: string }>(documento[tabla]).has(id) || !!deMas?.has(id));
  let perdidos = 0;
  sesion.enTransaccion(() => {
    if (aparta || perdidosAlJuntar.size > 0) {
      const sePerdio = (tabla: ListaG, id: string) =>
        perdidosAlJuntar.has(id) || (aparta && cambio(tabla, id) !== "nube" && !seJunto(tabla, id));
      perdidos = anotarPerdidos(db, local, documento, sePerdio, repone ? MOTIVO_DE_NUBE : MOTIVO_VOLVERA);
    }
    olvidarVueltos(db, documento);
    anotarEventos(db, nuevas);
    db.version++;
  });
  ponerGestion(db, documento);
  sesion.emit("cambio", { tablas: [], remoto: true });
  if (aparta) {
    const sigueAqui =
      JSON.stringify(local.config) === JSON.stringify(documento.config) &&
      local.actividades.every(
        una =>
          seJunto("actividades", una.id) ||
          JSON.stringify(deId(documento.actividades, una.id)) === JSON.stringify(una),
      );
    const otroPlan =
      repone && !sigueAqui && huellaPlan(local) !== huellaPlan(documento) && cambio("plan") !== "nube";
    if (otroPlan) registrarPlanDeNube(sesion, local, documento);
    const apartada = repone ? MSG_APARTADA : MSG_FALTAN;
    const texto = deNube === documento ? apartada : perdidos > 0 ? MSG_CHOQUES : MSG_JUNTAS;
    avisar(texto + (otroPlan ? MSG_CRONOGRAMA : ""));
  }
  return documento;
}

// ——— Lo que viaja ———

/** Nulo si el servidor todavía no tiene la gestión de la obra. Una respuesta sin ella no dice nada. */
function gestionDe(respuesta: unknown): DocumentoGestion | null {
  const recibida = campo(respuesta, "gestion");
  if (recibida === undefined) throw new ErrorUsuario(MSG_SIN_GESTION, "servidor");
  return recibida && documentoDeTexto(JSON.stringify(recibida));
}

function exigirGestion(respuesta: unknown): DocumentoGestion {
  const documento = gestionDe(respuesta);
  if (!documento) throw new ErrorUsuario(MSG_SIN_GESTION, "servidor");
  return documento;
}

/**
 * Lo que este equipo sabe y la nube no, sube; si también ella sabe algo más, se juntan. A quien su rol no le deja cambiar
 * todos los registros le queda la de la nube.
 */
async function conciliar(
  enlace: Enlace,
  local: DocumentoGestion,
  deNube: DocumentoGestion | null,
): Promise<DocumentoGestion> {
  const { sesion, base, post } = enlace;
  const subir = async (gestion: DocumentoGestion) => {
    const documento = exigirGestion(await post(`${base}/iniciar`, gestion));
    // También si otro registró algo mientras tanto: la próxima vez sube con eso.
    if (leFaltan(documento, local)) throw new ErrorUsuario(MSG_SIN_GESTION, "servidor");
    return documento;
  };
  if (sesion.estaCerrada) return deNube ?? local;
  const repone = reponeGestion(sesion.db.rolGuardado().rol);
  if (deNube && (!repone || !leFaltan(deNube, local))) return copiar(enlace, deNube);
  if (!repone && local.auditoria.length === 0) return local;
  if (!deNube || !leFaltan(local, deNube)) return copiar(enlace, await subir(local));
  const juntas = juntar(deNube, local, { id: randomUUID(), fecha: new Date().toISOString() });
  return juntas ? copiar(enlace, await subir(juntas), deNube) : copiar(enlace, deNube);
}

// ——— Las órdenes, una tras otra por sesión ———

const sinRespuesta = (fallo: unknown): boolean => fallo instanceof ErrorUsuario && fallo.codigo === "red";

/** La operación pudo llegar al servidor aunque su respuesta no volviera. */
function sinSaberse(fallo: unknown): never {
  throw sinRespuesta(fallo) ? new ErrorUsuario(MSG_SIN_RESPUESTA, "red") : fallo;
}

type Colas = WeakMap<ObraSesion, Promise<unknown>>;
const colas: Colas = new WeakMap();
/** Las fotos de otro pueden tardar minutos: nadie las espera para registrar algo. */
const colasEvidencias: Colas = new WeakMap();

function enCola<R>(sesion: ObraSesion, orden: (enlace: Enlace) => Promise<R>, suyas = colas): Promise<R> {
  const hacer = async () => orden(await enlazar(sesion));
  // Lo que esperaba a quien se quedó sin respuesta tampoco la tendría: así nadie espera más de una vez.
  const trasFallar = (fallo: unknown) => {
    if (sinRespuesta(fallo)) throw fallo;
    return hacer();
  };
  const propia = (suyas.get(sesion) ?? Promise.resolve()).then(hacer, trasFallar);
  suyas.set(sesion, propia);
  const terminar = () => {
    if (suyas.get(sesion) === propia) suyas.delete(sesion);
  };
  propia.then(terminar, terminar);
  return propia;
}

/** El parte que otro envió llega antes que su fila de Avances: sin ella se leería que no está. */
function faltaSuAvance({ db }: ObraSesion, antes: DocumentoGestion, ahora: DocumentoGestion): boolean {
  const previos = porId(antes.partes);
  const enviados = ahora.partes.filter(p => p.avanceExportado && !previos.get(p.id)?.avanceExportado);
  const avances = enviados.length > 0 ? db.listado("avances") : [];
  return enviados.some(parte => vinculoAvance(parte, avances, ahora).falta);
}

async function traer(enlace: Enlace): Promise<DocumentoGestion> {
  const { sesion, base, get, pull } = enlace;
  const local = leerGestion(sesion);
  const respuesta = await get(`${base}?${consultaDe(local)}`);
  const igual = campo(respuesta, "igual") === true;
  const documento = await conciliar(enlace, local, igual ? local : gestionDe(respuesta));
  // Si no baja ahora, baja con la próxima sincronización.
  if (!sesion.estaCerrada && faltaSuAvance(sesion, local, documento)) await pull().catch(() => {});
  return documento;
}

/** Lo que otro registró después de que se pidió no impide la operación si lo que ella toca sigue igual. */
function siguePudiendo(
  { accion, datos, revision }: OperacionGestion,
  antes: DocumentoGestion,
  ahora: DocumentoGestion,
): boolean {
  // Elegir la foto toma su tiempo.
  if (accion === "adjuntar_evidencia") return true;
  // Un registro nuevo no cambia nada de nadie, aunque la pantalla todavía no muestre lo último.
  const esNuevo = accion === "guardar" && !datos.id;
  if (revision !== antes.revision && !esNuevo) return false;
  if (accion === "configurar") return JSON.stringify(antes.config) === JSON.stringify(ahora.config);
  if (accion === "linea_base" || accion === "revertir_planificacion")
    return huellaPlan(antes) === huellaPlan(ahora);
  // Va solo lo escrito, también de una actividad del plan.
  const campos = accion === "guardar" || accion === "corregir_seguimiento" ? Object.keys(datos) : null;
  const id = soloTexto(datos.id);
  const pedido = (g: DocumentoGestion) =>
    JSON.stringify(
      [
        ...[...TABLAS_G, "reservas" as const].map(lista => deId<{ id: string }>(g[lista], id)),
        // Nadie promete lo que no ha visto.
        ...(accion === "comprometer" ? g.compromisos.filter(({ semana }) => semana === id) : []),
      ],
      campos,
    );
  return pedido(antes) === pedido(ahora);
}

/** El servidor lo niega como si fueran dos ventanas de un mismo equipo. */
const comoFue = (error: unknown, enSerie: boolean): unknown =>
  error instanceof ErrorUsuario && error.message === MSG_OTRA_VENTANA
    ? new ErrorUsuario(enSerie ? MSG_EN_SERIE : MSG_OTRA_PERSONA, error.codigo)
    : error;

interface OpcionesNube {
  /** Una de una serie cuenta con lo que la obra tenía al empezarla. */
  enSerie?: boolean;
  /** El plan que vio quien lo cambió, si no es el de ahora: lo que otro puso después en otra parte se respeta. */
  antes?: PlanGestion | undefined;
  /** Lo que la obra tenía al pedirla, si desde entonces se trajo lo de otro. */
  alPedirla?: DocumentoGestion;
}

/** Mientras otro trae muchos registros del presupuesto, cada intento puede encontrar uno nuevo. */
const INTENTOS = 8;

interface Hecha {
  /** El documento sobre el que se hizo. */
  previo: DocumentoGestion;
  documento: DocumentoGestion;
}

/** `alPedirla` es lo que la obra tenía entonces: mientras esperaba su turno pudo llegar lo de otro. */
async function hacer(
  enlace: Enlace,
  pedida: OperacionGestion,
  alPedirla: DocumentoGestion,
  enviar: (pedida: OperacionGestion) => Promise<unknown>,
  { enSerie = false, antes }: OpcionesNube = {},
): Promise<Hecha & { respuesta: unknown }> {
  let local = leerGestion(enlace.sesion);
  let operacion = pedida;
  const intentar = async (revision: number, quedan = INTENTOS): Promise<unknown> => {
    const ultima = ultimaOperacion(local);
    try {
      return await enviar({ ...operacion, revision, ultima });
    } catch (fallo) {
      const error = comoFue(fallo, enSerie);
      const codigo = error instanceof ErrorUsuario ? error.codigo : undefined;
      if (enSerie || codigo === "red" || quedan === 0) throw error;
      const alDia = await traer(enlace).catch(() => local);
      // Se cortó la respuesta, y llega con lo demás: pudo hacerse sobre lo de otro, y no sería la misma.
      if (antes && deId(alDia.auditoria, pedida.id)) return { gestion: (local = alDia) };
      // Si la nube no la tenía, ya subió.
      if (antes)
        operacion = {
          ...pedida,
          datos: sobrePlanDeHoy(antes, pedida.datos as unknown as PlanPropuesto, alDia),
        };
      else if (codigo !== "sin_gestion" && !siguePudiendo(pedida, alPedirla, alDia)) throw error;
      local = alDia;
      // Sin nada nuevo de otro, se niega la propia operación: basta una vez más.
      const igual = alDia.revision === revision && ultimaOperacion(alDia) === ultima;
      return intentar(alDia.revision, igual ? 0 : quedan - 1);
    }
  };
  const respuesta = await intentar(operacion.revision);
  const previo = local;
  return { respuesta, previo, documento: await conciliar(enlace, local, exigirGestion(respuesta)) };
}

const ESCRIBEN_AVANCES: readonly string[] = ["marcar_avance", "anular_parte", "reconciliar_avance"];

export const gestionNube = {
  /** Trae los registros, sin sus evidencias. Si a la nube le falta algo de este equipo, sube con lo que ella tenga de más. */
  traer: (sesion: ObraSesion): Promise<DocumentoGestion> => enCola(sesion, traer),

  /** Pone la copia local al día, con sus evidencias. Entre los registros y ellas, que pueden tardar, corre `conRegistros`. */
  async refrescar(sesion: ObraSesion, conRegistros?: () => Promise<unknown>): Promise<DocumentoGestion> {
    const copia = await enCola(sesion, traer);
    await conRegistros?.();
    const faltantes = new Faltantes();
    const pasarEvidencias = async (enlace: Enlace) => {
      const enNube = await evidenciasEnNube(enlace);
      const cambio = await subirEvidencias(enlace, copia, enNube, faltantes);
      await bajarEvidencias(enlace, copia, enNube, faltantes);
      return cambio;
    };
    const cambio = await enCola(sesion, pasarEvidencias, colasEvidencias);
    const alDia = cambio ? await enCola(sesion, traer) : copia;
    faltantes.exigirNinguna();
    return alDia;
  },

  operar(sesion: ObraSesion, operacion: OperacionGestion, pedidas: OpcionesNube = {}): Promise<Hecha> {
    const { alPedirla = leerGestion(sesion) } = pedidas;
    const opciones =
      operacion.accion === "planificar" ? { ...pedidas, antes: pedidas.antes ?? alPedirla } : pedidas;
    return enCola(sesion, async enlace => {
      const { base, post, pull } = enlace;
      const enviar = (pedida: OperacionGestion) => post(base, pedida);
      const { previo, documento } = await hacer(enlace, operacion, alPedirla, enviar, opciones);
      if (ESCRIBEN_AVANCES.includes(operacion.accion)) {
        // La operación ya está hecha: si la fila no baja ahora, baja con la próxima sincronización.
        await pull().catch(() => {});
        sesion.emit("cambio", { tablas: [], remoto: true });
      }
      return { previo, documento };
    }).catch(sinSaberse);
  },

  adjuntar(
    sesion: ObraSesion,
    tabla: TablaG,
    registro: string,
    ruta: string,
    revision: number,
  ): Promise<{ id: string }> {
    const alPedirla = leerGestion(sesion);
    return enCola(sesion, async enlace => {
      const { base, post } = enlace;
      const { nombre, mime, bytes } = leerArchivoElegido(ruta, "Elija una foto o PDF de hasta 10 MB.");
      // Siempre el mismo id para el mismo archivo: si se perdió la respuesta, adjuntarlo otra vez no lo repite.
      const id = sha256DeBytes(Buffer.from([tabla, registro, nombre, sha256DeBytes(bytes)].join("\n")));
      const comando = comandoEvidencia(id, revision, tabla, registro, nombre);
      const datos = { nombre, mime, bytes: base64Encode(bytes) };
      const { respuesta, documento } = await hacer(enlace, comando, alPedirla, pedida =>
        post(`${base}/evidencias`, { comando: pedida, ...datos }),
      );
      const suyo = soloTexto(campo(respuesta, "id"));
      const faltantes = new Faltantes();
      const enNube = (await evidenciasEnNube(enlace)).filter(({ id }) => id === suyo);
      await bajarEvidencias(enlace, documento, enNube, faltantes);
      faltantes.exigirNinguna();
      return { id: suyo };
    }).catch(sinSaberse);
  },
};
