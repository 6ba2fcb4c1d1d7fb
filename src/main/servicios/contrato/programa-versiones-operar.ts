// Guardar, aprobar y restaurar versiones del programa sin tocar lo que registraron los cierres.
import { compute } from "@marevia/engine/compute";
import type { ResultadoMotor } from "@marevia/engine/tipos";
import { ErrorUsuario } from "@marevia/shared/base/errores";
import { esAcelerado } from "@marevia/shared/cierres/versiones-programa";
import { fechaPe } from "@marevia/shared/norma/plazos-habiles";
import { type ConRegimen, cita } from "@marevia/shared/norma/regimen";
import { cifra } from "@marevia/shared/texto/formato-num";
import { conPermisoAcotado } from "../../db/edicion/permisos";
import { conIdComun } from "../../db/filas/id-comun";
import type { ObraSesion } from "../../db/sesion";
import { armarInput } from "../entrada";
import { clave, numero, porId, proyectoDe, texto } from "../filas";
import { segun } from "../item-control";
import {
  hecho,
  operacionDesconocida,
  type Pedido,
  porConfirmar,
  type RespuestaConfirmable,
} from "../operaciones";
import { cierresCerrados } from "../periodos-cerrados";
import { dia } from "./observar";
import {
  capturarPrograma,
  claveTramos,
  type InstantaneaPrograma,
  leerSnapshot,
  programaCongelado,
  siguienteCodigo,
  type VersionPrograma,
} from "./programa-versiones";

/**
 * What each operation receives. r is the result computed by the caller before anything is written:
 * guardar and aprobar capture the programme with it, while restaurar does not read it.
 */
interface Operacion {
  sesion: ObraSesion;
  r: ResultadoMotor;
  datos: Pedido;
  hoy: string;
}

/**
 * The keys are the values accepted in datos.op. The functions are declared further down and can be
 * named here because function declarations are hoisted.
 */
const OPERACIONES: Readonly<Record<string, (o: Operacion) => RespuestaConfirmable>> = {
  guardar,
  aprobar,
  restaurar,
};

export function operarVersiones(
  sesion: ObraSesion,
  r: ResultadoMotor,
  datos: Pedido,
  hoy: string,
): RespuestaConfirmable {
  const op = texto(datos.op);
  // Looks at own keys, so an op such as "constructor", which a plain object inherits, is answered
  // as an unknown operation instead of being called.
  return Object.hasOwn(OPERACIONES, op)
    ? OPERACIONES[op]!({ sesion, r, datos, hoy })
    : operacionDesconocida();
}

const citaAcelerado = (proyecto: ConRegimen): string =>
  cita(proyecto, "RLGCP 207.3 y 207.4", "RLCE 203.3 y 203.4");

// ——— Guardar ———

function guardar({ sesion, r, datos, hoy }: Operacion): RespuestaConfirmable {
  const tipo = texto(datos.tipo) || "Contractual";
  const doc = texto(datos.doc);
  // With a closed period, a version needs the document that originates it. The check comes before
  // the capture, so a refusal writes nothing.
  if (!doc && cierresCerrados(sesion).size > 0)
    throw new ErrorUsuario(
      "Hay períodos cerrados: la versión del programa que se guarda para actualizar el Programa vigente necesita el documento que la origina (adicional, ampliación, asiento u orden). Escriba el documento y vuelva a guardar.",
    );
  const captura = capturarPrograma(sesion, r, hoy, tipo);
  if (captura.tramos.length === 0) throw new ErrorUsuario("El programa no tiene tramos.");
  // The numbering depends on the type: with v1 and V3 taken, an ordinary version gets V2, while an
  // accelerated one gets AC-1.
  const cod = siguienteCodigo(sesion, tipo);
  const fila = {
    cod,
    tipo,
    motivo: texto(datos.motivo) || null,
    doc: doc || null,
    estado: "Borrador",
    snapshot: JSON.stringify(captura),
  };
  sesion.editarVarias("Programa: guardar como versión", [{ tabla: "programa_version", filas: [fila] }]);
  // An accelerated programme has to be typed into the Programa table to be captured, and saving
  // leaves it there. Hence the reminder to restore the version in force, which adjustments and
  // extensions rely on.
  const despues = esAcelerado({ tipo })
    ? ` Restaure después la versión vigente en Programa: el acelerado no se usa para el reajuste ni para las ampliaciones (${citaAcelerado(proyectoDe(sesion))}).`
    : "";
  return hecho(
    `Se guardó la versión ${cod} (${tipo}) con ${captura.tramos.length} tramos y un CD programado de ${cifra(captura.total)}.${despues}`,
  );
}

// ——— La versión pedida ———

function versionPedida({ sesion, datos }: Operacion): VersionPrograma {
  const version = porId(sesion.db.listado("programa_version")).get(texto(datos.id));
  if (!version) throw new ErrorUsuario("Elija una versión del programa.");
  return version;
}

/**
 * Stops aprobar and restaurar when leerSnapshot finds no usable content, which includes a stored
 * text that is not valid JSON.
 */
function contenidoDe(version: VersionPrograma): InstantaneaPrograma {
  const contenido = leerSnapshot(version);
  if (!contenido) throw new ErrorUsuario("La versión no tiene contenido congelado.");
  return contenido;
}

/**
 * Leaves out the empty part, so a version with no document gives its code alone, with no loose
 * separator.
 */
const documentoDe = ({ cod, doc }: VersionPrograma): string =>
  [texto(cod), texto(doc)].filter(Boolean).join(" · ");

// ——— Aprobar ———

function aprobar(o: Operacion): RespuestaConfirmable {
  // Runs in two passes. Without confirmado it returns a question that describes the effects and
  // writes nothing; with it, the same checks run again on the current data before writing.
  const { sesion, r, datos, hoy } = o;
  const version = versionPedida(o);
  const cod = texto(version.cod);
  // Repeating the approval changes nothing: neither the date nor the snapshot is written again.
  if (version.estado === "Aprobada") return hecho(`La versión ${cod} ya está aprobada.`);
  const guardado = contenidoDe(version);
  // The date in the request wins over the one in the version's column, and today is the last
  // resort. escrita is kept apart so that the question can warn when nobody wrote a date.
  const escrita = dia(datos.fecha) || dia(version.f_aprobacion);
  const fecha = escrita || hoy;
  const acelerado = esAcelerado(version);
  // A version replaces those of its own kind: approving an accelerated one leaves the ordinary one
  // approved, and the other way round.
  const reemplazadas = sesion.db
    .listado("programa_version")
    .filter(v => v.estado === "Aprobada" && v.id !== version.id && esAcelerado(v) === acelerado);
  // An accelerated version is approved with the content it was saved with, so the table is not
  // captured. For the others, what counts is the table as it stands today.
  const actual = acelerado ? null : capturarPrograma(sesion, r, hoy, version.tipo);
  if (actual?.tramos.length === 0)
    throw new ErrorUsuario(
      `La tabla Programa no tiene tramos: use «Restaurar en Programa» con la versión ${cod} antes de aprobarla.`,
    );
  const fijar = !acelerado && programaCongelado(proyectoDe(sesion));
  // The 0 covers a work with no closed periods. With period 1 closed and no desde written, the
  // version governs from max(1, 2) = 2; a desde of 5 stays at 5.
  const ultimoCerrado = Math.max(0, ...cierresCerrados(sesion).keys());
  // Un período cerrado conserva su programa, aunque se haya escrito que rige desde él.
  const desde = acelerado ? null : Math.max(version.desde ?? 1, ultimoCerrado + 1);

  if (datos.confirmado !== true) {
    // Compares today's table with the content saved in the draft, so the user learns that what
    // gets approved is the table and not the draft.
    const cambio = actual && claveTramos(actual.tramos) !== claveTramos(guardado.tramos);
    const codigos = reemplazadas.map(v => texto(v.cod)).join(", ");
    const frases = [
      `Se aprueba la versión ${cod} (${texto(version.tipo)}) con fecha ${fechaPe(fecha)}. Una versión aprobada no se edita.`,
      !escrita &&
        "Si la entidad la aprobó otro día, cancele y escríbalo antes en su columna «Fecha de aprobación».",
      cambio &&
        `La tabla Programa cambió después de guardar ${cod} (${guardado.tramos.length} tramos al guardarla): se aprueba con los ${actual.tramos.length} tramos que hoy tiene Programa. Para aprobar lo guardado, use antes «Restaurar en Programa».`,
      desde !== null &&
        `Rige desde el período ${desde}${desde > 1 ? "; los períodos cerrados conservan lo programado al cerrarlos" : ""}.`,
      fijar &&
        "El monto programado de cada tramo queda fijado (monto vigente de la partida × %): una modificación aprobada después no cambia el programa hasta aprobar otra versión.",
      reemplazadas.length > 0 && `${codigos} ${segun(reemplazadas.length, "pasa", "pasan")} a «Reemplazada».`,
    ];
    // Sentences whose condition does not hold are left as false or null, and the filter drops them
    // before joining.
    return porConfirmar(frases.filter(Boolean).join(" "));
  }

  sesion.operacion(() => {
    // The amounts have to be pinned before the snapshot is captured. With the earlier r, the
    // version would keep the amounts from before this approval, and restoring it would bring those
    // back.
    const vigente = fijar ? fijarMontos(sesion, version, hoy) : r;
    const aprobada = {
      id: version.id,
      estado: "Aprobada",
      f_aprobacion: fecha,
      aprobacion: version.aprobacion ?? "Expresa",
      ...(!acelerado && { snapshot: JSON.stringify(capturarPrograma(sesion, vigente, hoy, version.tipo)) }),
      ...(desde !== null && { desde }),
    };
    // The outgoing versions change state in the same edit as the incoming one, so there is no step
    // in between with two approved versions of one kind.
    const salen = reemplazadas.map(({ id }) => ({ id, estado: "Reemplazada" }));
    sesion.editarVarias("Programa: aprobar versión", [
      { tabla: "programa_version", filas: [aprobada, ...salen] },
    ]);
  });
  return hecho(`Versión ${cod} aprobada.${desde === null ? "" : ` Rige desde el período ${desde}.`}`);
}

/** Fija lo programado en cada tramo y devuelve el resultado con esos montos. */
function fijarMontos(sesion: ObraSesion, version: VersionPrograma, hoy: string) {
  const input = armarInput(sesion);
  // Turns the freeze off in a copy of the input, so the engine works out the amounts from today's
  // contract instead of returning those already pinned. The project row is not touched.
  const sinFijar = { ...input, proyecto: { ...input.proyecto, prog_congelado: "No" } };
  const calculados = porId(compute(sinFijar, { hoy }).programa);
  // Keeps just the tramos whose amount changes; if none does, no edit is made.
  const filas = sesion.db.listado("programa").flatMap(({ id, monto_fijo }) => {
    const monto = numero(calculados.get(id)?.mprog);
    return monto === monto_fijo ? [] : [{ id, monto_fijo: monto }];
  });
  if (filas.length > 0) {
    // The permit covers the programa table alone and carries the version's document and the reason
    // for the edit.
    const permiso = {
      doc: documentoDe(version),
      motivo: "Aprobar versión del programa (monto programado fijado)",
      tablas: ["programa"],
    };
    const etiqueta = `Programa: fijar los montos de la versión ${texto(version.cod)}`;
    conPermisoAcotado(sesion.db, permiso, () =>
      sesion.editarVarias(etiqueta, [{ tabla: "programa", filas }]),
    );
  }
  // Computed again from the session, now with the project's own setting and the amounts just
  // written.
  return compute(armarInput(sesion), { hoy });
}

// ——— Restaurar ———

function restaurar(o: Operacion): RespuestaConfirmable {
  const { sesion, datos } = o;
  const version = versionPedida(o);
  const proyecto = proyectoDe(sesion);
  const cod = texto(version.cod);
  // Refused before the question is asked, as are partidas that left the contract: the user is not
  // asked to confirm something that cannot be done.
  if (esAcelerado(version))
    throw new ErrorUsuario(
      `El programa acelerado no se usa como programa vigente: no sirve para el reajuste ni para las ampliaciones (${citaAcelerado(proyecto)}).`,
    );
  const { tramos, montos } = contenidoDe(version);
  exigirPartidas(sesion, cod, tramos);
  if (datos.confirmado !== true)
    return porConfirmar(
      `Se reemplazan los tramos de Programa por los de la versión ${cod} (${tramos.length} tramos). Cambia el programado de los períodos abiertos; los cerrados conservan el suyo.`,
      sesion.db.listado("programa"),
    );
  // A replaced version was approved once, so its pinned amounts are as good as those of the one in
  // force. A draft brings back its tramos without them.
  const aprobada = version.estado === "Aprobada" || version.estado === "Reemplazada";
  const conMontos = programaCongelado(proyecto) && aprobada && Array.isArray(montos);
  // montos runs parallel to tramos and is paired by position, so the tramos must not be filtered
  // or sorted before this point.
  const filas = tramos.map(({ par, ini, dur, pct }, i) => ({
    par,
    ini,
    dur,
    pct,
    ...(conMontos && { monto_fijo: numero(montos[i]) }),
  }));
  // The whole table is replaced: the current rows leave in the same edit that brings in the
  // version's.
  const borrar = sesion.db.listado("programa").map(({ id }) => id);
  const permiso = {
    doc: documentoDe(version),
    motivo: "Restaurar versión aprobada del programa",
    tablas: ["programa"],
  };
  conPermisoAcotado(sesion.db, permiso, () =>
    sesion.editarVarias(`Programa: restaurar la versión ${cod}`, [
      { tabla: "programa", filas: conIdComun(sesion, "programa", filas, ({ par }) => par, borrar), borrar },
    ]),
  );
  return hecho(`Programa restaurado desde la versión ${cod}.`);
}

/** El contrato pudo perder partidas desde que se guardó la versión. */
function exigirPartidas(sesion: ObraSesion, cod: string, tramos: InstantaneaPrograma["tramos"]): void {
  // Both sides go through clave, so codes are compared in the same normalised form, while the
  // message shows the code as the version has it. The set counts a partida with several tramos
  // once, which decides between singular and plural.
  const delContrato = new Set(sesion.db.listado("contrato").map(fila => clave(fila.cod)));
  const faltan = new Set(tramos.map(({ par }) => texto(par)).filter(par => !delContrato.has(clave(par))));
  if (faltan.size === 0) return;
  throw new ErrorUsuario(
    `La versión ${cod} programa ${segun(faltan.size, "una partida que el contrato ya no tiene", "partidas que el contrato ya no tiene")} (${[...faltan].join(", ")}): no se puede restaurar. El Programa no cambió; edítelo y guárdelo como una versión nueva.`,
  );
}
