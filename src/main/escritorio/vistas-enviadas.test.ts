import { expect, test } from "vitest";
import { aplicarCambio } from "../../enlace/cambios";
import { VistasEnviadas } from "./vistas-enviadas";

const fila = (id: number, total = 0) => ({ id, total });
const lista = (n: number) => Array.from({ length: n }, (_, i) => fila(i));

test.each([
  ["nada", lista(5)],
  ["una fila cambiada", lista(5).with(2, fila(2, 9))],
  ["una insertada arriba y un total cambiado", [fila(0, 7), fila(99), ...lista(5).slice(1)]],
  ["una borrada", lista(5).toSpliced(1, 1)],
  ["el orden invertido", lista(5).reverse()],
  ["más filas y en otro orden", [...lista(7)].reverse()],
  ["vacía", []],
  ["filas repetidas", [fila(1), fila(1), fila(1)]],
])("la página recompone la vista con %s", (_, filas) => {
  const enviadas = new VistasEnviadas();
  const inicial = { _cab: { corte: 1 }, filas: lista(5) };
  const primera = aplicarCambio(undefined, JSON.parse(enviadas.cambio("v", inicial)));
  const ahora = { _cab: { corte: 2 }, filas };
  expect(aplicarCambio(primera, JSON.parse(enviadas.cambio("v", ahora)))).toEqual(ahora);
});

test("una fila insertada no reenvía las demás", () => {
  const enviadas = new VistasEnviadas();
  enviadas.cambio("v", lista(5000));
  expect(enviadas.cambio("v", [fila(-1), ...lista(5000)]).length).toBeLessThan(100);
});
