// Los ajustes del programa que esta pantalla lee y cambia.

import {
  type ContextoInternacional,
  normalizarConfigInternacional,
} from "@marevia/shared/texto/internacional";
import { fijarEstado } from "../../nucleo/estado";
import { invocarConAviso } from "../../nucleo/peticiones";
import { type AjusteTema, elegirTema } from "../../nucleo/tema";

export interface Ajustes extends Partial<ContextoInternacional> {
  tema?: AjusteTema;
  usuario?: string;
  empresaNombre?: string;
  empresaRuc?: string;
  empresaSub?: string;
  empresaLogo?: string;
  marcaSoftwareReportes?: boolean;
  reportesSinPreguntar?: boolean;
  iaPanelAbierto?: boolean;
  /** De dónde llegan las versiones nuevas. */
  canal?: "estable" | "beta";
}

export type CambiarAjustes = (cambio: Ajustes) => Promise<boolean>;

export interface PropsSeccion {
  ajustes: Ajustes;
  cambiar: CambiarAjustes;
}

export const leerAjustes = (): Promise<Ajustes | null> => invocarConAviso<Ajustes>("app:settings:get");

/** Los ajustes como quedaron, o null si no se guardaron; lo que cambia el aspecto se aplica al momento. */
export async function guardarAjustes(cambio: Ajustes): Promise<Ajustes | null> {
  const nuevos = await invocarConAviso<Ajustes>("app:settings:set", cambio);
  if (!nuevos) return null;
  fijarEstado(normalizarConfigInternacional(nuevos));
  if (cambio.tema) elegirTema(cambio.tema);
  return nuevos;
}
