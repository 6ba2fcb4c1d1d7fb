// Un archivo ZIP en memoria. La compresión corre fuera del hilo principal.
import { pipeline, Readable } from "node:stream";
import { buffer } from "node:stream/consumers";
import { crc32, createDeflateRaw } from "node:zlib";

/** Una entrada: sus bytes, o sus textos uno tras otro para no tenerla entera en memoria. */
export type EntradaZip = readonly [nombre: string, contenido: Uint8Array | Iterable<string>];

const COMPRIMIDO = 8;
/** 1 de enero de 1980: la fecha no dice nada de un contenido recién generado. */
const FECHA = 0x21;

export async function zip(entradas: Iterable<EntradaZip>): Promise<Uint8Array> {
  const partes: Uint8Array[] = [];
  const indice: Uint8Array[] = [];
  let posicion = 0;
  for (const [nombre, contenido] of entradas) {
    const { datos, crc, largo } = await comprimir(contenido);
    const bytesNombre = Buffer.from(nombre);
    // Lo que repiten la cabecera de la entrada y el índice final.
    const comun = Buffer.alloc(26);
    comun.writeUInt16LE(20, 0);
    comun.writeUInt16LE(COMPRIMIDO, 4);
    comun.writeUInt16LE(FECHA, 8);
    comun.writeUInt32LE(crc, 10);
    comun.writeUInt32LE(datos.length, 14);
    comun.writeUInt32LE(largo, 18);
    comun.writeUInt16LE(bytesNombre.length, 22);
    const resto = Buffer.alloc(14);
    resto.writeUInt32LE(posicion, 10);
    partes.push(Buffer.from("PK\x03\x04"), comun, bytesNombre, datos);
    indice.push(Buffer.from("PK\x01\x02\x14\0"), comun, resto, bytesNombre);
    posicion += 30 + bytesNombre.length + datos.length;
  }
  const final = Buffer.alloc(18);
  const n = indice.length / 4;
  final.writeUInt16LE(n, 4);
  final.writeUInt16LE(n, 6);
  final.writeUInt32LE(
    indice.reduce((suma, { length }) => suma + length, 0),
    8,
  );
  final.writeUInt32LE(posicion, 12);
  return Buffer.concat([...partes, ...indice, Buffer.from("PK\x05\x06"), final]);
}

/** Caracteres que se comprimen de una vez: entre tramo y tramo atiende el resto del programa. */
const TRAMO = 100_000;

async function comprimir(contenido: EntradaZip[1]) {
  let crc = 0;
  let largo = 0;
  const contar = (bytes: Uint8Array) => {
    crc = crc32(bytes, crc);
    largo += bytes.length;
    return bytes;
  };
  function* tramos(textos: Iterable<string>) {
    let tramo = "";
    for (const texto of textos) {
      tramo += texto;
      if (tramo.length < TRAMO) continue;
      yield contar(Buffer.from(tramo));
      tramo = "";
    }
    yield contar(Buffer.from(tramo));
  }
  const bytes = contenido instanceof Uint8Array ? [contar(contenido)] : tramos(contenido);
  // El fallo, si lo hay, llega a quien consume el último tramo.
  const salida = pipeline(Readable.from(bytes), createDeflateRaw(), () => {});
  return { datos: await buffer(salida), crc, largo };
}
