/*
 * Exercises the bidder's offer from reading to application: the allowed range of its amount, the
 * sums of its analyses, the parsing of text and workbooks, and the changes it makes to the
 * contract. The reading cases are pure and go through lineasDeOferta; the others build a small
 * work session, write rows into it and look at the result. Sessions are created inside the cases,
 * so nothing written in one reaches another.
 */
import { describe, expect, it } from "vitest";
import { hojaDePrueba } from "../libro-de-prueba";
import { agregarPartida, calcular, escribir, obraVacia } from "../presupuesto-de-prueba";
import { resultadoDePrueba } from "../resultado-de-prueba";
import { controlesApuOferta, puApu, vistaApuOferta } from "./apu-oferta";
import { aplicarOferta, estadoOferta } from "./oferta";
import { fuenteDeLibro, fuenteDeTexto, lineasDeOferta, numeroDeOferta } from "./oferta-lectura";

type Campos = Readonly<Record<string, string | number | null>>;

/**
 * Starts from an empty work with a base project; the fields passed in come last and override those
 * defaults.
 */
function obra(proyecto: Campos = {}) {
  const s = obraVacia();
  escribir(s, "proyecto", {
    id: "proyecto",
    regimen: "Ley 32069",
    igv: 0.18,
    gg: 0.1,
    ut: 0.05,
    ...proyecto,
  });
  return s;
}
const estado = (proyecto: Campos) => {
  const s = obra(proyecto);
  return estadoOferta(s, calcular(s));
};

describe("la oferta frente a la cuantía", () => {
  // 95 % of 2,345,678.90 is 2,228,394.955, so the minimum becomes .96 and an offer ending in .95
  // is out by one cent. The maximum is 110 %, which is 2,580,246.79.
  it("el mínimo sube al céntimo y el máximo baja", () => {
    const proyecto = { cuantia: 2_345_678.9, oferta_monto: 2_228_394.95 };
    expect(estado(proyecto)).toMatchObject({ min: 2_228_394.96, max: 2_580_246.79, estado: "Fuera" });
  });

  // The amounts sit on the limits: with a reference of 1,000,000, exactly 900,000 is inside and
  // one cent less is outside, and one cent above a fixed 100 % is outside too. The private work
  // gets no range, so even 5 is merely registered.
  it.each([
    [{ regimen: "Ley 30225", oferta_monto: 900_000 }, "Dentro", "90 % a 110 % del valor referencial"],
    [
      { regimen: "Ley 30225", oferta_monto: 899_999.99, igv: 0 },
      "Fuera",
      "90 % a 110 % del valor referencial, sin IGV (Ley 27037)",
    ],
    [{ oferta_metodo: "Fija (100 %)", oferta_monto: 1_000_000.01 }, "Fuera", "100 % fijo de la cuantía"],
    [{ entrega: "Diseño y construcción", oferta_monto: 1_000_000 }, "Dentro", "100 % fijo de la cuantía"],
    [{ regimen: "Privado", oferta_monto: 5 }, "Registrada", "No aplica (obra privada)"],
  ])("%o queda «%s»", (proyecto, esperado, rango) => {
    expect(estado({ cuantia: 1_000_000, ...proyecto })).toMatchObject({ estado: esperado, rango });
  });

  // What is missing is reported one thing at a time: first the general expenses, then the
  // contract, then the offered amount. Each write resolves one step, so their order here matters.
  it("el contrato recalculado solo se compara cuando la oferta registró sus gastos", () => {
    const s = obra({});
    // A function, not a value, so that each check sees the latest writes while the recalculated
    // total stays at 1357.
    const estadoHoy = () => estadoOferta(s, resultadoDePrueba({ presupuesto: { original: { tot: 1357 } } }));
    const falta = (texto: string) =>
      expect(estadoHoy()).toMatchObject({ diferencia: null, falta: expect.stringContaining(texto) });
    falta("Registre en Proyecto los GG fijos");
    escribir(s, "proyecto", { id: "proyecto", oferta_ggf: 100 });
    falta("al aprobar el contrato");
    escribir(s, "contrato", { cod: "A" });
    falta("Registre en Proyecto el monto ofertado");
    escribir(s, "proyecto", { id: "proyecto", oferta_monto: 1000 });
    // 1357 recalculated less 1000 offered leaves 357.
    expect(estadoHoy()).toMatchObject({ calculado: 1357, diferencia: 357 });
  });
});

describe("los análisis de la oferta", () => {
  // Each partial is 0.00004 × 100 = 0.004. Rounded one by one they are 0.00 and add up to 0; added
  // first they make 0.008, which rounds to 0.01.
  it("el redondeo de cada parcial puede dejar el precio en cero", () => {
    const lineas = [
      { cant: 0.00004, precio: 100 },
      { cant: 0.00004, precio: 100 },
    ];
    expect(puApu(lineas, true)).toBe(0);
    expect(puApu(lineas, false)).toBe(0.01);
  });

  // Each analysis adds up to 10.00. Item A at 10.01 differs by a cent and is reported, even though
  // its analysis says "a"; B at 10.004 stays within the cent and is not. Z has no contract item.
  it("se avisa de un precio distinto desde un céntimo y de una partida ajena", () => {
    const s = obra();
    escribir(s, "contrato", { cod: "A", pu: 10.01 }, { cod: "B", pu: 10.004 });
    escribir(s, "apu_oferta", ...["a", "B", "Z"].map(par => ({ par, cant: 1, precio: 10 })));
    expect(vistaApuOferta(s).partidas).toHaveLength(3);
    expect(controlesApuOferta(s).map(({ comprobacion }) => comprobacion)).toEqual([
      expect.stringContaining(
        "Una partida de Contrato tiene un precio unitario distinto de la suma de su APU de la oferta: a (contrato 10.01; APU 10.00).",
      ),
      "APU de la oferta de partidas que no están en Contrato: Z",
    ]);
  });
});

describe("leer la oferta", () => {
  // The comma is the delicate part: three digits after it make thousands, while any other count
  // makes decimals. toBe compares with Object.is, so NaN matches NaN.
  it.each([
    ["0,0125", 0.0125],
    ["12,50", 12.5],
    ["1,234", 1234],
    ["1,234,567.5", 1_234_567.5],
    ["12,3456", 12.3456],
    ["", 0],
    ["1.234,56", Number.NaN],
    ["1,23,4", Number.NaN],
    ["12 m", Number.NaN],
  ])("«%s» se lee %d", (escrito, n) => expect(numeroDeOferta(escrito)).toBe(n));

  const deTexto = (...lineas: string[]) => lineasDeOferta(fuenteDeTexto(lineas.join("\n")));

  it("de un texto, con su metrado y con comas entre comillas", () => {
    expect(deTexto("Código;Precio unitario;Metrado", "A01;12,50;3")).toEqual([
      { cod: "A01", pu: 12.5, cant: 3 },
    ]);
    // With commas as the separator, the quotes keep 12,50 in one cell. Without a quantity column
    // cant is null, not 0.
    expect(deTexto("Cod,PU", 'A01,"12,50"')).toMatchObject([{ pu: 12.5, cant: null }]);
  });

  // 100,001 data rows plus the heading exceed the limit. The error comes from fuenteDeTexto,
  // before any price is looked at.
  it("un texto interminable se rechaza sin leerlo entero", () => {
    expect(() => deTexto("Cod;PU", ..."A;1 ".repeat(100_001).split(" "))).toThrow("más de 100,000 filas");
  });

  // Row numbers count the heading and blank lines, so the repeated item is at 2 and 4, not at 1
  // and 2 of the data.
  it.each([
    ["una partida repetida, con sus dos filas", ["Cod;PU", "A;1", "", "a;2"], "en las filas 2 y 4"],
    ["un precio que no es número", ["Cod;PU", "", "A;1.234,56"], "precio unitario de la fila 3 (código A)"],
    ["un metrado que no es número", ["Cod;PU;Metrado", "A;1;dos"], "metrado de la fila 2"],
    ["una partida sin precio", ["Cod;PU", "A;"], "La partida A de la oferta no tiene precio"],
    ["un texto sin encabezado", ["A;1"], "La oferta debe tener una fila de encabezado"],
  ])("rechaza %s", (_, lineas, mensaje) => expect(() => deTexto(...lineas)).toThrow(mensaje));

  // Shared by several cases. "a" and "A" fall on the same item, 2 × 10 + 0.5 × 3 = 21.5, and
  // "nueva" appears in no main sheet.
  const APU = hojaDePrueba("APU", [
    ["Partida", "Insumo", "Cantidad", "Precio"],
    ["a", "Cemento", 2, 10],
    ["A", "Arena", "0,5", 3],
    ["nueva", "Agua", 1, 4],
  ]);
  const deLibro = (...hojas: Parameters<typeof fuenteDeLibro>[0]) => lineasDeOferta(fuenteDeLibro(hojas));

  // The fixed expenses are 5 + 2 = 7; counting the "Total" row would give 14. The main sheet's 20
  // survives only as puHoja.
  it("los análisis dan el precio, agregan partidas y los gastos se suman por tipo", () => {
    const oferta = hojaDePrueba("Oferta", [
      ["Código", "Precio"],
      ["A", 20],
    ]);
    const gastos = hojaDePrueba("Gastos generales", [
      ["Tipo", "Monto"],
      ["Fijos", 5],
      ["fijo", 2],
      ["Total", 7],
    ]);
    expect(deLibro(oferta, APU, gastos)).toEqual([
      expect.objectContaining({ cod: "A", pu: 21.5, puHoja: 20 }),
      expect.objectContaining({ cod: "NUEVA", pu: 4, cant: null, puHoja: null }),
      { gg: "Fijo", monto: 7 },
      { gg: "Variable", monto: 0 },
    ]);
  });

  it("sin columna de precios, toda partida necesita su análisis", () => {
    const oferta = (...codigos: string[]) =>
      hojaDePrueba("Oferta", [["Código"], ...codigos.map(cod => [cod])]);
    // Two items: A, priced by its analysis, and the one that exists only in the APU sheet.
    expect(deLibro(oferta("A"), APU)).toHaveLength(2);
    expect(() => deLibro(oferta("A", "B"), APU)).toThrow("La partida B");
    // Without analyses the price column is required again, so the heading itself is not
    // recognised.
    expect(() => deLibro(oferta("A"))).toThrow("fila de encabezado");
  });

  // The book has only the analyses sheet, so there are no main rows and the error must come from
  // the analysis row.
  it("una cantidad negativa se rechaza al leer, no al guardar", () => {
    const apu = hojaDePrueba("APU", [
      ["Partida", "Cantidad", "Precio"],
      ["A", -1, 10],
    ]);
    expect(() => deLibro(apu)).toThrow("fila 2 de la hoja «APU» (partida A)");
  });
});

describe("aplicar la oferta", () => {
  // A contract with two items, each with an earlier analysis, so the cases can see which analyses
  // are replaced and which remain.
  function contratada() {
    const s = obra();
    agregarPartida(s, { item: "01", cod: "A" }, 5, 10);
    escribir(
      s,
      "contrato",
      { cod: "A", cbase: 5, pu: 10, origen: "Base" },
      { cod: "B", cbase: 1, pu: 7, origen: "Base" },
    );
    escribir(s, "apu_oferta", { par: "A", cant: 1, precio: 1 }, { par: "B", cant: 1, precio: 7 });
    return s;
  }
  // The three prices disagree on purpose: pu says 99, the sheet 20 and the analysis 2 × 12 = 24.
  // The cases below expect 24, so a price taken from another field would show.
  const linea = {
    cod: "a",
    pu: 99,
    cant: 6,
    puHoja: 20,
    apuLineas: [{ par: "a", insumo: "Arena", desc: "", und: "", cant: 2, precio: 12 }],
  };
  const LINEAS = [
    linea,
    { cod: "Z", pu: 1, cant: null },
    { gg: "Fijo", monto: 50 },
    { gg: "Variable", monto: 0 },
  ];

  // Without the third argument the call answers with the text to confirm and ok false. Z is not in
  // the contract, and B is the item missing from the offer that keeps its price.
  it("primero dice qué cambia", () => {
    expect(aplicarOferta(contratada(), LINEAS)).toEqual({
      ok: false,
      confirmar:
        "Se cambian los precios unitarios de 1 partida del contrato por los de la oferta. Una partida toma su precio de los APU de la oferta (suma de los parciales). En una partida el precio de la hoja no es la suma de su APU (a: 20.00 frente a 24.00): se usa el del APU. 1 código de la oferta no está en Contrato (Z). 1 partida del contrato no está en la oferta y conserva su precio. Los gastos generales de la oferta van a Proyecto: fijos 50.00 y variables 0.00.",
    });
  });

  it("confirmada, cambia precios, análisis y gastos, y se deshace de una vez", () => {
    const s = contratada();
    expect(aplicarOferta(s, LINEAS, true)).toMatchObject({ ok: true });
    // Reads the database anew on each call, so it serves both after applying and after undoing.
    const leer = () => ({
      contrato: s.db.listado("contrato").map(({ pu, cbase }) => [pu, cbase]),
      apu: s.db.listado("apu_oferta").map(({ par, precio }) => [par, precio]),
      ggf: s.db.listado("proyecto")[0]!.oferta_ggf,
    });
    // A takes price 24 and quantity 6, and its old analysis line gives way to the new one. B,
    // absent from the offer, keeps its price and its analysis.
    expect(leer()).toEqual({
      contrato: [
        [24, 6],
        [7, 1],
      ],
      apu: [
        ["B", 7],
        ["A", 12],
      ],
      ggf: 50,
    });
    // A single undo must bring back prices, quantities and expenses together.
    s.deshacer();
    expect(leer()).toMatchObject({
      contrato: [
        [10, 5],
        [7, 1],
      ],
      ggf: null,
    });
  });

  // Passing true shows that confirmation does not get past the closed period.
  it("con un período cerrado no se aplica, aunque venga confirmada", () => {
    const s = contratada();
    escribir(s, "cierres", { per: 1, estado: "Cerrado" });
    expect(() => aplicarOferta(s, LINEAS, true)).toThrow("Con períodos cerrados");
  });

  // Covers a null line, an item with no price, an analysis line with no fields and an unknown kind
  // of expense. Confirmation is given so that the rejection cannot be mistaken for a pending
  // question.
  it("unas líneas que no son de una oferta se rechazan con su frase", () => {
    for (const rota of [null, { cod: "A" }, { cod: "A", pu: 1, apuLineas: [{}] }, { gg: "Otro", monto: 1 }])
      expect(() => aplicarOferta(contratada(), [rota], true)).toThrow("La oferta llegó incompleta");
  });
});
