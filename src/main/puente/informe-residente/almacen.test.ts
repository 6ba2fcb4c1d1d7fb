/*
 * Exercises saving and rereading the report sections through an ObraSesion created anew before
 * each test. The shared helpers read period 7 back from the session's db on each call, so the
 * assertions see what was stored and cleaned, not the object that was passed in. The cases cover
 * partial saves, merging of lists edited by two people, defaults for options, and refusals. The
 * session is closed before its folder is deleted.
 */
import { rmSync } from "node:fs";
import { SEC_GENERAL } from "@marevia/shared/programa/informe-residente";
import { afterEach, beforeEach, expect, it } from "vitest";
import { contextoDePrueba } from "../../../../pruebas/sesion-de-prueba";
import { ObraSesion } from "../../db/sesion";
import { estadoSeccion, filasPeriodo, guardarSeccion, opcionesInforme } from "./almacen";

let raiz: string;
let sesion: ObraSesion;
beforeEach(async () => {
  const ctx = await contextoDePrueba();
  raiz = ctx.raiz;
  sesion = ObraSesion.nueva(ctx);
});
afterEach(async () => {
  await sesion.cerrar();
  rmSync(raiz, { recursive: true, force: true });
});

const estado = (clave: Parameters<typeof estadoSeccion>[1]) => estadoSeccion(filasPeriodo(sesion, 7), clave);
const opciones = () => opcionesInforme(filasPeriodo(sesion, 7), 7, { fecha: "2026-05-31", lugar: "Cusco" });

it("cada guardado cambia solo lo que nombra, y un período cerrado no cambia", () => {
  guardarSeccion(sesion, 7, "personal", { texto: "Doce obreros" });
  expect(estado("personal")).toMatchObject({ incluir: false, texto: "Doce obreros" });
  // The null cell comes back as "", the number 3 as "3", and the empty row is dropped. The text
  // from the first save survives because this change does not name it.
  guardarSeccion(sesion, 7, "personal", { incluir: true, tabla: [["Operario", null, 3], []] });
  expect(estado("personal")).toEqual({
    incluir: true,
    texto: "Doce obreros",
    tabla: [["Operario", "", "3"]],
    opciones: {},
  });
  expect(sesion.deshacer()).toBe("Informe del residente: personal y equipo en obra");
  // guardarSeccion has no check of its own for a closed period; the refusal comes out of the
  // session it saves through.
  sesion.aplicarOperacion("", { cierres: [{ per: 7, estado: "Cerrado" }] }, {});
  expect(() => guardarSeccion(sesion, 7, "personal", { texto: "" })).toThrow("El período está cerrado");
});

it("de una lista que otra persona cambió mientras se escribía queda lo de los dos", () => {
  const [ana, beto] = [["Probeta 7 días"], ["Probeta 28 días"]];
  guardarSeccion(sesion, 7, "calidad", { tabla: [["Probeta"], beto] });
  // This writer started from the "Probeta" row alone, so Beto's row, stored in between, counts as
  // someone else's addition and is kept.
  guardarSeccion(sesion, 7, "calidad", { tabla: [ana], antes: { tabla: [["Probeta"]] } });
  expect(estado("calidad").tabla).toEqual([ana, beto]);
  const excluir = (...ids: string[]) => ({ opciones: { excluir: ids }, antes: { excluir: [] } });
  guardarSeccion(sesion, 7, "ocurrencias", excluir("b"));
  guardarSeccion(sesion, 7, "ocurrencias", excluir("a"));
  expect(estado("ocurrencias").opciones).toEqual({ excluir: ["a", "b"] });
});

it("las opciones tienen un valor sensato y solo guardan lo que entienden", () => {
  expect(opciones()).toMatchObject({ numero: "07", fecha: "2026-05-31", fotosPorPagina: 4, indice: true });
  // Values that are not understood: the date is not ISO, 5 is not an accepted photo count, 0 is
  // not false, and "otra" is not a known option. Reading falls back to the defaults for the first
  // three.
  const dadas = { fecha: "31/05/2026", fotosPorPagina: 5, indice: 0, lugar: "Lima", otra: 1 };
  guardarSeccion(sesion, 7, SEC_GENERAL, { opciones: dadas });
  guardarSeccion(sesion, 7, SEC_GENERAL, { opciones: { numero: "7-A" } });
  expect(opciones()).toMatchObject({ numero: "7-A", fecha: "2026-05-31", fotosPorPagina: 4, lugar: "Lima" });
  expect(estado(SEC_GENERAL).opciones).not.toHaveProperty("otra");
});

// The key "toString" guards against taking a name inherited from Object for a section. Thirteen
// rows pass the limit of 200 and their cells sit exactly at 4000 characters, but together they
// hold 52,000, over the limit for the serialized table.
it.each([
  [0, "avance", {}, "Período no válido."],
  [7, "toString", {}, "Sección desconocida."],
  [7, "avance", { texto: "x".repeat(50_001) }, "El texto supera 50,000 caracteres."],
  [7, "trabajos", { tabla: Array(201).fill(["x"]) }, "La tabla admite hasta 200 filas."],
  [7, "trabajos", { tabla: Array(13).fill(["x".repeat(4000)]) }, "La tabla es demasiado larga."],
  [7, "avance", { opciones: [] }, "Opciones no válidas."],
])("período %s, %s: se rechaza", (per, clave, cambio, mensaje) => {
  expect(() => guardarSeccion(sesion, per, clave, cambio)).toThrow(mensaje);
});
