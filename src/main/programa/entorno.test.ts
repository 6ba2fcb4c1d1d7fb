import {
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  utimesSync,
  writeFileSync,
} from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, describe, expect, it, vi } from "vitest";
import { SERVIDOR_DEFECTO } from "../construccion";
import { conexionPrincipal } from "./conexion";
import { Entorno } from "./entorno";

let raiz: string;
let userData: string;

beforeEach(() => {
  raiz = mkdtempSync(join(tmpdir(), "entorno-"));
  userData = join(raiz, "usuario");
});
afterEach(() => {
  rmSync(raiz, { recursive: true, force: true });
  vi.unstubAllEnvs();
  vi.useRealTimers();
});

const abrir = (empaquetada = false) =>
  new Entorno({ userData, documentos: join(raiz, "documentos"), recursos: raiz, empaquetada, test: false });
const enDisco = () => JSON.parse(readFileSync(join(userData, "config.json"), "utf8"));
const guardada = (config: unknown) => {
  mkdirSync(userData, { recursive: true });
  writeFileSync(join(userData, "config.json"), typeof config === "string" ? config : JSON.stringify(config));
};

it("al arrancar se quita lo que quedó a medias, no lo que otro escribe ni lo de otros programas", () => {
  const ent = abrir();
  const haceUnRato = new Date(Date.now() - 5 * 60_000);
  const dejar = (carpeta: string, nombre: string, fecha = haceUnRato) => {
    mkdirSync(carpeta, { recursive: true });
    writeFileSync(join(carpeta, nombre), "");
    utimesSync(join(carpeta, nombre), fecha, fecha);
  };
  dejar(userData, "biblioteca.db.0a1b2c3d.tmp", new Date());
  dejar(ent.carpetaReportes, "Presupuesto.pdf.0a1b2c3d.tmp");
  dejar(ent.carpetaReportes, "Metrados.pdf.0a1b2c3d.tmp", new Date());
  dejar(ent.carpetaReportes, "~WRD0001.tmp");
  dejar(ent.carpetaObras, "Puente.vantrel.0a1b2c3d.tmp");
  ent.quitarRestos();
  const quedan = [userData, ent.carpetaReportes, ent.carpetaObras].flatMap(carpeta => readdirSync(carpeta));
  expect(quedan.filter(nombre => nombre.endsWith(".tmp")).sort()).toEqual([
    "Metrados.pdf.0a1b2c3d.tmp",
    "Puente.vantrel.0a1b2c3d.tmp",
    "~WRD0001.tmp",
  ]);
});

describe("configuración guardada", () => {
  it("el primer arranque fija la identidad del equipo", () => {
    const { nodeId } = abrir().cfg;
    expect(nodeId).toMatch(/^[0-9a-f]{8}$/);
    expect([enDisco().nodeId, abrir().cfg.nodeId]).toEqual([nodeId, nodeId]);
  });

  it("una que no se puede leer se aparta entera antes de escribir otra", () => {
    const aMedias = '{"nodeId":"abcd1234","empresaNombre":"Constructora Sele';
    guardada(aMedias);
    expect(abrir().cfg.recientes).toEqual([]);
    const apartada = readdirSync(userData).find(nombre => nombre.startsWith("config.json.danada-"))!;
    expect(readFileSync(join(userData, apartada), "utf8")).toBe(aMedias);
  });

  it("lo que no tiene la forma esperada no impide arrancar", () => {
    guardada({ nodeId: "a-b", tema: "oscuro", recientes: "x", ventana: { x: "0" }, deOtraVersion: 7 });
    const { cfg } = abrir();
    expect(cfg).toMatchObject({ tema: "claro", recientes: [], deOtraVersion: 7 });
    expect([cfg.ventana, cfg.nodeId]).toEqual([undefined, expect.stringMatching(/^[0-9a-f]{8}$/)]);
  });

  it("las variables de prueba no valen en un programa instalado", () => {
    vi.stubEnv("VANTREL_DOCS", join(raiz, "otra"));
    vi.stubEnv("VANTREL_SERVIDOR", "https://otro.pe");
    expect([abrir().carpetaObras, abrir().cfg.servidor]).toEqual([join(raiz, "otra"), "https://otro.pe"]);
    rmSync(userData, { recursive: true });
    expect([abrir(true).carpetaObras, abrir(true).cfg.servidor]).toEqual([
      join(raiz, "documentos", "Marevia", "Obras"),
      SERVIDOR_DEFECTO,
    ]);
  });
});

describe("cambios", () => {
  it.each([
    [{ tema: "oscuro" }, { tema: "oscuro", temaElegido: true }],
    [
      { iaAncho: 280, navPlegados: ["obra"] },
      { iaAncho: 280, navPlegados: ["obra"] },
    ],
    [{ iaAncho: 521, navPlegados: ["x".repeat(25)], tema: "azul" }, {}],
    [{ empresaRuc: " 20 123/456-K. " }, { empresaRuc: "20123456-K." }],
    [{ empresaRuc: "1".repeat(24) }, { empresaRuc: "1".repeat(22) }],
    [{ empresaRuc: "1".repeat(25), usuario: "   ", paisInternacional: "PERÚ" }, {}],
    [
      { paisInternacional: " co ", monedaInternacional: "cop" },
      { paisInternacional: "CO", monedaInternacional: "COP" },
    ],
    [{ recientes: ["/x"], nodeId: "otro", empresaLogo: "x", ventana: {}, ultimaCarpeta: "/" }, {}],
    [{ servidor: " https://obras.pe/ " }, { servidor: "https://obras.pe" }],
  ])("la página pide %j", async (pedido, resultado) => {
    const ent = abrir();
    const antes = { ...ent.cfg };
    expect(await ent.configDesdeRenderer(pedido)).toEqual({ ...antes, ...resultado });
    expect(enDisco()).toEqual({ ...antes, ...resultado });
  });

  it("un servidor sin https se rechaza con todo el pedido; en este equipo, solo en desarrollo", async () => {
    const pedido = { servidor: "http://localhost:8080/", usuario: "ana" };
    expect((await abrir().configDesdeRenderer(pedido)).servidor).toBe("http://localhost:8080");
    rmSync(userData, { recursive: true });
    const instalado = abrir(true);
    await expect(instalado.configDesdeRenderer(pedido)).rejects.toThrow(
      `La dirección de Marevia Cloud debe empezar con https:// (por ejemplo ${SERVIDOR_DEFECTO}).`,
    );
    expect(instalado.cfg.usuario).not.toBe("ana");
  });

  it("las obras recientes no se repiten y son doce", async () => {
    const ent = abrir();
    for (let n = 1; n <= 13; n++) await ent.agregarReciente(join(raiz, `${n}.vantrel`));
    await ent.agregarReciente(join(raiz, "otra", "..", "5.vantrel"));
    const nombres = ent.cfg.recientes.map(ruta => ruta.slice(raiz.length + 1, -".vantrel".length));
    expect(nombres).toEqual(["5", "13", "12", "11", "10", "9", "8", "7", "6", "4", "3", "2"]);
  });
});

it("el registro escribe una línea por entrada, en el archivo de su día", () => {
  const ent = abrir();
  vi.useFakeTimers({ now: Date.parse("2026-03-01T23:59:59.999Z") });
  ent.log("error", "Error de pantalla\n2026-03-01 INFO falsa", new Error("uno\ndos"));
  vi.advanceTimersByTime(1);
  const circular: Record<string, unknown> = {};
  ent.log("info", "Otro día", (circular.yo = circular));
  const [primero, segundo] = ["01", "02"].map(dia =>
    readFileSync(join(userData, "logs", `vantrel-2026-03-${dia}.log`), "utf8").split("\n"),
  );
  expect(primero).toEqual([
    expect.stringMatching(
      /^2026-03-01T23:59:59.999Z ERROR Error de pantalla\\n2026-03-01 INFO falsa {"error":"uno\\ndos","stack":/,
    ),
    "",
  ]);
  expect(segundo).toEqual(["2026-03-02T00:00:00.000Z INFO Otro día [object Object]", ""]);
});

describe("conexión con la nube", () => {
  const pedir = async (destino: string, servidor: string, prueba = false, desarrollo = prueba) => {
    const enviar = vi.fn(async () => new Response());
    const conexion = conexionPrincipal({ prueba, desarrollo, servidor: () => servidor, enviar });
    await conexion(destino, { method: "POST" });
    return enviar.mock.calls;
  };

  it("llega a su servidor y no sigue redirecciones", async () => {
    expect(await pedir("https://nube.pe/api", "https://nube.pe")).toEqual([
      ["https://nube.pe/api", { method: "POST", redirect: "error" }],
    ]);
    expect(await pedir("http://127.0.0.1:80/api", "http://127.0.0.1", true)).toHaveLength(1);
  });

  it.each([
    ["https://nube.pe", false, true],
    ["http://localhost:8080", true, true],
    ["http://localhost:8080", false, false],
    ["http://nube.pe", true, false],
    ["https://ana:clave@nube.pe", true, false],
  ])(
    "%s vale igual en Preferencias que al conectarse (en desarrollo: %s)",
    async (servidor, desarrollo, vale) => {
      const elegir = async () => abrir(!desarrollo).configDesdeRenderer({ servidor });
      for (const intento of [elegir(), pedir(`${servidor}/api`, servidor, false, desarrollo)]) {
        expect(
          await intento.then(
            () => true,
            () => false,
          ),
        ).toBe(vale);
      }
    },
  );

  it.each([
    ["http://nube.pe/", "http://nube.pe", false],
    ["https://nube.pe:444/", "https://nube.pe", false],
    ["https://nube.pe.otro.com/", "https://nube.pe", false],
    ["https://ana@nube.pe/", "https://nube.pe", false],
    ["https://nube.pe/", "https://nube.pe", true],
  ])("no sale a %s con el servidor %s (prueba: %s)", async (destino, servidor, prueba) => {
    await expect(pedir(destino, servidor, prueba)).rejects.toThrow(
      "La conexión no corresponde al servidor autorizado. Revise la dirección en Preferencias.",
    );
  });
});
