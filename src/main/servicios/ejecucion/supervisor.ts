// La revisión del supervisor: lo que verificó de cada partida valorizada y el monto que observa.
import type { ResultadoMotor } from "@marevia/engine/tipos";
import { ErrorUsuario } from "@marevia/shared/base/errores";
import { r2 } from "@marevia/shared/base/round";
import type { Fila } from "@marevia/shared/catalogo";
import { estadoDeValorizacion } from "@marevia/shared/norma/estado-tramite";
import { fechaPe } from "@marevia/shared/norma/plazos-habiles";
import { cita, esPublico } from "@marevia/shared/norma/regimen";
import { f2 } from "@marevia/shared/texto/formato-num";
import type { ObraSesion } from "../../db/sesion";
import { indicadores80 } from "../contrato/indicadores-80";
import { clave, deCodigo, type Lectura, leerProyecto, numero, type Registro, texto } from "../filas";
import { type ItemControl, informar, revisar, segun } from "../item-control";
import {
  hecho,
  operacionDesconocida,
  type Pedido,
  porConfirmar,
  type RespuestaConfirmable,
} from "../operaciones";
import { tramiteDelPeriodo } from "./expediente-documentos";
import { esDelPeriodo, resultadoDelPeriodo } from "./resultado-periodo";
import {
  CHECKLIST_SUPERVISOR,
  guardarInformeSupervisor,
  informeDelPeriodo,
  type Marcas,
  marcasDelInforme,
  periodoDelInforme,
} from "./supervisor-informe";
import { estadoValorizaciones } from "./valorizacion-tramite";

export const SIN_PERIODO = "Elija en el Panel el período de la valorización.";

/**
 * One row of the review table. A null `verif` means no verified quantity can be told yet. `dif`
 * and `montoVerif` are also null when the line has no unit price, so null means "not known" and
 * zero means "nothing observed".
 */
interface LineaSupervisor {
  cod: string;
  desc: string;
  und: string;
  pu: number | null;
  /** Lo que valorizó el residente. */
  cant: number;
  monto: number;
  verif: number | null;
  montoVerif: number | null;
  /** Lo observado; negativo cuando verificó de más. */
  dif: number | null;
  estado: "Por revisar" | "Conforme" | "Observada" | "Ajustada";
  obs: string;
  /** Su fila guardada. */
  id: string | null;
}

export interface VistaSupervisor {
  /** Null mientras no haya período de corte: lo demás está vacío. */
  per: number | null;
  mes: string;
  lineas: LineaSupervisor[];
  /** Costo directo del período, y lo conforme y lo observado de él. */
  cd: number;
  cdConforme: number;
  cdObservado: number;
  porRevisar: number;
  /** Lo observado con gastos generales, utilidad, reajuste e IGV, en proporción. */
  observadoNeto: number | null;
  neto: number | null;
  informe: Readonly<Fila<"sup_informe">> | null;
  duplicados: number;
  checklist: Marcas;
  plazo: { presentada: string | null; limite: string | null; emitido: string | null; estado: string };
  avance: { prog: number | null; ejec: number | null; ia: number | null; iaAcel: number | null };
  penalidad: number | null;
}

// ——— La vista ———

/** `r` es el resultado del período que se revisa. */
export function vistaSupervisor(sesion: Lectura, r: ResultadoMotor, hoy: string): VistaSupervisor {
  const per = numero(r.config.corte);
  const { informe, duplicados } = informeDelPeriodo(sesion, per ?? 0);
  // Quien ya la anotó en el trámite no la escribe otra vez.
  const emitido = informe?.f_informe || (per !== null && tramiteDelPeriodo(sesion, per)?.f_informe) || null;
  // Periods count from 1 and the array from 0, so period 3 reads index 2. A period outside the
  // calendar gives undefined, and the month, net and penalty then fall back to empty or null.
  const periodo = per === null ? undefined : r.calendario[per - 1];
  const lineas = per === null ? [] : lineasDe(sesion, r, per);
  // Adds first and rounds once at the end, so the rounding of single lines does not pile up in the
  // totals.
  const sumar = (de: readonly LineaSupervisor[], valor: (linea: LineaSupervisor) => number) =>
    r2(de.reduce((s, linea) => s + valor(linea), 0));
  // Una cantidad anotada sin elegir la revisión todavía no observa ni conforma nada.
  const revisadas = lineas.filter(({ estado }) => estado !== "Por revisar");
  // Lines where the supervisor verified more than the resident count as zero and do not offset the
  // others: differences of 100 and -30 give 100 observed, not 70. The conforming total follows the
  // same rule, so a line of 500 with -30 stays at 500.
  const cdObservado = sumar(revisadas, ({ dif }) => Math.max(0, dif ?? 0));
  // Both feed the proportion for `observadoNeto`. With 1,000 observed, a `cde` of 10,000 and a net
  // of 12,500, the result is 1,250. A missing net, or a null or zero `cde`, leaves it null, which
  // avoids a division by zero.
  const [neto, cde] = [numero(periodo?.neto), numero(periodo?.cde)];
  const indicador = indicadores80(sesion, r).find(i => i.per === per);
  return {
    per,
    mes: periodo?.mes ?? "",
    lineas,
    cd: sumar(lineas, ({ monto }) => monto),
    cdConforme: sumar(revisadas, ({ monto, dif }) => (dif === null ? 0 : monto - Math.max(0, dif))),
    cdObservado,
    porRevisar: lineas.length - revisadas.length,
    observadoNeto: neto !== null && cde ? r2((cdObservado * neto) / cde) : null,
    neto,
    informe,
    duplicados: duplicados.length,
    checklist: marcasDelInforme(informe?.checklist),
    plazo: plazoDe(sesion, r, per, emitido, hoy),
    avance: {
      prog: indicador?.prog ?? null,
      ejec: indicador?.ejec ?? null,
      ia: indicador?.ia ?? null,
      iaAcel: indicador?.iaAcel ?? null,
    },
    penalidad: numero(periodo?.pen),
  };
}

/**
 * Joins the valued lines with the saved reviews by normalised code. If two reviews share a code,
 * the later one in the list wins.
 */
function lineasDe(sesion: Lectura, { valorizacion }: ResultadoMotor, per: number): LineaSupervisor[] {
  const revisiones = new Map(
    deCodigo(sesion.db.listado("sup_revision"), "per", per).map(fila => [clave(fila.par), fila]),
  );
  return valorizacion.lineas.flatMap(linea => {
    const { cod, desc, und, pu: precio, cant_act, m_act } = linea;
    const revision = revisiones.get(clave(cod));
    // A line without movement in the period still shows if it has a review, so that the saved
    // review can be seen and corrected.
    if (!esDelPeriodo(linea) && !revision) return [];
    const cant = numero(cant_act) ?? 0;
    const [pu, monto] = [numero(precio), numero(m_act) ?? 0];
    // An empty saved state counts as not reviewed, even when the row already holds a quantity or a
    // note.
    const elegido = revision?.estado || "Por revisar";
    // A written quantity comes first. Without one, "Conforme" stands for the resident's quantity,
    // and any other state leaves it null and the difference unknown.
    const verif = numero(revision?.cant_verif) ?? (elegido === "Conforme" ? cant : null);
    // Con otro metrado que el del residente ya no es conforme, aunque lo fuera antes de que alguno lo cambiara.
    const estado = elegido === "Conforme" && verif !== cant ? "Ajustada" : elegido;
    // El monto del mes es una diferencia de totales redondeados: compararlo con cantidad × precio daría un céntimo.
    const dif = verif === null || pu === null ? null : r2((cant - verif) * pu);
    // Worked case: the resident has 10 at 25.50, which is 255.00, and the supervisor verified 8.
    // The difference is 51.00 and the verified amount 204.00. If the saved state was "Conforme",
    // it shows as "Ajustada".
    return {
      ...{ cod, desc, und, pu, cant, monto, verif, dif },
      montoVerif: dif === null ? null : r2(monto - dif),
      estado: estado as LineaSupervisor["estado"],
      obs: texto(revision?.obs),
      id: revision?.id ?? null,
    };
  });
}

function plazoDe(
  sesion: Lectura,
  r: ResultadoMotor,
  per: number | null,
  emitido: string | null,
  hoy: string,
): VistaSupervisor["plazo"] {
  // An empty date becomes null here, so the tests below only have to tell null from a real date.
  const presentada = (per !== null && tramiteDelPeriodo(sesion, per)?.f_presenta) || null;
  const limite = estadoValorizaciones(sesion, r, hoy).find(t => t.per === per)?.limInforme || null;
  // Con la Ley 30225 el plazo corre aunque no se registre la presentación.
  const corre =
    presentada !== null || (limite !== null && leerProyecto(sesion).txt("regimen") === "Ley 30225");
  // The order of the tests decides the text: whether the term runs, then whether the report was
  // issued, then the deadline. A term that does not run hides even an issued report.
  const estado = () => {
    if (!corre) return "La valorización no tiene fecha de presentación";
    if (emitido)
      return `Emitido el ${fechaPe(emitido)}${limite && emitido > limite ? `, después del plazo (${fechaPe(limite)})` : ""}`;
    // The comparison is strict, so the deadline day itself still reads "Vence" and only the next
    // day reads "Vencido". Dates are compared as text, which needs them written year first.
    if (limite) return `${hoy > limite ? "Vencido" : "Vence"} el ${fechaPe(limite)}`;
    return "—";
  };
  return { presentada, limite, emitido, estado: estado() };
}

// ——— Operaciones ———

export function operarSupervisor(
  sesion: ObraSesion,
  r: ResultadoMotor,
  hoy: string,
  datos: Pedido,
): RespuestaConfirmable {
  // `clave` is renamed to `item` because the imported function of that name is used elsewhere in
  // the module.
  const { op, campos, clave: item, valor, confirmado } = datos;
  // The period named in the request wins over the current cut-off, and every case below writes to
  // this same `per`.
  const per = periodoDelInforme(datos.per ?? r.config.corte);
  // Las partidas son las del período nombrado, aunque el usuario ya haya pasado a otro.
  const vista = vistaSupervisor(sesion, resultadoDelPeriodo(sesion, r, per, hoy), hoy);
  // Stops before the switch, so no operation writes without a period.
  if (vista.per === null) throw new ErrorUsuario(SIN_PERIODO);
  switch (texto(op)) {
    case "guardar":
      guardarInformeSupervisor(sesion, per, Object(campos) as Registro);
      return HECHO;
    // Saves with no changed fields. The check in `controlesSupervisor` sends the user here when a
    // period has several report records.
    case "conciliar":
      guardarInformeSupervisor(sesion, per, {});
      return HECHO;
    case "conforme":
      return hecho(marcarConformes(sesion, per, vista));
    case "marcar": {
      // The item must be in the known list before it becomes a key of the stored JSON, so an
      // unknown name is rejected and not saved.
      const comprobacion = CHECKLIST_SUPERVISOR.find(c => c.clave === item);
      if (!comprobacion) throw new ErrorUsuario("Ítem de control desconocido.");
      // The whole checklist is rewritten from the marks in the view with one key replaced. Only a
      // literal true ticks it; any other value clears it.
      const checklist = JSON.stringify({ ...vista.checklist, [comprobacion.clave]: valor === true });
      guardarInformeSupervisor(sesion, per, { checklist });
      return HECHO;
    }
    case "aplicar":
      return aplicarAlTramite(sesion, per, vista, confirmado === true);
    default:
      return operacionDesconocida();
  }
}
/**
 * Declared after its use in `operarSupervisor`, which works because that function runs only once
 * the module has finished loading.
 */
const HECHO: RespuestaConfirmable = { ok: true };

function marcarConformes(sesion: ObraSesion, per: number, { lineas }: VistaSupervisor): string {
  const porRevisar = lineas.filter(({ estado }) => estado === "Por revisar");
  const n = porRevisar.length;
  if (n === 0) return "Todas las partidas del período ya están revisadas.";
  // The resident's quantity is stored together with the state. If 10 is saved here and the
  // resident later changes it to 12, `lineasDe` finds 10 against 12, shows "Ajustada" and observes
  // 2 times the price.
  const filas = porRevisar.map(({ cod, cant }) => ({ per, par: cod, cant_verif: cant, estado: "Conforme" }));
  sesion.guardarFilas("sup_revision", filas, "Supervisor: partidas conformes");
  return `${segun(n, "Una partida marcada", `${n} partidas marcadas`)} como conformes con el metrado del residente.`;
}

/**
 * Checks first, then asks for confirmation, then writes. Each call works on a freshly built view,
 * so the confirmed call stores the figures as they are at that moment, not those shown in the
 * question.
 */
function aplicarAlTramite(sesion: ObraSesion, per: number, vista: VistaSupervisor, confirmado: boolean) {
  const { porRevisar, observadoNeto, cdObservado } = vista;
  if (porRevisar > 0)
    throw new ErrorUsuario(
      `Faltan revisar ${segun(porRevisar, "una partida", `${porRevisar} partidas`)} del período.`,
    );
  // May come from the report or, failing that, from the date already in the procedure.
  const f_informe = vista.plazo.emitido;
  if (!f_informe) throw new ErrorUsuario("Registre la fecha del informe del supervisor.");
  // Registrar cero daría por pagable lo que el supervisor observó.
  if (observadoNeto === null && cdObservado >= 0.005)
    throw new ErrorUsuario(
      "No se puede calcular el monto observado: la valorización del período todavía no tiene su neto a pagar. Revise los índices y vuelva a aplicar.",
    );
  // A null gets this far only when the observed direct cost is under half a cent, so zero is then
  // the right amount.
  const observado = observadoNeto ?? 0;
  if (!confirmado)
    return porConfirmar(
      `Se registra en el trámite de la valorización ${per}: fecha del informe ${fechaPe(f_informe)} y monto observado ${f2(observado)} (costo directo observado ${f2(cdObservado)} con los gastos generales, la utilidad, el reajuste y el IGV del período, en proporción). El monto no cuestionado se paga en el plazo (${cita(leerProyecto(sesion).proyecto, "RLGCP 210.3 y 210.4", "RLCE 194.7 y 196.1")}).`,
    );
  const tramite = tramiteDelPeriodo(sesion, per);
  // Moves the state to "Observada" only from the early ones. A procedure that has gone further
  // keeps its state and receives just the date and the amount.
  const observada = observado > 0 && ["", "Borrador", "Presentada"].includes(estadoDeValorizacion(tramite));
  // With an existing procedure its `id` makes this an update; otherwise `per` starts a new row.
  // Spreading false adds no field, so the state is left out when it must not change.
  const fila = {
    ...(tramite ? { id: tramite.id } : { per }),
    ...{ f_informe, observado },
    ...(observada && { estado: "Observada" }),
  };
  sesion.guardarFilas("val_estado", [fila], "Supervisor: informe aplicado al trámite");
  return hecho("Informe del supervisor aplicado al trámite de la valorización.");
}

// ——— Comprobaciones ———

export function controlesSupervisor(sesion: Lectura, r: ResultadoMotor, hoy: string): ItemControl[] {
  if (!esPublico(leerProyecto(sesion).txt("regimen"))) return [];
  const vista = vistaSupervisor(sesion, r, hoy);
  const { per, duplicados, informe, observadoNeto } = vista;
  if (per === null) return [];
  const filas: ItemControl[] = [];
  // `duplicados` leaves out the record taken as the main one, hence the +1: two duplicates are
  // reported as three records against an expected one.
  if (duplicados > 0)
    filas.push(
      revisar(
        `Revisar: el informe del período ${per} reúne ${duplicados + 1} registros. Se muestran todos sus campos; use «Conciliar informe» para guardarlos juntos.`,
        duplicados + 1,
        1,
        "Valorización",
      ),
    );
  // Compared only when the report has its own date and both amounts exist. The half-cent tolerance
  // lets binary noise through but still reports 100.00 against 100.01.
  const delTramite = numero(tramiteDelPeriodo(sesion, per)?.observado);
  if (
    informe?.f_informe &&
    delTramite !== null &&
    observadoNeto !== null &&
    Math.abs(delTramite - observadoNeto) > 0.005
  )
    filas.push(
      informar(
        `Valorización ${per}: el monto observado del trámite (${f2(delTramite)}) no es el del informe del supervisor (${f2(observadoNeto)}); use «Aplicar al trámite»`,
        delTramite,
        observadoNeto,
        "Valorización",
      ),
    );
  const conAvance = new Set(r.valorizacion.lineas.filter(esDelPeriodo).map(({ cod }) => clave(cod)));
  // Starts from the saved reviews and not from the view's lines, so it also finds codes that have
  // left the valuation altogether and that `lineasDe` cannot show.
  const sinAvance = deCodigo(sesion.db.listado("sup_revision"), "per", per).filter(
    ({ par }) => !conAvance.has(clave(par)),
  );
  const n = sinAvance.length;
  if (n > 0)
    filas.push(
      informar(
        `Informe del supervisor del período ${per}: ${segun(n, "una partida revisada no tiene", `${n} partidas revisadas no tienen`)} avance en el período (${sinAvance.map(({ par }) => texto(par)).join(", ")})`,
        n,
        0,
        "Valorización",
      ),
    );
  return filas;
}
