import {
  copyFileSync,
  existsSync,
  mkdirSync,
  readFileSync,
  rmSync,
  symlinkSync,
  truncateSync,
  writeFileSync,
} from "node:fs";
import { basename, dirname, join } from "node:path";
import type { AvisoVentana } from "@marevia/shared/programa/ipc";
import { afterEach, beforeEach, describe, expect, it, vi } from "vitest";
import { type AppDePrueba, appDePrueba } from "../../../pruebas/app-de-prueba";
import { leerObra } from "../../../pruebas/sesion-de-prueba";
import { rutaLock } from "../db/archivo/lock";
import { fechaHoraLocal } from "../db/filas/titular";
import { ObraSesion } from "../db/sesion";
import type { VentanaFalsa } from "../escritorio/falso";
import type { VentanaObra } from "./ventana";

let prueba: AppDePrueba;
let obras: string;
let afuera: string;

beforeEach(async () => {
  prueba = await appDePrueba();
  obras = prueba.app.ent.carpetaObras;
  afuera = join(prueba.escritorio.raiz, "usb");
  mkdirSync(afuera);
});
afterEach(async () => {
  await prueba.app.cerrarTodo();
  prueba.escritorio.limpiar();
});

const ventanaNueva = () => prueba.abrirVentana().ventana;
const avisos = ({ win }: VentanaObra) => (win as VentanaFalsa).pagina.recibidos<AvisoVentana>("aviso");

async function archivo(ruta: string): Promise<string> {
  mkdirSync(dirname(ruta), { recursive: true });
  await ObraSesion.nueva(prueba.app.ctxSesion(), ruta).cerrar();
  return ruta;
}

describe("obra nueva", () => {
  it("toma un nombre de archivo libre y válido", async () => {
    const rutas: (string | null | undefined)[] = [];
    for (const nombre of [
      "I.E. N° 1: *Norte*",
      "I.E. N° 1: *Norte*",
      "I.E. N° 1: *Norte*",
      "?*",
      undefined,
    ]) {
      const estado = await prueba.app.nuevaObra(ventanaNueva(), { nombre });
      rutas.push(estado?.ruta && basename(estado.ruta));
    }
    expect(rutas).toEqual([
      "I.E. N° 1 Norte.vantrel",
      "I.E. N° 1 Norte (2).vantrel",
      "I.E. N° 1 Norte (3).vantrel",
      "Obra.vantrel",
      "Obra nueva.vantrel",
    ]);
  });

  it("nace guardada, con su nombre y sin nada que deshacer", async () => {
    const nombre = "Mejoramiento del servicio educativo ".repeat(8).trim();
    const estado = await prueba.app.nuevaObra(ventanaNueva(), { nombre: ` ${nombre} ` });
    expect(estado).toMatchObject({ nombre, sucio: false, puedeDeshacer: null });
    expect(prueba.app.ent.cfg.recientes).toEqual([estado!.ruta]);
  });

  it("la demo sale de su obra de partida", async () => {
    const pedido = { plantilla: "demo" };
    await expect(prueba.app.nuevaObra(ventanaNueva(), pedido)).rejects.toThrow(
      "La obra Demo no está incluida en esta instalación.",
    );
    const semilla = await archivo(join(prueba.app.rutas.semillas, "demo.vantrel"));
    const original = readFileSync(semilla);
    const estado = await prueba.app.nuevaObra(ventanaNueva(), pedido);
    expect(estado!.ruta).toBe(join(obras, "Demo Marevia.vantrel"));
    expect(readFileSync(semilla).equals(original)).toBe(true);
  });
});

describe("abrir", () => {
  it("una de la carpeta de trabajo se abre en su archivo; otra ventana que la pide trae esa al frente", async () => {
    const ruta = await archivo(join(obras, "PUENTE.VANTREL"));
    const [una, otra] = [ventanaNueva(), ventanaNueva()];
    expect(await prueba.app.abrirObra(una, ruta)).toMatchObject({ ruta, soloLectura: false });
    await prueba.app.abrirObra(una, ruta);
    await expect(prueba.app.abrirObra(otra, ruta)).rejects.toMatchObject({
      message: "La obra está abierta en otra ventana o equipo (en otra ventana de Marevia de este equipo).",
      codigo: "abierta",
    });
    expect((una.win as VentanaFalsa).enfocada).toBe(true);
  });

  it("una de fuera se abre como copia, una sola vez", async () => {
    const ruta = await archivo(join(afuera, "Puente.vantrel"));
    const [una, otra] = [ventanaNueva(), ventanaNueva()];
    const estado = await prueba.app.abrirObra(una, ruta);
    expect(dirname(estado.ruta!)).toBe(obras);
    expect(existsSync(rutaLock(ruta))).toBe(false);
    expect(avisos(una).map(({ texto }) => texto)).toEqual([
      "Se abrió una copia independiente. La obra original permanece intacta.",
    ]);
    expect(await prueba.app.abrirObra(una, ruta)).toEqual(estado);

    const rechazo = await prueba.app.abrirObra(otra, ruta).catch(error => error);
    expect(rechazo).toMatchObject({ codigo: "abierta", detalle: { soloLectura: true } });
    const desdeFicha = prueba.app.rutaDelRenderer(rechazo.detalle.ficha)!;
    expect(await prueba.app.abrirObra(otra, desdeFicha, "lectura")).toMatchObject({ soloLectura: true });
  });

  it("una copia dañada se reemplaza como el usuario elija", async () => {
    const ruta = await archivo(join(afuera, "Puente.vantrel"));
    const ventana = ventanaNueva();
    const { ruta: copia } = await prueba.app.abrirObra(ventana, ruta);
    await ventana.sesion!.cerrar();
    truncateSync(copia!);
    await expect(prueba.app.abrirObra(ventana, ruta)).rejects.toMatchObject({
      codigo: "copia_danada",
      detalle: { ficha: prueba.app.ficha(ruta), respaldo: { nombre: expect.stringMatching(/vantrel$/) } },
    });
    await prueba.app.abrirObra(ventana, ruta, "recuperarRespaldo");
    expect(avisos(ventana).at(-1)).toMatchObject({
      tipo: "aviso",
      texto: expect.stringMatching(/^Se recuperó el respaldo del /),
    });
  });

  it.each([
    ["otro tipo", "libro.xlsx", "Elija un archivo de obra (.vantrel)."],
    ["que ya no está", "Borrada.vantrel", "No se encontró el archivo: "],
  ])("rechaza un archivo %s", async (_, nombre, mensaje) => {
    await expect(prueba.app.abrirObra(ventanaNueva(), join(afuera, nombre))).rejects.toThrow(mensaje);
  });

  it("si la obra actual no se puede cerrar, sigue en la ventana y la otra queda libre", async () => {
    const ventana = ventanaNueva();
    await prueba.app.nuevaObra(ventana, { nombre: "Actual" });
    const actual = ventana.sesion!;
    const ruta = await archivo(join(obras, "Otra.vantrel"));
    vi.spyOn(actual, "cerrar").mockRejectedValueOnce(new Error("disco lleno"));
    await expect(prueba.app.abrirObra(ventana, ruta)).rejects.toMatchObject({ codigo: "cancelado" });
    expect([ventana.sesion, existsSync(rutaLock(ruta))]).toEqual([actual, false]);
  });

  it("de dos obras pedidas a la vez queda una, y la otra cerrada", async () => {
    const ventana = ventanaNueva();
    await prueba.app.nuevaObra(ventana, { nombre: "Actual" });
    const rutas = [await archivo(join(obras, "A.vantrel")), await archivo(join(obras, "B.vantrel"))];
    await Promise.all(rutas.map(ruta => prueba.app.abrirObra(ventana, ruta)));
    const abiertas = rutas.filter(ruta => existsSync(rutaLock(ruta)));
    expect(abiertas).toEqual([ventana.sesion!.ruta]);
  });
});

describe("guardar como", () => {
  let ventana: VentanaObra;
  beforeEach(async () => {
    ventana = ventanaNueva();
    await prueba.app.nuevaObra(ventana, { nombre: "Actual" });
  });
  const responder = (...respuestas: (string | null)[]) => prueba.escritorio.dialogos.responder(...respuestas);

  it("no reemplaza obras de fuera ni la de otra ventana", async () => {
    const externa = await archivo(join(afuera, "Ajena.vantrel"));
    responder(externa);
    await expect(prueba.app.guardarComo(ventana)).rejects.toThrow("No se pueden reemplazar obras externas");
    const otra = ventanaNueva();
    const { ruta } = (await prueba.app.nuevaObra(otra, { nombre: "Otra" }))!;
    responder(ruta!);
    await expect(prueba.app.guardarComo(ventana)).rejects.toThrow("ciérrela antes de reemplazarla.");
  });

  it("fuera de la carpeta de trabajo deja una copia, y solo reemplaza la que dejó", async () => {
    const { ruta } = ventana.sesion!;
    const memoria = join(afuera, "Para la oficina.vantrel");
    const llevar = async (cliente: string) => {
      ventana.sesion!.guardarFilas("proyecto", [{ id: "proyecto", cliente }]);
      responder(memoria);
      await prueba.app.guardarComo(ventana);
      const copia = ObraSesion.abrir(prueba.app.ctxSesion(), memoria, { soloLectura: true });
      const leido = copia.db.obtener("proyecto", "proyecto")!.cliente;
      await copia.cerrar();
      return leido;
    };
    expect([await llevar("lunes"), await llevar("martes")]).toEqual(["lunes", "martes"]);
    expect(ventana.sesion!.ruta).toBe(ruta);
    expect(existsSync(rutaLock(memoria))).toBe(false);
    expect(avisos(ventana).at(-1)!.texto).toBe(`Se guardó una copia en «${memoria}».`);

    // En la oficina alguien la cambió.
    const ajena = ObraSesion.abrir(prueba.app.ctxSesion(), memoria);
    ajena.guardarFilas("proyecto", [{ id: "proyecto", cliente: "oficina" }]);
    await ajena.cerrar();
    await expect(llevar("miércoles")).rejects.toThrow("No se pueden reemplazar obras externas");
  });

  it.each([
    ["", false],
    [", aunque antes llevara otra obra", true],
  ])("la copia de trabajo que vuelve a su memoria se retoma desde ella%s", async (_, tuvoOtra) => {
    const memoria = join(afuera, "Puente.vantrel");
    if (tuvoOtra) {
      const otra = ventanaNueva();
      await prueba.app.abrirObra(otra, await archivo(memoria));
      await otra.sesion!.cerrar();
      otra.soltar();
      rmSync(memoria);
    }
    responder(memoria);
    await prueba.app.guardarComo(ventana);
    const dias: (string | null | undefined)[] = [];
    for (const dia of ["lunes", "martes"]) {
      await prueba.app.abrirObra(ventana, memoria);
      dias.push(ventana.sesion!.ruta, ventana.sesion!.db.obtener("proyecto", "proyecto")!.cliente);
      ventana.sesion!.guardarFilas("proyecto", [{ id: "proyecto", cliente: dia }]);
      responder(memoria);
      await prueba.app.guardarComo(ventana);
      await ventana.sesion!.guardar();
      await ventana.sesion!.cerrar();
      ventana.soltar();
    }
    expect(dias[2]).toBe(dias[0]);
    expect(dias[3]).toBe("lunes");
  });

  it("si la obra no se puede guardar en su archivo, pasa al de fuera", async () => {
    const { sesion } = ventana;
    rmSync(sesion!.ruta!);
    rmSync(rutaLock(sesion!.ruta!));
    sesion!.guardarFilas("proyecto", [{ id: "proyecto", cliente: "MTC" }]);
    await sesion!.autoguardar();
    const destino = join(afuera, "Rescatada.vantrel");
    responder(destino);
    expect(await prueba.app.guardarComo(ventana)).toMatchObject({ ruta: destino, sucio: false });
  });

  it("una obra de la nube sigue como copia propia, si el usuario lo acepta", async () => {
    const { db, ruta } = ventana.sesion!;
    db.setMeta({ cloud_obra_id: "nube-1" });
    ventana.rol = "residente";
    db.escribir("proyecto", { id: "proyecto", cliente: "MTC" });
    const destino = join(obras, "Copia.vantrel");
    responder(destino, "Cancelar");
    expect(await prueba.app.guardarComo(ventana)).toBeNull();
    responder(destino, "Crear copia independiente");
    expect(await prueba.app.guardarComo(ventana)).toMatchObject({
      ruta: destino,
      rol: null,
      nube: { obraId: null },
    });
    // Lo último que se escribió está también en la compartida.
    expect(await leerObra(ruta!, ({ db }) => db.obtener("proyecto", "proyecto")!.cliente)).toBe("MTC");
  });

  it("una obra de la nube guardada en su mismo archivo conserva el rol del usuario", async () => {
    const { db, ruta } = ventana.sesion!;
    db.setMeta({ cloud_obra_id: "nube-1" });
    db.setLocal("rol_nube", "lector");
    responder(ruta!);
    expect(await prueba.app.guardarComo(ventana)).toMatchObject({
      rol: "lector",
      nube: { obraId: "nube-1" },
    });
  });
});

it("ofrece recuperar lo que la última vez no se pudo guardar", async () => {
  const ruta = await archivo(join(obras, "Puente.vantrel"));
  const guardada = readFileSync(ruta);
  const anterior = ObraSesion.abrir(prueba.app.ctxSesion(), ruta);
  anterior.guardarFilas("proyecto", [{ id: "proyecto", cliente: "MTC" }]);
  for (const perdido of [ruta, rutaLock(ruta)]) rmSync(perdido);
  await anterior.autoguardar();
  await anterior.cerrar({ guardar: false });
  writeFileSync(ruta, guardada);

  const ventana = ventanaNueva();
  const recuperada = join(obras, "Recuperada.vantrel");
  prueba.escritorio.dialogos.responder("Recuperar en una obra nueva", recuperada);
  await prueba.app.abrirObra(ventana, ruta);
  await vi.waitFor(() => expect(ventana.sesion?.ruta).toBe(recuperada));
  expect(ventana.sesion!.db.obtener("proyecto", "proyecto")!.cliente).toBe("MTC");
  expect(readFileSync(ruta).equals(guardada)).toBe(true);
});

it("un respaldo se restaura como otra obra y queda abierta", async () => {
  const ventana = ventanaNueva();
  const respaldo = readFileSync(await archivo(join(afuera, "Puente.vantrel")));
  await archivo(join(obras, "Puente restaurada.vantrel"));
  prueba.escritorio.dialogos.responder(null);
  expect(await prueba.app.restaurarCopia(ventana, respaldo, "Puente.vantrel", null, "diario")).toBeNull();
  const propuesta = join(obras, "Puente restaurada (2).vantrel");
  expect(prueba.escritorio.dialogos.vistos[0]!.opciones).toMatchObject({ propuesta });
  prueba.escritorio.dialogos.responder(propuesta);
  const fecha = "2026-03-01T15:05:00.000Z";
  expect(await prueba.app.restaurarCopia(ventana, respaldo, "Puente", null, "diario", fecha)).toMatchObject({
    ruta: propuesta,
    nombre: `Copia del ${fechaHoraLocal(fecha)} · ${ventana.sesion!.nombre}`,
  });
  expect(avisos(ventana).at(-1)).toEqual({
    tipo: "ok",
    texto: "Copia restaurada.",
    detalle: "Se creó una obra independiente. El original y su respaldo se conservan.",
  });
});

it("la copia de una obra compartida dice que lo hecho en ella no llega a los demás, mientras no se comparta", async () => {
  const ventana = ventanaNueva();
  await prueba.app.nuevaObra(ventana, { nombre: "Puente" });
  const { sesion } = ventana;
  sesion!.db.setMeta({ cloud_obra_id: "nube-1" });
  await sesion!.guardar();
  const guardada = readFileSync(sesion!.ruta!);
  const memoria = join(afuera, "Puente.vantrel");
  prueba.escritorio.dialogos.responder(memoria);
  await prueba.app.guardarComo(ventana);
  await prueba.app.abrirObra(ventana, memoria);
  await prueba.app.restaurarCopia(ventana, guardada, "Puente", join(obras, "Otra.vantrel"), "diario");
  const dicen = avisos(ventana).map(({ detalle }) => detalle?.includes("no llega a las demás personas"));
  expect(dicen).toEqual([true, true, true]);

  await prueba.app.abrirObra(ventana, memoria);
  ventana.sesion!.db.setMeta({ cloud_obra_id: "nube-2" });
  await ventana.sesion!.guardar();
  const otra = ventanaNueva();
  await prueba.app.abrirObra(ventana, await archivo(join(obras, "Tercera.vantrel")));
  await prueba.app.abrirObra(otra, memoria);
  expect(avisos(otra).map(({ detalle }) => detalle)).toEqual([undefined]);
});

it("son del programa los archivos de sus carpetas, no lo que cuelga de un enlace", async () => {
  const { app, escritorio } = prueba;
  const reciente = await archivo(join(afuera, "Puente.vantrel"));
  app.ent.agregarReciente(reciente);
  mkdirSync(join(dirname(obras), "Reportes"), { recursive: true });
  const ajeno = join(escritorio.raiz, "secreto.pdf");
  writeFileSync(ajeno, "");
  const enlace = join(afuera, "enlace.pdf");
  symlinkSync(ajeno, enlace);
  const informe = join(dirname(obras), "Reportes", "Valorización.pdf");
  copyFileSync(ajeno, informe);
  expect(
    [reciente, informe, ajeno, enlace, `${afuera}-otra/x.pdf`].map(ruta => app.rutaDeLaApp(ruta)),
  ).toEqual([true, true, false, false, false]);
});
