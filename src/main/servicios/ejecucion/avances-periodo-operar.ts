// Escribir y aprobar los avances de un período, partida por partida.
import type { ResultadoMotor } from "@marevia/engine/tipos";
import { ErrorUsuario } from "@marevia/shared/base/errores";
import { esRegistro, numero, soloTexto, texto } from "@marevia/shared/base/leer";
import { periodoDeFecha } from "@marevia/shared/cierres/calendario";
import { hoyIso } from "@marevia/shared/texto/hora-local";
import { idsAprobables } from "@marevia/shared/valorizacion/aprobar-avances";
import type { FilaParcial } from "../../db/filas/filas-db";
import type { ObraSesion } from "../../db/sesion";
import { periodoDeLaObra } from "../horizonte";
import type { Pedido } from "../operaciones";
import { type HojaAvancesPeriodo, type LineaAvancesPeriodo, periodoAvances } from "./avances-periodo";
import { idDeUnoMas, idEnLaPlanilla, sinSustentoDeAntes } from "./avances-periodo-fila";
import { referencias } from "./referencias";
import { resultadoDelPeriodo } from "./resultado-periodo";

interface RespuestaAvances {
  ok: true;
  cambiados?: number;
  /** El avance que se creó o, si ninguno, el primero que se cambió. */
  id?: string;
  borrado?: string;
  /** Los que quedan en borrador por tener observaciones. */
  omitidos?: number;
}

// ——— La fecha y el sustento de un avance nuevo ———

export interface LimitesFecha {
  fin: string | null;
  culminacion: string | null;
}

const dia = (v: unknown): string | null => /^\d{4}-\d{2}-\d{2}/.exec(texto(v))?.[0] ?? null;

const limitesDeFecha = ({ config }: ResultadoMotor): LimitesFecha => ({
  fin: dia(config.fin),
  culminacion: dia(config.culminacion),
});

/** Hoy, o el día del período más cercano en que todavía se ejecutaba la obra. */
export function fechaEnPeriodo(
  { ini, fin }: Pick<HojaAvancesPeriodo, "ini" | "fin">,
  hoy: string,
  limites: LimitesFecha,
): string {
  if (!ini || !fin) return hoy;
  if (hoy < ini) return ini;
  const dentro = (fecha: string | null): fecha is string => fecha !== null && ini <= fecha && fecha <= fin;
  if (hoy > fin) return [fin, limites.fin, limites.culminacion].filter(dentro).sort()[0]!;
  return dentro(limites.culminacion) && hoy > limites.culminacion ? limites.culminacion : hoy;
}

/**
 * El documento que sustenta un avance nuevo: la planilla en que se escribe, que se imprime con firmas. Sin
 * uno, al aprobarlo bloquearía la valorización.
 */
const documentoDe = ({ per }: Pick<HojaAvancesPeriodo, "per">): string =>
  `Planilla de metrados ejecutados, período ${per}`;

/** Lo sustenta la planilla de su mes: al que se registra entero sin documento, y al que pasa a otro mes y la llevaba. */
export function conSuPlanilla({ db }: ObraSesion, filas: readonly Pedido[]): readonly Pedido[] {
  const inicio = db.obtener("proyecto", "proyecto")?.inicio;
  const periodo = (fecha: unknown) => periodoDeFecha(inicio, fecha);
  return filas.map(fila => {
    const per = periodo(fila.fecha);
    if (per === null || texto(fila.doc) !== "") return fila;
    const previa = db.obtener("avances", texto(fila.id));
    const antes = periodo(previa?.fecha);
    const laLlevaba = antes !== null && !("doc" in fila) && previa?.doc === documentoDe({ per: antes });
    const entero = !previa && texto(fila.par) !== "";
    return laLlevaba || entero ? { ...fila, doc: documentoDe({ per }) } : fila;
  });
}

// ——— Operaciones ———

interface Hoja {
  readonly sesion: ObraSesion;
  readonly r: ResultadoMotor;
  readonly hoy: string;
  readonly periodo: HojaAvancesPeriodo;
  readonly supervisor: boolean;
}

const SOLO_APRUEBA = "El Supervisor solo aprueba avances (cambia su estado).";
const soloAprueba = () => new ErrorUsuario(SOLO_APRUEBA, "rol");

interface Cambio {
  readonly cod: string;
  readonly cant?: unknown;
  readonly estado?: unknown;
}

function lineaDe({ periodo }: Hoja, cod: string): LineaAvancesPeriodo {
  const linea = periodo.lineas.find(linea => linea.cod === cod);
  if (!linea) throw new ErrorUsuario(`La partida ${cod} no está en el contrato.`);
  return linea;
}

/** Lo que se escribe de una partida: su avance con otra cantidad, uno nuevo, otro estado o un borrado. */
interface Escritura {
  filas: (FilaParcial & { id: string })[];
  nuevo?: string;
  borrado?: string;
}

function cantidad(h: Hoja, linea: LineaAvancesPeriodo, cant: unknown): Escritura {
  if (h.supervisor) throw soloAprueba();
  const { cod, registros } = linea;
  const [registro] = registros;
  if (registros.length > 1)
    throw new ErrorUsuario(
      `La partida ${cod} tiene ${registros.length} avances en este período: edítelos en «Registros».`,
    );
  if (registro && registro.npl > 0)
    throw new ErrorUsuario(
      `La cantidad del avance ${registro.ref} sale de su planilla de metrado ejecutado: edite la planilla.`,
    );
  if (cant === null || cant === undefined || cant === "")
    return { filas: [], ...(registro && { borrado: registro.id }) };
  if (numero(cant) === null) throw new ErrorUsuario("Escriba una cantidad.");
  if (registro) return { filas: [{ id: registro.id, cant }] };
  // Quien pega el saldo de todas las partidas pega también el de las terminadas.
  if (cant === 0) return { filas: [] };
  const id = idEnLaPlanilla(h.sesion, h.periodo, cod);
  return { filas: [{ id, par: cod, cant, estado: "Borrador" }], nuevo: id };
}

const estadoPedido = (estado: unknown) => (estado === "Aprobado" ? "Aprobado" : "Borrador");

function cambiarEstado(linea: LineaAvancesPeriodo, pedido: unknown, escrito: Escritura): void {
  const estado = estadoPedido(pedido);
  const [primera] = escrito.filas;
  if (escrito.nuevo && primera) {
    Object.assign(primera, { estado });
    return;
  }
  const quedan = linea.registros.filter(({ id }) => id !== escrito.borrado);
  if (quedan.length === 0 && !escrito.borrado)
    throw new ErrorUsuario(`La partida ${linea.cod} no tiene avances en este período.`);
  for (const { id } of quedan.filter(registro => registro.estado !== estado)) {
    const escrita = escrito.filas.find(fila => fila.id === id);
    if (escrita) Object.assign(escrita, { estado });
    else escrito.filas.push({ id, estado });
  }
}

function aplicar(h: Hoja, cambios: readonly Cambio[], etiqueta: string): RespuestaAvances {
  const escrituras = cambios.map(cambio => {
    const linea = lineaDe(h, cambio.cod);
    // Una cantidad vacía borra el avance; la que no se envía no lo toca.
    const escrito: Escritura = "cant" in cambio ? cantidad(h, linea, cambio.cant) : { filas: [] };
    if ("estado" in cambio) cambiarEstado(linea, cambio.estado, escrito);
    return escrito;
  });
  const nuevos = new Set(escrituras.flatMap(({ nuevo }) => nuevo ?? []));
  const borrar = escrituras.flatMap(({ borrado }) => borrado ?? []);
  const ref = referencias(h.sesion, "avances");
  const comunes = { fecha: fechaNueva(h), doc: documentoDe(h.periodo) };
  const filas = escrituras
    .flatMap(({ filas }) => filas)
    .map(fila => (nuevos.has(fila.id) ? { ...fila, ref: ref(), ...comunes } : fila));
  const cambiados = filas.length + borrar.length;
  if (cambiados === 0) return { ok: true, cambiados };
  h.sesion.editarVarias(etiqueta, [
    ...sinSustentoDeAntes(h.sesion, nuevos),
    { tabla: "avances", filas, borrar },
  ]);
  const id = [...nuevos][0] ?? filas[0]?.id;
  return { ok: true, cambiados, ...(id && { id }), ...(borrar[0] && { borrado: borrar[0] }) };
}

const fechaNueva = ({ periodo, hoy, r }: Hoja): string => fechaEnPeriodo(periodo, hoy, limitesDeFecha(r));

/** Un cambio posterior de la misma partida completa o reemplaza al anterior. */
function juntar(pedidos: unknown): Cambio[] {
  const porCod = new Map<string, Cambio>();
  for (const pedido of Array.isArray(pedidos) ? pedidos.filter(esRegistro) : []) {
    const cod = texto(pedido.cod);
    porCod.set(cod, { ...porCod.get(cod), ...pedido, cod });
  }
  return [...porCod.values()];
}

function aprobarTodo({ sesion, periodo }: Hoja, { soloValidos }: Pedido): RespuestaAvances {
  const { ids, omitidos } = idsAprobables(periodo.lineas, soloValidos === true);
  const respuesta = { ok: true, cambiados: ids.length, omitidos: omitidos.length } as const;
  if (ids.length === 0) return respuesta;
  const nota = omitidos.length > 0 ? " (sin observaciones)" : "";
  sesion.editarVarias(`Aprobar los avances del período ${periodo.per}${nota}`, [
    { tabla: "avances", filas: ids.map(id => ({ id, estado: "Aprobado" })) },
  ]);
  return respuesta;
}

/** Un avance vacío, para llenar con su planilla. */
function crear(h: Hoja, { cod: pedido, doc }: Pedido): RespuestaAvances {
  const { cod, registros } = lineaDe(h, texto(pedido));
  // El primero del mes es el mismo para quien mide y para quien escribe la cantidad; otro más se agrega a propósito.
  const id = registros.length > 0 ? idDeUnoMas() : idEnLaPlanilla(h.sesion, h.periodo, cod);
  const ref = referencias(h.sesion, "avances")();
  const fila = {
    id,
    ref,
    fecha: fechaNueva(h),
    par: cod,
    cant: 0,
    estado: "Borrador",
    doc: soloTexto(doc) || documentoDe(h.periodo),
  };
  h.sesion.editarVarias(`Avance de ${cod} con planilla`, [
    ...sinSustentoDeAntes(h.sesion, [id]),
    { tabla: "avances", filas: [fila] },
  ]);
  return { ok: true, id };
}

const OPERACIONES: Readonly<Record<string, (h: Hoja, datos: Pedido) => RespuestaAvances>> = {
  cantidad: (h, { cod: pedido, cant }) => {
    const cod = texto(pedido);
    const vacia = cant === null || cant === undefined || cant === "";
    const etiqueta = vacia ? `Borrar el avance de ${cod}` : `Avance de ${cod} en el período ${h.periodo.per}`;
    return aplicar(h, [{ cod, cant }], etiqueta);
  },
  estado: (h, { cod: pedido, estado }) => {
    const cod = texto(pedido);
    const hace = estadoPedido(estado) === "Aprobado" ? "Aprobar avances" : "Volver a borrador avances";
    return aplicar(h, [{ cod, estado }], `${hace} de ${cod}`);
  },
  lote: (h, { cambios, etiqueta }) =>
    aplicar(h, juntar(cambios), soloTexto(etiqueta) || `Avances del período ${h.periodo.per}`),
  aprobarTodo,
  crear,
};
const DEL_SUPERVISOR = new Set<unknown>(["estado", "aprobarTodo", "lote"]);

export function operarPeriodo(
  sesion: ObraSesion,
  r: ResultadoMotor,
  datos: Pedido,
  rol: string | null,
): RespuestaAvances {
  const { op, per: pedido } = datos;
  const hoy = hoyIso();
  const per = periodoDeLaObra(r, pedido ?? r.config.corte);
  if (per === null && pedido !== undefined && pedido !== null)
    throw new ErrorUsuario("El período del avance no es válido.");
  // La pantalla puede mostrar otro período que el de corte de la obra.
  const suyo = per === null ? r : resultadoDelPeriodo(sesion, r, per, hoy);
  const periodo = periodoAvances(sesion, suyo);
  if (!periodo) throw new ErrorUsuario("Elija el período de corte en la barra de períodos.");
  if (periodo.cerrado)
    throw new ErrorUsuario(
      `El período ${periodo.per} está cerrado: sus avances se conservan como se valorizaron. Para corregir, registre una cantidad negativa aprobada en el período abierto.`,
      "periodo_cerrado",
    );
  const supervisor = rol === "supervisor";
  if (supervisor && !DEL_SUPERVISOR.has(op)) throw soloAprueba();
  if (typeof op !== "string" || !Object.hasOwn(OPERACIONES, op))
    throw new ErrorUsuario(`Operación desconocida: ${op}`);
  return OPERACIONES[op]!({ sesion, r: suyo, hoy, periodo, supervisor }, datos);
}
