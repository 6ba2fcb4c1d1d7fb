// La búsqueda en el texto de todas las normas. El índice vive en memoria y se arma con la primera búsqueda.
import Database from "better-sqlite3";

export interface Hallazgo {
  id: string;
  titulo: string;
  /** Desde 1. */
  pagina: number;
  /** Con lo hallado entre « y ». */
  extracto: string;
}

interface NormaConTexto {
  id: string;
  titulo: string;
  paginas: readonly string[];
}

const MAXIMO = 30;

/** Cada palabra entre comillas: un guion o un asterisco sueltos serían órdenes del buscador. */
const consulta = (texto: string): string =>
  texto
    .split(/[^\p{L}\p{N}]+/u)
    .filter(Boolean)
    .map(palabra => `"${palabra}"*`)
    .join(" ");

export class IndiceNormas {
  readonly #db = new Database(":memory:");

  constructor(normas: readonly NormaConTexto[]) {
    this.#db.exec(
      `CREATE VIRTUAL TABLE paginas USING fts5(id UNINDEXED, titulo UNINDEXED, pagina UNINDEXED, texto,
       tokenize = "unicode61 remove_diacritics 2")`,
    );
    const agregar = this.#db.prepare("INSERT INTO paginas VALUES (?, ?, ?, ?)");
    this.#db.transaction(() => {
      for (const { id, titulo, paginas } of normas) {
        paginas.forEach((texto, i) => {
          agregar.run(id, titulo, i + 1, texto);
        });
      }
    })();
  }

  buscar(texto: string): Hallazgo[] {
    const palabras = consulta(texto);
    if (!palabras) return [];
    return this.#db
      .prepare(
        `SELECT id, titulo, pagina, snippet(paginas, 3, '«', '»', '…', 24) AS extracto
         FROM paginas WHERE texto MATCH ? ORDER BY rank LIMIT ${MAXIMO}`,
      )
      .all(palabras) as Hallazgo[];
  }

  cerrar(): void {
    this.#db.close();
  }
}
