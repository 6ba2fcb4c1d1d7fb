// Los ocho monomios de una fórmula de reajuste, como están registrados, y su revisión.
import { clave, texto } from "@marevia/shared/base/leer";
import { type FilaEntrada, normText } from "../entrada";
import type { Dato, FilaMonomio, ObraInput, Ponderado } from "../tipos";
import { crit, empty, esPositivo, gt, isnum, lt, ne, num2, ROUND, SUM } from "../util/xl";
import type { Ctx } from "./ctx";

export const MONOMIOS = 8;
const FORMULA_BASE = "F1";

/** Fórmulas de los subpresupuestos del contrato; las demás con nombre son de adicionales. */
export function formulasDeSubpContrato(input: ObraInput): Set<string> {
  const formulas = input.subpresupuestos
    .filter(s => texto(s.cod) !== "" && texto(s.tipo) !== "Adicional")
    .map(s => clave(s.formula));
  return new Set(formulas.filter(f => f !== "" && f !== FORMULA_BASE));
}

/** Índices de un monomio en un mes, contado desde el inicio de la obra: uno, o dos o tres si es ponderado. */
export type IndicesDelMes = (num: number, per: number) => readonly Dato[];

export interface Formula {
  rows: FilaMonomio[];
  indices: IndicesDelMes;
}

const SIN_INDICES: readonly Dato[] = [null, null, null];

/** La fórmula del contrato no lleva nombre: una fila marcada F1 no es suya. */
export function leerFormula(ctx: Ctx, formula: string | null): Formula {
  const { input } = ctx;
  const nombre = texto(formula);
  const propia = (f: FilaEntrada) => texto(f.formula) === nombre;
  const deAdicional = nombre !== "" && !formulasDeSubpContrato(input).has(clave(nombre));

  const tabla = new Map<string, readonly Dato[]>();
  for (const f of input.reajusteIndices) {
    const mes = `${f.num}|${f.per}`;
    if (!propia(f) || tabla.has(mes)) continue;
    tabla.set(mes, [normText(f.valor), normText(f.valor2), normText(f.valor3)]);
  }
  const indices: IndicesDelMes = (num, per) => tabla.get(`${num}|${per}`) ?? SIN_INDICES;

  const filas = input.reajusteMonomios.filter(propia);
  const rows = Array.from({ length: MONOMIOS }, (_, i): FilaMonomio => {
    const num = i + 1;
    const f = filas.find(x => x.num === num);
    const dato = (campo: string) => normText(f?.[campo]);
    const adelanto = (campo: string) => (deAdicional ? null : dato(campo));
    const iaav = (campo: string) => (ctx.v2 ? adelanto(campo) : null);
    const meses = ctx.periodos.map(n => indices(num, n));
    const fila: FilaMonomio = {
      num,
      elem: dato("elem"),
      iu: dato("iu"),
      coef: dato("coef"),
      io: dato("io"),
      iad: adelanto("iad"),
      iam: adelanto("iam"),
      iaav: iaav("iaav"),
      iu_dic25: dato("iu_dic25"),
      idx: meses.map(m => m[0]!),
    };
    if (dato("iu2") === null) return fila;
    const n = dato("iu3") === null ? 2 : 3;
    const lista = (campos: string[], leer: (campo: string) => Dato) => campos.slice(0, n).map(leer);
    fila.pond = {
      ius: lista(["iu", "iu2", "iu3"], dato),
      w: lista(["w1", "w2", "w3"], dato),
      io: lista(["io", "io2", "io3"], dato),
      dic: lista(["iu_dic25", "iu_dic25_2", "iu_dic25_3"], dato),
      iad: lista(["iad", "iad2", "iad3"], adelanto),
      iam: lista(["iam", "iam2", "iam3"], adelanto),
      iaav: lista(["iaav", "iaav2", "iaav3"], iaav),
      idx: meses.map(m => m.slice(0, n)),
    };
    return fila;
  });
  return { rows, indices };
}

const ENTERO = 1e-6;
/** Un expediente redondea cada peso por su lado: 36.585, 19.512 y 43.902 suman 99.999. */
const MARGEN_SUMA = 0.01 + 1e-9;

/** En porcentaje: hay fórmulas que los dan sobre 1 y otras sobre 100. */
function pesosEnCien(pesos: readonly Dato[]): number[] {
  const factor = Math.abs(SUM(pesos) - 1) <= MARGEN_SUMA / 100 ? 100 : 1;
  return pesos.map(w => num2(w) * factor);
}

const sumanCien = (pesos: readonly Dato[]): boolean => Math.abs(SUM(pesosEnCien(pesos)) - 100) <= MARGEN_SUMA;

const sonEnteros = (pesos: readonly Dato[]): boolean =>
  pesosEnCien(pesos).every(p => Math.abs(p - Math.round(p)) <= ENTERO);

const PESOS_CON_DECIMALES =
  "Aviso: los pesos del promedio ponderado no son porcentajes enteros (0.01); se aplican como están";

/** `usos` cuenta cuántas veces aparece cada índice en toda la fórmula. */
function revisarPonderado(ctx: Ctx, pond: Ponderado, usos: ReadonlyMap<string, number>): string {
  const repetidoOVacio = (iu: Dato) => texto(iu) === "" || usos.get(clave(iu)) !== 1;
  if (pond.ius.some(repetidoOVacio)) return "Revisar: IU repetido o vacío en el promedio ponderado";
  if (!pond.w.every(esPositivo)) return "Revisar: pesos del promedio ponderado";
  if (ctx.v2 && !sumanCien(pond.w)) {
    return "Revisar: los pesos del promedio ponderado deben sumar 1.00 (100 %)";
  }
  return pond.io.every(esPositivo) ? "" : "Revisar: índice base de cada IU del promedio ponderado";
}

/** Los índices de un ponderado van todos o ninguno. */
const incompleto = (indices: readonly Dato[]): boolean =>
  indices.some(x => !empty(x)) && !indices.every(esPositivo);

function indicesInvalidos(r: FilaMonomio): boolean {
  const invalido = (v: Dato) => !empty(v) && !esPositivo(v);
  if ([r.iad, r.iam, ...r.idx].some(invalido)) return true;
  return r.pond !== undefined && [r.pond.iad, r.pond.iam, r.pond.iaav, ...r.pond.idx].some(incompleto);
}

function revisarMonomio(
  ctx: Ctx,
  r: FilaMonomio,
  usos: ReadonlyMap<string, number>,
  repetido: boolean,
): string {
  const sinDatos = [r.elem, r.iu, r.coef, r.io, r.iad, r.iam].every(empty) && !r.idx.some(isnum);
  if (sinDatos) return "";
  if (empty(r.elem) || empty(r.iu)) return "Revisar: elemento o IU";
  if (repetido) return "Revisar: IU repetido";
  const ponderado = r.pond ? revisarPonderado(ctx, r.pond, usos) : "";
  if (ponderado !== "") return ponderado;
  // El resto de la fórmula deja coeficientes como 0.4009999999999999, que son 0.401.
  if (!isnum(r.coef) || lt(r.coef, 0.05) || gt(r.coef, 1) || ne(r.coef, ROUND(r.coef, 3))) {
    return "Revisar: coeficiente (0.050 a 1.000, tres decimales)";
  }
  if (!esPositivo(r.io)) return "Revisar: índice base";
  if (indicesInvalidos(r)) return "Revisar: índices";
  // La fórmula es la del expediente aprobado: se aplica como está.
  return ctx.v2 && r.pond && !sonEnteros(r.pond.w) ? PESOS_CON_DECIMALES : "OK";
}

export function revisarMonomios(ctx: Ctx, rows: readonly FilaMonomio[]): string[] {
  const usos = new Map<string, number>();
  for (const iu of rows.flatMap(r => r.pond?.ius ?? [r.iu])) {
    usos.set(clave(iu), (usos.get(clave(iu)) ?? 0) + 1);
  }
  return rows.map(r => {
    const repetido = !empty(r.iu) && rows.some(x => x !== r && crit(r.iu)(x.iu));
    return revisarMonomio(ctx, r, usos, repetido);
  });
}

export const SUMA_OBSERVADA = "Revisar: la suma debe ser 1.000";

export function estadoDeFormula(rows: readonly FilaMonomio[], est: readonly string[]): string {
  const coeficientes = rows.map(r => r.coef);
  if (!coeficientes.some(isnum)) return "Sin fórmula";
  if (est.some(e => e.startsWith("Revisar"))) return "Revisar monomios";
  return Math.abs(SUM(coeficientes) - 1) > 1e-7 ? SUMA_OBSERVADA : "OK";
}
