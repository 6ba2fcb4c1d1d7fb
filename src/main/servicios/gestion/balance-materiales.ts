// El balance de los materiales del almacén. Un mes cerrado conserva el que tenía, aunque algo llegue o vuelva tarde.
import type { ResultadoMotor } from "@marevia/engine/tipos";
import { agruparPor } from "@marevia/shared/base/agrupar-por";
import { importeVisible } from "@marevia/shared/base/centimos";
import { ErrorUsuario } from "@marevia/shared/base/errores";
import { leerBase } from "@marevia/shared/cierres/bases";
import { type DocumentoGestion, type MovimientoAlmacen, porId } from "@marevia/shared/gestion/modelo";
import { inventario, revertidos } from "@marevia/shared/gestion/modelo-almacen";
import { normalizarCodigo } from "@marevia/shared/gestion/modelo-codigos";
import type { ObraSesion } from "../../db/sesion";
import { calendarioAdquisicion } from "../contrato/adquisicion";
import { type Lectura, numero, texto } from "../filas";
import { topeHorizonte } from "../horizonte";
import { cierresCerrados } from "../periodos-cerrados";
import { recursosDeMateriales } from "./materiales";
import { leerGestion, tieneLoDeTodos } from "./servicio";

export const cuatro = (x: number): number => Math.round((x + Number.EPSILON) * 10_000) / 10_000;
const sumar = (valores: readonly number[]): number => cuatro(valores.reduce((suma, v) => suma + v, 0));

export interface LineaBalanceMaterial {
  readonly codigo: string;
  readonly nombre: string;
  readonly unidad: string;
  /** Está entre los recursos del presupuesto. */
  readonly recurso: boolean;
  /** Null si el calendario de adquisición no lo pide. */
  readonly contrato: number | null;
  readonly programado: number | null;
  readonly requerido: number;
  readonly comprado: number;
  readonly recibido: number;
  readonly consumido: number;
  readonly saldo: number;
  readonly valor: number;
  /** Lo consumido de más, o de menos, sobre lo programado. */
  readonly desviacion: number | null;
}

type PorMaterial = ReadonlyMap<string, number>;

function totalizar<F extends { readonly material: string }>(
  filas: readonly F[],
  cantidadDe: (fila: F) => number,
): PorMaterial {
  const grupos = agruparPor(filas, ({ material }) => material);
  return new Map([...grupos].map(([material, suyas]) => [material, sumar(suyas.map(cantidadDe))]));
}

/** Lo que entró por compra o inventario, y lo que se usó en la obra. */
function movidos(movimientos: readonly MovimientoAlmacen[]): {
  recibido: PorMaterial;
  consumido: PorMaterial;
} {
  const anulados = revertidos(movimientos);
  const originales = porId(movimientos);
  return {
    recibido: totalizar(
      movimientos.filter(({ id, tipo }) => ["Inicial", "Recepción"].includes(tipo) && !anulados.has(id)),
      ({ cantidad }) => cantidad,
    ),
    consumido: totalizar(movimientos, ({ tipo, cantidad, referencia }) => {
      if (tipo === "Salida") return cantidad;
      const vuelve =
        tipo === "Devolución" || (tipo === "Reversión" && originales.get(referencia)?.tipo === "Salida");
      return vuelve ? -Math.abs(cantidad) : 0;
    }),
  };
}

const horizonteDe = (r: ResultadoMotor): number =>
  topeHorizonte(r, r.config.np, topeHorizonte(r, Number.MAX_VALUE, 1));
/** Una obra atrasada sigue después de lo programado. */
const corteDe = (r: ResultadoMotor): number => numero(r.config.corte) ?? horizonteDe(r);

/** Sin lo que se registró después de ese momento: cada registro lleva el id de la operación que lo creó. */
function hasta(g: DocumentoGestion, momento: string): DocumentoGestion {
  const despues = new Set(g.auditoria.flatMap(({ id, fecha }) => (fecha > momento ? id : [])));
  const deEntonces = <F extends { readonly id: string }>(filas: readonly F[]) =>
    filas.filter(({ id }) => !despues.has(id));
  return {
    ...g,
    materiales: deEntonces(g.materiales),
    necesidades: deEntonces(g.necesidades),
    compras: deEntonces(g.compras),
    movimientos: deEntonces(g.movimientos),
    // Lo que se reservó después pudo no haber llegado todavía.
    reservas: [],
  };
}

/** El del mes que se mira: cerrado, como estaba al cerrarlo. */
export function balanceDelMes(
  sesion: Lectura,
  r: ResultadoMotor,
  g: DocumentoGestion,
): { lineas: readonly LineaBalanceMaterial[]; cerrado: boolean } {
  const cierre = cierresCerrados(sesion).get(corteDe(r));
  const guardado = cierre && leerBase(cierre, "~materiales");
  if (!guardado) return { lineas: balanceMateriales(sesion, r, g), cerrado: false };
  const lineas = Array.isArray(guardado)
    ? (guardado as LineaBalanceMaterial[])
    : balanceMateriales(sesion, r, hasta(g, String(guardado)));
  return { lineas, cerrado: true };
}

/** Lo que hay en el almacén y lo que se usó hasta hoy, contra lo programado al corte. */
export function balanceMateriales(
  sesion: Lectura,
  r: ResultadoMotor,
  g: DocumentoGestion,
): LineaBalanceMaterial[] {
  const deMaterial = calendarioAdquisicion(sesion, r, horizonteDe(r)).filter(
    ({ tipo }) => tipo === "Material",
  );
  const programados = new Map(deMaterial.map(linea => [normalizarCodigo(linea.cod), linea]));
  const recursos = recursosDeMateriales(sesion, g);
  const requerimientos = porId(g.requerimientos);
  const compras = g.compras
    .filter(({ estado }) => String(estado) !== "Anulada")
    .map(({ requerimiento, cantidad }) => ({
      material: requerimientos.get(requerimiento)?.material ?? "",
      cantidad,
    }));
  const cantidadDe = ({ cantidad }: { readonly cantidad: unknown }): number => Number(cantidad) || 0;
  const [requerido, comprado] = [totalizar(g.necesidades, cantidadDe), totalizar(compras, cantidadDe)];
  const { recibido, consumido } = movidos(g.movimientos);
  const existencias = inventario(g);
  const saldos = totalizar(existencias, ({ cantidad }) => cantidad);
  const valores = totalizar(existencias, ({ valor }) => valor);
  return g.materiales.map(({ id, codigo, nombre, unidad }) => {
    const recurso = recursos.get(id);
    const linea = recurso === undefined ? undefined : programados.get(recurso);
    const programado = linea
      ? importeVisible((linea.exactos ?? linea.meses).slice(0, corteDe(r)).reduce((suma, x) => suma + x, 0))
      : null;
    const usado = consumido.get(id) ?? 0;
    return {
      codigo: texto(codigo),
      nombre: texto(nombre),
      unidad: texto(unidad),
      recurso: recurso !== undefined,
      contrato: linea?.contrato ?? null,
      programado,
      requerido: requerido.get(id) ?? 0,
      comprado: comprado.get(id) ?? 0,
      recibido: recibido.get(id) ?? 0,
      consumido: usado,
      saldo: saldos.get(id) ?? 0,
      valor: importeVisible((valores.get(id) ?? 0) / 100),
      desviacion: programado ? cuatro((usado - programado) / programado) : null,
    };
  });
}

/**
 * El balance, o el momento del cierre si falta recibir lo que otros registraron antes de él. Una gestión que no se puede
 * leer no impide cerrar el mes.
 */
export function balanceParaCierre(
  sesion: ObraSesion,
  r: ResultadoMotor,
): LineaBalanceMaterial[] | string | undefined {
  try {
    const g = leerGestion(sesion);
    if (!tieneLoDeTodos(sesion)) {
      // Con el reloj de este equipo atrasado, lo que ya se veía también es de antes.
      const vistas = g.auditoria.map(({ fecha }) => fecha);
      return [...vistas, new Date(sesion.db.now()).toISOString()].sort().at(-1);
    }
    return g.materiales.length > 0 ? balanceMateriales(sesion, r, g) : undefined;
  } catch (error) {
    if (error instanceof ErrorUsuario) return undefined;
    throw error;
  }
}
