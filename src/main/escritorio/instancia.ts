// Que el programa se abra una sola vez: un segundo arranque entrega lo suyo al que ya está abierto.
import { createHash, randomBytes } from "node:crypto";
import { chmodSync, mkdirSync, readFileSync, rmSync, unlinkSync, writeFileSync } from "node:fs";
import { createConnection, createServer, type Server, type Socket } from "node:net";
import { join } from "node:path";
import Database from "better-sqlite3";
import { carpetaTemporal } from "./sistema";

export interface Arranque {
  argumentos: string[];
  /** Carpeta de trabajo del otro proceso: de ella cuelgan sus rutas relativas. */
  carpeta: string;
}

/** La instancia que manda; recibe los arranques posteriores. */
export interface Instancia {
  /** Entrega también los que llegaron antes de llamar. */
  alArrancarOtra(accion: (arranque: Arranque) => void): void;
  soltar(): void;
}

const LARGO_MAXIMO = 64 * 1024;
const ESPERA_MS = 10_000;
/** Lo que cabe en la dirección de un socket. */
const RUTA_MAXIMA = 100;

function direccionSocket(carpeta: string): string {
  const huella = createHash("sha256").update(carpeta).digest("hex").slice(0, 24);
  if (process.platform === "win32") return `\\\\.\\pipe\\marevia-${huella}`;
  const directa = join(carpeta, "instancia.sock");
  if (Buffer.byteLength(directa) <= RUTA_MAXIMA) return directa;
  return join(carpetaTemporal(), `${huella}.sock`);
}

/**
 * El sistema suelta este cerrojo cuando el proceso muere, como sea que muera: no hay restos que
 * juzgar ni dos arranques simultáneos que ganen a la vez.
 */
function tomarCerrojo(archivo: string): Database.Database | null {
  const cerrojo = new Database(archivo, { timeout: 0 });
  try {
    cerrojo.exec("BEGIN EXCLUSIVE");
    return cerrojo;
  } catch (error) {
    cerrojo.close();
    const { code } = error as { code?: string };
    if (code === "SQLITE_BUSY") return null;
    if (code !== "SQLITE_NOTADB") throw error;
    // Nunca guarda nada: uno que un corte dejó dañado se hace de nuevo.
    unlinkSync(archivo);
    return tomarCerrojo(archivo);
  }
}

function leerMensaje(texto: string, ficha: string): Arranque | null {
  try {
    const mensaje = JSON.parse(texto);
    const { argumentos, carpeta } = mensaje;
    const valido =
      mensaje.ficha === ficha &&
      typeof carpeta === "string" &&
      Array.isArray(argumentos) &&
      argumentos.every(argumento => typeof argumento === "string");
    return valido ? { argumentos, carpeta } : null;
  } catch {
    return null;
  }
}

function atender(conexion: Socket, ficha: string, alLlegar: (arranque: Arranque) => void): void {
  let texto = "";
  conexion.setEncoding("utf8").setTimeout(ESPERA_MS, () => conexion.destroy());
  conexion.on("error", () => conexion.destroy());
  conexion.on("data", trozo => {
    texto += trozo;
    if (texto.length > LARGO_MAXIMO) conexion.destroy();
    if (!texto.endsWith("\n")) return;
    const arranque = leerMensaje(texto, ficha);
    if (!arranque) {
      conexion.destroy();
      return;
    }
    conexion.end("recibido");
    alLlegar(arranque);
  });
}

async function escuchar(direccion: string, alConectar: (conexion: Socket) => void): Promise<Server> {
  // Con el cerrojo en la mano, un socket que exista es de un proceso muerto.
  if (process.platform !== "win32") rmSync(direccion, { force: true });
  const servidor = createServer(alConectar);
  await new Promise<void>((resolver, rechazar) => {
    servidor.once("error", rechazar).listen(direccion, resolver);
  });
  if (process.platform !== "win32") chmodSync(direccion, 0o700);
  return servidor.unref();
}

function entregar(direccion: string, mensaje: string): Promise<boolean> {
  return new Promise(resolver => {
    let respuesta = "";
    const conexion = createConnection(direccion, () => conexion.write(`${mensaje}\n`));
    conexion.setEncoding("utf8").setTimeout(ESPERA_MS, () => conexion.destroy());
    conexion.on("data", trozo => {
      respuesta += trozo;
    });
    conexion.on("error", () => {});
    conexion.on("close", () => resolver(respuesta === "recibido"));
  });
}

/** La instancia única de esta carpeta, o null si ya había otra y recibió estos argumentos. */
export async function tomarInstancia(carpeta: string, arranque: Arranque): Promise<Instancia | null> {
  mkdirSync(carpeta, { recursive: true, mode: 0o700 });
  const archivoFicha = join(carpeta, "instancia.ficha");
  const direccion = direccionSocket(carpeta);
  const limite = Date.now() + ESPERA_MS;
  let cerrojo = tomarCerrojo(join(carpeta, "instancia.cerrojo"));
  while (!cerrojo) {
    try {
      const ficha = readFileSync(archivoFicha, "utf8");
      if (await entregar(direccion, JSON.stringify({ ficha, ...arranque }))) return null;
    } catch {
      // La otra aún no escribió su ficha.
    }
    if (Date.now() > limite) throw new Error("Marevia ya está abierta, pero no responde.");
    // La otra está empezando o terminando.
    await new Promise(seguir => setTimeout(seguir, 100));
    cerrojo = tomarCerrojo(join(carpeta, "instancia.cerrojo"));
  }

  const ficha = randomBytes(32).toString("hex");
  rmSync(archivoFicha, { force: true });
  writeFileSync(archivoFicha, ficha, { mode: 0o600 });
  const guardados: Arranque[] = [];
  let avisar = (otro: Arranque): void => void guardados.push(otro);
  const servidor = await escuchar(direccion, conexion => atender(conexion, ficha, otro => avisar(otro)));
  return {
    alArrancarOtra(accion) {
      avisar = accion;
      guardados.splice(0).forEach(accion);
    },
    soltar() {
      servidor.close();
      cerrojo.close();
    },
  };
}
