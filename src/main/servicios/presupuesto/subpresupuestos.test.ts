/*
 * Runs the subpresupuesto operations on a small obra with a direct cost of 1,000.00 and checks
 * stored rows, messages and footers to the cent. The helpers recalculate the obra on each call, so
 * a result never lags behind the rows just written. Most cases start from the obra divided into
 * 001 and 002 and change one thing at a time. Where confirmation is involved, the call is made
 * without it to read the question and then with it to see the effect.
 */
import { r2 } from "@marevia/shared/base/round";
import { describe, expect, it } from "vitest";
import type { ObraSesion } from "../../db/sesion";
import { agregarPartida, calcular, escribir, obraDeMil } from "../presupuesto-de-prueba";
import { calendarioPorFormula, insumosPorSubp, vistaSubpresupuestos } from "./subpresupuestos";
import { operarSubpresupuestos } from "./subpresupuestos-operar";

/**
 * Arguments are evaluated before the call, so the calculation reflects the session just before the
 * operation. After an edit the figures have to be asked for again.
 */
const operar = (sesion: ObraSesion, op: string, datos: object = {}) =>
  operarSubpresupuestos(sesion, { op, ...datos }, calcular(sesion));
const resumir = (sesion: ObraSesion) => vistaSubpresupuestos(sesion, calcular(sesion));
const pies = ({ filas }: ReturnType<typeof resumir>) =>
  filas.map(({ cod, cd, gg, ut, sub, igv, tot }) => [cod, cd, gg, ut, sub, igv, tot]);
/**
 * Joins code and item in one string. A row without subpresupuesto starts with a space, as in "
 * 01", which is what later comparisons expect.
 */
const items = ({ db }: ObraSesion) => db.listado("partidas").map(({ subp, item }) => `${subp ?? ""} ${item}`);
const subpDe = ({ db }: ObraSesion, cod: string) => db.listado("subpresupuestos").find(f => f.cod === cod)!;
/** Cada partida, por 100.00. */
const contratar = (sesion: ObraSesion, ...codigos: string[]) => {
  // Shared by the contract rows, which therefore start with origin Base; the adicional case
  // changes that afterwards. Their item is "x", so any renumbering of the contract is plain to
  // see.
  const aprobada = { origen: "Base", doc: "Contrato", fecha: "2026-01-01", estado: "Aprobado" };
  const filas = codigos.map(cod => ({
    item: "x",
    cod,
    desc: cod,
    und: "und",
    cbase: 10,
    pu: 10,
    ...aprobada,
  }));
  return escribir(sesion, "contrato", ...filas);
};

/** Dividida en 001 (600.00) y 002 (400.00). */
function obraDividida(proyecto = {}) {
  // The fields passed in reach the project before the division, so a case can set its footer mode
  // or rates from the start.
  const sesion = obraDeMil(proyecto);
  operar(sesion, "dividir");
  return sesion;
}

describe("el pie repartido", () => {
  it("el general se reparte por el costo directo", () => {
    const resumen = resumir(obraDividida());
    // The engine's totals of 100 overhead, 50 profit and 207 tax are shared 60/40. For 001 that is
    // 600 + 60 + 30 = 690, plus 124.20, which makes 814.20.
    expect(pies(resumen)).toEqual([
      ["001", 600, 60, 30, 690, 124.2, 814.2],
      ["002", 400, 40, 20, 460, 82.8, 542.8],
    ]);
    expect(resumen).toMatchObject({ cuadra: true, sumaCd: 1000, pie: { tot: 1357 }, pieMotor: false });
    expect(resumen.filas.map(({ pct, n, est }) => [pct, n, est])).toEqual([
      [0.6, 1, "OK"],
      [0.4, 1, "OK"],
    ]);
  });

  it("con tasas propias, cada uno lleva las suyas", () => {
    const sesion = obraDividida({ pie_modo: "Pie por subpresupuesto" });
    // The mode alone doesn't switch the calculation: without a rate the general footer still
    // rules, and the message names what is lacking.
    expect(resumir(sesion)).toMatchObject({
      pieMotor: false,
      pieFalta:
        "registre el GG (% del CD) de 001, 002 en Subpresupuestos (o use «Tasas desde el desagregado»)",
    });
    // Just 001 gets a rate. 002 is left without one to show that it falls back to the general 10
    // %.
    escribir(sesion, "subpresupuestos", { id: subpDe(sesion, "001").id, gg_pct: 0.15 });
    const resumen = resumir(sesion);
    expect(resumen).toMatchObject({
      pieMotor: true,
      sumaPies: true,
      sumaAlternativa: null,
      pie: { tot: 1392.4 },
    });
    // For 001, 600 × 0.15 = 90, so the subtotal is 720 and the total 849.60. Adding the 542.80 of
    // 002 gives the 1,392.40 of the whole.
    expect(pies(resumen)).toEqual([
      ["001", 600, 90, 30, 720, 129.6, 849.6],
      ["002", 400, 40, 20, 460, 82.8, 542.8],
    ]);
  });

  it("con un solo redondeo, el céntimo de más se reparte y se dice cuánto daría la suma de los pies", () => {
    const sesion = obraDividida({
      pie_modo: "Pie por subpresupuesto",
      pie_redondeo: "Un solo redondeo del total (1.0.15)",
      ut: 0,
    });
    // Quantity 1 at 100.05 gives both subpresupuestos the same cost, with an overhead of 10.005
    // that falls right on the half cent.
    for (const { id } of sesion.db.listado("partidas").filter(({ tipo }) => tipo === "Partida"))
      escribir(sesion, "partidas", { id, metd: 1 });
    for (const { id } of sesion.db.listado("recursos")) escribir(sesion, "recursos", { id, precio: 100.05 });
    escribir(sesion, "subpresupuestos", { id: subpDe(sesion, "001").id, gg_pct: 0.1 });
    const resumen = resumir(sesion);
    // The overall overhead is 20.01, which can't be halved in cents: one takes 10.01 and the other
    // 10.00. The footers still add up to the 259.73 of the budget.
    expect(pies(resumen)).toEqual([
      ["001", 100.05, 10.01, 0, 110.06, 19.81, 129.87],
      ["002", 100.05, 10, 0, 110.05, 19.81, 129.86],
    ]);
    expect(resumen.pie!.tot).toBe(259.73);
    // Rounded one by one, both overheads become 10.01 and add up to 20.02, so the total would be
    // one cent higher: 259.74.
    expect(resumen.sumaAlternativa).toEqual({ gg: 20.02, ut: 0, igv: 39.62, tot: 259.74 });
  });

  it("lo que no tiene subpresupuesto registrado también lleva su parte", () => {
    const sesion = obraDividida();
    // One partida goes to a code nobody registered and the other to none. They take different
    // paths in the summary: the first becomes an extra row, the second goes into sinSubp.
    agregarPartida(sesion, { item: "03.01", cod: "X-1", subp: "009" }, 1, 600);
    agregarPartida(sesion, { item: "03.02", cod: "X-2" }, 1, 400);
    const resumen = resumir(sesion);
    expect(resumen.filas.at(-1)).toMatchObject({
      id: "sin-009",
      desc: "(no registrado)",
      est: "Revisar: subpresupuesto no registrado",
      gg: 60,
      _bloq: true,
    });
    expect(resumen.sinSubp).toMatchObject({ n: 1, cd: 400, gg: 40, tot: 542.8 });
    // The sum matches the engine's 2,000 only because it includes both the unregistered code and
    // the loose partida.
    expect(resumen).toMatchObject({ cuadra: true, sumaCd: 2000 });
  });
});

// The cases start from a valid row and spoil one field. The last spoils nothing, so what remains
// is the notice about having no partidas.
it.each([
  [{ cod: "1" }, "Revisar: código de tres dígitos (001)"],
  [{ cod: "002" }, "Revisar: código duplicado"],
  [{ desc: "" }, "Revisar: descripción"],
  [
    { tipo: "Deductivo vinculado" },
    "Revisar: indique el documento del deductivo vinculado (DV-01) en la columna Documento: con él, este subpresupuesto es su presupuesto propio",
  ],
  [{ formula: "" }, "Revisar: indique la fórmula polinómica (F1 a F4)"],
  [
    { formula: "F5" },
    "Revisar: F5 a F8 solo con obras de diversa naturaleza (D.S. 011-79-VC, art. 4; Proyecto)",
  ],
  [{}, "Aviso: sin partidas"],
])("un subpresupuesto con %j: %s", (campos, est) => {
  const sesion = obraDividida();
  escribir(sesion, "subpresupuestos", {
    cod: "003",
    desc: "Gas",
    tipo: "Expediente",
    formula: "F1",
    ...campos,
  });
  // The new row is registered last and there are no unregistered codes, so the last position is
  // the one under test, also when its code repeats 002.
  expect(resumir(sesion).filas.at(-1)!.est).toBe(est);
});

describe("dividir la obra", () => {
  it("numera cada especialidad desde 01, también en el contrato, y se deshace de una vez", () => {
    const sesion = obraDeMil();
    escribir(sesion, "partidas", { item: "03", tipo: "Título", desc: "Muros", esp: "Estructuras" });
    agregarPartida(sesion, { item: "03.01", cod: "C-2" }, 1, 10);
    // OTRA matches no partida. It shows what happens to a contract row that the division can't
    // pair with anything.
    contratar(sesion, "C-2", "OTRA");
    const antes = items(sesion);
    expect(operar(sesion, "dividir")).toMatchObject({
      ok: false,
      confirmar: expect.stringContaining("Se renumeran los ítems de Partidas y de Contrato"),
    });
    // Asking must not write: the items are the same after the unconfirmed call.
    expect(items(sesion)).toEqual(antes);
    expect(operar(sesion, "dividir", { confirmado: true })).toEqual({
      ok: true,
      mensaje:
        "Se crearon 2 subpresupuestos y se renumeraron los ítems dentro de cada uno. Los códigos y las cifras no cambian. Revise la fórmula de cada subpresupuesto.",
    });
    // Rows keep their stored order while numbering restarts in each subpresupuesto. Chapter 03
    // belongs to Estructuras, so it becomes the second one of 001.
    expect(items(sesion)).toEqual(["001 01", "001 01.01", "002 01", "002 01.01", "001 02", "001 02.01"]);
    // C-2 takes the new item of its partida. OTRA goes to 001 as well but keeps its "x".
    expect(sesion.db.listado("contrato").map(({ subp, item }) => [subp, item])).toEqual([
      ["001", "02.01"],
      ["001", "x"],
    ]);
    expect(operar(sesion, "quitar")).toMatchObject({
      confirmar: expect.stringContaining("también cambian el subpresupuesto y el ítem"),
    });
    operar(sesion, "quitar", { confirmado: true });
    expect(items(sesion)).toEqual(antes);
    // The contract item comes back as 03.01 and not as the original "x", because it is worked out
    // from the partidas.
    expect(sesion.db.listado("contrato").map(({ subp, item }) => [subp, item])).toEqual([
      [null, "03.01"],
      [null, "x"],
    ]);
    // Undoing the removal restores the division, which is needed to try removing it again with a
    // closed period.
    sesion.deshacer();
    escribir(sesion, "cierres", { per: 1, estado: "Cerrado" });
    expect(() => operar(sesion, "quitar", { confirmado: true })).toThrow("Hay 1 período cerrado");
    // The refused removal left nothing to undo, so this step takes back the division itself, rows
    // and subpresupuestos together.
    sesion.deshacer();
    expect([items(sesion), sesion.db.contar("subpresupuestos")]).toEqual([antes, 0]);
  });

  it("una partida sin capítulo sigue al anterior, y no repite el ítem de otro", () => {
    const sesion = obraDeMil();
    agregarPartida(sesion, { item: "03", cod: "C-2" }, 1, 10);
    escribir(sesion, "partidas", { item: "04", tipo: "Título", desc: "Techos", esp: "Arquitectura" });
    operar(sesion, "dividir");
    // The loose partida 03 follows Arquitectura and becomes 02 there. The next title then has to
    // take 03, since 02 is in use.
    expect(items(sesion).slice(-3)).toEqual(["002 01.01", "002 02", "002 03"]);
  });

  it("no renumera un contrato con períodos cerrados", () => {
    const sesion = obraDeMil();
    contratar(sesion, "C-1");
    // A reopened period counts too: the error speaks of two. It is thrown without confirmado, so
    // the refusal comes before the question.
    escribir(sesion, "cierres", { per: 1, estado: "Cerrado" }, { per: 2, estado: "Reabierto" });
    expect(() => operar(sesion, "dividir")).toThrow("Hay 2 períodos cerrados: dividir renumeraría");
  });

  it("un solo subpresupuesto se crea y se quita sin mover las cifras", () => {
    const sesion = obraDeMil();
    // There is no contract here, so the message leaves out the sentence about its numbering.
    expect(operar(sesion, "unico")).toEqual({
      ok: true,
      mensaje: "Se creó el subpresupuesto 001 con todas las partidas. Las cifras no cambian.",
    });
    expect(items(sesion).every(item => item.startsWith("001"))).toBe(true);
    expect(() => operar(sesion, "unico")).toThrow("La obra ya tiene subpresupuestos.");
    expect(operar(sesion, "quitar", { confirmado: true })).toEqual({
      ok: true,
      mensaje: "La obra vuelve a ser un solo presupuesto. Las cifras no cambian.",
    });
    expect([items(sesion)[0], sesion.db.contar("subpresupuestos")]).toEqual([" 01", 0]);
  });

  it("quitarlos cuando tienen tasas propias sí cambia el total, y se dice", () => {
    const sesion = obraDeMil({ pie_modo: "Pie por subpresupuesto" });
    operar(sesion, "unico");
    escribir(sesion, "subpresupuestos", { id: subpDe(sesion, "001").id, gg_pct: 0.2 });
    const total = () => calcular(sesion).presupuesto.estimado.tot;
    // 1,000 + 20 % overhead + 5 % profit is 1,250, and with 18 % tax 1,475. Under the general 10 %
    // overhead it would be 1,150 and 1,357.
    expect(total()).toBe(1475);
    // The new total is announced in the question, before anything is removed; the check after
    // confirming proves that the announced figure was right.
    expect(operar(sesion, "quitar")).toMatchObject({
      confirmar: expect.stringContaining("el total del presupuesto pasa de S/ 1,475.00 a S/ 1,357.00"),
    });
    operar(sesion, "quitar", { confirmado: true });
    expect(total()).toBe(1357);
  });
});

describe("asignar partidas", () => {
  /** Con el adicional AD-01 en 003 y la partida N-1, ya contratada, en él. */
  function obraConAdicional() {
    const sesion = obraDividida();
    // The document is what makes 003 an own budget. With the type alone it would remain in the
    // expediente list with a notice.
    escribir(sesion, "subpresupuestos", { cod: "003", tipo: "Adicional", doc: "AD-01" });
    agregarPartida(sesion, { item: "01", cod: "N-1", subp: "003" }, 1, 1);
    contratar(sesion, "C-1", "N-1");
    // contratar adds N-1 after C-1, so the last contract row is the one to turn into an adicional.
    const adicional = sesion.db.listado("contrato").at(-1)!;
    escribir(sesion, "contrato", { id: adicional.id, origen: "Adicional", doc: "AD-01" });
    const id = (cod: string) => sesion.db.listado("partidas").find(fila => fila.cod === cod)!.id;
    return { sesion, id };
  }

  it("la partida contratada se mueve con su fila del contrato", () => {
    const { sesion, id } = obraConAdicional();
    // C-1 is in the contract and A-1 is not, so the question must speak of one partida while the
    // result reports two rows.
    const datos = { ids: [id("C-1"), id("A-1")], subp: "002" };
    expect(operar(sesion, "asignar", datos)).toMatchObject({
      confirmar: expect.stringMatching(/^1 de esas partidas están en el contrato aprobado/),
    });
    expect(operar(sesion, "asignar", { ...datos, confirmado: true })).toEqual({
      ok: true,
      mensaje: "2 filas asignadas al subpresupuesto 002. Revise que los ítems no se repitan dentro de él.",
    });
    expect(sesion.db.listado("contrato")[0]!.subp).toBe("002");
  });

  // None of these passes confirmado, yet they throw instead of asking. The last two cover both
  // directions: a contracted partida into an own budget, and one of an approved adicional out of
  // it.
  it.each([
    [[], "001", "Seleccione las filas de Partidas."],
    [["C-1"], "007", "Elija un subpresupuesto registrado."],
    [
      ["C-1"],
      "003",
      "Esa partida está en el contrato (C-1): no pasan al presupuesto propio de un adicional.",
    ],
    [["N-1"], "001", "Las partidas de un adicional aprobado (en Contrato) siguen en su presupuesto propio."],
  ])("%j a %s: %s", (codigos, subp, mensaje) => {
    const { sesion, id } = obraConAdicional();
    // toThrow looks for the text inside the message, so the third case can stop before the advice
    // about new codes.
    expect(() => operar(sesion, "asignar", { ids: codigos.map(id), subp })).toThrow(mensaje);
  });
});

it("el desagregado de cada subpresupuesto da su tasa", () => {
  const sesion = obraDividida();
  expect(() => operar(sesion, "tasasDesagregado")).toThrow(
    "No hay desagregado de gastos generales por subpresupuesto (Gastos generales → Presupuesto = código del subpresupuesto): 001, 002.",
  );
  // 48.00 on the 600.00 of 001 gives 0.08. 002 has no line of its own, so it is named in the
  // message and not treated as an error.
  escribir(sesion, "gg_desagregado", { pres: "001", tipo: "Fijo", desc: "Póliza", und: "glb", pu: 48 });
  expect(operar(sesion, "tasasDesagregado")).toEqual({
    ok: true,
    mensaje: "Se registró el GG de 1 subpresupuesto. Sin desagregado propio: 002.",
  });
  expect(subpDe(sesion, "001").gg_pct).toBe(0.08);

  const poliza = sesion.db.listado("gg_desagregado")[0]!.id;
  // 1,500.00 exceeds the limit of 594.00, which is 99 % of 600.00.
  escribir(sesion, "gg_desagregado", { id: poliza, pu: 1500 });
  expect(() => operar(sesion, "tasasDesagregado")).toThrow(
    "los gastos generales del subpresupuesto 001 (1,500.00) son más del 99 % de su costo directo (600.00)",
  );
  escribir(sesion, "gg_desagregado", { id: poliza, pu: 48 });

  // En una obra grande, ocho decimales se quedan a unos céntimos del desagregado.
  agregarPartida(sesion, { item: "02", cod: "C-9", subp: "001" }, 1, 87_654_321.09);
  operar(sesion, "tasasDesagregado");
  // Rounded to eight decimals the rate would be 0.00000055, which gives back 48.21. Expecting
  // exactly 48 requires more decimals when the base is this large.
  expect(r2(87_654_921.09 * Number(subpDe(sesion, "001").gg_pct))).toBe(48);
});

it("los insumos y el programa se separan por subpresupuesto y por fórmula", () => {
  const sesion = obraDividida({ inicio: "2026-01-01", plazo: 59 });
  // 002 holds just A-1, so its one resource carries the full 400 and a share of 1.
  expect(insumosPorSubp(sesion, calcular(sesion), "002")).toMatchObject([
    { cod: "R-A-1", cant: 8, costo: 400, inc: 1 },
  ]);
  // An unknown code gives an empty list, not an error.
  expect(insumosPorSubp(sesion, calcular(sesion), "009")).toEqual([]);

  contratar(sesion, "C-1", "A-1");
  escribir(
    sesion,
    "programa",
    { par: "C-1", ini: 1, dur: 2, pct: 1 },
    { par: "A-1", ini: 2, dur: 1, pct: 1 },
  );
  // Both subpresupuestos still share F1, and with a single formula there is nothing to separate.
  expect(calendarioPorFormula(sesion, calcular(sesion), 2)).toEqual([]);
  escribir(sesion, "subpresupuestos", { id: subpDe(sesion, "002").id, formula: "F2" });
  // C-1 spreads its 100 over two periods from the first, hence 50 and 50. A-1 lasts one period and
  // starts in the second, so its 100 falls there.
  expect(calendarioPorFormula(sesion, calcular(sesion), 2)).toEqual([
    { formula: "F1", p: [50, 50], total: 100 },
    { formula: "F2", p: [0, 100], total: 100 },
  ]);
});
