// De un informe en HTML a los bytes de su PDF.
import { randomUUID } from "node:crypto";
import { existsSync, readdirSync } from "node:fs";
import { mkdir, rm, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { pathToFileURL } from "node:url";
import type { Escritorio } from "../escritorio/contrato";
import { type DocumentoReporte, documento, encabezadoPie, type Fuentes } from "./pagina";

const halladas = new Map<string, Fuentes>();

/** La tipografía que acompaña a la página del programa. */
export function buscarFuentes(dirRenderer: string): Fuentes {
  let fuentes = halladas.get(dirRenderer);
  if (!fuentes) {
    const carpeta = join(dirRenderer, "assets");
    const archivos = existsSync(carpeta) ? readdirSync(carpeta) : [];
    const declarar = (peso: number) => {
      const archivo = archivos.find(
        nombre => nombre.startsWith(`inter-latin-${peso}-normal-`) && nombre.endsWith(".woff2"),
      );
      return archivo && pathToFileURL(join(carpeta, archivo)).href;
    };
    fuentes = { regular: declarar(400), semibold: declarar(600) };
    halladas.set(dirRenderer, fuentes);
  }
  return fuentes;
}

/** Un documento grande ocupa varios GB mientras se imprime: van de uno en uno. */
let turno: Promise<unknown> = Promise.resolve();

export function htmlAPdf(
  { impresora, rutas }: Pick<Escritorio, "impresora" | "rutas">,
  doc: DocumentoReporte,
  dirRenderer: string,
): Promise<Uint8Array> {
  const html = documento(doc, buscarFuentes(dirRenderer));
  const { header, footer } = encabezadoPie(doc.obra, doc.titulo, doc.membrete, doc);
  const imprimir = async (): Promise<Uint8Array> => {
    const archivo = join(rutas.temporal, `vantrel-rep-${process.pid}-${Date.now()}-${randomUUID()}.html`);
    try {
      await mkdir(rutas.temporal, { recursive: true });
      await writeFile(archivo, html, { flag: "wx", mode: 0o600 });
      return await impresora.pdf(archivo, {
        horizontal: doc.horizontal,
        encabezado: header,
        pie: footer,
      });
    } finally {
      await rm(archivo, { force: true });
    }
  };
  const impreso = turno.then(imprimir);
  turno = impreso.catch(() => {});
  return impreso;
}
