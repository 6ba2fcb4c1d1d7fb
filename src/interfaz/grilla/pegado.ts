// Qué haría un pegado: todo se valida antes de guardar nada.

import { esDeSubpresupuesto, esSintetica } from "@marevia/shared/metrados/agrupar";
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
  /** Sus filas vacías no caen donde están los títulos: no se sabe a qué fila va cada valor. */
  desalineado: boolean;
  /** Sus filas vacías caen donde hay títulos, y también podrían ser de partidas. */
  dudoso: boolean;
}

/** Columnas de destino; las calculadas se saltan si a la derecha caben todos los valores. */
function columnasDestino({ columnas, rango, copiadas }: PedidoPegado, ancho: number, unSoloValor: boolean) {
  const seguidas = columnas.slice(rango.izquierda, rango.izquierda + ancho);
  if (unSoloValor || copiadas || seguidas.every(columnaEditable)) return seguidas;
  const editables = columnas.slice(rango.izquierda).filter(columnaEditable);
  return editables.length >= ancho ? editables.slice(0, ancho) : seguidas;
}

interface Alineacion {
  /** La fila que recibe la primera del texto. */
  desde: number;
  /** El texto trae una fila, vacía, por cada título. */
  conTitulos: boolean;
  dudosa?: boolean;
}

/** A qué filas va cada una del texto; null si sus filas vacías no permiten saberlo. */
function alinear(
  { celdas, rango, filas, sinTitulos }: PedidoPegado,
  columnas: readonly ColumnaGrilla[],
): Alineacion | null {
  const { arriba, abajo } = rango;
  const salteando = { desde: arriba, conTitulos: false };
  const escribible = columnas.map(columnaEditable);
  const vacias = celdas.map(linea => linea.every((texto, c) => !texto?.trim() || !escribible[c]));
  if (sinTitulos || !vacias.includes(true)) return salteando;

  const calza = (desde: number) => vacias.every((vacia, i) => vacia || !esTitulo(filas[desde + i]));
  const posibles = [arriba];
  // Quien copia desde un título suele pegar en la primera celda que se puede escribir.
  for (let i = 1; vacias[i - 1] && esTitulo(filas[arriba - i]); i++) posibles.push(arriba - i);
  const alineadas = posibles.filter(calza);
  const fin = filas.length - (filas.at(-1)?.id === ID_FILA_NUEVA ? 1 : 0);
  // Un adicional va detrás de lo que se copió del presupuesto del contrato.
  const finales = [...filas.flatMap(({ id }, i) => (i > arriba && esDeSubpresupuesto(id) ? i : [])), fin];
  /** Trae tantas filas como partidas hay hasta ahí. */
  const llega = (hasta: number) =>
    filas.slice(arriba, hasta).filter(fila => !esTitulo(fila)).length === celdas.length;
  const completa = alineadas.find(desde => finales.includes(desde + celdas.length));
  if (completa === undefined && [abajo + 1, ...finales].some(llega)) return salteando;
  const desde = completa ?? alineadas[0];
  if (desde !== undefined) {
    const dudosa = completa === undefined && filas.slice(desde, desde + celdas.length).some(esTitulo);
    return { desde, conTitulos: true, dudosa };
  }
  // El adicional también puede ser un capítulo más.
  const mayor = Math.min(...filas.filter(esTitulo).map(({ _nivel }) => Number(_nivel)));
  const capitulo = (fila: FilaGrilla) => esTitulo(fila) && fila._nivel === mayor;
  return filas.some((fila, i) => capitulo(fila) && llega(i)) ? salteando : null;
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

export function planPegado(pedido: PedidoPegado): PlanPegado {
  const { celdas, rango, filas, nuevas, lector, titulo } = pedido;
  const unico = celdas.length === 1 && celdas[0]!.length === 1 ? celdas[0]![0]! : null;
  const alto = unico === null ? celdas.length : rango.abajo - rango.arriba + 1;
  const ancho =
    unico === null ? Math.max(...celdas.map(({ length }) => length)) : rango.derecha - rango.izquierda + 1;
  const columnas = columnasDestino(pedido, ancho, unico !== null);
  // Un lector prepara la lista de códigos de la obra: uno por columna, no por celda.
  const lectores = columnas.map(lector);
  const cifra = lectorDeCifras(celdas, columnas);

  const alineacion = unico === null ? alinear(pedido, columnas) : { desde: rango.arriba, conTitulos: true };
  const plan: PlanPegado = {
    filas: [],
    errores: [],
    omitidas: 0,
    cerradas: 0,
    sinteticas: 0,
    desalineado: alineacion === null,
    dudoso: alineacion?.dudosa === true,
  };
  if (!alineacion) return plan;
  const cambios = new Map<string, FilaParcial>();
  const altas: FilaParcial[] = [];

  let destino = alineacion.desde;
  for (let i = 0; i < alto; i++, destino++) {
    if (!alineacion.conTitulos) {
      for (let fila = filas[destino]; fila && esSintetica(fila); fila = filas[++destino]) plan.sinteticas++;
    }
    const fila = filas[destino];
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
