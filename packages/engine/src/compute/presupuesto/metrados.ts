// Planillas de metrados: la cantidad que aporta cada fila a su partida.
import { CAP } from "../../entrada";
import type { CalcMetrado, Celda, Dato, FilaMetrado, FilaPartida } from "../../tipos";
import { countG, Grp } from "../../util/agg";
import { blank, countaRow, eq, Matcher, NAE, nb, ROUND } from "../../util/xl";
import { isNonNeg } from "./comun";

const CAMPOS = ["par", "elem", "metodo", "veces", "largo", "ancho", "alto", "cdir", "peso", "oper"] as const;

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

export function metrados(filas: readonly FilaMetrado[], partidas: readonly FilaPartida[]): CalcMetrado[] {
  if (filas.length === 0) return [];
  const porCodigo = new Grp(partidas, p => p.cod, CAP.PART);
  const posicion = new Matcher(partidas.map(p => p.cod));
  const vistas = new Map<Dato, { una: boolean; und: Celda }>();
  // Muchas filas miden la misma partida: se busca una vez.
  const partidaDe = (par: Dato) => {
    let p = vistas.get(par);
    if (!p) {
      const fila = partidas[posicion.pos(par) - 1];
      p = {
        una: countG(porCodigo, par, [x => x.tipo, "Partida"]) === 1,
        und: blank(par) ? "" : fila ? fila.und : NAE,
      };
      vistas.set(par, p);
    }
    return p;
  };

  return filas.map(f => {
    const { una, und } = partidaDe(f.par);
    if (countaRow(f, CAMPOS) === 0) return { est: "", metrado: "", und };
    const est = observar(f, una);
    return { est, metrado: est === "OK" ? cantidad(f) : NAE, und };
  });
}
