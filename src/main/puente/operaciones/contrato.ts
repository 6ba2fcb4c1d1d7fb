// El presupuesto pasa a ser el contrato, y su fórmula, la del reajuste.
import { negar } from "@marevia/engine/ops/comun";
import { approveBudgetAsContract } from "@marevia/engine/ops/contrato";
import { copyPolinomicaToReajuste } from "@marevia/engine/ops/polinomica";
import type { ResultadoMotor, ResultadoOperacion } from "@marevia/engine/tipos";
import { texto } from "@marevia/shared/base/leer";
import { MSG_FORMULA } from "@marevia/shared/cierres/formulas";
import { numeroContrato } from "@marevia/shared/valorizacion/numero-contrato";
import { permisoVigente } from "../../db/edicion/permisos";
import { conIdComun } from "../../db/filas/id-comun";
import type { ObraSesion } from "../../db/sesion";
import { porId, type Registro } from "../../servicios/filas";
import { segun, sinGravedad } from "../../servicios/item-control";
import { cierresCerrados } from "../../servicios/periodos-cerrados";
import { antiguedadPresupuesto } from "../../servicios/presupuesto/controles-indices-metrados";
import { resumenSubpresupuestos } from "../../servicios/presupuesto/subpresupuestos-resumen";
import type { MotorObra } from "../motor";
import type { ArgsOperacion } from "./cierre";
import { gastosPorFijar } from "./gastos-contrato";
import { type IndicePublicado, sugerirIo } from "./indices-base";

export interface ArgsAprobacion extends ArgsOperacion {
  /** El documento que aprueba la base contractual y su fecha ISO. */
  doc: string;
  fechaDoc?: string;
  aprobado?: boolean;
  /** Solo dice si se puede: no aprueba nada. */
  revisar?: boolean;
}

export function aprobarContrato(motor: MotorObra, args: ArgsAprobacion): ResultadoOperacion {
  const { sesion } = motor;
  const { proyecto } = motor.input();
  const fecha = motor.fecha(args.fecha);
  const r = approveBudgetAsContract(motor.input(), { ...args, fecha });
  let nota = "";
  if (r.ok) {
    const resultado = motor.resultado();
    const faltas = [
      faltaEnProyecto(proyecto),
      faltaEnSubpresupuestos(sesion, resultado),
      faltaEnGastos(sesion, proyecto, resultado),
    ].filter(falta => falta !== null);
    if (faltas.length > 0)
      return negar(`Antes de aprobar el presupuesto como contrato, ${faltas.join("; ")}.`, "");
    if (args.revisar) return r;
    const gg = gastosPorFijar(proyecto, resultado);
    // Un contrato da su número aunque hubiera otro; una resolución, solo si no lo había.
    const numero = numeroContrato(args.doc);
    const esContrato = numero !== args.doc.trim();
    const previo = numeroContrato(texto(proyecto.contrato_num));
    const enProyecto = {
      ...(gg !== null && { gg }),
      ...((esContrato ? previo !== numero : !previo) && { contrato_num: numero }),
      ...((esContrato || !texto(proyecto.contrato_fecha)) &&
        args.fechaDoc && { contrato_fecha: args.fechaDoc }),
    };
    if (Object.keys(enProyecto).length > 0)
      r.upserts.proyecto = [{ id: "proyecto", ord: proyecto.ord, ...enProyecto }];
    if (formulaAnterior(motor, args)) nota = MSG_FORMULA_ANTERIOR;
    r.upserts.contrato = conIdComun(sesion, "contrato", r.upserts.contrato!, ({ cod }) => cod);
    sesion.respaldarOperacion("antes-de-aprobar-contrato");
  }
  const aplicada = motor.aplicar("Aprobar presupuesto como contrato", r);
  return aplicada.ok && nota ? { ...aplicada, mensaje: `${aplicada.mensaje}\n\n${nota}` } : aplicada;
}

const MSG_FORMULA_ANTERIOR =
  "La fórmula de Reajuste no es la que Polinómica propone para este presupuesto: si es de una versión anterior, cópiela otra vez antes de valorizar.";

function formulaAnterior(motor: MotorObra, { usuario }: ArgsAprobacion): boolean {
  const input = motor.input();
  const previos = porId(input.reajusteMonomios);
  if (!input.reajusteMonomios.some(({ coef }) => typeof coef === "number")) return false;
  const copia = copyPolinomicaToReajuste(input, { usuario, reemplazar: true, fecha: motor.fecha() });
  if (!copia.ok) return false;
  return copia.upserts.reajuste_monomio!.some(copiado =>
    DE_LA_FORMULA.some(campo => texto(copiado[campo]) !== texto(previos.get(copiado.id)?.[campo])),
  );
}
const DE_LA_FORMULA = ["iu", "iu2", "iu3", "coef", "w1", "w2", "w3"];

function faltaEnProyecto(proyecto: Registro): string | null {
  if (texto(proyecto.version_calculo) !== "2") return null;
  const faltan = [
    texto(proyecto.regimen) ? [] : "el régimen del contrato",
    texto(proyecto.fecha_ppto) ? [] : "la fecha del presupuesto («Costo al»)",
  ].flat();
  return faltan.length > 0 ? `registre en Proyecto ${faltan.join(" y ")}` : null;
}

function faltaEnSubpresupuestos(sesion: ObraSesion, resultado: ResultadoMotor): string | null {
  const { activo, pieModo, pieFalta, filas, sinSubp } = resumenSubpresupuestos(sesion, resultado);
  if (!activo) return null;
  if (pieModo === "Pie por subpresupuesto" && pieFalta) return `con el pie por subpresupuesto, ${pieFalta}`;
  const faltas = filas
    .filter(({ est }) => est.startsWith("Revisar"))
    .map(({ cod, est }) => `${cod}: ${sinGravedad(est)}`);
  if (sinSubp.n > 0)
    faltas.push(`${sinSubp.n} ${segun(sinSubp.n, "partida", "partidas")} sin subpresupuesto`);
  return faltas.length > 0 ? `complete los subpresupuestos (${faltas.join("; ")})` : null;
}

function faltaEnGastos(sesion: ObraSesion, proyecto: Registro, resultado: ResultadoMotor): string | null {
  const { gastosGenerales } = resultado;
  if (proyecto.gg_modo !== "Desagregado" || gastosGenerales?.estado === "OK") return null;
  // Con las tasas de los subpresupuestos, el desagregado general no entra en el presupuesto.
  if (resumenSubpresupuestos(sesion, resultado).pieMotor) return null;
  return `complete el desagregado de gastos generales (${gastosGenerales?.estado ?? "sin calcular"})`;
}

export interface ArgsFormula extends ArgsOperacion {
  /** Reemplaza la fórmula que ya tiene el reajuste. */
  reemplazar?: boolean;
  indice?: IndicePublicado;
}

export function copiarPolinomica(motor: MotorObra, args: ArgsFormula): ResultadoOperacion {
  const { sesion } = motor;
  if (cierresCerrados(sesion).size > 0 && !permisoVigente(sesion.db, "formula"))
    return negar(MSG_FORMULA, "");
  const input = motor.input();
  const { proyecto } = input;
  const [, anio, mes] = /^(\d{4})-(\d{2})-\d{2}/.exec(texto(proyecto.fecha_ppto)) ?? [];
  if (!anio)
    return negar(
      "Registre «Costo al» (fecha del presupuesto) en Proyecto antes de copiar la fórmula a Reajuste: los índices base (Io) de la fórmula son los de esa fecha (D.S. 011-79-VC, art. 2).",
      "Sin fecha del presupuesto",
    );

  const { usuario, reemplazar, indice } = args;
  const r = copyPolinomicaToReajuste(input, { usuario, reemplazar, fecha: motor.fecha(args.fecha) });
  const sugeridos = r.ok && indice ? sugerirIo(r.upserts.reajuste_monomio!, proyecto, indice) : 0;
  const aplicada = motor.aplicar("Polinómica → Reajuste", r);
  if (!aplicada.ok) return aplicada;

  const notas = [aplicada.mensaje];
  if (sugeridos > 0)
    notas.push(
      `Índice base (Io) sugerido con el índice de ${mes}/${anio} («Costo al») en ${sugeridos} ${segun(sugeridos, "índice", "índices")}: verifíquelo con la publicación del INEI.`,
    );
  const antiguedad = antiguedadPresupuesto(proyecto, motor.hoyIso());
  if (antiguedad?.excede) notas.push(`${antiguedad.texto}.`);
  return { ...aplicada, mensaje: notas.join("\n\n") };
}
