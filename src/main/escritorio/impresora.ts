// Imprimir los reportes a PDF y capturar páginas como imagen, con un navegador sin ventanas.
import { pathToFileURL } from "node:url";
import type { Sesion } from "./conexion";
import type { HojaAbierta, Impresora, OpcionesPdf, Tamano } from "./contrato";
import { Navegador } from "./navegador";

/**
 * Page.printToPDF takes inches, so the millimetres are divided by 25.4: about 8.27 × 11.69.
 */
const A4 = { ancho: 210 / 25.4, alto: 297 / 25.4 };
/** El navegador de impresión tarda en arrancar: se conserva mientras se siga usando. */
const REPOSO_MS = 5 * 60_000;
/** Los documentos van de uno en uno: uno que no termina dejaría sin imprimir a los demás. */
const PLAZO_MS = 10 * 60_000;

/** Imprime en un navegador propio, sin ventanas, que arranca con el primer documento. */
export class ImpresoraNavegador implements Impresora {
  /**
   * Holds the promise, not the browser, so jobs that arrive during startup share one process; null
   * makes the next job start another.
   */
  #navegador: Promise<Navegador> | null = null;
  /**
   * Jobs in progress; the idle timer is armed only when this returns to 0.
   */
  #enUso = 0;
  #reposo: NodeJS.Timeout | undefined;

  constructor(private readonly perfil: string) {}

  pdf(archivoHtml: string, opciones: OpcionesPdf): Promise<Uint8Array> {
    return this.#conDocumentos([archivoHtml], ([sesion]) => imprimir(sesion!, opciones));
  }

  /**
   * The sheets keep the order of the files and are usable only until trabajo settles, because
   * their browser context is disposed of right after.
   */
  conHojas<T>(archivosHtml: readonly string[], trabajo: (hojas: HojaAbierta[]) => Promise<T>): Promise<T> {
    return this.#conDocumentos(archivosHtml, async sesiones => {
      // Switches to print styles before trabajo runs, so what it measures in a page follows the
      // same media rules as the PDF.
      await Promise.all(sesiones.map(s => s.send("Emulation.setEmulatedMedia", { media: "print" })));
      return trabajo(sesiones.map(hojaDe));
    });
  }

  capturar(archivoHtml: string, { ancho, alto }: Tamano): Promise<Uint8Array> {
    return this.#conDocumentos([archivoHtml], async ([sesion]) => {
      // With both scale factors at 1, one CSS pixel is one image pixel, and the capture measures
      // exactly ancho × alto.
      const medidas = { width: ancho, height: alto, deviceScaleFactor: 1, mobile: false };
      await sesion!.send("Emulation.setDeviceMetricsOverride", medidas);
      const { data } = await sesion!.send("Page.captureScreenshot", {
        clip: { x: 0, y: 0, width: ancho, height: alto, scale: 1 },
      });
      return Buffer.from(data, "base64");
    });
  }

  async cerrar(): Promise<void> {
    clearTimeout(this.#reposo);
    const navegador = this.#navegador;
    // Cleared before waiting, so a job arriving during the shutdown starts a new browser instead
    // of using the one being closed. If startup had failed, there is nothing to close.
    this.#navegador = null;
    await (await navegador?.catch(() => null))?.cerrar();
  }

  async #iniciar(): Promise<Navegador> {
    const navegador = await Navegador.iniciar({ perfil: this.perfil, invisible: true });
    navegador.al("perdido", () => {
      this.#navegador = null;
    });
    return navegador;
  }

  async #conDocumentos<T>(
    archivosHtml: readonly string[],
    trabajo: (sesiones: Sesion[]) => Promise<T>,
  ): Promise<T> {
    // Disarms the idle shutdown first; otherwise it could close the browser in the middle of this
    // job.
    clearTimeout(this.#reposo);
    this.#enUso++;
    try {
      this.#navegador ??= this.#iniciar();
      // Forgets a failed startup so that the next job tries again; this job still receives the
      // error from the await below.
      this.#navegador.catch(() => {
        this.#navegador = null;
      });
      const { conexion } = await this.#navegador;
      // Cada trabajo en su propio contexto: nada queda de uno para otro.
      const { browserContextId } = await conexion.send("Target.createBrowserContext");
      try {
        const sesiones = archivosHtml.map(async archivo => {
          const { targetId } = await conexion.send("Target.createTarget", {
            url: "about:blank",
            browserContextId,
          });
          const { sessionId } = await conexion.send("Target.attachToTarget", { targetId, flatten: true });
          const sesion = conexion.sesion(sessionId);
          await abrir(sesion, pathToFileURL(archivo).href);
          return sesion;
        });
        // The await matters: returning the bare promise would run the finally block and dispose of
        // the pages while trabajo was still using them.
        return await trabajo(await Promise.all(sesiones));
      } finally {
        // A failure here is ignored so that it doesn't hide the job's own result or error, for
        // instance when the browser has already died.
        await conexion.send("Target.disposeBrowserContext", { browserContextId }).catch(() => {});
      }
    } finally {
      if (--this.#enUso === 0) {
        // unref keeps this five-minute wait from holding the process open on its own.
        this.#reposo = setTimeout(() => void this.cerrar(), REPOSO_MS).unref();
      }
    }
  }
}

/** Carga el documento sin guiones; de fuera solo admite tipografías locales. */
async function abrir(sesion: Sesion, direccion: string): Promise<void> {
  // Sin memoria muere solo la página, y el navegador no responde por ella.
  sesion.once("Inspector.targetCrashed", () => sesion.cerrar());
  // A paused request stays pending until it is answered, so each one is either continued or
  // failed; leaving one out could stall the load.
  sesion.on("Fetch.requestPaused", ({ requestId, request, resourceType }) => {
    const tipografia = resourceType === "Font" && request.url.startsWith("file:");
    const paso =
      request.url === direccion || tipografia
        ? sesion.send("Fetch.continueRequest", { requestId })
        : sesion.send("Fetch.failRequest", { requestId, errorReason: "BlockedByClient" });
    paso.catch(() => {});
  });
  // These must be in force before navigating, or the document could run scripts or issue requests
  // that skip the filter.
  await Promise.all([
    sesion.send("Page.enable"),
    sesion.send("Emulation.setScriptExecutionDisabled", { value: true }),
    sesion.send("Fetch.enable", { patterns: [{ urlPattern: "*" }] }),
  ]);
  // Subscribes before navigating, because the load event may arrive before the reply to
  // Page.navigate has been handled.
  const cargado = new Promise((resolver, rechazar) => {
    sesion.once("Page.loadEventFired", resolver);
    // Si el navegador muere a medio cargar, este documento y los que esperan turno no terminarían nunca.
    sesion.once("cerrada", () => rechazar(new Error("Protocol error: Target closed")));
  });
  // If navigation fails first, nobody awaits this promise; the empty handler prevents an unhandled
  // rejection when the session later closes.
  cargado.catch(() => {});
  const { errorText } = await sesion.send("Page.navigate", { url: direccion });
  if (errorText) throw new Error(`No se pudo cargar el documento: ${errorText}`);
  await cargado;
}

const hojaDe = (sesion: Sesion): HojaAbierta => ({
  async evaluar<T>(expresion: string): Promise<T> {
    const { result, exceptionDetails } = await sesion.send(
      "Runtime.evaluate",
      { expression: expresion, returnByValue: true, awaitPromise: true },
      { timeout: PLAZO_MS },
    );
    // An exception thrown inside the page arrives as data in a successful reply, so it has to be
    // turned into an error here.
    if (exceptionDetails) throw new Error(exceptionDetails.exception?.description ?? exceptionDetails.text);
    return result.value as T;
  },
  pdf: opciones => imprimir(sesion, opciones),
});

async function imprimir(
  sesion: Sesion,
  { horizontal = false, desde = 1, etiquetado = true }: OpcionesPdf,
): Promise<Uint8Array> {
  // A desde of 3 prints "3-", from page three to the end, while 1 leaves the range empty and
  // prints the whole document. The result comes back as a stream handle that leer collects.
  const { stream } = await sesion.send(
    "Page.printToPDF",
    {
      landscape: horizontal,
      pageRanges: desde > 1 ? `${desde}-` : "",
      paperWidth: A4.ancho,
      paperHeight: A4.alto,
      printBackground: true,
      preferCSSPageSize: true,
      generateTaggedPDF: etiquetado,
      transferMode: "ReturnAsStream",
    },
    { timeout: PLAZO_MS },
  );
  return leer(sesion, stream!);
}

async function leer(sesion: Sesion, handle: string): Promise<Uint8Array> {
  const trozos: Buffer[] = [];
  for (let fin = false; !fin; ) {
    // Reads up to 1 MiB (1 << 20 bytes) per call. The chunk is stored before eof is looked at,
    // since the last reply can also carry data.
    const { data, eof, base64Encoded } = await sesion.send("IO.read", { handle, size: 1 << 20 });
    trozos.push(Buffer.from(data, base64Encoded ? "base64" : "utf8"));
    fin = eof;
  }
  await sesion.send("IO.close", { handle });
  return Buffer.concat(trozos);
}
