// La tabla de un presupuesto de S10: títulos, partidas y, debajo del costo directo, su pie.
import type { HojaLibro } from "../leer-libro";
import { R2, unidadNormalS10 } from "./s10-celdas";
import type { EncabezadoS10 } from "./s10-encabezado";
import { completarPie, ES_COSTO_DIRECTO, leerFilaPie, pieVacio } from "./s10-pie";
import type { RevisorS10 } from "./s10-revisor";
import type { FilaPresupuestoS10 } from "./s10-tipos";

const ES_ITEM = /^\d+(\.\d+)*$/;

export interface TablaS10 {
  filas: FilaPresupuestoS10[];
  pie: ReturnType<typeof completarPie>;
  /** La hoja dice cuánto cuesta, en su pie o en el parcial de cada partida: hay con qué comparar. */
  conCosto: boolean;
  /** Las partidas que siguen debajo del primer pie, que son de otro presupuesto. */
  fuera: { desde: number; partidas: number };
}

export function leerTablaPresupuesto(
  hoja: HojaLibro,
  { columnas, desde, ubicacion }: EncabezadoS10,
  revisor: RevisorS10,
): TablaS10 {
  const filas: FilaPresupuestoS10[] = [];
  const fuera = { desde: 0, partidas: 0 };
  const pie = pieVacio();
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
    const item = revisor.item(hoja, fila, columnas.item);
    const desc = revisor.texto(hoja, fila, columnas.desc) || (item === "" ? rotuloSuelto(fila) : "");
    if (item === "" && desc === "") continue;
    const numero = (columna: keyof typeof columnas) => revisor.numero(hoja, fila, columnas[columna]);
    const esCosto = ES_COSTO_DIRECTO.test((item || desc).toLowerCase());
    if (esCosto) {
      filaPie ||= fila;
      pie.cd = numero("parcial");
      continue;
    }
    const escrita = revisor.texto(hoja, fila, columnas.und);
    const numerada = ES_ITEM.test(item) && desc !== "";
    if (filaPie) {
      if (numerada && escrita !== "" && numero("metrado") !== null) {
        fuera.desde ||= fila;
        fuera.partidas++;
      }
      leerFilaPie(pie, { rotulo: desc || item, tasa: numero("pu"), monto: numero("parcial") });
      continue;
    }
    if (!numerada) continue;
    const base = { filaExcel: fila, item, desc };
    if (escrita === "" && numero("metrado") === null && numero("pu") === null) {
      filas.push({ ...base, tipo: "Título", und: "", metrado: null, pu: 0, parcial: null });
      continue;
    }
    const metrado = revisor.numero(hoja, fila, columnas.metrado, "partidas.metd");
    const pu = revisor.numero(hoja, fila, columnas.pu, "recursos.precio") ?? 0;
    const parcial = numero("parcial");
    filas.push({ ...base, tipo: "Partida", und: unidadNormalS10(escrita), metrado, pu, parcial });
  }
  const suma = filas.reduce((total, fila) => total + (fila.parcial ?? parcialDe(fila)), 0);
  const conCosto = pie.cd !== null || filas.every(fila => fila.parcial !== null || parcialDe(fila) === 0);
  const { cd, gg, ut, igv, motivo, total } = completarPie(pie, suma, ubicacion);
  const tasa = (campo: string, valor: number | null) => revisor.admitido(hoja, filaPie, campo, valor, valor);
  return {
    filas: sinNivelesVacios(filas),
    fuera,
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

/**
 * Los reportes antiguos completan con ceros el número de un título (01.00.00) y el de sus partidas (01.01.00):
 * sin ellos, el título es su padre.
 */
function sinNivelesVacios(filas: FilaPresupuestoS10[]): FilaPresupuestoS10[] {
  if (!filas.some(({ tipo, item }) => tipo === "Título" && CEROS.test(item))) return filas;
  const usados = new Set(filas.map(({ item }) => item));
  return filas.map(fila => {
    const corto = sinCeros(fila.item);
    return usados.has(corto) ? fila : { ...fila, item: corto };
  });
}
const CEROS = /(\.0+)+$/;
export const sinCeros = (item: string): string => item.replace(CEROS, "");
