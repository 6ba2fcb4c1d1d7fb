// Un coeficiente lejos de 1 casi siempre mezcla índices de dos bases o de otro mes: no se cierra con él.
import type { HojaCierre, ResultadoMotor, Salida } from "@marevia/engine/tipos";
import { nombreFormula } from "@marevia/shared/cierres/formulas";
import { cifra } from "@marevia/shared/texto/formato-num";
import { type Leible, leer, numero } from "../../servicios/filas";

const RANGO_K = { min: 0.5, max: 2 } as const;

const MINIMO_A_MAXIMO = `${cifra(RANGO_K.min, 3)} a ${cifra(RANGO_K.max, 3)}`;

type Obra = Leible<"proyecto"> | null | undefined;

/** Cada coeficiente fuera del rango esperado, con lo que conviene revisar. */
export function controlCoeficientes(
  proyecto: Obra,
  { reajuste }: ResultadoMotor,
  n: number | null | undefined,
): string[] {
  if (!proyecto) return [];
  const { txt, monto } = leer<"proyecto">(proyecto);
  const avisos: string[] = [];
  const examinar = (coeficiente: Salida | undefined, avisar: (valor: string) => string) => {
    const valor = numero(coeficiente);
    if (valor !== null && (valor < RANGO_K.min || valor > RANGO_K.max)) avisos.push(avisar(cifra(valor, 3)));
  };

  examinar(
    reajuste.imaImoMat,
    valor =>
      `Ia/Io del monomio de materiales = ${valor}, fuera del rango esperado (${MINIMO_A_MAXIMO}). Con «Material utilizado» la amortización del adelanto para materiales es coef. × valorización × Ia/Io: revise que el índice a la fecha de pago del adelanto y el Io estén en la misma base.`,
  );
  if (txt("reaj") !== "Sí") return avisos;

  const delPeriodo = (k: { p: Salida[] }) => (n ? k.p[n - 1] : null);
  examinar(
    delPeriodo(reajuste.k),
    valor =>
      `K del período ${n} = ${valor}, fuera del rango esperado (${MINIMO_A_MAXIMO}). Revise que el índice base y los índices del período estén en la misma base (1992 o diciembre 2025 = 100) y en el mes que corresponde.`,
  );
  const deduce = txt("ded_ad") === "Sí";
  if (deduce && monto("ad_dir") > 0)
    examinar(
      reajuste.kaDir,
      valor =>
        `Ka del adelanto directo = ${valor}, fuera del rango esperado. Los índices del adelanto deben estar en la misma base que el índice base (Io); si el adelanto se pagó desde 2026 y la fórmula es base 1992, convierta el índice antes de cargarlo.`,
    );
  if (deduce && monto("ad_mat") > 0)
    examinar(
      reajuste.kaMat,
      valor =>
        `Ka del adelanto para materiales = ${valor}, fuera del rango esperado. Revise la base de los índices del adelanto.`,
    );
  if ((txt("ded_av") || txt("ded_ad")) === "Sí" && txt("fecha_ad_av") && monto("ad_av") > 0)
    examinar(
      reajuste.kaAv,
      valor =>
        `Ka del adelanto por avance = ${valor}, fuera del rango esperado. Revise la fecha de entrega del adelanto en Proyecto y que los índices a esa fecha («Índice adel. por avance» en Reajuste) estén en la base que corresponde a ese mes.`,
    );
  for (const { formula, k } of reajuste.formulasAd ?? [])
    examinar(
      delPeriodo(k),
      valor =>
        `K de ${nombreFormula(formula)} en el período ${n} = ${valor}, fuera del rango esperado. Su Io es el índice a la fecha del presupuesto base del contrato, en la misma base que los índices del período.`,
    );
  return avisos;
}

/** El K del período salió con error; uno vacío todavía no se calcula. */
export function kSinValor(
  proyecto: Obra,
  { calendario }: ResultadoMotor,
  n: number | null | undefined,
): string | null {
  if (!n || leer<"proyecto">(proyecto).txt("reaj") !== "Sí") return null;
  const k = calendario.find(({ per }) => per === n)?.k ?? "";
  if (k === "" || numero(k) !== null) return null;
  return `K del período ${n} sin calcular: falta el índice del mes o el índice base (Io); vea la Revisión y Reajuste.`;
}

/** El estado del cierre del período de corte, con la condición de sus coeficientes. */
export function cierreConControles(cierre: HojaCierre, proyecto: Obra, r: ResultadoMotor): HojaCierre {
  const n = numero(cierre.periodo);
  if (n === null || cierre.estado.startsWith("PERÍODO")) return cierre;
  const [aviso] = controlCoeficientes(proyecto, r, n);
  if (!aviso && leer<"proyecto">(proyecto).txt("reaj") !== "Sí") return cierre;
  const sinValor = kSinValor(proyecto, r, n);
  const condicion = {
    condicion: `Coeficientes K y Ka dentro del rango esperado (${MINIMO_A_MAXIMO})`,
    estado: aviso || sinValor ? "Revisar" : "OK",
  };
  const impide = aviso ?? (cierre.listo ? sinValor : null);
  return {
    ...cierre,
    condiciones: [...cierre.condiciones, condicion],
    listo: cierre.listo && !aviso && !sinValor,
    estado: impide ? `NO DISPONIBLE: ${impide}` : cierre.estado,
  };
}
