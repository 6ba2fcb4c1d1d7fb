// Qué grupos lista el menú y cuáles pliega para caber en la ventana.

import { PERFILES } from "@marevia/shared/programa/perfiles";
import type { EstadoApp } from "../nucleo/estado";
import {
  disponibleInternacional,
  FICHAS_PANTALLA,
  type FichaPantalla,
  GRUPOS_CON_OBRA,
  GRUPOS_NAV,
  type GrupoNav,
} from "./fichas";

// Las medidas que da la hoja de estilos del menú.
const ALTO_TITULO = 36;
const ALTO_ITEM = 35;
const ALTO_MARGEN = 8;

export interface GrupoListado {
  id: GrupoNav;
  titulo: string;
  pantallas: readonly FichaPantalla[];
}

/** La pantalla que representa a otra en el menú. */
export const representante = ({ id, padre, hermana }: FichaPantalla): string => padre ?? hermana ?? id;

type Contexto = Pick<
  EstadoApp,
  "perfilTrabajo" | "mostrarTodas" | "modoInternacional" | "internacionalObraCompleta"
>;

/** Si el menú lista la pantalla mientras se muestra `actual`. */
export function listada(ficha: FichaPantalla, actual: FichaPantalla, contexto: Contexto): boolean {
  const { id, oculta, hermana, perfil = "Residente" } = ficha;
  if (oculta || hermana) return false;
  if (contexto.modoInternacional) return disponibleInternacional(id, contexto.internacionalObraCompleta);
  const alcanza = PERFILES.indexOf(contexto.perfilTrabajo) >= PERFILES.indexOf(perfil);
  return alcanza || contexto.mostrarTodas || id === (actual.padre ?? actual.id);
}

export const gruposListados = (actual: FichaPantalla, abierta: boolean, contexto: Contexto): GrupoListado[] =>
  GRUPOS_NAV.filter(({ id }) => id !== "sistema" && (abierta || !GRUPOS_CON_OBRA.has(id)))
    .map(grupo => ({
      ...grupo,
      pantallas: FICHAS_PANTALLA.filter(f => f.grupo === grupo.id && listada(f, actual, contexto)),
    }))
    .filter(({ pantallas }) => pantallas.length > 0);

/** Pliega los grupos más alejados del actual, nunca el actual, hasta que la lista quepa. */
export function plegarGrupos(
  grupos: readonly Pick<GrupoListado, "id" | "pantallas">[],
  grupoActual: string,
  altoDisponible: number,
): string[] {
  const puesto = Math.max(
    0,
    grupos.findIndex(({ id }) => id === grupoActual),
  );
  const candidatos = grupos
    .map((grupo, i) => ({ ...grupo, distancia: Math.abs(i - puesto) }))
    .filter(({ distancia }) => distancia > 0)
    .sort((a, b) => b.distancia - a.distancia);
  const alto = grupos.reduce((suma, g) => suma + ALTO_TITULO + ALTO_ITEM * g.pantallas.length, ALTO_MARGEN);
  const plegados: string[] = [];
  let sobra = alto - altoDisponible;
  for (const { id, pantallas } of candidatos) {
    if (sobra <= 0) break;
    plegados.push(id);
    sobra -= ALTO_ITEM * pantallas.length;
  }
  return plegados;
}
