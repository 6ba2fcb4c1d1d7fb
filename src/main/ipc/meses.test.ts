// Lo que se escribe después de cerrar un mes, celda por celda, como lo guarda la grilla.
import { afterEach, beforeEach, describe, expect, it } from "vitest";
import { type CanalesDePrueba, canalesDePrueba } from "../../../pruebas/canales-de-prueba";
import type { ObraSesion } from "../db/sesion";
import { llenarObra } from "../puente/obra-de-prueba";
import type { Vistas } from "../puente/vistas/index";
import { cuadroF01 } from "../servicios/cierre/liquidacion-f01";
import { montoContratado } from "../servicios/contrato/oferta";

/**
 * Both variables are refilled before each test, so the helpers below read them at call time and
 * must not be used outside a test.
 */
let prueba: CanalesDePrueba;
let sesion: ObraSesion;
beforeEach(async () => {
  prueba = await canalesDePrueba();
  sesion = await prueba.abrirObra();
  const proyecto = {
    ...{ regimen: "Ley 32069", bloq_planos: "No", ded_ad: "No" },
    ...{ tasa_interes: 0.08, ret: 0.05 },
  } as const;
  // These project values feed figures checked later: the 8 % rate gives the interest on a late
  // payment, and the 5 % is the retention that the final settlement returns.
  llenarObra(sesion, { proyecto: [proyecto] });
});
afterEach(async () => {
  await prueba.app.cerrarTodo();
  prueba.escritorio.limpiar();
});

/** Cada celda se guarda sola; la primera crea la fila. */
async function escribir(tabla: string, id: string, celdas: object): Promise<void> {
  // The cells go one after another in the order of the object's keys, and each save is its own
  // undo step. Several tests depend on both: reordering the keys changes what is admitted and what
  // an undo removes.
  for (const [campo, valor] of Object.entries(celdas))
    await prueba.pedir("datos:guardar", { tabla, filas: [{ id, [campo]: valor }] });
}
/**
 * The closing request carries no period, so the cut-off is written first to say which month is
 * meant.
 */
async function cerrar(per: number): Promise<void> {
  await escribir("proyecto", "proyecto", { corte: per });
  await prueba.pedir("ops:cerrarPeriodo", {});
}
/**
 * Uses invocar, whose reply carries ok and error, so a refusal can be examined. Without confirmado
 * the reply may be a question instead of a reopening.
 */
const reabrir = (confirmado = false) =>
  prueba.invocar<{ confirmar?: string }>("ops:reabrirUltimo", {
    ...{ motivo: "Un dato", confirmacion: "REABRIR", confirmado },
  });
/**
 * A complete confirmed payment. Cases that need another concept, reference or period spread this
 * object first and put their own values after it.
 */
const cobro = (per: number, importe: unknown) => ({
  ...{ importe, per, concepto: "Valorización", fecha: "2024-06-20", ref: "C1", doc: "F-1" },
  estado: "Confirmado",
});
/**
 * A function and not a stored value, so each check asks the engine for its result after the latest
 * write.
 */
const r = () => prueba.ventana.motor!.resultado();

describe("una celda que espera a otra de su fila no se escribe dos veces", () => {
  // The key order is the point of these three rows: the date, the amount and the status come
  // before the cell that makes them admissible. Here 20 March falls in the closed month, and
  // posterior arrives last.
  const tarde = { ref: "CO-9", fecha: "2024-03-20", importe: 850, doc: "F-9", posterior: "Sí" };
  const multada = { supuesto: "Cuaderno", per: 1, monto: 300, doc: "Carta 8" };
  const anulada = { cod: "AD-09", estado: "Anulado", motivo_anula: "Laudo" };
  /** En el orden de las columnas; devuelve las que no se admitieron al escribirlas. */
  async function rechazadas(tabla: string, fila: object): Promise<string[]> {
    const campos: string[] = [];
    for (const [campo, valor] of Object.entries(fila)) {
      // A refused cell must not stop the row, so the call uses invocar and the loop goes on to the
      // next column.
      const { ok } = await prueba.invocar("datos:guardar", { tabla, filas: [{ id: "x", [campo]: valor }] });
      if (!ok) campos.push(campo);
    }
    return campos;
  }

  it.each([
    ["el monto de una penalidad, a su documento", "penalidades", multada, "monto"],
    ["la fecha de un costo que llegó tarde, a que sea un ajuste posterior", "costos", tarde, "fecha"],
    ["la anulación de un documento, a su motivo", "modif_docs", anulada, "estado"],
  ] as const)("%s; y se deshacen juntas", async (_, tabla, fila, espera) => {
    await cerrar(1);
    // One cell is refused when written, yet the whole row is stored at the end: the cell it was
    // waiting for brings it in without being typed again.
    expect(await rechazadas(tabla, fila)).toEqual([espera]);
    expect(sesion.db.obtener(tabla, "x")).toMatchObject(fila);
    await prueba.pedir("datos:deshacer");
    // The last key is the cell that unlocked the other. A single undo has to empty both, or the
    // row would keep a value that was admitted thanks to something no longer there.
    const [ultimo] = Object.keys(fila).slice(-1);
    expect(sesion.db.obtener(tabla, "x")).toMatchObject({ [espera]: null, [ultimo!]: null });
  });

  it("si después se escribió otra cosa en ella, queda lo último", async () => {
    await cerrar(1);
    // Without posterior the March date is refused and left waiting. An April date is then written,
    // so when posterior arrives the waiting March date must not replace it.
    const { posterior, ...antes } = tarde;
    await rechazadas("costos", antes);
    await escribir("costos", "x", { fecha: "2024-04-03", posterior });
    expect(sesion.db.obtener("costos", "x")).toMatchObject({ fecha: "2024-04-03", posterior });
  });

  it("quien pasó a otra fila no lo ve entrar después", async () => {
    await cerrar(1);
    const { posterior, ...antes } = tarde;
    await rechazadas("costos", antes);
    // Writing in another row drops the waiting date. Back in the first row, posterior is saved
    // alone and the date stays null.
    await escribir("costos", "otra", { ref: "CO-10" });
    await escribir("costos", "x", { posterior });
    expect(sesion.db.obtener("costos", "x")).toMatchObject({ fecha: null, posterior });
  });

  it("lo que ningún otro dato haría admitir no entra después", async () => {
    await cerrar(1);
    await escribir("costos", "x", { fecha: "2024-04-03" });
    // The March date is refused over an April one already stored. A "No" in posterior does not
    // make it admissible, so April remains.
    expect(await rechazadas("costos", { fecha: "2024-03-20", posterior: "No" })).toEqual(["fecha"]);
    expect(sesion.db.obtener("costos", "x")).toMatchObject({ fecha: "2024-04-03", posterior: "No" });
  });
});

it("una valorización presentada no se reabre, aunque su trámite siga en Borrador", async () => {
  await cerrar(1);
  // This operation provides the valuation rows, so the list read next has a first element.
  await prueba.pedir("valorizacion:operar", { op: "filas" });
  const { id, estado } = sesion.db.listado("val_estado")[0]!;
  expect(estado).toBe("Borrador");
  // The presentation date alone is written and the status stays in Borrador, so the refusal has to
  // come from the date.
  await escribir("val_estado", id, { f_presenta: "2024-04-02" });
  expect(await reabrir()).toMatchObject({
    ok: false,
    error: expect.stringContaining("está presentada ante la entidad"),
  });
});

it("el cobro tardío de una valorización tiene su vencimiento y su interés, y ya no deja reabrirla", async () => {
  await cerrar(1);
  await escribir("cobros", "c", cobro(1, 2000));
  // With no presentation date recorded there is nothing to count the term from, so the due date
  // starts as null.
  expect(sesion.db.obtener("cobros", "c")).toMatchObject({ vence: null });
  expect(await reabrir()).toMatchObject({
    ok: false,
    error: expect.stringContaining("ya se cobró (2,000.00)"),
  });

  // La presentación se registra después: el plazo sale de ella.
  await escribir("val_estado", "t", { per: 1, f_presenta: "2024-04-02" });
  const interes = r().liquidacion.valores.interesesLegales;
  // From the due date, 30 April, to the payment, 20 June, there are 51 days. At 8 % a year over
  // 360 days, 2,000 yields about 21.92.
  expect(interes).toBeCloseTo(2000 * (1.08 ** (51 / 360) - 1), 2);
  const vence = () => sesion.db.obtener("cobros", "c")!.vence;
  expect(vence()).toBe("2024-04-30");
  // Writing an unrelated cell of the same payment must not move its due date or its interest.
  await escribir("cobros", "c", { pagador: "Entidad" });
  expect(r().liquidacion.valores.interesesLegales).toBe(interes);

  // Corregida la presentación, el vencimiento la sigue, y se deshacen juntos.
  await escribir("val_estado", "t", { f_presenta: "2024-05-02" });
  // The due date was worked out from the presentation, not typed, so it moves with it: presented
  // on 2 April it is 30 April, presented on 2 May it is 31 May.
  expect(vence()).toBe("2024-05-31");
  await prueba.pedir("datos:deshacer");
  expect([sesion.db.obtener("val_estado", "t")!.f_presenta, vence()]).toEqual(["2024-04-02", "2024-04-30"]);
  // El que pone el usuario queda, también si lo vacía.
  for (const escrito of ["2024-06-10", null]) {
    await escribir("cobros", "c", { vence: escrito });
    await escribir("cobros", "c", { doc: `F-${escrito}` });
    // The presentation date really changes in both rounds, to May and then back to April, so a due
    // date that was still calculated would move. The typed one stays, and so does the emptied one.
    await escribir("val_estado", "t", { f_presenta: escrito ? "2024-05-02" : "2024-04-02" });
    expect(vence()).toBe(escrito);
  }
});

it("al reabrir se dice cuánto cambia por lo que se registró después", async () => {
  await cerrar(1);
  await cerrar(2);
  // Nothing was recorded after the closing, so the month reopens at once and without a question.
  expect(await reabrir()).toMatchObject({ ok: true, data: { mensaje: expect.any(String) } });
  await cerrar(2);
  // Written straight to the database, without going through the channel. The advance is dated in
  // March, and it is what makes the recalculated figures differ from the closed ones.
  sesion.db.escribir("proyecto", { id: "proyecto", ad_dir: 1000, fecha_ad_dir: "2024-03-05" });
  const respuesta = JSON.stringify(await reabrir());
  expect(respuesta).toContain("¿Reabrir de todos modos?");
  // The question shows the net amount before and after, both with two decimals, without tying the
  // test to particular figures.
  expect(respuesta).toMatch(/neto [\d,]+\.\d\d → [\d,]+\.\d\d/);
});

it("en dólares, un mes conserva su tipo de cambio aunque se reabra, y el siguiente también", async () => {
  const dolares = { moneda: "USD", tipo_cambio: 3.7, detraccion: 0.04, pen_modo: "En cada valorización" };
  sesion.db.escribir("proyecto", { id: "proyecto", ...dolares });
  const multa = { tipo: "Otra penalidad", supuesto: "Cuaderno", doc: "Carta 8", fecha: "2024-03-20" };
  // The penalty is a formula in soles, so its amount in dollars depends on the exchange rate of
  // its month. That makes it a good witness of which rate was applied.
  const deMediaDecima = { ...multa, formula: "UIT × cantidad", valor: 0.05 };
  await escribir("penalidades", "p1", { ...deMediaDecima, per: 1 });
  await cerrar(1);
  const mes = (per: number) => {
    const { tot, detr, pen, abono } = r().calendario[per - 1]!;
    return { tot, detr, pen, abono };
  };
  // The figures as closed at 3.70 are kept here to be compared again after the rate changes, after
  // the reopening and after the second closing.
  const presentado = mes(1);
  // 0.05 × 5,150 ÷ 3.70, y el 4 % en soles enteros.
  expect(presentado).toMatchObject({
    pen: 69.59,
    detr: Math.round((Math.round(Number(presentado.tot) * 3.7 * 0.04) / 3.7) * 100) / 100,
  });

  await escribir("proyecto", "proyecto", { tipo_cambio: 3.9, corte: 2 });
  await escribir("penalidades", "p2", { ...deMediaDecima, per: 2 });
  const siguiente = mes(2);
  // The same 257.50 soles at 3.90 give 66.03 dollars, against 69.59 in the first month.
  expect(siguiente.pen).toBe(66.03);
  const otras = r().liquidacion.valores.otrasPenalidades;
  // The sum of 69.59 and 66.03: the settlement adds the penalties at the rate of their own month.
  // With 3.90 for both it would be about 132.05.
  expect(otras).toBe(135.62);

  // The message names the rate of the reopened month, and its figures must equal those first
  // closed although the project had moved on to 3.90.
  expect(await reabrir()).toMatchObject({ data: { mensaje: expect.stringContaining("3.700") } });
  expect(mes(1)).toEqual(presentado);
  await cerrar(1);
  await escribir("proyecto", "proyecto", { corte: 2 });
  // After closing the first month again and returning the cut-off to the second, both months and
  // the settlement total must be what they were before the reopening.
  expect([mes(1), mes(2), r().liquidacion.valores.otrasPenalidades]).toEqual([presentado, siguiente, otras]);
});

it("en dólares, al reabrir un mes de una obra compartida sigue el tipo de cambio que otro puede haber escrito, y se dice", async () => {
  sesion.db.escribir("proyecto", { id: "proyecto", moneda: "USD", tipo_cambio: 3.7 });
  await cerrar(1);
  await escribir("proyecto", "proyecto", { tipo_cambio: 3.9 });
  // The work becomes a shared one after the rate has changed. The reopening then leaves 3.9 in the
  // project, and the message names both rates, the month's first.
  sesion.db.setMeta({ cloud_obra_id: "puente" });
  sesion.db.setLocal("rol_nube", "propietario");
  expect(await reabrir()).toMatchObject({ data: { mensaje: expect.stringMatching(/3\.700.*3\.900/) } });
  expect(sesion.db.obtener("proyecto", "proyecto")).toMatchObject({ tipo_cambio: 3.9 });
});

it("lo que el contratista devuelve salda la liquidación", async () => {
  for (const per of [1, 2, 3]) await cerrar(per);
  // Paying the deposit of the three months leaves the retention as the pending item, and the next
  // payment returns it.
  for (const { per, abono } of r().calendario.slice(0, 3))
    await escribir("cobros", `c${per}`, { ...cobro(per, abono), ref: `C${per}` });
  const retenido = r().liquidacion.valores.retencionPendiente;
  await escribir("cobros", "dev", { ...cobro(1, retenido), concepto: "Devolución de retención" });
  // The 3,000 penalty is charged at settlement, when everything else has been paid, so the balance
  // turns negative: the contractor is the one who owes.
  await escribir("penalidades", "p", { tipo: "Otra penalidad", monto: 3000, momento: "Liquidación" });
  const saldo = () => cuadroF01(sesion, r(), "2024-09-01").saldo;
  // Taken before the payment, because the same figure is used as the entity's balance and as the
  // amount paid.
  const antes = saldo();
  expect(antes).toBeLessThan(0);
  // La entidad liquidó lo mismo, y lo sigue diciendo el trámite después del pago.
  await escribir("liquidacion_tramite", "t", { f_presenta: "2024-09-02", saldo_entidad: antes });
  const revision = async () => JSON.stringify(await prueba.pedir("calc:vista", { vista: "revision" }));
  // The amount is negative, since money goes back to the entity, and the period is null because
  // the payment belongs to no month.
  await escribir("cobros", "fin", { ...cobro(1, antes), per: null, concepto: "Liquidación" });
  expect([saldo(), r().liquidacion.valores.saldoPorCobrar]).toEqual([0, 0]);
  // The entity's figure stays at the old balance although the current one is now 0. The review
  // must not report that as a difference.
  expect(await revision()).not.toContain("difiere del calculado");
});

it.each([
  [0, 0],
  [300, 0],
  [300, 50],
])(
  "el pago final devuelve la retención, menos %d de penalidades y más %d de otros conceptos, y nada queda pendiente",
  async (monto, otro) => {
    // A zero means that the row is not written at all, so the first case has neither penalty nor
    // extra concept.
    if (monto) await escribir("penalidades", "p", { tipo: "Otra penalidad", monto, momento: "Liquidación" });
    const indemnizacion = { concepto: "Indemnización reconocida", a_favor: "Contratista", igv: "No" };
    if (otro) await escribir("liq_conceptos", "i", { ...indemnizacion, monto: otro });
    for (const per of [1, 2, 3]) await cerrar(per);
    for (const { per, neto } of r().calendario.slice(0, 3))
      await escribir("cobros", `c${per}`, { ...cobro(per, neto), ref: `C${per}` });
    const { saldo } = cuadroF01(sesion, r(), "2024-09-01");
    // The procedure already says "Pagada" before the payment exists; the sheet must still answer
    // "Pendiente" until the money is recorded.
    await escribir("liquidacion_tramite", "t", { f_presenta: "2024-09-02", estado: "Pagada" });
    const hoja = async () => {
      const vista = await prueba.pedir<{ datos: Vistas["liquidacion"] }>("calc:vista", {
        vista: "liquidacion",
      });
      const { estado, filas } = vista.datos.liquidacion;
      const valores = ["retencionesDevueltas", "retencionPendiente", "saldoPorCobrar"].map(
        buscada => filas.find(({ clave }) => clave === buscada)!.valor,
      );
      // Just the word before the colon is kept, so the check does not depend on the explanation
      // that follows it.
      return [estado.split(":")[0], ...valores];
    };
    const { retenciones } = r().liquidacion.valores;
    // Before the payment the whole retention is pending. Writing 0 - monto gives 0 in the first
    // case, where -monto would give -0, which toEqual tells apart from 0. The 50 of the third case
    // does not alter this line.
    expect(await hoja()).toEqual(["Pendiente", 0, retenciones, 0 - monto]);
    await escribir("cobros", "fin", { ...cobro(1, saldo), per: null, concepto: "Liquidación" });
    // One payment for the net balance must count the retention as returned in full, even when the
    // amount paid was lower because of the penalty.
    expect(await hoja()).toEqual(["Conciliado", retenciones, 0, 0]);
    const { retencionPorDevolver, conciliacion, diferenciaMotor } = cuadroF01(sesion, r(), "2024-09-01");
    // The settlement table has to agree with the sheet: no retention left to return, no amount in
    // its first reconciliation line and no difference from the engine.
    expect([retencionPorDevolver, conciliacion[0]!.importe, diferenciaMotor]).toEqual([0, 0, 0]);
  },
);

it.each(["con", "sin"])(
  "una adenda que cambia las tasas no cambia por cuánto se firmó el contrato, %s oferta registrada",
  async oferta => {
    // The signed amount is read before any change, so later results are compared with the starting
    // total.
    const firmado = Number(r().presupuesto.original.tot);
    if (oferta === "con") await escribir("proyecto", "proyecto", { oferta_monto: firmado });
    await cerrar(1);
    // Two addenda in a row, at 20 % and at 25 %. With just one, taking the total before the latest
    // addendum for the signed one would go unnoticed.
    for (const gg of [0.2, 0.25]) {
      const adenda = { ambito: "parametros", doc: `Adenda ${gg}`, motivo: "Gastos generales" };
      // The change to the rate is made between opening the contract changes and ending them, with
      // the same addendum data in both calls.
      await prueba.pedir("contrato:cambios", { ...adenda, confirmado: true });
      await escribir("proyecto", "proyecto", { gg });
      await prueba.pedir("contrato:cambios", { ...adenda, terminar: true });
    }
    // Confirms that the addenda did raise the current budget; otherwise an unchanged signed amount
    // would prove nothing.
    expect(r().presupuesto.vigente.tot).toBeGreaterThan(firmado);
    expect(montoContratado(sesion, r())).toBe(firmado);
    // Passes the confirmation in advance, so the reopening does not stop at a question. Closing
    // the month again must not take the new rates as those signed.
    await reabrir(true);
    await cerrar(1);
    expect(montoContratado(sesion, r())).toBe(firmado);
  },
);

it("un contrato resuelto queda conciliado cuando se paga su liquidación", async () => {
  await cerrar(1);
  await escribir("cobros", "c1", cobro(1, r().calendario[0]!.neto));
  const { retencionPendiente } = r().liquidacion.valores;
  // With the net amount and the retention paid nothing is owed, so what remains to be seen is
  // whether the state of the work decides.
  await escribir("cobros", "c2", { ...cobro(1, retencionPendiente), concepto: "Devolución de retención" });
  const estado = async () =>
    (await prueba.pedir<{ datos: Vistas["liquidacion"] }>("calc:vista", { vista: "liquidacion" })).datos
      .liquidacion.estado;
  // Mientras la obra sigue, que no se deba nada no la termina.
  expect(await estado()).toMatch(/^Pendiente/);
  // Two writes lead to the reconciled state: the work is marked as resolved and its settlement as
  // paid.
  await escribir("proyecto", "proyecto", { estado_obra: "Resuelta" });
  await escribir("liquidacion_tramite", "t", { estado: "Pagada" });
  expect(await estado()).toMatch(/^Conciliado/);
});

it("el IGV que retuvo el cliente se cuenta una vez, aunque su comprobante se registre como un cobro", async () => {
  // Detraction and retention are set to 0, so the gap between the net amount and the deposit is
  // the withheld IGV alone.
  await escribir("proyecto", "proyecto", { ret_igv: "Sí", detraccion: 0, ret: 0 });
  await cerrar(1);
  const { abono, neto } = r().calendario[0]!;
  // El cierre muestra lo que va del neto al abono.
  const { datos } = await prueba.pedir<{ datos: Vistas["cierre"] }>("calc:vista", { vista: "cierre" });
  // The closing view has to explain that gap: the net amount less the withheld IGV gives the
  // deposit.
  expect(Number(neto) - Number(datos.pago?.rigv)).toBeCloseTo(Number(abono), 2);
  // Two separate figures for the same balance, one from the settlement table and one from the
  // engine, which must agree at each step.
  const saldos = () => [cuadroF01(sesion, r(), "2024-09-01").saldo, r().liquidacion.valores.saldoPorCobrar];
  await escribir("cobros", "c1", cobro(1, abono));
  // The deposit alone settles the account, so the withheld tax already counts as received before
  // its receipt is recorded.
  expect(saldos()).toEqual([0, 0]);
  const retenido = Math.round((Number(neto) - Number(abono)) * 100) / 100;
  // If nothing had been withheld, the second payment would be zero and the last check would pass
  // without testing anything.
  expect(retenido).toBeGreaterThan(0);
  await escribir("cobros", "c2", { ...cobro(1, retenido), ref: "C2", doc: "Comprobante de retención" });
  // Recording the receipt as a payment must not count the tax again: a double count would leave
  // the balances below zero.
  expect(saldos()).toEqual([0, 0]);
});

it("los borradores se nombran antes de cerrar, y el que quedó atrás pasa a un mes abierto", async () => {
  for (const { id, fecha } of sesion.db.listado("avances"))
    if (fecha!.startsWith("2024-03")) await escribir("avances", id, { estado: "Borrador" });
  // También el que mide cero: su planilla lo ofrece aprobar con los demás.
  await escribir("avances", sesion.db.listado("avances")[1]!.id, { cant: 0 });
  const vista = () => prueba.pedir<{ datos: Vistas["cierre"] }>("calc:vista", { vista: "cierre" });
  // The draft that measures zero is among the 2 counted. toEqual also fixes the order and allows
  // no further notice.
  expect((await vista()).datos.avisos).toEqual([
    "2 avances en borrador no entrarán en esta valorización",
    "El período 1 no tiene avances aprobados: se cerraría sin nada valorizado",
  ]);
  // The notices do not prevent the closing, and the drafts stay behind with March dates.
  await cerrar(1);
  const { id } = sesion.db.listado("avances")[0]!;
  // Changing just the quantity leaves the row in the closed month, so it is refused with its own
  // code.
  expect(await prueba.invocar("datos:guardar", { tabla: "avances", filas: [{ id, cant: 5 }] })).toMatchObject(
    {
      ok: false,
      codigo: "periodo_cerrado",
    },
  );
  // The date goes first: once the row is in April, an open month, its approval can be admitted.
  await escribir("avances", id, { fecha: "2024-04-02", estado: "Aprobado" });
  expect(r().liquidacion.abiertos[0]!.cd).toBeGreaterThan(0);
});

it("antes de cerrar se lee que la penalidad del mes no se descuenta en su valorización", async () => {
  const avisos = async (pen_modo: string) => {
    // The same penalty is looked at under both modes, so what makes the notice appear or go is the
    // mode alone.
    await escribir("proyecto", "proyecto", { pen_modo });
    return (await prueba.pedir<{ datos: Vistas["cierre"] }>("calc:vista", { vista: "cierre" })).datos.avisos;
  };
  await escribir("penalidades", "p1", { per: 1, monto: 500, momento: "Valorización" });
  // The partial match is shared by the positive and the negative check; toContainEqual is needed
  // because toContain would not apply it.
  const enLaLiquidacion = expect.stringContaining("(S/ 500.00) no se descuentan en esta valorización");
  expect(await avisos("En la liquidación")).toContainEqual(enLaLiquidacion);
  expect(await avisos("En cada valorización")).not.toContainEqual(enLaLiquidacion);
});

it("antes de cerrar se lee lo que el reajuste hace solo, y la regla del atraso se elige mientras no retuvo", async () => {
  const avisos = async () =>
    (await prueba.pedir<{ datos: Vistas["cierre"] }>("calc:vista", { vista: "cierre" })).datos.avisos;
  // Goes through invocar because the last choice of the test is expected to be refused.
  const elegir = (reaj_atraso: string | null) =>
    prueba.invocar("datos:guardar", { tabla: "proyecto", filas: [{ id: "proyecto", reaj_atraso }] });
  // Marzo y abril se atrasaron un poco, y mayo terminó la obra.
  for (const per of [1, 2]) await cerrar(per);
  // The cut-off moves to May without closing it, so the notices read next are those of a month
  // about to close.
  await escribir("proyecto", "proyecto", { corte: 3 });
  const retiene = expect.stringMatching(
    /^Se retienen S\/ 48\.55 del reajuste por atraso, con la regla «Tope.*\)$/,
  );
  // The array holds one element, so this also says that no other notice is given.
  expect(await avisos()).toEqual([retiene]);
  const fila = { cod: "AD-1", desc: "Baranda", und: "m", cbase: 0, pu: 5, item: "03", estado: "Aprobado" };
  const adicional = { id: "ad", ...fila, doc: "AD-1", fecha: "2024-05-04", origen: "Adicional" };
  await prueba.invocar("datos:guardar", { tabla: "contrato", filas: [adicional] });
  // Lo que falta en el programa no se nombra si este mes no se valoriza.
  expect(await avisos()).toEqual([retiene]);
  // Removes the additional item again, so the steps that follow start from the same contract as
  // before.
  await prueba.invocar("datos:deshacer", {});
  await elegir("No aplicar");
  const tipo = sesion.db.listado("reajuste_tipo").find(({ per }) => per === 3)!;
  await escribir("reajuste_tipo", tipo.id, { tipo: null });
  // With the rule set to "No aplicar" the retention notice is gone, and emptying the month's type
  // leaves the one about the provisional closing.
  expect(await avisos()).toEqual([expect.stringContaining("se cierra como «Provisional»")]);

  await elegir(null);
  await cerrar(3);
  // The rule went back to null before the third month was closed, so that closing did retain. From
  // then on the choice is refused.
  expect(await elegir("No aplicar")).toMatchObject({ error: expect.stringContaining("en obras atrasadas»") });
});

it("un avance aprobado con observaciones no es un mes sin avances", async () => {
  const { id } = sesion.db.listado("avances")[0]!;
  // The quantity is large enough to draw an observation: the month is not ready to close, yet it
  // must not be described as having no progress.
  await escribir("avances", id, { cant: 5000 });
  const { datos } = await prueba.pedir<{ datos: Vistas["cierre"] }>("calc:vista", { vista: "cierre" });
  expect(datos).toMatchObject({ cierre: { listo: false }, avisos: [] });
});

it("los gastos generales desagregados con el contrato ya aprobado no siguen después al presupuesto", async () => {
  // The rate is left null so that the overheads come from the detailed lines and not from a fixed
  // percentage.
  await escribir("proyecto", "proyecto", { gg_modo: "Desagregado", gg: null });
  const { id: recurso } = sesion.db.listado("recursos")[0]!;
  const total = () => r().presupuesto.original.sub;
  const antes = total();
  for (const linea of ["g1", "g2"])
    await escribir("gg_desagregado", linea, { tipo: "Fijo", desc: linea, und: "glb", cant: 1, pu: 500 });
  const firmado = total();
  // Two lines of 1 × 500 add 1,000 to the subtotal.
  expect(firmado).toBeCloseTo(Number(antes) + 1000, 2);

  await escribir("recursos", recurso, { precio: 60 });
  // A new resource price would alter the budget that the overheads are measured against, but the
  // approved total must not move.
  expect(total()).toBe(firmado);
  // The first undo takes back the price and the second the unit price of the second line, the last
  // cell written there. One line of 500 remains.
  for (const _ of [1, 2]) await prueba.pedir("datos:deshacer");
  expect(total()).toBeCloseTo(Number(antes) + 500, 2);
  // A single redo restores the second line but not the price, so the total is again the one
  // signed.
  await prueba.pedir("datos:rehacer");

  await cerrar(1);
  await escribir("gg_desagregado", "g1", { pu: 900 });
  await escribir("recursos", recurso, { precio: 70 });
  // With the month closed, neither a dearer overhead line nor another resource price changes the
  // original total.
  expect(total()).toBe(firmado);
  // The exact message shows that the reopening went through without asking about changed figures.
  expect(await reabrir()).toMatchObject({ data: { mensaje: "Período 1 reabierto." } });
});

it("un mes que se cerró sin tener escrita la tasa de sus gastos generales la conserva", async () => {
  await escribir("proyecto", "proyecto", { gg_modo: "Desagregado", gg: null });
  await escribir("gg_desagregado", "g", { tipo: "Fijo", desc: "Oficina", und: "glb", cant: 1, pu: 1000 });
  await cerrar(1);
  // Así lo dejaban los archivos anteriores.
  const { id, bases_fad } = sesion.db.listado("cierres")[0]!;
  // The closing keeps its parameters as JSON inside a text column. The destructuring takes the
  // rate out and leaves the rest, after checking that there was one to remove.
  const { gg, ...parametros } = JSON.parse(bases_fad!)["~par"];
  expect(gg).toBeGreaterThan(0);
  sesion.db.escribir("cierres", {
    id,
    bases_fad: JSON.stringify({ ...JSON.parse(bases_fad!), "~par": parametros }),
  });
  // The project's rate is emptied too, so the engine cannot take it from there instead of working
  // it out.
  sesion.db.escribir("proyecto", { id: "proyecto", gg: null });
  // Reads the original subtotal and two values for each of the first three months, so a shift in
  // any of them shows.
  const leer = () => [
    r().presupuesto.original.sub,
    r()
      .calendario.slice(0, 3)
      .map(({ v, rsug }) => [v, rsug]),
  ];
  const antes = leer();
  // If the missing rate were worked out again from current prices, this change would alter the
  // figures just read.
  await escribir("recursos", sesion.db.listado("recursos")[0]!.id, { precio: 70 });
  expect(leer()).toEqual(antes);
});

it("lo que la liquidación consentida ya resolvió no se sigue pidiendo", async () => {
  // Amortization is manual and none is recorded, so the advance of 1,000 still has a balance when
  // the three months are closed.
  await escribir("proyecto", "proyecto", { ad_dir: 1000, amort: "Manual", control_tipo: "Supervisor" });
  for (const per of [1, 2, 3]) await cerrar(per);
  await escribir("recepcion", "r", { f_recepcion: "2024-06-10" });
  await escribir("liquidacion_tramite", "l", { f_presenta: "2024-07-01" });
  const pide = async () => {
    const { datos } = await prueba.pedir<{ datos: Vistas["revision"] }>("calc:vista", { vista: "revision" });
    // Reduces the review to two subjects: checks in another state are dropped, and those whose
    // text does not match give undefined, which the last filter removes.
    return datos.revision.checks
      .filter(({ estado }) => estado === "Revisar")
      .map(({ comprobacion }) => /^Saldo de adelantos|propios cálculos/.exec(comprobacion)?.[0])
      .filter(Boolean);
  };
  // The second text comes twice because two separate checks contain it. Having them here first
  // gives meaning to the empty list after the consent date is written.
  expect(await pide()).toEqual(["Saldo de adelantos", "propios cálculos", "propios cálculos"]);
  await escribir("liquidacion_tramite", "l", { f_consentida: "2024-07-20" });
  expect(await pide()).toEqual([]);
});
