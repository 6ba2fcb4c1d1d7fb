/*
 * Checks the order in which tipoAdjunto decides: image MIME type, known extension, raw extension,
 * generic label.
 */
import { expect, it } from "vitest";
import { tipoAdjunto } from "./Sustentos";

it.each([
  ["image/jpeg", "foto", "Imagen"],
  [null, "plano.DWG", "Plano"],
  ["application/json", "datos.json", "JSON"],
  [null, "acta", "Archivo"],
])("%s, %s", (mime, nombre, tipo) => expect(tipoAdjunto(mime, nombre)).toBe(tipo));
