/*
 * Drives explorar over a real temporary folder tree, with a scripted page standing where the
 * window would be. Each scripted action answers one question, whether a folder listing or a
 * replacement prompt, so a test reads as the user's clicks and typed names in order. The
 * assertions then look at the path that comes back, or null on cancelling.
 */
import { existsSync, mkdirSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, beforeAll, expect, it } from "vitest";
import type { Cuadro, RespuestaCuadro } from "../../enlace/mensajes";
import type { PedidoArchivo } from "./cuadros-sistema";
import { explorar } from "./explorador";
import type { PaginaNavegador } from "./pagina";

const raiz = mkdtempSync(join(tmpdir(), "explorador-"));
beforeAll(() => {
  mkdirSync(join(raiz, "obras"));
  for (const nombre of ["Puente.vantrel", "notas.txt"]) writeFileSync(join(raiz, "obras", nombre), "");
});
afterAll(() => rmSync(raiz, { recursive: true }));

type Accion = string | RespuestaCuadro;

/** Elige con estas acciones; un texto es el elemento de la lista que se pulsa. */
function elegir(pedido: Partial<PedidoArchivo>, ...acciones: Accion[]): Promise<string | null> {
  const preguntar = async ({ lista = [] }: Cuadro): Promise<RespuestaCuadro> => {
    // An entry the list doesn't offer gives index -1, which explorar treats as no entry pressed,
    // leaving button 0 to decide.
    const accion = acciones.shift()!;
    return typeof accion === "string" ? { boton: 0, elemento: lista.indexOf(accion) } : accion;
  };
  const filtros = [{ nombre: "Obras", extensiones: ["vantrel"] }];
  const completo: PedidoArchivo = { clase: "abrir", titulo: "Abrir", inicio: raiz, filtros, ...pedido };
  return explorar({ preguntar } as unknown as PaginaNavegador, completo);
}

it("abre recorriendo carpetas y solo ofrece lo que admite el filtro", async () => {
  expect(await elegir({}, "obras/", "../", "obras/", "Puente.vantrel")).toBe(
    join(raiz, "obras", "Puente.vantrel"),
  );
  // The filter hides notas.txt, so no entry matches; when opening, button 0 is Cancelar and the
  // result is null.
  expect(await elegir({}, "obras/", "notas.txt", { boton: 0 })).toBeNull();
});

it("al guardar confirma el reemplazo y no sale de la carpeta por el nombre", async () => {
  const guardar = { clase: "guardar", inicio: join(raiz, "obras", "Puente.vantrel") } as const;
  const nombre = (texto: string): RespuestaCuadro => ({ boton: 0, nombre: texto });
  const [reemplazar, cancelar] = [{ boton: 0 }, { boton: 1 }];
  expect(await elegir(guardar, nombre("Puente.vantrel"), cancelar, nombre("../Canal.vantrel"))).toBe(
    join(raiz, "obras", "Canal.vantrel"),
  );
  expect(await elegir(guardar, nombre("Puente.vantrel"), reemplazar)).toBe(guardar.inicio);
  expect(await elegir(guardar, nombre(" "), cancelar)).toBeNull();
  // "Puente" completes to the existing Puente.vantrel, so a prompt appears and is declined; the
  // dots in "I.E. N° 5" don't count as an extension.
  expect(await elegir(guardar, nombre("Puente"), cancelar, nombre("I.E. N° 5"))).toBe(
    join(raiz, "obras", "I.E. N° 5.vantrel"),
  );
});

it("crea la carpeta escrita", async () => {
  const elegida = await elegir({ clase: "carpeta" }, { boton: 0, nombre: "SEACE" });
  expect([elegida, existsSync(elegida!)]).toEqual([join(raiz, "SEACE"), true]);
});
