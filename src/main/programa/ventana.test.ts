/*
 * Tests a window and its session on a fake desktop, with the view builder and the calculation
 * bridge replaced by mocks. Each test gets a new window already associated with an unsaved
 * session, while the desktop and the context folder are shared and removed at the end. A late
 * calculation finishes in the mocked bridge, whose callback leads to the messages that the fake
 * page records and the tests read back.
 */
import { rmSync } from "node:fs";
import { join } from "node:path";
import { ErrorUsuario } from "@marevia/shared/base/errores";
import { afterAll, beforeAll, beforeEach, describe, expect, it, vi } from "vitest";
import { contextoDePrueba } from "../../../pruebas/sesion-de-prueba";
import type { ContextoSesion } from "../db/apertura";
import { ObraSesion } from "../db/sesion";
import { EscritorioFalso, type VentanaFalsa } from "../escritorio/falso";
import { construirVista } from "../puente/vistas";
import { MAX_VISTAS, rutaSegura, VentanaObra } from "./ventana";

vi.mock("../puente/vistas", () => ({ construirVista: vi.fn() }));
vi.mock("../puente/puente", () => ({
  PuenteMotor: class {
    /**
     * A half on purpose: the message sent to the page is expected to say 13, which shows the
     * rounding.
     */
    ultimoMs = 12.5;
    pendiente = false;
    constructor(
      _sesion: unknown,
      readonly alListo: () => void,
    ) {}
    programar() {
      this.pendiente = true;
    }
    cancelar() {
      this.pendiente = false;
    }
    /**
     * Calls back only if something was scheduled, so asking twice in a row announces a single
     * recalculation.
     */
    resultado() {
      if (this.pendiente) this.alListo();
      this.pendiente = false;
    }
  },
}));

const escritorio = new EscritorioFalso();
let ctx: ContextoSesion & { raiz: string };
let ventana: VentanaObra;
let nativa: VentanaFalsa;
let sesion: ObraSesion;

// `void` discards the assigned context, so the hook resolves to nothing.
beforeAll(async () => void (ctx = await contextoDePrueba()));
beforeEach(() => {
  vi.mocked(construirVista).mockReset();
  // Returns just the view's name, enough to tell in a message which view was built.
  vi.mocked(construirVista).mockImplementation((_s, _m, vista) => ({ vista }) as never);
  ventana = new VentanaObra(escritorio, {});
  nativa = ventana.win as VentanaFalsa;
  sesion = ObraSesion.nueva(ctx, null);
  ventana.asociar(sesion, () => {});
});
afterAll(() => {
  escritorio.limpiar();
  rmSync(ctx.raiz, { recursive: true });
});

const renombrar = (nombre: string) => sesion.guardarFilas("proyecto", [{ id: "proyecto", nombre }]);
const enviadas = () => nativa.pagina.recibidos<{ vistas: Record<string, unknown>; ms: number }>("calc:listo");

describe("vistas abiertas", () => {
  it("son las doce últimas que se pidieron", () => {
    // Views 1 to 12 fill the limit. Asking for 1 again moves it to the end without adding an
    // entry, so the later panel pushes out 2, now the oldest.
    for (let n = 1; n <= MAX_VISTAS; n++) ventana.vista("partidas", { n });
    ventana.vista("partidas", { n: 1 });
    ventana.vista("panel");
    // Keeps only the digits of each key: `partidas:{"n":3}` becomes "3", and `panel:{}` becomes an
    // empty string.
    expect([...ventana.vistas.keys()].map(clave => clave.replace(/\D/g, ""))).toEqual([
      "3",
      "4",
      "5",
      "6",
      "7",
      "8",
      "9",
      "10",
      "11",
      "12",
      "1",
      "",
    ]);
  });

  it("tras un recálculo se envían todas, aunque una falle", () => {
    ventana.vista("partidas", { a: 1, b: 2 });
    ventana.vista("panel");
    // Set after both views were built, so the single failure falls on the first one rebuilt by
    // `enviarVistas`, which is partidas; panel then uses the normal mock again.
    vi.mocked(construirVista).mockImplementationOnce(() => {
      throw new ErrorUsuario("Falta el programa");
    });
    ventana.enviarVistas();
    expect(enviadas()).toEqual([
      {
        vistas: { 'partidas:{"a":1,"b":2}': { _error: "Falta el programa" }, "panel:{}": { vista: "panel" } },
        ms: 13,
        version: expect.any(Number),
      },
    ]);
  });

  it("pedir una con el cálculo atrasado no la arma dos veces", () => {
    ventana.vista("panel");
    renombrar("Puente");
    // Drops the first build of panel from the count. What remains is panel, rebuilt because the
    // rename left the calculation late, and partidas, built once for its own request. Were
    // partidas already listed as open when the recalculation was sent, it would be built twice.
    vi.mocked(construirVista).mockClear();
    ventana.vista("partidas");
    expect(vi.mocked(construirVista).mock.calls.map(([, , vista]) => vista)).toEqual(["panel", "partidas"]);
  });

  it("sin obra no hay ninguna", () => {
    ventana.vista("panel");
    ventana.soltar();
    ventana.enviarVistas();
    // Releasing the obra empties the list of views, and sending afterwards produces no message at
    // all, not even an empty one.
    expect([enviadas(), ventana.vistas.size]).toEqual([[], 0]);
    expect(() => ventana.vista("panel")).toThrow("No hay una obra abierta.");
  });
});

it("el título dice la obra y si falta guardarla", () => {
  expect(nativa.textoTitulo).toBe("● Obra sin guardar — Marevia");
  renombrar("Puente Norte");
  // The title is refreshed explicitly here, because the test calls the session directly and not
  // through the program's notification.
  ventana.actualizarTitulo();
  expect(nativa.textoTitulo).toBe("● Puente Norte — Marevia");
  ventana.soltar();
  expect(nativa.textoTitulo).toBe("Marevia");
});

it("la página no sale del programa; solo un enlace https se abre fuera", () => {
  // The second address begins with the same text as the program's own but names another host, so
  // it must be refused like the https one.
  expect(
    ["app://vantrel/otra.html", "app://vantrel.otro/", "https://vantrel/"].map(d => nativa.pagina.navegar(d)),
  ).toEqual([true, false, false]);
  for (const enlace of ["https://ley.pe/a", "http://ley.pe", "mailto:a@b.pe"])
    nativa.pagina.pedirVentana(enlace);
  expect(escritorio.sistema.abiertos).toEqual(["https://ley.pe/a"]);
});

// Null means refused. The address is decoded once: `%252e%252e/x` gives the literal name
// `%2e%2e/x`, which stays inside, while `..%2f` turns into a real step upwards. `../pagina-otra/x`
// leads to a sibling folder whose path starts with the same text as the base, so comparing bare
// prefixes would let it through.
it.each([
  ["assets/a%20b.js", "assets/a b.js"],
  ["a/../b.js", "b.js"],
  ["", ""],
  ["..%2f..%2fetc%2fpasswd", null],
  ["../pagina-otra/x", null],
  ["%252e%252e/x", "%2e%2e/x"],
  ["a%00.js", null],
  ["%zz", null],
])("la dirección %j da el archivo %j", (direccion, archivo) => {
  const base = join(escritorio.raiz, "pagina");
  expect(rutaSegura(base, direccion)).toBe(archivo === null ? null : join(base, archivo));
});
