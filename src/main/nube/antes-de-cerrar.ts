// Un período compartido se cierra, y su presupuesto se aprueba, con lo último que registraron los demás equipos.
import { setTimeout } from "node:timers/promises";
import { ErrorUsuario, mensajeDe } from "@marevia/shared/base/errores";
import { TABLES } from "@marevia/shared/catalogo";
import { alimentaElCierre } from "@marevia/shared/cierres/politica";
import { GRUPO_TABLA } from "@marevia/shared/sync/tablas";
import type { ObraSesion } from "../db/sesion";
import { anotarSiRecibio } from "../servicios/gestion/servicio";

type EstadoPrevio =
  | { estado: "sin_nube" | "al_dia" }
  | { estado: "sin_sincronizar"; motivo: string }
  /** Llegaron cambios que entran en lo que se va a hacer. */
  | { estado: "cambios"; tablas: string[] };

/** Un servidor que responde gota a gota no retiene a quien cierra su mes. */
const PLAZO_MS = 60_000;

const sinPunto = (motivo: string): string => motivo.replace(/\.$/, "");

export const MSG_CIERRE_CON_CAMBIOS = (tablas: readonly string[]): string =>
  `No se cerró el período todavía: al sincronizar antes de cerrar llegaron de Marevia Cloud cambios de otro equipo que entran en la valorización (${tablas.join(", ")}). Revise la valorización del período con esos cambios y vuelva a pulsar «Cerrar período».`;

export const MSG_CIERRE_CON_OTRO_NETO =
  "No se cerró el período todavía: mientras la ventana estaba abierta llegaron cambios, y el neto a pagar ya no es el que leyó. Revise la valorización del período y vuelva a pulsar «Cerrar período».";

export const MSG_CIERRE_SIN_SINCRONIZAR = (per: number, motivo: string): string =>
  `No se pudo sincronizar con Marevia Cloud antes de cerrar (${sinPunto(motivo)}): el período ${per} se cerró con los datos de este equipo. Si otro equipo registró avances u otros cambios de este período que usted todavía no bajó, la nube no aceptará el cierre al sincronizar: lo verá en Nube → Conflictos, el período volverá a quedar abierto con esos cambios y deberá revisarlo y cerrarlo de nuevo.`;

export const MSG_CONTRATO_CON_CAMBIOS = (tablas: readonly string[]): string =>
  `No se hizo todavía: al sincronizar antes llegaron de Marevia Cloud cambios de otro equipo en el presupuesto (${tablas.join(", ")}). Revíselo con esos cambios y vuelva a intentarlo.`;

export const MSG_CONTRATO_SIN_SINCRONIZAR =
  " No se pudo sincronizar antes con Marevia Cloud: si otra persona cambió el presupuesto, el contrato no lo incluye. Sincronice y compárelos.";

export const MSG_MIGRAR_SIN_SINCRONIZAR = (motivo: string): string =>
  `Esta obra está en Marevia Cloud: para migrarla a la versión de cálculo 2 este equipo debe estar sincronizado (sin cambios por bajar ni por subir), porque la migración corre los índices de todos los equipos. No se migró: ${sinPunto(motivo)}. Sincronice (Nube → Sincronizar ahora) y vuelva a intentarlo.`;

/** Lo que pasa al contrato, y el contrato. */
export const entraEnElContrato = (tabla: string): boolean =>
  GRUPO_TABLA[tabla] === "presupuesto" || tabla === "contrato" || tabla === "reajuste_monomio";

/** Vencido el plazo, la sincronización sigue por su cuenta: lo que baje después no entra en el cierre. */
export async function conPlazo(trabajo: Promise<unknown>, plazo: number, vencida: string): Promise<void> {
  const reloj = new AbortController();
  const vencido = setTimeout(plazo, undefined, { signal: reloj.signal }).then(() => {
    throw new ErrorUsuario(vencida, "red");
  });
  try {
    await Promise.race([trabajo, vencido]);
  } finally {
    vencido.catch(() => {});
    reloj.abort();
  }
}

/** Sin `sincronizar`, el servicio de la nube no está. */
export async function sincronizarAntesDeCerrar(
  sesion: ObraSesion,
  sincronizar: (() => Promise<unknown>) | null,
  entra: (tabla: string) => boolean = alimentaElCierre,
  plazo = PLAZO_MS,
): Promise<EstadoPrevio> {
  const { db } = sesion;
  if (!db.meta().cloud_obra_id) return { estado: "sin_nube" };
  if (!sincronizar) {
    anotarSiRecibio(sesion, false);
    return { estado: "sin_sincronizar", motivo: "el servicio de la nube no está disponible" };
  }
  const vigiladas = Object.values(TABLES).filter(({ name }) => entra(name));
  const antes = vigiladas.map(({ name }) => db.versionTabla(name));
  let fallo: string | undefined;
  try {
    await conPlazo(sincronizar(), plazo, "el servidor no terminó de responder");
  } catch (error) {
    fallo = mensajeDe(error).replace(/\s+/g, " ").trim() || "sin conexión con Marevia Cloud";
  }
  anotarSiRecibio(sesion, fallo === undefined);
  // También tras un fallo: lo que alcanzó a llegar ya está en la obra.
  const tablas = vigiladas
    .filter(({ name }, i) => db.versionTabla(name) !== antes[i])
    .map(({ label }) => label);
  if (tablas.length > 0) return { estado: "cambios", tablas };
  return fallo ? { estado: "sin_sincronizar", motivo: fallo } : { estado: "al_dia" };
}
