// A dónde va cada partida importada y cuánto se importará.

import type { DestinoImportado, PartidaImportada } from "../../../../common/metrados-importar";
import { unidadNormal } from "../../../../common/metrados-planilla";
import type { Respuestas } from "../../../../main/ipc/respuestas";
import { esPartida } from "../arbol/nodos";
import type { NodoMetrados } from "../datos";

export type Fuente = NonNullable<Respuestas["metrados:importarLeer"]>;
export type FuentePlanilla = Extract<Fuente, { tipo: "planilla" }>;
export type FuenteObra = Extract<Fuente, { tipo: "obra" }>;
export type RevisionPlanilla = Extract<Respuestas["metrados:importarRevisar"], { tipo: "planilla" }>;

/** Lo elegido para cada partida importada, por su clave: `usar:` y un código, `nueva` u `omitir`. */
export type Decisiones = Readonly<Record<string, string>>;

interface PorImportar {
  readonly clave: string;
  readonly und: string;
  readonly destino: DestinoImportado;
}

const SIN_DECIDIR = "";
const usar = (cod: string): string => `usar:${cod}`;

/** Lo elegido o, mientras no se elija, lo que propone el programa; una partida parecida espera respuesta. */
export function decisionActual({ clave, destino }: PorImportar, decisiones: Decisiones): string {
  const elegida = decisiones[clave];
  if (elegida !== undefined) return elegida;
  if (destino.tipo === "nueva") return "nueva";
  return destino.tipo === "posible" ? SIN_DECIDIR : usar(destino.cod);
}

type Opcion = readonly [valor: string, rotulo: string];

/** Las partidas de destino, por su unidad: una lista por fila revisada las recorrería todas cada vez. */
export function opcionesPorUnidad(arbol: readonly NodoMetrados[], subp: string): PorUnidad {
  const porUnidad = new Map<string, Opcion[]>();
  for (const nodo of arbol) {
    if (!esPartida(nodo) || nodo.cod === null || (subp !== "" && nodo.subp !== subp)) continue;
    const unidad = unidadNormal(nodo.und);
    const opciones = porUnidad.get(unidad) ?? [];
    opciones.push([usar(nodo.cod), `${nodo.item} ${nodo.desc}`]);
    porUnidad.set(unidad, opciones);
  }
  return porUnidad;
}

/** Las que no dependen de las partidas de la obra. */
function opcionesPropias({ destino }: PorImportar, conOmitir: boolean): Opcion[] {
  const fijas: Opcion[] = [
    ["nueva", "Crear como partida nueva"],
    ...(conOmitir ? [["omitir", "No importar"] as const] : []),
  ];
  if (destino.tipo === "nueva") return fijas;
  const nombre = `${destino.item} ${destino.desc}`;
  return destino.tipo === "existe"
    ? [[usar(destino.cod), nombre], ...fijas]
    : [[SIN_DECIDIR, `Elija: ¿es ${nombre}?`], [usar(destino.cod), `Sí, usar ${nombre}`], ...fijas];
}

type PorUnidad = ReadonlyMap<string, readonly Opcion[]>;
const deSuUnidad = ({ und }: PorImportar, porUnidad: PorUnidad): readonly Opcion[] =>
  porUnidad.get(unidadNormal(und)) ?? [];

export function opcionesDestino(
  partida: PorImportar,
  porUnidad: PorUnidad,
  conOmitir: boolean,
): readonly Opcion[] {
  const propias = opcionesPropias(partida, conOmitir);
  const otras = deSuUnidad(partida, porUnidad).filter(([valor]) => !propias.some(([suyo]) => suyo === valor));
  return [...propias, ...otras];
}

export const rotuloDestino = (valor: string, partida: PorImportar, porUnidad: PorUnidad): string =>
  [opcionesPropias(partida, true), deSuUnidad(partida, porUnidad)]
    .map(opciones => opciones.find(([suyo]) => suyo === valor)?.[1])
    .find(Boolean) ?? "";

export interface ResumenImportacion {
  partidas: number;
  filas: number;
  sinDecidir: number;
}

export function resumenImportacion(
  porImportar: readonly (PorImportar & { readonly n: number })[],
  decisiones: Decisiones,
): ResumenImportacion {
  const valores = porImportar
    .map(partida => ({ n: partida.n, valor: decisionActual(partida, decisiones) }))
    .filter(({ n, valor }) => n > 0 && valor !== "omitir");
  return {
    partidas: valores.length,
    filas: valores.reduce((suma, { n }) => suma + n, 0),
    sinDecidir: valores.filter(({ valor }) => valor === SIN_DECIDIR).length,
  };
}

const HOLGURA = 0.011;

/** Si lo calculado concuerda con la planilla de origen. */
export function controlPartida(
  partida: PartidaImportada,
  decisiones: Decisiones,
): { texto: string; clase?: string } {
  const { filas, totalExcel, totalCalc, destino, aviso } = partida;
  const seUsa = destino.tipo === "nueva" ? null : usar(destino.cod);
  if (aviso && (seUsa === null || decisionActual(partida, decisiones) === seUsa))
    return { texto: aviso, clase: "est-rev" };
  if (filas.length === 0) return { texto: "Sin filas" };
  const porRevisar = filas.filter(({ cuadra, error }) => cuadra === false || error).length;
  if (porRevisar > 0)
    return { texto: `${porRevisar} ${porRevisar === 1 ? "fila" : "filas"} por revisar`, clase: "est-rev" };
  return totalExcel !== null && totalCalc !== null && Math.abs(totalExcel - totalCalc) > HOLGURA
    ? { texto: "Total no cuadra", clase: "est-rev" }
    : { texto: "Cuadra", clase: "est-ok" };
}

/** Como las nombra la hoja de cálculo: A, Z, AA. */
export function letraColumna(indice: number): string {
  const letra = String.fromCharCode(65 + (indice % 26));
  return indice < 26 ? letra : letraColumna(Math.floor(indice / 26) - 1) + letra;
}
