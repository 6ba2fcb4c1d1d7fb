// Dos personas cambiaron la misma lista a partir de lo mismo: queda lo que hizo cada una.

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
  const [a, m, s] = [antes, mia, suya].map(lista => lista.map(fila => JSON.stringify(fila))) as [
    string[],
    string[],
    string[],
  ];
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
