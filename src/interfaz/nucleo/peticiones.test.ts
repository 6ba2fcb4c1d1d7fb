/*
 * Sends requests through a fake bridge and checks both the returned value and the notices left in
 * the app state. That state outlives each test, so the notices are emptied before every one.
 */
import { beforeEach, expect, it } from "vitest";
import { fijarEstado, leerEstado } from "./estado";
import { registrarPendiente } from "./pendientes";
import { exportarPdf, guardarEnTabla, invocarConAviso, mostrarError } from "./peticiones";
import { bien, mal, ponerPuente } from "./puente.doble";

beforeEach(() => fijarEstado({ avisos: [] }));
const avisos = () => leerEstado().avisos.map(({ tipo, texto, detalle }) => [tipo, texto, detalle]);

// The message becomes the notice text and the list of fields its detail, one line per field.
it("un guardado rechazado por validación da un solo aviso con todos los campos", async () => {
  ponerPuente(() =>
    mal("Escriba un número.", "validacion", [
      { id: "1", campo: "precio", mensaje: "Escriba un número." },
      { id: "1", campo: "fecha", mensaje: "Fecha no válida", detalle: "dd/mm/aaaa" },
    ]),
  );
  expect(await guardarEnTabla("recursos", [{ id: "1", precio: "x" }])).toBe(false);
  expect(avisos()).toEqual([
    ["error", "Escriba un número.", "precio: Escriba un número.\nfecha: Fecha no válida dd/mm/aaaa"],
  ]);
});

it("un rechazo se va de la pantalla cuando se logra lo mismo, no otra cosa", async () => {
  // An x anywhere in the serialized data causes the rejection, so the valid requests must not
  // contain one.
  ponerPuente((_, datos) =>
    JSON.stringify(datos).includes("x") ? mal("Escriba un número.") : bien({ ids: ["1"] }),
  );
  await guardarEnTabla("recursos", [{ tipo: "Material", precio: "x", id: "1" }]);
  await guardarEnTabla("recursos", [{ id: "2", precio: 5 }]);
  await guardarEnTabla("recursos", [{ id: "1", desc: "Cemento" }]);
  // Saving precio in row 2 or desc in row 1 leaves the notice up. It goes when precio of row 1 is
  // saved, even without repeating tipo.
  expect(avisos()).toHaveLength(1);
  await guardarEnTabla("recursos", [{ id: "1", precio: 5 }]);
  expect(avisos()).toEqual([]);
});

it("un guardado con advertencias se cumple y las muestra", async () => {
  ponerPuente(() => bien({ ids: ["1"], avisos: [{ campo: "rec", mensaje: "No está en la lista" }] }));
  expect(await guardarEnTabla("apu", [{ rec: "0101" }])).toBe(true);
  expect(avisos()).toEqual([["aviso", "rec: No está en la lista", undefined]]);
});

it("cancelar el cuadro de guardar no anuncia un éxito", async () => {
  // A null answer means the user cancelled, so it is returned as it is and «Guardada» is not
  // shown.
  ponerPuente(() => bien(null));
  expect(await invocarConAviso("obra:guardarComo", {}, "Guardada")).toBeNull();
  expect(avisos()).toEqual([]);
});

it("no exporta un documento si lo que se está escribiendo no se pudo guardar", async () => {
  const puente = ponerPuente();
  const retirar = registrarPendiente({
    hayPendiente: () => true,
    vaciar: () => Promise.reject(new Error("Revise la celda que no se pudo guardar.")),
  });
  // Pending edits are flushed before the file is requested, so their failure leaves the bridge
  // without requests.
  await exportarPdf("valorizacion");
  // Withdrawn before the assertions, so that a failed one does not leave it registered for later
  // tests.
  retirar();
  expect(puente.pedidos).toEqual([]);
  // The «Preparando el PDF…» notice has been withdrawn too, leaving only the error.
  expect(avisos()).toEqual([["error", "Revise la celda que no se pudo guardar.", undefined]]);
});

// Only an ErrorIpc supplies a detail, so a plain Error leaves it undefined.
it("antepone qué se intentaba a un error cualquiera", () => {
  mostrarError(new Error("sin permiso"), "Logo");
  expect(avisos()).toEqual([["error", "Logo: sin permiso", undefined]]);
});
