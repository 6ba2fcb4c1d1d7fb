/*
 * Sends requests through the registry and checks which ones reach a handler, what envelope comes
 * back and what gets logged. The write-context provider returns the variable `contexto`, and one
 * mock handler serves both a write channel and a read channel, so a test only has to set the
 * context, choose what the handler does and call `pedir`. The registry is module state that
 * outlives each test, so the set-up registers both channels again every time.
 */
import { ErrorUsuario } from "@marevia/shared/base/errores";
import type { CanalInvoke } from "@marevia/shared/programa/ipc";
import { beforeEach, expect, it, vi } from "vitest";
import { ErrorValidacion } from "../db/filas/errores";
import type { ContextoEscritura } from "./permisos";
import { atenderInvocacion, configurarContextoEscritura, type Manejador, manejar } from "./registro";

const PAGINA = "app://vantrel/index.html";
/**
 * The unrestricted baseline. The table of editing cases changes one field of it per row, so each
 * refusal can be traced to that field.
 */
const LIBRE: ContextoEscritura = { rol: null, rolPendiente: false, soloLectura: false };
/**
 * The provider reads this variable at each request, so assigning it inside a test takes effect
 * without configuring anything again.
 */
let contexto: ContextoEscritura | null;
const manejador = vi.fn<Manejador>();
const anotar = vi.fn();

beforeEach(() => {
  // Clears implementations as well as calls, so by default the handler returns undefined, which
  // the envelope turns into `data: null`.
  vi.resetAllMocks();
  contexto = null;
  configurarContextoEscritura(() => contexto);
  manejar("datos:guardar", manejador, anotar);
  manejar("datos:listar", manejador, anotar);
});

const pedir = (canal: CanalInvoke, datos?: unknown, direccion = PAGINA) =>
  atenderInvocacion({ pagina: 1, direccion, canal, datos });

it("un canal sin declarar no se registra; registrar otra vez reemplaza", async () => {
  // The cast gets an undeclared name past the type checker, leaving the runtime check in `manejar`
  // to refuse it.
  expect(() => manejar("datos:robar" as CanalInvoke, manejador)).toThrow("Canal no declarado: datos:robar");
  manejar("datos:listar", () => "otro");
  expect(await pedir("datos:listar")).toEqual({ ok: true, data: "otro" });
});

it.each(["", "app://vantrel", "app://vantrel.pe/", "https://vantrel/", "file:///index.html"])(
  "una página de «%s» no llega a ningún manejador",
  async direccion => {
    expect(await pedir("datos:listar", {}, direccion)).toEqual({ ok: false, error: "Origen no permitido." });
    expect([manejador.mock.calls, anotar.mock.calls]).toEqual([[], []]);
  },
);

it("lo que no es un registro llega vacío", async () => {
  // A string and an array are included because neither counts as a record, even though an array is
  // an object in JavaScript.
  for (const datos of [undefined, null, "x", [1]]) await pedir("datos:listar", datos);
  expect(manejador.mock.calls.map(([, datos]) => datos)).toEqual([{}, {}, {}, {}]);
});

it.each<[string, ContextoEscritura | null, string | undefined]>([
  ["sin obra", null, undefined],
  ["propietario", LIBRE, undefined],
  ["supervisor", { ...LIBRE, rol: "supervisor" }, undefined],
  ["solo lectura", { ...LIBRE, soloLectura: true }, "solo_lectura"],
  ["lector", { ...LIBRE, rol: "lector" }, "rol"],
  ["rol sin confirmar", { ...LIBRE, rolPendiente: true }, "rol_pendiente"],
  ["rol desconocido", { ...LIBRE, rol: "jefe" }, "rol_pendiente"],
])("editar, %s", async (_, suyo, codigo) => {
  contexto = suyo;
  // A row without a code expects success. The others must fail with that code, and the next line
  // confirms that the handler never ran for them.
  expect(await pedir("datos:guardar")).toMatchObject(codigo ? { ok: false, codigo } : { ok: true });
  expect(manejador).toHaveBeenCalledTimes(codigo ? 0 : 1);
  // Reading stays open in every row, including those where editing was just refused.
  expect(await pedir("datos:listar")).toEqual({ ok: true, data: null });
});

it("todo resultado viaja en su sobre, y solo lo inesperado queda en el registro", async () => {
  // A context is needed here: without one, unexpected errors are given a different fallback text
  // from the one these cases expect.
  contexto = LIBRE;
  const errores = [
    { campo: "Precio", mensaje: "Debe ser un número." },
    { campo: "Unidad", mensaje: "Falta." },
  ];
  // A plain Error that carries its own `codigo`. The envelope keeps the code, and having one is
  // enough to keep the error out of the log.
  const conCodigo = Object.assign(new Error("No hay una obra abierta."), { codigo: "sin_obra" });
  // Each case holds what the handler does, the envelope expected and whether the failure is
  // logged, which defaults to no.
  const casos: [() => unknown, object, boolean?][] = [
    [() => undefined, { ok: true, data: null }],
    [() => false, { ok: true, data: false }],
    [() => ({ ok: false, confirmar: "¿Sigo?" }), { ok: true, data: { ok: false, confirmar: "¿Sigo?" } }],
    [
      () => Promise.reject(new ErrorValidacion(errores)),
      { ok: false, error: "Debe ser un número.", codigo: "validacion", detalle: errores },
    ],
    [
      () => Promise.reject(new ErrorUsuario("No va.", "ruta", { a: 1 })),
      {
        ok: false,
        error: "No va.",
        codigo: "ruta",
        detalle: { a: 1 },
      },
    ],
    [() => Promise.reject(new ErrorUsuario("Sin código.")), { ok: false, error: "Sin código." }],
    [() => Promise.reject(conCodigo), { ok: false, error: "No hay una obra abierta.", codigo: "sin_obra" }],
    [
      () => Promise.reject(new Error("EBUSY: resource busy, rename 'a'")),
      { ok: false, error: "El archivo está en uso por otro programa. Vuelva a intentar en unos segundos." },
      true,
    ],
    [
      () => Promise.reject(new Error("file is not a database")),
      {
        ok: false,
        error: "El archivo de la obra está dañado. Abra el último respaldo desde Preferencias → Respaldos.",
      },
      true,
    ],
    [
      () => Promise.reject(new Error("Protocol error (Page.printToPDF): Target closed")),
      { ok: false, error: "El navegador no pudo preparar el documento. Vuelva a intentar." },
      true,
    ],
    [
      () => Promise.reject(new TypeError("filas.includes is not a function")),
      {
        ok: false,
        error:
          "La obra tiene datos que no se pueden leer. Abra el último respaldo desde Preferencias → Respaldos.",
      },
      true,
    ],
  ];
  for (const [resultado, sobre, seAnota = false] of casos) {
    anotar.mockClear();
    manejador.mockImplementation(resultado);
    // `toEqual` ignores properties that are undefined, so cases without a code or detail can leave
    // those keys out.
    expect(await pedir("datos:listar")).toEqual(sobre);
    // Comparing the whole list also catches an error logged twice, since `[true, true]` would not
    // equal `[true]`.
    expect(anotar.mock.calls.map(([texto]) => texto.startsWith("IPC datos:listar: "))).toEqual(
      seAnota ? [true] : [],
    );
  }
});
