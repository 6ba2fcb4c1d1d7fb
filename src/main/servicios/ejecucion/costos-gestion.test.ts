/*
 * Checks that bringing warehouse movements and subcontractor payments into the costs of a work
 * adds what is lacking and does not repeat it. The tests build a management document with gestion,
 * pass it to traerCostos over a work made by obra, and compare the rows that were added. State
 * builds up within a test: a later call sees the rows written by the earlier ones, so the order of
 * calls is part of what is checked. Calls without confirmation serve to read the question or
 * message that comes back.
 */
import { type DocumentoGestion, gestionVacia } from "@marevia/shared/gestion/modelo";
import { expect, it } from "vitest";
import { escribir, obraVacia } from "../presupuesto-de-prueba";
import { traerCostos } from "./costos-gestion";

const HOY = "2026-05-10";
type Movimiento = readonly [id: string, tipo: string, soles: number, referencia?: string];

/**
 * Amounts are given in soles and stored as hundredths in valor. A movement other than a Salida has
 * an empty actividad, so its partida can only come from the Salida it refers to. Subcontracts get
 * their id by position (s0, s1) unless datos carries one, which lets a test change the code while
 * the id stays.
 */
const gestion = (movimientos: readonly Movimiento[], subcontratos: readonly object[] = []) =>
  ({
    ...gestionVacia(),
    actividades: [{ id: "act", partida: "P-1" }],
    materiales: [{ id: "cem", codigo: "CEM", nombre: "Cemento" }],
    movimientos: movimientos.map(([id, tipo, soles, referencia = ""]) => ({
      ...{ id, tipo, referencia, valor: soles * 100, fecha: "2026-05-02", documento: `V-${id}` },
      ...{ material: "cem", actividad: tipo === "Salida" ? "act" : "" },
    })),
    subcontratos: subcontratos.map((datos, i) => ({
      id: `s${i}`,
      proveedor: "Ana",
      actividad: "act",
      ...datos,
    })),
  }) as unknown as DocumentoGestion;

function obra() {
  const sesion = obraVacia();
  escribir(sesion, "proyecto", { id: "proyecto", inicio: "2026-03-01", plazo: 120 });
  const costos = () => sesion.db.listado("costos").map(({ ref, importe }) => [ref, importe]);
  // Gives back just the rows this call added, by cutting off as many as there were before; it
  // relies on new rows being listed last.
  const traer = (g: DocumentoGestion) => {
    const antes = costos().length;
    traerCostos(sesion, g, HOY, { confirmado: true });
    return costos().slice(antes);
  };
  return { sesion, traer };
}

it("lo que vuelve al almacén descuenta su salida", () => {
  const { sesion, traer } = obra();
  const salida: Movimiento = ["1", "Salida", 100];
  const devuelta: Movimiento = ["2", "Devolución", 40, "1"];
  const otra: Movimiento = ["3", "Salida", 40];
  const sinTraer: Movimiento[] = [
    ["4", "Merma", 7],
    ["5", "Reversión", 7, "4"],
  ];
  // Recepción 0 is no Salida, and Merma 4 was reversed by 5 before either was brought, so none of
  // the three leaves a row.
  expect(traer(gestion([["0", "Recepción", 500], salida, devuelta, otra, ...sinTraer]))).toEqual([
    ["ALM-1", 100],
    ["ALM-2", -40],
    ["ALM-3", 40],
  ]);
  // The document is that of the return itself, V-2, while P-1 is reached through Salida 1.
  expect(sesion.db.listado("costos")[1]).toMatchObject({
    doc: "Devolución de almacén V-2 · CEM Cemento",
    par: "P-1",
  });
  // Salida 3 already has its row ALM-3, so its reversal must now come in as -40.
  const revertida = gestion([salida, devuelta, otra, ...sinTraer, ["6", "Reversión", 40, "3"]]);
  expect(traer(revertida)).toEqual([["ALM-6", -40]]);
  expect(traer(revertida)).toEqual([]);
});

it("cada subcontrato trae solo lo que le falta, aunque su código empiece como otro", () => {
  const { traer } = obra();
  const pagados = (...montos: number[]) =>
    gestion(
      [],
      ["CONTRATO-2026-001", "CONTRATO-2026-002", "EST", "EST-2"].map((codigo, i) => ({
        codigo,
        pagado: montos[i],
      })),
    );
  const primera = traer(pagados(10000, 5000, 0, 3000));
  // Both long codes are equal in their first 20 characters with the prefix, so the second takes a
  // fingerprint. EST has nothing paid and gives no row.
  expect(primera).toEqual([
    ["SUBC-CONTRATO-2026-0-1", 10000],
    [expect.stringMatching(/^SUBC-CONTRATO-[0-9a-f]{6}-1$/), 5000],
    ["SUBC-EST-2-1", 3000],
  ]);
  expect(traer(pagados(10000, 5000, 0, 3000))).toEqual([]);
  // Paid falls from 5000 to 4000, hence a row of -1000 numbered 2. EST gets its 800 in full, since
  // SUBC-EST-2-1 is not counted as its own.
  expect(traer(pagados(10000, 4000, 800, 3000))).toEqual([
    [expect.stringMatching(/-2$/), -1000],
    ["SUBC-EST-1", 800],
  ]);
});

it("un subcontrato que cambia de código no vuelve a traer lo pagado, ni se lo descuenta a quien lo toma", () => {
  const { sesion, traer } = obra();
  const pagado = (codigo: string, monto: number, otro: object[] = []) =>
    gestion([], [{ codigo, pagado: monto, documento: "Contrato 7" }, ...otro]);
  traer(pagado("SC-01", 6000));
  const otro = { codigo: "SC-01", pagado: 500, documento: "Contrato 8" };
  // Subcontract s0 has its 6000 under its id, so the new code adds nothing. The one that takes
  // SC-01 starts from zero, but number 1 is in use and it gets 2.
  expect(traer(pagado("VID-01", 6000, [otro]))).toEqual([["SUBC-SC-01-2", 500]]);
  expect(traer(pagado("VID-01", 5000, [otro]))).toEqual([["SUBC-VID-01-1", -1000]]);
  // Los que se trajeron antes no dicen de quién son: se reconocen por su documento.
  const antiguo = { ref: "SUBC-EST-1", tipo: "Subcontrato", importe: 70, doc: "Pago a Ana Contrato 9" };
  sesion.guardarFilas("costos", [antiguo]);
  const nuevo = { id: "n", codigo: "PUE-01", pagado: 90, documento: "Contrato 9" };
  // The old row of 70 matches by document, so of the 90 paid only 20 is lacking.
  expect(traer(gestion([], [nuevo]))).toEqual([["SUBC-PUE-01-1", 20]]);
  // Lo de otro que ya no está no se le descuenta.
  expect(traer(gestion([], [{ ...nuevo, id: "m", pagado: 60 }]))).toEqual([["SUBC-PUE-01-2", 60]]);
});

it("pregunta antes, y lo de un período cerrado va como ajuste posterior", () => {
  const { sesion } = obra();
  sesion.aplicarOperacion("Cerrar", { cierres: [{ per: 3, estado: "Cerrado" }] }, {});
  const g = gestion([["1", "Salida", 12345.67]]);
  expect(traerCostos(sesion, g, HOY, {})).toEqual({
    ok: false,
    confirmar:
      "Se agregan 1 costos de Operación y campo por 12,345.67 sin IGV (salidas valorizadas de almacén y pagos a subcontratistas); 1 caen en períodos cerrados y van como ajuste posterior al cierre. No se duplican los ya traídos.",
  });
  // Asking must leave the costs untouched.
  expect(sesion.db.contar("costos")).toBe(0);
  traerCostos(sesion, g, HOY, { confirmado: true });
  const [traido] = sesion.db.listado("costos");
  expect(traido).toMatchObject({ posterior: "Sí", fecha: "2026-05-02" });
  const { id } = traido!;
  // Once in a closed period, the row can have its amount corrected, but it can neither lose its
  // posterior mark nor be deleted.
  expect(() => sesion.guardarFilas("costos", [{ id, posterior: null }])).toThrow("está cerrado");
  sesion.guardarFilas("costos", [{ id, importe: 1 }]);
  expect(() => sesion.borrarFilas("costos", [id])).toThrow("no se borra");
});

it("la pregunta nombra las facturas de material que ese mes ya tiene", () => {
  const { sesion } = obra();
  const factura = { fecha: "2026-05-20", tipo: "Material", doc: "F001-23 Cemento", importe: 900 };
  sesion.guardarFilas("costos", [factura, { ...factura, fecha: "2026-04-20", doc: "De abril" }]);
  const { confirmar } = traerCostos(sesion, gestion([["1", "Salida", 100]]), HOY, {}) as {
    confirmar: string;
  };
  expect(confirmar).toContain("en mayo ya hay materiales escritos por 900.00: «F001-23 Cemento» 900.00.");
  expect(confirmar).not.toContain("abril");
});

it("lo que un mes cerrado ya contó por sus facturas no se trae otra vez", () => {
  const { sesion, traer } = obra();
  sesion.guardarFilas("costos", [{ fecha: "2026-05-20", tipo: "Material", doc: "F001-23", importe: 900 }]);
  sesion.aplicarOperacion("Cerrar", { cierres: [{ per: 3, estado: "Cerrado" }] }, {});
  const g = gestion([
    ["1", "Salida", 100],
    ["2", "Devolución", 40, "1"],
  ]);
  // The return goes out together with its Salida; otherwise the month would be left with a lone
  // -40.
  expect(traer(g)).toEqual([]);
  expect(traerCostos(sesion, g, HOY, {})).toMatchObject({
    mensaje: expect.stringContaining("de mayo: sus materiales ya se escribieron"),
  });
  // Quien los traía mes a mes solo olvidó estos.
  sesion.guardarFilas("costos", [{ ref: "ALM-0", fecha: "2026-04-20", tipo: "Material", importe: 5 }]);
  // A warehouse row from April shows that bringing had begun before May, so May counts as
  // forgotten and not as covered by its invoice.
  expect(traer(g)).toEqual([
    ["ALM-1", 100],
    ["ALM-2", -40],
  ]);
});
