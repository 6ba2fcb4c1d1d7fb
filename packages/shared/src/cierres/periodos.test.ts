import { describe, expect, it, test } from "vitest";
import { type Caso, comprobar, type Obra, rechazo } from "./obra-de-prueba";

const obra: Obra = {
  proyecto: [{ inicio: "2024-01-10", plazo: 60 }],
  cierres: [
    { per: 1, estado: "Cerrado" },
    { per: 2, estado: "Cerrado" },
  ],
  subpresupuestos: [
    { cod: "01", tipo: "Expediente" },
    { cod: "02", tipo: "Expediente", formula: "F1" },
    { cod: "03", tipo: "Expediente", formula: "F2", gg_pct: 0.1 },
    { cod: "04", tipo: "Adicional" },
  ],
  contrato: [
    { cod: "A", desc: "Zanja", und: "m3", cbase: 10, pu: 5, origen: "Base", subp: "01" },
    { cod: "B", desc: "Muro", und: "m2", cbase: 10, pu: 5, origen: "Base", subp: "03" },
    { cod: "C", desc: "Losa", und: "m2", cbase: 1, pu: 1, origen: "Adicional", doc: "AD-01", subp: "04" },
    { cod: "M", cbase: 0, pu: 2, origen: "Adicional", doc: "AD-02", estado: "Borrador" },
  ],
  avances: [
    { ref: "AV-1", fecha: "2024-02-15", par: "A", cant: 3, estado: "Aprobado" },
    { ref: "AV-2", fecha: "2024-03-01", par: "C", cant: 3, estado: "Aprobado" },
    { ref: "AV-3", fecha: "2024-02-20", par: "M", cant: 3, estado: "Borrador" },
    { ref: "AV-4", fecha: "2024-02-20", par: "M", cant: 1 },
  ],
  planilla_avance: [{ reg: "1" }, { reg: "2" }],
  costos: [
    { ref: "CO-1", fecha: "2024-02-15", importe: 10 },
    { ref: "CO-2", fecha: "2024-02-15", importe: 10, posterior: "Sí" },
  ],
  calendario_manual: [{ per: 2, adirm: 5 }],
  informe_residente: [{ per: 3, sec: "x" }],
};

describe("lo valorizado", () => {
  const CERRADO = "El período 2 está cerrado: ";
  it.each<Caso>([
    [
      "cambiar un avance cerrado",
      "avances",
      "1",
      { cant: 4 },
      `${CERRADO}sus avances no se modifican (avance AV-1).`,
    ],
    ["traer uno a un período cerrado", "avances", "2", { fecha: "2024-02-01" }, "(avance AV-2)"],
    [
      "aprobar tarde el que quedó sin valorizar",
      "avances",
      "4",
      { estado: "Aprobado" },
      "(avance AV-4). Este no se valorizó: póngale una fecha del período abierto.",
    ],
    ["corregir en el período abierto", "avances", null, { fecha: "2024-03-05", par: "A", cant: -1 }, null],
    ["pasar a un mes abierto el que quedó sin estado", "avances", "4", { fecha: "2024-03-05" }, null],
    [
      "la planilla de un avance cerrado",
      "planilla_avance",
      "1",
      null,
      "ejecutado del avance AV-1 se conserva",
    ],
    ["la de uno abierto", "planilla_avance", "2", null, null],
    ["un costo", "costos", "1", { importe: 11 }, "El costo CO-1 es del período 2"],
    ["un costo nuevo", "costos", null, { fecha: "2024-02-15", importe: 5 }, "La fecha cae en el período 2"],
    ["un ajuste posterior al cierre", "costos", "2", { importe: 11 }, null],
    [
      "los montos del calendario",
      "calendario_manual",
      "1",
      { adirm: 6 },
      `${CERRADO}sus montos del Calendario`,
    ],
    [
      "llevar el informe a un período cerrado",
      "informe_residente",
      "1",
      { per: 2 },
      "El período está cerrado: sus",
    ],
  ])("%s", (...caso) => comprobar(obra, caso));

  test("sin fecha de inicio, todo avance cuenta en el último período con cierre", () => {
    const sinInicio = { ...obra, proyecto: [{}] };
    expect(rechazo(sinInicio, "avances", "2", null)).toContain("El período 2 está cerrado");
  });
  test("un cierre en cualquier estado protege los avances", () => {
    const reabierto = { ...obra, cierres: [{ per: 2, estado: "Reabierto" }] };
    expect(rechazo(reabierto, "avances", "1", null)).toContain(CERRADO);
  });
});

describe("el plazo frente al último período cerrado", () => {
  const con = (plazo: number, cierres: number): Obra => ({
    proyecto: [{ inicio: "2024-01-10", plazo, dias_susp: 0 }],
    cierres: [{ per: cierres, estado: "Cerrado" }],
  });
  it.each([
    ["acortarlo hasta el último cerrado", con(120, 2), { plazo: 30 }, null],
    ["acortarlo más", con(120, 2), { plazo: 5 }, "El plazo terminaría en el período 1, antes del período 2"],
    ["ampliar una obra atrasada sin alcanzar lo cerrado", con(30, 6), { plazo: 60 }, null],
    ["aplicarle días de suspensión", con(30, 6), { dias_susp: 20 }, null],
  ])("%s", (_, caso, cambio, mensaje) => {
    const error = rechazo(caso, "proyecto", "proyecto", cambio, {
      para: () => true,
      formula: () => false,
      indices: () => false,
    });
    if (mensaje) expect(error).toContain(mensaje);
    else expect(error).toBeNull();
  });
});

describe("el contrato con períodos cerrados", () => {
  const CON_AVANCE = "La partida A tiene avances en períodos cerrados:";
  it.each<Caso>([
    ["borrar una partida con avance", "contrato", "1", null, `${CON_AVANCE} no se borra`],
    ["cambiar su precio", "contrato", "1", { pu: 6 }, `${CON_AVANCE} su código, cantidad base, PU`],
    ["corregir su descripción", "contrato", "1", { desc: "Zanja 2" }, null],
    ["aprobar la que se midió antes, sin aprobarlo", "contrato", "4", { estado: "Aprobado" }, null],
    [
      "vaciarla",
      "contrato",
      "1",
      { desc: null, und: " " },
      "«descripción (vacía)», «unidad (vacía)» no se cambian",
      "contrato",
    ],
    ["moverla a un subpresupuesto igual", "contrato", "1", { subp: "02" }, null],
    ["a uno de otra fórmula", "contrato", "1", { subp: "03" }, `${CON_AVANCE} su subpresupuesto`, "formula"],
    [
      "cambiar una original sin avance",
      "contrato",
      "2",
      { cbase: 11 },
      "la partida B es del contrato original",
      "contrato",
    ],
    [
      "agregar una original",
      "contrato",
      null,
      { cod: "D", origen: "Base" },
      "la partida D es del contrato",
      "contrato",
    ],
    ["agregar una de un adicional", "contrato", null, { cod: "D", origen: "Adicional", doc: "AD-02" }, null],
    [
      "repetir un código",
      "contrato",
      null,
      { cod: " b", origen: "Adicional" },
      "ya hay una partida b en el Contrato",
    ],
  ])("%s", (...caso) => comprobar(obra, caso));

  it.each<Caso>([
    [
      "la tasa de uno del contrato",
      "subpresupuestos",
      "2",
      { gg_pct: 0.2 },
      "el GG y la utilidad del",
      "subpresupuestos",
    ],
    [
      "su fórmula, con partidas",
      "subpresupuestos",
      "1",
      { formula: "F3" },
      "la fórmula polinómica del",
      "formula",
    ],
    ["su tipo", "subpresupuestos", "1", { tipo: "Adicional" }, "su tipo y su sistema", "formula"],
    ["quitarlo", "subpresupuestos", "1", null, "ni se quita", "formula"],
    ["su nombre", "subpresupuestos", "1", { desc: "Estructuras" }, null],
    ["la fórmula de uno sin partidas", "subpresupuestos", "2", { formula: "F3" }, null],
    ["uno nuevo", "subpresupuestos", null, { cod: "05", gg_pct: 0.3 }, null],
  ])("subpresupuesto: %s", (...caso) => comprobar(obra, caso));
});
