// La obra terminó: se recibe, se liquida y, si el contrato se resolvió, se liquida con lo que se halló en ella.
import { readFileSync } from "node:fs";
import { beforeAll, expect, it } from "vitest";
import { conPermisoAcotado } from "../src/main/db/edicion/permisos";
import type { VentanaObra } from "../src/main/programa/ventana";
import { textoDePdf } from "../src/main/servicios/texto-pdf";
import { type EnMarcha, hasta, type Usuario, usuarioDe } from "./apoyo-programa";
import { programaDePrueba } from "./programa-de-prueba";

const { abrir } = programaDePrueba();
/**
 * One program and one user serve the three tests, which run in order and build on each other: the
 * work is finished and settled, then marked as resolved, then turned private. Moving a test
 * changes what the next one finds.
 */
let programa: EnMarcha;
let u: Usuario;

beforeAll(async () => {
  programa = await abrir();
  // The save dialog answers at once with the path the program proposes, so an export ends without
  // anyone choosing a file.
  programa.escritorio.dialogos.guardarArchivo = async (_, { propuesta }) => propuesta;
  u = await usuarioDe(programa, "Nueva obra");
  await u.clic("Abrir la Demo");
  await u.ve("Panel de obra");
  // Setup goes straight through the session and the engine, not the screens; the tests begin with
  // period 3 already closed.
  terminarObra(u.ventana);
});

const FECHA = "2026-07-05";

/** Ejecuta en el período 3 todo lo que faltaba, y lo cierra. */
function terminarObra({ sesion, motor }: VentanaObra): void {
  // A period is closed by first moving the cut-off to it. The expectation stops the setup here if
  // the engine refuses, instead of letting a later screen fail for no visible reason.
  const cerrar = (corte: number) => {
    sesion!.guardarFilas("proyecto", [{ id: "proyecto", corte }]);
    expect(motor!.cerrarPeriodo({ usuario: "Ana", fecha: FECHA })).toMatchObject({ ok: true });
  };
  cerrar(2);
  // Period 3 has no indices of its own yet, so those of period 2 are written again with per 3. The
  // id is left out because these are new rows, not edits of the old ones.
  const indices = sesion!.db.listado("reajuste_indice").filter(({ per }) => per === 2);
  sesion!.guardarFilas(
    "reajuste_indice",
    indices.map(({ num, formula, valor }) => ({ num, formula, valor, per: 3 })),
  );
  sesion!.guardarFilas("reajuste_tipo", [{ per: 3, tipo: "Definitivo" }]);
  sesion!.guardarFilas("entregables", [{ tipo: "Plano post construcción", numero: "PC-01", fecha: FECHA }]);
  sesion!.guardarFilas("proyecto", [{ id: "proyecto", corte: 3 }]);
  // The balances are read after the cut-off moves to 3. A line with a positive balance yields one
  // approved advance for exactly that balance, and the others yield an empty list that flatMap
  // drops. The index counts the skipped lines too, so refs may jump from FIN-0 to FIN-2 but do not
  // repeat.
  const avances = motor!.resultado().valorizacion.lineas.flatMap(({ cod, saldo }, i) =>
    Number(saldo) > 0
      ? [
          {
            ref: `FIN-${i}`,
            fecha: "2026-06-20",
            par: cod,
            cant: saldo,
            estado: "Aprobado",
            doc: "Planilla",
          },
        ]
      : [],
  );
  sesion!.guardarFilas("avances", avances);
  // Closing comes last, once the indices, their type, the deliverable and the advances are in
  // place.
  cerrar(3);
}

/** Las filas de la tabla de un bloque, con las cifras como números. */
const tabla = (titulo: string): Promise<(string | number)[][]> =>
  u.leer(`(() => {
    const bloque = [...document.querySelectorAll(".bloque")]
      .find(b => b.querySelector("h2").innerText.startsWith(${JSON.stringify(titulo)}));
    const valor = texto => /^-?[\\d,]+\\.\\d\\d$/.test(texto) ? Number(texto.replaceAll(",", "")) : texto;
    return [...bloque.querySelectorAll("tbody tr")].map(fila => [...fila.cells].map(c => valor(c.innerText.trim())));
  })()`);

/**
 * Serves both as text to wait for and as the beginning of the block heading that tabla looks up.
 */
const F01 = "Resumen de la liquidación (F-01)";
/**
 * Rounds to cents because adding decimals leaves residue: 0.1 + 0.2 gives 0.30000000000000004,
 * which would not equal the 0.3 read from the screen.
 */
const suma = (filas: readonly (string | number)[][], columna: number): number =>
  Math.round(filas.reduce((total, fila) => total + Number(fila[columna]), 0) * 100) / 100;

/** El texto del PDF que acaba de guardarse con ese nombre. */
const exportado = (nombre: string) =>
  hasta(`No se exportó «${nombre}».`, async () => {
    const avisos = await u.leer<string>("document.querySelector('.avisos').innerText");
    // The path is taken from the notice, up to the end of its line. While no notice names the file
    // the result is undefined, so nothing is read from disk before the program says it was saved.
    const ruta = [...avisos.matchAll(/PDF guardado: (.+)/g)].find(([, archivo]) => archivo!.includes(nombre));
    return ruta && textoDePdf(readFileSync(ruta[1]!));
  });

it("recibe la obra, la liquida y registra una sola vez el consentimiento, que no deshace un pago", async () => {
  await u.ir("Recepción");
  await u.celda("recepcion", "+", "f_recepcion");
  await u.escribir("15/07/2026");
  await u.teclas("Enter");
  await u.ve("15/07/2026");

  // El sustento se escribe mientras llega el recálculo del metrado.
  await u.celda("metrado-final", "01.01.02", "cant_final");
  await u.escribir("50");
  // Three tabs lead from the final quantity to the supporting note of the same row; the check on
  // sust below proves that the text landed there.
  await u.teclas("Tab", "Tab", "Tab");
  await u.escribir("Acta 7");
  await u.teclas("Enter");
  await u.celda("metrado-final", "01.01.03", "cant_final");
  // Enter also moves down a row, so the three quantities fall on 01.01.03, 01.01.04 and 01.01.05
  // without selecting those cells.
  for (const cantidad of ["130", "1150", "841.5"]) {
    await u.escribir(cantidad);
    await u.teclas("Enter");
  }
  await u.clic("Usar el valorizado acumulado donde falte");
  await u.clic("css:#dlg-aceptar");
  await u.ve("partidas con metrado final.");
  const finales = u.ventana.sesion!.db.listado("metrado_final");
  // The bulk fill must respect what was typed by hand: the first four rows keep their quantities,
  // and only the first has a note.
  expect(finales.slice(0, 4).map(({ par, cant_final, sust }) => [par, cant_final, sust])).toEqual([
    ["01.01.02", 50, "Acta 7"],
    ["01.01.03", 130, null],
    ["01.01.04", 1150, null],
    ["01.01.05", 841.5, null],
  ]);

  await u.ir("Liquidación");
  await u.ve(F01);
  const cuadro = await tabla(F01);
  const [neto, cobrado] = ["Neto de la liquidación", "Cobrado"].map(que => cuadro.find(([c]) => c === que)!);
  // The net of the settlement, in the sixth cell of its row, must match the third cell of the
  // collected row.
  expect(neto![5]).toBe(cobrado![2]);
  const partes = await tabla("F-01 por subpresupuesto");
  // The last row is the total. Taking it out with pop leaves only the parts in the list, so the
  // sums below do not count it twice.
  const obra = partes.pop()!;
  expect([1, 2, 3, 4, 5].map(columna => suma(partes, columna))).toEqual(obra.slice(1));
  // El título diría la diferencia.
  await u.ve("Conciliación con el saldo neto por cobrar del cálculo (S/)");

  await u.ir("Cierre");
  // Reopening asks for a reason and then for the word REABRIR, typed in the next field, before it
  // can be accepted.
  await u.clic("Reabrir último (P3)");
  await u.escribir("Faltaba una firma");
  await u.teclas("Tab");
  await u.escribir("REABRIR");
  await u.clic("css:#dlg-aceptar");
  // La pestaña se llama igual que el botón, que tarda en habilitarse.
  await u.clic("css:.acciones-barra .btn.primario");
  await u.clic("css:#dlg-aceptar");
  await u.ve("Período 3 cerrado y conservado.");
  await u.ir("Liquidación");
  await u.ve(F01);
  // Closing the period again without changing data must give the same table, cell by cell.
  expect(await tabla(F01)).toEqual(cuadro);

  await u.celda("liquidacion-tramite", "+", "f_presenta");
  await u.escribir("20/07/2026");
  await u.teclas("Enter");
  // The new row is now found by the date just entered, no longer by the plus sign.
  await u.celda("liquidacion-tramite", "20/07/2026", "estado");
  await u.escribir("Pagada");
  await u.teclas("Enter");
  await u.ve("Trámite: Pagada");
  const consentir = "Registrar el consentimiento por vencimiento del plazo";
  await u.clic(consentir);
  await u.clic("css:#dlg-aceptar");
  await u.ve("Liquidación consentida.");
  // Once consent is registered, its button has to disappear; otherwise it could be registered a
  // second time.
  await hasta("Se pide otra vez el consentimiento.", () =>
    u.leer(`!document.body.innerText.includes(${JSON.stringify(consentir)})`),
  );
  // The state was already Pagada when consent was given, and it must not go back to an earlier
  // one.
  await u.ve("Trámite: Pagada");
}, 240_000);

it("liquida un contrato resuelto con las cantidades de su constatación", async () => {
  // The state is set directly in the session; the screen opened next has to pick it up.
  u.ventana.sesion!.guardarFilas("proyecto", [{ id: "proyecto", estado_obra: "Resuelta" }]);
  await u.ir("Liquidación");
  await u.clic("Constatación física");
  await u.ve("Contrato resuelto");
  await u.celda("constatacion", "+", "fecha");
  await u.escribir("30/06/2026");
  await u.teclas("Enter");
  await u.ve("constatación del 30/06/2026");
  await u.clic("Precargar desde el contrato");
  await u.clic("css:#dlg-aceptar");
  await u.celda("inventario-obra", "01.01.02", "cant");
  // 46.35 goes to 01.01.02 and 121.85 to the row below, since Enter moves down. Both figures
  // replace preloaded ones and are later sought in the two PDFs.
  for (const cantidad of ["46.35", "121.85"]) {
    await u.escribir(cantidad);
    await u.teclas("Enter");
  }
  await u.ve("El inventario de las partidas");
  await u.clic("Acta de constatación");
  const acta = await exportado("Acta de constatación");
  // Goes back to the first tab, because the settlement is exported from there and not from the
  // inventory.
  await u.clic("css:.pestanas [role=tab]");
  await u.ve(F01);
  await u.clic("css:.cab-titulo .btn.primario");
  const liquidacion = await exportado("Liquidación");
  for (const cantidad of ["46.35", "121.85"]) {
    expect(acta).toContain(cantidad);
    expect(liquidacion).toContain(cantidad);
  }
}, 120_000);

/** Registros y plazos que solo rigen en las obras públicas. */
const SOLO_PUBLICO =
  /\bCUI\b|SEACE|Pladicop|hasta \d+ días|(INFOBRAS|12-B) hasta|a la Contraloría|en el Formato 08-A|Límite de|(de|según) la entidad/;

it("una obra privada no muestra plazos ni registros de las obras públicas", async () => {
  const sesion = u.ventana.sesion!;
  const privada = { regimen: "Privado", mgg_reaj: null };
  // The permitted fields come from the keys of the change itself, here regimen and mgg_reaj, so
  // permission and change cannot drift apart.
  const permiso = { doc: "Adenda 1", motivo: "Régimen", campos: Object.keys(privada) };
  conPermisoAcotado(sesion.db, permiso, () =>
    sesion.guardarFilas("proyecto", [{ id: "proyecto", ...privada }]),
  );
  // Pairs a screen with a text it shows in a private work. Waiting for that text ensures that the
  // right screen is on view before its content is examined.
  const lee = {
    Recepción: "Acta de conformidad",
    Liquidación: "(Privado)",
    "INFOBRAS y Formato 12-B": "no se aplican",
    "Ampliaciones de plazo": "según contrato",
    Modificaciones: "Documentos de modificación",
    Reajuste: "a cuenta (según contrato)",
    Cuaderno: "para revisión previa;",
  };
  for (const [pantalla, texto] of Object.entries(lee)) {
    await u.ir(pantalla);
    await u.ve(texto);
    const publico = SOLO_PUBLICO.exec(await u.leer<string>("document.querySelector('main').innerText"));
    // The screen name travels with the match, so a failure tells both where the public wording
    // appeared and which words they were.
    expect([pantalla, publico?.[0]]).toEqual([pantalla, undefined]);
  }
}, 120_000);
