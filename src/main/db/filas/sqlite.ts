// La única puerta a SQLite: bases de datos en memoria, abiertas desde los bytes de su imagen.
import type Database from "better-sqlite3";

export type ValorSql = string | number | Uint8Array | null;
export type FilaSql = Record<string, ValorSql>;

export interface MotorSql {
  crear(): BaseSql;
  /** No conserva ni cambia `bytes`. Una imagen dañada puede fallar recién en la primera consulta. */
  abrir(bytes: Uint8Array): BaseSql;
  /** Para leer poco de un archivo grande sin traerlo a memoria. No lo cambia ni lo bloquea. */
  abrirArchivo(ruta: string): BaseSql;
}

type Binario = typeof Database;
let carga: Promise<MotorSql> | undefined;

/** Carga el motor una sola vez; `ruta` es la de su módulo nativo cuando no está en su lugar habitual. */
export function cargarSql(ruta?: string): Promise<MotorSql> {
  carga ??= import("better-sqlite3").then(({ default: Binario }) => crearMotor(Binario, ruta));
  return carga;
}

function crearMotor(Binario: Binario, ruta?: string): MotorSql {
  const opciones = ruta ? { nativeBinding: ruta } : {};
  return {
    crear: () => new BaseSql(new Binario(":memory:", opciones)),
    abrir: bytes => new BaseSql(new Binario(sinWal(bytes), opciones)),
    abrirArchivo: ruta =>
      new BaseSql(new Binario(ruta, { ...opciones, readonly: true, fileMustExist: true })),
  };
}

/** Una imagen en modo WAL no se abre en memoria: se pasa al modo normal en una copia. */
function sinWal(bytes: Uint8Array): Buffer {
  const imagen = Buffer.from(bytes.buffer, bytes.byteOffset, bytes.byteLength);
  if (imagen[18] !== 2 && imagen[19] !== 2) return imagen;
  const copia = Buffer.from(imagen);
  copia[18] = copia[19] = 1;
  return copia;
}

type Enlazable = string | number | bigint | Uint8Array | null;

export const MSG_NO_ES_VALOR = "Un registro no se guarda como valor de una columna.";

/**
 * El motor manda todo número como real: un 3 en una columna sin tipo quedaría como 3.0 y buscar
 * 7 en una de texto no hallaría "7". Los enteros viajan como tales; lo que no es dato, como vacío.
 */
function enlazar(valor: unknown): Enlazable {
  switch (typeof valor) {
    case "string":
    case "bigint":
      return valor;
    case "number":
      if (Number.isSafeInteger(valor)) return BigInt(valor);
      return Number.isFinite(valor) ? valor : null;
    case "boolean":
      return valor ? 1n : 0n;
    case "undefined":
      return null;
    default:
      if (valor === null || valor instanceof Uint8Array) return valor;
      throw new TypeError(MSG_NO_ES_VALOR);
  }
}

export class BaseSql {
  #db: Database.Database;
  #sentencias = new Map<string, Database.Statement<Enlazable[]>>();
  #listas = new Map<string, Database.Statement<Enlazable[]>>();

  constructor(db: Database.Database) {
    this.#db = db;
    db.pragma("foreign_keys = OFF");
  }

  /** Una o varias sentencias sin parámetros. */
  guion(sql: string): void {
    this.#db.exec(sql);
  }

  ejecutar(sql: string, ...valores: unknown[]): { cambios: number; ultimo: number } {
    const { changes, lastInsertRowid } = this.#preparar(sql).run(...valores.map(enlazar));
    return { cambios: changes, ultimo: Number(lastInsertRowid) };
  }

  filas<F extends object = FilaSql>(sql: string, ...valores: unknown[]): F[] {
    return this.#preparar(sql).all(...valores.map(enlazar)) as F[];
  }

  fila<F extends object = FilaSql>(sql: string, ...valores: unknown[]): F | undefined {
    return this.#preparar(sql).get(...valores.map(enlazar)) as F | undefined;
  }

  /** Filas como listas de valores: la forma más rápida de leer muchas. */
  listas(sql: string, ...valores: unknown[]): ValorSql[][] {
    let s = this.#listas.get(sql);
    if (!s) this.#listas.set(sql, (s = this.#db.prepare<Enlazable[]>(sql).raw(true)));
    return s.all(...valores.map(enlazar)) as ValorSql[][];
  }

  /** Primera columna de la primera fila. */
  valor(sql: string, ...valores: unknown[]): ValorSql | undefined {
    return this.listas(sql, ...valores)[0]?.[0];
  }

  /** Todo o nada; admite una dentro de otra. */
  transaccion<T>(fn: () => T): T {
    this.guion("SAVEPOINT tx");
    try {
      const resultado = fn();
      this.guion("RELEASE tx");
      return resultado;
    } catch (error) {
      // Un fallo grave (memoria agotada, imagen llena) ya deshizo la transacción entera.
      if (this.#db.inTransaction) this.guion("ROLLBACK TO tx; RELEASE tx");
      throw error;
    }
  }

  exportar(): Uint8Array {
    return this.#db.serialize();
  }

  cerrar(): void {
    this.#db.close();
  }

  /** Sigue con la base de datos de otra, que deja de servir. */
  tomar(otra: BaseSql): void {
    this.cerrar();
    this.#db = otra.#db;
    this.#sentencias = otra.#sentencias;
    this.#listas = otra.#listas;
  }

  #preparar(sql: string) {
    let s = this.#sentencias.get(sql);
    if (!s) this.#sentencias.set(sql, (s = this.#db.prepare<Enlazable[]>(sql)));
    return s;
  }
}
