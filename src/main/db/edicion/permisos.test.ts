/*
 * Checks who may write in a work and under which documented permits, against a real in-memory
 * ObraDb rather than mocks. The cases go from permits and their precedence to the author, the role
 * and the indices fixed by a closing. Permits and author belong to each ObraDb instance, so the
 * new one made before every test starts with none.
 */
import { beforeAll, beforeEach, expect, it, test } from "vitest";
import { ObraDb } from "../filas/obra-db";
import { cargarSql, type MotorSql } from "../filas/sqlite";
import {
  autorDe,
  comprobarRolDeEscritura,
  concederPermiso,
  conPermisoAcotado,
  factorIneiProtegido,
  fijarAutor,
  indiceProtegido,
  permisoPara,
  retirarPermiso,
  verificarRol,
} from "./permisos";

let motor: MotorSql;
let db: ObraDb;
beforeAll(async () => void (motor = await cargarSql()));
beforeEach(() => void (db = ObraDb.crear(motor, { nodeId: "prueba", appVersion: "1" })));

test("el permiso de parámetros cubre todo; uno acotado, lo suyo y mientras corre", () => {
  const docs = () => [permisoPara(db, "proyecto", "plazo")?.doc, permisoPara(db, "contrato")?.doc];
  const con = (doc: string, cubre: object, fn: () => void) =>
    conPermisoAcotado(db, { doc, motivo: "m", ...cubre }, fn);
  // The inner permit covers only plazo, so there the latest one wins while contrato still falls to
  // the outer one.
  con("fuera", { campos: ["plazo"], tablas: ["contrato"] }, () => {
    expect(() =>
      con("dentro", { campos: ["plazo"] }, () => {
        expect(docs()).toEqual(["dentro", "fuera"]);
        // The failure must still remove the inner permit; otherwise the next check would go on
        // seeing "dentro" for plazo.
        throw new Error("falla");
      }),
    ).toThrow("falla");
    expect(docs()).toEqual(["fuera", "fuera"]);
    // The general permit goes ahead of the scoped ones even though they are still running.
    concederPermiso(db, "parametros", { doc: "Adenda", motivo: "m" });
    expect(docs()).toEqual(["Adenda", "Adenda"]);
    retirarPermiso(db, "parametros");
  });
  expect(docs()).toEqual([undefined, undefined]);
});

test("sin autor conocido vale el rol guardado de la obra", () => {
  db.setLocal("rol_nube", "supervisor");
  // An author function that throws counts as no author: the name stays empty and the stored role
  // is used.
  fijarAutor(db, () => {
    throw new Error("sin ventana");
  });
  expect(autorDe(db)).toEqual({ usuario: "", rol: "supervisor" });
  fijarAutor(db, () => ({ usuario: " Rosa ", rol: "residente" }));
  expect(autorDe(db)).toEqual({ usuario: "Rosa", rol: "residente" });
});

// A null message means the write is admitted. Without any role the work is not shared and even
// cierres can be written, while an unknown role such as "jefe" is held back like a pending one.
it.each<[string | null, boolean, string | undefined, string | null]>([
  [null, false, "cierres", null],
  [null, true, undefined, "Obra compartida: sin conexión"],
  ["jefe", false, undefined, "Obra compartida: sin conexión"],
  ["lector", false, undefined, "El rol Lector no puede modificar la obra."],
  ["lector", false, "avances", "El rol Lector no puede modificar esta tabla."],
  ["supervisor", false, "cierres", "El rol Supervisor no puede cerrar ni reabrir períodos."],
  ["presupuestista", false, "avances", "El rol Presupuestista no puede modificar esta tabla."],
  ["presupuestista", false, "partidas", null],
  ["residente", false, "cierres", null],
])("rol %s (pendiente %s) en %s", (rol, rolPendiente, tabla, mensaje) => {
  const comprobar = () => comprobarRolDeEscritura({ rol, rolPendiente }, tabla);
  if (mensaje) expect(comprobar).toThrow(mensaje);
  else comprobar();
});

test("el presupuestista cambia los parámetros hasta que hay contrato", () => {
  db.setLocal("rol_nube", "presupuestista");
  db.escribir("proyecto", { id: "proyecto", gg: 0.1 });
  const cambio = db.escribir("proyecto", { id: "proyecto", gg: 0.2 });
  // Passes because contrato has no rows yet; the same change is rejected once the next line adds
  // one.
  verificarRol(db, "proyecto", [cambio]);
  db.escribir("contrato", { cod: "01" });
  expect(() => verificarRol(db, "proyecto", [cambio])).toThrow("El Presupuestista no cambia parámetros");
});

test("los índices y factores que ya entraron en un K cerrado", () => {
  db.escribir("proyecto", {
    id: "proyecto",
    inicio: "2024-01-10",
    reaj_tipo: "Factores INEI de edificación",
  });
  expect([indiceProtegido(db, 1), factorIneiProtegido(db, "2024-01")]).toEqual([false, false]);
  db.escribir("cierres", { per: 1, estado: "Cerrado", tipoidx: "Definitivo" });
  expect([indiceProtegido(db, 1), indiceProtegido(db, 2)]).toEqual([true, false]);
  // January is within the limit set by closing period 1 and February is beyond it. A month that
  // cannot be read counts as 0, below any limit, so it stays protected.
  expect([202401, "2024-02", "enero"].map(mes => factorIneiProtegido(db, mes))).toEqual([true, false, true]);
  concederPermiso(db, "indices", { doc: "R.J.", motivo: "m" });
  expect([indiceProtegido(db, 1), factorIneiProtegido(db, "enero")]).toEqual([false, false]);
});
