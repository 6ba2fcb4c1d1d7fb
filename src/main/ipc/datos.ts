// Las filas de la obra: leerlas, editarlas y anticipar lo que darían.
import { ErrorUsuario } from "@marevia/shared/base/errores";
import { esRegistro } from "@marevia/shared/base/leer";
import { isTableName } from "@marevia/shared/catalogo";
import { pagaValorizacion } from "@marevia/shared/norma/estado-tramite";
import { mensajesDeshacer } from "../db/deshacer/mensajes-deshacer";
import { avisoDeBorrados } from "../db/edicion/citas";
import type { FilaParcial } from "../db/filas/filas-db";
import { codigosDeFuente } from "../db/filas/fuentes";
import type { ObraSesion } from "../db/sesion";
import type { Invocacion } from "../escritorio/contrato";
import type { AppVantrel } from "../programa/app";
import { editable, type ObraDeVentana, obraDe } from "../programa/guardas";
import { type Datos, manejarGrupo } from "../programa/registro";
import type { PuenteMotor } from "../puente/puente";
import { conSuPlanilla } from "../servicios/ejecucion/avances-periodo-operar";
import { plazosDePago, quienesSiguenSuPlazo } from "../servicios/ejecucion/plazos-valorizacion";
import { conSuReferencia } from "../servicios/ejecucion/referencias";
import { conAvisosDelCronograma } from "../servicios/gestion/partidas-citadas";
import { MSG_FILA_BORRADA } from "../servicios/operaciones";
import { vincularAntiguas } from "../servicios/presupuesto/equipos-hm-guardado";
import { sinFuenteAnterior } from "../servicios/presupuesto/fuentes-precio";
import { enSuLugar } from "../servicios/presupuesto/orden-partidas";
import { previsualizarFila } from "../servicios/presupuesto/previa-formulario";
import { contextoAvance } from "./contexto-avance";

/**
 * Anything that is not an array becomes an empty list, and entries that are not strings are
 * dropped: ["a", 3, "b"] gives ["a", "b"]. A malformed request therefore reaches borrar or
 * reordenar with fewer ids instead of throwing here.
 */
export const idsDe = (valor: unknown): string[] =>
  Array.isArray(valor) ? valor.filter(id => typeof id === "string") : [];

/** Recalcula enseguida, pero después de que la respuesta salga hacia la página. */
export async function editar<R>({ motor }: { motor: PuenteMotor }, cambio: () => R | Promise<R>): Promise<R> {
  // If cambio throws or rejects, execution leaves here and no recalculation is scheduled. The
  // caller sees that same error.
  const respuesta = await cambio();
  setImmediate(() => motor.adelantar());
  return respuesta;
}

export function registrarDatos(app: AppVantrel): void {
  manejarGrupo(app, {
    "datos:listar": (remitente, { tabla }) => {
      const { s } = app.sesionDe(remitente);
      // tabla comes from the page as an unchecked value. After this guard it is a known table
      // name, which is what listado takes.
      if (!isTableName(tabla)) throw new ErrorUsuario("Tabla desconocida.");
      return s.db.listado(tabla);
    },
    "datos:contextoAvance": (remitente, datos) => contextoAvance(obraDe(app, remitente), datos),
    "datos:previsualizar": (remitente, { tabla, fila }) =>
      previsualizarFila(app.sesionDe(remitente).s, String(tabla), fila),

    "datos:guardar": (remitente, { tabla, filas, etiqueta, yaEstan }) => {
      const nombre = String(tabla);
      const obra = editable(app, remitente, nombre);
      // Quien ya puede elegir el período de la obra deja de mirar el suyo.
      if (nombre === "proyecto") obra.motor.mirarPeriodo(null);
      // Runs before completar, so sinFuenteAnterior works on the session as this step leaves it.
      if (nombre === "recursos") vincularAntiguas(obra.s);
      // Lo que no sean filas lo rechaza la sesión, que dice por qué.
      const completas =
        Array.isArray(filas) && filas.every(esRegistro) ? completar(nombre, obra, filas) : filas;
      const { db } = obra.s;
      // yaEstan has three cases. When true, the rows are said to exist, so one missing from the
      // table counts as deleted. When left out, db.laBorroOtro decides. When false, the condition
      // below skips the check altogether.
      const seBorro = (fila: FilaParcial | null) =>
        yaEstan ? !db.obtener(nombre, String(fila?.id)) : db.laBorroOtro(nombre, String(fila?.id));
      // One deleted row rejects the whole batch. The check comes before guardar is called, so none
      // of the batch's rows is saved.
      if (yaEstan !== false && Array.isArray(filas) && filas.some(seBorro))
        throw new ErrorUsuario(MSG_FILA_BORRADA);
      // Called before the save, while the session still holds the old val_estado rows. For other
      // tables arrastra stays undefined.
      const arrastra = nombre === "val_estado" ? quienesSiguenSuPlazo(obra.s) : undefined;
      // Kept as a function because contrato runs it inside conAvisosDelCronograma, while the other
      // tables give it straight to editar. Either way the save happens within editar and is
      // followed by a recalculation.
      const guardar = () =>
        obra.s.guardarFilas(
          nombre,
          completas as FilaParcial[],
          etiqueta ? String(etiqueta) : undefined,
          arrastra,
        );
      if (nombre === "contrato") return editar(obra, () => conAvisosDelCronograma(obra.s, guardar));
      return editar(obra, guardar);
    },
    "datos:borrar": (remitente, { tabla, ids }) => {
      const obra = editable(app, remitente, String(tabla));
      return editar(obra, () => borrar(app, obra, String(tabla), idsDe(ids)));
    },
    "datos:reordenar": (remitente, { tabla, ids }) => {
      const obra = editable(app, remitente, String(tabla));
      return editar(obra, () => {
        obra.s.reordenar(String(tabla), idsDe(ids));
        return true;
      });
    },
    "datos:deshacer": remitente => deshacerRehacer(app, remitente, "deshacer"),
    "datos:rehacer": remitente => deshacerRehacer(app, remitente, "rehacer"),
  });
}

function borrar(app: AppVantrel, { v, s }: ObraDeVentana, tabla: string, ids: readonly string[]): number {
  // De las partidas, la pregunta que las borra ya dice qué queda con observaciones.
  const tenia = codigosDeFuente(s.db, tabla === "partidas" ? "" : tabla);
  // The order matters: tenia was collected while the rows were still there, and avisoDeBorrados
  // compares against it once they are gone.
  const borradas = s.borrarFilas(tabla, ids);
  const aviso = avisoDeBorrados(s.db, tabla, tenia);
  if (aviso) app.aviso(v, "aviso", aviso);
  return borradas;
}

/** Lo que el programa agrega a las filas de una tabla antes de guardarlas. */
export function completar(tabla: string, obra: ObraDeVentana, filas: readonly Datos[]): readonly Datos[] {
  // The inner step goes first: conVencimiento receives the rows as conSuReferencia returns them,
  // not as the page sent them.
  if (tabla === "cobros") return conVencimiento(obra.s, conSuReferencia(obra.s, tabla, filas));
  if (tabla === "costos") return conSuReferencia(obra.s, tabla, filas);
  if (tabla === "avances") return conSuPlanilla(obra.s, filas);
  if (tabla === "recursos") return sinFuenteAnterior(obra.s, filas);
  return tabla === "partidas" ? enSuLugar(obra.s, filas) : filas;
}

/**
 * El cobro de una valorización lleva su plazo de pago desde que se sabe cuál es: la grilla guarda celda por celda.
 * El que puso el programa cambia con su concepto y su período; el que escribió el usuario se respeta, aunque lo deje vacío.
 */
function conVencimiento(s: ObraSesion, filas: readonly Datos[]): readonly Datos[] {
  // Built once for the whole batch; plazo then asks it for one period at a time and gives null
  // when the concept does not pay a valorización or per is not a number.
  const limite = plazosDePago(s);
  const plazo = ({ concepto, per }: Datos) =>
    pagaValorizacion(concepto) && typeof per === "number" ? limite(per) : null;
  return filas.map(fila => {
    const previa = typeof fila.id === "string" ? s.db.obtener("cobros", fila.id) : null;
    // For a stored row, merely carrying the vence key counts as written by the user, even when its
    // value is null. For a new row only a non-empty value counts, so a blank one can still receive
    // the computed date.
    const escrito = previa ? "vence" in fila : fila.vence;
    const puesto = previa?.vence ?? null;
    // A stored date counts as the program's own only if it equals what the stored concept and
    // period give. If period 3 gives 10 May and the row holds 10 May, moving it to period 4
    // recomputes the date; if it holds 12 May, the row is left alone. A new row compares null with
    // null and goes on.
    if (escrito || puesto !== plazo(previa ?? {})) return fila;
    // The grid may send only the changed cell, so the stored fields fill in the concept or period
    // that fila lacks.
    const vence = plazo({ ...previa, ...fila });
    return vence === puesto ? fila : { ...fila, vence };
  });
}

const MSG_NADA = {
  deshacer:
    "No queda nada que deshacer. Los cierres, las aprobaciones, lo enviado desde el campo a Avances y lo anterior a un cambio de otra persona en lo mismo no se deshacen con Ctrl+Z.",
  rehacer: "No hay cambios para rehacer.",
} as const;

async function deshacerRehacer(
  app: AppVantrel,
  remitente: Invocacion,
  sentido: "deshacer" | "rehacer",
): Promise<string | null> {
  const obra = obraDe(app, remitente);
  const { v, s } = obra;
  // This path uses obraDe and not editable, so the pending role has to be refused here, before the
  // session is touched.
  if (v.rolPendiente) {
    throw new ErrorUsuario("Obra compartida en solo lectura hasta conocer su rol.", "rol_pendiente");
  }
  const resultado = await s.deshacerRehacerAparte(sentido, obra.motor.adelantarCopia);
  // Unlike in editar, this is scheduled even when resultado is empty and nothing was undone or
  // redone.
  setImmediate(() => obra.motor.adelantar());
  if (!resultado) app.aviso(v, "info", MSG_NADA[sentido]);
  const { hecho, avisos } = mensajesDeshacer(sentido, resultado, !!s.db.meta().cloud_obra_id);
  for (const { texto, detalle } of avisos) app.aviso(v, "aviso", texto, detalle);
  return hecho;
}
