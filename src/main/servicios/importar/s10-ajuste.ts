// Los pocos céntimos que mueve disolver una subpartida se devuelven a la partida.
import type { RecursoS10 } from "./s10-catalogo";
import { R2, R4 } from "./s10-celdas";
import type { AnalisisEnCurso, LineaEnCurso } from "./s10-partida";

interface Candidata {
  recurso: RecursoS10;
  linea: LineaEnCurso & { met: "Cantidad" };
  precio: number;
  parcial: number;
}

const DIEZMILESIMA = 1e-4;
const CERCANAS = [0, -1, 1, -2, 2, -3, 3];
const CARO = 100;

/** Primero lo que no es mano de obra, lo barato y lo que más pesa: donde un cambio de cantidad se nota menos. */
function candidatas({ lineas }: AnalisisEnCurso): Candidata[] {
  const todas: Candidata[] = [];
  for (const [recurso, linea] of lineas) {
    const { precio } = recurso;
    if (linea.met !== "Cantidad" || precio === null || precio <= 0) continue;
    todas.push({ recurso, linea, precio, parcial: R2(linea.cant * precio) });
  }
  const orden = ({ recurso, precio }: Candidata) =>
    Number(recurso.tipo === "Mano de obra") * 2 + Number(precio > CARO);
  return todas.sort((a, b) => orden(a) - orden(b) || b.parcial - a.parcial);
}

/** Lleva el precio del análisis al de S10, si la diferencia es de redondeo. */
export function ajustarAS10(analisis: AnalisisEnCurso, puS10: number): void {
  const diferencia = () => R2(puS10 - analisis.costo().pu);
  const inicial = diferencia();
  if (puS10 <= 0 || inicial === 0 || Math.abs(inicial) > Math.max(2, 0.02 * puS10)) return;

  const todas = candidatas(analisis);
  for (const { linea, precio, parcial } of todas) {
    const buscado = R2(parcial + inicial);
    if (buscado < 0) continue;
    const antes = linea.cant;
    for (const paso of CERCANAS) {
      linea.cant = R4(R4(buscado / precio) + paso * DIEZMILESIMA);
      if (linea.cant >= 0 && diferencia() === 0) return;
    }
    linea.cant = antes;
  }
  if (inicial < 0) bajar(todas, diferencia);
  const falta = diferencia();
  if (falta <= 0) return;
  const { iuDom: iu, tipoDom: tipo } = analisis;
  analisis.sumarCentimos(falta, {
    cod: `S10-AJ-${iu ?? "39"}`,
    desc: "Ajuste de redondeo subpartida S10",
    sust: "Ajuste centesimal por desagregación de subpartidas S10",
    tipo,
    iu,
  });
}

/** Deja el precio por debajo del de S10: lo que falte se puede agregar. */
function bajar(todas: readonly Candidata[], diferencia: () => number): void {
  const sobra = -diferencia();
  for (const { linea, precio, parcial } of todas) {
    if (parcial < sobra) continue;
    const antes = linea.cant;
    linea.cant = Math.max(0, R4(antes - Math.ceil((sobra / precio) * 1e4) / 1e4));
    if (diferencia() >= 0) return;
    linea.cant = antes;
  }
}
