// La hoja del programa de verdad, con teclado, ratón y portapapeles.
import { mkdirSync } from "node:fs";
import { join } from "node:path";
import { beforeAll, beforeEach, expect, it } from "vitest";
import { type EnMarcha, sesionPagina, type Usuario, usuarioDe } from "./apoyo-programa";
import { programaDePrueba } from "./programa-de-prueba";
import { leerObra, obraEnDisco } from "./sesion-de-prueba";

/**
 * Exercises the resources sheet, and a few wider ones, through the keys, clicks and pastes a
 * person would use, then reads either the session or the page to see the result. The tests share
 * one program, one window and one work, and run in order: what one leaves stored is what the next
 * one finds. That is why many of them end with an undo, and why those that visit another screen
 * return to Recursos, where beforeEach needs to find the price of R1. The three rows added midway
 * stay until the end.
 */
const { carpeta, abrir } = programaDePrueba();
const obras = join(carpeta, "Marevia", "Obras");
const recurso = (cod: string, desc: string, precio: number) => ({
  cod,
  desc,
  tipo: "Material",
  und: "kg",
  precio,
  iu: "03",
});

let programa: EnMarcha;
let u: Usuario;

beforeAll(async () => {
  mkdirSync(obras, { recursive: true });
  const ruta = await obraEnDisco(join(obras, "A.vantrel"), {
    recursos: [recurso("R1", "Acero", 4.3), recurso("R2", "Alambre", 5.1)],
  });
  programa = await abrir(ruta);
  u = await usuarioDe(programa, "Panel de obra");
  await u.ir("Recursos");
});
beforeEach(() => u.celda("recursos", "R1", "precio"));

/**
 * The default is read at call time, once beforeAll has set u; another user can be passed to read a
 * second window. A null price joins as an empty text, so such a row ends in a space.
 */
const guardados = ({ ventana } = u) =>
  ventana.sesion!.db.listado("recursos").map(({ cod, desc, precio }) => [cod, desc, precio].join(" "));
const activa = () => u.leer(`document.querySelector(".gr-activa").dataset.campo`);

it("se escribe como en una hoja de cálculo", async () => {
  await u.escribir("4.85");
  await u.teclas("Enter");
  await u.escribir("5,25");
  await u.teclas("Tab");
  expect(await activa()).toBe("iu");
  // Left and up go from iu in R2 back to the price of R1. F2 edits the existing text, so removing
  // the last digit of 4.85 and typing 6 gives 4.86.
  await u.teclas("ArrowLeft", "ArrowUp", "F2", "End", "Backspace");
  await u.escribir("6");
  await u.teclas("Enter");
  // Enter moved down to R2, so this 99 is typed over 5.25 and Escape has to discard it.
  await u.escribir("99");
  await u.teclas("Escape", "Home");
  expect(await activa()).toBe("cod");
  await expect.poll(() => guardados()).toEqual(["R1 Acero 4.86", "R2 Alambre 5.25"]);
});

it("un valor no válido espera en su celda, con su mensaje, hasta que se corrige", async () => {
  await u.escribir("4.8o");
  await u.teclas("Enter");
  await u.ve("Escriba un número.");
  // Ctrl+S must leave the rejected text open for editing: Backspace then removes just the letter
  // o, and 4.8 becomes 4.87.
  await u.teclas("Control+s", "Backspace");
  await u.escribir("7");
  await u.teclas("Enter");
  await expect.poll(() => guardados()[0]).toBe("R1 Acero 4.87");
});

it("varias cifras pegadas dentro de una celda no se juntan en una sola", async () => {
  const antes = guardados();
  await u.teclas("F2");
  // Had the lines been run together, 102030 would have been accepted as a price; the error message
  // proves that they were not.
  await u.pegar("10\r\n20\r\n30\r\n");
  await u.teclas("Enter");
  await u.ve("Escriba un número.");
  await u.teclas("Escape");
  await u.celda("recursos", "R1", "desc");
  await u.teclas("F2");
  await u.pegar("Acero\r\ncorrugado\r\n");
  await u.teclas("Enter");
  // In a text column the two lines are joined with a space and replace the text that was there. A
  // single undo is enough to bring it back.
  await expect.poll(() => guardados()[0]).toBe(antes[0]!.replace("Acero", "Acero corrugado"));
  await u.teclas("Control+z");
  await expect.poll(() => guardados()).toEqual(antes);
});

it("escribe una fila nueva, pega otras, borra y deshace", async () => {
  await u.celda("recursos", "+", "cod");
  await u.escribir("R3");
  await u.teclas("Tab");
  await u.escribir("Clavos");
  await u.teclas("Enter");
  // The paste starts in the new line, at the first column. In 1,062.50 the comma separates
  // thousands, while in the 5,25 typed earlier it was the decimal mark.
  await u.pegar("R4\tArena\tMaterial\tm3\t1,062.50\r\nR5\tPiedra\tMaterial\tm3\t67.8\r\n");
  const pegadas = ["R3 Clavos ", "R4 Arena 1062.5", "R5 Piedra 67.8"];
  await expect.poll(() => guardados().slice(2)).toEqual(pegadas);
  await u.ve("5 registros");

  await u.clic("css:[data-grid=recursos] [aria-rowindex='3'] .gr-numfila");
  // Two of the five rows are deleted together, so three remain and slice(2) keeps the last. One
  // undo returns both.
  await u.teclas("Shift+ArrowDown", "Delete");
  await u.clic("Eliminar");
  await expect.poll(() => guardados().slice(2)).toEqual(["R5 Piedra 67.8"]);
  await u.teclas("Control+z");
  await expect.poll(() => guardados().slice(2)).toEqual(pegadas);
});

it("Ctrl+X copia y dice que lo elegido sigue en su lugar", async () => {
  const antes = guardados();
  await u.teclas("Control+x");
  await u.ve("Se copió y sigue aquí.");
  await u.celda("recursos", "R2", "precio");
  await u.teclas("Control+v");
  // The price is taken from the end because a description may contain spaces.
  const precio = antes[0]!.split(" ").at(-1);
  await expect.poll(() => guardados().slice(0, 2)).toEqual([antes[0], `R2 Alambre ${precio}`]);
  await u.teclas("Control+z");
  await expect.poll(() => guardados()).toEqual(antes);
});

it("las filas nuevas de un pegado que la búsqueda esconde se avisan", async () => {
  const antes = guardados();
  await u.clic("Buscar (Ctrl+F)");
  await u.escribir("acero");
  await u.celda("recursos", "R1", "precio");
  // The search shows R1, which takes the 8; the 9 and the 10 become new rows without the searched
  // word, hence the two hidden rows in the message.
  await u.pegar("8\n9\n10");
  await u.ve("Se guardaron 2 filas nuevas, pero la búsqueda o un filtro activo las ocultan");
  await u.teclas("Control+z");
  await expect.poll(() => guardados()).toEqual(antes);
  // Three clicks select the whole search text so that Backspace clears it. Left in place, it would
  // hide rows from the tests that follow.
  await u.clic("Buscar (Ctrl+F)", { veces: 3 });
  await u.teclas("Backspace");
  await u.ve("Alambre");
});

it("Escape y Tab llevan a los botones de la pantalla con las filas elegidas", async () => {
  await u.teclas("Shift+ArrowDown", "Escape");
  const foco = () => u.leer<string>("document.activeElement.title + document.activeElement.innerText");
  // The number of Shift+Tab presses depends on the buttons before this one, so it goes on until
  // the focus reaches it, with twenty as the limit. The question about two rows then proves that
  // the selection outlived the change of focus.
  for (let i = 0; i < 20 && !(await foco()).includes("Eliminar filas"); i++) await u.teclas("Shift+Tab");
  await u.teclas("Enter");
  await u.ve("¿Eliminar 2 filas");
  await u.teclas("Escape");
});

it("tras Escape, un clic devuelve Tab a la hoja", async () => {
  await u.teclas("Escape");
  await u.celda("recursos", "R1", "precio");
  await u.teclas("Tab");
  expect(await activa()).toBe("iu");
});

it("Ctrl+S dentro de una celda guarda también lo que se está escribiendo", async () => {
  await u.escribir("4.99");
  await u.teclas("Control+s");
  await u.ve("Obra guardada.");
  // The price is read from the file on disk, not from the open session, which would have it even
  // without a completed save.
  const precio = await leerObra(u.ventana.sesion!.ruta!, ({ db }) => db.listado("recursos")[0]!.precio);
  expect(precio).toBe(4.99);
});

it("mientras se escribe ninguna columna se mueve, y al salir cada una mide lo que sus datos", async () => {
  const bordes = () =>
    u.leer<string>(
      `[...document.querySelectorAll("[data-grid=recursos] .slick-header-column")].map(t => t.offsetLeft).join()`,
    );
  const antes = await bordes();
  await u.escribir("123456789.12");
  await u.teclas("Enter");
  await u.ve("123,456,789.12");
  // The longer number is already on show, yet the column edges have not moved; they change once
  // the click on the search leaves the sheet.
  expect(await bordes()).toBe(antes);
  await u.clic("Buscar (Ctrl+F)");
  await expect.poll(bordes).not.toBe(antes);
  await u.celda("recursos", "R1", "precio");
  await u.teclas("Control+z");
});

it("el primer registro deja lugar al segundo, y un estado que no cabe se lee entero con el ratón", async () => {
  const filas = () =>
    u.leer<string>(
      `[...document.querySelectorAll("[data-grid=garantias] .gr-numfila")].slice(1).map(n => n.innerText).join()`,
    );
  await u.ir("Garantías");
  await u.celda("garantias", "+", "tipo");
  await u.escribir("Fiel cumplimiento");
  await u.teclas("Tab");
  await u.celda("garantias", "Fiel cumplimiento", "est");
  const elegida = (dato: "innerText" | "title") =>
    u.leer<string>(`document.querySelector("[data-grid=garantias] .gr-activa").${dato}`);
  await expect.poll(() => elegida("title")).toMatch(/^Revisar: /);
  expect(await elegida("innerText")).toBe("Revisar");
  await u.teclas("ArrowDown");
  await expect.poll(filas).toBe("1,+");
  await u.escribir("Adelanto directo");
  await u.teclas("Tab");
  await u.clic("css:h1");
  await expect.poll(filas).toBe("1,2,+");
  // Two rows were created, so two undos are needed.
  await u.teclas("Control+z", "Control+z");
  await u.ir("Recursos");
});

it("al desplazar una hoja ancha, cada título sigue sobre su columna", async () => {
  await u.ir("Modificaciones");
  await u.celda("modif-docs", "+", "cod");
  // The wait gives the sheet time to redraw after the scroll before both horizontal positions are
  // measured.
  const lugares = await u.leer<number[]>(`new Promise(listo => {
    const hoja = document.querySelector('[data-grid="modif-docs"]');
    hoja.querySelector(".slick-viewport").scrollLeft = 500;
    setTimeout(() => listo(
      [".slick-header-column[data-id=cgr_res]", ".gr-fila [data-campo=cgr_res]"]
        .map(cual => Math.round(hoja.querySelector(cual).getBoundingClientRect().x)),
    ), 200);
  })`);
  expect(lugares[0]).toBe(lugares[1]);
  // La fila siguiente se empieza viendo sus primeras columnas.
  await u.celda("modif-docs", "+", "cgr_res");
  await u.escribir("Autoriza");
  await u.teclas("Enter");
  const corrida = `document.querySelector('[data-grid="modif-docs"] .slick-viewport').scrollLeft`;
  // Autoriza was typed in a column that needed scrolling; after Enter, the scroll must be back at
  // zero.
  await expect.poll(() => u.leer(corrida)).toBe(0);
  await u.teclas("Control+z");
  await u.ir("Recursos");
});

it("al ensanchar la ventana, cada título sigue sobre su columna", async () => {
  // Returns the width of the sheet and the distance between the right edges of the price title and
  // its cell, where zero means aligned.
  const desvios = async (width: number) => {
    const tamano = { width, height: 768, deviceScaleFactor: 1, mobile: false };
    await sesionPagina(u.ventana).send("Emulation.setDeviceMetricsOverride", tamano);
    return u.leer<number[]>(`new Promise(listo => setTimeout(() => {
      const hoja = document.querySelector('[data-grid="recursos"]');
      const derecha = cual => hoja.querySelector(cual + "[data-campo=precio]").getBoundingClientRect().right;
      listo([hoja.clientWidth, Math.round(derecha(".slick-header-column") - derecha(".gr-fila > "))]);
    }, 200))`);
  };
  const [antes] = await desvios(1500);
  // Justo lo que miden los bordes de un título.
  expect(await desvios(1511)).toEqual([antes! + 11, 0]);
  // Without this the emulated size would remain for the next test.
  await sesionPagina(u.ventana).send("Emulation.clearDeviceMetricsOverride");
});

it("lo copiado en una ventana se pega en la de otra obra", async () => {
  await u.ve("5 registros");
  await u.teclas("Control+a", "Control+c");
  await programa.app.abrirObra(programa.app.nuevaVentana(), await obraEnDisco(join(obras, "B.vantrel")));
  // The index 1 selects the second window of the same program, so both share one clipboard while
  // each has its own session.
  const otro = await usuarioDe(programa, "Panel de obra", 1);
  await otro.ir("Recursos");
  await otro.celda("recursos", "+", "cod");
  await otro.teclas("Control+v");
  await expect.poll(() => guardados(otro)).toEqual(guardados());
});
