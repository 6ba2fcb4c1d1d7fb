// Lee el archivo de un dibujo de a pocos y siempre en la misma memoria: pedir 300 MB tarda segundos.
import { type FileHandle, open } from "node:fs/promises";
import { LectorDxf, type LecturaDxf, type OpcionesDxf } from "./dxf";
import { decodificarDxf, huellaDxf } from "./dxf-texto";

const TROZO = 1024 * 1024;

interface DibujoDxf {
  readonly r: LecturaDxf;
  readonly huella: string | null;
}

export async function leerArchivoDxf(ruta: string, opciones: OpcionesDxf, trozo = TROZO): Promise<DibujoDxf> {
  const archivo = await open(ruta);
  try {
    const lector = new LectorDxf();
    let memoria = Buffer.allocUnsafe(trozo);
    let hay = await llenar(archivo, memoria, 0);
    let lugar = hay;
    const { codificacion } = decodificarDxf(memoria.subarray(0, hay));
    const huella = huellaDxf(memoria.subarray(0, hay));
    for (;;) {
      const esFinal = hay < memoria.length;
      const texto = { bytes: memoria.subarray(0, hay), codificacion };
      const desde = lector.leer(texto, esFinal);
      if (desde === null) break;
      // Un registro más largo que la memoria.
      if (desde === 0) memoria = Buffer.concat([memoria], 2 * memoria.length);
      else memoria.copyWithin(0, desde, hay);
      const quedan = hay - desde;
      const leidos = await llenar(archivo, memoria.subarray(quedan), lugar);
      lugar += leidos;
      hay = quedan + leidos;
    }
    return { r: lector.terminar(opciones), huella };
  } finally {
    await archivo.close();
  }
}

/** Da cuántos bytes leyó: menos de los que caben solo al final del archivo. */
async function llenar(archivo: FileHandle, memoria: Buffer, lugar: number): Promise<number> {
  let leidos = 0;
  while (leidos < memoria.length) {
    const { bytesRead } = await archivo.read(memoria, leidos, memoria.length - leidos, lugar + leidos);
    if (bytesRead === 0) break;
    leidos += bytesRead;
  }
  return leidos;
}
