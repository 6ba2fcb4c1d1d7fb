import { expect, it } from "vitest";
import { insumosPorSubp, redondeoInsumos } from "../../../servicios/presupuesto/subpresupuestos";
import { operarSubpresupuestos } from "../../../servicios/presupuesto/subpresupuestos-operar";
import { agregarPartida, calcular, escribir, obraDeMil } from "../../../servicios/presupuesto-de-prueba";
import { filasDe, titulosDe } from "../../html-de-prueba";
import { insumos } from "./insumos";
import { presupuesto } from "./presupuesto";
import { subpresupuestosReporte } from "./subpresupuestos";

const textos = (html: string) => html.replace(/<[^>]+>/g, "|").split(/[|\s]*\|[|\s]*/);

const PIEZAS = [new Map(), "<p>resumen</p>", "", ""] as const;

it("con subpresupuestos, cada uno lleva su detalle y nada queda sin imprimir", () => {
  const sesion = obraDeMil();
  const r = calcular(sesion);
  const [a, b] = sesion.db.listar("partidas").filter(({ tipo }) => tipo === "Partida");
  const grupos = [{ cod: "001", desc: "Obra", cd: 600, ids: new Set([a!.id]) }];
  const html = presupuesto(r, ...PIEZAS, grupos, "<p>general</p>");
  expect(titulosDe(html)).toEqual([
    "Hoja resumen general",
    "Hoja resumen",
    "Presupuesto · Subpresupuesto 001 Obra",
    "Presupuesto · Sin subpresupuesto",
  ]);
  const [, suyo, sueltas] = html.split('<h2 class="salto">');
  expect([suyo!.includes(a!.cod!), suyo!.includes(b!.cod!), sueltas!.includes(b!.cod!)]).toEqual([
    true,
    false,
    true,
  ]);
});

it("mientras a una partida le falte un precio, su subpresupuesto no da por costo la suma de las demás", () => {
  const sesion = obraDeMil();
  operarSubpresupuestos(sesion, { op: "dividir" }, calcular(sesion));
  agregarPartida(sesion, { item: "01.02", cod: "C-2", subp: "001" }, 5, 20);
  const recurso = sesion.db.listado("recursos").find(({ cod }) => cod === "R-C-2")!;
  escribir(sesion, "recursos", { id: recurso.id, precio: null });
  const r = calcular(sesion);
  const { grupos, html } = subpresupuestosReporte(sesion, r, "S/");
  const deInsumos = (cod: string) =>
    filasDe(insumos({ insumos: insumosPorSubp(sesion, r, cod) }, redondeoInsumos(sesion, r, cod))).at(-1);
  expect(filasDe(html).map(celdas => celdas.slice(0, 4))).toEqual([
    ["Código", "Subpresupuesto", "Fórmula", "Costo directo (S/)"],
    ["001", "Estructuras (Estructuras)", "F1", "Revisar"],
    ["002", "Arquitectura (Arquitectura)", "F1", "400.00"],
    ["Total", "Revisar", ""],
  ]);
  expect(filasDe(presupuesto(r, ...PIEZAS, grupos))).toEqual(
    expect.arrayContaining([
      ["Costo directo del subpresupuesto 001", "Revisar"],
      ["Costo directo del subpresupuesto 002", "400.00"],
    ]),
  );
  expect([deInsumos("001"), deInsumos("002")]).toEqual([
    ["Total", "Revisar", ""],
    ["Total", "400.00", ""],
  ]);
  expect(() => operarSubpresupuestos(sesion, { op: "tasasDesagregado" }, r)).toThrow(
    "001 todavía no tiene costo directo",
  );
});

it("se compara con el contrato solo cuando lo hay", () => {
  const sesion = obraDeMil({ inicio: "2026-01-01" });
  expect(titulosDe(presupuesto(calcular(sesion), ...PIEZAS))).toEqual(["Hoja resumen", "Presupuesto"]);
  escribir(sesion, "contrato", {
    item: "01.01",
    cod: "C-1",
    desc: "Zapatas",
    und: "und",
    cbase: 6,
    pu: 90,
    origen: "Base",
    estado: "Aprobado",
    fecha: "2026-01-01",
    doc: "C",
  });
  const html = presupuesto(calcular(sesion), ...PIEZAS);
  expect(titulosDe(html).slice(2)).toEqual(["Presupuesto estimado frente al contrato", "Capítulos"]);
  expect(textos(html).join(" ")).toContain("Costo directo 1,000.00 540.00 540.00 -460.00");
});

it("el resumen por subpresupuesto suma también lo que no está registrado", () => {
  const sesion = obraDeMil();
  expect(subpresupuestosReporte(sesion, calcular(sesion), "S/")).toEqual({ grupos: [], html: "" });
  const [a, b] = sesion.db.listar("partidas").filter(({ tipo }) => tipo === "Partida");
  sesion.db.escribir("partidas", { id: a!.id, subp: "001" });
  sesion.db.escribir("partidas", { id: b!.id, subp: "009" });
  escribir(sesion, "subpresupuestos", { cod: "001", desc: "Obra", formula: "F1" });
  const { grupos, html } = subpresupuestosReporte(sesion, calcular(sesion), "S/");
  expect(grupos).toEqual([{ cod: "001", desc: "Obra", cd: 600, ids: new Set([a!.id]) }]);
  expect(filasDe(html).map(celdas => celdas.slice(0, 4))).toEqual([
    ["Código", "Subpresupuesto", "Fórmula", "Costo directo (S/)"],
    ["001", "Obra", "F1", "600.00"],
    ["Total", "1,000.00", "", "100.00"],
  ]);
  expect(html).toContain("Pie general:");
});
