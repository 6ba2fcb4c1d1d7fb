// Tablas con una sola fila por clave natural: un índice por período, un metrado final por partida…

type Fila = Readonly<Record<string, unknown>>;
type Parte = readonly [campo: string, leer: (valor: unknown) => string | null];

const texto = (campo: string, porDefecto: string | null = null): Parte => [
  campo,
  valor => String(valor ?? "").trim() || porDefecto,
];

const entero = (campo: string): Parte => [
  campo,
  valor => {
    if (valor == null || String(valor).trim() === "") return null;
    const numero = Math.trunc(Number(valor));
    return Number.isFinite(numero) ? String(numero) : null;
  },
];

const CLAVES: Readonly<Record<string, readonly Parte[]>> = {
  polinomica: [texto("iu"), texto("formula", "F1")],
  polinomica_mono: [entero("mono"), texto("formula", "F1")],
  calendario_manual: [entero("per")],
  reajuste_monomio: [entero("num"), texto("formula", "")],
  reajuste_indice: [entero("num"), entero("per"), texto("formula", "")],
  reajuste_tipo: [entero("per")],
  metrado_final: [texto("par")],
  val_estado: [entero("per")],
  sup_revision: [entero("per"), texto("par")],
};

export const TABLAS_CLAVE_UNICA = Object.keys(CLAVES);

export const tieneClaveUnica = (tabla: string): boolean => Object.hasOwn(CLAVES, tabla);

export const camposClaveUnica = (tabla: string): string[] => CLAVES[tabla]!.map(([campo]) => campo);

/** Null cuando la tabla no tiene clave o a la fila le falta una parte: nunca se une a otra. */
export function claveUnicaFila(tabla: string, fila: Fila): string | null {
  if (!tieneClaveUnica(tabla)) return null;
  const partes = CLAVES[tabla]!.map(([campo, leer]) => leer(fila[campo]));
  return partes.includes(null) ? null : partes.join("\0");
}
