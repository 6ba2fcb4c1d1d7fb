/*
 * Exercises the gestión operations against a real session on a temporary obra, with a contract of
 * one approved partida. Each test builds operations on the current revision, runs them through
 * ejecutarGestion and then looks at the document, the Avances rows or the saved file. Rejected
 * operations are checked by their message and, where Avances is involved, by comparing the state
 * before and after. The session is created anew for each test, so no test depends on what another
 * wrote.
 */
import { rmSync } from "node:fs";
import { join } from "node:path";
import type { Entrada } from "@marevia/shared/gestion/modelo-lectores";
import type { TablaG } from "@marevia/shared/gestion/modelo-tablas";
import type { AccionGestion, OperacionGestion } from "@marevia/shared/gestion/operaciones-borrador";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { contextoDePrueba, leerObra } from "../../../../pruebas/sesion-de-prueba";
import { ObraSesion } from "../../db/sesion";
import { comandoHistorial, confirmarHistorial, estadoHistorial, registrarPasoPlan } from "./deshacer-plan";
import { ejecutarGestion, leerGestion } from "./servicio";
import { vinculosAvances } from "./servicio-avances";
import { avancesContrato } from "./vista";

/**
 * Passed as today by `operar`, so those operations do not depend on the clock. It falls eight days
 * after INICIO, the date of the partes.
 */
const HOY = "2026-03-10";
const INICIO = "2026-03-02";

let sesion: ObraSesion;
let raiz: string;
/**
 * It is not reset between tests; what matters is that ids do not repeat within a session, where a
 * repeated id means the same operation.
 */
let n = 0;

beforeEach(async () => {
  const { raiz: carpeta, ...ctx } = await contextoDePrueba();
  raiz = carpeta;
  sesion = ObraSesion.nueva(ctx, join(raiz, "obra.vantrel"));
  sesion.aplicarOperacion(
    "Contrato",
    {
      proyecto: [{ id: "proyecto", inicio: INICIO, plazo: 90 }],
      contrato: [{ cod: "01.01", desc: "Losa", und: "M3", cbase: 100, pu: 50, estado: "Aprobado" }],
    },
    {},
  );
});
// The session closes before its folder is deleted, and without saving, because the file is about
// to go.
afterEach(async () => {
  await sesion.cerrar({ guardar: false });
  rmSync(raiz, { recursive: true, force: true });
});

/**
 * The revision is read when the operation is built, so it should run before another one changes
 * the document.
 */
const operacion = (accion: AccionGestion, datos: Entrada, tabla?: TablaG): OperacionGestion => ({
  id: `operacion-${++n}`,
  revision: leerGestion(sesion).revision,
  accion,
  tabla,
  datos,
});
/**
 * The id returned is also the id of the record that a `guardar` creates, which is how the tests
 * link one record to another.
 */
const operar = (accion: AccionGestion, datos: Entrada, tabla?: TablaG) => {
  const pedida = operacion(accion, datos, tabla);
  ejecutarGestion(sesion, pedida, "Ana", { hoy: HOY });
  return pedida.id;
};

/** Una actividad de la partida 01.01 con un parte confirmado de 10 m³. */
function conParte() {
  // The frente and the responsable go first because the activity refers to them by id, and the
  // parte in turn refers to the activity.
  const frente = operar("guardar", { codigo: "F1", nombre: "Torre" }, "frentes");
  const responsable = operar("guardar", { nombre: "Luis", funcion: "Capataz" }, "personas");
  const actividad = operar(
    "guardar",
    {
      codigo: "A1",
      nombre: "Losa",
      frente,
      responsable,
      partida: "01.01",
      cantidad: 50,
      unidad: "m3",
      duracion: 5,
      desde: INICIO,
    },
    "actividades",
  );
  const datos = {
    actividad,
    fecha: INICIO,
    cantidad: 10,
    horas: 8,
    horasEquipo: 0,
    responsable,
    evidencia: "Foto",
  };
  const parte = operar("guardar", datos, "partes");
  operar("confirmar_parte", { id: parte });
  return { actividad, parte };
}

/**
 * Covers the document and the Avances rows together, so equal texts before and after mean that a
 * rejected operation left neither half written.
 */
const estado = () => JSON.stringify([leerGestion(sesion), sesion.db.listado("avances")]);

test("una obra sin gestión lee una vacía que empieza con ella, y nada se escribe hasta operar", () => {
  expect(leerGestion(sesion)).toMatchObject({ revision: 0, config: { inicio: INICIO } });
  // The empty document is remembered with the start date it was built from; when the project's
  // date differs, leerGestion builds another.
  sesion.guardarFilas("proyecto", [{ id: "proyecto", inicio: "2026-04-01" }]);
  expect(leerGestion(sesion).config.inicio).toBe("2026-04-01");
  expect(sesion.db.sql.valor("SELECT count(*) FROM gestion_estado")).toBe(0);
});

test("lo operado está en el archivo cuando se guarda, y no antes", async () => {
  const ruta = sesion.ruta!;
  operar("guardar", { codigo: "F1", nombre: "Torre" }, "frentes");
  expect(sesion.sucio).toBe(true);
  // The file is read apart from the open session: the operation is only in memory, so the file
  // still gives revision 0.
  expect(await leerObra(ruta, guardada => leerGestion(guardada).revision)).toBe(0);
  await sesion.guardar();
  operar("guardar", { codigo: "F2", nombre: "Patio" }, "frentes");
  const frentes = await leerObra(ruta, guardada => leerGestion(guardada).frentes.map(f => f.codigo));
  expect(frentes).toEqual(["F1"]);
  // Events are inserted with each operation, while the document waits for the export: the open
  // database has two events although the file only has F1.
  expect(sesion.db.sql.valor("SELECT count(*) FROM gestion_eventos")).toBe(2);
});

test("una gestión dañada o de otro formato se dice, y no se reemplaza", () => {
  // The first text is not JSON; the second parses but fails the version check, so each one reaches
  // a different error.
  const casos = [
    ["{", "Restaure una copia verificada."],
    ['{"version":2}', "El formato de gestión no es compatible."],
  ];
  for (const [documento, mensaje] of casos) {
    // The row is written before anything reads the gestión, since a document already in memory
    // would hide it. A failed read stores nothing, so the second case is read from the database
    // too.
    sesion.db.sql.ejecutar("INSERT OR REPLACE INTO gestion_estado VALUES (1, ?, 0)", documento);
    expect(() => leerGestion(sesion)).toThrow(mensaje);
    expect(() => ejecutarGestion(sesion, { ...operacionSuelta, revision: 0 }, "Ana")).toThrow(mensaje);
  }
});
/**
 * Written by hand because `operacion` reads the current revision, and that read would already fail
 * on a damaged document.
 */
const operacionSuelta = { id: "operacion-suelta", accion: "guardar", tabla: "frentes", datos: {} } as const;

test("un parte enviado a Avances se anula con él solo mientras sea un borrador igual", () => {
  const { parte } = conParte();
  operar("marcar_avance", { id: parte });
  const [avance] = sesion.db.listado("avances");
  // `resp` is Ana, who ran the operation, and not Luis, the responsable of the parte.
  expect(avance).toMatchObject({
    ref: `GEST-${parte}`,
    par: "01.01",
    cant: 10,
    estado: "Borrador",
    resp: "Ana",
  });
  expect(() => operar("marcar_avance", { id: parte })).toThrow("no está disponible");
  // El avance ya cuenta con su parte: en la curva no se suma otra vez.
  expect(avancesContrato(sesion, leerGestion(sesion))).toEqual([]);
  const vinculo = () => vinculosAvances(sesion, leerGestion(sesion))[parte]!;
  expect(vinculo()).toMatchObject({ falta: false, diferencias: [], cerrado: false, periodo: 1 });

  // Someone edits the avance by hand: the parte says 10 and the row now says 8, so annulling it
  // would discard a change nobody confirmed.
  sesion.guardarFilas("avances", [{ id: avance!.id, cant: 8 }]);
  const antes = estado();
  expect(() => operar("anular_parte", { id: parte, motivo: "Error" })).toThrow("(cantidad: 10 → 8)");
  expect(estado()).toBe(antes);

  // En un mes cerrado no se valorizó: tampoco hay nada que rectificar.
  sesion.aplicarOperacion("Cerrar", { cierres: [{ per: 1, estado: "Cerrado" }] }, {});
  expect(vinculo()).toMatchObject({ cerrado: true });
  // The fingerprint of the row as it stands now accepts the difference, and the avance is removed
  // although it says 8.
  operar("anular_parte", { id: parte, motivo: "Error", confirmarAvance: vinculo().huellaActual });
  expect(sesion.db.listado("avances")).toEqual([]);
  expect(leerGestion(sesion).partes[0]).toMatchObject({ estado: "Anulado", avanceRetirado: avance!.id });
});

test("un parte que llega con su mes cerrado dice dónde se registra su cantidad", () => {
  const { parte } = conParte();
  // Here the month closes before the parte is sent, so no avance exists yet and none may be
  // created in it.
  sesion.aplicarOperacion("Cerrar", { cierres: [{ per: 1, estado: "Cerrado" }] }, {});
  expect(() => operar("marcar_avance", { id: parte })).toThrow("con una fecha del período abierto");
  expect(sesion.db.listado("avances")).toEqual([]);
});

test("si el avance no se puede escribir, la operación tampoco queda", () => {
  const { parte } = conParte();
  // The contract changes to m2 while the activity stays in m3. The original M3 was no obstacle: in
  // other tests the same parte is sent.
  sesion.aplicarOperacion(
    "Contrato",
    { contrato: [{ id: sesion.db.listado("contrato")[0]!.id, und: "m2" }] },
    {},
  );
  const antes = estado();
  expect(() => operar("marcar_avance", { id: parte })).toThrow("La unidad de la actividad no coincide");
  expect(estado()).toBe(antes);
  // One event is recorded per applied operation, so equal numbers show that the rejected one left
  // no event.
  expect(sesion.db.sql.valor("SELECT count(*) FROM gestion_eventos")).toBe(leerGestion(sesion).revision);
});

test("un parte cuyo avance se borró se reconcilia con otro o se desvincula", () => {
  const { parte } = conParte();
  operar("marcar_avance", { id: parte });
  expect(() => operar("desvincular_avance", { id: parte, motivo: "x" })).toThrow("existe en Avances");
  sesion.borrarFilas("avances", [sesion.db.listado("avances")[0]!.id]);
  // Same partida, date and quantity as the parte but with its own reference, so it is offered as a
  // candidate and not linked by itself.
  const { ids } = sesion.guardarFilas("avances", [{ ref: "A-9", fecha: INICIO, par: "01.01", cant: 10 }]);
  const vinculo = () => vinculosAvances(sesion, leerGestion(sesion))[parte];
  expect(vinculo()).toMatchObject({ falta: true, candidatos: [{ id: ids[0], ref: "A-9", cant: 10 }] });
  operar("reconciliar_avance", { id: parte, motivo: "Es este", avance: ids[0] });
  expect(vinculo()).toMatchObject({ falta: false, avanceId: ids[0], diferencias: [] });
  sesion.borrarFilas("avances", ids);
  // With no `avance` given, a new row is written from the parte, again with its GEST reference and
  // its 10.
  operar("reconciliar_avance", { id: parte, motivo: "Se rehace" });
  expect(sesion.db.listado("avances")).toMatchObject([{ ref: `GEST-${parte}`, cant: 10 }]);
});

test("una operación repetida no escribe dos veces, pero avisa", () => {
  const pedida = operacion("guardar", { codigo: "F1", nombre: "Torre" }, "frentes");
  const primera = ejecutarGestion(sesion, pedida, "Ana");
  const alCambio = vi.fn();
  // The listener is added after the first run, so the call it receives can only come from the
  // repetition.
  sesion.on("cambio", alCambio);
  expect(ejecutarGestion(sesion, pedida, "Ana")).toBe(primera);
  expect(alCambio).toHaveBeenCalledWith({ tablas: [] });
  expect(() => ejecutarGestion(sesion, { ...pedida, datos: { codigo: "F2" } }, "Ana")).toThrow(
    "otra operación",
  );
  // The name alone takes up the 100,000 characters allowed, and the other fields push the
  // operation over.
  const larga = operacion("guardar", { codigo: "F2", nombre: "x".repeat(100_000) }, "frentes");
  expect(() => ejecutarGestion(sesion, larga, "Ana")).toThrow("demasiado extensa");
  sesion.soloLectura = true;
  expect(() => operar("guardar", {}, "frentes")).toThrow("La obra está en solo lectura.");
});

test("el cronograma se deshace paso a paso mientras nadie más lo cambie", () => {
  const { actividad } = conParte();
  const durar = (duracion: number) => {
    // `antes` is read before the operation runs; read afterwards, both plans would be equal and no
    // step would be recorded.
    const antes = leerGestion(sesion);
    const pedida = operacion("guardar", { id: actividad, duracion }, "actividades");
    registrarPasoPlan(sesion, pedida, antes, ejecutarGestion(sesion, pedida, "Ana", { hoy: HOY }));
  };
  // The order matters: the command is built, applied and only then confirmed, which moves the step
  // to the other stack.
  const mover = (que: "deshacer" | "rehacer") => {
    ejecutarGestion(sesion, comandoHistorial(sesion, leerGestion(sesion), que), "Ana", { hoy: HOY });
    confirmarHistorial(sesion, que);
    return leerGestion(sesion).actividades[0]!.duracion;
  };
  // Durations 6 to 26 make 21 changes and the oldest is dropped, leaving 20. Repeating 26 changes
  // nothing, so it adds no step.
  for (let d = 6; d <= 26; d++) durar(d);
  durar(26);
  expect(estadoHistorial(sesion, leerGestion(sesion))).toEqual({
    deshacer: 20,
    rehacer: 0,
    siguienteDeshacer: "Editar actividad",
    siguienteRehacer: null,
    alFinal: true,
  });
  // From 26, two undos give 25 and 24, and one redo returns to 25.
  expect([mover("deshacer"), mover("deshacer"), mover("rehacer")]).toEqual([25, 24, 25]);
  // This change is not recorded as a step, so it stands for one made elsewhere. The first undo
  // finds another plan and empties the history; the second finds nothing to undo.
  operar("configurar", { inicio: INICIO, laborables: [1, 2, 3, 4, 5], feriados: [] });
  expect(() => mover("deshacer")).toThrow("El historial de Deshacer se reinició");
  expect(() => mover("deshacer")).toThrow("No hay cambios del cronograma para deshacer");
});

test("una línea base queda con la versión del programa pedida", () => {
  sesion.aplicarOperacion(
    "Versión",
    { programa_version: [{ id: "v1", cod: "V1", tipo: "Contractual" }] },
    {},
  );
  conParte();
  // The spaces around the text do not prevent the match, and the baseline keeps the version's own
  // data instead of what was typed.
  operar("linea_base", { nombre: "Inicial", programa: " v1 " });
  expect(leerGestion(sesion).lineasBase).toMatchObject([
    {
      nombre: "Inicial",
      programa: { id: "v1", cod: "V1", tipo: "Contractual" },
      cronograma: [{ codigo: "A1" }],
    },
  ]);
  expect(() => operar("linea_base", { nombre: "Otra", programa: "V9" })).toThrow("«V9»");
});
