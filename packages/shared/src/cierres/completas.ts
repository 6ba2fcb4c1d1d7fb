// Una fila que se escribe celda por celda no es de ningún mes hasta tener lo que su regla necesita.
import { numero, texto, vacio } from "../base/leer";
import { mesAaaamm } from "./calendario";

type Fila = Readonly<Record<string, unknown>>;

const conAlguno = (f: Fila, ...campos: string[]): boolean => campos.some(c => numero(f[c]) !== null);
const conTodo = (f: Fila, ...campos: string[]): boolean => campos.every(c => !vacio(f[c]));

const COMPLETA: Readonly<Record<string, (f: Fila) => boolean>> = {
  penalidades: f =>
    conAlguno(f, "monto", "valor") && (texto(f.momento) === "Liquidación" || conTodo(f, "per")),
  adelantos: f => conTodo(f, "tipo", "fecha") && conAlguno(f, "monto"),
  regularizaciones: f => conTodo(f, "cobro") && conAlguno(f, "monto"),
  reajuste_indice: f => conTodo(f, "per", "num") && conAlguno(f, "valor", "valor2", "valor3"),
  reajuste_tipo: f => conTodo(f, "per", "tipo"),
  factores_inei: f => mesAaaamm(f.mes) !== null && conAlguno(f, "factor", "factor_mo"),
};

/** La fila si ya cuenta para las reglas de su tabla; null si todavía se está escribiendo. */
export const siCompleta = <F extends Fila>(tabla: string, fila: F | null): F | null =>
  fila && (!Object.hasOwn(COMPLETA, tabla) || COMPLETA[tabla]!(fila)) ? fila : null;
