// El F-01 de cada subpresupuesto: fila por fila, suman el de la obra al céntimo.
import type { ResultadoMotor } from "@marevia/engine/tipos";
import { importeVisible } from "@marevia/shared/base/centimos";
import { repartirConSigno } from "@marevia/shared/base/repartir";
import { type Lectura, proyectoDe } from "../filas";
import { type GrupoSubp, gruposSubp } from "./cierres-subpresupuesto";
import { notable, sumar } from "./liquidacion-contexto";
import { cuadroF01, favorDe, importesF01, totalF01 } from "./liquidacion-f01";
import { type ColumnaF01, type ConceptoPropio, GRAVADOS, partesF01 } from "./liquidacion-partes";
import type { F01Subpresupuesto, FilaF01, LiquidacionF01 } from "./liquidacion-tipos";

const CRITERIO =
  "valorización por sus partidas; reajuste con la base de su fórmula; los demás conceptos, que son del contrato principal, prorrateados por su valorización (criterio del programa). La suma de los subpresupuestos es el F-01 de la obra.";

type Pesos = readonly number[];

/** Los primeros pesos que digan algo. */
const oSiNo = (pesos: Pesos, otros: Pesos): Pesos => (pesos.some(notable) ? pesos : otros);

/**
 * The order matters: repartir unpacks the three results by position.
 */
const COLUMNAS = ["calculado", "valorizado", "pagado"] as const satisfies ColumnaF01[];
type Columnas = Record<ColumnaF01, number>;

/**
 * Splits the rows of the F-01 in table order. Concepts and tax are shared among the groups, while
 * subtotal, total and neto are added up from rows already placed in each group, so every row must
 * come after those it depends on.
 */
export function f01Subpresupuestos(
  sesion: Lectura,
  r: ResultadoMotor,
  hoy: string,
  f01: LiquidacionF01 = cuadroF01(sesion, r, hoy),
): readonly F01Subpresupuesto[] {
  const grupos = gruposSubp(sesion);
  // With no coded subbudget there is nothing to split, and the list comes back empty.
  if (!f01.aplica || !grupos.some(({ cod }) => cod !== "")) return [];
  const lugar = new Map(grupos.map(({ cod }, i) => [cod, i]));
  const partes = partesF01(sesion, r, f01);
  // A part whose subp matches no group goes to the group without a code or, failing that, to the
  // first one. No part is lost, which the sums depend on.
  const deGrupo = grupos.map((_, i) =>
    partes.filter(({ subp }) => (lugar.get(subp) ?? lugar.get("") ?? 0) === i),
  );
  /** De cada grupo, lo suyo: todo, o solo lo de sus adicionales o lo del contrato principal. */
  const importes = (concepto: ConceptoPropio, columna: ColumnaF01, adicional?: boolean): number[] =>
    deGrupo.map(suyas =>
      sumar(
        suyas
          .filter(({ doc }) => adicional === undefined || (doc !== "") === adicional)
          .map(parte => parte.importes[concepto][columna]),
      ),
    );
  // Main contract valuations are the general weights. If none is notable, each group weighs 1 and
  // the split is even.
  const prorrata = oSiNo(
    importes("valorizacion", "calculado", false),
    grupos.map(() => 1),
  );

  const filasDe: FilaF01[][] = grupos.map(() => []);
  const deSeccion = (i: number, seccion: FilaF01["seccion"]) =>
    filasDe[i]!.filter(fila => fila.seccion === seccion);
  const deClave = (i: number, clave: FilaF01["clave"]) => filasDe[i]!.filter(fila => fila.clave === clave);

  /** Cada grupo conserva lo suyo: con alzas y bajas a la vez, prorratear el total las agrandaría. */
  const conResto = (total: number, suyos: Pesos, pesos: Pesos): number[] => {
    // Only what the groups' own amounts don't explain is shared out: with a total of 100 and own
    // amounts of 60 and 30, just the remaining 10 is split. The remainder may be negative.
    const resto = repartirConSigno(importeVisible(total - sumar(suyos)), oSiNo(pesos, prorrata));
    return suyos.map((importe, i) => importeVisible(importe + resto[i]!));
  };
  const repartirColumna = ({ clave, ...fila }: FilaF01, columna: ColumnaF01): number[] => {
    const concepto = GRAVADOS.find(propio => propio === clave);
    // Absolute values are used as weights so that a group with a negative readjustment still takes
    // its share of the remainder in the same direction as the others.
    if (concepto)
      return conResto(
        fila[columna],
        importes(concepto, columna),
        importes(concepto, columna, false).map(Math.abs),
      );
    if (clave !== "igv")
      return repartirConSigno(fila[columna], oSiNo(importes("valorizacion", columna, false), prorrata));
    // Additionals keep the tax already worked out for them. The rest is weighted by each group's
    // taxable rows less the bases of its additionals, so the rows of the igv section must already
    // be in filasDe.
    const deAdicionales = GRAVADOS.map(propio => importes(propio, columna, true));
    const bases = grupos.map(
      (_, i) => totalF01(deSeccion(i, "igv"))[columna] - sumar(deAdicionales.map(suyos => suyos[i]!)),
    );
    return conResto(fila[columna], importes("igv", columna, true), bases);
  };

  const repartir = (fila: FilaF01): Columnas[] => {
    // Totals are added up inside each group instead of being prorated, so every column of a group
    // adds up on its own.
    switch (fila.clave) {
      case "subtotal":
        return grupos.map((_, i) => totalF01(deSeccion(i, "igv")));
      case "total":
        return grupos.map((_, i) => totalF01([...deClave(i, "subtotal"), ...deClave(i, "igv")]));
      case "neto":
        return grupos.map((_, i) => totalF01([...deClave(i, "total"), ...deSeccion(i, "post")]));
      default: {
        const [calculado, valorizado, pagado] = COLUMNAS.map(columna => repartirColumna(fila, columna));
        return grupos.map((_, i) => ({
          calculado: calculado![i]!,
          valorizado: valorizado![i]!,
          pagado: pagado![i]!,
        }));
      }
    }
  };
  for (const fila of f01.filas.filter(({ tipo }) => tipo !== "info")) {
    // The tax detail belongs to the whole row, so it is dropped from the split copies.
    const { igv: _, ...comun } = fila;
    repartir(fila).forEach((columnas, i) => {
      filasDe[i]!.push({ ...comun, ...importesF01(columnas) });
    });
  }

  // Counts the concept rows, which have no tipo, plus the tax. Subtotals and totals would count
  // the same money twice.
  const pagado = filasDe.map(filas =>
    sumar(filas.filter(({ tipo, clave }) => !tipo || clave === "igv").map(fila => fila.pagado)),
  );
  // What was collected follows what each group shows as paid, and the general weights apply only
  // if no group shows anything notable.
  const cobrado = repartirConSigno(f01.cobrado, oSiNo(pagado, prorrata));
  const porDevolver = repartirConSigno(f01.retencionPorDevolver, prorrata);
  return grupos.map((grupo, i) => {
    // Relies on the F-01 having a neto row; without one, the read on the next line would fail.
    const neto = deClave(i, "neto")[0]!;
    const saldo = importeVisible(neto.calculado - cobrado[i]!);
    return {
      ...f01,
      ...{ subp: grupo.cod, desc: grupo.desc, tipo: grupo.tipo, doc: grupo.doc, filas: filasDe[i]! },
      netoCalculado: neto.calculado,
      netoValorizado: neto.valorizado,
      cobrado: cobrado[i]!,
      saldo,
      aFavor: favorDe(saldo, proyectoDe(sesion)),
      retencionPorDevolver: porDevolver[i]!,
      motivo: `${rotuloGrupo(grupo)}: ${CRITERIO}`,
      igvValorizaciones: deClave(i, "igv")[0]!.valorizado,
      ...{ igvDiferencias: [], conciliacion: [], diferenciaMotor: 0, garantia: { monto: 0, cubre: null } },
    };
  });
}

function rotuloGrupo({ cod, desc, doc }: GrupoSubp): string {
  const nombre = cod
    ? `Subpresupuesto ${[cod, desc].filter(Boolean).join(" · ")}`
    : "Partidas sin subpresupuesto";
  // The document is added only when the group has one, giving for example "Subpresupuesto 001 ·
  // Techos (AD-1)".
  return doc ? `${nombre} (${doc})` : nombre;
}
