// En la planilla de un mes, una partida se escribe una vez. Si su avance pasó a otro mes, el que se escribe después es otra
// fila: quien no lo sabía escribe en la primera y, si las dos quedan en el mismo mes, lo de los dos se pagaría.

import { agruparPor } from "@marevia/shared/agrupar-por";
import type { SelloHlc } from "@marevia/shared/hlc";
import { BORRADA, conoce, LUGAR, lugarDe, selloDeColumna } from "@marevia/shared/nube/combinar";
import type { FilaNube } from "@marevia/shared/nube/formato";
import { filaAJson } from "@marevia/shared/sync/filas";
import type { FilaObra } from "@marevia/shared/tipos";
import type { ObraDb } from "../db/obra-db";
import { editables } from "../db/permisos";
import { mesDePlanilla } from "../db/planilla-del-mes";
import { avanceProtegido, periodosCerrados } from "../db/reglas";
import type { FilaSellada } from "../db/remotas";
import type { Memoria } from "./a-medias";
import { MOTIVO_MEDIDA } from "./planillas";
import { quitarSinVer } from "./repetidas";

const TABLA = "avances";
const PLANILLA = "planilla_avance";
const enSuMes = (avance: FilaObra): string => lugarDe(TABLA, filaAJson(avance));

const escrito = (avance: FilaSellada): SelloHlc => selloDeColumna(avance, "cant");

/** Desde cuándo está. El que se borró y se escribe de nuevo es otro, y va al final de la lista; no el que se repone. */
function nacio(avance: FilaSellada): SelloHlc {
  const volvio = avance.sellos?.[BORRADA] !== undefined;
  // Si otro también lo borró, la nube dice que volvió después.
  const columnas = volvio ? [BORRADA, "ord"] : ["par"];
  const creado = columnas.map(columna => selloDeColumna(avance, columna)).sort()[0]!;
  // De dos que lo crearon a la vez, la cantidad es de uno.
  return conoce(avance, "cant", creado) ? creado : escrito(avance);
}

export class MismoMes {
  /** Los que aquí no estaban, o eran de otro mes. */
  readonly #llegaron = new Set<string>();
  readonly memoria: Memoria = { avancesNuevos: this.#llegaron };

  constructor(private readonly db: ObraDb) {}

  /** Cada fila que llega, antes de escribirla. */
  mirar(fila: FilaNube): void {
    const { tbl, id, deleted, data } = fila;
    if (tbl !== TABLA || deleted || !mesDePlanilla(id)) return;
    const aqui = this.db.obtener(TABLA, id);
    const estaba = aqui && enSuMes(aqui) === lugarDe(TABLA, data);
    if (!estaba || !conoce(fila, "cant", nacio(this.#avance(id)))) this.#llegaron.add(id);
  }

  /** Queda lo último. Devuelve las tablas que cambió. */
  arreglar(): string[] {
    const { db } = this;
    if (this.#llegaron.size === 0 || ![TABLA, PLANILLA].every(editables(db))) return [];
    const cerrados = periodosCerrados(db);
    const abiertos = db
      .listado(TABLA)
      .filter(fila => mesDePlanilla(fila.id) && !avanceProtegido(db, fila, cerrados));
    // También los de una que dos crearon, o que un programa anterior nombró por su código.
    const juntos = agruparPor(abiertos, fila => `${mesDePlanilla(fila.id)} ${enSuMes(fila)}`);
    const sobran = [...juntos.values()].flatMap(filas =>
      filas.filter(fila => filas.some(otra => this.#reemplaza(otra.id, fila.id))),
    );
    db.transaccion(() => {
      for (const sobra of sobran) {
        quitarSinVer(db, TABLA, sobra, MOTIVO_MEDIDA);
        for (const fila of db.listarDonde(PLANILLA, "reg", sobra.id))
          quitarSinVer(db, PLANILLA, fila, MOTIVO_MEDIDA);
      }
    });
    return sobran.length > 0 ? [TABLA, PLANILLA] : [];
  }

  #avance = (id: string): FilaSellada => this.db.selladaDe(TABLA, id)!;

  /** Quien escribió su cantidad, o la pasó a este mes, veía el otro. */
  #contaba(avance: FilaSellada, otro: FilaSellada): boolean {
    // Lo que se pasó aquí, se pasó antes de que llegara uno de los dos.
    const seVio = !this.db.esPropio(selloDeColumna(avance, LUGAR));
    const laPaso = seVio && conoce(avance, LUGAR, escrito(avance));
    const veia = ["cant", ...(laPaso ? [LUGAR] : [])].some(columna => conoce(avance, columna, nacio(otro)));
    // Un programa anterior no lo dice: lo veía quien lo numeró después.
    return veia || (!avance.sellos?.cant && avance.id > otro.id);
  }

  #reemplaza(id: string, previo: string): boolean {
    if (id === previo || ![id, previo].some(uno => this.#llegaron.has(uno))) return false;
    const [avance, otro] = [this.#avance(id), this.#avance(previo)];
    return escrito(avance) > escrito(otro) && !this.#contaba(avance, otro) && !this.#contaba(otro, avance);
  }
}
