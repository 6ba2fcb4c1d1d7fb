// Un avance, o una modificación, y su planilla se deshacen enteros, o siguen como los dejó otra persona.
import { texto } from "@marevia/shared/leer";
import type { CambioFila, FilaObra } from "@marevia/shared/tipos";
import { sustentadaPor, tablaSustentoDe } from "../../common/schema/index";
import type { PasoEntreVarios } from "./codigos-de-hoy";
import { AJENO, type Aplicado, aplicar, type Sentido } from "./deshacer-fila";
import { ganchosPuerta } from "./ganchos";
import type { ObraDb } from "./obra-db";

export interface ComoQueda extends Pick<PasoEntreVarios, "cambios" | "cuando" | "version"> {
  /** Las que tenían, al terminar el paso, los registros en cuya planilla escribió. */
  cantidades: ReadonlyMap<string, unknown>;
}

/** Los cambios recién escritos, con lo que hace falta para saber si otro escribió después. */
export function comoQueda(db: ObraDb, cambios: readonly CambioFila[]): ComoQueda {
  const medidos = cambios.flatMap(({ tbl, antes, despues }) => {
    const dueno = sustentadaPor(tbl);
    return dueno ? [[dueno, texto((despues ?? antes)!.reg)] as const] : [];
  });
  const cantidades = new Map(medidos.map(([tabla, id]) => [id, db.obtener(tabla, id)?.cant]));
  return { cambios, cuando: db.reloj.last(), version: db.version, cantidades };
}

/** La cantidad, después de la planilla que la suma, como al escribirla: quien la ve sabe lo que cambió en ella. */
export function enOrden(cambios: readonly CambioFila[], sentido: Sentido): CambioFila[] {
  const seCreanOSeBorran = new Set(cambios.flatMap(({ id, antes, despues }) => (antes && despues ? [] : id)));
  const suma = ({ tbl, id }: CambioFila) => !!tablaSustentoDe(tbl) && !seCreanOSeBorran.has(id);
  const orden = sentido === "deshacer" ? cambios.toReversed() : [...cambios];
  return [...orden.filter(cambio => !suma(cambio)), ...orden.filter(suma)];
}

interface Juntos {
  /** El avance o la modificación, si es de uno. */
  registro?: { tabla: string; id: string };
  cambios: CambioFila[];
}

/** Un registro y su planilla son una sola cosa; lo demás, cada cambio aparte. */
export function conSuPlanilla(cambios: readonly CambioFila[]): Juntos[] {
  const registros = new Map<string, Juntos>();
  return cambios.flatMap(cambio => {
    const { tbl, id, antes, despues } = cambio;
    const dueno = sustentadaPor(tbl);
    const registro = dueno
      ? { tabla: dueno, id: texto((despues ?? antes)!.reg) }
      : tablaSustentoDe(tbl) && { tabla: tbl, id };
    if (!registro) return { cambios: [cambio] };
    const suyos = registros.get(registro.id);
    suyos?.cambios.push(cambio);
    const nuevos = { registro, cambios: [cambio] };
    if (!suyos) registros.set(registro.id, nuevos);
    return suyos ? [] : nuevos;
  });
}

class SinHacer extends Error {
  constructor(readonly aplicado: Aplicado) {
    super();
  }
}

/** Si algo del registro no se deshace, sigue como está: nadie vería cuánto falta en su planilla. */
export function enteros(
  db: ObraDb,
  { cantidades, cuando }: ComoQueda,
  sentido: Sentido,
  { registro, cambios }: Juntos,
  mover: (cambio: CambioFila, sumada: boolean) => Aplicado,
): Aplicado[] {
  const { tabla, id } = registro!;
  const hoy = () => {
    const fila = db.obtener(tabla, id) as FilaObra | null;
    return { fila, suma: fila && ganchosPuerta().sumaSustento(db, tabla, fila) };
  };
  const { fila, suma } = hoy();
  const sumada = suma !== null && suma === fila?.cant;
  // Sin planilla, la escribió alguien: la que vuelve la reemplazaría.
  const escrita = !!fila && !sumada && cantidades.has(id) && cantidades.get(id) !== fila.cant;
  if (escrita) return cambios.map(() => AJENO);
  try {
    return db.transaccion(() => {
      const aplicados = cambios.map(cambio => mover(cambio, sumada));
      const parte = cambios.length > 1 && aplicados.find(({ resultado }) => resultado !== "hecho");
      if (parte) throw new SinHacer(parte);
      const { fila, suma } = hoy();
      // Sería del que se escribiera después en su lugar.
      if (!fila && db.listarDonde(tablaSustentoDe(tabla)!, "reg", id).length > 0) throw new SinHacer(AJENO);
      if (!fila || suma === null || suma === fila.cant) return aplicados;
      const [guardada, hasta] = [db.obtenerDb(tabla, id), { ...fila, cant: suma }];
      const estados = { actual: fila, guardada, desde: fila, hasta, sumada };
      const sigue = aplicar(db, { tbl: tabla, id, antes: fila, despues: hasta }, estados, sentido, cuando);
      if (sigue.resultado !== "hecho") throw new SinHacer(sigue);
      // La que vuelve se borra otra vez al rehacer si sigue como quedó.
      const [queda, previa] =
        sentido === "deshacer" ? (["antes", "despues"] as const) : (["despues", "antes"] as const);
      return aplicados.map(({ resultado, hecho }) => ({
        resultado,
        hecho:
          hecho?.id === id && !hecho[previa] ? { ...hecho, [queda]: { ...hecho[queda], cant: suma } } : hecho,
      }));
    });
  } catch (error) {
    if (!(error instanceof SinHacer)) throw error;
    return cambios.map(() => ({ resultado: error.aplicado.resultado }));
  }
}
