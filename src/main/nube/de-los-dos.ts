// Dos personas midieron a la vez la misma partida, o registraron el mismo pago o adicional: quedan las filas de ambas, y
// alguien tiene que revisarlas. Lo leen las dos: la que subió primero puede ser quien cierre el mes.
import { agruparPor } from "@marevia/shared/agrupar-por";
import { referenciaDe } from "@marevia/shared/gestion/vinculos";
import type { SelloHlc } from "@marevia/shared/hlc";
import { texto } from "@marevia/shared/leer";
import { conoce, LAS_DEMAS, LUGAR, unir } from "@marevia/shared/nube/combinar";
import type { Citas, FilaNube } from "@marevia/shared/nube/formato";
import type { FilaObra } from "@marevia/shared/tipos";
import { type NombreTabla, TABLES } from "../../common/schema/index";
import type { ObraDb } from "../db/obra-db";
import type { Memoria } from "./a-medias";
import { DE_LO_MISMO, esDeEstas, iguales, type Manera, nombreDe, sonDeLoMismo } from "./de-lo-mismo";

const TABLAS = Object.keys(DE_LO_MISMO) as NombreTabla[];
/** El avance de un parte de campo lo escribe el servidor, que tenía todo lo que ya había subido. */
const DE_UN_PARTE = referenciaDe({ id: "" });
const LO_SUBIDO = "lo subido";
const A_LA_VISTA = 20;
/** No nombra a nada. */
const FECHA = /^\d{4}-\d{2}-\d{2}/;

const mesDe = ({ fecha }: Readonly<Record<string, unknown>>): string =>
  texto(fecha).slice(0, "2026-01".length);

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
      this.#llegaron.set(id, id.startsWith(DE_UN_PARTE) ? LO_SUBIDO : (citas?.[LUGAR] ?? ""));
  }

  /** De una que va a subir, lo último que cada persona había puesto aquí de lo mismo. */
  citasDe(tabla: string, id: string): Citas {
    const fila: FilaObra | null =
      esDeEstas(tabla) && this.#deAqui.has(id) ? this.db.obtener(tabla, id) : null;
    const visto =
      fila && unir(...this.#nombres(tabla, fila).map(nombre => this.#vistoEn(tabla, fila, ...nombre)));
    return visto ? { [LUGAR]: visto } : {};
  }

  #nombres = (tabla: string, fila: FilaObra): [manera: Manera, nombre: string][] =>
    DE_LO_MISMO[tabla as NombreTabla]!.flatMap(manera => {
      const nombre = nombreDe(manera, fila);
      return nombre === null ? [] : [[manera, [tabla, manera, nombre].join("\0")]];
    });

  readonly #vistos = new Map<string, string>();
  #vistoEn(tabla: string, fila: FilaObra, manera: Manera, nombre: string): string {
    const ajenas = () =>
      iguales(this.db, tabla, manera, fila).filter(
        ({ id }) => !this.#deAqui.has(id) && !this.#llegaron.has(id),
      );
    const visto = this.#vistos.get(nombre) ?? unir(...ajenas().map(({ id }) => this.#desde(tabla, id)));
    this.#vistos.set(nombre, visto);
    return visto;
  }

  /** Cuándo la puso alguien donde está. */
  #desde = (tabla: string, id: string): SelloHlc =>
    this.db.escritaEn(tabla, id, LUGAR) || this.db.escritaEn(tabla, id, LAS_DEMAS);

  /** «Metrados: 01.01, 01.02». */
  readonly avisos: string[] = [];

  /** No cambia nada: solo lo dice. */
  arreglar(): string[] {
    for (const tabla of this.#llegaron.size > 0 ? TABLAS : []) {
      const maneras = DE_LO_MISMO[tabla]!;
      const llegaron = (this.db.listado(tabla) as readonly FilaObra[]).filter(({ id }) =>
        this.#llegaron.has(id),
      );
      const grupos = new Map(
        llegaron.flatMap(fila =>
          this.#nombres(tabla, fila).map(([manera, nombre]) => [nombre, { manera, fila }]),
        ),
      );
      const comunes = [...grupos.values()].flatMap(({ manera, fila }) =>
        this.#deVarios(tabla, manera, iguales(this.db, tabla, manera, fila)),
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
    const deAqui = filas.flatMap(fila => {
      const desde = this.#llegaron.has(fila.id) ? "" : this.#desde(tabla, fila.id);
      return this.db.esPropio(desde) ? [{ fila, desde }] : [];
    });
    if (deAqui.length === 0) return [];
    // Lo que se importa son miles, y su autor veía lo mismo en todas.
    const llegaron = agruparPor(filas, ({ id }) => this.#llegaron.get(id));
    llegaron.delete(undefined);
    return [...llegaron].flatMap(([visto, otras]) => {
      const suyas = deAqui.flatMap(({ fila, desde }) => (this.#seVeia(visto!, fila, desde) ? [] : fila));
      const conOtra = (unas: readonly FilaObra[], deEstas: readonly FilaObra[]) =>
        unas.filter(una => deEstas.some(otra => sonDeLoMismo(manera, una, otra)));
      return [...conOtra(suyas, otras), ...conOtra(otras, suyas)];
    });
  }

  #seVeia = (visto: string, fila: FilaObra, desde: SelloHlc): boolean =>
    visto === LO_SUBIDO ? !this.#deAqui.has(fila.id) : conoce({ hlc: visto }, LAS_DEMAS, desde);
}
