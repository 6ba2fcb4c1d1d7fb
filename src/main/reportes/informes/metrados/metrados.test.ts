/*
 * Checks the printed reports from the outside: it takes each body from the map of PDF types,
 * renders it to HTML and compares titles and cells as text. Most cases read one project, filled
 * once when the module loads, so a change to its data can alter several expectations together.
 * Cases that need other rows, or none, build an empty project of their own.
 */
import { describe, expect, it } from "vitest";
import { escribir, obraVacia } from "../../../servicios/presupuesto-de-prueba";
import { filasDe, titulosDe } from "../../html-de-prueba";
import { modeloDe, obraConPlanillas } from "../../metrados-de-prueba";
import { TIPOS_PDF } from "./metrados";

const obra = obraConPlanillas();
escribir(obra, "proyecto", {
  id: "proyecto",
  met_firmas: JSON.stringify({ General: "Ana Ruiz", Arquitectura: "Luis Paz", Revisado: "Eva Sol" }),
});
const imprimir = (tipo: string, esp: string | null = null, de = obra) =>
  TIPOS_PDF.get(tipo)!.cuerpo(modeloDe(de), esp);
/**
 * One string per table row with its cells joined by «|», so an empty cell shows as two bars
 * together and a shifted column makes the comparison fail.
 */
const lineas = (html: string) => filasDe(html).map(celdas => celdas.join("|"));

it("la planilla trae cada fila con sus medidas, y cada especialidad con su firmante", () => {
  const html = imprimir("planilla");
  expect(titulosDe(html)).toEqual(["Estructuras", "Arquitectura"]);
  // arrayContaining asks only that these rows be present; neither their order nor any additional
  // rows are checked.
  expect(lineas(html)).toEqual(
    expect.arrayContaining([
      "01.01|ENC|m2||||||6.67|",
      "|Igual a (= CUR × 1.333)||||||6.67||",
      "|Zapatas · Bloque A||× 3||||3.43||",
      "|Eje||2 × 1.05|1.26|1.10|0.45|3.91||",
      "|Descuento: Eje|||1.00|0.40|0.40|-0.48||",
      "|Eje (cantidad directa)||||||2.35||",
      "01.06|MAL|m||||||Revisar|",
      "|Metrado directo (registrado en Partidas y APU)||||||12.50||",
    ]),
  );
  // Two signatures per section, in order. Estructuras has no signer of its own and falls back to
  // «General», Arquitectura uses its own, and the reviewer repeats in both.
  expect(html.match(/Ana Ruiz|Luis Paz|Eva Sol/g)).toEqual(["Ana Ruiz", "Eva Sol", "Luis Paz", "Eva Sol"]);
  expect(html).toContain("Elaborado por · Arquitectura");
});

describe("la columna Plano no repite lo que dicen todas las filas de su partida", () => {
  // The identifier has 22 characters and starts with a digit from 0 to 3, the form that is not
  // printed. Changing «#3» to «#2» gives a second element of the same form.
  const MODELO = "Colegio.ifc [37CA60] #347jFE2yX7IhCEIALmupEH";
  // Each case gives the rows' sources and then the expected cells: first the partida's, then one
  // per row.
  it.each([
    ["un dibujo", ["A.dxf [0E505C] #1F", "A.dxf [0E505C] #2A~2"], ["A.dxf", "#1F", "#2A~2"]],
    ["un modelo", [MODELO, MODELO.replace("#3", "#2")], ["Colegio.ifc", "", ""]],
    ["un grupo entero", ["A.dxf [0E505C] #G-12AB3C"], ["A.dxf", ""]],
    ["dos planos", ["A.dxf [0E505C] #1F", MODELO], ["", "A.dxf #1F", "Colegio.ifc"]],
    ["una escrita a mano", [MODELO, "Plano E-01"], ["Colegio.ifc", "ídem", "Plano E-01"]],
  ])("%s", (_, sustentos, impresos) => {
    const otra = obraVacia();
    escribir(otra, "partidas", { tipo: "Partida", item: "01", cod: "MUR", desc: "Muro", und: "m2" });
    escribir(otra, "metrados", ...sustentos.map(sust => ({ par: "MUR", tipo: "Fila", cdir: 1, sust })));
    // Index 9 is the «Plano» column; shorter rows add nothing, and slice(1) below drops the table
    // header.
    const columna = filasDe(imprimir("planilla", null, otra)).flatMap(celdas => celdas[9] ?? []);
    expect(columna.slice(1)).toEqual(impresos);
  });
});

it("el acero se pesa por diámetro en su unidad", () => {
  const acero = lineas(imprimir("acero"));
  expect(acero).toEqual(
    expect.arrayContaining([
      "Peso por diámetro (kg)|7.75|15.12|281.74|304.61|",
      "Peso por diámetro (t)|2.68|2.68|",
    ]),
  );
  const resumen = lineas(imprimir("resumen"));
  // The tonnes row checks the conversion: 2,700 × 0.994 / 1000 = 2.68. The quotation mark of the
  // diameter is expected in its escaped form.
  expect(resumen).toEqual(
    expect.arrayContaining(["Ø 1/2&quot;|2,700.00|0.994|2.68|t", "Total|304.61|kg", "01.06|MAL|m|Revisar"]),
  );
});

it("cada sector suma lo de sus grupos; lo demás va al final", () => {
  const html = imprimir("sector");
  expect(titulosDe(html)).toEqual(["Bloque A", "Sin sector"]);
  // The 3.43 is the subtotal of the group in «Bloque A»; the asterisk marks a weight worked out
  // from bar lengths.
  expect(lineas(html)).toEqual(expect.arrayContaining(["01.02|CON|m3|3.43", "01.04|ACE|kg|304.61*"]));
});

it("lo que no hay se dice", () => {
  expect(imprimir("acero", "Arquitectura")).toContain("No hay partidas con planilla de acero");
  expect(imprimir("sector", null, obraVacia())).toContain("No hay filas de metrado.");
});
