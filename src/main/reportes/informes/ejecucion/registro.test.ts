/*
 * Exercises the change log report through its HTML, with three entries that differ in how their
 * date is written: an instant in UTC, a plain day and free text. One test covers order and local
 * time, the other the filter and the sentence that describes it.
 */
import { afterEach, beforeEach, describe, expect, it, vi } from "vitest";
import { filasDe } from "../../html-de-prueba";
import { htmlRegistro } from "./registro";

// Local times depend on the machine's zone, so it is fixed to make the expected hours hold
// anywhere.
beforeEach(() => vi.stubEnv("TZ", "America/Lima"));
afterEach(() => void vi.unstubAllEnvs());

/**
 * 03:30 UTC is 22:30 of the previous day in Lima, so this entry belongs to 1 March, not 2 March.
 */
const REAPERTURA = { fecha: "2025-03-02T03:30:00Z", accion: "Reapertura de período", per: 1 };
const CIERRE = { fecha: "2025-03-01", accion: "Cierre de período", per: 1, usuario: "Ana", rol: "Editor" };
const SIN_FECHA = { fecha: "marzo 2025", accion: "Nota" };
const FILAS = [SIN_FECHA, REAPERTURA, CIERRE];

describe("el informe", () => {
  it("va como se escribió, en hora local: el mes que se cerró otra vez no parece abierto", () => {
    // The header row is discarded. CIERRE goes in twice, and both copies must come out in their
    // places.
    const [, ...filas] = filasDe(htmlRegistro([CIERRE, ...FILAS], {}));
    expect(filas.map(([fecha, , , quien]) => [fecha, quien])).toEqual([
      ["01/03/2025", "Ana (Editor)"],
      ["marzo 2025", ""],
      ["01/03/2025 22:30", ""],
      ["01/03/2025", "Ana (Editor)"],
    ]);
  });

  it("dice con qué filtro salió; una fecha mal escrita no filtra ni se menciona", () => {
    // The malformed desde is ignored. The type filter leaves out the note, and the reopening
    // passes hasta because its local day is 1 March: 2 of 3.
    const html = htmlRegistro(FILAS, {
      tipo: "Cierres y reaperturas",
      desde: "01/03/2025",
      hasta: "2025-03-01",
    });
    expect(html).toContain(
      "2 anotaciones (tipo «Cierres y reaperturas», hasta el 01/03/2025; 3 en total) al ",
    );
    expect(htmlRegistro(FILAS, { desde: "01/03/2025" })).toContain("3 anotaciones al ");
  });
});
