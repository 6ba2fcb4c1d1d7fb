/*
 * Exercises how much of a contract line counts as valorised, the final quantity registered against
 * it, and what the difference between them is worth. Cases build their own session and engine
 * result through abrir, so no rows carry over from one to another. The registration test writes
 * through operarRecepcion and reads back through metradoFinal, while the last group values
 * differences with desgloseMetradoFinal over a closed month that recognised 40 of line A. Codes
 * appear as both "a" and "A", so these cases also depend on matching by clave.
 */
import { beforeAll, describe, expect, it } from "vitest";
import { componer } from "../../composicion";
import { escribir, obraVacia } from "../presupuesto-de-prueba";
import { resultadoDePrueba } from "../resultado-de-prueba";
import { metradoFinal } from "./metrado-final";
import { desgloseMetradoFinal } from "./metrado-final-desglose";
import { operarRecepcion } from "./recepcion-operar";

type Campos = Parameters<typeof escribir>[2];

beforeAll(componer);

/**
 * B has a null pu, so it can have quantities but no amount: the differences skip it and the money
 * expected below comes from A.
 */
const LINEAS = [
  { cod: "A", desc: "Zanja", und: "m3", cvig: 100, pu: 10 },
  { cod: "B", desc: "Muro", und: "m2", cvig: 50, pu: null },
];
const avance = (par: string, fecha: string | null, cant: number) => ({
  par,
  fecha,
  cant,
  estado: "Aprobado",
});

/**
 * Tables passed in are written after the project and the contract; fields in proyecto override the
 * defaults set here.
 */
function abrir(tablas: Readonly<Record<string, readonly Campos[]>>, proyecto: Campos = {}) {
  const sesion = obraVacia();
  escribir(sesion, "proyecto", { id: "proyecto", inicio: "2025-01-10", ut: 0.05, ...proyecto });
  escribir(sesion, "contrato", ...LINEAS.map(({ cvig: _, ...fila }) => ({ ...fila, estado: "Aprobado" })));
  for (const [tabla, filas] of Object.entries(tablas)) escribir(sesion, tabla, ...filas);
  // The vigente quantity belongs to the engine result, not to the contract table, so it is joined
  // by the ids read back. Pairing by index needs the rows listed in the order of LINEAS.
  const contrato = sesion.db.listado("contrato").map(({ id }, i) => ({ id, cvig: LINEAS[i]!.cvig }));
  return { sesion, r: resultadoDePrueba({ contrato }) };
}
const valorizado = (tablas: Parameters<typeof abrir>[0]) => {
  const { sesion, r } = abrir(tablas);
  return metradoFinal(sesion, r)[0]!.valorizado;
};

describe("lo valorizado de una partida", () => {
  // In the case with a closing, period 1 replaces the 30 of January with its saved 32; February
  // and the undated entry stay open, so 32 + 40 + 5 = 77.
  const AVANCES = [avance("a", "2025-01-20", 30), avance("A", "2025-02-20", 40), avance("A", null, 5)];
  const cierre = { per: 1, estado: "Cerrado" };
  it.each<[string, Parameters<typeof abrir>[0], number]>([
    ["sin cierres, todos sus avances", { avances: AVANCES }, 75],
    ["nunca más que el vigente", { avances: [...AVANCES, avance("A", "2025-03-01", 90)] }, 100],
    [
      "con cierres, lo que guardó el último y los meses abiertos",
      { avances: AVANCES, cierres: [cierre], cierre_detalle: [{ per: 1, cod: "A", cacum: 32 }] },
      77,
    ],
    [
      "si el cierre no guardó su detalle, los avances de los meses cerrados",
      { avances: AVANCES, cierres: [cierre] },
      75,
    ],
  ])("%s", (_, tablas, esperado) => expect(valorizado(tablas)).toBe(esperado));
});

it("registra lo valorizado como final una sola vez, y respeta las filas ya guardadas", () => {
  const { sesion, r } = abrir({
    avances: [avance("A", "2025-01-20", 30)],
    metrado_final: [{ par: "b", cant_final: null, sust: "Por medir" }],
  });
  const registrar = (confirmado: boolean) =>
    operarRecepcion(sesion, r, { op: "metradoAcumulado", confirmado });
  // Without confirmation the operation is refused; the message of the next call, which still finds
  // 1 line to register, shows that nothing was written.
  expect(registrar(false)).toMatchObject({ ok: false });
  expect(registrar(true)).toEqual({ ok: true, mensaje: "1 partida con metrado final." });
  expect(registrar(true)).toEqual({ ok: true, mensaje: "Todas las partidas ya tienen metrado final." });
  expect(metradoFinal(sesion, r).map(({ cod, final, sust }) => [cod, final, sust])).toEqual([
    ["A", 30, "Igual al valorizado acumulado"],
    ["B", null, "Por medir"],
  ]);
  // El mes se reabre y se valoriza más.
  escribir(sesion, "avances", avance("A", "2025-01-25", 5));
  // The registered row keeps the sustento without a quantity of its own, so final follows the new
  // total, 30 + 5 = 35.
  expect(metradoFinal(sesion, r)[0]).toMatchObject({ valorizado: 35, final: 35, dif: 0 });
  // Corregido, ya no es el valorizado.
  escribir(sesion, "metrado_final", { id: sesion.db.listado("metrado_final").at(-1)!.id, cant_final: 31 });
  // A written quantity wins over the valorised one, and the sustento that claimed equality is then
  // shown empty.
  expect(metradoFinal(sesion, r)[0]).toMatchObject({ final: 31, sust: "" });
});

describe("la diferencia con lo valorizado", () => {
  const CERRADA = {
    cierres: [{ per: 1, estado: "Cerrado" }],
    cierre_detalle: [{ per: 1, cod: "A", cacum: 40 }],
  };
  const desglose = (tablas: Parameters<typeof abrir>[0], proyecto?: Campos) => {
    const { sesion, r } = abrir({ ...CERRADA, ...tablas }, proyecto);
    return desgloseMetradoFinal(sesion, r);
  };

  // 38 − 40 = −2 units at 10 give −20, and with ut at 0.05 the adjustment is −20 × 1.05 = −21.
  it("un metrado menor devuelve costo y utilidad", () =>
    expect(desglose({ metrado_final: [{ par: "a", cant_final: 38 }] })).toMatchObject({
      ...{ hay: true, difCd: -20, ajusteVal: -21, utMf: -1 },
      porCod: new Map([["A", -20]]),
    }));

  it("el que se puso igual al valorizado lo sigue cuando se valoriza más", () =>
    expect(
      desglose({ metrado_final: [{ par: "A", cant_final: null, sust: "Igual al valorizado acumulado" }] }),
    ).toMatchObject({ difCd: 0 }));

  // 45 − 40 = 5 units give 50 at direct cost, but the lump-sum system returns before valuing, so
  // the amounts stay at zero.
  it("a suma alzada se conoce, pero no se paga", () =>
    expect(
      desglose({ metrado_final: [{ par: "A", cant_final: 45 }] }, { sistema: "Suma alzada" }),
    ).toMatchObject({ difCd: 50, ajusteVal: 0, reajMf: 0 }));

  it("el inventario de una resolución manda; sus renglones repetidos se suman", () => {
    const resuelta = {
      constatacion: [{ fecha: "2025-02-10" }],
      metrado_final: [{ par: "A", cant_final: 90 }],
      avances: [avance("A", "2025-02-05", 7)],
    };
    const con = (inventario_obra: readonly Campos[]) =>
      desglose({ ...resuelta, inventario_obra }, { estado_obra: "Resuelta" });
    // 30 + 15 = 45 replaces the registered 90, leaving 5 units over the closed 40. The open
    // advance of 7 does not enter, because the comparison is with the closed quantity.
    expect(
      con([
        { cod: "a", cant: 30 },
        { cod: "A", cant: 15 },
      ]),
    ).toMatchObject({ inventario: true, difCd: 50 });
    // Sin metrado constatado no reemplaza a nada.
    expect(con([{ cod: "A" }, { desc: "Cemento", cant: 8 }])).toMatchObject({
      inventario: false,
      difCd: 500,
    });
  });

  it("una edición en sus tablas se nota en el cálculo siguiente", () => {
    const { sesion, r } = abrir({ ...CERRADA, metrado_final: [{ par: "A", cant_final: 45 }] });
    expect(desgloseMetradoFinal(sesion, r).difCd).toBe(50);
    // Session and result stay the same, so a remembered difference must be dropped because of the
    // table edit alone: 46 − 40 = 6 units, 60.
    sesion.guardarFilas("metrado_final", [{ par: "A", cant_final: 46 }]);
    expect(desgloseMetradoFinal(sesion, r).difCd).toBe(60);
  });
});
