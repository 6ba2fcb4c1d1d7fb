// Qué haría un pegado: todo se valida antes de guardar nada.

import { esSintetica } from "../../common/agrupar";
import { campoGuardado, celdaEditable, columnaEditable, type LectorColumna } from "./celda";
import type { Limites } from "./seleccion";
import { type ColumnaGrilla, type FilaGrilla, type FilaParcial, ID_FILA_NUEVA } from "./tipos";

export interface PedidoPegado {
  celdas: readonly (readonly string[])[];
  rango: Limites;
  filas: readonly FilaGrilla[];
  columnas: readonly ColumnaGrilla[];
  /** Valores con que empieza una fila nueva; sin ellos la grilla no las admite. */
  nuevas: Record<string, unknown> | null;
  /** Las celdas salieron de estas mismas columnas: cada una vuelve a la suya. */
  mismasColumnas: boolean;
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
function columnasDestino(
  { columnas, rango, mismasColumnas }: PedidoPegado,
  ancho: number,
  unSoloValor: boolean,
) {
  const seguidas = columnas.slice(rango.izquierda, rango.izquierda + ancho);
  if (unSoloValor || mismasColumnas || seguidas.every(columnaEditable)) return seguidas;
  const editables = columnas.slice(rango.izquierda).filter(columnaEditable);
  return editables.length >= ancho ? editables.slice(0, ancho) : seguidas;
}

export function planPegado(pedido: PedidoPegado): PlanPegado {
  const { celdas, rango, filas, nuevas, lector, titulo } = pedido;
  const unico = celdas.length === 1 && celdas[0]!.length === 1 ? celdas[0]![0]! : null;
  const alto = unico === null ? celdas.length : rango.abajo - rango.arriba + 1;
  const ancho =
    unico === null ? Math.max(...celdas.map(({ length }) => length)) : rango.derecha - rango.izquierda + 1;
  const columnas = columnasDestino(pedido, ancho, unico !== null);
  // Un lector prepara la lista de códigos de la obra: uno por columna, no por celda.
  const lectores = columnas.map(lector);

  const plan: PlanPegado = { filas: [], errores: [], omitidas: 0, cerradas: 0, sinteticas: 0 };
  const cambios = new Map<string, FilaParcial>();
  const altas: FilaParcial[] = [];

  let destino = rango.arriba;
  for (let i = 0; i < alto; i++, destino++) {
    if (unico === null) {
      for (let fila = filas[destino]; fila && esSintetica(fila); fila = filas[++destino]) plan.sinteticas++;
    }
    const fila = filas[destino];
    if (fila && esSintetica(fila)) {
      plan.sinteticas++;
      continue;
    }
    const id = fila?.id === ID_FILA_NUEVA ? fila._idReal : fila?.id;
    const parcial: FilaParcial = id ? (cambios.get(id) ?? { id }) : { ...nuevas };
    let cambia = false;

    for (let c = 0; c < ancho; c++) {
      const texto = unico ?? celdas[i]![c];
      if (texto === undefined) break;
      const columna = columnas[c];
      const vacio = texto.trim() === "";
      if (fila?._bloq) {
        if (!vacio) plan.cerradas++;
      } else if (!columna || !columnaEditable(columna) || (id ? !celdaEditable(columna, fila!) : !nuevas)) {
        if (!vacio) plan.omitidas++;
      } else {
        const leido = lectores[c]!.leer(columna.tipo === "memo" ? texto : texto.replace(/\s*\n\s*/g, " "));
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
