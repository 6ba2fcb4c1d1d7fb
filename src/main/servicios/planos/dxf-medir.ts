// Cuánto mide cada entidad de un dibujo, en sus unidades, y la huella que delata a dos dibujadas encima.
import { contornosHatch } from "./dxf-sombreado";
import { f4g, menor, numero, pt3g, type Registro, textoDxf, valor } from "./dxf-valores";
import {
  areaLazos,
  areaPoligonoConSigno,
  areaPolilineaConSigno,
  barrido,
  DemasiadoComplejo,
  dist3,
  esDesmedida,
  largoElipse,
  largoPoligonal,
  largoPolilinea,
  muestrearPorAjuste,
  muestrearSpline,
  type Punto3,
  type Vertice,
} from "./geometria";

export interface MedidaDxf {
  readonly tipo: string;
  readonly medida: "lineal" | "superficie" | "bloque";
  /** De una superficie, su perímetro. */
  readonly longitud: number;
  readonly area: number;
  /**
   * It is 1 except for insertions, where it is the number of copies in the array.
   */
  readonly cantidad: number;
  /** Una curva que no se pudo trazar: su longitud es la de sus puntos. */
  readonly aproximada?: true;
  /** Igual en dos entidades dibujadas una encima de la otra. */
  readonly huellaGeom?: string;
  readonly bloque?: string;
  readonly atributos?: Readonly<Record<string, string>>;
}
export interface EntidadDxf extends Omit<MedidaDxf, "huellaGeom" | "aproximada"> {
  readonly id: string;
  readonly capa: string;
  /** El bloque insertado del que sale. */
  readonly enBloque?: string;
  /** Su inserción estira el bloque en un solo sentido: la longitud ya no vale. */
  readonly soloArea?: true;
}

interface Lugar extends Pick<EntidadDxf, "id" | "capa" | "enBloque" | "soloArea"> {
  /** Cuánto agranda la inserción del bloque. */
  readonly escala?: { readonly largo: number; readonly area: number };
}
const TAL_CUAL = { largo: 1, area: 1 };

/** Nombra cada campo: con cientos de miles de entidades, copiar el objeto entero cuesta más que medirlas. */
export const situar = (
  { tipo, medida, longitud, area, cantidad, bloque, atributos }: MedidaDxf,
  { id, capa, enBloque, soloArea, escala = TAL_CUAL }: Lugar,
): EntidadDxf => ({
  id,
  capa,
  tipo,
  medida,
  longitud: soloArea ? 0 : longitud * escala.largo,
  area: area * escala.area,
  cantidad,
  bloque,
  atributos,
  enBloque,
  soloArea,
});

/**
 * Something that should have been measured but could not be, with the label to report; medir
 * returns null instead for types it does not handle.
 */
interface Omision {
  readonly omitida: string;
}
export type Medicion = MedidaDxf | Omision;

interface Entidad {
  readonly tipo: string;
  readonly registro: Registro;
  /** Los vértices de una polilínea o los atributos de una inserción. */
  readonly hijos: readonly Registro[];
  /** El nombre con que el usuario conoce un bloque. */
  readonly nombreBloque: (escrito: string) => string;
}

const GRADOS = Math.PI / 180;
const VUELTA = 2 * Math.PI;
/**
 * In drawing units. At or below it an entity gets no huella, so tiny or collapsed shapes are not
 * matched with one another.
 */
const SIN_EXTENSION = 1e-9;

const CERRADA = 1;
const TRES_D = 8;
const DE_CONTROL = 16;
/**
 * Tested on the polyline's own flags. DE_CONTROL has the same bit 16 but is tested on each vertex,
 * where it means something else.
 */
const MALLAS = 16 | 64;

/**
 * DXF spreads a point over three codes ten apart: code 11 reads 11, 21 and 31.
 */
const punto = (registro: Registro, codigo: number): Punto3 => [
  numero(registro, codigo),
  numero(registro, codigo + 10),
  numero(registro, codigo + 20),
];
/**
 * The second remainder is needed because % keeps the sign: -90 gives 270, and 360 gives 0.
 */
const a360 = (grados: number): number => ((grados % 360) + 360) % 360;

/** Una medida con área es una superficie. La huella falta en lo que no tiene extensión. */
function medida(
  { tipo }: Pick<Entidad, "tipo">,
  longitud: number,
  area: number | null,
  huella: string | null,
): MedidaDxf {
  // A null area means lineal, while an area of 0 still means superficie, so test for null and not
  // for falsiness.
  return {
    tipo,
    medida: area === null ? "lineal" : "superficie",
    longitud,
    area: area ?? 0,
    cantidad: 1,
    huellaGeom: huella ?? undefined,
  };
}

const MEDIR: Readonly<Record<string, (entidad: Entidad) => Medicion>> = {
  LINE(e) {
    const [a, z] = [punto(e.registro, 10), punto(e.registro, 11)];
    const largo = dist3(a, z);
    // The two ends are put in text order, so a line drawn backwards gets the same huella.
    const [ta, tz] = [pt3g(a), pt3g(z)];
    return medida(
      e,
      largo,
      null,
      largo > SIN_EXTENSION ? `LINE|${ta < tz ? `${ta}|${tz}` : `${tz}|${ta}`}` : null,
    );
  },
  ARC(e) {
    // Hay dibujos con radios negativos.
    const radio = Math.abs(numero(e.registro, 40));
    const [desde, hasta] = [a360(numero(e.registro, 50)), a360(numero(e.registro, 51))];
    // The difference is wrapped again for arcs that cross 0 degrees: from 350 to 10 it is -340,
    // which becomes 20. With radius 2 the length is about 0.698.
    const largo = radio * a360(hasta - desde) * GRADOS;
    const huella = `ARC|${pt3g(punto(e.registro, 10))}|${[radio, desde, hasta].map(f4g).join("|")}`;
    return medida(e, largo, null, largo > SIN_EXTENSION ? huella : null);
  },
  CIRCLE(e) {
    const radio = Math.abs(numero(e.registro, 40));
    const huella = `CIRCLE|${pt3g(punto(e.registro, 10))}|${f4g(radio)}`;
    return medida(e, VUELTA * radio, Math.PI * radio ** 2, radio > SIN_EXTENSION ? huella : null);
  },
  LWPOLYLINE(e) {
    const vertices: { x: number; y: number; b: number }[] = [];
    const { registro } = e;
    // The pairs are walked in file order because the codes repeat for every vertex: 10 opens one,
    // then 20 and 42 fill in the latest. A 20 or 42 before the first 10 is ignored.
    for (let i = 0; i < registro.largo; i++) {
      const codigo = registro.codigo(i);
      const ultimo = vertices.at(-1);
      if (codigo === 10) vertices.push({ x: registro.num(i), y: 0, b: 0 });
      else if (codigo === 20 && ultimo) ultimo.y = registro.num(i);
      else if (codigo === 42 && ultimo) ultimo.b = registro.num(i);
    }
    return poli(e.tipo, vertices, (numero(e.registro, 70) & CERRADA) !== 0);
  },
  POLYLINE(e) {
    const marcas = numero(e.registro, 70);
    if (marcas & MALLAS) return { omitida: "POLYLINE (malla)" };
    // Control vertices of a smoothed polyline are not on the drawn line; keeping them would
    // distort length and area.
    const trazados = e.hijos.filter(hijo => !(numero(hijo, 70) & DE_CONTROL));
    const cerrada = (marcas & CERRADA) !== 0;
    // Bulges are left out on this path: polilinea3d joins the points with straight segments in
    // space.
    if (marcas & TRES_D) return polilinea3d(e, trazados, cerrada);
    const vertices = trazados.map(v => ({ x: numero(v, 10), y: numero(v, 20), b: numero(v, 42) }));
    return poli(e.tipo, vertices, cerrada);
  },
  ELLIPSE(e) {
    const eje = punto(e.registro, 11);
    // Code 11 is the major axis as a vector from the center, so its length is the major radius;
    // the minor one is that times razon.
    const a = Math.hypot(...eje);
    const razon = numero(e.registro, 40, 1);
    const [t0, t1] = [numero(e.registro, 41), numero(e.registro, 42, VUELTA)];
    // Decides the rest: a full ellipse is a surface, a partial one is only a length. With a = 2
    // and razon = 0.5 the full area is 2π, about 6.28.
    const entera = Math.abs(barrido(t0, t1) - VUELTA) < 1e-6;
    const textoEje = eje.map(f4g).join(",");
    // A full ellipse is the same curve with its axis pointing either way, so the lesser text
    // stands for both. A partial one keeps its axis, because t0 and t1 are measured from it.
    const ejeUnico = entera ? menor(textoEje, eje.map(v => f4g(-v)).join(",")) : textoEje;
    const tramo = entera ? "full" : `${f4g(t0)},${f4g(t1)}`;
    const huella = `ELLIPSE|${pt3g(punto(e.registro, 10))}|${ejeUnico}|${f4g(razon)}|${tramo}`;
    const largo = entera ? largoElipse(a, a * razon) : largoElipse(a, a * razon, t0, t1);
    return medida(e, largo, entera ? Math.PI * a * a * razon : null, a > SIN_EXTENSION ? huella : null);
  },
  SPLINE(e) {
    const { curva, aproximada } = puntosSpline(e.registro);
    if (curva.length < 2) return { omitida: "SPLINE (sin puntos)" };
    const cerrada = (numero(e.registro, 70) & CERRADA) !== 0;
    const largo = largoPoligonal(curva, cerrada);
    // Three sampled points, together with the length and the closed flag, stand for the curve,
    // which keeps the huella short however many points were sampled.
    const hitos = [curva[0]!, curva[Math.floor(curva.length / 2)]!, curva.at(-1)!].map(pt3g);
    const recorrido = menor(hitos.join("|"), hitos.toReversed().join("|"));
    const huella = `SPLINE|${Number(cerrada)}|${f4g(largo)}|${recorrido}`;
    const area = cerrada ? Math.abs(areaPoligonoConSigno(curva.map(([x, y]) => [x, y] as const))) : null;
    const medido = medida(e, largo, area, largo > SIN_EXTENSION ? huella : null);
    return aproximada ? { ...medido, aproximada } : medido;
  },
  HATCH(e) {
    const lazos = contornosHatch(e.registro);
    if (lazos.length === 0) return { omitida: "HATCH (sin contorno)" };
    const area = areaLazos(lazos);
    // Adds the outline of every loop, each taken as closed.
    const perimetro = lazos.reduce((suma, lazo) => suma + largoPolilinea(lazo, true), 0);
    // Sorted so that the order in which the loops were stored does not change the huella; loops
    // with fewer than two vertices add nothing to it.
    const huellas = area > SIN_EXTENSION ? lazos.flatMap(lazo => huellaPoli(lazo, true) ?? []).sort() : [];
    return medida(e, perimetro, area, huellas.length > 0 ? `HATCH|${huellas.join("&")}` : null);
  },
  INSERT: insercion,
  MINSERT: insercion,
};

/** Ningún contorno dibujado tiene cientos de miles de vértices. */
const MAX_PARES = 1_000_000;

/** Null para lo que no se mide: textos, cotas. */
export function medir(entidad: Entidad): Medicion | null {
  // The type comes from the drawing, so an inherited name such as toString must not be found as a
  // measurer.
  if (!Object.hasOwn(MEDIR, entidad.tipo)) return null;
  // Checked before measuring, and it throws rather than returning an omission, so the caller has
  // to handle it.
  if (entidad.registro.largo > MAX_PARES) throw new DemasiadoComplejo();
  const medido = MEDIR[entidad.tipo]!(entidad);
  // Una cifra imposible dejaría sin total a toda la capa.
  if (!("omitida" in medido) && !Number.isFinite(medido.longitud + medido.area)) {
    // One test on the sum is enough: NaN or infinity in either figure carries over to it.
    return { omitida: `${entidad.tipo} (ilegible)` };
  }
  return medido;
}

function insercion({ tipo, registro, hijos, nombreBloque }: Entidad): MedidaDxf {
  // Columns times rows, with 0 or negative counts taken as 1: 3 by 4 gives 12, and 0 by 4 gives 4.
  const veces = Math.max(1, numero(registro, 70, 1)) * Math.max(1, numero(registro, 71, 1));
  const bloque = nombreBloque(textoDxf(valor(registro, 2) ?? ""));
  const atributos = new Map<string, string>();
  for (const hijo of hijos) {
    // Attributes without a tag are skipped; when a tag repeats, the last value stays.
    const rotulo = textoDxf(valor(hijo, 2) ?? "");
    if (rotulo) atributos.set(rotulo, textoDxf(valor(hijo, 1) ?? ""));
  }
  const escalas = `${f4g(numero(registro, 41, 1))},${f4g(numero(registro, 42, 1))}`;
  const giro = f4g(numero(registro, 50));
  return {
    tipo,
    medida: "bloque",
    longitud: 0,
    area: 0,
    cantidad: veces,
    huellaGeom: `INSERT|${bloque}|${pt3g(punto(registro, 10))}|${escalas}|${giro}|${veces}`,
    bloque,
    ...(atributos.size > 0 && { atributos: Object.fromEntries(atributos) }),
  };
}

function polilinea3d(e: Entidad, trazados: readonly Registro[], cerrada: boolean): MedidaDxf {
  const puntos = trazados.map(v => punto(v, 10));
  // The length follows the points in space, heights included, unlike the area below.
  const largo = largoPoligonal(puntos, cerrada);
  const textos = puntos.map(pt3g);
  // Both directions are written out and the lesser is kept, so a path drawn backwards matches.
  const recorrido = menor(textos.join(";"), textos.toReversed().join(";"));
  // Su área es la del contorno visto desde arriba.
  const area = cerrada ? Math.abs(areaPoligonoConSigno(puntos.map(([x, y]) => [x, y] as const))) : null;
  return medida(e, largo, area, largo > SIN_EXTENSION ? `POLY3D|${Number(cerrada)}|${recorrido}` : null);
}

/** Cada código que se repite abre un punto; los siguientes completan el último. */
function puntosSpline(registro: Registro): { curva: Punto3[]; aproximada?: true } {
  const nudos: number[] = [];
  const pesos: number[] = [];
  // List 0 holds control points (codes 10, 20, 30) and list 1 fit points (11, 21, 31).
  const listas: Readonly<Record<0 | 1, [number, number, number][]>> = { 0: [], 1: [] };
  for (let i = 0; i < registro.largo; i++) {
    const codigo = registro.codigo(i)!;
    if (codigo === 40) nudos.push(registro.num(i));
    else if (codigo === 41) pesos.push(registro.num(i));
    else if (codigo >= 10 && codigo < 40 && codigo % 10 < 2) {
      // The last digit picks the list and the tens pick the axis: code 21 goes to list 1, axis 1,
      // which is y.
      const lista = listas[(codigo % 10) as 0 | 1];
      const eje = Math.floor(codigo / 10) - 1;
      if (eje === 0) lista.push([registro.num(i), 0, 0]);
      else if (lista.length > 0) lista.at(-1)![eje] = registro.num(i);
    }
  }
  const { 0: control, 1: ajuste } = listas;
  const grado = numero(registro, 71, 3);
  // Control points win when there are at least two; fit points are the fallback. Too few of either
  // leaves a short curve, which SPLINE reports as omitted.
  if (control.length >= 2) {
    // Too costly to sample, so the control points themselves serve as the curve and the result is
    // flagged.
    if (esDesmedida(control.length, grado)) return { curva: control, aproximada: true };
    return { curva: muestrearSpline(grado, nudos, control, pesos.length > 0 ? pesos : null) };
  }
  if (esDesmedida(ajuste.length)) return { curva: ajuste, aproximada: true };
  return { curva: muestrearPorAjuste(ajuste) };
}

// ——— Polilíneas planas ———

/** Muchos contornos se dibujan abiertos y terminan donde empezaron. */
function cierraSola(vertices: readonly Vertice[]): boolean {
  const [a, b] = vertices;
  const fin = vertices.at(-1);
  if (!a || !b || !fin || Math.hypot(fin.x - a.x, fin.y - a.y) > 1e-9) return false;
  // Four vertices with the last on the first make a triangle. Three make an out-and-back path,
  // which encloses something only if one of its two segments is an arc.
  return vertices.length >= 4 || (vertices.length === 3 && (a.b !== 0 || b.b !== 0));
}

function poli(tipo: string, dados: readonly Vertice[], marcada: boolean): Medicion {
  if (dados.length < 2) return { omitida: `${tipo} (sin tramos)` };
  const cerrada = marcada || cierraSola(dados);
  // The repeated last vertex is dropped so that a square drawn with five points gives the same
  // four vertices, and the same huella, as one flagged closed.
  const vertices = cerrada && !marcada ? dados.slice(0, -1) : dados;
  const largo = largoPolilinea(vertices, cerrada);
  // The sign only tells the drawing direction.
  const area = cerrada ? Math.abs(areaPolilineaConSigno(vertices)) : null;
  return medida({ tipo }, largo, area, largo > SIN_EXTENSION ? huellaPoli(vertices, cerrada) : null);
}

/** La misma para el mismo dibujo, empiece donde empiece y en cualquier sentido. */
function huellaPoli(vertices: readonly Vertice[], cerrada: boolean): string | null {
  const n = vertices.length;
  if (n < 2) return null;
  const puntos = vertices.map(({ x, y }) => `${f4g(x)},${f4g(y)},`);
  // Each text holds a vertex and the bulge of the segment leaving it. An open line's last vertex
  // has no such segment, so its bulge is written as 0 whatever the file says.
  const ida = puntos.map((p, i) => p + (cerrada || i < n - 1 ? f4g(vertices[i]!.b) : "0"));
  // De vuelta, cada arco sale del otro extremo.
  const vuelta = puntos
    .map((p, i) => p + (cerrada || i > 0 ? f4g(-vertices[(i + n - 1) % n]!.b) : "0"))
    .reverse();
  // Reversing also flips the bulge: an open A to B with bulge 1 reads A 1, B 0 forwards and B -1,
  // A 0 backwards. Only closed outlines are rotated, since an open one has fixed ends.
  const texto = cerrada ? menorRotacion : (textos: readonly string[]) => textos.join(";");
  return `POLI|${Number(cerrada)}|${menor(texto(ida), texto(vuelta))}`;
}

/** El menor de los textos que da la lista según por dónde se empiece, en una sola pasada. */
function menorRotacion(textos: readonly string[]): string {
  const n = textos.length;
  // The separator goes into the comparison so that pieces sort just as the joined text would.
  const partes = textos.map(texto => `${texto};`);
  // Two candidate starts, i and j, and how many pieces after them have matched so far.
  let [i, j, iguales] = [0, 1, 0];
  while (i < n && j < n && iguales < n) {
    const a = partes[(i + iguales) % n]!;
    const b = partes[(j + iguales) % n]!;
    if (a === b) {
      iguales++;
      continue;
    }
    // The losing start moves past all the matched pieces, since any start among them loses to the
    // matching one on the other side. For b, a, c: b loses to a, so i moves to 1 and j is pushed
    // to 2; a beats c, j runs out, and the result is a;c;b.
    if (a > b) i += iguales + 1;
    else j += iguales + 1;
    // The candidates must differ, or a start would be compared with itself.
    if (i === j) j++;
    iguales = 0;
  }
  // The candidate still inside the list is the winner; if all n pieces matched, both starts give
  // the same text.
  const inicio = Math.min(i, j);
  return [...textos.slice(inicio), ...textos.slice(0, inicio)].join(";");
}
