/*
 * Exercises the path of the modifications from loose rows to documents and back. Rows are grouped
 * under the document that approves them, turned into a view with headings and running percentages,
 * and edits made on that view are shared out again among the rows. It also covers the numbering of
 * new rows. Most cases share one small contract of 1000, with rows of 100, so each percentage can
 * be worked out by hand.
 */
import { expect, it } from "vitest";
import {
  agruparDocumentos,
  type DatosModificaciones,
  filasDocumento,
  repartirDocumento,
  siguienteNumero,
} from "./documentos";

const fila = (id: string, doc: string | null, fecha: string | null, estado = "Aprobado") => ({
  ...{ id, num: id, tipo: "Adicional", par: "01.01", cant: 1, monto: 100 },
  ...{ doc, fecha, estado },
});

const datosDe = (filas: ReturnType<typeof fila>[], docs: object[] = []) =>
  ({ filas, incidencia: { docs }, original: 1000, sumaAlzada: false }) as unknown as DatosModificaciones;

const OBRA = datosDe([
  fila("m1", null, "2026-01-05"),
  fila("m2", "R-02", "2026-03-01"),
  fila("m3", "R-01", "2026-02-10"),
  fila("m4", "r-01 ", "2026-02-01", "Borrador"),
]);

it("los documentos van por fecha; lo que no tiene documento, al final", () => {
  // "R-01" and "r-01 " fall in one group, which keeps the first spelling and the earliest date.
  // The row without a document goes last although its date is the oldest.
  expect(agruparDocumentos(OBRA)).toMatchObject([
    { doc: "R-01", uniforme: false, fecha: "2026-02-01", estado: "Varios", monto: 200 },
    { doc: "R-02", uniforme: true, fecha: "2026-03-01", estado: "Aprobado" },
    { doc: "", uniforme: true },
  ]);
});

it("un mayor metrado aprobado para su pago está tan aprobado como el adicional de su documento", () => {
  const mixto = datosDe([fila("m1", "R-01", null), fila("m2", "R-01", null, "Aprobado para pago")]);
  expect(agruparDocumentos(mixto)).toMatchObject([{ uniforme: true, estado: "Aprobado" }]);
});

it("sin incidencia calculada, el acumulado suma lo aprobado antes y todo lo del documento", () => {
  const acumulados = filasDocumento(OBRA).filter(({ _tipo }) => _tipo === "doc");
  // R-01 shows 200 / 1000 = 0.2, but its draft does not carry over, so 0.1 does. R-02 then reaches
  // 0.2 and the last group 0.3.
  expect(acumulados.map(({ _pac }) => _pac)).toEqual([0.2, 0.2, expect.closeTo(0.3)]);
  // A calculated 25 % replaces the estimate for R-02, and the next group continues from it: 0.25 +
  // 0.1.
  const conUna = { ...OBRA, incidencia: { docs: [{ doc: "R-02", acumulada: 25, est: [] }] } } as never;
  const seguidos = filasDocumento(conUna).filter(({ _tipo }) => _tipo === "doc");
  expect(seguidos.map(({ _pac }) => _pac)).toEqual([0.2, 0.25, expect.closeTo(0.35)]);
});

it("lo escrito en un documento llega a todas sus partidas, con lo escrito en una de ellas", () => {
  const vista = filasDocumento(OBRA);
  const [documento] = vista;
  // Mixes a heading, one of its partidas and a new row without id: m4 must receive both changes,
  // and the new row must pass through untouched.
  const editadas = [{ id: documento!.id, fecha: "2026-04-01" }, { id: "m4", cant: 5 }, { tipo: "Adicional" }];
  expect(repartirDocumento(editadas, vista)).toEqual({
    conDocumento: true,
    filas: [
      { id: "m3", fecha: "2026-04-01" },
      { id: "m4", fecha: "2026-04-01", cant: 5 },
      { tipo: "Adicional" },
    ],
  });
});

it("el número que sigue lleva el prefijo del último, no repite ninguno ni nombra a otro documento", () => {
  const casos: [string[], string][] = [
    [[], "MOD-01"],
    [["sin número"], "MOD-01"],
    [["MOD-07", "MOD-09"], "MOD-10"],
    [["AD-3", "MOD-09", "AD-1"], "AD-4"],
    [["M099"], "M100"],
    [["AD-01-1", "AD-01-2", "DV-01-1"], "AD-01-3"],
    [["DV-01-1"], "MOD-01"],
  ];
  // Takes the document from the number itself: "DV-01-1" belongs to "DV-01", while "MOD-07" has
  // none. Asking for AD-01 therefore skips the DV row, even when it is the last.
  const filas = (numeros: string[]) =>
    numeros.map(num => ({ num, doc: /^.*-01(?=-)/.exec(num)?.[0] ?? null }));
  expect(casos.map(([numeros]) => siguienteNumero(filas(numeros), "AD-01"))).toEqual(casos.map(([, n]) => n));
});
