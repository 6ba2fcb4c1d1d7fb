/*
 * Checks when the cut-off period may be closed and what its closing would save. Each case builds a
 * small work, patches the calendar row with fixed figures, values the period and asks for the
 * closing. The blocking count is passed in by hand, so the review itself plays no part. The
 * default case is ready to close, and every other one changes just enough to reach a given
 * message.
 */
import { describe, expect, it } from "vitest";
import type { EntradaParcial, FilaCal } from "../../tipos";
import { NAE } from "../../util/xl";
import { type Campos, proyecto, tabla } from "../obra-de-prueba";
import { valorizacion } from "../valorizacion";
import { cierre } from "./cierre";
import { numeroDeControl } from "./cierres";
import { avance, OBRA, obraValorizada, partida } from "./obra-de-prueba";

/**
 * With the default progress, the detail adds up to 10 × 100 + 2 × 8 = 1016, the same figure as cde
 * in the January row. Changing a price or a progress entry means changing both.
 */
const CONTRATO = tabla([
  partida("A", 50, 100),
  partida("B", 10, 20, { estado: "Borrador" }),
  partida("C", 5, 8),
  partida("D", 1, 30),
]);
const ENERO: Partial<FilaCal> = {
  estado: "Abierto",
  mes: "Ene-24",
  cde: 1016,
  cdp: 900,
  v: 1168.4,
  neto: 1378.71,
};

interface Caso {
  obra?: Campos;
  entrada?: EntradaParcial;
  fila?: Partial<FilaCal>;
  corte?: number;
  bloqueos?: number;
}
/**
 * The case's input is spread last, so it can replace the contract and the progress entirely.
 */
function cerrar({ obra: campos = {}, entrada, fila, corte = 1, bloqueos = 0 }: Caso) {
  const { ctx, obra } = obraValorizada(
    {
      proyecto: proyecto({ ...OBRA, ...campos }),
      contrato: CONTRATO,
      avances: tabla([avance("2024-01-10", "A", 10), avance("2024-01-10", "C", 2)]),
      ...entrada,
    },
    [{ ...ENERO, ...fila }],
    corte,
  );
  return cierre(ctx, obra, valorizacion(ctx, obra), bloqueos);
}

describe("cierre del período de corte", () => {
  it("guarda una fila por partida aprobada y el resumen del calendario", () => {
    const c = cerrar({});
    expect(c.C8).toBe("LISTO PARA CERRAR");
    // The draft B is missing but C keeps its contract position, 3. D made no progress and is still
    // saved, with zeros.
    expect(c.detalle().map(d => [d.fila, d.clave, d.cper, d.mper, d.macum, d.idc])).toEqual([
      [1, "1|A", 10, 1000, 1000, "C01-OB-7"],
      [3, "1|C", 2, 16, 16, "C01-OB-7"],
      [4, "1|D", 0, 0, 0, "C01-OB-7"],
    ]);
    expect(c.resumen).toMatchObject({
      version: "C01-OB-7",
      mes: "Ene-24",
      cd: 1016,
      cdprog: 900,
      v: 1168.4,
      neto: 1378.71,
      tipoidx: "",
      ctrl: numeroDeControl(c.detalle()),
      estado: "Cerrado",
    });
  });

  const cerrados = (...periodos: number[]) => ({
    cierres: tabla(periodos.map(per => ({ per, estado: "Cerrado" }))),
  });

  // Several conditions may fail at once and only the first is named: the case with 3 blocks and
  // cut-off 2 still asks for period 1. The case without items sets cde to 0 so that the detail
  // matches and the last condition is reached.
  it.each<[Caso, string]>([
    [{ corte: 99 }, "NO DISPONIBLE: elija el período de corte en el Panel"],
    [{ entrada: cerrados(1) }, "PERÍODO 1 YA CERRADO"],
    [{ corte: 2, bloqueos: 3 }, "NO DISPONIBLE: el siguiente período por cerrar es el 1"],
    [
      { obra: { plazo: 31 }, entrada: cerrados(1), corte: 2 },
      "NO DISPONIBLE: el período está fuera del plazo vigente",
    ],
    [
      { obra: { codigo: null } },
      "NO DISPONIBLE: la configuración del proyecto está incompleta (ver Proyecto)",
    ],
    [
      { obra: { inicio: null } },
      "NO DISPONIBLE: la configuración del proyecto está incompleta (ver Proyecto)",
    ],
    [{ bloqueos: 1 }, "NO DISPONIBLE: hay 1 bloqueo en Revisión"],
    [{ bloqueos: 2 }, "NO DISPONIBLE: hay 2 bloqueos en Revisión"],
    [
      { fila: { neto: NAE } },
      "NO DISPONIBLE: la valorización del período tiene datos con error (ver Revisión)",
    ],
    [
      { fila: { cde: 1016.01 } },
      "NO DISPONIBLE: el detalle por partida no coincide con el CD del calendario",
    ],
    [
      { entrada: { contrato: tabla([]), avances: tabla([]) }, fila: { cde: 0 } },
      "NO DISPONIBLE: no hay partidas aprobadas en el contrato",
    ],
  ])("%j", (caso, estado) => {
    const c = cerrar(caso);
    expect(c.C8).toBe(estado);
  });

  it("una obra atrasada cierra períodos después de su plazo", () => {
    const c = cerrar({ obra: { plazo: 31, obra_atrasada: "Sí" }, entrada: cerrados(1), corte: 2 });
    // Looks only at the term condition, since the closing as a whole need not be ready here.
    expect(c.E[1]).toBe("OK");
  });
});
