import { describe, expect, it } from "vitest";
import type { EntradaParcial, FilaCal } from "../tipos";
import { Memoria } from "../util/memoria";
import { isoToSerial, NAE } from "../util/xl";
import { avance, OBRA, obraValorizada, partida } from "./control/obra-de-prueba";
import { modoDeHoy } from "./modo-cierre";
import { type Campos, proyecto, tabla } from "./obra-de-prueba";
import { cobros, costos, valorizacion } from "./valorizacion";

const DETALLE: Campos = {
  per: 1,
  item: "01.A",
  cod: "A",
  desc: "Como se cerró",
  und: "m3",
  cvig: 40,
  pu: 100,
  mvig: 4000,
  cper: 10,
  cacum: 10,
  mper: 1000,
  macum: 1000,
};
const CONTRATO = [partida("A", 50, 100), partida("B", 10, 20.5)];
const CERRADO: EntradaParcial = {
  contrato: tabla(CONTRATO),
  cierres: tabla([{ per: 1, estado: "Cerrado" }]),
  cierreDetalle: tabla([DETALLE]),
};

function valorizar(entrada: EntradaParcial, corte: number, filas: Partial<FilaCal>[] = []) {
  const { ctx, obra } = obraValorizada(entrada, filas, corte);
  return valorizacion(ctx, obra);
}

describe("líneas de la valorización", () => {
  const MAYOR = {
    num: "1",
    tipo: "Mayor metrado",
    par: "B",
    cant: 1,
    doc: "MM",
    fecha: "2024-02-01",
    estado: "Autorizado",
  };

  it("en un período abierto suma lo cerrado y los avances; lo que pasa de lo vigente espera su aprobación", () => {
    const hoja = valorizar(
      {
        ...CERRADO,
        modificaciones: tabla([MAYOR]),
        avances: tabla([
          avance("2024-01-10", "A", 10),
          avance("2024-02-10", "A", 5.5),
          avance("2024-02-11", "A", 2),
          avance("2024-02-12", "B", 10.5),
          avance("2024-03-01", "A", 7),
        ]),
      },
      2,
    );
    expect(hoja.lineas[0]).toMatchObject({
      cant_ant: 10,
      cant_act: 7.5,
      cant_acum: 17.5,
      saldo: 32.5,
      pav: 0.35,
      m_ant: 1000,
      m_act: 750,
      m_acum: 1750,
      est: "OK",
    });
    // Se pagan 10 de 10.5: 205.00 de 215.25.
    expect(hoja.lineas[1]).toMatchObject({
      m_act: 205,
      cant_pend: 0.5,
      m_pend: 10.25,
      cpres: 11,
      est: "Pendiente: mayor metrado autorizado, por aprobar para pago",
    });
    expect(hoja.totales).toEqual({ mvig: 5205, m_ant: 1000, m_act: 955, m_acum: 1955, m_pend: 10.25 });
  });

  it("en uno cerrado son las de su cierre, aunque el contrato haya cambiado", () => {
    const otra = { ...DETALLE, per: 2, cper: 3, cacum: 13, mper: 300, macum: 1300.004 };
    const entrada = {
      ...CERRADO,
      cierreDetalle: tabla([otra, DETALLE, { ...otra, cod: "Z", cper: 0.1, cacum: 0.3 }]),
    };
    const cierres = tabla([
      { per: 1, estado: "Cerrado" },
      { per: 2, estado: "Cerrado" },
    ]);
    const hoja = valorizar({ ...entrada, cierres }, 2);
    expect(hoja.lineas.map(l => [l.fila, l.cod, l.desc, l.cvig, l.cant_ant, l.m_ant, l.est])).toEqual([
      [1, "A", "Como se cerró", 40, 10, 1000, "Cerrado"],
      [3, "Z", "Como se cerró", 40, 0.2, 1000, "Cerrado"],
    ]);
  });

  it("una observación en los avances o en el contrato llega a su línea y al total", () => {
    const hoja = valorizar(
      {
        contrato: tabla([
          ...CONTRATO,
          partida("C", 1, -1),
          partida("D", 0, 5, { estado: "Borrador" }),
          { item: "05" },
        ]),
        avances: tabla([avance("2024-01-10", "A", 1, { doc: null }), avance("2024-01-10", "B", 1)]),
      },
      1,
    );
    expect(hoja.lineas.map(l => [l.cod, l.est, l.pav])).toEqual([
      ["A", "Revisar: avances con observaciones", NAE],
      ["B", "OK", 0.1],
      ["C", "Revisar: contrato con observaciones", "n.a."],
      ["D", "Sin aprobación", "n.a."],
    ]);
    expect(hoja.t6).toBe(NAE);
  });

  it("un avance de un código repetido está en todas las partidas que lo llevan", () => {
    const contrato = tabla([partida("A", 5, 10), partida("a", 5, 20)]);
    const { lineas } = valorizar({ contrato, avances: tabla([avance("2024-01-10", "A", 1)]) }, 1);
    expect(lineas.map(l => l.est)).toEqual(Array(2).fill("Revisar: avances con observaciones"));
  });

  it("no hay límite de partidas", () => {
    const muchas = Array.from({ length: 650 }, (_, i) => partida(`P${i}`, 10, 2));
    const avances = tabla([avance("2024-01-10", "P0", 1), avance("2024-01-10", "P649", 3)]);
    const hoja = valorizar({ contrato: tabla(muchas), avances }, 1);
    expect([hoja.lineas.length, hoja.t6]).toEqual([650, 8]);
  });

  it("al editar un avance solo cambia la línea de su partida", () => {
    const memoria = new Memoria();
    const contrato = tabla(CONTRATO);
    const lineas = (cant: number) => {
      const avances = tabla([avance("2024-01-10", "A", cant), avance("2024-01-10", "B", 1)]);
      const { ctx, obra } = obraValorizada({ contrato, avances }, [], 1, memoria);
      return valorizacion(ctx, obra).lineas;
    };
    const [antes, despues] = [lineas(1), lineas(2)];
    expect(despues[1]).toBe(antes[1]);
    expect([antes[0]?.m_act, despues[0]?.m_act]).toEqual([100, 200]);
  });
});

describe("encabezado y nota", () => {
  const FILA: Partial<FilaCal> = {
    ini: isoToSerial("2024-02-01")!,
    fin: isoToSerial("2024-02-29")!,
    mes: "Feb-24",
    estado: "Abierto",
    cdea: 1041,
    v: NAE,
    gg: 12.5,
    ddir: null,
  };

  it("describe el período", () => {
    const hoja = valorizar({ contrato: tabla(CONTRATO) }, 2, [{}, FILA]);
    expect(hoja.titulo).toBe("VALORIZACIÓN N° 2 · Feb-24 · Abierto");
    expect(hoja.fechas).toBe("Del 01/02/2024 al 29/02/2024");
    // Un monto que el cierre no guardó sale como 0, igual que en el calendario: no queda en blanco.
    expect(hoja.resumen).toMatchObject({ v: "Revisar", gg: 12.5, ddir: null });
    // 1,041 de 5,205
    expect(hoja.nota).toBe("Avance acumulado: 20.0%. Índices de reajuste: no aplica.");
  });

  it("sin un corte válido pide elegirlo", () => {
    const hoja = valorizar({ contrato: tabla(CONTRATO) }, 99);
    expect(hoja).toMatchObject({
      titulo: "VALORIZACIÓN · elija el período de corte en el Panel",
      fechas: "",
      nota: NAE,
      perCerr: NAE,
      lineas: [],
      t6: NAE,
    });
    expect(new Set(Object.values(hoja.resumen))).toEqual(new Set(["Revisar"]));
  });

  it.each<[string, Campos, Campos[], string]>([
    ["sin índices registrados", { reaj: "Sí" }, [], "Índices de reajuste: sin indicar."],
    [
      "con índices registrados",
      { reaj: "Sí" },
      [{ per: 2, tipo: "Provisional" }],
      "Índices de reajuste: Provisional.",
    ],
    [
      "con factores del INEI",
      { reaj: "Sí", reaj_tipo: "Factores INEI de edificación" },
      [],
      "Reajuste: factores del INEI para edificación.",
    ],
  ])("%s", (_, campos, tipos, esperado) => {
    const entrada = { proyecto: proyecto({ ...OBRA, ...campos }), reajusteTipos: tabla(tipos) };
    expect(valorizar(entrada, 2, [{}, FILA]).nota).toBe(`Avance acumulado: —. ${esperado}`);
  });

  it("la de un período cerrado dice cómo se cerró", () => {
    const { ctx, obra } = obraValorizada(CERRADO, [{ cdea: 1 }], 1);
    const modo = { ...modoDeHoy(ctx.input.proyecto), reaj: true };
    // 1,000 de los 4,000 vigentes al cerrar.
    expect(valorizacion(ctx, obra, { modo, tipoidx: "Definitivo" }).nota).toBe(
      "Avance acumulado: 25.0%. Índices de reajuste: Definitivo.",
    );
  });
});

describe("costos y cobros", () => {
  const { ctx, obra } = obraValorizada({ contrato: tabla(CONTRATO) });
  const filas = <K extends "costos" | "cobros">(clave: K, campos: Campos) =>
    obraValorizada({ [clave]: tabla([campos]) }).obra;

  it.each<[Campos, string]>([
    [{}, ""],
    [{ fecha: "ayer" }, "Revisar: fecha"],
    [{ importe: null }, "Revisar: importe, tipo o documento"],
    [{ importe: -1 }, "OK"],
    [{ par: "Z" }, "Revisar: partida"],
    [{ par: "a" }, "OK"],
  ])("un costo con %j", (campos, est) => {
    const costo = { fecha: "2024-02-03", tipo: "Material", importe: 5, doc: "F-1", ...campos };
    const lista = filas("costos", est === "" ? {} : costo).filasCostos;
    expect(costos(ctx, lista, obra.contrato)[0]?.est).toBe(est);
  });

  it("lo comprado antes de empezar la obra es del primer período", () => {
    const { filasCostos } = filas("costos", {
      fecha: "2023-11-20",
      tipo: "Material",
      importe: 5,
      doc: "F-1",
    });
    expect(costos(ctx, filasCostos, obra.contrato)).toEqual([{ per: 1, est: "OK" }]);
  });

  it.each<[Campos, string]>([
    [{ concepto: "Otros" }, "OK"],
    [{ concepto: "Valorización" }, "Revisar: cobro incompleto (Valorización N°)"],
    [
      { concepto: "Detracción" },
      "Revisar: cobro incompleto (Valorización N°; la de un adelanto lleva de concepto su adelanto)",
    ],
    [{ concepto: "Valorización", per: 0 }, "Revisar: cobro incompleto (Valorización N°)"],
    [{ concepto: "Valorización", per: 36 }, "OK"],
    [{ concepto: "Otros", estado: "Anulado" }, "Revisar: cobro incompleto (Estado)"],
    [{ concepto: "Otros", importe: -5 }, "Revisar: cobro incompleto (Importe)"],
    [{ concepto: "Liquidación", importe: -5 }, "OK"],
  ])("un cobro con %j", (campos, val) => {
    const cobro = {
      ref: "C-1",
      fecha: "2024-02-03",
      importe: 5,
      doc: "F-1",
      estado: "Confirmado",
      ...campos,
    };
    expect(cobros(ctx, filas("cobros", cobro).filasCobros)[0]?.val).toBe(val);
  });
});
