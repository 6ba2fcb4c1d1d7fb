// La fórmula propuesta: cuál se muestra, cómo se leen sus índices y qué filas guarda cada cambio.

import { importeVisible, sumaVisible } from "@marevia/shared/base/centimos";
import { esNumeroFinito } from "@marevia/shared/texto/valor-motivo";
import type { Vistas } from "../../../../respuestas";
import type { FilaParcial } from "../../../grilla/tipos";
import { formatoPorcentaje } from "../../../nucleo/formato";

export type DatosPolinomica = Vistas["polinomica"];
/** Con `formula` solo cuando hay varias, o una que no es la F1. */
export type Propuesta = DatosPolinomica["polinomica"] & { formula?: string; partidas?: readonly string[] };
export type IndicePropuesto = Propuesta["filas"][number];
export type Monomio = Propuesta["monomios"][number];
type Asignaciones = Readonly<DatosPolinomica["asignaciones"]>;
export type AjusteMonomio = DatosPolinomica["monoCfg"][number];

export const PRINCIPAL = "F1";
export const REPRESENTATIVO = "Elemento representativo";
export const PONDERADO = "Promedio ponderado";

/** En las tablas, la fórmula principal no se escribe. */
const formulaGuardada = (formula: string): string | null => (formula === PRINCIPAL ? null : formula);

export interface PropuestaVista {
  propuesta: Propuesta;
  formula: string;
  asignaciones: Asignaciones;
}

const SIN_ASIGNAR: Asignaciones = {};

/** Las fórmulas que se pueden elegir: las del expediente y las de los adicionales. */
export const formulasALaVista = ({ polinomicas, adicionales }: DatosPolinomica): [string, string][] => [
  ...(polinomicas ?? [{ formula: PRINCIPAL }]).map(({ formula }): [string, string] => [formula, formula]),
  ...adicionales.map(({ formula, doc }): [string, string] => [formula, `${formula} · ${doc}`]),
];

/** La de un adicional también se nombra por su documento. */
export const nombresDeFormulas = ({ polinomicas, adicionales }: DatosPolinomica): [string, ...string[]][] => [
  ...(polinomicas ?? [{ formula: PRINCIPAL }]).map(({ formula }): [string] => [formula]),
  ...adicionales.map(({ formula, doc }): [string, string] => [formula, doc]),
];

/** La propuesta de la fórmula elegida; si ya no está en uso, la primera. */
export function propuestaDe(datos: DatosPolinomica, elegida: string): PropuestaVista {
  const { polinomicas, polinomica, adicionales, asignacionesPor, asignaciones } = datos;
  const propuesta: Propuesta =
    [...(polinomicas ?? []), ...adicionales].find(({ formula }) => formula === elegida) ??
    polinomicas?.[0] ??
    polinomica;
  const formula = propuesta.formula ?? PRINCIPAL;
  const suyas = asignacionesPor[formula] ?? (formula === PRINCIPAL ? asignaciones : SIN_ASIGNAR);
  return { propuesta, formula, asignaciones: suyas };
}

/** Los índices que pesan en el presupuesto, también si falta calcular cuánto, y los que ya tienen monomio. */
export const indicesALaVista = ({ filas }: Propuesta): readonly IndicePropuesto[] =>
  filas.filter(({ costo, mono }) => Boolean(costo) || mono !== null);

/** Lo que separa la suma de los costos, como se leen, del subtotal del presupuesto. Con varias fórmulas, de todas. */
export function redondeoDe({ polinomicas, polinomica, subtotal }: DatosPolinomica): number {
  const costos = (polinomicas ?? [polinomica]).flatMap(({ filas, sinIu }) =>
    [...filas, sinIu].map(({ costo }) => costo),
  );
  if (typeof subtotal !== "number" || costos.some(costo => typeof costo === "string" && costo !== ""))
    return 0;
  return importeVisible(subtotal - sumaVisible(costos.filter(costo => typeof costo === "number")));
}

/**
 * Las filas de la tabla que cambia una edición de la columna Monomio. `creadas` recuerda el id de las
 * nuevas: al corregir una antes de que llegue la vista, sin él habría dos del mismo índice.
 */
export function filasPorAsignar(
  editadas: readonly FilaParcial[],
  { propuesta, formula, asignaciones }: PropuestaVista,
  creadas: Map<string, string>,
): FilaParcial[] {
  // Un adicional muestra el agrupamiento de F1 mientras no tiene uno propio: al cambiarlo, toma lo demás como suyo.
  const propio =
    Object.keys(asignaciones).length > 0 ||
    [...creadas.keys()].some(clave => clave.startsWith(`${formula}|`));
  const heredadas = propio
    ? []
    : propuesta.filas.filter(
        ({ id, mono, costo }) => mono !== null && costo && !editadas.some(editada => editada.id === id),
      );
  return [...editadas, ...heredadas.map(({ id, mono }) => ({ id, mono }))].flatMap(
    (editada): FilaParcial[] => {
      if (!Object.hasOwn(editada, "mono")) return [];
      const mono = editada.mono ?? null;
      const iu = propuesta.filas.find(({ id }) => id === editada.id)?.iu;
      const previa = iu === undefined ? undefined : asignaciones[iu];
      if (previa) return [{ id: previa.id, mono }];
      const clave = `${formula}|${iu}`;
      if (iu === undefined || (mono === null && !creadas.has(clave))) return [];
      const id = creadas.get(clave) ?? crypto.randomUUID();
      creadas.set(clave, id);
      return [{ id, iu, mono, formula: formulaGuardada(formula) }];
    },
  );
}

export const codigosIndice = ({ iu, indice }: Monomio): string =>
  indice.ius.map(({ iu: cod }) => cod).join(" + ") || iu;

export function textoIndice({ desc, indice: { ius, modo } }: Monomio): string {
  if (modo !== PONDERADO || ius.length < 2) return ius[0]?.desc ?? desc;
  return `${PONDERADO}: ${ius.map(({ desc: nombre, w }) => `${nombre} (${formatoPorcentaje(w)})`).join("; ")}`;
}

/** Los índices que pueden representar a un monomio, del que más pesa al que menos. */
export const candidatos = ({ filas }: Propuesta, num: number): readonly IndicePropuesto[] =>
  filas
    .filter(({ mono, inc }) => mono === num && esNumeroFinito(inc) && inc > 0)
    .sort((a, b) => Number(b.inc) - Number(a.inc));

/** El monomio por revisar en que el IPC, que va solo, está con otros índices. */
export const monomioDelIpc = (propuesta: Propuesta): number | undefined =>
  propuesta.monomios.find(({ num, indice }) => {
    const suyos = candidatos(propuesta, num);
    return indice.obs.startsWith("Revisar") && suyos.length > 1 && suyos.some(({ iu }) => iu === "39");
  })?.num;

export const ajusteDe = (
  ajustes: readonly AjusteMonomio[],
  formula: string,
  num: number,
): AjusteMonomio | undefined =>
  ajustes.find(ajuste => (ajuste.formula || PRINCIPAL) === formula && ajuste.mono === num);

/** Un promedio no tiene índice representativo, aunque se haya elegido uno. */
export const ajustePorGuardar = (
  previo: AjusteMonomio | undefined,
  formula: string,
  mono: number,
  { modo, iu_rep }: Readonly<Record<string, string>>,
): FilaParcial => ({
  ...(previo && { id: previo.id }),
  formula: formulaGuardada(formula),
  mono,
  modo,
  iu_rep: (modo !== PONDERADO && iu_rep) || null,
});
