// Un valor que la obra no admite no impide importar el presupuesto: queda vacío y se dice dónde está.
import { type DefCampo, fieldOf } from "@marevia/shared/catalogo";
import { MAX_TEXTO_LINEA, parseNumero, validarValorTipado } from "@marevia/shared/texto/valores";
import type { HojaLibro } from "../leer-libro";
import type { LectorS10 } from "./s10-celdas";

/**
 * Reads cells for the importer and checks those meant for a catalogue field. A value the field
 * rejects comes back as null and leaves a notice naming sheet, row and reason, so the import goes
 * on. Numeric reads pass through the same check offered to callers that already hold a value.
 * Rejections pile up in one list for the life of the instance, and the notices are cut from it on
 * request.
 */
const MAX_AVISOS = 20;

export class RevisorS10 {
  readonly #rechazados: string[] = [];
  readonly #campos = new Map<string, DefCampo>();

  constructor(readonly lector: LectorS10) {}

  get avisos(): string[] {
    const resto = this.#rechazados.length - MAX_AVISOS;
    const avisos = this.#rechazados.slice(0, MAX_AVISOS);
    // With 23 rejections the caller gets 20 messages and a last one counting the other 3.
    return resto > 0 ? [...avisos, `Otros valores no admitidos que quedaron vacíos: ${resto}.`] : avisos;
  }

  texto(hoja: HojaLibro, fila: number, columna: number): string {
    const { leer, strDe } = this.lector;
    return strDe(leer(hoja, fila, columna)).slice(0, MAX_TEXTO_LINEA);
  }

  /** El ítem escrito como número pierde sus ceros: vale el que se ve. */
  item(hoja: HojaLibro, fila: number, columna: number): string {
    const visto = hoja.numeracion?.get(fila);
    // The visible text wins only while it equals the stored value: a cell holding 1.1 and shown as
    // 1.10 yields "1.10".
    const esEse = visto !== undefined && this.lector.leer(hoja, fila, columna) === Number(visto);
    return esEse ? visto : this.texto(hoja, fila, columna);
  }

  numero(hoja: HojaLibro, fila: number, columna: number, campo?: string): number | null {
    const { leer, numDe } = this.lector;
    const valor = leer(hoja, fila, columna);
    const n = numDe(valor);
    // Without a field nothing is validated or reported.
    if (campo === undefined) return n;
    const ilegible =
      (hoja.errores.size > 0 && hoja.errores.has(`${fila},${columna}`)) ||
      (typeof valor === "string" && Number.isNaN(parseNumero(valor)));
    if (ilegible) this.#rechazar(hoja, fila, campo, valor ?? "error", "No es un número.");
    return this.admitido(hoja, fila, campo, n, n);
  }

  /** El valor, si cabe en el campo ("tabla.campo"); `escrito` es lo que el usuario ve en la celda. */
  admitido<V extends string | number>(
    hoja: HojaLibro,
    fila: number,
    campo: string,
    valor: V | null,
    escrito: unknown,
  ): V | null {
    // Null is no rejection, so an empty cell gives no notice and an unreadable one read as null is
    // not reported twice.
    if (valor === null) return null;
    const revisado = validarValorTipado(this.#definicion(campo), valor);
    if (revisado.ok) return valor;
    this.#rechazar(hoja, fila, campo, escrito, revisado.mensaje);
    return null;
  }

  #rechazar({ nombre }: HojaLibro, fila: number, campo: string, escrito: unknown, motivo: string): void {
    const { label } = this.#definicion(campo);
    this.#rechazados.push(
      `${nombre}, fila ${fila}: «${escrito}» no se admite como ${label} y quedó vacío. ${motivo}`,
    );
  }

  #definicion(campo: string): DefCampo {
    let def = this.#campos.get(campo);
    if (!def) {
      const [tabla, clave] = campo.split(".") as [string, string];
      this.#campos.set(campo, (def = fieldOf(tabla, clave)!));
    }
    return def;
  }
}
