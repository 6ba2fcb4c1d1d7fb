import { beforeAll, beforeEach, describe, expect, it } from "vitest";
import { ObraDb } from "./obra-db";
import { cargarSql, type MotorSql } from "./sqlite";

const HORA = 3_600_000;
let motor: MotorSql;
let db: ObraDb;
let ahora = Date.UTC(2026, 2, 1);
const opciones = { nodeId: "aqui", appVersion: "1", now: () => ahora };
const remoto = (horas: number) => `${ahora + horas * HORA}:0000:otro`;
const subirTodo = (hasta = Number(db.sql.valor("SELECT max(seq) FROM outbox"))) =>
  db.subieron(
    db.pendientes().map(({ tbl, id }) => db.filaNube(tbl, id)!),
    hasta,
  );

beforeAll(async () => void (motor = await cargarSql()));
beforeEach(() => {
  db = ObraDb.crear(motor, opciones);
  db.setMeta({ cloud_obra_id: "nube" });
});

describe("lo que espera subir", () => {
  it("una obra local no lleva nada; la compartida, cada fila una vez con lo que el servidor conoce", () => {
    const local = ObraDb.crear(motor, opciones);
    local.escribir("partidas", { cod: "01" });
    expect(local.contarPendientes()).toBe(0);

    db.escribir("partidas", { id: "a", cod: "01" });
    subirTodo();
    for (const cod of ["02", "03"]) db.escribir("partidas", { id: "a", cod });
    db.escribir("galeria_foto", { id: "f" });
    db.escribir("adjuntos", { id: "de-galeria", ref_tbl: "galeria_foto" });
    expect(db.pendientes()).toMatchObject([{ id: "a", clase: "cambio", base: { data: { cod: "01" } } }]);
  });

  it("de lo que se escribe mientras sube, el servidor conoce lo que subió", () => {
    db.escribir("partidas", { id: "a", cod: "01" });
    const [enviada, hasta] = [
      db.filaNube("partidas", "a")!,
      Number(db.sql.valor("SELECT max(seq) FROM outbox")),
    ];
    db.escribir("partidas", { id: "a", cod: "02" });
    db.subieron([enviada], hasta);
    expect(db.pendientes()).toMatchObject([{ id: "a", clase: "cambio", base: { data: { cod: "01" } } }]);
  });

  it("lo que se escribe junto con un cierre entra o no entra con él", () => {
    db.transaccion(() => db.escribir("registro", { id: "r" }));
    db.transaccion(() => {
      db.escribir("avances", { id: "a" });
      db.transaccion(() => db.escribir("cierres", { id: "c" }));
    });
    const [sola, ...juntas] = db.pendientes().map(({ operaciones }) => operaciones);
    expect([sola, juntas]).toEqual([[], [[expect.any(String)], juntas[0]]]);
  });

  it("al compartir la obra espera entera, también lo borrado y lo que se cambie antes de que suba", () => {
    const nueva = ObraDb.crear(motor, opciones);
    for (const id of ["a", "b"]) nueva.escribir("partidas", { id });
    nueva.borrar("partidas", "b");
    nueva.setMeta({ cloud_obra_id: "nube" });
    expect(nueva.encolarTodo()).toBe(2);
    nueva.escribir("partidas", { id: "a", cod: "99" });
    expect(nueva.pendientes().map(({ id, clase, base }) => [id, clase, base])).toEqual([
      ["b", "entera", null],
      ["a", "entera", null],
    ]);
  });
});

it("la misma pérdida consta una vez", () => {
  const mia = { cod: "mío" };
  const perder = (queda: object) =>
    db.registrarConflicto("partidas", "a", { ...queda }, mia, null, remoto(1), "");
  for (let vez = 0; vez < 2; vez++) perder({ cod: "suyo" });
  expect(db.conflictos()).toHaveLength(1);
  // De lo mismo, otra columna.
  perder({ ...mia, desc: "Zanja" });
  expect(db.conflictos()).toHaveLength(2);
});

describe("con el reloj adelantado", () => {
  const adelantado = (hacer: () => void, horas = 48) => {
    ahora += horas * HORA;
    hacer();
    ahora -= horas * HORA;
  };

  it("se corrige solo lo que todavía no subió, con cada columna", () => {
    adelantado(() => db.escribir("partidas", { id: "subida" }));
    subirTodo();
    adelantado(() => {
      db.escribir("partidas", { id: "subida", cod: "01" });
      db.escribir("partidas", { id: "pendiente" });
    });
    db.escribirRemota("partidas", "ajena", remoto(48), false, {});
    expect(db.realinear()).toBe(2);
    const tarde = ["subida", "pendiente", "ajena"].filter(id => db.hlcDe("partidas", id)! > remoto(24));
    // La que ya subió sigue a lo que el servidor tiene.
    expect(tarde).toEqual(["subida", "ajena"]);
    expect(
      db.escribir("partidas", { id: "nueva" }).id && db.hlcDe("partidas", "pendiente")! < remoto(1),
    ).toBe(true);
  });

  it("lo que se corrige sigue siendo más nuevo que lo que su autor veía, aunque eso también estuviera adelantado", () => {
    const visto = remoto(20);
    db.escribirRemota("partidas", "a", visto, false, { metd: 10 });
    adelantado(() => db.escribir("partidas", { id: "a", metd: 41 }), 72);
    db.realinear();
    expect(db.hlcDe("partidas", "a")! > visto).toBe(true);
    expect(db.sellosDe("partidas", "a")!.metd! < remoto(24)).toBe(true);
  });

  it("y con la fecha atrasada, lo que se escribe es más nuevo que lo que ya subió", () => {
    db.escribir("partidas", { id: "a", metd: 10 });
    subirTodo();
    ahora += HORA;
    db.escribir("partidas", { id: "b", metd: 20 });
    const [subida, pendiente] = ["a", "b"].map(id => db.hlcDe("partidas", id)!);
    ahora -= 5 * 365 * 24 * HORA;
    const atrasada = ObraDb.abrir(motor, db.exportar(), opciones);
    expect([atrasada.relojAdelantado, atrasada.hlcDe("partidas", "b")]).toEqual([null, pendiente]);
    atrasada.escribir("partidas", { id: "a", metd: 11 });
    expect(atrasada.hlcDe("partidas", "a")! > subida!).toBe(true);
  });
});
