// Lo que se hace cien veces al día: buscar, escribir códigos, ir y volver, e imprimir.
import { mkdirSync, readdirSync } from "node:fs";
import { join } from "node:path";
import { beforeAll, beforeEach, expect, it } from "vitest";
import { type EnMarcha, sesionPagina, type Usuario, usuarioDe } from "./apoyo-programa";
import { obraGrande } from "./obra-grande";
import { programaDePrueba } from "./programa-de-prueba";
import { ServidorNube } from "./servidor-nube";
import { obraEnDisco } from "./sesion-de-prueba";

const { carpeta, abrir } = programaDePrueba();
const obras = join(carpeta, "Marevia", "Obras");
let programa: EnMarcha;
let u: Usuario;

// The generated work is written to disk first and the program starts with its path, so these tests
// skip the welcome screen. The folder has to exist before the file is created.
beforeAll(async () => {
  mkdirSync(obras, { recursive: true });
  const ruta = await obraEnDisco(
    join(obras, "Hospital.vantrel"),
    obraGrande({ partidas: 400, recursos: 60 }),
  );
  programa = await abrir(ruta);
  u = await usuarioDe(programa, "Panel de obra");
});
// Each test starts from the same screen, but the data, the scroll positions and the window are
// shared, so what one test writes is still there for the next.
beforeEach(() => u.ir("Partidas y APU"));

/**
 * Gives the grid and the label of the focused element, as in "partidas Filtrar Descripción".
 * Outside a grid the first word is "undefined", so a check by grid name fails instead of throwing.
 */
const enfocado = () =>
  u.leer<string>(
    `document.activeElement.closest("[data-grid]")?.dataset.grid + " " + document.activeElement.ariaLabel`,
  );
/**
 * Joins the header widths in one string, so a single comparison detects a change in any column.
 */
const anchos = (grilla: string) =>
  u.leer<string>(
    `[...document.querySelectorAll('[data-grid="${grilla}"] .slick-header-column')].map(c => c.offsetWidth).join(" ")`,
  );
/**
 * Combines the field, the row and the rounded vertical scroll of the active cell. Returning to the
 * right cell at another height therefore counts as a different place.
 */
const lugar = () =>
  u.leer<string>(`(activa => [activa.dataset.campo, activa.parentElement.dataset.row,
    Math.round(activa.closest(".slick-viewport").scrollTop)].join(" "))(document.querySelector('[data-grid="partidas"] .gr-activa'))`);
/** Un atajo con Ctrl y lo que le sigue, sin esperar a que la página atienda cada tecla. */
const deCorrido = async (atajo: string, texto: string) => {
  const { teclado } = u.manos;
  // The keys are sent without awaiting one before the next, and Control is released before the
  // text starts. Awaiting each would give the page time to move the focus and hide lost letters.
  const pulsadas = [teclado.down("Control"), teclado.down(atajo), teclado.up("Control")];
  await Promise.all([...pulsadas, ...[...texto].map(letra => teclado.down(letra))]);
};
const lineas = () => u.ventana.sesion!.db.listado("apu");

it("una pantalla de tabla se abre con el foco en ella, y Ctrl+F busca también lo que no está dibujado", async () => {
  // Puts the focus on a button outside the grids, so that finding it in the grid afterwards is the
  // work of the screen change.
  await u.leer(`document.querySelector('[title="Vista compacta"]').focus()`);
  await u.ir("Recursos");
  await expect.poll(enfocado).toContain("recursos");
  await u.teclas("Control+f");
  expect(await enfocado()).toContain("Buscar en la grilla");
  await u.ir("Partidas y APU");
  await expect.poll(enfocado).toContain("partidas");
  // The last item of a work of 400 is far below the drawn rows, so a search limited to the page's
  // own content would miss it.
  const ultima = u.ventana.sesion!.db.listado("partidas").findLast(({ tipo }) => tipo === "Partida")!;
  // The first pass leaves the cell untouched and the second leaves an edit half typed; the
  // shortcut must take the text to the filter in both cases.
  for (const aMedias of ["", "Muro"]) {
    await u.celda("partidas", "01.01.01", "desc");
    await u.escribir(aMedias);
    await deCorrido("f", String(ultima.desc));
    expect(await enfocado()).toBe("partidas Filtrar Descripción");
    await u.ve(String(ultima.item));
    // Hides the filters again, so that the next pass also has to open them.
    await u.clic("Mostrar u ocultar los filtros por columna (Ctrl+Mayús+L)");
  }
});

it("un recurso se elige por su nombre, y las columnas no se mueven al escribir", async () => {
  const antes = lineas().length;
  const recurso = u.ventana.sesion!.db.listado("recursos").findLast(({ tipo }) => tipo === "Material")!;
  await u.celda("apu", "+", "rec");
  // Measured with the new row already selected and before typing, so a later difference can only
  // come from the writing and the saving.
  const medidas = await anchos("apu");
  // Typed in capitals to prove that the search does not depend on case.
  await u.escribir(String(recurso.desc).toLocaleUpperCase("es"));
  await u.teclas("Enter");
  await expect.poll(() => lineas().length).toBe(antes + 1);
  // The name is what was typed, but the saved line must hold the resource's code.
  expect(lineas().at(-1)!.rec).toBe(recurso.cod);
  await u.ve("Revisar");
  expect(await anchos("apu")).toBe(medidas);
});

it("sin ratón, una partida está a pocas teclas de su análisis y de su metrado", async () => {
  await u.teclas("Control+Home", "ArrowDown", "ArrowDown", "Escape");
  let paradas = 0;
  // Counts the tabs up to the analysis and gives up at 12, so a focus trap ends in a failed
  // expectation and not in an endless loop.
  while (!(await enfocado()).startsWith("apu") && paradas < 12) {
    await u.teclas("Tab");
    paradas++;
  }
  expect(await enfocado()).toContain("apu");

  await u.ir("Metrados");
  await u.clic("css:[aria-label='Buscar partida']");
  const enArbol = () => u.leer<boolean>(`document.activeElement.matches(".met-nodo")`);
  // At most four tabs may separate the search box from the tree; the check after the arrows
  // confirms that the focus got there and stayed.
  for (let i = 0; i < 4 && !(await enArbol()); i++) await u.teclas("Tab");
  await u.teclas("ArrowDown", "ArrowDown");
  expect(await enArbol()).toBe(true);
  await u.teclas("Enter");
  await expect.poll(enfocado).toContain("metrados");
});

it("en una ventana angosta el importe de cada partida está a la vista, bajo su título", async () => {
  await u.ir("Partidas y APU");
  await u.celda("partidas", "01.01.01", "item");
  const pagina = sesionPagina(u.ventana);
  // The size is imposed on the page through the browser's debugging protocol, without resizing the
  // real window.
  const medidas = { width: 1024, height: 640, deviceScaleFactor: 1, mobile: false };
  await pagina.send("Emulation.setDeviceMetricsOverride", medidas);
  // Returns the right edges of the title, of a cell in that column and of the visible area. It
  // waits 200 ms after scrolling for the grid to settle, and rounds so that fractions of a pixel
  // do not matter.
  const lugares = (x: number) =>
    u.leer<number[]>(`new Promise(listo => {
      const hoja = document.querySelector('[data-grid="partidas"]');
      const visor = hoja.querySelector(".slick-viewport");
      visor.scrollLeft = ${x};
      setTimeout(() => listo(
        [".slick-header-column[data-id=parc]", ".gr-fila [data-campo=parc]"]
          .map(cual => Math.round(hoja.querySelector(cual).getBoundingClientRect().right))
          .concat(Math.round(visor.getBoundingClientRect().left + visor.clientWidth)),
      ), 200);
    })`);
  // Tries no scroll, a small one and an excessive one; the browser limits 5000 to the farthest
  // position there is.
  for (const x of [0, 60, 5000]) {
    const [titulo, celda, borde] = await lugares(x);
    expect(celda).toBe(titulo);
    expect(celda).toBeLessThanOrEqual(borde!);
  }
  // The window is shared with the tests that follow, so its normal size has to be restored.
  await pagina.send("Emulation.clearDeviceMetricsOverride");
});

it("al volver, la grilla está donde se dejó", async () => {
  await u.leer(`document.querySelector('[data-grid="partidas"] .gr-marco').focus()`);
  await u.teclas("Home", "PageDown", "PageDown", "ArrowRight", "ArrowRight");
  const dejado = await lugar();
  // El análisis llega un momento después que la celda.
  const cod = await u.leer<string>(
    `document.querySelector('[data-grid="partidas"] .gr-activa').parentElement.querySelector('[data-campo="cod"]').innerText`,
  );
  const partida = () => u.leer<string>(`document.querySelector(".apu-partida h2").innerText`);
  // Waits for the analysis to catch up before leaving; otherwise the return would be compared with
  // a panel still showing another item.
  await expect.poll(partida).toContain(cod);
  await u.ir("Recursos");
  await u.ir("Partidas y APU");
  await expect.poll(lugar).toBe(dejado);
  await expect.poll(partida).toContain(cod);
});

it("una página larga sigue donde se dejó al buscar otra pantalla y al volver, con la partida que se leía", async () => {
  await u.ir("Presupuesto");
  await u.ve("Sección 01.01");
  const lugares = () =>
    u.leer<string>(
      `[".pantalla", ".tramos-marco"].map(caja => document.querySelector(caja).scrollTop).join()`,
    );
  // Two boxes scroll here, the table frame and the screen around it, and both positions have to
  // survive.
  await u.leer(`document.querySelector(".tramos-marco").scrollTop = 6000;
    document.querySelector(".pantalla").scrollTop = 150`);
  // Reads the first cell of the rows found at three heights: 60 pixels below the top of the frame,
  // halfway, and 60 above the bottom.
  const aLaVista = () =>
    u.leer<string[]>(`(({ x, y, bottom }) => [y + 60, (y + bottom) / 2, bottom - 60]
      .map(alto => document.elementFromPoint(x + 20, alto).closest("tr")?.querySelector("td").innerText))
      (document.querySelector(".tramos-marco").getBoundingClientRect())`);
  // One item code among the three readings is enough to know that the rows at the new position
  // have been drawn.
  const partidas = expect.arrayContaining([expect.stringMatching(/^01\.0\d\.\d\d/)]);
  await expect.poll(aLaVista).toEqual(partidas);
  const [dejado, leidas] = [await lugares(), await aLaVista()];
  await u.teclas("Control+k", "Escape");
  expect(await lugares()).toBe(dejado);
  await u.ir("Recursos");
  await u.ir("Presupuesto");
  // El alto de lo que no se ha dibujado es aproximado: puede correrse alguna fila.
  const [primera, , ultima] = leidas as [string, string, string];
  await expect
    .poll(async () => {
      const [, enMedio] = await aLaVista();
      // Codes have fixed-width numbers, so comparing them as text follows their order: "01.02.05"
      // comes before "01.02.10". The row now in the middle must lie between the former top and
      // bottom ones, which tolerates a small shift.
      return enMedio !== undefined && primera < enMedio && enMedio < ultima;
    })
    .toBe(true);
});

it("con el teclado no se llega a una celda que la página dejó fuera de la vista", async () => {
  await u.ir("Programación valorizada");
  await u.celda("programa", "01.01.01", "ini");
  // True when the page header covers the top of the active cell by more than one pixel.
  const tapada = `document.querySelector(".cabecera").getBoundingClientRect().bottom >
    document.querySelector(".gr-activa").getBoundingClientRect().top + 1`;
  await u.leer(`document.querySelector(".pantalla").scrollTop = 400`);
  // Confirms that the cell really is hidden; without this, the check after the arrow key could
  // pass with nothing to correct.
  expect(await u.leer(tapada)).toBe(true);
  await u.teclas("ArrowDown");
  expect(await u.leer(tapada)).toBe(false);
});

it("«Aprobar» es de la versión del programa recién guardada, aunque antes se eligiera otra", async () => {
  await u.ir("Programación valorizada");
  await u.celda("programa", "01.01.01", "ini");
  await u.clic("Guardar como versión");
  // Selects V1 on purpose, so that saving again has to move the selection to V2 by itself.
  await u.celda("programa-versiones", "V1", "tipo");
  await u.clic("Guardar como versión");
  await expect
    .poll(() => u.leer(`document.querySelector('[data-grid="programa-versiones"] .gr-activa').innerText`))
    .toBe("V2");
  await u.clic("Aprobar");
  await u.ve("Se aprueba la versión V2");
  // Cancels the approval, since only the version named in the question matters here.
  await u.clic("Cancelar");
});

it("un PDF pregunta primero dónde, dice que se prepara y termina en su carpeta", async () => {
  await u.ir("Presupuesto");
  await u.clic("PDF");
  await u.ve("Preparando el PDF…");
  // El cuadro del programa está fuera del alcance de la página: se responde con el teclado.
  await new Promise(seguir => setTimeout(seguir, 800));
  await u.teclas("Enter");
  await u.ve("PDF guardado:");
  await u.ve("Mostrar en carpeta");
  // Requires exactly one file in the folder, so an earlier test that exported a report there would
  // break this one.
  expect(readdirSync(join(carpeta, "Marevia", "Reportes"))).toEqual([
    expect.stringContaining("- Presupuesto.pdf"),
  ]);
});

it("lo que se teclea tras agregar una fila a una tabla del informe va a ella", async () => {
  await u.ir("Informe del residente");
  await u.clic("Descripción de los trabajos ejecutados");
  await u.clic("Agregar fila");
  // Typed without clicking any cell: the text arrives only if adding the row also moved the focus
  // to it. The values show it in the third of four fields.
  await u.escribir("Eje A y B");
  const escritas = `[...document.querySelectorAll(".ir-libre textarea")].map(campo => campo.value)`;
  expect(await u.leer(escritas)).toEqual(["", "", "Eje A y B", ""]);
});

it("la pregunta al asistente no cae en la celda elegida, y al cerrarlo se sigue en ella", async () => {
  const servidor = new ServidorNube();
  // The account has the assistant enabled; its button is awaited below before the shortcut is
  // used.
  servidor.cuentas.set("clave", { usuario: "ana", ia: true });
  const acceso = JSON.stringify({ servidor: await servidor.escuchar(), clave: "clave" });
  await u.leer(`vantrel.invoke("sync:configurar", ${acceso})`);
  await expect
    .poll(() => u.leer(`document.querySelector('button[aria-label="Asistente"]') !== null`))
    .toBe(true);
  await u.celda("partidas", "01.01.01", "desc");
  // También con la celda abierta.
  await u.teclas("F2");
  // The question follows the shortcut with no pause, so its first letters would end up in the open
  // cell if the focus moved late.
  await deCorrido("Enter", "Qué falta");
  expect(await u.leer(`document.querySelector("#ia-pregunta").value`)).toBe("Qué falta");
  await u.teclas("Control+Enter");
  expect(await enfocado()).toContain("partidas");
  await servidor.cerrar();
});

it("lo tecleado en cuanto aparece un campo queda escrito", async () => {
  // Installed before the screen is opened, it writes as soon as the field enters the document. It
  // disconnects first so that it acts once, uses the prototype's setter to bypass one placed on
  // the element itself, and notes what the field holds after the event. The final 0 is just a
  // plain value to return.
  await u.leer(`new MutationObserver((_, vigia) => {
    const campo = document.querySelector("#pr-ubic");
    if (!campo) return;
    vigia.disconnect();
    Object.getOwnPropertyDescriptor(HTMLInputElement.prototype, "value").set.call(campo, "Av. Uno");
    campo.dispatchEvent(new InputEvent("input", { bubbles: true }));
    window.quedo = campo.value;
  }).observe(document.body, { childList: true, subtree: true }), 0`);
  await u.ir("Proyecto");
  await expect.poll(() => u.leer("window.quedo")).toBe("Av. Uno");
});
