// El primer día de una ingeniera de costos: de la obra vacía al presupuesto impreso, y otra vez al abrirla.
import { readFileSync } from "node:fs";
import ExcelJS from "exceljs";
import { expect, it } from "vitest";
import { textoDePdf } from "../src/main/servicios/texto-pdf";
import { type EnMarcha, hasta, type Usuario, usuarioDe } from "./apoyo-programa";
import { programaDePrueba } from "./programa-de-prueba";

/**
 * Follows one work from the empty form to the approved contract, the exported files and a second
 * opening, typing, pasting and clicking in the real program. The input tables are written in
 * columns and turned into clipboard text, while the expected amounts are worked out here on their
 * own from unit prices calculated by hand. The order of the screens matters: resources come before
 * the analyses that name them, and prices are settled before the totals are checked. The same
 * check of the screens runs before saving and after reopening.
 */
const { abrir } = programaDePrueba();
let programa: EnMarcha;

// Filas como salen de una hoja de cálculo.
const hoja = (texto: string) => texto.trim().replaceAll(/ *\| */g, "\t");

/**
 * Spaces around each bar go away and the bar becomes a tab, so an empty column still holds its
 * place. EQ-MEZ has no price yet: it comes later from its hourly cost sheet.
 */
const RECURSOS = hoja(`
MO-PEO | Peón                    | Mano de obra | hh  | 20   | 47
MO-OPE | Operario                | Mano de obra | hh  | 28   | 47
MT-CEM | Cemento Portland tipo I | Material     | bls | 24.5 | 21
MT-HOR | Hormigón                | Material     | m3  | 62.5 | 05
MT-ACE | Acero corrugado         | Material     | kg  | 4.3  | 03
MT-LAD | Ladrillo King Kong      | Material     | und | 1.35 | 17
MT-PIN | Pintura látex           | Material     | gal | 45   | 54
EQ-MEZ | Mezcladora de concreto  | Equipo       | hm  |      | 48
EQ-HER | Herramientas manuales   | Equipo       | %MO |      | 37`);

/**
 * Keys such as "01" are not integer keys for JavaScript, so Object.entries returns them in the
 * order written.
 */
const TITULOS = { "01": "OBRAS PRELIMINARES", "02": "ESTRUCTURAS", "03": "ARQUITECTURA" };

const DE_BIBLIOTECA = [
  ["PRE-01", "01.01", "450"],
  ["TIE-01", "01.02", "38.5"],
] as const;

const PARTIDAS = hoja(`
02.01 | Partida | E01 | Concreto en zapatas  | m3 | 25  | 8 | 42.35
02.02 | Partida | E02 | Acero en zapatas     | kg | 250 | 8 | 1,860.40
02.03 | Partida | E03 | Concreto en columnas | m3 | 10  | 8 | 18.72
02.04 | Partida | E04 | Acero en columnas    | kg | 250 | 8 | 2,415.75
03.01 | Partida | A01 | Muro de ladrillo     | m2 | 8   | 8 | 315.6
03.02 | Partida | A02 | Tarrajeo de muros    | m2 | 16  | 8 | 631.2
03.03 | Partida | A03 | Piso de cemento      | m2 | 100 | 8 | 212.45
03.04 | Partida | A04 | Pintura de muros     | m2 | 40  | 8 | 631.2`);

// Recurso, método, cantidad, cuadrilla, % de la mano de obra y desperdicio.
const CONCRETO = hoja(`
MO-OPE | Cuadrilla |     | 2
MO-PEO | Cuadrilla |     | 8
MT-CEM | Cantidad  | 9.5
MT-HOR | Cantidad  | 1.1
EQ-MEZ | Cuadrilla |     | 1
EQ-HER | % MO      |     |   | 3`);
/**
 * The 7 is waste: 1.07 kg at 4.30 gives 4.60, which with 0.90 and 0.64 of labour makes the 6.14
 * expected below.
 */
const ACERO = hoja(`
MO-OPE | Cuadrilla |   | 1
MO-PEO | Cuadrilla |   | 1
MT-ACE | Cantidad  | 1 |   |  | 7`);
/**
 * A04 is missing because the test types it by hand. For A02, 16 m2 in 8 hours means 0.5 hours of
 * MO-OPE and 0.25 of MO-PEO: 14.00 + 5.00, plus 3.15 of cement, gives 22.15.
 */
const ANALISIS = {
  E01: CONCRETO,
  E02: ACERO,
  E03: CONCRETO,
  E04: ACERO,
  A01: hoja(`
MO-OPE | Cuadrilla |      | 1
MO-PEO | Cuadrilla |      | 0.5
MT-LAD | Cantidad  | 40   |     |  | 5
MT-CEM | Cantidad  | 0.25`),
  A02: hoja(`
MO-OPE | Cuadrilla |       | 1
MO-PEO | Cuadrilla |       | 0.5
MT-CEM | Cantidad  | 0.117`),
  A03: hoja(`
MO-OPE | Cuadrilla |      | 2
MO-PEO | Cuadrilla |      | 4
MT-CEM | Cantidad  | 0.3
MT-HOR | Cantidad  | 0.05`),
};

const GASTOS = hoja(`
Fijo     | Gastos legales   | Contrato y poderes | glb | 1 | | No |     | 1500
Variable | Personal técnico | Residente          | mes | 1 | | Sí | 100 | 6500`);

// Hecho a mano: metrado por precio unitario, con el cemento a 26.90 y la mezcladora a 65.96.
const PARCIALES = [
  [450, 4.12],
  [38.5, 47.08],
  [42.35, 416.6],
  [1860.4, 6.14],
  [18.72, 555.05],
  [2415.75, 6.14],
  [315.6, 101.43],
  [631.2, 22.15],
  [212.45, 22.08],
  [631.2, 7.4],
] as const;
/**
 * Sets a minimum of two decimals but no maximum, so amounts must arrive already rounded to cents.
 */
const soles = (monto: number) => monto.toLocaleString("en", { minimumFractionDigits: 2 });
const centimos = (monto: number) => Math.round(monto * 100) / 100;
/**
 * Each product is rounded before it is added: 1860.4 × 6.14 is 11422.856 and enters the sum as
 * 11422.86. Rounding just the sum could differ by some cents.
 */
const directo = centimos(PARCIALES.reduce((suma, [met, pu]) => suma + centimos(met * pu), 0));
// Residente por cuatro meses, 5 % de utilidad y 18 % de IGV.
const subtotal = centimos(directo + 1500 + 4 * 6500 + centimos(directo * 0.05));
const total = centimos(subtotal * 1.18);
const [DIRECTO, TOTAL] = [soles(directo), soles(total)];

/**
 * Moves through the screens and leaves the user on the Panel, so the caller must go back to
 * Presupuesto before exporting.
 */
async function comprobarPantallas(u: Usuario): Promise<void> {
  await u.ir("Partidas y APU");
  await u.ve(`Costo directo estimado S/ ${DIRECTO}`);
  await u.ir("Presupuesto");
  await u.ve(`Costo directo\n${DIRECTO}`);
  await u.ve(`S/ ${TOTAL}`);
  await u.ir("Panel");
  await u.ve(`S/ ${TOTAL}`);
}

/** El archivo que exporta un botón de la pantalla. */
async function exportar(u: Usuario, boton: "PDF" | "Excel"): Promise<Buffer> {
  await u.clic(boton);
  // The path is known from the notice on the page, so this waits for the notice and takes the rest
  // of its line.
  const ruta = await hasta(`No se exportó el ${boton}.`, async () => {
    const pagina = await u.leer<string>("document.body.innerText");
    return new RegExp(`${boton} guardado: (.+)`).exec(pagina)?.[1];
  });
  return readFileSync(ruta);
}

it("presupuesta una obra nueva y da las mismas cifras en todas partes, también al volver a abrirla", async () => {
  programa = await abrir();
  // El cuadro de archivos es del sistema: se acepta lo que propone.
  programa.escritorio.dialogos.guardarArchivo = async (_, { propuesta }) => propuesta;
  const u = await usuarioDe(programa, "Nueva obra");

  await u.clic("Nueva obra");
  await u.clic("css:.dialogo input");
  await u.escribir("Escuela San Martín");
  await u.teclas("Tab");
  await u.escribir("Ley 30225");
  await u.teclas("Tab");
  await u.escribir("ESC-01");
  await u.teclas("Tab");
  await u.escribir("Lima");
  await u.teclas("Tab", "Tab");
  await u.escribir("31/01/2026");
  await u.teclas("Tab");
  await u.escribir("02/03/2026");
  await u.teclas("Tab");
  await u.escribir("120");
  await u.teclas("Enter");
  await u.ve("Panel de obra");

  await u.ir("Recursos");
  await u.celda("recursos", "+", "cod");
  await u.pegar(RECURSOS);
  await u.ve("9 registros");

  await u.ir("Partidas y APU");
  await u.celda("partidas", "+", "item");
  // After the type, two Tabs skip the code and reach the description. Enter ends the row and
  // leaves the next one ready at its item.
  for (const [item, titulo] of Object.entries(TITULOS)) {
    await u.escribir(item);
    await u.teclas("Tab");
    await u.escribir("Título");
    await u.teclas("Tab", "Tab");
    await u.escribir(titulo);
    await u.teclas("Enter");
  }
  await u.ve("ARQUITECTURA");
  // Double-clicking the code opens a dialog whose first field is the item, where the work's own
  // number is typed. The metrado is then written in the sheet.
  for (const [codigo, item, metrado] of DE_BIBLIOTECA) {
    await u.clic("Insertar de biblioteca");
    await u.escribir(codigo);
    await u.clic(codigo, { veces: 2 });
    await u.ve("Código en la obra");
    await u.clic("css:.dialogo input");
    await u.escribir(item);
    await u.teclas("Enter");
    await u.celda("partidas", item, "metd");
    await u.escribir(metrado);
    await u.teclas("Enter");
  }
  await u.celda("partidas", "+", "item");
  await u.pegar(PARTIDAS);
  for (const [codigo, lineas] of Object.entries(ANALISIS)) {
    await u.celda("partidas", codigo, "cod");
    // The lines go to whichever partida is open, so the heading must name this one before they are
    // pasted.
    await u.ve(`APU ${codigo}`);
    await u.celda("apu", "+", "rec");
    await u.pegar(lineas);
    await u.celda("apu", lineas.split("\t")[0]!, "rec");
  }
  // El último se escribe: tras el recurso y su método, Tab para en la medida que le toca.
  await u.celda("partidas", "A04", "cod");
  await u.ve("APU A04");
  await u.celda("apu", "+", "rec");
  for (const [recurso, cantidad] of [
    ["MO-OPE", "1"],
    ["MT-PIN", "0.04"],
  ] as const) {
    await u.escribir(recurso);
    await u.teclas("Tab", "Tab");
    await u.escribir(cantidad);
    await u.teclas("Enter");
  }

  await u.ir("Costo horario de equipos (HM)");
  await u.clic("+ Nueva máquina");
  await u.clic("css:.modal input", { n: 1 });
  await u.escribir("Mezcladora de 11 p3");
  await u.teclas("Tab", "Tab");
  await u.escribir("20000");
  await u.clic("css:.modal select", { n: -1 });
  await u.escribir("EQ-MEZ");
  await u.teclas("Enter");
  await u.clic("Guardar ficha HM");
  // Carries the calculated rate into the price of EQ-MEZ, on which both concrete analyses depend.
  await u.clic("Actualizar tarifas HM en Recursos (1)");
  await u.ve("Sincronizado");

  await u.ir("Cotizaciones");
  await u.celda("cotizaciones", "+", "rec");
  await u.pegar(hoja("MT-CEM | Distribuidora Norte | 15/01/2026 | 26.9 | COT-014"));
  await u.ve("COT-014");
  await u.ir("Recursos");
  // The rule has to be set before the quotations are applied. With this single quotation, the
  // cement goes from 24.5 to 26.9.
  await u.celda("recursos", "MT-CEM", "regla");
  await u.escribir("Menor");
  await u.teclas("Enter");
  await u.ir("Cotizaciones");
  await u.clic("Aplicar a Recursos");
  await u.clic("Continuar");

  await u.ir("Gastos generales");
  await u.celda("gg-desagregado", "+", "tipo");
  await u.pegar(GASTOS);
  await u.ve("2 registros");
  await u.clic("Desagregado");
  await u.clic("Usar el desagregado");

  await u.ir("Subpresupuestos");
  await u.clic("Un solo subpresupuesto (001)");
  await u.celda("subpresupuestos", "+", "cod");
  await u.pegar(hoja("002 | Arquitectura"));
  await u.ve("2 registros");
  await u.ir("Partidas y APU");
  await u.celda("partidas", "ARQUITECTURA", "item");
  // Four extensions from the title take in its four partidas, which makes the five rows of the
  // message.
  await u.teclas(...Array(4).fill("Shift+ArrowDown"));
  await u.clic("Más acciones");
  await u.clic("Asignar a subpresupuesto las filas seleccionadas");
  await u.escribir("002");
  await u.clic("Asignar");
  await u.ve("5 filas asignadas");

  await u.ir("Proyecto");
  // The 5 in ut is the profit percentage used in the expected subtotal.
  for (const [campo, valor] of Object.entries({ ut: "5", reaj: "S", ret: "0" })) {
    await u.clic(`css:#pr-${campo}`);
    await u.escribir(valor);
    await u.teclas("Enter");
  }
  await u.ir("Polinómica");
  await u.celda("polinomica", "03", "mono");
  // Nine values, one per line, fill the mono column downwards from row 03. The coefficients must
  // add up to 1.000 before the contract is approved.
  await u.pegar("2\n3\n4\n3\n1\n5\n1\n1\n4");
  await u.ve("Suma\t1.000");
  expect(await u.leer(`vantrel.invoke("ops:aprobarContrato", { doc: "Contrato 014-2026" })`)).toMatchObject({
    ok: true,
  });

  await comprobarPantallas(u);
  await u.ir("Presupuesto");
  const pdf = await textoDePdf(await exportar(u, "PDF"));
  expect(pdf).toContain(DIRECTO);
  expect(pdf).toContain(TOTAL);
  const libro = new ExcelJS.Workbook();
  await libro.xlsx.load((await exportar(u, "Excel")) as never);
  const celdas = libro.worksheets.flatMap(h => h.getSheetValues().flat());
  for (const result of [directo, total]) {
    // The cell must hold a formula along with its stored result, so an amount written as a plain
    // number would not pass.
    expect(celdas).toContainEqual(expect.objectContaining({ formula: expect.any(String), result }));
  }

  await u.teclas("Control+s");
  await u.ve("Guardada");
  // The path is read before leaving, while the window still has its session.
  const ruta = u.ventana.sesion!.ruta!;
  programa.escritorio.salir();
  expect(await programa.final).toBe(0);
  programa = await abrir(ruta);
  // The earlier user belonged to the closed program, so a new one is taken from the reopened
  // window.
  await comprobarPantallas(await usuarioDe(programa, "Panel de obra"));
});
