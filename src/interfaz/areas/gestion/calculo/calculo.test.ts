/*
 * Checks the calculations behind the gestion panels: lookahead, consumption, productivity,
 * procurement, subcontracts, work train and stock. Most tests build a small obra through
 * GestionDePrueba, save and operate on it as a user would, and then pass obra.g to one
 * calculation; the subcontract test writes its document by hand. Each obra is new, so no state
 * passes between tests, but within a test the order of operations matters, because requests,
 * orders and receipts build on one another.
 */
import { GestionDePrueba, LUNES } from "@marevia/shared/gestion/gestion-de-prueba";
import type { DocumentoGestion } from "@marevia/shared/gestion/modelo";
import { inventario } from "@marevia/shared/gestion/modelo-almacen";
import { expect, test } from "vitest";
import { consumoPorActividad } from "./consumo";
import { existencias } from "./existencias";
import { datosLookahead } from "./lookahead";
import { embudoProcura } from "./procura";
import { consolidadoProductividad } from "./productividad";
import { controlSubcontratos } from "./subcontratos";
import { simularTren } from "./tren";

/**
 * Adds to the base obra a 12-day activity and two shortcuts, one for stock movements and one for
 * restrictions.
 */
function obraConMaterial() {
  const base = GestionDePrueba.conBase();
  const { obra, actividad, material, almacen, responsable } = base;
  const tarea = actividad("A1", { duracion: 12 });
  // The data goes last, so it can replace any default. The document text is derived from the data,
  // which keeps different movements apart without naming each one.
  const mover = (tipo: string, datos: object) =>
    obra.operar("movimiento", {
      tipo,
      material,
      almacen,
      fecha: LUNES,
      documento: JSON.stringify(datos),
      ...datos,
    });
  const restringir = (hasta: string) =>
    obra.guardar("restricciones", {
      ...{ actividad: tarea, tipo: "Permiso", detalle: "Permiso municipal", responsable, hasta },
    });
  return { ...base, tarea, mover, restringir };
}

test("la ventana empieza el lunes, pero lo vencido se juzga al día pedido", () => {
  const { obra, tarea, material, almacen, restringir } = obraConMaterial();
  obra.guardar("necesidades", { actividad: tarea, material, almacen, cantidad: 5, hasta: LUNES });
  // Wednesday 4 March; the window still starts on Monday the 2nd.
  const sinRestriccion = datosLookahead(obra.g, "2026-03-04");
  expect(sinRestriccion.filas[0]).toMatchObject({ estadoIte: "material_faltante", materialesFaltantes: 1 });
  // Due on the 3rd: overdue for the day asked, though not for the Monday on which the window
  // starts.
  restringir("2026-03-03");
  const datos = datosLookahead(obra.g, "2026-03-04");
  expect(datos).toMatchObject({ inicio: LUNES, fin: "2026-03-29", bloqueadas: 1, pctIte: 0 });
  // Four weeks of six days: Sundays have no column, although the window ends on one.
  expect(datos.dias).toHaveLength(24);
  // Index 6 is the second Monday, right after Saturday the 7th.
  expect(datos.dias[6]).toMatchObject({ fecha: "2026-03-09", letraDia: "L", semanaIdx: 2 });
  // The material is still missing, but an open restriction takes precedence in the state.
  expect(datos.filas[0]).toMatchObject({ estadoIte: "con_restricciones", restriccionesVencidas: 1 });
  // The 12 days of the activity fill indexes 0 to 11.
  expect(datos.filas[0]!.diasActivos.lastIndexOf(true)).toBe(11);
  // The number of weeks is kept between 2 and 8.
  expect([1, 12].map(n => datosLookahead(obra.g, LUNES, n).semanas)).toEqual([2, 8]);
  // Lo que debió terminar y no se hizo no desaparece al pasar su fecha.
  const despues = datosLookahead(obra.g, "2026-04-01");
  expect(despues).toMatchObject({ atrasadas: 1, bloqueadas: 1, filas: [{ actividad: { codigo: "A1" } }] });
});

test("lo gastado sin haberlo pedido también aparece", () => {
  const { obra, tarea, material, almacen, mover } = obraConMaterial();
  mover("Inicial", { cantidad: 50, precio: 20 });
  const salida = mover("Salida", { cantidad: 20, actividad: tarea });
  mover("Devolución", { cantidad: 5, referencia: salida });
  // 20 issued less 5 returned. The opening stock of 50 is not consumption.
  const linea = { material, almacen, consumo: 15 };
  // null means that nobody asked for it, which is different from asking for 0.
  expect(consumoPorActividad(obra.g, tarea)).toEqual([{ ...linea, requerido: null }]);
  obra.guardar("necesidades", { actividad: tarea, material, almacen, cantidad: 18, hasta: LUNES });
  expect(consumoPorActividad(obra.g, tarea)).toEqual([{ ...linea, requerido: 18 }]);
});

// Three activities: one slower than its target, one exactly on it and one with no target, whose
// 500 hours must not spoil the total.
test("la productividad compara solo las horas que tienen meta", () => {
  const { obra, actividad, responsable } = GestionDePrueba.conBase();
  // Parts are confirmed as well as saved, since the test is about reported work.
  const reportar = (tarea: string, cantidad: number, horas: number) => {
    const parte = {
      actividad: tarea,
      fecha: LUNES,
      cantidad,
      horas,
      horasEquipo: 0,
      responsable,
      evidencia: "x",
    };
    obra.operar("confirmar_parte", { id: obra.guardar("partes", parte) });
  };
  // Its code "A-01.02" leads to target 01.02. It earns 60 x 1 = 60 hours against 70.6 spent, which
  // gives 0.85.
  reportar(actividad("A-01.02", { cantidad: 60 }), 60, 70.6);
  // The spaces around the partida must not prevent the match. It earns 10 x 2 = 20 hours in 20, so
  // the index is 1.
  reportar(actividad("B", { partida: " 02.01 " }), 10, 20);
  reportar(actividad("C"), 10, 500);
  const meta = (cod: string, hhUnit: number) => ({ cod, hhUnit, hmUnit: 0 });
  const metas = { "01.02": meta("01.02", 1), "02.01": meta("02.01", 2) };
  const { filas, ...total } = consolidadoProductividad(obra.g, metas);
  expect(filas).toMatchObject([
    { partidaCod: "01.02", avancePct: 100, isp: 0.85, estadoIsp: "alerta" },
    { partidaCod: "02.01", isp: 1, estadoIsp: "eficiente" },
    { isp: null, estadoIsp: "sin_meta", desviacionHh: 0 },
  ]);
  // 60 + 20 hours earned and 70.6 + 20 spent; the third activity is counted among those with parts
  // but adds no hours.
  expect(total).toMatchObject({ actividadesConPartes: 3, hhGanadasTotal: 80, hhRealesTotal: 90.6 });
  // 80 / 90.6 = 0.883, rounded to two decimals.
  expect(total.ispGlobal).toBe(0.88);
});

test("una orden vencida deja de alertar cuando llega entera, no antes", () => {
  const { obra, tarea, material, almacen, responsable, mover } = obraConMaterial();
  const pedido = { actividad: tarea, material, almacen, cantidad: 10, hasta: LUNES, responsable };
  const requerimiento = obra.guardar("requerimientos", pedido);
  obra.operar("aprobar_requerimiento", { id: requerimiento });
  // An approved request with no quotation yet.
  expect(embudoProcura(obra.g, LUNES)).toMatchObject({ sinCotizar: 1, cobertura: 0, pctRecibido: 0 });
  const oferta = { requerimiento, proveedor: "Uno", precio: 3, hasta: LUNES, documento: "C1" };
  const cotizacion = obra.guardar("cotizaciones", oferta);
  const compra = obra.guardar("compras", { cotizacion, cantidad: 10, documento: "OC1" });
  obra.operar("aprobar_compra", { id: compra });
  mover("Recepción", { compra, cantidad: 5 });
  const manana = "2026-03-03";
  // One day after the promised date with half delivered: 10 x 3 = 30 ordered, 5 of 10 received.
  expect(embudoProcura(obra.g, manana)).toMatchObject({ ordenado: 30, pctRecibido: 50, vencidas: 1 });
  // Carries its own document because the same data would repeat the text of the first receipt.
  mover("Recepción", { compra, cantidad: 5, documento: "Guía 2" });
  expect(embudoProcura(obra.g, manana)).toMatchObject({ pctRecibido: 100, vencidas: 0, completas: 1 });
});

// With 10 units at 100 and 5 % retained, finished work leaves 1 000 - 50 = 950 payable, so paying
// 900 leaves 50 and paying 950 leaves none. At 4 units the sum is 400 - 20 - 380 = 0, yet the work
// is still under way. A quantity of 0 must give 0 % rather than a failed division.
test.each([
  [
    { avance: 10, pagado: 900 },
    { retencion: 50, neto: 50, estado: "Saldo exigible" },
  ],
  [
    { avance: 10, pagado: 950 },
    { neto: 0, estado: "Conforme y al día" },
  ],
  [
    { avance: 4, pagado: 380 },
    { fisicoPct: 40, neto: 0, estado: "En ejecución" },
  ],
  [
    { cantidad: 0, avance: 0, pagado: 0 },
    { fisicoPct: 0, estado: "Por iniciar" },
  ],
])("un subcontrato de 1 000 con %j queda en %j", (datos, esperado) => {
  const subcontrato = { id: "s", actividad: "", cantidad: 10, precio: 100, retencionPct: 5, ...datos };
  // A bare document with the two lists this case needs; the empty activity matches nothing.
  const g = { actividades: [], subcontratos: [subcontrato] } as unknown as DocumentoGestion;
  expect(controlSubcontratos(g).lineas[0]).toMatchObject(esperado);
});

test("cada cuadrilla entra a un sector cuando la anterior lo deja", () => {
  const { obra, actividad } = GestionDePrueba.conBase();
  for (const codigo of ["A1", "A2"]) actividad(codigo);
  // A2 has no target and still takes its place in the train.
  const metas = { A1: { cod: "A1", hhUnit: 0.64, hmUnit: 0 } };
  const tren = simularTren(obra.g, metas, { frente: "", sectores: 2, takt: 2 });
  // Each row is a crew and each column a day; null means the crew is not on site. A2 enters sector
  // 1 on day 3, when A1 moves to sector 2.
  expect(tren.filas.map(({ sectoresPorDia }) => sectoresPorDia)).toEqual([
    [1, 1, 2, 2, null, null],
    [null, null, 1, 1, 2, 2],
  ]);
  // 100 m3 en 2 sectores son 32 hh cada uno: dos personas, dos días de ocho horas.
  expect(tren.filas[0]).toMatchObject({ metradoPorSector: 50, hhPorSector: 32, cuadrillaPersonas: 2 });
  // Overlapped, (2 crews + 2 sectors - 1) x 2 days = 6. One after another, 2 x 2 x 2 = 8, so 2
  // days are saved, 25 %.
  expect(tren).toMatchObject({ totalDiasTren: 6, plazoTradicionalDias: 8, ahorroDias: 2, ahorroPct: 25 });
});

test("un material está bajo su mínimo por lo que suman sus almacenes, aunque nunca haya llegado", () => {
  const { obra, mover, material } = obraConMaterial();
  const nuevo = (codigo: string, minimo: number) =>
    obra.guardar("materiales", { codigo, nombre: codigo, unidad: "und", minimo });
  // Never moved, so it must appear with 0 against its minimum of 500.
  const ladrillo = nuevo("LAD", 500);
  // With no minimum and no movements, it must not appear at all.
  nuevo("TUB", 0);
  // Passing the id edits the base material instead of creating another.
  obra.guardar("materiales", { id: material, minimo: 60 });
  const destino = obra.guardar("almacenes", { codigo: "CAS", nombre: "Caseta" });
  mover("Inicial", { cantidad: 100, precio: 20 });
  mover("Traslado", { cantidad: 50, destino });
  const filas = existencias(obra.g, inventario(obra.g));
  // Each store holds 50, under the minimum of 60, but together they hold 100, so neither row is
  // marked low.
  expect(filas.map(({ material, cantidad, bajo }) => [material, cantidad, bajo])).toEqual([
    [ladrillo, 0, true],
    [material, 50, false],
    [material, 50, false],
  ]);
});
