/*
 * Drives a real ReceptorQr over HTTP on the loopback address, so the tests see the same statuses,
 * headers and files as a phone would. Before a test, a new receiver is started in its own
 * temporary folder, and its link is split into the origin and the code that `pedir` sends by
 * default. Two variables stand behind the receiver's callbacks: `ahora` is its clock and `vigente`
 * says whether its session may go on, so a test changes time or state by assigning them. Results
 * are checked through the responses, through `estado()` and by reading the folder on disk.
 */
import { existsSync, mkdirSync, mkdtempSync, readdirSync, rmSync, statSync, writeFileSync } from "node:fs";
import { writeFile } from "node:fs/promises";
import { request } from "node:http";
import { connect } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import sharp from "sharp";
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { ipPrivada, quitarFotosAbandonadas, ReceptorQr } from "./qr";

// With `spy: true` the module keeps its real behaviour and its functions become spies, so files
// are really written until a test makes one call fail.
vi.mock("node:fs/promises", { spy: true });

let temporal: string;
let receptor: ReceptorQr;
let origen: string;
let token: string;
let vigente: boolean;
let ahora: number;

beforeEach(async () => {
  temporal = mkdtempSync(join(tmpdir(), "receptor-"));
  vigente = true;
  ahora = 1000;
  receptor = new ReceptorQr(() => vigente, { ahora: () => ahora, temporal });
  const enlace = await receptor.iniciar("127.0.0.1", true);
  [origen, token] = enlace.split("/#") as [string, string];
});
afterEach(() => {
  receptor.cerrar();
  rmSync(temporal, { recursive: true });
});

const foto = (color: string) =>
  sharp({ create: { width: 9, height: 9, channels: 3, background: color } })
    .jpeg()
    .toBuffer();

interface Pedido {
  method?: string;
  ruta?: string;
  headers?: Record<string, string>;
  cuerpo?: Uint8Array;
}

/** `fetch` no deja cambiar la cabecera Host. */
function pedir({ method = "POST", ruta = "/foto", headers = {}, cuerpo }: Pedido = {}) {
  return new Promise<{ estado: number; texto: string }>((listo, fallo) => {
    // The test's headers are spread last, so a case can replace the valid code or content type and
    // leave the rest correct.
    const propias = {
      Authorization: `Bearer ${token}`,
      "Content-Type": "application/octet-stream",
      ...headers,
    };
    const pedido = request(origen + ruta, { method, headers: propias }, respuesta => {
      let texto = "";
      respuesta
        .on("data", trozo => (texto += trozo))
        .on("end", () => listo({ estado: respuesta.statusCode!, texto }));
    });
    pedido.on("error", fallo).end(cuerpo);
  });
}
/**
 * The receiver creates one folder inside `temporal`, so the first entry is the private one. It
 * must still exist: after `cerrar` there is nothing to index.
 */
const carpeta = () => join(temporal, readdirSync(temporal)[0]!);

it("una foto llega, espera en una carpeta privada y repetida no ocupa más", async () => {
  const cuerpo = await foto("red");
  // A Windows path with a space and an ñ: the receiver has to decode it and keep only what follows
  // the last separator.
  const headers = { "X-Foto-Nombre": encodeURIComponent("C:\\DCIM\\Muro ñ.jpg") };
  const { estado, texto } = await pedir({ cuerpo, headers });
  const { id } = JSON.parse(texto);
  expect([estado, JSON.parse((await pedir({ cuerpo })).texto)]).toEqual([200, { id, duplicada: true }]);
  expect(receptor.estado()).toMatchObject({
    activa: true,
    recibidas: 1,
    pendientes: [{ id, nombre: "Muro ñ.jpg", bytes: cuerpo.length }],
  });
  // `mode` also carries the file type bits; the mask leaves the permissions alone.
  expect([statSync(carpeta()).mode & 0o777, statSync(join(carpeta(), id)).mode & 0o777]).toEqual([
    0o700, 0o600,
  ]);
  receptor.quitar(id);
  expect(readdirSync(carpeta())).toEqual([]);
  // Duplicates are looked for among pending photos, so once the photo is removed the same bytes
  // count as new.
  expect(JSON.parse((await pedir({ cuerpo })).texto)).toMatchObject({ duplicada: false });
});

// Each row changes one thing in an otherwise valid request, so the status tells which check
// stopped it. The last row has the opening bytes of a JPEG and nothing more: it passes as a photo
// by its signature and fails when its dimensions are read, hence 400 and not 415.
it.each<[string, Pedido, number]>([
  ["otro Host", { method: "GET", ruta: "/", headers: { Host: "ajena.pe" } }, 403],
  ["otro origen", { headers: { Origin: "http://ajena.pe" } }, 403],
  ["otra ruta", { method: "GET", ruta: "/?x" }, 404],
  ["código más corto", { headers: { Authorization: "Bearer ab" } }, 403],
  ["código ajeno", { headers: { Authorization: `Bearer ${"0".repeat(64)}` } }, 403],
  ["30 MB y un byte", { headers: { "Content-Length": String(30 * 1024 * 1024 + 1) } }, 413],
  ["otro tipo de envío", { headers: { "Content-Type": "text/plain" } }, 415],
  ["nombre sin codificar", { headers: { "X-Foto-Nombre": "%E0%A4%A" } }, 400],
  ["HEIC", { headers: { "X-Foto-Nombre": "IMG.HEIC" } }, 415],
  ["un texto", { cuerpo: new TextEncoder().encode("hola") }, 415],
  ["una imagen cortada", { cuerpo: Uint8Array.of(0xff, 0xd8, 0xff, 0xe0) }, 400],
])("se rechaza: %s", async (_, pedido, estado) => {
  expect((await pedir(pedido)).estado).toBe(estado);
  // A rejected request must neither add to the count nor leave a file behind.
  expect([receptor.estado().recibidas, readdirSync(carpeta())]).toEqual([0, []]);
});

it("la página y su guion se sirven sin código y no admiten nada de fuera", async () => {
  const respuesta = await fetch(`${origen}/`);
  expect(respuesta.headers.get("content-security-policy")).toContain("default-src 'none'");
  const guion = /src="([^"]+)"/.exec(await respuesta.text())![1]!;
  expect((await fetch(origen + guion)).headers.get("content-type")).toContain("javascript");
});

it("veinte códigos malos dejan fuera a quien los prueba, y la recepción sigue", async () => {
  await pedir({ cuerpo: await foto("red") });
  const estados: number[] = [];
  // Requests 1 to 20 get 403 and raise this address's count to 20. Request 21 finds the limit
  // reached and gets 410 before its code is looked at.
  for (let i = 0; i < 21; i++) estados.push((await pedir({ headers: { Authorization: "x" } })).estado);
  expect(estados).toEqual([...Array(20).fill(403), 410]);
  const { activa, mensaje, pendientes } = receptor.estado();
  expect([activa, mensaje, pendientes.length]).toEqual([true, undefined, 1]);
});

it("cuarenta conexiones mudas no dejan fuera al teléfono", async () => {
  // Far more connections than the eight without a code that the receiver keeps. As each extra one
  // arrives the oldest is dropped, so the phone, coming last, finds room.
  const mudas = Array.from({ length: 40 }, () => connect(Number(new URL(origen).port), "127.0.0.1"));
  // The receiver cuts most of these sockets; without an error listener, a reset would be thrown as
  // an uncaught error.
  await Promise.all(mudas.map(muda => new Promise(listo => muda.on("error", () => {}).on("connect", listo))));
  expect((await pedir({ cuerpo: await foto("red") })).estado).toBe(200);
  for (const muda of mudas) muda.destroy();
});

it("con el disco lleno el teléfono lo dice, y al liberar espacio la foto entra", async () => {
  const cuerpo = await foto("red");
  // Only the next write fails, so the second attempt with the same photo reaches the real disk.
  vi.mocked(writeFile).mockRejectedValueOnce(Object.assign(new Error("lleno"), { code: "ENOSPC" }));
  const { estado, texto } = await pedir({ cuerpo });
  expect([estado, texto]).toEqual([507, expect.stringContaining("El disco de la computadora está lleno")]);
  expect((await pedir({ cuerpo })).estado).toBe(200);
});

it("vencida no recibe; al cerrarse borra lo pendiente", async () => {
  await pedir({ cuerpo: await foto("red") });
  // The session started at 1000 and lasts 900,000 ms, so the clock lands exactly on `expira`,
  // which already counts as expired.
  ahora += 15 * 60_000;
  expect((await pedir({ method: "GET", ruta: "/" })).estado).toBe(410);
  expect(receptor.estado()).toMatchObject({
    activa: false,
    pendientes: [{}],
    mensaje: expect.stringContaining("venció"),
  });
  receptor.cerrar();
  expect([readdirSync(temporal), receptor.estado().mensaje]).toEqual([[], "Sesión cerrada."]);
});

it("si la obra cambia mientras llega una foto, no queda nada de ella", async () => {
  const cuerpo = await foto("red");
  const respuesta = new Promise<number>(listo => {
    const headers = { Authorization: `Bearer ${token}`, "Content-Type": "application/octet-stream" };
    const pedido = request(`${origen}/foto`, { method: "POST", headers }, r => listo(r.statusCode!));
    // The first 100 bytes start the upload; 300 ms later the session stops being valid, and the
    // check made on the next piece ends it.
    pedido.write(cuerpo.subarray(0, 100));
    setTimeout(() => {
      vigente = false;
      pedido.end(cuerpo.subarray(100));
    }, 300);
  });
  expect([await respuesta, readdirSync(carpeta())]).toEqual([400, []]);
});

it("quien no trae el código no deja fuera al teléfono con envíos que no terminan", async () => {
  const { port, host } = new URL(origen);
  // Four kinds of request, two of each, announce a million bytes and send one. The promises
  // resolve only when the sockets close, so the test would hang if the receiver kept waiting for
  // the bodies.
  const lentos = ["POST /foto", "POST /x", "GET /", "GET /telefono.js"].flatMap(pedido =>
    [1, 2].map(() => {
      const conexion = connect(Number(port), "127.0.0.1");
      // The reply has to be consumed, or the socket would not reach its `close` event.
      conexion.on("error", () => {}).resume();
      conexion.write(`${pedido} HTTP/1.1\r\nHost: ${host}\r\nContent-Length: 1000000\r\n\r\nx`);
      return new Promise(listo => conexion.on("close", listo));
    }),
  );
  await Promise.all(lentos);
  expect((await pedir({ cuerpo: await foto("red") })).estado).toBe(200);
});

it("se borran las fotos que dejó un programa que ya terminó", () => {
  // The folder name carries the process number: the first is taken to belong to no running
  // process, the second is this very test.
  const [muerta, viva] = [`mv-fotos-qr-999999999-x`, `mv-fotos-qr-${process.pid}-x`].map(n =>
    join(temporal, n),
  );
  for (const ruta of [muerta!, viva!]) {
    mkdirSync(ruta);
    writeFileSync(join(ruta, "foto"), "x");
  }
  quitarFotosAbandonadas(temporal);
  expect([existsSync(muerta!), existsSync(viva!)]).toEqual([false, true]);
});

it("solo se escucha en una dirección privada de este equipo", async () => {
  // The cases sit at the edges: 172.32 is just past the 16 to 31 range, 192.169 is next to
  // 192.168, and the last has only three parts.
  const casos = ["10.0.0.1", "172.16.0.1", "172.32.0.1", "192.168.1.1", "192.169.1.1", "8.8.8.8", "10.0.0"];
  expect(casos.filter(ipPrivada)).toEqual(["10.0.0.1", "172.16.0.1", "192.168.1.1"]);
  for (const ip of ["0.0.0.0", "127.0.0.1"])
    await expect(new ReceptorQr(() => true, { temporal }).iniciar(ip)).rejects.toThrow("Elija una dirección");
});
