// Lo que se lee antes de escribir en la planilla lo que sale de un plano.

import type { Respuestas } from "../../../../main/ipc/respuestas";
import { textoConteo } from "../../../nucleo/formato";

export type PreviaPlano = Respuestas["planos:vistaPrevia"];

const filas = (n: number): string => textoConteo(n, "fila", "filas");

const unirConY = (partes: readonly string[]): string =>
  partes.length < 2 ? (partes[0] ?? "") : `${partes.slice(0, -1).join(", ")} y ${partes.at(-1)}`;

export function textoConfirmacionImportar(
  { resumen, manuales }: Pick<PreviaPlano, "resumen" | "manuales">,
  quitarAusentes: boolean,
  reemplazarManuales: boolean,
): string {
  const { nuevas, cambian, reemplazadas, ausentes } = resumen;
  const aMano = manuales.reduce((suma, { filas }) => suma + filas, 0);
  const partes = [
    nuevas > 0 && `agregará ${filas(nuevas)}`,
    cambian > 0 && `actualizará ${filas(cambian)}`,
    reemplazadas > 0 && `reemplazará ${filas(reemplazadas)} de la importación anterior`,
    reemplazarManuales &&
      aMano > 0 &&
      `reemplazará ${textoConteo(aMano, "fila manual preexistente", "filas manuales preexistentes")}`,
    quitarAusentes &&
      ausentes > 0 &&
      `quitará ${textoConteo(ausentes, "fila que ya no sale del plano", "filas que ya no salen del plano")}`,
  ].filter(parte => parte !== false);
  const hace =
    partes.length > 0
      ? `Marevia ${unirConY(partes)} en Metrados. Puede deshacerlo con Ctrl+Z.`
      : "Marevia actualizará el nombre del archivo en «Plano / sustento» de las filas ya importadas. Puede deshacerlo con Ctrl+Z.";
  if (aMano === 0 || reemplazarManuales) return hace;
  const lista = manuales.map(({ par, filas: n }) => `${par} (${filas(n)})`).join(", ");
  return `${hace}\n\nATENCIÓN: ${lista} ya tiene planilla manual en Metrados y las filas del plano se sumarán a ella. Si desea sustituir la planilla manual, cancele y elija «Reemplazar la planilla manual existente» en la vista previa.`;
}
