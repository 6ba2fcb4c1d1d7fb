// Varias respuestas viajan juntas en una columna, como las casillas de un trámite: de dos personas que cambian respuestas
// distintas quedan las de ambas.
import { esRegistro, texto } from "../leer";

/** Lo que se desmarca o se vacía queda escrito así. */
export const JUNTAS: Readonly<Record<string, string>> = {
  val_estado: "checklist",
  sup_informe: "checklist",
  informe_residente: "opciones",
};

export type Respuestas = Readonly<Record<string, unknown>>;

export function respuestasDe(guardadas: unknown): Respuestas {
  try {
    const respuestas: unknown = JSON.parse(texto(guardadas));
    return esRegistro(respuestas) ? respuestas : {};
  } catch {
    return {};
  }
}

export const distintas = (una: unknown, otra: unknown): boolean =>
  JSON.stringify(una || "") !== JSON.stringify(otra || "");

/** Con lo que había antes de los dos; nulo si cambiaron la misma, y hay que elegir. */
export function juntarRespuestas(antes: unknown, una: unknown, otra: unknown): string | null {
  const [habia, suyas, mias] = [antes, una, otra].map(respuestasDe) as [Respuestas, Respuestas, Respuestas];
  const cambio = (version: Respuestas, cual: string) => distintas(version[cual], habia[cual]);
  const todas = Object.keys({ ...habia, ...suyas, ...mias });
  if (todas.some(cual => cambio(suyas, cual) && cambio(mias, cual) && distintas(suyas[cual], mias[cual])))
    return null;
  return JSON.stringify(
    Object.fromEntries(todas.map(cual => [cual, cambio(mias, cual) ? mias[cual] : suyas[cual]])),
  );
}
