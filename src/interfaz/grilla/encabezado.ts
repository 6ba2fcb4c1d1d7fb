// Las columnas de la hoja: sus anchos, su filtro y su total.

import type { Column, SlickGrid } from "slickgrid";
import { ANCHO_NUMERO, columnasDeBorde, MAX_BORDE, medirBordes, repartirAncho, sumarAnchos } from "./anchos";
import type { ColumnaDibujada } from "./columna-dibujada";
import { crear, escribirTexto, fijarLetra, type TextoEnAncho } from "./dom";

// Una columna fija que tape media hoja no deja leer el resto.
const PARTE_FIJA = 0.5;
// Al arrastrar su borde, una columna no desaparece.
const MINIMO = 40;

const NUMERO_DE_FILA: Column = {
  id: "gr-numfila",
  field: "",
  width: ANCHO_NUMERO,
  minWidth: ANCHO_NUMERO,
  resizable: false,
  alwaysRenderColumn: true,
  cssClass: "gr-numfila",
  headerCssClass: "gr-numfila",
  cellAttrs: { role: "rowheader", "aria-colindex": 1 },
  headerCellAttrs: { "aria-colindex": 1 },
};

/** Un código de ejemplo, «AP-01», no se parte en su guion. */
function rotulo(titulo: string): string | HTMLElement {
  if (!titulo.includes("-")) return titulo;
  const entero = crear("span");
  titulo.split(/(\S*-\S*)/).forEach((parte, i) => {
    const junta = i % 2 === 1 && crear("span", "gr-junto");
    if (junta) junta.textContent = parte;
    entero.append(junta || parte);
  });
  return entero;
}

function columnaDeHoja(
  { campo, titulo, globo, clase }: ColumnaDibujada,
  i: number,
  ancho: number,
  borde: number,
): Column {
  const atributos = { "data-campo": campo, "aria-colindex": i + 2 };
  return {
    id: campo,
    field: campo,
    name: rotulo(titulo),
    toolTip: globo,
    width: ancho,
    minWidth: MINIMO,
    alwaysRenderColumn: i === 0 || borde >= 0,
    cssClass: borde >= 0 ? `${clase} gr-borde gr-b${borde}` : clase,
    headerCssClass: clase,
    cellAttrs: atributos,
    headerCellAttrs: atributos,
  };
}

const MEDIDAS = ["justo", "entero", "ancho"] as const;

/** Con otros datos, como el análisis de la partida siguiente, las columnas no bailan. */
const sinEstrechar = (hoy: ColumnaDibujada, antes: ColumnaDibujada): ColumnaDibujada =>
  MEDIDAS.some(medida => hoy[medida] > antes[medida])
    ? { ...hoy, ...Object.fromEntries(MEDIDAS.map(medida => [medida, Math.max(hoy[medida], antes[medida])])) }
    : antes;

export interface OrdenesFiltro {
  filtrar: (columna: number, texto: string) => void;
  /** De vuelta a las celdas. */
  salir: () => void;
}

export class Encabezado {
  private columnas: readonly ColumnaDibujada[] = [];
  private filtros: HTMLInputElement[] = [];
  /** Las que se quedan en el borde derecho. */
  private alBorde: readonly number[] = [];
  /** De ellas, las que hoy no caben en su lugar. */
  private quietas: readonly number[] = [];
  /** Anchos que el usuario cambió, por campo. */
  ajustados = new Map<string, number>();

  constructor(
    private readonly hoja: SlickGrid,
    private readonly marco: HTMLElement,
    private readonly visor: HTMLElement,
    private readonly ordenes: OrdenesFiltro,
  ) {
    hoja.onHeaderRowCellRendered.subscribe((_, { node, column }) => this.ponerFiltro(node, column));
    hoja.onColumnsDrag.subscribe(() => this.ajustar());
  }

  fijarColumnas(columnas: readonly ColumnaDibujada[], conFiltros: boolean, conPie: boolean): void {
    this.columnas = columnas;
    this.filtros = [];
    this.alBorde = columnasDeBorde(columnas);
    this.hoja.setHeaderRowVisibility(conFiltros, false);
    this.hoja.setFooterRowVisibility(conPie, false);
    const anchos = this.anchos();
    this.hoja.setColumns([
      { ...NUMERO_DE_FILA },
      ...columnas.map((columna, i) => columnaDeHoja(columna, i, anchos[i]!, this.alBorde.indexOf(i))),
    ]);
    this.marcarBorde();
    this.hoja.getFooterRowColumn(0).textContent = "Σ";
    // La biblioteca los hace parada del tabulador, y aquí no se pulsan.
    for (const titulo of this.marco.querySelectorAll(".slick-header-column")) {
      titulo.removeAttribute("tabindex");
    }
    this.repartir();
  }

  /** Sus celdas ya traen la clase: faltan su título, su filtro y su total. */
  private marcarBorde(): void {
    const { hoja, marco, alBorde } = this;
    marco.classList.toggle("gr-con-borde", alBorde.length > 0);
    alBorde.forEach((i, n) => {
      const { campo } = this.columnas[i]!;
      const nodos = [
        hoja.getHeaderColumn(campo),
        hoja.getHeaderRowColumn(campo),
        hoja.getFooterRowColumn(campo),
      ];
      for (const nodo of nodos) nodo?.classList.add("gr-borde", `gr-b${n}`);
    });
  }

  fijarTotales(totales: readonly TextoEnAncho[]): void {
    totales.forEach(({ texto, letra }, i) => {
      const celda = this.hoja.getFooterRowColumn(i + 1);
      escribirTexto(celda, texto);
      if (celda.title !== texto) celda.title = texto;
      fijarLetra(celda, letra);
    });
  }

  /** El de la descripción, que es lo que se recuerda de una fila. */
  enfocarFiltro(): void {
    const i = this.columnas.findIndex(({ crece }) => crece);
    this.filtros[Math.max(0, i)]?.focus();
  }

  vaciarFiltros(): void {
    for (const entrada of this.filtros) entrada.value = "";
  }

  ancho(columna: number): number {
    return this.hoja.getColumns()[columna + 1]!.width!;
  }

  /** Desplaza lo justo para que la columna se vea entera, sin quedar bajo las fijas. */
  mostrar(columna: number): void {
    const { visor, marco } = this;
    const anchos = this.hoja.getColumns().map(({ width }) => width!);
    const borde = (columnas: number) => anchos.slice(0, columnas).reduce((a, b) => a + b, 0);
    const fijo = borde(marco.classList.contains("gr-sin-fija") ? 1 : 2);
    const izquierda = borde(columna + 1);
    if (izquierda < fijo || this.quietas.includes(columna)) return;
    const tapado = this.quietas.reduce((suma, i) => (i > columna ? suma + anchos[i + 1]! : suma), 0);
    const x = Math.max(visor.scrollLeft, borde(columna + 2) + tapado - visor.clientWidth);
    visor.scrollLeft = Math.min(x, izquierda - fijo);
  }

  /** Otros datos: se reparte de nuevo si alguno pide más ancho. */
  ensanchar(columnas: readonly ColumnaDibujada[]): void {
    const hoy = columnas.map((columna, i) => sinEstrechar(columna, this.columnas[i]!));
    if (hoy.every((columna, i) => columna === this.columnas[i])) return;
    this.columnas = hoy;
    this.repartir();
  }

  /** Reparte el ancho de la hoja entre las columnas. */
  repartir(): void {
    if (this.columnas.length === 0) return;
    const anchos = this.anchos();
    const [, ...deHoja] = this.hoja.getColumns();
    if (deHoja.some(({ width }, i) => width !== anchos[i])) {
      deHoja.forEach((columna, i) => {
        columna.width = anchos[i];
      });
      this.hoja.reRenderColumns();
    }
    const { style, classList } = this.marco;
    const { clientWidth } = this.visor;
    style.setProperty("--gr-fija", `${anchos[0]}px`);
    const recorrido = sumarAnchos(anchos) - clientWidth;
    style.setProperty("--gr-recorrido", `${recorrido}px`);
    classList.toggle("gr-ancha", recorrido > 0);
    classList.toggle("gr-sin-fija", ANCHO_NUMERO + anchos[0]! > clientWidth * PARTE_FIJA);
    this.colocarBorde(anchos);
  }

  private colocarBorde(anchos: readonly number[]): void {
    const { style } = this.marco;
    const { clientWidth, offsetWidth } = this.visor;
    const bordes = medirBordes(anchos, this.alBorde, clientWidth);
    this.quietas = bordes.filter(({ recorrido }) => recorrido > 0).map(({ columna }) => columna);
    bordes.forEach(({ ancho, salto, derecha, recorrido }, n) => {
      style.setProperty(`--gr-b${n}`, `${ancho}px`);
      style.setProperty(`--gr-b${n}-salto`, `${salto}px`);
      style.setProperty(`--gr-b${n}-derecha`, `${derecha}px`);
      style.setProperty(`--gr-b${n}-recorrido`, `${recorrido}px`);
    });
    style.setProperty("--gr-barra", `${offsetWidth - clientWidth}px`);
    for (let n = 0; n < MAX_BORDE; n++) {
      const i = this.alBorde[n];
      const tapa = i !== undefined && this.quietas.includes(i) ? anchos[i]! : 0;
      style.setProperty(`--gr-b${n}-tapa`, `${tapa}px`);
    }
  }

  private anchos(): number[] {
    return repartirAncho(this.columnas, this.visor.clientWidth, this.ajustados, this.alBorde);
  }

  /** La hoja también estrecha las columnas vecinas: aquí solo cambia la que se arrastra. */
  private ajustar(): void {
    const i = this.columnas.findIndex(({ campo }) =>
      this.hoja.getHeaderColumn(campo).classList.contains("slick-header-column-active"),
    );
    if (i < 0) return;
    this.ajustados.set(this.columnas[i]!.campo, this.ancho(i));
    this.repartir();
  }

  private ponerFiltro(celda: HTMLElement, { id }: Column): void {
    const i = this.hoja.getColumnIndex(id) - 1;
    if (i < 0) return;
    const entrada = crear("input", "gr-filtro");
    entrada.type = "text";
    entrada.ariaLabel = `Filtrar ${this.columnas[i]!.titulo}`;
    entrada.addEventListener("input", () => this.ordenes.filtrar(i, entrada.value));
    entrada.addEventListener("keydown", ({ key }) => {
      if (key === "Escape") this.ordenes.salir();
    });
    entrada.addEventListener("focus", () => this.mostrar(i));
    this.filtros.push(entrada);
    celda.role = "gridcell";
    celda.parentElement!.role = "row";
    celda.append(entrada);
  }
}
