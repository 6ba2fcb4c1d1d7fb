// Lo que la Revisión dice del programa: si está al día, con qué versión se controla y la regla del 80 %.
import type { ResultadoMotor } from "@marevia/engine/tipos";
import { agruparPor } from "@marevia/shared/base/agrupar-por";
import { r2 } from "@marevia/shared/base/round";
import type { Fila } from "@marevia/shared/catalogo";
import { esAcelerado, seAprobo, seReprogramaDesde } from "@marevia/shared/cierres/versiones-programa";
import { fechaPe, Habiles, venceCalendario } from "@marevia/shared/norma/plazos-habiles";
import { cita, claveRegimen, esPublico, ordenAcelerado } from "@marevia/shared/norma/regimen";
import { cifra, f2 } from "@marevia/shared/texto/formato-num";
import { resolucionDe } from "../cierre/constatacion";
import { liquidada } from "../cierre/liquidacion-contrato";
import { clave, type Lectura, numero, type Proyecto, porId, proyectoDe, texto } from "../filas";
import { periodosDelReporte, topeHorizonte } from "../horizonte";
import { sumar } from "../indices/regularizaciones";
import { type ItemControl, informar, revisar, segun } from "../item-control";
import { cierresCerrados } from "../periodos-cerrados";
import { estadoAmpliaciones, estadoSuspensiones } from "./ampliaciones-plazos";
import { APROBADAS } from "./ampliaciones-tramite";
import {
  BASE80_VALORIZACION,
  base80De,
  estaBajo80,
  type Indicador80,
  indicadores80,
  porcentaje80,
  rotuloBase80,
} from "./indicadores-80";
import { dia } from "./observar";
import { reglaActualizacion, totalOriginal } from "./programa-actualizacion";
import { versionEnUso } from "./programa-en-uso";
import {
  leerSnapshot,
  programaCongelado,
  programaEntero,
  type VersionPrograma,
  versionesVigentes,
} from "./programa-versiones";
import { type EstadoSuspension, sinReiniciar } from "./suspensiones";

/**
 * Screen named by the controls that are resolved in the program itself; the two that ask for a
 * criterion to be chosen name Proyecto instead.
 */
const PANTALLA = "Programación valorizada";

/**
 * What the controls share, worked out once in controlesPrograma. Each control takes it whole,
 * reads it without changing it and returns an empty list when it has nothing to say, so a new
 * control only needs to be added to CONTROLES.
 */
interface Marco {
  sesion: Lectura;
  r: ResultadoMotor;
  hoy: string;
  proyecto: Proyecto;
  habiles: Habiles;
  publica: boolean;
  congelado: boolean;
  /** Hay programa y contrato. */
  programada: boolean;
  hayCierres: boolean;
  versiones: readonly VersionPrograma[];
  vigente: VersionPrograma | null;
  acelerado: VersionPrograma | null;
  /** El período de corte y su indicador. */
  corte: number | null;
  /**
   * Undefined when no indicator matches the cut-off period, which includes having no cut-off at
   * all; the 80 % controls then stay silent.
   */
  alCorte: Indicador80 | undefined;
  porReiniciar: readonly EstadoSuspension[];
}

const codigo = (version: VersionPrograma | null | undefined): string => texto(version?.cod);

// ——— El programa y el contrato ———

/** Cada tramo se redondea al céntimo: un programa al día suma eso, no el costo directo exacto. */
function redondeoDeTramos({ sesion: { db }, r }: Marco): number {
  // Adds, with its sign, what rounding moves in each tranche. An item of 100.11 in four tranches
  // of 0.25 gives 25.0275 each, programmed as 25.03, so the sum is 100.12 and this returns 0.01. A
  // tranche without pct counts as the whole item; those whose est is not OK, or that have no
  // amount, add nothing.
  const tramos = porId(r.programa);
  return db.listado("programa").reduce((suma, { id, pct }) => {
    const { est, mvig } = tramos.get(id) ?? {};
    if (est !== "OK" || typeof mvig !== "number") return suma;
    const monto = mvig * (pct ?? 1);
    return suma + r2(monto) - monto;
  }, 0);
}

/** Lo ya programado en los cierres no se puede completar con más exactitud que la del % de cada tramo. */
function margenDelReparto({ sesion: { db }, r, hayCierres }: Marco): number {
  // Without closed periods there is no margin, and the total has to match to the cent.
  if (!hayCierres) return 0;
  const tramos = porId(r.programa);
  // Half of 0.01 %, as a fraction: an item of 100,000 with a percentage allows a difference of
  // 5.00. It is added once per tranche that has pct, on the full amount of the item.
  const MEDIA_CENTESIMA = 0.00005;
  return db
    .listado("programa")
    .filter(({ pct }) => pct !== null)
    .reduce((suma, { id }) => suma + (numero(tramos.get(id)?.mvig) ?? 0) * MEDIA_CENTESIMA, 0);
}

/** Lo programado en toda la obra. */
function acumuladoAlTermino({ proyecto, r, versiones }: Marco): number | null {
  // Null means there is no horizon or no accumulated figure in its last month, and programadoTotal
  // then says nothing. A reprogrammed work is measured by programaEntero instead of the calendar,
  // but only after that check has passed.
  const np = topeHorizonte(r, r.config.np, null);
  const acumulado = np === null ? null : numero(r.calendario[np - 1]?.cdpa);
  if (np === null || acumulado === null) return null;
  if (seReprogramaDesde(proyecto, versiones) > 0) return programaEntero(r);
  // En una obra atrasada, un adicional se programa en el mes en que va.
  const hasta = periodosDelReporte(r, np);
  if (hasta <= np) return acumulado;
  // The position 0 of p is period 1, so the slice starts in the month after np: with np 6 and
  // hasta 8 it adds periods 7 and 8, which the calendar's accumulated figure does not reach.
  return r2(acumulado + sumar(r.programa.flatMap(({ p }) => p.slice(np, hasta)).map(numero)));
}

/**
 * Compares what is programmed at the end with the current direct cost and warns only if no
 * accepted explanation covers the difference. The exits go from missing data to tolerances, and
 * the message is built last, so a new exception belongs before it.
 */
function programadoTotal(m: Marco): ItemControl[] {
  const { r, congelado } = m;
  const cd = numero(r.presupuesto.vigente.cd);
  const acumulado = acumuladoAlTermino(m);
  if (m.sesion.db.contar("programa") === 0 || cd === null || acumulado === null) return [];
  // Con toda la obra en períodos cerrados no queda en cuáles repartir nada.
  if (numero(r.liquidacion.valores.saldoObra) === 0) return [];
  // The cent is accepted as equal, and 1e-9 keeps floating-point noise from turning an exact cent
  // into a difference: 1000.01 against 1000.00 does not warn, 1000.02 does.
  const difiere = (de: number, margen = 0) => Math.abs(acumulado - de) > 0.01 + margen + 1e-9;
  // Two targets are valid: the exact direct cost, or that cost with the rounding of the tranches,
  // this one with the margin of the percentages. Meeting either is enough.
  if (!difiere(cd) || !difiere(cd + redondeoDeTramos(m), margenDelReparto(m))) return [];
  // Lo que un mes cerrado programó de una partida que después se redujo ya no baja: el programa reparte todo lo que queda.
  if (acumulado > cd && Math.abs(programaEntero(r) - cd) <= 0.01 + Math.abs(redondeoDeTramos(m)) + 1e-9)
    return [];
  const apruebe = congelado ? " y apruebe la versión actualizada (el programa congelado no cambia solo)" : "";
  return [
    revisar(
      `El programado acumulado al término (${cifra(acumulado)}, con lo programado de los períodos cerrados) no es el CD vigente (${cifra(cd)}): actualice el programa repartiendo el saldo en los períodos abiertos${apruebe}`,
      acumulado,
      cd,
      PANTALLA,
    ),
  ];
}

/**
 * Ending for messages that offer an option which, with closed periods, needs a documented change.
 * It brings its own full stop, so the text before it must end without one.
 */
const registroDocumentado = (opcion: string): string =>
  `. Con períodos cerrados, «${opcion}» se registra con «Cambios contractuales…»; los cierres no cambian`;

/**
 * Any value in prog_congelado silences it, «No» included: what is asked for is an explicit choice,
 * not a particular one.
 */
function criterioSinElegir({ proyecto, programada, hayCierres }: Marco): ItemControl[] {
  if (!programada || texto(proyecto.prog_congelado)) return [];
  return [
    revisar(
      `El programa se reprograma solo al aprobar modificaciones (forma anterior): el monto programado de los períodos abiertos sigue al contrato vigente sin una versión aprobada del programa (${cita(proyecto, "RLGCP 206.1 b y 206.2", "RLCE 198.7 y 202.3")}). Para que cambie solo al aprobar una versión, elija «Sí» en «Programa: el monto programado cambia solo con una versión aprobada» (Proyecto) y apruebe la versión vigente; «No» confirma el criterio actual${hayCierres ? registroDocumentado("Sí") : ""}`,
      "",
      "Sí o No",
      "Proyecto",
    ),
  ];
}

/**
 * Applies only to a frozen program. Without an approved version there is nothing to hold the
 * amounts, and that is a warning; with one, it just reports how many tranches still follow the
 * current contract because they have no monto_fijo. Rows without an item are not counted.
 */
function programaSinFijar({ sesion, programada, congelado, vigente }: Marco): ItemControl[] {
  if (!programada || !congelado) return [];
  if (!vigente)
    return [
      revisar(
        "Programa congelado sin versión aprobada: el monto programado sigue al contrato vigente hasta que apruebe una versión del programa (Versiones del programa → Aprobar)",
        0,
        "Versión aprobada",
        PANTALLA,
      ),
    ];
  const n = sesion.db
    .listado("programa")
    .filter(({ par, monto_fijo }) => texto(par) && monto_fijo === null).length;
  if (n === 0) return [];
  const frase = segun(
    n,
    `1 tramo sin monto fijado (agregado o cambiado después de aprobar ${codigo(vigente)}) se programa con el monto vigente de su partida`,
    `${n} tramos sin monto fijado (agregados o cambiados después de aprobar ${codigo(vigente)}) se programan con el monto vigente de su partida`,
  );
  return [informar(`Programa congelado: ${frase} hasta aprobar una versión nueva`, n, 0, PANTALLA)];
}

// ——— Las versiones ———

function cerradosConOtra({ sesion, versiones, vigente }: Marco): ItemControl[] {
  // Closings that recorded no version are left out, as there is nothing to compare. If no version
  // is in force, those that did record one all count as different.
  const conOtra = [...cierresCerrados(sesion)]
    .map(([per, { prog_version }]) => ({ per, id: texto(prog_version) }))
    .filter(({ id }) => id && id !== vigente?.id);
  const desde = vigente?.desde ? `, desde el período ${vigente.desde}` : "";
  const rige = vigente ? `la versión ${codigo(vigente)}${desde}` : "el programa sin versión aprobada";
  const registradas = porId(versiones);
  // One notice per version, not per period: periods 3, 1 and 2 closed with the same version come
  // out together as 1, 2, 3. A version that is no longer registered has no code, so its id is
  // shown as the value. It only informs, because a closed period keeps what it recorded.
  return [...agruparPor(conOtra, ({ id }) => id)].map(([id, cierres]) => {
    const cod = codigo(registradas.get(id));
    const periodos = cierres.map(({ per }) => per).sort((a, b) => a - b);
    const frase = segun(
      periodos.length,
      `Período ${periodos[0]} (cerrado): se controló con la versión ${cod || "(ya no registrada)"} del programa; hoy rige ${rige}. Lo programado de ese período no cambia: es el que se registró al cerrarlo`,
      `Períodos ${periodos.join(", ")} (cerrados): se controló con la versión ${cod || "(ya no registrada)"} del programa; hoy rige ${rige}. Lo programado de esos períodos no cambia: es el que se registró al cerrarlos`,
    );
    return informar(frase, cod || id, codigo(vigente) || "—", PANTALLA);
  });
}

/**
 * An approval and its date. The ampliacion flag decides which version type and which rule
 * programaSinActualizar cites. Dates are compared as text, so they must keep a form that sorts in
 * time order.
 */
interface Evento {
  cod: string;
  fecha: string;
  ampliacion: boolean;
}

const ACTUALIZAN = ["Adicional", "Reducción"];
/**
 * With a frozen program the amounts do not follow the contract by themselves, so these further
 * types also call for a new version.
 */
const ACTUALIZAN_CONGELADO = [...ACTUALIZAN, "Mayor metrado", "Deductivo vinculado"];

/** Lo aprobado que obliga a actualizar el programa. */
function eventosAprobados({ sesion, hoy, congelado }: Marco): Evento[] {
  const { db } = sesion;
  const documentos = db.listado("modif_docs");
  const tipos = congelado ? ACTUALIZAN_CONGELADO : ACTUALIZAN;
  const deDocumentos = documentos
    .filter(({ tipo, estado }) => tipos.includes(texto(tipo)) && estado !== "Anulado")
    .map(({ cod, res_fecha }) => ({ cod: texto(cod), fecha: dia(res_fecha), ampliacion: false }));
  // Una aprobación ficta no tiene resolución: opera al vencer el plazo de la entidad.
  const vencimientos = porId(estadoAmpliaciones(sesion, hoy));
  const deAmpliaciones = db
    .listado("ampliaciones")
    .filter(({ estado }) => APROBADAS.includes(texto(estado)))
    .map(({ id, cod, estado, res_fecha }) => {
      // The non-null assertion needs estadoAmpliaciones to return a row for each extension
      // approved this way. A resolution date, if there is one, wins over the deadline.
      const ficta = estado === "Aprobada (ficta)" ? vencimientos.get(id)!.limEnt : "";
      return { cod: texto(cod), fecha: dia(res_fecha) || ficta, ampliacion: true };
    });
  const sueltas = congelado ? modificacionesSueltas(db.listado("modificaciones"), documentos) : [];
  // Whatever has no date is dropped here: without it there is no way to tell whether it came after
  // the approved version, nor to count a deadline.
  return [...deDocumentos, ...sueltas, ...deAmpliaciones].filter(({ fecha }) => fecha);
}

/** Las aprobadas sin su fila en Documentos de modificación: una por documento, con su última fecha. */
function modificacionesSueltas(
  modificaciones: readonly Readonly<Fila<"modificaciones">>[],
  documentos: readonly Readonly<Fila<"modif_docs">>[],
): Evento[] {
  // Includes documents of any type and state, so a cancelled document also keeps its modifications
  // from appearing as loose ones.
  const registrados = new Set(documentos.map(({ cod }) => clave(cod)));
  const ultimos = new Map<string, Evento>();
  for (const { estado, doc, num, fecha } of modificaciones) {
    const cod = texto(doc) || texto(num);
    const [id, aprobada] = [clave(cod), dia(fecha)];
    if (estado !== "Aprobado" || !aprobada || registrados.has(id)) continue;
    // Keeps the latest date per document, whatever the order of the rows; the empty string sorts
    // before any date, so the first row always enters.
    if (aprobada > (ultimos.get(id)?.fecha ?? ""))
      ultimos.set(id, { cod, fecha: aprobada, ampliacion: false });
  }
  return [...ultimos.values()];
}

/**
 * Lists the approvals later than the version in force; one of the same day is taken as already
 * included. With no versions at all it stays silent, and sinVersiones speaks in its place.
 */
function programaSinActualizar(m: Marco): ItemControl[] {
  const { proyecto, r, hoy, habiles, publica, versiones, vigente } = m;
  if (!publica || versiones.length === 0) return [];
  const regla = reglaActualizacion(proyecto, totalOriginal(proyecto, r));
  const aprobado = dia(vigente?.f_aprobacion);
  return eventosAprobados(m)
    .filter(({ fecha }) => fecha > aprobado)
    .map(({ cod, fecha, ampliacion }) => {
      const limite = venceCalendario(fecha, regla.contratista, habiles);
      const [tipo, norma, participio] = ampliacion
        ? ["«Actualizado por ampliación»", regla.cita.ampliacion, "aprobada"]
        : ["«Actualizado por modificación»", regla.cita.modificacion, "aprobado"];
      const hasta = `(hasta el ${fechaPe(limite)})`;
      const [es30225, el] = [claveRegimen(proyecto) === "Ley 30225", fechaPe(fecha)];
      // In the Ley 30225 wording the 7 days are fixed text, while the date in hasta comes from
      // regla.contratista: if one changes, the other has to change with it.
      const plazos = !es30225
        ? `(aprobado el ${el}): el contratista lo presenta en ${regla.contratista} días ${hasta}, el supervisor opina en ${regla.supervisor} días`
        : ampliacion
          ? `(${participio} el ${el}): el contratista presenta la programación CPM y el calendario actualizados en 7 días desde la notificación de la aprobación ${hasta}, el supervisor los eleva en 7 días y la entidad se pronuncia en 7 días`
          : `(${participio} el ${el}): el contratista lo actualiza en 7 días ${hasta} y el supervisor lo revisa en 7 días`;
      // On the deadline day it still only informs; it becomes a warning from the next day.
      return (hoy > limite ? revisar : informar)(
        `El programa no se actualizó después de ${cod} ${plazos} (${norma}). Guarde la versión ${tipo} y apruébela`,
        cod,
        "Versión aprobada",
        PANTALLA,
      );
    });
}

const sinVersiones = ({ publica, programada, versiones }: Marco): ItemControl[] =>
  publica && programada && versiones.length === 0
    ? [
        informar(
          "El programa no tiene versiones registradas: guarde la versión contractual (o «Migrada») para conservar con qué programa se controló cada período",
          0,
          "≥ 1",
          PANTALLA,
        ),
      ]
    : [];

/**
 * Needs a readable snapshot of the version in force, since without one there is nothing to compare
 * the table with.
 */
const tablaDistinta = ({ sesion, vigente }: Marco): ItemControl[] =>
  vigente && leerSnapshot(vigente) && !versionEnUso(sesion)
    ? [
        revisar(
          `La tabla Programa no es la versión vigente aprobada (${codigo(vigente)}): guarde los cambios como una versión nueva y apruébela, o restaure la vigente`,
          codigo(vigente),
          "Igual",
          PANTALLA,
        ),
      ]
    : [];

// ——— El reinicio tras una suspensión ———

/** Las suspensiones sin el programa con que se reinicia la obra, que puede aprobarse antes del reinicio. */
function suspensionesSinPrograma(sesion: Lectura, hoy: string): readonly EstadoSuspension[] {
  // A version counts from its approval date or, failing that, from f_supuesto.
  const reinicios = sesion.db
    .listado("programa_version")
    .filter(version => version.tipo === "Reinicio tras suspensión" && seAprobo(version))
    .map(({ f_aprobacion, f_supuesto }) => dia(f_aprobacion) || dia(f_supuesto));
  // A suspension in progress is kept whatever versions exist; a restarted one, only if no restart
  // version is dated on or after its start. One such version therefore covers every suspension
  // that began before it. The filter uses the enCurso that comes with the state; the copies
  // returned carry one recalculated at hoy, which is what reinicioSinPrograma and avanceBajo80
  // read.
  return estadoSuspensiones(sesion, hoy)
    .filter(
      ({ f_ini, f_reinicio, enCurso }) =>
        f_ini && (enCurso || (f_reinicio && !reinicios.some(fecha => fecha >= f_ini))),
    )
    .map(suspension => ({ ...suspension, enCurso: sinReiniciar(suspension.f_reinicio, hoy) }));
}

const reinicioSinPrograma = ({ publica, proyecto, porReiniciar }: Marco): ItemControl[] =>
  publica
    ? porReiniciar
        .filter(({ enCurso }) => !enCurso)
        .map(({ cod, f_ini, hasta }) =>
          revisar(
            `Reiniciado el plazo tras la suspensión ${cod} (${fechaPe(f_ini)} al ${fechaPe(hasta)}), la entidad comunica el programa de ejecución actualizado y los calendarios (${cita(proyecto, "RLGCP 202.2", "RLCE 178.8")}): regístrelo como versión «Reinicio tras suspensión» y apruébela`,
            cod,
            "Versión aprobada",
            PANTALLA,
          ),
        )
    : [];

// ——— El 80 % ———

/** Un programa acelerado que ya se ordenó. */
const porAprobar = (version: VersionPrograma): boolean => esAcelerado(version) && !seAprobo(version);

const bajo80 = (ia: number): string => f2(porcentaje80(ia));

/**
 * Chooses a single answer to a low indicator. A suspension begun by the end of the cut-off period
 * goes first, because then the restart program is what is needed, not an accelerated one.
 * Otherwise it asks for the order, unless an accelerated version is already approved or pending:
 * aceleradosPorAprobar and aceleradoBajo80 follow those.
 */
function avanceBajo80(m: Marco): ItemControl[] {
  const { publica, proyecto, r, corte, alCorte, versiones, acelerado, porReiniciar } = m;
  if (!publica || corte === null || !alCorte || !estaBajo80(alCorte.ia)) return [];
  const x = bajo80(alCorte.ia!);
  const medido = `Valorizado acumulado ${x} % del programado al período ${corte} (${rotuloBase80(alCorte.base)})`;
  const fin = dia(r.calendario[corte - 1]?.fin);
  const suspension = porReiniciar.find(({ f_ini }) => fin && f_ini <= fin);
  if (suspension) {
    const { cod, f_ini, enCurso } = suspension;
    return [
      revisar(
        `${medido} con la suspensión del plazo ${cod} (desde el ${fechaPe(f_ini)}${enCurso ? ", en curso" : ""}): durante la suspensión no se ejecutan trabajos (${cita(proyecto, "RLGCP 107.4", "RLCE 142.7")}); el 80 % se mide con el programa del reinicio (versión «Reinicio tras suspensión», ${cita(proyecto, "RLGCP 202.2", "RLCE 178.8")}), no con uno que no la refleja. Los días suspendidos no justifican un programa acelerado`,
        `${x} %`,
        "Programa del reinicio",
        PANTALLA,
      ),
    ];
  }
  if (acelerado || versiones.some(porAprobar)) return [];
  return [
    revisar(
      `${medido}: el supervisor ordena por el cuaderno ${ordenAcelerado(proyecto)}. Registre la orden como versión «Acelerado» con la fecha del asiento`,
      `${x} %`,
      "≥ 80 %",
      PANTALLA,
    ),
  ];
}

/**
 * Speaks whether or not the indicator is below 80 %, as long as base80 is empty. It recalculates
 * the indicator on the valuation base to show both side by side: 0.8512 appears as 85.12 %. If
 * that second figure does not exist, its parenthesis is omitted.
 */
function baseSinElegir(m: Marco): ItemControl[] {
  const { publica, proyecto, sesion, r, corte, alCorte, hayCierres } = m;
  const ia = alCorte?.ia ?? null;
  if (!publica || ia === null || texto(proyecto.base80)) return [];
  const enValorizacion = indicadores80(sesion, r, BASE80_VALORIZACION).find(({ per }) => per === corte)?.ia;
  const [p, pv] = [ia, enValorizacion].map(v => (typeof v === "number" ? `${f2(v * 100)} %` : ""));
  return [
    revisar(
      `El control del 80 % se mide con el costo directo (criterio anterior: ${p} al período ${corte}); el ${cita(proyecto, "RLGCP 207.1", "RLCE 203.1")} compara la valorización acumulada ejecutada con la programada${pv ? ` (con la valorización sin IGV: ${pv})` : ""}. Elija la base en Proyecto («Base del control del 80 % de lo programado»): «${BASE80_VALORIZACION}» aplica la norma; «Costo directo» confirma el criterio actual${hayCierres ? registroDocumentado(BASE80_VALORIZACION) : ""}`,
      p ?? "",
      "Base elegida",
      "Proyecto",
    ),
  ];
}

// ——— El programa acelerado ———

const DIAS_PRESENTACION = 7;
const DIAS_ENTIDAD = 7;

/**
 * Follows the procedure of one accelerated version through chained deadlines: order, presentation,
 * supervisor, entity. The first failed step decides the message, so a late presentation is
 * reported before any silence of the entity; if nothing has expired, it only informs of the dates.
 * Without the date of the order no deadline can be counted.
 */
function aceleradoPorAprobar(version: VersionPrograma, { proyecto, habiles, hoy }: Marco): ItemControl {
  const nombre = `Programa acelerado ${codigo(version)}`;
  const orden = dia(version.f_supuesto);
  if (!orden)
    return revisar(
      `${nombre}: registre la fecha de la orden del supervisor (asiento)`,
      "",
      "Fecha",
      PANTALLA,
    );
  const es30225 = claveRegimen(proyecto) === "Ley 30225";
  const [presentado, opinion] = [dia(version.f_presenta), dia(version.f_opinion)];
  const limPresenta = venceCalendario(orden, DIAS_PRESENTACION, habiles);
  const limSup = presentado ? venceCalendario(presentado, es30225 ? 3 : 5, habiles) : "";
  // The entity's term runs from the opinion if it came in time and, if late or missing, from the
  // supervisor's deadline. Leaving non-working days aside, a program presented on day 10 with 5
  // days for the supervisor has its limit on day 15: an opinion on day 12 starts the count there,
  // one on day 18 leaves it at 15. Without a presentation, both limits stay empty.
  const desde = opinion && opinion <= limSup ? opinion : limSup;
  // The same 7 days are calendar days under Ley 30225 and working days otherwise.
  const contar = es30225 ? venceCalendario : (fecha: string, n: number) => habiles.sumar(fecha, n);
  const limEnt = desde ? contar(desde, DIAS_ENTIDAD, habiles) : "";
  const [elPresenta, elSup, elEnt] = [limPresenta, limSup, limEnt].map(fechaPe);

  if (!presentado && hoy > limPresenta)
    return revisar(
      `${nombre}: venció el plazo de presentación (${elPresenta}, 7 días desde la orden). Puede ser causal de intervención económica o de resolución del contrato (${cita(proyecto, "RLGCP 207.3", "RLCE 203.4")})`,
      elPresenta!,
      "Presentado",
      PANTALLA,
    );
  // No check for an empty presentado is needed: the empty string sorts before any date and never
  // exceeds the limit.
  if (presentado > limPresenta)
    return revisar(
      `${nombre}: presentado fuera de los 7 días (vencía el ${elPresenta}; ${cita(proyecto, "RLGCP 207.2 y 207.3", "RLCE 203.1 y 203.4")})`,
      fechaPe(presentado),
      elPresenta!,
      PANTALLA,
    );
  if (limEnt && hoy > limEnt)
    return revisar(
      es30225
        ? `${nombre}: la entidad no se pronunció hasta el ${elEnt}: se tiene por aprobado el calendario elevado por el supervisor (RLCE 203.2). Apruebe la versión (ficta)`
        : `${nombre}: la entidad no lo observó hasta el ${elEnt}: se considera aprobado (RLGCP 207.2). Apruebe la versión (ficta)`,
      elEnt!,
      "Aprobada",
      PANTALLA,
    );
  const tramite = es30225
    ? `; supervisor hasta el ${elSup} (3 días); pronunciamiento de la entidad hasta el ${elEnt} (7 días)`
    : `; supervisor hasta el ${elSup}; observación de la entidad hasta el ${elEnt} (7 días hábiles)`;
  const norma = es30225 ? "RLCE 203.1 y 203.2" : "RLGCP 207.2";
  return informar(
    `${nombre}: presentación hasta el ${elPresenta}${presentado ? tramite : ""} (${norma})`,
    version.estado,
    "—",
    PANTALLA,
  );
}

const aceleradosPorAprobar = (m: Marco): ItemControl[] =>
  m.versiones.filter(porAprobar).map(version => aceleradoPorAprobar(version, m));

/**
 * Uses iaAcel, the indicator against the accelerated program, and only once that version is
 * approved; until then aceleradosPorAprobar deals with it.
 */
const aceleradoBajo80 = ({ publica, proyecto, acelerado, corte, alCorte }: Marco): ItemControl[] =>
  publica && acelerado && estaBajo80(alCorte?.iaAcel)
    ? [
        revisar(
          `Valorizado acumulado ${bajo80(alCorte!.iaAcel!)} % del programado del programa acelerado ${codigo(acelerado)} al período ${corte}: el supervisor lo anota e informa a la entidad; es causal de resolución del contrato o de intervención económica sin apercibimiento (${cita(proyecto, "RLGCP 207.5", "RLCE 203.5")})`,
          `${bajo80(alCorte!.iaAcel!)} %`,
          "≥ 80 %",
          PANTALLA,
        ),
      ]
    : [];

// ——— Todas, en el orden en que se leen ———

const CONTROLES: readonly ((m: Marco) => ItemControl[])[] = [
  programadoTotal,
  criterioSinElegir,
  programaSinFijar,
  cerradosConOtra,
  programaSinActualizar,
  sinVersiones,
  tablaDistinta,
  reinicioSinPrograma,
  avanceBajo80,
  baseSinElegir,
  aceleradosPorAprobar,
  aceleradoBajo80,
];

/**
 * Gathers the shared data and runs the controls in the order of CONTROLES, which is also the order
 * of the list returned. The check for a terminated or settled contract comes first, so none of the
 * rest is calculated for them.
 */
export function controlesPrograma(sesion: Lectura, r: ResultadoMotor, hoy: string): ItemControl[] {
  // Un contrato resuelto o liquidado ya no se programa.
  if (resolucionDe(sesion).resuelta || liquidada(sesion)) return [];
  const { db } = sesion;
  // Without a project row an empty object stands in, and the controls see its fields as not filled
  // in.
  const proyecto: Proyecto = proyectoDe(sesion) ?? {};
  const corte = numero(r.cierre.periodo);
  // The spread of versionesVigentes supplies vigente and acelerado. The indicator at the cut-off
  // uses the base chosen in the project, unlike the comparison in baseSinElegir, which fixes its
  // own.
  const marco: Marco = {
    sesion,
    r,
    hoy,
    proyecto,
    habiles: new Habiles(proyecto.dias_no_habiles),
    publica: esPublico(proyecto),
    congelado: programaCongelado(proyecto),
    programada: db.contar("programa") > 0 && db.contar("contrato") > 0,
    hayCierres: cierresCerrados(sesion).size > 0,
    versiones: db.listado("programa_version"),
    ...versionesVigentes(sesion),
    corte,
    alCorte: indicadores80(sesion, r, base80De(proyecto)).find(({ per }) => per === corte),
    porReiniciar: suspensionesSinPrograma(sesion, hoy),
  };
  return CONTROLES.flatMap(controlar => controlar(marco));
}
