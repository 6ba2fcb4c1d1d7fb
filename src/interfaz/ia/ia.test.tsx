/*
 * Renders TextoIa to static markup and matches the resulting string, so text written by the model
 * is checked both as harmless characters and as the few formats turned into elements.
 */
import { renderToStaticMarkup } from "react-dom/server";
import { expect, it } from "vitest";
import { TextoIa } from "./TextoIa";

const dibujar = (texto: string) => renderToStaticMarkup(<TextoIa texto={texto} />);

it("nada de lo que escribe el modelo es HTML ni un enlace", () => {
  const dibujado = dibujar('<img src=x onerror="a()"> [ver](https://sitio.example) <a href="x">y</a>');
  expect(dibujado).not.toMatch(/<(img|a)\b/);
  expect(dibujado).toContain("[ver](https://sitio.example)");
});

it("dibuja las tablas, lo destacado y las cifras por revisar", () => {
  const dibujado = dibujar(
    "## Losas\nDe **mayor** peso:\n| Código | Monto |\n|---|---:|\n| 01.02 | ⟦1,200⟧ |\nFin | no es tabla",
  );
  expect(dibujado).toContain("<strong>Losas</strong>\nDe <strong>mayor</strong> peso:");
  expect(dibujado).toMatch(/<th>Monto<\/th>.*<td>01\.02<\/td><td><mark[^>]*>1,200<\/mark><\/td>/);
  // The last line has a pipe, yet it must come out as paragraph text right after the table.
  expect(dibujado).toMatch(/Fin \| no es tabla<\/p>$/);
});
