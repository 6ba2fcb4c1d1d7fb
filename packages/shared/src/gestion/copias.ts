// Dos copias de la gestión de una obra: qué sabe una que la otra no. Cada operación deja su id en la auditoría.
import { type AuditoriaGestion, type DocumentoGestion, porId } from "./modelo";
import { TABLAS_G } from "./modelo-tablas";
import { validarGestion } from "./operaciones-validar";

type ConId = { readonly id: string };
type ConAuditoria = Pick<DocumentoGestion, "auditoria">;

const losQueFaltan = <R extends ConId>(aqui: readonly R[], otros: readonly R[]): readonly R[] => {
  const conocidos = porId(aqui);
  return otros.filter(({ id }) => !conocidos.has(id));
};

/** La otra copia tiene operaciones que esta no conoce: reemplazarla con esta las perdería. */
export const leFaltan = ({ auditoria }: ConAuditoria, otra: ConAuditoria): boolean =>
  losQueFaltan(auditoria, otra.auditoria).length > 0;

/** La última operación dice qué copia es: quien ya la tiene no necesita recibirla otra vez. */
export const ultimaOperacion = ({ auditoria }: ConAuditoria): string => auditoria.at(-1)?.id ?? "";

/** Las actividades no: van con el plan, que es entero de una de las dos. */
const SUELTAS = [
  ...TABLAS_G.filter(tabla => tabla !== "actividades"),
  "movimientos",
  "reservas",
  "lineasBase",
] as const;

const chocan = (suyos: readonly ConId[], mios: readonly ConId[]): boolean => {
  const deId = porId(suyos);
  return mios.some(mio => deId.has(mio.id) && JSON.stringify(deId.get(mio.id)) !== JSON.stringify(mio));
};

const cambiaronPlan = (operaciones: readonly AuditoriaGestion[]): boolean =>
  operaciones.some(({ planDespues }) => planDespues);

/** Las dos en una, con lo que cada una tiene de más. Nula si algo choca: entonces hay que elegir. */
export function juntar(
  deNube: DocumentoGestion,
  local: DocumentoGestion,
  anotacion: Pick<AuditoriaGestion, "id" | "fecha">,
): DocumentoGestion | null {
  const propias = losQueFaltan(deNube.auditoria, local.auditoria);
  const planDeNube = cambiaronPlan(losQueFaltan(local.auditoria, deNube.auditoria));
  if (planDeNube && cambiaronPlan(propias)) return null;
  if (SUELTAS.some(lista => chocan(deNube[lista], local[lista]))) return null;
  const sueltas = SUELTAS.map(lista => [
    lista,
    [...deNube[lista], ...losQueFaltan<ConId>(deNube[lista], local[lista])],
  ]);
  const { actividades, config } = planDeNube ? deNube : local;
  // Termina en una operación que ninguna de las dos tenía: nadie la toma por la suya.
  const nota = {
    ...anotacion,
    autor: propias.at(-1)?.autor ?? "",
    accion: "juntar",
    detalle: "",
    huella: "",
  };
  const juntas: DocumentoGestion = {
    ...deNube,
    ...Object.fromEntries(sueltas),
    actividades,
    config,
    revision: Math.max(deNube.revision, local.revision) + 1,
    auditoria: [...deNube.auditoria, ...propias, nota],
  };
  try {
    validarGestion(juntas, deNube);
  } catch {
    return null;
  }
  return juntas;
}
