// Lleva a las planillas de metrados lo que el usuario asignó de un plano, en un solo paso que se deshace.
import { ErrorUsuario, mensajeDe } from "@marevia/shared/errores";
import { clave as claveCodigo, texto } from "@marevia/shared/leer";
import type { ValorFila } from "@marevia/shared/tipos";
import { cifra } from "../../../common/formato-num";
import type { FilaMetrado } from "../../../common/metrados-planilla";
import type { AsignacionGrupo, OpcionesImportarPlano } from "../../../common/planos";
import { AVISO_PLANOS_SIN_VALIDAR } from "../../../common/planos-ia";
import { TABLES } from "../../../common/schema/index";
import { ErrorValidacion } from "../../db/errores";
import type { ObraSesion } from "../../db/sesion";
import { referenciasNuevas } from "../metrados/metrados-refs";
import {
  CAMPOS,
  type ComparacionPlano,
  comparar,
  type FilaExistente,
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

interface FilasManuales {
  readonly par: string;
  readonly filas: number;
  readonly ids: readonly string[];
}
interface Preparado extends ImportacionPreparada {
  readonly comparacion: ComparacionPlano;
  readonly existentes: readonly FilaExistente[];
  readonly identidad: IdentidadPlano;
  readonly manuales: readonly FilasManuales[];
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
  const contexto = { ...suya, huella: plano.huella, grupoDe, asignados };
  const comparacion = comparar(contexto, preparada.filas, existentes);

  const partidas = new Map(preparada.porPartida.map(({ par }) => [claveCodigo(par), par]));
  const vanosPrevios = new Map<string, number>();
  const manuales = new Map<string, string[]>();
  for (const { fila, origen } of existentes) {
    const par = partidas.get(claveCodigo(fila.par));
    if (par === undefined) continue;
    if (!origen) {
      const ids = manuales.get(par) ?? [];
      ids.push(fila.id);
      manuales.set(par, ids);
      continue;
    }
    const grupo = grupoDe.get(origen.id);
    const deEste = origen.archivo === nombreId(suya.archivo) && origen.huella === plano.huella;
    const olvidada = deEste && grupo !== undefined && !asignados.get(grupo)?.has(claveCodigo(par));
    if (olvidada && texto(fila.oper).toLowerCase() === "resta") {
      vanosPrevios.set(par, (vanosPrevios.get(par) ?? 0) + 1);
    }
  }
  const avisos = [
    ...preparada.avisos,
    ...[...vanosPrevios].map(
      ([par, n]) =>
        `La partida ${par} tiene ${n} fila${plural(n)} de vanos (operación «Resta») de una importación anterior de este plano que esta importación no cambia: si ya no se descuentan, elija de nuevo el grupo de vanos o bórrela${plural(n)} en Metrados.`,
    ),
    ...[...manuales].map(
      ([par, { length: n }]) =>
        `La partida ${par} ya tiene ${n} fila${plural(n)} manual${n === 1 ? "" : "es"} en su planilla de Metrados: elija abajo si desea reemplazar esa planilla o sumarle las filas del plano.`,
    ),
  ];
  return {
    ...preparada,
    avisos,
    comparacion,
    existentes,
    identidad: suya,
    manuales: [...manuales].map(([par, ids]) => ({ par, filas: ids.length, ids })),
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
export interface PreviaPlano {
  readonly filas: readonly (FilaPlano & { readonly estado: "nueva" | "cambia" | "igual" })[];
  /** Cuántas filas no caben en la vista previa. */
  readonly recortadas: number;
  readonly resumen: Readonly<
    Record<"filas" | "nuevas" | "cambian" | "iguales" | "renombradas" | "reemplazadas" | "ausentes", number>
  >;
  readonly ausentes: readonly FilaAnterior[];
  readonly reemplazadas: readonly FilaAnterior[];
  readonly porPartida: readonly ResumenPartidaPlano[];
  readonly avisos: readonly string[];
  readonly manuales: readonly Omit<FilasManuales, "ids">[];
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
  const { filas, comparacion, porPartida, avisos, manuales, identidad } = prepararYComparar(
    lectura,
    sesion,
    asignaciones,
    opciones,
  );
  const { nuevas, cambian, iguales, renombradas, reemplazadas, ausentes } = comparacion;
  const sonNuevas = new Set(nuevas);
  const sonIguales = new Set(iguales);
  const estadoDe = (fila: FilaPlano) =>
    sonNuevas.has(fila) ? "nueva" : sonIguales.has(fila) ? "igual" : "cambia";
  return {
    filas: filas.slice(0, MAX_PREVIA).map(fila => ({ ...fila, estado: estadoDe(fila) })),
    recortadas: Math.max(0, filas.length - MAX_PREVIA),
    resumen: {
      filas: filas.length,
      nuevas: nuevas.length,
      cambian: cambian.length,
      iguales: iguales.length,
      renombradas: renombradas.length,
      reemplazadas: reemplazadas.length,
      ausentes: ausentes.length,
    },
    ausentes: anteriores(ausentes),
    reemplazadas: anteriores(reemplazadas),
    porPartida,
    avisos: [...avisos, ...avisosComparacion(lectura, comparacion)],
    manuales: manuales.map(({ par, filas }) => ({ par, filas })),
    identidad: nombreId(identidad.archivo),
    renombrado: identidad.renombrado,
  };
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
  manuales: readonly FilasManuales[],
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

export function importarEnSesion(
  lectura: LecturaPlano,
  sesion: ObraSesion,
  asignaciones: readonly AsignacionGrupo[],
  quitarAusentes: boolean,
  opciones: OpcionesImportarPlano,
): ResultadoImportarPlano {
  const preparado = prepararYComparar(lectura, sesion, asignaciones, opciones);
  const { comparacion, confirmar, existentes, manuales, identidad } = preparado;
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

  const { nuevas, cambian, iguales, reemplazadas, ausentes } = comparacion;
  const borrar = new Set([...reemplazadas, ...(quitarAusentes ? ausentes : [])].map(({ id }) => id));
  if (opciones.reemplazarManuales) {
    for (const id of manualesPorBorrar(existentes, manuales, borrar)) borrar.add(id);
  }
  const renombradas = comparacion.renombradas.filter(({ id }) => !borrar.has(id));
  const datos = {
    nuevas: nuevas.length,
    cambian: cambian.length,
    iguales: iguales.length,
    identidad: nombreId(identidad.archivo),
    renombrado: identidad.renombrado,
  };
  if (nuevas.length + cambian.length + borrar.size + renombradas.length === 0) {
    return { ...datos, borradas: 0, mensaje: "La planilla ya coincide con el plano: no hay cambios." };
  }

  const filasObra = existentes.map(({ fila }) => fila);
  const ordenes = ordenesNuevas(nuevas, filasObra);
  const referencias = referenciasNuevas(filasObra, nuevas.length);
  const { archivo } = lectura.plano;
  const { borradas } = editar(
    sesion,
    archivo,
    [...borrar],
    [
      ...cambian.map(({ fila, id }) => ({ id, ...filaGuardada(fila) })),
      ...renombradas,
      ...nuevas.map((fila, i) => ({ ...filaGuardada(fila), ref: referencias[i]!, ord: ordenes[i]! })),
    ],
  );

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

function editar(
  sesion: ObraSesion,
  archivo: string,
  borrar: readonly string[],
  filas: Parameters<ObraSesion["editarLote"]>[1],
) {
  try {
    return sesion.editarLote("metrados", filas, borrar, `Metrados desde ${archivo}`);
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
