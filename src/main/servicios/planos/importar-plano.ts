// Lleva a las planillas de metrados lo que el usuario asignó de un plano, en un solo paso que se deshace.
import { ErrorUsuario, mensajeDe } from "@marevia/shared/errores";
import { clave as claveCodigo, numero, texto } from "@marevia/shared/leer";
import { r2 } from "@marevia/shared/round";
import type { ValorFila } from "@marevia/shared/tipos";
import { cifra } from "../../../common/formato-num";
import { esPartida, type FilaMetrado } from "../../../common/metrados-planilla";
import {
  type AsignacionGrupo,
  claveDecisiones,
  type DecisionesPlano,
  type OpcionesImportarPlano,
} from "../../../common/planos";
import { AVISO_PLANOS_SIN_VALIDAR } from "../../../common/planos-ia";
import { TABLES } from "../../../common/schema/index";
import type { PasoEdicion } from "../../db/ediciones";
import { ErrorValidacion } from "../../db/errores";
import type { FilaParcial } from "../../db/filas-db";
import type { ObraSesion } from "../../db/sesion";
import { proyectoDe } from "../filas";
import { metradoDe } from "../metrados/metrados-filas";
import { adaptarMetrados } from "../metrados/metrados-motor";
import { referenciasNuevas } from "../metrados/metrados-refs";
import {
  CAMPOS,
  type CamposAntes,
  type ComparacionPlano,
  comparar,
  type FilaExistente,
  huellaMedidas,
  type ImportacionAnterior,
  importacionesAnteriores,
  leerExistente,
  mapaGrupos,
  ordenesNuevas,
} from "./comparar";
import type { FilaPlano } from "./filas";
import type { GrupoPlano } from "./grupos";
import { type IdentidadPlano, identidad } from "./identidad";
import type { LecturaPlano } from "./leer-plano";
import { medidasDadas, recordarMedidas } from "./medidas-dadas";
import type { PlanoLeido } from "./plano-leido";
import { type ImportacionPreparada, plural, preparar, type ResumenPartidaPlano } from "./preparar";
import { MARCA_ACERO, MARCA_BRUTA, nombreId } from "./sustento";

const MAX_PREVIA = 2000;
const MAX_ERRORES = 20;
const MUESTRA = 3;

const existentesDe = (sesion: ObraSesion): FilaExistente[] =>
  sesion.db.listado("metrados").map(leerExistente);

// ——— El plano en pantalla ———

export interface VistaPlano extends Pick<PlanoLeido, "archivo" | "formato" | "huella" | "avisos" | "info"> {
  readonly ruta: string;
  readonly anteriores: readonly ImportacionAnterior[];
  /** Metros por unidad del dibujo. */
  readonly unidad: number;
  readonly unidadDetectada: number | null;
  readonly explotar: boolean;
  readonly grupos: readonly GrupoVista[];
}
interface GrupoVista extends Omit<GrupoPlano, "elementos"> {
  /** Las etiquetas de los primeros elementos. */
  readonly muestra: readonly string[];
}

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

// ——— Preparar y comparar ———

/** Lo que una partida tiene escrito a mano. */
interface Manual {
  readonly par: string;
  readonly filas: number;
  /** Su metrado directo, que no puede convivir con una planilla. */
  readonly metd: number | null;
  /** Ya convive con filas de un plano: el usuario lo decidió entonces. */
  readonly convive: boolean;
  readonly ids: readonly string[];
  readonly idPartida: string;
}
interface Preparado extends ImportacionPreparada {
  readonly comparacion: ComparacionPlano;
  readonly existentes: readonly FilaExistente[];
  readonly identidad: IdentidadPlano;
  readonly manuales: readonly Manual[];
}

function prepararYComparar(
  lectura: LecturaPlano,
  sesion: ObraSesion,
  asignaciones: readonly AsignacionGrupo[],
  opciones: OpcionesImportarPlano,
): Preparado {
  const existentes = existentesDe(sesion);
  const suya = identidad(lectura.plano, existentes, opciones);
  const plano = { ...lectura.plano, archivo: suya.archivo };
  const preparada = preparar(plano, sesion, asignaciones);
  const asignados = gruposAsignados(asignaciones);
  const grupoDe = mapaGrupos(plano);
  const contexto = {
    ...{ ...suya, huella: plano.huella, grupoDe, asignados },
    dadas: medidasDadas(sesion.db),
  };
  const comparacion = comparar(contexto, preparada.filas, existentes);

  const partidas = new Map(preparada.porPartida.map(({ par }) => [claveCodigo(par), par]));
  const vanosPrevios = new Map<string, number>();
  const manuales = new Map<string, string[]>();
  const conPlano = new Set<string>();
  for (const { fila, origen } of existentes) {
    const par = partidas.get(claveCodigo(fila.par));
    if (par === undefined) continue;
    if (!origen) {
      const ids = manuales.get(par) ?? [];
      ids.push(fila.id);
      manuales.set(par, ids);
      continue;
    }
    conPlano.add(par);
    const grupo = grupoDe.get(origen.id);
    const deEste = origen.archivo === nombreId(suya.archivo) && origen.huella === plano.huella;
    const olvidada = deEste && grupo !== undefined && !asignados.get(grupo)?.has(claveCodigo(par));
    if (olvidada && texto(fila.oper).toLowerCase() === "resta") {
      vanosPrevios.set(par, (vanosPrevios.get(par) ?? 0) + 1);
    }
  }
  const conManual = sesion.db.listado<string>("partidas").flatMap((fila): Manual[] => {
    const par = esPartida(fila) ? partidas.get(claveCodigo(fila.cod)) : undefined;
    const ids = manuales.get(par ?? "") ?? [];
    const metd = numero(fila.metd);
    if (par === undefined || (ids.length === 0 && metd === null)) return [];
    const convive = metd === null && conPlano.has(par);
    return [{ par, filas: ids.length, metd, convive, ids, idPartida: fila.id }];
  });
  const avisos = [
    ...preparada.avisos,
    ...[...vanosPrevios].map(
      ([par, n]) =>
        `La partida ${par} tiene ${n} fila${plural(n)} de vanos (operación «Resta») de una importación anterior de este plano que esta importación no cambia: si ya no se descuentan, elija de nuevo el grupo de vanos o bórrela${plural(n)} en Metrados.`,
    ),
  ];
  return {
    ...preparada,
    avisos,
    comparacion,
    existentes,
    identidad: suya,
    manuales: conManual,
  };
}

/** Las partidas de cada grupo, sume o descuente. */
function gruposAsignados(asignaciones: readonly AsignacionGrupo[]): Map<string, Set<string>> {
  const asignados = new Map<string, Set<string>>();
  for (const { clave, vanos, par } of asignaciones) {
    for (const grupo of [clave, vanos]) {
      if (grupo) asignados.set(grupo, (asignados.get(grupo) ?? new Set()).add(claveCodigo(par)));
    }
  }
  return asignados;
}

function avisosComparacion(
  { plano }: Pick<LecturaPlano, "plano">,
  { otrasPartidas }: ComparacionPlano,
): string[] {
  const titulos = new Map(plano.grupos.map(({ clave, titulo }) => [clave, titulo]));
  return otrasPartidas.map(
    ({ grupo, par, n }) =>
      `${titulos.get(grupo) ?? "Un grupo"} tiene además ${n} fila${plural(n)} en la partida ${par} de una importación anterior; esta importación no las cambia (si cambió de partida, bórrelas en Metrados).`,
  );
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
interface PartidaPrevia extends ResumenPartidaPlano {
  readonly hoy: number | null;
  /** Su metrado después de importar, según lo que se decida. */
  readonly tendra: Readonly<Record<string, number | null>>;
}
export interface PreviaPlano {
  /** Primero las que cambian. */
  readonly filas: readonly FilaPrevia[];
  /** Cuántas filas no caben en la vista previa. */
  readonly recortadas: number;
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

const anteriores = (filas: readonly FilaMetrado[]): FilaAnterior[] =>
  filas.slice(0, MAX_PREVIA).map(({ id, par, elem, sust }) => ({
    id,
    par: texto(par),
    elem: texto(elem),
    sust: texto(sust) || null,
  }));

export function vistaPrevia(
  lectura: LecturaPlano,
  sesion: ObraSesion,
  asignaciones: readonly AsignacionGrupo[],
  opciones: OpcionesImportarPlano,
): PreviaPlano {
  const preparado = prepararYComparar(lectura, sesion, asignaciones, opciones);
  const { filas, comparacion, avisos, manuales, identidad } = preparado;
  const { nuevas, cambian, corregidas, iguales, renombradas, reemplazadas, ausentes } = comparacion;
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

/** Cuánto tiene y tendrá cada partida: la planilla que quedaría, medida como las demás. */
function conMetrados(sesion: ObraSesion, preparado: Preparado): PartidaPrevia[] {
  const { porPartida, comparacion, manuales } = preparado;
  const { db } = sesion;
  const proyecto = proyectoDe(sesion);
  const partidas = db.listado<string>("partidas");
  const metrados = db.listado<string>("metrados");
  const medir = (filas: typeof metrados, suyas: typeof partidas) => {
    const adaptacion = adaptarMetrados(filas, suyas, proyecto);
    const porCodigo = new Map(suyas.filter(esPartida).map(fila => [claveCodigo(fila.cod), fila]));
    return (par: string): number | null => {
      const salidas = adaptacion.planilla(par)?.filas.flatMap(({ salida }) => salida ?? []) ?? [];
      const total = metradoDe(salidas, porCodigo.get(claveCodigo(par))?.metd);
      return total === null ? null : r2(total);
    };
  };
  const posibles = (hay: boolean) => (hay ? [false, true] : [false]);
  const decisiones = posibles(comparacion.ausentes.length > 0).flatMap(quitarAusentes =>
    posibles(manuales.length > 0).flatMap(reemplazarManuales =>
      posibles([...comparacion.cambian, ...comparacion.corregidas].some(({ aMano }) => aMano)).map(
        tomarPlano => ({
          ...{ quitarAusentes, reemplazarManuales, tomarPlano },
        }),
      ),
    ),
  );
  const hoy = medir(metrados, partidas);
  const despues = decisiones.map(decision => {
    const { borrar, filas, sinDirecto } = cambiosDe(preparado, decision);
    const escritas = new Map(filas.flatMap(fila => (fila.id ? [[fila.id, fila]] : [])));
    const quedan = metrados.flatMap(fila =>
      borrar.has(fila.id) ? [] : { ...fila, ...escritas.get(fila.id) },
    );
    const nuevas = filas.flatMap((fila, i) => (fila.id ? [] : { ...fila, id: `nueva ${i}` }));
    const vaciadas = new Set(sinDirecto);
    const suyas = partidas.map(fila => (vaciadas.has(fila.id) ? { ...fila, metd: null } : fila));
    return [claveDecisiones(decision), medir([...quedan, ...nuevas] as typeof metrados, suyas)] as const;
  });
  return porPartida.map(partida => ({
    ...partida,
    hoy: hoy(partida.par),
    tendra: Object.fromEntries(despues.map(([clave, metrado]) => [clave, metrado(partida.par)])),
  }));
}

// ——— Importar ———

export interface ResultadoImportarPlano {
  readonly nuevas: number;
  readonly cambian: number;
  readonly borradas: number;
  readonly iguales: number;
  readonly identidad: string;
  readonly renombrado: boolean;
  readonly mensaje: string;
}

/** Lo propio de las barras y los vínculos: la fila pasa a ser una medida del plano. */
const VACIOS = { tipo: null, diam: null, np: null, ng: null, nemp: null, dist: null, vinc: null };

function filaGuardada(fila: FilaPlano): Record<string, ValorFila> {
  const marca = fila.metodo === "Acero" ? MARCA_ACERO : fila.bruta ? MARCA_BRUTA : "";
  return {
    ...Object.fromEntries(CAMPOS.map(campo => [campo, fila[campo]])),
    ...VACIOS,
    oper: fila.oper ?? "Suma",
    sust: fila.sust + marca,
  };
}

/** Todas las manuales, menos los grupos que aún multiplican a filas que se quedan. */
function manualesPorBorrar(
  existentes: readonly FilaExistente[],
  manuales: readonly Manual[],
  borradas: ReadonlySet<string>,
): string[] {
  const ids = new Set(manuales.flatMap(({ ids }) => ids));
  const enUso = new Set(
    existentes.flatMap(({ fila }) =>
      ids.has(fila.id) || borradas.has(fila.id) || !fila.grupo ? [] : fila.grupo,
    ),
  );
  return [...ids].filter(id => !enUso.has(id));
}

interface CambiosPlanilla {
  readonly borrar: ReadonlySet<string>;
  readonly filas: readonly FilaParcial[];
  /** Las partidas cuyo metrado directo pasa a la planilla o se reemplaza. */
  readonly sinDirecto: readonly string[];
}

function cambiosDe(
  { comparacion, existentes, manuales }: Preparado,
  { quitarAusentes, reemplazarManuales, tomarPlano }: DecisionesPlano,
): CambiosPlanilla {
  const { nuevas, cambian, corregidas, reemplazadas, ausentes, renombradas } = comparacion;
  const borrar = new Set([...reemplazadas, ...(quitarAusentes ? ausentes : [])].map(({ id }) => id));
  if (reemplazarManuales) for (const id of manualesPorBorrar(existentes, manuales, borrar)) borrar.add(id);

  const directos = manuales.filter(({ metd }) => metd !== null);
  const agregadas = [
    ...(reemplazarManuales ? [] : directos).map(({ par, metd }) => ({
      ...{ par, tipo: "Fila", elem: "Metrado directo", cdir: metd, sust: "Antes en Partidas y APU" },
    })),
    ...nuevas.map(fila => ({ ...filaGuardada(fila), par: fila.par })),
  ];
  const filasObra = existentes.map(({ fila }) => fila);
  const ordenes = ordenesNuevas(agregadas, filasObra);
  const referencias = referenciasNuevas(filasObra, agregadas.length);
  return {
    borrar,
    filas: [
      ...[...cambian, ...corregidas].flatMap(({ fila, id, aMano, sust }): FilaParcial[] => {
        if (!aMano || tomarPlano) return [{ id, ...filaGuardada(fila) }];
        return sust === null ? [] : [{ id, sust }];
      }),
      ...renombradas.filter(({ id }) => !borrar.has(id)),
      ...agregadas.map((fila, i) => ({ ...fila, ref: referencias[i]!, ord: ordenes[i]! })),
    ],
    sinDirecto: directos.map(({ idPartida }) => idPartida),
  };
}

export function importarEnSesion(
  lectura: LecturaPlano,
  sesion: ObraSesion,
  asignaciones: readonly AsignacionGrupo[],
  decisiones: DecisionesPlano,
  opciones: OpcionesImportarPlano,
): ResultadoImportarPlano {
  const preparado = prepararYComparar(lectura, sesion, asignaciones, opciones);
  const { comparacion, confirmar, identidad } = preparado;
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
  const recordar = () =>
    recordarMedidas(
      sesion.db,
      preparado.filas.map(fila => huellaMedidas(fila.id, fila, fila.bruta === true)),
    );
  if (filas.length + borrar.size + sinDirecto.length === 0) {
    // Conservar lo corregido también es una decisión: no se pregunta otra vez.
    if (comparacion.cambian.length > 0) recordar();
    return { ...datos, borradas: 0, mensaje: "La planilla ya coincide con el plano: no hay cambios." };
  }

  const { archivo } = lectura.plano;
  editar(sesion, `Metrados desde ${archivo}`, [
    { tabla: "partidas", filas: sinDirecto.map(id => ({ id, metd: null })) },
    { tabla: "metrados", filas, borrar: [...borrar] },
  ]);
  recordar();
  const borradas = borrar.size;

  const partes = [
    [nuevas.length, "fila nueva", "filas nuevas"],
    [cambian.length, "actualizada", "actualizadas"],
    [borradas, "quitada", "quitadas"],
    [renombradas.length, "pasa al archivo nuevo", "pasan al archivo nuevo"],
  ] as const;
  const hecho = partes.flatMap(([n, uno, varios]) =>
    n > 0 ? `${cifra(n, 0)} ${n === 1 ? uno : varios}` : [],
  );
  const como = datos.renombrado ? ` (en «Plano / sustento» como «${datos.identidad}»)` : "";
  const mensaje = `Metrados desde ${archivo}${como}: ${hecho.join(", ")}. ${AVISO_PLANOS_SIN_VALIDAR} Ctrl+Z deshace la importación.`;
  return { ...datos, borradas, mensaje };
}

function editar(sesion: ObraSesion, etiqueta: string, pasos: readonly PasoEdicion[]): void {
  try {
    sesion.editarVarias(
      etiqueta,
      pasos.filter(({ filas = [], borrar = [] }) => filas.length + borrar.length > 0),
    );
  } catch (error) {
    if (error instanceof ErrorValidacion) {
      const { campo, mensaje } = error.errores[0]!;
      const rotulo = TABLES.metrados.fields.find(({ key }) => key === campo)?.label ?? "";
      throw new ErrorUsuario(
        `No se pudo importar: ${rotulo} ${mensaje}`.trim(),
        "validacion",
        error.errores.slice(0, MAX_ERRORES),
      );
    }
    const { codigo } = error as { codigo?: unknown };
    throw new ErrorUsuario(
      `No se pudo importar: ${mensajeDe(error)}`,
      typeof codigo === "string" ? codigo : "plano",
    );
  }
}
