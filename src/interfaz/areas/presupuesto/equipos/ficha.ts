// El formulario de la ficha de una máquina: sus campos, con qué empieza y qué no admite.

import { pad, parseNumero } from "@marevia/shared/texto/valores";
import type { DatosEquiposHm, FichaHm, RecursoEquipo } from "./datos";

/**
 * The id is left out because nobody types it: it only tells an existing ficha from a new one.
 */
export type CampoFicha = Exclude<keyof FichaHm, "id">;

/** Lo escrito, tal cual; con `id` si la ficha ya existe. */
export type BorradorFichaHm = Record<CampoFicha, string> & { id?: string };

/**
 * Describes one field of the form. A field without paso is treated as free text, so a numeric one
 * needs it for its content to be checked at all.
 */
export interface DefFicha {
  clave: CampoFicha;
  rotulo: string;
  /** El número debe ser múltiplo suyo. */
  paso?: Paso;
  /**
   * A blank or whitespace-only text is an error here; in the other fields it passes without
   * further checks.
   */
  obligatorio?: boolean;
  /** Ocupa dos columnas. */
  ancho?: boolean;
  opciones?: readonly string[];
}

/**
 * The keys are the steps a field may use, and Paso is derived from them. A new step therefore
 * needs its message here before any field can declare it.
 */
const MENSAJE_PASO = {
  0.01: "Escriba un número con dos decimales como máximo.",
  0.1: "Escriba un número con un decimal como máximo.",
  0.5: "Escriba un número entero o con medio (0.5).",
  1: "Escriba un número entero.",
};
type Paso = keyof typeof MENSAJE_PASO;

/**
 * The list that drives the form: erroresFicha checks the fields passed to it, and borradorDeFicha
 * uses the keys to know what to copy. The currency appears only in the labels, so callers that
 * need just the keys can pass any text.
 */
export const camposFicha = (moneda: string): readonly DefFicha[] => [
  { clave: "codigo", rotulo: "Código *", obligatorio: true },
  { clave: "nombre", rotulo: "Descripción de la maquinaria / equipo *", obligatorio: true, ancho: true },
  { clave: "potenciaHp", rotulo: "Potencia (HP)", paso: 0.1 },
  {
    clave: "valorAdquisicion",
    rotulo: `Valor adquisición sin IGV (${moneda}) *`,
    paso: 0.01,
    obligatorio: true,
  },
  { clave: "rescatePct", rotulo: "% Valor de rescate", paso: 0.1 },
  { clave: "vidaAnios", rotulo: "Vida económica (años N)", paso: 0.5 },
  { clave: "horasAnio", rotulo: "Horas trabajadas por año", paso: 1 },
  { clave: "tasaAnualPct", rotulo: "% Tasa anual (interés + seguros)", paso: 0.1 },
  {
    clave: "combustibleTipo",
    rotulo: "Tipo de combustible",
    opciones: ["Diésel B5", "Gasolina 90", "Eléctrico / Otro"],
  },
  { clave: "galHora", rotulo: "Consumo horario (gal/h)", paso: 0.01 },
  { clave: "precioCombustible", rotulo: `Precio galón sin IGV (${moneda})`, paso: 0.01 },
  { clave: "lubricantesPct", rotulo: "% Lubricantes, grasas y filtros", paso: 0.5 },
  { clave: "costoNeumaticos", rotulo: `Costo juego neumáticos (${moneda})`, paso: 0.01 },
  { clave: "vidaNeumaticosHoras", rotulo: "Vida útil neumáticos (horas)", paso: 1 },
  { clave: "mantenimientoPct", rotulo: "% Mantenimiento y reparación (s/ Deprec.)", paso: 1 },
  { clave: "operadorHh", rotulo: `Tarifa HH operador (${moneda})`, paso: 0.01 },
  { clave: "factorOperador", rotulo: "Factor operador (0 = en MO aparte, 1 = incl.)", paso: 0.1 },
  { clave: "recursoCod", rotulo: "Vincular a recurso Equipo del catálogo", ancho: true },
  { clave: "fuente", rotulo: "Fuente / cotización de sustento" },
];

/**
 * Values are text because they fill the inputs directly. The code number comes from the count of
 * fichas, so with 4 of them it is built from 5. If hhOperario is null or undefined the operator
 * rate starts at 29.5, while a 0 is kept. The empty name stops the draft from validating until
 * someone writes one.
 */
export const fichaHmNueva = ({
  filas,
  hhOperario,
}: Pick<DatosEquiposHm, "filas" | "hhOperario">): BorradorFichaHm => ({
  codigo: `HM-${pad(filas.length + 1)}`,
  nombre: "",
  potenciaHp: "120",
  valorAdquisicion: "350000",
  rescatePct: "20",
  vidaAnios: "5",
  horasAnio: "2000",
  tasaAnualPct: "14",
  combustibleTipo: "Diésel B5",
  galHora: "3.5",
  precioCombustible: "14.20",
  lubricantesPct: "25",
  costoNeumaticos: "0",
  vidaNeumaticosHoras: "0",
  mantenimientoPct: "80",
  operadorHh: String(hhOperario ?? 29.5),
  factorOperador: "0",
  recursoCod: "",
  fuente: "Cotización / cálculo propio de obra",
});

/**
 * Turns a saved ficha into editable text, copying only the fields listed in camposFicha plus the
 * id; other properties of the object are dropped. The cast hides omissions from the type checker,
 * so a field added to FichaHm must also be added to camposFicha or it will be missing from the
 * draft.
 */
export function borradorDeFicha(ficha: FichaHm): BorradorFichaHm {
  const escrito = camposFicha("").map(({ clave }) => [clave, String(ficha[clave])]);
  return { ...Object.fromEntries(escrito), id: ficha.id } as BorradorFichaHm;
}

/**
 * Blank text is settled first, so an optional number can be left empty without reaching the step
 * check. Returns null when the text is accepted.
 */
function errorDe({ paso, obligatorio }: DefFicha, texto: string): string | null {
  if (texto.trim() === "") return obligatorio ? "Complete este dato." : null;
  if (!paso) return null;
  // Text that cannot be read as a number becomes NaN, which fails the comparison below and gets
  // the same message as a wrong step.
  const veces = (parseNumero(texto) ?? Number.NaN) / paso;
  // The quotient must be a whole number, with a small tolerance because decimal division is
  // inexact: 0.3 / 0.1 gives 2.9999999999999996. With a step of 0.5, 7.5 gives 15 and passes,
  // while 7.3 gives 14.6 and is rejected.
  return Math.abs(veces - Math.round(veces)) < 1e-6 ? null : MENSAJE_PASO[paso];
}

/**
 * Holds a key only for each field that fails, so an empty object means the form has no errors.
 */
export type ErroresFicha = Partial<Record<CampoFicha, string>>;

/** Los límites de cada dato los revisa el servicio al guardar. */
export const erroresFicha = (campos: readonly DefFicha[], ficha: BorradorFichaHm): ErroresFicha =>
  Object.fromEntries(
    campos.flatMap(campo => {
      const error = errorDe(campo, ficha[campo.clave]);
      return error ? [[campo.clave, error]] : [];
    }),
  );

/**
 * Ignores case and surrounding spaces, so "eq-01" and " EQ-01 " are the same code.
 */
const mismoCodigo = (a: string, b: string) => a.trim().toUpperCase() === b.trim().toUpperCase();

/** Valor y texto; el recurso vinculado aparece aunque ya no esté en el catálogo. */
export function opcionesRecurso(
  recursos: readonly RecursoEquipo[],
  vinculado: string,
): readonly (readonly [string, string])[] {
  // The matching resource takes the link as it was written for its value and keeps the catalogue
  // code in its label. With "eq-01" linked, the option has the value "eq-01" and the text "EQ-01 ·
  // Grúa (hm)".
  const opciones = recursos.map(({ cod, desc, und }): readonly [string, string] => {
    // El vínculo no distingue mayúsculas; la lista del navegador, sí.
    const valor = vinculado && mismoCodigo(cod, vinculado) ? vinculado : cod;
    return [valor, `${cod} · ${desc} (${und})`];
  });
  // An exact comparison is enough because a matching resource already carries the written link as
  // its value. Without this extra option the select would have no entry for the current link.
  if (vinculado && !opciones.some(([valor]) => valor === vinculado)) {
    opciones.push([vinculado, `${vinculado} (ya no está en Recursos)`]);
  }
  // The blank value stands for no link and goes first, even when the catalogue is empty.
  return [["", "— Sin vincular todavía —"], ...opciones];
}
