// Las filas de los libros de metrados: miles, así que cada clase comparte sus estilos.
import { r2 } from "@marevia/shared/base/round";
import { type Estilo, Fila, type Hoja, type ValorCelda } from "../documento";
import { altoDe, FMT, LETRA, lineasDe, RELLENO } from "../estilos";
import { doceCifras } from "../hoja";

export type ClaseFila =
  "titulo" | "subtitulo" | "partida" | "grupo" | "dato" | "descuento" | "total" | "nominal";

const LETRAS: Readonly<Record<ClaseFila, Estilo["font"]>> = {
  titulo: LETRA.total,
  subtitulo: LETRA.total,
  partida: LETRA.total,
  total: LETRA.total,
  nominal: LETRA.total,
  grupo: { ...LETRA.total, italic: true },
  dato: LETRA.dato,
  descuento: { ...LETRA.dato, color: { argb: "FFA61B1B" } },
};

const UNA_LINEA = 15;

/** Los formatos de las columnas de una hoja; sin formato, la columna es de texto. */
export class EscritorFilas {
  readonly #estilos = new Map<string, readonly Estilo[]>();

  constructor(
    readonly hoja: Hoja,
    readonly formatos: readonly (string | undefined)[],
    /** La columna que se sangra. */
    readonly descripcion: number,
  ) {}

  escribir(n: number, clase: ClaseFila, valores: readonly ValorCelda[], sangria = 0): void {
    const texto = valores[this.descripcion];
    const ancho = this.hoja.anchoDe(this.descripcion + 1) - sangria;
    const lineas = typeof texto === "string" ? lineasDe(texto, ancho) : 1;
    const alto = lineas > 1 ? altoDe(lineas) : UNA_LINEA;
    this.hoja.setRow(n, new Fila([...valores], this.#estilosDe(clase, sangria), alto));
  }

  #estilosDe(clase: ClaseFila, sangria: number): readonly Estilo[] {
    const cual = `${clase} ${sangria}`;
    let estilos = this.#estilos.get(cual);
    if (!estilos) {
      const fill = clase === "titulo" || clase === "subtitulo" ? { fill: RELLENO[clase] } : {};
      estilos = this.formatos.map((numFmt, c) => ({
        font: LETRAS[clase],
        ...fill,
        ...(numFmt === undefined ? {} : { numFmt: clase === "nominal" ? "General" : numFmt }),
        // Un texto largo se corta en su celda: si saliera de la tabla, agrandaría el área de impresión.
        alignment: {
          vertical: "top" as const,
          ...(numFmt === undefined
            ? {
                horizontal: "left" as const,
                wrapText: true,
                indent: Number(c > 0) + (c === this.descripcion ? sangria : 0),
              }
            : { horizontal: "right" as const }),
        },
      }));
      this.#estilos.set(cual, estilos);
    }
    return estilos;
  }
}

/** Un conteo: con decimales solo si los tiene. */
export const CONTEO = "General";
export const MEDIDA = FMT.num;

const TOLERANCIA = 0.001;
export const REVISAR = "Revisar";

/** La fórmula, si da la cifra del programa; si no, la cifra, o que está por revisar. */
export function conFormula(formula: string, calculado: number, cifra: unknown): ValorCelda {
  if (typeof cifra !== "number" || !Number.isFinite(cifra)) return REVISAR;
  const result = doceCifras(cifra);
  return Math.abs(calculado - cifra) <= TOLERANCIA ? { formula, result } : result;
}

/** Un factor de un producto: su celda y lo que dice. */
export type Factor = readonly [celda: string, valor: number];

/** El producto redondeado de unas celdas, negado si descuenta. */
export function productoDe(factores: readonly Factor[], resta = false): [formula: string, cantidad: number] {
  const cantidad = r2(factores.reduce((p, [, valor]) => p * doceCifras(valor), 1));
  const formula = `ROUND(${factores.map(([celda]) => celda).join("*")},2)`;
  return resta ? [`-${formula}`, -cantidad] : [formula, cantidad];
}
