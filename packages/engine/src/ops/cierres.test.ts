import { texto } from "@marevia/shared/base/leer";
import { describe, expect, it } from "vitest";
import { compute } from "../compute";
import { aplicar, type Campos, proyecto, tabla } from "../compute/obra-de-prueba";
import type { EntradaParcial } from "../tipos";
import { closePeriod, reopenLastPeriod } from "./cierres";

const args = { fecha: "2024-06-05T09:30:00-05:00", usuario: "Ana" };

const partida = (cod: string, cbase: number, pu: number): Campos => ({
  item: `01.${cod}`,
  cod,
  desc: `Partida ${cod}`,
  und: "m3",
  cbase,
  pu,
  origen: "Base",
  doc: "Contrato 015",
  fecha: "2024-02-10",
  estado: "Aprobado",
});
const avance = (fecha: string, par: string, cant: number): Campos => ({
  fecha,
  par,
  cant,
  estado: "Aprobado",
  doc: "Planilla",
});

/** Tres meses, con adelanto directo de 2000 y dos monomios. Contrato: CD 11 666.00, V 13 415.90. */
const obra = (campos: Campos = {}): EntradaParcial => ({
  proyecto: proyecto({
    nombre: "Puente",
    codigo: "OB-7",
    moneda: "PEN",
    regimen: "Privado",
    inicio: "2024-03-01",
    plazo: 92,
    gg: 0.1,
    ut: 0.05,
    igv: 0.18,
    reaj: "Sí",
    reaj_base: "Valorización (CD+GG+U)",
    ded_ad: "Sí",
    ad_dir: 2000,
    fecha_ad_dir: "2024-03-01",
    amort: "Proporcional",
    amort_base: "Obra principal / contrato original",
    ret: 0.1,
    ret_modo: "Porcentaje de cada pago",
    ret_base: "Total con IGV",
    detraccion: 0.04,
    comprobante: "Factura",
    base_io: "1992",
    ...campos,
  }),
  contrato: tabla([partida("A", 100, 50), partida("B", 200, 33.33)]),
  programa: tabla([
    { par: "A", ini: 1, dur: 3 },
    { par: "B", ini: 1, dur: 3 },
  ]),
  avances: tabla([
    avance("2024-03-20", "A", 30),
    avance("2024-03-25", "B", 33.333),
    avance("2024-04-20", "A", 40),
    avance("2024-04-25", "B", 66.667),
    avance("2024-05-20", "A", 30),
    avance("2024-05-25", "B", 100),
  ]),
  reajusteMonomios: tabla([
    { num: 1, elem: "Mano de obra", iu: "47", coef: 0.6, io: 200, iad: 205 },
    { num: 2, elem: "IPC", iu: "39", coef: 0.4, io: 100, iad: 101 },
  ]),
  reajusteIndices: tabla(
    [
      [210, 102],
      [215, 103],
      [220, 104],
    ].flatMap((valores, i) => valores.map((valor, m) => ({ num: m + 1, per: i + 1, valor }))),
  ),
});

const IMPORTES = ["cd", "gg", "ut", "v", "k", "reaj", "adir", "ddir", "sub", "igv", "tot", "ret", "neto"];
const importes = (entrada: EntradaParcial, campos = IMPORTES) =>
  entrada.cierres!.map(f => campos.map(c => f[c]));

const cerrar = (entrada: EntradaParcial, hasta: number): EntradaParcial => {
  let cerrada = entrada;
  for (let per = (entrada.cierres?.length ?? 0) + 1; per <= hasta; per++) {
    cerrada = aplicar(cerrada, closePeriod(cerrada, per, args));
  }
  return cerrada;
};

/*
 * Período 1: 30 × 50.00 + 33.333 × 33.33 = 1500.00 + 1110.99. K = 0.6 × 210/200 + 0.4 × 102/100.
 * Amortiza 3002.64 × 2000 ÷ 13 415.90; Ka = 0.6 × 205/200 + 0.4 × 101/100 = 1.019, y deduce
 * 447.62 × (1.038 ÷ 1.019 − 1). El último amortiza el saldo: 2000 − 447.62 − 723.81.
 */
const PERIODOS = [
  [2610.99, 261.1, 130.55, 3002.64, 1.038, 114.1, 447.62, 8.35, 2660.77, 478.94, 3139.71, 313.97, 2825.74],
  [4222.01, 422.2, 211.1, 4855.31, 1.057, 276.75, 723.81, 26.99, 4381.26, 788.63, 5169.89, 516.99, 4652.9],
  [4833, 483.3, 241.65, 5557.95, 1.076, 422.4, 828.57, 46.35, 5105.43, 918.98, 6024.41, 602.44, 5421.97],
];

describe("cerrar y reabrir períodos", () => {
  it("conserva al céntimo cada valorización; reabrir y volver a cerrar da lo mismo", () => {
    const cerrada = cerrar(obra(), 3);
    expect(importes(cerrada)).toEqual(PERIODOS);
    expect(importes(cerrada, ["detr", "abono"])).toEqual([
      [126, 2699.74],
      [207, 4445.9],
      [241, 5180.97],
    ]);
    expect(cerrada.cierreDetalle!.map(f => [f.per, f.cod, f.cper, f.cacum, f.mper])).toEqual([
      [1, "A", 30, 30, 1500],
      [1, "B", 33.333, 33.333, 1110.99],
      [2, "A", 40, 70, 2000],
      [2, "B", 66.667, 100, 2222.01],
      [3, "A", 30, 100, 1500],
      [3, "B", 100, 200, 3333],
    ]);

    const reabierta = aplicar(cerrada, reopenLastPeriod(cerrada, { ...args, motivo: " Metrado " }));
    expect(importes(reabierta)).toEqual(PERIODOS.slice(0, 2));
    expect(reabierta.cierreDetalle).toHaveLength(4);
    expect(reabierta.registro!.at(-1)).toMatchObject({
      per: 3,
      detalle: "Confirmado por el usuario · Motivo: Metrado",
    });
    expect(importes(cerrar(reabierta, 3))).toEqual(PERIODOS);

    const resultado = compute(cerrada, { hoy: "2024-06-05", corte: 3 });
    expect(resultado.cierres.slice(0, 4).map(c => [c.integ, c.avq])).toEqual([
      ...Array(3).fill(["Íntegro", "OK"]),
      ["", ""],
    ]);
  });

  it("con dos adelantos para materiales, cerrar un mes no cambia lo que pagan los siguientes", () => {
    const entrada: EntradaParcial = {
      ...obra({
        ...{ ad_dir: 0, ad_mat: 3000, mono_mat: 1, fecha_ad_mat: "2024-03-01" },
        amort_mat: "Material utilizado (D.S. 022-80-VC)",
      }),
      adelantos: tabla([
        { tipo: "Materiales", monto: 500, fecha: "2024-03-01", mono: 1, iam: 205 },
        { tipo: "Materiales", monto: 2500, fecha: "2024-03-05", mono: 2, iam: 101 },
      ]),
    };
    const meses = (e: EntradaParcial) =>
      compute(e, { hoy: "2024-06-05", corte: 3 })
        .calendario.slice(0, 3)
        .map(f => [f.amat, f.dmat, f.sub]);
    const antes = meses(entrada);
    const cerrada = cerrar(entrada, 1);
    expect(meses(cerrada)).toEqual(antes);
    expect(compute(cerrada, { hoy: "2024-06-05", corte: 2 }).calendario[0]!.rsug).toBe(0);
    // Un cierre que no guardó a quién amortizó se sigue repartiendo por el tamaño de los adelantos.
    const sinReparto = cerrada.cierres!.map(c =>
      Object.freeze({ ...c, bases_fad: texto(c.bases_fad).replace('"~amort"', '"~otro"') }),
    );
    expect(meses({ ...cerrada, cierres: Object.freeze(sinReparto) })).not.toEqual(antes);
  });

  it("un cierre no repite la partida que no avanzó, y el mes en que sigue cuenta lo de antes", () => {
    const entrada = {
      ...obra({ ad_dir: 0 }),
      avances: tabla([
        avance("2024-03-20", "A", 30),
        avance("2024-03-25", "B", 50),
        avance("2024-04-25", "B", 50),
        avance("2024-05-20", "A", 40),
      ]),
    };
    const cerrada = cerrar(entrada, 2);
    const enPartes = (corte: number) =>
      compute(cerrada, { hoy: "2024-06-05", corte }).valorizacion.partes!.flatMap(({ lineas }) =>
        lineas.map(({ cod, cant, acum }) => [cod, cant, acum]),
      );
    expect([1, 2, 3].map(enPartes)).toEqual([
      [
        ["A", 30, 30],
        ["B", 50, 50],
      ],
      [["B", 50, 100]],
      [
        ["A", 40, 70],
        ["B", 0, 100],
      ],
    ]);
  });

  it("cierra un contrato de 2000 partidas con avance en la última", () => {
    const filas = Array.from({ length: 2000 }, (_, i) => partida(`P${i + 1}`, 10, 50));
    const grande = {
      ...obra({ ad_dir: 0 }),
      contrato: tabla(filas),
      programa: tabla([]),
      avances: tabla([avance("2024-03-20", "P2000", 4), avance("2024-03-21", "P601", 2)]),
    };
    const cerrada = aplicar(grande, closePeriod(grande, 1, args));
    expect(cerrada.cierres![0]).toMatchObject({ cd: 300, v: 345, reaj: 13.11, sub: 358.11 });
    expect(cerrada.cierreDetalle).toHaveLength(2000);
    expect(cerrada.cierreDetalle!.at(-1)).toMatchObject({ cod: "P2000", cper: 4, mper: 200 });
  });

  it("en la versión 1 guarda los mismos importes sin redondear y nada de la versión 2", () => {
    const [cierre] = cerrar(obra({ version_calculo: "1" }), 1).cierres!;
    for (const [i, campo] of IMPORTES.entries()) expect(cierre![campo]).toBeCloseTo(PERIODOS[0]![i]!, 8);
    expect(cierre).not.toHaveProperty("abono");
    expect(cierre).not.toHaveProperty("bases_fad");
  });

  it("una fila abierta del período cede su lugar sin dejar nada de lo que guardaba", () => {
    const resto = tabla([{ id: "resto", ord: 9, per: 1, estado: "Abierto", ver_calc: "1", pen: 50 }]);
    const [cierre] = aplicar(obra(), closePeriod({ ...obra(), cierres: resto }, 1, args)).cierres!;
    expect(cierre).toMatchObject({ id: "resto", ord: 9, estado: "Cerrado", ver_calc: null, pen: null });
  });

  it("se niega a cerrar fuera de orden, con bloqueos o con datos del período", () => {
    const negado = (entrada: EntradaParcial, per: number) => {
      const r = closePeriod(entrada, per, args);
      return r.ok ? "" : r.detalle;
    };
    expect(negado(obra(), 2)).toContain("NO DISPONIBLE: el siguiente período por cerrar es el 1");
    const sinIndices = { ...obra(), reajusteIndices: tabla([]) };
    expect(negado(sinIndices, 1)).toContain("Revisión: Índices de reajuste del período de corte (1)");
    expect(negado(obra({ regimen: "Ley 32069", pen_igv: "Antes del IGV" }), 1)).toBe(
      "Revise las penalidades y el sustento fiscal.",
    );
  });

  it("no reabre cierres fuera de secuencia ni un detalle desordenado", () => {
    const cierres = (...periodos: number[]) => tabla(periodos.map(per => ({ per, estado: "Cerrado" })));
    const detalle = tabla([2, "2", 1, 2].map(per => ({ per })));
    const caso = (entrada: EntradaParcial) => {
      const r = reopenLastPeriod(entrada, args);
      return r.ok ? r.deletes : r.detalle;
    };
    expect(caso({})).toBe("Sin cierres");
    expect(caso({ cierres: cierres(1, 2, 4) })).toBe("Cierres fuera de secuencia");
    expect(caso({ cierres: cierres(1, 2), cierreDetalle: detalle })).toBe("Detalle no contiguo");
    expect(caso({ cierres: cierres(1, 2), cierreDetalle: detalle.slice(0, 3) })).toEqual({
      cierre_detalle: ["f1", "f2"],
      cierres: ["f2"],
    });
  });
});
