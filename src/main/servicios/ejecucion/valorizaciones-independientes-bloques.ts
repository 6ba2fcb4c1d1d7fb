// Lo valorizado en el período de corte, separado en obra principal, adicionales y mayores metrados.
import type { FilaCalendario, ParteValorizada, ResultadoMotor } from "@marevia/engine/tipos";
import { r2 } from "@marevia/shared/base/round";
import { claveRegimen } from "@marevia/shared/norma/regimen";
import { clave, type Lectura, leerProyecto, numero, texto } from "../filas";
import { tasasContrato } from "../presupuesto/presupuesto-adicional-entrada";
import { cantidad, type PartidaPorTipo, partidasPorTipo } from "./valorizaciones-independientes-contrato";
import type { BloqueValorizacion } from "./valorizaciones-independientes-tipos";

/**
 * Shared result of both routes, the engine's split and the one made from the lines.
 */
export interface Separado {
  /** La obra principal va siempre primero. */
  bloques: BloqueValorizacion[];
  /** Los que llevan algún monto. */
  marcas: Set<string>;
}

const monto = (v: unknown): number => numero(v) ?? 0;

/**
 * Every amount starts at 0 and `lineas` is a new array on each call, because the blocks are filled
 * in place afterwards.
 */
const bloqueVacio = (
  tipo: BloqueValorizacion["tipo"],
  claveBloque: string,
  titulo: string,
): BloqueValorizacion => ({
  tipo,
  clave: claveBloque,
  numero: 1,
  titulo,
  cd: 0,
  gg: 0,
  ut: 0,
  v: 0,
  reaj: 0,
  deducciones: 0,
  amortizaciones: 0,
  otros: 0,
  sub: 0,
  igv: 0,
  tot: 0,
  lineas: [],
});
const obraPrincipal = () => bloqueVacio("OP", "OP", "Obra principal");

// ——— Con el reparto por documento del motor ———

export function segunElMotor(partes: readonly ParteValorizada[]): Separado {
  // The main work passes even with a direct cost of 0; the other parts need one other than 0.
  const suyas = partes.filter(({ tipo, cd }) => tipo === "OP" || cd !== 0);
  const bloques = suyas.map(({ tipo, clave: parte, titulo, cd, gg, ut, v, reaj, lineas }) => ({
    ...bloqueVacio(tipo, parte, titulo),
    ...{ cd, gg, ut, v, reaj },
    lineas: lineas
      .filter(l => l.cant !== 0 || l.monto !== 0)
      .map(l => ({ cod: l.cod, desc: l.desc, cant: l.cant, monto: l.monto })),
  }));
  // Guarantees a main block even when the engine gives no part for it.
  if (!bloques.some(({ tipo }) => tipo === "OP")) bloques.unshift(obraPrincipal());
  return { bloques, marcas: new Set(suyas.filter(({ cd }) => cd !== 0).map(parte => parte.clave)) };
}

// ——— Sin él: por las líneas de la valorización ———

export function segunLasLineas(sesion: Lectura, r: ResultadoMotor, fila: FilaCalendario): Separado {
  // The order counts: `valorizar` sets the `v` of each block, which `reajustar` may use as its
  // base. Both change these same objects.
  const { bloques, marcas } = separarLineas(partidasPorTipo(sesion), r);
  valorizar(sesion, r, bloques, fila);
  reajustar(sesion, r, bloques, fila);
  return { bloques, marcas };
}

function separarLineas(
  partidas: ReadonlyMap<string, PartidaPorTipo>,
  { valorizacion }: ResultadoMotor,
): Separado {
  const bloques = new Map([["OP", obraPrincipal()]]);
  const marcas = new Set<string>();
  // Registers the block as well as adding to it, so one just created with `bloqueVacio` enters the
  // map with its first line.
  const cargar = (bloque: BloqueValorizacion, cod: string, desc: string, cant: number, importe: number) => {
    bloques.set(bloque.clave, bloque);
    bloque.cd = r2(bloque.cd + importe);
    bloque.lineas.push({ cod, desc, cant, monto: importe });
  };
  for (const linea of valorizacion.lineas) {
    const partida = partidas.get(clave(linea.cod));
    const [importe, cant] = [monto(linea.m_act), monto(linea.cant_act)];
    // A line with quantity but no amount, or the reverse, still goes through; only those with
    // neither are skipped.
    if (!partida || (importe === 0 && cant === 0)) continue;
    const { cod, desc } = linea;
    if (partida.adicional) {
      const titulo = `Adicional ${partida.doc || "(sin documento)"}`;
      const suyo = bloques.get(partida.bloque) ?? bloqueVacio("AD", partida.bloque, titulo);
      cargar(suyo, cod, desc, cant, importe);
      if (importe !== 0) marcas.add(partida.bloque);
      continue;
    }
    const ahora = linea.cval_acum ?? monto(linea.cant_acum);
    const antes = linea.cval_ant ?? monto(linea.cant_ant);
    // The excess is measured on accumulated quantities. With a base of 100, 20 approved as extra
    // and a price of 50, going from 95 to 110 gives 0 before and 10 now: 10 units and 500 go to
    // "MM".
    const [mayorAhora, mayorAntes] = [partida.mayores(ahora), partida.mayores(antes)];
    const mayores = cantidad(mayorAhora - mayorAntes);
    // Subtracts two rounded accumulated amounts instead of rounding the month's own, so that the
    // months add up to the accumulated figure.
    const deMayores = mayores === 0 ? 0 : r2(r2(mayorAhora * partida.pu) - r2(mayorAntes * partida.pu));
    if (mayores !== 0)
      cargar(bloques.get("MM") ?? bloqueVacio("MM", "MM", "Mayores metrados"), cod, desc, mayores, deMayores);
    const resto = cantidad((linea.cval_acum === undefined ? cant : ahora - antes) - mayores);
    // Obtained by subtraction so that both parts add up to the line's amount to the cent. In the
    // example above, 750 less 500 leaves 250 for the main work, with 5 units.
    const dePrincipal = r2(importe - deMayores);
    if (resto !== 0 || dePrincipal !== 0) cargar(bloques.get("OP")!, cod, desc, resto, dePrincipal);
    if (importe !== 0 && mayores !== 0) marcas.add("MM");
    if (importe !== 0 && resto !== 0) marcas.add("OP");
  }
  // The main work stays even at 0, since `valorizar` needs it in first place.
  return { bloques: [...bloques.values()].filter(({ tipo, cd }) => tipo === "OP" || cd !== 0), marcas };
}

/** Gastos generales y utilidad de cada bloque; la obra principal lleva lo que falta para el calendario. */
function valorizar(
  sesion: Lectura,
  r: ResultadoMotor,
  bloques: readonly BloqueValorizacion[],
  fila: FilaCalendario,
): void {
  const { proyecto, txt } = leerProyecto(sesion);
  const general = tasasContrato(sesion, r);
  const privada = claveRegimen(proyecto) === "Privado";
  const partidas = [...partidasPorTipo(sesion).values()];
  const tasas = ({ tipo, clave: bloque }: BloqueValorizacion) => {
    if (tipo === "MM") return { gg: txt("version_calculo") === "2" ? 0 : general.gg, ut: general.ut };
    const propia = tipo === "AD" ? partidas.find(partida => partida.bloque === bloque) : undefined;
    // An adicional's own utility rate applies only under the "Privado" regime, while its own
    // overhead rate applies under any. Whatever is missing comes from the contract's general
    // rates.
    return { gg: propia?.gg ?? general.gg, ut: (privada ? propia?.ut : null) ?? general.ut };
  };
  const [principal, ...demas] = bloques;
  for (const bloque of demas) {
    const { gg, ut } = tasas(bloque);
    bloque.gg = r2(bloque.cd * gg);
    bloque.ut = r2(bloque.cd * ut);
  }
  // The main block absorbs the rounding: if the calendar has 100 and the others add up to 17.34,
  // it takes 82.66.
  for (const campo of ["gg", "ut"] as const)
    principal![campo] = r2(monto(fila[campo]) - demas.reduce((s, bloque) => s + bloque[campo], 0));
  for (const bloque of bloques) bloque.v = r2(bloque.cd + bloque.gg + bloque.ut);
}

/** Cada adicional con fórmula propia lleva su reajuste; el resto se reparte por su base. */
function reajustar(
  sesion: Lectura,
  { reajuste }: ResultadoMotor,
  bloques: readonly BloqueValorizacion[],
  fila: FilaCalendario,
): void {
  // Built with the same "AD:" prefix as the block keys, so that both can be compared directly.
  const conFormula = new Set(
    sesion.db
      .listado("reajuste_monomio")
      .flatMap(({ formula }) => (texto(formula) ? `AD:${clave(formula)}` : [])),
  );
  const propios = bloques.filter(bloque => conFormula.has(bloque.clave));
  for (const bloque of propios) {
    const formula = reajuste.formulasAd?.find(f => `AD:${clave(f.formula)}` === bloque.clave);
    // Without a matching formula, or without this period in it, the adjustment is 0.
    bloque.reaj = monto(formula?.periodos.find(({ per }) => per === fila.per)?.reaj);
  }
  const comunes = bloques.filter(bloque => !propios.includes(bloque));
  const soloCd = leerProyecto(sesion).txt("reaj_base") === "Costo directo";
  const bases = comunes.map(({ cd, v }) => (soloCd ? cd : v));
  const suma = bases.reduce((s, base) => s + base, 0);
  // `rad` is taken off only when some block here carries its own formula; otherwise the whole
  // adjustment is shared out.
  const total = r2(monto(fila.reaj) - (propios.length > 0 ? monto(fila.rad) : 0));
  let falta = total;
  comunes.forEach((bloque, i) => {
    const ultimo = i === comunes.length - 1;
    // The last block takes what is left, so no cent is lost: 100 over three equal bases gives
    // 33.33, 33.33 and 33.34. If the bases add up to 0, the division is avoided and the last block
    // takes the whole total.
    bloque.reaj = ultimo ? falta : suma === 0 ? 0 : r2((total * bases[i]!) / suma);
    falta = r2(falta - bloque.reaj);
  });
}
