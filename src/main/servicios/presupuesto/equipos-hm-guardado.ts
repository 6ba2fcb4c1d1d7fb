// Las fichas de equipos en el archivo de la obra: un documento aparte de las tablas, que no sale a la nube.

import { ErrorUsuario } from "@marevia/shared/base/errores";
import { EQUIPOS_HM, EQUIPOS_HM_DANADO } from "../../db/apertura";
import type { ObraSesion } from "../../db/sesion";
import { clave, type Registro, texto } from "../filas";
import { type FichaHm, normalizarFicha } from "./equipos-hm-ficha";
import { recursoDeFicha, recursosEquipo } from "./equipos-hm-recursos";

interface Leidas {
  fichas: FichaHm[];
  /** El documento, o alguna de sus fichas, no se entiende. */
  danado: boolean;
}

export function leerDocumento({ db }: Pick<ObraSesion, "db">): Leidas {
  const guardado = db.getLocal(EQUIPOS_HM);
  if (guardado === null) return { fichas: [], danado: false };
  const guardadas = fichasDe(guardado);
  const codigos = new Map(db.listado("recursos").map(({ id, cod }) => [id, texto(cod)]));
  const fichas =
    guardadas?.flatMap(ficha => {
      const recursoCod = codigos.get(texto(ficha.recursoId)) || ficha.recursoCod;
      return legible({ ...ficha, recursoCod }) ?? [];
    }) ?? [];
  return { fichas, danado: fichas.length !== guardadas?.length };
}

export const leerEquiposHm = (sesion: Pick<ObraSesion, "db">): FichaHm[] => leerDocumento(sesion).fichas;

function fichasDe(guardado: string): Registro[] | null {
  try {
    const { fichas } = JSON.parse(guardado);
    return Array.isArray(fichas) ? fichas : null;
  } catch {
    return null;
  }
}

function legible(ficha: Registro): FichaHm | null {
  try {
    return normalizarFicha(ficha, null, false);
  } catch {
    return null;
  }
}

/** Con el recurso de cada una, cuyo código puede cambiar. */
function guardar(sesion: ObraSesion, fichas: readonly FichaHm[]): void {
  const recursos = recursosEquipo(sesion);
  const vinculadas = fichas.map(ficha => ({ ...ficha, recursoId: recursoDeFicha(ficha, recursos)?.id }));
  sesion.db.setLocal(EQUIPOS_HM, JSON.stringify({ version: 1, fichas: vinculadas }));
}

/** Las de antes solo tienen el código: antes de cambiar uno se anota de quién era. */
export function vincularAntiguas(sesion: ObraSesion): void {
  const guardado = sesion.db.getLocal(EQUIPOS_HM);
  if (guardado === null || guardado.includes('"recursoId"')) return;
  const { fichas, danado } = leerDocumento(sesion);
  if (!danado && fichas.some(({ recursoCod }) => recursoCod !== "")) guardar(sesion, fichas);
}

/** Reemplaza la lista entera. No se deshace. */
export function escribirEquiposHm(sesion: ObraSesion, fichas: readonly FichaHm[]): void {
  const vistos = new Set<string>();
  for (const { codigo } of fichas) {
    if (vistos.has(clave(codigo)))
      throw new ErrorUsuario(`Ya existe una ficha de equipo con el código «${codigo}».`);
    vistos.add(clave(codigo));
  }
  const { db } = sesion;
  sesion.operacion(() => {
    if (leerDocumento(sesion).danado) {
      const apartado = [db.getLocal(EQUIPOS_HM_DANADO), db.getLocal(EQUIPOS_HM)].filter(
        texto => texto !== null,
      );
      db.setLocal(EQUIPOS_HM_DANADO, apartado.join("\n"));
    }
    guardar(sesion, fichas);
    // Fuera de las tablas, nadie más avisa de que la obra cambió.
    db.version++;
  });
  sesion.emit("cambio", { tablas: ["recursos"] });
}
