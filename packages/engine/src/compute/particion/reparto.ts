// Cómo se llena cada partida: sus documentos en orden, y el costo directo de la partida sin perder un céntimo.
import { r2, roundHalfAwayFromZero } from "@marevia/shared/base/round";
import { NAE } from "../../util/xl";
import type { Anteriores } from "./historia";
import type { Porcion, SegmentoParte } from "./segmentos";
import type { Valorizado, ValorizadoFila } from "./valorizado";

export type Segmentos = readonly SegmentoParte[];

export type Recibir = (s: SegmentoParte, porcion: Porcion) => void;

/** Restar una cantidad de otra parecida deja un error que, por su precio, cambia un céntimo. */
const resta = (a: number, b: number): number => (b === 0 ? a : roundHalfAwayFromZero(a - b, 9));

/** Llena los tramos en orden; lo que pasa de todos ellos no se atribuye. */
function llenar(segmentos: Segmentos, cantidad: number): number[] {
  let resto = Math.max(0, cantidad);
  return segmentos.map(s => {
    const parte = Math.min(resto, s.limite);
    resto = resta(resto, parte);
    return parte;
  });
}

const diferencia = (ahora: number, antes: number): number =>
  ahora === antes ? 0 : roundHalfAwayFromZero(ahora - antes, 6);

const costo = (s: SegmentoParte, ahora: number, antes: number): number =>
  ahora === antes ? 0 : r2(r2(ahora * s.pu) - r2(antes * s.pu));

/** El tramo que se lleva la diferencia de redondeo de la partida. */
function quienAjusta(segmentos: Segmentos, porciones: readonly Porcion[]): Porcion {
  const principal = porciones.find((p, i) => segmentos[i]!.tipo === "OP" && p.cant !== 0);
  return principal ?? porciones.findLast(p => p.cant !== 0) ?? porciones[0]!;
}

function repartirEntreVarios(
  segmentos: Segmentos,
  { cd, qn, qant }: ValorizadoFila,
  anteriores: Anteriores | null | undefined,
): Porcion[] {
  const ahora = llenar(segmentos, qn);
  const antes = anteriores ? segmentos.map(s => anteriores.get(s.id) ?? 0) : llenar(segmentos, qant);
  const porciones = segmentos.map((s, i): Porcion => {
    const [acum, previo] = [ahora[i]!, antes[i]!];
    return { cant: diferencia(acum, previo), cd: costo(s, acum, previo), acum };
  });
  const resto = r2(cd - porciones.reduce((s, p) => s + p.cd, 0));
  if (resto !== 0) {
    const ajusta = quienAjusta(segmentos, porciones);
    ajusta.cd = r2(ajusta.cd + resto);
  }
  return porciones;
}

/** Una partida con un solo documento le deja todo su costo directo. */
function porcionUnica(
  s: SegmentoParte,
  { cd, qn, qant }: ValorizadoFila,
  anteriores: Anteriores | null | undefined,
): Porcion {
  const hasta = (cantidad: number) => Math.min(Math.max(0, cantidad), s.limite);
  const acum = hasta(qn);
  const previo = anteriores ? (anteriores.get(s.id) ?? 0) : hasta(qant);
  return { cant: diferencia(acum, previo), cd: r2(cd), acum };
}

export function repartirValorizado(
  segmentos: readonly Segmentos[],
  valorizado: Valorizado,
  anteriores: Anteriores | null | undefined,
  recibir: Recibir,
): void {
  for (const [fila, v] of valorizado) {
    if (v.cdErr) throw NAE;
    const suyos = segmentos[fila - 1] ?? [];
    if (suyos.length === 1) recibir(suyos[0]!, porcionUnica(suyos[0]!, v, anteriores));
    else if (suyos.length > 1) {
      repartirEntreVarios(suyos, v, anteriores).forEach((p, i) => {
        recibir(suyos[i]!, p);
      });
    }
  }
}
