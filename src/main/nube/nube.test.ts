/*
 * Runs the cloud sync from end to end against a test server held in memory. Tests call the app's
 * channels through `p`, then check what the channel answers, what the open session's database
 * holds and what the server stored. A second machine is an `ObraDb` of its own that syncs with the
 * same server, and the order of writes and syncs in a test decides whose value stays. Connecting
 * comes before any request, and uploading comes before a second machine joins, because the upload
 * assigns the cloud id that both share.
 */
import { randomUUID } from "node:crypto";
import { copyFileSync, existsSync, readdirSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { GestionDePrueba, LUNES } from "@marevia/shared/gestion/gestion-de-prueba";
import { gestionVacia } from "@marevia/shared/gestion/modelo";
import { NubeClient } from "@marevia/shared/nube/cliente";
import type { EstadoObra } from "@marevia/shared/programa/ipc";
import type { ConflictoVisible, EstadoNube, ObraEnNube } from "@marevia/shared/programa/nube";
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { type CanalesDePrueba, canalesDePrueba } from "../../../pruebas/canales-de-prueba";
import { ServidorNube } from "../../../pruebas/servidor-nube";
import { ObraDb } from "../db/filas/obra-db";
import type { ObraSesion } from "../db/sesion";
import { llenarObra } from "../puente/obra-de-prueba";
import { leerGestion } from "../servicios/gestion/servicio";
import type { VistaGestion } from "../servicios/gestion/vista";
import { sincronizarObra } from "./sincronizar";

/**
 * Requests to this address are answered by `servidor.conexion`, so no network is involved. It is
 * also the key under which the accepted access is expected in `secretos`.
 */
const DIRECCION = "https://nube.empresa.example";
/**
 * These three are rebuilt before each test and read by the helpers below at call time. That is why
 * a test may assign a new `p` and still use `conectar` or `otroEquipo`.
 */
let servidor: ServidorNube;
let secretos: Map<string, string>;
let p: CanalesDePrueba;

// The map of secrets is handed over by reference, so a test can look at what the app stored in it.
// The two accounts differ in `ia`, which lets a test tell that the flag comes from the account
// that connected.
beforeEach(async () => {
  servidor = new ServidorNube();
  servidor.cuentas.set("clave-de-ana", { usuario: "ana", ia: true });
  servidor.cuentas.set("clave-de-luis", { usuario: "luis", ia: false });
  secretos = new Map();
  p = await canalesDePrueba({ conexion: servidor.conexion, secretos });
});
// Closing is awaited before the cleanup so that no session is still working on its file. Both
// calls act on whatever `p` holds at the end, so a test that replaces `p` has to close the first
// one itself.
afterEach(async () => {
  await p.app.cerrarTodo();
  p.escritorio.limpiar();
});

/**
 * `pedir` gives back the bare result and rejects when the channel fails, while `invocar` resolves
 * to an object with `ok`, `codigo` and `error`. Here a rejected key would make the calling test
 * fail at once.
 */
const conectar = (clave = "clave-de-ana") =>
  p.pedir<EstadoNube>("sync:configurar", { servidor: DIRECCION, clave });

/** El equipo de otra persona, con la misma obra. */
function otroEquipo(obra: string, clave = "clave-de-luis") {
  // The membership is written straight into the server's map, without going through
  // `sync:compartir`. The check keeps a role given earlier: a test that shares with luis as
  // presupuestista and then calls this still gets a presupuestista, and luis becomes admin only
  // when he had no role.
  const { miembros } = servidor.obras.get(obra)!;
  if (!miembros.has("luis")) miembros.set("luis", "admin");
  // A node id of its own makes these writes count as coming from another machine. The database
  // starts empty, so nothing is in it until the first `sincronizar`.
  const db = ObraDb.crear(p.app.SQL, { nodeId: "otro", appVersion: "1" });
  // This ties the empty database to the work on the server, and must be set before the first sync.
  db.setMeta({ cloud_obra_id: obra });
  const nube = new NubeClient(DIRECCION, servidor.conexion, async () => clave);
  const sincronizar = () => sincronizarObra(nube, db, () => {});
  return {
    db,
    sincronizar,
    // The losing rows as this other machine recorded them, parsed from JSON. Tests use it to prove
    // that the person whose value was replaced can read it too, not just the one who replaced it.
    perdido: () => db.conflictos().map(({ perdedor }) => JSON.parse(perdedor)),
    /** Sube lo suyo, y aquí llega. */
    async entregar() {
      // The other machine uploads first and this one asks afterwards. The other way round, the
      // change would reach the server but stay there until the next sync from here.
      await sincronizar();
      return p.pedir<EstadoNube>("sync:ahora");
    },
    /** Sube lo de aquí, y le llega. */
    async recibir() {
      // The mirror of `entregar`: this machine goes first so that the server already has its
      // changes when the other one asks.
      await p.pedir("sync:ahora");
      await sincronizar();
    },
  };
}

/** La obra abierta aquí, que otra persona ya tiene en su equipo. */
async function entreDos(preparar: (sesion: ObraSesion) => unknown = () => {}) {
  // `preparar` runs before the upload, so its rows travel with the first upload and both machines
  // start from the same data. The cloud id is read after `sync:subirObra` because it does not
  // exist before, and the last sync brings everything to the other machine.
  await conectar();
  const sesion = await p.abrirObra();
  preparar(sesion);
  await p.pedir("sync:subirObra");
  const otro = otroEquipo(sesion.db.meta().cloud_obra_id!);
  await otro.sincronizar();
  return { sesion, db: sesion.db, otro };
}

/** La única del servidor. */
const enNube = () => [...servidor.obras.values()][0]!;

/** En la gestión de la obra, como está. */
async function operar(accion: string, datos: object, tabla?: string) {
  // The revision is read again for each operation, so the operation is based on the current state
  // and is not refused as stale. Reading also brings in what the server holds, and the new id
  // keeps the server from taking it for a repeat of an earlier one.
  const { revision } = (await p.pedir<VistaGestion>("gestion:leer")).gestion;
  return p.pedir<VistaGestion>("gestion:operar", { id: randomUUID(), revision, accion, tabla, datos });
}

/** Los que se muestran desde ahora. */
function oirAvisos() {
  // The spy counts from the moment of this call, so notices from the setup are left out. The
  // returned function reads the calls when it is invoked, which lets one listener serve several
  // checks in a test; the text is the third argument of `aviso`.
  const espia = vi.spyOn(p.app, "aviso");
  return () => espia.mock.calls.map(([, , texto]) => texto);
}

it("solo guarda la clave que el servidor aceptó, en el llavero y para esa dirección", async () => {
  // The address is kept before the failed attempt to prove below that a rejected key changes
  // neither the connection nor the configured server.
  const { servidor: antes } = await p.pedir<EstadoNube>("sync:estado");
  expect(await p.invocar("sync:configurar", { servidor: DIRECCION, clave: "otra" })).toMatchObject({
    ok: false,
    codigo: "sesion",
  });
  // No account has the key "otra", so the attempt ends in `sesion` and the address that came with
  // it is dropped as well.
  expect(await p.pedir("sync:estado")).toMatchObject({ conectado: false, servidor: antes });

  expect(await conectar()).toMatchObject({ conectado: true, ia: true, usuario: "ana", estado: "sin_nube" });
  expect([...secretos.keys()]).toEqual([DIRECCION]);
  // The configuration file and each log are read as text, because a key could leak there even when
  // it is stored properly in the keychain.
  const { rutaConfig, carpetaLogs } = p.app.ent;
  const escritos = [rutaConfig, ...readdirSync(carpetaLogs).map(nombre => `${carpetaLogs}/${nombre}`)];
  for (const archivo of escritos) expect(readFileSync(archivo, "utf8")).not.toContain("clave-de-ana");

  // An empty key means disconnecting, and it also has to remove the stored secret: the map goes
  // from one entry to none.
  expect(await p.pedir("sync:configurar", { clave: "" })).toMatchObject({ conectado: false });
  expect(secretos.size).toBe(0);
});

it("quien se desconecta mientras el programa arranca queda desconectado", async () => {
  // The stored access already carries the key and its account, as it would after an earlier
  // session, so this second app starts by contacting the server with no call from the test.
  const acceso = JSON.stringify({ clave: "clave-de-ana", cuenta: { usuario: "ana", ia: true } });
  // Two promises put the race in a fixed order. `llego` resolves when the startup request goes
  // out, and `espera` holds back its answer until `responder` is called.
  let pedida = () => {};
  let responder = () => {};
  const llego = new Promise<void>(resolver => (pedida = resolver));
  const espera = new Promise<void>(resolver => (responder = resolver));
  const otro = await canalesDePrueba({
    secretos: new Map([[new URL(p.app.ent.cfg.servidor).origin, acceso]]),
    // The request is signalled before it waits. With the two steps swapped, the test would wait
    // for `llego` while the request waits for `responder`, and neither would move.
    conexion: async (...pedido) => {
      pedida();
      await espera;
      return servidor.conexion(...pedido);
    },
  });
  await llego;
  // Disconnecting happens while the startup answer is still held back, so the answer released on
  // the next line arrives late and must not reconnect.
  await otro.pedir("sync:configurar", { clave: "" });
  responder();
  // This pause gives the late answer time to be processed. Without it the state could be read
  // before the answer had any chance to undo the disconnection, and the check would prove nothing.
  await new Promise(resolver => setTimeout(resolver, 20));
  expect(await otro.pedir("sync:estado")).toMatchObject({ conectado: false });
  otro.escritorio.limpiar();
});

it("comparte la obra, recibe lo de otro equipo y recupera solo lo que se perdió", async () => {
  await conectar();
  const sesion = await p.abrirObra();
  const { ids } = sesion.guardarFilas("partidas", [{ cod: "01", desc: "Losa", tipo: "Partida", metd: 10 }]);
  const [id] = ids as [string];
  expect(await p.pedir("sync:subirObra")).toMatchObject({ estado: "listo", pendientes: 0 });

  const otro = otroEquipo(sesion.db.meta().cloud_obra_id!);
  await otro.sincronizar();
  // Both machines change `desc` from "Losa" without having seen each other's text. The other one
  // writes later, so "Losa aligerada" stays and "Losa maciza" becomes the lost value; `metd` was
  // changed just by the other, so it arrives as 12 without a conflict.
  sesion.guardarFilas("partidas", [{ id, desc: "Losa maciza" }]);
  otro.db.escribir("partidas", { id, desc: "Losa aligerada", metd: 12 });
  await otro.sincronizar();
  expect(await p.pedir("sync:ahora")).toMatchObject({ estado: "listo", conflictos: 1 });
  expect(sesion.db.obtener("partidas", id)).toMatchObject({ desc: "Losa aligerada", metd: 12 });

  const [conflicto, ...mas] = await p.pedir<ConflictoVisible[]>("sync:conflictos");
  expect(mas).toEqual([]);
  expect(conflicto).toMatchObject({
    fila: "01 Losa aligerada",
    campos: [{ quedo: "Losa aligerada", perdio: "Losa maciza" }],
    recuperable: true,
  });
  // Se da por visto lo que se leyó, no lo que llegó mientras tanto.
  for (const [ids, quedan] of [
    [["otro"], 1],
    [[conflicto!.id], 0],
  ] as const) {
    // The first round sends an id that matches no conflict and the count stays at 1; the second
    // sends the real one and it drops to 0. Marking everything regardless of the ids would fail
    // the first round.
    await p.pedir("sync:marcarConflictos", { ids });
    expect(await p.pedir("sync:estado")).toMatchObject({ conflictos: quedan });
  }
  // Se lee lo que hay ahora, que es lo que se reemplaza al recuperar.
  otro.db.escribir("partidas", { id, desc: "Losa nervada" });
  // The conflict was already marked as seen, yet it is still listed, with `quedo` following the
  // present value: it moves from "Losa aligerada" to "Losa nervada" while `perdio` stays the same.
  await otro.sincronizar();
  await p.pedir("sync:ahora");
  expect(await p.pedir("sync:conflictos")).toMatchObject([
    { id: conflicto!.id, campos: [{ quedo: "Losa nervada", perdio: "Losa maciza" }] },
  ]);
  // Escrito otra vez a mano, ya no le falta.
  sesion.guardarFilas("partidas", [{ id, desc: "Losa maciza" }]);
  // The list is worked out against the current row. Once the row says "Losa maciza" again nothing
  // is missing, and undoing that edit makes the same conflict recoverable once more.
  expect(await p.pedir("sync:conflictos")).toEqual([]);
  sesion.deshacer();
  expect(await p.pedir("sync:recuperarConflicto", { id: conflicto!.id })).toEqual([]);
  // Recovering puts back `desc` alone: `metd` keeps the 12 that came from the other machine. It
  // counts as one step in the history, so the undo below returns to "Losa nervada".
  expect(sesion.db.obtener("partidas", id)).toMatchObject({ desc: "Losa maciza", metd: 12 });
  sesion.deshacer();
  expect(sesion.db.obtener("partidas", id)).toMatchObject({ desc: "Losa nervada", metd: 12 });
});

it("en una obra compartida firma la cuenta, mientras no se escriba otro nombre que el del equipo", async () => {
  const { db } = await p.abrirObra();
  const quienAprueba = async () => {
    // The amount goes to null and then to 10, so each call really changes it and the row is signed
    // again. Saving 10 straight away would change nothing on the second call, and the earlier
    // signature could remain.
    for (const monto of [null, 10])
      await p.pedir("datos:guardar", { tabla: "penalidades", filas: [{ id: "p", monto }] });
    return db.obtener("penalidades", "p")!.aprob_por;
  };
  await conectar();
  // Being connected is not enough: until the work is uploaded, the name set on the machine signs.
  // After the upload it is the account's, and a name typed later in the settings wins over both.
  expect(await quienAprueba()).toBe(p.app.ent.cfg.usuario);
  await p.pedir("sync:subirObra");
  expect(await quienAprueba()).toBe("ana");
  await p.pedir("app:settings:set", { usuario: "Ana Rojas" });
  expect(await quienAprueba()).toBe("Ana Rojas");
});

it("lo que otra persona puso donde se escribía, y no se alcanzó a ver, lo leen los dos", async () => {
  const id = "suya";
  const { sesion, otro } = await entreDos(sesion =>
    sesion.guardarFilas("partidas", [{ id, cod: "01", desc: "Losa", metd: 10, tipo: "Partida" }]),
  );
  const recibir = async (cambios: object) => {
    // The version is taken before the foreign change arrives, so it stands for a screen that has
    // not been refreshed. Passing it as `visto` tells the channel what the user had in front of
    // them.
    const visto = sesion.db.version;
    otro.db.escribir("partidas", { id, ...cambios });
    await otro.entregar();
    return visto;
  };
  const avisos = oirAvisos();
  const guardar = (visto: number, fila: object) =>
    p.pedir("datos:guardar", { tabla: "partidas", filas: [{ id, ...fila }], visto });
  // Lo que se veía, lo que otro puso igual y lo que se recalculó aquí no se avisan.
  const visto = await recibir({ desc: "Losa maciza", metd: 12, und: "m2" });
  // With the current version there is nothing unseen, so 13 replaces the foreign 12 in silence.
  // The next save uses the old version and is silent too: `und` matches what the other person put,
  // and the 13 in `metd` was already written here.
  await guardar(sesion.db.version, { metd: 13 });
  await guardar(visto, { metd: 14, und: "m2" });
  expect(avisos()).toEqual([]);
  // Here the old version does matter: "Losa maciza" arrived after it, and this text replaces it
  // without the user having read it, so the notice quotes it.
  await guardar(visto, { desc: "Losa nervada" });
  expect(avisos()).toEqual(["Mientras usted escribía, otra persona puso «Losa maciza» en «Descripción»."]);
  await otro.recibir();
  // The other person finds what was replaced in their own conflicts, and the same row shows `metd`
  // at 14, the last amount saved here.
  expect(otro.perdido()).toMatchObject([{ desc: "Losa maciza", metd: 14 }]);
});

it("también donde todavía no había nada, y no si cada una cambió una medida", async () => {
  const { db, otro } = await entreDos();
  // At this version neither the text nor the steel settings existed, so what the other machine
  // writes next falls on empty fields.
  const visto = db.version;
  const suyo = { id: "ir:1:personal", per: 1, sec: "personal", texto: "Doce obreros", incluir: 1 };
  otro.db.escribir("informe_residente", suyo);
  otro.db.escribir("proyecto", { id: "proyecto", met_acero: '{"1/2":{"gancho":0.3}}' });
  await otro.entregar();
  const avisos = oirAvisos();
  // The form sends the measures it changed together with what it showed before, here both blank.
  // Comparing the two tells an edited measure from one left alone, so the other person's `gancho`
  // of 0.3 is not taken for something this user emptied.
  const medir = (medidas: object) =>
    p.pedir("metrados:operar", {
      ...{ op: "guardarConfig", visto },
      acero: { "1/2": medidas },
      antes: { "1/2": { gancho: "", empalme: "" } },
    });
  await medir({ empalme: "0.5" });
  expect(avisos()).toEqual([]);
  await p.pedir("ir:guardarSeccion", { per: 1, sec: "personal", texto: "Quince obreros", visto });
  expect(avisos()).toEqual(["Mientras usted escribía, otra persona puso «Doce obreros» en «Texto»."]);
  await otro.recibir();
  expect(otro.perdido()).toMatchObject([{ texto: "Doce obreros" }]);
  // Each person's measure survives in the same JSON value: 0.3 from the other machine and 0.5 from
  // here, the latter typed as text and stored as a number.
  expect(otro.db.obtener("proyecto", "proyecto")!.met_acero).toBe('{"1/2":{"gancho":0.3,"empalme":0.5}}');
});

it("el registro que otra persona borró con su formulario abierto vuelve al guardarlo, y lo leen los dos", async () => {
  const { db, otro } = await entreDos();
  const fila = { id: "r", cod: "MT-1", desc: "Arena", precio: 50 };
  // The row is written twice so that the price the form shows, 60, is a change and not the
  // original value. Both writes arrive before `visto` is taken, which leaves the deletion as the
  // one thing unseen.
  otro.db.escribir("recursos", fila);
  otro.db.escribir("recursos", { id: "r", precio: 60 });
  await otro.entregar();
  const visto = db.version;
  otro.db.borrar("recursos", "r");
  await otro.entregar();
  const avisos = oirAvisos();
  await p.pedir("datos:guardar", {
    tabla: "recursos",
    filas: [{ ...fila, precio: 60 }],
    visto,
    yaEstan: false,
  });
  expect(avisos()).toEqual(["Mientras usted escribía, otra persona borró «MT-1 Arena»."]);
  await otro.recibir();
  for (const equipo of [db, otro.db]) expect(equipo.obtener("recursos", "r")).toMatchObject({ precio: 60 });
  // What lost is the deletion, so the other person's conflict carries `borrada: 1` and not a field
  // value.
  expect(otro.perdido()).toMatchObject([{ borrada: 1 }]);
  await p.pedir("datos:deshacer");
  // Undoing the save goes back to the state just before it, in which the record was deleted, and
  // not to the form's contents.
  expect(db.obtener("recursos", "r")).toBeNull();
});

it("lo que otra persona cambió con la pregunta de eliminar abierta lo leen los dos, y vuelve con Deshacer", async () => {
  const { db, otro } = await entreDos(({ db }) =>
    db.escribir("recursos", { id: "r", cod: "MT-1", desc: "Arena", precio: 50 }),
  );
  // The question was opened with the price at 50, and the 99 arrives before the answer is given.
  const visto = db.version;
  otro.db.escribir("recursos", { id: "r", precio: 99 });
  await otro.entregar();
  const avisos = oirAvisos();
  await p.pedir("datos:borrar", { tabla: "recursos", ids: ["r"], visto });
  expect(avisos()).toEqual(["Antes de que usted la eliminara, otra persona cambió «MT-1 Arena»."]);
  await otro.recibir();
  for (const equipo of [db, otro.db]) expect(equipo.obtener("recursos", "r")).toBeNull();
  // The deletion stands on both machines, but the 99 it took away is kept as a conflict where it
  // was written.
  expect(otro.perdido()).toMatchObject([{ precio: 99 }]);
  await p.pedir("datos:deshacer");
  // Undo restores the row as it was at the moment of deleting, with 99, and not as the user last
  // saw it.
  expect(db.obtener("recursos", "r")).toMatchObject({ precio: 99 });
});

it("no se aprueba la cantidad que otra persona acaba de poner hasta que se ve en pantalla", async () => {
  const { db, otro } = await entreDos(({ db }) => {
    db.escribir("contrato", { cod: "01", und: "m2", cbase: 100, pu: 10, estado: "Aprobado" });
    db.escribir("avances", { id: "a", fecha: "2026-03-10", par: "01", cant: 2.53, estado: "Borrador" });
  });
  // The screen still shows 2.53 at this version. Approving with it would put a signature on 2.71,
  // a figure the user has not read.
  const visto = db.version;
  otro.db.escribir("avances", { id: "a", cant: 2.71 });
  await otro.entregar();
  const aprobar = (version: number) =>
    p.invocar("datos:guardar", {
      tabla: "avances",
      filas: [{ id: "a", estado: "Aprobado" }],
      visto: version,
    });
  // Unlike an ordinary edit, which goes through with a notice, an approval over an unseen amount
  // is refused as a whole: the state stays "Borrador" and the received 2.71 is left as it is.
  expect(await aprobar(visto)).toMatchObject({
    ok: false,
    error: expect.stringContaining("Otra persona puso 2.71 en «Cantidad» de 01"),
  });
  expect(db.obtener("avances", "a")).toMatchObject({ cant: 2.71, estado: "Borrador" });
  // Passing the present version is what a refreshed screen would do, and the same request is then
  // accepted.
  expect(await aprobar(db.version)).toMatchObject({ ok: true });
  expect(db.obtener("avances", "a")).toMatchObject({ cant: 2.71, estado: "Aprobado" });
});

it("la línea que otra persona pasó a un código mientras aquí se cambiaba lo sigue sin avisos ni conflictos", async () => {
  const { db, otro } = await entreDos(({ db }) => {
    db.escribir("recursos", { id: "r", cod: "MT-1", desc: "Arena" });
    db.escribir("apu", { id: "a", par: "01", rec: "MT-2" });
  });
  // The line still points to MT-2 at this version. The other person moves it to MT-1, and then
  // MT-1 is renamed to MT-9 here, so the rename has to reach a line this user never saw using that
  // code.
  const visto = db.version;
  otro.db.escribir("apu", { id: "a", rec: "MT-1" });
  await otro.entregar();
  const avisos = vi.spyOn(p.app, "aviso");
  await p.pedir("datos:guardar", { tabla: "recursos", filas: [{ id: "r", cod: "MT-9" }], visto });
  // Following a rename is the program's own work and replaces nobody's decision, so there is
  // nothing to announce and, further down, nothing lost to record.
  expect(avisos).not.toHaveBeenCalled();
  await otro.recibir();
  expect(otro.db.obtener("apu", "a")).toMatchObject({ rec: "MT-9" });
  expect(otro.db.conflictos()).toEqual([]);
});

it("dos marcan a la vez documentos distintos del expediente: quedan los dos", async () => {
  const { sesion, otro } = await entreDos(sesion => llenarObra(sesion));
  const marcar = (marcas: object) => JSON.stringify(marcas);
  const marcadas = () => JSON.parse(String(sesion.db.listado("val_estado")[0]!.checklist));
  // Each machine writes the checklist of period 1 before seeing the other's, and each value holds
  // a single mark. Keeping the later text whole would erase the other mark; the test expects them
  // joined key by key.
  otro.db.escribir("val_estado", { per: 1, checklist: marcar({ "OP:Plano": true }) });
  await otro.sincronizar();
  sesion.guardarFilas("val_estado", [{ per: 1, checklist: marcar({ "OP:Informe": true }) }]);
  await p.pedir("sync:ahora");
  await otro.entregar();
  expect(marcadas()).toEqual({ "OP:Plano": true, "OP:Informe": true });

  const { id } = sesion.db.listado("val_estado")[0]!;
  sesion.guardarFilas("val_estado", [{ id, checklist: marcar({ ...marcadas(), "OP:Acta": true }) }]);
  otro.db.escribir("val_estado", { id, checklist: marcar({ ...marcadas(), "OP:Plano": false }) });
  await otro.entregar();
  // A mark that was removed stays in the checklist as `false` instead of disappearing, and the
  // marks of the other documents are not affected.
  expect(marcadas()).toEqual({ "OP:Plano": false, "OP:Informe": true, "OP:Acta": true });
  expect(await p.pedir("sync:conflictos")).toEqual([]);
});

it("cerrada de golpe a medio compartir, la obra sigue siendo una sola en el servidor", async () => {
  await conectar();
  const { ruta } = await p.abrirObra();
  // `cortar` decides the fate of each request: "despues" lets the server carry it out and then
  // loses the answer, "antes" fails it without it being carried out, and undefined lets it
  // through. Here the work is created on the server but this machine gets a network error.
  servidor.cortar = metodo => (metodo === "PUT" ? "despues" : undefined);
  expect(await p.invocar("sync:subirObra")).toMatchObject({ codigo: "red" });
  // The bytes are taken before closing and written back afterwards, because an orderly close may
  // save more to the file. Putting them back leaves the file as a sudden stop would.
  const enDisco = readFileSync(ruta!);
  await p.app.cerrarTodo();
  writeFileSync(ruta!, enDisco);

  servidor.cortar = () => undefined;
  await p.app.abrirObra(p.ventana, ruta!);
  expect(await p.pedir("sync:subirObra")).toMatchObject({ estado: "listo" });
  // The second attempt must use the identity the file already held when it was cut off. A new one
  // for each attempt would leave two works on the server.
  expect(servidor.obras.size).toBe(1);
});

it("cerrada de golpe cuando acababa de subir, al volver se sabe lo que otro reemplazó", async () => {
  const id = "suya";
  const { sesion, otro } = await entreDos(sesion =>
    sesion.guardarFilas("partidas", [{ id, cod: "01", desc: "Losa", tipo: "Partida" }]),
  );
  sesion.guardarFilas("partidas", [{ id, desc: "Losa maciza" }]);
  let enDisco = Buffer.alloc(0);
  // The hook cuts nothing; it uses the moment of the POST to copy the file. That copy holds the
  // state while the change is on its way, before its answer can be noted.
  servidor.cortar = metodo => {
    if (metodo === "POST") enDisco = readFileSync(sesion.ruta!);
    return undefined;
  };
  await p.pedir("sync:ahora");
  servidor.cortar = () => undefined;
  const { ruta } = sesion;
  await p.app.cerrarTodo();
  writeFileSync(ruta!, enDisco);

  otro.db.escribir("partidas", { id, desc: "Losa aligerada" });
  await otro.sincronizar();
  await p.app.abrirObra(p.ventana, ruta!);
  await p.pedir("sync:ahora");
  // The restored file could not know that its change had reached the server. Even so, when "Losa
  // aligerada" comes in over it, "Losa maciza" has to be reported as lost.
  expect(await p.pedir("sync:conflictos")).toMatchObject([
    { campos: [{ quedo: "Losa aligerada", perdio: "Losa maciza" }] },
  ]);
});

it("un cierre que la nube no acepta se dice con su período, que queda abierto", async () => {
  const { sesion, otro } = await entreDos();
  // This progress entry is on the server but has not been received here, so the closing written
  // next leaves it out, and that is why the server refuses it.
  otro.db.escribir("avances", { par: "01", cant: 5 });
  await otro.sincronizar();
  sesion.db.transaccion(() => sesion.db.escribir("cierres", { per: 1, estado: "Cerrado", neto: 1234.5 }));
  const avisos = vi.spyOn(p.app, "aviso");
  await p.pedir("sync:ahora");
  // The refused closing is withdrawn from the local database, so the period is open again and not
  // left closed on this machine alone.
  expect(sesion.db.listado("cierres")).toEqual([]);
  expect(avisos.mock.calls.map(([, , texto, detalle]) => [texto, detalle])).toEqual([
    [
      "La nube no aceptó el cierre del período 1, que quedó abierto otra vez. Revise el período y vuelva a cerrarlo.",
      "Otra persona registró cambios que ese cierre no incluye.",
    ],
  ]);
  // The lost closing is shown as text for the user: the state as "Abierto" against "Cerrado", and
  // the net amount 1234.5 as "1,234.50". It is not recoverable because the period has to be
  // reviewed and closed again.
  expect(await p.pedir("sync:conflictos")).toMatchObject([
    {
      fila: "Período 1",
      campos: [
        { campo: "El período", quedo: "Abierto", perdio: "Cerrado" },
        { campo: "Neto a pagar", quedo: "", perdio: "1,234.50" },
      ],
      recuperable: false,
    },
  ]);
  // Entre tanto pudo dejar de cerrar períodos.
  const rol = sesion.db.getLocal("rol_nube");
  // The role is changed locally for one check and then put back. The reason shown depends on the
  // role at the time of reading, so someone who can no longer close is told whom to ask.
  sesion.db.setLocal("rol_nube", "lector");
  expect(await p.pedir("sync:conflictos")).toMatchObject([
    { motivo: expect.stringContaining("Pida al Residente o al Administrador que revise el período") },
  ]);
  sesion.db.setLocal("rol_nube", rol);
  await otro.sincronizar();
  otro.db.transaccion(() => otro.db.escribir("cierres", { per: 1, estado: "Cerrado", neto: 1300 }));
  await otro.entregar();
  // Now both closed the period, so its state no longer differs and just the amount is listed: 1300
  // stayed and 1234.5 was lost.
  expect(await p.pedir("sync:conflictos")).toMatchObject([
    {
      campos: [{ campo: "Neto a pagar", quedo: "1,300.00", perdio: "1,234.50" }],
      motivo: "luis registró cambios que ese cierre no incluye.",
    },
  ]);
});

it("un avance que llega después del cierre de su mes se lee en Conflictos, para anotarlo en otro", async () => {
  const { sesion, otro } = await entreDos(sesion => {
    llenarObra(sesion);
    sesion.guardarFilas("avances", [{ id: "b", par: "A", fecha: "2024-03-20", cant: 3, estado: "Borrador" }]);
  });
  // Both machines register the same invoice, one for 800 and the other for 850, so the cost of
  // this machine meets one that is already in the closed period.
  const factura = { ref: "CO-1", fecha: "2024-03-20", tipo: "Material", doc: "F-850", par: "A" };
  otro.db.escribir("costos", { ...factura, importe: 800 });
  otro.db.transaccion(() => otro.db.escribir("cierres", { per: 1, estado: "Cerrado" }));
  await otro.sincronizar();
  // Three kinds of late change are left pending here: a cost, a new progress entry and the
  // approval of a draft. The server has already closed period 1, and each must come back with its
  // own advice.
  sesion.guardarFilas("costos", [{ ...factura, importe: 850 }]);
  sesion.guardarFilas("avances", [{ id: "c", par: "A", fecha: "2024-03-22", cant: 7.5, doc: "Planilla 4" }]);
  sesion.guardarFilas("avances", [{ id: "b", estado: "Aprobado" }]);
  const avisos = vi.spyOn(p.app, "aviso");
  await p.pedir("sync:ahora");
  const conflictos = await p.pedir<ConflictoVisible[]>("sync:conflictos");
  expect(conflictos.map(({ motivo, recuperable }) => [motivo, recuperable])).toEqual([
    [expect.stringMatching(/se cerró sin esa aprobación.*a un período abierto/), false],
    [expect.stringMatching(/ya está cerrado.*Si falta algo/), false],
    [expect.stringMatching(/Marque el costo como «Ajuste posterior al cierre»/), false],
  ]);
  // La partida se lee en el nombre de la fila.
  expect(conflictos[1]!.fila).toMatch(/^A\b/);
  expect(conflictos[1]!.campos.map(({ perdio }) => perdio)).toEqual(["", "22/03/2024", "7.50", "Planilla 4"]);
  expect(avisos.mock.calls.map(([, , texto]) => texto)).toEqual([
    "La nube no aceptó algunos cambios de este equipo. Véalos en Nube → Conflictos.",
    expect.stringContaining("El período 1, que sigue a la vista, se cerró en otro equipo."),
  ]);

  // Reabierto el mes, vuelve a él, aunque ya se haya escrito otra cantidad en su lugar.
  const [cierre] = otro.db.listado("cierres");
  // Removing the closing row is what reopens the period. The conflict that could not be recovered
  // before has to become recoverable without being recorded again.
  otro.db.transaccion(() => otro.db.borrar("cierres", cierre!.id));
  await otro.entregar();
  // The same entry is typed again with 3, so recovering now means choosing between two amounts:
  // 3.00 is what stayed and 7.50 what was refused.
  sesion.guardarFilas("avances", [{ id: "c", par: "A", fecha: "2024-03-22", cant: 3, doc: "Planilla 4" }]);
  const leidos = await p.pedir<ConflictoVisible[]>("sync:conflictos");
  const perdido = leidos.find(({ id }) => id === conflictos[1]!.id);
  expect(perdido).toMatchObject({
    campos: [{ campo: "Cantidad", quedo: "3.00", perdio: "7.50" }],
    recuperable: true,
  });
  await p.pedir("sync:recuperarConflicto", { id: perdido!.id });
  expect(sesion.db.listado("avances")).toContainEqual(expect.objectContaining({ cant: 7.5, par: "A" }));
});

it("un servidor restaurado no culpa a quien aprobó lo que ya no tiene, y la aprobación vuelve con la cantidad", async () => {
  await conectar();
  const deAna = await p.abrirObra();
  llenarObra(deAna);
  deAna.guardarFilas("avances", [{ id: "b", par: "A", fecha: "2024-03-20", cant: 3, estado: "Borrador" }]);
  await p.pedir("sync:subirObra");
  await p.pedir("sync:compartir", { usuario: "luis", rol: "supervisor" });
  const id = deAna.db.meta().cloud_obra_id!;
  // This is a second machine of ana's, because it uses her key. Luis already has the supervisor
  // role from the line above, so the helper does not make him admin.
  const otro = otroEquipo(id, "clave-de-ana");
  await otro.sincronizar();
  // The backup is taken with the quantity at 3 and in draft, before the 5, the approval and the
  // closing that follow. Restoring it therefore takes all three away at once.
  const respaldo = servidor.copiar();
  otro.db.escribir("avances", { id: "b", cant: 5 });
  await otro.sincronizar();
  await conectar("clave-de-luis");
  await p.pedir("sync:descargarObra", { id, nombre: "Canal" });
  // Downloading replaced the session in the window, so from here on the local work is luis's copy
  // and `deAna` is no longer the one to look at.
  const sesion = p.ventana.sesion!;
  sesion.guardarFilas("avances", [{ id: "b", estado: "Aprobado" }]);
  await otro.recibir();
  otro.db.transaccion(() => otro.db.escribir("cierres", { per: 1, estado: "Cerrado" }));
  await otro.entregar();

  servidor.restaurar(respaldo);
  const avisos = vi.spyOn(p.app, "aviso");
  // After the restore this machine sees 3 again. The approval was given for 5, so it is not
  // applied to 3: it is set aside as a conflict, with a reason that speaks of the approval not
  // having arrived.
  expect(await p.pedir("sync:ahora")).toMatchObject({ conflictos: 1 });
  expect(avisos.mock.lastCall![2]).toContain("de antes de cerrar el período 1. Aquí se ve abierto hasta que");
  expect(await p.pedir("sync:conflictos")).toMatchObject([
    {
      campos: [{ quedo: "3.00" }, { quedo: "Borrador", perdio: "Aprobado" }],
      motivo: expect.stringMatching(/^Su aprobación no llegó a la nube/),
    },
  ]);
  // Ana's machine still has the 5 and the closing and uploads them again. Once the approved
  // quantity is back, the approval returns with it.
  await otro.entregar();
  expect(sesion.db.listado("cierres")).toHaveLength(1);
  expect(sesion.db.obtener("avances", "b")).toMatchObject({ cant: 5, estado: "Aprobado" });
});

it("lo que se escribió en otra copia del archivo compartido, y se perdió, se lee en ella", async () => {
  await conectar();
  const sesion = await p.abrirObra();
  const { ids } = sesion.guardarFilas("costos", [{ doc: "F-1", importe: 10 }]);
  const original = sesion.ruta!;
  await p.pedir("sync:subirObra");
  // The session is saved before copying so that the copy on disk already carries the link to the
  // cloud; both files then claim to be the same work.
  await sesion.guardar();
  const copia = join(p.app.ent.carpetaObras, "Por si acaso.vantrel");
  copyFileSync(original, copia);
  const escribir = async (ruta: string, importe: number) => {
    await p.app.abrirObra(p.ventana, ruta);
    p.ventana.sesion!.guardarFilas("costos", [{ id: ids[0]!, importe }]);
  };
  // The copy is written first and the original second, so the original's 2 is the later value. The
  // copy syncs last and still has to give way, keeping its own 1 as the lost value.
  await escribir(copia, 1);
  await escribir(original, 2);
  await p.pedir("sync:ahora");
  await p.app.abrirObra(p.ventana, copia);
  await p.pedir("sync:ahora");
  expect(p.ventana.sesion!.db.listado("costos")).toMatchObject([{ importe: 2 }]);
  expect(await p.pedir("sync:conflictos")).toMatchObject([{ campos: [{ quedo: "2.00", perdio: "1.00" }] }]);
});

it.each(["GET /cambios", "GET /gestion"])(
  "lo que el servidor contesta a la obra compartida no entra en la copia que se guardó entre tanto: %s",
  async pedido => {
    // The app from `beforeEach` is closed here because `p` is about to be replaced, and the final
    // cleanup would no longer reach it.
    await p.app.cerrarTodo();
    let entretanto: (() => Promise<unknown>) | undefined;
    // The real answer is obtained first, and the action runs before it is handed over. The app
    // thus receives data meant for the shared work when the session has already become something
    // else.
    const conexion: typeof fetch = async (destino, opciones) => {
      const respuesta = await servidor.conexion(destino, opciones);
      const [metodo = "", ruta = ""] = pedido.split(" ");
      if (entretanto && metodo === opciones?.method && new URL(String(destino)).pathname.endsWith(ruta)) {
        const hacer = entretanto;
        // The action is cleared before it runs, so that it happens once even if further requests
        // match while it is in progress.
        entretanto = undefined;
        await hacer();
      }
      return respuesta;
    };
    p = await canalesDePrueba({ conexion, secretos });
    await conectar();
    const sesion = await p.abrirObra();
    const { ids } = sesion.guardarFilas("costos", [{ doc: "F-1", importe: 10 }]);
    await p.pedir("sync:subirObra");
    const [obra] = servidor.obras.values();
    const otro = otroEquipo(obra!.id);
    await otro.sincronizar();
    // Both answers need something to deliver, or the test would pass with nothing to keep out: a
    // cost changed from 10 to 25, and on the server a management record at revision 1.
    otro.db.escribir("costos", { id: ids[0]!, importe: 25 });
    await otro.sincronizar();
    obra!.gestion = { ...gestionVacia(), revision: 1 };
    const antes = sesion.db.listado("costos");
    entretanto = () => sesion.guardarComo(join(p.app.ent.carpetaObras, "Otra.vantrel"));
    expect(await p.invocar("sync:ahora")).toMatchObject({
      ok: false,
      codigo: "sin_obra",
    });
    // When the copy is made during the answer to `/cambios`, the 25 has not been applied and the
    // row stays at 10. When it is made during `/gestion`, the changes had already entered, so 25
    // is correct there.
    expect(sesion.db.listado("costos")).toEqual(
      pedido.endsWith("gestion") ? [{ ...antes[0], importe: 25 }] : antes,
    );
    // The management record stays at revision 0 and no cloud role is stored, so the copy keeps no
    // trace of the answer that arrived late.
    expect(leerGestion(sesion).revision).toBe(0);
    expect(sesion.db.getLocal("rol_nube")).toBeNull();
  },
);

it("otro servidor, que no conoce la obra, no la deja en solo lectura; el suyo, sí", async () => {
  await conectar();
  const sesion = await p.abrirObra();
  await p.pedir("sync:subirObra");
  // This second server knows ana's account but has no works, so it would deny access to any id.
  // The client has to notice the different address before reading that denial as a loss of access.
  const ajeno = new ServidorNube();
  ajeno.cuentas.set("otra", { usuario: "ana", ia: false });
  const con = (direccion: string, { conexion }: ServidorNube, clave: string) =>
    sincronizarObra(new NubeClient(direccion, conexion, async () => clave), sesion.db, () => {});
  await expect(con("https://otra.example", ajeno, "otra")).rejects.toThrow(/se comparte en https:\/\/nube/);
  expect(sesion.db.rolGuardado().pendiente).toBe(false);
  // Luis has a valid account on the right server but was not added to this work. A denial from
  // there does count, and leaves the role pending.
  await expect(con(DIRECCION, servidor, "clave-de-luis")).rejects.toThrow(/acceso/);
  expect(sesion.db.rolGuardado().pendiente).toBe(true);
});

it("el precio que cambia un presupuestista no mueve los gastos generales del contrato", async () => {
  await conectar();
  const sesion = await p.abrirObra();
  // With `gg` at null the overhead has to be worked out from the breakdown added below, which
  // makes it exposed to changes in prices.
  llenarObra(sesion, { proyecto: [{ gg_modo: "Desagregado", gg: null }] });
  const linea = { tipo: "Fijo", desc: "Oficina", und: "glb", cant: 1, pu: 1000 };
  await p.pedir("datos:guardar", { tabla: "gg_desagregado", filas: [linea] });
  // It reads the engine's result at each call, so the amount before and after the price change can
  // be compared.
  const contrato = () => p.ventana.motor!.resultado().presupuesto.original.sub;
  const firmado = contrato();
  await p.pedir("sync:subirObra");
  // The role is set before `otroEquipo` is called, which respects it; otherwise luis would join as
  // admin and the case under test would not occur.
  await p.pedir("sync:compartir", { usuario: "luis", rol: "presupuestista" });
  const luis = otroEquipo(sesion.db.meta().cloud_obra_id!);
  await luis.sincronizar();

  luis.db.escribir("recursos", { id: luis.db.listado("recursos")[0]!.id, precio: 60 });
  await luis.sincronizar();
  await p.pedir("sync:ahora");
  expect(sesion.db.listado("recursos")[0]!.precio).toBe(60);
  expect(contrato()).toBe(firmado);
  // The extra round gives this machine the chance to upload whatever it wrote to `proyecto` after
  // receiving the price, and luis the chance to receive it before both values of `gg` are
  // compared.
  await p.pedir("sync:ahora");
  await luis.sincronizar();
  expect(luis.db.obtener("proyecto", "proyecto")!.gg).toBe(sesion.db.obtener("proyecto", "proyecto")!.gg);
});

it("descarga la obra de la nube a un archivo propio, con el rol de quien la abre", async () => {
  // The work is created by luis directly on the server, and ana is added as a member before she
  // connects, so that she finds a work she has no file for.
  servidor.atender("PUT", "/api/v1/obras/o1", '{"nombre":"Canal","tipo":"obra"}', "clave-de-luis");
  servidor.atender("PUT", "/api/v1/obras/o1/miembros/ana", '{"rol":"supervisor"}', "clave-de-luis");
  const luis = otroEquipo("o1");
  const plazo = { inicio: "2026-01-01", plazo: 90, corte: 1 };
  luis.db.escribir("proyecto", { id: "proyecto", nombre: "Canal Norte", ...plazo });
  luis.db.escribir("cierres", { per: 1, estado: "Cerrado" });
  await luis.sincronizar();
  await conectar();
  expect(await p.pedir("sync:obrasRemotas")).toEqual([
    { id: "o1", nombre: "Canal", rol: "supervisor", ruta: null },
  ]);

  // The list of works can still be read, but the download of changes fails. The folder must then
  // hold no half-downloaded file, and it may not even exist yet.
  servidor.cortar = (_, ruta) => (ruta.endsWith("/cambios") ? "antes" : undefined);
  expect(await p.invocar("sync:descargarObra", { id: "o1", nombre: "Canal" })).toMatchObject({
    codigo: "red",
  });
  const { carpetaObras } = p.app.ent;
  expect(existsSync(carpetaObras) ? readdirSync(carpetaObras) : []).toEqual([]);

  servidor.cortar = () => undefined;
  const estado = await p.pedir<EstadoObra>("sync:descargarObra", { id: "o1", nombre: "Canal" });
  expect(estado).toMatchObject({ nombre: "Canal Norte", rol: "supervisor", soloLectura: false });
  // Empieza en el mes que sigue al cerrado, y en él termina lo que escribe aunque otro lo cierre.
  expect(estado.corte).toBe(2);
  // The open window stays in period 2 although someone else closes it, with a notice instead of a
  // jump. On reopening the file it starts at 3, and moving there does not count as an edit:
  // `sucio` is false.
  luis.db.escribir("cierres", { per: 2, estado: "Cerrado" });
  await luis.sincronizar();
  const avisos = vi.spyOn(p.app, "aviso");
  await p.pedir("sync:ahora");
  expect(avisos.mock.lastCall![2]).toContain("El período 2, que sigue a la vista, se cerró en otro equipo.");
  expect(p.app.estadoObra(p.ventana)).toMatchObject({ corte: 2, nube: { pendientes: 0 } });
  await p.pedir("obra:cerrar");
  const despues = await p.pedir<EstadoObra>("obra:abrir", { ruta: estado.ruta });
  expect(despues).toMatchObject({ corte: 3, sucio: false, nube: { pendientes: 0 } });
  const [remota] = await p.pedir<ObraEnNube[]>("sync:obrasRemotas");
  expect(remota!.ruta).toBe(estado.ruta);

  // Un archivo con órdenes ajenas no se consulta, aunque diga ser esa obra.
  const base = p.app.SQL.abrir(readFileSync(estado.ruta!));
  // The copy says it is the same work but contains a trigger that would double `pu` on each
  // insert. It is the single recent file listed, so `ruta` must come back as null and not point to
  // it.
  base.guion("CREATE TRIGGER t AFTER INSERT ON contrato BEGIN UPDATE contrato SET pu = pu * 2; END");
  const ajena = join(carpetaObras, "Ajena.vantrel");
  writeFileSync(ajena, base.exportar());
  base.cerrar();
  p.app.ent.setConfig({ recientes: [ajena] });
  expect(await p.pedir("sync:obrasRemotas")).toMatchObject([{ id: "o1", ruta: null }]);

  avisos.mockClear();
  // The entry is written while ana is still supervisor, and her role is lowered before it is
  // uploaded. The server judges it by the role at upload time, so it ends up in the conflicts.
  p.ventana.sesion!.guardarFilas("bitacora", [{ ref: "CDI-001" }]);
  servidor.atender("PUT", "/api/v1/obras/o1/miembros/ana", '{"rol":"lector"}', "clave-de-luis");
  await p.pedir("sync:ahora");
  expect(avisos.mock.calls.map(([, , texto]) => texto)).toEqual([
    "Su rol en esta obra cambió: ahora es Lector.",
    "La nube no aceptó algunos cambios de este equipo. Véalos en Nube → Conflictos.",
  ]);
  expect(await p.pedir("sync:conflictos")).toMatchObject([
    { motivo: expect.stringContaining("El rol Lector no puede modificar la obra."), recuperable: false },
  ]);
  servidor.atender("DELETE", "/api/v1/obras/o1/miembros/ana", "", "clave-de-luis");
  // También si nadie pidió sincronizar.
  for (const sincronizar of p.app.alCierre) sincronizar(p.ventana, 1);
  // Nothing here can be awaited because the sync starts from the closing hooks, so the check is
  // repeated until the notice appears.
  await vi.waitFor(() => expect(avisos.mock.lastCall![2]).toContain("Ya no participa en esta obra"));
  expect(await p.invocar("sync:ahora")).toMatchObject({ ok: false, codigo: "sin_acceso" });
  expect(p.app.estadoObra(p.ventana)).toMatchObject({ soloLectura: true, rolPendiente: true });
  expect(await p.invocar("datos:guardar", { tabla: "partidas", filas: [{ desc: "Losa" }] })).toMatchObject({
    error: expect.stringContaining("Ya no participa en esta obra"),
  });
});

it("lo que llega y una hoja no admitiría entra como en los demás equipos, y se dice", async () => {
  const { sesion, otro } = await entreDos();
  // The value goes straight into the other database, which accepts a negative quantity that a form
  // would not. Refusing it here would leave the two machines with different data.
  otro.db.escribir("partidas", { id: "p", cod: "01", desc: "Losa", metd: -5 });
  await otro.sincronizar();
  const avisos = vi.spyOn(p.app, "aviso");
  await p.pedir("sync:ahora");
  expect(sesion.db.obtener("partidas", "p")).toMatchObject({ metd: -5 });
  expect(avisos.mock.calls.map(([, , , detalle]) => detalle)).toEqual([
    expect.stringMatching(/^Partidas 01 Losa: Metrado.* = -5\. /),
  ]);
  await p.pedir("sync:ahora");
  // The value is still -5 on the second sync, but it did not arrive again, so the notice is not
  // repeated.
  expect(avisos).toHaveBeenCalledOnce();
});

it.each([
  ["esta", 95],
  ["la otra", 98],
] as const)(
  "dos aplican a la vez ampliaciones distintas, y queda el plazo de %s persona: se lee que falta aplicarlas juntas",
  async (ultima, queda) => {
    const { sesion, otro } = await entreDos(sesion =>
      sesion.guardarFilas("proyecto", [{ id: "proyecto", inicio: "2026-01-01", plazo: 90, plazo_orig: 90 }]),
    );
    const aplicar = () => p.pedir("ampliaciones:operar", { op: "aplicarPlazo", confirmado: true });
    // Approves 5 days here and applies them, which takes the term from 90 to 95. The other machine
    // approves 8 and writes 98; neither total counts the other's days.
    const aqui = () => {
      sesion.guardarFilas("ampliaciones", [{ cod: "AP-01", estado: "Aprobada", dias_apr: 5 }]);
      return aplicar();
    };
    const alla = () => {
      otro.db.escribir("ampliaciones", { cod: "AP-02", estado: "Aprobada", dias_apr: 8 });
      otro.db.escribir("proyecto", { id: "proyecto", plazo: 98 });
    };
    // The order decides which term survives, since the later write to `plazo` wins: 95 if this
    // machine goes last and 98 if the other does.
    for (const escribir of ultima === "esta" ? [alla, aqui] : [aqui, alla]) await escribir();
    await otro.sincronizar();
    const avisos = vi.spyOn(p.app, "aviso");
    await p.pedir("sync:ahora");
    expect(avisos.mock.lastCall![2]).toContain(`(${queda} días) no es el que resulta`);
    const motivo = expect.stringContaining("Pulse «Aplicar al plazo vigente»");
    // With this machine last, its own value stayed and it lost nothing, so it gets just the
    // notice. With the other last, its 95 was replaced and the conflict explains how to fix it.
    expect(await p.pedir("sync:conflictos")).toMatchObject(ultima === "esta" ? [] : [{ motivo }]);
    await aplicar();
    // Applying again starts from the original term and adds both approved extensions: 90 + 5 + 8 =
    // 103, which also settles the conflict.
    expect(sesion.db.obtener("proyecto", "proyecto")).toMatchObject({ plazo: 103 });
    expect(await p.pedir("sync:conflictos")).toEqual([]);
  },
);

it("un registro de obra cuya respuesta se perdió se repite sin hacerse dos veces", async () => {
  await conectar();
  await p.abrirObra();
  await p.pedir("sync:subirObra");
  const datos = { codigo: "F1", nombre: "Torre" };
  // The id is fixed outside the calls so that the retry carries the same one. That is how the
  // repeat can be recognised even though its revision is a newer one.
  const operacion = { id: randomUUID(), revision: 0, accion: "guardar", tabla: "frentes", datos };
  servidor.cortar = () => "despues";
  expect(await p.invocar("gestion:operar", operacion)).toMatchObject({ codigo: "red" });
  servidor.cortar = () => undefined;
  const { revision } = (await p.pedir<VistaGestion>("gestion:leer")).gestion;
  const repetida = await p.pedir<VistaGestion>("gestion:operar", { ...operacion, revision });
  // The comparison also checks the length of the list, so a second "F1" created by the retry would
  // fail here.
  expect(repetida.gestion.frentes).toMatchObject([datos]);
});

it("una clave que el servidor rechazó no vuelve a salir hasta que el usuario lo pida", async () => {
  await conectar();
  await p.abrirObra();
  await p.pedir("sync:subirObra");
  const cuenta = servidor.cuentas.get("clave-de-ana")!;
  servidor.cuentas.delete("clave-de-ana");
  const pedidos = vi.fn();
  // `void` makes the hook return undefined, so no request is cut: it just counts those that go
  // out.
  servidor.cortar = () => void pedidos();
  expect(await p.invocar("sync:ahora")).toMatchObject({ codigo: "sesion" });
  const salieron = pedidos.mock.calls.length;
  // A sync nobody asked for and a lock request both come after the rejection, and neither may send
  // the key again: the count stays where it was.
  await expect(p.app.nube!.sincronizar(p.ventana)).rejects.toThrow("no aceptó la clave");
  await p.invocar("sync:bloqueo", { modulo: "partidas", accion: "tomar" });
  expect(pedidos).toHaveBeenCalledTimes(salieron);
  expect(await p.pedir("sync:estado")).toMatchObject({ conectado: true, claveRechazada: true });
  servidor.cuentas.set("clave-de-ana", cuenta);
  // Asking explicitly is what allows the key to be tried again. The account is back, so the
  // rejection mark goes away.
  expect(await p.pedir("sync:ahora")).toMatchObject({ estado: "listo", claveRechazada: false });
  // Con una clave nueva se intenta otra vez lo que falló.
  servidor.cuentas.delete("clave-de-ana");
  await p.invocar("sync:ahora");
  servidor.cuentas.set("otra", cuenta);
  await conectar("otra");
  // Connecting with another key starts the pending sync on its own, without a call to wait for, so
  // the state is polled until it settles.
  await expect.poll(() => p.pedir("sync:estado")).toMatchObject({ estado: "listo", claveRechazada: false });
});

it("la obra que el servidor olvidó la sube otra vez quien la compartió; los demás esperan a que los agregue", async () => {
  await conectar();
  // The backup is taken before the work exists, so restoring it later makes the server forget the
  // work and its members, while the accounts go on working.
  const antes = servidor.copiar();
  const sesion = await p.abrirObra();
  sesion.guardarFilas("partidas", [{ cod: "01", desc: "Losa", tipo: "Partida", metd: 10 }]);
  // Una respuesta sin el rol no dice que la obra quedó compartida.
  vi.spyOn(servidor, "atender").mockReturnValueOnce({ status: 200, cuerpo: "{}" });
  // The mocked answer serves one request: a success status with an empty body. It must not be
  // taken as proof, so the work keeps no cloud id and can be shared properly afterwards.
  expect(await p.invocar("sync:subirObra")).toMatchObject({ ok: false });
  expect(sesion.db.meta().cloud_obra_id).toBeFalsy();

  await p.pedir("sync:subirObra");
  const obra = sesion.db.meta().cloud_obra_id!;
  await p.pedir("sync:compartir", { usuario: "luis", rol: "residente" });
  // Tampoco que ya no participa nadie.
  vi.spyOn(servidor, "atender").mockReturnValueOnce({ status: 200, cuerpo: "{}" });
  expect(await p.invocar("sync:miembros")).toMatchObject({ ok: false });
  const luis = otroEquipo(obra);
  await luis.sincronizar();
  servidor.restaurar(antes);
  // To luis's machine a forgotten work looks the same as having been removed from it, so it stops.
  // Re-creating it from there would make him its owner.
  await expect(luis.sincronizar()).rejects.toThrow("Ya no participa");
  expect(await p.pedir("sync:ahora")).toMatchObject({ estado: "listo", pendientes: 0 });
  // The members were lost with the work, so the owner has to add luis again before his next sync
  // can succeed.
  await p.pedir("sync:compartir", { usuario: "luis", rol: "residente" });
  luis.db.escribir("partidas", { id: luis.db.listado("partidas")[0]!.id, metd: 12 });
  await luis.sincronizar();
  await p.pedir("sync:ahora");
  expect(sesion.db.listado("partidas")).toMatchObject([{ desc: "Losa", metd: 12 }]);
});

it("nadie se agrega a una obra que no terminó de subir: la descargaría a medias", async () => {
  await conectar();
  await p.abrirObra();
  // The table changes get through and the management upload fails before it is carried out, which
  // leaves the work on the server incomplete.
  servidor.cortar = (metodo, ruta) => (metodo === "POST" && ruta.includes("gestion") ? "antes" : undefined);
  await p.invocar("sync:subirObra");
  servidor.cortar = () => undefined;
  const agregar = () => p.invocar("sync:compartir", { usuario: "luis", rol: "residente" });
  expect(await agregar()).toMatchObject({ ok: false, error: expect.stringContaining("no subió entera") });
  await p.pedir("sync:ahora");
  expect(await agregar()).toMatchObject({ ok: true });
});

it("quien compartió la obra sigue siendo su propietario aunque se agregue a sí mismo", async () => {
  await conectar();
  await p.abrirObra();
  await p.pedir("sync:subirObra");
  // The name is compared without regard to capitals: "Ana" is the owner "ana". Accepting it would
  // replace the owner's role with residente and leave the work without an owner.
  expect(await p.invocar("sync:compartir", { usuario: "Ana", rol: "residente" })).toMatchObject({
    ok: false,
    error: expect.stringContaining("ya participa"),
  });
  expect(await p.pedir("sync:miembros")).toEqual([{ usuario: "ana", rol: "propietario" }]);
});

it("el módulo que edita otro se avisa, no el que otro solo mira; sin red se sigue trabajando", async () => {
  await conectar();
  const sesion = await p.abrirObra();
  await p.pedir("sync:subirObra");
  const obra = sesion.db.meta().cloud_obra_id;
  await p.pedir("sync:compartir", { usuario: "luis", rol: "residente" });
  // Luis takes the lock by calling the server directly, so it is there before this machine asks
  // for the same module.
  servidor.atender("PUT", `/api/v1/obras/${obra}/bloqueos/partidas`, "", "clave-de-luis");
  const tomar = (modulo: string) => p.pedir("sync:bloqueo", { modulo, accion: "tomar" });
  expect(await tomar("partidas")).toEqual({ bloqueado: true, por: "luis", mensaje: "Editando: luis" });
  expect(await tomar("apu")).toEqual({ bloqueado: false });
  // The take is deliberately not awaited, as when someone just passes through a screen. The
  // release is sent while it is still under way, and the lock must not be left behind when both
  // finish.
  const alPasar = tomar("recursos");
  await p.pedir("sync:bloqueo", { modulo: "recursos", accion: "liberar" });
  await alPasar;
  const tomados = () => [...enNube().bloqueos.keys()];
  expect(tomados()).toEqual(["partidas"]);
  // A reader cannot edit, so opening a screen must not reserve it against the others. The role is
  // set back to null afterwards to go on with the same window.
  p.ventana.rol = "lector";
  await tomar("avances");
  expect(tomados()).toEqual(["partidas"]);
  p.ventana.rol = null;
  servidor.cortar = () => "antes";
  // Without a connection the lock cannot be checked, and the answer lets the user edit, marked
  // with `sinRed`, instead of blocking the screen.
  expect(await tomar("apu")).toEqual({ bloqueado: false, sinRed: true });
  expect(await p.invocar("sync:ahora")).toMatchObject({ ok: false, codigo: "red" });
  expect(await p.pedir("sync:estado")).toMatchObject({ estado: "desconectado", conectado: true });

  // La pantalla lo suelta cuando en la ventana ya hay otra obra.
  servidor.cortar = () => undefined;
  await tomar("apu");
  expect(tomados()).toEqual(["partidas", "apu"]);
  await p.abrirObra("Otra");
  // By the time of this release the window holds another work. The lock belonged to the first one
  // and must be gone from the server, leaving just luis's.
  await p.pedir("sync:bloqueo", { modulo: "apu", accion: "liberar" });
  expect(tomados()).toEqual(["partidas"]);
});

it("al cerrar la ventana, los demás pueden usar la pantalla que tenía", async () => {
  await conectar();
  await p.abrirObra();
  await p.pedir("sync:subirObra");
  const tomados = () => [...enNube().bloqueos.keys()];
  await p.pedir("sync:bloqueo", { modulo: "partidas", accion: "tomar" });
  expect(tomados()).toEqual(["partidas"]);
  p.nativa.cerrar();
  // Closing the window gives no promise for the release of its lock, so the server is polled until
  // the list is empty.
  await expect.poll(tomados).toEqual([]);
});

it("quien cierra el mes después que otro conserva en Conflictos la nota que escribió", async () => {
  const { otro } = await entreDos(sesion =>
    sesion.guardarFilas("proyecto", [{ id: "proyecto", inicio: LUNES, plazo: 60, corte: 1 }]),
  );
  // The other closing is on the server but has not been received here, so this user tries to close
  // a period that still looks open.
  otro.db.escribir("cierres", { per: 1, estado: "Cerrado", obs: "Sin novedad" });
  await otro.sincronizar();
  await expect(p.pedir("ops:cerrarPeriodo", { obs: "Falta el asiento 41" })).rejects.toThrow(
    "luis cerró el período 1 antes que usted",
  );
  // The closing that stayed is the other person's, so the note typed here would vanish without a
  // trace. It is kept as the lost value, for reading and not for recovering, since the period is
  // already closed.
  expect(await p.pedir("sync:conflictos")).toMatchObject([
    {
      motivo: "luis cerró el período antes que usted.",
      campos: [{ quedo: "Sin novedad", perdio: "Falta el asiento 41" }],
      recuperable: false,
    },
  ]);
});

it("un parte de campo enviado a Avances llega como fila, y al anularlo se quita", async () => {
  await conectar();
  const sesion = await p.abrirObra();
  sesion.guardarFilas("proyecto", [{ id: "proyecto", inicio: LUNES }]);
  sesion.db.escribir("contrato", { cod: "01", und: "m2", estado: "Aprobado" });
  await p.pedir("sync:subirObra");
  const { obra, responsable, actividad: crear } = GestionDePrueba.conBase();
  const actividad = crear("A1", { partida: "01", unidad: "m2" });
  // Three confirmed reports of 8, 5 and 3 units, one for each case below: one is sent and
  // cancelled, one is sent when the month is closed, and one is cancelled elsewhere while being
  // approved here.
  const [parte, tarde, ajeno] = [8, 5, 3].map(cantidad => {
    const datos = { actividad, responsable, fecha: LUNES, cantidad, horas: 8, horasEquipo: 0 };
    const id = obra.guardar("partes", { ...datos, evidencia: "Foto" });
    obra.operar("confirmar_parte", { id });
    return id;
  });
  enNube().gestion = obra.g;
  // The entry gets `GEST-` plus the id of the report as its `ref`, which links the two. It arrives
  // as a draft, signed by the account that sent it.
  await operar("marcar_avance", { id: parte });
  const avances = () => sesion.db.listado("avances");
  expect(avances()).toMatchObject([
    { par: "01", fecha: LUNES, cant: 8, estado: "Borrador", resp: "ana", ref: `GEST-${parte}` },
  ]);
  await operar("anular_parte", { id: parte, motivo: "Otra partida" });
  expect(avances()).toEqual([]);

  // Lo que se escribe después en la planilla del mes no es de ese parte, y no se va con él.
  const enPlanilla = (cant: number | null) =>
    p.pedir("avances:periodo", { op: "cantidad", cod: "01", per: 1, cant });
  // The 12 is typed in the same item and month as the cancelled report, but has no link to it. The
  // sync that follows must not remove it along with the report.
  await enPlanilla(12);
  await p.pedir("sync:ahora");
  expect(avances()).toMatchObject([{ par: "01", cant: 12 }]);
  await enPlanilla(null);

  // Si otro lo anula mientras aquí se aprueba su avance, no entra en el cierre.
  await operar("marcar_avance", { id: ajeno });
  const [obraEnNube, { gestion }] = [...servidor.obras][0]!;
  const anular = { accion: "anular_parte", datos: { id: ajeno, motivo: "No se hizo" } };
  // The cancellation goes straight to the server with its current revision, so this machine does
  // not know of it. The status is checked next, because a refused cancellation would leave the
  // rest of the test meaningless.
  const pedido = { id: randomUUID(), revision: gestion!.revision, ...anular };
  const ruta = `/api/v1/obras/${obraEnNube}/gestion`;
  expect(servidor.atender("POST", ruta, JSON.stringify(pedido), "clave-de-ana").status).toBe(200);
  sesion.guardarFilas("avances", [{ id: avances()[0]!.id, estado: "Aprobado" }]);
  // The approved entry belongs to a report that no longer counts. Closing has to find that out and
  // stop, and the entry is gone afterwards instead of being paid with the month.
  await expect(p.pedir("ops:cerrarPeriodo", {})).rejects.toThrow("entran en la valorización (Avances)");
  expect(avances()).toEqual([]);

  // En un mes ya cerrado no se pagaría nunca.
  sesion.db.transaccion(() => sesion.db.escribir("cierres", { per: 1, estado: "Cerrado" }));
  await p.pedir("sync:ahora");
  await expect(operar("marcar_avance", { id: tarde })).rejects.toThrow("El período 1 está cerrado");
  expect(avances()).toEqual([]);
});

it("lo que la gestión de este equipo perdió ante la de la nube se recupera con pocos clics", async () => {
  await conectar();
  const sesion = await p.abrirObra();
  await p.pedir("sync:subirObra");
  const { obra, frente, responsable, actividad, almacen, material } = GestionDePrueba.conBase();
  const comun = { frente, responsable, cantidad: 1, unidad: "m3", duracion: 1, desde: LUNES };
  const zanja = actividad("A1");
  const entrada = { tipo: "Inicial", documento: "NI-1", fecha: LUNES, cantidad: 100, precio: 25.5 };
  obra.operar("movimiento", { ...entrada, material, almacen });
  enNube().gestion = obra.g;
  // Returns the codes of this machine and of the server as a pair, so one comparison proves that
  // both hold the same records in the same order.
  const codigos = (tabla: "frentes" | "actividades") =>
    [leerGestion(sesion), enNube().gestion!].map(g => g[tabla].map(({ codigo }) => codigo).join(" "));

  await operar("guardar", { codigo: "F2", nombre: "Torre B" }, "frentes");
  await operar("guardar", { ...comun, codigo: "A2", nombre: "Muros" }, "actividades");
  await operar("guardar", { id: frente, nombre: "Torre C" }, "frentes");
  await operar("guardar", { id: zanja, duracion: 3 }, "actividades");
  // There are 100 units in stock and this takes out 80. The server gets another 80 below: together
  // they make 160, so both cannot stand and this one becomes a conflict.
  const salida = { tipo: "Merma", fecha: LUNES, cantidad: 80, material, almacen };
  await operar("movimiento", { ...salida, documento: "NS-1" });
  // El servidor volvió a un respaldo, y otro ya registró lo suyo en él. Las dos salidas no caben en lo que había.
  obra.guardar("frentes", { codigo: "f2", nombre: "Cerco" });
  // `obra` did not take part in the operations above, so it still holds the earlier state.
  // Changing it and putting it back on the server works like a restored backup on which someone
  // has already worked.
  obra.guardar("frentes", { id: frente, nombre: "Torre D" });
  actividad("A3");
  obra.operar("movimiento", { ...salida, documento: "NS-2" });
  enNube().gestion = obra.g;
  await p.pedir("gestion:leer");
  // The codes "f2" and "F2" clash despite the capitals, so the record from here is kept as "F2-2".
  // A2 has no rival and is simply added after what the server had.
  expect([codigos("frentes")[0], codigos("actividades")[0]]).toEqual(["F1 f2 F2-2", "A1 A3 A2"]);

  for (const [que, quedan] of [
    ["deshacer", "A1 A2"],
    ["rehacer", "A1 A3 A2"],
    ["deshacer", "A1 A2"],
  ]) {
    await p.pedir("gestion:historial", { que });
    expect(codigos("actividades")).toEqual([quedan, quedan]);
  }

  const conflictos = await p.pedir<ConflictoVisible[]>("sync:conflictos");
  // Lo del almacén se escribe otra vez: se lee entero.
  expect(conflictos.find(c => c.tabla.endsWith("Almacén"))?.campos.map(c => c.perdio)).toEqual(
    expect.arrayContaining(["Merma", "CEM Cemento", "ALM Central", "80", "02/03/2026", "NS-1"]),
  );
  const [perdido] = conflictos.filter(c => c.recuperable);
  expect(perdido).toMatchObject({ tabla: "Gestión de obra: Frentes y sectores", fila: "F1 Torre D" });
  // Lo que otro completó entre tanto sigue.
  obra.g = enNube().gestion!;
  // The other person changes the name again and fills in the sector. The conflict has to show the
  // new name as what stayed, while the sector, which nobody lost, does not appear in it.
  obra.guardar("frentes", { id: frente, nombre: "Torre E", sector: "Norte" });
  enNube().gestion = obra.g;
  await p.pedir("gestion:leer");
  const leidos = await p.pedir<ConflictoVisible[]>("sync:conflictos");
  expect(leidos).toContainEqual({
    ...perdido,
    fila: "F1 Torre E",
    campos: [{ campo: "Nombre", quedo: "Torre E", perdio: "Torre C" }],
  });
  await p.pedir("sync:recuperarConflicto", { id: perdido!.id });
  // Recovering writes back the name alone: "Torre C" returns and the sector "Norte" added in the
  // meantime stays.
  expect(enNube().gestion!.frentes.map(({ nombre, sector }) => [nombre, sector])).toEqual([
    ["Torre C", "Norte"],
    ["Cerco", ""],
    ["Torre B", ""],
  ]);
});

it("si otra persona cambió el cronograma, deshacer no invita a intentar lo que ya no se puede", async () => {
  await conectar();
  await p.abrirObra();
  await p.pedir("sync:subirObra");
  const { obra, actividad } = GestionDePrueba.conBase();
  const [suya, ajena] = [actividad("A1"), actividad("A2")];
  enNube().gestion = obra.g;
  const { revision } = (await p.pedir<VistaGestion>("gestion:leer")).gestion;
  const cambio = { accion: "guardar", tabla: "actividades", datos: { id: suya, duracion: 3 } };
  await p.pedir("gestion:operar", { id: randomUUID(), revision, ...cambio });
  // The server's state is taken after this user's change, so the other person's edit is built on
  // top of it and does not remove it. The two edits touch different activities.
  obra.g = enNube().gestion!;
  obra.guardar("actividades", { id: ajena, duracion: 4 });
  enNube().gestion = obra.g;
  // Undoing would bring back a schedule from before the foreign change. The history is restarted
  // instead, and the message says so rather than suggesting another try.
  expect(await p.invocar("gestion:historial", { que: "deshacer" })).toMatchObject({
    ok: false,
    error: expect.stringContaining("El historial de Deshacer se reinició"),
  });
});

it("si el servidor vuelve a un respaldo queda lo que cada uno registró, y solo se pierde lo que ambos cambiaron", async () => {
  await conectar();
  const sesion = await p.abrirObra();
  await p.pedir("sync:subirObra");
  const { obra, responsable, actividad: crear } = GestionDePrueba.conBase();
  const actividad = crear("A1");
  const restriccion = { actividad, responsable, tipo: "Material", hasta: LUNES };
  const comun = obra.guardar("restricciones", { ...restriccion, detalle: "Acero" });
  const parte = obra.guardar("partes", {
    ...{ actividad, responsable, fecha: LUNES, cantidad: 80, horas: 8, horasEquipo: 0, evidencia: "Foto" },
  });
  enNube().gestion = obra.g;
  await operar("confirmar_parte", { id: parte });
  // The report said 80 and the correction sets it at 8. Both the confirmation and the correction
  // were made here alone, so they have to survive the return to the backup.
  await operar("corregir_parte", {
    id: parte,
    cantidadCorregida: 8,
    motivo: "Un cero de más",
    evidencia: "Acta",
  });
  await operar("guardar", { id: comun, detalle: "Acero de 1/2" }, "restricciones");
  await operar("guardar", { ...restriccion, detalle: "Madera" }, "restricciones");

  // These edits start from the state before the operations above. They touch the shared
  // restriction, which both sides changed, and add a new one that clashes with nothing.
  obra.guardar("restricciones", { id: comun, detalle: "Acero de 3/8" });
  obra.guardar("restricciones", { ...restriccion, detalle: "Clavos" });
  enNube().gestion = obra.g;
  await p.pedir("gestion:leer");
  for (const { partes, restricciones } of [leerGestion(sesion), enNube().gestion!]) {
    expect(partes).toMatchObject([{ estado: "Confirmado", cantidadCorregida: 8 }]);
    expect(restricciones.map(r => r.detalle)).toEqual(["Acero de 3/8", "Clavos", "Madera"]);
  }
  const conflictos = await p.pedir<ConflictoVisible[]>("sync:conflictos");
  // Of everything that was merged, just the detail both edited has a loser: "Acero de 3/8" stays
  // and "Acero de 1/2" is offered. The added restrictions and the corrected report produce no
  // conflict.
  expect(conflictos.map(c => c.campos)).toEqual([
    [{ campo: "Detalle", quedo: "Acero de 3/8", perdio: "Acero de 1/2" }],
  ]);
  // Lo que ya no se edita no se ofrece.
  expect(conflictos[0]!.recuperable).toBe(true);
  // Once released, the restriction can no longer be edited, so the same conflict stays readable
  // but stops being recoverable.
  await operar("liberar", { id: comun, tabla: "restricciones", evidencia: "Guía 12" });
  expect(await p.pedir("sync:conflictos")).toMatchObject([
    { motivo: expect.stringContaining("El registro está confirmado"), recuperable: false },
  ]);
});

it("la gestión que no subió no deja la obra al día, y la copia vacía de otro no la borra", async () => {
  await conectar();
  const sesion = await p.abrirObra();
  const frente = { codigo: "F1", nombre: "Torre" };
  const operacion = { id: randomUUID(), revision: 0, accion: "guardar", tabla: "frentes", datos: frente };
  await p.pedir("gestion:operar", operacion);
  // The tables can be uploaded and the management record cannot. The work must not be shown as up
  // to date when just one of its two parts has arrived.
  servidor.cortar = (_, ruta) => (ruta.includes("/gestion") ? "antes" : undefined);
  expect(await p.invocar("sync:subirObra")).toMatchObject({ codigo: "red" });
  expect(await p.pedir("sync:estado")).toMatchObject({
    estado: "desconectado",
    mensaje: expect.stringContaining("La gestión de obra no se sincronizó"),
  });
  const { ruta } = sesion;
  await p.app.nuevaObra(p.ventana, { nombre: "Otra" });
  await p.app.abrirObra(p.ventana, ruta!);
  // The state is read after opening another work and coming back, so the pending upload has to be
  // known from the file and not from memory.
  expect(await p.pedir("sync:estado")).toMatchObject({ estado: "pendiente", pendientes: 1 });
  const obra = enNube();
  servidor.cortar = () => undefined;
  // Another machine starts the management record with an empty one first. The next sync finds it
  // on the server and has to contribute F1, not replace its own data with the empty copy.
  servidor.atender(
    "POST",
    `/api/v1/obras/${obra.id}/gestion/iniciar`,
    JSON.stringify(gestionVacia()),
    "clave-de-ana",
  );
  expect(await p.pedir("sync:ahora")).toMatchObject({ estado: "listo" });
  expect(obra.gestion?.frentes).toMatchObject([frente]);
  expect(leerGestion(p.ventana.sesion!).frentes).toMatchObject([frente]);
  // Un servidor que la perdió la recibe con lo próximo que se registre.
  obra.gestion = null;
  const otro = { codigo: "F2", nombre: "Cerco" };
  // The server has lost the record, so sending this operation alone would leave F2 without F1.
  // Both are expected there afterwards.
  await p.pedir("gestion:operar", { ...operacion, id: randomUUID(), revision: 1, datos: otro });
  expect(obra.gestion).toMatchObject({ frentes: [frente, otro] });
});

it("las evidencias suben con su registro, también las de antes de compartir", async () => {
  await conectar();
  const sesion = await p.abrirObra();
  const frente = { codigo: "F1", nombre: "Torre" };
  const { gestion } = await operar("guardar", frente, "frentes");
  const adjuntar = (nombre: string) => {
    // The file is written and the dialog's answer prepared before the request, because the channel
    // opens the dialog while it runs. The revision is read at each call, since every attachment
    // changes the record.
    const ruta = `${p.escritorio.raiz}/${nombre}`;
    writeFileSync(ruta, `%PDF-1.7 ${nombre}`);
    p.escritorio.dialogos.responder(ruta);
    const { revision } = leerGestion(sesion);
    return p.pedir("gestion:adjuntar", { tabla: "frentes", registro: gestion.frentes[0]!.id, revision });
  };
  await adjuntar("antes.pdf");
  await p.pedir("sync:subirObra");
  await adjuntar("despues.pdf");
  // Llegó, pero no se supo: se adjunta otra vez.
  servidor.cortar = (_, ruta) => (ruta.endsWith("/evidencias") ? "despues" : undefined);
  // The server stored the file but its answer was lost, so the message says that the result is
  // unknown and not that it failed.
  await expect(adjuntar("perdida.pdf")).rejects.toThrow("no se sabe si quedó guardado");
  servidor.cortar = () => undefined;
  await adjuntar("perdida.pdf");
  const obra = enNube();
  // The repeated attachment appears once, and "antes.pdf", added before the work was shared, is
  // there too with the first upload.
  expect([...obra.evidencias.values()].map(({ nombre }) => nombre)).toEqual([
    "antes.pdf",
    "despues.pdf",
    "perdida.pdf",
  ]);
});

it("una evidencia que el servidor no admite no detiene a las demás ni impide agregar personas", async () => {
  await conectar();
  const sesion = await p.abrirObra();
  const frente = { codigo: "F1", nombre: "Torre" };
  const { gestion } = await operar("guardar", frente, "frentes");
  for (const nombre of ["a.pdf", "b.pdf", "pesada.pdf"]) {
    const ruta = `${p.escritorio.raiz}/${nombre}`;
    writeFileSync(ruta, `%PDF-1.7 ${nombre}`);
    p.escritorio.dialogos.responder(ruta);
    const { revision } = leerGestion(sesion);
    await p.pedir("gestion:adjuntar", { tabla: "frentes", registro: gestion.frentes[0]!.id, revision });
  }
  const enviadas: string[] = [];
  const atender = servidor.atender.bind(servidor);
  // The wrapper notes the name of each piece of evidence sent and refuses "a.pdf" with status 413,
  // which means too large; other requests reach the real handler.
  servidor.atender = (metodo, ruta, cuerpo, clave) => {
    const { nombre } = metodo === "POST" && ruta.endsWith("/evidencias") ? JSON.parse(cuerpo) : {};
    if (nombre) enviadas.push(nombre);
    return nombre === "a.pdf" ? { status: 413, cuerpo: "{}" } : atender(metodo, ruta, cuerpo, clave);
  };
  const falta =
    "falta pasar evidencias: «a.pdf» (Frentes y sectores F1), «pesada.pdf» (Frentes y sectores F1).";
  expect(await p.invocar("sync:subirObra")).toMatchObject({ error: expect.stringContaining(falta) });
  // "pesada.pdf" is reported as missing without having been sent. Its contents take 19 bytes and
  // the refused "a.pdf" 14, so it could not have fitted; "b.pdf", also 14, is still tried and gets
  // through.
  expect(enviadas).toEqual(["a.pdf", "b.pdf"]);
  expect(await p.pedir("sync:estado")).toMatchObject({ estado: "error", pendientes: 1 });
  // Pending evidence does not count as a work that was not fully uploaded: luis can be added, and
  // the list then holds ana and him.
  expect(await p.pedir("sync:compartir", { usuario: "luis", rol: "residente" })).toHaveLength(2);
  servidor.atender = atender;
  expect(await p.pedir("sync:ahora")).toMatchObject({ estado: "listo", pendientes: 0 });
});

it("la gestión, los índices y el diagnóstico van por la misma conexión", async () => {
  await conectar();
  const sesion = await p.abrirObra();
  sesion.guardarFilas("proyecto", [{ id: "proyecto", inicio: "2026-01-10", area_iu25: "3" }]);
  await p.pedir("sync:subirObra");
  const frente = { codigo: "F1", nombre: "Torre" };
  expect(await operar("guardar", frente, "frentes")).toMatchObject({ gestion: { frentes: [frente] } });
  const obra = enNube();
  expect(obra.gestion?.auditoria[0]).toMatchObject({ autor: "ana" });

  const valor = { area: "3", cod: "21", yyyymm: "202601", valor: 104.2, tipo: "Definitivo" };
  // The server's index carries its base apart from the other values, and the lookup below needs
  // all four keys: area, code, month and base.
  servidor.indices.push({ base: "2025", ...valor });
  expect(await p.app.nube!.descargarIndices(sesion)).toEqual({ descargados: 1 });
  expect(p.app.servicios.biblioteca.valorIu("3", "21", "202601", "2025")?.valor).toBe(104.2);

  const { texto } = await p.pedir<{ texto: string }>("diagnostico:preparar");
  await p.pedir("diagnostico:enviar", { alServidor: true });
  // The server must receive the same text the user was shown when preparing the report, apart from
  // the blank space at its ends.
  expect(servidor.diagnosticos).toEqual([texto.trim()]);
});

it.each([
  ["POST", "gestion/iniciar", gestionVacia()],
  ["POST", "gestion/evidencias", { comando: { id: "foto" }, nombre: "", mime: "", bytes: "" }],
  ["PUT", "miembros/ana", { rol: "admin" }],
])("el servidor no deja al supervisor %s %s", (metodo, ruta, cuerpo) => {
  // Calls the server's handler directly, with no app in between, because the roles must be
  // enforced there even if a client did not check them.
  const pedir = (que: string, ruta: string, cuerpo: object, clave: string) =>
    JSON.parse(
      servidor.atender(que, `/api/v1/obras/o1${ruta}`, JSON.stringify(cuerpo), clave).cuerpo as string,
    );
  pedir("PUT", "", { nombre: "Canal", tipo: "obra" }, "clave-de-luis");
  pedir("PUT", "/miembros/ana", { rol: "supervisor" }, "clave-de-luis");
  expect(pedir(metodo, `/${ruta}`, cuerpo, "clave-de-ana")).toMatchObject({ codigo: "rol" });
  // An error code alone would not prove that nothing happened, so the stored work is checked too:
  // no management record and no evidence.
  expect(servidor.obras.get("o1")).toMatchObject({ gestion: null, evidencias: new Map() });
  // Nadie se hace propietario.
  pedir("PUT", "/miembros/ana", { rol: "admin" }, "clave-de-luis");
  // Ana is now an admin and may manage members, which shows that the refusal is about the owner
  // role itself and not about a lack of rank to change roles.
  expect(pedir("PUT", "/miembros/ana", { rol: "propietario" }, "clave-de-ana").codigo).toBe("rol");
});
