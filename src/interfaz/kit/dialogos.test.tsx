/*
 * Runs operarConPermiso through its question loop without a DOM: a fake bridge replies,
 * VeloDialogo is rendered to static markup to read the open question, and the captured button
 * props serve to accept it. The question changes while it is open, and the request finally sent
 * must match the last one accepted.
 */
import { renderToStaticMarkup } from "react-dom/server";
import { expect, it, vi } from "vitest";
import { asentar, bien, ponerPuente } from "../nucleo/puente.doble";
import type { Boton } from "./Boton";
import { operarConPermiso, VeloDialogo } from "./dialogos";

type PropsBoton = Parameters<typeof Boton>[0];
/**
 * Hoisted because vi.mock runs before the imports; static markup has no events, so onClick is
 * called from here.
 */
const botones = vi.hoisted(() => new Map<string | undefined, PropsBoton>());
vi.mock("./Boton", () => ({
  Boton: (props: PropsBoton) => {
    botones.set(props.id, props);
    return null;
  },
}));

it("un doble clic no repite la operación; pedirla de nuevo después, sí", async () => {
  const { pedidos } = ponerPuente(() => bien({ ok: true }));
  const cargar = () => operarConPermiso("gastos:operar", { op: "plantilla" }, "Cargar rubros");
  expect(await Promise.all([cargar(), cargar()])).toEqual([{ ok: true }, null]);
  await cargar();
  expect(pedidos).toHaveLength(2);
});

it.each([
  ["nada", ["Quedan 60,500"], "Quedan 60,500"],
  ["otro importe", ["Quedan 60,500", "Quedan 61,500"], "Quedan 61,500"],
  ["dos veces otro importe", ["Quedan 60,500", "Quedan 61,500", "Quedan 60,500"], "Quedan 60,500"],
  ["lo que ya no hay que preguntar", ["Quedan 60,500", ""], undefined],
])("se hace lo último que se aceptó: con la pregunta abierta llega %s", async (_, preguntas, aceptada) => {
  const porLlegar = [...preguntas];
  let confirmar = porLlegar.shift();
  const { pedidos } = ponerPuente((_canal, datos) =>
    bien(
      confirmar && !(datos as { confirmado?: true }).confirmado
        ? { ok: false, confirmar, lineas: [1] }
        : { ok: true, mensaje: confirmar },
    ),
  );
  const opciones = { devolver: ["lineas"] };
  const operada = operarConPermiso("contrato:oferta", {}, "Oferta", "Aplicar", opciones);
  for (const pregunta of preguntas.filter(Boolean)) {
    await asentar();
    expect(renderToStaticMarkup(<VeloDialogo />)).toContain(pregunta);
    // The question changes before the click, so accepting 60,500 brings back 61,500 and asks
    // again. With the list used up the last one stays; ?? lets "" through, meaning nothing left to
    // ask.
    confirmar = porLlegar.shift() ?? confirmar;
    botones.get("dlg-aceptar")!.onClick!({} as never);
  }
  expect(await operada).toMatchObject({ ok: true, mensaje: aceptada ?? "" });
  // With "" the repeated request already succeeds, so confirmado is never sent.
  const ultimo = aceptada ? { lineas: [1], confirmado: true } : { lineas: [1] };
  expect(pedidos.at(-1)).toEqual(["contrato:oferta", ultimo]);
});
