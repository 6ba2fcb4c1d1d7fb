/*
 * Checks the life of programme versions against a test work: saving, approving and restoring them,
 * the 80 % rule, and the warnings given about the programme. The first block goes through
 * operarVersiones and then reads the tables or a new calculation. The second feeds the controls a
 * hand-made result, so that its figures sit right on the threshold. The last looks for fragments
 * of the warning texts under different projects, tables and dates. The tests share one context and
 * open their own sesion, and the helpers calculate again after every edit, because results are not
 * updated by themselves.
 */
import { rmSync } from "node:fs";
import { compute } from "@marevia/engine/compute";
import { closePeriod } from "@marevia/engine/ops/cierres";
import { afterAll, beforeAll, describe, expect, it } from "vitest";
import { contextoDePrueba } from "../../../../pruebas/sesion-de-prueba";
import type { ObraSesion } from "../../db/sesion";
import { abrirObra, type Tablas } from "../../puente/obra-de-prueba";
import { armarInput } from "../entrada";
import type { Pedido } from "../operaciones";
import { resultadoDePrueba } from "../resultado-de-prueba";
import { estaBajo80, indicadores80 } from "./indicadores-80";
import { vistaVersiones } from "./programa-actualizacion";
import { controlesPrograma } from "./programa-controles";
import { leerSnapshot, versionesVigentes } from "./programa-versiones";
import { operarVersiones } from "./programa-versiones-operar";

/**
 * Filled in once before the tests run; abrir takes it to create works, and the folder behind it is
 * deleted at the end.
 */
let ctx: Awaited<ReturnType<typeof contextoDePrueba>>;
beforeAll(async () => {
  ctx = await contextoDePrueba();
});
afterAll(() => rmSync(ctx.raiz, { recursive: true, force: true }));

/**
 * A few days after March ends, so period 1 is over and can be closed.
 */
const HOY = "2024-04-05";
/**
 * The tables passed in are added to the project; for the rest, the tests count on what abrirObra
 * provides, such as two tramos worth 5000 and 6666. The regime can be replaced through proyecto.
 */
const abrir = (proyecto: object = {}, tablas: object = {}) =>
  abrirObra(ctx, { proyecto: [{ regimen: "Ley 32069", ...proyecto }], ...tablas } as Tablas);
const calcular = (sesion: ObraSesion) => compute(armarInput(sesion), { hoy: HOY });
/**
 * Calculates right before operating, so the operation gets a result that matches the current rows.
 */
const operar = (sesion: ObraSesion, datos: Pedido) => operarVersiones(sesion, calcular(sesion), datos, HOY);
const versiones = ({ db }: ObraSesion) => db.listado("programa_version");
/**
 * Returns the id of the last row, which is the new version because saved rows are added at the end
 * of the list.
 */
const guardar = (sesion: ObraSesion, datos: Pedido = {}) => {
  operar(sesion, { op: "guardar", ...datos });
  return versiones(sesion).at(-1)!.id;
};
/**
 * Confirms directly. Tests that look at the question call operar without confirmado.
 */
const aprobar = (sesion: ObraSesion, id: string) => operar(sesion, { op: "aprobar", id, confirmado: true });
/**
 * Applies the rows that closePeriod returns. A refused closing throws here, so that it is not
 * taken for a failure of what the test checks.
 */
const cerrarPrimero = (sesion: ObraSesion) => {
  const cierre = closePeriod(armarInput(sesion), 1, { fecha: "2024-04-02T10:00:00-05:00", usuario: "Ana" });
  if (!cierre.ok) throw new Error(cierre.mensaje);
  sesion.aplicarOperacion("Cerrar", cierre.upserts, cierre.deletes);
};
/**
 * The direct cost programmed in each of the first three periods, used to compare the programme
 * before and after an operation.
 */
const programado = (sesion: ObraSesion) =>
  calcular(sesion)
    .calendario.slice(0, 3)
    .map(({ cdp }) => cdp);

describe("las versiones del programa", () => {
  it("se guardan con el primer código libre y lo programado", () => {
    // The lowercase v1 takes up number 1 just as V1 would, and V3 is taken, so the free one is 2.
    // The accelerated version has its own series and starts at AC-1.
    const sesion = abrir({}, { programa_version: [{ cod: "v1" }, { cod: "V3" }] });
    expect(operar(sesion, { op: "guardar" })).toMatchObject({
      mensaje: "Se guardó la versión V2 (Contractual) con 2 tramos y un CD programado de 11,666.00.",
    });
    guardar(sesion, { tipo: "Acelerado (R 207)" });
    expect(versiones(sesion).map(({ cod }) => cod)).toEqual(["v1", "V3", "V2", "AC-1"]);
  });

  // Approving has to go through the operation, which also retires the previous version. Editing
  // the cell would skip that step, so both states are refused there, while Presentada is accepted
  // and does not prevent a later approval.
  it("no se aprueban en la celda, que dejaría dos vigentes", () => {
    const sesion = abrir();
    aprobar(sesion, guardar(sesion));
    const id = guardar(sesion);
    for (const estado of ["Aprobada", "Reemplazada"])
      expect(() => sesion.guardarFilas("programa_version", [{ id, estado }])).toThrow("use «Aprobar»");
    sesion.guardarFilas("programa_version", [{ id, estado: "Presentada" }]);
    aprobar(sesion, id);
    expect(versiones(sesion).map(({ estado }) => estado)).toEqual(["Reemplazada", "Aprobada"]);
  });

  it("con un período cerrado piden el documento que las origina", () => {
    const sesion = abrir({}, { cierres: [{ per: 1, estado: "Cerrado" }] });
    expect(() => guardar(sesion)).toThrow("necesita el documento que la origina");
    // The refusal comes before the write, so the list stays empty.
    expect(versiones(sesion)).toEqual([]);
    guardar(sesion, { doc: "AD-01" });
    // Without confirmado the reply is a question. Period 1 is closed, so the version governs from
    // max(1, 1 + 1) = 2.
    expect(operar(sesion, { op: "aprobar", id: versiones(sesion)[0]!.id })).toMatchObject({
      ok: false,
      confirmar: expect.stringContaining(
        "Rige desde el período 2; los períodos cerrados conservan lo programado",
      ),
    });
  });

  it("la aprobada reemplaza a la anterior y congela la tabla de ese momento", () => {
    const sesion = abrir();
    const primera = guardar(sesion);
    aprobar(sesion, primera);
    // Saved before the tramo is edited, so that the draft and the table differ when approval is
    // requested.
    const segunda = guardar(sesion);
    const [tramo] = sesion.db.listado("programa");
    sesion.guardarFilas("programa", [{ id: tramo!.id, dur: 1 }]);
    // The question must mention both effects: the table changed since V2 was saved, and V1 will be
    // replaced.
    expect(operar(sesion, { op: "aprobar", id: segunda })).toMatchObject({
      confirmar: expect.stringMatching(
        /cambió después de guardar V2 \(2 tramos al guardarla\).* V1 pasa a «Reemplazada»\.$/,
      ),
    });
    aprobar(sesion, segunda);
    expect(versiones(sesion).map(({ estado }) => estado)).toEqual(["Reemplazada", "Aprobada"]);
    expect(versionesVigentes(sesion).vigente!.cod).toBe("V2");
    // The duration is the edited one: the snapshot was taken at approval, not when the draft was
    // saved.
    expect(leerSnapshot(versiones(sesion)[1]!)!.tramos[0]!.dur).toBe(1);
    // The early exit for versions already approved does not cover a replaced one, which has to end
    // in an error instead of coming back into force.
    expect(() => aprobar(sesion, primera)).toThrow(
      "La versión V1 del programa está reemplazada: no se edita.",
    );
  });

  it("congelado, un adicional no mueve lo programado hasta aprobar otra; restaurar lo devuelve al céntimo", () => {
    const sesion = abrir({ prog_congelado: "Sí", prog_reparto: "Por días calendario" });
    const primera = guardar(sesion);
    aprobar(sesion, primera);
    const antes = programado(sesion);
    // A function and not a value, because the amounts are read again after each operation.
    const montos = () => sesion.db.listado("programa").map(({ monto_fijo }) => monto_fijo);
    expect(montos()).toEqual([5000, 6666]);

    const contrato = sesion.db.listado("contrato")[0]!;
    // Raises the metrado of the first partida to 150. With frozen amounts, what is programmed
    // stays at 5000 until another version is approved.
    sesion.aplicarOperacion("Adicional", { contrato: [{ id: contrato.id, cbase: 150 }] }, {});
    expect(programado(sesion)).toEqual(antes);
    // The new approval pins the amounts again: 150 units give 7500 instead of 5000, and the other
    // tramo does not move.
    aprobar(sesion, guardar(sesion));
    expect(montos()).toEqual([7500, 6666]);
    expect(programado(sesion)).not.toEqual(antes);

    // The first version is replaced by now, yet its amounts return because it was approved once.
    // The comparison is exact, with no tolerance.
    operar(sesion, { op: "restaurar", id: primera, confirmado: true });
    expect(montos()).toEqual([5000, 6666]);
    expect(programado(sesion)).toEqual(antes);
  });

  it("no se restaura con partidas que el contrato perdió, ni una acelerada", () => {
    const sesion = abrir();
    const id = guardar(sesion);
    // Both versions are saved while partida A is still in the contract; it is removed afterwards
    // so that the first one can no longer be restored.
    const acelerada = guardar(sesion, { tipo: "Acelerado (R 207)" });
    const [a] = sesion.db.listado("contrato");
    sesion.aplicarOperacion("Quitar", {}, { contrato: [a!.id] });
    const programa = sesion.db.listado("programa");
    // Neither call carries confirmado, and both throw all the same: these checks come before the
    // question.
    expect(() => operar(sesion, { op: "restaurar", id })).toThrow(
      "La versión V1 programa una partida que el contrato ya no tiene (A)",
    );
    expect(() => operar(sesion, { op: "restaurar", id: acelerada })).toThrow(
      "no se usa como programa vigente",
    );
    // toBe compares the array itself, not its contents, so it would fail even if the table had
    // been rewritten with equal rows.
    expect(sesion.db.listado("programa")).toBe(programa);
  });

  it("un contenido dañado cuenta como ninguno", () => {
    // The text is cut off halfway and cannot be parsed. Approval must give the usual message
    // instead of a parsing error, and the view must show the version with null figures.
    const sesion = abrir(
      {},
      { programa_version: [{ id: "v", cod: "V1", estado: "Borrador", snapshot: '{"cd":[' }] },
    );
    expect(() => operar(sesion, { op: "aprobar", id: "v" })).toThrow(
      "La versión no tiene contenido congelado.",
    );
    expect(vistaVersiones(sesion, calcular(sesion)).versiones[0]).toMatchObject({
      total: null,
      tramos: null,
    });
  });
});

describe("la regla del 80 %", () => {
  // Direct cost, gg and ut add up to 110,000, that is 1.1 times the direct cost. The 50,000
  // programmed by default therefore equal a valuation of 55,000, and 80 % of that is the 44,000
  // used below.
  const vigente = { cd: 100_000, gg: 7_000, ut: 3_000 };
  const resultado = (v: number, cdpa = 50_000) =>
    resultadoDePrueba({
      presupuesto: { vigente },
      cierre: { periodo: 1 },
      calendario: [{ per: 1, cdpa, cdea: v, v, fin: "2024-03-31" }],
    });
  const BASE = { base80: "Valorización sin IGV", prog_congelado: "No" };
  // The figures come from the hand-made result and not from the engine; the session contributes
  // the project, the suspensions and the versions. The programme table is empty unless a test
  // passes one.
  const delAvance = (v: number, proyecto: object = BASE, tablas: object = {}) =>
    controlesPrograma(abrir(proyecto, { programa: [], ...tablas }), resultado(v), HOY);

  it("un 80 % exacto no manda acelerar; un céntimo menos, sí", () => {
    // In floating point, 44,000 over 55,000 comes out slightly below 0.8. The control must still
    // treat it as a full 80 %, so the comparison needs a tolerance.
    expect(indicadores80(abrir(BASE), resultado(44_000))[0]!.ia).toBeLessThan(0.8);
    expect(delAvance(44_000)).toEqual([]);
    // 43,999.99 is 79.99998 %. Rounded it would read 80.00 % next to an order to accelerate, so
    // the text has to show 79.99.
    expect(delAvance(43_999.99)).toMatchObject([
      {
        comprobacion: expect.stringMatching(
          /^Valorizado acumulado 79\.99 % .* \(RLGCP 207\.1\)\. Registre la orden/,
        ),
        criterio: "≥ 80 %",
      },
    ]);
    // A difference of 1e-12 counts as noise and 0.7999 as a real shortfall. Without an indicator
    // there is nothing to order.
    expect([null, undefined, 0.8, 0.8 - 1e-12, 0.7999].map(estaBajo80)).toEqual([
      false,
      false,
      false,
      false,
      true,
    ]);
  });

  // The suspension has no restart date, so it is still open. An advance of 100 against 55,000
  // would call for acceleration, but the single control returned asks for the restart programme.
  it("durante una suspensión se pide el programa del reinicio", () => {
    const suspensiones = [{ cod: "SU-01", f_ini: "2024-03-20" }];
    expect(delAvance(100, BASE, { suspensiones })).toMatchObject([{ criterio: "Programa del reinicio" }]);
  });

  // The restart version is approved two days before the restart, which must count as having it.
  // The accelerated one is dated 20 March, so AMPLIADO comes after it as declared here and before
  // it in the case that moves its date to the 10th.
  const SUSPENSION = { cod: "SU-01", f_ini: "2024-03-01", f_reinicio: "2024-03-20" };
  const REINICIO = { cod: "V2", tipo: "Reinicio tras suspensión", f_aprobacion: "2024-03-18" };
  const ACELERADO = { cod: "AC-1", tipo: "Acelerado (R 207)", f_aprobacion: "2024-03-20" };
  const AMPLIADO = { cod: "V3", tipo: "Actualizado por ampliación", f_aprobacion: "2024-03-25" };
  const aprobada = { estado: "Aprobada" };
  const reemplazada = { estado: "Reemplazada" };
  // The last value says whether the order to accelerate is expected. It is when no accelerated
  // programme is in force, because it was replaced or a later programme took over, and it is not
  // while one governs or awaits approval. The doubled percent sign prints a single one in the
  // title.
  it.each([
    ["con el reinicio reemplazado por otra versión", [{ ...REINICIO, ...reemplazada }], true],
    ["con un acelerado reemplazado", [{ ...ACELERADO, ...reemplazada }], true],
    [
      "con un programa posterior al acelerado",
      [
        { ...ACELERADO, ...aprobada },
        { ...AMPLIADO, ...aprobada },
      ],
      true,
    ],
    [
      "con el acelerado en vigor",
      [
        { ...AMPLIADO, ...reemplazada, f_aprobacion: "2024-03-10" },
        { ...ACELERADO, ...aprobada },
      ],
      false,
    ],
    ["con uno ordenado que espera su aprobación", [{ ...ACELERADO, estado: "Presentada" }], false],
  ])("si un avance del 20 %% manda acelerar, %s", (_, conVersiones, ordena) => {
    // The suspension is added just for the case with a restart version; in the others it would
    // bring in the request for a restart programme.
    const suspensiones = conVersiones.some(({ tipo }) => tipo === REINICIO.tipo) ? [SUSPENSION] : [];
    const textos = delAvance(11_000, BASE, { suspensiones, programa_version: conVersiones }).map(
      c => c.comprobacion,
    );
    expect(textos.some(texto => texto.includes("ordena por el cuaderno"))).toBe(ordena);
  });

  // The same progress gives two readings: 44,000 over the 50,000 of direct cost is 88 %, and over
  // the 55,000 of valuation it is 80 %. With no base chosen, the text must carry both.
  it("sin base elegida se dan las dos cifras", () => {
    expect(delAvance(44_000, { prog_congelado: "No", base80: null })[0]!.comprobacion).toContain(
      "criterio anterior: 88.00 % al período 1); el RLGCP 207.1 compara la valorización acumulada ejecutada con la programada (con la valorización sin IGV: 80.00 %)",
    );
  });

  it("sin nada programado no hay indicador; el acelerado rige desde su período", () => {
    // Amounts per period, not accumulated. At period 2 the accelerated programme adds up to 10,000
    // + 20,000 = 30,000, and the 15,000 executed are half of it. The sum starts at period 1
    // although the version governs from 2, and in period 1 its figures stay null.
    const cd = [10_000, 20_000, 30_000];
    const acelerado = {
      cod: "AC-1",
      tipo: "Acelerado (R 207)",
      estado: "Aprobada",
      desde: 2,
      snapshot: JSON.stringify({ cd, tramos: [] }),
    };
    const sesion = abrir({ base80: null }, { programa_version: [acelerado] });
    // With nothing programmed the quotient would divide by zero, hence the null indicator in both
    // periods.
    const r = resultadoDePrueba({
      calendario: [
        { per: 1, cdpa: 0, cdea: 15_000 },
        { per: 2, cdpa: 0, cdea: 15_000 },
      ],
    });
    expect(indicadores80(sesion, r).slice(0, 2)).toMatchObject([
      { ia: null, cdProgAcel: null, iaAcel: null },
      { ia: null, cdProgAcel: 30_000, iaAcel: 0.5 },
    ]);
  });
});

describe("lo que se dice del programa", () => {
  const CRITERIOS = { prog_congelado: "No", base80: "Costo directo" };
  // hoy reaches the controls alone; the calculation keeps the fixed date. That way a case can move
  // the day on which a deadline is judged without changing the figures. A table in tablas takes
  // the place of the default, including the empty avances.
  const textos = (proyecto: object, tablas: object = {}, hoy = HOY) => {
    const sesion = abrir({ ...CRITERIOS, ...proyecto }, { avances: [], ...tablas });
    return controlesPrograma(sesion, calcular(sesion), hoy).map(({ comprobacion }) => comprobacion);
  };
  // An approved version with no snapshot: enough for the cases that look at dates and states.
  const version = { cod: "V1", estado: "Aprobada", f_aprobacion: "2024-03-05" };
  const acelerado = { cod: "AC-1", tipo: "Acelerado (R 207)", estado: "Borrador" };

  it("un programa en tramos que solo difiere por los redondeos está al día", () => {
    // Splits a partida into two consecutive months whose shares add up to 1.
    const partes = (cod: string, pct: number) => [
      { par: cod, ini: 1, dur: 1, pct },
      { par: cod, ini: 2, dur: 1, pct: 1 - pct },
    ];
    const contrato = ["A", "B", "C", "D"].map(cod => ({
      item: `01.${cod}`,
      cod,
      desc: cod,
      und: "m",
      cbase: 1,
      pu: 10.01,
      origen: "Base",
      estado: "Aprobado",
      fecha: "2024-02-10",
      doc: "C",
    }));
    // Half of 10.01 is 5.005, which has no exact amount in cents. Rounding each half can shift a
    // partida by a cent, and the four partidas repeat it; that difference must not be reported.
    const programa = contrato.flatMap(({ cod }) => partes(cod, 0.5));
    const texto = expect.stringContaining("El programado acumulado al término");
    expect(textos({}, { contrato, programa })).not.toContainEqual(texto);
    // Dropping the first two tramos leaves partida A out entirely: 30.03 programmed of 40.04, a
    // real gap that must be reported.
    expect(textos({}, { contrato, programa: programa.slice(2) })).toContainEqual(texto);
    // The same gap in a terminated contract produces no warnings at all.
    expect(textos({ estado_obra: "Resuelta" }, { contrato, programa: programa.slice(2) })).toEqual([]);

    // Valorizada entera, ya no hay períodos en que repartir lo que faltó.
    const hecho = { fecha: "2024-03-20", cant: 1, estado: "Aprobado", doc: "Planilla" };
    const avances = contrato.map(({ cod }) => ({ ...hecho, par: cod, ref: cod }));
    const terminada = abrir(CRITERIOS, { contrato, programa: programa.slice(2), avances });
    cerrarPrimero(terminada);
    // Confirms the starting point: the four partidas of 10.01 are valued in full and closed.
    expect(calcular(terminada).liquidacion.valores.valorizadoCerrado).toBe(40.04);
    expect(controlesPrograma(terminada, calcular(terminada), HOY)).not.toContainEqual(
      expect.objectContaining({ texto }),
    );
  });

  it("con un mes cerrado basta repartir el saldo con los decimales del porcentaje", () => {
    const sesion = abrir();
    cerrarPrimero(sesion);
    const mas = { num: "1", tipo: "Mayor metrado", par: "A", cant: 50, doc: "MM-01", fecha: "2024-04-03" };
    sesion.aplicarOperacion("Mayor metrado", { modificaciones: [{ ...mas, estado: "Aprobado" }] }, {});
    const [a] = sesion.db.listado("programa");
    // De A ya se programaron 1666.67 de 7500.
    const alRepartir = (pct: number) => {
      // The first tramo stays in the closed month and the second carries the balance over periods
      // 2 and 3. The id "saldo" is the same in both calls, so the second replaces that row instead
      // of adding a third tramo.
      const tramos = [
        { id: a!.id, dur: 1, pct: 1 - pct },
        { id: "saldo", par: "A", ini: 2, dur: 2, pct },
      ];
      sesion.aplicarOperacion("Repartir", { programa: tramos }, {});
      return controlesPrograma(sesion, calcular(sesion), HOY).map(({ comprobacion }) => comprobacion);
    };
    const texto = expect.stringContaining("El programado acumulado al término");
    // The balance is 5833.33 of 7500, or 0.77778. With four decimals, 0.7778 gives 5833.50 and is
    // 0.17 off, which is accepted; 0.7768 gives 5826 and is more than 7 short, which is reported.
    expect(alRepartir(0.7778)).not.toContainEqual(texto);
    expect(alRepartir(0.7768)).toContainEqual(texto);
  });

  it("lo que un mes cerrado programó de una partida que después se redujo no pide repartir nada", () => {
    // A is programmed whole in March, which is then closed with its 5000. The deduction of 10
    // units leaves A below that amount, so the accumulated programme exceeds the contract, but
    // what a closed month programmed can no longer be redistributed.
    const sesion = abrir(CRITERIOS, {
      avances: [],
      programa: [
        { par: "A", ini: 1, dur: 1 },
        { par: "B", ini: 2, dur: 1 },
      ],
    });
    cerrarPrimero(sesion);
    const menos = { num: "1", tipo: "Deductivo", par: "A", cant: 10, doc: "RD-01", fecha: "2024-04-03" };
    sesion.aplicarOperacion("Deductivo", { modificaciones: [{ ...menos, estado: "Aprobado" }] }, {});
    const dicho = controlesPrograma(sesion, calcular(sesion), HOY).map(({ comprobacion }) => comprobacion);
    expect(dicho).not.toContainEqual(expect.stringContaining("El programado acumulado al término"));
  });

  // Each row gives a name, the project, the tables, the day of the control and a fragment of the
  // expected text. The dates sit on the edges of the deadlines: 8 March is fifteen working days
  // after 16 February, 20 March is the seventh working day after 11 March, and the accelerated
  // programme is on time on 1 April and overdue on the 2nd. A suspension restarted on 20 March is
  // shown as ending on the 19th.
  it.each<[string, object, object, string, string]>([
    ["sin versiones", {}, {}, HOY, "El programa no tiene versiones registradas"],
    [
      "sin criterio",
      { prog_congelado: null },
      {},
      HOY,
      "El programa se reprograma solo al aprobar modificaciones",
    ],
    ["congelado sin versión", { prog_congelado: "Sí" }, {}, HOY, "Programa congelado sin versión aprobada"],
    // El 12 de marzo es martes: cinco días calendario después del 7.
    [
      "sin actualizar",
      {},
      {
        programa_version: [version],
        modif_docs: [{ cod: "AD-01", tipo: "Adicional", res_fecha: "2024-03-07" }],
      },
      HOY,
      "El programa no se actualizó después de AD-01 (aprobado el 07/03/2024): el contratista lo presenta en 5 días (hasta el 12/03/2024), el supervisor opina en 5 días (RLGCP 192.1). Guarde la versión «Actualizado por modificación» y apruébela",
    ],
    [
      "ampliación en la Ley 30225",
      { regimen: "Ley 30225" },
      {
        programa_version: [version],
        ampliaciones: [{ cod: "AP-01", estado: "Aprobada", res_fecha: "2024-03-08" }],
      },
      HOY,
      "después de AP-01 (aprobada el 08/03/2024): el contratista presenta la programación CPM y el calendario actualizados en 7 días desde la notificación de la aprobación (hasta el 15/03/2024)",
    ],
    [
      "aprobación ficta",
      {},
      {
        programa_version: [version],
        ampliaciones: [{ cod: "AP-01", estado: "Aprobada (ficta)", f_solicitud: "2024-02-16", dias_sol: 5 }],
      },
      HOY,
      "El programa no se actualizó después de AP-01 (aprobado el 08/03/2024)",
    ],
    [
      "cerrado con otra versión",
      {},
      {
        programa_version: [{ ...version, desde: 2 }],
        cierres: [{ per: 1, estado: "Cerrado", prog_version: "x" }],
      },
      HOY,
      "Período 1 (cerrado): se controló con la versión (ya no registrada) del programa; hoy rige la versión V1, desde el período 2.",
    ],
    [
      "reiniciada sin programa",
      {},
      {
        programa_version: [version],
        suspensiones: [{ cod: "SU-01", f_ini: "2024-03-10", f_reinicio: "2024-03-20" }],
      },
      HOY,
      "Reiniciado el plazo tras la suspensión SU-01 (10/03/2024 al 19/03/2024)",
    ],
    [
      "acelerado sin orden",
      {},
      { programa_version: [acelerado] },
      HOY,
      "Programa acelerado AC-1: registre la fecha de la orden",
    ],
    // Siete días después del 22 de marzo es Viernes Santo.
    [
      "acelerado por presentar",
      {},
      { programa_version: [{ ...acelerado, f_supuesto: "2024-03-22" }] },
      "2024-04-01",
      "Programa acelerado AC-1: presentación hasta el 01/04/2024 (RLGCP 207.2)",
    ],
    [
      "acelerado vencido",
      {},
      { programa_version: [{ ...acelerado, f_supuesto: "2024-03-22" }] },
      "2024-04-02",
      "Programa acelerado AC-1: venció el plazo de presentación (01/04/2024, 7 días desde la orden)",
    ],
    [
      "acelerado sin respuesta",
      {},
      {
        programa_version: [
          { ...acelerado, f_supuesto: "2024-03-04", f_presenta: "2024-03-08", f_opinion: "2024-03-11" },
        ],
      },
      HOY,
      "Programa acelerado AC-1: la entidad no lo observó hasta el 20/03/2024: se considera aprobado (RLGCP 207.2)",
    ],
  ])("%s", (_, proyecto, tablas, hoy, texto) => {
    // Looks for one text among those returned, since a case can trigger other warnings as well.
    expect(textos(proyecto, tablas, hoy)).toContainEqual(expect.stringContaining(texto));
  });

  it("hasta el día del reinicio no se dice que el plazo se reinició", () => {
    const suspensiones = [{ cod: "SU-01", f_ini: "2024-03-10", f_reinicio: "2024-03-20" }];
    const reiniciado = (hoy: string) =>
      textos({}, { suspensiones }, hoy).some(texto => texto.startsWith("Reiniciado el plazo"));
    // The restart date is the first day that counts: the warning is absent on the 19th and present
    // on the 20th.
    expect([reiniciado("2024-03-19"), reiniciado("2024-03-20")]).toEqual([false, true]);
  });

  it("una tabla distinta de la versión vigente se nota; reordenada, no", () => {
    const sesion = abrir(CRITERIOS);
    aprobar(sesion, guardar(sesion));
    // Counts the warnings about a table that differs from the version in force, calculating again
    // on each call.
    const distinta = () =>
      controlesPrograma(sesion, calcular(sesion), HOY).filter(({ comprobacion: texto }) =>
        texto.startsWith("La tabla Programa no es"),
      ).length;
    const [a, b] = sesion.db.listado("programa");
    // Swapping the rows changes their order but not their content, so it must not count as a
    // change of programme.
    sesion.reordenar("programa", [b!.id, a!.id]);
    expect(distinta()).toBe(0);
    // Moving the tramo changes its start and duration, and that does differ from the approved
    // snapshot.
    sesion.guardarFilas("programa", [{ id: a!.id, ini: 2, dur: 2 }]);
    expect(distinta()).toBe(1);
  });
});

it("en una obra atrasada, un adicional se programa en el mes en que se hace", () => {
  // Period 4 is June. The work is marked as delayed and corte reaches that month, so a tramo
  // starting there has to be accepted.
  const sesion = abrir({ obra_atrasada: "Sí", corte: 4, reaj_atraso: null });
  // The partida enters the contract with a base of 0; its 10 units come from the modification
  // below.
  const adicional = { cod: "X", item: "02", desc: "Muro", und: "m3", cbase: 0, pu: 100 };
  const aprobado = { origen: "Adicional", doc: "AD-01", fecha: "2024-05-28", estado: "Aprobado", gg_ad: 0.2 };
  const avance = {
    ref: "AV-9",
    fecha: "2024-06-10",
    par: "X",
    cant: 10,
    estado: "Aprobado",
    doc: "Planilla",
  };
  const cantidad = { num: "1", tipo: "Adicional", par: "X", cant: 10, doc: "AD-01", fecha: "2024-05-28" };
  const indices = [1, 2].map(num => ({ num, per: 4, valor: 230 }));
  sesion.aplicarOperacion(
    "Adicional",
    {
      ...{ contrato: [{ ...adicional, ...aprobado }], avances: [avance], reajuste_indice: indices },
      modificaciones: [{ ...cantidad, estado: "Aprobado" }],
      programa: [{ par: "X", ini: 4, dur: 1 }],
    },
    {},
  );
  // Does not use calcular, whose date is in April: the June progress is looked at from 1 July.
  const r = compute(armarInput(sesion), { hoy: "2024-07-01" });
  // The two tramos the work starts with plus the one for X.
  expect(r.programa.map(({ est }) => est)).toEqual(["OK", "OK", "OK"]);
  // The 10 units at 100 give the 1000 executed in June, even though the month counts as delayed.
  expect(r.calendario[3]).toMatchObject({ estado: "Atraso", cde: 1000, neto: expect.any(Number) });
  const textos = controlesPrograma(sesion, r, "2024-07-01").map(({ comprobacion }) => comprobacion);
  expect(textos).not.toContainEqual(expect.stringContaining("El programado acumulado"));
  // Un mes al que la obra no llegó sigue fuera del plazo.
  sesion.guardarFilas("programa", [{ id: sesion.db.listado("programa").at(-1)!.id, ini: 5 }]);
  expect(calcular(sesion).programa.at(-1)!.est).toContain("dentro del plazo vigente");
});
