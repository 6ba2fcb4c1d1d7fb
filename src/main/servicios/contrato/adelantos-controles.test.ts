/*
 * Exercises the notices about advances by writing small works to a test session and reading what
 * the control functions return. `obra` stores the rows, while `resultadoDePrueba` is handed its
 * engine figures directly, so nothing links the two: a case that needs both progress and a
 * calendar must give figures that agree. The first two blocks call the amortization functions
 * themselves; the last goes through `controlesAdelantos` and looks at the texts in `comprobacion`.
 */
import { describe, expect, it } from "vitest";
import { escribir, obraVacia } from "../presupuesto-de-prueba";
import { resultadoDePrueba } from "../resultado-de-prueba";
import {
  adicionalesValorizados,
  BASE_OP,
  cdObraPrincipal,
  controlAmortizacion,
} from "./adelantos-amortizacion";
import { controlesAdelantos } from "./adelantos-controles";

type Campos = Readonly<Record<string, string | number | null>>;
type Tablas = Readonly<Record<string, readonly Campos[]>>;
const PROYECTO: Campos = { regimen: "Ley 32069", version_calculo: "2", inicio: "2026-01-05", igv: 0.18 };

/**
 * The case's own fields are spread last, so they win over `PROYECTO`, and a null there clears a
 * default.
 */
function obra(proyecto: Campos, tablas: Tablas = {}) {
  const s = obraVacia();
  escribir(s, "proyecto", { id: "proyecto", ...PROYECTO, ...proyecto });
  for (const [tabla, filas] of Object.entries(tablas)) escribir(s, tabla, ...filas);
  return s;
}

/**
 * A is worth 100 × 10 = 1000, the direct cost that the amortization block uses for the contract; Z
 * is the additional item that must stay out of it.
 */
const PARTIDAS = [
  { cod: "A", cbase: 100, pu: 10, origen: "Base" },
  { cod: "Z", cbase: 50, pu: 1, origen: "Adicional" },
];
const avance = (par: string, fecha: string, cant: number, estado = "Aprobado") => ({
  par,
  fecha,
  cant,
  estado,
});

describe("la obra principal valorizada", () => {
  it("no cuenta mayores metrados, adicionales, borradores ni lo que cambió tras el cierre", () => {
    const s = obra(
      {},
      {
        contrato: PARTIDAS,
        modificaciones: [{ par: "A", tipo: "Deductivo", estado: "Aprobado", cant: 20 }],
        cierres: [{ per: 1, estado: "Cerrado" }],
        cierre_detalle: [{ per: 1, cod: "a", cper: 30 }],
        avances: [
          avance("A", "2026-01-20", 500),
          avance("A", "2026-02-10", 60),
          avance("A", "2026-02-11", 9, "Borrador"),
          avance("Z", "2026-03-02", 1),
        ],
      },
    );
    // Period 1 takes the 30 units kept by the close, 30 × 10 = 300, although 500 are now recorded
    // for January. By period 2 the progress exceeds the contract, so it stops at 100 − 20 deducted
    // = 80 units, or 800.
    expect([0, 1, 2].map(per => cdObraPrincipal(s, per))).toEqual([0, 300, 800]);
    const al = (periodo: number) => adicionalesValorizados(s, resultadoDePrueba({ cierre: { periodo } }));
    expect([al(2), al(3)]).toEqual([false, true]);
  });
});

describe("la amortización frente al avance", () => {
  const OP = { amort_base: BASE_OP, amort: "Proporcional", ad_dir: 100, fecha_ad_dir: "2026-01-05" };
  const control = (proyecto: Campos, np = 5, cdea = 500) =>
    controlAmortizacion(
      obra({ ...OP, ...proyecto }, { contrato: PARTIDAS, avances: [avance("A", "2026-01-20", 50)] }),
      resultadoDePrueba({
        presupuesto: { original: { cd: 1000 }, vigente: { cd: 1000 } },
        config: { np },
        cierre: { periodo: 1 },
        calendario: [{ per: 1, cdea, adir: 40 }],
      }),
    );

  // 50 units × 10 = 500 out of 1000 gives an advance of 0.5, against 40 amortized out of 100, a
  // ratio of 0.4.
  it("compara la parte amortizada con la valorizada desde el pago", () => {
    expect(control({})).toEqual([
      { tipo: "Directo", amortizado: 40, adelanto: 100, ratio: 0.4, avance: 0.5 },
    ]);
  });

  // Each row breaks one condition of the case above, which does yield a control, so an empty list
  // can be put down to that change.
  it.each([
    ["en el último período", {}, 1, 500],
    ["con la obra completa", {}, 5, 1000],
    ["pagado después del corte", { fecha_ad_dir: "2026-02-01" }, 5, 500],
    ["con otra base", { amort_base: null }, 5, 500],
  ] as [string, Campos, number, number][])("no se controla %s", (_, proyecto, np, cdea) =>
    expect(control(proyecto, np, cdea)).toEqual([]),
  );
});

describe("lo que se advierte", () => {
  const textos = (proyecto: Campos, tablas: Tablas = {}) =>
    controlesAdelantos(obra(proyecto, tablas), resultadoDePrueba(), "2026-02-01").map(
      ({ comprobacion }) => comprobacion,
    );
  const cobrados = (...importes: number[]) => ({
    cobros: importes.map(importe => ({ concepto: "Adelanto directo", estado: "Confirmado", importe })),
  });
  const PRIVADO = { regimen: "Privado", detraccion: 0.04, moneda: "PEN" };

  // With IGV 1000 becomes 1180, and 4 % of it rounds to a deposit of 47. Either 1133 alone or 1133
  // + 47 is therefore right, while 1180 in one payment is not. 590 is under the 700 threshold and
  // USD has no deposit, so both expect the full total.
  it.each([
    [{}, [1133, 47], 1],
    [{ ad_dir: 1000 }, [1133], 0],
    [{ ad_dir: 1000 }, [1133, 47], 0],
    [{ ad_dir: 1000 }, [1180], 1],
    [{ ad_dir: 500 }, [590], 0],
    [{ ad_dir: 1000, moneda: "USD" }, [1180], 0],
  ] as [Campos, number[], number][])("%o cobrado en %o: %d avisos", (proyecto, importes, n) =>
    expect(textos({ ...PRIVADO, ...proyecto }, cobrados(...importes))).toHaveLength(n),
  );

  it("un adelanto de materiales sin número solo pide escribirlo", () => {
    const adelantos = (numero: string | null) => ({ adelantos: [{ tipo: "Materiales", monto: 10, numero }] });
    const cam = (numero: string | null, ligados: number[] = []) =>
      textos(
        { ad_mat: 10 },
        {
          ...adelantos(numero),
          adelanto_cam: ligados.map(monto => ({ adelanto: "1", insumo: "CE", monto })),
        },
      ).filter(texto => texto.startsWith("Adelanto para materiales"));
    expect(cam(null)).toEqual([
      expect.stringContaining("Adelanto para materiales (sin N°): escriba su N°"),
      expect.stringContaining("(10.00): supera el calendario"),
    ]);
    expect(cam("1")[0]).toContain("ligue el adelanto a los insumos");
    // One cent of difference between the linked inputs and the advance is accepted; two cents
    // bring the notice.
    expect(cam("1", [9.99]).some(texto => texto.includes("ligados suman"))).toBe(false);
    expect(cam("1", [9.98]).some(texto => texto.includes("ligados suman 9.98 y el adelanto es 10.00"))).toBe(
      true,
    );
  });

  // `toEqual` with a single text also proves that one retention notice excludes the others: the
  // third row meets the RLCE condition too, yet gets just the Ley 32077 text.
  it.each([
    ["Ley 32069", {}, "no es una figura de la Ley 32069"],
    ["Ley 30225", {}, "no es una figura del RLCE"],
    ["Ley 30225", { mype: "Sí", fecha_conv: "2024-08-01", plazo: 90 }, "según la Ley 32077"],
  ])("la retención por porcentaje en la %s con %o", (regimen, proyecto, esperado) =>
    expect(textos({ regimen, ret: 0.1, ...proyecto })).toEqual([expect.stringContaining(esperado)]),
  );
});
