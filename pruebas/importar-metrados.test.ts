// El mismo libro de metrados, dos veces, sobre partidas que se llaman igual.
import { writeFileSync } from "node:fs";
import { join } from "node:path";
import ExcelJS from "exceljs";
import { expect, it } from "vitest";
import { hasta, usuarioDe } from "./apoyo-programa";
import { programaDePrueba } from "./programa-de-prueba";
import { obraEnDisco } from "./sesion-de-prueba";

/**
 * Imports a workbook through the import screens and reads the resulting quantities from the
 * calculation engine of the window. Three partidas share one description and differ by the title
 * above them, so the title has to decide where each quantity goes. The second import finds those
 * quantities already there and must wait for a choice.
 */
const { carpeta, abrir } = programaDePrueba();
const TITULOS = ["Zapatas", "Columnas", "Vigas"];

/**
 * The item numbers start with 05 while the work uses 01 to 03, so they cannot serve to match. The
 * block counts twice: lengths of 5, 10 and 20 give 10, 20 and 40.
 */
async function escribirLibro(): Promise<string> {
  const libro = new ExcelJS.Workbook();
  libro.addWorksheet("Metrados").addRows([
    ["ITEM", "DESCRIPCIÓN", "UND", "N° VECES", "LARGO", "ANCHO", "ALTO", "PARCIAL"],
    ...TITULOS.flatMap((titulo, i) => [
      [`05.0${i + 1}`, titulo],
      [`05.0${i + 1}.01`, "Encofrado y desencofrado", "m2"],
      [null, "Bloque típico", null, 2],
      [null, "Eje", null, 1, 5 * 2 ** i, null, 1, 10 * 2 ** i],
    ]),
  ]);
  const ruta = join(carpeta, "Metrados.xlsx");
  writeFileSync(ruta, new Uint8Array(await libro.xlsx.writeBuffer()));
  return ruta;
}

it("cada cantidad va a la de su título, y la segunda vez no se suma sin preguntar", async () => {
  const ruta = await obraEnDisco(join(carpeta, "Colegio.vantrel"), {
    partidas: TITULOS.flatMap((desc, i) => [
      { item: `0${i + 1}`, tipo: "Título", desc },
      { item: `0${i + 1}.01`, tipo: "Partida", cod: desc, desc: "Encofrado y desencofrado", und: "m2" },
    ]),
  });
  const programa = await abrir(ruta);
  const libro = await escribirLibro();
  // Replaces the system file dialog, which the test could not operate.
  programa.escritorio.dialogos.abrirArchivo = async () => libro;
  const u = await usuarioDe(programa, "Panel de obra");
  const revisar = async () => {
    await u.clic("Importar");
    await u.clic("css:.imp-origenes button");
    await u.clic("Revisar");
    await u.ve("3. Revisión");
  };
  const importar = "css:.imp-pie .primario";
  // Rows whose met is not a number are left out.
  const metrados = () => {
    const { partidas } = u.ventana.motor!.resultado();
    return partidas.flatMap(({ met }) => (typeof met === "number" ? met : []));
  };

  await u.ir("Metrados");
  await revisar();
  await u.clic(importar);
  await hasta("No se importó.", () => metrados().length === 3);
  expect(metrados()).toEqual([10, 20, 40]);

  await revisar();
  // For Columnas, adding would turn 20 into 40 and replacing leaves 20. Importing stays disabled
  // until one is chosen.
  await u.ve("Tiene 20.00. Agregar: 40.00. Reemplazar: 20.00.");
  expect(await u.leer(`document.querySelector(".imp-pie .primario").disabled`)).toBe(true);
  await u.clic("Reemplazar sus filas");
  await u.clic(importar);
  await u.ve("se reemplazaron 6 filas");
  expect(metrados()).toEqual([10, 20, 40]);
});
