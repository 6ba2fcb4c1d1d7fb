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

export const ultimaOperacion = ({ auditoria }: ConAuditoria): string => auditoria.at(-1)?.id ?? "";

/**
 * La última operación dice qué copia es: quien ya la tiene no necesita recibirla otra vez. También cuándo: tras un
 * respaldo, la misma pudo hacerse de nuevo sobre otra.
 */
export const consultaDe = ({ auditoria }: ConAuditoria): string => {
  const { id = "", fecha = "" } = auditoria.at(-1) ?? {};
  return new URLSearchParams({ ultima: id, fecha }).toString();
};

/** Las actividades no: van con el plan, que es entero de una de las dos. */
const SUELTAS = [
  ...TABLAS_G.filter(tabla => tabla !== "actividades"),
  "movimientos",
  "reservas",
  "lineasBase",
] as const;

const cambiaronPlan = (operaciones: readonly AuditoriaGestion[]): boolean =>
  operaciones.some(({ planDespues }) => planDespues);

type ListaG = (typeof SUELTAS)[number] | "actividades";

/** De un registro que difiere, qué copia lo cambió: la otra solo lo tiene más antiguo. */
export function quienCambio(deNube: DocumentoGestion, local: DocumentoGestion) {
  const [ajenas, propias] = [
    losQueFaltan(local.auditoria, deNube.auditoria),
    losQueFaltan(deNube.auditoria, local.auditoria),
  ];
  return (lista: ListaG, id: string): "nube" | "local" | "ambas" => {
    const creados = [deNube, local].map(g => porId<ConId>(g[lista]));
    // De un registro que se editó, la auditoría dice solo su lista.
    const pudo = ({ id: suya, accion, detalle, correccion }: AuditoriaGestion): boolean =>
      accion !== "adjuntar_evidencia" &&
      (correccion?.registro === id ||
        detalle === id ||
        (detalle === lista && (suya === id || !creados.some(ids => ids.has(suya)))) ||
        (lista === "reservas" && accion === "movimiento"));
    const [enNube, aqui] = [ajenas, propias].map(operaciones =>
      lista === "actividades" ? cambiaronPlan(operaciones) : operaciones.some(pudo),
    );
    return enNube === aqui ? "ambas" : enNube ? "nube" : "local";
  };
}

/**
 * Las dos en una, con lo que cada una tiene de más; de lo que ambas cambiaron, lo de la nube. Nula si juntas no valen:
 * entonces hay que elegir.
 */
export function juntar(
  deNube: DocumentoGestion,
  local: DocumentoGestion,
  anotacion: Pick<AuditoriaGestion, "id" | "fecha">,
): DocumentoGestion | null {
  const cambio = quienCambio(deNube, local);
  const propias = losQueFaltan(deNube.auditoria, local.auditoria);
  const sueltas = SUELTAS.map(lista => {
    const mios = porId<ConId>(local[lista]);
    const suyos = (deNube[lista] as readonly ConId[]).map(suyo => {
      const mio = mios.get(suyo.id);
      const igual = !mio || JSON.stringify(mio) === JSON.stringify(suyo);
      return igual || cambio(lista, suyo.id) !== "local" ? suyo : mio;
    });
    return [lista, [...suyos, ...losQueFaltan<ConId>(deNube[lista], local[lista])]] as const;
  });
  const { actividades, config } = cambio("actividades", "") === "local" ? local : deNube;
  const perdidos = ([...SUELTAS, "actividades"] as const).flatMap(lista => {
    const suyos = porId<ConId>(deNube[lista]);
    return (local[lista] as readonly ConId[])
      .filter(mio => JSON.stringify(suyos.get(mio.id) ?? mio) !== JSON.stringify(mio))
      .flatMap(({ id }) => (cambio(lista, id) === "ambas" ? id : []));
  });
  // Un registro de una actividad que solo estaba en el otro plan.
  const conocidas = porId(actividades);
  const suelto = sueltas.some(([, registros]) =>
    registros.some(
      registro => "actividad" in registro && registro.actividad && !conocidas.has(String(registro.actividad)),
    ),
  );
  if (suelto) return null;
  // Termina en una operación que ninguna de las dos tenía: nadie la toma por la suya.
  const nota = {
    ...anotacion,
    autor: propias.at(-1)?.autor ?? "",
    accion: "juntar",
    detalle: "",
    huella: "",
    ...(perdidos.length > 0 && { perdidos }),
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
