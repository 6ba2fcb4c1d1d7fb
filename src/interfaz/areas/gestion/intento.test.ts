/*
 * Exercises retries after a lost response: when a repeat keeps its id, when a correction edits the
 * record already created, and when a save must stop because someone else changed the same field.
 * Attempts and the form flag live in module state, so each test first calls terminarIntento(true).
 * A document holding a record with an attempt's id plays the case where the operation did arrive.
 */
import { gestionVacia } from "@marevia/shared/gestion/modelo";
import { expect, it } from "vitest";
import { exigirSinCambios, intentar, terminarIntento } from "./intento";

const frente = (nombre: string) =>
  ({ accion: "guardar", tabla: "frentes", datos: { codigo: "F1", nombre } }) as const;
const reserva = (cantidad: number) => ({ accion: "reservar", datos: { cantidad } });
const vacia = gestionVacia();
const con = (lista: "frentes" | "reservas", { id }: { id: string }) => ({ ...vacia, [lista]: [{ id }] });

it("si la respuesta se perdió, repetir no crea otro registro, y corregir en el formulario cambia el que se creó", () => {
  terminarIntento(true);
  const primera = intentar(frente("Torre"), vacia);
  const creados = con("frentes", primera);
  expect(intentar(frente("Torre"), creados)).toEqual(primera);
  const corregida = intentar(frente("Torre Sur"), creados);
  expect(corregida.id).not.toBe(primera.id);
  expect(corregida.datos).toEqual({ codigo: "F1", nombre: "Torre Sur", id: primera.id });

  // También si lo corregido se envió sin conexión, y se repite.
  terminarIntento(true);
  // The correction is first sent with no created record in view, so it carries no datos.id. Once
  // the record appears, that attempt cannot be reused as it is, and a new operation is built with
  // the record's id.
  const antes = intentar(frente("Torre"), vacia);
  intentar(frente("Torre Sur"), vacia);
  expect(intentar(frente("Torre Sur"), con("frentes", antes)).datos.id).toBe(antes.id);

  // Fuera de un formulario, otro contenido es otro registro.
  terminarIntento();
  const suelta = intentar(frente("Torre"), vacia);
  expect(intentar(frente("Casa"), con("frentes", suelta)).datos).not.toHaveProperty("id");
});

it("lo que no se edita no se registra otra vez con otra cantidad si el primero sí llegó", () => {
  terminarIntento(true);
  const primera = intentar(reserva(3), vacia);
  expect(() => intentar(reserva(4), con("reservas", primera))).toThrow("sí quedó registrado");
  expect(intentar(reserva(4), vacia).id).not.toBe(primera.id);
});

it.each([
  ["nadie más lo cambió", "Torre", true],
  ["lo que hay es de su propio intento", "Torre Sur", true],
  ["otra persona puso algo entre tanto", "Casa", false],
])("tras un corte, guardar otra vez sigue si %s", (_, hay, sigue) => {
  const conNombre = (nombre: string) =>
    ({ ...vacia, frentes: [{ id: "f", codigo: "F1", nombre }] }) as unknown as typeof vacia;
  const pedida = (nombre: string) =>
    ({ accion: "guardar", tabla: "frentes", datos: { id: "f", nombre } }) as const;
  // Known values are Torre (before), Torre Sur (own attempt) and Torre Norte (being saved). Casa
  // matches none of them, so it must be someone else's.
  terminarIntento(true);
  intentar(pedida("Torre Sur"), conNombre("Torre"));
  const guardar = () => exigirSinCambios(pedida("Torre Norte"), conNombre("Torre"), conNombre(hay));
  if (sigue) expect(guardar).not.toThrow();
  else expect(guardar).toThrow("Otra persona cambió lo mismo");
});
