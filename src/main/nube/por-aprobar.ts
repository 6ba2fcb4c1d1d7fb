// Lo que estaba aprobado y deja de estarlo porque dos lo cambiaron a la vez: nadie lo devolvió, y quien lo veía aprobado
// cuenta con ello.
import { NADIE, type SelloHlc } from "@marevia/shared/hlc";
import { texto } from "@marevia/shared/leer";
import { autorDe, estaAprobado, REVISADAS, selloDeColumna } from "@marevia/shared/nube/combinar";
import type { FilaNube } from "@marevia/shared/nube/formato";
import { filaAJson } from "@marevia/shared/sync/filas";
import { sustentadaPor } from "../../common/schema/index";
import type { ObraDb } from "../db/obra-db";
import type { Memoria } from "./a-medias";
import { nombresDe } from "./como-se-lee";

export class PorAprobar {
  /** Cuándo se aprobó lo que aquí estaba aprobado. */
  readonly #aprobadas = new Map<string, SelloHlc>();
  readonly memoria: Memoria = { aprobadas: this.#aprobadas };

  #volvioUnRespaldo = false;

  constructor(private readonly db: ObraDb) {}

  /** Lo que él no tiene aprobado lo estará cuando suba quien lo aprobó. */
  mirarRespaldo(): void {
    this.#volvioUnRespaldo = true;
  }

  /** Cada fila que llega, antes de escribirla; la de una planilla puede cambiar lo que mide. */
  mirar({ tbl, id, data }: FilaNube): void {
    const deQue = sustentadaPor(tbl);
    const [tabla, cual] = deQue ? [deQue, texto(data?.reg)] : [tbl, id];
    const clave = `${tabla} ${cual}`;
    if (!(tabla in REVISADAS) || this.#aprobadas.has(clave)) return;
    const fila = this.db.selladaDe(tabla, cual);
    if (fila && !fila.deleted && estaAprobado(fila.estado))
      this.#aprobadas.set(clave, selloDeColumna(fila, "estado"));
  }

  /** Como se leen en Conflictos. */
  cuales(): string[] {
    const { db } = this;
    const quedan = [...this.#aprobadas].flatMap(([clave, aprobada]) => {
      const [tabla, id] = clave.split(" ") as [string, string];
      const fila = db.obtener(tabla, id);
      if (!fila || estaAprobado(fila.estado)) return [];
      const sello = db.selloDe(tabla, id, "estado");
      // La aprobación que no quedó la lee en Conflictos quien la dio.
      const noQuedo = sello < aprobada && !db.esPropio(aprobada) && !this.#volvioUnRespaldo;
      const nadieLoDecidio = autorDe(sello) === NADIE || noQuedo;
      return nadieLoDecidio ? [[tabla, filaAJson(fila)] as const] : [];
    });
    if (quedan.length === 0) return [];
    const nombre = nombresDe(db);
    return quedan.map(([tabla, fila]) => nombre(tabla, fila));
  }
}
