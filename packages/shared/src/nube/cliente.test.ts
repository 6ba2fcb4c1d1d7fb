import { expect, it, vi } from "vitest";
import { ApiError, MSG_SIN_RED, NubeClient } from "./cliente";

const json = (cuerpo: unknown, status = 200) =>
  new Response(JSON.stringify(cuerpo), { status, headers: { "content-type": "application/json" } });

/** Lo que da el servidor a cada clave que se le envía. */
function cliente(responder: (clave: string) => Response, claves: readonly (string | null)[] = ["a"]) {
  const enviadas: string[] = [];
  const conexion = async (_: unknown, opciones?: RequestInit) => {
    const clave = new Headers(opciones?.headers).get("authorization")!.slice("Bearer ".length);
    enviadas.push(clave);
    return responder(clave);
  };
  const pendientes = [...claves];
  const token = async () => pendientes.shift() ?? null;
  return { nube: new NubeClient("https://nube", conexion as typeof fetch, token, 50), enviadas };
}

it.each([
  ["la página de un hotel", () => new Response("<html>", { headers: { "content-type": "text/html" } })],
  ["un JSON a medias", () => new Response("{", { headers: { "content-type": "application/json" } })],
  [
    "un fallo que cita la cabecera",
    () => {
      throw new TypeError("Bearer a is an invalid header value");
    },
  ],
])("%s cuenta como falta de conexión, y el mensaje no dice nada más", async (_, responder) => {
  const { nube } = cliente(responder);
  const fallo = await nube.get("/x").catch(error => error);
  expect(fallo).toBeInstanceOf(ApiError);
  expect([fallo.codigo, fallo.message, fallo.cause]).toEqual(["red", MSG_SIN_RED, undefined]);
});

it("la página de error de lo que hay delante del servidor dice qué pasó", async () => {
  const { nube } = cliente(
    () => new Response("<html>", { status: 413, headers: { "content-type": "text/html" } }),
  );
  await expect(nube.get("/x")).rejects.toMatchObject({
    codigo: "red",
    message: expect.stringContaining("(413)"),
  });
});

it("con la clave vencida prueba una vez la nueva, nunca la misma", async () => {
  const soloB = (clave: string) => (clave === "b" ? json({ bien: 1 }) : json({ codigo: "sesion" }, 401));
  const renovada = cliente(soloB, ["a", "b"]);
  expect(await renovada.nube.get("/x")).toEqual({ bien: 1 });
  const igual = cliente(soloB, ["a", "a"]);
  await expect(igual.nube.get("/x")).rejects.toMatchObject({ status: 401, codigo: "sesion" });
  expect([renovada.enviadas, igual.enviadas]).toEqual([["a", "b"], ["a"]]);
});

it("un rechazo llega con su código, su frase y su detalle", async () => {
  const cuerpo = { codigo: "bloqueado", mensaje: "Lo edita otro.", detalle: { por: "luis" } };
  const { nube } = cliente(() => json(cuerpo, 409));
  const { codigo, mensaje, detalle } = cuerpo;
  await expect(nube.put("/x")).rejects.toMatchObject({ status: 409, codigo, message: mensaje, detalle });
});

it("una respuesta lenta que avanza no se corta; una detenida, sí", async () => {
  const aTrozos = (trozos: readonly string[], fin: boolean) =>
    new Response(
      new ReadableStream({
        async start(salida) {
          for (const trozo of trozos) {
            await new Promise(seguir => setTimeout(seguir, 30));
            salida.enqueue(new TextEncoder().encode(trozo));
          }
          if (fin) salida.close();
        },
      }),
      { headers: { "content-type": "application/json" } },
    );
  const { nube } = cliente(() => aTrozos(["{", '"a"', ":", "1}"], true));
  expect(await nube.get("/x")).toEqual({ a: 1 });
  // La conexión de verdad corta la lectura con la misma señal.
  const detenida = vi.fn(
    (_: unknown, { signal }: RequestInit) =>
      new Promise<Response>((_, fallar) => signal!.addEventListener("abort", () => fallar(signal!.reason))),
  );
  const otra = new NubeClient("https://nube", detenida as unknown as typeof fetch, async () => "a", 50);
  await expect(otra.get("/x")).rejects.toMatchObject({ codigo: "red" });
});

it("una respuesta que llega gota a gota y no termina también se corta", async () => {
  const gotas = new ReadableStream({
    async pull(salida) {
      await new Promise(seguir => setTimeout(seguir, 5));
      salida.enqueue(new TextEncoder().encode(" "));
    },
  });
  const conexion = async () => new Response(gotas, { headers: { "content-type": "application/json" } });
  const nube = new NubeClient("https://nube", conexion, async () => "a", 20);
  await expect(nube.get("/x")).rejects.toMatchObject({ codigo: "red" });
});
