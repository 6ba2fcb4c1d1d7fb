/*
 * Drives the bridge from both ends with no window behind it: requests enter through puente, what
 * it sends is collected in an array, and incoming messages are fed by hand through recibir. The
 * cases cover refused channels, replies matched by id, bytes sent ahead of their request, and
 * notices kept until someone subscribes.
 */
import { expect, it, vi } from "vitest";
import type { MensajeDePagina } from "./mensajes";
import { crearPuente } from "./puente";

function montar() {
  const enviados: MensajeDePagina[] = [];
  return { enviados, ...crearPuente({ enviar: m => enviados.push(m), mostrarCuadro: () => {} }) };
}

it.each([
  ["datos:otra", "datos:otra"],
  ["Datos:guardar", "Datos:guardar"],
  ["", ""],
  [42, "42"],
])("el canal %j se niega sin llegar al programa", async (canal, texto) => {
  const { puente, enviados } = montar();
  expect(await puente.invoke(canal as string)).toEqual({ ok: false, error: `Canal no permitido: ${texto}` });
  expect(enviados).toEqual([]);
});

it("cada respuesta vuelve a su petición", async () => {
  const { puente, enviados, recibir } = montar();
  const respuestas = [puente.invoke("app:info"), puente.invoke("obra:abrir", { modo: "lectura" })];
  expect(enviados).toEqual([
    { clase: "pedir", id: 1, canal: "app:info", datos: undefined },
    { clase: "pedir", id: 2, canal: "obra:abrir", datos: { modo: "lectura" } },
  ]);
  // Answered in reverse order, so a bridge that paired replies by arrival would swap the two
  // results.
  recibir({ clase: "respuesta", id: 2, respuesta: { ok: false, error: "No" } });
  recibir({ clase: "respuesta", id: 1, respuesta: { ok: true, data: 1 } });
  expect(await Promise.all(respuestas)).toEqual([
    { ok: true, data: 1 },
    { ok: false, error: "No" },
  ]);
});

it("los bytes van antes que su pedido, en trozos que juntos dan lo mismo", async () => {
  const { puente, enviados } = montar();
  // Longer than two chunks of 98,304 bytes, so it travels as 98,304 + 98,304 + 53,392. The
  // 251-value cycle does not divide a chunk evenly, so swapped chunks would show.
  const foto = Uint8Array.from({ length: 250_000 }, (_, i) => i % 251);
  void puente.invoke("galeria:agregar", { nombre: "a.jpg", bytes: foto, otro: new ArrayBuffer(0) });
  await vi.waitFor(() =>
    expect(enviados.at(-1)).toMatchObject({ clase: "pedir", datos: { nombre: "a.jpg" } }),
  );
  const trozos = enviados.flatMap(m => (m.clase === "bytes" && m.campo === "bytes" ? [m.trozo] : []));
  expect(trozos.length).toBeGreaterThan(1);
  expect(Buffer.from(trozos.join(""), "base64").equals(foto)).toBe(true);
});

it("los avisos esperan al primer oyente; las suscripciones son independientes", async () => {
  const { puente, recibir } = montar();
  const aviso = (texto: string) =>
    ({ clase: "evento", evento: "aviso", datos: { tipo: "ok", texto } }) as const;
  recibir(aviso("temprano"));
  const oyente = vi.fn();
  const terminar = puente.on("aviso", oyente);
  puente.on("aviso", oyente);
  // Saved notices go out in a microtask, by which time both subscriptions exist and each receives
  // the early one.
  await Promise.resolve();
  expect(oyente.mock.calls).toEqual([[aviso("temprano").datos], [aviso("temprano").datos]]);
  terminar();
  recibir(aviso("otro"));
  // Two early deliveries plus one from the subscription still active.
  expect(oyente).toHaveBeenCalledTimes(3);
  expect(() => puente.on("obra:otro", oyente)).toThrow("Evento no permitido: obra:otro");
  expect(Object.isFrozen(puente)).toBe(true);
});
