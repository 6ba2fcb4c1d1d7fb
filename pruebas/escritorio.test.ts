import { createSocket } from "node:dgram";
import { once } from "node:events";
import { existsSync, rmSync, writeFileSync } from "node:fs";
import { homedir } from "node:os";
import { join } from "node:path";
import { getDocumentProxy } from "unpdf";
import { afterAll, beforeAll, beforeEach, expect, it } from "vitest";
import type {
  Escritorio,
  Fuente,
  Invocacion,
  OpcionesVentanaNativa,
  Pagina,
  RespuestaPagina,
  VentanaNativa,
} from "../src/main/escritorio/contrato";
import { iniciarEscritorio } from "../src/main/escritorio/escritorio";
import type { PaginaNavegador } from "../src/main/escritorio/pagina";
import { firmasObra } from "../src/main/reportes/firmas";
import { documento } from "../src/main/reportes/pagina";
import { asegurarPantalla, carpetaTemporal, construirPuente, type Pantalla } from "./apoyo-escritorio";

const PAGINA = `<!doctype html><title>Prueba</title><body>
  <iframe srcdoc="interior"></iframe><a id="fuera" target="_blank" href="https://ejemplo.pe/ayuda">Ayuda</a>
  <script>
    const llegadas = [];
    vantrel.on("calc:listo", c => llegadas.push(c.vistas.v.filas.length));
    vantrel.on("aviso", a => llegadas.push(a.texto));
  </script>`;

const carpeta = carpetaTemporal();
let pantalla: Pantalla | null;
let puente: string;
let escritorio: Escritorio;
let ventana: VentanaNativa;
let atender: (invocacion: Invocacion) => unknown;

const ocurre = (fuente: Escritorio | VentanaNativa | Pagina, suceso: string): Promise<unknown> =>
  new Promise(resolver => {
    const soltar = (fuente as Fuente<Record<string, unknown>>).al(suceso, datos => {
      soltar();
      resolver(datos);
    });
  });

const sesion = () => (ventana.pagina as PaginaNavegador).sesion!;

/** Evalúa en la página como si lo hiciera ella. */
async function enPagina<T>(expression: string): Promise<T> {
  const { result, exceptionDetails } = await sesion().send("Runtime.evaluate", {
    expression,
    awaitPromise: true,
    returnByValue: true,
  });
  if (exceptionDetails) throw new Error(exceptionDetails.exception?.description);
  return result.value as T;
}

const MARCO = { x: 40, y: 30, w: 1200, h: 700 };
async function abrirVentana(marco: OpcionesVentanaNativa["marco"] = MARCO): Promise<VentanaNativa> {
  const nueva = escritorio.crearVentana({
    titulo: "Marevia",
    marco,
    minimo: { w: 1024, h: 640 },
    fondo: "#eef1f6",
  });
  nueva.pagina.cargar("app://vantrel/index.html");
  await ocurre(nueva.pagina, "cargada");
  return nueva;
}

beforeAll(async () => {
  pantalla = await asegurarPantalla();
  puente = await construirPuente();
  escritorio = (await iniciarEscritorio({ carpetaUsuario: carpeta, puente, terminar: () => {} }))!;
  escritorio.servirPaginas(
    (direccion): RespuestaPagina =>
      direccion.startsWith("app://vantrel/index.html")
        ? { estado: 200, cabeceras: { "content-type": "text/html" }, cuerpo: PAGINA }
        : { estado: 404, cabeceras: {}, cuerpo: "No encontrado" },
  );
  escritorio.atenderInvocaciones(async invocacion => ({ ok: true, data: await atender(invocacion) }));
});

beforeEach(async () => {
  atender = () => null;
  if (!ventana || ventana.destruida) ventana = await abrirVentana();
});

afterAll(async () => {
  const saliendo = ocurre(escritorio, "saliendo");
  escritorio.salir();
  await saliendo;
  await new Promise(seguir => setTimeout(seguir, 500));
  pantalla?.kill();
  rmSync(carpeta, { recursive: true, force: true });
});

it("la página habla con el programa y no alcanza nada más", async () => {
  atender = ({ pagina, direccion, canal, datos }) => ({ pagina, direccion, canal, datos });
  const respuesta = await enPagina(
    `vantrel.invoke("galeria:agregar", { nombre: "ñ", bytes: new Uint8Array([1, 250]) })`,
  );
  expect(respuesta).toMatchObject({
    ok: true,
    data: {
      pagina: ventana.pagina.id,
      direccion: expect.stringMatching(/^app:\/\/vantrel\/index\.html/),
      canal: "galeria:agregar",
      datos: { nombre: "ñ", bytes: { data: [1, 250] } },
    },
  });
  expect(
    await enPagina(`({
      global: Object.keys(globalThis).filter(nombre => nombre.startsWith("__vantrel")),
      marco: typeof frames[0].vantrel,
      titulo: document.title,
      idioma: navigator.language,
      seguro: isSecureContext,
    })`),
  ).toEqual({ global: [], marco: "undefined", titulo: "Marevia", idioma: "es-PE", seguro: true });
  const permiso = (name: string) =>
    enPagina(`navigator.permissions.query({ name: "${name}" }).then(p => p.state)`);
  expect([await permiso("clipboard-write"), await permiso("camera")]).toEqual(["granted", "denied"]);
  expect(ventana.marco).toEqual(MARCO);
});

it("una ventana más grande que la pantalla cabe en ella", async () => {
  const grande = await abrirVentana({ w: 9000, h: 5000 });
  const dentro = () => {
    const { x, y, w, h } = grande.marco;
    return x >= 0 && y >= 0 && w > 800 && w < 9000 && h > 500 && h < 5000;
  };
  await expect.poll(dentro).toBe(true);
  grande.destruir();
});

it("un mensaje grande no es adelantado por uno pequeño posterior", async () => {
  const filas = Array.from({ length: 5000 }, (_, i) => ({ id: `fila ${i}`, texto: "x".repeat(100) }));
  ventana.pagina.enviar("calc:listo", { vistas: { v: { filas } }, ms: 1, version: 1 });
  ventana.pagina.enviar("aviso", { tipo: "ok", texto: "después" });
  ventana.pagina.enviar("calc:listo", { vistas: { v: { filas: filas.slice(1) } }, ms: 1, version: 2 });
  await expect.poll(() => enPagina("llegadas")).toEqual([5000, "después", 4999]);
});

it("la página no sale del programa ni abre ventanas", async () => {
  const pedidas: string[] = [];
  ventana.pagina.alPedirVentana(direccion => pedidas.push(direccion));
  await enPagina(`document.querySelector("#fuera").click(); open("http://ejemplo.pe/"); 0`);
  for (const destino of ["https://ejemplo.pe/", "file:///etc/hostname"]) {
    await enPagina(`location.href = "${destino}"; new Promise(seguir => setTimeout(seguir, 200))`);
  }
  expect(await enPagina(`fetch("https://ejemplo.pe/").then(() => "salió", () => "cancelada")`)).toBe(
    "cancelada",
  );
  expect(await enPagina("typeof llegadas")).toBe("object");
  expect(pedidas).toEqual(["https://ejemplo.pe/ayuda", "http://ejemplo.pe/"]);
});

it("la página no manda nada por UDP ni deja archivos en el equipo", async () => {
  const oyente = createSocket("udp4");
  let recibidos = 0;
  oyente.on("message", () => recibidos++).bind(0, "127.0.0.1");
  await once(oyente, "listening");
  const nombre = `marevia-${process.pid}.txt`;
  await enPagina(`(async () => {
    const llamada = new RTCPeerConnection({ iceServers: [{ urls: "stun:127.0.0.1:${oyente.address().port}" }] });
    llamada.createDataChannel("datos");
    await llamada.setLocalDescription(await llamada.createOffer());
    const enlace = document.createElement("a");
    enlace.href = URL.createObjectURL(new Blob(["hola"]));
    enlace.download = "${nombre}";
    enlace.click();
    await new Promise(seguir => setTimeout(seguir, 1000));
    llamada.close();
  })()`);
  oyente.close();
  expect([recibidos, existsSync(join(homedir(), "Downloads", nombre))]).toEqual([0, false]);
});

it("el cierre se puede evitar; recargar no es cerrar", async () => {
  let pedidos = 0;
  const soltar = ventana.al("cerrar", peticion => {
    pedidos++;
    peticion.evitar();
  });
  await enPagina("location.reload(); new Promise(seguir => setTimeout(seguir, 200))");
  expect(pedidos).toBe(0);
  await enPagina("window.close()");
  await expect.poll(() => pedidos).toBe(1);
  expect(await enPagina("typeof llegadas")).toBe("object");
  soltar();
  const cerrada = ocurre(ventana, "cerrada");
  await enPagina("window.close()").catch(() => {});
  await cerrada;
});

it("una pregunta espera la acción del usuario", async () => {
  const pregunta = escritorio.dialogos.preguntar(ventana, {
    tipo: "aviso",
    titulo: "Marevia",
    mensaje: "No se pudo guardar la obra",
    botones: ["Reintentar", "Guardar como…", "Cerrar sin guardar", "Cancelar"],
  });
  await expect.poll(() => enPagina(`document.querySelector("dialog")?.open`)).toBe(true);
  // El navegador descarta las teclas que llegan antes del primer cuadro.
  await enPagina("new Promise(seguir => requestAnimationFrame(() => requestAnimationFrame(seguir)))");
  for (const key of ["Tab", "Enter"]) {
    const tecla = {
      key,
      code: key,
      text: key === "Enter" ? "\r" : undefined,
      windowsVirtualKeyCode: key === "Tab" ? 9 : 13,
    };
    await sesion().send("Input.dispatchKeyEvent", { type: "keyDown", ...tecla });
    await sesion().send("Input.dispatchKeyEvent", { type: "keyUp", ...tecla });
  }
  // La acción va al final, con el foco: el tabulador sigue por el primero, que cancela.
  expect(await pregunta).toBe(3);
});

it("otro arranque entrega sus argumentos", async () => {
  const otro = ocurre(escritorio, "segundoInicio");
  expect(await iniciarEscritorio({ carpetaUsuario: carpeta, puente })).toBeNull();
  expect(await otro).toEqual({ argumentos: process.argv, carpeta: process.cwd() });
});

it("si la página cae, vuelve a la misma ventana", async () => {
  const cargada = ocurre(ventana.pagina, "cargada");
  sesion()
    .send("Page.crash")
    .catch(() => {});
  await cargada;
  expect(await enPagina(`vantrel.invoke("app:info")`)).toEqual({ ok: true, data: null });
});

it("si cae el navegador, avisa para guardar y abre las ventanas de nuevo", async () => {
  const fin = ocurre(escritorio, "finSesion");
  const cargada = ocurre(ventana.pagina, "cargada");
  sesion()
    .send("Browser.crash" as never)
    .catch(() => {});
  await fin;
  await cargada;
  expect(await enPagina(`vantrel.invoke("app:info")`)).toEqual({ ok: true, data: null });
});

it("imprime sin salir a la red", async () => {
  const archivo = join(carpeta, "informe.html");
  writeFileSync(
    archivo,
    `<a href="#s">Índice</a><h1 id="s">Valorización</h1><img src="https://ejemplo.pe/x.png">`,
  );
  const pdf = await escritorio.impresora.pdf(archivo, { horizontal: true });
  const texto = Buffer.from(pdf).toString("latin1");
  expect(texto).toMatch(/^%PDF-/);
  expect(texto).toMatch(/\/s \[\d+ 0 R \/XYZ/);
  const imagen = await escritorio.impresora.capturar(archivo, { ancho: 300, alto: 120 });
  expect(await escritorio.imagen.tamano(imagen)).toEqual({ ancho: 300, alto: 120 });
});

/** Lo que dice la última hoja de un informe firmado por Ana, con la altura de cada texto. */
async function ultimaHoja(cuerpo: string): Promise<Map<string, number>> {
  const archivo = join(carpeta, "firmas.html");
  const doc = {
    titulo: "",
    cuerpo: cuerpo + firmasObra({ resp: "Ana" }),
    horizontal: false,
    obra: "",
    membrete: "",
    empresaSub: "",
    logoDataUri: null,
  };
  writeFileSync(archivo, documento({ ...doc, ocultarMarcaSoftware: true }, {}));
  const pdf = await getDocumentProxy(new Uint8Array(await escritorio.impresora.pdf(archivo, {})));
  const { items } = await (await pdf.getPage(pdf.numPages)).getTextContent();
  return new Map(items.flatMap(item => ("str" in item ? [[item.str, item.transform[5]]] : [])));
}

it("una firma no se parte entre dos hojas", async () => {
  const filas = Array.from({ length: 88 }, (_, i) => `<tr><td>${i}${i % 5 ? "" : "<br>·"}</td></tr>`).join(
    "",
  );
  const hoja = await ultimaHoja(`<table><thead><tr><th>N°</th></tr></thead><tbody>${filas}</tbody></table>`);
  // Con su espacio para firmar encima: 25 mm bajo el margen.
  expect(hoja.get("Ana")).toBeLessThan(842 - 114);
});

it("las firmas que no caben pasan de hoja con lo que las precede", async () => {
  const fecha = "<table><tbody><tr><td>Presentada</td></tr></tbody></table>";
  const hoja = await ultimaHoja(`<div style="height:222mm">Detalle</div>${fecha}`);
  expect([...hoja.keys()]).toEqual(expect.arrayContaining(["Presentada", "Ana"]));
  expect(hoja.has("Detalle")).toBe(false);
});
