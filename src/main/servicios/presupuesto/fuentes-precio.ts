// De dónde tomó el programa el precio de un recurso.
import type { FilaParcial } from "../../db/filas/filas-db";
import type { ObraSesion } from "../../db/sesion";

export const PROMEDIO = "Promedio de cotizaciones";
export const MENOR = "Menor cotización";
export const FUENTE_MANO_OBRA = "Cálculo de mano de obra (tabla de la obra)";
export const FUENTE_EQUIPOS = "Costo horario de equipos (HM)";

const laPusoElPrograma = (fuente: unknown): boolean =>
  [`${PROMEDIO} (`, `${MENOR} (`, FUENTE_MANO_OBRA, FUENTE_EQUIPOS].some(suya =>
    String(fuente).startsWith(suya),
  );

/** Un precio escrito a mano ya no sale de donde el programa tomó el anterior. */
export const sinFuenteAnterior = (
  { db }: ObraSesion,
  filas: readonly FilaParcial[],
): readonly FilaParcial[] =>
  filas.map(fila => {
    const previa = typeof fila.id === "string" ? db.obtener("recursos", fila.id) : null;
    const { precio, fuente } = { ...previa, ...fila };
    // El formulario envía también lo que no se tocó.
    const sigue = previa && precio !== previa.precio && fuente === previa.fuente;
    return sigue && laPusoElPrograma(fuente) ? { ...fila, fuente: null } : fila;
  });
