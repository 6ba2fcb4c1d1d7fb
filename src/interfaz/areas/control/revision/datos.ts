// Lo que la Revisión separa: lo que impide cerrar, lo que conviene ver y lo que está bien.

import type { Vistas } from "../../../../respuestas";
import { type Lugar, loQueNombra, lugarEn } from "../../../nucleo/lugares";
import { pantallaDeHoja } from "../../../textos/hojas";

export type DatosRevision = Vistas["revision"];
export type Comprobacion = DatosRevision["revision"]["checks"][number];
export type FilaPorRevisar = DatosRevision["filas"][number];

/** Una comprobación reúne causas de varias pantallas y dice «→ Reajuste»: ahí se corrige la primera. */
export function dondeSeCorrige({
  comprobacion,
  criterio,
  hoja,
}: Pick<Comprobacion, "comprobacion" | "criterio" | "hoja">): Lugar | null {
  const dicho = lugarEn(comprobacion);
  const pantalla = pantallaDeHoja(hoja);
  if (dicho && (comprobacion.includes("→") || dicho.pantalla === pantalla)) return dicho;
  const params = pantalla && loQueNombra(pantalla, hoja, `${comprobacion} ${criterio}`);
  return pantalla && params ? { nombre: hoja, pantalla, params } : null;
}

const CODIGOS = /(?<![\p{L}\d,.])(?:[\p{L}\d]+(?:[-./][\p{L}\d]+)+|V\d+)/gu;
const MONOMIO = /monomio (\d+)/g;
const PERIODO = /período (\d+)/i;

/** La pantalla abre la fila que dice la comprobación: «CF-0001», «01.02.02», «V1», «monomio 3» o «período 2». */
export function conSuFila(
  lugar: Lugar,
  { comprobacion }: Pick<Comprobacion, "comprobacion">,
  partidas: readonly string[] = [],
): Lugar {
  const dichos = comprobacion.match(CODIGOS) ?? [];
  const par = lugar.pantalla === "partidas" ? dichos.find(codigo => partidas.includes(codigo)) : undefined;
  const monomios = [...comprobacion.matchAll(MONOMIO)].map(([, num]) => Number(num));
  const per = PERIODO.exec(comprobacion)?.[1];
  const fila = par ? { par } : { codigos: [...dichos, ...monomios], ...(per && { per: Number(per) }) };
  return { ...lugar, params: { ...lugar.params, ...fila } };
}

interface Grupo {
  titulo: string;
  checks: readonly Comprobacion[];
}

/** En el orden en que se atienden; ninguno vacío. */
export function gruposPendientes(checks: readonly Comprobacion[]): Grupo[] {
  const pendientes = checks.filter(({ estado }) => estado !== "OK");
  const bloquean = pendientes.filter(({ bloquea }) => bloquea === "Sí");
  const resto = pendientes.filter(({ bloquea }) => bloquea !== "Sí");
  const informativas = resto.filter(({ estado }) => estado === "Informativo");
  const observaciones = resto.filter(({ estado }) => estado !== "Informativo");
  return [
    { titulo: `Bloquean el cierre (${bloquean.length})`, checks: bloquean },
    { titulo: `Observaciones (${observaciones.length})`, checks: observaciones },
    { titulo: `Informativas (${informativas.length})`, checks: informativas },
  ].filter(grupo => grupo.checks.length > 0);
}

/** La línea que resume si se puede cerrar. */
export function lineaEstado({ revision, cierre }: Pick<DatosRevision, "revision" | "cierre">): {
  texto: string;
  correcto: boolean;
} {
  const bloqueos = Number(revision.bloqueos) || 0;
  if (bloqueos === 0 && !cierre.listo)
    return {
      texto: `Sin bloqueos de datos. ${cierre.estado}`,
      correcto: /ya cerrado/i.test(cierre.estado),
    };
  return { texto: revision.mensaje, correcto: bloqueos === 0 };
}
