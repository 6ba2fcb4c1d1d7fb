// Planillas de metrados: la cantidad que aporta cada fila a su partida.
import { MEDIDA_CLASICA } from "@marevia/shared/metrados/metrados-planilla";
import { CAP } from "../../entrada";
import type { CalcMetrado, Celda, Dato, FilaMetrado, FilaPartida } from "../../tipos";
import { countG, Grp } from "../../util/agg";
import { porValor } from "../../util/memoria";
import { blank, countaRow, empty, eq, Matcher, NAE, nb, ROUND } from "../../util/xl";
import { isNonNeg, Suma } from "./comun";

/** Qué le falta a las medidas según el método; vacío cuando están completas. */
function observarMedidas(f: FilaMetrado): string {
  if (eq(f.metodo, "Directo")) return isNonNeg(f.cdir) ? "" : "Revisar: cantidad directa";
  if (!isNonNeg(f.largo)) return "Revisar: largo";
  if (eq(f.metodo, "Longitud")) return "";
  if (eq(f.metodo, "Acero")) return isNonNeg(f.peso) ? "" : "Revisar: kg/m";
  if (eq(f.metodo, "Área")) return isNonNeg(f.ancho) ? "" : "Revisar: ancho";
  if (eq(f.metodo, "Volumen") || eq(f.metodo, "Secciones"))
    return isNonNeg(f.ancho) && isNonNeg(f.alto) ? "" : "Revisar: dimensiones";
  return "Revisar: método";
}

function observar(f: FilaMetrado, unaPartida: boolean): string {
  if (!unaPartida) return "Revisar: partida";
  if (nb(f.oper) && !eq(f.oper, "Suma") && !eq(f.oper, "Resta")) return "Revisar: operación";
  if (nb(f.veces) && !isNonNeg(f.veces)) return "Revisar: veces";
  return observarMedidas(f) || "OK";
}

function cantidad(f: FilaMetrado): number {
  const veces = blank(f.veces) ? 1 : Number(f.veces);
  const largo = Number(f.largo);
  const ancho = Number(f.ancho);
  const alto = Number(f.alto);
  let m = veces * largo * ancho * alto;
  if (eq(f.metodo, "Directo")) m = veces * Number(f.cdir);
  else if (eq(f.metodo, "Longitud")) m = veces * largo;
  else if (eq(f.metodo, "Acero")) m = veces * largo * Number(f.peso);
  else if (eq(f.metodo, "Área")) m = veces * largo * ancho;
  else if (eq(f.metodo, "Secciones")) m = (veces * largo * (ancho + alto)) / 2;
  return ROUND(eq(f.oper, "Resta") ? -m : m, 2);
}

interface PartidaMedida {
  una: boolean;
  und: Celda;
}

/** Lo que cada fila lee de su partida. Muchas miden la misma: se busca una vez. */
export function buscarMedidas(
  partidas: readonly FilaPartida[],
  porCodigo: Grp<FilaPartida>,
): (par: Dato) => PartidaMedida {
  const posicion = new Matcher(partidas.map(p => p.cod));
  return porValor(par => {
    const fila = partidas[posicion.pos(par) - 1];
    return {
      una: countG(porCodigo, par, [x => x.tipo, "Partida"]) === 1,
      und: blank(par) ? "" : fila ? fila.und : NAE,
    };
  });
}

export function metrado(f: FilaMetrado, partidaDe: (par: Dato) => PartidaMedida): CalcMetrado {
  const { una, und } = partidaDe(f.par);
  if (countaRow(f, MEDIDA_CLASICA) === 0) return { est: "", metrado: "", und };
  const est = observar(f, una);
  return { est, metrado: est === "OK" ? cantidad(f) : NAE, und };
}

/** Las filas de cada partida, por su lugar en la tabla. */
export interface Reparto {
  pares: readonly Dato[];
  porPartida: Grp<number>;
}

/** Corregir una medida no cambia de partida ninguna fila: vale el reparto anterior. */
export function repartir(filas: readonly FilaMetrado[], anterior: Reparto | undefined): Reparto {
  if (anterior?.pares.length === filas.length && filas.every((f, i) => f.par === anterior.pares[i]))
    return anterior;
  const pares = filas.map(f => f.par);
  return { pares, porPartida: new Grp([...pares.keys()], i => pares[i]!, CAP.MET) };
}

export interface Medida {
  filas: number;
  suma: Celda;
}

/** Lo que miden las planillas de un código de partida. */
export function medir(cod: Celda, { porPartida }: Reparto, calc: readonly CalcMetrado[]): Medida {
  const suyas = porPartida.iguales(cod);
  const suma = new Suma();
  for (const i of suyas) suma.add(calc[i]!.metrado);
  // Una partida sin código se mide como las filas en blanco del rango: 0, sin que falte nada.
  return { filas: suyas.length + (empty(cod) ? 1 : 0), suma: suma.value };
}
