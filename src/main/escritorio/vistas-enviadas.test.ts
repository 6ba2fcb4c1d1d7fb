/*
 * Plays both ends of the link: the sender writes each change as JSON, and the page side rebuilds
 * data that must equal what was sent. Some tests also cap the length of the text, which proves
 * that unchanged rows stayed behind. Call order matters, because each change is relative to what
 * the same sender recorded before.
 */
import { expect, test } from "vitest";
import { aplicarCambio } from "../../enlace/cambios";
import { crearPuente } from "../../enlace/puente";
import { Transporte } from "./transporte";
import { VistasEnviadas } from "./vistas-enviadas";

const fila = (id: number, total = 0) => ({ id, total });
const lista = (n: number) => Array.from({ length: n }, (_, i) => fila(i));

// The cases cover equal lengths, where rows are compared in place, and different lengths, where
// old positions are looked up too. With row 2 changed, the list travels as [0,2], the new row,
// then [3,2]: start and count of each kept run.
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
  // The new row is followed by the single run [0,5000], whatever the length of the list.
  expect(enviadas.cambio("v", [fila(-1), ...lista(5000)]).length).toBeLessThan(100);
});

test("una vista nueva no vuelve a llevar las listas que la página ya tiene", async () => {
  let largo = 0;
  const { puente, recibir } = crearPuente({ enviar: () => {}, mostrarCuadro: () => {} });
  const transporte = new Transporte(mensaje => {
    largo = String(mensaje).length;
    recibir(JSON.parse(String(mensaje)));
  });
  let pedidas = 0;
  const pedir = async (clave: string, datos: object) => {
    const respuesta = puente.invoke("calc:vista");
    transporte.respuesta(++pedidas, "calc:vista", { ok: true, data: { clave, datos } });
    expect(await respuesta).toEqual({ ok: true, data: { clave, datos } });
    return largo;
  };
  const codigos = Object.freeze(lista(900).map(({ id }) => `P-${id}`));
  const _cab = { corte: 1, listas: { partidas: codigos } };
  await pedir("apu:A", { _cab, filas: lista(2) });
  // No view starting with "ficha:" exists yet, so the change is measured against the last header
  // received, which already holds the 900 codes.
  expect(await pedir("ficha:A", { _cab: { ..._cab, corte: 2 }, ficha: null })).toBeLessThan(200);
  await pedir("ficha:B", { _cab, ficha: null, aviso: "Falta", partidas: [...codigos] });
  // This one starts from ficha:B, the latest with its prefix. Lists are compared by text, so a
  // fresh copy of the codes still counts as unchanged.
  expect(await pedir("ficha:C", { _cab, ficha: { cod: "C" }, partidas: [...codigos] })).toBeLessThan(200);
  // Without _cab this view leaves the remembered header alone; apu:B then starts from it and must
  // drop _error.
  await pedir("apu:A", { _error: "Sin obra" });
  await pedir("apu:B", { _cab: { ..._cab, corte: 3 }, filas: [] });
});

test("de la gestión de la obra solo viaja lo que cambió desde la última respuesta", async () => {
  const largos: number[] = [];
  const { puente, recibir } = crearPuente({ enviar: () => {}, mostrarCuadro: () => {} });
  const transporte = new Transporte(mensaje => {
    largos.push(String(mensaje).length);
    recibir(JSON.parse(String(mensaje)));
  });
  const partes = lista(500).map(Object.freeze) as object[];
  let pedidas = 0;
  for (const gestion of [
    { revision: 1, partes },
    { revision: 2, partes: [...partes, fila(501)] },
  ]) {
    const data = { gestion, vinculos: Object.freeze({ a: Object.freeze({ falta: false }) }) };
    const respuesta = puente.invoke("gestion:operar");
    transporte.respuesta(++pedidas, "gestion:operar", { ok: true, data });
    expect(await respuesta).toEqual({ ok: true, data });
  }
  expect(largos[1]).toBeLessThan(200);
});
