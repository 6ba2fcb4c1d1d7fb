/*
 * Exercises the data channels against an open obra: saving, deleting, undoing, previewing and
 * choosing a period. Most tests write through the channel and then read either through another
 * channel or straight from sesion.db, which shows what was really stored. Writing with sesion.db
 * directly skips the channel's rules, and tests use it to prepare data or to imitate a change from
 * elsewhere. The window's role is set by hand where permissions matter, and notices are read from
 * the messages the simulated page received.
 */
import type { AvisoVentana, EstadoObra } from "@marevia/shared/programa/ipc";
import { afterEach, beforeEach, describe, expect, it } from "vitest";
import { type CanalesDePrueba, canalesDePrueba } from "../../../pruebas/canales-de-prueba";
import type { ObraSesion } from "../db/sesion";

let prueba: CanalesDePrueba;
let sesion: ObraSesion;
beforeEach(async () => {
  prueba = await canalesDePrueba();
  sesion = await prueba.abrirObra();
});
afterEach(async () => {
  // The obra is closed before its folder is removed.
  await prueba.app.cerrarTodo();
  prueba.escritorio.limpiar();
});

/**
 * Uses invocar, so a refused save comes back as a value and does not throw. A test that ignores
 * the reply will not notice a refusal until a later check.
 */
const guardar = (tabla: string, ...filas: object[]) => prueba.invocar("datos:guardar", { tabla, filas });

describe("guardar filas", () => {
  it("una fila mala rechaza todas, con el fallo de cada campo", async () => {
    const respuesta = await guardar(
      "recursos",
      { id: "r1", cod: "001", desc: "Cemento", precio: 28.5 },
      { id: "r2", cod: "002", precio: "caro", tipo: "Magia" },
    );
    expect(respuesta).toMatchObject({ ok: false, codigo: "validacion" });
    const { error, detalle } = respuesta as { error: string; detalle: { id: string; mensaje: string }[] };
    // The two faults of r2, its price and its type, are listed separately, and r1 has none.
    expect(detalle.map(({ id }) => id)).toEqual(["r2", "r2"]);
    expect(error).toBe(detalle[0]!.mensaje);
    // r1 was valid on its own, yet it is not stored either: the batch is all or nothing.
    expect(await prueba.pedir("datos:listar", { tabla: "recursos" })).toEqual([]);
  });

  it.each(["partidas", "cobros", "costos"])(
    "en %s, lo que no es una fila se rechaza como tal",
    async tabla => {
      const respuesta = await prueba.invocar("datos:guardar", { tabla, filas: [null] });
      expect(respuesta).toMatchObject({ ok: false, error: "Fila inválida.", codigo: "validacion" });
    },
  );

  it("lo guardado se lee, se deshace y se rehace con su nombre", async () => {
    const { pedir, nativa } = prueba;
    const filas = [{ id: "r1", cod: "001", desc: "Cemento" }];
    await pedir("datos:guardar", { tabla: "recursos", filas, etiqueta: "Nuevo recurso" });
    const leer = () => pedir<{ desc: string }[]>("datos:listar", { tabla: "recursos" });
    expect(await leer()).toMatchObject(filas);
    expect(await pedir("datos:deshacer")).toBe("Nuevo recurso");
    expect(await leer()).toEqual([]);
    // The last state sent to the page is the one that counts: nothing left to undo, and the undone
    // step offered by name.
    expect(nativa.pagina.recibidos<EstadoObra>("obra:cambio").at(-1)).toMatchObject({
      puedeDeshacer: null,
      puedeRehacer: "Nuevo recurso",
    });
    // The second call finds nothing to redo and gives null, not an error.
    expect([await pedir("datos:rehacer"), await pedir("datos:rehacer")]).toEqual(["Nuevo recurso", null]);
    expect(await pedir("datos:borrar", { tabla: "recursos", ids: ["r1"] })).toBe(1);
    // Quien seguía escribiendo en ella no la crea de nuevo a medias.
    const correccion = { tabla: "recursos", filas: [{ id: "r1", desc: "Cemento gris" }], yaEstan: true };
    // yaEstan says the row should already exist. r1 has just been deleted, so the correction is
    // refused instead of creating a row with only a description.
    expect(await prueba.invocar("datos:guardar", correccion)).toMatchObject({ ok: false });
    expect(await leer()).toEqual([]);
    await guardar("recursos", { id: "r2", cod: "002", desc: "Arena" });
    // Imitates a deletion coming from another machine. The stamp is taken from the local clock, so
    // it is later than the save above, and what follows its last colon is replaced so that it
    // appears to come from another node.
    sesion.db.escribirRemota(
      "recursos",
      "r2",
      sesion.db.reloj.tick().replace(/[^:]+$/, "de-otro"),
      true,
      null,
    );
    // Without yaEstan, a partial row for something deleted is refused too.
    expect(await guardar("recursos", { id: "r2", precio: 31 })).toMatchObject({ ok: false });
    expect(await leer()).toEqual([]);
    // Un formulario la trae entera.
    const entera = { id: "r2", cod: "002", desc: "Arena gruesa" };
    // With yaEstan false and the complete row, the same id can be created again.
    await pedir("datos:guardar", { tabla: "recursos", filas: [entera], yaEstan: false });
    expect(await leer()).toMatchObject([entera]);
  });

  it("borrar lo que otra tabla cita lo dice, y quién lo cita", async () => {
    const partida = { id: "ad", cod: "AD", desc: "Subdren", origen: "Adicional" };
    await prueba.pedir("datos:guardar", { tabla: "contrato", filas: [partida, { id: "b", cod: "B" }] });
    await prueba.pedir("datos:guardar", {
      tabla: "modificaciones",
      filas: [{ num: "1", par: "AD", cant: 4 }],
    });
    for (const id of ["b", "ad"]) await prueba.pedir("datos:borrar", { tabla: "contrato", ids: [id] });
    const avisos = prueba.nativa.pagina.recibidos<{ texto: string }>("aviso").map(({ texto }) => texto);
    // Two rows were deleted but one notice is expected: nothing cites B, while the modification
    // with par "AD" still points to the other. The deletion itself goes ahead.
    expect(avisos).toEqual([expect.stringContaining("Todavía usan lo que borró: Modificaciones (1).")]);
  });

  it("el cobro de una valorización lleva su plazo de pago mientras lo sea, y el que se escribió queda", async () => {
    await guardar("proyecto", { regimen: "Ley 30225", inicio: "2026-01-01", plazo: 90 });
    const vence = async (id: string, ...celdas: object[]) => {
      // Objects are saved one after another, as when a user fills in cells, so each save sees what
      // the previous one left.
      for (const celda of celdas) await guardar("cobros", { id, ...celda });
      return sesion.db.obtener("cobros", id)!.vence;
    };
    const cobro = { concepto: "Valorización", per: 2 };
    // Period 2 is February 2026 and the expected date is the last day of March.
    expect(await vence("entero", cobro)).toBe("2026-03-31");
    // The date was written by hand, so moving to period 3 does not replace it.
    expect(await vence("escrito", { ...cobro, vence: "2026-05-05" }, { per: 3 })).toBe("2026-05-05");
    // The date appears once the concept joins the period, in whichever save completes the pair.
    // Period 1 is January; 28 February 2026 is a Saturday, and the expected date is the Monday
    // after it.
    expect(await vence("por celdas", { per: 1 }, { concepto: "Valorización" })).toBe("2026-03-02");
    // A calculated date follows the period, from 2 March to 31 March, and an unrelated cell such
    // as doc leaves it alone.
    expect(await vence("por celdas", { per: 2 }, { doc: "F-1" })).toBe("2026-03-31");
    expect(await vence("por celdas", { concepto: "Detracción" })).toBe("2026-03-31");
    // Once the concept is no longer tied to a valorización, the calculated date is removed.
    expect(await vence("por celdas", { concepto: "Adelanto directo" })).toBeNull();
    // Clearing the date counts as writing it: the later save does not fill it in again.
    expect(await vence("entero", { vence: null }, { doc: "F-2" })).toBeNull();
    await vence("con la suya", { ref: "R-7" });
    await guardar("cobros", { id: "pegado" }, { id: "pegado con la suya", ref: "CB-004" });
    const refs = sesion.db.listado("cobros").map(({ ref }) => ref);
    // The fifth row would take CB-004, but the row pasted beside it already brings that number, so
    // it gets CB-005. R-7 stays as written.
    expect(refs.join(), "solo las que nadie escribió, sin repetir ninguna").toBe(
      "CB-001,CB-002,CB-003,R-7,CB-005,CB-004",
    );
  });

  it("un precio escrito sobre el de las cotizaciones ya no las nombra como su fuente", async () => {
    await guardar("recursos", {
      id: "r",
      cod: "MT-CEM",
      desc: "Cemento",
      precio: 20,
      regla: "Menor cotización",
    });
    await guardar("cotizaciones", { rec: "MT-CEM", precio: 26.9 });
    const fuente = () => sesion.db.obtener("recursos", "r")!.fuente;
    await prueba.pedir("cotizaciones:operar", { op: "aplicar", confirmado: true });
    // The price is sent again with the same value, 26.9, next to another change; only a different
    // price breaks the link with the quotation.
    await guardar("recursos", { id: "r", precio: 26.9, iu: "21" });
    expect(fuente()).toBe("Menor cotización (1 cotización)");
    await guardar("recursos", { id: "r", precio: 31.5 });
    expect(fuente()).toBeNull();
    await prueba.pedir("datos:deshacer", {});
    // Undo brings back the source together with the price, as one step.
    expect(fuente()).toBe("Menor cotización (1 cotización)");
    await guardar("recursos", { id: "r", fuente: "Proforma 12" });
    await guardar("recursos", { id: "r", precio: 30 });
    // A source typed by the user is not the quotation's, so a new price does not erase it.
    expect(fuente()).toBe("Proforma 12");
  });
});

it("un contrato escrito a mano no sigue a los precios del presupuesto", async () => {
  await guardar("proyecto", { id: "proyecto", gg_modo: "Desagregado", ut: 0.05, igv: 0.18, plazo: 90 });
  await guardar("recursos", {
    id: "r",
    cod: "MT1",
    desc: "Cemento",
    tipo: "Material",
    und: "m3",
    precio: 50,
  });
  await guardar("partidas", { item: "01", cod: "A", desc: "Muro", tipo: "Partida", und: "m3", metd: 100 });
  await guardar("apu", { par: "A", rec: "MT1", met: "Cantidad", cant: 1 });
  await guardar("gg_desagregado", { tipo: "Fijo", desc: "Oficina", und: "glb", cant: 1, pu: 1000 });
  const partida = { id: "c", item: "01", cod: "A", desc: "Muro", und: "m3", cbase: 100, pu: 50 };
  await guardar("contrato", {
    ...partida,
    origen: "Base",
    doc: "C-15",
    fecha: "2024-02-10",
    estado: "Borrador",
  });
  await guardar("contrato", { id: "c", estado: "Aprobado" });
  const original = () => prueba.ventana.motor!.resultado().presupuesto.original.sub;
  const firmado = original();
  // 100 m3 at 50 give 5000; the fixed office cost adds 1000 and the 5 % profit on 5000 adds 250,
  // which makes 6250 before IGV.
  expect(firmado).toBe(6250);
  await guardar("recursos", { id: "r", precio: 60 });
  // The resource now costs 60, but the approved contract keeps its amount.
  expect(original()).toBe(firmado);
  // Tampoco si pasa a borrador para corregirlo.
  for (const estado of ["Borrador", "Aprobado"]) await guardar("contrato", { id: "c", estado });
  expect(original()).toBe(firmado);
});

it.each([
  ["galeria_foto", undefined, "Use la Galería de fotos"],
  ["adjuntos", "adjuntos", "Los sustentos se agregan y quitan"],
  ["cierres", undefined, "solo se escribe con las operaciones de cierre"],
  ["planilla_avance", "sustento", "La planilla de sustento se edita en su panel"],
])("la tabla %s no se edita por la vía general", async (tabla, codigo, texto) => {
  for (const canal of ["datos:guardar", "datos:borrar"] as const) {
    // One payload serves both channels: saving reads filas and deleting reads ids.
    const respuesta = await prueba.invocar(canal, { tabla, filas: [{ id: "x" }], ids: ["x"] });
    // toEqual treats an undefined property as absent, so rows without a code also match replies
    // that have no codigo key.
    expect(respuesta).toEqual({ ok: false, error: expect.stringContaining(texto), codigo });
  }
});

it("cada rol escribe solo sus tablas, y sin rol confirmado no se deshace", async () => {
  prueba.ventana.rol = "supervisor";
  expect(await guardar("recursos", { id: "r1" })).toMatchObject({
    ok: false,
    codigo: "rol",
    error: "El rol Supervisor no puede modificar esta tabla.",
  });
  expect(await guardar("bitacora", { id: "b1" })).toMatchObject({ ok: true });
  // An unconfirmed role blocks undo with its own code, different from the one for a table the role
  // cannot write.
  prueba.ventana.rolPendiente = true;
  expect(await prueba.invocar("datos:deshacer")).toMatchObject({ ok: false, codigo: "rol_pendiente" });
});

it("lo que no se pudo deshacer se avisa", async () => {
  await guardar("recursos", { id: "r1", desc: "Cemento" });
  // Written behind the channel's back, so the current value no longer matches what the undo step
  // left, and undoing would overwrite someone's newer data.
  sesion.db.escribir("recursos", { id: "r1", desc: "Cal" });
  expect(await prueba.pedir("datos:deshacer")).toBeNull();
  expect(prueba.nativa.pagina.recibidos<AvisoVentana>("aviso").at(-1)).toEqual({
    tipo: "aviso",
    texto: "1 cambio no se deshizo: esos datos cambiaron después.",
  });
});

describe("contexto de un avance", () => {
  beforeEach(() => {
    sesion.db.escribir("proyecto", { id: "proyecto", inicio: "2026-01-15", plazo: 90, plazo_orig: 90 });
    sesion.db.escribir("contrato", {
      item: "01.01",
      cod: "P1",
      desc: "Excavación",
      und: "m3",
      cbase: 100,
      pu: 10,
      origen: "Base",
      doc: "Contrato 1",
      fecha: "2026-01-05",
      estado: "Aprobado",
    });
    // Both advances are approved, so they count towards the accumulated amount: 30 in January and
    // 20 in February.
    const avance = { par: "P1", estado: "Aprobado", resp: "Rosa", doc: "Planilla" };
    sesion.db.escribir("avances", { ...avance, ref: "A1", fecha: "2026-01-20", cant: 30 });
    sesion.db.escribir("avances", { ...avance, ref: "A2", fecha: "2026-02-20", cant: 20 });
  });
  const contexto = (fecha: string, par = "P1") => prueba.pedir("datos:contextoAvance", { fecha, par });

  it("da lo aprobado y el saldo al período de la fecha", async () => {
    const linea = { descripcion: "Excavación", unidad: "m3", vigente: 100 };
    expect(await contexto("2026-01-31")).toEqual({ per: 1, ...linea, aprobado: 30, saldo: 70 });
    // The cut is the whole period and not the day: asking for 1 February already includes the 20
    // dated the 20th, so 30 + 20 = 50 and 50 remain.
    expect(await contexto("2026-02-01")).toEqual({ per: 2, ...linea, aprobado: 50, saldo: 50 });
  });

  // Before the start, too far ahead, not a date, and a valid date with an unknown partida. The
  // first three rely on the default P1.
  it.each([["2025-12-31"], ["2031-01-01"], ["ayer"], ["2026-01-31", "P9"]])(
    "%s %s: nada",
    async (...datos) => {
      expect(await contexto(...(datos as [string, string?]))).toBeNull();
    },
  );
});

it("anticipa lo que daría una fila sin guardarla", async () => {
  sesion.guardarFilas("recursos", [
    { cod: "001", desc: "Cemento", tipo: "Material", und: "bol", precio: 30 },
  ]);
  sesion.guardarFilas("partidas", [
    { item: "01", tipo: "Partida", cod: "P1", desc: "Muro", und: "m2", rend: 10 },
  ]);
  const fila = { par: "P1", rec: "001", met: "Cantidad", cant: 2 };
  // Two units at 30 each contribute 60, and the resource name is looked up from its code.
  expect(await prueba.pedir("datos:previsualizar", { tabla: "apu", fila })).toMatchObject({
    Recurso: "Cemento",
    "Costo aportado a la unidad de partida": 60,
  });
  // The preview leaves no row behind.
  expect(sesion.db.contar("apu")).toBe(0);
  expect(await prueba.invocar("datos:previsualizar", { tabla: "cobros", fila })).toMatchObject({ ok: false });
});

describe("el período de corte", () => {
  const OBRA = { inicio: "2026-01-01", plazo: 120, corte: 1 };
  // Reads the period from the header of a calculated view, so it measures what the window shows
  // and not what the project row stores.
  const corte = async () =>
    (await prueba.pedir<{ datos: { _cab: { corte: number } } }>("calc:vista", { vista: "panel" })).datos._cab
      .corte;

  it("quien no edita la obra mira otro mes solo en su ventana", async () => {
    await prueba.pedir("datos:guardar", { tabla: "proyecto", filas: [OBRA] });
    prueba.ventana.rol = "supervisor";
    const { version } = sesion.db;
    await prueba.pedir("calc:periodo", { per: 3 });
    expect(await corte()).toBe(3);
    expect(await prueba.pedir("obra:estado")).toMatchObject({ corte: 3 });
    // The stored period is still 1 and the database version has not moved, which proves that
    // looking at month 3 wrote nothing.
    expect([sesion.db.obtener("proyecto", "proyecto")!.corte, sesion.db.version]).toEqual([1, version]);
    // Lo que otro cambia en la obra sigue llegando.
    sesion.guardarFilas("proyecto", [{ corte: 2, nombre: "Puente nuevo" }]);
    // The project now stores 2, but this window keeps the month it chose.
    expect(await corte()).toBe(3);
    // Con permiso, el mes es otra vez el de todos.
    prueba.ventana.rol = "residente";
    await prueba.pedir("datos:guardar", { tabla: "proyecto", filas: [{ corte: 4 }] });
    // Saving the period with a role that may edit the project replaces the window's own choice:
    // the view shows 4 and no longer 3.
    expect(await corte()).toBe(4);
  });
});
