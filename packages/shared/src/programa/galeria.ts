// Límites de las fotos, iguales en la página y en el proceso principal.
const MB = 1024 * 1024;

export const MAX_FOTO_ORIGINAL = 30 * MB;
export const MAX_PIXELES = 80_000_000;
/** Lado mayor de una foto guardada, en píxeles, y su calidad JPEG. */
export const LADO_FOTO = 1600;
export const CALIDAD_FOTO = 82;

export const MAX_FOTOS_GALERIA = 2000;
export const MAX_BYTES_GALERIA = 500 * MB;
/** En cada pedido de editar, borrar o vincular, y en cada lote que se carga. */
export const MAX_ELEGIDAS = 100;
export const MAX_FOTOS_DOCUMENTO = 120;
export const MAX_FOTOS_SEACE = 2;
export type FotosPorPagina = 2 | 4 | 6;

export const LARGOS = { titulo: 160, descripcion: 400, etiquetas: 400, frente: 120, par: 100 } as const;
export const MAX_LEYENDA = 400;

export const DOCUMENTOS = {
  informe: "Informe del residente",
  valorizacion: "Valorización",
  bitacora: "Bitácora",
} as const;
export type TipoDocumento = keyof typeof DOCUMENTOS;

/** Un documento del mes que lleva fotos. `registro` solo identifica a un asiento de la Bitácora. */
export interface DestinoFoto {
  documento: TipoDocumento;
  per: number;
  registro: string;
}

/** El período de un asiento sale de su fecha, que se puede corregir: no lo distingue de otro. */
export const mismoDocumento = (a: DestinoFoto, b: DestinoFoto): boolean =>
  a.documento === b.documento && (a.documento === "bitacora" ? a.registro === b.registro : a.per === b.per);
