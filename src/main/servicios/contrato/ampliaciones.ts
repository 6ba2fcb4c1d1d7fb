// Lo que la pantalla y la Revisión muestran de las ampliaciones, las suspensiones y sus gastos generales.
import type { ResultadoMotor } from "@marevia/engine/tipos";
import { NP_MAX } from "@marevia/shared/base/periodos";
import { periodoDeFecha } from "@marevia/shared/cierres/calendario";
import { fechaPe } from "@marevia/shared/norma/plazos-habiles";
import { cita } from "@marevia/shared/norma/regimen";
import { clave, type Lectura, leerProyecto, numero, porId, texto } from "../filas";
import { type ItemControl, informar, plural, revisar } from "../item-control";
import { estadoAmpliaciones, estadoSuspensiones, plazoCalculado } from "./ampliaciones-plazos";
import { claveDePlazos } from "./ampliaciones-tramite";
import { esVigente, garantiasVigentes } from "./garantias-vigentes";
import { calculoMgg } from "./mgg";
import { conAviso, dia, enDias, observados } from "./observar";

const PANTALLA = "Ampliaciones de plazo";

// ——— Comprobaciones ———

interface Marco {
  sesion: Lectura;
  r: ResultadoMotor;
  hoy: string;
  /**
   * Read once in controlesAmpliaciones and shared, so the checks that need project data work on
   * the same reading.
   */
  obra: ReturnType<typeof leerProyecto>;
  /** Término vigente según el motor; vacío si no se puede calcular. */
  fin: string;
}

/**
 * Yields at most one finding about the period in days, plus an independent one about suspensions.
 * Without the original, calculado is null and p.difiere is false, and the third case requires
 * p.difiere to be false as well.
 */
function plazoSinAplicar({ sesion, hoy, obra }: Marco): ItemControl[] {
  const { original, proyecto, calculado, ...p } = plazoCalculado(sesion, hoy);
  const filas: ItemControl[] = [];
  if (p.registradas > 0 && original === null)
    filas.push(
      revisar(
        "Registre el plazo original en Proyecto: el plazo vigente se calcula con él y las ampliaciones",
        "Sin plazo original",
        "Registrado",
        "Proyecto",
      ),
    );
  if (p.difiere)
    filas.push(
      revisar(
        `El plazo vigente de Proyecto (${proyecto ?? "—"} días) no es el calculado: original ${original} + ampliaciones aprobadas ${p.ampliaciones} − reducciones ${p.reducciones} = ${calculado} días. Use «Aplicar al plazo vigente» en Ampliaciones de plazo`,
        proyecto,
        calculado,
        PANTALLA,
      ),
    );
  // Una reducción aplicada ya explica la diferencia.
  const subido = original !== null && proyecto !== null && proyecto !== original && proyecto !== calculado;
  // Covers a period raised by hand: 100 days against an original of 92 reports 8. A shorter one
  // with nothing to support it already falls under p.difiere.
  if (p.registradas === 0 && subido && !p.difiere)
    filas.push(
      revisar(
        `El plazo vigente (${proyecto} días) es distinto del original (${original}) y no hay ampliaciones registradas: registre cada ampliación con su resolución (o use «Registrar la diferencia como ampliación sin detalle»)`,
        proyecto - original,
        "0",
        PANTALLA,
      ),
    );
  // Suspensions move the term and not the days of the period, so this can appear alone or next to
  // one of the findings above.
  if (p.difiereSusp)
    filas.push(
      revisar(
        `Los días de suspensión del plazo aplicados al término (${p.suspAplicada}) no son los de las suspensiones registradas con su reinicio (${p.suspension}): use «Aplicar al plazo vigente» en Ampliaciones de plazo. La suspensión corre el término sin cambiar el plazo vigente en días ni la penalidad diaria (${cita(obra.proyecto, "RLGCP 107 y 202", "RLCE 178", "según el contrato")})`,
        p.suspAplicada,
        p.suspension,
        PANTALLA,
      ),
    );
  return filas;
}

function garantiaPorVencer({ sesion, obra, fin }: Marco): ItemControl[] {
  // Retentions and guarantees without an expiry date are left out before sorting; ISO dates sort
  // in time order, so the last one is the latest.
  const vencen = garantiasVigentes(sesion)
    .filter(g => esVigente(g) && g.tipo === "Fiel cumplimiento" && g.forma !== "Retención" && dia(g.vence))
    .map(({ vence }) => dia(vence))
    .sort();
  const ultima = vencen.at(-1);
  // The latest expiry decides, so an older guarantee raises nothing once another reaches the term.
  // Expiring on the very day of the term is accepted, and without a term there is nothing to
  // compare.
  if (!fin || !ultima || ultima >= fin) return [];
  const norma = cita(
    obra.proyecto,
    "RLGCP 117.2 y 182",
    "RLCE 149.1: se mantiene vigente hasta el consentimiento de la liquidación final",
    "según el contrato",
  );
  return [
    revisar(
      `La garantía de fiel cumplimiento vence (${fechaPe(ultima)}) antes del término vigente de la obra (${fechaPe(fin)}): amplíe su vigencia (${norma})`,
      fechaPe(ultima),
      `> ${fechaPe(fin)}`,
      "Garantías",
    ),
  ];
}

function avancesPosteriores({ sesion, obra, fin }: Marco): ItemControl[] {
  // Once the work is marked as delayed, entries after the term are expected and obraAtrasada takes
  // over the reporting.
  if (!fin || obra.txt("obra_atrasada") === "Sí") return [];
  // Entries count whatever their state, and one dated on the term itself is not later. With an
  // 80-day period ending on 19 May, the test data gives 2.
  const n = sesion.db.listado("avances").filter(({ fecha }) => fecha !== null && fecha > fin).length;
  if (n === 0) return [];
  return [
    revisar(
      `Hay ${n} avance${plural(n)} posterior${n > 1 ? "es" : ""} al término vigente (${fechaPe(fin)}): si la obra está atrasada, active en Proyecto «Obra atrasada» para valorizarlos sin cambiar el plazo; el plazo solo cambia con una ampliación aprobada`,
      n,
      0,
      "Proyecto",
    ),
  ];
}

function avancesTrasCulminar({ sesion, obra }: Marco): ItemControl[] {
  const culminacion = dia(obra.proyecto.fecha_culminacion);
  if (!culminacion) return [];
  // Unlike avancesPosteriores, this counts approved entries alone and applies whether or not the
  // work is marked as delayed.
  const n = sesion.db
    .listado("avances")
    .filter(({ estado, fecha }) => estado === "Aprobado" && dia(fecha) > culminacion).length;
  if (n === 0) return [];
  return [
    revisar(
      `Hay ${n} avance${plural(n)} aprobado${plural(n)} después de la culminación registrada (${fechaPe(culminacion)}): corrija en Proyecto la «Fecha de culminación de la obra» o la fecha de esos avances. Mientras tanto no se calcula el incentivo por culminación anticipada`,
      n,
      0,
      "Proyecto",
    ),
  ];
}

/**
 * Gives up to two findings: a note on the delay, and a warning when the completion date falls
 * beyond the periods the program can value. Neither appears unless the project is marked as
 * delayed.
 */
function obraAtrasada({ r: { config }, obra, fin }: Marco): ItemControl[] {
  const dias = numero(config.diasAtraso);
  if (obra.txt("obra_atrasada") !== "Sí") return [];
  const filas: ItemControl[] = [];
  // Uses informar and not revisar: the engine's days of delay are shown beside those recorded for
  // the penalty, without asking for a correction.
  if (dias !== null && dias > 0) {
    const registrados = obra.monto("dias_atraso");
    const culminada = dia(config.culminacion) ? " o a la culminación" : "";
    filas.push(
      informar(
        `Obra atrasada: ${enDias(dias)} después del término vigente (${fechaPe(fin)}) al corte${culminada}. Días de atraso registrados para la penalidad: ${registrados}. El atraso se justifica con una ampliación aprobada o, sin pago de gastos generales ni costos directos, acreditando de modo objetivamente sustentado que no es imputable al contratista (${cita(obra.proyecto, "RLGCP 120.4", "RLCE 162.5", "según el contrato")})`,
        dias,
        registrados,
        "Proyecto",
      ),
    );
  }
  const { inicio, fecha_culminacion } = obra.proyecto;
  // If no period can be derived from the dates it becomes 0, which cannot exceed NP_MAX, so no
  // warning is given.
  const per = periodoDeFecha(inicio, fecha_culminacion) ?? 0;
  // Needs a numeric config.nv, a term and a completion date; a completion in period NP_MAX itself
  // still fits.
  if (typeof config.nv === "number" && fin && dia(fecha_culminacion) && per > NP_MAX)
    filas.push(
      revisar(
        `La culminación está fuera de los ${NP_MAX} períodos de valorización del programa: los meses posteriores no se pueden valorizar aquí`,
        per,
        `≤ ${NP_MAX}`,
        "Proyecto",
      ),
    );
  return filas;
}

export function controlesAmpliaciones(sesion: Lectura, r: ResultadoMotor, hoy: string): ItemControl[] {
  // The engine result must come from this same session, because its term is compared here with
  // rows read directly from the tables.
  const marco: Marco = { sesion, r, hoy, obra: leerProyecto(sesion), fin: dia(r.config.fin) };
  return [
    ...plazoSinAplicar(marco),
    ...observados("Suspensión", PANTALLA, estadoSuspensiones(sesion, hoy), ({ dias }) => dias),
    ...observados("Ampliación", PANTALLA, estadoAmpliaciones(sesion, hoy), ({ estado }) => estado),
    ...observados(
      "Mayores gastos generales",
      PANTALLA,
      calculoMgg(sesion, hoy, r),
      ({ monto }) => monto,
      conAviso,
    ),
    ...garantiaPorVencer(marco),
    ...avancesPosteriores(marco),
    ...avancesTrasCulminar(marco),
    ...obraAtrasada(marco),
  ];
}

// ——— Vista ———

export function vistaAmpliaciones(sesion: Lectura, r: ResultadoMotor, hoy: string) {
  const { db } = sesion;
  const { proyecto, txt } = leerProyecto(sesion);
  // Computed states are indexed by id so that they can be joined to the raw rows below.
  const ampliaciones = porId(estadoAmpliaciones(sesion, hoy));
  const suspensiones = porId(estadoSuspensiones(sesion, hoy));
  const calculados = calculoMgg(sesion, hoy, r);
  const documentos = porId(calculados);
  const comprobantes = porId(calculados.flatMap(m => m.comprobantes));
  // Codes go through clave on both sides, so a receipt finds its document by the normalised code
  // and not by the exact spelling.
  const codigos = new Set(calculados.map(({ cod }) => clave(cod)));
  const { fin, diasAtraso, culminacion } = r.config;
  return {
    filas: db.listado("ampliaciones").map(fila => {
      // The assertion holds because estadoAmpliaciones returns one entry for each row of this same
      // table. Filtering its result would break the destructuring here.
      const { limSol, limSup, limEnt, ficta, cuenta, est } = ampliaciones.get(fila.id)!;
      // The calculation marks a missing date with an empty string, while the view hands over null.
      const limites = { lim_sol: limSol || null, lim_sup: limSup || null, lim_ent: limEnt || null };
      return { ...fila, ...limites, ficta, cuenta, est };
    }),
    mgg: db.listado("mgg").map(fila => {
      // Relies on calculoMgg giving an entry for each row of mgg; a row without one would throw
      // here.
      const { factor, ggvd, referencia, acreditado, monto, est } = documentos.get(fila.id)!;
      return { ...fila, factor, ggvd, referencia, acreditado, monto, est };
    }),
    comprobantes: db.listado("mgg_comprobantes").map(fila => {
      // A receipt with no document written is not loose, just unassigned, and gets an empty state.
      // One that names X when just MGG-01 exists is loose.
      const suelto = texto(fila.mgg) !== "" && !codigos.has(clave(fila.mgg));
      // The defaults act when the receipt has no calculated entry; if it has one, its own state is
      // kept, and a null reconocido stays null.
      const {
        reconocido = null,
        est = suelto ? `Revisar: no hay ningún documento ${fila.mgg} registrado` : "",
      } = comprobantes.get(fila.id) ?? {};
      return { ...fila, reconocido, est };
    }),
    suspensiones: db.listado("suspensiones").map(fila => {
      // An empty hasta, as in a suspension still running, reaches the screen as null.
      const { dias, hasta, est } = suspensiones.get(fila.id)!;
      return { ...fila, dias, hasta: hasta || null, est };
    }),
    plazo: plazoCalculado(sesion, hoy),
    regimen: claveDePlazos(proyecto),
    termino: texto(fin) || null,
    atraso: {
      activa: txt("obra_atrasada") === "Sí",
      dias: numero(diasAtraso),
      culminacion: culminacion ?? null,
    },
  };
}
