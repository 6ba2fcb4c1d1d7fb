// Los ajustes del programa que esta pantalla lee y cambia.

import { normalizarConfigInternacional } from "@marevia/shared/texto/internacional";
import type { Respuestas } from "../../../respuestas";
import { fijarEstado } from "../../nucleo/estado";
import { invocarConAviso } from "../../nucleo/peticiones";
import { elegirTema } from "../../nucleo/tema";

export type Ajustes = Partial<Respuestas["app:settings:get"]>;
export type CambiarAjustes = (cambio: Ajustes) => Promise<boolean>;

export interface PropsSeccion {
  ajustes: Ajustes;
  cambiar: CambiarAjustes;
}

export const leerAjustes = (): Promise<Ajustes | null> => invocarConAviso("app:settings:get");

/** Los ajustes como quedaron, o null si no se guardaron; lo que cambia el aspecto se aplica al momento. */
export async function guardarAjustes(cambio: Ajustes): Promise<Ajustes | null> {
  const nuevos = await invocarConAviso("app:settings:set", cambio);
  if (!nuevos) return null;
  fijarEstado(normalizarConfigInternacional(nuevos));
  if (cambio.tema) elegirTema(cambio.tema);
  return nuevos;
}
