// El fiel cumplimiento: qué garantías lo cubren y cuánto debe cubrir, también después de la recepción.
import type { ResultadoMotor } from "@marevia/engine/tipos";
import { importeVisible } from "@marevia/shared/base/centimos";
import type { Fila } from "@marevia/shared/catalogo";
import { esFecha } from "@marevia/shared/norma/plazos-habiles";
import { claveRegimen } from "@marevia/shared/norma/regimen";
import { type Lectura, numero, type Proyecto, proyectoDe } from "../filas";
import { type GarantiaVigente, garantiasVigentes } from "./garantias-vigentes";
import { dia } from "./observar";

/** Las que siguen vigentes ese día. */
export const garantiasDeFiel = (sesion: Lectura, hoy: string): readonly GarantiaVigente[] =>
  garantiasVigentes(sesion).filter(
    ({ tipo, estado, vence }) =>
      tipo === "Fiel cumplimiento" &&
      (!estado || estado === "Vigente") &&
      (!esFecha(vence) || dia(vence) >= hoy),
  );

/** Sin la retención, que se cuenta por lo retenido. */
export const fianzasDeFiel = (sesion: Lectura, hoy: string): readonly GarantiaVigente[] =>
  garantiasDeFiel(sesion, hoy).filter(({ forma }) => forma !== "Retención");

// ——— Después de la recepción ———

/** La última total o, si todas son parciales, la última. */
export const recepcionVigente = ({ db }: Lectura): Readonly<Fila<"recepcion">> | null => {
  const filas = db.listado("recepcion");
  return filas.findLast(({ parcial }) => parcial !== "Sí") ?? filas.at(-1) ?? null;
};

/** Cuándo se recibió la obra. Una recepción parcial es la de toda la obra solo si completa una ya terminada. */
export function fechaRecepcion(sesion: Lectura): string | null {
  const fila = recepcionVigente(sesion);
  const recepcion = dia(fila?.f_recepcion) || null;
  if (recepcion === null || fila?.parcial !== "Sí") return recepcion;
  const obra = proyectoDe(sesion);
  const culminacion = dia(obra?.fecha_culminacion);
  const terminada = culminacion !== "" && recepcion >= culminacion;
  return terminada || obra?.estado_obra === "Recibida" || obra?.estado_obra === "Liquidada"
    ? recepcion
    : null;
}

export function penalidadesPorDeducir({ liquidacion: { penalidades } }: ResultadoMotor): number {
  const monto = importeVisible(numero(penalidades?.porDescontar) ?? 0);
  return monto > 0.005 ? monto : 0;
}

/** Recibida la obra, la garantía baja a la mitad; null mientras no corresponda. */
export const fielTrasRecepcion = (
  obra: Proyecto | null,
  total: number | null,
  porDeducir: number,
): number | null =>
  claveRegimen(obra) === "Ley 32069" && total !== null && total > 0 && porDeducir <= 0.005
    ? importeVisible(total * 0.05)
    : null;

// ——— Lo exigido ———

/** Lo que se debe cubrir hoy. */
export function fielExigido(sesion: Lectura, r: ResultadoMotor): number | null {
  const { original, vigente } = r.presupuesto;
  const total = numero(vigente.tot);
  const recibida = fechaRecepcion(sesion) !== null;
  const reducido = recibida ? fielTrasRecepcion(proyectoDe(sesion), total, penalidadesPorDeducir(r)) : null;
  const modificado = sesion.db.listado("modificaciones").some(({ estado }) => estado === "Aprobado");
  const base = modificado ? total : numero(original.tot);
  return reducido ?? (base === null ? null : importeVisible(base * 0.1));
}
