// Lo que la ley no deja aprobar en las modificaciones del contrato. Corre dentro de cada edición.
import { compute } from "@marevia/engine/compute";
import { agruparPor } from "@marevia/shared/base/agrupar-por";
import { roundHalfAwayFromZero } from "@marevia/shared/base/round";
import type { CambioFila, FilaObra } from "@marevia/shared/base/tipos";
import { TABLES } from "@marevia/shared/catalogo";
import { MSG_MM_SUMA_ALZADA } from "@marevia/shared/cierres/contrato";
import { fechaPe, Habiles } from "@marevia/shared/norma/plazos-habiles";
import { cita, esPublico, regimenDe } from "@marevia/shared/norma/regimen";
import { f2 } from "@marevia/shared/texto/formato-num";
import { hoyIso } from "@marevia/shared/texto/hora-local";
import { ErrorReglaContrato } from "../../db/filas/errores";
import type { ObraDb } from "../../db/filas/obra-db";
import { armarInput } from "../entrada";
import { clave, deCodigo, proyectoDe, texto } from "../filas";
import { verificarAprobacionCompleta } from "./aprobacion-completa";
import { fechaRecepcion } from "./garantias-fiel";
import { type IncidenciaContrato, incidenciaModificaciones } from "./incidencia";
import {
  type DocumentoModificacion,
  docDeFila,
  estaVigente,
  type FilaModificacion,
  filaCuenta,
  registroDe,
  signo,
} from "./incidencia-documentos";
import { avancesSinAdicional } from "./incidencia-hallazgos";
import { autorizacionCgr } from "./incidencia-plazos";
import { fmtPctIncidencia } from "./incidencia-tramos";
import { dia } from "./observar";

type Cambios = readonly CambioFila[];

/** `deshacer`: lo que vuelve ya se había admitido; solo un avance se mira otra vez. */
export function verificarAprobacionModificacion(
  db: ObraDb,
  tabla: string,
  cambios: Cambios,
  deshacer = false,
): void {
  // The changes are already written when this runs: the checks read the tables as they would
  // remain and use the before and after rows to know what changed. Rejection is by exception, so
  // whoever calls must discard the edit.
  if (cambios.length === 0) return;
  // This branch has to stay ahead of the undo test; placed after it, progress brought back by an
  // undo would not be looked at.
  if (tabla === "avances") verificarAvancesAdicional(db, cambios);
  else if (deshacer) return;
  else if (tabla === "modif_docs") verificarDocumentosModificacion(db, cambios);
  else {
    // Completeness goes first for the remaining tables, so the rules for modificaciones run on
    // rows that have passed it.
    verificarAprobacionCompleta(tabla, cambios);
    if (tabla === "modificaciones") verificarFilasModificacion(db, cambios);
  }
}

/**
 * Throwing ends the whole verification: the user sees the first broken rule, which makes the order
 * of the checks the order of the messages.
 */
const rechazar = (mensaje: string): never => {
  throw new ErrorReglaContrato(mensaje);
};

/** Lo que quedaría si se admite la edición; null si no se puede calcular. */
function incidenciaDe(db: ObraDb): IncidenciaContrato | null {
  try {
    // Recalculates the entire work with the edit included, which is costly; callers leave it for
    // last and avoid it when no percentage can be affected.
    return incidenciaModificaciones({ db }, compute(armarInput({ db }), { hoy: hoyIso() }));
  } catch {
    // With null the percentage limits are skipped. A work that cannot be calculated can thus still
    // be edited, while the rules that read rows directly keep applying.
    return null;
  }
}

/**
 * Taken from the catalogue, so a table added there enters the cache key without touching this
 * code.
 */
const SIN_AVANCES = Object.keys(TABLES).filter(tabla => tabla !== "avances");
/**
 * Keyed weakly by db, so an entry does not keep a closed work in memory. A null result is stored
 * too and is not retried until some version changes.
 */
const guardadas = new WeakMap<ObraDb, { versiones: string; inc: IncidenciaContrato | null }>();

/** Los avances no cambian la incidencia: al rehacer muchos, uno por uno, se calcula una sola vez. */
function incidenciaSinAvances(db: ObraDb): IncidenciaContrato | null {
  // The joined versions act as a fingerprint: a change in a table other than avances alters the
  // text and forces a new calculation. On the first call there is nothing stored, which also
  // counts as different.
  const versiones = SIN_AVANCES.map(tabla => db.versionTabla(tabla)).join();
  let guardada = guardadas.get(db);
  if (guardada?.versiones !== versiones) guardadas.set(db, (guardada = { versiones, inc: incidenciaDe(db) }));
  return guardada.inc;
}

// ——— Lo que se lee de la obra ———

const obraDe = (db: ObraDb) => proyectoDe({ db }) ?? {};
/**
 * Both sides go through clave, so AD-01 and ad-01 gather the same rows.
 */
const filasDe = (db: ObraDb, doc: string): readonly FilaModificacion[] =>
  db.listado("modificaciones").filter(fila => clave(docDeFila(fila)) === clave(doc));

/**
 * Empty dates are dropped before sorting, otherwise they would come first as text. From
 * 2026-05-01, empty and 2026-04-01 it gives 2026-04-01; with no dated row it gives an empty
 * string, which callers read as no date.
 */
const primeraFecha = (filas: readonly FilaModificacion[]): string =>
  filas
    .map(({ fecha }) => dia(fecha))
    .filter(Boolean)
    .sort()[0] ?? "";
/** La de su resolución o, sin ella, la de su primera fila. */
const fechaDe = (db: ObraDb, doc: string, filas = filasDe(db, doc)): string =>
  dia(registroDe({ db }, doc, "primera")?.res_fecha) || primeraFecha(filas);

/**
 * A new row counts as changed in whatever field is asked. For an existing one the values are
 * compared as text.
 */
const cambia = ({ antes, despues }: CambioFila, ...campos: string[]): boolean =>
  !antes || campos.some(campo => texto(antes[campo]) !== texto(despues?.[campo]));

// ——— Filas de Modificaciones ———

const esReduccion = ({ tipo }: { tipo: unknown }): boolean => texto(tipo) === "Deductivo";
/**
 * Accepts both «Deductivo vinculado», used in the records, and «Deductivo vinculante», used in the
 * rows. A plain «Deductivo» does not match: that is a reduction, with its own cap and rules.
 */
const esVinculado = ({ tipo }: { tipo: unknown }): boolean => /^Deductivo vincula/.test(texto(tipo));

/**
 * Goes from cheap to costly and from general to particular: state, system, link and executed
 * quantity hold for any regime; reception date and percentages only for public works, with the
 * full calculation at the end.
 */
function verificarFilasModificacion(db: ObraDb, cambios: Cambios): void {
  const escritas = cambios.flatMap(cambio =>
    cambio.despues ? [{ cambio, fila: cambio.despues as unknown as FilaModificacion }] : [],
  );
  // Looks at the written rows before narrowing them down, so a wrong Autorizado is refused even if
  // the row would not be checked further.
  if (escritas.some(({ fila }) => fila.estado === "Autorizado" && fila.tipo !== "Mayor metrado"))
    rechazar(
      "El estado «Autorizado» es el del mayor metrado que el supervisor autoriza en el cuaderno antes de ejecutarlo (RLGCP 197.1; RLCE 205.10). Los adicionales, deductivos y reducciones pasan de Borrador a Aprobado con su resolución.",
    );
  const entran = escritas
    .filter(({ cambio, fila }) => {
      // A row is checked when it starts to count, or when it already counted and changes what it
      // is worth or where it belongs. Going from Borrador to Aprobado enters, and so does an
      // approved quantity going from 100 to 120; correcting a description does not.
      const antes = cambio.antes as unknown as FilaModificacion | null;
      const contaba = antes !== null && filaCuenta(antes);
      return filaCuenta(fila) && (!contaba || cambia(cambio, "tipo", "par", "cant", "doc", "num"));
    })
    .map(({ fila }) => fila);
  if (entran.length === 0) return;

  const obra = obraDe(db);
  // One check per document, although the edit may bring several of its rows.
  const documentos = (filas: readonly FilaModificacion[]) => [...new Set(filas.map(docDeFila))];
  verificarSistema(
    db,
    entran.filter(({ tipo }) => tipo === "Mayor metrado"),
  );
  for (const doc of documentos(entran.filter(esVinculado))) verificarVinculo(db, doc);
  // A negative sign covers reductions and linked deductives alike, since both take quantity away
  // from the partida. The last argument only changes the wording and the rule cited.
  for (const fila of entran)
    if (signo(fila.tipo) < 0) verificarNoEjecutado(db, texto(fila.par), regimenDe(obra), !esReduccion(fila));
  if (!esPublico(obra)) return;

  const reducciones = entran.filter(esReduccion);
  for (const doc of documentos(reducciones)) verificarAntesDeRecepcion(db, doc, fechaDe(db, doc));
  // Linked deductives lower the incidence, so an edit made up of them cannot exceed the limit and
  // needs no calculation.
  if (entran.every(esVinculado)) return;
  const inc = incidenciaDe(db);
  if (!inc) return;
  for (const doc of documentos(entran)) verificarLimite(inc, doc);
  // Checked only if this edit brings a reduction, so earlier reductions do not block an
  // additional. Exactly 25 % passes; 2500.1 on 10,000 gives 25.001 % and is refused.
  const { pctExacto } = inc.reducciones;
  if (reducciones.length > 0 && pctExacto !== null && pctExacto > 25)
    rechazar(
      `Con esta reducción las reducciones (deductivos no vinculados) sumarían ${fmtPctIncidencia(pctExacto)} % del contrato original: el tope es 25 % (${cita(inc.regimen, "Ley 32069, art. 64.1; RLGCP 109.1", "Ley 30225, art. 34.3; RLCE 157.2")}). No se aprueba.`,
    );
}

/** A suma alzada no hay mayores metrados. */
function verificarSistema(db: ObraDb, mayores: readonly FilaModificacion[]): void {
  const { sistema } = obraDe(db) as { sistema?: unknown };
  if (mayores.length > 0 && sistema === "Suma alzada") rechazar(MSG_MM_SUMA_ALZADA);
  // In a mixed scheme the answer depends on the partida: its contract row gives the
  // subpresupuesto, and that one gives the system.
  if (sistema !== "Esquema mixto") return;
  for (const { par } of mayores) {
    const subp = deCodigo(db.listado("contrato"), "cod", par)[0]?.subp;
    if (deCodigo(db.listado("subpresupuestos"), "cod", subp)[0]?.sistema === "Suma alzada")
      rechazar(
        `La partida ${texto(par)} es del subpresupuesto ${clave(subp)}, que se paga a suma alzada (esquema mixto): no admite mayores metrados (RLGCP 197.1 y 210.6; RLCE 194.4). Déjelo en Borrador o tramítelo como prestación adicional.`,
      );
  }
}

/**
 * El documento suma solo lo anterior a su fecha, pero aprobarlo compromete al contrato entero: vale la mayor de
 * las dos incidencias.
 */
function incidenciaQueDeja(inc: IncidenciaContrato, documento: DocumentoModificacion): number | null {
  const { acumuladaExacta } = documento;
  if (acumuladaExacta === null || !estaVigente(documento)) return acumuladaExacta;
  // Example: AD-01 of 2500 dated before AD-02 of 3000 accumulates 25 % by its own date, while the
  // contract is at 55 %. The result is 55, so entering documents with earlier dates does not evade
  // the limit.
  return Math.max(acumuladaExacta, inc.pctExacto ?? 0);
}

function verificarLimite(inc: IncidenciaContrato, doc: string): void {
  const documento = inc.docs.find(d => clave(d.doc) === clave(doc));
  // Also leaves here when the document is not found, because its type is then undefined.
  if (documento?.tipo !== "Adicional" && documento?.tipo !== "Mayor metrado") return;
  const pct = incidenciaQueDeja(inc, documento);
  // Compares the unrounded percentage: 50 passes and 50.0008 does not, although with two decimals
  // both read 50.00.
  if (pct === null || pct <= 50) return;
  const esMayor = documento.tipo === "Mayor metrado";
  const norma = esMayor ? "RLGCP 197.1 y 197.4" : "Ley 32069, art. 64.3 b; RLGCP 194.5";
  rechazar(
    `Con ${documento.doc} la incidencia acumulada de adicionales${esMayor ? " y mayores metrados" : ""} menos deductivos vinculados sería de ${fmtPctIncidencia(pct)} % del contrato original: supera el 50 % y no ${esMayor ? "se autoriza ni se aprueba" : "se aprueba"}; es causal de resolución del contrato (${cita(inc.regimen, norma, "RLCE 206.7")}). Déjelo en Borrador.`,
  );
}

function verificarAntesDeRecepcion(db: ObraDb, doc: string, fecha: string): void {
  const recepcion = fechaRecepcion({ db });
  // ISO dates order correctly as text. The day of the reception itself is admitted, and an empty
  // date is not greater than any other, so an undated reduction is not stopped here.
  if (recepcion && fecha > recepcion)
    rechazar(
      `La reducción ${doc} (${fechaPe(fecha)}) es posterior al acta de recepción de la obra (${fechaPe(recepcion)}): se aprueba antes del acta (${cita(obraDe(db), "RLGCP 109.1 c", "Ley 30225, art. 34.3; RLCE 157.2")}).`,
    );
}

/** Un deductivo vinculado necesita su adicional, y no puede ser anterior a él. */
function verificarVinculo(db: ObraDb, doc: string): void {
  const registro = registroDe({ db }, doc, "primera");
  // The link lives in the record and not in the rows, so the record must be entered before the
  // deductive is approved.
  const adicional = texto(registro?.vinculado);
  if (!adicional)
    rechazar(
      `El deductivo vinculado ${doc} no se aprueba sin su adicional: registre el documento ${doc} en Documentos de modificación con el adicional al que se vincula («Adicional vinculado»).`,
    );
  const suyas = filasDe(db, adicional).filter(({ tipo }) => tipo === "Adicional");
  const suRegistro = registroDe({ db }, adicional, "primera");
  // Either source is enough: rows of type Adicional, or a record that says so even if its rows are
  // not entered yet.
  if (suyas.length === 0 && suRegistro?.tipo !== "Adicional")
    rechazar(
      `El deductivo vinculado ${doc} cita el adicional ${adicional}, que no está en Modificaciones ni en Documentos de modificación: no se aprueba.`,
    );
  // The rows already filtered are passed on so that, without a resolution date, the additional is
  // dated by its Adicional rows and not by others under the same number.
  const [fecha, previa] = [fechaDe(db, doc), fechaDe(db, adicional, suyas)];
  // If either date is missing there is nothing to compare; the same day is accepted.
  if (fecha && previa && fecha < previa)
    rechazar(
      `El deductivo vinculado ${doc} (${fechaPe(fecha)}) está fechado antes que su adicional ${texto(suRegistro?.cod) || adicional} (${fechaPe(previa)}): no se aprueba. Revise la fecha de su resolución.`,
    );
}

/** No se quita del contrato lo que ya se ejecutó. */
function verificarNoEjecutado(db: ObraDb, par: string, regimen: string, vinculado: boolean): void {
  const partida = deCodigo(db.listado("contrato"), "cod", par)[0];
  // A partida that is not in the contract has no base quantity to compare with.
  if (!partida) return;
  const aprobadas = <F extends { estado: string | null }>(filas: readonly F[]) =>
    filas.filter(({ estado }) => texto(estado) === "Aprobado");
  // Starts from the base quantity and adds approved modifications with their sign, including the
  // row just written. With 10,000 and a reduction of 1000.01 it leaves 8,999.99, less than 9,000
  // executed, and is refused.
  const vigente = aprobadas(deCodigo(db.listado("modificaciones"), "par", par)).reduce(
    (suma, { tipo, cant }) => suma + signo(tipo) * (cant ?? 0),
    partida.cbase ?? 0,
  );
  const ejecutado = aprobadas(deCodigo(db.listado("avances"), "par", par)).reduce(
    (suma, { cant }) => suma + (cant ?? 0),
    0,
  );
  // The margin absorbs the noise of adding decimals, so a reduction down to exactly what was
  // executed is not refused.
  if (vigente >= ejecutado - 1e-6) return;
  const cantidad = (x: number) => f2(roundHalfAwayFromZero(x, 4));
  const norma = !vinculado && regimen === "Ley 32069" ? " (RLGCP 109.1 b)" : "";
  rechazar(
    `${vinculado ? "El deductivo vinculado" : "La reducción"} dejaría la partida ${texto(partida.cod)} con una cantidad vigente de ${cantidad(vigente)}, menor que lo ya ejecutado (${cantidad(ejecutado)}, con los avances aprobados de los períodos abiertos): solo se ${vinculado ? "deduce" : "reduce"} lo que no se ejecutó${norma}.`,
  );
}

// ——— Documentos de modificación ———

/** Su registro es lo único que dice que está anulado: sin él, lo que aprobó volvería a contar sin que nadie lo decida. */
function verificarAnulacion(db: ObraDb, { antes, despues }: CambioFila): void {
  const cod = texto(antes?.cod);
  // Continues only when an annulled record is deleted or takes another code. Changing just the
  // capitals keeps the key, and a record that becomes valid again under its own code is left to
  // the limit check further on.
  if (texto(antes?.estado) !== "Anulado" || !cod || clave(despues?.cod) === clave(cod)) return;
  if (deCodigo(db.listado("modif_docs"), "cod", cod).length > 0) return;
  // The document can be cited from both tables, and one approved row in either is enough to
  // refuse.
  const citan = (["contrato", "modificaciones"] as const).filter(tabla =>
    deCodigo<FilaObra>(db.listado(tabla), "doc", cod).some(f => f.estado === "Aprobado"),
  );
  if (citan.length > 0)
    rechazar(
      `El documento ${cod} está anulado y todavía tiene filas aprobadas en ${citan.map(tabla => TABLES[tabla].label).join(" y ")}: sin su registro volverían a contar como aprobadas. No se cambió nada. Pase primero esas filas a Borrador; después podrá ${despues ? "cambiar su código" : "borrarlo"}.`,
    );
}

function verificarDocumentosModificacion(db: ObraDb, cambios: Cambios): void {
  for (const cambio of cambios) {
    verificarAnulacion(db, cambio);
    const cod = texto(cambio.despues?.cod);
    // The record just written is already in the table, so finding one is normal and two means a
    // repeat. Checked only when the code changes, so other edits to an existing record are not
    // blocked by it.
    if (cod && cambia(cambio, "cod") && deCodigo(db.listado("modif_docs"), "cod", cod).length > 1)
      rechazar(`El documento ${cod} ya está registrado: corrija su fila o escriba otro número.`);
  }
  const publica = esPublico(obraDe(db));
  const rige = (cod: string, cuenta = filaCuenta): boolean => {
    const filas = filasDe(db, cod);
    // The length is asked first because every() is true on an empty list: a document without rows
    // would pass as being in force.
    return filas.length > 0 && filas.every(cuenta);
  };
  const escritos = cambios.flatMap(cambio => {
    const cod = texto(cambio.despues?.cod);
    // A record entered before its rows have been approved is let through; the link and the limit
    // are checked when those rows are approved.
    return cod && rige(cod) ? [{ cambio, cod, tipo: texto(cambio.despues!.tipo) }] : [];
  });
  for (const { cambio, cod, tipo } of escritos) {
    if (tipo === "Deductivo vinculado" && cambia(cambio, "tipo", "vinculado", "res_fecha", "cod"))
      verificarVinculo(db, cod);
    // The order of dates can break from the additional's side too. Moving its resolution later
    // could leave an approved deductive dated before it, so the ones that cite it are checked
    // again.
    if (tipo === "Adicional" && cambia(cambio, "res_fecha", "cod"))
      for (const deductivo of deCodigo(db.listado("modif_docs"), "vinculado", cod))
        if (
          deductivo.tipo === "Deductivo vinculado" &&
          rige(texto(deductivo.cod), ({ estado }) => estado === "Aprobado")
        )
          verificarVinculo(db, texto(deductivo.cod));
    // If the resolution date was erased, the date of the first row takes its place.
    if (tipo === "Reducción" && publica && cambia(cambio, "res_fecha"))
      verificarAntesDeRecepcion(db, cod, dia(cambio.despues!.res_fecha) || primeraFecha(filasDe(db, cod)));
  }
  // También uno anulado que vuelve a regir: mientras tanto pudieron aprobarse otros.
  const cambiaMonto = escritos.some(
    ({ cambio, tipo }) =>
      (tipo === "Adicional" || tipo === "Mayor metrado") && cambia(cambio, "gg_monto", "tipo", "estado"),
  );
  // Calculated once for the whole batch, and only if a public work changes something that moves
  // the amount.
  const inc = publica && cambiaMonto ? incidenciaDe(db) : null;
  if (inc) for (const { cod } of escritos) verificarLimite(inc, cod);
}

// ——— Avances ———

/** Lo que necesita a la Contraloría no se valoriza antes de su autorización. */
function verificarAvancesAdicional(db: ObraDb, cambios: Cambios): void {
  // Progress that is in draft, or without partida or date, is left out: there would be nothing to
  // match it with, nor a day on which to ask for the authorization.
  const aprobados = cambios.flatMap(({ despues }) =>
    despues && texto(despues.estado) === "Aprobado" && texto(despues.par) && dia(despues.fecha)
      ? [despues]
      : [],
  );
  const obra = obraDe(db);
  if (aprobados.length === 0 || !esPublico(obra)) return;
  // A document with some row still unapproved is discarded whole. Of the rest, only the partidas
  // of their Adicional rows are kept, so one made up of mayores metrados matches no progress.
  const adicionales = [...agruparPor(db.listado("modificaciones"), fila => clave(docDeFila(fila))).values()]
    .filter(filas => filas.every(({ estado }) => texto(estado) === "Aprobado"))
    .map(filas => ({
      doc: docDeFila(filas[0]!),
      partidas: new Set(filas.filter(({ tipo }) => tipo === "Adicional").map(({ par }) => clave(par))),
    }));
  const habiles = new Habiles((obra as { dias_no_habiles?: unknown }).dias_no_habiles);
  for (const { doc, partidas } of adicionales) {
    const registro = registroDe({ db }, doc, "primera");
    // First filter, by partida and date: progress on something the additional touches, for which
    // no authorization was in force on that day.
    const pendientes = aprobados.flatMap(avance => {
      if (!partidas.has(clave(avance.par))) return [];
      const { ok, motivo } = autorizacionCgr(registro, dia(avance.fecha), habiles);
      return ok ? [] : [{ avance, motivo }];
    });
    if (pendientes.length === 0) continue;
    // Second filter: the same partida may still have contract quantity to execute. With 100 in the
    // contract, the first 100 units belong to it and only what follows executes the additional.
    const loEjecutan = new Set(avancesSinAdicional({ db }, doc).map(({ id }) => id));
    const primero = pendientes.find(({ avance }) => loEjecutan.has(avance.id));
    if (!primero) continue;
    // The costly step comes last, and the stored result serves while only avances change.
    const inc = incidenciaSinAvances(db);
    const documento = inc?.docs.find(d => clave(d.doc) === clave(doc));
    // Level 3 is the tier that requires the Contraloría. An emergency does not exempt the
    // progress; it only changes the explanation and the article cited.
    if (inc && documento?.nivel === 3 && documento.acumuladaExacta !== null)
      rechazar(sinContraloria(inc.regimen, documento, primero, texto(registro?.causal) === "Emergencia"));
  }
}

function sinContraloria(
  regimen: string,
  { doc, acumuladaExacta }: DocumentoModificacion,
  { avance, motivo }: { avance: FilaObra; motivo: string },
  emergencia: boolean,
): string {
  const nota = emergencia
    ? " (adicional de emergencia: se ejecuta, pero no se valoriza ni se paga antes de la autorización)"
    : "";
  const norma = cita(
    regimen,
    emergencia ? "Ley 32069, art. 64.3 b y 64.4" : "Ley 32069, art. 64.3 b",
    "RLCE 206.1 y 206.3",
  );
  // Without a reference the empty text is dropped, so the sentence begins «El avance de la
  // partida» with no double space.
  const sujeto = ["El avance", texto(avance.ref)].filter(Boolean).join(" ");
  return `${sujeto} de la partida ${texto(avance.par)} ejecuta el adicional ${doc}, que con la incidencia acumulada en ${fmtPctIncidencia(acumuladaExacta!)} % requiere la autorización previa de la Contraloría ${motivo}: no se aprueba sin ella${nota} (${norma}). Regístrelo en Borrador o registre la solicitud y el pronunciamiento de la Contraloría en Documentos de modificación.`;
}
