// Todo cambio de la gestión de obra es una operación: da un documento nuevo o explica por qué no se hace.
import { ErrorUsuario } from "../base/errores";
import { esRegistro, soloTexto, texto as textoDe } from "../base/leer";
import { cambiadosEntre, ultimaOperacion } from "./copias";
import { sobreQue } from "./historial";
import {
  type AuditoriaGestion,
  type DocumentoGestion,
  huellaPlan,
  LIMITES_G,
  operacionHecha,
  porId,
  seguirOperaciones,
} from "./modelo";
import { texto } from "./modelo-lectores";
import { esTablaG } from "./modelo-tablas";
import * as almacen from "./operaciones-almacen";
import {
  type AccionGestion,
  type AplicarAccion,
  agregar,
  type Borrador,
  type ContextoGestion,
  type NotaAuditoria,
  type OperacionGestion,
  pedido,
} from "./operaciones-borrador";
import * as partes from "./operaciones-partes";
import * as plan from "./operaciones-plan";
import { guardar } from "./operaciones-registro";
import * as semana from "./operaciones-semana";
import { validarGestion } from "./operaciones-validar";

/** El archivo se guarda aparte: aquí solo queda constancia de a qué registro acompaña. */
const adjuntarEvidencia: AplicarAccion = (g, { tabla, datos }) => {
  if (!esTablaG(tabla)) throw new ErrorUsuario("Registro no válido.");
  pedido(g, tabla, datos);
  texto(datos, "nombre");
};

/**
 * Typed as a full Record over AccionGestion, so an action added to that union without an entry
 * here fails to compile. Each handler edits the draft it is given and may return extra fields for
 * the audit row.
 */
const ACCIONES: Readonly<Record<AccionGestion, AplicarAccion>> = {
  guardar,
  planificar: (g, { datos }, contexto) => void plan.planificar(g, datos, contexto) as undefined,
  configurar: plan.configurar,
  linea_base: plan.lineaBase,
  revertir_planificacion: plan.revertirPlanificacion,
  corregir_seguimiento: plan.corregirSeguimiento,
  adjuntar_evidencia: adjuntarEvidencia,
  liberar: semana.liberar,
  comprometer: semana.comprometer,
  causa: semana.causa,
  cerrar_semana: semana.cerrarSemana,
  reabrir_semana: semana.reabrirSemana,
  aprobar_requerimiento: almacen.aprobarRequerimiento,
  aprobar_compra: almacen.aprobarCompra,
  movimiento: almacen.movimiento,
  reservar: almacen.reservar,
  liberar_reserva: almacen.liberarReserva,
  confirmar_parte: partes.confirmarParte,
  corregir_parte: partes.corregirParte,
  anular_parte: partes.anularParte,
  marcar_avance: partes.marcarAvance,
  reconciliar_avance: partes.reconciliarAvance,
  desvincular_avance: partes.desvincularAvance,
};

export const MSG_OTRA_VENTANA = "Otra ventana actualizó esta obra. Recargue los datos y vuelva a intentar.";

/** Falso si es la primera vez que llega. Repetirla es inocuo; darle a otra su id, no. */
export function yaAplicada(g: DocumentoGestion, { id }: OperacionGestion, huella: string): boolean {
  // An id found with the same fingerprint is a repeat and gives true; the same id with another
  // fingerprint throws, so one id can't stand for two different requests.
  const previa = operacionHecha(g.auditoria, id);
  if (previa && previa.huella !== huella) {
    throw new ErrorUsuario("La referencia ya pertenece a otra operación.");
  }
  return !!previa;
}

/** El documento dado no cambia; vuelve él mismo si la operación ya estaba aplicada. */
export function aplicarGestion(
  previo: DocumentoGestion,
  operacion: OperacionGestion,
  contexto: ContextoGestion,
): DocumentoGestion {
  // The id must be 8 to 80 letters, digits, underscores or hyphens, and datos must be a record
  // because the audit row reads fields from it.
  const valida =
    esRegistro(operacion) &&
    typeof operacion.id === "string" &&
    /^[\w-]{8,80}$/.test(operacion.id) &&
    esRegistro(operacion.datos);
  if (!valida) throw new ErrorUsuario("Operación de gestión no válida.");
  // This has to come before the revision check. A request sent at revision 4 leaves the document
  // at 5; if it is sent again, still carrying 4, it must return the document as it is instead of
  // being refused as stale.
  if (yaAplicada(previo, operacion, contexto.huella)) return previo;
  // When ultima is left out it defaults to the current last operation, so only the revision is
  // compared. When given, it also tells apart two copies that reached the same revision through
  // different operations.
  const { revision, ultima = ultimaOperacion(previo) } = operacion;
  if (revision !== previo.revision || ultima !== ultimaOperacion(previo)) {
    throw new ErrorUsuario(MSG_OTRA_VENTANA);
  }
  const { accion } = operacion;
  // Own keys only: a name such as "toString" would otherwise be found on the prototype and called
  // as a handler.
  if (!Object.hasOwn(ACCIONES, accion)) throw new ErrorUsuario("Operación de gestión no admitida.");
  // The copy is shallow, so its lists are still those of previo. A handler must replace a list,
  // not edit it in place; otherwise previo would change too, and the identity comparisons further
  // down would miss the change.
  const g: Borrador = { ...previo };
  const nota = ACCIONES[accion](g, operacion, contexto) || {};
  const cambiaPlan = plan.esOperacionPlan(operacion);
  if (cambiaPlan && ["planificar", "configurar", "guardar"].includes(accion)) {
    plan.exigirTerminadasIguales(previo, g);
  }
  exigirPartidas(previo, g, contexto.contratos);
  validarGestion(g, previo);
  g.revision++;
  const planes = cambiaPlan ? { planAntes: huellaPlan(previo), planDespues: huellaPlan(g) } : {};
  const cambiados = cambiadosEntre(previo, g);
  // A plan operation records the list even when it is empty; other operations record it only if
  // something changed. Spreading false adds nothing.
  const cuales = (cambiaPlan || cambiados.length > 0) && { cambiados };
  // The handler's note is spread last, so its fields win over the computed ones.
  const notas = { sobre: sobreQue(previo, g, operacion, cambiados), ...planes, ...cuales, ...nota };
  agregar(g, "auditoria", filaAuditoria(operacion, contexto, notas));
  // Measured after the audit row is appended, so that row counts towards the limit as well.
  exigirTamano(previo, g);
  seguirOperaciones(previo.auditoria, g.auditoria);
  return Object.freeze(g);
}

function filaAuditoria(
  { id, accion, tabla, datos }: OperacionGestion,
  { ahora, autor, huella }: ContextoGestion,
  notas: NotaAuditoria & Pick<AuditoriaGestion, "sobre" | "planAntes" | "planDespues" | "cambiados">,
): AuditoriaGestion {
  const { correccion } = notas;
  // Without a correction, the detail is the first non-empty text among table, document, name and
  // id.
  const detalle = correccion
    ? `${correccion.registro}: ${correccion.motivo}`
    : [tabla, datos.documento, datos.nombre, datos.id].map(soloTexto).find(Boolean) || "";
  return { id, fecha: ahora, autor, accion, detalle, huella, ...notas };
}

/** Los vínculos que ya estaban no se vuelven a mirar: el contrato pudo cambiar después. */
function exigirPartidas(
  previo: DocumentoGestion,
  g: DocumentoGestion,
  contratos: ContextoGestion["contratos"],
): void {
  if (!contratos || previo.actividades === g.actividades) return;
  const unidad = (v: unknown) => textoDe(v).toLowerCase();
  const previas = porId(previo.actividades);
  // Keeps activities that are new or whose item or unit changed, ignoring letter case in the unit.
  // Summary rows and activities with no item are exempt.
  const nuevas = g.actividades.filter(a => {
    const antes = previas.get(a.id);
    const igual = antes?.partida === a.partida && unidad(antes?.unidad) === unidad(a.unidad);
    return a !== antes && !a.resumen && a.partida && !igual;
  });
  if (nuevas.length === 0) return;
  const unidades = new Map(contratos.map(({ cod, und }) => [String(cod ?? ""), textoDe(und)]));
  for (const a of nuevas) {
    const und = unidades.get(a.partida);
    if (und === undefined) {
      throw new ErrorUsuario(
        `La actividad ${a.codigo} usa una partida inexistente en Contrato: ${a.partida}. Seleccione una partida contractual o deje el vínculo vacío.`,
      );
    }
    if (unidad(und) !== unidad(a.unidad)) {
      throw new ErrorUsuario(`La unidad de ${a.codigo} debe coincidir con la partida ${a.partida} (${und}).`);
    }
  }
}

// ——— El tamaño ———

/** Caracteres de cada documento como texto. Se lleva la cuenta de lo que cambia: escribirlo entero tarda. */
const tamanos = new WeakMap<DocumentoGestion, number>();
export const anotarTamano = (g: DocumentoGestion, caracteres: number): void =>
  void tamanos.set(g, caracteres);

/** Cuánto más ocupa una lista que la anterior: solo se escribe el tramo que no tienen en común. */
function crecio(antes: readonly unknown[], ahora: readonly unknown[]): number {
  // Skips the shared start, then the shared end. From [a, b, c] to [a, x, b, c], inicio is 1 and
  // final is 2, so only x is written out. Capping final at corta - inicio stops both runs from
  // claiming the same element: from [a] to [a, a], one a is still counted.
  const corta = Math.min(antes.length, ahora.length);
  let inicio = 0;
  while (inicio < corta && antes[inicio] === ahora[inicio]) inicio++;
  let final = 0;
  while (final < corta - inicio && antes.at(-1 - final) === ahora.at(-1 - final)) final++;
  // The extra 1 per element stands for its separating comma.
  const largo = (lista: readonly unknown[]) =>
    lista.slice(inicio, lista.length - final).reduce<number>((n, r) => n + JSON.stringify(r).length + 1, 0);
  return largo(ahora) - largo(antes);
}

function exigirTamano(previo: DocumentoGestion, g: DocumentoGestion): void {
  let caracteres = tamanos.get(previo);
  // With no size noted for the previous document there is nothing to add to, so the limit is not
  // checked and the new document gets no size either. Calling anotarTamano on a document starts
  // the count for those derived from it.
  if (caracteres === undefined) return;
  for (const clave of Object.keys(g) as (keyof DocumentoGestion)[]) {
    const [antes, ahora] = [previo[clave], g[clave]];
    if (antes === ahora || !Array.isArray(antes) || !Array.isArray(ahora)) continue;
    caracteres += crecio(antes, ahora);
  }
  if (caracteres > LIMITES_G.caracteres) {
    throw new ErrorUsuario(
      "La gestión de esta obra supera el límite de 100 MB; exporte y revise sus registros.",
    );
  }
  anotarTamano(g, caracteres);
}
