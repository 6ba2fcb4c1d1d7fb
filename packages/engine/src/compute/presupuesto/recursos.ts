// Observaciones de los recursos del presupuesto.
import { CAP } from "../../entrada";
import type { CalcRecurso, Dato, FilaRecurso } from "../../tipos";
import { Grp } from "../../util/agg";
import { blank, countaRow, eq, nb } from "../../util/xl";
import { CODIGO_REPETIDO } from "../observaciones";
import { isNonNeg } from "./comun";

const CAMPOS = ["cod", "desc", "tipo", "und", "precio", "iu", "sust"] as const;
const TIPOS = ["Mano de obra", "Material", "Equipo", "Subcontrato"] as const;
export const SIN_PRECIO = "Revisar: precio";
/** Lo dicen las líneas que usan ese recurso y sus partidas, con su nombre. */
export const FALTA_PRECIO = "Revisar: falta precio";

/** Unidad de las herramientas: un porcentaje de la mano de obra, sin precio propio. */
export const UND_MO = "%MO";

/** "01" y "1" son el mismo código para quien los lee, aunque como textos difieran. */
function contarPorValor(codigos: readonly Dato[]): (cod: Dato) => number {
  const veces = new Map<string, number>();
  const valor = (cod: Dato) =>
    typeof cod === "string" && /^\d+$/.test(cod) ? cod.replace(/^0+(?=\d)/, "") : null;
  for (const cod of codigos) {
    const v = valor(cod);
    if (v !== null) veces.set(v, (veces.get(v) ?? 0) + 1);
  }
  return cod => veces.get(valor(cod) ?? "") ?? 0;
}

export function recursos(filas: readonly FilaRecurso[], indices: readonly Dato[]): CalcRecurso[] {
  const porCodigo = new Grp(filas, f => f.cod, CAP.REC);
  const porValor = contarPorValor(filas.map(f => f.cod));
  const porIu = new Grp(indices, cod => cod, CAP.IU);

  const observar = (f: FilaRecurso): string => {
    if (countaRow(f, CAMPOS) === 0) return "";
    if (blank(f.cod)) return "Revisar: falta código";
    if (typeof f.cod === "number") return "Revisar: el código debe ser texto (escríbalo con apóstrofo)";
    if (porCodigo.count(f.cod) !== 1 || porValor(f.cod) > 1) return CODIGO_REPETIDO;
    if (blank(f.desc) || blank(f.tipo) || blank(f.und)) return "Revisar: datos requeridos";
    if (!TIPOS.some(t => eq(f.tipo, t))) return "Revisar: tipo";
    if (!eq(f.und, UND_MO) && !isNonNeg(f.precio)) return SIN_PRECIO;
    if (nb(f.iu) && porIu.count(f.iu) === 0) return "Revisar: IU no catalogado";
    return "OK";
  };

  let n = 0;
  return filas.map(f => ({ est: observar(f), idx: blank(f.cod) ? "" : ++n }));
}
