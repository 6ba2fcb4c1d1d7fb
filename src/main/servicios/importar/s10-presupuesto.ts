// La tabla de un presupuesto de S10: títulos, partidas y, debajo del costo directo, su pie.
import type { HojaLibro } from "../leer-libro";
import { R2, unidadNormalS10 } from "./s10-celdas";
import { type EncabezadoS10, subpresupuestoEn } from "./s10-encabezado";
import { claveDeItem, conCeroFinal, esItem, limpiarItem, sinCeros, terminaEnCeros } from "./s10-items";
import { completarPie, ES_COSTO_DIRECTO, leerFilaPie, pieVacio } from "./s10-pie";
import type { RevisorS10 } from "./s10-revisor";
import type { FilaPresupuestoS10 } from "./s10-tipos";

export interface TablaS10 {
  filas: FilaPresupuestoS10[];
  pie: ReturnType<typeof completarPie>;
  /** La hoja dice cuánto cuesta, en su pie o en el parcial de cada partida: hay con qué comparar. */
  conCosto: boolean;
  /** Las partidas de otro presupuesto: siguen debajo del primer pie o del nombre de otro subpresupuesto. */
  fuera: { desde: number; partidas: number; subpresupuesto: string };
  /** Las filas con cantidad y precio que no entran por no tener un ítem numerado. */
  sinItem: readonly number[];
  /** Las que repiten el ítem de una anterior. */
  repetidas: readonly number[];
}

export function leerTablaPresupuesto(
  hoja: HojaLibro,
  { columnas, desde, ubicacion, subpresupuesto }: EncabezadoS10,
  revisor: RevisorS10,
): TablaS10 {
  const leidas: FilaPresupuestoS10[] = [];
  const fuera = { desde: 0, partidas: 0, subpresupuesto: "" };
  let actual = subpresupuesto;
  let nombrado = actual;
  const pie = pieVacio();
  /** Con cantidad y precio, pero sin un número que diga dónde van. */
  const sinItem: number[] = [];
  let costoSinItem = 0;
  let filaPie = 0;
  /** Un pie hecho a mano se escribe a menudo junto a sus montos. */
  const rotuloSuelto = (fila: number): string => {
    for (const columna of [columnas.und, columnas.metrado, columnas.pu]) {
      const escrito = revisor.texto(hoja, fila, columna);
      if (/[a-z]{2}|^c\.\s?d\./i.test(escrito)) return escrito;
    }
    return "";
  };

  for (let fila = desde; fila <= hoja.filas.length; fila++) {
    const item = limpiarItem(revisor.item(hoja, fila, columnas.item));
    const desc = revisor.texto(hoja, fila, columnas.desc) || (item === "" ? rotuloSuelto(fila) : "");
    if (item === "" && desc === "") continue;
    const numerada = esItem(item) && desc !== "";
    if (/^subpresupuesto$/i.test(item || desc)) nombrado = subpresupuestoEn(hoja, fila, revisor) || nombrado;
    else if (numerada && nombrado !== actual) {
      // Los de una hoja son un solo presupuesto si el segundo sigue la numeración del primero.
      if (leidas.some(leida => leida.item === item)) fuera.subpresupuesto ||= nombrado;
      actual = nombrado;
    }
    const esDeOtro = fuera.subpresupuesto !== "";
    const numero = (columna: keyof typeof columnas) => revisor.numero(hoja, fila, columnas[columna]);
    const esCosto = ES_COSTO_DIRECTO.test((item || desc).toLowerCase());
    if (esCosto && !esDeOtro) {
      filaPie ||= fila;
      pie.cd = numero("parcial");
      continue;
    }
    const escrita = revisor.texto(hoja, fila, columnas.und);
    if (filaPie || esDeOtro) {
      if (numerada && escrita !== "" && numero("metrado") !== null) {
        fuera.desde ||= fila;
        fuera.partidas++;
      }
      if (!esDeOtro) leerFilaPie(pie, { rotulo: desc || item, tasa: numero("pu"), monto: numero("parcial") });
      continue;
    }
    if (!numerada) {
      const [metrado, pu] = [numero("metrado"), numero("pu")];
      if (escrita !== "" && metrado && pu) {
        sinItem.push(fila);
        costoSinItem += numero("parcial") ?? R2(metrado * pu);
      }
      continue;
    }
    const base = { filaExcel: fila, item, desc };
    if (escrita === "" && numero("metrado") === null && numero("pu") === null) {
      leidas.push({ ...base, tipo: "Título", und: "", metrado: null, pu: 0, parcial: null });
      continue;
    }
    const metrado = revisor.numero(hoja, fila, columnas.metrado, "partidas.metd");
    const pu = revisor.numero(hoja, fila, columnas.pu, "recursos.precio") ?? 0;
    const parcial = numero("parcial");
    leidas.push({ ...base, tipo: "Partida", und: unidadNormalS10(escrita), metrado, pu, parcial });
  }
  const items = conCeroFinal(leidas.map(({ item }) => item));
  const vistos = new Set<string>();
  const repetidas = leidas.flatMap(({ filaExcel }, i) => {
    const item = claveDeItem(items[i]!);
    return vistos.size === vistos.add(item).size ? filaExcel : [];
  });
  const filas = sinCapitulosSumados(leidas.map((fila, i) => ({ ...fila, item: items[i]! })));
  const suma = filas.reduce((total, fila) => total + costoDe(fila), costoSinItem);
  const conCosto = pie.cd !== null || filas.every(fila => fila.parcial !== null || parcialDe(fila) === 0);
  const { cd, gg, ut, igv, motivo, total } = completarPie(pie, suma, ubicacion);
  const tasa = (campo: string, valor: number | null) => revisor.admitido(hoja, filaPie, campo, valor, valor);
  return {
    filas: sinNivelesVacios(filas),
    fuera,
    sinItem,
    repetidas,
    conCosto,
    pie: {
      cd,
      motivo,
      total,
      gg: tasa("proyecto.gg", gg),
      ut: tasa("proyecto.ut", ut),
      igv: tasa("proyecto.igv", igv),
    },
  };
}

const parcialDe = ({ metrado, pu }: FilaPresupuestoS10): number => R2((metrado ?? 0) * pu);
const costoDe = (fila: FilaPresupuestoS10): number => fila.parcial ?? parcialDe(fila);

/** Un capítulo escrito como «glb 1» cuesta lo que sus partidas: es su título, no una más. */
function sinCapitulosSumados(filas: readonly FilaPresupuestoS10[]): FilaPresupuestoS10[] {
  const debajo = new Map<string, number>();
  return filas
    .toReversed()
    .map((fila): FilaPresupuestoS10 => {
      if (fila.tipo === "Título") return fila;
      const costo = costoDe(fila);
      const suyas = debajo.get(fila.item) ?? 0;
      if (suyas > 0 && Math.abs(suyas - costo) < TOLERANCIA) {
        return { ...fila, tipo: "Título", und: "", metrado: null, pu: 0, parcial: null };
      }
      for (let fin = fila.item.lastIndexOf("."); fin > 0; fin = fila.item.lastIndexOf(".", fin - 1)) {
        const padre = fila.item.slice(0, fin);
        debajo.set(padre, (debajo.get(padre) ?? 0) + costo);
      }
      return fila;
    })
    .reverse();
}
const TOLERANCIA = 0.05;

/** Sin los ceros con que se completan los números de un reporte antiguo, el título es el padre de sus partidas. */
function sinNivelesVacios(filas: FilaPresupuestoS10[]): FilaPresupuestoS10[] {
  if (!filas.some(({ tipo, item }) => tipo === "Título" && terminaEnCeros(item))) return filas;
  const usados = new Set(filas.map(({ item }) => item));
  return filas.map(fila => {
    const corto = sinCeros(fila.item);
    return usados.has(corto) ? fila : { ...fila, item: corto };
  });
}
