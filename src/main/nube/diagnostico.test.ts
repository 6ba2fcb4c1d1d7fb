/*
 * Checks that names, paths, addresses, keys and e-mails are replaced in log lines, while periods
 * and dates stay readable.
 */
import { expect, it } from "vitest";
import { sinDatosPropios } from "./diagnostico";

it.each([
  ["ERROR Abrir /home/ana/Obras/Puente Nuevo.vantrel", "ERROR Abrir (ruta)"],
  ['WARN "C:\\Users\\Ana\\Obras\\Puente.vantrel" ocupado', 'WARN "(ruta)" ocupado'],
  ["fallo https://nube.empresa.pe/api?x=1 desde 192.168.1.20", "fallo (dirección) desde (dirección)"],
  ["Bearer abc.def-123 de ana@empresa.pe", "(clave) de (correo)"],
  ["obra Puente Nuevo II de Ana Ruiz", "obra (nombre) de (nombre)"],
  ["período 2/5 · 31/05/2026", "período 2/5 · 31/05/2026"],
])("«%s» se muestra «%s»", (linea, limpia) => {
  // The shorter project name comes before the longer one, and a null is included, to exercise the
  // sorting and the filtering.
  expect(sinDatosPropios(linea, ["Ana Ruiz", "Puente Nuevo", "Puente Nuevo II", null])).toBe(limpia);
});
