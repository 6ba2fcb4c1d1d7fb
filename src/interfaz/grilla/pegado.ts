// Qué haría un pegado: todo se valida antes de guardar nada.

import { esSintetica } from "@marevia/shared/metrados/agrupar";
import { estiloDecimal, leerNumero } from "@marevia/shared/metrados/metrados-importar-numeros";
import { textoCopia } from "../nucleo/formato";
import { campoGuardado, celdaEditable, columnaEditable, esTipoNumerico, type LectorColumna } from "./celda";
import type { Limites } from "./seleccion";
import { type ColumnaGrilla, type FilaGrilla, type FilaParcial, ID_FILA_NUEVA } from "./tipos";

export interface PedidoPegado {
  /** La que falta no cambia nada en su columna. */
  celdas: readonly (readonly (string | undefined)[])[];
  rango: Limites;
  filas: readonly FilaGrilla[];
  columnas: readonly ColumnaGrilla[];
  /** Valores con que empieza una fila nueva; sin ellos la grilla no las admite. */
  nuevas: Record<string, unknown> | null;
  /** Si las celdas salieron de estas mismas columnas, sus filas: cada una vuelve a la suya. */
  copiadas: readonly FilaGrilla[] | null;
  /** Se copiaron de una grilla con títulos, que los deja fuera: sus filas vacías son de partidas. */
  sinTitulos: boolean;
  lector: (columna: ColumnaGrilla) => LectorColumna;
  titulo: (columna: ColumnaGrilla) => string;
}

interface PlanPegado {
  /** Primero las filas que cambian, en orden; después las nuevas. */
  filas: FilaParcial[];
  errores: string[];
  omitidas: number;
  cerradas: number;
  sinteticas: number;
}

/** Columnas de destino; las calculadas se saltan si a la derecha caben todos los valores. */
function columnasDestino({ columnas, rango, copiadas }: PedidoPegado, ancho: number, unSoloValor: boolean) {
  const seguidas = columnas.slice(rango.izquierda, rango.izquierda + ancho);
  if (unSoloValor || copiadas || seguidas.every(columnaEditable)) return seguidas;
  const editables = columnas.slice(rango.izquierda).filter(columnaEditable);
  return editables.length >= ancho ? editables.slice(0, ancho) : seguidas;
}

/** Dónde cae cada fila del texto. */
export type Reparto = readonly number[];

interface RepartosPosibles {
  repartos: Reparto[];
  /** La última fila con algo escrito: según dónde caiga, así caen las demás. */
  ultima: number;
  /** No hace falta preguntar. */
  seguro: boolean;
}

/** Una fila vacía de lo copiado es un título o una partida sin valor, y el texto no lo dice. */
export function repartosPosibles(pedido: PedidoPegado): RepartosPosibles {
  const { celdas, rango, filas, nuevas, sinTitulos } = pedido;
  const { arriba, abajo } = rango;
  const seguidas = (desde: number): Reparto => celdas.map((_, i) => desde + i);
  const salteando: number[] = [];
  for (let fila = arriba; salteando.length < celdas.length; fila++)
    if (!esTitulo(filas[fila])) salteando.push(fila);

  const escribible = columnasDestino(pedido, Math.max(...celdas.map(fila => fila.length)), false).map(
    columnaEditable,
  );
  const vacias = celdas.map(linea => linea.every((texto, c) => !texto?.trim() || !escribible[c]));
  const ultima = vacias.lastIndexOf(false);
  const elegidas = abajo > arriba && salteando.at(-1) === abajo;
  if (sinTitulos || elegidas || !vacias.slice(0, ultima).includes(true))
    return { repartos: [salteando], ultima, seguro: true };

  const desdes = [arriba];
  // Quien copia desde un título suele pegar en la primera celda que se puede escribir.
  for (let i = 1; vacias[i - 1] && esTitulo(filas[arriba - i]); i++) desdes.push(arriba - i);
  const conTitulos = desdes
    .map(seguidas)
    .filter(reparto => vacias.every((vacia, i) => vacia || !esTitulo(filas[reparto[i]!])));
  const todos = [...conTitulos, salteando];
  const fin = filas.length - (filas.at(-1)?.id === ID_FILA_NUEVA ? 1 : 0);
  const hasta = (i: number) => todos.filter(reparto => reparto[i]! < fin);
  const caben = [hasta(celdas.length - 1), hasta(ultima), nuevas ? todos : []].find(
    ({ length }) => length > 0,
  );
  const repartos = [...new Map(caben?.map(reparto => [reparto[ultima], reparto])).values()];
  return { repartos, ultima, seguro: repartos.length === 1 && caben![0] !== salteando };
}

const esTitulo = (fila: FilaGrilla | undefined): boolean => fila !== undefined && esSintetica(fila);

const DUDOSO = /^\(?-?[1-9]\d{0,2}[.,]\d{3}\)?$/;

/** Junto a otras cifras con coma decimal, «42,357» no son miles, y «1.250» sí. */
function lectorDeCifras(
  celdas: PedidoPegado["celdas"],
  columnas: readonly ColumnaGrilla[],
): (texto: string, columna: ColumnaGrilla) => string {
  const esCifra = columnas.map(({ tipo }) => esTipoNumerico(tipo));
  const cifras = celdas.flatMap(fila => fila.flatMap((texto, c) => (texto && esCifra[c] ? [texto] : [])));
  if (estiloDecimal(cifras, 0) !== "coma") return texto => texto;
  return (texto, { tipo }) =>
    esTipoNumerico(tipo) && DUDOSO.test(texto.trim()) ? String(leerNumero(texto, "coma")) : texto;
}

export function planPegado(pedido: PedidoPegado, reparto: Reparto): PlanPegado {
  const { celdas, rango, filas, nuevas, lector, titulo } = pedido;
  const unico = celdas.length === 1 && celdas[0]!.length === 1 ? celdas[0]![0]! : null;
  const alto = unico === null ? celdas.length : rango.abajo - rango.arriba + 1;
  const ancho =
    unico === null ? Math.max(...celdas.map(({ length }) => length)) : rango.derecha - rango.izquierda + 1;
  const columnas = columnasDestino(pedido, ancho, unico !== null);
  // Un lector prepara la lista de códigos de la obra: uno por columna, no por celda.
  const lectores = columnas.map(lector);
  const cifra = lectorDeCifras(celdas, columnas);

  const plan: PlanPegado = { filas: [], errores: [], omitidas: 0, cerradas: 0, sinteticas: 0 };
  const cambios = new Map<string, FilaParcial>();
  const altas: FilaParcial[] = [];

  for (let i = 0; i < alto; i++) {
    const fila = filas[unico === null ? reparto[i]! : rango.arriba + i];
    if (fila && esSintetica(fila)) {
      // Donde tampoco se escriben las partidas, no se manda a pegar en ellas.
      if (columnas.some(columna => columna && columnaEditable(columna))) plan.sinteticas++;
      else plan.omitidas++;
      continue;
    }
    const id = fila?.id === ID_FILA_NUEVA ? fila._idReal : fila?.id;
    const origen = id || unico !== null || ancho === 1 ? undefined : pedido.copiadas?.[i];
    const copiada = origen?._copia && origen;
    const parcial: FilaParcial = id ? (cambios.get(id) ?? { id }) : { ...nuevas, ...copiada?._copia };
    let cambia = false;

    for (let c = 0; c < ancho; c++) {
      const columna = columnas[c];
      const texto =
        copiada && columna
          ? textoCopia(copiada[campoGuardado(columna)], columna.tipo, columna.dec)
          : (unico ?? celdas[i]![c]);
      if (texto === undefined) continue;
      const vacio = texto.trim() === "";
      if (fila?._bloq) {
        if (!vacio) plan.cerradas++;
      } else if (
        !columna ||
        !columnaEditable(columna) ||
        (id ? !celdaEditable(columna, { ...fila!, ...parcial }) : !nuevas)
      ) {
        if (!vacio) plan.omitidas++;
      } else {
        const leido = lectores[c]!.leer(
          columna.tipo === "memo" ? texto : cifra(texto, columna).replace(/\s*\n\s*/g, " "),
        );
        if (leido.ok) {
          if (id || !vacio) {
            parcial[campoGuardado(columna)] = leido.valor;
            cambia = true;
          }
        } else {
          const detalle = leido.detalle ? ` ${leido.detalle}` : "";
          plan.errores.push(
            `Fila ${rango.arriba + 1 + i}, ${titulo(columna)}: "${texto}" — ${leido.mensaje}${detalle}`,
          );
        }
      }
    }
    if (!cambia) continue;
    if (id) cambios.set(id, parcial);
    else altas.push(parcial);
  }
  plan.filas = [...cambios.values(), ...altas];
  return plan;
}
