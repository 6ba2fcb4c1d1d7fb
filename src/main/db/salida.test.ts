import { beforeAll, beforeEach, describe, expect, it } from "vitest";
import { ObraDb } from "./obra-db";
import { cargarSql, type MotorSql } from "./sqlite";

const HORA = 3_600_000;
let motor: MotorSql;
let db: ObraDb;
let ahora = Date.UTC(2026, 2, 1);
const opciones = { nodeId: "aqui", appVersion: "1", now: () => ahora };
const remoto = (horas: number) => `${ahora + horas * HORA}:0000:otro`;

beforeAll(async () => void (motor = await cargarSql()));
beforeEach(() => {
  db = ObraDb.crear(motor, opciones);
  db.setMeta({ cloud_obra_id: "nube" });
});
const cola = () => db.leerOutbox(100);

describe("cola de subida", () => {
  it("una obra local no encola nada; la enlazada guarda cada cambio como quedó", () => {
    const local = ObraDb.crear(motor, opciones);
    local.escribir("partidas", { cod: "01" });
    expect([local.contarPendientes(), local.sql.valor("SELECT count(*) FROM local")]).toEqual([0, 0]);

    db.escribir("partidas", { id: "a", cod: "01" });
    db.borrarDelOutbox(cola().map(e => e.seq));
    db.escribir("partidas", { id: "a", cod: "02" });
    db.escribir("partidas", { id: "a", cod: "03" });
    db.escribir("galeria_foto", { id: "f" });
    expect(cola().map(e => [e.fila?.cod, e.instantanea?.base?.cod])).toEqual([
      ["02", "01"],
      ["03", "02"],
    ]);
    expect(db.contarPendientes()).toBe(1);
    db.borrarDelOutbox(cola().map(e => e.seq));
    // De lo que ya subió solo queda cuándo se escribió cada columna.
    expect(db.sql.valor("SELECT count(*) FROM local WHERE clave NOT LIKE 'sync_sellos%'")).toBe(0);
    expect(db.sellosDe("partidas", "a")).toMatchObject({ cod: db.hlcDe("partidas", "a") });
  });

  it("los adjuntos viajan con sus bytes, salvo los de la galería", () => {
    db.escribir("adjuntos", { id: "a", ref_tbl: "costos", bytes: Uint8Array.of(1, 2, 3) });
    db.escribir("adjuntos", { id: "b", ref_tbl: "galeria_foto" });
    const [entrada, ...otras] = cola();
    expect([entrada!.fila!.bytes, otras]).toEqual([Uint8Array.of(1, 2, 3), []]);
    expect(entrada!.instantanea).not.toHaveProperty("base");
  });

  it("lo que se escribe junto con un cierre sube como una sola operación", () => {
    db.transaccion(() => db.escribir("registro", { id: "r" }));
    db.transaccion(() => {
      db.escribir("avances", { id: "a" });
      db.transaccion(() => db.escribir("cierres", { id: "c" }));
    });
    const operaciones = cola().map(e => e.instantanea!.operacion);
    expect(operaciones).toEqual([undefined, expect.any(String), operaciones[1]]);
  });

  it("la primera subida encola toda la obra; lo que cambie después no altera lo que esperaba", () => {
    const nueva = ObraDb.crear(motor, opciones);
    nueva.escribir("partidas", { id: "a", cod: "01" });
    nueva.escribir("partidas", { id: "b", cod: "02" });
    nueva.borrar("partidas", "b");
    nueva.transaccion(() => {
      nueva.setMeta({ cloud_obra_id: "nube" });
      expect(nueva.encolarTodo()).toBe(2);
      nueva.escribir("registro", { id: "r" });
    });
    nueva.transaccion(() => nueva.escribir("partidas", { id: "a", cod: "99" }));
    expect(nueva.leerOutbox(9).map(e => [e.id, e.fila?.cod, e.deleted, e.instantanea?.operacion])).toEqual([
      ["b", "02", 1, undefined],
      ["a", "01", 0, undefined],
      ["r", undefined, 0, undefined],
      ["a", "99", 0, undefined],
    ]);
  });
});

describe("filas de la nube", () => {
  it("la misma pérdida consta una vez", () => {
    const mia = { cod: "mío" };
    const perder = (queda: object) =>
      db.registrarConflicto("partidas", "a", { ...queda }, mia, null, remoto(1), "pull");
    for (let vez = 0; vez < 2; vez++) perder({ cod: "suyo" });
    expect(db.conflictos()).toHaveLength(1);
    // De lo mismo, otra columna.
    perder({ ...mia, desc: "Zanja" });
    expect(db.conflictos()).toHaveLength(2);
  });

  it("lo que se escribe mientras se envía espera subir después", () => {
    for (const id of ["a", "b"]) db.escribir("partidas", { id, cod: "01" });
    const enviadas = ["a", "b"].map(id => db.filaNube("partidas", id)!);
    const hasta = cola().at(-1)!.seq;
    db.escribir("partidas", { id: "b", cod: "02" });
    db.subieron(enviadas, hasta, 1);
    expect(db.listado("partidas").map(({ cod }) => cod)).toEqual(["01", "02"]);
    expect(db.pendientes()).toMatchObject([{ id: "b", base: { data: { cod: "01" } } }]);
  });
});

it("una instantánea ilegible no impide abrir la obra, y su fila también se corrige", () => {
  ahora += 48 * HORA;
  db.escribir("partidas", { id: "a" });
  ahora -= 48 * HORA;
  db.setLocal(`sync_fila:${cola()[0]!.seq}`, "{");
  const abierta = ObraDb.abrir(motor, db.exportar(), opciones);
  abierta.realinear();
  expect([abierta.relojAdelantado?.filas, abierta.hlcDe("partidas", "a")! < remoto(1)]).toEqual([1, true]);
});

it("un reloj adelantado se corrige solo en lo que todavía no subió, y no en lo que está subiendo", () => {
  ahora += 48 * HORA;
  for (const id of ["subida", "enviando", "pendiente"]) db.escribir("partidas", { id });
  ahora -= 48 * HORA;
  const [subida, enviando] = cola();
  db.borrarDelOutbox([subida!.seq]);
  db.setLocal(
    "sync_envio_pendiente",
    JSON.stringify({
      filas: [{ tbl: "partidas", id: "enviando", hlc: enviando!.hlc }],
      seqs: [enviando!.seq],
    }),
  );
  expect(db.realinear()).toBe(1);
  const adelantados = ["subida", "enviando", "pendiente"].filter(
    id => db.hlcDe("partidas", id)! > remoto(24),
  );
  expect(adelantados).toEqual(["subida", "enviando"]);
  expect(cola().map(e => e.hlc > remoto(24))).toEqual([true, false]);
  expect(db.escribir("partidas", { id: "nueva" }).id && db.hlcDe("partidas", "nueva")! < remoto(1)).toBe(
    true,
  );
});

it("lo que se corrige sigue siendo más nuevo que lo que su autor veía, aunque eso también estuviera adelantado", () => {
  const visto = remoto(20);
  db.escribirRemota("partidas", "a", visto, false, { metd: 10 });
  ahora += 72 * HORA;
  db.escribir("partidas", { id: "a", metd: 41 });
  ahora -= 72 * HORA;
  db.realinear();
  expect(db.hlcDe("partidas", "a")! > visto).toBe(true);
});

it("con la fecha del equipo atrasada, lo que se escribe sigue siendo más nuevo que lo que ya subió", () => {
  db.escribir("partidas", { id: "a", metd: 10 });
  db.borrarDelOutbox(cola().map(({ seq }) => seq));
  ahora += HORA;
  db.escribir("partidas", { id: "b", metd: 20 });
  const [subida, pendiente] = ["a", "b"].map(id => db.hlcDe("partidas", id)!);
  ahora -= 5 * 365 * 24 * HORA;
  const atrasada = ObraDb.abrir(motor, db.exportar(), opciones);
  expect([atrasada.relojAdelantado, atrasada.hlcDe("partidas", "b")]).toEqual([null, pendiente]);
  atrasada.escribir("partidas", { id: "a", metd: 11 });
  expect(atrasada.hlcDe("partidas", "a")! > subida!).toBe(true);
});
