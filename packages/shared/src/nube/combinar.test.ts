/*
 * Runs rows edited on two devices through combinar and checks the data, the citations and the
 * stamps that survive, then asks perdidasDe who lost something. Stamps are built by hand, so the
 * milliseconds decide which write came later. The callback given to combinar mints a later "nube"
 * stamp, which appears in the result when the merged row is not exactly the one that was sent.
 */
import { expect, it } from "vitest";
import { fmtHlc } from "../hlc";
import { combinar, conoce, perdidasDe, selloDeColumna, sellosTras } from "./combinar";
import type { CambioNube, Citas, FilaNube } from "./formato";

/**
 * The counter stays at 0, so milliseconds order the stamps. The device matters too: conoce accepts
 * a later stamp as knowledge of an earlier one when both come from the same device.
 */
const sello = (ms: number, equipo: string) => fmtHlc(ms, 0, equipo);
const linea = (par: string, cant: number) => ({ par, rec: "MO", cant });

it.each<[caso: string, data: ReturnType<typeof linea>, citas: Citas | undefined, queda: Citas]>([
  [
    "quien corrige otro dato no cambia lo que nombra",
    linea("C-1", 5),
    { par: "otra" },
    { par: "losa", rec: "peon" },
  ],
  [
    "quien escribe el código dice de qué fila es",
    linea("C-2", 2),
    { par: "muro" },
    { par: "muro", rec: "peon" },
  ],
  ["de lo que escribe un programa anterior no se sabe", linea("C-2", 2), undefined, { rec: "peon" }],
])("%s", (_, data, citas, queda) => {
  const fila: Pick<FilaNube, "tbl" | "id" | "deleted"> = { tbl: "apu", id: "a", deleted: 0 };
  const actual: FilaNube = {
    ...fila,
    hlc: sello(1, "ana"),
    data: linea("C-1", 2),
    citas: { par: "losa", rec: "peon" },
  };
  // With the stored data as base, just the differing columns count as written. In the first case
  // that is cant, 2 to 5, so the citation sent for par is dropped. In the other two par itself
  // changes, and the old "losa" goes even when no replacement comes.
  const cambio: CambioNube = { ...fila, hlc: sello(2, "beto"), data, base: actual.data, citas };
  const combinada = combinar(actual, cambio, () => sello(3, "nube"));
  expect([combinada?.data, combinada?.citas]).toEqual([data, queda]);
});

it.each([
  ["sin haberlo visto, todos saben que falta", "GEST-1", undefined, ["deleted"]],
  [
    "a sabiendas, nadie perdió nada",
    "GEST-1",
    { "*": sello(1, "nube"), deleted: `${sello(2, "beto")} ${sello(1, "nube")}` },
    [],
  ],
  ["y no vino de un parte, solo lo lee quien lo escribió", "a", undefined, []],
])("si alguien quita un avance que escribió el servidor %s", (_, id, sellos, perdidas) => {
  const avance: FilaNube = { tbl: "avances", id, deleted: 0, hlc: sello(1, "nube"), data: linea("C-1", 2) };
  // Without sellos, the history of the deletion is its own hlc, which says nothing of the server's
  // stamp 1. The second case lists that stamp behind beto's, and so counts as having seen the row.
  const quitado: FilaNube = { ...avance, deleted: 1, hlc: sello(2, "beto"), sellos };
  expect(perdidasDe(avance, quitado, "ana")).toEqual(perdidas);
});

it("lo que escribió otro en una fila sigue siendo suyo si ella vuelve, y quien la borró sin verlo no lo sabía", () => {
  const data = linea("C-1", 5);
  const fila: FilaNube = { tbl: "avances", id: "a", deleted: 0, hlc: sello(1, "ana"), data };
  const sellos = { "*": fila.hlc };
  const suyo = sello(3, "ana");
  const corregida = { ...fila, hlc: suyo, data: linea("C-1", 7), sellos: { ...sellos, cant: suyo } };
  const fin = sello(4, "beto");
  const borrado: CambioNube = {
    ...fila,
    deleted: 1,
    hlc: fin,
    base: fila.data,
    sellos: { ...sellos, deleted: fin },
  };
  // The deletion at 4 wins over the correction at 3, but its base still had cant 5. The deleted
  // row therefore keeps 7 and files stamp 3 under "+cant", leaving the plain cant history at stamp
  // 1.
  const borrada = combinar(corregida, borrado, () => sello(5, "nube"))!;
  expect(borrada.data).toEqual(corregida.data);
  expect(conoce(borrada, "cant", suyo)).toBe(false);

  // The empty hlc proves that the answer comes from sellos: sellosTras turns "+cant" back into
  // cant, because 3 is later than the general stamp 1.
  const recuperada = { hlc: "", sellos: sellosTras(borrada, ["deleted"], sello(6, "ana")) };
  // This edit at 6 is later than the deletion at 4 and unaware of it, so the row comes back. Its
  // old cant of 5 carries stamp 1 and loses to the restored 7 with stamp 3.
  const sinSaberlo = { ...fila, hlc: sello(6, "carla"), data: { ...data, rec: "EQ" }, base: data };
  const cambiada = combinar(borrada, { ...sinSaberlo, sellos: { ...sellos, rec: sinSaberlo.hlc } }, () =>
    sello(7, "nube"),
  )!;
  expect(cambiada.data).toEqual({ ...corregida.data, rec: "EQ" });
  for (const viva of [recuperada, cambiada]) expect(selloDeColumna(viva, "cant")).toBe(suyo);
});

it("la que otro cambió después de que se borrara sigue con lo que había escrito en ella quien la borró", () => {
  const fila = { tbl: "costos", id: "a", hlc: sello(1, "ana"), deleted: 0, data: linea("C-1", 100) } as const;
  const doc = sello(4, "beto");
  const deBeto: FilaNube = {
    ...fila,
    hlc: doc,
    data: { ...fila.data, rec: "F-1" },
    sellos: { "*": fila.hlc, rec: doc },
  };
  const borrada: CambioNube = {
    ...fila,
    hlc: sello(3, "ana"),
    deleted: 1,
    data: linea("C-1", 50),
    base: fila.data,
    sellos: { "*": fila.hlc, cant: sello(2, "ana"), deleted: sello(3, "ana") },
  };
  // The write to rec at 4 is later than the deletion at 3, so the row stays alive. The deleter's
  // cant of 50, stamped 2, still beats the 100 stamped 1.
  expect(combinar(deBeto, borrada, () => sello(5, "nube"))).toMatchObject({
    ...{ hlc: sello(5, "nube"), deleted: 0 },
    data: { ...linea("C-1", 50), rec: "F-1" },
  });
});

it.each([
  ["ana", "beto"],
  ["beto", "ana"],
])("de una fila que borran dos se sabe de los dos, suba primero quien suba: %s", (primero, segundo) => {
  const cuando: Record<string, number> = { ana: 2, beto: 3 };
  // No stamp is given for the deleted column, so historiaDe falls back to the hlc of each
  // deletion. A base other than null matters as well: with null, combinar could discard the
  // deletion as a row that never reached the server.
  const borrada = (quien: string): CambioNube => ({
    ...{ tbl: "planilla_avance", id: "a", deleted: 1, hlc: sello(cuando[quien]!, quien) },
    ...{ data: { reg: "v" }, base: { reg: "v" }, sellos: { "*": sello(1, "carla") } },
  });
  const queda = combinar(borrada(primero), borrada(segundo), () => sello(9, "nube"));
  expect(["ana", "beto"].map(quien => conoce(queda!, "deleted", sello(cuando[quien]!, quien)))).toEqual([
    true,
    true,
  ]);
});

it.each([0, 1] as const)(
  "de una línea borrada de la biblioteca queda lo último, con su sello: no pasa a una versión posterior del análisis (%i)",
  deleted => {
    const borrada: FilaNube = {
      ...{ tbl: "bib_apu", id: "a", deleted: 1 },
      ...{ hlc: sello(1, "ana"), data: linea("C-1", 2) },
    };
    const llega: CambioNube = { ...borrada, deleted, hlc: sello(2, "beto"), data: linea("C-1", 3) };
    // Library rows skip the column merge: the later hlc wins whole, so stamp 9 must not show up
    // here.
    expect(combinar(borrada, llega, () => sello(9, "nube"))).toEqual(llega);
  },
);
