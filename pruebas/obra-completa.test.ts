// Una obra pequeña, del presupuesto a la liquidación, con las cifras hechas a mano según el D.S. 011-79-VC.
import { expect, it } from "vitest";
import { type EnMarcha, type Usuario, usuarioDe } from "./apoyo-programa";
import { programaDePrueba } from "./programa-de-prueba";

const { abrir } = programaDePrueba();
/**
 * Shared with anotar and aceptar, which act through u. Both variables are assigned at the start of
 * the test, so neither helper can run before that.
 */
let programa: EnMarcha;
let u: Usuario;

/** Pega filas en la fila nueva de una hoja y espera a que estén. */
async function anotar(grilla: string, campo: string, filas: string, visto: string): Promise<void> {
  // Bars and the spaces around them become tabs, while line breaks stay and separate rows. Two
  // bars in a row leave an empty cell: "Cuadrilla | | 1" skips one column before the 1. The last
  // call looks for the text in visto, which has to be part of what was pasted.
  await u.celda(grilla, "+", campo);
  await u.pegar(filas.trim().replaceAll(/ *\| */g, "\t"));
  await u.celda(grilla, visto, campo);
}

/**
 * For buttons that open a confirmation dialog: the first click opens it and the second accepts it.
 */
async function aceptar(boton: string): Promise<void> {
  await u.clic(boton);
  await u.clic("css:#dlg-aceptar");
}

/**
 * The last two columns are the price and the index code. The prices enter the hand-made unit
 * prices, so changing one means working out MES again.
 */
const RECURSOS = `
MO-PEO | Peón            | Mano de obra | hh  | 20 | 47
MT-CEM | Cemento         | Material     | bls | 25 | 21
MT-ACE | Acero corrugado | Material     | kg  | 5  | 03`;
/**
 * C01 costs 8 ÷ 10 × 20 + 10 × 25 = 266.00, and A01 costs 8 ÷ 200 × 20 + 5 = 5.80. With quantities
 * of 100 and 500 the direct cost is 26,600 + 2,900 = 29,500.
 */
const PARTIDAS = `
01 | Partida | C01 | Concreto | m3 | 10  | 8 | 100
02 | Partida | A01 | Acero    | kg | 200 | 8 | 500`;
const ANALISIS = {
  C01: "MO-PEO | Cuadrilla | | 1\nMT-CEM | Cantidad | 10",
  A01: "MO-PEO | Cuadrilla | | 1\nMT-ACE | Cantidad | 1",
};

// PU 266.00 y 5.80: 29,500.00 de costo directo, con 10 % de gastos generales y 5 % de utilidad.
const MES = {
  "Costo directo del período": "29,500.00",
  "Valorización (sin IGV)": "33,925.00",
  // 0.059 × 1.02 + 0.737 × 1.04 + 0.074 × 1.05 + 0.130 × 1.01, cada monomio al milésimo.
  "K (fórmula polinómica)": "1.035",
  Reajuste: "1,187.38",
  // 3,000.00 × (1.035 − 1.016) ÷ 1.016
  "Deducción de reajuste por adelanto directo": "56.10",
  "Amortización del adelanto directo": "3,000.00",
  Subtotal: "32,056.28",
  Total: "37,826.41",
};

it("lleva una obra de su presupuesto a su liquidación", async () => {
  programa = await abrir();
  u = await usuarioDe(programa, "Nueva obra");
  await u.clic("Nueva obra");
  await u.clic("css:.dialogo input");
  // The values are typed in the order in which Tab moves through the dialog, so their position
  // matters: adding or dropping one shifts those that follow.
  for (const valor of [
    "Losa deportiva",
    "Ley 32069",
    "LD-01",
    "Lima",
    "",
    "31/01/2026",
    "02/03/2026",
    "30",
  ]) {
    await u.escribir(valor);
    await u.teclas("Tab");
  }
  await u.clic("css:#dlg-aceptar");
  await u.ve("Panel de obra");

  await u.ir("Recursos");
  await anotar("recursos", "cod", RECURSOS, "MT-ACE");
  await u.ir("Partidas y APU");
  await anotar("partidas", "item", PARTIDAS, "A01");
  // The analysis sheet depends on the selected partida, so the test waits for its heading before
  // pasting. Otherwise the lines could land in another analysis.
  for (const [codigo, lineas] of Object.entries(ANALISIS)) {
    await u.celda("partidas", codigo, "cod");
    await u.ve(`APU ${codigo}`);
    await anotar("apu", "rec", lineas, "MO-PEO");
  }
  await u.ir("Proyecto");
  // The keys complete the ids of the form fields. The 10 and 5 per cent are those behind 33,925.00
  // in MES, and a retention of 0 leaves the balance checked at the end equal to the total.
  for (const [campo, valor] of Object.entries({ gg: "10", ut: "5", reaj: "S", ret: "0" })) {
    await u.clic(`css:#pr-${campo}`);
    await u.escribir(valor);
    await u.teclas("Enter");
  }

  await u.ir("Polinómica");
  await u.celda("polinomica", "03", "mono");
  // Gives monomial numbers to four rows, starting with steel, index 03, as number 3. The sheets
  // filled in later under Reajuste follow monomial order, with labour first.
  await u.pegar("3\n2\n4\n1");
  await u.ve("Suma\t1.000");
  await u.clic("Copiar a Reajuste");
  await u.ve("Fórmula copiada.");
  await u.ir("Contrato");
  await u.clic("Aprobar presupuesto como contrato", { n: 0 });
  await u.ve("Documento que aprueba la base contractual");
  await u.escribir("014-2026");
  await u.clic("css:#dlg-aceptar");
  await u.ve("2 partidas copiadas a Contrato");

  await u.ir("Reajuste");
  await u.celda("reajuste-monomio", "Mano de obra (incluye leyes sociales)", "io");
  // Base index and advance index for each monomial. The second column gives the 1.016 used in the
  // advance deduction: 0.060 + 0.752 + 0.074 + 0.130.
  await u.pegar("100\t101\n100\t102\n100\t100\n100\t100");
  await u.celda("reajuste-indice", "Mano de obra (incluye leyes sociales)", "p1");
  // Indices of the first period in the same monomial order. Over a base of 100 they give the
  // ratios 1.02, 1.04, 1.05 and 1.01 in the sum for K.
  await u.pegar("102\n104\n105\n101");
  await u.celda("reajuste-tipo", "Tipo de índice del período", "p1");
  await u.pegar("Definitivo");
  await u.ir("Garantías y oferta");
  await anotar("adelantos", "tipo", "Directo | 1 | 09/03/2026 | 3000", "09/03/2026");
  await aceptar("Aplicar a Proyecto");
  await u.ir("Programación valorizada");
  await anotar("programa", "par", "C01 | 1 | 1\nA01 | 1 | 1", "A01");

  await u.ir("Avances");
  await u.celda("avances-periodo", "Concreto", "act");
  // These are the full budgeted quantities, so a single period executes the whole contract and the
  // advance of 3,000 is amortised in one go.
  await u.pegar("100\n500");
  await u.ve("Borrador");
  await aceptar("Aprobar todo el período");
  await u.ve("Avances del período aprobados.");
  await u.ir("Valorización");
  // Waiting for the total ensures the figures are on screen before they are read. It comes from
  // 33,925.00 + 1,187.38 − 56.10 − 3,000.00 = 32,056.28, plus 18 per cent.
  await u.ve(`Total\n${MES.Total}`);
  const leido = (await u.leer<string>("document.querySelector('.pantalla').innerText")).split("\n");
  // A label's value is the line of text right after it. If a label is absent, indexOf gives −1 and
  // the first line of the screen is taken, so the comparison fails and shows which label differs.
  expect(Object.fromEntries(Object.keys(MES).map(c => [c, leido[leido.indexOf(c) + 1]]))).toEqual(MES);

  await u.ir("Recepción");
  await anotar("entregables", "tipo", "Plano post construcción | PC-01 | | 31/03/2026", "PC-01");
  await u.ir("Cierre");
  // La barra del período lo dice antes de que llegue la pantalla con su botón.
  await u.ve("Fila resumen del cierre");
  await aceptar("Cerrar período");
  await u.clic("Recibir la obra");
  await u.celda("recepcion", "+", "f_recepcion");
  await u.escribir("15/04/2026");
  await u.teclas("Enter");
  await u.ve("Recibida el 15/04/2026");
  await aceptar("Usar el valorizado acumulado donde falte");

  await u.ir("Liquidación");
  // The test enters no payment, so the balance is the whole total of the only valuation.
  await u.ve(`saldo a favor del contratista: ${MES.Total}`);
  // El título diría la diferencia.
  await u.ve("Conciliación con el saldo neto por cobrar del cálculo (S/)");
}, 120_000);
