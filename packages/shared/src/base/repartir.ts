/**
 * Reparte un importe por pesos de cualquier signo sin perder un céntimo: los que sobran van a las fracciones
 * mayores. Si los pesos se anulan entre sí, todo va al de mayor magnitud.
 */
export function repartirConSigno(total: number, pesos: readonly number[]): number[] {
  const centimos = Math.round(total * 100);
  const suma = pesos.reduce((s, peso) => s + peso, 0);
  if (Math.abs(suma) < 1e-9) {
    const mayor = pesos.reduce((m, peso, i) => (Math.abs(peso) > Math.abs(pesos[m]!) ? i : m), 0);
    return pesos.map((_, i) => (i === mayor ? centimos / 100 : 0) + 0);
  }
  const exactas = pesos.map(peso => (centimos * peso) / suma);
  const cuotas = exactas.map(exacta => Math.floor(exacta + 1e-9));
  const resto = centimos - cuotas.reduce((s, cuota) => s + cuota, 0);
  const fraccion = (i: number) => exactas[i]! - cuotas[i]!;
  const orden = pesos.map((_, i) => i).sort((a, b) => fraccion(b) - fraccion(a));
  for (const i of orden.slice(0, resto)) cuotas[i]!++;
  return cuotas.map(cuota => cuota / 100 + 0);
}
