// Los contornos de un sombreado: polilíneas ya hechas o tramos sueltos que hay que unir.
import type { Registro } from "./dxf-valores";
import { barrido, contarPasos, muestrearSpline, type Punto, type Punto3, type Vertice } from "./geometria";

/** Un tramo del borde. `adelante` lo traza de `ini` a `fin` y `atras` al revés, sin el punto de llegada. */
interface TramoContorno {
  readonly ini: Punto;
  readonly fin: Punto;
  /**
   * Leaving out the arrival point lets consecutive edges be appended without repeating the corner
   * they share.
   */
  readonly adelante: readonly Vertice[];
  readonly atras: readonly Vertice[];
}
/** O ya es un contorno entero: un círculo, una elipse. */
type Tramo = TramoContorno | { readonly cerrado: readonly Vertice[] };

/**
 * A cursor that only moves forward: whatever `buscar` skips cannot be read again, so callers must
 * ask for codes in the order in which the record holds them.
 */
class Lector {
  #i = 0;
  constructor(readonly registro: Registro) {}

  get quedan(): boolean {
    return this.#i < this.registro.largo;
  }
  /** Pasa al próximo par con ese código; sin ninguno, al final. */
  buscar(codigo: number): number | null {
    const lugar = this.registro.buscar(codigo, this.#i);
    // Without a match the cursor lands on `largo`, so `quedan` turns false, the loops that check
    // it stop and later reads give their defaults.
    this.#i = lugar < 0 ? this.registro.largo : lugar + 1;
    return lugar < 0 ? null : this.registro.num(lugar);
  }
  leer(codigo: number, defecto = 0): number {
    return this.buscar(codigo) ?? defecto;
  }
  leerPunto(codigo: number): Punto {
    return [this.leer(codigo), this.leer(codigo + 10)];
  }
  /** El par que sigue, solo si lleva ese código. */
  siSigue(codigo: number): number | null {
    return this.registro.codigo(this.#i) === codigo ? this.siguiente() : null;
  }
  siguiente(): number {
    return this.quedan ? this.registro.num(this.#i++) : 0;
  }
  /** Ninguna lista puede tener más elementos que pares el registro. */
  contar(codigo: number): number {
    // A declared count of 1e9 in a record of 50 pairs becomes 50, and a negative one becomes 0.
    return Math.min(Math.max(0, this.leer(codigo)), this.registro.largo);
  }
}

const ES_POLILINEA = 2;
/** La caja de un rótulo: el sombreado la rodea, pero lo que hay debajo también es piso. */
const ES_ROTULO = 8;

export function contornosHatch(registro: Registro): Vertice[][] {
  const lector = new Lector(registro);
  const lazos: Vertice[][] = [];
  const caminos = lector.contar(91);
  for (let i = 0; i < caminos; i++) {
    const marcas = lector.buscar(92);
    if (marcas === null) break;
    // Flags of 10 (8 + 2) are read as a polyline here and then dropped by the label test on the
    // next line.
    const propios = marcas & ES_POLILINEA ? [leerPolilinea(lector)] : unirTramos(leerTramos(lector));
    if (!(marcas & ES_ROTULO)) lazos.push(...propios);
  }
  return lazos;
}

function leerPolilinea(lector: Lector): Vertice[] {
  let conArcos = false;
  let cuantos = 0;
  while (lector.quedan) {
    const arcos = lector.siSigue(72);
    if (arcos !== null) conArcos ||= arcos === 1;
    const vertices = lector.siSigue(93);
    if (vertices !== null) {
      cuantos = vertices;
      break;
    }
    // After a 72 the cursor has already moved; one more step would skip a pair not yet tested for
    // 72.
    if (arcos === null) lector.siguiente();
  }
  const lazo: Vertice[] = [];
  for (let i = 0; i < cuantos && lector.quedan; i++) {
    const [x, y] = lector.leerPunto(10);
    // The bulge belongs to this vertex only if its 42 comes right after the point; a missing one,
    // or a contour without arcs, gives 0, a straight side.
    lazo.push({ x, y, b: (conArcos && lector.siSigue(42)) || 0 });
  }
  return lazo;
}

// ——— Tramos sueltos ———

const RADIANES = Math.PI / 180;
const PUNTOS_ELIPSE = 64;
const MUESTRAS_SPLINE = 96;

const distancia = (a: Punto, b: Punto): number => Math.sqrt((b[0] - a[0]) ** 2 + (b[1] - a[1]) ** 2);
const recto = ([x, y]: Punto): Vertice => ({ x, y, b: 0 });

/** Los tipos de tramo, por su código. */
const LEER_TRAMO: Readonly<Record<number, (lector: Lector) => Tramo | null>> = {
  1: leerRecta,
  2: leerArco,
  3: leerElipse,
  4: leerSpline,
};

function leerTramos(lector: Lector): Tramo[] {
  const tramos: Tramo[] = [];
  const cuantos = lector.contar(93);
  for (let i = 0; i < cuantos && lector.quedan; i++) {
    // Searching forward for 72 also skips whatever the previous edge left unread. An unknown type
    // finds no reader and is dropped, as is a degenerate edge that returns null.
    const tramo = LEER_TRAMO[lector.leer(72)]?.(lector);
    if (tramo) tramos.push(tramo);
  }
  return tramos;
}

function leerRecta(lector: Lector): Tramo | null {
  const ini = lector.leerPunto(10);
  const fin = lector.leerPunto(11);
  if (distancia(ini, fin) <= 1e-12) return null;
  return { ini, fin, adelante: [recto(ini)], atras: [recto(fin)] };
}

/** Los ángulos de un arco que gira como un reloj están escritos al revés. */
function leerGiro(lector: Lector): { sentido: 1 | -1; desde: number; hasta: number } {
  const desde = lector.leer(50);
  const hasta = lector.leer(51);
  // Without a 73 the turn is counterclockwise. A clockwise arc written 270 to 360 becomes 90 to 0,
  // travelled with `sentido` -1.
  return (lector.siSigue(73) ?? 1) === 1
    ? { sentido: 1, desde, hasta }
    : { sentido: -1, desde: 360 - desde, hasta: 360 - hasta };
}

function leerArco(lector: Lector): Tramo {
  const [cx, cy] = lector.leerPunto(10);
  const radio = lector.leer(40);
  const { sentido, desde, hasta } = leerGiro(lector);
  // The sweep in the direction of travel, brought into [0, 360): from 350 to 10 counterclockwise,
  // -340 % 360 + 360 gives 20.
  const giro = ((((hasta - desde) * sentido) % 360) + 360) % 360;
  // 0 to 360 also reduces to a sweep of 0, so a null sweep is taken as a full turn.
  const grados = giro < 1e-9 ? 360 : giro;
  const en = (angulo: number): Punto => [
    cx + radio * Math.cos(angulo * RADIANES),
    cy + radio * Math.sin(angulo * RADIANES),
  ];
  const vertice = (angulo: number, b: number): Vertice => ({ ...recto(en(angulo)), b });
  // A full circle has no distinct ends to join, so it becomes two opposite vertices. Each half
  // turns 180°, whose bulge is tan(45°) = 1, hence `sentido` itself serves as `b`.
  if (grados > 359.999)
    return { cerrado: [vertice(desde, sentido), vertice(desde + sentido * 180, sentido)] };
  const fin = desde + sentido * grados;
  // The bulge is the tangent of a quarter of the swept angle, negative when clockwise: 90° gives
  // about 0.414. Travelled backwards, the same arc changes sign.
  const b = sentido * Math.tan((grados * RADIANES) / 4);
  return { ini: en(desde), fin: en(fin), adelante: [vertice(desde, b)], atras: [vertice(fin, -b)] };
}

function leerElipse(lector: Lector): Tramo {
  const [cx, cy] = lector.leerPunto(10);
  const [ex, ey] = lector.leerPunto(11);
  const razon = lector.leer(40);
  const { sentido, desde, hasta } = leerGiro(lector);
  const a = Math.hypot(ex, ey);
  const giro = Math.atan2(ey, ex);
  // Turns an angle seen from the centre into the ellipse's own parameter: with a ratio of 0.5, 45°
  // becomes atan(2), about 63.4°. A ratio of 0 is replaced by 1 to avoid dividing by it.
  const parametro = (angulo: number) =>
    Math.atan2(Math.sin(angulo * RADIANES) / (razon || 1), Math.cos(angulo * RADIANES));
  const [t0, t1] = [parametro(desde), parametro(hasta)];
  // For a clockwise edge the ends are swapped to get the sweep, and `sentido` puts the sign back
  // when stepping from `t0`.
  const arco = sentido === 1 ? barrido(t0, t1, 1e-12) : barrido(t1, t0, 1e-12);
  const puntos = Array.from({ length: PUNTOS_ELIPSE + 1 }, (_, s): Punto => {
    const t = t0 + (sentido * arco * s) / PUNTOS_ELIPSE;
    const [x, y] = [a * Math.cos(t), a * razon * Math.sin(t)];
    return [cx + x * Math.cos(giro) - y * Math.sin(giro), cy + x * Math.sin(giro) + y * Math.cos(giro)];
  });
  return porPuntos(puntos);
}

function leerSpline(lector: Lector): Tramo | null {
  const grado = lector.leer(94, 3);
  const racional = lector.siSigue(73) === 1;
  const cuantosNudos = Math.max(0, lector.leer(95));
  // The number of control points is taken from the pair right after 95, whatever its code.
  const cuantosPuntos = Math.max(0, lector.siguiente());
  const nudos: number[] = [];
  for (let i = 0; i < cuantosNudos && lector.quedan; i++) nudos.push(lector.leer(40));
  const control: Punto3[] = [];
  const pesos: number[] = [];
  for (let i = 0; i < cuantosPuntos; i++) {
    const [x, y] = lector.leerPunto(10);
    // Running out of pairs is normal on the last point; earlier it means the list is cut short,
    // and going on would add points at the origin.
    if (!lector.quedan && i < cuantosPuntos - 1) break;
    control.push([x, y, 0]);
    const peso = racional ? lector.siSigue(42) : null;
    if (peso !== null) pesos.push(peso);
  }
  // Weights count only if there is one for each control point; a partial list is ignored as a
  // whole.
  const curva =
    control.length < 2
      ? control
      : muestrearSpline(
          grado,
          nudos,
          control,
          pesos.length === control.length ? pesos : null,
          MUESTRAS_SPLINE,
        );
  return curva.length < 2 ? null : porPuntos(curva.map(([x, y]): Punto => [x, y]));
}

function porPuntos(puntos: readonly Punto[]): Tramo {
  const vertices = puntos.map(recto);
  const [ini, fin] = [puntos[0]!, puntos.at(-1)!];
  // Four points are the least that can close, as in A B C A; the repeated A is dropped because a
  // loop closes by itself.
  if (puntos.length >= 4 && distancia(ini, fin) <= 1e-9) return { cerrado: vertices.slice(0, -1) };
  return { ini, fin, adelante: vertices.slice(0, -1), atras: vertices.slice(1).reverse() };
}

/** Une los tramos por sus extremos más cercanos: pueden venir en cualquier orden y sentido. */
function unirTramos(tramos: readonly Tramo[]): Vertice[][] {
  const lazos = tramos.flatMap(tramo => ("cerrado" in tramo ? [limpiarLazo(tramo.cerrado)] : []));
  const libres = new TramosLibres(tramos.flatMap(tramo => ("cerrado" in tramo ? [] : [tramo])));
  // Each pass builds one loop: it takes the first free edge and keeps appending the one nearest to
  // the moving tip, reversed if its far end is the one that touches.
  while (libres.quedan > 0) {
    const primero = libres.tomarPrimero();
    const lazo = [...primero.adelante];
    let punta = primero.fin;
    while (libres.quedan > 0) {
      const { lugar, alReves, lejos } = libres.masCercano(punta);
      // The loop ends only when the tip is back at the start and nothing else is within 1e-4.
      // While it is still open, the nearest edge is joined however far it lies.
      if (lejos > 1e-4 && distancia(punta, primero.ini) <= 1e-6) break;
      const tramo = libres.tomar(lugar);
      for (const vertice of alReves ? tramo.atras : tramo.adelante) lazo.push(vertice);
      punta = alReves ? tramo.ini : tramo.fin;
    }
    // Edges leave out their arrival point, so an open chain would lose its last one; in a closed
    // chain it is already the first vertex.
    if (distancia(punta, primero.ini) > 1e-6) lazo.push(recto(punta));
    lazos.push(limpiarLazo(lazo));
  }
  return lazos.filter(({ length }) => length > 0);
}

class TramosLibres {
  quedan: number;
  /**
   * Taken edges never become free again, so this index only advances and the search for a first
   * edge crosses the list just once.
   */
  #primero = 0;
  readonly #gastar = contarPasos();
  readonly #tramos: (TramoContorno | null)[];
  /** Casi siempre uno empieza justo donde acaba otro: así no hay que medir la distancia a todos. */
  readonly #porExtremo = new Map<string, number[]>();

  constructor(tramos: readonly TramoContorno[]) {
    this.#tramos = [...tramos];
    this.quedan = tramos.length;
    for (const [lugar, { ini, fin }] of tramos.entries()) {
      // The key is the point as text, such as "1,0", so only ends with identical coordinates meet
      // here; near misses are left to the full scan in `masCercano`.
      for (const extremo of [String(ini), String(fin)]) {
        const previos = this.#porExtremo.get(extremo);
        if (previos) previos.push(lugar);
        else this.#porExtremo.set(extremo, [lugar]);
      }
    }
  }

  tomar(lugar: number): TramoContorno {
    const tramo = this.#tramos[lugar]!;
    // The slot is emptied, not removed, so the positions stored in `#porExtremo` remain valid.
    this.#tramos[lugar] = null;
    this.quedan--;
    return tramo;
  }
  tomarPrimero(): TramoContorno {
    // Needs at least one free edge, otherwise the loop would never end; `unirTramos` checks
    // `quedan` first.
    while (!this.#tramos[this.#primero]) this.#primero++;
    return this.tomar(this.#primero);
  }

  masCercano(punta: Punto) {
    const enPunta = this.#porExtremo.get(String(punta)) ?? [];
    this.#gastar(enPunta.length);
    const justo = enPunta.find(lugar => this.#tramos[lugar]);
    if (justo !== undefined) {
      // The edge is known to touch the tip with one end, so if that is not `ini` it must be `fin`
      // and the edge is walked backwards.
      return { lugar: justo, alReves: distancia(this.#tramos[justo]!.ini, punta) > 0, lejos: 0 };
    }
    this.#gastar(this.#tramos.length);
    let mejor = { lugar: 0, alReves: false, lejos: Number.POSITIVE_INFINITY };
    for (const [lugar, tramo] of this.#tramos.entries()) {
      if (!tramo) continue;
      const alIni = distancia(tramo.ini, punta);
      if (alIni < mejor.lejos) mejor = { lugar, alReves: false, lejos: alIni };
      const alFin = distancia(tramo.fin, punta);
      if (alFin < mejor.lejos) mejor = { lugar, alReves: true, lejos: alFin };
    }
    return mejor;
  }
}

function limpiarLazo(vertices: readonly Vertice[]): Vertice[] {
  const lazo = vertices.filter((v, i) => {
    const previo = vertices[i - 1];
    return !previo || Math.hypot(v.x - previo.x, v.y - previo.y) > 1e-12;
  });
  while (lazo.length > 2) {
    const [primero, ultimo] = [lazo[0]!, lazo.at(-1)!];
    // A closing vertex that repeats the first is removed when its side is straight: (0,0) (1,0)
    // (1,1) (0,0) keeps three. One with a bulge stays.
    if (Math.hypot(ultimo.x - primero.x, ultimo.y - primero.y) > 1e-9 || Math.abs(ultimo.b) > 1e-12) break;
    lazo.pop();
  }
  return lazo;
}
