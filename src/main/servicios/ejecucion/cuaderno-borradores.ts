// Los asientos que la norma pide anotar en el cuaderno, propuestos como borradores.
import type { ResultadoMotor } from "@marevia/engine/tipos";
import type { LISTAS } from "@marevia/shared/catalogo/listas";
import { cita, esPublico } from "@marevia/shared/norma/regimen";
import { cifra } from "@marevia/shared/texto/formato-num";
import { conIdComun } from "../../db/filas/id-comun";
import type { ObraSesion } from "../../db/sesion";
import { estaBajo80, indicadores80 } from "../contrato/indicadores-80";
import { type Lectura, leerProyecto, numero, texto } from "../filas";
import { segun } from "../item-control";
import { hecho, type Pedido, porConfirmar, type RespuestaConfirmable } from "../operaciones";
import { cierresCerrados } from "../periodos-cerrados";
import { impagasSeguidas } from "./valorizacion-tramite";

/**
 * Taken from the shared list, so a label checked with satisfies stops compiling if the list drops
 * or rewords it.
 */
type TipoAsiento = (typeof LISTAS.tipoCdi)[number];
const TIPO_80 = "m. Valorización acumulada menor al 80 % de la programada" satisfies TipoAsiento;
const TIPO_OTRAS = "bb. Otras ocurrencias" satisfies TipoAsiento;

export interface BorradorAsiento {
  /** Fecha ISO. */
  fecha: string;
  tipo: "Control" | "Incidencia";
  tipo_cdi: TipoAsiento;
  titulo: string;
  estado_cdi: "Borrador";
  estado: "Abierto";
  hechos: string;
  accion: string;
}
type Propuesta = Pick<BorradorAsiento, "tipo" | "tipo_cdi" | "titulo" | "hechos" | "accion">;

/**
 * Gathers the proposals of both sources and drops those already noted. The title is the identity
 * of a proposal: it must come out the same on each run, or a draft already saved would be proposed
 * again.
 */
export function borradoresCuaderno(sesion: Lectura, r: ResultadoMotor, hoy: string): BorradorAsiento[] {
  if (!esPublico(leerProyecto(sesion).txt("regimen"))) return [];
  // Titles are compared whole, so a row whose title the user edits no longer holds back its
  // proposal.
  const anotados = new Set(sesion.db.listado("bitacora").map(({ titulo }) => texto(titulo)));
  return [...menoresAl80(sesion, r), ...faltaDePago(sesion, r, hoy)]
    .filter(({ titulo }) => !anotados.has(titulo))
    .map(propuesta => ({ fecha: hoy, estado_cdi: "Borrador", estado: "Abierto", ...propuesta }));
}

/**
 * One proposal for each period whose accumulated ratio passes estaBajo80. The period number is
 * part of the title, so two periods never share one.
 */
function menoresAl80(sesion: Lectura, r: ResultadoMotor): Propuesta[] {
  const { proyecto } = leerProyecto(sesion);
  const corte = numero(r.config.corte);
  const cerrados = cierresCerrados(sesion);
  return indicadores80(sesion, r).flatMap(({ per, mes, ia, iaAcel, ejec, prog, progAcel }) => {
    // Keeps the cut-off period, closed or not, and the closed periods before it. With a cut-off of
    // 3 and periods 1, 2 and 4 closed, it keeps 1, 2 and 3 and drops 4. With no cut-off, only
    // closed periods remain.
    if ((corte !== null && per > corte) || !(per === corte || cerrados.has(per))) return [];
    const acelerado = iaAcel !== null;
    // When an accelerated calendar gives a ratio, that one decides, and the amount compared and
    // the action change with it.
    const razon = acelerado ? iaAcel : ia;
    // A period with nothing programmed has no base to compare with, so it is left out.
    if (razon === null || !estaBajo80(razon) || !prog) return [];
    const frenteA = `${cifra((acelerado ? progAcel : prog) ?? 0)} programado${acelerado ? " en el calendario acelerado" : ""}`;
    return [
      {
        tipo: "Control",
        tipo_cdi: TIPO_80,
        titulo: `Valorización acumulada al período ${per} (${mes}) menor al 80 % de la programada`,
        hechos: `Valorizado acumulado ${cifra(ejec ?? 0)} frente a ${frenteA} (${cifra(razon * 100)} %). El supervisor o inspector anota la demora y, de corresponder, ordena el calendario acelerado (${cita(proyecto, "RLGCP 207.1", "RLCE 203.1")}).`,
        accion: acelerado
          ? `Evaluar la resolución del contrato o la intervención (${cita(proyecto, "RLGCP 207.5", "RLCE 203.5")})`
          : `Presentar el calendario acelerado en 7 días (${cita(proyecto, "RLGCP 207.2", "RLCE 203.1")})`,
      } satisfies Propuesta,
    ];
  });
}

/**
 * A single proposal covers the whole run of unpaid periods. Its title lists them, so when the run
 * goes from "1, 2" to "1, 2, 3" the title is new and another draft is proposed.
 */
function faltaDePago(sesion: Lectura, r: ResultadoMotor, hoy: string): Propuesta[] {
  const impagas = impagasSeguidas(sesion, r, hoy);
  if (!impagas) return [];
  const { regla } = impagas;
  const lista = impagas.periodos.join(", ");
  return [
    {
      tipo: "Incidencia",
      tipo_cdi: TIPO_OTRAS,
      titulo: `Falta de pago de las valorizaciones ${lista} (${regla.cita})`,
      hechos: `Las valorizaciones ${lista} están vencidas sin pagar. El contratista puede requerir el pago de al menos una y, si no se paga en 10 días, suspender el plazo con ${regla.costos} (${regla.cita}).`,
      accion: "Requerir el pago por conducto notarial o por el cuaderno",
    },
  ];
}

export function operarCuaderno(
  sesion: ObraSesion,
  r: ResultadoMotor,
  hoy: string,
  { confirmado }: Pedido,
): RespuestaConfirmable {
  // Computed again on each call, so the confirmed call saves what is pending at that moment, not
  // the list shown in the earlier question.
  const borradores = borradoresCuaderno(sesion, r, hoy);
  const n = borradores.length;
  if (n === 0)
    return hecho(
      "No hay asientos pendientes que Marevia pueda proponer (valorización menor al 80 % o falta de pago).",
    );
  // Only a literal true goes on to write; otherwise the answer is the question with the titles,
  // and nothing is saved.
  if (confirmado !== true)
    return porConfirmar(
      `Se agregan ${segun(n, "un borrador", `${n} borradores`)} a la Bitácora: ${borradores.map(({ titulo }) => `«${titulo}»`).join("; ")}. Revíselos y regístrelos en el cuaderno; luego anote el N° y la fecha del asiento.`,
    );
  // Numbering starts after the count of distinct references, not after the highest one, so a
  // candidate may be taken. With CDI-001 and CDI-003 it starts at 3, finds it used and gives
  // CDI-004; the gap at 002 stays.
  const usadas = new Set(sesion.db.listado("bitacora").map(({ ref }) => texto(ref)));
  let correlativo = usadas.size + 1;
  // The counter moves on even when the reference is taken, which is what ends the recursion and
  // keeps two new rows from sharing a reference.
  const siguiente = (): string => {
    const ref = `CDI-${String(correlativo++).padStart(3, "0")}`;
    return usadas.has(ref) ? siguiente() : ref;
  };
  // References follow the order of the drafts: those below 80 % first, then the one for lack of
  // payment.
  const filas = conIdComun(sesion, "bitacora", borradores, ({ titulo }) => titulo).map(borrador => ({
    ref: siguiente(),
    ...borrador,
  }));
  sesion.guardarFilas("bitacora", filas, "Cuaderno: borradores de asientos");
  return hecho(`${segun(n, "Borrador agregado", `${n} borradores agregados`)} a la Bitácora.`);
}
