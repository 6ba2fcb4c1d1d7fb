// La cantidad de una fila importada, calculada otra vez con la forma de su partida.
import { r2 } from "../base/round";
import type { Dimension, FormaPlanilla } from "./metrados-planilla";

/** Una cantidad concuerda con la de la planilla si difieren en esto o menos. */
const TOL = 0.011;
export const concuerdan = (a: number, b: number): boolean => Math.abs(Math.abs(a) - Math.abs(b)) <= TOL;

/** Las cifras de una fila como se leyeron, con su signo. */
export interface MedidasLeidas {
  readonly n: number | null;
  readonly l: number | null;
  readonly a: number | null;
  readonly h: number | null;
  /** La que se escribe sin medidas. */
  readonly cantidad: number | null;
  readonly factor: number | null;
  readonly parcialExcel: number | null;
  /** Alguna es negativa. */
  readonly descuento: boolean;
}

export interface RecalculoFila {
  readonly calc: number | null;
  readonly error: string | null;
  /** Entra como cantidad directa y no con sus medidas. */
  readonly directa: boolean;
  readonly largo: number | null;
  readonly ancho: number | null;
  readonly alto: number | null;
  readonly cdir: number | null;
  readonly nota?: string;
}

const VACIO: RecalculoFila = {
  calc: null,
  error: null,
  directa: false,
  largo: null,
  ancho: null,
  alto: null,
  cdir: null,
};
/** Qué par de medidas se prueba en una partida de m2 que trae las tres, y cuál sobra. */
const PARES: readonly (readonly [a: Dimension, b: Dimension, sobra: Dimension])[] = [
  ["largo", "alto", "ancho"],
  ["largo", "ancho", "alto"],
  ["ancho", "alto", "largo"],
];

/** Lo que una cantidad ya multiplicada por las veces de su grupo vale una vez. */
export const unaVez = (cantidad: number, veces: number): number =>
  veces === 1 ? cantidad : Number((cantidad / veces).toFixed(DECIMALES_UNA_VEZ));
const DECIMALES_UNA_VEZ = 6;

/** `vecesGrupo` multiplica a todas las filas de un grupo; el parcial de la planilla ya las cuenta. */
export function recalcular(fila: MedidasLeidas, forma: FormaPlanilla, vecesGrupo = 1): RecalculoFila {
  const veces = Math.abs(fila.n ?? 1);
  const signo = fila.descuento ? -1 : 1;
  const parcial = fila.parcialExcel === null ? null : Math.abs(fila.parcialExcel);
  const medidas: Readonly<Record<Dimension, number | null>> = {
    largo: fila.l === null ? null : Math.abs(fila.l),
    ancho: fila.a === null ? null : Math.abs(fila.a),
    alto: fila.h === null ? null : Math.abs(fila.h),
  };
  const llenas = (Object.keys(medidas) as Dimension[]).filter(d => medidas[d] !== null);

  const directa = (cantidad: number, nota?: string): RecalculoFila => ({
    ...VACIO,
    calc: r2(signo * cantidad * vecesGrupo),
    directa: true,
    cdir: cantidad,
    ...(nota ? { nota } : {}),
  });
  const delParcial = (cantidad: number, nota?: string) => directa(unaVez(cantidad, vecesGrupo), nota);
  const elParcial = (nota?: string): RecalculoFila =>
    parcial === null ? { ...VACIO, error: "sin medidas ni parcial" } : delParcial(parcial, nota);
  const cantidadDe = (usadas: readonly Dimension[]): number =>
    forma === "secc"
      ? (medidas.largo! * (medidas.ancho! + medidas.alto!)) / 2
      : usadas.reduce((p, d) => p * medidas[d]!, 1);
  const producto = (usadas: readonly Dimension[], nota?: string): RecalculoFila => ({
    ...VACIO,
    ...Object.fromEntries(usadas.map(d => [d, medidas[d]])),
    calc: r2(cantidadDe(usadas) * signo * veces * Math.abs(fila.factor ?? 1) * vecesGrupo),
    ...(nota ? { nota } : {}),
  });

  if (llenas.length === 0 || forma === "cant" || forma === "acero") {
    if (llenas.length > 0)
      return parcial === null ? { ...VACIO, error: "sin parcial" } : delParcial(parcial, TOMA_PARCIAL);
    if (parcial === null && fila.cantidad !== null)
      return directa(Math.abs(fila.cantidad * veces * (fila.factor ?? 1)));
    return forma === "cant" && parcial === null && fila.n !== null ? directa(veces) : elParcial();
  }
  if (forma === "lin") {
    if (medidas.largo === null) return elParcial(`sin largo: ${TOMA_PARCIAL}`);
    return producto(["largo"], llenas.length > 1 ? "se usa solo el largo" : undefined);
  }
  if (forma === "area") {
    if (llenas.length === 1) return elParcial(`una sola medida: ${TOMA_PARCIAL}`);
    if (llenas.length === 2) return producto(llenas);
    for (const [a, b, sobra] of PARES) {
      const hecho = producto([a, b], `no se usa el ${sobra} (${medidas[sobra]})`);
      if (parcial !== null && concuerdan(hecho.calc!, parcial)) return hecho;
    }
    return producto(["largo", "alto"], "tres medidas: se usan largo × alto");
  }
  return llenas.length < 3 ? elParcial(`faltan medidas: ${TOMA_PARCIAL}`) : producto(llenas);
}

const TOMA_PARCIAL = "se toma el parcial del Excel";
