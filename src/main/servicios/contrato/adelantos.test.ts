/*
 * Checks how advances recorded in "adelantos" are tested against their caps, compared with
 * Proyecto and copied into it, before and after a period is closed. The first three groups run on
 * a light in-memory setup with a hand-made engine result, so the figures stay round. The last
 * group opens a real test work, closes period 1 through the engine and recomputes the result after
 * each change, because what a closing has amortised must survive later payments and amendments.
 * There the order matters: payments are saved first, then the result is computed, then the
 * advances are applied.
 */
import { rmSync } from "node:fs";
import { compute } from "@marevia/engine/compute";
import { closePeriod } from "@marevia/engine/ops/cierres";
import { afterAll, beforeAll, describe, expect, it } from "vitest";
import { contextoDePrueba } from "../../../../pruebas/sesion-de-prueba";
import { concederPermiso, retirarPermiso } from "../../db/edicion/permisos";
import type { ObraSesion } from "../../db/sesion";
import { cerrarObra, HOY } from "../../puente/obra-cerrada-de-prueba";
import { abrirObra } from "../../puente/obra-de-prueba";
import { armarInput } from "../entrada";
import { escribir, obraVacia } from "../presupuesto-de-prueba";
import { resultadoDePrueba } from "../resultado-de-prueba";
import { saldosAdelantos } from "./adelantos";
import {
  ajusteCambioBase,
  BASE_OP,
  type ControlAmortizacion,
  controlAmortizacion,
} from "./adelantos-amortizacion";
import { aplicarAdelantos } from "./adelantos-aplicar";

type Campos = Readonly<Record<string, string | number | null>>;
type Tablas = Readonly<Record<string, readonly Campos[]>>;
/**
 * Builds one row for the register. The extra fields are spread last, so a case can override any
 * default; passing null as the date leaves the payment undated, while omitting it gives 10
 * February 2025.
 */
const pago = (
  tipo: string,
  monto: number,
  fecha: string | null = "2025-02-10",
  otros: Campos = {},
): Campos => ({
  ...{ tipo, monto, fecha, numero: "1" },
  ...otros,
});
/**
 * Baseline for the cap tests: a public contract under calculation version 2. Cases override single
 * fields through obra().
 */
const PROYECTO: Campos = { id: "proyecto", regimen: "Ley 32069", version_calculo: "2", inicio: "2025-02-01" };

/**
 * Writes the project, the payments and any further tables into an empty session. A project field
 * given by the case wins over the baseline.
 */
function obra(proyecto: Campos, adelantos: readonly Campos[], tablas: Tablas = {}) {
  const s = obraVacia();
  escribir(s, "proyecto", { ...PROYECTO, ...proyecto });
  for (const [tabla, filas] of Object.entries({ adelantos, ...tablas })) escribir(s, tabla, ...filas);
  return s;
}
/**
 * Original and current contract are both 1,000,000, so a 10 % cap is 100,000 and a 20 % cap is
 * 200,000. What the caller passes replaces these top-level keys or adds to them.
 */
const resultado = (calendario: Parameters<typeof resultadoDePrueba>[0] = {}) =>
  resultadoDePrueba({
    presupuesto: { original: { sub: 1_000_000 }, vigente: { sub: 1_000_000 } },
    ...calendario,
  });
/**
 * Confirmed by default, so that a test gets either the write or the refusal, not the question that
 * comes before it.
 */
const aplicar = (s: ObraSesion, confirmado = true, r = resultado()) => aplicarAdelantos(s, { confirmado }, r);

describe("los topes", () => {
  const DISENO = { entrega: "Diseño y construcción" };
  // Splits the contract 200 to 800 between design and works. Over 1,000,000 that gives 200,000 and
  // 800,000, hence the limits below: 30 % of the first is 60,000 and 10 % of the second is 80,000.
  const SUBP: Tablas = {
    subpresupuestos: [
      { cod: "1", desc: "Diseño definitivo" },
      { cod: "2", desc: "Obra" },
    ],
    contrato: [
      { cod: "D", cbase: 1, pu: 200, subp: "1", origen: "Base" },
      { cod: "O", cbase: 1, pu: 800, subp: "2", origen: "Base" },
    ],
  };
  // Columns are title, project fields, payments, extra tables and expected reason; a null reason
  // means the advance must be accepted. Amounts ending in .01 sit one cent over the limit, to pin
  // down where the refusal starts.
  it.each([
    [
      "la Ley 30225 no admite por avance",
      { regimen: "Ley 30225" },
      [pago("Avance", 0.01)],
      {},
      "no está permitido en la Ley 30225",
    ],
    [
      "20 % en materiales, también en la versión 1",
      { version_calculo: "1" },
      [pago("Materiales", 200_000.01)],
      {},
      "supera el 20 % del contrato original sin IGV (200,000.00; RLGCP 178.3 b)",
    ],
    ["la versión 1 no mira el directo", { version_calculo: "1" }, [pago("Directo", 150_000)], {}, null],
    [
      "la versión 2, sí",
      {},
      [pago("Directo", 100_000.01)],
      {},
      "El adelanto directo del registro (100,000.01 sin IGV) supera el 10 %",
    ],
    ["en un contrato privado manda lo pactado", { regimen: "Privado" }, [pago("Directo", 900_000)], {}, null],
    [
      "el directo dice si es de diseño o de obra",
      DISENO,
      [pago("Directo", 1)],
      SUBP,
      "Indique [Diseño] u [Obra]",
    ],
    [
      "30 % del diseño",
      DISENO,
      [pago("Directo", 60_000.01, null, { sust: "[Diseño] Factura 1" })],
      SUBP,
      "supera el 30 % del componente de diseño sin IGV (60,000.00",
    ],
    [
      "10 % de la obra",
      DISENO,
      [pago("Directo", 80_000.01, null, { sust: "Adelanto de obra" })],
      SUBP,
      "supera el 10 % del monto de la obra sin IGV (80,000.00",
    ],
    [
      "sin subpresupuesto de diseño, todo es obra",
      DISENO,
      [pago("Directo", 100_000.01)],
      {},
      "10 % del monto de la obra del expediente aprobado = 100,000.00",
    ],
  ] as [string, Campos, Campos[], Tablas, string | null][])(
    "%s",
    (_, proyecto, adelantos, tablas, motivo) => {
      const s = obra(proyecto, adelantos, tablas);
      // toThrow with a string looks for a fragment, so the cases quote only the part of the
      // message that matters to them.
      if (motivo) expect(() => aplicar(s)).toThrow(motivo);
      else expect(aplicar(s)).toMatchObject({ ok: true });
      // A refusal must leave Proyecto as it was: both totals are still null, so nothing was
      // written before the check failed.
      if (motivo) expect(s.db.listado("proyecto")[0]).toMatchObject({ ad_dir: null, ad_mat: null });
    },
  );

  // The general cap of 200,000 cannot interfere here, since both payments add up to about 129,000;
  // only the limit of the price-adjustment term can refuse the second one.
  it("el del elemento descuenta solo lo que falta amortizar de los pagos anteriores", () => {
    const reajuste = { reaj: "Sí", reaj_tipo: "Fórmula polinómica", base_io: "1992" };
    const monomios = { reajuste_monomio: [{ num: 1, coef: 0.1, io: 100, iam: 100 }] };
    // Period 1 values 100,000 of the 1,000,000, leaving 900,000, and amortises 30,000 of the first
    // 80,000, leaving 50,000 to deduct.
    const r = resultado({ calendario: [{ per: 1, v: 100_000, amat: 30_000 }] });
    // Both payments point at term 1, but the second carries index 110 against a base of 100, which
    // raises its limit by a tenth.
    const segundo = (monto: number) => [
      pago("Materiales", 80_000, "2025-02-10", { mono: 1, iam: 100 }),
      pago("Materiales", monto, "2025-03-10", { mono: 1, iam: 110 }),
    ];
    // 0.1 × 900 000 × 110/100 − (80 000 − 30 000)
    expect(aplicar(obra(reajuste, segundo(49_000), monomios), true, r)).toMatchObject({ ok: true });
    // The sum above gives 99,000 − 50,000 = 49,000: that exact amount passed, and one more cent is
    // refused.
    expect(() => aplicar(obra(reajuste, segundo(49_000.01), monomios), true, r)).toThrow(
      "asignado al monomio 1 (49,000.01 sin IGV) supera el tope máximo de su elemento representativo (Ci × saldo bruto por valorizar × Ima/Imo − saldo previo = 49,000.00;",
    );
  });
});

describe("el saldo de cada adelanto", () => {
  // The closing period is 1, so the 9 amortised in period 2 must stay out of the balance.
  const saldos = (proyecto: Campos, adelantos: Campos[]) =>
    saldosAdelantos(
      obra(proyecto, adelantos),
      resultado({
        cierre: { periodo: 1 },
        calendario: [
          { per: 1, adir: 40 },
          { per: 2, adir: 9 },
        ],
      }),
      "2025-02-15",
    );

  it("un céntimo de diferencia con Proyecto pide aplicar el registro", () => {
    // Register and Proyecto agree on 100, and 100 − 40 leaves 60.
    expect(saldos({ ad_dir: 100 }, [pago("Directo", 100)])[0]).toMatchObject({ estMonto: "OK", saldo: 60 });
    const { estMonto, est } = saldos({ ad_dir: 100 }, [pago("Directo", 100.01)])[0]!;
    expect(estMonto).toBe(
      "Revisar: el registro suma 100.01 y Proyecto tiene 100.00; use «Aplicar a Proyecto»",
    );
    // The guarantee notice also asks for attention, so it is appended to the amount notice instead
    // of being silenced by it.
    expect(est).toContain(" · Revisar: saldo por amortizar 118.01 sin garantía vigente");
  });
});

describe("aplicar a Proyecto", () => {
  // Only material payments are registered, so the 1,000 of direct advance held by Proyecto drops
  // to zero. The payment of 20 February is stored second but is the earlier one, so it supplies
  // the date and term 3; the total is 30 + 20 = 50.
  it("muestra primero lo que pone en cero y lleva totales, primera fecha y monomio", () => {
    const s = obra({ ad_dir: 1000 }, [
      pago("Materiales", 30, "2025-03-05", { mono: 2 }),
      pago("Materiales", 20, "2025-02-20", { mono: 3 }),
    ]);
    expect(aplicar(s, false)).toEqual({
      ok: false,
      confirmar:
        "Se actualizan en Proyecto: «Adelanto directo entregado» = 0.00; «Adelanto para materiales entregado» = 50.00; «Fecha de pago del adelanto para materiales» = 20/02/2025; «Monomio del elemento del adelanto para materiales (N° en Reajuste)» = 3. Cambian las amortizaciones de los períodos abiertos; los cerrados no cambian.",
    });
    // The same call, now confirmed, writes what the question announced. Repeating it finds nothing
    // left to change and says so.
    aplicar(s);
    expect(s.db.listado("proyecto")[0]).toMatchObject({ ad_dir: 0, ad_mat: 50, ad_av: null, mono_mat: 3 });
    expect(aplicar(s)).toEqual({ ok: true, mensaje: "Proyecto ya tiene los adelantos del registro." });
  });
});

describe("con un período cerrado", () => {
  // One context serves the whole group and its folder is removed at the end; each test opens its
  // own work on it.
  let ctx: Awaited<ReturnType<typeof contextoDePrueba>>;
  beforeAll(async () => void (ctx = await contextoDePrueba()));
  afterAll(() => rmSync(ctx.raiz, { recursive: true, force: true }));

  // Saves a payment without an id, as a new row. Tests that correct an existing payment pass its
  // id instead.
  const pagar = (s: ObraSesion, numero: string, fecha: string, monto: number) =>
    s.guardarFilas("adelantos", [{ tipo: "Directo", numero, fecha, monto }]);
  // Recomputes from the session on each call, so the result includes the payments just saved. The
  // date is fixed at 10 April 2024, after the closing of period 1.
  const aplicarHoy = (s: ObraSesion) =>
    aplicarAdelantos(s, { confirmado: true }, compute(armarInput(s), { hoy: "2024-04-10" }));

  // Returns a work with 1,000 paid on 4 March, registered and in Proyecto alike, and period 1
  // closed on 2 April. Tests rely on that match: any later difference comes from what they add or
  // correct.
  function cerrada(proyecto: object = {}) {
    const s = abrirObra(ctx, {
      proyecto: [
        { ad_dir: 1000, fecha_ad_dir: "2024-03-04", amort: "Proporcional", reaj: "No", ...proyecto },
      ],
    });
    pagar(s, "1", "2024-03-04", 1000);
    const cierre = closePeriod(armarInput(s), 1, { fecha: "2024-04-02T10:00:00-05:00", usuario: "Ana" });
    // Stops here if the closing is refused; otherwise the tests would go on with period 1 still
    // open and check something else.
    if (!cierre.ok) throw new Error(`${cierre.mensaje} ${cierre.detalle}`);
    s.aplicarOperacion("Cerrar", cierre.upserts, cierre.deletes);
    return s;
  }

  it("cada pago posterior se aplica cuando se entrega, con su documento", () => {
    const s = cerrada();
    // Two rounds of 400 on top of 1,000: ad_dir becomes 1,400 with payment 2 and 1,800 with
    // payment 3.
    for (const [i, numero] of ["2", "3"].entries()) {
      pagar(s, numero, "2024-04-05", 400);
      expect(aplicarHoy(s)).toMatchObject({ ok: true });
      expect(s.db.listado("proyecto")[0]!.ad_dir).toBe(1400 + 400 * i);
    }
    // The last entry names both later payments, although number 2 had already been applied in the
    // previous round.
    expect(s.db.listado("registro").at(-1)).toMatchObject({
      campo: "ad_dir",
      doc: "Adelanto directo N° 2 del 05/04/2024; Adelanto directo N° 3 del 05/04/2024",
    });
    // Confirms that the closing did amortise something; with zero there would be nothing to
    // protect from the later payments.
    expect(s.db.listado("cierres")[0]!.adir).toBeGreaterThan(0);
  });

  it("avisa si el mes por cerrar amortizaría un pago que aún no se había hecho", () => {
    const s = cerrada();
    // Leaves out the confirmation, so the call answers with its question and the text can be read
    // from it.
    const pregunta = () => {
      const r = compute(armarInput(s), { hoy: "2024-05-10" });
      return (aplicarAdelantos(s, {}, r) as { confirmar: string }).confirmar;
    };
    pagar(s, "2", "2024-04-05", 400);
    expect(pregunta()).not.toContain("sigue abierto");
    // Payment 2, of 5 April, raised no warning. Payment 3, of 5 May, falls after period 2, and the
    // warning must name it alone.
    pagar(s, "3", "2024-05-05", 400);
    expect(pregunta()).toContain(
      "El período 2 sigue abierto y amortizaría también lo que se pagó después de él (Adelanto directo N° 3)",
    );
  });

  it("un pago posterior no deja por revisar lo que amortizaron los cierres", () => {
    const s = cerrada({ amort_base: BASE_OP });
    pagar(s, "2", "2024-04-05", 400);
    aplicarHoy(s);
    // Cut 1 is the closed period and cut 2 the open one. In both, the amortised share must match
    // the progress to four decimals, even though 400 came in after the first closing.
    for (const corte of [1, 2]) {
      const [{ ratio, avance }] = controlAmortizacion(
        s,
        compute(armarInput(s), { hoy: "2024-04-30", corte }),
      ) as [ControlAmortizacion];
      expect(ratio).toBeCloseTo(avance, 4);
    }
  });

  it("lo ya amortizado no cambia, tampoco después de una adenda que lo corrigió", () => {
    const s = cerrada();
    const [primero] = s.db.listado("adelantos");
    pagar(s, "2", "2024-04-05", 400);
    aplicarHoy(s);
    // Con lo pagado después suma lo que tiene Proyecto, pero el cierre amortizó otra cosa.
    s.guardarFilas("adelantos", [{ id: primero!.id, monto: 1400 }]);
    // Payment 1 now reads 1,400, the same figure as ad_dir, so comparing just those two would show
    // no difference. The closing, however, worked with 1,000.
    expect(() => aplicarHoy(s)).toThrow("cambia lo que ya se amortizó");

    // The opposite direction: 900 is less than the 1,000 already used by the closing, and it is
    // refused as well.
    s.guardarFilas("adelantos", [{ id: primero!.id, monto: 900 }]);
    expect(() => aplicarHoy(s)).toThrow(
      "Hay períodos cerrados (hasta el 1): el adelanto directo del registro cambia lo que ya se amortizó",
    );

    // Puts payment 1 back to 1,000, so the refusal below is due to the amendment, which sets
    // ad_dir to 1,200 directly in Proyecto.
    s.guardarFilas("adelantos", [{ id: primero!.id, monto: 1000 }]);
    // The permission for parameters is granted with its document just before the write and
    // withdrawn right after, so later steps run without it.
    concederPermiso(s.db, "parametros", { doc: "Adenda 1", motivo: "Corrige" });
    s.guardarFilas("proyecto", [{ id: "proyecto", ad_dir: 1200 }]);
    retirarPermiso(s.db, "parametros");
    pagar(s, "3", "2024-04-05", 300);
    expect(() => aplicarHoy(s)).toThrow("cambia lo que ya se amortizó");
  });

  it("al cambiar la base dice cuánto habrían amortizado los cierres, que no cambian", () => {
    const s = cerrada();
    // With no change of base there is no adjustment to report, and the answer is null rather than
    // a list of zeros.
    expect(ajusteCambioBase(s, "2024-04-10")).toBeNull();
    const adenda = (campos: object) => {
      concederPermiso(s.db, "parametros", { doc: "Adenda 1", motivo: "Corrige" });
      s.guardarFilas("proyecto", [{ id: "proyecto", ...campos }]);
      retirarPermiso(s.db, "parametros");
      return ajusteCambioBase(s, "2024-04-10");
    };
    const { adir } = s.db.listado("cierres")[0]!;
    const despues = "Valorización total / contrato vigente";
    // The change is reported even though the new base would have amortised the same: the
    // difference is 0, but document, old base and new base are still given.
    expect(adenda({ amort_base: despues })).toMatchObject({
      ...{ doc: "Adenda 1", antes: BASE_OP, despues, hasta: 1 },
      filas: [{ tipo: "Directo", cierres: adir, baseNueva: adir, diferencia: 0 }],
    });
    // Un avance de un mes abierto no cambia lo que amortizan los cerrados; el monto del adelanto, sí.
    const posterior = s.db.listado("avances").find(({ fecha }) => fecha! > "2024-04-01")!;
    s.guardarFilas("avances", [{ id: posterior.id, cant: 1 }]);
    expect(ajusteCambioBase(s, "2024-04-10")!.filas[0]!.diferencia).toBe(0);
    // Doubling the advance from 1,000 to 2,000 doubles what the closing would have amortised. One
    // decimal of precision leaves room for the rounding of the stored amount.
    expect(adenda({ ad_dir: 2000 })!.filas[0]!.baseNueva).toBeCloseTo(2 * adir!, 1);
  });

  it("el ajuste que se escribió en el mes siguiente no se vuelve a pedir", () => {
    const partida = {
      und: "m3",
      pu: 50,
      doc: "Contrato 015",
      fecha: "2024-02-10",
      estado: "Aprobado",
    } as const;
    // Item B starts at 0 and gains 200 units by an approved addition. At 50 each, the contract
    // goes from 5,000 to 15,000, so changing the amortisation base makes a real difference.
    const { sesion, puente, r } = cerrarObra(
      ctx,
      {
        proyecto: [
          {
            ...{ reaj: "No", ad_dir: 1000, fecha_ad_dir: "2024-03-04", amort: "Proporcional" },
            amort_base: "Valorización total / contrato vigente",
          },
        ],
        contrato: [
          { ...partida, item: "01.A", cod: "A", desc: "A", cbase: 100, origen: "Base" },
          { ...partida, item: "01.B", cod: "B", desc: "B", cbase: 0, origen: "Adicional" },
        ],
        modificaciones: [
          {
            ...{ num: "1", doc: "R-1", fecha: "2024-03-02", par: "B", cant: 200 },
            ...{ tipo: "Adicional", estado: "Aprobado", motivo: "Adicional" },
          },
        ],
      },
      1,
    );
    concederPermiso(sesion.db, "parametros", { doc: "Adenda 1", motivo: "Corrige" });
    sesion.guardarFilas("proyecto", [{ id: "proyecto", amort_base: BASE_OP }]);
    retirarPermiso(sesion.db, "parametros");
    // Recalculated on each call, so the same function serves before and after period 2 is closed.
    const diferencia = () => ajusteCambioBase(sesion, HOY)!.filas[0]!.diferencia;
    expect(diferencia()).toBe(88.89);

    // Moves the cut to period 2 before reading the result, so that the second calendar row holds
    // that month's own amortisation.
    sesion.guardarFilas("proyecto", [{ id: "proyecto", corte: 2 }]);
    const propia = r().calendario[1]!.adir as number;
    // The manual value stands for the whole month, so it carries the month's own amount plus the
    // 88.89 pending. Entering 88.89 alone would lose the former.
    sesion.guardarFilas("calendario_manual", [{ per: 2, adirm: propia + 88.89 }]);
    expect(puente.cerrarPeriodo({ usuario: "Ana", fecha: HOY })).toMatchObject({ ok: true });
    // Once period 2 is closed with the extra amount, the closings add up to what the new base asks
    // for.
    expect(diferencia()).toBe(0);
  });
});
