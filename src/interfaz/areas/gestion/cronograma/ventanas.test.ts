/*
 * Checks the rules of the activity form and the way material quantities are written. The form
 * cases start from one sample activity and change a few of its values: the validation returns the
 * first problem as text, or an empty text when there is none. Other cases look at what is sent on
 * saving and at what an actual finish fills in by itself.
 */
import { actividadDePrueba, GestionDePrueba, LUNES } from "@marevia/shared/gestion/gestion-de-prueba";
import { expect, it } from "vitest";
import {
  type ActividadEditada,
  cambiosActividad,
  camposActividad,
  conSuFin,
  problemaActividad,
} from "./actividad";
import { formatoCantidadMaterial } from "./materiales";

const { g } = GestionDePrueba.conBase().obra;
const tarea = actividadDePrueba("A01", { desde: LUNES });
/**
 * The fields are built from the unchanged activity, and only the values under test come from the
 * edited copy.
 */
const revisar = (editada: ActividadEditada) => problemaActividad(camposActividad(g, tarea, LUNES), editada);

// A code made of spaces counts as empty. Where two fields are wrong, as with "frente" and
// "duracion", only the one that comes first is reported.
it.each([
  [{}, ""],
  [{ codigo: " ", nombre: "" }, "Complete el campo obligatorio «Código»."],
  [{ frente: "", duracion: "" }, "Seleccione una opción en «Frente»."],
  [{ cantidad: "" }, "Ingrese un valor numérico en «Cantidad de alcance»."],
  [
    { cantidad: 0 },
    "Escriba en «Cantidad de alcance» cuánto hace esta actividad. Si otras ya toman toda la partida, réstelo de ellas; si no avanza la partida, como un curado, quite su código y mídala en su propia unidad.",
  ],
  [{ duracion: "" }, "Ingrese un valor numérico en «Duración en días laborables»."],
  [{ desde: "" }, "Complete el campo obligatorio «No iniciar antes de»."],
])("con %o el formulario responde «%s»", (cambios, mensaje) => {
  expect(revisar({ ...tarea, ...cambios })).toBe(mensaje);
});

it("un resumen solo pide código y nombre", () => {
  const resumen = actividadDePrueba("R01", { resumen: true, frente: "", responsable: "", unidad: "" });
  expect(problemaActividad(camposActividad(g, resumen, LUNES), resumen)).toBe("");
});

it("se envía solo lo escrito, y una fecha escrita a mano restringe el inicio", () => {
  const libre = { ...tarea, sinRestriccion: true };
  expect(cambiosActividad(libre, { ...libre, nombre: "Zanja" })).toEqual({ nombre: "Zanja" });
  // Typing a date also switches off `sinRestriccion`; with the flag left on, the row would say
  // both that it has a start limit and that it has none.
  expect(cambiosActividad(libre, { ...libre, desde: "2026-03-09" })).toEqual({
    desde: "2026-03-09",
    sinRestriccion: false,
  });
});

it("quien anota el fin real no tiene que escribir también el 100 %", () => {
  const empezada = { ...tarea, inicioReal: LUNES, avanceDuracion: 40, restante: 3 };
  const [fin, terminada] = [{ finReal: LUNES }, { inicioReal: LUNES, avanceDuracion: 100, restante: "" }];
  // The finish completes progress to 100 and empties the remaining days. The milestone below had
  // no progress of its own, and gets its actual start from the finish.
  expect(conSuFin({ ...empezada, ...fin }, empezada)).toMatchObject(terminada);
  expect(conSuFin({ ...tarea, duracion: 0, ...fin }, tarea), "un hito").toMatchObject(terminada);
  // The 90 differs from the saved 40, so it was written by hand and is respected.
  expect(conSuFin({ ...empezada, ...fin, avanceDuracion: 90 }, empezada).avanceDuracion).toBe(90);
});

// Whole units round up, 12.01 to 13, but an excess of 1e-12 is calculation noise below the 1e-9
// tolerance and stays at 12. The unit is compared without spaces or capitals, and text in place of
// a number passes through untouched.
it.each([
  [12.01, "bls", "13"],
  [12.000_000_000_1, " Bolsa ", "12"],
  [1234.5, "m3", "1,234.50"],
  ["Revisar", "und", "Revisar"],
])("%s %s se pide como %s", (cantidad, unidad, texto) => {
  expect(formatoCantidadMaterial(cantidad, unidad)).toBe(texto);
});
