// Arma la Demo como lo haría un usuario: escribe el presupuesto, aprueba el contrato y cierra el primer mes.
import type { ResultadoOperacion } from "@marevia/engine/tipos";
import { r2 } from "@marevia/shared/base/round";
import type { NombreTabla } from "@marevia/shared/catalogo";
import { DOCUMENTO } from "../../../datos/demo/adicional";
import { AMPLIACION, PROGRAMA_ACTUALIZADO, PROGRAMA_CONTRACTUAL } from "../../../datos/demo/ampliaciones";
import {
  ADELANTO_DIRECTO,
  CONTRATO,
  FIEL_CUMPLIMIENTO,
  GARANTIA_DEL_ADELANTO,
} from "../../../datos/demo/contrato";
import { COBRO_DE_ABRIL, COBRO_DEL_ADELANTO, TRAMITE_DE_ABRIL } from "../../../datos/demo/costos";
import { INDICES } from "../../../datos/demo/formula";
import { GASTOS_GENERALES } from "../../../datos/demo/gastos-generales";
import { PROYECTO } from "../../../datos/demo/proyecto";
import { INFORME_DE_ABRIL } from "../../../datos/demo/supervision";
import type { Registro } from "../../../datos/demo/tipos";
import type { ObraSesion } from "../db/sesion";
import { PuenteMotor } from "../puente/puente";
import { operarAmpliaciones } from "../servicios/contrato/ampliaciones-operar";
import { operarVersiones } from "../servicios/contrato/programa-versiones-operar";
import { operarSupervisor } from "../servicios/ejecucion/supervisor";
import { numero, texto } from "../servicios/filas";
import { completarIndices } from "../servicios/indices/indices";
import type { Pedido } from "../servicios/operaciones";
import { operarCotizaciones } from "../servicios/presupuesto/cotizaciones";
import { operarManoObra } from "../servicios/presupuesto/mano-obra-operar";
import { aprobarAdicional, programarAdicional } from "./demo-adicional";
import * as filas from "./demo-filas";
import { type FotoDibujada, guardarFotos } from "./demo-fotos";
import { llevarGestion } from "./demo-gestion";

interface Obra {
  sesion: ObraSesion;
  motor: PuenteMotor;
}

const USUARIO = "Marevia";

/**
 * Builds the Demo in an already open session by running the real services in the order in which
 * the works would have happened. Each stage reads what earlier ones left in the database, so the
 * calls can't be swapped freely. Without photos the rest is built just the same.
 */
export function armarDemo(sesion: ObraSesion, fotos: readonly FotoDibujada[] = []): void {
  // The engine's date is pinned to 1 June 2026, so the result doesn't depend on the day the Demo
  // is built.
  const motor = new PuenteMotor(
    sesion,
    () => {},
    () => "2026-06-01",
  );
  const obra = { sesion, motor };
  escribirPresupuesto(obra);
  firmarContrato(obra);
  entregarAdelanto(obra);
  ejecutar(obra);
  guardarFotos(sesion, fotos);
  // The contractual programme must be approved before llevarGestion, which takes the first
  // programme version for its baseline.
  aprobarPrograma(obra, PROGRAMA_CONTRACTUAL);
  cerrarAbril(obra);
  revisarAbril(obra);
  cobrarAbril(obra);
  enFecha(obra, DOCUMENTO.res_fecha, () => aprobarAdicional(sesion, motor));
  ampliarPlazo(obra);
  prepararMayo(obra);
  llevarGestion(sesion, PROYECTO.inicio!);
  // Comes last so the history doesn't keep the steps taken while building.
  sesion.historial.limpiar();
}

const guardar = <T extends NombreTabla>({ sesion }: Obra, tabla: T, datos: readonly Registro<T>[]) =>
  sesion.guardarFilas(tabla, filas.enOrden(tabla, datos));

/**
 * The project is a single row with a fixed id; each stage sends just the fields it knows at that
 * point.
 */
const completarProyecto = ({ sesion }: Obra, campos: Registro<"proyecto">) =>
  sesion.guardarFilas("proyecto", [{ id: "proyecto", ...campos }]);

/**
 * Turns a failed engine result into an exception, so the build stops there instead of going on
 * with a contract or a closing that never took place.
 */
function exigir(r: ResultadoOperacion): void {
  if (!r.ok) throw new Error(`${r.mensaje}\n${r.detalle}`);
}

/**
 * Noon in Peru is 17:00 UTC, so the date reads the same in both time zones.
 */
const alMediodia = (fecha: string) => ({ usuario: USUARIO, fecha: `${fecha}T12:00:00-05:00` });

// ——— Antes de la obra ———

function escribirPresupuesto(obra: Obra): void {
  completarProyecto(obra, PROYECTO);
  guardar(obra, "subpresupuestos", filas.subpresupuestos());
  guardar(obra, "recursos", filas.recursos());
  // The three labour operations run in this sequence once the resources exist, and before the
  // quotations are applied.
  for (const op of ["cargar2026", "completarLey", "aplicar"])
    operarManoObra(obra.sesion, { op, confirmado: true });
  guardar(obra, "cotizaciones", filas.cotizaciones());
  operarCotizaciones(obra.sesion, obra.motor.resultado(), { op: "aplicar", confirmado: true });
  guardar(obra, "partidas", filas.partidas());
  guardar(obra, "apu", filas.apu());
  guardar(obra, "metrados", filas.metrados());
  guardar(obra, "gg_desagregado", GASTOS_GENERALES);
  guardar(obra, "polinomica", filas.polinomica());
}

/** El postor ofertó el monto del expediente. */
function firmarContrato(obra: Obra): void {
  const { motor } = obra;
  const { contrato_num: doc, contrato_fecha: fechaDoc } = CONTRATO;
  // Read after the whole budget has been written, because the offer copies its total and its fixed
  // and variable overheads.
  const { gastosGenerales, presupuesto } = motor.resultado();
  const total = numero(presupuesto.estimado.tot);
  completarProyecto(obra, {
    ...CONTRATO,
    cuantia: total,
    oferta_monto: total,
    oferta_ggf: gastosGenerales?.fijos,
    oferta_ggv: gastosGenerales?.variables,
    oferta_ut: PROYECTO.ut,
  });
  const firma = alMediodia(fechaDoc);
  // The contract is approved first and the polynomial formula is copied afterwards, both with the
  // date of the signature.
  exigir(motor.aprobarContrato({ ...firma, doc, fechaDoc }));
  exigir(motor.copiarPolinomica({ ...firma, indice: indicePublicado }));
}

/**
 * Returns null both for an index that isn't in the table and for a month it has no value for, so
 * callers need not tell the two apart.
 */
function indicePublicado(iu: string, mes: string): number | null {
  const suyos: Readonly<Record<string, number>> = INDICES[iu] ?? {};
  return suyos[mes] ?? null;
}

function entregarAdelanto(obra: Obra): void {
  const { sesion, motor } = obra;
  const { fecha, monto } = ADELANTO_DIRECTO;
  const contrato = numero(motor.resultado().presupuesto.original.tot)!;
  // The performance bond is 10 % of the contract, 50,000 on 500,000. The advance is guaranteed
  // with tax included: 100,000 with an igv of 0.18 gives 118,000.
  guardar(obra, "garantias", [
    { ...FIEL_CUMPLIMIENTO, monto: r2(contrato * 0.1) },
    { ...GARANTIA_DEL_ADELANTO, monto: r2(monto * (1 + PROYECTO.igv!)) },
  ]);
  guardar(obra, "adelantos", [ADELANTO_DIRECTO]);
  completarProyecto(obra, { ad_dir: monto, fecha_ad_dir: fecha });
  // Indices are keyed by year and month without a dash: 2026-04-15 becomes 202604. Each monomial
  // then receives the index of the month of the advance.
  const mes = fecha.slice(0, 7).replace("-", "");
  sesion.guardarFilas(
    "reajuste_monomio",
    sesion.db.listado("reajuste_monomio").map(({ id, iu }) => ({ id, iad: indicePublicado(texto(iu), mes) })),
  );
}

// ——— Abril y mayo ———

function ejecutar(obra: Obra): void {
  guardar(obra, "programa", filas.programa());
  guardar(obra, "bitacora", filas.bitacora());
  guardar(obra, "avances", filas.avances());
  // Works on the progress rows already stored, so it has to follow their saving.
  filas.sustentarAvances(obra.sesion);
  guardar(obra, "ensayos", filas.ensayos());
  guardar(obra, "costos", filas.costos());
}

/** Al valorizar un mes el INEI publicó solo hasta el anterior: su índice va a cuenta. */
function completarACuenta({ sesion, motor }: Obra, hoy: string, publicadoHasta: string): void {
  const valorIu = (_area: string, iu: string, mes: string) => {
    // Months are six-digit strings, so comparing them as text follows the calendar: with a limit
    // of 202603, 202604 gives null even if the table has its value.
    const valor = mes <= publicadoHasta ? indicePublicado(iu, mes) : null;
    return valor === null ? null : { valor, tipo: "Definitivo" };
  };
  completarIndices(sesion, motor.resultado(), { valorIu }, { aCuenta: true, hoy });
}

function cerrarAbril(obra: Obra): void {
  // The indices of April are completed on account, with March as the last published month, before
  // the closing uses them.
  completarACuenta(obra, "2026-04-30", "202603");
  exigir(obra.motor.cerrarPeriodo(alMediodia("2026-05-04")));
}

function revisarAbril({ sesion, motor }: Obra): void {
  // Requests go to period 1 unless they bring their own per, and the result is calculated again
  // for each one.
  const operar = (pedido: Pedido) =>
    operarSupervisor(sesion, motor.resultado(), texto(INFORME_DE_ABRIL.f_informe), { per: 1, ...pedido });
  operar({ op: "conforme" });
  operar({ op: "guardar", campos: INFORME_DE_ABRIL });
}

function cobrarAbril(obra: Obra): void {
  const [cierre] = obra.sesion.db.listado("cierres");
  const pagador = PROYECTO.cliente;
  // The first closing is April's, so its payment is collected in two parts, the net amount and the
  // detracción. The references run from CB-001 to CB-003.
  const cobros = [
    COBRO_DEL_ADELANTO,
    { ...COBRO_DE_ABRIL, concepto: "Valorización", importe: cierre!.abono },
    { ...COBRO_DE_ABRIL, concepto: "Detracción", importe: cierre!.detr },
  ].map((cobro, i) => ({ ...cobro, ref: `CB-00${i + 1}`, pagador, estado: "Confirmado" }));
  guardar(obra, "cobros", cobros);
  guardar(obra, "val_estado", [TRAMITE_DE_ABRIL]);
}

// ——— El plazo y el programa ———

/** El reloj de las semillas no avanza: lo que se anota al hacer algo lleva su fecha. */
function enFecha({ sesion }: Obra, fecha: string, hacer: () => void): void {
  // Counts the rows beforehand to recognise the new ones by position: with 40 before and 43 after,
  // slice(40) leaves the last three. This needs the log to be listed in order of insertion.
  const previas = sesion.db.contar("registro");
  hacer();
  const nuevas = sesion.db.listado("registro").slice(previas);
  const registro = nuevas.map(({ id }) => ({ id, ...alMediodia(fecha) }));
  sesion.aplicarOperacion("Fechar", { registro }, {});
}

function aprobarPrograma(
  obra: Obra,
  { aprobada: fecha, ...datos }: typeof PROGRAMA_CONTRACTUAL | typeof PROGRAMA_ACTUALIZADO,
  cambiar = () => {},
): void {
  const { sesion, motor } = obra;
  const operar = (pedido: Pedido) => operarVersiones(sesion, motor.resultado(), pedido, fecha);
  enFecha(obra, fecha, () => {
    operar({ op: "guardar", ...datos });
    // Runs between saving and approving, so whatever it adds is already in place when the version
    // is approved. ampliarPlazo uses it to schedule the additional works.
    cambiar();
    // The version just saved is taken to be the last one listed, so cambiar must not create
    // another.
    const { id } = sesion.db.listado("programa_version").at(-1)!;
    operar({ op: "aprobar", id, fecha, confirmado: true });
  });
}

function ampliarPlazo(obra: Obra): void {
  const { sesion, motor } = obra;
  const fecha = AMPLIACION.res_fecha;
  enFecha(obra, fecha, () => {
    guardar(obra, "ampliaciones", [AMPLIACION]);
    const aplicar = { op: "aplicarPlazo", confirmado: true };
    // The result is requested after saving the extension, so the calculation already takes it into
    // account.
    operarAmpliaciones(sesion, motor.resultado(), aplicar, fecha, null);
  });
  aprobarPrograma(obra, PROGRAMA_ACTUALIZADO, () => programarAdicional(sesion));
}

function prepararMayo(obra: Obra): void {
  const fecha = "2026-05-31";
  // Moves the cut-off to the second period. May gets its indices on account, with April as the
  // last published month, but is not closed here.
  completarProyecto(obra, { corte: 2 });
  enFecha(obra, fecha, () => completarACuenta(obra, fecha, "202604"));
}
