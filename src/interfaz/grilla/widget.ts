// La hoja: dibuja solo las filas a la vista. Las columnas fijas son celdas pegajosas de la misma
// fila, así que el navegador desplaza todo junto.

import { type Alturas, alturasIguales } from "./alturas";
import { crear } from "./dom";
import { type ColumnaDibujada, Encabezado } from "./encabezado";
import { type Celda, type Limites, limitesDe, type Rango } from "./seleccion";

export interface CeldaDibujada {
  texto: string;
  estado?: string;
  bloqueada?: boolean;
}

export interface FilaDibujada {
  id: string;
  numero: string;
  clase: string;
}

/** Lo que la hoja pregunta al dibujar. */
export interface Modelo {
  fila(fila: number): FilaDibujada;
  celda(fila: number, columna: number): CeldaDibujada;
}

interface CeldaViva {
  nodo: HTMLElement;
  texto: Text;
  clase: string;
  estado: string | undefined;
}

interface FilaViva {
  nodo: HTMLElement;
  numero: Text;
  clase: string;
  celdas: CeldaViva[];
}

let hojas = 0;

const FILAS_DE_MAS = 12;
// Una columna fija que tape media hoja no deja leer el resto.
const PARTE_FIJA = 0.5;

export class Widget {
  readonly marco = crear("div", "gr-marco");
  readonly encabezado: Encabezado;
  private readonly cuerpo = crear("div", "gr-cuerpo");
  private readonly vivas = new Map<number, FilaViva>();
  private libres: FilaViva[] = [];
  private columnas: readonly ColumnaDibujada[] = [];
  private filas = 0;
  private alturas: Alturas = alturasIguales(0, 1);
  private rango: Rango | null = null;
  private limites: Limites | null = null;
  private activa: HTMLElement | null = null;
  private readonly idActiva = `gr-activa-${++hojas}`;
  private readonly medidor = new ResizeObserver(() => this.alMedir());

  constructor(
    raiz: HTMLElement,
    private readonly modelo: Modelo,
    alFiltrar: (columna: number, texto: string) => void,
  ) {
    this.encabezado = new Encabezado(this.marco, alFiltrar);
    this.marco.tabIndex = 0;
    this.marco.role = "grid";
    this.cuerpo.role = "rowgroup";
    this.marco.append(this.encabezado.arriba, this.cuerpo, this.encabezado.pie);
    this.marco.addEventListener("scroll", () => this.dibujarNuevas(), { passive: true });
    raiz.prepend(this.marco);
    this.medidor.observe(this.marco);
  }

  destruir(): void {
    this.medidor.disconnect();
    this.marco.remove();
  }

  fijarColumnas(columnas: readonly ColumnaDibujada[], conFiltros: boolean, conPie: boolean): void {
    this.columnas = columnas;
    this.vivas.clear();
    this.libres = [];
    this.cuerpo.replaceChildren();
    this.marco.ariaColCount = String(columnas.length);
    this.encabezado.fijarColumnas(columnas, conFiltros, conPie);
  }

  /** Datos nuevos: la hoja se queda donde estaba y solo cambian las celdas distintas. */
  fijarFilas(filas: number, alturas: Alturas, rango: Rango | null): void {
    this.filas = filas;
    this.alturas = alturas;
    this.rango = rango;
    this.limites = rango && limitesDe(rango);
    this.marco.ariaRowCount = String(filas);
    this.cuerpo.style.height = `${alturas.total}px`;
    this.dibujar();
  }

  /** Vuelve a escribir las filas a la vista. */
  dibujar(): void {
    for (const [i, fila] of this.vivas) {
      if (i < this.filas) this.escribir(fila, i);
      else this.soltar(i, fila);
    }
    this.dibujarNuevas();
  }

  marcar(rango: Rango | null): void {
    this.rango = rango;
    this.limites = rango && limitesDe(rango);
    this.dibujar();
  }

  /** Desplaza lo justo para que la celda se vea entera. */
  mostrar({ fila, col }: Celda): void {
    const { marco } = this;
    const y = this.alturas.arriba(fila);
    const alto = this.altoVisible();
    if (y < marco.scrollTop) marco.scrollTop = y;
    else if (y + this.alturas.alto(fila) > marco.scrollTop + alto) {
      marco.scrollTop = y + this.alturas.alto(fila) - alto;
    }
    if (col === 0 && this.tieneColumnaFija()) return;
    const { x, ancho } = this.encabezado.lugar(col);
    const fijo = this.tieneColumnaFija() ? this.encabezado.anchoFijo() : 0;
    if (x < marco.scrollLeft + fijo) marco.scrollLeft = x - fijo;
    else if (x + ancho > marco.scrollLeft + marco.clientWidth) {
      marco.scrollLeft = Math.min(x - fijo, x + ancho - marco.clientWidth);
    }
  }

  centrar(fila: number): void {
    this.marco.scrollTop = this.alturas.arriba(fila) - (this.altoVisible() - this.alturas.alto(fila)) / 2;
  }

  /** La celda de un nodo; la columna -1 es la del número de fila. */
  celdaDe(nodo: EventTarget | null): Celda | null {
    const celda = nodo instanceof Element ? nodo.closest(".gr-celda") : null;
    const linea = celda?.parentElement;
    if (!celda || !linea) return null;
    for (const [fila, viva] of this.vivas) {
      if (viva.nodo === linea) return { fila, col: [...linea.children].indexOf(celda) - 1 };
    }
    return null;
  }

  /** La celda bajo el puntero, o la más próxima si está fuera de la hoja. */
  celdaEnPunto(x: number, y: number): Celda | null {
    const caja = this.marco.getBoundingClientRect();
    const arriba = caja.top + this.encabezado.arriba.offsetHeight;
    const acotar = (n: number, desde: number, hasta: number) => Math.max(desde, Math.min(n, hasta));
    const nodo = document.elementFromPoint(
      acotar(x, caja.left + 1, caja.left + this.marco.clientWidth - 2),
      acotar(y, arriba + 1, arriba + this.altoVisible() - 2),
    );
    return this.celdaDe(nodo);
  }

  nodo({ fila, col }: Celda): HTMLElement | null {
    return this.vivas.get(fila)?.celdas[col]?.nodo ?? null;
  }

  /** El nodo de una celda, si no la tapan el encabezado o el borde. */
  nodoALaVista(celda: Celda): HTMLElement | null {
    const nodo = this.nodo(celda);
    const caja = nodo?.getBoundingClientRect();
    const arriba = this.encabezado.arriba.getBoundingClientRect().bottom;
    return caja && caja.bottom > arriba && caja.top < arriba + this.altoVisible() ? nodo : null;
  }

  filasPorPagina(): number {
    return Math.max(1, Math.floor(this.altoVisible() / this.alturas.alto(0)) - 1);
  }

  /** Acompaña el desplazamiento de otra grilla. */
  desplazarA(x: number): void {
    if (Math.abs(this.marco.scrollLeft - x) > 1) this.marco.scrollLeft = x;
  }

  /** Corre la hoja hacia donde se arrastra el puntero fuera de ella. */
  empujar(x: number, y: number): void {
    const { left, right, top, bottom } = this.marco.getBoundingClientRect();
    const paso = (n: number, desde: number, hasta: number) => Math.min(0, n - desde) + Math.max(0, n - hasta);
    this.marco.scrollBy(paso(x, left, right), paso(y, top + this.encabezado.arriba.offsetHeight, bottom));
  }

  private altoVisible(): number {
    return this.marco.clientHeight - this.encabezado.arriba.offsetHeight - this.encabezado.pie.offsetHeight;
  }

  private tieneColumnaFija(): boolean {
    return !this.marco.classList.contains("gr-sin-fija");
  }

  private alMedir(): void {
    if (this.columnas.length === 0) return;
    this.encabezado.repartir();
    const cabe = this.encabezado.anchoFijo() < this.marco.clientWidth * PARTE_FIJA;
    this.marco.classList.toggle("gr-sin-fija", !cabe);
    this.dibujarNuevas();
  }

  private dibujarNuevas(): void {
    const { scrollTop, clientHeight } = this.marco;
    const desde = Math.max(0, this.alturas.filaEn(scrollTop) - FILAS_DE_MAS);
    const hasta = Math.min(this.filas - 1, this.alturas.filaEn(scrollTop + clientHeight) + FILAS_DE_MAS);
    for (const [i, fila] of this.vivas) if (i < desde || i > hasta) this.soltar(i, fila);
    for (let i = desde; i <= hasta; i++) {
      if (this.vivas.has(i)) continue;
      const fila = this.libres.pop() ?? this.nuevaFila();
      this.vivas.set(i, fila);
      this.escribir(fila, i);
      fila.nodo.hidden = false;
    }
    this.marcarActiva();
  }

  private soltar(i: number, fila: FilaViva): void {
    this.vivas.delete(i);
    this.libres.push(fila);
    fila.nodo.hidden = true;
  }

  private nuevaFila(): FilaViva {
    const nodo = crear("div", "gr-fila");
    nodo.role = "row";
    const numero = document.createTextNode("");
    const celdaNumero = crear("div", "gr-celda gr-numfila");
    celdaNumero.role = "rowheader";
    celdaNumero.append(numero);
    nodo.append(celdaNumero);
    const celdas = this.columnas.map(({ campo, clase }) => {
      const celda = crear("div", `gr-celda ${clase}`);
      celda.role = "gridcell";
      celda.dataset.campo = campo;
      const texto = document.createTextNode("");
      celda.append(texto);
      nodo.append(celda);
      return { nodo: celda, texto, clase: "", estado: undefined };
    });
    this.cuerpo.append(nodo);
    return { nodo, numero, clase: "", celdas };
  }

  private escribir(viva: FilaViva, i: number): void {
    const { id, numero, clase } = this.modelo.fila(i);
    const { nodo } = viva;
    nodo.style.top = `${this.alturas.arriba(i)}px`;
    nodo.style.height = `${this.alturas.alto(i)}px`;
    if (nodo.dataset.id !== id) nodo.dataset.id = id;
    if (nodo.ariaRowIndex !== String(i + 1)) nodo.ariaRowIndex = String(i + 1);
    if (viva.numero.data !== numero) viva.numero.data = numero;
    const elegida = this.limites && i >= this.limites.arriba && i <= this.limites.abajo;
    const claseFila = `gr-fila ${clase}${elegida ? " gr-fila-elegida" : ""}`;
    if (viva.clase !== claseFila) {
      viva.clase = claseFila;
      nodo.className = claseFila;
    }
    viva.celdas.forEach((celda, col) => {
      const { texto, estado, bloqueada } = this.modelo.celda(i, col);
      if (celda.texto.data !== texto) celda.texto.data = texto;
      if (celda.estado !== estado) {
        celda.estado = estado;
        if (estado) celda.nodo.dataset.est = estado;
        else delete celda.nodo.dataset.est;
      }
      const clase = (bloqueada ? " gr-celda-bloq" : "") + this.marca(i, col);
      if (celda.clase !== clase) {
        celda.clase = clase;
        celda.nodo.className = `gr-celda ${this.columnas[col]!.clase}${clase}`;
      }
    });
  }

  private marca(fila: number, col: number): string {
    const { limites: l, rango } = this;
    if (!l || !rango || fila < l.arriba || fila > l.abajo || col < l.izquierda || col > l.derecha) return "";
    if (rango.ancla.fila === fila && rango.ancla.col === col) return " gr-activa";
    return " gr-rango";
  }

  /** Los lectores de pantalla siguen la celda activa sin mover el foco. */
  private marcarActiva(): void {
    const nodo = this.rango && this.nodo(this.rango.ancla);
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
