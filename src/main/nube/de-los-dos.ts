// Dos personas midieron a la vez la misma partida, o registraron el mismo pago o adicional: quedan las filas de ambas, y
// alguien tiene que revisarlas.
import { agruparPor } from "@marevia/shared/agrupar-por";
import { texto } from "@marevia/shared/leer";
import { LAS_DEMAS } from "@marevia/shared/nube/combinar";
import type { FilaNube } from "@marevia/shared/nube/formato";
import type { FilaObra } from "@marevia/shared/tipos";
import { type NombreTabla, TABLES } from "../../common/schema/index";
import type { ObraDb } from "../db/obra-db";
import type { Memoria } from "./a-medias";
import { nombreCon } from "./repetidas";

type Reglas = Partial<Record<NombreTabla, readonly (readonly string[])[]>>;

/** Con qué se reconoce que dos filas son de lo mismo. Pueden ser dos: solo si no se veían. */
const A_LA_VEZ: Reglas = {
  metrados: [["par"]],
  apu: [["par"]],
  avances: [["par", "cant"]],
  gg_desagregado: [["desc"]],
  costos: [["fecha", "tipo", "importe"]],
};
/** Un papel se registra una vez: lo lee también quien subió primero, que puede ser quien cierre el mes. */
const REGISTRADO: Reglas = {
  avances: [["par", "cant", "fecha"]],
  contrato: [["item", "doc"]],
  cuenta_mancomunada: [
    ["doc", "ingreso"],
    ["doc", "egreso"],
  ],
  adelantos: [["tipo", "numero"]],
  penalidades: [["supuesto", "doc"]],
  mgg_comprobantes: [["numero", "emisor"]],
  mcd_comprobantes: [["doc", "mcd"]],
  costos: [["ref"], ["doc", "importe"]],
  cobros: [["ref"], ["doc", "importe"], ["per", "concepto", "importe"]],
};
const TABLAS = Object.keys({ ...A_LA_VEZ, ...REGISTRADO }) as NombreTabla[];

export class DeLosDos {
  readonly #deAqui = new Set<string>();
  readonly #llegaron = new Set<string>();
  readonly memoria: Memoria = { medidasDeAqui: this.#deAqui, medidasDeAlla: this.#llegaron };

  constructor(private readonly db: ObraDb) {}

  antes(): void {
    for (const id of TABLAS.flatMap(tabla => this.db.creadasSinSubir(tabla))) this.#deAqui.add(id);
  }

  /** Cada fila que llega, antes de escribirla. */
  mirar({ tbl, id, deleted }: FilaNube): void {
    if (!deleted && TABLAS.some(tabla => tabla === tbl) && !this.db.obtener(tbl, id)) this.#llegaron.add(id);
  }

  /** «Metrados: 01.01, 01.02». */
  readonly avisos: string[] = [];

  /** No cambia nada: solo lo dice. */
  arreglar(): string[] {
    for (const tabla of this.#llegaron.size > 0 ? TABLAS : []) {
      const filas = this.db.listado(tabla) as readonly FilaObra[];
      const llegaron = filas.filter(({ id }) => this.#llegaron.has(id));
      if (llegaron.length === 0) continue;
      const sinSubir = filas.filter(({ id }) => this.#deAqui.has(id));
      const [registrado, aLaVez] = [REGISTRADO, A_LA_VEZ].map(reglas => reglas[tabla] ?? []);
      const comunes = [
        ...iguales(aLaVez!, llegaron, sinSubir),
        ...iguales(registrado!, llegaron, filas, ({ id }) => this.#seEscribioAqui(tabla, id)),
      ];
      const campos = [...registrado!, ...aLaVez!].flat();
      const nombres = comunes.map(fila => campos.map(campo => texto(fila[campo])).find(Boolean));
      if (comunes.length > 0)
        this.avisos.push(`${TABLES[tabla].label}: ${[...new Set(nombres)].sort().join(", ")}`);
    }
    return [];
  }

  #seEscribioAqui = (tabla: string, id: string): boolean =>
    this.#deAqui.has(id) ||
    (!this.#llegaron.has(id) && this.db.esPropio(this.db.escritaEn(tabla, id, LAS_DEMAS)));
}

/** Las que llegaron y las de aquí que son de lo mismo. */
function iguales(
  modos: readonly (readonly string[])[],
  llegaron: readonly FilaObra[],
  filas: readonly FilaObra[],
  sonDeAqui: (fila: FilaObra) => boolean = () => true,
): FilaObra[] {
  return modos.flatMap(campos => {
    const llegadas = agruparPor(llegaron, fila => nombreCon(campos, fila));
    const deAqui = filas.filter(fila => {
      const nombre = nombreCon(campos, fila);
      return nombre !== null && llegadas.has(nombre) && sonDeAqui(fila);
    });
    return deAqui.flatMap(fila => [fila, ...llegadas.get(nombreCon(campos, fila))!]);
  });
}
