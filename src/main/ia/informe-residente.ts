// El asistente redacta una sección con las cifras de la obra. No guarda nada: lo hace la pantalla.
import { esClaveSeccion, SECCION } from "@marevia/shared/programa/informe-residente";
import type { AppVantrel } from "../programa/app";
import type { ObraDeVentana } from "../programa/guardas";
import { contexto, estadoDe } from "../puente/informe-residente/contexto";
import { ErrorInforme } from "../puente/informe-residente/error";
import { numero } from "../servicios/filas";
import { datosInforme, procesarInforme, seccionesDe } from "./informes";
import { exigirAsistente, preguntar } from "./turno";

type Clave = keyof typeof SECCION;

function datosSeccion({ s, motor }: ObraDeVentana, per: number, clave: Clave) {
  // The day is read once and handed to both calls below, so the two sets of data cannot fall on
  // different dates.
  const hoy = motor.hoyIso();
  const c = contexto(s, motor, per, hoy);
  const { titulo, tabla: columnas } = SECCION[clave];
  const { texto, tabla } = estadoDe(c, clave);
  // Rows whose cells are all blank are left out of what the model receives.
  const filas = tabla.filter(fila => fila.some(celda => celda.trim() !== ""));
  const datos = datosInforme(s, motor, per, hoy);
  // Later keys win: for ocurrencias, this bitacora replaces the one from datosInforme, leaving
  // just the entries marked incluida, with ref renamed to registro.
  return {
    ...datos,
    ...(clave === "ocurrencias" && {
      bitacora: c.bitacora
        .filter(({ incluida }) => incluida)
        .map(({ ref, fecha, frente, tipo, hechos, accion, estado }) => ({
          registro: ref,
          fecha,
          frente,
          tipo,
          hechos,
          accion,
          estado,
        })),
    }),
    seccion: {
      titulo,
      borrador_residente: texto,
      ...(columnas && { tabla_residente: { columnas, filas } }),
      ...(clave === "modificaciones" && modificaciones(c)),
    },
  };
}

/**
 * With an original term of 120 days and a current one of 150, ampliacion_dias is 30. If either is
 * missing the result is null, so an unknown extension is not shown as zero.
 */
function modificaciones({ sesion, proyecto }: ReturnType<typeof contexto>) {
  const [original, vigente] = [numero(proyecto?.plazo_orig), numero(proyecto?.plazo)];
  return {
    plazo: {
      original_dias: original,
      vigente_dias: vigente,
      ampliacion_dias: original !== null && vigente !== null ? vigente - original : null,
    },
    lista_modificaciones: sesion.db
      .listado("modificaciones")
      .map(({ num, tipo, par, doc, fecha, estado, motivo }) => ({
        num,
        tipo,
        partida: par,
        documento: doc,
        fecha,
        estado,
        motivo,
      })),
  };
}

/**
 * The wording depends on other code: comprobador fills the {{ruta}} markers and drops their
 * contexto.datos. prefix, and seccionesDe parses the JSON shape requested at the end. Change them
 * together.
 */
const pedidoSeccion = (per: number, titulo: string, ia = ""): string =>
  `Redacte únicamente la sección "${titulo}" del informe mensual del residente de obra del período ${per}. ${ia} Use como base el borrador y la tabla del residente que están en contexto.datos.seccion, si los hay, y los datos del motor; no invente hechos, ensayos ni cifras que no estén en los datos. Toda cifra va con marcadores {{ruta}} de contexto.datos. Responda solo con {"secciones":[{"titulo":"${titulo}","parrafos":["…"]}]}.`;

/**
 * Checks access and the section key before gathering data, asks the model, then verifies its
 * answer. sec must pass esClaveSeccion before it can index SECCION.
 */
export async function redactarSeccion(app: AppVantrel, obra: ObraDeVentana, per: number, sec: unknown) {
  exigirAsistente(obra.s);
  if (!esClaveSeccion(sec)) throw new ErrorInforme("Sección desconocida.");
  const { titulo, ia } = SECCION[sec];
  const datos = datosSeccion(obra, per, sec);
  // Returned as a result, not thrown, so the model reads the refusal and can carry on writing. It
  // shadows the common proponer_cambios, which leaves cambios empty.
  const soloRedacta = () => ({
    error: "En el informe del residente la IA solo redacta; no propone cambios.",
  });
  const respuesta = await preguntar(
    { app, obra, tarea: "informe", cambios: [], propias: { proponer_cambios: soloRedacta } },
    {
      modulo: "informe",
      mensajes: [{ rol: "usuario", texto: pedidoSeccion(per, titulo, ia) }],
      contexto: { datos, tipo_informe: "mensual", per },
    },
    { cuota_agotada: "Se agotó su cuota de informes IA de este mes." },
  );
  // The check must use the same datos that were sent as context; with others, correct figures
  // would be marked as doubtful. The model's own titles are replaced by titulo, so each doubt
  // names the real section.
  const { secciones, observaciones, verificadas } = procesarInforme(
    seccionesDe(respuesta, titulo).map(({ parrafos }) => ({ titulo, parrafos })),
    datos,
  );
  // If the model returns several sections, their paragraphs are joined in order into a single
  // text, and blank ones are dropped.
  const parrafos = secciones.flatMap(seccion => seccion.parrafos.map(parrafo => parrafo.trim()));
  return {
    texto: parrafos.filter(Boolean).join("\n\n"),
    observaciones,
    verificados: verificadas,
    cuota: respuesta.cuota,
  };
}
