// Lo que la sincronización necesita de una base de datos: la de una obra o la biblioteca.
import type { SelloHlc } from "../hlc";
import type { Sellada } from "./combinar";
import type { CambioNube, FilaNube } from "./formato";

/** Un cambio que espera subir, con su lugar en la cola. */
export interface EntradaSalida extends CambioNube {
  seq: number;
  /** El envío sin respuesta en que ya salió. */
  envio?: string;
  /** De cuándo era cada columna de `base`. */
  previa?: Sellada;
}

/** El envío en curso: tras un fallo se repite igual. */
export interface Envio {
  envio: string;
  /** Con qué nombre sale, si no es el de este equipo. */
  equipo?: string;
  visto: number;
  filas: readonly Pick<FilaNube, "tbl" | "id" | "hlc">[];
  seqs: readonly number[];
}

/** Una fila que este equipo escribió y no quedó así. */
export interface FilaAjustada extends FilaNube, Pick<CambioNube, "cierre"> {
  /** El sello con que salió de aquí. */
  enviado: SelloHlc;
  /** Por qué; nulo si nada se pudo perder. */
  motivo: string | null;
}

/** Una fila recibida que aquí no vale: espera a que alguien la revise. */
export interface FilaApartada {
  fila: FilaNube;
  motivo: string;
}

/** Cada método que escribe lo hace todo o nada, y devuelve las tablas que tocó. */
export interface Almacen {
  readonly equipo: string;
  ahora(): number;
  /** En cuáles escribió la misma cuenta: de lo que se pierda, también esto se le dice aquí. */
  readonly equipos?: readonly string[];
  tambienSuyos?(equipos: readonly string[]): void;
  /** Falla si la base se cerró mientras se esperaba al servidor. */
  exigirAbierto(): void;
  /** Vuelve a sellar lo que un reloj adelantado dejó en el futuro; devuelve cuántas filas. */
  realinear(): number;

  /** Hasta dónde se bajó. */
  cursor(): number;
  epoca(): string | null;
  fijarEpoca(epoca: string): void;
  /** El servidor volvió a un respaldo: se baja y se sube todo otra vez. */
  reiniciar(): void;
  /** `respaldo` es lo que ese servidor tiene hasta `leido`, sin los adjuntos. */
  encolarTodo(respaldo: readonly FilaNube[], leido: number): void;
  /** Mientras eso no termina de subir, otro puede cambiar lo que un mes cerrado tenía. */
  readonly respaldo?: {
    /** Nulo si no falta nada. */
    leido(): number | null;
    cambiaUnMes(filas: readonly FilaNube[]): boolean;
    olvidar(): void;
  };

  /** El principio de la cola, sin cortar una operación. */
  leerSalida(filas: number, bytes: number): EntradaSalida[];
  /** Las de un envío que hay que repetir: siguen al principio de la cola. */
  leerEnviadas(seqs: readonly number[]): EntradaSalida[];
  envioPendiente(): Envio | null;
  anotarEnvio(envio: Envio | null): void;
  /** La fila pasa detrás de lo demás que espera subir. Falso si se borró sin haber subido: ya no espera. */
  posponer?(fila: Pick<FilaNube, "tbl" | "id">): boolean;
  /** El lugar en la cola del último cierre de período, o de que se presentó o se cobró, que espera subir; 0 si no hay. */
  cierrePendiente(): number;
  /** Si en la nube, que tiene eso, otro reabrió un mes sin saber que aquí se presentó. */
  readonly reabreUnPresentado?: ((nube: readonly FilaNube[]) => boolean) | undefined;
  /** El servidor respondió: salen de la cola y se toma lo que dejó distinto, si aquí no cambió después. */
  asentar(
    seqs: readonly number[],
    filas: readonly FilaAjustada[],
    apartadas: readonly FilaApartada[],
    enviados: readonly CambioNube[],
  ): string[];

  /** El sello guardado; null si no está, y "pendiente" si espera subir. */
  selloDe(fila: Pick<FilaNube, "tbl" | "id">): SelloHlc | "pendiente" | null;
  /** `perdidas` son versiones que la misma cuenta escribió en otro equipo, y otro reemplazó. */
  recibir(
    filas: readonly FilaNube[],
    apartadas: readonly FilaApartada[],
    hasta: number,
    perdidas: readonly FilaNube[],
  ): string[];
}
