// Las valorizaciones independientes como las guarda el cierre. Lo guardado vale para siempre: los períodos
// siguientes se numeran y se reparten con ello.

import { clave, esRegistro, numero, texto } from "@marevia/shared/base/leer";
import { leerBase } from "@marevia/shared/cierres/bases";
import {
  type BloqueValorizacion,
  CIFRAS,
  type Citas,
  type DelReajuste,
  rotuloRedondeo,
  type ValorizacionPorTipo,
} from "./valorizaciones-independientes-tipos";

/** Cada miembro se guarda en este orden y con este nombre: así lo leen también los cierres anteriores. */
interface BloqueGuardado {
  t: string;
  c: string;
  n: number;
  ti: string;
  /** En el orden de `CIFRAS`. */
  f: number[];
  p?: number;
  /** Reajuste, deducciones y otros que se pagan en la liquidación. */
  i?: [number, number, number];
  /** Código, cantidad y monto. */
  l: [string, number, number][];
}

export interface IndependientesGuardados {
  rd: 0 | 1;
  pa: 0 | 1;
  c: [number, number, number];
  r: number;
  q: 0 | 1;
  u: string[];
  b: BloqueGuardado[];
}

const bit = (v: boolean): 0 | 1 => (v ? 1 : 0);

export function independientesParaCierre(v: ValorizacionPorTipo): IndependientesGuardados | null {
  if (!v.activo) return null;
  const { sub, igv, tot } = v.consolidado;
  return {
    rd: bit(v.reajDif),
    pa: bit(v.penAntesIgv),
    c: [sub, igv, tot],
    r: v.redondeo,
    q: bit(v.cuadra),
    u: [...v.marcas],
    b: v.bloques.map(bloque => ({
      t: bloque.tipo,
      c: bloque.clave,
      n: bloque.numero,
      ti: bloque.titulo,
      f: CIFRAS.map(cifra => bloque[cifra]),
      ...(bloque.pen !== undefined && { p: bloque.pen }),
      ...(bloque.info && { i: [bloque.info.reaj, bloque.info.deducciones, bloque.info.otros] as const }),
      l: bloque.lineas.map(({ cod, cant, monto }) => [cod, cant, monto]),
    })) as BloqueGuardado[],
  };
}

// ——— Lectura: lo dañado cuenta como ausente ———

type Registro = Readonly<Record<string, unknown>>;
/** Lo que se lee de un cierre, sin comprobar. */
export type CopiaDelCierre = Registro & { readonly b: readonly unknown[] };

export function guardadoEnCierre(cierre: Registro): CopiaDelCierre | null {
  const copia = leerBase(cierre, "~indep");
  return esRegistro(copia) && Array.isArray(copia.b) ? (copia as CopiaDelCierre) : null;
}

const lista = (v: unknown): readonly unknown[] => (Array.isArray(v) ? v : []);
const monto = (v: unknown): number => numero(v) ?? 0;

/** Los bloques que se valorizaron en un período, por su clave. */
export const marcasGuardadas = (copia: CopiaDelCierre): string[] => lista(copia.u).map(texto);

export const bloquesGuardados = (cierre: Registro): BloqueValorizacion[] =>
  lista(guardadoEnCierre(cierre)?.b)
    .filter(esRegistro)
    .map(bloque => leerBloque(bloque, new Map()));

/** `descripciones` va por la clave de la partida: el cierre no las repite. */
export function desdeCierre(
  copia: CopiaDelCierre,
  per: number | null,
  descripciones: ReadonlyMap<string, string>,
  citas: Citas,
): ValorizacionPorTipo {
  const [sub, igv, tot] = lista(copia.c);
  const cuadra = copia.q !== 0;
  return {
    activo: true,
    per,
    bloques: copia.b.filter(esRegistro).map(bloque => leerBloque(bloque, descripciones)),
    consolidado: { sub: monto(sub), igv: monto(igv), tot: monto(tot) },
    redondeo: monto(copia.r),
    ...citas,
    reajDif: copia.rd === 1,
    penAntesIgv: copia.pa === 1,
    cuadra,
    rotuloRedondeo: rotuloRedondeo(cuadra),
    origen: "cierre",
    marcas: marcasGuardadas(copia),
  };
}

function leerBloque(
  { t, c, n, ti, f, p, i, l }: Registro,
  descripciones: ReadonlyMap<string, string>,
): BloqueValorizacion {
  const tipo = texto(t);
  const cifras = Object.fromEntries(CIFRAS.map((cifra, j) => [cifra, monto(lista(f)[j])]));
  const [reaj, deducciones, otros] = lista(i).map(monto);
  return {
    tipo: tipo === "AD" || tipo === "MM" ? tipo : "OP",
    clave: texto(c),
    numero: monto(n),
    titulo: texto(ti),
    ...(cifras as Record<(typeof CIFRAS)[number], number>),
    lineas: lista(l).map(linea => {
      const [cod, cant, importe] = lista(linea);
      return {
        cod: texto(cod),
        desc: descripciones.get(clave(cod)) ?? "",
        cant: monto(cant),
        monto: monto(importe),
      };
    }),
    ...(numero(p) !== null && { pen: monto(p) }),
    ...(Array.isArray(i) && {
      info: { reaj: reaj ?? 0, deducciones: deducciones ?? 0, otros: otros ?? 0 } satisfies DelReajuste,
    }),
  };
}
