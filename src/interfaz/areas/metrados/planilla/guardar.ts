// De lo que se escribe o se pega en una planilla a lo que se guarda.

import { DIAM_OTRO, DIAMETROS, normalizarDiam } from "@marevia/shared/metrados/metrados-acero";
import {
  type FilaMetrado,
  type FormaPlanilla,
  legadoCompatible,
} from "@marevia/shared/metrados/metrados-planilla";
import type { FilaParcial } from "../../../grilla/tipos";
import { esAceroAnterior, esGrupo, estaVacio } from "./filas";

type Fila = Readonly<Record<string, unknown>>;

const MEDIDAS = ["largo", "ancho", "alto"];
const CANTIDADES = ["veces", ...MEDIDAS, "cdir"];
const RESTABLES = [...CANTIDADES, "np"];

const CONOCIDOS = DIAMETROS.map(({ k }) => k).join(", ");

const esNumero = (valor: unknown): valor is number => typeof valor === "number";

/** Lo que cambia de una fila, con lo que eso arrastra; un texto si no se puede guardar. */
export function cambioCompleto(
  cambio: FilaParcial,
  fila: Fila | undefined,
  forma: FormaPlanilla,
  seccionesAnteriores: boolean,
): FilaParcial | string {
  const hecho = { ...cambio };
  if (!estaVacio(cambio.diam)) {
    const diam = normalizarDiam(cambio.diam);
    if (diam === null) return `Diámetro no reconocido: ${cambio.diam}. Use ${CONOCIDOS} u ${DIAM_OTRO}.`;
    hecho.diam = diam;
  }
  const negativas = RESTABLES.filter(campo => esNumero(cambio[campo]) && cambio[campo] < 0);
  if (negativas.length > 0) {
    if (fila && esGrupo(fila)) return "El N° de veces de un grupo no puede ser negativo.";
    for (const campo of negativas) hecho[campo] = Math.abs(cambio[campo] as number);
    hecho.oper = "Resta";
  }
  // Con medidas el parcial se calcula, también cuando se pega el de la hoja de cálculo.
  const mide = MEDIDAS.some(campo => !estaVacio(cambio[campo]));
  if (mide && !estaVacio(cambio.cdir ?? fila?.cdir)) hecho.cdir = null;
  // En la planilla de acero, un peso escrito no es de ninguna barra.
  if (forma === "acero" && esNumero(hecho.cdir)) Object.assign(hecho, { tipo: "Fila", diam: null });
  if (!fila) return hecho;
  const seLeeIgual =
    estaVacio(fila.tipo) &&
    !esAceroAnterior(fila) &&
    !seccionesAnteriores &&
    CANTIDADES.some(campo => campo in cambio) &&
    legadoCompatible(fila as FilaMetrado, forma);
  if (seLeeIgual) hecho.tipo = "Fila";
  return hecho;
}

export interface PlanillaAbierta {
  readonly forma: FormaPlanilla;
  readonly filas: readonly (Fila & { readonly id: string })[];
  /** Su forma sale de filas de la planilla anterior, y una nueva la cambiaría. */
  readonly seccionesAnteriores: boolean;
}

export const ultimoGrupo = (filas: PlanillaAbierta["filas"]): string | null =>
  filas.findLast(esGrupo)?.id ?? null;

/**
 * En un pegado de varias filas, la que solo trae texto abre un grupo que reúne a las de abajo.
 * Un texto dice por qué no se guarda nada.
 */
export function filasPorGuardar(
  cambios: readonly FilaParcial[],
  etiqueta: string,
  { forma, filas, seccionesAnteriores }: PlanillaAbierta,
): FilaParcial[] | string {
  const conocidas = new Map(filas.map(fila => [fila.id, fila]));
  // Una fila recién creada puede corregirse antes de llegar con la vista: entonces ya no dice su grupo.
  const esNueva = (cambio: FilaParcial) => !conocidas.has(cambio.id ?? "") && "grupo" in cambio;
  const pegaVarias = etiqueta === "Pegar" && cambios.filter(esNueva).length > 1;
  let grupo = ultimoGrupo(filas);
  const hechas: FilaParcial[] = [];
  for (const cambio of cambios) {
    const hecha = cambioCompleto(cambio, conocidas.get(cambio.id ?? ""), forma, seccionesAnteriores);
    if (typeof hecha === "string") return hecha;
    if (!esNueva(cambio)) hechas.push(hecha);
    else if (
      esGrupo(hecha) ||
      (pegaVarias && !estaVacio(hecha.elem) && !RESTABLES.some(campo => esNumero(hecha[campo])))
    ) {
      grupo = cambio.id ?? crypto.randomUUID();
      hechas.push({ ...hecha, id: grupo, tipo: "Grupo", grupo: null, diam: null });
    } else
      hechas.push({ ...hecha, tipo: forma === "acero" && !esNumero(hecha.cdir) ? "Barra" : "Fila", grupo });
  }
  return hechas;
}
