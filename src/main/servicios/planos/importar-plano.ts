// Lleva a las planillas de metrados lo que el usuario asignó de un plano, en un solo paso que se deshace.
import { ErrorUsuario } from "@marevia/shared/base/errores";
import { texto } from "@marevia/shared/base/leer";
import { TABLES } from "@marevia/shared/catalogo";
import type { FilaMetrado } from "@marevia/shared/metrados/metrados-planilla";
import type {
  AsignacionGrupo,
  DecisionesPlano,
  OpcionesImportarPlano,
} from "@marevia/shared/metrados/planos";
import { AVISO_PLANOS_SIN_VALIDAR } from "@marevia/shared/metrados/planos-ia";
import { cifra } from "@marevia/shared/texto/formato-num";
import type { PasoEdicion } from "../../db/ediciones";
import { ErrorValidacion } from "../../db/filas/errores";
import { mensajeUsuario } from "../../db/filas/mensaje-usuario";
import type { ObraSesion } from "../../db/sesion";
import { listaCorta } from "../item-control";
import { cambiosDe, conMetrados, type PartidaPrevia } from "./cambios-planilla";
import {
  type CamposAntes,
  type ComparacionPlano,
  huellaMedidas,
  type ImportacionAnterior,
  importacionesAnteriores,
} from "./comparar";
import { existentesDe, type Manual, prepararYComparar } from "./comparar-planilla";
import type { FilaPlano } from "./filas";
import type { GrupoPlano } from "./grupos";
import type { LecturaPlano } from "./leer-plano";
import { recordarMedidas } from "./medidas-dadas";
import type { PlanoLeido } from "./plano-leido";
import { plural } from "./preparar";
import { nombreId } from "./sustento";

/**
 * Takes a drawing that has already been read, plus the groups the user assigned, and produces
 * either a preview or a change in the sheets. The preview and the import both start from
 * `prepararYComparar` with the same arguments, so they classify rows by the same rules. The
 * preview labels, counts and caps the result. The import first demands pending confirmations, then
 * asks `cambiosDe` what to write, sends it through `editar` as one edit, and only afterwards
 * records the measures. `vista` serves the earlier step, when there is a reading but nothing has
 * been assigned yet.
 */
const MAX_PREVIA = 2000;
const MAX_ERRORES = 20;
const MUESTRA = 3;

// ——— El plano en pantalla ———

export interface VistaPlano extends Pick<PlanoLeido, "archivo" | "formato" | "huella" | "avisos" | "info"> {
  readonly ruta: string;
  /**
   * Empty when `vista` gets no session, because there are then no existing rows to search.
   */
  readonly anteriores: readonly ImportacionAnterior[];
  /** Metros por unidad del dibujo. */
  readonly unidad: number;
  /**
   * Null when the drawing gives no unit. A reading without `dxf` reports 1, the same unit
   * `leerArchivo` fixes for it.
   */
  readonly unidadDetectada: number | null;
  readonly explotar: boolean;
  readonly grupos: readonly GrupoVista[];
}
interface GrupoVista extends Omit<GrupoPlano, "elementos"> {
  /** Las etiquetas de los primeros elementos. */
  readonly muestra: readonly string[];
}

/**
 * Groups lose their element lists here and keep the rest. A group of 500 elements still reports
 * its `n`, but carries only three labels.
 */
export function vista({ plano, ruta, dxf, unidad, explotar }: LecturaPlano, sesion?: ObraSesion): VistaPlano {
  const { grupos, ...datos } = plano;
  return {
    ...datos,
    ruta,
    anteriores: sesion ? importacionesAnteriores(existentesDe(sesion), plano) : [],
    unidad,
    unidadDetectada: dxf ? dxf.detectada : 1,
    explotar,
    grupos: grupos.map(({ elementos, ...grupo }) => ({
      ...grupo,
      muestra: elementos.slice(0, MUESTRA).map(({ etiqueta }) => etiqueta),
    })),
  };
}

/**
 * Turns leftovers of earlier imports into text. Entries with a null group are merged into a single
 * notice, so counts of 2 and 3 read as 5 rows, while entries that still have a group get one
 * notice each.
 */
function avisosComparacion(
  { plano }: Pick<LecturaPlano, "plano">,
  { otrasPartidas }: ComparacionPlano,
): string[] {
  const titulos = new Map(plano.grupos.map(({ clave, titulo }) => [clave, titulo]));
  const sinElemento = otrasPartidas.filter(({ grupo }) => grupo === null);
  const n = sinElemento.reduce((suma, { n }) => suma + n, 0);
  return [
    ...(n > 0
      ? [
          `${n} fila${plural(n)} de una importación anterior, en ${listaCorta(sinElemento, ({ par }) => par)}, ${n === 1 ? "mide un elemento que ya no está" : "miden elementos que ya no están"} en el plano; esta importación no ${n === 1 ? "la" : "las"} cambia: si ya no ${n === 1 ? "va, bórrela" : "van, bórrelas"} en Metrados.`,
        ]
      : []),
    ...otrasPartidas.flatMap(({ grupo, par, n }) =>
      grupo === null
        ? []
        : `${titulos.get(grupo) ?? "Un grupo"} tiene además ${n} fila${plural(n)} en la partida ${par} de una importación anterior; esta importación no las cambia (si cambió de partida, bórrelas en Metrados).`,
    ),
  ];
}

// ——— Vista previa ———

interface FilaAnterior {
  readonly id: string;
  readonly par: string;
  readonly elem: string;
  readonly sust: string | null;
}
type Estado = "cambia" | "nueva" | "corregida" | "igual";
interface FilaPrevia extends FilaPlano {
  readonly estado: Estado;
  /** Lo que dice hoy la planilla, en las que cambian. */
  readonly antes?: CamposAntes;
}
export interface PreviaPlano {
  /** Primero las que cambian. */
  readonly filas: readonly FilaPrevia[];
  /** Cuántas filas no caben en la vista previa. */
  readonly recortadas: number;
  /**
   * Counted on the full lists, before `MAX_PREVIA` cuts them, so these figures can exceed the
   * number of rows shown.
   */
  readonly resumen: Readonly<
    Record<
      | "filas"
      | "nuevas"
      | "cambian"
      | "aMano"
      | "corregidas"
      | "iguales"
      | "renombradas"
      | "reemplazadas"
      | "ausentes",
      number
    >
  >;
  readonly ausentes: readonly FilaAnterior[];
  readonly reemplazadas: readonly FilaAnterior[];
  readonly porPartida: readonly PartidaPrevia[];
  readonly avisos: readonly string[];
  readonly manuales: readonly Pick<Manual, "par" | "filas" | "metd" | "convive">[];
  readonly identidad: string;
  readonly renombrado: boolean;
}

/**
 * Caps the list before converting it, and turns an empty `sust` into null so that callers have a
 * single way to test for a missing one.
 */
const anteriores = (filas: readonly FilaMetrado[]): FilaAnterior[] =>
  filas.slice(0, MAX_PREVIA).map(({ id, par, elem, sust }) => ({
    id,
    par: texto(par),
    elem: texto(elem),
    sust: texto(sust) || null,
  }));

/**
 * `confirmar` is not looked at here, so a preview is still returned when units or steel await
 * confirmation. Only the import stops for them.
 */
export function vistaPrevia(
  lectura: LecturaPlano,
  sesion: ObraSesion,
  asignaciones: readonly AsignacionGrupo[],
  opciones: OpcionesImportarPlano,
): PreviaPlano {
  const preparado = prepararYComparar(lectura, sesion, asignaciones, opciones);
  const { filas, comparacion, avisos, manuales, identidad } = preparado;
  const { nuevas, cambian, corregidas, iguales, renombradas, reemplazadas, ausentes } = comparacion;
  // Key order matters: `Object.values` follows it, and the later `slice` cuts from the end. With
  // 1500 changed and 700 new rows, all 1500 and the first 500 new ones are shown and `recortadas`
  // is 200. Unchanged rows come last, so they are the first to drop out.
  const porEstado: Readonly<Record<Estado, readonly FilaPrevia[]>> = {
    cambia: cambian.map(({ fila, antes }) => ({ ...fila, antes, estado: "cambia" })),
    nueva: nuevas.map(fila => ({ ...fila, estado: "nueva" })),
    corregida: corregidas.map(({ fila, antes }) => ({ ...fila, antes, estado: "corregida" })),
    igual: iguales.map(fila => ({ ...fila, estado: "igual" })),
  };
  return {
    filas: Object.values(porEstado).flat().slice(0, MAX_PREVIA),
    recortadas: Math.max(0, filas.length - MAX_PREVIA),
    resumen: {
      filas: filas.length,
      nuevas: nuevas.length,
      cambian: cambian.length,
      aMano: cambian.filter(({ aMano }) => aMano).length,
      corregidas: corregidas.length,
      iguales: iguales.length,
      renombradas: renombradas.length,
      reemplazadas: reemplazadas.length,
      ausentes: ausentes.length,
    },
    ausentes: anteriores(ausentes),
    reemplazadas: anteriores(reemplazadas),
    porPartida: conMetrados(sesion, preparado),
    avisos: [...avisos, ...avisosComparacion(lectura, comparacion)],
    manuales: manuales.map(({ par, filas, metd, convive }) => ({ par, filas, metd, convive })),
    identidad: nombreId(identidad.archivo),
    renombrado: identidad.renombrado,
  };
}

// ——— Importar ———

export interface ResultadoImportarPlano {
  readonly nuevas: number;
  /**
   * Includes corrected rows, and leaves out hand-edited ones unless the user chose the drawing's
   * values, so it can differ from `cambian` in the preview summary.
   */
  readonly cambian: number;
  readonly borradas: number;
  readonly iguales: number;
  readonly identidad: string;
  readonly renombrado: boolean;
  readonly mensaje: string;
}

/**
 * Compares again instead of receiving the preview's result, so the decision rests on the session
 * as it stands at this moment. Every confirmation is checked before the edit, so a refusal here
 * leaves the sheets as they were.
 */
export function importarEnSesion(
  lectura: LecturaPlano,
  sesion: ObraSesion,
  asignaciones: readonly AsignacionGrupo[],
  decisiones: DecisionesPlano,
  opciones: OpcionesImportarPlano,
): ResultadoImportarPlano {
  const preparado = prepararYComparar(lectura, sesion, asignaciones, opciones);
  const { comparacion, confirmar, identidad } = preparado;
  // The code "unidades" and the attached list let the caller tell this request for confirmation
  // from an ordinary failure and match it to the rows concerned.
  if (confirmar.unidades.length > 0) {
    throw new ErrorUsuario(
      `Confirme en cada fila la unidad distinta (casilla «Importar con esta unidad»): ${confirmar.unidades.join(" ")}`,
      "unidades",
      confirmar.unidades,
    );
  }
  if (confirmar.acero && !opciones.aceroConGanchos) {
    throw new ErrorUsuario(
      "La Norma de Metrados mide el acero por su peso con las longitudes que incluyen ganchos, dobleces y traslapes (sin desperdicios, que van en el APU). Confirme que la longitud del plano los incluye; la confirmación queda en el sustento.",
      "acero",
    );
  }

  const { nuevas, iguales, renombradas } = comparacion;
  // With four changed rows, one of them `aMano`, and two corrected rows that are not, this gives
  // 5, or 6 when `tomarPlano` is set.
  const cambian = [...comparacion.cambian, ...comparacion.corregidas].filter(
    ({ aMano }) => !aMano || decisiones.tomarPlano,
  );
  const { borrar, filas, sinDirecto } = cambiosDe(preparado, decisiones);
  const datos = {
    nuevas: nuevas.length,
    cambian: cambian.length,
    iguales: iguales.length,
    identidad: nombreId(identidad.archivo),
    renombrado: identidad.renombrado,
  };
  // Records every prepared row, not only the written ones, so values the user declined also count
  // as given by a drawing. Comparing `bruta` with true makes a missing flag and false yield the
  // same digest.
  const recordar = () =>
    recordarMedidas(
      sesion.db,
      preparado.filas.map(fila => huellaMedidas(fila.id, fila, fila.bruta === true)),
    );
  // All three kinds of change must be absent. Cleared `metd` values count too, since they alone
  // are reason enough to edit.
  if (filas.length + borrar.size + sinDirecto.length === 0) {
    // Conservar lo corregido también es una decisión: no se pregunta otra vez.
    if (comparacion.cambian.length > 0) recordar();
    return { ...datos, borradas: 0, mensaje: "La planilla ya coincide con el plano: no hay cambios." };
  }

  const { archivo } = lectura.plano;
  // Both tables travel in one call under one label, which is what lets a single undo bring back
  // the cleared `metd` values together with the rows.
  editar(sesion, `Metrados desde ${archivo}`, [
    { tabla: "partidas", filas: sinDirecto.map(id => ({ id, metd: null })) },
    { tabla: "metrados", filas, borrar: [...borrar] },
  ]);
  // Must follow the edit: if `editar` throws, these measures are not remembered as given.
  recordar();
  const borradas = borrar.size;

  const partes = [
    [nuevas.length, "fila nueva", "filas nuevas"],
    [cambian.length, "actualizada", "actualizadas"],
    [borradas, "quitada", "quitadas"],
    [renombradas.length, "pasa al archivo nuevo", "pasan al archivo nuevo"],
  ] as const;
  // Returning an empty array drops the zero counts. With 12 new, none updated and 3 removed, the
  // text reads "12 filas nuevas, 3 quitadas".
  const hecho = partes.flatMap(([n, uno, varios]) =>
    n > 0 ? `${cifra(n, 0)} ${n === 1 ? uno : varios}` : [],
  );
  const como = datos.renombrado ? ` (en «Plano / sustento» como «${datos.identidad}»)` : "";
  const mensaje = `Metrados desde ${archivo}${como}: ${hecho.join(", ")}. ${AVISO_PLANOS_SIN_VALIDAR} Ctrl+Z deshace la importación.`;
  return { ...datos, borradas, mensaje };
}

/**
 * Every failure of the edit leaves here as an `ErrorUsuario`, so callers deal with one error type
 * and a readable message.
 */
function editar(sesion: ObraSesion, etiqueta: string, pasos: readonly PasoEdicion[]): void {
  try {
    // Steps with neither rows nor deletions are left out. `filas` and `borrar` default to empty
    // lists because a step may carry just one of them.
    sesion.editarVarias(
      etiqueta,
      pasos.filter(({ filas = [], borrar = [] }) => filas.length + borrar.length > 0),
    );
  } catch (error) {
    if (error instanceof ErrorValidacion) {
      // Relies on a validation error holding at least one entry. The first one makes the message,
      // and up to `MAX_ERRORES` travel along as detail.
      const { campo, mensaje } = error.errores[0]!;
      const rotulo = TABLES.metrados.fields.find(({ key }) => key === campo)?.label ?? "";
      throw new ErrorUsuario(
        `No se pudo importar: ${rotulo} ${mensaje}`.trim(),
        "validacion",
        error.errores.slice(0, MAX_ERRORES),
      );
    }
    // A textual code from the original error is kept so callers can still branch on it; otherwise
    // the general code "plano" is used.
    const { codigo } = error as { codigo?: unknown };
    throw new ErrorUsuario(
      `No se pudo importar: ${mensajeUsuario(error)}`,
      typeof codigo === "string" ? codigo : "plano",
    );
  }
}
