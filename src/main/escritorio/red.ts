// Lo que las páginas piden por red: se les dan los archivos del programa y nada sale a internet.
import { readFile } from "node:fs/promises";
import type { Protocol } from "devtools-protocol";
import { ORIGEN_WEB, RUTA_MENSAJES } from "../../enlace/mensajes";
import type { RespuestaPagina, ServidorPaginas } from "./contrato";
import { aApp } from "./direcciones";
import type { Navegador } from "./navegador";
import type { VentanaNavegador } from "./ventana-nativa";

interface EntornoRed {
  servidor(): ServidorPaginas;
  /** La ventana cuyo marco principal pide. */
  ventanaDe(marco: string): VentanaNavegador | undefined;
}

const NO_ENCONTRADO: RespuestaPagina = { estado: 404, cabeceras: {}, cuerpo: "No encontrado" };

/** Responde a todo lo que piden las páginas: sus archivos y sus mensajes grandes; nada más sale. */
export function atenderRed({ conexion }: Navegador, entorno: EntornoRed): void {
  const responder = async (pedido: Protocol.Fetch.RequestPausedEvent): Promise<RespuestaPagina | null> => {
    const { url, method } = pedido.request;
    if (!url.startsWith(`${ORIGEN_WEB}/`)) return null;
    const ventana = entorno.ventanaDe(pedido.frameId);
    const ruta = url.slice(ORIGEN_WEB.length);
    if (ruta.startsWith(RUTA_MENSAJES)) {
      const cuerpo = await ventana?.pagina.mensajeGrande(Number(ruta.slice(RUTA_MENSAJES.length)));
      return cuerpo ? { estado: 200, cabeceras: { "cache-control": "no-store" }, cuerpo } : NO_ENCONTRADO;
    }
    // El navegador toma de aquí el icono de la ventana.
    if (ruta === "/favicon.ico" && ventana?.opciones.icono) {
      return { estado: 200, cabeceras: {}, cuerpo: await readFile(ventana.opciones.icono) };
    }
    if (pedido.resourceType === "Document" && ventana && !ventana.pagina.admite(url)) return null;
    if (method !== "GET") return NO_ENCONTRADO;
    return entorno.servidor()(aApp(url));
  };

  conexion.on("Fetch.requestPaused", async pedido => {
    const { requestId } = pedido;
    const respuesta = await responder(pedido).catch(() => NO_ENCONTRADO);
    const paso = respuesta
      ? conexion.send("Fetch.fulfillRequest", {
          requestId,
          responseCode: respuesta.estado,
          responseHeaders: Object.entries(respuesta.cabeceras).map(([name, value]) => ({ name, value })),
          body: Buffer.from(respuesta.cuerpo as Uint8Array).toString("base64"),
        })
      : // Con «Aborted» una navegación prohibida deja la página como estaba.
        conexion.send("Fetch.failRequest", { requestId, errorReason: "Aborted" });
    await paso.catch(() => {});
  });
}
