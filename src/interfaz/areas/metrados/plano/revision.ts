// Qué relación tiene un plano con lo que ya se importó.

import type { OpcionesImportarPlano } from "@marevia/shared/metrados/planos";
import { textoConteo } from "../../../nucleo/formato";
import type { VistaPlano } from "./asignaciones";

/**
 * Works out how a freshly read plan relates to what was imported before, and puts that relation
 * into words. revisionInicial makes the first guess from the earlier imports and the remembered
 * paths, and the Revision it returns is what the other functions take as input. opcionesRevision,
 * notaRevision and textoIncluir turn that state into texts for the user, while opcionesIdentidad
 * turns it into the identity fields of an import request. They all find the import of this same
 * file through importacionMisma with the same recordada, so the texts and the request speak of the
 * same import. Nothing here keeps state or calls a service.
 */
export type ImportacionAnterior = VistaPlano["anteriores"][number];

/** Vacío: aún no se decide. Una revisión nombra a la importación que corrige. */
export type ModoRevision = "" | "mismo" | "distinto" | `rev:${string}`;

/**
 * modo and incluir are answers; recordada and otraRuta are facts that revisionInicial works out
 * when the plan is read. recordada must travel with the state, because importacionMisma needs it
 * again each time a text or a request is built.
 */
export interface Revision {
  modo: ModoRevision;
  /** Con qué nombre se importó antes este archivo, si no fue con el suyo. */
  recordada: string | null;
  /** Desde dónde se importó el que se llama igual, si no es este archivo. */
  otraRuta: string | null;
  /** En una revisión, también se actualizan las filas de este mismo archivo. */
  incluir: boolean;
}

/**
 * Both the fingerprint and the file name go into the value, since two earlier imports may share a
 * name: «A.dxf» with fingerprint f1 gives "rev:f1|A.dxf", and with f2 it gives "rev:f2|A.dxf".
 */
export const valorRevision = ({ huella, archivo }: ImportacionAnterior): ModoRevision =>
  `rev:${huella}|${archivo}`;

/**
 * The value is never taken apart: each import is encoded again and compared, so a "|" inside a
 * file name does no harm. The modes "", "mismo" and "distinto" lack the "rev:" prefix and
 * therefore give undefined.
 */
const importacionRevisada = (
  modo: ModoRevision,
  anteriores: readonly ImportacionAnterior[],
): ImportacionAnterior | undefined => anteriores.find(anterior => valorRevision(anterior) === modo);

/** La importación de este mismo archivo. */
export const importacionMisma = (
  anteriores: readonly ImportacionAnterior[],
  recordada: string | null,
): ImportacionAnterior | undefined =>
  anteriores.find(
    ({ archivo, mismoDibujo, mismoArchivo }) =>
      recordada !== null && archivo === recordada && mismoDibujo && !mismoArchivo,
  ) ?? anteriores.find(({ mismoArchivo }) => mismoArchivo);

/**
 * Slash direction and letter case do not count: "C:\Obra\A.dxf" and "c:/obra/a.dxf" both become
 * "c:/obra/a.dxf".
 */
const comparable = (ruta: string): string => ruta.replaceAll("\\", "/").toLowerCase();
const mismaRuta = (a: string, b: string): boolean => comparable(a) === comparable(b);

/**
 * Two opposite lookups, from a path to the name its import was given and from that name back to a
 * path. Null means that nothing is remembered, and revisionInicial then treats the origin as
 * unknown, not as different.
 */
export interface Recuerdos {
  identidadDe(ruta: string): string | null;
  rutaDe(identidad: string): string | null;
}

/** Las que pueden ser una versión anterior de este archivo. */
const versiones = (anteriores: readonly ImportacionAnterior[]): readonly ImportacionAnterior[] =>
  anteriores.filter(({ puedeSerVersion }) => puedeSerVersion);

/** Lo que se supone de un plano recién leído. */
export function revisionInicial(
  { ruta, anteriores }: Pick<VistaPlano, "ruta" | "anteriores">,
  recuerdos: Recuerdos,
): Revision {
  // A remembered name counts only while an earlier import still carries it, comes from the same
  // drawing and is not already flagged as this file. With nothing remembered, guardada is null,
  // equals no file name, and recordada ends up null too.
  const guardada = recuerdos.identidadDe(ruta);
  const sigue = anteriores.some(
    ({ archivo, mismoDibujo, mismoArchivo }) => archivo === guardada && mismoDibujo && !mismoArchivo,
  );
  const recordada = sigue ? guardada : null;
  const misma = importacionMisma(anteriores, recordada);
  // The path is looked up by the name of the import that was found, which under a remembered name
  // is not the name of the file being read.
  const previa = misma ? recuerdos.rutaDe(misma.archivo) : null;
  const desdeAqui = previa !== null && mismaRuta(previa, ruta);
  // Set only when a path is remembered and it is another one. An unknown path leaves null, so modo
  // becomes "mismo" without asking, but incluir stays false unless there is a recordada. For
  // example, «A.dxf» remembered from "D:/uno/A.dxf" and now read from "D:/dos/A.dxf" gives
  // otraRuta "D:/uno/A.dxf" and modo "", so the user has to choose.
  const otraRuta = previa !== null && !desdeAqui ? previa : null;
  return {
    modo: misma ? (otraRuta ? "" : "mismo") : versiones(anteriores).length > 0 ? "" : "distinto",
    recordada,
    otraRuta,
    incluir: misma !== undefined && (recordada !== null || desdeAqui),
  };
}

type Identidad = Pick<
  OpcionesImportarPlano,
  "distinto" | "nombre" | "revisionDe" | "revisionHuella" | "incluirMismo"
>;

export function opcionesIdentidad(
  { modo, recordada, incluir }: Revision,
  anteriores: readonly ImportacionAnterior[],
): Partial<Identidad> {
  // A distinct plan sends this flag alone; naming an earlier import beside it would contradict it.
  if (modo === "distinto") return { distinto: true };
  // In mode "mismo" only nombre is filled and both revision fields are null. In a revision,
  // revisionDe and revisionHuella go together, because the name alone may fit several imports.
  // incluirMismo needs three things at once: a revised import, an import of this same file and the
  // ticked box.
  const misma = importacionMisma(anteriores, recordada);
  const revisada = importacionRevisada(modo, anteriores);
  return {
    nombre: misma?.archivo ?? null,
    revisionDe: revisada?.archivo ?? null,
    revisionHuella: revisada?.huella ?? null,
    incluirMismo: revisada !== undefined && misma !== undefined && incluir,
  };
}

// ——— Lo que se lee ———

const filas = (n: number): string => textoConteo(n, "fila", "filas");

const nombrar = (anteriores: readonly ImportacionAnterior[]): string =>
  anteriores.map(({ archivo }) => `«${archivo}»`).join(", ");

/** «Plano (2).dxf» */
const conNumero = (archivo: string): string => archivo.replace(/(\.[a-z0-9]{1,5})?$/i, " (2)$1");

type Opcion = readonly [ModoRevision, string];

export function opcionesRevision(
  { modo, recordada }: Revision,
  anteriores: readonly ImportacionAnterior[],
): Opcion[] {
  // misma is an element of anteriores itself, not a copy, which is why the filter below can leave
  // it out by comparing references. It already has its own "mismo" option.
  const misma = importacionMisma(anteriores, recordada);
  const cuantas = (archivo: string) => anteriores.filter(otra => otra.archivo === archivo).length;
  const revisiones = anteriores
    .filter(anterior => anterior !== misma)
    .map((anterior): Opcion => {
      // filas is renamed to n so that it does not hide the filas function that words the count.
      const { archivo, huella, mismoDibujo, puedeSerVersion, filas: n } = anterior;
      // The fingerprint is shown only when the name would not tell two options apart, that is,
      // when more than one import carries it.
      const cual = cuantas(archivo) > 1 ? ` [${huella}]` : "";
      const dibujo = mismoDibujo
        ? "mismo dibujo de origen"
        : puedeSerVersion
          ? "con los mismos elementos"
          : "otro dibujo";
      return [
        valorRevision(anterior),
        `Es una revisión de «${archivo}»${cual} (${filas(n)}, ${dibujo}): actualiza esas filas`,
      ];
    });
  // The "Elija…" entry exists only while modo is "", so it drops out of the list once something is
  // chosen. "distinto" is offered in every case, with a wording that depends on whether an import
  // of this same file exists.
  return [
    ...(modo === "" ? [["", "Elija qué es este archivo…"] as const] : []),
    ...(misma
      ? [
          [
            "mismo",
            `Es el mismo plano: actualiza ${misma.filas === 1 ? "su fila" : `sus ${misma.filas} filas`} de «${misma.archivo}»`,
          ] as const,
        ]
      : []),
    [
      "distinto",
      misma
        ? "Es otro plano que se llama igual (p. ej., de otra carpeta): sus filas se agregan aparte"
        : "No: es un plano distinto (sus filas se agregan)",
    ],
    ...revisiones,
  ];
}

export function notaRevision(
  { modo, recordada, otraRuta }: Revision,
  { anteriores, archivo }: Pick<VistaPlano, "anteriores" | "archivo">,
): string {
  const misma = importacionMisma(anteriores, recordada);
  // revisionInicial leaves modo empty for two reasons, and each has its text: the same name
  // remembered from another path, or no import of this file but some that may be earlier versions
  // of it.
  if (modo === "")
    return misma && otraRuta
      ? `«${misma.archivo}» ya se importó desde otro archivo (${otraRuta}). Indique si este es el mismo plano (por ejemplo, su versión nueva guardada en otra carpeta) u otro plano que se llama igual.`
      : `${nombrar(versiones(anteriores))} ya tiene elementos de este dibujo en Metrados. Si este archivo es su versión nueva, elija que es una revisión: como plano distinto, las cantidades se sumarían dos veces.`;
  if (modo === "mismo") {
    const renombrado =
      misma && misma.archivo !== archivo
        ? `Este archivo se importó antes como «${misma.archivo}» porque otro plano de la planilla ya usaba su nombre. `
        : "";
    return `${renombrado}Solo cambia lo que cambió en el plano. Si este archivo es otro plano con el mismo nombre, elija «Es otro plano que se llama igual» para no reemplazar sus filas.`;
  }
  if (modo !== "distinto") {
    const revisada = importacionRevisada(modo, anteriores);
    return `Las filas de «${revisada?.archivo}» se actualizan con este plano y pasan a citarlo; lo que ya no está se quita solo si lo pide en la vista previa.`;
  }
  // From here on modo can only be "distinto". The sample name puts the number before the
  // extension: «Plano.dxf» becomes «Plano (2).dxf», and a name without an extension gets it at the
  // end.
  if (misma)
    return `Sus filas citarán un nombre propio en «Plano / sustento» (como «${conNumero(misma.archivo)}») para no mezclarse con las del otro.`;
  // This looks at mismoDibujo and not at puedeSerVersion: a shared source drawing deserves a
  // notice even where it was not enough to stop and ask. Without such imports the note is empty.
  const parientes = anteriores.filter(({ mismoDibujo }) => mismoDibujo);
  if (parientes.length === 0) return "";
  const vienen = parientes.length === 1 ? "viene" : "vienen";
  return `${nombrar(parientes)} ${vienen} del mismo dibujo de origen: puede ser una versión anterior de este archivo o una parte distinta del mismo dibujo (otro piso u otro sector). Elíjalo solo si este archivo lo reemplaza.`;
}

/** La casilla que suma a una revisión las filas de este mismo archivo; vacío si no hace falta. */
export function textoIncluir(
  { modo, recordada }: Revision,
  anteriores: readonly ImportacionAnterior[],
): string {
  const misma = importacionMisma(anteriores, recordada);
  const revisada = importacionRevisada(modo, anteriores);
  // The box makes sense only when two different groups of rows are involved, those of the revised
  // import and those already imported from this file. It is the same pair of conditions that
  // incluirMismo needs in opcionesIdentidad.
  if (!misma || !revisada) return "";
  const cuales =
    misma.filas === 1
      ? `la fila de «${misma.archivo}» (importada aparte)`
      : `las ${misma.filas} filas de «${misma.archivo}» (importadas aparte)`;
  return `También son de este archivo ${cuales}: se actualizan junto con las de «${revisada.archivo}». Si no lo marca, no se tocan.`;
}
