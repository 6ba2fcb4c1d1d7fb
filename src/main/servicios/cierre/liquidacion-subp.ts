// El F-01 de cada subpresupuesto: fila por fila, suman el de la obra al céntimo.
import type { ResultadoMotor } from "@marevia/engine/tipos";
import { importeVisible } from "../../../common/centimos";
import { repartirConSigno } from "../../../common/repartir";
import { clave, type Lectura, proyectoDe } from "../filas";
import { filasContratoSubp, type GrupoSubp, gruposSubp } from "./cierres-subpresupuesto";
import { repartoCierres } from "./cierres-subpresupuesto-reparto";
import { notable, sumar } from "./liquidacion-contexto";
import { cuadroF01, favorDe, importesF01, totalF01 } from "./liquidacion-f01";
import type { F01Subpresupuesto, FilaF01, LiquidacionF01 } from "./liquidacion-tipos";
import { desgloseMetradoFinal } from "./metrado-final-desglose";

const CRITERIO =
  "valorización por sus partidas; reajuste con la base de su fórmula; los demás conceptos prorrateados por su valorización (criterio del programa). La suma de los subpresupuestos es el F-01 de la obra.";

export const f01Subpresupuestos = (
  sesion: Lectura,
  r: ResultadoMotor,
  hoy: string,
  f01: LiquidacionF01 = cuadroF01(sesion, r, hoy),
): readonly F01Subpresupuesto[] =>
  f01PorSubpresupuesto(sesion, r, f01, f01.aplica ? desgloseMetradoFinal(sesion, r).porCod : new Map());

// ——— Los pesos de cada grupo ———

type Pesos = readonly number[];

interface PesosSubp {
  valorizado: Pesos;
  reajuste: Pesos;
  metrado: Pesos;
}

function pesosDe(
  sesion: Lectura,
  r: ResultadoMotor,
  grupos: readonly GrupoSubp[],
  porCod: ReadonlyMap<string, number>,
): PesosSubp {
  const lugar = new Map(grupos.map(({ cod }, i) => [cod, i]));
  const grupoDe = (subp: string): number => lugar.get(subp) ?? lugar.get("") ?? 0;
  const ceros = () => grupos.map(() => 0);
  const pesos = { valorizado: ceros(), reajuste: ceros(), metrado: ceros() };
  for (const { filas } of repartoCierres(sesion, r))
    for (const { subp, v, reaj } of filas) {
      const i = grupoDe(subp);
      pesos.valorizado[i]! += v;
      pesos.reajuste[i]! += reaj;
    }
  const contrato = filasContratoSubp(sesion, r);
  for (const [cod, cd] of porCod) pesos.metrado[grupoDe(contrato.get(clave(cod))?.subp ?? "")]! += cd;
  return pesos;
}

/** Los primeros pesos que digan algo. */
const oSiNo = (pesos: Pesos, otros: Pesos): Pesos => (pesos.some(notable) ? pesos : otros);

/**
 * El reajuste de cada grupo es suyo: con alzas y bajas a la vez, prorratear el total las agrandaría. Cada uno
 * conserva el suyo y solo la diferencia se reparte, por su magnitud. De lo pagado es suya la parte cobrada.
 */
function repartirReajuste(total: number, pesos: Pesos, parte: number): number[] {
  if (!pesos.some(peso => peso >= 0.005) || !pesos.some(peso => peso <= -0.005))
    return repartirConSigno(total, pesos);
  const propios = pesos.map(peso => importeVisible(peso * parte));
  const resto = repartirConSigno(importeVisible(total - sumar(propios)), pesos.map(Math.abs));
  return propios.map((propio, i) => importeVisible(propio + resto[i]!));
}

// ——— El reparto ———

const COLUMNAS = ["calculado", "valorizado", "pagado"] as const;
type Columnas = Record<(typeof COLUMNAS)[number], number>;

export function f01PorSubpresupuesto(
  sesion: Lectura,
  r: ResultadoMotor,
  f01: LiquidacionF01,
  porCod: ReadonlyMap<string, number> = new Map(),
): readonly F01Subpresupuesto[] {
  const grupos = gruposSubp(sesion);
  if (!f01.aplica || !grupos.some(({ cod }) => cod !== "")) return [];
  const pesos = pesosDe(sesion, r, grupos, porCod);
  const iguales = grupos.map(() => 1);

  const valorizacion = f01.filas.find(({ clave }) => clave === "valorizacion")!;
  const valorizado = repartirConSigno(valorizacion.valorizado, oSiNo(pesos.valorizado, iguales));
  const ajuste = repartirConSigno(
    importeVisible(valorizacion.calculado - valorizacion.valorizado),
    oSiNo(pesos.metrado, valorizado),
  );
  const calculado = valorizado.map((parte, i) => importeVisible(parte + ajuste[i]!));
  const prorrata = oSiNo(calculado, iguales);
  const cobrada =
    valorizacion.valorizado > 0 ? Math.min(1, Math.max(0, valorizacion.pagado / valorizacion.valorizado)) : 0;

  const filasDe: FilaF01[][] = grupos.map(() => []);
  const deSeccion = (i: number, seccion: FilaF01["seccion"]) =>
    filasDe[i]!.filter(fila => fila.seccion === seccion);
  const deClave = (i: number, clave: FilaF01["clave"]) => filasDe[i]!.filter(fila => fila.clave === clave);
  const porColumna = (repartir: (columna: keyof Columnas) => readonly number[]): Columnas[] => {
    const partes = COLUMNAS.map(repartir);
    return grupos.map((_, i) => ({
      calculado: partes[0]![i]!,
      valorizado: partes[1]![i]!,
      pagado: partes[2]![i]!,
    }));
  };

  const repartir = (fila: FilaF01): Columnas[] => {
    switch (fila.clave) {
      case "valorizacion": {
        const pagado = repartirConSigno(fila.pagado, oSiNo(valorizado, prorrata));
        const partes = { calculado, valorizado, pagado };
        return porColumna(columna => partes[columna]);
      }
      case "reajuste":
        return porColumna(columna =>
          pesos.reajuste.some(notable)
            ? repartirReajuste(fila[columna], pesos.reajuste, columna === "pagado" ? cobrada : 1)
            : repartirConSigno(fila[columna], prorrata),
        );
      case "subtotal":
        return grupos.map((_, i) => totalF01(deSeccion(i, "igv")));
      case "igv":
        return porColumna(columna => {
          const bases = grupos.map((_, i) => totalF01(deSeccion(i, "igv"))[columna]);
          return repartirConSigno(fila[columna], oSiNo(bases, prorrata));
        });
      case "total":
        return grupos.map((_, i) => totalF01([...deClave(i, "subtotal"), ...deClave(i, "igv")]));
      case "neto":
        return grupos.map((_, i) => totalF01([...deClave(i, "total"), ...deSeccion(i, "post")]));
      default:
        return porColumna(columna => repartirConSigno(fila[columna], prorrata));
    }
  };
  for (const fila of f01.filas.filter(({ tipo }) => tipo !== "info")) {
    const { igv: _, ...comun } = fila;
    repartir(fila).forEach((columnas, i) => {
      filasDe[i]!.push({ ...comun, ...importesF01(columnas) });
    });
  }

  const pagado = filasDe.map(filas =>
    sumar(filas.filter(({ tipo, clave }) => !tipo || clave === "igv").map(fila => fila.pagado)),
  );
  const cobrado = repartirConSigno(f01.cobrado, oSiNo(pagado, prorrata));
  const porDevolver = repartirConSigno(f01.retencionPorDevolver, prorrata);
  return grupos.map((grupo, i) => {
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
  return doc ? `${nombre} (${doc})` : nombre;
}
