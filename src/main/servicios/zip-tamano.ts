// Cuánto ocupará un ZIP al abrirse, según su propio directorio: unos pocos kilobytes pueden esconder gigabytes.
const FIN = 0x06054b50;
const ENTRADA = 0x02014b50;
const LARGO_FIN = 22;
const EN_64_BITS = 0xffffffff;

/** La suma de lo que declara cada archivo; null si no es un ZIP o su directorio está incompleto. */
export function tamanoDescomprimido(bytes: Uint8Array): number | null {
  const datos = new DataView(bytes.buffer, bytes.byteOffset, bytes.byteLength);
  try {
    const fin = buscarFin(datos);
    let { pos, archivos } = directorio(datos, fin);
    let total = 0;
    for (; archivos > 0; archivos--) {
      if (datos.getUint32(pos, true) !== ENTRADA) return null;
      const nombre = datos.getUint16(pos + 28, true);
      const extra = datos.getUint16(pos + 30, true);
      const declarado = datos.getUint32(pos + 24, true);
      total += declarado === EN_64_BITS ? tamanoEn64(datos, pos + 46 + nombre, extra) : declarado;
      pos += 46 + nombre + extra + datos.getUint16(pos + 32, true);
    }
    return total;
  } catch (error) {
    // Una posición fuera del archivo.
    if (error instanceof RangeError) return null;
    throw error;
  }
}

function buscarFin(datos: DataView): number {
  let pos = datos.byteLength - LARGO_FIN;
  while (datos.getUint32(pos, true) !== FIN) pos--;
  return pos;
}

function directorio(datos: DataView, fin: number): { pos: number; archivos: number } {
  const pos = datos.getUint32(fin + 16, true);
  if (pos !== EN_64_BITS) return { pos, archivos: datos.getUint16(fin + 10, true) };
  const registro = Number(datos.getBigUint64(fin - 12, true));
  return {
    pos: Number(datos.getBigUint64(registro + 48, true)),
    archivos: Number(datos.getBigUint64(registro + 32, true)),
  };
}

/** El campo adicional 1 empieza con el tamaño que no cupo en 32 bits. */
function tamanoEn64(datos: DataView, inicio: number, largo: number): number {
  for (let pos = inicio; pos < inicio + largo; pos += 4 + datos.getUint16(pos + 2, true)) {
    if (datos.getUint16(pos, true) === 1) return Number(datos.getBigUint64(pos + 4, true));
  }
  return EN_64_BITS;
}
