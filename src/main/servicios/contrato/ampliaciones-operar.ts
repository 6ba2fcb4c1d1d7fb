// Las operaciones de Ampliaciones de plazo: aplicar el plazo calculado, anotar una diferencia y traer índices.
import { suspensionesDelPlazo } from "@marevia/engine/compute/suspensiones";
import type { ResultadoMotor } from "@marevia/engine/tipos";
import { ErrorUsuario, mensajeDe } from "@marevia/shared/base/errores";
import type { Fila } from "@marevia/shared/catalogo";
import { areaIuValida, baseIuDeMes } from "@marevia/shared/indices/iu";
import { fechaPe } from "@marevia/shared/norma/plazos-habiles";
import { cita } from "@marevia/shared/norma/regimen";
import { f2 } from "@marevia/shared/texto/formato-num";
import { conPermisoAcotado } from "../../db/edicion/permisos";
import { periodosCerrados } from "../../db/edicion/reglas";
import type { ObraSesion } from "../../db/sesion";
import { deCodigo, leerProyecto, texto } from "../filas";
import { indiceDeFecha, type LectorIu } from "../indices/indices-codigos";
import { plural } from "../item-control";
import {
  hecho,
  operacionDesconocida,
  type Pedido,
  porConfirmar,
  type RespuestaConfirmable,
} from "../operaciones";
import { SIN_DETALLE } from "./ampliaciones-observaciones";
import {
  estadoAmpliaciones,
  estadoSuspensiones,
  type PlazoContractual,
  plazoCalculado,
} from "./ampliaciones-plazos";
import { guardadosPorIdentidad } from "./mayores-cierre";
import { dia, enDias, serieDe } from "./observar";

/**
 * What each operation receives, gathered once by operarAmpliaciones so that all the handlers share
 * one signature.
 */
interface Operacion {
  sesion: ObraSesion;
  /**
   * Used just for the term currently in force, quoted in the confirmation of aplicarPlazo.
   */
  r: ResultadoMotor;
  datos: Pedido;
  hoy: string;
  /**
   * May be null; completarIpc refuses to start in that case and the other two operations never
   * touch it.
   */
  biblioteca: LectorIu | null;
}

/**
 * The keys are the very words expected in datos.op, and they come from the function names by
 * shorthand. Renaming a function here changes the request it answers to.
 */
const OPERACIONES: Readonly<Record<string, (o: Operacion) => RespuestaConfirmable>> = {
  aplicarPlazo,
  sinDetalle,
  completarIpc,
};

/**
 * Single entry point: it reads the operation name from the request and passes the rest on to its
 * handler.
 */
export function operarAmpliaciones(
  sesion: ObraSesion,
  r: ResultadoMotor,
  datos: Pedido,
  hoy: string,
  biblioteca: LectorIu | null,
): RespuestaConfirmable {
  const op = texto(datos.op);
  // Checking own keys keeps inherited names such as "constructor" from being taken for an
  // operation; they end as unknown, like any other text.
  return Object.hasOwn(OPERACIONES, op)
    ? OPERACIONES[op]!({ sesion, r, datos, hoy, biblioteca })
    : operacionDesconocida();
}

// ——— Aplicar el plazo calculado ———

interface CambioDePlazo extends PlazoContractual {
  /**
   * The days that would be written as the term in force; null when the project has none and only
   * suspensions are at stake.
   */
  nuevo: number | null;
  cambiaPlazo: boolean;
}

/**
 * Decides which term applies and stops with a user error when there is nothing valid to apply.
 * With original 90, extensions 30 and reductions 10 the calculated term is 110; if the project
 * says 90, nuevo is 110 and cambiaPlazo is true.
 */
function cambioDePlazo(p: PlazoContractual): CambioDePlazo {
  // Without an original term, extensions or reductions there is nothing to recalculate, but
  // suspension days can still be applied. In that case nuevo is the project's own term, so
  // cambiaPlazo comes out false.
  const soloSuspension = p.original === null && p.registradas === 0 && p.reducciones === 0;
  if (!soloSuspension && p.original === null)
    throw new ErrorUsuario("Registre primero el plazo original en Proyecto.");
  // A null result counts as 0 here, so a missing calculation is rejected just like reductions that
  // eat up the whole term.
  if (!soloSuspension && (p.calculado ?? 0) < 1)
    throw new ErrorUsuario("El plazo calculado no es válido: revise las ampliaciones y reducciones.");
  const nuevo = soloSuspension ? p.proyecto : p.calculado;
  return { ...p, nuevo, cambiaPlazo: nuevo !== p.proyecto };
}

/**
 * Works in two calls. Without confirmation it writes nothing and returns the consequences as a
 * question; with it, the change is saved. Both calls recalculate everything, so the second one
 * applies the state of the work at that moment and not the figures quoted before.
 */
function aplicarPlazo({ sesion, r, datos, hoy }: Operacion): RespuestaConfirmable {
  const c = cambioDePlazo(plazoCalculado(sesion, hoy));
  const { nuevo, cambiaPlazo, difiereSusp, suspension } = c;
  // Term and suspension days are compared separately, because either can be out of date while the
  // other is right.
  if (!cambiaPlazo && !difiereSusp) {
    const conSuspension =
      suspension === 0 ? "" : ` y el término ya lleva los ${suspension} días de suspensión del plazo`;
    return hecho(`El plazo vigente ya es el calculado (${nuevo ?? "—"} días)${conSuspension}.`);
  }
  // Reached with an invalid value only in the suspension-only case, as cambioDePlazo has already
  // rejected a calculated term below one day.
  if (nuevo === null || nuevo < 1) throw new ErrorUsuario("Registre el plazo vigente en Proyecto.");

  const { proyecto, txt } = leerProyecto(sesion);
  const termino = c.termino ?? "";
  // Progress dated on the last day of the term is still within it; one day later turns the flag
  // on. The check for an empty term matters because any dated entry would otherwise compare as
  // later.
  const seAtrasa =
    termino !== "" &&
    txt("obra_atrasada") !== "Sí" &&
    sesion.db.listado("avances").some(({ fecha }) => dia(fecha) > termino);
  const sustentos = documentosQueSustentan(sesion, hoy, c);
  const doc = texto(datos.doc);

  // Strict comparison with true: a text or a number in its place counts as not confirmed and
  // merely asks again.
  if (datos.confirmado !== true) {
    const conCerrados = periodosCerrados(sesion.db).size > 0;
    const sinDocumento = !doc && sustentos.length === 0 && conCerrados;
    // Conditions that fail leave false and fraseTermino may leave an empty string; the filter
    // before the join drops both, so the sentences can be listed in reading order.
    const frases = [
      cambiaPlazo &&
        `El plazo vigente pasa de ${c.proyecto ?? "—"} a ${c.calculado} días (original ${c.original} + ampliaciones ${c.ampliaciones} − reducciones ${c.reducciones}): cambian el factor y la penalidad diaria de los períodos abiertos.`,
      difiereSusp && fraseSuspension(sesion, hoy, c),
      sinDocumento &&
        `No hay ${cambiaPlazo ? "ninguna ampliación aprobada" : "ninguna suspensión"} registrada que sustente el cambio: el Registro lo anotará sin documento. Si lo ordena un documento (anulación, laudo, adenda), regístrelo con «Cambios contractuales…» en Proyecto.`,
      fraseTermino(dia(r.config.fin), termino),
      "Los períodos cerrados no cambian.",
      conCerrados &&
        "No se deshace con Ctrl+Z: para volver atrás, corrija la ampliación o la suspensión y aplique el plazo otra vez.",
      seAtrasa &&
        "Hay avances después del nuevo término: se activa «Obra atrasada» para valorizarlos sin cambiar el plazo.",
    ];
    return porConfirmar(frases.filter(Boolean).join(" "));
  }

  // Carries just the fields that change, so that applying suspensions leaves the term alone and
  // the other way round.
  const fila = {
    id: "proyecto",
    // Sin contrato, cambiar solo el plazo vigente arrastraría el original.
    ...(cambiaPlazo && { plazo: nuevo, plazo_orig: proyecto.plazo_orig ?? null }),
    ...(difiereSusp && { dias_susp: suspension }),
    ...(seAtrasa && { obra_atrasada: "Sí" }),
  };
  // The document typed by the user comes first, then the ones found in the records, and at last a
  // phrase saying there is none, so the permission never goes without a text.
  const permiso = {
    doc: doc || sustentos.join(", ") || sinSustento(cambiaPlazo),
    motivo: "Aplicar al plazo vigente",
    campos: ["plazo", "obra_atrasada", "dias_susp"],
  };
  // The edit runs inside the callback because the permission is granted for that call, with its
  // document, reason and list of fields.
  conPermisoAcotado(sesion.db, permiso, () =>
    sesion.editarVarias("Ampliaciones de plazo: plazo vigente", [{ tabla: "proyecto", filas: [fila] }]),
  );
  const partes = [
    `Plazo vigente: ${nuevo} días`,
    ...(suspension === 0 ? [] : [`suspensiones: ${suspension} días`]),
    ...(termino ? [`término ${fechaPe(termino)}`] : []),
  ];
  return hecho(`${partes.join("; ")}.${seAtrasa ? " Se activó «Obra atrasada»." : ""}`);
}

const sinSustento = (cambiaPlazo: boolean): string =>
  cambiaPlazo
    ? "Sin documento: no hay ampliaciones aprobadas registradas (plazo recalculado)"
    : "Sin documento: no hay suspensiones del plazo registradas (días recalculados)";

/**
 * Collects the references that back the change, taking each kind only if its own figure changes:
 * extensions for the term, suspensions for the suspension days.
 */
function documentosQueSustentan(
  sesion: ObraSesion,
  hoy: string,
  { cambiaPlazo, difiereSusp }: CambioDePlazo,
): string[] {
  const { db } = sesion;
  // Filters by the calculated status and by prefix, which lets in «Aprobada (ficta)» as well as
  // «Aprobada».
  const aprobadas = new Set(
    estadoAmpliaciones(sesion, hoy).flatMap(({ id, estado }) => (estado.startsWith("Aprobada") ? [id] : [])),
  );
  const deAmpliaciones = db
    .listado("ampliaciones")
    .filter(({ id }) => aprobadas.has(id))
    .map(({ resolucion, cod }) => texto(resolucion) || texto(cod));
  // Joins the two acts of a suspension, as in "A-1 / A-2"; if both are blank the code of the row
  // stands in for them.
  const deSuspensiones = db
    .listado("suspensiones")
    .map(
      ({ acta, acta_reinicio, cod }) =>
        [texto(acta), texto(acta_reinicio)].filter(Boolean).join(" / ") || texto(cod),
    );
  return [...(cambiaPlazo ? deAmpliaciones : []), ...(difiereSusp ? deSuspensiones : [])].filter(Boolean);
}

/**
 * An empty new term gives an empty sentence, which the caller discards. An empty current term
 * leaves out the "del" part rather than printing a blank date.
 */
function fraseTermino(actual: string, nuevo: string): string {
  if (!nuevo) return "";
  if (actual === nuevo) return `El término vigente no cambia (${fechaPe(actual)}).`;
  return `El término vigente pasa ${actual ? `del ${fechaPe(actual)} ` : ""}al ${fechaPe(nuevo)}.`;
}

function fraseSuspension(sesion: ObraSesion, hoy: string, c: CambioDePlazo): string {
  const { proyecto } = leerProyecto(sesion);
  const filas = sesion.db.listado("suspensiones");
  // Splits the applied total in two. For 90 days from 2 February 2026, a suspension from 2 to 12
  // May moves the term by 10 days, while one from 14 to 20 May starts after it and its 6 days do
  // not.
  const { corre, posteriores } = suspensionesDelPlazo(
    serieDe(dia(proyecto.inicio)),
    c.nuevo,
    c.suspension,
    filas,
  );
  const despues = "no lo corren y no cuentan como atraso";
  // The last case, with both parts at zero, is the one where suspension days are being withdrawn.
  const efecto =
    corre > 0 && posteriores > 0
      ? `${enDias(corre)} corren el término y ${enDias(posteriores)}, de suspensiones posteriores al término, ${despues}`
      : posteriores > 0
        ? `son de suspensiones posteriores al término: ${despues}`
        : corre > 0
          ? "corren el término"
          : "el término deja de correrse con ellos";
  const conDias = estadoSuspensiones(sesion, hoy).filter(({ dias }) => dias);
  // The plain sum is compared with the calculated total to find overlaps: two suspensions of 10
  // days sharing 5 add up to 20 against 15, and the sentence then explains the difference. The
  // filter above has removed null days.
  const suma = conDias.reduce((total, { dias }) => total + dias!, 0);
  const repetidos = suma === c.suspension ? "" : "; los días superpuestos se cuentan una sola vez";
  const detalle =
    conDias.length === 0
      ? ""
      : ` (${conDias.map(({ cod, dias }) => `${cod}: ${dias}`).join("; ")}${repetidos})`;
  const norma = cita(proyecto, "RLGCP 107 y 202", "RLCE 178", "según el contrato");
  return `Los días de suspensión del plazo pasan de ${c.suspAplicada} a ${c.suspension}${detalle}: ${efecto}; el plazo vigente en días, el factor y la penalidad diaria no cambian (${norma}).`;
}

// ——— Anotar una diferencia sin detalle ———

function sinDetalle({ sesion, datos, hoy }: Operacion): RespuestaConfirmable {
  const { original, proyecto: plazo, reducciones, registradas } = plazoCalculado(sesion, hoy);
  if (original === null || plazo === null)
    throw new ErrorUsuario("Registre el plazo original y el vigente en Proyecto.");
  // Reductions are added back so that the calculation closes. With 120 in force, 100 original and
  // 10 reduced, n is 30, and 100 + 30 − 10 gives 120 again.
  const n = plazo - original + reducciones;
  if (n <= 0)
    throw new ErrorUsuario("El plazo vigente no es mayor que el original: no hay diferencia que registrar.");
  // Any registered extension blocks the operation, since the new row would count beside it and the
  // sum would no longer match.
  if (registradas > 0) throw new ErrorUsuario("Ya hay ampliaciones registradas: corrija esas filas.");
  if (datos.confirmado !== true) {
    const reducido = reducciones > 0 ? ` + reducciones ${reducciones}` : "";
    return porConfirmar(
      `Se registra «AP-00» con ${n} días (plazo vigente ${plazo} − original ${original}${reducido}) como «${SIN_DETALLE}», aprobada y pendiente de documentar. El plazo no cambia. La Revisión pedirá su causal, sus fechas y su resolución; si esos días no tienen resolución, quítelos: la obra pasa a estar atrasada.`,
    );
  }
  // The text in sust is what estadoDeAmpliacion compares to ask for the missing documents; rows
  // already saved depend on that wording staying the same.
  const fila = { cod: "AP-00", estado: "Aprobada", dias_apr: n, sust: SIN_DETALLE };
  sesion.editarVarias("Ampliaciones de plazo: diferencia sin detalle", [
    { tabla: "ampliaciones", filas: [fila] },
  ]);
  return hecho(`Se registró AP-00 con ${n} días, pendiente de documentar.`);
}

// ——— Índices de precios al consumidor ———

const IPC = "39";
/**
 * Written with a hyphen because it is compared as text with months in the same form, not with the
 * six digits ipcDelMes takes.
 */
const CAMBIO_DE_BASE = "2026-01";
/**
 * Checks the shape alone: "2026-13" passes and is stopped later, when its base is looked up.
 * Anything else becomes an empty string, so the caller falls back to a date.
 */
const mesEscrito = (valor: unknown): string => (/^\d{4}-\d{2}$/.test(texto(valor)) ? texto(valor) : "");
const mesDeFecha = (fecha: unknown): string => dia(fecha).slice(0, 7);

type Mgg = Readonly<Fila<"mgg">>;

/** El valor del mes en la base con que se publica; un mes que no existe detiene la operación. */
function ipcDelMes({ sesion, biblioteca }: Operacion, yyyymm: string): number | null {
  let base: ReturnType<typeof baseIuDeMes>;
  try {
    base = baseIuDeMes(yyyymm);
  } catch (error) {
    // Rethrown as a user error so that the message reaches the user and the month is not mistaken
    // for one lacking a value.
    throw new ErrorUsuario(mensajeDe(error));
  }
  const { txt } = leerProyecto(sesion);
  const area = txt(base === "2025" ? "area_iu25" : "area_iu");
  // An area that does not belong to the base gives null, the same as a missing index, so both end
  // in the list to register by hand. The non-null assertion relies on completarIpc having checked
  // the library.
  return areaIuValida(base, area) ? (biblioteca!.valorIu(area, IPC, yyyymm, base)?.valor ?? null) : null;
}

interface Completado {
  /**
   * Holds just what differs from the row; when it is empty the row is not saved.
   */
  cambios: Partial<Mgg>;
  /** Índices que la biblioteca no tiene. */
  faltan: string[];
  /** Los escritos a mano que no son el de su mes. */
  propios: string[];
}

/**
 * Works out the months and indices of one row without saving anything; completarIpc gathers the
 * results of all the rows first.
 */
function completar(o: Operacion, fila: Mgg): Completado {
  const { db } = o.sesion;
  const ampliacion = deCodigo(db.listado("ampliaciones"), "cod", fila.amp)[0];
  const { proyecto } = leerProyecto(o.sesion);
  // The month written by the user wins, then the start of the extension's cause, then the row's
  // own start date. It is empty if none of them exists.
  const ipMes = mesEscrito(fila.ip_mes) || mesDeFecha(ampliacion?.f_ini) || mesDeFecha(fila.desde);
  const ioMes = mesEscrito(fila.io_mes) || mesDeFecha(proyecto.fecha_ppto);
  const cambios: { -readonly [C in keyof Mgg]?: Mgg[C] } = {};
  const faltan: string[] = [];
  const propios: string[] = [];
  // Looks up one index and sorts the outcome into the three lists shared by the calls below.
  // Without a month it does nothing, so that index is not reported as missing either.
  const traer = (campo: "ip" | "io" | "enlace", mes: string, nombre: string) => {
    if (!mes) return;
    const escrito = fila[campo];
    const { valor, publicado } = indiceDeFecha(escrito, mes.replace("-", ""), otro => ipcDelMes(o, otro));
    const rotulo = `${texto(fila.cod)} ${nombre}`;
    if (valor === null) faltan.push(rotulo);
    if (valor !== escrito) cambios[campo] = valor;
    // A defined publicado marks a handwritten value that differs from the published one; it is
    // reported, not replaced.
    if (publicado !== undefined) propios.push(`${rotulo} (${f2(escrito)}; el publicado es ${f2(publicado)})`);
  };
  if (ipMes && ipMes !== fila.ip_mes) cambios.ip_mes = ipMes;
  if (ioMes && ioMes !== fila.io_mes) cambios.io_mes = ioMes;
  traer("ip", ipMes, `Ip ${ipMes}`);
  traer("io", ioMes, `Io ${ioMes}`);
  // A linking index is needed when the two months fall on different sides of the change of base.
  // With Ip 2026-03 and Io 2024-05 it is fetched; with both in 2026 it is not. An empty ioMes
  // would compare as earlier, hence its own check.
  if (ipMes >= CAMBIO_DE_BASE && ioMes && ioMes < CAMBIO_DE_BASE)
    traer("enlace", "2025-12", "IU 39 dic-2025 (base 1992)");
  return { cambios, faltan, propios };
}

/**
 * Fills in the index rows in one pass and saves at once, without asking for confirmation, because
 * handwritten values are kept and mentioned in the reply.
 */
function completarIpc(o: Operacion): RespuestaConfirmable {
  if (!o.biblioteca) throw new ErrorUsuario("La biblioteca de índices no está disponible.");
  // Rows found in closed records are left out, so their months and indices are neither changed nor
  // listed as missing.
  const enCierres = guardadosPorIdentidad(o.sesion, "mgg");
  const documentos = o.sesion.db
    .listado("mgg")
    .filter(({ id }) => !enCierres.has(id))
    .map(fila => ({ id: fila.id, ...completar(o, fila) }));
  const filas = documentos.flatMap(({ id, cambios }) =>
    Object.keys(cambios).length > 0 ? [{ id, ...cambios }] : [],
  );
  // One save for all the rows, skipped when nothing changes so that no empty edit is made.
  if (filas.length > 0) o.sesion.guardarFilas("mgg", filas, "Completar IU 39");
  const faltan = documentos.flatMap(documento => documento.faltan);
  // Counts rows and not indices: a row that receives Ip, Io and the link adds one.
  const n = filas.length;
  const resumen = n > 0 ? `Se completaron ${n} documento${plural(n)}.` : "No había índices por completar.";
  const porRegistrar =
    faltan.length > 0
      ? ` Sin valor en la Biblioteca: ${faltan.join("; ")}. Regístrelos a mano con su fuente.`
      : "";
  const propios = documentos.flatMap(documento => documento.propios);
  const conservados = propios.length > 0 ? ` Se conservó lo escrito a mano: ${propios.join("; ")}.` : "";
  return hecho(`${resumen}${porRegistrar}${conservados}`);
}
