import { expect, it } from "vitest";
import { intentar, terminarIntento } from "./intento";

const frente = (nombre: string) => ({ accion: "guardar", tabla: "frentes", datos: { codigo: "F1", nombre } });

it("si la respuesta se perdió, repetir no crea otro registro, y corregir en el formulario cambia el que se creó", () => {
  terminarIntento(true);
  const primera = intentar(frente("Torre"), []);
  const creados = [{ id: primera.id }];
  expect(intentar(frente("Torre"), creados)).toEqual(primera);
  const corregida = intentar(frente("Torre Sur"), creados);
  expect(corregida.id).not.toBe(primera.id);
  expect(corregida.datos).toEqual({ codigo: "F1", nombre: "Torre Sur", id: primera.id });

  // Fuera de un formulario, otro contenido es otro registro.
  terminarIntento();
  const suelta = intentar(frente("Torre"), []);
  expect(intentar(frente("Casa"), [{ id: suelta.id }]).datos).not.toHaveProperty("id");
});
