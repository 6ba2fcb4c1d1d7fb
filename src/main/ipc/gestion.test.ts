/*
 * Runs the gestión channels end to end against a test app with one open obra, checking the replies
 * as well as what stays in the session. Every test starts from the same small budget, and most
 * requests go through operar, which reads the current revision and sends a command built on it.
 * pedir hands back the reply's data directly, while invocar hands back the whole envelope, so
 * refusals are checked through invocar. Shared obras are imitated by writing cloud_obra_id into
 * the metadata, with or without an installed connection. Files and dialogs go through the fake
 * desktop, whose next answer must be set before the request that opens the dialog.
 */
import { readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { juntar } from "@marevia/shared/gestion/copias";
import { gestionVacia } from "@marevia/shared/gestion/modelo";
import { afterEach, beforeEach, expect, it } from "vitest";
import { type CanalesDePrueba, canalesDePrueba } from "../../../pruebas/canales-de-prueba";
import type { ObraSesion } from "../db/sesion";
import { MSG_SIN_CONECTAR } from "../nube/conexion";
import type { Vistas } from "../puente/vistas";
import { instalarConexionGestion } from "../servicios/gestion/nube-enlace";
import { leerGestion, ponerGestion } from "../servicios/gestion/servicio";
import type { VistaGestion } from "../servicios/gestion/vista";
import type { RespuestasGestion } from "./gestion";

let prueba: CanalesDePrueba;
let sesion: ObraSesion;
/**
 * Numbers the command ids across the whole module. It is not reset between tests, so two commands
 * built here never carry the same id.
 */
let n = 0;

beforeEach(async () => {
  prueba = await canalesDePrueba();
  sesion = await prueba.abrirObra();
  // The later numbers come from these rows. Partida 02 has a contrato row with 10 m2 at 50, which
  // gives the 500 of montosPartida. Partida 01.01 A/B has no contrato row, so its activity ends up
  // with an empty partida. There is one resource of each type, so each count of people, equipment
  // and materials can be traced to its source.
  sesion.aplicarOperacion(
    "Obra",
    {
      proyecto: [{ id: "proyecto", inicio: "2026-03-02", resp: "Ana Rojas", sup: "Luis Paz" }],
      partidas: [
        { tipo: "Título", item: "01", desc: "Estructuras" },
        { tipo: "Partida", item: "01.01", cod: "01.01 A/B", desc: "Losa", und: "m3", metd: 100, rend: 3 },
        { tipo: "Partida", item: "01.02", cod: "02", desc: "Muro", und: "m2", metd: 10, rend: 4 },
      ],
      recursos: [
        { cod: "CEM", desc: "Cemento", tipo: "Material", und: "bol" },
        { cod: "MEZ", desc: "Mezcladora", tipo: "Equipo", und: "hm" },
        { cod: "OPE", desc: "Operario", tipo: "Mano de obra", und: "hh" },
      ],
      apu: [{ par: "02", rec: "OPE", met: "Cuadrilla", cuad: 2 }],
      contrato: [{ cod: "02", desc: "Muro", und: "m2", cbase: 10, pu: 50, estado: "Aprobado" }],
    },
    {},
  );
});
afterEach(async () => {
  // The app is closed, and awaited, before the desktop's folder is cleared, since the open obra
  // and its files live under it.
  await prueba.app.cerrarTodo();
  prueba.escritorio.limpiar();
});

const leer = () => prueba.pedir<VistaGestion>("gestion:leer");
/**
 * resto is spread last, so a test can replace the action or the table, or add extra keys such as
 * etiqueta, without repeating the whole command.
 */
const comando = (revision: number, datos: object, resto: object = {}) => ({
  id: `comando-${++n}`,
  revision,
  accion: "guardar",
  tabla: "frentes",
  datos,
  ...resto,
});
/**
 * The revision is read just before sending, so a refusal seen by a test comes from the rule under
 * test and not from a stale revision. The envelope is returned as it is, with ok and data or with
 * error and codigo.
 */
const operar = async (datos: object, resto?: object) => {
  const { gestion } = await leer();
  return prueba.invocar<VistaGestion>("gestion:operar", comando(gestion.revision, datos, resto));
};

it("una obra sin gestión se lee vacía, y cada operación responde con la vista nueva", async () => {
  expect(await leer()).toMatchObject({
    gestion: { revision: 0, config: { inicio: "2026-03-02" } },
    responsableObra: "Ana Rojas",
    montosPartida: { "02": 500 },
    compartida: false,
    aviso: "",
  });
  // The 40 hours are the metrado of 10 by 4 hours per unit. Only partida 02 has labour in its apu,
  // and capNombre comes from the title row 01 above it. The counts in disponible match the
  // fixture: two partidas with metrado, one title, one labour resource and one piece of equipment.
  expect(await prueba.pedir("calc:vista", { vista: "gestion_metas" })).toMatchObject({
    datos: {
      metasPartida: {
        "02": { metrado: 10, capNombre: "Estructuras", hhUnit: 4, hhTotal: 40, enContrato: true },
      },
      disponible: { partidasConMetrado: 2, capitulos: 1, recursosMo: 1, recursosEq: 1 },
    },
  });
  const respuesta = await operar({ codigo: "F1", nombre: "Torre" });
  expect(respuesta).toMatchObject({
    ok: true,
    data: { gestion: { revision: 1, frentes: [{ codigo: "F1" }] } },
  });
  // A gestión command leaves the obra with unsaved changes, like an edit in the grids.
  expect(sesion.sucio).toBe(true);
});

it("cada rol opera lo suyo, y con el rol sin verificar no se opera", async () => {
  prueba.ventana.rol = "supervisor";
  expect(await operar({ codigo: "F1", nombre: "Torre" })).toMatchObject({
    error: "Su rol no permite esta operación de gestión.",
    codigo: "rol",
  });
  // With no role set, an unknown action is refused by its own message, so what is tested here is
  // the action name and not the permission.
  prueba.ventana.rol = null;
  expect(await operar({ codigo: "F1", nombre: "Torre" }, { accion: "borrar_todo" })).toMatchObject({
    error: "Operación de gestión no admitida.",
  });
});

it("del presupuesto sale una gestión completa, y repetir no agrega nada", async () => {
  type Sembrada = RespuestasGestion["gestion:sembrarDesdeObra"];
  const { gestion, creados } = await prueba.pedir<Sembrada>("gestion:sembrarDesdeObra", { modo: "todo" });
  // Asks for everything at once, so each kind of record is counted. The title row becomes the
  // frente and the two partidas become the two activities.
  expect(creados).toEqual({
    personas: 3,
    equipos: 1,
    frentes: 1,
    actividades: 2,
    semanas: 1,
    compromisos: 2,
  });
  // The code 01.01 A/B loses its space and slash and becomes 01.01-AB, and the second activity
  // names its predecessor by that cleaned code. Only 02 is linked to a partida, because only 02
  // exists in contrato.
  expect(gestion.actividades).toMatchObject([
    { codigo: "01.01-AB", partida: "", duracion: 24, predecesoras: "", desde: "2026-03-02" },
    { codigo: "02", partida: "02", duracion: 3, predecesoras: "01.01-AB" },
  ]);
  expect(gestion.semanas).toMatchObject([{ inicio: "2026-03-02" }]);
  // Un equipo al que se le cambia el código sigue siendo el mismo.
  const equipo = sesion.db.listado("recursos").find(({ tipo }) => tipo === "Equipo")!;
  // Passing the id with one field changes just that field of the existing row. The next seeding
  // must recognise the equipment by something other than its code, or it would create it twice.
  sesion.guardarFilas("recursos", [{ id: equipo.id, cod: "EQ-NUEVO" }]);
  const otra = await prueba.pedir<Sembrada>("gestion:sembrarDesdeObra", { modo: "todo" });
  expect(Object.values(otra.creados).every(cuantos => cuantos === 0)).toBe(true);
  // An equal revision proves more than the zero counts: no command was run at all, not even one
  // that left the data the same.
  expect(otra.gestion.revision).toBe(gestion.revision);

  const materiales = () =>
    prueba.pedir<RespuestasGestion["gestion:catalogoInsumos"]>("gestion:catalogoInsumos");
  // Only the Material resource enters the catalogue. Labour and equipment are left out.
  expect(await materiales()).toMatchObject({
    creados: 1,
    gestion: { materiales: [{ codigo: "CEM", unidad: "bol" }] },
  });
  expect((await materiales()).creados).toBe(0);
  // Su código pasa a otro insumo: en el catálogo, también.
  const cemento = sesion.db.listado("recursos").find(({ cod }) => cod === "CEM")!;
  sesion.guardarFilas("recursos", [{ id: cemento.id, cod: "CEM-01" }]);
  // CEM now belongs to Arena, while the old cement row is CEM-01. The catalogue must follow the
  // resource and not the code: the existing material is renamed to CEM-01 and a new one takes CEM.
  // creados is 1 because the rename does not count as a creation.
  sesion.guardarFilas("recursos", [{ cod: "CEM", desc: "Arena", tipo: "Material", und: "m3" }]);
  expect(await materiales()).toMatchObject({
    creados: 1,
    gestion: {
      materiales: [
        { codigo: "CEM-01", nombre: "Cemento" },
        { codigo: "CEM", nombre: "Arena" },
      ],
    },
  });
});

it("dos personas la traen del presupuesto sin saber una de la otra: al juntarlas, nada queda doble", async () => {
  // Fills the same session from the budget and returns the resulting document. It is called once
  // for each person, with the document emptied in between.
  const llenar = async () => {
    await prueba.pedir("gestion:sembrarDesdeObra", { modo: "todo" });
    await prueba.pedir("gestion:catalogoInsumos");
    return leerGestion(sesion);
  };
  const { actividades } = await llenar();
  // Three separate commands on the same activity. The code and the last duration, 9, are what the
  // merge has to keep.
  for (const cambio of [{ codigo: "LOSA" }, { duracion: 8 }, { duracion: 9 }])
    await operar({ id: actividades[0]!.id, ...cambio }, { tabla: "actividades" });
  const deAna = leerGestion(sesion);
  // Replacing the document with an empty one lets a single session play the second person, who
  // starts from the same budget but knows nothing of the first document.
  ponerGestion(sesion.db, gestionVacia());
  await operar({ codigo: "F-01", nombre: "Patio" });
  // The id is dropped from the copy, so saving it creates a new activity instead of changing the
  // wall. It keeps 01.01-AB as its predecessor, which is what the merge must later rewrite.
  const { id: _, ...muro } = (await llenar()).actividades[1]!;
  await operar({ ...muro, codigo: "TARRAJEO" }, { tabla: "actividades" });
  const deBeto = leerGestion(sesion);
  const juntas = juntar(deBeto, deAna, { id: "juntas", fecha: "" })!;
  const listas = ["personas", "equipos", "frentes", "materiales", "semanas", "compromisos"] as const;
  // Comparing with the lengths on Beto's side shows that Ana's seeded rows were matched with his
  // rather than added. With duplicates, personas would go from 3 to 6.
  expect(listas.map(lista => juntas[lista].length)).toEqual(listas.map(lista => deBeto[lista].length));
  // Ana renamed the slab to LOSA and gave it 9 days, and both survive on the shared row. The
  // predecessors written as 01.01-AB follow the new code, even in TARRAJEO, which Ana's document
  // never had.
  expect(juntas.actividades.map(a => [a.codigo, a.duracion, a.predecesoras])).toEqual([
    ["LOSA", 9, ""],
    ["02", 3, "LOSA"],
    ["TARRAJEO", 3, "LOSA"],
  ]);
});

it("lo que otro ya trajo del presupuesto no se crea de nuevo, aunque este equipo no lo supiera", async () => {
  const antes = leerGestion(sesion);
  await prueba.pedir("gestion:catalogoInsumos");
  const enNube = leerGestion(sesion);
  // The local document goes back to how it was before the catalogue, while enNube keeps the
  // material. That is the state of a computer that has not yet heard of another's work.
  ponerGestion(sesion.db, antes);
  sesion.db.setMeta({ cloud_obra_id: "nube-1" });
  sesion.db.setLocal("rol_nube", "propietario");
  const nada = async () => ({});
  // The connection only has to serve the document through get. The other calls do nothing, which
  // is enough because no material should need sending.
  instalarConexionGestion(() => ({
    get: async () => ({ gestion: enNube }),
    ...{ post: nada, pull: nada, avisar: () => {} },
  }));
  expect(await prueba.pedir("gestion:catalogoInsumos")).toMatchObject({
    creados: 0,
    gestion: { materiales: [{ codigo: "CEM" }] },
  });
});

it("cambiar el código de una partida dice qué actividades la citan", async () => {
  // Without a modo the default seeding runs, which already creates the activities this test needs.
  await prueba.pedir("gestion:sembrarDesdeObra", {});
  const partida = sesion.db.listado("contrato").find(({ cod }) => cod === "02")!;
  const renombrar = (cod: string) =>
    prueba.pedir<{ avisos: unknown[] }>("datos:guardar", {
      tabla: "contrato",
      filas: [{ id: partida.id, cod }],
    });
  // The activity keeps citing 02 after the contract row is renamed, so the warning gives the old
  // code and lists the activity that still uses it.
  expect((await renombrar("02-B")).avisos).toContainEqual(
    expect.objectContaining({ mensaje: expect.stringContaining("siguen vinculadas a «02»: 02. Vincúlelas") }),
  );
  // Going back to 02 makes the link valid again and the warning goes away, so it depends on the
  // present data and not on a renaming having happened.
  expect((await renombrar("02")).avisos).toEqual([]);
});

it("un cambio del cronograma se deshace con su rótulo", async () => {
  const { gestion } = await prueba.pedir<VistaGestion>("gestion:sembrarDesdeObra", {});
  const [primera] = gestion.actividades;
  const datos = { id: primera!.id, duracion: 9 };
  // Two steps can be undone: the seeding and, on top of it, the change of duration. The label sent
  // with the command names the next one.
  expect(await operar(datos, { tabla: "actividades", etiqueta: "Alargar losa" })).toMatchObject({
    data: { historial: { deshacer: 2, siguienteDeshacer: "Alargar losa" } },
  });
  prueba.ventana.rol = "presupuestista";
  // A refusal by role leaves the history as it was, which is why the same step can still be undone
  // two lines below.
  expect(await prueba.invocar("gestion:historial", { que: "deshacer" })).toMatchObject({ codigo: "rol" });
  prueba.ventana.rol = null;
  // The duration returns from 9 to the seeded 24. One step remains to undo, the seeding, and the
  // change moves to the redo side under the same label.
  expect(await prueba.pedir("gestion:historial", { que: "deshacer" })).toMatchObject({
    gestion: { actividades: [{ duracion: 24 }, {}] },
    historial: { deshacer: 1, siguienteRehacer: "Alargar losa" },
  });
});

it("lo que se trae del presupuesto se nombra antes de crearlo y se retira de una vez", async () => {
  type Sembrada = RespuestasGestion["gestion:sembrarDesdeObra"];
  // This person is entered by hand before seeding. It sets the revision at 1 and must survive when
  // the seeded records are withdrawn.
  await operar({ nombre: "Rosa Quispe", funcion: "Almacenero" }, { tabla: "personas" });
  const previa = await prueba.pedir<Sembrada>("gestion:sembrarDesdeObra", { modo: "todo", previa: true });
  expect(previa.nuevos).toMatchObject({ personas: expect.arrayContaining(["Maestro / Capataz General"]) });
  // The revision is still 1 and there are no activities, so the preview has counted and named
  // everything without writing.
  expect(previa.gestion).toMatchObject({ revision: 1, actividades: [] });

  const { creados, gestion } = await prueba.pedir<Sembrada>("gestion:sembrarDesdeObra", { modo: "todo" });
  expect(creados).toEqual(previa.creados);
  // Un paso del cronograma encima no impide retirarlos; otro registro, sí.
  await operar({ id: gestion.actividades[0]!.id, duracion: 9 }, { tabla: "actividades" });
  const deshacer = () => prueba.pedir<VistaGestion>("gestion:historial", { que: "deshacer" });
  await deshacer();
  // The first undo took back the duration of 9 and this second one withdraws the whole seeding.
  // Rosa Quispe stays because she was there before it, and nothing is left to redo.
  const { gestion: vacia, historial } = await deshacer();
  expect(vacia).toMatchObject({ actividades: [], frentes: [], equipos: [], semanas: [], compromisos: [] });
  expect(vacia.personas).toMatchObject([{ nombre: "Rosa Quispe" }]);
  expect(historial).toMatchObject({ deshacer: 0, rehacer: 0 });

  await prueba.pedir("gestion:sembrarDesdeObra", {});
  // A frente is not a schedule step. Once one is added after the seeding, withdrawing the whole
  // batch is refused, even though the new record was not part of it.
  await operar({ codigo: "F9", nombre: "Patio" });
  expect(await prueba.invocar("gestion:historial", { que: "deshacer" })).toMatchObject({
    error: expect.stringContaining("ya no se retiran de una vez"),
  });
});

it("un registro de obra no quita lo que se puede deshacer en las grillas", async () => {
  // The label given here is the one that datos:deshacer returns at the end, which shows that the
  // gestión command in between neither cleared nor replaced the grid's undo step.
  sesion.guardarFilas("recursos", [{ cod: "AR", desc: "Arena" }], "Agregar arena");
  await operar({ codigo: "F1", nombre: "Torre" });
  expect(await prueba.pedir("datos:deshacer")).toBe("Agregar arena");
});

const PNG = Buffer.from(
  "iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg==",
  "base64",
);

it("una evidencia queda con su registro, se mira y se guarda aparte", async () => {
  await operar({ codigo: "F1", nombre: "Torre" });
  const { gestion } = await leer();
  const registro = { tabla: "frentes", registro: gestion.frentes[0]!.id };
  const archivo = (nombre: string, bytes: Uint8Array) => {
    const ruta = join(prueba.escritorio.raiz, nombre);
    writeFileSync(ruta, bytes);
    return ruta;
  };
  // The dialog's answer is queued first because the handler opens the dialog itself, and null
  // stands for a cancelled choice. The revision is read again on each call so that earlier
  // attachments do not make it stale.
  const adjuntar = async (ruta: string | null) => {
    prueba.escritorio.dialogos.responder(ruta);
    const { revision } = (await leer()).gestion;
    return prueba.invocar("gestion:adjuntar", { ...registro, revision });
  };
  expect(await adjuntar(null)).toEqual({ ok: true, data: null });
  // The bytes are those of a PNG under a .pdf name, so a file whose content and extension disagree
  // is refused. The empty file that follows fails even with an accepted extension.
  expect(await adjuntar(archivo("foto.pdf", PNG))).toMatchObject({
    error: expect.stringContaining("Formato no"),
  });
  expect(await adjuntar(archivo("vacia.png", new Uint8Array()))).toMatchObject({ ok: false });
  const foto = archivo("foto.png", PNG);
  expect(await adjuntar(foto)).toMatchObject({ ok: true, data: { nombre: "foto.png", tamano: PNG.length } });
  expect(await adjuntar(foto)).toMatchObject({ error: "Esta evidencia ya está vinculada al registro." });
  const [evidencia] = await prueba.pedir<{ id: string }[]>("gestion:evidencias", registro);
  const { datos } = await prueba.pedir<{ datos: Vistas["gestion_historial"] }>("calc:vista", {
    vista: "gestion_historial",
  });
  // The evidence shows up as the last row of the history view, under its own id, so attaching
  // leaves a trace there.
  expect(datos.filas.at(-1)).toMatchObject({
    id: evidencia!.id,
    accion: "adjuntar_evidencia",
  });

  expect(await prueba.pedir("gestion:evidencia", { id: evidencia!.id })).toEqual({
    imagen: `data:image/png;base64,${PNG.toString("base64")}`,
  });
  const guardar = (ruta: string) => {
    prueba.escritorio.dialogos.responder(ruta);
    return prueba.invocar("gestion:evidencia", { id: evidencia!.id, guardar: true });
  };
  // A copy cannot change format: .pdf is refused for a PNG, while copia.PNG passes because the
  // case of the extension does not matter.
  expect(await guardar(join(prueba.escritorio.raiz, "copia.pdf"))).toMatchObject({ ok: false });
  const copia = join(prueba.escritorio.raiz, "copia.PNG");
  expect(await guardar(copia)).toMatchObject({ data: { ruta: copia } });
  expect(readFileSync(copia)).toEqual(PNG);
  // El nombre viene en el archivo de la obra, que pudo escribirlo cualquiera.
  sesion.db.sql.ejecutar("UPDATE gestion_archivos SET nombre = '../../foto.png'");
  await guardar(copia);
  // The slashes of the stored name become underscores, so ../../foto.png is proposed as
  // .._.._foto.png and stays inside the obras folder.
  expect(prueba.escritorio.dialogos.vistos.at(-1)!.opciones).toMatchObject({
    propuesta: join(prueba.app.ent.carpetaObras, ".._.._foto.png"),
  });
  // Changing the stored bytes behind the service's back makes the reading fail with a message
  // instead of returning a broken image.
  sesion.db.sql.ejecutar("UPDATE gestion_archivos SET bytes = x'00'");
  expect(await prueba.invocar("gestion:evidencia", { id: evidencia!.id })).toMatchObject({
    error: "La evidencia está dañada. Recupere una copia verificada.",
  });
});

it("las obras recientes se resumen como se guardaron por última vez", async () => {
  const obras = () => prueba.pedir<RespuestasGestion["gestion:empresa"]>("gestion:empresa");
  expect(await obras()).toEqual([]);
  await prueba.pedir("gestion:sembrarDesdeObra", {});
  // The summary reads the recent obras from disk, so the seeded records must be saved before they
  // can appear in it.
  await sesion.guardar();
  const falsa = join(prueba.escritorio.raiz, "otra.vantrel");
  writeFileSync(falsa, "no es una obra");
  // A file that is not an obra, the same path twice and a missing path must not break the list or
  // repeat a row: four entries give one obra.
  prueba.app.ent.setConfig({ recientes: [falsa, sesion.ruta!, sesion.ruta!, "/no/existe.vantrel"] });
  expect(await obras()).toMatchObject([
    { nombre: "Puente", moneda: "PEN", actividades: 2, semanas: [{ total: 2 }] },
  ]);
});

it("una obra de demostración se lee al día del caso; compartida, al de hoy, como en los demás equipos", async () => {
  await prueba.pedir("gestion:sembrarDesdeObra", {});
  // The restriction must hang from a real task, so summary activities are skipped when choosing
  // one.
  const { gestion } = await leer();
  const restriccion = {
    actividad: gestion.actividades.find(({ resumen }) => !resumen)!.id,
    tipo: "Permiso",
    detalle: "Licencia",
    responsable: gestion.personas[0]!.id,
    hasta: "2026-03-10",
  };
  expect(await operar(restriccion, { tabla: "restricciones" })).toMatchObject({ ok: true });
  sesion.db.sql.ejecutar("CREATE TABLE demo_contexto (id TEXT PRIMARY KEY, fecha TEXT, descripcion TEXT)");
  sesion.db.sql.ejecutar("INSERT INTO demo_contexto VALUES (1, '2026-03-05', 'Caso')");
  await sesion.guardar();
  prueba.app.ent.setConfig({ recientes: [sesion.ruta!] });
  // The deadline is 10 March and the case is set on 5 March, so the restriction is counted but not
  // overdue. Measured against a later day, it would be.
  expect(await prueba.pedir("gestion:empresa")).toMatchObject([{ restricciones: 1, vencidas: 0 }]);
  expect(await leer()).toMatchObject({ demo: { fecha: "2026-03-05" } });
  // Once shared, the demonstration date no longer applies and demo comes back null, although the
  // demo_contexto table is still there.
  sesion.db.setMeta({ cloud_obra_id: "nube-1" });
  expect(await leer()).toMatchObject({ demo: null });
});

it("sin conexión, una obra compartida muestra su última copia y no se opera aquí", async () => {
  await operar({ codigo: "F1", nombre: "Torre" });
  sesion.db.setMeta({ cloud_obra_id: "nube-1" });
  sesion.db.setLocal("rol_nube", "propietario");
  // Reading does not fail without a connection: it returns the local copy, with a notice that says
  // so.
  expect(await leer()).toMatchObject({
    aviso: `Mostrando la última copia local. ${MSG_SIN_CONECTAR}`,
    gestion: { frentes: [{ codigo: "F1" }] },
    compartida: true,
  });
  expect(await operar({ codigo: "F2", nombre: "Patio" })).toMatchObject({
    error: MSG_SIN_CONECTAR,
    codigo: "sin_clave",
  });
  // The refused frente was not written locally either, so the copy here does not drift from the
  // shared one.
  expect((await leer()).gestion.frentes).toHaveLength(1);
});
