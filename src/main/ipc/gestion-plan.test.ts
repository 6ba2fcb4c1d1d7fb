/*
 * Exercises the schedule channels end to end: proposing and applying a programme, exporting and
 * importing project XML, and printing. Each test begins with an obra holding one partida, its
 * approved contract line, an old programme row called viejo and one planned activity. The setup
 * goes through the same gestion:operar channel as the program, in an order the data requires.
 * Results are checked in the channel replies, in the database and in the files or prints produced.
 */
import { readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { actividadDePrueba } from "@marevia/shared/gestion/gestion-de-prueba";
import { afterEach, beforeEach, expect, it } from "vitest";
import { type CanalesDePrueba, canalesDePrueba } from "../../../pruebas/canales-de-prueba";
import type { ObraSesion } from "../db/sesion";
import { leerGestion } from "../servicios/gestion/servicio";
import type { RespuestasPlan } from "./gestion-plan";

let prueba: CanalesDePrueba;
let sesion: ObraSesion;
const INICIO = "2026-03-23";

beforeEach(async () => {
  prueba = await canalesDePrueba();
  sesion = await prueba.abrirObra("Puente 1/2");
  // The slash in the name is deliberate material for the XML test, which expects it intact inside
  // the exported document.
  sesion.aplicarOperacion(
    "Obra",
    {
      proyecto: [{ id: "proyecto", inicio: INICIO, plazo: 39, plazo_orig: 39 }],
      partidas: [{ tipo: "Partida", item: "01.01", cod: "M", desc: "Muro", und: "m3", metd: 10, rend: 5 }],
      contrato: [
        {
          ...{ item: "01.01", cod: "M", desc: "Muro", und: "m3", cbase: 10, pu: 10 },
          ...{ origen: "Base", doc: "Contrato 1", fecha: "2026-03-10", estado: "Aprobado" },
        },
      ],
      programa: [{ id: "viejo", par: "M", ini: 1, dur: 1 }],
    },
    {},
  );
  // The frente and the person must exist before planificar, because the activity refers to both by
  // the ids read back just below.
  await operar("guardar", { codigo: "F1", nombre: "Torre" }, "frentes");
  await operar("guardar", { nombre: "Luis Paz", funcion: "Capataz" }, "personas");
  const { frentes, personas } = leerGestion(sesion);
  const suyo = { frente: frentes[0]!.id, responsable: personas[0]!.id, desde: INICIO };
  await operar("planificar", {
    actividades: [actividadDePrueba("A", { ...suyo, partida: "M", duracion: 12 })],
  });
});
afterEach(async () => {
  await prueba.app.cerrarTodo();
  prueba.escritorio.limpiar();
});

/**
 * Not reset between tests, so no two operations in this run share an id.
 */
let n = 0;
/**
 * The revision is read again on each call because the previous operation may have moved it.
 */
const operar = (accion: string, datos: object, tabla?: string) =>
  prueba.pedir("gestion:operar", {
    ...{ id: `operacion-${++n}`, revision: leerGestion(sesion).revision, accion, tabla, datos },
  });
const proponer = () => prueba.pedir<RespuestasPlan["plan:proponer"]>("plan:proponer");

it("una propuesta revisada reemplaza el programa, una sola vez", async () => {
  const { token, bloqueos } = await proponer();
  expect(bloqueos).toEqual([]);
  expect(await prueba.pedir("plan:aplicarPropuesta", { token })).toEqual({ filas: 2 });
  expect(sesion.db.listado("programa")).toMatchObject([{ ini: 1 }, { ini: 2 }]);
  // Applying discards the retained proposal, so the same token no longer finds anything.
  expect(await prueba.invocar("plan:aplicarPropuesta", { token })).toMatchObject({ ok: false });
});

it("no aplica una propuesta si la obra cambió, ni la de quien no puede editar el programa", async () => {
  const vencida = await proponer();
  // Changing rend alters the engine input the proposal was calculated from, which is enough to
  // invalidate it although its token and time are still good.
  sesion.guardarFilas("partidas", [{ id: sesion.db.listado("partidas")[0]!.id, rend: 6 }]);
  expect(await prueba.invocar("plan:aplicarPropuesta", { token: vencida.token })).toMatchObject({
    error: "La propuesta venció o la obra cambió. Genere y revise una nueva propuesta.",
  });
  const { token } = await proponer();
  // The role changes after a valid proposal was obtained, so the refusal is due to permission and
  // not to an expired token.
  prueba.ventana.rol = "supervisor";
  expect(await prueba.invocar("plan:aplicarPropuesta", { token })).toMatchObject({ codigo: "rol" });
  expect(sesion.db.listado("programa")).toMatchObject([{ id: "viejo" }]);
});

it("lleva el cronograma a un XML y lo vuelve a leer; otro archivo se rechaza", async () => {
  const ruta = join(prueba.escritorio.raiz, "plan.xml");
  // Two answers are queued: the first serves the save dialog of the export, the second the open
  // dialog of the import.
  prueba.escritorio.dialogos.responder(ruta, ruta);
  expect(await prueba.pedir("plan:exportarXML")).toEqual({ ruta });
  expect(readFileSync(ruta, "utf8")).toContain("<Name>Puente 1/2</Name>");
  const { bloqueos, plan } =
    await prueba.pedir<NonNullable<RespuestasPlan["plan:importarXML"]>>("plan:importarXML");
  expect(bloqueos).toEqual([]);
  expect(plan.actividades).toMatchObject([{ id: "A", partida: "M", duracion: 12 }]);
  await operar("planificar", plan);
  // Saving the imported plan as it came must leave no change in the audit trail, which shows that
  // nothing was altered on the way out and back.
  expect(leerGestion(sesion).auditoria.at(-1)!.sobre, "nadie la cambió").not.toContain("Cambia");
  const otro = join(prueba.escritorio.raiz, "plan.mpp");
  // The extension is checked before the content is read, so an empty file is enough.
  writeFileSync(otro, "");
  prueba.escritorio.dialogos.responder(otro);
  expect(await prueba.invocar("plan:importarXML")).toMatchObject({
    error: "Seleccione un archivo XML de hasta 8 MB.",
  });
});

it("imprime lo mismo que muestra", async () => {
  const opciones = {
    papel: "A3",
    orientacion: "horizontal",
    escala: "mes",
    desde: INICIO,
    hasta: "2026-04-30",
  };
  const { html } = await prueba.pedir<RespuestasPlan["plan:vistaPdf"]>("plan:vistaPdf", opciones);
  prueba.escritorio.dialogos.responder(join(prueba.escritorio.raiz, "plan.pdf"));
  await prueba.pedir("plan:pdf", opciones);
  // The list holds a single print: the preview returns its html without sending anything to the
  // printer.
  expect(prueba.escritorio.impresora.impresos).toMatchObject([{ html, opciones: { horizontal: true } }]);
});
