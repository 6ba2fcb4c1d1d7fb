// De escribir la orden a leer la ventana: el arranque de verdad, con npm, su navegador y el programa construido.
import { spawn } from "node:child_process";
import { once } from "node:events";
import { readFileSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { buscarNavegador } from "../../scripts/buscar-navegador.mjs";
import { asegurarPantalla, carpetaTemporal } from "../apoyo-escritorio";
import { obraGrande } from "../obra-grande";
import { obraEnDisco } from "../sesion-de-prueba";

/**
 * Being odd, it leaves a true middle value: with five times, the third in order.
 */
const VECES = 5;

/** En la página: cuándo pintó su primer texto. */
const VENTANA = `new Promise(resolver => {
  const alPintar = lista => {
    const [primero] = lista.getEntriesByName("first-contentful-paint");
    if (primero) resolver(performance.timeOrigin + primero.startTime);
  };
  new PerformanceObserver(alPintar).observe({ type: "paint", buffered: true });
})`;
/** En la página: cuándo pintó el Panel con sus cifras. */
const PANEL = `new Promise(resolver => {
  const alDibujar = () => {
    if (!document.querySelector(".panel")) return requestAnimationFrame(alDibujar);
    // El mensaje se atiende cuando el cuadro ya se pintó.
    const { port1, port2 } = new MessageChannel();
    port1.onmessage = () => resolver(performance.timeOrigin + performance.now());
    port2.postMessage(0);
  };
  requestAnimationFrame(alDibujar);
})`;

/**
 * Sorts by number, since the default order compares as text and puts 1000 before 900. The array
 * received is reordered in place.
 */
const mediana = (ms: number[]): number => ms.sort((a, b) => a - b)[ms.length >> 1]!;

/** La dirección por la que se pregunta a la página, cuando ya es la del programa. */
async function buscarPagina(perfil: string): Promise<string> {
  // Asks again every 10 ms while the port file, the browser or the program's page is not there
  // yet. For the first paint this wait does not distort the result, because the page gives the
  // moment from its own buffered record.
  for (;;) {
    try {
      const [puerto] = readFileSync(join(perfil, "DevToolsActivePort"), "utf8").split("\n");
      const paginas = await (await fetch(`http://127.0.0.1:${puerto}/json`)).json();
      // The browser may list other pages while it starts; only an address beginning with https: is
      // taken as the program's.
      const abierta = paginas.find(({ url }: { url: string }) => url.startsWith("https:"));
      if (abierta) return abierta.webSocketDebuggerUrl;
    } catch {
      // El navegador todavía no atiende.
    }
    await new Promise(seguir => setTimeout(seguir, 10));
  }
}

async function preguntar(direccion: string, expression: string): Promise<number> {
  const enchufe = new WebSocket(direccion);
  await once(enchufe, "open");
  // With awaitPromise the browser answers when the page's promise resolves, not when the
  // expression is launched. No events are enabled on this connection, so the first message is the
  // answer.
  const params = { expression, awaitPromise: true, returnByValue: true };
  enchufe.send(JSON.stringify({ id: 1, method: "Runtime.evaluate", params }));
  const [{ data }] = await once(enchufe, "message");
  enchufe.close();
  return JSON.parse(data).result.result.value;
}

async function arrancar(carpeta: string, navegador: string, momento: string, obra: string[]) {
  const usuario = join(carpeta, "usuario");
  // Wall-clock time, which can be compared with the page's timeOrigin plus its own offset.
  // Starting at 10 000, with an origin of 10 300 and a paint at 150, the result is 450 ms.
  const inicio = Date.now();
  const orden = spawn("npm", ["start", "--silent", "--", ...obra], {
    // Con su grupo: npm y el programa terminan juntos.
    detached: true,
    stdio: ["ignore", "pipe", "inherit"],
    env: {
      ...process.env,
      VANTREL_USER_DATA: usuario,
      VANTREL_DOCS: carpeta,
      VANTREL_NAVEGADOR: navegador,
    },
  });
  const ms = (await preguntar(await buscarPagina(join(usuario, "navegador")), momento)) - inicio;
  // The negative number signals the whole process group, so the browser launched beneath npm ends
  // too.
  process.kill(-orden.pid!, "SIGTERM");
  // Output is drained so that the stream can close, and the next start waits for it because it
  // uses the same user folder.
  await once(orden.stdout.resume(), "close");
  return ms;
}

export async function medir(): Promise<{ nombre: string; ms: number }[]> {
  const pantalla = await asegurarPantalla();
  const carpeta = carpetaTemporal();
  const navegador = join(carpeta, "navegador.sh");
  // Wraps the browser to add a debugging port. Zero lets the system choose a free one, which the
  // browser writes in the file that buscarPagina reads.
  const guion = `#!/bin/sh\nexec "${buscarNavegador()}" "$@" --remote-debugging-port=0\n`;
  writeFileSync(navegador, guion, { mode: 0o700 });
  const grande = await obraEnDisco(join(carpeta, "Grande.vantrel"), obraGrande());
  const nuevo: number[] = [];
  const usado: number[] = [];
  const conObra: number[] = [];
  try {
    for (let n = 0; n < VECES; n++) {
      // Deleted once per round, before the first start. The other two starts need the profile that
      // one leaves behind, so their order matters.
      rmSync(join(carpeta, "usuario"), { recursive: true, force: true, maxRetries: 5 });
      nuevo.push(await arrancar(carpeta, navegador, VENTANA, []));
      usado.push(await arrancar(carpeta, navegador, VENTANA, []));
      conObra.push(await arrancar(carpeta, navegador, PANEL, [grande]));
    }
    return [
      { nombre: "de la orden a la ventana, la primera vez", ms: mediana(nuevo) },
      { nombre: "de la orden a la ventana", ms: mediana(usado) },
      { nombre: "de la orden al Panel de una obra de 5 000 partidas", ms: mediana(conObra) },
    ];
  } finally {
    // Runs even if a measurement fails; there may be no screen process to end.
    pantalla?.kill();
    rmSync(carpeta, { recursive: true, force: true, maxRetries: 5 });
  }
}
