/*
 * Exercises the rules that decide whether a change to the contract's modifications may stand,
 * against a 10,000.00 work where one unit of partida C-1 costs 1.00, so quantities read directly
 * as amounts. The helpers write rows through the session's db and then call the verifier on the
 * resulting changes, which is the order it needs, because it reads the tables as they would
 * remain. A broken rule shows up as a thrown message, and the tests check the percentage, quantity
 * or date inside it. The cases on annulled documents go through the session's own save, delete and
 * undo instead, to see the rules act within a complete edit.
 */
import type { CambioFila, FilaObra } from "@marevia/shared/base/tipos";
import { describe, expect, it } from "vitest";
import type { ObraSesion } from "../../db/sesion";
import { escribir, obraDeMil } from "../presupuesto-de-prueba";
import { verificarAprobacionModificacion } from "./incidencia-reglas";

/** Un contrato de 10,000.00 con IGV, sin gastos ni utilidad: la partida C de un sol mide el monto. */
function obra(proyecto = {}) {
  // With the three rates at 0, direct cost equals the total, so 5000 units of C-1 are exactly 50 %
  // of the contract.
  const sesion = obraDeMil({ gg: 0, ut: 0, igv: 0, ...proyecto });
  const linea = {
    und: "und",
    pu: 1,
    doc: "Contrato",
    fecha: "2026-01-02",
    estado: "Aprobado",
    origen: "Base",
  };
  escribir(sesion, "contrato", { ...linea, item: "01.01", cod: "C-1", desc: "C", cbase: 10000 });
  // N has no base quantity and comes from an additional, so progress on it cannot be covered by
  // the original contract. The Contraloría cases depend on that.
  escribir(sesion, "contrato", { ...linea, item: "09", cod: "N", desc: "N", cbase: 0, origen: "Adicional" });
  return sesion;
}

type Campos = Readonly<Record<string, string | number | null>>;
/**
 * Writes first and checks afterwards, since the verifier compares what the tables already hold. A
 * rejection leaves this helper by exception and nothing here takes the row back out.
 */
function aplicar({ db }: ObraSesion, tabla: string, ...filas: Campos[]): CambioFila[] {
  const cambios = filas.map(fila => db.escribir(tabla, fila));
  verificarAprobacionModificacion(db, tabla, cambios);
  return cambios;
}
/**
 * The id is the document number, so a second call with the same number replaces the row: 5000
 * followed by 5000.1 gives 50.001 %, not 100.001 %. Values in propio win over the defaults.
 */
const modificar = (sesion: ObraSesion, doc: string, cant: number, propio: Campos = {}) =>
  aplicar(sesion, "modificaciones", {
    ...{
      id: doc,
      num: doc,
      doc,
      tipo: "Adicional",
      par: "C-1",
      cant,
      estado: "Aprobado",
      fecha: "2026-04-01",
    },
    ...propio,
  });
/**
 * The id derives from the code exactly as written. AD-01 and ad-01 therefore become two records,
 * which the duplicate case needs.
 */
const registrar = (sesion: ObraSesion, cod: string, propio: Campos = {}) =>
  aplicar(sesion, "modif_docs", { id: `r-${cod}`, cod, tipo: "Adicional", gg_monto: 0, ...propio });

describe("el límite del 50 %", () => {
  it("admite justo el 50 % y dice cuánto se pasa", () => {
    const sesion = obra();
    expect(() => modificar(sesion, "AD-01", 5000)).not.toThrow();
    // 5000.1 / 10,000 is 50.001 %; the third decimal is shown because 50.00 would read as the
    // limit itself.
    expect(() => modificar(sesion, "AD-01", 5000.1)).toThrow(
      "Con AD-01 la incidencia acumulada de adicionales menos deductivos vinculados sería de 50.001 %",
    );
  });

  it("no depende del orden de las fechas", () => {
    const sesion = obra();
    modificar(sesion, "AD-02", 3000, { fecha: "2026-05-01" });
    // AD-01 is dated earlier and on its own adds up to 25 %, but with AD-02 the contract reaches
    // 5500, that is 55 %, and the larger figure decides.
    expect(() => modificar(sesion, "AD-01", 2500, { fecha: "2026-04-01" })).toThrow("sería de 55.00 %");
  });

  it("tampoco lo pasan los gastos generales de un documento ya aprobado", () => {
    const sesion = obra();
    registrar(sesion, "AD-01");
    modificar(sesion, "AD-01", 4900);
    expect(() => registrar(sesion, "AD-01", { gg_monto: 100 })).not.toThrow();
    // 4900 of cost plus 101 of general expenses is 5001, or 50.01 %; with 100 it stops exactly at
    // the limit and passes.
    expect(() => registrar(sesion, "AD-01", { gg_monto: 101 })).toThrow("sería de 50.01 %");
  });

  it("ni un documento anulado que vuelve a regir", () => {
    const sesion = obra();
    modificar(sesion, "AD-01", 4000);
    registrar(sesion, "AD-01", { estado: "Anulado" });
    // While AD-01 is annulled its 4000 do not count, so AD-02 stays at 40 %. Reinstating AD-01
    // brings the sum to 8000.
    expect(() => modificar(sesion, "AD-02", 4000)).not.toThrow();
    expect(() => registrar(sesion, "AD-01", { estado: "Aprobado" })).toThrow("sería de 80.00 %");
  });

  it("una obra privada no lo tiene", () =>
    expect(() => modificar(obra({ regimen: "Privado" }), "AD-01", 9000)).not.toThrow());
});

const MM = { tipo: "Mayor metrado" };
const RD = { tipo: "Deductivo" };
// The second column changes the project and the third changes the modification row, whose quantity
// is 10 unless overridden. 2500.1 units are 25.001 % of the contract, just over the cap on
// reductions.
it.each<[string, Campos, Campos, string]>([
  ["un adicional autorizado", {}, { estado: "Autorizado" }, "es el del mayor metrado"],
  ["un mayor metrado a suma alzada", { sistema: "Suma alzada" }, MM, "En un contrato a suma alzada"],
  ["una reducción de más del 25 %", {}, { ...RD, cant: 2500.1 }, "sumarían 25.001 %"],
  ["un deductivo sin adicional", {}, { tipo: "Deductivo vinculante" }, "no se aprueba sin su adicional"],
])("no admite %s", (_, proyecto, propio, mensaje) =>
  expect(() => modificar(obra(proyecto), "D-1", 10, propio)).toThrow(mensaje),
);

it("no se reduce lo que ya se ejecutó, ni después de la recepción", () => {
  const sesion = obra();
  escribir(sesion, "avances", { par: "C-1", cant: 9000, estado: "Aprobado", fecha: "2026-03-02" });
  // 10,000 less 1000 leaves exactly the 9000 executed, which is accepted; one hundredth more
  // leaves 8,999.99 and is refused.
  expect(() => modificar(sesion, "RD-01", 1000, RD)).not.toThrow();
  expect(() => modificar(sesion, "RD-01", 1000.01, RD)).toThrow(
    "con una cantidad vigente de 8,999.99, menor que lo ya ejecutado (9,000.00",
  );
  escribir(sesion, "recepcion", { f_recepcion: "2026-03-31" });
  // 999 units respect what was executed, so the rejection can come only from the date: the row is
  // of 01/04, one day after the reception.
  expect(() => modificar(sesion, "RD-01", 999, RD)).toThrow(
    "posterior al acta de recepción de la obra (31/03/2026)",
  );
});

it("dos documentos no llevan el mismo número", () => {
  const sesion = obra();
  registrar(sesion, "AD-01");
  expect(() => registrar(sesion, "ad-01")).toThrow("El documento ad-01 ya está registrado");
});

it("un deductivo vinculado va después de su adicional", () => {
  const sesion = obra();
  modificar(sesion, "AD-01", 100, { fecha: "2026-04-10" });
  const deductivo = { tipo: "Deductivo vinculado", vinculado: "AD-01", res_fecha: "2026-04-10" };
  registrar(sesion, "DV-01", deductivo);
  // The record has to exist before this row is approved, because the link to AD-01 is read from
  // it. Both documents are dated 10/04, and the same day is admitted.
  modificar(sesion, "DV-01", 10, { tipo: "Deductivo vinculante" });
  expect(() => registrar(sesion, "DV-01", { ...deductivo, res_fecha: "2026-04-09" })).toThrow(
    "está fechado antes que su adicional AD-01 (10/04/2026)",
  );
});

describe("un adicional que necesita a la Contraloría", () => {
  // 3500 of 10,000 is 35 %: enough to need the Contraloría, yet below the 50 % that would stop the
  // additional itself. The function returned keeps writing progress in the same session.
  function conAdicional(registro: Campos = {}) {
    const sesion = obra();
    modificar(sesion, "AD-01", 3500, { par: "N" });
    registrar(sesion, "AD-01", { res_fecha: "2026-04-01", ...registro });
    return (propio: Campos = {}) =>
      aplicar(sesion, "avances", {
        ...{ ref: "AV-9", par: "N", cant: 1, estado: "Aprobado", fecha: "2026-05-02" },
        ...propio,
      });
  }

  it("no se valoriza antes de su autorización", () => {
    const avanzar = conAdicional();
    expect(() => avanzar()).toThrow(
      "El avance AV-9 de la partida N ejecuta el adicional AD-01, que con la incidencia acumulada en 35.00 % requiere la autorización previa de la Contraloría (no hay autorización registrada)",
    );
    // A draft is not checked, and neither is progress on C-1, a partida the additional does not
    // touch.
    expect(() => avanzar({ estado: "Borrador" })).not.toThrow();
    expect(() => avanzar({ par: "C-1" })).not.toThrow();
  });

  it("con ella, sí", () => {
    const avanzar = conAdicional({ cgr_res: "Autoriza", cgr_resp: "2026-05-02" });
    expect(() => avanzar()).not.toThrow();
    // The authorization is of 02/05, so progress of that same day passes and that of the day
    // before does not.
    expect(() => avanzar({ fecha: "2026-05-01" })).toThrow("(autorizado desde el 02/05/2026)");
  });
});

describe("un documento anulado con filas aprobadas en el contrato", () => {
  // Leaves the row approved in modificaciones while its record says Anulado, the state in which
  // losing the record would make the row count again.
  const anular = () => {
    const sesion = obra();
    modificar(sesion, "AD-01", 100);
    registrar(sesion, "AD-01", { estado: "Anulado", motivo_anula: "Laudo" });
    return sesion;
  };
  it("no pierde el registro que dice que está anulado", () => {
    const sesion = anular();
    expect(() => sesion.borrarFilas("modif_docs", ["r-AD-01"])).toThrow(
      "todavía tiene filas aprobadas en Modificaciones",
    );
    expect(() => sesion.guardarFilas("modif_docs", [{ id: "r-AD-01", cod: "AD-09" }])).toThrow(
      "después podrá cambiar su código",
    );
  });
  it("se borra cuando pasan a Borrador, y deshacer lo devuelve todo", () => {
    const sesion = anular();
    sesion.guardarFilas("modificaciones", [{ id: "AD-01", estado: "Borrador" }]);
    sesion.borrarFilas("modif_docs", ["r-AD-01"]);
    // Undo runs backwards: first the annulled record returns, then the row goes back to Aprobado,
    // so the row is not approved without its annulment.
    for (const _ of [1, 2]) expect(sesion.deshacerRehacer("deshacer")?.bloqueados).toEqual([]);
    expect(sesion.db.obtener("modificaciones", "AD-01")).toMatchObject({ estado: "Aprobado" });
    expect(sesion.db.obtener("modif_docs", "r-AD-01")).toMatchObject({ estado: "Anulado" });
  });
  it("que se registró de una vez, se deshace", () => {
    const sesion = obra();
    modificar(sesion, "AD-01", 100);
    sesion.guardarFilas("modif_docs", [{ id: "r", cod: "AD-01", estado: "Anulado", motivo_anula: "Laudo" }]);
    // Undoing this insertion removes an annulled record that still has an approved row, something
    // a direct deletion would refuse; undo is exempt from that rule.
    expect(sesion.deshacerRehacer("deshacer")?.bloqueados).toEqual([]);
    expect(sesion.db.obtener("modif_docs", "r")).toBeNull();
  });
});

it("al deshacer, una modificación vuelve sin calcular nada", () => {
  const despues = { id: "x", ord: 1, tipo: "Adicional", estado: "Autorizado" } as FilaObra;
  const cambio = { tbl: "modificaciones", id: "x", antes: null, despues };
  // An Adicional in Autorizado would be refused in an ordinary edit, and the null db would fail at
  // the first read. Not throwing shows that undo returns before both.
  expect(() =>
    verificarAprobacionModificacion(null as never, "modificaciones", [cambio], true),
  ).not.toThrow();
});
