// Las fórmulas polinómicas que ya valorizaron algún período cerrado.
import { clave, numero, texto, vacio } from "../base/leer";
import { memorizar } from "../base/memorizar";
import type { CambioFila, FilaObra, LectorObra, PermisosRegla } from "../base/tipos";
import { periodosQueUsaron } from "./bases";
import { camposCambiados, difierenNum, enteroDe } from "./comparar";
import { siCompleta } from "./completas";
import { monomiosDe, periodosConIndicesFijos, tieneMonomio } from "./indices";
import { formulaDe, subpresupuestosPorClave } from "./partidas";
import { enEstadoCerrado, rechazoContrato } from "./politica";

/** Nombre de la fórmula del contrato; sus monomios e índices la llevan vacía. */
export const FORMULA_CONTRATO = "F1";
export const claveFormula = clave;

/** Las demás son de un adicional, que les da su código. */
export const esFormulaDeSubpresupuestos = (formula: string): boolean => /^F[2-8]$/.test(clave(formula));

type Datos = Readonly<Record<string, unknown>>;
/** El monomio de un índice: cada fórmula numera los suyos. */
export const monomioDe = <M extends Datos>(monomios: readonly M[], { num, formula }: Datos): M | undefined =>
  monomios.find(suyo => suyo.num === num && clave(suyo.formula) === clave(formula));

/** Como la titula su pantalla. */
export const tituloFormula = (formula: string): string =>
  esFormulaDeSubpresupuestos(formula) ? clave(formula) : `Adicional ${formula}`;

/** Como se nombra dentro de una frase. */
export const nombreFormula = (formula: string): string =>
  esFormulaDeSubpresupuestos(formula)
    ? `la fórmula ${clave(formula)}`
    : `la fórmula del adicional ${formula}`;

const usadas = memorizar((detalle, cierres, contrato, subpresupuestos) => {
  const cerrados = enEstadoCerrado(cierres);
  const subps = subpresupuestosPorClave(subpresupuestos);
  const formulas = new Set([""]);
  const agregar = (subp: unknown) => {
    const formula = claveFormula(formulaDe(subps.get(clave(subp))));
    if (formula !== FORMULA_CONTRATO) formulas.add(formula);
  };
  const valorizadas = new Set<string>();
  for (const d of detalle) {
    if (typeof d.cacum !== "number" || d.cacum === 0 || !cerrados.has(enteroDe(d.per) ?? 0)) continue;
    agregar(d.subp);
    valorizadas.add(clave(d.cod));
  }
  for (const fila of contrato) {
    if (!valorizadas.has(clave(fila.cod))) continue;
    if (texto(fila.origen) === "Adicional") formulas.add(claveFormula(fila.doc));
    agregar(fila.subp);
  }
  return formulas;
});

export const formulasUsadas = (lector: LectorObra): ReadonlySet<string> =>
  usadas(
    lector.listar("cierre_detalle"),
    lector.listar("cierres"),
    lector.listar("contrato"),
    lector.listar("subpresupuestos"),
  );

export const MSG_FORMULA =
  "Hay períodos cerrados: la fórmula polinómica (elementos, índices unificados, coeficientes e Io) no se cambia después de firmado el contrato (D.S. 011-79-VC art. 2: los elementos no se sustituyen después de la firma y los Io no varían). Si una adenda, resolución o laudo la rectifica, use «Cambios contractuales…» en Proyecto (Rectificar fórmula).";

/** Llevan el Io a la base del índice del mes de pago. */
export const ENLACES_DE_BASE: readonly string[] = ["iu_dic25", "iu_dic25_2", "iu_dic25_3"];
export const INDICES_DE_ADELANTOS: readonly string[] = "iad iad2 iad3 iam iam2 iam3 iaav iaav2 iaav3".split(
  " ",
);
const LIBRES = new Set(["iu25", "ord"]);

/** Lo que amortizó y dedujo un cierre de cada adelanto, según el índice que lo reajusta. */
const MONTOS_DEL_ADELANTO = [
  [/^iad/, "adir", "ddir"],
  [/^iam/, "amat", "dmat"],
  [/^iaav/, "aav", "dav"],
] as const;

/** Un cierre que no guardó lo que usó lo dice con sus importes; si le faltan, cuenta. */
function cierresQueReajustaron(lector: LectorObra, campo: string): number[] {
  const [, ...montos] = MONTOS_DEL_ADELANTO.find(([indice]) => indice.test(campo))!;
  return lector
    .listar("cierres")
    .filter(c => texto(c.estado) === "Cerrado" && montos.some(monto => numero(c[monto]) !== 0))
    .map(c => enteroDe(c.per) ?? 0);
}

/**
 * Lo que un monomio recibe después de la fórmula, y desde cuándo ya no cambia: el enlace de base, cuando un cierre lo
 * usó; el índice de un adelanto, cuando lo usó uno con índices definitivos.
 */
function sigueAbierto(lector: LectorObra, antes: FilaObra, despues: FilaObra, campo: string): boolean {
  const enlace = ENLACES_DE_BASE.includes(campo);
  if (!enlace && !INDICES_DE_ADELANTOS.includes(campo)) return false;
  if (vacio(antes[campo])) return true;
  const usaron = periodosQueUsaron(lector, "reajuste_monomio", antes.id, { campo });
  if (enlace) return usaron?.length === 0;
  const fijos = periodosConIndicesFijos(lector);
  // Uno provisional se corrige, pero no se borra.
  return !(usaron ?? cierresQueReajustaron(lector, campo)).some(
    per => vacio(despues[campo]) || fijos.has(per),
  );
}

export function reglaMonomios(
  lector: LectorObra,
  cambios: readonly CambioFila[],
  permisos: PermisosRegla,
): void {
  if (permisos.formula()) return;
  const formulas = formulasUsadas(lector);
  const enUso = (fila: FilaObra | null) => !!fila && formulas.has(claveFormula(fila.formula));
  for (const cambio of cambios) {
    const { antes, despues } = cambio;
    if (!enUso(antes) && !enUso(despues)) continue;
    if (!antes || !despues) throw rechazoContrato(MSG_FORMULA);
    const campos = camposCambiados(cambio, LIBRES).filter(
      campo => !sigueAbierto(lector, antes, despues, campo),
    );
    if (campos.some(c => !ENLACES_DE_BASE.includes(c))) throw rechazoContrato(MSG_FORMULA);
    if (campos.length && !permisos.indices())
      throw rechazoContrato(
        `Hay períodos cerrados: el «IU dic-2025 (base 1992)» del monomio ${texto(antes.num) || "(sin número)"} lleva su Io a la base del índice del mes de pago y ya entró en el K de los períodos cerrados; un valor registrado no se cambia ni se borra (D.S. 011-79-VC, art. 2: los índices a la fecha del presupuesto base «permanecen invariables durante la ejecución de la obra»). Si el INEI corrigió el índice publicado o un documento rectifica la fórmula, use «Cambios contractuales…» en Proyecto (Corregir índice publicado o Rectificar fórmula polinómica): queda en el Registro.`,
      );
  }
}

const SOLO_TEXTO = new Set(["desc", "ord"]);
const CODIGOS_IU = ["iu", "iu2", "iu3", "iu25"];

export function reglaIuConCierres(
  lector: LectorObra,
  cambios: readonly CambioFila[],
  permisos: PermisosRegla,
): void {
  if (permisos.formula() || permisos.para("iu")) return;
  const formulas = formulasUsadas(lector);
  const codigos = new Set(
    lector
      .listar("reajuste_monomio")
      .filter(m => formulas.has(claveFormula(m.formula)))
      .flatMap(m => CODIGOS_IU.map(campo => clave(m[campo])).filter(Boolean)),
  );
  // Un código que falta en la tabla se puede agregar: el cálculo de los cerrados no lo lee.
  for (const cambio of cambios)
    if (cambio.antes && codigos.has(clave(cambio.antes.cod)) && camposCambiados(cambio, SOLO_TEXTO).length)
      throw rechazoContrato(MSG_FORMULA);
}

/** Un índice sin su monomio deja sin K a todos los períodos: ningún permiso lo admite. */
export function reglaIndiceSinMonomio(lector: LectorObra, cambios: readonly CambioFila[]): void {
  for (const cambio of cambios) {
    const [antes, despues] = [cambio.antes, cambio.despues].map(f => siCompleta("reajuste_indice", f));
    if (!despues) continue;
    const formula = claveFormula(despues.formula);
    const nuevo = !antes || difierenNum(antes.num, despues.num) || claveFormula(antes.formula) !== formula;
    // Los de una fórmula que nadie escribió todavía la esperan.
    const enUso = formulasUsadas(lector).has(formula) || monomiosDe(lector, formula).length > 0;
    if (!nuevo || !enUso || tieneMonomio(lector, despues)) continue;
    throw rechazoContrato(
      `La fórmula ${texto(despues.formula) || "del contrato"} no tiene el monomio ${texto(despues.num)}: un índice sin su monomio deja la hoja de Reajuste en «Revisar» y sin K todos los períodos, también los cerrados. Revise el N° del monomio.`,
    );
  }
}
