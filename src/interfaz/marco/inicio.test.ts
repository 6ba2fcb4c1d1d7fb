/*
 * Tests the page start-up with a stubbed window and a fake bridge. Each test lays down the
 * bridge's replies, calls iniciarPagina and lets the pending promises settle with asentar before
 * it reads the shared state. The bridge has to be in place before start-up, since iniciarPagina
 * subscribes and sends its first requests straight away. Announcements are then emitted through
 * that same bridge, and their effect on the state can be read at once.
 */
import type { RespuestaIpc } from "@marevia/shared/programa/ipc";
import { beforeEach, expect, it, vi } from "vitest";
import { fijarEstado, leerEstado, navegarA } from "../nucleo/estado";
import { asentar, bien, mal, ponerPuente } from "../nucleo/puente.doble";
import { iniciarPagina } from "./inicio";

const ventana = (innerWidth: number) =>
  vi.stubGlobal("window", {
    innerWidth,
    // The answer is true for any query, which is why the theme sistema comes out as oscuro below.
    matchMedia: () => ({ matches: true, addEventListener: () => {}, removeEventListener: () => {} }),
  });

beforeEach(() => {
  ventana(1440);
  fijarEstado({ obra: { abierta: false }, pantalla: "inicio", avisos: [] });
});

const OBRA = { abierta: true, nombre: "Posta", obraId: "o1" };
const responder = (ajustes: object) => (canal: string) => {
  if (canal === "obra:estado") return bien(OBRA);
  return canal === "app:settings:get" ? bien(ajustes) : bien({});
};

it("con una obra abierta empieza en el Panel, con los ajustes guardados", async () => {
  ponerPuente(
    responder({ tema: "sistema", perfilTrabajo: "Gerente", iaAncho: 400, paisInternacional: "CO" }),
  );
  iniciarPagina(() => {});
  await asentar();
  // Gerente is not a valid profile, so Empresa takes its place. app:info answers without test, so
  // mostrarTodas falls back to false; 1440 is under 1600, so the assistant stays closed.
  expect(leerEstado()).toMatchObject({
    pantalla: "panel",
    tema: "oscuro",
    perfilTrabajo: "Empresa",
    mostrarTodas: false,
    iaAbierto: false,
    iaAncho: 400,
    impuestoEtiqueta: "IVA",
    idFiscalEtiqueta: "NIT",
  });
});

it.each([
  [1600, {}, true],
  [1599, {}, false],
  [1920, { iaPanelAbierto: false }, false],
])("con %d píxeles y %j, el asistente abierto: %s", async (ancho, ajustes, abierto) => {
  ventana(ancho);
  ponerPuente(responder(ajustes));
  iniciarPagina(() => {});
  await asentar();
  expect(leerEstado().iaAbierto).toBe(abierto);
});

it("lo que se anuncia o se elige mientras carga vale más que lo leído", async () => {
  let contestar = (_: RespuestaIpc) => {};
  // The reply to obra:estado is held back, so Promise.all in cargar stays pending until contestar
  // runs. By then the event has set llegoObra and the screen is no longer the initial one, so the
  // closed work that was read is discarded.
  const puente = ponerPuente(canal =>
    canal === "obra:estado" ? new Promise(resolve => (contestar = resolve)) : bien({}),
  );
  iniciarPagina(() => {});
  await asentar();
  puente.emitir("obra:cambio", { ...OBRA, nombre: "Nueva" });
  navegarA("partidas");
  contestar(bien({ abierta: false }));
  await asentar();
  expect(leerEstado()).toMatchObject({ pantalla: "partidas", obra: { nombre: "Nueva" } });
});

it("si no puede leer la obra lo dice y se queda en el inicio", async () => {
  ponerPuente(canal => (canal === "obra:estado" ? mal("Sin respuesta") : bien({})));
  iniciarPagina(() => {});
  await asentar();
  expect(leerEstado()).toMatchObject({ pantalla: "inicio", avisos: [{ texto: "Sin respuesta" }] });
});

it("cerrar la obra lleva al inicio y abrir otra desde ahí, a su Panel; un cambio sin obra no mueve la pantalla", async () => {
  const puente = ponerPuente(responder({}));
  iniciarPagina(() => {});
  await asentar();
  puente.emitir("obra:cambio", { abierta: false });
  expect(leerEstado().pantalla).toBe("inicio");
  puente.emitir("obra:cambio", OBRA);
  expect(leerEstado().pantalla).toBe("panel");
  puente.emitir("obra:cambio", { abierta: false });
  navegarA("preferencias");
  // The work was already closed, so there is no change from open to closed and preferencias stays.
  puente.emitir("obra:cambio", { abierta: false });
  expect(leerEstado().pantalla).toBe("preferencias");
});

it("la obra que por fin se guardó quita el aviso de que no se podía", async () => {
  const { emitir } = ponerPuente(responder({}));
  iniciarPagina(() => {});
  await asentar();
  emitir("aviso", { tipo: "error", texto: "No se pudo guardar la obra.", asunto: "guardado" });
  emitir("aviso", { tipo: "aviso", texto: "Sin conexión" });
  // The shared asunto withdraws the earlier error; Sin conexión has none and stays.
  emitir("aviso", { tipo: "ok", texto: "Guardada", asunto: "guardado" });
  expect(leerEstado().avisos.map(({ texto }) => texto)).toEqual(["Sin conexión", "Guardada"]);
});
