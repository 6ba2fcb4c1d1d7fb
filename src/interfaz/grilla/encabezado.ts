// La parte fija de la grilla: títulos con ancho ajustable, filtros por columna y totales.

import { crear } from "./dom";

export interface ColumnaDibujada {
  campo: string;
  titulo: string;
  /** Globo del encabezado. */
  globo: string;
  ancho: number;
  minimo: number;
  crece: boolean;
  /** Clases de sus celdas y de su encabezado. */
  clase: string;
}

export const ANCHO_NUMERO = 34;

export class Encabezado {
  readonly arriba = crear("div", "gr-arriba");
  readonly pie = crear("div", "gr-linea gr-pie");
  private readonly titulos = crear("div", "gr-linea gr-titulos");
  private readonly filtros = crear("div", "gr-linea gr-filtros");
  private columnas: readonly ColumnaDibujada[] = [];
  /** Anchos que el usuario cambió, por campo. */
  private readonly ajustados = new Map<string, number>();

  constructor(
    private readonly marco: HTMLElement,
    private readonly alFiltrar: (columna: number, texto: string) => void,
  ) {
    this.titulos.role = "row";
    this.arriba.append(this.titulos);
  }

  fijarColumnas(columnas: readonly ColumnaDibujada[], conFiltros: boolean, conPie: boolean): void {
    this.titulos.replaceChildren(crear("div", "gr-titulo gr-numfila"), ...columnas.map(c => this.titulo(c)));
    this.filtros.replaceChildren(
      crear("div", "gr-titulo gr-numfila"),
      ...(conFiltros ? columnas.map((c, i) => this.filtro(c, i)) : []),
    );
    if (conFiltros) this.arriba.append(this.filtros);
    else this.filtros.remove();
    const suma = crear("div", "gr-total gr-numfila");
    suma.textContent = "Σ";
    this.pie.replaceChildren(suma, ...columnas.map(({ clase }) => crear("div", `gr-total ${clase}`)));
    this.pie.hidden = !conPie;
  }

  fijarTotales(totales: readonly (string | undefined)[]): void {
    totales.forEach((total, i) => {
      const celda = this.pie.children[i + 1] as HTMLElement;
      celda.textContent = total ?? "";
      celda.title = total ?? "";
    });
  }

  vaciarFiltros(): void {
    for (const entrada of this.filtros.querySelectorAll("input")) entrada.value = "";
  }

  /** Borde izquierdo y ancho de una columna, en la hoja. */
  lugar(columna: number): { x: number; ancho: number } {
    const titulo = this.titulos.children[columna + 1] as HTMLElement;
    return { x: titulo.offsetLeft, ancho: titulo.offsetWidth };
  }

  anchoFijo(): number {
    return ANCHO_NUMERO + (this.titulos.children[1] as HTMLElement | undefined)!.offsetWidth;
  }

  private titulo(columna: ColumnaDibujada): HTMLElement {
    const celda = crear("div", `gr-titulo ${columna.clase}`);
    celda.role = "columnheader";
    celda.dataset.campo = columna.campo;
    celda.title = columna.globo;
    const texto = crear("span", "gr-rotulo");
    texto.textContent = columna.titulo;
    const borde = crear("span", "gr-ajuste");
    borde.addEventListener("pointerdown", evento => this.ajustar(evento, columna, celda, borde));
    celda.append(texto, borde);
    return celda;
  }

  private filtro({ titulo, clase }: ColumnaDibujada, i: number): HTMLElement {
    const celda = crear("div", `gr-titulo ${clase}`);
    const entrada = crear("input", "gr-filtro");
    entrada.type = "text";
    entrada.ariaLabel = `Filtrar ${titulo}`;
    entrada.addEventListener("input", () => this.alFiltrar(i, entrada.value));
    celda.append(entrada);
    return celda;
  }

  private ajustar(evento: PointerEvent, columna: ColumnaDibujada, celda: HTMLElement, borde: HTMLElement) {
    evento.preventDefault();
    evento.stopPropagation();
    const inicio = evento.clientX - celda.offsetWidth;
    borde.setPointerCapture(evento.pointerId);
    borde.onpointermove = ({ clientX }) => {
      this.ajustados.set(columna.campo, Math.max(columna.minimo, clientX - inicio));
      this.repartir();
    };
    borde.onlostpointercapture = () => {
      borde.onpointermove = null;
    };
  }

  /** Reparte el ancho de la hoja entre las columnas. */
  repartir(columnas: readonly ColumnaDibujada[] = this.columnas): void {
    this.columnas = columnas;
    const { ajustados, marco } = this;
    const anchoMinimo = ({ campo, ancho, minimo, crece }: ColumnaDibujada) =>
      ajustados.get(campo) ?? (crece ? minimo : ancho);
    const sumar = (anchos: number[]) => anchos.reduce((a, b) => a + b, ANCHO_NUMERO);
    // Si de todos modos hay que desplazar la hoja, la columna que crece toma su ancho preferido.
    const cabe = sumar(columnas.map(anchoMinimo)) <= marco.clientWidth;
    const anchos = columnas.map(columna =>
      cabe ? anchoMinimo(columna) : (ajustados.get(columna.campo) ?? columna.ancho),
    );
    const pistas = columnas.map(({ campo, crece }, i) =>
      crece && !ajustados.has(campo) ? `minmax(${anchos[i]}px, 1fr)` : `${anchos[i]}px`,
    );
    marco.style.setProperty("--gr-columnas", `${ANCHO_NUMERO}px ${pistas.join(" ")}`);
    marco.style.setProperty("--gr-minimo", `${sumar(anchos)}px`);
  }
}
