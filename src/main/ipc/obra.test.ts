/*
 * Exercises the channels that open, list, save, close and restore an obra, calling them as the
 * page would and checking both the reply and what remains on disk or in the session. Each test
 * gets a new program in prueba, which is closed and cleaned up afterwards, so no obra passes from
 * one test to the next. pedir is used where a result is expected, while invocar also lets a test
 * inspect the error reply. Dialogs are answered from a queue prepared beforehand, and some tests
 * replace a method of the app to isolate the channel's own decision.
 */
import { existsSync, mkdirSync, renameSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import type { EstadoObra } from "@marevia/shared/programa/ipc";
import { afterEach, beforeEach, describe, expect, it, vi } from "vitest";
import { type CanalesDePrueba, canalesDePrueba } from "../../../pruebas/canales-de-prueba";
import { rutaLock } from "../db/archivo/lock";

let prueba: CanalesDePrueba;
beforeEach(async () => {
  prueba = await canalesDePrueba();
});
afterEach(async () => {
  // The obras are closed before the desktop is cleaned, so no session is still using its files by
  // then.
  await prueba.app.cerrarTodo();
  prueba.escritorio.limpiar();
});

/**
 * Reads prueba at call time because beforeEach replaces it; taking the method out once at load
 * would find it undefined.
 */
const pedir = <T = EstadoObra>(...args: Parameters<CanalesDePrueba["pedir"]>) => prueba.pedir<T>(...args);

describe("abrir", () => {
  // With abrirObra replaced, the tests see which path and mode reach it, and the paths need not
  // exist.
  const abrir = () => vi.spyOn(prueba.app, "abrirObra").mockResolvedValue({ abierta: false });

  it("la página solo nombra una obra reciente o la ficha de una que ya eligió", async () => {
    const { app, invocar, ventana } = prueba;
    app.ent.setConfig({ recientes: ["/obras/Puente.vantrel"] });
    const ficha = app.ficha("/fuera/Canal.vantrel");
    const abrirObra = abrir();
    // Each case holds the data sent, the expected path and the expected mode. The first path
    // matches the recent one only once "/obras/../obras" is reduced to "/obras". Reimporting by
    // path falls back to normal, whereas with a ficha it is kept.
    const casos: [object, string, string][] = [
      [{ ruta: "/obras/../obras/Puente.vantrel", modo: "lectura" }, "/obras/Puente.vantrel", "lectura"],
      [{ ruta: "/obras/Puente.vantrel", modo: "reimportar" }, "/obras/Puente.vantrel", "normal"],
      [{ ficha, modo: "reimportar" }, "/fuera/Canal.vantrel", "reimportar"],
    ];
    for (const [datos, ruta, modo] of casos) {
      await invocar("obra:abrir", datos);
      expect(abrirObra).toHaveBeenLastCalledWith(ventana, ruta, modo);
    }
    // Forgets the three accepted calls, so the last expectation counts only the rejected ones.
    abrirObra.mockClear();
    expect(await invocar("obra:abrir", { ruta: "/etc/otra.vantrel" })).toMatchObject({ codigo: "ruta" });
    expect(await invocar("obra:abrir", { ficha: "x" })).toMatchObject({ error: "Vuelva a elegir la obra." });
    expect(abrirObra).not.toHaveBeenCalled();
  });

  it("sin nombrar ninguna se elige en un cuadro, que recuerda su carpeta", async () => {
    const { app, escritorio, ventana } = prueba;
    const abrirObra = abrir();
    // Two answers in order: the first dialog is cancelled and gives null, the second picks a file.
    // That is why a single call to abrirObra is expected after two requests.
    escritorio.dialogos.responder(null, "/fuera/Canal.vantrel");
    expect(await pedir("obra:abrir")).toBeNull();
    await pedir("obra:abrir");
    expect(abrirObra.mock.calls).toEqual([[ventana, "/fuera/Canal.vantrel", "normal"]]);
    expect(app.ent.cfg.ultimaCarpeta).toBe("/fuera");
  });

  it("un doble clic en una reciente la abre una vez", async () => {
    const { ruta } = await prueba.abrirObra("Puente");
    await prueba.abrirObra("Canal");
    // Promise.all starts the second request without waiting for the first, as a double click does.
    const abiertas = await Promise.all([1, 2].map(() => pedir("obra:abrir", { ruta })));
    expect(abiertas.map(({ nombre }) => nombre)).toEqual(["Puente", "Puente"]);
  });
});

it("las recientes dicen cuáles siguen en su sitio", async () => {
  const { ruta } = await prueba.abrirObra("Puente");
  // The second entry has no file and an uppercase extension: it must stay in the list with existe
  // false, and lose the extension but keep the case of its name.
  prueba.app.ent.setConfig({ recientes: [ruta!, "/red/CANAL.VANTREL"] });
  expect(await pedir("obra:recientes")).toEqual([
    { ruta, nombre: "Puente", existe: true },
    { ruta: "/red/CANAL.VANTREL", nombre: "CANAL", existe: false },
  ]);
});

describe("guardar", () => {
  it("escribe también lo que la página tenía pendiente", async () => {
    const sesion = await prueba.abrirObra();
    // Stands for a page with an unsaved edit. The row exists only if saving calls this function,
    // and sucio is false only if it does so before writing.
    prueba.nativa.pagina.funciones.__vantrelVaciarPendientes = () =>
      sesion.guardarFilas("proyecto", [{ id: "proyecto", cliente: "MTC" }]);
    expect(await pedir("obra:guardar")).toMatchObject({ abierta: true, sucio: false });
    expect(sesion.db.obtener("proyecto", "proyecto")!.cliente).toBe("MTC");
  });

  it("si falla, la obra sigue abierta con sus cambios y la página lo sabe", async () => {
    const sesion = await prueba.abrirObra();
    sesion.guardarFilas("proyecto", [{ id: "proyecto", cliente: "MTC" }]);
    // With the file moved away and its lock removed, saving finds no obra at its path.
    renameSync(sesion.ruta!, `${sesion.ruta}.fuera`);
    rmSync(rutaLock(sesion.ruta!));
    const respuesta = await prueba.invocar("obra:guardar");
    expect(respuesta).toMatchObject({
      ok: false,
      codigo: "guardado",
      error: expect.stringContaining("ya no está"),
    });
    // The failure must arrive twice: in the reply to whoever asked and in the last state sent to
    // the page, which still counts the changes as unsaved.
    const estado = prueba.nativa.pagina.recibidos<EstadoObra>("obra:cambio").at(-1);
    expect(estado).toMatchObject({ sucio: true, errorGuardado: expect.stringContaining("ya no está") });
  });
});

describe("cerrar", () => {
  it("guarda y suelta la obra", async () => {
    const sesion = await prueba.abrirObra();
    sesion.guardarFilas("proyecto", [{ id: "proyecto", cliente: "MTC" }]);
    expect(await pedir("obra:cerrar")).toEqual({ abierta: false });
    // The missing lock file shows that the obra was released, not just marked as closed.
    expect([sesion.estaCerrada, existsSync(rutaLock(sesion.ruta!))]).toEqual([true, false]);
    expect(await prueba.invocar("datos:guardar", { tabla: "recursos", filas: [] })).toMatchObject({
      codigo: "sin_obra",
    });
  });

  it("lo que la página pide tarde no es un fallo del programa", async () => {
    // Set before closing, so the final check covers both late requests: the one without an obra
    // and the one whose window is already destroyed.
    const anotar = vi.spyOn(prueba.app, "log");
    await prueba.abrirObra();
    await pedir("obra:cerrar");
    expect(await prueba.invocar("calc:vista", { vista: "panel" })).toMatchObject({ codigo: "sin_obra" });
    prueba.nativa.destruir();
    // Waits for the closing work of the destroyed window, so the next request really comes after
    // it.
    await Promise.all(prueba.app.despedidas);
    expect(await prueba.invocar("calc:cerrarVista", { clave: "panel:{}" })).toMatchObject({ ok: false });
    expect(anotar).not.toHaveBeenCalled();
  });

  it("cancelar la pregunta la deja abierta", async () => {
    await prueba.abrirObra();
    vi.spyOn(prueba.app, "guardarAntesDeCerrar").mockResolvedValue(false);
    expect(await pedir("obra:cerrar")).toMatchObject({ abierta: true, nombre: "Puente" });
  });
});

it("solo se restaura un respaldo de la lista", async () => {
  await prueba.abrirObra();
  // Saving first leaves a backup to list.
  await pedir("obra:guardar");
  const [respaldo] = await pedir<{ archivo: string }[]>("obra:respaldos");
  const ajeno = join(prueba.escritorio.raiz, "ajeno.vantrel");
  // The file does exist, so the rejection can only come from its not being in the list.
  writeFileSync(ajeno, "x");
  expect(await prueba.invocar("obra:restaurarRespaldo", { archivo: ajeno })).toMatchObject({
    error: "El respaldo ya no está disponible. Actualice la lista.",
  });
  const destino = join(prueba.app.ent.carpetaObras, "Recuperada.vantrel");
  mkdirSync(prueba.app.ent.carpetaObras, { recursive: true });
  prueba.escritorio.dialogos.responder(destino);
  expect(await pedir("obra:restaurarRespaldo", respaldo)).toMatchObject({ ruta: destino });
});
