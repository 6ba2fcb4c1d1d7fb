// El programa construido, con su navegador y su página de verdad, y quien lo usa con teclado y ratón.
import { readFileSync } from "node:fs";
import { join } from "node:path";
import type { Sesion } from "../src/main/escritorio/conexion";
import type { Escritorio } from "../src/main/escritorio/contrato";
import { iniciarEscritorio } from "../src/main/escritorio/escritorio";
import type { PaginaNavegador } from "../src/main/escritorio/pagina";
import { iniciar } from "../src/main/main";
import type { AppVantrel } from "../src/main/programa/app";
import { Entorno } from "../src/main/programa/entorno";
import type { VentanaObra } from "../src/main/programa/ventana";
import { Raton, Teclado } from "./apoyo-manos";

export const CONSTRUIDO = join(import.meta.dirname, "../dist");
/** Holgura para una máquina ocupada. */
const PLAZO_MS = 20_000;

type Nada = false | null | undefined;

/** Lo que `leer` dé cuando por fin dé algo. */
export async function hasta<T>(falta: string, leer: () => Promise<T | Nada> | T | Nada): Promise<T> {
  const limite = Date.now() + PLAZO_MS;
  for (;;) {
    const leido = await leer();
    if (leido) return leido;
    if (Date.now() > limite) throw new Error(falta);
    await new Promise(seguir => setTimeout(seguir, 20));
  }
}

export interface EnMarcha {
  app: AppVantrel;
  escritorio: Escritorio;
  /** Código con que terminó. */
  final: Promise<number>;
}

/** El programa dentro de este proceso, con todo lo suyo en `carpeta`. */
export async function abrirPrograma(carpeta: string, ...argumentos: string[]): Promise<EnMarcha> {
  let terminar: (codigo: number) => void;
  const final = new Promise<number>(resolver => (terminar = resolver));
  const escritorio = (await iniciarEscritorio({
    carpetaUsuario: join(carpeta, "usuario"),
    puente: readFileSync(join(CONSTRUIDO, "enlace/enlace.js"), "utf8"),
    terminar: codigo => terminar(codigo),
  }))!;
  const carpetas = { dirRenderer: join(CONSTRUIDO, "interfaz"), recursos: join(CONSTRUIDO, "recursos") };
  const ent = new Entorno({
    ...carpetas,
    userData: escritorio.rutas.usuario,
    documentos: carpeta,
    empaquetada: false,
    test: false,
  });
  return { app: await iniciar(escritorio, ent, carpetas, ["marevia", ...argumentos]), escritorio, final };
}

/** Sin preguntar nada, para dejar libre su carpeta aunque la prueba haya fallado. */
export async function cerrarPrograma({ escritorio, final }: EnMarcha): Promise<void> {
  for (const ventana of [...escritorio.ventanas]) ventana.destruir();
  escritorio.salir();
  await final;
}

export const sesionPagina = ({ wc }: VentanaObra) => (wc as PaginaNavegador).sesion!;

export async function enPagina<T>(ventana: VentanaObra, expression: string): Promise<T> {
  const { result, exceptionDetails } = await sesionPagina(ventana).send("Runtime.evaluate", {
    expression,
    awaitPromise: true,
    returnByValue: true,
  });
  if (exceptionDetails) throw new Error(exceptionDetails.exception?.description ?? exceptionDetails.text);
  return result.value as T;
}

/** En la página: los elementos con ese texto, nombre o globo; con «css:», los del selector. */
const BUSCAR = `que => {
  if (que.startsWith("css:")) return [...document.querySelectorAll(que.slice(4))];
  const dice = texto => (texto ?? "").replace(/\\s+/g, " ").trim() === que;
  const hallados = [...document.querySelectorAll("body *")]
    .filter(e => dice(e.innerText) || dice(e.title) || dice(e.ariaLabel) || dice(e.placeholder));
  return hallados.filter(e => !hallados.some(otro => otro !== e && e.contains(otro)));
}`;
const BUSCAR_CELDA = `(grilla, fila, campo) =>
  [...document.querySelectorAll(\`[data-grid="\${grilla}"] .gr-fila\`)]
    .filter(f => [...f.children].some(celda => celda.innerText.trim() === fila))
    .map(f => f.querySelector(\`[data-campo="\${campo}"]\`))`;
/** El centro de cada elemento que el ratón alcanza; los que están fuera de la vista se traen a ella. */
const ALCANZABLES = `elementos => elementos.flatMap(e => {
  if (!e.checkVisibility() || e.disabled) return [];
  const centro = () => {
    const { x, y, width, height } = e.getBoundingClientRect();
    return [x + width / 2, y + height / 2];
  };
  const libre = ([x, y]) => {
    const encima = document.elementFromPoint(x, y);
    return e.contains(encima) || encima?.closest("button, label")?.contains(e);
  };
  if (!libre(centro())) e.scrollIntoView({ block: "center", inline: "center" });
  return libre(centro()) ? [centro()] : [];
})`;

/** Los que ya no se mueven: nadie pulsa lo que todavía está llegando a su sitio. */
const QUIETOS = `async elementos => {
  const antes = (${ALCANZABLES})(elementos());
  for (let cuadro = 0; cuadro < 3; cuadro++) await new Promise(requestAnimationFrame);
  const ahora = (${ALCANZABLES})(elementos());
  return String(antes) === String(ahora) ? ahora : [];
}`;

/** Quien trabaja en la ventana de esa posición, cuando ya muestra ese texto. */
export async function usuarioDe({ app }: EnMarcha, texto: string, posicion = 0): Promise<Usuario> {
  const ventana = await hasta("La ventana no se abrió.", () => {
    const abierta = [...app.ventanas.values()][posicion];
    return abierta && !abierta.wc.cargando && abierta;
  });
  const usuario = new Usuario(ventana);
  await usuario.ve(texto);
  return usuario;
}

export class Usuario {
  #sesion: Sesion | null = null;
  #teclado!: Teclado;
  #raton!: Raton;

  constructor(readonly ventana: VentanaObra) {}

  /** La página puede volver en otro navegador. */
  get manos(): { teclado: Teclado; raton: Raton } {
    const sesion = sesionPagina(this.ventana);
    if (sesion !== this.#sesion) {
      this.#sesion = sesion;
      this.#teclado = new Teclado(sesion);
      this.#raton = new Raton(sesion, this.#teclado);
    }
    return { teclado: this.#teclado, raton: this.#raton };
  }

  leer<T>(expresion: string): Promise<T> {
    return enPagina<T>(this.ventana, expresion);
  }

  /** Una tecla o una combinación: «Enter», «Control+s». */
  async teclas(...combinaciones: string[]): Promise<void> {
    const { teclado } = this.manos;
    for (const combinacion of combinaciones) {
      const partes = combinacion.split("+");
      const ultima = partes.pop()!;
      for (const parte of partes) await teclado.down(parte);
      await teclado.press(ultima);
      for (const parte of partes.reverse()) await teclado.up(parte);
    }
  }

  async escribir(texto: string): Promise<void> {
    await this.manos.teclado.type(texto);
  }

  async #pulsar(que: string, elementos: string, { n = 0, veces = 1 } = {}): Promise<void> {
    const [x, y] = await hasta(`No se ve «${que}».`, async () =>
      (await this.leer<[number, number][]>(`(${QUIETOS})(() => ${elementos})`)).at(n),
    );
    await this.manos.raton.click(x, y, { count: veces });
  }

  /** Espera a que se vea y lo pulsa; `n` elige entre varios, desde el final si es negativo. */
  clic(que: string, opciones?: { n?: number; veces?: number }): Promise<void> {
    return this.#pulsar(que, `(${BUSCAR})(${JSON.stringify(que)})`, opciones);
  }

  /** Elige una celda por el texto de otra de su fila; la fila nueva es «+». */
  async celda(grilla: string, fila: string, campo: string): Promise<void> {
    const datos = [grilla, fila, campo].map(texto => JSON.stringify(texto));
    const celdas = `(${BUSCAR_CELDA})(${datos})`;
    // Sin filas, la tabla de un bloque es una línea con su botón.
    const agregar = `.grilla-plegada[data-grid="${grilla}"] button`;
    if (fila === "+") {
      await hasta(`No se abrió la tabla ${grilla}.`, async () => {
        if (await this.leer(`document.querySelector('.grilla[data-grid="${grilla}"]') !== null`)) return true;
        if (await this.leer(`document.querySelector('${agregar}') !== null`))
          await this.clic(`css:${agregar}`);
        return false;
      });
    }
    // La hoja puede moverse entre que se halla la celda y se pulsa.
    await hasta(`No se pudo elegir ${campo} de ${fila}.`, async () => {
      await this.#pulsar(`${campo} de ${fila}`, celdas);
      return this.leer(`${celdas}.some(celda => celda.classList.contains("gr-activa"))`);
    });
  }

  /** Va a una pantalla con el buscador de módulos. */
  async ir(titulo: string): Promise<void> {
    await this.teclas("Control+k");
    await this.escribir(titulo);
    await this.teclas("Enter");
    await hasta(`No se abrió «${titulo}».`, () =>
      this.leer(`document.querySelector("h1")?.innerText.startsWith(${JSON.stringify(titulo)})`),
    );
  }

  /** Espera a que la página muestre un texto. */
  async ve(texto: string): Promise<void> {
    await hasta(`No se lee «${texto}».`, () =>
      this.leer(`document.body.innerText.includes(${JSON.stringify(texto)})`),
    );
  }

  /** Como si el texto viniera de otro programa. */
  async pegar(texto: string): Promise<void> {
    await this.leer(`navigator.clipboard.writeText(${JSON.stringify(texto)})`);
    const { teclado } = this.manos;
    await teclado.down("Control");
    await teclado.press("v", { commands: ["paste"] });
    await teclado.up("Control");
  }

  async foto(): Promise<Buffer> {
    const { data } = await sesionPagina(this.ventana).send("Page.captureScreenshot", { format: "png" });
    return Buffer.from(data, "base64");
  }
}
