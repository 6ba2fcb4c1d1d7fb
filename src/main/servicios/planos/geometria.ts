// Longitudes y áreas de lo que se dibuja en un plano, en las unidades del dibujo.

/** Un vértice de una polilínea. `b` es tan(θ/4) del arco que va al siguiente; cero, un tramo recto. */
export interface Vertice {
  readonly x: number;
  readonly y: number;
  readonly b: number;
}
export type Punto = readonly [x: number, y: number];
export type Punto3 = readonly [x: number, y: number, z: number];

const RECTO = 1e-12;
const SUBARCOS = 16;
const MUESTRAS = 24;

/** Ningún dibujo de verdad cuesta tanto: sin tope, uno hecho para no terminar detendría todas las ventanas. */
const PASOS_MAX = 20_000_000;

export class DemasiadoComplejo extends Error {
  override name = "DemasiadoComplejo";
}
export type Gastar = (pasos: number) => void;

/** Lo que puede costar medir una entidad, contado en pasos para que dé lo mismo en cualquier equipo. */
export function contarPasos(): Gastar {
  let quedan = PASOS_MAX;
  return pasos => {
    quedan -= pasos;
    if (quedan < 0) throw new DemasiadoComplejo();
  };
}

const esRecto = (b: number): boolean => !(Math.abs(b) >= RECTO);
const cuerda = (a: Vertice, z: Vertice): number => Math.hypot(z.x - a.x, z.y - a.y);
export const dist3 = (a: Punto3, b: Punto3): number => Math.hypot(b[0] - a[0], b[1] - a[1], b[2] - a[2]);

// ——— Polilíneas con arcos ———

function largoTramo(a: Vertice, z: Vertice): number {
  const c = cuerda(a, z);
  if (esRecto(a.b) || c === 0) return c;
  const angulo = 4 * Math.atan(Math.abs(a.b));
  return (c / (2 * Math.sin(angulo / 2))) * angulo;
}

/** Lo que encierra el arco con su cuerda; negativo si el arco gira como un reloj. */
function areaSegmentoArco(a: Vertice, z: Vertice): number {
  const c = cuerda(a, z);
  if (esRecto(a.b) || c === 0) return 0;
  const angulo = 4 * Math.atan(a.b);
  const radio2 = c ** 2 / (4 * Math.sin(angulo / 2) ** 2);
  return (radio2 / 2) * (angulo - Math.sin(angulo));
}

export function largoPolilinea(vertices: readonly Vertice[], cerrada: boolean): number {
  let largo = 0;
  for (let i = 1; i < vertices.length; i++) largo += largoTramo(vertices[i - 1]!, vertices[i]!);
  return cerrada && vertices.length >= 2 ? largo + largoTramo(vertices.at(-1)!, vertices[0]!) : largo;
}

export function areaPolilineaConSigno(vertices: readonly Vertice[]): number {
  if (vertices.length < 2) return 0;
  let area = 0;
  let p = vertices.at(-1)!;
  for (const q of vertices) {
    area += (p.x * q.y - q.x * p.y) / 2 + areaSegmentoArco(p, q);
    p = q;
  }
  return area;
}

/** La polilínea como puntos, cada arco partido en `porArco` cuerdas. */
function muestrearPolilinea(vertices: readonly Vertice[], cerrada: boolean, porArco = SUBARCOS): Punto[] {
  const puntos: Punto[] = [];
  const n = vertices.length;
  const tramos = cerrada ? n : n - 1;
  for (let i = 0; i < tramos; i++) {
    const a = vertices[i]!;
    const z = vertices[(i + 1) % n]!;
    puntos.push([a.x, a.y]);
    const c = cuerda(a, z);
    if (esRecto(a.b) || c === 0) continue;
    const angulo = 4 * Math.atan(a.b);
    const r = c / (2 * Math.sin(Math.abs(angulo) / 2));
    const alCentro = Math.sqrt(Math.max(0, r ** 2 - (c / 2) ** 2)) * (Math.abs(angulo) > Math.PI ? -1 : 1);
    const h = Math.sign(angulo) * alCentro;
    const cx = (a.x + z.x) / 2 - ((z.y - a.y) / c) * h;
    const cy = (a.y + z.y) / 2 + ((z.x - a.x) / c) * h;
    const inicio = Math.atan2(a.y - cy, a.x - cx);
    for (let k = 1; k < porArco; k++) {
      const f = inicio + (angulo * k) / porArco;
      puntos.push([cx + r * Math.cos(f), cy + r * Math.sin(f)]);
    }
  }
  const ultimo = vertices.at(-1);
  if (!cerrada && ultimo) puntos.push([ultimo.x, ultimo.y]);
  return puntos;
}

// ——— Polígonos ———

export function areaPoligonoConSigno(puntos: readonly Punto[]): number {
  let area = 0;
  let p = puntos.at(-1);
  for (const q of puntos) {
    area += (p![0] * q[1] - q[0] * p![1]) / 2;
    p = q;
  }
  return area;
}

export function largoPoligonal(puntos: readonly (Punto | Punto3)[], cerrada = false): number {
  const distancia = (a: Punto | Punto3, z: Punto | Punto3) =>
    Math.hypot(z[0] - a[0], z[1] - a[1], (z[2] ?? 0) - (a[2] ?? 0));
  let largo = 0;
  for (let i = 1; i < puntos.length; i++) largo += distancia(puntos[i - 1]!, puntos[i]!);
  return cerrada && puntos.length >= 2 ? largo + distancia(puntos.at(-1)!, puntos[0]!) : largo;
}

/** Regla par-impar; un punto del borde puede caer de cualquier lado. */
export function dentro([x, y]: Punto, poligono: readonly Punto[]): boolean {
  let adentro = false;
  let [xj, yj] = poligono.at(-1) ?? [0, 0];
  for (const [xi, yi] of poligono) {
    if (yi > y !== yj > y && x < xi + ((xj - xi) * (y - yi)) / (yj - yi)) adentro = !adentro;
    xj = xi;
    yj = yi;
  }
  return adentro;
}

const RAYOS = 16;

const cerca = ([ax, ay]: Punto, [bx, by]: Punto, tolerancia: number): boolean =>
  Math.hypot(bx - ax, by - ay) <= tolerancia;
const medio = ([ax, ay]: Punto, [bx, by]: Punto): Punto => [(ax + bx) / 2, (ay + by) / 2];

function sinRepetidos(poligono: readonly Punto[]): Punto[] {
  const puntos: Punto[] = [];
  for (const p of poligono) if (!puntos.length || !cerca(puntos.at(-1)!, p, RECTO)) puntos.push(p);
  while (puntos.length > 1 && cerca(puntos.at(-1)!, puntos[0]!, RECTO)) puntos.pop();
  return puntos;
}

/** Un punto que está dentro del polígono aunque sea cóncavo. */
export function puntoInterior(poligono: readonly Punto[], gastar = contarPasos()): Punto {
  const puntos = sinRepetidos(poligono);
  const n = puntos.length;
  if (n === 0) return [0, 0];
  const porDefecto = medio(puntos[0]!, puntos[1] ?? puntos[0]!);
  const area = n < 3 ? 0 : areaPoligonoConSigno(puntos);
  if (Math.abs(area) < 1e-18) return porDefecto;
  const signo = Math.sign(area);
  return desdeUnLado(puntos, signo) ?? desdeUnaEsquina(puntos, signo, gastar) ?? porDefecto;
}

/** Poco más adentro de la mitad de un lado largo. */
function desdeUnLado(puntos: readonly Punto[], signo: number): Punto | null {
  const n = puntos.length;
  const lados = puntos
    .map((a, i) => {
      const z = puntos[(i + 1) % n]!;
      const largo = Math.hypot(z[0] - a[0], z[1] - a[1]);
      const normal: Punto = [(-signo * (z[1] - a[1])) / largo, (signo * (z[0] - a[0])) / largo];
      return { i, largo, normal, origen: medio(a, z) };
    })
    .filter(({ largo }) => largo > RECTO)
    .sort((a, b) => b.largo - a.largo);
  for (const { i, largo, normal, origen } of lados.slice(0, RAYOS)) {
    const [nx, ny] = normal;
    let choque = Number.POSITIVE_INFINITY;
    for (let k = 0; k < n; k++) {
      if (k === i) continue;
      const a = puntos[k]!;
      const z = puntos[(k + 1) % n]!;
      const [sx, sy] = [z[0] - a[0], z[1] - a[1]];
      const det = sx * ny - sy * nx;
      if (Math.abs(det) <= 1e-15) continue;
      const [rx, ry] = [a[0] - origen[0], a[1] - origen[1]];
      const t = (sx * ry - sy * rx) / det;
      const u = (nx * ry - ny * rx) / det;
      if (u >= -1e-9 && u <= 1 + 1e-9 && t > 1e-9 * largo && t < choque) choque = t;
    }
    if (choque === Number.POSITIVE_INFINITY) continue;
    const paso = Math.min(0.25 * choque, 0.01 * largo);
    const candidato: Punto = [origen[0] + paso * nx, origen[1] + paso * ny];
    if (dentro(candidato, puntos)) return candidato;
  }
  return null;
}

function desdeUnaEsquina(puntos: readonly Punto[], signo: number, gastar: Gastar): Punto | null {
  const n = puntos.length;
  for (let i = 0; i < n; i++) {
    const a = puntos[(i + n - 1) % n]!;
    const b = puntos[i]!;
    const c = puntos[(i + 1) % n]!;
    const giro = (b[0] - a[0]) * (c[1] - b[1]) - (b[1] - a[1]) * (c[0] - b[0]);
    if (signo * giro <= 1e-15) continue;
    gastar(n);
    const centro: Punto = [(a[0] + b[0] + c[0]) / 3, (a[1] + b[1] + c[1]) / 3];
    if (dentro(centro, puntos)) return centro;
  }
  return null;
}

interface Lazo {
  readonly vertices: readonly Vertice[];
  readonly muestra: readonly Punto[];
  readonly caja: readonly [x0: number, y0: number, x1: number, y1: number];
}

function medirLazo(vertices: readonly Vertice[]): Lazo {
  const muestra = muestrearPolilinea(vertices, true);
  let [x0, y0, x1, y1] = [Infinity, Infinity, -Infinity, -Infinity];
  for (const [x, y] of muestra) {
    x0 = Math.min(x0, x);
    y0 = Math.min(y0, y);
    x1 = Math.max(x1, x);
    y1 = Math.max(y1, y);
  }
  return { vertices, muestra, caja: [x0, y0, x1, y1] };
}

const enCaja = (p: Punto, caja: Lazo["caja"]): boolean =>
  p[0] >= caja[0] && p[0] <= caja[2] && p[1] >= caja[1] && p[1] <= caja[3];

const LAZOS_MAX = 20_000;

/** Contornos menos sus islas: cada lazo suma o resta según cuántos lo contienen. */
export function areaLazos(lazos: readonly (readonly Vertice[])[]): number {
  if (lazos.length > LAZOS_MAX) throw new DemasiadoComplejo();
  const medidos = lazos
    .filter(vertices => vertices.length >= 2)
    .map(medirLazo)
    .filter(({ muestra }) => muestra.length >= 3);
  // Con un solo lazo no hay islas que buscar.
  if (medidos.length === 1) return Math.abs(areaPolilineaConSigno(medidos[0]!.vertices));
  const islas = lazosQueRestan(medidos);
  let area = 0;
  for (const lazo of medidos) {
    area += Math.abs(areaPolilineaConSigno(lazo.vertices)) * (islas.has(lazo) ? -1 : 1);
  }
  return Math.max(0, area);
}

/** Lo que cuesta mirar la caja de un lazo, en lados de su contorno. */
const PASOS_CAJA = 4;

/** Los que están dentro de un número impar de otros. De izquierda a derecha, cada uno se compara con pocos. */
function lazosQueRestan(lazos: readonly Lazo[]): ReadonlySet<Lazo> {
  const gastar = contarPasos();
  const porLlegar = lazos.toSorted((a, b) => b.caja[0] - a.caja[0]);
  const puntos = lazos
    .map(lazo => ({ lazo, p: puntoInterior(lazo.muestra, gastar) }))
    .sort((a, b) => a.p[0] - b.p[0]);
  const restan = new Set<Lazo>();
  let vecinos: Lazo[] = [];
  for (const { lazo, p } of puntos) {
    while (porLlegar.length > 0 && porLlegar.at(-1)!.caja[0] <= p[0]) vecinos.push(porLlegar.pop()!);
    gastar(PASOS_CAJA * vecinos.length);
    vecinos = vecinos.filter(({ caja }) => caja[2] >= p[0]);
    let dentroDe = 0;
    for (const otro of vecinos) {
      if (otro === lazo || !enCaja(p, otro.caja)) continue;
      gastar(otro.muestra.length);
      if (dentro(p, otro.muestra)) dentroDe++;
    }
    if (dentroDe % 2 === 1) restan.add(lazo);
  }
  return restan;
}

// ——— Curvas ———

const PASOS_ELIPSE = 512;

export function largoElipse(a: number, b: number, t0 = 0, t1 = 2 * Math.PI): number {
  const arco = barrido(t0, t1);
  if (Math.abs(arco - 2 * Math.PI) < 1e-9) {
    if (a + b === 0) return 0;
    const h = ((a - b) / (a + b)) ** 2;
    return Math.PI * (a + b) * (1 + (3 * h) / (10 + Math.sqrt(4 - 3 * h)));
  }
  let suma = 0;
  for (let i = 0; i < PASOS_ELIPSE; i++) {
    const t = t0 + (arco * (i + 0.5)) / PASOS_ELIPSE;
    suma += Math.hypot(a * Math.sin(t), b * Math.cos(t));
  }
  return (suma * arco) / PASOS_ELIPSE;
}

const VUELTA = 2 * Math.PI;
/** De un parámetro a otro siempre hacia adelante: más que cero y, a lo sumo, lo que separa a los dados. */
export function barrido(t0: number, t1: number, minimo = 0): number {
  const arco = t1 - t0;
  return arco > minimo ? arco : arco + VUELTA * (Math.floor((minimo - arco) / VUELTA) + 1);
}

/** Más de lo que cuesta una curva dibujada: se mide por sus puntos. */
export const esDesmedida = (puntos: number, grado = 3): boolean =>
  puntos * MUESTRAS * (grado ** 2 + 20) > 2 * PASOS_MAX;

/** Puntos de una curva B-spline o NURBS; con datos incoherentes, los de control. */
export function muestrearSpline(
  grado: number,
  nudos: readonly number[],
  control: readonly Punto3[],
  pesos: readonly number[] | null,
  porTramo = MUESTRAS,
): Punto3[] {
  const n = control.length;
  if (n < 2 || grado < 1 || nudos.length !== n + grado + 1) return [...control];
  if (esDesmedida(n, grado)) throw new DemasiadoComplejo();
  const conPeso = pesos?.length === n;
  const homogeneos = control.map(([x, y, z], i) => {
    const w = conPeso ? pesos[i]! : 1;
    return [x * w, y * w, z * w, w];
  });
  /** De Boor, en el tramo de nudos `k`. */
  const evaluar = (k: number, u: number): Punto3 => {
    const d = homogeneos.slice(k - grado, k + 1).map(p => [...p]);
    for (let r = 1; r <= grado; r++) {
      for (let j = grado; j >= r; j--) {
        const i = k - grado + j;
        const ancho = nudos[i + grado - r + 1]! - nudos[i]!;
        const alfa = ancho === 0 ? 0 : (u - nudos[i]!) / ancho;
        for (let eje = 0; eje < 4; eje++) d[j]![eje] = (1 - alfa) * d[j - 1]![eje]! + alfa * d[j]![eje]!;
      }
    }
    const [x, y, z, w] = d[grado] as [number, number, number, number];
    return [x / w, y / w, z / w];
  };
  const puntos: Punto3[] = [];
  let ultimo = -1;
  for (let k = grado; k < n; k++) {
    const [desde, hasta] = [nudos[k]!, nudos[k + 1]!];
    if (!(hasta > desde)) continue;
    ultimo = k;
    for (let m = 0; m < porTramo; m++) puntos.push(evaluar(k, desde + ((hasta - desde) * m) / porTramo));
  }
  const cierra = nudos[n]! > nudos[grado]! && ultimo >= 0;
  puntos.push(cierra ? evaluar(ultimo, nudos[ultimo + 1]!) : control.at(-1)!);
  return puntos;
}

/** Segundas derivadas del spline cúbico natural que pasa por `y` en los parámetros `t`. */
function curvaturas(t: readonly number[], y: readonly number[]): number[] {
  const n = y.length;
  const [c, d] = [[0], [0]];
  for (let i = 1; i < n - 1; i++) {
    const h0 = t[i]! - t[i - 1]!;
    const h1 = t[i + 1]! - t[i]!;
    const lado = 6 * ((y[i + 1]! - y[i]!) / h1 - (y[i]! - y[i - 1]!) / h0);
    const pivote = 2 * (h0 + h1) - h0 * c[i - 1]!;
    c.push(h1 / pivote);
    d.push((lado - h0 * d[i - 1]!) / pivote);
  }
  const m = new Array<number>(n).fill(0);
  for (let i = n - 2; i > 0; i--) m[i] = d[i]! - c[i]! * m[i + 1]!;
  return m;
}

/** Puntos de la curva suave que pasa por los dados. */
export function muestrearPorAjuste(ajuste: readonly Punto3[], porTramo = MUESTRAS): Punto3[] {
  if (ajuste.length < 3) return [...ajuste];
  const t = [0];
  for (let i = 1; i < ajuste.length; i++) t.push(t[i - 1]! + (dist3(ajuste[i - 1]!, ajuste[i]!) || 1e-9));
  const ejes = [0, 1, 2].map(eje => {
    const y = ajuste.map(p => p[eje as 0 | 1 | 2]);
    return { y, m: curvaturas(t, y) };
  });
  const puntos: Punto3[] = [];
  for (let i = 0; i < ajuste.length - 1; i++) {
    const h = t[i + 1]! - t[i]!;
    for (let k = 0; k < porTramo; k++) {
      const b = k / porTramo;
      const a = 1 - b;
      const [x, y, z] = ejes.map(
        ({ y, m }) =>
          a * y[i]! + b * y[i + 1]! + (((a ** 3 - a) * m[i]! + (b ** 3 - b) * m[i + 1]!) * h ** 2) / 6,
      ) as [number, number, number];
      puntos.push([x, y, z]);
    }
  }
  puntos.push(ajuste.at(-1)!);
  return puntos;
}
