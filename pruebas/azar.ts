// Partidas al azar que se pueden repetir, y acortar hasta lo que las hace fallar.

/** Siempre el mismo azar para la misma semilla. */
export function azarDe(semilla: number): () => number {
  let estado = semilla;
  return () => {
    estado = (estado + 0x6d2b79f5) | 0;
    let t = Math.imul(estado ^ (estado >>> 15), 1 | estado);
    t = (t + Math.imul(t ^ (t >>> 7), 61 | t)) ^ t;
    return ((t ^ (t >>> 14)) >>> 0) / 2 ** 32;
  };
}

/** Los pasos que bastan para que siga fallando: quita la mitad, luego un cuarto, y así hasta de uno en uno. */
export async function acortar<P>(
  pasos: readonly P[],
  falla: (pasos: readonly P[]) => Promise<boolean>,
): Promise<readonly P[]> {
  let quedan = pasos;
  for (let tramo = Math.ceil(pasos.length / 2); tramo > 0; ) {
    const antes = quedan.length;
    for (let i = 0; i < quedan.length; ) {
      const menos = quedan.toSpliced(i, tramo);
      if (await falla(menos)) quedan = menos;
      else i += tramo;
    }
    if (tramo > 1) tramo = Math.ceil(tramo / 2);
    else if (quedan.length === antes) tramo = 0;
  }
  return quedan;
}
