// Qué dice el historial de cada operación: con los nombres de entonces, que después pueden cambiar o quitarse.
import { agruparPor } from "../base/agrupar-por";
import { texto } from "../base/leer";
import { type ConfigGestion, type DocumentoGestion, deId, type MovimientoAlmacen, porId } from "./modelo";
import { esFecha } from "./modelo-lectores";
import { cantidadParte } from "./modelo-partes";
import {
  type ActividadGestion,
  NOMBRES_G,
  type ParteGestion,
  type RegistroG,
  TABLAS_G,
} from "./modelo-tablas";
import type { OperacionGestion } from "./operaciones-borrador";
import { DIAS_SEMANA, rotuloRegistro, unir } from "./rotulos";

type PorId = ReadonlyMap<string, ActividadGestion>;

const cifra = (cantidad: number, unidad = ""): string => `${cantidad.toLocaleString("es-PE")} ${unidad}`;
/**
 * Only turns the parts around, 2026-03-07 into 07/03/2026, without checking them: it needs an ISO
 * date.
 */
const dia = (fecha: string): string => fecha.split("-").reverse().join("/");

/** De cada día hay muchos de una misma actividad. */
const deParte = (g: DocumentoGestion, parte: ParteGestion): string =>
  unir(cifra(cantidadParte(parte), deId(g.actividades, parte.actividad)?.unidad), dia(parte.fecha));

function deMovimiento(
  g: DocumentoGestion,
  { tipo, material, cantidad, documento }: MovimientoAlmacen,
): string {
  // A material that is not found leaves name and unit undefined, and the movement can still be
  // told.
  const { nombre, unidad } = deId(g.materiales, material) ?? {};
  // The sign is dropped because tipo already opens the sentence.
  return unir(`${tipo}: ${cifra(Math.abs(cantidad), unidad)}`, nombre, documento);
}

/** Lo que de una actividad se escribe, sin lo que es una referencia. */
const ESCRITO: Readonly<Partial<Record<keyof ActividadGestion, string>>> = {
  codigo: "código",
  nombre: "nombre",
  duracion: "duración",
  desde: "no iniciar antes de",
  predecesoras: "dependencias",
  partida: "partida",
  cantidad: "cantidad",
  unidad: "unidad",
  inicioReal: "inicio real",
  finReal: "fin real",
  avanceDuracion: "avance de duración",
  restante: "duración restante",
};
/**
 * A dash stands for the empty value, so a date set for the first time reads «no iniciar antes de —
 * → 07/03/2026».
 */
const comoSeLee = (valor: unknown): string => (esFecha(valor) ? dia(valor) : texto(valor) || "—");

type Leido = Readonly<Record<string, string>>;
/**
 * Every activity yields the same labels, taken from ESCRITO; cambios needs this, as it walks only
 * the keys of the later one. It compares texts, so what reads the same is no change.
 */
const loEscrito = (una: ActividadGestion): Leido =>
  Object.fromEntries(
    Object.entries(ESCRITO).map(([campo, rotulo]) => [
      rotulo,
      comoSeLee(una[campo as keyof ActividadGestion]),
    ]),
  );

/** «duración 4 → 6». */
const cambios = (antes: Leido, ahora: Leido): string =>
  Object.keys(ahora)
    .filter(rotulo => antes[rotulo] !== ahora[rotulo])
    .map(rotulo => `${rotulo} ${antes[rotulo]} → ${ahora[rotulo]}`)
    .join(", ");

/**
 * A change in something outside ESCRITO, such as the frente, adds no parentheses: the activity is
 * named without detail.
 */
function queCambio(previa: ActividadGestion | undefined, ahora: ActividadGestion): string {
  const dicho = previa && cambios(loEscrito(previa), loEscrito(ahora));
  return dicho ? ` (${dicho})` : "";
}

/**
 * The defaults are applied before comparing, so going from no horasDia to an explicit 8 is not
 * told as a change.
 */
const jornadas = ({ inicio, laborables, horasDia = 8, alertaReaperturaDias = 30 }: ConfigGestion): Leido => ({
  inicio: comoSeLee(inicio),
  "días laborables": DIAS_SEMANA.filter((_, i) => laborables.includes(i)).join(", "),
  "horas por día": texto(horasDia),
  "alerta de reapertura": `${alertaReaperturaDias} días`,
});

function delCalendario(antes: ConfigGestion, ahora: ConfigGestion): string {
  // Called twice with the calendars swapped: what only the earlier one has was removed, and what
  // only the later one has was added.
  const feriados = (verbo: string, de: ConfigGestion, otro: ConfigGestion) => {
    const suyos = de.feriados.filter(fecha => !otro.feriados.includes(fecha));
    return suyos.length > 0 ? `${verbo} feriado ${suyos.map(dia).join(", ")}` : "";
  };
  const dicho = cambios(jornadas(antes), jornadas(ahora));
  // Told only when it has a value and differs from the earlier one.
  const { fechaEstado } = ahora;
  return unir(
    feriados("Quita", antes, ahora),
    feriados("Agrega", ahora, antes),
    dicho && `Cambia ${dicho}`,
    fechaEstado && fechaEstado !== antes.fechaEstado && `Fecha de estado ${dia(fechaEstado)}`,
  );
}

/**
 * Keeps a large replanning readable: with five activities, three are named and the rest becomes «y
 * 2 más».
 */
const SE_NOMBRAN = 3;
const nombrar = (
  verbo: string,
  cuales: readonly ActividadGestion[],
  { caben = SE_NOMBRAN, antes }: { caben?: number; antes?: PorId } = {},
): string => {
  if (cuales.length === 0) return "";
  // Only a caller that passes antes gets the detail of what changed in each activity.
  const nombres = cuales
    .slice(0, caben)
    .map(una => `${una.codigo}${queCambio(antes?.get(una.id), una)} ${una.nombre}`);
  return `${verbo} ${nombres.join(", ")}${cuales.length > caben ? ` y ${cuales.length - caben} más` : ""}`;
};

/** Con qué número la conoce MS Project no lo cambia nadie, y el de su lugar se corre al quitar otra. */
const loPlaneado = (actividad?: ActividadGestion): string =>
  JSON.stringify({ ...actividad, projectUID: "", orden: 0 });

/** El lugar de cada una entre las hermanas que tiene en los dos planes. */
function lugares({ actividades }: DocumentoGestion, enOtro: PorId): ReadonlyMap<string, number> {
  // What gets compared is the position among sorted sisters, not orden itself: 10, 20, 40 reads as
  // 0, 1, 2, so closing a gap in the numbering moves nothing.
  const siguen = actividades.filter(({ id, padre }) => (enOtro.get(id)?.padre ?? null) === padre);
  return new Map(
    [...agruparPor(siguen, ({ padre }) => padre).values()].flatMap(hermanas =>
      hermanas.sort((a, b) => a.orden - b.orden).map(({ id }, i) => [id, i] as const),
    ),
  );
}

/** Lo que se quita se nombra entero: ya no estará para buscarlo. */
function delPlan(previo: DocumentoGestion, g: DocumentoGestion, cambiados: readonly string[]): string {
  const [antes, ahora] = [porId(previo.actividades), porId(g.actividades)];
  const distintos = new Set(cambiados);
  // Removed activities must come from the earlier plan, the only one that still has their code and
  // name.
  const quitadas = previo.actividades.filter(({ id }) => !ahora.has(id));
  const nuevas = g.actividades.filter(({ id }) => !antes.has(id));
  const otras = g.actividades.filter(
    una => distintos.has(una.id) && loPlaneado(una) !== loPlaneado(antes.get(una.id)),
  );
  // Each plan is ranked against the other, so the arguments go crossed. An activity that passes
  // from one parent to another has no place in either map and is not listed as moved.
  const [lugarPrevio, lugar] = [lugares(previo, ahora), lugares(g, antes)];
  const movidas = g.actividades.filter(({ id }) => lugarPrevio.get(id) !== lugar.get(id));
  const partes = [
    nombrar("Quita", quitadas, { caben: quitadas.length }),
    nombrar("Agrega", nuevas),
    nombrar("Cambia", otras, { antes }),
    nombrar("Cambia de lugar", movidas),
    delCalendario(previo.config, g.config),
  ];
  return unir(...partes);
}

/** De qué material es un pedido, una oferta o una orden, y cuánto. */
function loPedido(g: DocumentoGestion, registro: RegistroG): string {
  // An offer or an order reaches the material through its request; a request carries it itself.
  const pedido = "requerimiento" in registro ? deId(g.requerimientos, registro.requerimiento) : registro;
  // Other tables end here with an empty text, as does a record whose request cannot be found.
  if (!pedido || !("material" in pedido)) return "";
  const { nombre, unidad } = deId(g.materiales, pedido.material) ?? {};
  // The record's own quantity goes first: an order of 40 against a request of 100 is told as 40.
  return unir(cifra("cantidad" in registro ? registro.cantidad : pedido.cantidad, unidad), nombre);
}

function deRegistro(g: DocumentoGestion, id: string): string {
  // Only the id is known, so the tables are searched in turn and the first match wins; this needs
  // ids that do not repeat between tables.
  const tabla = TABLAS_G.find(lista => deId<{ readonly id: string }>(g[lista], id));
  if (tabla) {
    const parte = tabla === "partes" && deId(g.partes, id);
    const suyo = parte ? deParte(g, parte) : loPedido(g, deId<RegistroG>(g[tabla], id)!);
    return `${NOMBRES_G[tabla].pantalla}: ${unir(suyo, rotuloRegistro(g, tabla, id))}`;
  }
  // Movements, reservations and baselines are looked up apart, after TABLAS_G. If nothing has the
  // id, the text is empty and the history entry does not fail.
  const movimiento = deId(g.movimientos, id);
  if (movimiento) return deMovimiento(g, movimiento);
  const reserva = deId(g.reservas, id);
  if (!reserva) return deId(g.lineasBase, id)?.nombre ?? "";
  const { nombre, unidad } = deId(g.materiales, reserva.material) ?? {};
  return unir(cifra(reserva.cantidad, unidad), nombre, rotuloRegistro(g, "actividades", reserva.actividad));
}

/**
 * Planning and calendar actions are told by comparing the two documents, since they can touch many
 * things at once. The rest are told through the one record they act on, read in the document after
 * the operation.
 */
export function sobreQue(
  previo: DocumentoGestion,
  g: DocumentoGestion,
  { id, accion, datos }: OperacionGestion,
  cambiados: readonly string[],
): string {
  if (accion === "planificar" || accion === "revertir_planificacion") return delPlan(previo, g, cambiados);
  if (accion === "configurar") return delCalendario(previo.config, g.config);
  // An operation that creates a record sends no id in its data: the new record takes the
  // operation's own.
  const cual = texto(datos.id) || id;
  // Both exist only when the record is an activity that was already there; a new one has no
  // earlier values to list.
  const [antes, ahora] = [previo, g].map(({ actividades }) => deId(actividades, cual));
  // In other actions datos.nombre can be the record's own name, so it is taken as a file name only
  // here.
  const archivo = accion === "adjuntar_evidencia" && datos.nombre;
  return unir(
    deRegistro(g, cual),
    antes && ahora && cambios(loEscrito(antes), loEscrito(ahora)),
    datos.motivo,
    archivo,
  );
}
