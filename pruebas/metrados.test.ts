// Medir una partida con teclado y portapapeles, como en una hoja de cálculo.
import { join } from "node:path";
import { beforeAll, expect, it } from "vitest";
import { type EnMarcha, hasta, type Usuario, usuarioDe } from "./apoyo-programa";
import { programaDePrueba } from "./programa-de-prueba";
import { obraEnDisco } from "./sesion-de-prueba";

const { carpeta, abrir } = programaDePrueba();
let programa: EnMarcha;
let u: Usuario;

const partida = (item: string, cod: string, desc: string, und: string) => ({
  item,
  tipo: "Partida",
  cod,
  desc,
  und,
});

beforeAll(async () => {
  const contratada = { item: "01.01", cod: "A01", desc: "Tarrajeo de muros", und: "m2", cbase: 100, pu: 20 };
  const ruta = await obraEnDisco(join(carpeta, "Muros.vantrel"), {
    proyecto: [{ id: "proyecto", inicio: "2026-01-01", plazo: 60, corte: 1, met_sectores: "Piso 1" }],
    contrato: [contratada, { ...contratada, item: "01.04", cod: "A04", desc: "Pintura de muros" }].map(
      linea => ({ ...linea, origen: "Base", doc: "C-1", fecha: "2025-12-01", estado: "Aprobado" }),
    ),
    partidas: [
      { item: "01", tipo: "Título", desc: "ARQUITECTURA" },
      partida("01.01", "A01", "Tarrajeo de muros", "m2"),
      partida("01.02", "A02", "Acero en columnas", "kg"),
    ],
    apu: [{ par: "A02", rec: "ACERO", met: "Cantidad", cant: 1 }],
  });
  programa = await abrir(ruta);
  u = await usuarioDe(programa, "Panel de obra");
  await u.ir("Metrados");
});

const metrados = () => u.ventana.sesion!.db.listado("metrados");
const filas = () => metrados().map(({ tipo, elem, oper }) => [tipo, elem, oper].filter(Boolean).join(" "));

it("un rango pegado se agrupa y descuenta, y se deshace de una vez", async () => {
  await u.celda("metrados-area", "+", "elem");
  await u.pegar("Primer piso\nEje A\t2\t6\t2.5\nVentana V-1\t-1\t1.2\t1");
  await u.ve("28.80 m2");
  expect(filas()).toEqual(["Grupo Primer piso", "Fila Eje A", "Fila Ventana V-1 Resta"]);
  await u.teclas("Control+z");
  await hasta("El pegado no se deshizo.", () => filas().length === 0);
});

it("un grupo copiado mide en su copia lo mismo, con sus veces y sus descuentos", async () => {
  await u.celda("metrados-area", "+", "elem");
  await u.pegar("Muros\nEje A\t2\t3\t1\nVano\t-1\t1\t1");
  await u.celda("metrados-area", "Muros", "veces");
  await u.escribir("3");
  await u.teclas("Enter");
  await u.ve("15.00 m2");
  await u.celda("metrados-area", "Muros", "elem");
  await u.teclas("Shift+ ", "Shift+ArrowDown", "Shift+ArrowDown", "Control+c");
  await u.celda("metrados-area", "+", "elem");
  await u.teclas("Control+v");
  await u.ve("30.00 m2");
  // Tampoco sale su subtotal hacia otra ventana o una hoja de cálculo, de donde puede volver.
  await u.clic("css:[aria-label='Buscar partida']");
  await u.teclas("Control+v");
  const pegado = await u.leer("document.activeElement.value");
  expect(pegado).toMatch(/^Muros 3 × 3 Eje A /);
  await u.teclas("Control+a", "Backspace");

  // La planilla de un avance no tiene sectores: sus columnas son otras.
  await u.ir("Avances");
  await u.celda("avances-periodo", "A04", "act");
  await u.clic("Avance con planilla");
  await u.celda("sust-avance-area", "+", "elem");
  await u.teclas("Control+v");
  await u.ve("Total: 15.00 m2");
  const { db, historial } = u.ventana.sesion!;
  // De uno en uno: otro más desharía lo de antes.
  while (db.listado("avances").length + filas().length > 0) {
    const pasos = historial.tamano;
    await u.teclas("Control+z");
    await hasta("No se deshizo lo pegado.", async () => historial.tamano < pasos);
  }
  await u.ir("Metrados");
  // El título se ve antes que la partida en que se estaba.
  await hasta("No se abrió la planilla.", () =>
    u.leer(`document.querySelector('[data-grid="metrados-area"]') !== null`),
  );
});

it("tras agregar una barra, lo que se escribe va a ella", async () => {
  await u.teclas("Alt+ArrowDown");
  await u.clic("Barra");
  await hasta("La barra nueva no se eligió.", () => u.leer(`document.querySelector(".gr-activa") !== null`));
  await u.escribir("Estribos");
  await u.teclas("Tab");
  await u.escribir("3/8");
  await u.teclas("Tab", "Tab");
  await u.escribir("20");
  await u.teclas("Tab");
  await u.escribir("1.5");
  await u.teclas("Enter");
  // 20 × 1.50 m × 0.56 kg/m
  await u.ve("16.80 kg");
  expect(filas()).toEqual(["Barra Estribos"]);

  // Lo que no es una barra entra por su peso, aunque se empiece por su nombre.
  await u.celda("metrados-acero", "+", "elem");
  await u.escribir("Alambre");
  await u.teclas("Tab");
  await u.celda("metrados-acero", "Alambre", "_parcial");
  await u.escribir("7");
  await u.teclas("Enter");
  await u.ve("23.80 kg");
  await u.teclas("Control+z", "Control+z");
  await hasta("No se deshizo.", () => filas().length === 1);
});

it("al eliminar un título se muestra el análisis de la partida en que quedó la celda", async () => {
  await u.ir("Partidas y APU");
  await u.celda("partidas", "A02", "cod");
  await u.ve("APU A02");
  await u.celda("partidas", "ARQUITECTURA", "desc");
  await u.clic("Eliminar las filas seleccionadas (Supr o clic · Ctrl+Z deshace)");
  await u.clic("css:#dlg-aceptar");
  await u.ve("APU A01");
  await u.teclas("Control+z");
  await u.ve("ARQUITECTURA");
});

it("lo que mide una partida eliminada se quita desde la Revisión", async () => {
  await u.ir("Partidas y APU");
  await u.celda("partidas", "A02", "cod");
  await u.clic("Eliminar las filas seleccionadas (Supr o clic · Ctrl+Z deshace)");
  await u.clic("css:#dlg-aceptar");
  await u.celda("partidas", "A01", "cod");
  await u.ir("Revisión");
  await u.clic(`${metrados()[0]!.ref} · Metrados`);
  await u.ve("Ninguna partida tiene el código A02");
  await u.clic("Eliminar lo que queda de A02");
  await u.ve("No queda nada con ese código.");
  expect(filas()).toEqual([]);
  // Se quitó de una vez, y vuelve de una vez.
  const lineas = () => u.ventana.sesion!.db.listado("apu").filter(({ par }) => par === "A02").length;
  expect(lineas()).toBe(0);
  await u.teclas("Control+z");
  await expect.poll(() => [filas().length, lineas()]).toEqual([1, 1]);
  await u.teclas("Control+y");
  await expect.poll(() => [filas().length, lineas()]).toEqual([0, 0]);
});

it("la planilla de un avance nuevo se llena sin volver al ratón", async () => {
  await u.ir("Avances");
  await u.celda("avances-periodo", "A01", "act");
  await u.clic("Avance con planilla");
  await u.ve("Planilla de metrado ejecutado");
  for (const medida of ["Eje A", "2", "3", "2.5"]) {
    await u.escribir(medida);
    await u.teclas("Tab");
  }
  // Con la celda siguiente abierta, la fila ya dice lo que mide.
  await u.teclas("F2");
  const suFila = () => u.leer(`document.querySelector("[data-grid^=sust-] .gr-fila-nueva").innerText`);
  await expect.poll(suFila).toContain("15.00");
  await u.teclas("Escape");
  const avances = () => u.ventana.sesion!.db.listado("avances").map(({ par, cant }) => [par, cant]);
  await expect.poll(avances).toEqual([["A01", 15]]);

  // Lo que le falta a una fila es una falla cuando se deja, y decirlo no mueve la hoja.
  const hoja = () =>
    u.leer<[number, number]>(`[
      document.querySelectorAll(".met-sustento :is(.met-error, .est-rev)").length,
      document.querySelector("[data-grid^=sust-]").getBoundingClientRect().top,
    ]`);
  const [, lugar] = await hoja();
  await u.teclas("ArrowDown");
  await u.escribir("Eje B");
  await u.teclas("Tab", "Tab");
  await u.escribir("3");
  await u.teclas("Tab");
  await u.leer("__vantrelVaciarPendientes()");
  await u.ve("Eje B — Parcial");
  expect(await hoja()).toEqual([0, lugar]);
  await u.teclas("ArrowDown");
  await u.ve("Corrija las filas por revisar.");
  const [avisos, despues] = await hoja();
  expect([avisos > 0, despues]).toEqual([true, lugar]);
});

it("si otra persona borra lo que se escribe, lo que se sigue tecleando no cae en otra fila", async () => {
  const { db } = u.ventana.sesion!;
  const pedir = (canal: string, pedido: object) =>
    u.leer(`vantrel.invoke("${canal}", ${JSON.stringify(pedido)})`);
  /** Como si llegara de la nube, y hasta que la página lo sabe. */
  const otroBorra = async (tabla: "avances" | "metrados" | "partidas", yaSeVe: string) => {
    await pedir("datos:borrar", { tabla, ids: [db.listado(tabla).at(-1)!.id] });
    await hasta(`La página no supo lo borrado de ${tabla}.`, () => u.leer(yaSeVe));
  };
  const escribir = async (...celdas: string[]) => {
    for (const celda of celdas) {
      await u.escribir(celda);
      await u.teclas("Tab");
    }
    await u.leer("__vantrelVaciarPendientes()");
  };
  /** Quien lee el aviso deja de teclear un momento. */
  const volverCon = async (tecla: string) => {
    await new Promise(seguir => setTimeout(seguir, 2100));
    await u.teclas(tecla);
  };
  const seEscribeEn = (hoja: string) =>
    hasta(`El foco no llegó a ${hoja}.`, () =>
      u.leer(`document.activeElement.closest('[data-grid="${hoja}"]') !== null`),
    );

  await u.celda("avances-periodo", "A04", "act");
  await u.escribir("60");
  await u.teclas("Enter");
  await u.clic("Otro avance con planilla");
  await seEscribeEn("sust-avance-area");
  await escribir("Eje A", "3");
  const { ref } = db.listado("avances").at(-1)!;
  await otroBorra("avances", `!document.querySelector(".ava-partida").innerText.includes("${ref}")`);
  await escribir("4.5");
  // Tampoco pulsa un botón de la planilla que quedó a la vista.
  await u.teclas("Enter");
  await escribir("7", "8");
  expect(db.listado("avances").map(({ cant }) => cant)).toEqual([15, 60]);
  await u.ve("Con una flecha o Tab vuelve a la hoja.");
  await volverCon("Tab");
  await seEscribeEn("avances-periodo");

  // Lo que uno mismo deshace, en cambio, deja el teclado en la hoja del mes.
  await u.clic("Otro avance con planilla");
  await seEscribeEn("sust-avance-area");
  await escribir("3");
  const cuantos = () => db.listado("avances").length;
  const hay = cuantos();
  while (cuantos() === hay) {
    // Otra vez antes de que se deshaga desharía también lo anterior.
    const { version } = db;
    await u.teclas("Control+z");
    await hasta("No se deshizo.", () => db.version !== version);
  }
  await seEscribeEn("avances-periodo");

  await pedir("datos:guardar", { tabla: "partidas", filas: [partida("01.03", "A03", "Zócalo", "m")] });
  await u.ir("Metrados");
  await seEscribeEn("metrados-area");
  await u.teclas("Alt+ArrowDown");
  await seEscribeEn("metrados-lin");
  await escribir("Eje B");
  await otroBorra("partidas", `document.querySelector('[data-grid="metrados-area"]') !== null`);
  await escribir("4.5", "7");
  expect(filas()).toEqual(["Fila Eje B"]);

  await u.celda("metrados-area", "+", "elem");
  await u.pegar("Eje C\t1\t2\t3\nEje D\t1\t4\t5");
  await u.ve("26.00 m2");
  await u.celda("metrados-area", "Eje D", "elem");
  await u.escribir("Eje E");
  await otroBorra(
    "metrados",
    `document.body.innerText.includes("6.00 m2") && !document.body.innerText.includes("26.00")`,
  );
  await escribir("", "4.5", "7");
  expect(filas()).toEqual(["Fila Eje B", "Fila Eje C"]);
  await volverCon("ArrowDown");
  expect(await u.leer(`document.querySelectorAll(".gr-activa").length`)).toBe(1);
  // Con las flechas se sigue donde se estaba.
  await u.celda("metrados-area", "Eje C", "elem");
  await otroBorra("metrados", `!document.body.innerText.includes("Eje C")`);
  await u.teclas("ArrowDown");
  expect(await u.leer(`document.querySelector(".gr-activa").dataset.campo`)).toBe("elem");
  // La que se llena en la línea nueva tampoco sigue como otra.
  await u.celda("metrados-area", "+", "elem");
  await escribir("Eje F");
  await u.ve("Eje F");
  await otroBorra("metrados", `!document.body.innerText.includes("Eje F")`);
  await escribir("4.5", "7");
  expect(filas()).toEqual(["Fila Eje B"]);
});
