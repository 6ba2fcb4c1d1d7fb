/*
 * Runs the SEACE export through its channel on a demo work and inspects both the printed HTML and
 * the files left on disk. The first test changes the cut-off period during printing to prove that
 * the output stays on one month. The second exports twice, editing the work in between, and
 * expects the same lines in the form sheet.
 */
import { readdirSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { expect, it, vi } from "vitest";
import { canalesDePrueba } from "../../../pruebas/canales-de-prueba";
import { armarDemo } from "../semillas/demo";

it("la carpeta del SEACE es de un solo mes, aunque se cambie de período mientras se imprime", async () => {
  const { app, escritorio, invocar, abrirObra } = await canalesDePrueba({ test: true });
  const obra = await abrirObra("Aulas");
  armarDemo(obra);
  const corte = (per: number) => obra.guardarFilas("proyecto", [{ id: "proyecto", corte: per }]);
  corte(1);
  const { impresora } = escritorio;
  // The real method is bound before the spy takes its place; calling impresora.pdf from inside the
  // mock would call the mock again.
  const imprimir = impresora.pdf.bind(impresora);
  vi.spyOn(impresora, "pdf").mockImplementation((...pedido) => {
    // The period moves to 2 as soon as the first PDF is being printed, so anything read from the
    // work after that point would show the wrong month.
    corte(2);
    return imprimir(...pedido);
  });

  const respuesta = await invocar<{ carpeta: string; archivos: string[] }>("valorizacion:exportarSeace", {
    tipo: "OP",
  });
  if (!respuesta.ok) throw new Error(respuesta.error);
  const { impresos } = impresora;
  expect(impresos.length).toBeGreaterThan(1);
  for (const { html } of impresos) expect(html).toContain("Obra principal · período 1");
  expect(impresos.some(({ html }) => html.includes("No se generó"))).toBe(false);
  // Lo que gastó el contratista no se publica.
  expect(impresos[0]!.html).toContain('<th class="n">SPI</th>');
  expect(impresos[0]!.html).not.toContain("CPI");
  // Splitting on the heading gives two pieces only if it appears exactly once, so the section
  // title is not printed twice.
  expect(impresos[0]!.html.split("<h2>Cálculo de penalidades</h2>")).toHaveLength(2);

  const { carpeta } = respuesta.data;
  const archivos = readdirSync(carpeta);
  expect(archivos).toEqual(expect.arrayContaining(["1 Valorización.pdf", "3 Informe del supervisor.pdf"]));
  const ficha = readFileSync(join(carpeta, "Ficha del formulario SEACE.txt"), "utf8");
  const total = /^Total: (.+)$/m.exec(ficha)?.[1]?.trim();
  expect(total).toMatch(/\d/);
  // The total in the text sheet must also appear in the first PDF, which ties both outputs to the
  // same calculation.
  expect(impresos[0]!.html).toContain(total);
  await app.cerrarTodo();
  escritorio.limpiar();
});

it("la ficha de un mes cerrado dice el nombre de la obra y el avance de entonces", async () => {
  const { app, escritorio, pedir, abrirObra } = await canalesDePrueba({ test: true });
  const obra = await abrirObra("Aulas");
  armarDemo(obra);
  obra.guardarFilas("proyecto", [{ id: "proyecto", corte: 1 }]);
  const avance = async () => {
    const { carpeta } = await pedir<{ carpeta: string }>("valorizacion:exportarSeace", { tipo: "OP" });
    const ficha = readFileSync(join(carpeta, "Ficha del formulario SEACE.txt"), "utf8");
    return ficha.match(/^.?(Ficha del|% de avance|Monto valorizado programado).+$/gm);
  };
  const antes = await avance();
  // Guards the comparison below: if the pattern matched nothing, two empty results would be equal
  // and the test would prove nothing.
  expect(antes).toHaveLength(4);
  obra.guardarFilas("proyecto", [{ id: "proyecto", nombre: "Otro nombre" }]);
  // The new name and this approved deduction of 100 units both change the current work. The second
  // export must still give the earlier name and progress.
  const deductivo = { tipo: "Deductivo", num: "DV-01", doc: "DV-01", estado: "Aprobado" } as const;
  obra.guardarFilas("modificaciones", [{ ...deductivo, par: "03.04.06", cant: 100, fecha: "2026-07-17" }]);
  expect(await avance()).toEqual(antes);
  await app.cerrarTodo();
  escritorio.limpiar();
});
