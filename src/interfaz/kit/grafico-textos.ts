// Textos y colores de los gráficos.

import { formatoNumero, numeroONulo } from "../nucleo/formato";
import { type FuenteTexto, medirTexto } from "../nucleo/medir";

const ELIPSIS = "…";

export const variableCss = (nombre: string): string =>
  getComputedStyle(document.documentElement).getPropertyValue(nombre).trim();

export function colorConAlfa(color: string, opacidad: number): string {
  if (!/^#[0-9a-f]{6}$/i.test(color)) return color;
  const [r, g, b] = [1, 3, 5].map(i => Number.parseInt(color.slice(i, i + 2), 16));
  return `rgba(${r}, ${g}, ${b}, ${opacidad})`;
}

export const numerosONulos = (valores: readonly unknown[]): (number | null)[] => valores.map(numeroONulo);

export const etiquetaCategoria = (valor: unknown): string =>
  typeof valor === "string" && valor !== "#N/A" ? valor : "";

const recortarEtiqueta = (texto: string, largo = 30): string =>
  texto.length > largo ? texto.slice(0, largo - 1) + ELIPSIS : texto;

/** Un rótulo largo en dos líneas, cortado en el último espacio que deja la primera corta. */
export function enDosLineas(texto: string): string | string[] {
  const largo = 10;
  if (texto.length <= largo || !texto.includes(" ")) return texto;
  const corte = texto.lastIndexOf(" ", largo);
  const donde = corte > 0 ? corte : texto.indexOf(" ");
  return [texto.slice(0, donde), texto.slice(donde + 1)];
}

/** Texto de una marca del eje; `paso` es la distancia entre marcas y decide los decimales. */
export function formatoEje(valor: number, paso: number, porcentaje: boolean): string {
  if (porcentaje) return `${formatoNumero(valor, paso < 1 ? 1 : 0)} %`;
  const mayor = Math.max(Math.abs(valor), paso);
  const escala = mayor >= 1_000_000 ? 1_000_000 : mayor >= 1000 ? 1000 : 1;
  if (escala === 1) return formatoNumero(valor, paso < 1 ? 1 : 0);
  const dec = paso % escala === 0 ? 0 : 1;
  return `${formatoNumero(valor / escala, dec)} ${escala === 1000 ? "mil" : "M"}`;
}

/** El texto que cabe en tantos píxeles, con puntos suspensivos si hubo que cortarlo. */
export function ajustarTexto(texto: string, ancho: number, fuente: FuenteTexto = {}): string {
  const medida = medirTexto(texto, fuente);
  if (medida === null) return recortarEtiqueta(texto);
  if (medida <= ancho) return texto;
  let largo = texto.length - 1;
  while (largo > 1 && medirTexto(texto.slice(0, largo) + ELIPSIS, fuente)! > ancho) largo--;
  return texto.slice(0, largo).trimEnd() + ELIPSIS;
}
