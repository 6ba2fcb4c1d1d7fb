// Dos personas empezaron el mismo adicional sin saberlo, y quedó uno con las partidas de ambas: puede ser de las dos, o dos
// obras distintas. No se sabe, y lo leen las dos.
import { clave, texto } from "@marevia/shared/leer";
import { LAS_DEMAS } from "@marevia/shared/nube/combinar";
import type { FilaNube } from "@marevia/shared/nube/formato";
import type { FilaObra } from "@marevia/shared/tipos";
import { TABLES } from "../../common/schema/index";
import type { ObraDb } from "../db/obra-db";
import { agrupadas, NOMBRAN } from "../db/seguir-codigos";
import type { Memoria } from "./a-medias";

const DOCUMENTOS = ["modif_docs", "subpresupuestos", "mgg", "mcd"] as const;
type Documento = (typeof DOCUMENTOS)[number];
const LINEAS: ReadonlySet<string> = new Set(
  DOCUMENTOS.flatMap(tabla => NOMBRAN[tabla].map(([cita]) => cita)),
);

export class DocumentosJuntos {
  #habia: ReadonlyMap<string, ReturnType<typeof agrupadas>> = new Map();
  /** De cada uno que llegó, aunque ya lo quitaran, el que aquí tenía su código. */
  readonly #llegaron = new Map<string, string>();
  readonly #lineas = new Set<string>();
  readonly memoria: Memoria = { documentosDeAlla: this.#llegaron, lineasDeAlla: this.#lineas };

  constructor(
    private readonly db: ObraDb,
    private readonly avisar: (documento: string) => void,
  ) {}

  antes(): void {
    this.#habia = new Map(DOCUMENTOS.map(tabla => [tabla, agrupadas(this.db, tabla, "cod")]));
  }

  /** Cada fila que llega, antes de escribirla. */
  mirar({ tbl, id, data }: FilaNube): void {
    if (this.db.obtenerDb(tbl, id)) return;
    const [suyo] = this.#habia.get(tbl)?.get(clave(data?.cod)) ?? [];
    if (suyo) this.#llegaron.set(`${tbl} ${id}`, suyo.id);
    else if (LINEAS.has(tbl)) this.#lineas.add(id);
  }

  /** No cambia nada: solo lo dice. */
  arreglar(): string[] {
    const { db } = this;
    const juntos = new Set<string>();
    for (const [llegado, suyo] of this.#llegaron) {
      const [tabla, id] = llegado.split(" ") as [Documento, string];
      const [cod, otro] = [suyo, id].map(cual => clave(db.obtenerDb(tabla, cual)?.cod));
      // Si son dos, uno tomó otro código.
      if (!cod || cod !== otro) continue;
      const hayDeAmbos = NOMBRAN[tabla].some(([cita, campo]) => {
        const lineas = agrupadas(db, cita, campo).get(cod) ?? [];
        const esDeAqui = (linea: FilaObra) => db.esPropio(db.escritaEn(cita, linea.id, LAS_DEMAS));
        return lineas.some(linea => this.#lineas.has(linea.id)) && lineas.some(esDeAqui);
      });
      if (!hayDeAmbos) continue;
      const [queda] = agrupadas(db, tabla, "cod").get(cod) ?? [];
      const nombre = [queda?.cod, (queda as FilaObra | undefined)?.desc].map(texto).join(" ").trim();
      juntos.add(`${TABLES[tabla].label}: ${nombre}`);
    }
    for (const documento of juntos) this.avisar(documento);
    return [];
  }
}
