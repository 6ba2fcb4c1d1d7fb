/*
 * Checks, against a keyring kept in a Map, that forgetting a server's access clears it from memory
 * and that the returned boolean tells whether it is gone from the keyring.
 */
import { expect, it } from "vitest";
import { ClavesNube, type Llavero } from "./clave";

const DIRECCION = "https://nube.empresa.example";
const ACCESO = { clave: "clave-de-ana", cuenta: { usuario: "ana", ia: true } };

const falla = () => Promise.reject(new Error("El llavero está bloqueado"));

it.each<[string, Partial<Llavero>, boolean]>([
  ["la borra", {}, true],
  ["falla al borrar", { borrar: falla }, false],
  ["dice que no la borró", { borrar: async () => false }, false],
  ["nunca la guardó", { guardar: falla, borrar: falla }, true],
])("al desconectar se sabe si la clave quedó en el llavero: %s", async (_caso, cambios, olvidada) => {
  const secretos = new Map<string, string>();
  // The row's changes are spread last, so they replace the working method of the same name. With
  // both failing, nothing was stored and forgetting still gives true.
  const claves = new ClavesNube(async () => ({
    leer: async origen => secretos.get(origen),
    guardar: async (origen, secreto) => void secretos.set(origen, secreto),
    borrar: async origen => secretos.delete(origen),
    ...cambios,
  }));
  await claves.guardar(DIRECCION, ACCESO);
  expect(await claves.olvidar(DIRECCION)).toBe(olvidada);
  expect(claves.clave(DIRECCION)).toBeNull();
});
