// De lo que se escribe o se pega en una planilla a lo que se guarda.

import { DIAM_OTRO, DIAMETROS, normalizarDiam } from "@marevia/shared/metrados/metrados-acero";
import {
  ANTES_DIRECTO,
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
const SOLO_DE_FILAS = [
  ...RESTABLES,
  ...["factor", "oper", "metodo", "peso", "diam", "ng", "nemp", "dist", "vinc", "sust"],
];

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
  if ("cdir" in hecho && fila?.sust === ANTES_DIRECTO) hecho.sust ??= null;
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

const traeMedidas = (cambio: FilaParcial): boolean => CANTIDADES.some(campo => campo in cambio);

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
  const pegaVarias = etiqueta === "Pegar" && cambios.length > 1;
  // Una columna de nombres no trae medidas, y solo los cambia.
  const pegaMedidas = pegaVarias && cambios.some(traeMedidas);
  let abierto: string | null = null;
  const hechas: FilaParcial[] = [];
  for (const cambio of cambios) {
    const fila = conocidas.get(cambio.id ?? "");
    const hecha = cambioCompleto(cambio, fila, forma, seccionesAnteriores);
    if (typeof hecha === "string") return hecha;
    // Una fila recién creada puede corregirse antes de llegar con la vista: entonces ya no dice su grupo.
    const esNueva = !fila && "grupo" in cambio;
    const soloTexto = !estaVacio(hecha.elem) && !RESTABLES.some(campo => esNumero(hecha[campo]));
    const seVuelveGrupo =
      pegaVarias && soloTexto && (fila ? pegaMedidas && hecha.elem !== fila.elem : esNueva);
    if (fila && esGrupo(fila)) {
      abierto = fila.id;
      hechas.push(hecha);
    } else if ((esNueva && esGrupo(hecha)) || seVuelveGrupo) {
      abierto = cambio.id ?? crypto.randomUUID();
      const sobran = SOLO_DE_FILAS.filter(campo => !estaVacio(fila?.[campo]) && estaVacio(cambio[campo]));
      const vacias = Object.fromEntries(sobran.map(campo => [campo, null]));
      hechas.push({ ...hecha, ...vacias, id: abierto, tipo: "Grupo", grupo: null, diam: null });
    } else if (esNueva) {
      const tipo = forma === "acero" && !esNumero(hecha.cdir) ? "Barra" : "Fila";
      hechas.push({ ...hecha, tipo, grupo: abierto ?? ultimoGrupo(filas) });
    } else hechas.push(abierto ? { ...hecha, grupo: abierto } : hecha);
  }
  return hechas;
}
