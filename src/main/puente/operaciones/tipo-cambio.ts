// En una obra en otra moneda cada mes tiene su tipo de cambio, y Proyecto guarda uno solo.
import type { ResultadoOperacion } from "@marevia/engine/tipos";
import { esAnotacionDelMes, valorRegistro } from "@marevia/shared/cierres/anotaciones";
import { esDelMes } from "@marevia/shared/cierres/parametros";
import { numero } from "@marevia/shared/leer";
import { tipoCambioDe } from "../../../common/moneda";
import { lectorDe } from "../../db/permisos";
import { proyectoDe } from "../../servicios/filas";
import { proyectoDelPeriodo } from "../../servicios/periodos-cerrados";
import type { MotorObra } from "../motor";

const CAMPO = "tipo_cambio";

function cambiar(
  motor: MotorObra,
  r: ResultadoOperacion,
  valor: number,
  mensaje: string,
): ResultadoOperacion {
  if (!r.ok) return r;
  const { id, ord } = motor.input().proyecto;
  const proyecto = [{ id, ord, ...r.upserts.proyecto?.[0], [CAMPO]: valor }];
  return { ...r, mensaje: `${r.mensaje} ${mensaje}`, upserts: { ...r.upserts, proyecto } };
}

/** El mes que se reabre vuelve al suyo; el que había espera en el registro a que se cierre otra vez. */
export function conSuTipoDeCambio(motor: MotorObra, per: number, r: ResultadoOperacion): ResultadoOperacion {
  const { sesion } = motor;
  const [suyo, hoy] = [tipoCambioDe(proyectoDelPeriodo(sesion, per)), tipoCambioDe(proyectoDe(sesion))];
  if (!r.ok || !suyo || suyo === hoy || !esDelMes(lectorDe(sesion.db), CAMPO)) return r;
  const registro = r.upserts.registro!.map(nota => ({
    ...nota,
    ...{ tabla: "proyecto", campo: CAMPO, antes: valorRegistro(hoy), despues: valorRegistro(suyo) },
  }));
  const aviso = `Vuelve a tener su tipo de cambio, ${suyo.toFixed(3)}.`;
  return cambiar(motor, { ...r, upserts: { ...r.upserts, registro } }, suyo, aviso);
}

/** Cerrado otra vez, sigue el que tenía el mes siguiente. */
export function conElQueEsperaba(motor: MotorObra, per: number, r: ResultadoOperacion): ResultadoOperacion {
  const { sesion } = motor;
  const nota = sesion.db.listado("registro").findLast(f => f.per === per && esAnotacionDelMes(f.accion));
  const espera = nota?.campo === CAMPO ? Number(nota.antes) : 0;
  if (!espera || espera === numero(proyectoDe(sesion)?.tipo_cambio)) return r;
  return cambiar(motor, r, espera, `El tipo de cambio de Proyecto vuelve a ser ${espera.toFixed(3)}.`);
}
