// El panel fotográfico como documento aparte: unas fotos con su portada.

import { type DestinoFoto, DOCUMENTOS, type FotosPorPagina } from "@marevia/shared/programa/galeria";
import { lugarDeObra } from "@marevia/shared/texto/ficha-obra";
import { identidadDeApp } from "@marevia/shared/texto/membrete";
import type { ObraSesion } from "../db/sesion";
import type { AppVantrel } from "../programa/app";
import type { ModeloInforme, Par } from "../puente/informe-residente/bloques";
import { type Proyecto, texto } from "../servicios/filas";
import { ErrorGaleria } from "../servicios/galeria/almacen";
import { fotosPanel } from "../servicios/galeria/reportes";
import { proyectoDelPeriodo } from "../servicios/periodos-cerrados";
import { pdfInforme } from "./informe-residente/pdf";

export interface PedidoPanel {
  porPagina?: unknown;
  destino?: DestinoFoto;
  ids?: unknown;
  /** El período que se mira; sin destino, es el de la portada. */
  corte?: number;
}

const PROCEDENCIA =
  "Imágenes optimizadas guardadas en el archivo de obra. Fecha de toma según EXIF o registro manual; sin GPS en este reporte.";
const esPorPagina = (v: unknown): v is FotosPorPagina => v === 2 || v === 4 || v === 6;

function modeloPanel(sesion: ObraSesion, proyecto: Proyecto, pedido: PedidoPanel): ModeloInforme {
  const { porPagina = 4, destino, corte = 1 } = pedido;
  if (!esPorPagina(porPagina)) throw new ErrorGaleria("Elija 2, 4 o 6 fotos por página.");
  const fotos = fotosPanel(sesion, pedido);
  const obra = proyecto.nombre || sesion.nombre;
  const per = destino?.per ?? corte;
  const portada: Par[] = [
    ["Obra", obra],
    ["Ubicación", lugarDeObra(proyecto) || "—"],
    ["Residente", texto(proyecto.resp) || "—"],
    ["Fotografías", String(fotos.length)],
    ["Procedencia", PROCEDENCIA],
  ];
  return {
    per,
    titulo: "Panel fotográfico de obra",
    subtitulo: destino
      ? `${DOCUMENTOS[destino.documento]} · Período ${per}`
      : "Registro fotográfico seleccionado",
    obra,
    portada,
    indice: false,
    secciones: [
      {
        clave: "fotos",
        num: 1,
        titulo: "Registro fotográfico",
        bloques: [{ tipo: "fotos", porPagina, fotos }],
      },
    ],
  };
}

export async function exportarPanel(
  app: AppVantrel,
  dirRenderer: string,
  sesion: ObraSesion,
  { formato, ...pedido }: PedidoPanel & { formato: "pdf" | "docx" },
): Promise<Uint8Array> {
  const proyecto = proyectoDelPeriodo(sesion, pedido.destino?.per);
  const modelo = modeloPanel(sesion, proyecto, pedido);
  const taller = {
    escritorio: app.escritorio,
    dirRenderer,
    identidad: identidadDeApp(app, proyecto),
  };
  if (formato === "pdf") return (await pdfInforme(taller, modelo)).bytes;
  const { informeWord } = await import("./informe-residente/word");
  return informeWord(taller, modelo);
}
