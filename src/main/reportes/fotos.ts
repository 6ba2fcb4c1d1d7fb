// Hojas de fotos con su leyenda.
import type { FotosPorPagina } from "@marevia/shared/programa/galeria";
import type { FotoPanel } from "../servicios/galeria/reportes";
import { uriCabecera } from "./fotos-pdf";
import { conMarcas } from "./marcas";
import { esc } from "./pagina";

/** Por foto, la dirección de una imagen que reemplaza a la suya. */
export type Imagenes = Readonly<Record<string, string>>;

function figura(foto: FotoPanel, imagenes: Imagenes): string {
  const { id, n, leyenda, pie, bytes } = foto;
  const src = imagenes[id] ?? (bytes && uriCabecera(foto));
  const imagen = src
    ? `<img src="${esc(src)}" alt="${esc(leyenda)}">`
    : "<div>Imagen no disponible (el adjunto fue quitado)</div>";
  return `<figure data-foto="${esc(id)}">${imagen}<figcaption><b>Foto ${n}.</b> ${conMarcas(leyenda)}<small>${conMarcas(pie)}</small></figcaption></figure>`;
}

/** Para imprimir, sin `imagenes`, cada una lleva solo su cabecera: `imprimirHtml` recibe también las fotos. */
export function hojasFotos(
  fotos: readonly FotoPanel[],
  porPagina: FotosPorPagina = 4,
  imagenes: Imagenes = {},
): string {
  const hojas = Array.from({ length: Math.ceil(fotos.length / porPagina) }, (_, i) =>
    fotos.slice(i * porPagina, (i + 1) * porPagina),
  );
  return hojas
    .map(
      hoja =>
        `<div class="hoja-fotos" data-fotos="${porPagina}">${hoja.map(foto => figura(foto, imagenes)).join("")}</div>`,
    )
    .join("");
}
