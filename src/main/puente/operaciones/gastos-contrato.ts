// Los gastos generales desagregados de un contrato aprobado ya no siguen al presupuesto.
import type { ResultadoMotor } from "@marevia/engine/tipos";
import { texto } from "@marevia/shared/base/leer";
import { puedeCerrar } from "@marevia/shared/permisos/roles";
import { autorDe } from "../../db/edicion/permisos";
import type { FilaParcial } from "../../db/filas/filas-db";
import type { ObraSesion } from "../../db/sesion";
import { proyectoDe, type Registro } from "../../servicios/filas";
import { cierresCerrados } from "../../servicios/periodos-cerrados";

type Calcular = () => ResultadoMotor;

/**
 * La tasa del desagregado, que el contrato hace suya al aprobarse: sin fijarla, seguiría a los precios del presupuesto.
 * La que Proyecto tenga de antes —un % único, o la de un contrato que se quitó— no es la de este presupuesto.
 */
export const gastosPorFijar = (
  proyecto: Registro,
  { gastosGenerales: gastos }: ResultadoMotor,
): number | null => (proyecto.gg_modo === "Desagregado" && gastos?.estado === "OK" ? gastos.pct : null);

const obliga = ({ estado, origen }: Registro): boolean => estado === "Aprobado" && origen !== "Adicional";

/**
 * La tasa que usa un contrato ya aprobado, o que se aprueba ahora, sin tenerla escrita. La escrita se queda: el que pasó
 * a borrador para corregirlo vuelve a aprobarse con la suya.
 */
export function gastosDelContrato(sesion: ObraSesion, calcular: Calcular, seAprueba = false): number | null {
  const proyecto = proyectoDe(sesion);
  // Lo barato primero: se pregunta antes de cada edición del presupuesto.
  if (proyecto?.gg_modo !== "Desagregado" || proyecto.gg !== null) return null;
  return seAprueba || sesion.db.listado("contrato").some(obliga)
    ? gastosPorFijar(proyecto, calcular())
    : null;
}

/** De ellas sale el costo directo sobre el que se calcula la tasa. */
const DEL_COSTO = new Set(["recursos", "partidas", "apu", "metrados"]);

/**
 * Un contrato escrito a mano fija sus gastos generales al aprobar su primera partida. Los que se desagregan después
 * valen para él mientras se escriben: quedan fijos antes de que cambie el presupuesto, y sus líneas ya no los mueven
 * cuando un mes se valorizó con ellos.
 */
export function gastosAntesDe(
  sesion: ObraSesion,
  calcular: Calcular,
  tabla: string,
  filas: readonly FilaParcial[],
): FilaParcial | null {
  const { db } = sesion;
  const seAprueba =
    tabla === "contrato" && filas.some(fila => obliga({ ...db.obtener(tabla, texto(fila.id)), ...fila }));
  const yaValorizados = () => [...cierresCerrados(sesion).values()].some(({ gg }) => (gg ?? 0) > 0);
  if (!seAprueba && !DEL_COSTO.has(tabla) && !(tabla === "gg_desagregado" && yaValorizados())) return null;
  const { rol } = autorDe(db);
  const gg = rol && !puedeCerrar(rol) ? null : gastosDelContrato(sesion, calcular, seAprueba);
  return gg === null ? null : { id: "proyecto", gg };
}
