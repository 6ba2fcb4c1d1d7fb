// Un valor que la obra no admite no impide importar el presupuesto: queda vacío y se dice dónde está.
import { type DefCampo, fieldOf } from "@marevia/shared/catalogo";
import { MAX_TEXTO_LINEA, validarValorTipado } from "../../../common/valores";
import type { HojaLibro } from "../leer-libro";
import type { LectorS10 } from "./s10-celdas";

const MAX_AVISOS = 20;

export class RevisorS10 {
  readonly #rechazados: string[] = [];
  readonly #campos = new Map<string, DefCampo>();

  constructor(readonly lector: LectorS10) {}

  get avisos(): string[] {
    const resto = this.#rechazados.length - MAX_AVISOS;
    const avisos = this.#rechazados.slice(0, MAX_AVISOS);
    return resto > 0 ? [...avisos, `Otros valores no admitidos que quedaron vacíos: ${resto}.`] : avisos;
  }

  texto(hoja: HojaLibro, fila: number, columna: number): string {
    const { leer, strDe } = this.lector;
    return strDe(leer(hoja, fila, columna)).slice(0, MAX_TEXTO_LINEA);
  }

  numero(hoja: HojaLibro, fila: number, columna: number, campo?: string): number | null {
    const { leer, numDe } = this.lector;
    const n = numDe(leer(hoja, fila, columna));
    return campo === undefined ? n : this.admitido(hoja, fila, campo, n, n);
  }

  /** El valor, si cabe en el campo ("tabla.campo"); `escrito` es lo que el usuario ve en la celda. */
  admitido<V extends string | number>(
    hoja: HojaLibro,
    fila: number,
    campo: string,
    valor: V | null,
    escrito: unknown,
  ): V | null {
    if (valor === null) return null;
    const def = this.#definicion(campo);
    const revisado = validarValorTipado(def, valor);
    if (revisado.ok) return valor;
    this.#rechazados.push(
      `${hoja.nombre}, fila ${fila}: «${escrito}» no se admite como ${def.label} y quedó vacío. ${revisado.mensaje}`,
    );
    return null;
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
