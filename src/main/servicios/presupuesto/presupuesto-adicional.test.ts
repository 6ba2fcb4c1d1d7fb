/*
 * Follows an additional from creation to approval on a small sample project, then checks how
 * agreed prices are taken back to the base month. The fixtures build on each other: obraContratada
 * adds contract rows, obraConAdicional creates AD-01 with its partida, overheads and resolution,
 * and obraConFormula adds the contract's formula. Operations go through the same dispatcher, with
 * the engine result recalculated from the current session just before. Each case builds its own
 * session, so a write in one does not reach another.
 */
import { describe, expect, it } from "vitest";
import type { ObraSesion } from "../../db/sesion";
import { incidenciaModificaciones } from "../contrato/incidencia";
import { agregarPartida, calcular, escribir, obraDeMil } from "../presupuesto-de-prueba";
import { vistaGastos } from "./gastos-generales";
import { calculoPropios, fichaPropia } from "./presupuesto-adicional";
import { presupuestoPropio } from "./presupuesto-adicional-calculo";
import { controlesPresupuestosPropios } from "./presupuesto-adicional-controles";
import { siguiente } from "./presupuesto-adicional-operar";
import { deflactarPrecioPactado, recursosPactadosSinDeflactar } from "./presupuesto-adicional-precios";
import { vistaSubpresupuestos } from "./subpresupuestos";
import { operarSubpresupuestos } from "./subpresupuestos-operar";

/**
 * datos is spread last so a case can override the defaults. Passing cod undefined removes the 002
 * and lets the operation generate a code; confirmado false stops at the question.
 */
const operar = (sesion: ObraSesion, op: string, datos: object = {}) =>
  operarSubpresupuestos(sesion, { op, cod: "002", confirmado: true, ...datos }, calcular(sesion));
const propio = (sesion: ObraSesion, cod = "002") => presupuestoPropio(sesion, calcular(sesion), cod)!;
const fila = ({ db }: ObraSesion, tabla: string, campo: string, valor: string) =>
  db.listado(tabla).find(f => f[campo] === valor)!;

/**
 * Without these contract rows nuevoAdicional would be refused. The proyecto argument is spread
 * last, so a case can change the regime, the calculation version or the adjustment flag.
 */
function obraContratada(proyecto = {}) {
  const sesion = obraDeMil({ reaj: "Sí", fecha_ppto: "2025-06-30", ...proyecto });
  const base = { und: "und", origen: "Base", doc: "Contrato", fecha: "2026-01-01", estado: "Aprobado" };
  // 6 × 100 plus 8 × 50 gives 1000. These two rows are also the count that later cases compare
  // against to see whether an approval wrote something.
  escribir(
    sesion,
    "contrato",
    { item: "01.01", cod: "C-1", desc: "C-1", cbase: 6, pu: 100, ...base },
    { item: "02.01", cod: "A-1", desc: "A-1", cbase: 8, pu: 50, ...base },
  );
  return sesion;
}

/** Diez unidades de 20.00; gastos generales de 10.00 fijos y 30.00 al mes durante dos meses. */
function obraConAdicional(proyecto = {}) {
  const sesion = obraContratada(proyecto);
  // Must come first: it creates subpresupuesto 002 and document AD-01, which the writes below
  // refer to.
  operar(sesion, "nuevoAdicional", { cod: undefined });
  agregarPartida(sesion, { item: "01", cod: "N-1", subp: "002", rend: 4 }, 10, 20);
  // The second line is linked to the term, so its time is not written here: it follows from the 60
  // days entered below.
  escribir(
    sesion,
    "gg_desagregado",
    { pres: "002", tipo: "Fijo", desc: "Póliza", und: "glb", pu: 10 },
    { pres: "002", tipo: "Variable", desc: "Residente", und: "mes", vinc: "Sí", pu: 30 },
  );
  // The document row already exists, so its id is needed to complete it with the date and the
  // term.
  const { id } = fila(sesion, "modif_docs", "cod", "AD-01");
  escribir(sesion, "modif_docs", { id, res_fecha: "2026-02-10", plazo_dias: 60 });
  return sesion;
}

describe("el presupuesto del adicional", () => {
  it("se calcula aparte: el expediente no cambia", () => {
    const sesion = obraConAdicional();
    const r = calcular(sesion);
    // The base budget keeps its own total; the 330.40 of the additional is not in it.
    expect(r.presupuesto.estimado.tot).toBe(1357);
    const { partidas, ...calculo } = propio(sesion);
    // 200 + 70 de GG + 5 % de utilidad, más IGV
    expect(calculo).toMatchObject({
      doc: "AD-01",
      formula: "F2",
      cd: 200,
      gg: 70,
      ggFijos: 10,
      ggVariables: 60,
      ggPct: 0.35,
      ut: 10,
      sub: 280,
      igv: 50.4,
      tot: 330.4,
      estados: [
        "Aviso: el adicional no tiene fórmula polinómica propia: se reajustaría con la del contrato (RLGCP 209.2). Use «Proponer fórmula del adicional»",
      ],
    });
    // 10 units at 4 per day take 2.5 days, which count as 3.
    expect(partidas).toMatchObject([{ cod: "N-1", met: 10, pu: 20, parc: 200, dias: 3, est: "OK" }]);
    expect(calculoPropios(sesion, r)).toMatchObject({ partidas: [{ parc: 200 }], codigos: ["N-1"] });
    // The lookup finds N-1 in lower case, and gives null for C-1, which belongs to the contract's
    // budget.
    expect([fichaPropia(sesion, r, "n-1")?.cu, fichaPropia(sesion, r, "C-1")]).toEqual([20, null]);
    // The 60 days become 2 months, so 10 fixed plus 2 × 30 gives 70.
    expect(vistaGastos(sesion, r).porPresupuesto).toMatchObject([
      { cod: "002", propio: true, resumen: { total: 70, plazo: 60 }, filas: [{ parcial: 10 }, { tcalc: 2 }] },
    ]);
  });

  it("se recuerda mientras la obra no cambie", () => {
    const sesion = obraConAdicional();
    const antes = propio(sesion);
    // toBe compares identity: the same object comes back although the engine result was
    // recalculated and the code has spaces around it.
    expect(propio(sesion, " 002 ")).toBe(antes);
    escribir(sesion, "partidas", { id: antes.partidas[0]!.id, metd: 20 });
    // After a write the figures are fresh: 20 units at 20.00 make 400.
    expect(propio(sesion).cd).toBe(400);
  });

  it("sin código todavía, no toma las partidas del expediente", () => {
    const sesion = obraContratada();
    // The row has no code. An empty code must not match partidas that carry no subpresupuesto.
    escribir(sesion, "subpresupuestos", { tipo: "Adicional", doc: "AD-01" });
    expect(propio(sesion, "")).toMatchObject({ n: 0, partidas: [] });
    expect(calculoPropios(sesion, calcular(sesion)).partidas).toEqual([]);
  });

  it("dice lo que falta, primero lo que impide aprobarlo", () => {
    // Version 1 adds its own obstacle at the end of the list, and with reaj in No the notice about
    // the missing formula does not appear.
    const sesion = obraContratada({ version_calculo: "1", reaj: "No" });
    escribir(sesion, "subpresupuestos", {
      cod: "02",
      desc: "Muro",
      tipo: "Adicional",
      doc: "AD-01",
      gg_pct: 0.2,
    });
    // C-1 is reused on purpose, since it clashes both with the base budget and with the contract.
    agregarPartida(sesion, { item: "01", cod: "C-1", subp: "02" }, 1, 10);
    const { est, estados } = propio(sesion, "02");
    expect(est).toBe(estados[0]);
    // The whole array is compared, so the order and the number of states are fixed as well as how
    // each one starts.
    expect(estados).toEqual(
      [
        "Revisar: registre el documento AD-01 en Documentos de modificación (tipo Adicional",
        "Revisar: código de tres dígitos (002)",
        "Aviso: el GG del adicional es un porcentaje (20.00 %)",
        "Revisar: C-1: APU con observaciones",
        "Revisar: el código C-1 ya existe en el presupuesto",
        "Revisar: el código C-1 ya está en Contrato (Base · Contrato)",
        "Revisar: en la versión de cálculo 1 el adicional",
      ].map(inicio => expect.stringContaining(inicio)),
    );
    // Position 1 is the second state of the list above. Its severity has moved to the estado
    // column and is gone from the text.
    expect(controlesPresupuestosPropios(sesion, calcular(sesion))[1]).toEqual({
      comprobacion: "Presupuesto del adicional AD-01 (subpresupuesto 02): código de tres dígitos (002)",
      resultado: "AD-01",
      criterio: "OK",
      bloquea: "No",
      estado: "Revisar",
      hoja: "Subpresupuestos",
    });
  });

  it("un deductivo vinculado solo tiene lo que sus modificaciones quitan", () => {
    const sesion = obraContratada();
    escribir(sesion, "subpresupuestos", { cod: "003", tipo: "Deductivo vinculado", doc: "DV-01" });
    escribir(sesion, "modif_docs", { cod: "DV-01", tipo: "Deductivo vinculado" });
    // With no modifications there is nothing deducted yet: the cost is null rather than zero, and
    // r is null because a deductivo uses the contract's figures.
    expect(propio(sesion, "003")).toMatchObject({
      cd: null,
      r: null,
      est: "Aviso: registre en Modificaciones las partidas que deduce el DV-01 (tipo Deductivo vinculado)",
    });
    expect(vistaSubpresupuestos(sesion, calcular(sesion)).filas).toMatchObject([{ cod: "003", cd: null }]);
  });
});

describe("crear un adicional", () => {
  it("abre su documento, su subpresupuesto y una fórmula libre", () => {
    const sesion = obraContratada();
    // Leaves one subpresupuesto in place beforehand, so the undo below can be seen to remove only
    // the new one.
    operar(sesion, "unico");
    expect(operar(sesion, "nuevoAdicional", { cod: undefined })).toMatchObject({
      mensaje: expect.stringMatching(
        /^Se creó el subpresupuesto 002 «Adicional AD-01» \(agrupamiento de su fórmula: F2\)\./,
      ),
    });
    expect(fila(sesion, "modif_docs", "cod", "AD-01").tipo).toBe("Adicional");
    // One undo takes back the document and the subpresupuesto together.
    sesion.deshacer();
    expect([sesion.db.contar("modif_docs"), sesion.db.contar("subpresupuestos")]).toEqual([0, 1]);
  });

  it.each([
    [{ doc: "AD-01" }, "El adicional AD-01 ya tiene su presupuesto propio en Subpresupuestos."],
    [
      { doc: "MM-01" },
      "El documento MM-01 es de tipo Mayor metrado: el presupuesto propio es de un adicional.",
    ],
    [{ doc: "AD-09" }, "El adicional AD-09 ya tiene partidas en Contrato"],
    [{ cod: "002" }, "El código 002 no es válido o ya existe: indique un código de tres dígitos libre."],
  ])("%j se rechaza", (datos, mensaje) => {
    // Sets up what the rejected requests run into: MM-01 has another type, and AD-09 has a
    // contract row but no document. AD-01 and 002 come from the fixture.
    const sesion = obraConAdicional();
    escribir(sesion, "modif_docs", { cod: "MM-01", tipo: "Mayor metrado" });
    escribir(sesion, "contrato", { cod: "V-1", origen: "Adicional", doc: "AD-09" });
    expect(() => operar(sesion, "nuevoAdicional", { cod: undefined, ...datos })).toThrow(mensaje);
  });

  it("necesita un contrato y una fórmula libre", () => {
    // obraDeMil has no contract rows, so the first check stops the request.
    expect(() => operar(obraDeMil(), "nuevoAdicional")).toThrow(
      "apruebe primero el presupuesto como contrato",
    );
    const sesion = obraContratada();
    // F2 to F8 are taken here and F1 is reserved for the contract, so nothing is left to assign.
    for (let n = 2; n <= 8; n++) escribir(sesion, "subpresupuestos", { cod: `00${n}`, formula: `F${n}` });
    expect(() => operar(sesion, "nuevoAdicional", { cod: undefined })).toThrow(
      "Las ocho fórmulas (F1 a F8) ya están en uso: libere una",
    );
  });

  it("el documento siguiente llena el primer hueco", () =>
    expect(siguiente(new Set(["AD-01", "AD-03"]), "AD-")).toBe("AD-02"));
});

describe("la fórmula del adicional", () => {
  function obraConFormula() {
    const sesion = obraConAdicional();
    // These grouping rows name no formula; the additional in F2 has none of its own and falls back
    // on them.
    escribir(sesion, "polinomica", { iu: "21", mono: 1 }, { iu: "39", mono: 2 });
    // IU 21 is the main index of a contract monomial, while 39 appears only as a second index. The
    // two ways of finding a base value are thus both exercised.
    escribir(
      sesion,
      "reajuste_monomio",
      { num: 1, iu: "21", coef: 0.6, io: 101.5, iu_dic25: 99 },
      { num: 2, iu: "47", coef: 0.4, io: 200, iu2: "39", io2: 118.2 },
    );
    return sesion;
  }
  // Keeps only the rows marked with the additional's document, as IU, coefficient and base index;
  // the contract's monomials stay out.
  const monomios = ({ db }: ObraSesion) =>
    db.listado("reajuste_monomio").flatMap(f => (f.formula === "AD-01" ? [[f.iu, f.coef, f.io]] : []));

  it("sale de sus insumos y toma los índices base del contrato", () => {
    const sesion = obraConFormula();
    // Out of 280 before tax, 200 / 280 gives 0.714 and 80 / 280 gives 0.286. The base of 21 comes
    // from its own monomial and that of 39 from io2.
    expect(operar(sesion, "formulaAdicional")).toMatchObject({
      mensaje: expect.stringContaining("del adicional AD-01 (2 monomios, agrupamiento F2)"),
    });
    // 200 de materiales y 80 de gastos generales y utilidad
    expect(monomios(sesion)).toEqual([
      ["21", 0.714, 101.5],
      ["39", 0.286, 118.2],
    ]);
    // The notice about the missing formula is gone once its monomials are registered.
    expect(propio(sesion)).toMatchObject({ est: "OK", formulaRegistrada: [{ num: 1 }, { num: 2 }] });
    // A second proposal without confirmation finds data in place and returns the question instead
    // of replacing it.
    expect(operar(sesion, "formulaAdicional", { confirmado: false })).toMatchObject({
      ok: false,
      confirmar: expect.stringContaining("El adicional AD-01 ya tiene su fórmula en Reajuste."),
    });
  });

  it("al cambiar el índice de un monomio, los de sus períodos abiertos se borran", () => {
    const sesion = obraConFormula();
    operar(sesion, "formulaAdicional");
    // A value typed for the first period while monomial 1 still has IU 21.
    escribir(sesion, "reajuste_indice", { num: 1, per: 1, valor: 103, formula: "AD-01" });
    // Moving the resource to IU 43 changes the monomial's index on the next proposal.
    escribir(sesion, "recursos", { id: fila(sesion, "recursos", "cod", "R-N-1").id, iu: "43" });
    escribir(sesion, "polinomica", { iu: "43", mono: 1 });
    operar(sesion, "formulaAdicional");
    // The contract has no base for 43, so Io stays null instead of keeping 101.5. The period value
    // belonged to 21 and is deleted.
    expect([monomios(sesion)[0], sesion.db.contar("reajuste_indice")]).toEqual([["43", 0.714, null], 0]);
  });

  it("con su propio agrupamiento no toma el índice que otros monomios tienen en la F1", () => {
    const sesion = obraConFormula();
    // F1 gets a mode of its own for monomial 1, which must not influence the proposal grouped by
    // F2.
    escribir(sesion, "polinomica_mono", { formula: "F1", mono: 1, modo: "Promedio ponderado" });
    escribir(
      sesion,
      "polinomica",
      { iu: "39", mono: 1, formula: "F2" },
      { iu: "21", mono: 2, formula: "F2" },
    );
    operar(sesion, "formulaAdicional");
    // The order follows the F2 rows, 39 and then 21, the reverse of the general grouping.
    expect(monomios(sesion).map(([iu]) => iu)).toEqual(["39", "21"]);
  });

  it("una propuesta observada dice dónde se corrige", () => {
    // This fixture has no grouping rows, so the engine returns an observation. The expected text
    // names the additional and the formula where it is corrected.
    const sesion = obraConAdicional();
    expect(() => operar(sesion, "formulaAdicional")).toThrow(
      /^La propuesta de fórmula del adicional AD-01 tiene observaciones: .+ Revise el agrupamiento de su fórmula F2 en Polinómica/,
    );
  });
});

describe("aprobar un adicional", () => {
  it("la cantidad sumada de una planilla pasa como se lee", () => {
    const sesion = obraConAdicional();
    // Clearing the direct quantity makes the metrados sheet count instead.
    sesion.db.escribir("partidas", { id: fila(sesion, "partidas", "cod", "N-1").id, metd: null });
    // In binary the sum of 9.7, 0.1 and 0.2 need not be exactly 10; the rounding to six decimals
    // lets toBe(10) hold.
    for (const largo of [9.7, 0.1, 0.2])
      escribir(sesion, "metrados", { par: "N-1", metodo: "Longitud", largo });
    operar(sesion, "aprobarAdicional");
    expect(sesion.db.listado("modificaciones")[0]!.cant).toBe(10);
  });

  it("pasa al contrato y a las modificaciones de una vez, y avisa si después cambia", () => {
    const sesion = obraConAdicional();
    // The exact question is compared because it is what the user accepts: the date, the figures
    // and the singular wording for one partida.
    expect(operar(sesion, "aprobarAdicional", { confirmado: false })).toEqual({
      ok: false,
      confirmar:
        "Se aprueba el adicional AD-01 con su presupuesto propio: 1 partida nueva pasa a Contrato (origen Adicional, PU de su APU) y sus metrados a Modificaciones, con la fecha de la resolución (10/02/2026). CD 200.00 · GG 70.00 (35.0000 % del CD) · utilidad 10.00 · IGV 50.40 · total 330.40. ¿Aprobar?",
    });
    expect(operar(sesion, "aprobarAdicional")).toMatchObject({
      mensaje: expect.stringMatching(/^Se aprobó el adicional AD-01: 1 partida en Contrato/),
    });
    // gg_ad is 70 / 200. ut_ad is null because this project is not private, and cbase is 0 because
    // the 10 units go to Modificaciones.
    expect(fila(sesion, "contrato", "cod", "N-1")).toMatchObject({
      cbase: 0,
      pu: 20,
      doc: "AD-01",
      gg_ad: 0.35,
      ut_ad: null,
      subp: "002",
      tipo_precio: "Pactado",
    });
    expect(sesion.db.listado("modificaciones")).toMatchObject([{ num: "AD-01-1", par: "N-1", cant: 10 }]);
    expect(fila(sesion, "modif_docs", "cod", "AD-01")).toMatchObject({ estado: "Aprobado", gg_monto: 70 });
    expect(propio(sesion)).toMatchObject({ aprobado: true, enContrato: 1 });
    // A second approval would duplicate the rows, so it is refused.
    expect(() => operar(sesion, "aprobarAdicional")).toThrow("El adicional AD-01 ya está en Contrato.");

    // The quantity goes from 10 to 11 in the budget only; the contract does not follow, and the
    // state says so.
    escribir(sesion, "partidas", { id: propio(sesion).partidas[0]!.id, metd: 11 });
    expect(propio(sesion).est).toBe(
      "Revisar: el presupuesto del adicional cambió después de aprobarlo (N-1): el contrato conserva el PU y el metrado aprobados",
    );
    // The undo reverts the contract and the modifications together, leaving the two base rows.
    sesion.deshacer();
    expect([sesion.db.contar("contrato"), sesion.db.contar("modificaciones")]).toEqual([2, 0]);
  });

  it("la partida que se agregó después de aprobarlo se registra a mano, y se lee cómo", () => {
    const sesion = obraConAdicional();
    operar(sesion, "aprobarAdicional");
    // Added after approval, so one of the two partidas is contracted. Approving again is refused
    // and the message explains the manual way.
    agregarPartida(sesion, { item: "02", cod: "N-2", subp: "002", rend: 4 }, 10, 20);
    expect(propio(sesion).est).toContain("1 de 2 partidas del adicional están en Contrato");
    expect(() => operar(sesion, "aprobarAdicional")).toThrow(
      "ya está en Contrato. Registre ahí lo que falta, con origen Adicional y documento AD-01,",
    );
    // The origin and the document make this handwritten row count as part of the additional.
    escribir(sesion, "contrato", { cod: "N-2", origen: "Adicional", doc: "AD-01", cbase: 0, pu: 20 });
    expect(propio(sesion)).toMatchObject({ aprobado: true, enContrato: 2 });
  });

  it("en una obra privada lleva su propia utilidad", () => {
    const sesion = obraConAdicional({ regimen: "Privado" });
    // 8 % of 200 gives the 16 of profit expected below, and the effect of the modifications must
    // reach the same total as the additional's own budget.
    escribir(sesion, "subpresupuestos", { id: propio(sesion).id, ut_pct: 0.08 });
    operar(sesion, "aprobarAdicional");
    expect(fila(sesion, "contrato", "cod", "N-1").ut_ad).toBe(0.08);
    const [documento] = incidenciaModificaciones(sesion, calcular(sesion)).docs;
    expect(documento).toMatchObject({ ut: 16, total: propio(sesion).tot });
  });

  // Each row spoils one condition of an additional that could otherwise be approved: calculation
  // version, resolution date, term or quantity. Without the term the linked overhead line fails
  // too, so that message lists two items.
  it.each([
    ["proyecto", "id", "proyecto", { version_calculo: "1" }, "Migre la obra a la versión 2"],
    [
      "modif_docs",
      "cod",
      "AD-01",
      { res_fecha: null },
      "registre en Documentos de modificación (Modificaciones) su resolución",
    ],
    [
      "modif_docs",
      "cod",
      "AD-01",
      { plazo_dias: null },
      "Antes de aprobar el adicional AD-01: gastos generales del adicional (en la pantalla Gastos generales, selector «Presupuesto» → «002 · Adicional AD-01» (cada línea que registre ahí queda con ese presupuesto)): una línea con observaciones; registre el plazo del adicional (días) en Documentos de modificación.",
    ],
    ["partidas", "cod", "N-1", { metd: 0 }, "cada partida necesita su PU (APU)"],
  ])("con %s %s %s %j se rechaza", (tabla, campo, valor, cambio, mensaje) => {
    const sesion = obraConAdicional();
    escribir(sesion, tabla, { id: fila(sesion, tabla, campo, valor).id, ...cambio });
    expect(() => operar(sesion, "aprobarAdicional")).toThrow(mensaje);
    // Still the two base rows: the refusal came before any write.
    expect(sesion.db.contar("contrato")).toBe(2);
  });
});

describe("los precios pactados", () => {
  // Before the change of base, 120 × 100 / 120 gives 100. Across it, Io is first converted with
  // the link: 100 × 100 / 125 is 80, and 120 × 80 / 120 gives 80. With no link, or with an Io of
  // zero, the result is null.
  it.each([
    [120, 100, 120, null, "2025-06", "2025-11", 100],
    // Después del cambio de base, el índice se enlaza por diciembre de 2025.
    [120, 100, 120, null, "2025-06", "2026-02", null],
    [120, 100, 120, 125, "2025-06", "2026-02", 80],
    [120, 0, 120, 125, "2025-06", "2026-02", null],
  ])("%d con Io %d, Ip %d y enlace %s, de %s a %s: %s", (pactado, io, ip, enlace, base, mes, precio) =>
    expect(deflactarPrecioPactado(pactado, io, ip, enlace, base, mes)).toBe(precio),
  );

  // The mark is accepted only if its figures reproduce the stored price, 120 × 100 / 120 = 100.
  // One cent more, no document text after the bracket, or a base month other than that of the
  // budget leaves the resource listed.
  it.each([
    [100, "[Deflactación 2025-06 2025-11 120 100 120] Acta 3", []],
    [100.01, "[Deflactación 2025-06 2025-11 120 100 120] Acta 3", ["R-C-1"]],
    [100, "[Deflactación 2025-06 2025-11 120 100 120]", ["R-C-1"]],
    [100, "[Deflactación 2025-05 2025-11 120 100 120] Acta 3", ["R-C-1"]],
  ])("a %d con «%s» faltan %j", (precio, sust, codigos) => {
    const sesion = obraDeMil({ fecha_ppto: "2025-06-30" });
    const { id } = fila(sesion, "recursos", "cod", "R-C-1");
    // The price date falls after the budget date of 30 June; otherwise the resource would be
    // skipped before its mark is read.
    escribir(sesion, "recursos", { id, precio, sust, fecha_precio: "2025-11-20" });
    // A-1 is included too, and none of its resources should appear, as only R-C-1 was given a
    // later price date.
    const hallados = recursosPactadosSinDeflactar(sesion, new Set(["C-1", "A-1"]));
    expect(hallados.map(({ cod }) => cod)).toEqual(codigos);
  });
});
