// Dos personas midieron a la vez la misma partida, o registraron el mismo pago o adicional: quedan las filas de ambas, y
// alguien tiene que revisarlas. Lo leen las dos: la que subió primero puede ser quien cierre el mes.
import { agruparPor } from "@marevia/shared/agrupar-por";
import { referenciaDe } from "@marevia/shared/gestion/vinculos";
import type { SelloHlc } from "@marevia/shared/hlc";
import { texto } from "@marevia/shared/leer";
import { memorizar } from "@marevia/shared/memorizar";
import { conoce, LAS_DEMAS, LUGAR, lugarDe, unir } from "@marevia/shared/nube/combinar";
import type { Citas, FilaNube } from "@marevia/shared/nube/formato";
import type { DatosSync } from "@marevia/shared/sync/filas";
import type { FilaObra } from "@marevia/shared/tipos";
import { padreDe } from "../../common/metrados-planilla";
import { type NombreTabla, TABLES } from "../../common/schema/index";
import type { ObraDb } from "../db/obra-db";
import { mesDePlanilla } from "../db/planilla-del-mes";
import type { Memoria } from "./a-medias";
import { DE_LO_MISMO, type Manera, TITULO } from "./de-lo-mismo";
import { nombreCon } from "./repetidas";

const TABLAS = Object.keys(DE_LO_MISMO) as NombreTabla[];
const esDeEstas = (tabla: string): tabla is NombreTabla => Object.hasOwn(DE_LO_MISMO, tabla);
const DE_UN_PARTE = referenciaDe({ id: "" });
const A_LA_VISTA = 20;
/** No nombra a nada. */
const FECHA = /^\d{4}-\d{2}-\d{2}/;

type Grupos = ReadonlyMap<string | null, readonly FilaObra[]>;

const mesDe = ({ fecha }: Readonly<Record<string, unknown>>): string =>
  texto(fecha).slice(0, "2026-01".length);
/** Lo que no es una columna. */
const CALCULADAS: Readonly<Record<string, (fila: FilaObra) => string>> = {
  [LUGAR]: avance => lugarDe("avances", avance as DatosSync),
  [TITULO]: ({ subp, item }) => `en ${texto(subp)} ${padreDe(texto(item))}`,
};
function nombreDe(manera: Manera, fila: FilaObra): string | null {
  const calculadas = manera.flatMap(campo => (CALCULADAS[campo] ? [[campo, CALCULADAS[campo](fila)]] : []));
  return nombreCon(manera, calculadas.length > 0 ? { ...fila, ...Object.fromEntries(calculadas) } : fila);
}
const agrupadas = memorizar((filas: readonly FilaObra[], maneras: readonly Manera[]): readonly Grupos[] =>
  maneras.map(manera => {
    const grupos = agruparPor(filas, fila => nombreDe(manera, fila));
    grupos.delete(null);
    return grupos;
  }),
);
/** Un avance es parte de lo que se hizo en el mes; el de su planilla, todo. */
const sonDeLoMismo = (manera: Manera, ...filas: readonly FilaObra[]): boolean =>
  !manera.includes(LUGAR) || filas.some(({ id }) => mesDePlanilla(id));

export class DeLosDos {
  readonly #deAqui = new Set<string>();
  /** Con lo último que quien las escribió veía de lo mismo. */
  readonly #llegaron = new Map<string, string>();
  readonly memoria: Memoria = { loMismoDeAqui: this.#deAqui, loMismoDeAlla: this.#llegaron };

  constructor(private readonly db: ObraDb) {}

  antes(): void {
    for (const id of TABLAS.flatMap(tabla => this.db.creadasSinSubir(tabla))) this.#deAqui.add(id);
    // El que pasa a un mes es nuevo en él.
    for (const { id, antes, despues } of this.db.cambiosPorSubir(["avances"]))
      if (antes && mesDe(antes) !== mesDe(despues)) this.#deAqui.add(id);
  }

  /** Cada fila que llega, antes de escribirla. */
  mirar({ tbl, id, deleted, data, citas }: FilaNube): void {
    if (deleted || !esDeEstas(tbl)) return;
    const estaba: FilaObra | null = this.db.obtener(tbl, id);
    if (!estaba || (tbl === "avances" && mesDe(estaba) !== mesDe(data!)))
      this.#llegaron.set(id, citas?.[LUGAR] ?? "");
  }

  /** De una que va a subir, lo último que cada persona había puesto aquí de lo mismo. */
  citasDe(tabla: string, id: string): Citas {
    if (!esDeEstas(tabla) || !this.#deAqui.has(id)) return {};
    const fila: FilaObra | null = this.db.obtener(tabla, id);
    const maneras = DE_LO_MISMO[tabla]!;
    const grupos = this.#grupos(tabla).map(
      (suyos, i) => (fila && suyos.get(nombreDe(maneras[i]!, fila))) ?? [],
    );
    const visto = unir(...grupos.map(grupo => this.#vistoEn(tabla, grupo)));
    return visto ? { [LUGAR]: visto } : {};
  }

  readonly #vistos = new WeakMap<readonly FilaObra[], string>();
  #vistoEn(tabla: NombreTabla, grupo: readonly FilaObra[]): string {
    let visto = this.#vistos.get(grupo);
    if (visto === undefined) {
      const ajenas = grupo.filter(({ id }) => !this.#deAqui.has(id) && !this.#llegaron.has(id));
      visto = unir(...ajenas.map(({ id }) => this.#desde(tabla, id)));
      this.#vistos.set(grupo, visto);
    }
    return visto;
  }

  #grupos = (tabla: NombreTabla): readonly Grupos[] =>
    agrupadas(this.db.listado(tabla) as readonly FilaObra[], DE_LO_MISMO[tabla]!);

  /** Cuándo la puso alguien donde está. */
  #desde = (tabla: string, id: string): SelloHlc =>
    this.db.escritaEn(tabla, id, LUGAR) || this.db.escritaEn(tabla, id, LAS_DEMAS);

  /** «Metrados: 01.01, 01.02». */
  readonly avisos: string[] = [];

  /** No cambia nada: solo lo dice. */
  arreglar(): string[] {
    const llego = (tabla: NombreTabla) => this.db.listado(tabla).some(({ id }) => this.#llegaron.has(id));
    for (const tabla of this.#llegaron.size > 0 ? TABLAS.filter(llego) : []) {
      const maneras = DE_LO_MISMO[tabla]!;
      const comunes = this.#grupos(tabla).flatMap((grupos, i) =>
        [...grupos.values()].flatMap(filas => this.#deVarios(tabla, maneras[i]!, filas)),
      );
      if (comunes.length === 0) continue;
      const nombres = comunes.map(fila =>
        maneras
          .flat()
          .map(campo => texto(fila[campo]))
          .find(valor => valor && !FECHA.test(valor)),
      );
      const todos = [...new Set(nombres)].filter(Boolean).sort();
      const resto = todos.length > A_LA_VISTA ? ` y ${todos.length - A_LA_VISTA} más` : "";
      const cuales = todos.slice(0, A_LA_VISTA).join(", ") + resto;
      this.avisos.push([TABLES[tabla].label, cuales].filter(Boolean).join(": "));
    }
    return [];
  }

  /** De lo mismo, lo que alguien escribió aquí y lo que llegó de quien no lo veía. */
  #deVarios(tabla: NombreTabla, manera: Manera, filas: readonly FilaObra[]): FilaObra[] {
    const llegaron = filas.filter(({ id }) => this.#llegaron.has(id));
    if (llegaron.length === 0) return [];
    return filas.flatMap(fila => {
      const desde = llegaron.includes(fila) ? "" : this.#desde(tabla, fila.id);
      if (!this.db.esPropio(desde)) return [];
      const sinVerla = llegaron.filter(
        otra => sonDeLoMismo(manera, fila, otra) && !this.#laVeia(otra, fila, desde),
      );
      return sinVerla.length > 0 ? [fila, ...sinVerla] : [];
    });
  }

  /** El avance de un parte de campo lo escribe el servidor, que tenía todo lo que ya había subido. */
  #laVeia = (otra: FilaObra, fila: FilaObra, desde: SelloHlc): boolean =>
    otra.id.startsWith(DE_UN_PARTE)
      ? !this.#deAqui.has(fila.id)
      : conoce({ hlc: this.#llegaron.get(otra.id)! }, LAS_DEMAS, desde);
}
