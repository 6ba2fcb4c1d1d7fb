// El programa construido, con su navegador y su página de verdad.
import { type ChildProcess, spawn } from "node:child_process";
import { existsSync, mkdirSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { afterAll, beforeAll, beforeEach, expect, it } from "vitest";
import { buscarNavegador } from "../scripts/buscar-navegador.mjs";
import { rutaLock } from "../src/main/db/archivo/lock";
import type { VentanaObra } from "../src/main/programa/ventana";
import { asegurarPantalla, carpetaTemporal, type Pantalla } from "./apoyo-escritorio";
import { abrirPrograma, CONSTRUIDO, type EnMarcha, enPagina, sesionPagina } from "./apoyo-programa";
import { leerObra, obraEnDisco } from "./sesion-de-prueba";

let pantalla: Pantalla | null;
let carpeta: string;
let obras: string;

beforeAll(async () => void (pantalla = await asegurarPantalla()));
afterAll(() => void pantalla?.kill());
beforeEach(() => {
  carpeta = carpetaTemporal();
  obras = join(carpeta, "Marevia", "Obras");
  mkdirSync(obras, { recursive: true });
  return () => rmSync(carpeta, { recursive: true, force: true, maxRetries: 5 });
});

const obra = (nombre: string) => obraEnDisco(join(obras, nombre));
const clienteGuardado = (ruta: string) =>
  leerObra(ruta, ({ db }) => db.obtener("proyecto", "proyecto")!.cliente);

const arrancar = (archivo: string, entorno: NodeJS.ProcessEnv = {}) =>
  spawn(process.execPath, [join(CONSTRUIDO, "principal/arranque.js"), archivo], {
    cwd: obras,
    env: { ...process.env, VANTREL_USER_DATA: join(carpeta, "usuario"), VANTREL_DOCS: obras, ...entorno },
    stdio: "inherit",
  });
const termina = (proceso: ChildProcess) => new Promise(resolver => proceso.once("exit", resolver));

it("abre la obra que se le nombra, recibe la de otro inicio y las deja libres al terminar", async () => {
  const rutas = [await obra("A.vantrel"), await obra("B.vantrel")];
  const programa = arrancar("A.vantrel");
  const final = termina(programa);
  await expect.poll(() => existsSync(rutaLock(rutas[0]!))).toBe(true);
  expect(await termina(arrancar("B.vantrel"))).toBe(0);
  await expect.poll(() => existsSync(rutaLock(rutas[1]!))).toBe(true);
  programa.kill("SIGTERM");
  expect(await final).toBe(0);
  expect(rutas.map(ruta => existsSync(rutaLock(ruta)))).toEqual([false, false]);
});

it("si muere mientras abre su ventana, se puede abrir de nuevo", async () => {
  const ruta = await obra("A.vantrel");
  const abriendo = join(carpeta, "abriendo");
  const lento = join(carpeta, "navegador-lento");
  const guion = `#!/bin/sh
case "$*" in *--app=*) touch "${abriendo}"; sleep 1;; esac
exec "${buscarNavegador()}" "$@"`;
  writeFileSync(lento, guion, { mode: 0o755 });
  const muere = arrancar(ruta, { VANTREL_NAVEGADOR: lento });
  await expect.poll(() => existsSync(abriendo)).toBe(true);
  muere.kill("SIGKILL");
  // Ahora el navegador encargado de la ventana no encuentra al que debía mostrarla.
  await new Promise(seguir => setTimeout(seguir, 3000));
  const programa = arrancar(ruta);
  const final = termina(programa);
  await expect.poll(() => existsSync(rutaLock(ruta))).toBe(true);
  programa.kill("SIGTERM");
  expect(await final).toBe(0);
});

// ——— Desde dentro, para manejar sus páginas ———

const editar = (ventana: VentanaObra, cliente: string) =>
  enPagina(
    ventana,
    `vantrel.invoke("datos:guardar", { tabla: "proyecto", filas: [{ id: "proyecto", cliente: "${cliente}" }] })`,
  );
const conObra = async ({ app }: EnMarcha, posicion: number): Promise<VentanaObra> => {
  const ventana = () => [...app.ventanas.values()][posicion];
  await expect.poll(() => !!ventana()?.sesion).toBe(true);
  return ventana()!;
};

it("si el navegador muere a media edición, la ventana vuelve con todo lo hecho", async () => {
  const ruta = await obra("A.vantrel");
  const programa = await abrirPrograma(carpeta, ruta);
  const ventana = await conObra(programa, 0);
  expect(await editar(ventana, "MTC")).toMatchObject({ ok: true });
  const caida = sesionPagina(ventana);
  caida.send("Browser.crash" as never).catch(() => {});
  await expect
    .poll(() => sesionPagina(ventana) !== caida && enPagina(ventana, "document.title").catch(() => ""))
    .toBe("A — Marevia");
  await expect
    .poll(() => enPagina<string>(ventana, "document.body.innerText"))
    .toContain("Lo que había hecho está guardado.");
  expect(await clienteGuardado(ruta)).toBe("MTC");
  expect(await enPagina(ventana, `vantrel.invoke("obra:estado")`)).toMatchObject({
    data: { abierta: true, ruta, sucio: false },
  });
  programa.escritorio.salir();
  expect(await programa.final).toBe(0);
});

it("cerrar una ventana y salir con otra por guardar no pierde nada", async () => {
  const rutas = [await obra("A.vantrel"), await obra("B.vantrel")];
  const programa = await abrirPrograma(carpeta, rutas[0]!);
  const primera = await conObra(programa, 0);
  await programa.app.abrirObra(programa.app.nuevaVentana(), rutas[1]!);
  const segunda = await conObra(programa, 1);
  await expect.poll(() => segunda.wc.cargando).toBe(false);
  await Promise.all([editar(primera, "MTC"), editar(segunda, "PRONIED")]);
  await enPagina(primera, "window.close()");
  await expect.poll(() => primera.win.destruida).toBe(true);
  programa.escritorio.salir();
  expect(await programa.final).toBe(0);
  expect([await clienteGuardado(rutas[0]!), await clienteGuardado(rutas[1]!)]).toEqual(["MTC", "PRONIED"]);
});
