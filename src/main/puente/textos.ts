// El motor habla de hojas y celdas; la pantalla, de pantallas, campos y la barra de períodos.
import type { ResultadoMotor } from "@marevia/engine/tipos";
import { numero } from "@marevia/shared/base/leer";
import { cifra } from "@marevia/shared/texto/formato-num";

export const NOMBRE_PANTALLA = {
  Proyecto: "Proyecto",
  Partidas: "Partidas y APU",
  APU: "Partidas y APU",
  Recursos: "Recursos",
  Metrados: "Metrados",
  Contrato: "Contrato",
  Modificaciones: "Modificaciones",
  Avances: "Avances",
  Programa: "Programa",
  Polinomica: "Polinómica",
  Reajuste: "Reajuste",
  Calendario: "Calendario valorizado",
  Valorizacion: "Valorización",
  Cierres: "Cierres",
  CierreDetalle: "Detalle de cierres",
  Cobros: "Cobros",
  Costos: "Costos",
  Panel: "Panel",
  Revision: "Revisión",
  Revisión: "Revisión",
  Liquidacion: "Liquidación",
  Cierre: "Cierre",
} as const;

const HOJA = `(${Object.keys(NOMBRE_PANTALLA).join("|")})`;
/** Así «Cierre» no se toma de «Cierres»: también termina el nombre ante una vocal con tilde. */
const FIN = "(?![\\wáéíóú])";
const pantalla = (hoja: string): string => NOMBRE_PANTALLA[hoja as keyof typeof NOMBRE_PANTALLA];

type Cambio = readonly [patron: string | RegExp, nuevo: string | ((...partes: string[]) => string)];

/** En este orden: cada uno cuenta con que los anteriores ya pasaron. */
const CAMBIOS: readonly Cambio[] = [
  ["elija el período de corte en el Panel", "elija el período de corte en la barra de período"],
  ["Elija en el Panel un período de corte", "Elija en la barra de período un período de corte"],
  ["en la celda de la derecha", "en la barra de períodos"],
  [
    "fecha fuera del plazo vigente (registre la ampliación en Proyecto)",
    "fecha posterior al término vigente. Si la obra está atrasada, active «Obra atrasada» en Proyecto; el plazo solo cambia con una ampliación aprobada (Ampliaciones de plazo)",
  ],
  ["Detalle cierres", "Detalle de cierres"],
  ["Revise esas hojas", "Revise esas pantallas"],
  ["(¿se ordenó la hoja?)", "(¿se cambió su orden?)"],
  ["definidas para esta celda", "definidas para este campo"],
  [new RegExp(`\\bLa hoja ${HOJA} ya tiene datos`, "g"), (_, hoja) => `${pantalla(hoja!)} ya tiene datos`],
  [
    new RegExp(`\\bcomplete la hoja ${HOJA}${FIN}`, "g"),
    (_, hoja) => `complete la pantalla ${pantalla(hoja!)}`,
  ],
  [
    new RegExp(`\\b(en|de|a) la hoja ${HOJA}${FIN}`, "g"),
    (_, nexo, hoja) => `${nexo} la pantalla ${pantalla(hoja!)}`,
  ],
  [
    new RegExp(`\\b(la|La) hoja ${HOJA}${FIN}`, "g"),
    (_, articulo, hoja) => `${articulo} pantalla ${pantalla(hoja!)}`,
  ],
];

const PUEDE_CAMBIAR = /hoja|celda|Panel|Detalle cierres|registre la ampliación en Proyecto/;

export function textoApp<T extends string | null | undefined>(texto: T): T {
  if (!texto || !PUEDE_CAMBIAR.test(texto)) return texto;
  return CAMBIOS.reduce<string>((t, [patron, nuevo]) => t.replaceAll(patron, nuevo as string), texto) as T;
}

/** La nota al pie de la valorización, con el avance como lo dicen sus tablas. */
export function notaValorizacion({ valorizacion }: Pick<ResultadoMotor, "valorizacion">): string {
  const { nota, totales } = valorizacion;
  const [acumulado, vigente] = [numero(totales.m_acum), numero(totales.mvig)];
  const avance = acumulado === null || !vigente ? "" : `${cifra((100 * acumulado) / vigente)}%`;
  return textoApp(nota).replace(/(?<=^Avance acumulado: )[\d.,]+%/, leido => avance || leido);
}

/**
 * Los mismos datos con todos sus textos reescritos. No modifica lo que recibe, que suele ser del motor o de
 * la base de datos: copia solo los registros donde cambia algo.
 */
export function textosVista<T>(valor: T): T {
  if (typeof valor === "string") return textoApp(valor as string) as T;
  if (typeof valor !== "object" || valor === null || ArrayBuffer.isView(valor)) return valor;
  let copia: Record<string, unknown> | undefined;
  for (const campo in valor) {
    const antes = valor[campo];
    const ahora = textosVista(antes);
    if (ahora === antes) continue;
    copia ??= (Array.isArray(valor) ? [...valor] : { ...valor }) as Record<string, unknown>;
    copia[campo] = ahora;
  }
  return (copia ?? valor) as T;
}
