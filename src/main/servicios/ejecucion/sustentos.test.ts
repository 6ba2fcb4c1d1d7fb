/*
 * Checks that the quantity of a progress row or a contract change follows its supporting sheet
 * through adding, saving, discounting, deleting, undoing and recovering rows. Edits go through
 * operarSustento, and the results are read back from the stored quantity and from vistaSustento.
 * Direct writes with escribir skip that path, which is how the tests imitate another team's data
 * or a changed contract. Each test starts from the session rebuilt in beforeEach.
 */
import { beforeEach, describe, expect, it } from "vitest";
import type { ObraSesion } from "../../db/sesion";
import { escribir, obraVacia } from "../presupuesto-de-prueba";
import { filasPorRegistro, vistaSustento } from "./sustentos";
import type { FilaSustento } from "./sustentos-calculo";
import { lugar, operarSustento, recuperarFilaSustento } from "./sustentos-operar";

let sesion: ObraSesion;
// The dates matter: with the start on 1 March, a1 falls in period 1 and a2 in period 2, which the
// closed-period test relies on.
beforeEach(() => {
  sesion = obraVacia();
  escribir(sesion, "proyecto", { id: "proyecto", inicio: "2026-03-01", plazo: 90 });
  escribir(sesion, "partidas", { cod: "P-1", tipo: "Partida", und: "m3", desc: "Zapatas", item: "01.01" });
  escribir(
    sesion,
    "contrato",
    { cod: "P-1", und: "m3", desc: "Zapatas f'c=210", item: "01.01", cbase: 100, pu: 10 },
    { cod: "P-2", und: "kg", desc: "Acero", item: "01.02", cbase: 100, pu: 5 },
  );
  escribir(
    sesion,
    "avances",
    { id: "a1", ref: "AV-1", par: "P-1", fecha: "2026-03-10", cant: 7, estado: "Borrador" },
    { id: "a2", ref: "AV-2", par: "P-2", fecha: "2026-04-10", cant: 0, estado: "Borrador" },
  );
  escribir(sesion, "modificaciones", { id: "m1", num: "M-1", par: "P-1", cant: 5, tipo: "Adicional" });
});

const operar = (reg: string, op: string, datos: object = {}) =>
  operarSustento(sesion, { amb: reg === "m1" ? "modif" : "avance", reg, op, ...datos });
const guardar = (reg: string, ...filas: object[]) => operar(reg, "guardar", { filas });
const cant = (id: string) => sesion.db.obtener("avances", id)?.cant;
const ver = (id: string) => vistaSustento(sesion, "avance", id)!;

describe("la cantidad sigue a su planilla", () => {
  it("en un solo paso, que se deshace entero", () => {
    expect(operar("a1", "agregar")).toMatchObject({ total: null, cant: 7, avisos: [] });
    // 2 × 3 × 1.5 × 2 = 18. The blank row added just before counts towards the two rows but adds
    // nothing to the total.
    expect(guardar("a1", { largo: 2, ancho: 3, alto: 1.5, veces: 2 })).toMatchObject({ total: 18, cant: 18 });
    expect([cant("a1"), ver("a1").coincide, filasPorRegistro(sesion, "avance").get("a1")]).toEqual([
      18,
      true,
      2,
    ]);
    // One undo reverts the saved row and the quantity together, leaving the blank row from the
    // earlier step.
    sesion.deshacer();
    expect([cant("a1"), ver("a1").filas]).toEqual([7, [expect.objectContaining({ tipo: "Fila" })]]);
  });

  it("un grupo multiplica y un descuento resta", () => {
    const { id: grupo } = operar("a1", "agregar", { tipo: "Grupo", elem: "Eje A", veces: "2,5" });
    const { id: a } = operar("a1", "agregar", { grupo });
    const { id: b } = operar("a1", "agregar", { grupo });
    guardar("a1", { id: a, cdir: 10 }, { id: b, cdir: 2 });
    // The group is among the ids but is not turned into a discount: its 2.5 gives 25 for the 10
    // and -5 for the 2, so the subtotal stays positive at 20.
    expect(operar("a1", "descuento", { ids: [b, grupo], resta: true })).toMatchObject({ ok: true, cant: 20 });
    expect(ver("a1").filas.map(({ _nivel, _parcial, _subtotal }) => [_nivel, _parcial ?? _subtotal])).toEqual(
      [
        [1, 20],
        [2, 25],
        [2, -5],
      ],
    );
    // Deleting the group takes its two children with it. The emptied sheet has no total, so the
    // quantity keeps its last value instead of dropping to 0.
    expect(operar("a1", "eliminar", { ids: [grupo] })).toMatchObject({ borradas: 3, total: null, cant: 20 });
  });

  it("con filas por revisar no cambia y se avisa", () => {
    const aviso = expect.stringContaining("tiene filas por revisar");
    const { id } = operar("a2", "agregar", { tipo: "Barra" });
    expect(ver("a2")).toMatchObject({ total: null, errores: 1, forma: "acero" });
    // 9 m × 10 bars × 0.994 kg/m = 89.46.
    expect(guardar("a2", { id, largo: 9, veces: 10, diam: 'Ø 1/2"' })).toMatchObject({ total: 89.46 });
    expect(guardar("a2", { tipo: "Barra", largo: 9, diam: "otro" }).avisos).toEqual([aviso]);
    expect(cant("a2")).toBe(89.46);
  });

  it("si toma también lo que midió otro equipo, se avisa", () => {
    guardar("a1", { cdir: 15 });
    // Written past operarSustento, so the sheet now adds up to 28 while the quantity stays at 15.
    escribir(sesion, "planilla_avance", {
      reg: "a1",
      par: "P-1",
      tipo: "Fila",
      ord: 9,
      forma: "vol",
      cdir: 13,
      id: "de-otro",
    });
    expect([cant("a1"), ver("a1").coincide]).toEqual([15, false]);
    // The next save takes in the foreign 13 as well: 15 + 13 + 1 = 29, a jump the user did not
    // type and is told about.
    expect(guardar("a1", { cdir: 1 }).avisos).toEqual([expect.stringContaining("de 15.00 a 29.00")]);
    expect(operar("a1", "eliminar", { ids: ["de-otro"] })).toMatchObject({ cant: 16, avisos: [] });
  });

  it("una modificación no toma un total negativo", () => {
    const { avisos, cant } = guardar("m1", { cdir: 3, oper: "Resta" });
    expect([avisos, cant]).toEqual([[expect.stringContaining("(-3.00) no es mayor que 0")], 5]);
  });
});

it("conserva la forma y la tabla de acero con que se llenó", () => {
  guardar("a2", { tipo: "Barra", largo: 10, diam: "#4" });
  // The first save fixed 0.994 kg/m in the rows, so the new table leaves the total at 9.94 until
  // the sheet is edited. Adding even a blank row adopts 1 kg/m and gives 10.
  escribir(sesion, "proyecto", { id: "proyecto", met_acero: '{"1/2":{"kgm":1}}' });
  expect(ver("a2")).toMatchObject({
    total: 9.94,
    cambioForma: expect.stringMatching(/al editarla, toma la nueva/),
  });
  operar("a2", "agregar");
  expect(cant("a2")).toBe(10);
  const [linea] = sesion.db.listado("contrato").filter(({ cod }) => cod === "P-2");
  escribir(sesion, "contrato", { id: linea!.id, und: "m2" });
  expect(ver("a2")).toMatchObject({
    total: 10,
    cambioForma:
      "Esta planilla se llenó por acero en kg; la partida hoy se mide por área (m2) en m2. La planilla conserva su forma.",
  });
});

it.each([
  [{ diam: '2"' }, 'Diámetro no reconocido: 2".'],
  [{ tipo: "Vínculo" }, "no admite vínculos"],
  [{ id: "ajena" }, "pertenece a otra planilla"],
  [{ veces: -1 }, "Valor mayor o igual que 0"],
])("no guarda %j", (fila, mensaje) => {
  // The row with id ajena belongs to a1, so saving it under a2 must fail. After each refusal a2
  // still has no rows.
  guardar("a1", { id: "ajena", cdir: 1 });
  expect(() => guardar("a2", fila)).toThrow(mensaje);
  expect(filasPorRegistro(sesion, "avance").get("a2")).toBeUndefined();
});

it("la planilla de un período cerrado no se toca; la de una modificación, sí", () => {
  sesion.aplicarOperacion("Cerrar", { cierres: [{ per: 1, estado: "Cerrado" }] }, {});
  expect(() => guardar("a1", { cdir: 1 })).toThrow("El período 1 está cerrado");
  expect(ver("a1").bloqueado).toMatch(/se conserva como se valorizó/);
  expect(guardar("m1", { cdir: 9 })).toMatchObject({ cant: 9 });
  expect(guardar("a2", { cdir: 1 })).toMatchObject({ cant: 1 });
});

it("hace sitio entre dos filas pegadas", () => {
  const fila = (id: string, ord: number, grupo: string | null = null) => ({ id, ord, grupo }) as FilaSustento;
  const pegadas = [fila("a", 3), fila("b", 4), fila("c", 4 + 1e-7)];
  // No usable gap is left between 4 and 4 + 1e-7, so the rows are renumbered 1, 2 and 4 and the
  // new one takes 3. After a there is room, and the midpoint 3.5 needs no renumbering.
  expect(lugar(pegadas, "b")).toEqual({
    ord: 3,
    mover: [
      { id: "a", ord: 1 },
      { id: "b", ord: 2 },
      { id: "c", ord: 4 },
    ],
  });
  expect(lugar(pegadas, "a").ord).toBe(3.5);
  // Without a row to follow, the new one goes after the group's last child, between x at 2 and y
  // at 4.
  expect(lugar([fila("g", 1), fila("x", 2, "g"), fila("y", 4)], null, "g").ord).toBe(3);
});

it("recuperar la versión de una fila lleva su total a la cantidad", () => {
  guardar("a1", { id: "f1", cdir: 4 });
  // The recovered version says lin, yet the sheet stays vol: the old form of one row does not
  // change the sheet.
  recuperarFilaSustento(sesion, "planilla_avance", "f1", { reg: "a1", tipo: "Fila", cdir: 6, forma: "lin" });
  expect([cant("a1"), ver("a1").forma]).toEqual([6, "vol"]);
  // A null version means the row did not exist then, so recovering it deletes the row.
  recuperarFilaSustento(sesion, "planilla_avance", "f1", null);
  expect(filasPorRegistro(sesion, "avance").size).toBe(0);
});
