/*
 * Checks which notices and requests `copiarAReajuste` produces for different replies from the
 * bridge double. The calls are not awaited, because one that opens a question stays pending until
 * somebody answers, and no test does.
 */
import { expect, it } from "vitest";
import { fijarEstado, leerEstado } from "../../../nucleo/estado";
import { asentar, bien, mal, ponerPuente } from "../../../nucleo/puente.doble";
import { copiarAReajuste } from "./acciones";
import type { DatosPolinomica } from "./propuesta";

it.each([
  ["la copia se anuncia", bien({ mensaje: "Fórmula copiada." }), [["ok", "Fórmula copiada."]]],
  [
    "un rechazo es un error",
    mal("Falta la fecha.", "operacion", "Sin fecha"),
    [["error", "Falta la fecha."]],
  ],
  [
    "si Reajuste ya tiene una fórmula se pregunta",
    mal("¿Reemplazar?", "operacion", "Reajuste con datos"),
    [],
  ],
])("%s", async (_, respuesta, avisos) => {
  // Notices live in shared state; without this reset, those of one case would show up in the next.
  fijarEstado({ avisos: [] });
  const puente = ponerPuente(() => respuesta);
  void copiarAReajuste({ reajusteConFormula: false } as DatosPolinomica);
  await asentar();
  expect(leerEstado().avisos.map(({ tipo, texto }) => [tipo, texto])).toEqual(avisos);
  // Even when the question appears, the replacing request has not been sent.
  expect(puente.pedidos).toEqual([["ops:copiarPolinomica", { reemplazar: false }]]);
});

it("con una fórmula en Reajuste no se copia nada sin preguntar antes", async () => {
  const puente = ponerPuente();
  void copiarAReajuste({ reajusteConFormula: true } as DatosPolinomica);
  await asentar();
  // The flag alone leads to the question, before the first request.
  expect(puente.pedidos).toEqual([]);
});
