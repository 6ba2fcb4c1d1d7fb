// El código de un documento de modificación está solo en sus partidas. Si dos personas dieron el mismo a dos documentos, sin
// esto serían uno, y quien aprobara el suyo aprobaría también el otro.
import { agruparPor } from "@marevia/shared/agrupar-por";
import { clave, texto } from "@marevia/shared/leer";
import type { FilaNube } from "@marevia/shared/nube/formato";
import type { FilaObra } from "@marevia/shared/tipos";
import { TABLES } from "../../common/schema/index";
import { CodigosLibres, esDocumentoNumerado } from "../db/codigos-libres";
import type { ObraDb } from "../db/obra-db";
import { editables, porQueSeNiega } from "../db/permisos";
import { NOMBRAN } from "../db/seguir-codigos";
import type { Memoria } from "./a-medias";

const TABLA = "modificaciones";
/** El que se tramita tiene además su fila. */
const REGISTRO = "modif_docs";
const enBorrador = ({ estado }: FilaObra): boolean => ["", "Borrador"].includes(texto(estado));

export class DocumentosRepetidos {
  readonly #deAqui = new Set<string>();
  readonly #llegaron = new Set<string>();
  readonly memoria: Memoria = { modificacionesDeAqui: this.#deAqui, modificacionesDeAlla: this.#llegaron };
  /** Lo que tomó otro número: hasta que suba, alguien más pudo usarlo. */
  readonly renumerados = { modificacionesDeAqui: new Set<string>() };

  constructor(
    private readonly db: ObraDb,
    private readonly avisar: (cambio: string) => void,
  ) {}

  antes(): void {
    for (const tabla of [TABLA, REGISTRO])
      for (const id of this.db.creadasSinSubir(tabla)) if (this.db.obtener(tabla, id)) this.#deAqui.add(id);
  }

  /** Cada fila que llega, antes de escribirla. */
  mirar({ tbl, id, deleted }: FilaNube): void {
    if ([TABLA, REGISTRO].includes(tbl) && !deleted && !this.db.obtener(tbl, id)) this.#llegaron.add(id);
  }

  /** Devuelve las tablas que cambió. */
  arreglar(): string[] {
    const { db } = this;
    const puede = editables(db);
    if (this.#deAqui.size === 0 || this.#llegaron.size === 0 || !puede(TABLA)) return [];
    // De lo que los dos registraron igual ya quedó una fila: es el mismo.
    const nuevas = [...this.#deAqui, ...this.#llegaron];
    const juntas = [TABLA, REGISTRO].flatMap(tabla =>
      nuevas.flatMap(id => {
        const fila = db.obtenerDb(tabla, id) as FilaObra | null;
        return fila?.deleted ? clave(tabla === TABLA ? fila.doc : fila.cod) : [];
      }),
    );
    const registrados = agruparPor(db.listado(REGISTRO), ({ cod }) => clave(cod));
    const libres = new CodigosLibres(db);
    const tocadas = new Set<string>();
    db.transaccion(() => {
      for (const [codigo, filas] of agruparPor(db.listado(TABLA), ({ doc }) => clave(doc))) {
        if (!esDocumentoNumerado(codigo) || juntas.includes(codigo)) continue;
        const ceden = this.#queCeden(filas, registrados.get(codigo) ?? []);
        if (ceden.length === 0) continue;
        const escrito = texto(ceden[0]!.doc);
        const libre = libres.seguirA("modif_docs", escrito);
        const propio = this.#deAqui.has(ceden[0]!.id);
        for (const [tabla, campo] of NOMBRAN.modif_docs.filter(([cual]) => puede(cual)))
          for (const fila of db.listado(tabla) as readonly FilaObra[]) {
            const esSuya = () => db.esPropio(db.escritaEn(tabla, fila.id, campo)) === propio;
            if (clave(fila[campo]) !== codigo || !esSuya()) continue;
            db.cambiarSola(tabla, { id: fila.id, [campo]: libre }, propio);
            tocadas.add(tabla);
            if (propio) this.renumerados.modificacionesDeAqui.add(fila.id);
          }
        if (propio) this.avisar(`${TABLES[TABLA].label}: ${escrito} ahora es ${libre}`);
      }
    });
    return [...tocadas];
  }

  /** Las de uno de los dos documentos; ninguna, si es el mismo: ya estaba, o los dos registraron una misma partida. */
  #queCeden(filas: readonly FilaObra[], registros: readonly FilaObra[]): readonly FilaObra[] {
    const mias = filas.filter(({ id }) => this.#deAqui.has(id));
    const otras = filas.filter(({ id }) => this.#llegaron.has(id));
    const partidas = new Set(otras.map(({ par }) => clave(par)));
    const esElMismo =
      [...filas, ...registros].some(({ id }) => !this.#deAqui.has(id) && !this.#llegaron.has(id)) ||
      mias.some(({ par }) => partidas.has(clave(par)));
    if (esElMismo || mias.length === 0 || otras.length === 0) return [];
    // El que se tramita o se aprobó conserva su código; si no, el que subió antes.
    const cedenOtras =
      registros.length > 0
        ? registros.some(({ id }) => this.#deAqui.has(id))
        : otras.every(enBorrador) && !mias.every(enBorrador);
    const orden = cedenOtras ? [otras, mias] : [mias, otras];
    return orden.find(suyas => suyas.every(this.#admite)) ?? [];
  }

  /** Un mes cerrado pudo fijarlo. */
  #admite = (fila: FilaObra): boolean =>
    !porQueSeNiega(this.db, TABLA, fila, { ...fila, doc: `${fila.doc}-` });
}
