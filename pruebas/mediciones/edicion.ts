// Lo que espera quien edita una celda en una obra grande: de pedir que se guarde a ver dibujado todo lo
// que depende de ella, en el programa de verdad.
import { mkdirSync, rmSync } from "node:fs";
import { join } from "node:path";
import { asegurarPantalla, carpetaTemporal } from "../apoyo-escritorio";
import { abrirPrograma, cerrarPrograma, type Usuario, usuarioDe } from "../apoyo-programa";
import { obraGrande } from "../obra-grande";
import { obraEnDisco } from "../sesion-de-prueba";

const VECES = 50;
const POR_SECCION = 25;
/** Entre edición y edición, lo que tarda una persona: sin esto serían una sola ráfaga. */
const PAUSA_MS = 250;

/** En la página: `edicion` dará los momentos del camino de la próxima. */
const CRONOMETRO = `edicion = new Promise(resolver => {
  const ahora = () => performance.timeOrigin + performance.now();
  const { id } = document.querySelector(".gr-activa").parentElement.dataset;
  const dependiente = () => document.querySelector(\`[data-id="\${id}"] [data-campo="parc"]\`)?.textContent;
  const antes = dependiente();
  let pedida, recibida;
  addEventListener("keydown", () => (pedida = ahora()), { capture: true, once: true });
  const soltar = vantrel.on("calc:listo", () => (recibida ??= ahora()));
  const alDibujar = () => {
    if (dependiente() === antes) return requestAnimationFrame(alDibujar);
    soltar();
    // El mensaje se atiende cuando el cuadro ya se pintó.
    const { port1, port2 } = new MessageChannel();
    port1.onmessage = () => resolver({ pedida, recibida, pintada: ahora() });
    port2.postMessage(0);
  };
  requestAnimationFrame(alDibujar);
}); 0`;

interface Camino {
  pedida: number;
  recibida: number;
  pintada: number;
}

const ahora = () => performance.timeOrigin + performance.now();
const mediana = (ms: number[]): number => ms.sort((a, b) => a - b)[ms.length >> 1]!;

async function editarVeces(u: Usuario): Promise<Record<string, number[]>> {
  const ms: Record<string, number[]> = {};
  const anotar = (paso: string, valor: number) => (ms[paso] ??= []).push(valor);
  const { ventana } = u;
  // Lo que el proceso principal termina de armar sale hacia la página por aquí.
  let armadas = 0;
  const enviar = ventana.enviar.bind(ventana);
  ventana.enviar = (evento, datos) => {
    if (evento === "calc:listo") armadas = ahora();
    enviar(evento, datos);
  };
  for (let n = 0; n < VECES; n++) {
    // De arriba abajo por una sección, y otra vez desde su principio.
    if (n % POR_SECCION === 0) {
      await u.teclas("Control+Home");
      await u.celda("partidas", "01.01.01", "metd");
    }
    await u.escribir(String(100 + n));
    await new Promise(seguir => setTimeout(seguir, PAUSA_MS));
    await u.leer(CRONOMETRO);
    await u.teclas("Enter");
    const { pedida, recibida, pintada } = await u.leer<Camino>("edicion");
    anotar("todo", pintada - pedida);
    anotar("proceso principal", armadas - pedida);
    anotar("motor", ventana.motor!.ultimoMs);
    anotar("transporte", recibida - armadas);
    anotar("página", pintada - recibida);
  }
  return ms;
}

export async function medir(): Promise<{ nombre: string; ms: number }[]> {
  const pantalla = await asegurarPantalla();
  const carpeta = carpetaTemporal();
  const obras = join(carpeta, "Marevia", "Obras");
  mkdirSync(obras, { recursive: true });
  const programa = await abrirPrograma(
    carpeta,
    await obraEnDisco(join(obras, "Grande.vantrel"), obraGrande()),
  );
  try {
    const u = await usuarioDe(programa, "Panel de obra");
    await u.ir("Partidas y APU");
    const ms = await editarVeces(u);
    return Object.entries(ms).map(([paso, tiempos]) => ({
      nombre: `editar una celda en pantalla: ${paso}`,
      ms: mediana(tiempos),
    }));
  } finally {
    await cerrarPrograma(programa);
    pantalla?.kill();
    rmSync(carpeta, { recursive: true, force: true, maxRetries: 5 });
  }
}
