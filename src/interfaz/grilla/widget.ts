// La hoja: la biblioteca desplaza y dibuja las filas y columnas a la vista; aquí se escribe cada
// celda y se marca lo elegido.

import { SlickGrid } from "slickgrid";
import type { TextoCelda } from "../nucleo/formato";
import type { ColumnaDibujada } from "./columna-dibujada";
import { crear, escribirTexto, fijarLetra, type TextoEnAncho } from "./dom";
import { Encabezado, type OrdenesFiltro } from "./encabezado";
import { type Celda, limitesDe, type Rango } from "./seleccion";

export interface CeldaDibujada extends TextoCelda, TextoEnAncho {
  bloqueada?: boolean;
}

export interface FilaDibujada {
  id: string;
  numero: string;
  clase: string;
}

/** Lo que la hoja pregunta al dibujar. */
export interface Modelo {
  readonly cantidad: number;
  readonly rango: Rango | null;
  fila(fila: number): FilaDibujada;
  celda(fila: number, columna: number): CeldaDibujada;
}

let hojas = 0;

const ALTO_FILA = 26;
const FILAS_DE_MAS = 12;
// Las celdas se escriben aquí: a la biblioteca le basta con que la fila exista.
const FILA = {};

const ELEGIDA = "gr-fila-elegida";

const hijos = ({ children }: HTMLElement) => children as HTMLCollectionOf<HTMLElement>;

export class Widget {
  readonly marco = crear("div", "gr-marco");
  /** El elemento que se desplaza. */
  readonly visor: HTMLElement;
  readonly encabezado: Encabezado;
  private readonly hoja: SlickGrid;
  private readonly cuerpo: HTMLElement;
  private altos: readonly number[] = [];
  /** Lo que ocupan el encabezado, el pie y los bordes. */
  private resto = 0;
  /** El lugar de la fila que sigue a la que se escribe: al llegar no mueve lo que hay debajo. */
  private siguiente = 0;
  /**
   * A qué altura volver tras cambiar las columnas. Mientras tanto la hoja no tiene filas: con ellas,
   * cada medida de la biblioteca tardaría mucho más.
   */
  private volverA: number | null = 0;
  private porCentrar: number | null = null;
  private activa: HTMLElement | null = null;
  /** Lo último que se escribió en cada celda: leerlo de ella tarda más que componerlo. */
  private readonly escritas = new WeakMap<HTMLElement, string>();
  private readonly idActiva = `gr-activa-${++hojas}`;
  private readonly medidor = new ResizeObserver(() => this.alMedir());

  constructor(
    private readonly raiz: HTMLElement,
    private readonly modelo: Modelo,
    filtros: OrdenesFiltro,
  ) {
    const { marco } = this;
    raiz.prepend(marco);
    const filas = {
      getLength: () => (this.volverA === null ? modelo.cantidad : 0),
      getItem: () => FILA,
      getItemMetadata: () => null,
    };
    this.hoja = new SlickGrid(marco, filas, [], {
      rowHeight: ALTO_FILA,
      enableVariableRowHeight: true,
      rowHeightProvider: (_, fila) => this.altos[fila],
      headerRowHeight: ALTO_FILA,
      createFooterRow: true,
      footerRowHeight: ALTO_FILA,
      autoHeaderHeight: true,
      minRowBuffer: FILAS_DE_MAS,
      forceSyncScrolling: true,
      syncColumnCellResize: true,
      autoScrollOnColumnResize: false,
      enableHtmlRendering: false,
      enableCellNavigation: false,
      enableColumnReorder: false,
      // La rueda del navegador ya desplaza la hoja entera, columnas fijas incluidas.
      enableMouseWheelScrollHandler: false,
      defaultFormatter: () => "",
    });
    // La grilla es una sola parada del tabulador, y el foco no se va de ella al hacer clic.
    for (const nodo of marco.querySelectorAll("[tabindex]")) nodo.removeAttribute("tabindex");
    marco.tabIndex = 0;
    this.visor = this.hoja.getViewportNode()!;
    // Un elemento que se desplaza es otra parada del tabulador si no dice lo contrario.
    this.visor.tabIndex = -1;
    this.visor.role = "rowgroup";
    this.visor.addEventListener("focus", () => marco.focus({ preventScroll: true }));
    this.cuerpo = this.hoja.getCanvasNode()!;
    this.encabezado = new Encabezado(this.hoja, marco, this.visor, filtros);
    this.hoja.onRendered.subscribe(() => this.escribirNuevas());
    this.hoja.onColumnsDrag.subscribe(() => this.dibujar());
    this.medidor.observe(marco);
    this.medidor.observe(this.visor);
  }

  destruir(): void {
    this.medidor.disconnect();
    this.hoja.destroy();
    this.marco.remove();
  }

  fijarColumnas(columnas: readonly ColumnaDibujada[], conFiltros: boolean, conPie: boolean): void {
    this.marco.ariaColCount = String(columnas.length + 1);
    this.volverA ??= this.visor.scrollTop;
    this.encabezado.fijarColumnas(columnas, conFiltros, conPie);
  }

  /** Para la primera vez que tenga filas. */
  empezarEn(y: number): void {
    this.volverA = y;
  }

  /** Datos nuevos: la hoja se queda donde estaba y solo cambian las celdas distintas. */
  fijarFilas(altos: readonly number[], conSiguiente: boolean): void {
    const siguiente = conSiguiente ? altos.at(-1)! : 0;
    const otroFin = siguiente !== this.siguiente;
    this.siguiente = siguiente;
    const otrosAltos = altos.some((alto, i) => alto !== (this.altos[i] ?? ALTO_FILA));
    const { volverA } = this;
    if (volverA === null && !otrosAltos && altos.length === this.altos.length) {
      if (otroFin) this.anotarAlto();
      this.dibujar();
      return;
    }
    this.altos = altos;
    this.marco.ariaRowCount = String(altos.length);
    this.volverA = null;
    if (otrosAltos) this.hoja.invalidateRowHeights();
    else this.hoja.updateRowCount();
    if (volverA !== null) {
      this.hoja.scrollTo(volverA);
      // Sin filas no había barra de desplazamiento, y el ancho se repartió con el lugar de ella.
      this.encabezado.repartir();
    }
    this.dibujar();
    this.hoja.render();
    this.anotarAlto();
  }

  /** Vuelve a escribir las filas a la vista. */
  dibujar(): void {
    for (const linea of hijos(this.cuerpo)) this.escribir(linea, hijos(linea));
    this.marcarActiva();
  }

  /** La selección se movió: solo cambian las filas que deja y las que toma. */
  marcar(rango: Rango): void {
    const { arriba, abajo } = limitesDe(rango);
    for (const linea of hijos(this.cuerpo)) {
      const fila = Number(linea.dataset.row);
      if (linea.classList.contains(ELEGIDA) || (fila >= arriba && fila <= abajo))
        this.escribir(linea, hijos(linea));
    }
    this.marcarActiva();
  }

  /** Desplaza lo justo para que la celda se vea entera. */
  mostrar({ fila, col }: Celda): void {
    const { hoja, visor } = this;
    this.encabezado.mostrar(col);
    const { top, bottom } = hoja.getCellNodeBox(fila, col + 1)!;
    const sobra = bottom + 1 - visor.clientHeight;
    if (top < visor.scrollTop) this.subirA(top);
    else if (sobra > visor.scrollTop) this.subirA(sobra);
  }

  /** Con el teclado nunca se está en una celda que la página dejó fuera de la vista. */
  asomar(celda: Celda): void {
    const pantalla = this.raiz.closest(".pantalla");
    const nodo = this.nodo(celda);
    if (!pantalla || !nodo) return;
    const { top, bottom } = nodo.getBoundingClientRect();
    const marco = pantalla.getBoundingClientRect();
    const desde = pantalla.querySelector(".cabecera")?.getBoundingClientRect().bottom ?? marco.top;
    const falta = Math.min(0, top - desde) + Math.max(0, bottom - marco.bottom);
    if (falta !== 0) pantalla.scrollTop += falta;
  }

  centrar(fila: number): void {
    // Recién abierta todavía no tiene su alto.
    this.porCentrar = this.resto === 0 ? fila : null;
    const { top, bottom } = this.hoja.getCellNodeBox(fila, 0)!;
    this.subirA((top + bottom - this.visor.clientHeight) / 2);
  }

  /** La celda de un nodo; la columna -1 es la del número de fila. */
  celdaDe(nodo: EventTarget | null): Celda | null {
    const celda = nodo instanceof Element ? nodo.closest<HTMLElement>(".slick-cell") : null;
    const linea = celda?.parentElement;
    return linea && this.cuerpo.contains(linea)
      ? { fila: Number(linea.dataset.row), col: this.columnaDe(celda) }
      : null;
  }

  /** Donde terminan las filas; la barra de desplazamiento no lo es. */
  esFondo(nodo: EventTarget | null): boolean {
    return nodo === this.cuerpo;
  }

  /** La celda bajo el puntero, o la más próxima si está fuera de la hoja. */
  celdaEnPunto(x: number, y: number): Celda | null {
    const { left, top } = this.visor.getBoundingClientRect();
    const acotar = (n: number, desde: number, largo: number) =>
      Math.max(desde + 1, Math.min(n, desde + largo - 2));
    const { clientWidth, clientHeight } = this.visor;
    return this.celdaDe(
      document.elementFromPoint(acotar(x, left, clientWidth), acotar(y, top, clientHeight)),
    );
  }

  /** El nodo de una celda, si no lo tapan el encabezado o el borde. */
  nodoALaVista(celda: Celda): HTMLElement | null {
    const nodo = this.nodo(celda);
    const caja = nodo?.getBoundingClientRect();
    const { top } = this.visor.getBoundingClientRect();
    return caja && caja.bottom > top && caja.top < top + this.visor.clientHeight ? nodo : null;
  }

  filasPorPagina(): number {
    return Math.max(1, Math.floor(this.visor.clientHeight / (this.altos[0] ?? ALTO_FILA)) - 1);
  }

  /** Corre la hoja hacia donde se arrastra el puntero fuera de ella. */
  empujar(x: number, y: number): void {
    const { left, right, top, bottom } = this.visor.getBoundingClientRect();
    const paso = (n: number, desde: number, hasta: number) => Math.min(0, n - desde) + Math.max(0, n - hasta);
    this.visor.scrollBy(paso(x, left, right), paso(y, top, bottom));
  }

  /** Dibuja enseguida: quien mueve la selección cuenta con la celda. */
  private subirA(y: number): void {
    this.hoja.scrollTo(y);
    this.hoja.render();
  }

  private alMedir(): void {
    this.hoja.resizeCanvas();
    this.encabezado.repartir();
    this.dibujar();
    this.resto = this.raiz.offsetHeight - this.visor.clientHeight;
    this.anotarAlto();
    if (this.porCentrar !== null) this.centrar(this.porCentrar);
  }

  /** El alto con que se verían todas las filas: la hoja de estilos decide si lo toma. */
  private anotarAlto(): void {
    const filas = this.altos.reduce((suma, alto) => suma + alto, this.siguiente);
    this.raiz.style.setProperty("--gr-entera", `${filas + this.resto}px`);
  }

  private nodo({ fila, col }: Celda): HTMLElement | null {
    return this.hoja.getCellNode(fila, col + 1) ?? null;
  }

  private columnaDe(celda: HTMLElement): number {
    return Number(celda.ariaColIndex) - 2;
  }

  /** Las celdas recién creadas son las únicas que traen `tabindex`. */
  private escribirNuevas(): void {
    for (const linea of hijos(this.cuerpo)) {
      const nuevas = linea.querySelectorAll<HTMLElement>("[tabindex]");
      if (nuevas.length === 0) continue;
      for (const celda of nuevas) celda.removeAttribute("tabindex");
      this.escribir(linea, nuevas);
    }
    this.marcarActiva();
  }

  private escribir(linea: HTMLElement, celdas: Iterable<HTMLElement>): void {
    const fila = Number(linea.dataset.row);
    const { id, numero, clase } = this.modelo.fila(fila);
    const { rango } = this.modelo;
    const l = rango && limitesDe(rango);
    const elegida = l !== null && fila >= l.arriba && fila <= l.abajo;
    linea.dataset.id = id;
    linea.ariaRowIndex = String(fila + 1);
    linea.className = `slick-row gr-fila ${clase}${elegida ? ` ${ELEGIDA}` : ""}`;
    for (const celda of celdas) {
      const col = this.columnaDe(celda);
      if (col < 0) {
        escribirTexto(celda, numero);
        continue;
      }
      const { texto, clase: estado, bloqueada = false, globo = "", letra = 1 } = this.modelo.celda(fila, col);
      const enRango = elegida && col >= l.izquierda && col <= l.derecha;
      const activa = enRango && rango!.ancla.fila === fila && rango!.ancla.col === col;
      const escrita = `${bloqueada}${enRango}${activa}${estado}${letra}\n${globo}\n${texto}`;
      if (this.escritas.get(celda) === escrita) continue;
      this.escritas.set(celda, escrita);
      escribirTexto(celda, texto);
      if (celda.title !== globo) celda.title = globo;
      fijarLetra(celda, letra);
      if (estado) celda.dataset.est = estado;
      else delete celda.dataset.est;
      celda.classList.toggle("gr-cortada", globo !== "");
      celda.classList.toggle("gr-celda-bloq", bloqueada);
      celda.classList.toggle("gr-rango", enRango);
      celda.classList.toggle("gr-activa", activa);
    }
  }

  /** Los lectores de pantalla siguen la celda activa sin mover el foco. */
  private marcarActiva(): void {
    const { rango } = this.modelo;
    const nodo = rango && this.nodo(rango.ancla);
    if (nodo === this.activa) return;
    this.activa?.removeAttribute("id");
    this.activa = nodo;
    if (nodo) {
      nodo.id = this.idActiva;
      this.marco.setAttribute("aria-activedescendant", nodo.id);
    } else {
      this.marco.removeAttribute("aria-activedescendant");
    }
  }
}
