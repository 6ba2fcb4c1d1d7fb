/*
 * Exports reports through the `obra:exportarPdf` channel and looks at three results: the answer,
 * the file written and the HTML that reached the fake printer. `prueba` is rebuilt for each test
 * with one open work, one budget item and a project row, and is closed afterwards. `exportar`
 * sends the request and `impreso` then reads the latest print, so it has to come after the export
 * it is about.
 */
import { existsSync, readdirSync, readFileSync } from "node:fs";
import { basename, dirname, join } from "node:path";
import { ErrorUsuario } from "@marevia/shared/base/errores";
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { type CanalesDePrueba, canalesDePrueba } from "../../../pruebas/canales-de-prueba";
import { agregarPartida } from "../servicios/presupuesto-de-prueba";
import { CONSTRUCTORES } from "./constructores";
import { MARCA_FIRMAS } from "./firmas";

let prueba: CanalesDePrueba;
beforeEach(async () => {
  // Most tests need no save dialog; those about choosing a place switch `test` to false after this
  // setup and queue the dialog's answer first.
  prueba = await canalesDePrueba({ test: true });
  const obra = await prueba.abrirObra("Puente");
  agregarPartida(obra, { item: "01", cod: "P1" }, 2, 50);
  obra.guardarFilas("proyecto", [{ id: "proyecto", fecha_ppto: "2025-03-07", contratista: "Andina" }]);
});
afterEach(async () => {
  await prueba.app.cerrarTodo();
  prueba.escritorio.limpiar();
});

const exportar = (reporte: string, opciones = {}) =>
  prueba.invocar<{ ruta: string; bytes: number }>("obra:exportarPdf", { reporte, opciones });
const impreso = () => prueba.escritorio.impresora.impresos.at(-1) as { html: string; opciones: object };

it("escribe el informe con su título, su identificación y su pie", async () => {
  const respuesta = await exportar("equipos_hm");
  if (!respuesta.ok) throw new Error(respuesta.error);
  const { ruta, bytes } = respuesta.data;
  expect(basename(ruta)).toBe("Puente - Costo horario de equipos (HM).pdf");
  expect(readFileSync(ruta)).toHaveLength(bytes);
  const { html, opciones } = impreso();
  expect(opciones).toEqual({ horizontal: true, etiquetado: true });
  // The ISO date saved in the setup, 2025-03-07, comes out day first in the footer, which is
  // placed as CSS content and not as body text.
  expect(html).toContain('content: "Costo al 07/03/2025');
  expect(html).toContain('Presupuesto</span> : <span class="id-v">Puente');
  expect(html).toContain("Andina");
});

it("el archivo de un informe mensual dice de qué mes es", async () => {
  const nombres = [];
  for (const corte of [1, 2]) {
    // The cut-off month is changed in the open session between exports; without it in the title
    // both months would ask for the same file name.
    prueba.ventana.sesion!.guardarFilas("proyecto", [{ id: "proyecto", corte }]);
    const respuesta = await exportar("reajuste");
    if (!respuesta.ok) throw new Error(respuesta.error);
    nombres.push(basename(respuesta.data.ruta));
  }
  expect(nombres).toEqual(
    [1, 2].map(per => `Puente - Reajuste por fórmula polinómica - valorización ${per}.pdf`),
  );
});

it("pregunta dónde antes de imprimir: sin lugar, no imprime", async () => {
  const { dialogos, impresora } = prueba.escritorio;
  Object.assign(prueba.app.ent, { test: false });
  dialogos.responder(null);
  expect(await exportar("equipos_hm")).toMatchObject({ ok: true, data: null });
  expect(dialogos.vistos.map(({ clase }) => clase)).toEqual(["guardar"]);
  expect(impresora.impresos).toEqual([]);
});

it("un documento formal lleva firmas una sola vez; los demás, ninguna", async () => {
  const firmas = async (reporte: string) => {
    await exportar(reporte);
    // Splitting on the marker yields one piece more than there are signatures, so three signatures
    // give four pieces and a count of 3.
    return impreso().html.split(MARCA_FIRMAS).length - 1;
  };
  // El presupuesto trae sus tres firmas; los análisis reciben las dos de la obra.
  expect([await firmas("presupuesto"), await firmas("fichas"), await firmas("cotizaciones")]).toEqual([
    3, 2, 0,
  ]);
});

it("lo que no se puede imprimir se dice, y no se escribe nada", async () => {
  expect(await exportar("val_bloque")).toMatchObject({ error: "Reporte desconocido: val_bloque" });
  // `toString` is inherited by ordinary objects: a check that merely looked the key up in a table
  // would accept it and go on to call it.
  expect(await exportar("toString")).toMatchObject({ error: "Reporte desconocido: toString" });
  // El paquete arma sus libros y termina en el informe de garantías: sin él no queda uno a medias.
  const garantias = vi.spyOn(CONSTRUCTORES, "garantias").mockImplementation(() => {
    throw new ErrorUsuario("Falta un dato.");
  });
  expect(await exportar("garantias")).toMatchObject({ error: "Falta un dato." });
  expect((await prueba.invocar("obra:exportarPaquete")).ok).toBe(false);
  const reportes = join(dirname(prueba.app.ent.carpetaObras), "Reportes");
  // The folder may not have been created at all, which counts here the same as an empty one.
  expect(existsSync(reportes) ? readdirSync(reportes) : []).toEqual([]);
  // The spy replaces a function in the shared `CONSTRUCTORES` object, so leaving it in place would
  // make later exports of this report fail.
  garantias.mockRestore();
});

it("cancelar el cuadro de guardar no escribe nada", async () => {
  prueba.escritorio.dialogos.responder(null);
  Object.defineProperty(prueba.app.ent, "test", { value: false });
  expect(await exportar("insumos")).toEqual({ ok: true, data: null });
});
