// Dos personas cambiaron la misma lista a partir de lo mismo: queda lo que hizo cada una.

const enTextos = (...listas: (readonly unknown[])[]) =>
  listas.map(lista => lista.map(fila => JSON.stringify(fila)));

/** Dónde empieza y termina lo que `nueva` cambió de `antes`. */
function tramo(antes: readonly string[], nueva: readonly string[]): { desde: number; hasta: number } {
  const largo = Math.min(antes.length, nueva.length);
  let desde = 0;
  while (desde < largo && antes[desde] === nueva[desde]) desde++;
  let iguales = 0;
  while (iguales < largo - desde && antes.at(-1 - iguales) === nueva.at(-1 - iguales)) iguales++;
  return { desde, hasta: antes.length - iguales };
}

/** Si tocaron lo mismo, lo de la otra que aquí no estaba va al final. */
export function juntarListas<T>(antes: readonly T[], mia: readonly T[], suya: readonly T[]): readonly T[] {
  const [a, m, s] = enTextos(antes, mia, suya) as [string[], string[], string[]];
  const [mio, suyo] = [tramo(a, m), tramo(a, s)];
  const seguidas = (primera: readonly T[], hasta: number, segunda: readonly T[], desde: number) => [
    ...primera.slice(0, primera.length - (antes.length - hasta)),
    ...antes.slice(hasta, desde),
    ...segunda.slice(desde),
  ];
  const enLoMismo = mio.desde === suyo.desde && mio.hasta === suyo.hasta;
  if (!enLoMismo && mio.hasta <= suyo.desde) return seguidas(mia, mio.hasta, suya, suyo.desde);
  if (!enLoMismo && suyo.hasta <= mio.desde) return seguidas(suya, suyo.hasta, mia, mio.desde);
  const quedan = mia.filter((_, i) => s.includes(m[i]!) || !a.includes(m[i]!));
  return [...quedan, ...suya.filter((_, i) => !a.includes(s[i]!) && !m.includes(s[i]!))];
}

/** Lo que hay en cada lista entre las filas que tienen las dos. */
function entreLasComunes(una: readonly string[], otra: readonly string[]): [string[][], string[][]] {
  const partir = (lista: readonly string[], comunes: readonly string[]) => {
    const tramos: string[][] = [[]];
    for (const fila of lista) {
      if (comunes.includes(fila)) tramos.push([]);
      else tramos.at(-1)!.push(fila);
    }
    return tramos;
  };
  return [partir(una, otra), partir(otra, una)];
}

/** En qué quedó cada fila que cambió. */
function corregidas(antes: readonly string[], nueva: readonly string[]): Map<string, string | undefined> {
  const [previas, nuevas] = entreLasComunes(antes, nueva);
  return new Map(previas.flatMap((tramo, t) => tramo.map((fila, i) => [fila, nuevas[t]?.[i]])));
}

/** Como `juntarListas`, pero de la fila que corrigieron las dos queda la mía. Da también si se reemplazó alguna. */
export function juntarFilas<T>(
  antes: readonly T[],
  mia: readonly T[],
  suya: readonly T[],
): { filas: readonly T[]; reemplazo: boolean } {
  const [a, m, s] = enTextos(antes, mia, suya) as [string[], string[], string[]];
  const mias = corregidas(a, m);
  const perdidas = [...corregidas(a, s)].flatMap(([fila, otra]) =>
    otra && mias.get(fila) && !m.includes(otra) ? otra : [],
  );
  const filas = juntarListas(antes, mia, suya).filter(fila => !perdidas.includes(JSON.stringify(fila)));
  return { filas, reemplazo: perdidas.length > 0 };
}
