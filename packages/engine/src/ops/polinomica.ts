// Copia de la fórmula propuesta por el presupuesto a los monomios con que se reajusta el contrato.
import { texto } from "@marevia/shared/base/leer";
import { NP_MAX } from "@marevia/shared/base/periodos";
import { completa, compute } from "../compute";
import { esCerradoExacto, perDe } from "../compute/cerrados";
import { FORMULA_BASE, IU_IPC, OBS_SOLO_IPC } from "../compute/formulas";
import type { FilaEntrada } from "../entrada";
import type {
  EntradaParcial,
  FilaSalida,
  HojaPolinomica,
  MonomioFormula,
  OpcionesOperacion,
  ResultadoOperacion,
} from "../tipos";
import { empty, esPositivo, isnum } from "../util/xl";
import { idGen, negar, registro, soloFecha } from "./comun";

export interface OpcionesFormula extends OpcionesOperacion {
  /** El usuario aceptó reemplazar la fórmula que ya tiene el contrato. */
  reemplazar?: boolean;
}

/**
 * Carries the formula name with the proposal, so one or several formulas follow the same path.
 */
interface Propuesta extends HojaPolinomica {
  formula: string;
}

const PESOS = ["iu2", "iu3", "w1", "w2", "w3"] as const;
/** Lo que solo vale para el índice con que se registró. */
const DEL_INDICE = ["iu_dic25", "iu25"];
/**
 * These values depend on the full set of indices, so a change in the first, second or third one
 * empties them; DEL_INDICE depends on the first alone.
 */
const DEL_MONOMIO = [
  "io",
  "iad",
  "iam",
  "iaav",
  "io2",
  "io3",
  "iu_dic25_2",
  "iu_dic25_3",
  "iad2",
  "iad3",
  "iam2",
  "iam3",
  "iaav2",
  "iaav3",
];

const sinRevisar = (obs: string): string => obs.replace(/^Revisar: /, "");

/** El monomio de gastos generales y utilidad no puede reunir otros índices con el IPC. */
function monomioConIpc(p: HojaPolinomica): number | null {
  // Rows with no positive incidence or no assigned monomial are ignored. If IU 21 and the IPC both
  // sit in monomial 2 the result is 2; an IPC alone in its monomial gives null.
  const conPeso = p.filas.filter(f => esPositivo(f.inc) && isnum(f.mono));
  const ipc = conPeso.find(f => texto(f.iu) === IU_IPC);
  return ipc && conPeso.some(f => f !== ipc && f.mono === ipc.mono) ? Number(ipc.mono) : null;
}

/** Con esto empieza lo que se le observa; la de un adicional la llama de otro modo. */
export const LA_PROPUESTA = "La propuesta de fórmula polinómica";

/**
 * Returns the first observation found, or null if the proposal can be copied. The overall state
 * goes first, then the monomials' own indices, and the IPC rule last and only for version 2.
 */
function observacion(p: Propuesta, varias: boolean, v2: boolean): string | null {
  const enMonomio = (num: number, obs: string) =>
    `Monomio ${num}${varias ? ` de ${p.formula}` : ""}: ${sinRevisar(obs)}`;
  if (p.estado !== "OK") {
    return `${LA_PROPUESTA}${varias ? ` ${p.formula}` : ""} tiene observaciones: ${p.estado}`;
  }
  const observado = p.monomios.find(m => m.indice.obs.startsWith("Revisar"));
  if (observado) return enMonomio(observado.num, observado.indice.obs);
  const conIpc = v2 ? monomioConIpc(p) : null;
  return conIpc === null ? null : enMonomio(conIpc, OBS_SOLO_IPC);
}

/** Elemento, índices, pesos y coeficiente que la propuesta pone en un monomio. */
function camposPropuestos(m: MonomioFormula | undefined) {
  const ius = m?.indice.ius ?? [];
  // A missing monomial or one without a positive coefficient leaves iu null, and with it elem,
  // coef and the weights, so the row ends up blank.
  const conCoef = m !== undefined && esPositivo(m.coef);
  const iu = conCoef ? ius[0]?.iu || m.iu || null : null;
  // Weights need at least two indices and a weight on each of them. If one weight is missing, only
  // the first index is copied and the five weight fields are null.
  const ponderado = iu !== null && ius.length > 1 && ius.every(x => x.w !== null);
  const otro = (i: number) => (ponderado ? ius[i]?.iu || null : null);
  const peso = (i: number) => (ponderado ? (ius[i]?.w ?? null) : null);
  return {
    ponderado,
    fila: {
      elem: iu && m ? ius[0]?.desc || m.desc || null : null,
      iu,
      coef: iu && m ? Number(m.coef) : null,
    },
    pesos: { iu2: otro(1), iu3: otro(2), w1: peso(0), w2: peso(1), w3: peso(2) },
  };
}

/**
 * Position counts: "03|21|" and "21|03|" differ, because the second and third values are stored in
 * fields tied to their place.
 */
const firma = (f: { readonly [campo: string]: unknown }): string =>
  [f.iu, f.iu2, f.iu3].map(iu => texto(iu)).join("|");

interface MonomioCopiado {
  fila: FilaSalida | null;
  /** Índices de períodos abiertos que ya no corresponden. */
  borrados: string[];
  /** Tenía índices y se quedó sin ellos. */
  limpiado: boolean;
}

/**
 * Merges one proposed monomial into its previous row and decides what stops being valid. It
 * compares the indices before and after, then empties the dependent fields and picks the index
 * rows to delete, sparing closed periods.
 */
function copiarMonomio(
  previa: FilaEntrada | undefined,
  nueva: () => FilaSalida,
  propuesto: MonomioFormula | undefined,
  indices: readonly FilaEntrada[],
  abierto: (f: FilaEntrada) => boolean,
): MonomioCopiado {
  const { ponderado, fila, pesos } = camposPropuestos(propuesto);
  // cambiaIu looks at the first index and cambia at all three. Replacing only iu2 makes cambia
  // true and leaves the DEL_INDICE fields alone.
  const cambiaIu = texto(previa?.iu) !== texto(fila.iu);
  const cambia = firma(previa ?? {}) !== firma({ ...fila, ...pesos });
  // A row counts as data only with a period from 1 to NP_MAX and at least one numeric value.
  const conValor = (f: FilaEntrada) => {
    const per = perDe(f) ?? 0;
    return per >= 1 && per <= NP_MAX && [f.valor, f.valor2, f.valor3].some(isnum);
  };
  const conDatos =
    ["io", "iad", "iam", "iaav"].some(c => !empty(previa?.[c] as string)) || indices.some(conValor);
  // Both are needed: a changed monomial that held no data is not reported as cleared and deletes
  // nothing. If all its index rows are in closed periods, it is reported with an empty list.
  const limpiado = cambia && conDatos;
  const borrados = limpiado ? indices.filter(abierto).map(f => f.id) : [];
  // With no previous row and nothing proposed there is nothing to store, so unused numbers create
  // no blank rows.
  if (!previa && fila.iu === null) return { fila: null, borrados, limpiado };

  const base = previa ? ({ ...previa } as FilaSalida) : nueva();
  const vaciar = [...(cambiaIu ? DEL_INDICE : []), ...(cambia ? DEL_MONOMIO : [])];
  // Only fields the row already has are set to null, so it gains no new ones.
  for (const campo of vaciar) if (campo in base) base[campo] = null;
  // Weights are also written when the row already had some of those fields; otherwise going from
  // weighted to a single index would leave the old weights behind.
  const conPesos = ponderado || PESOS.some(c => c in base);
  return { fila: { ...base, ...fila, ...(conPesos ? pesos : {}) }, borrados, limpiado };
}

/**
 * Computes the proposals, refuses if one is observed or a formula would be replaced without
 * consent, and then merges monomial by monomial. Deleted index ids are returned apart from the
 * rows to save.
 */
export function copyPolinomicaToReajuste(entrada: EntradaParcial, args: OpcionesFormula): ResultadoOperacion {
  const input = completa(entrada);
  const resultado = compute(input, { hoy: soloFecha(args.fecha) });
  const propuestas: Propuesta[] = resultado.polinomicas?.length
    ? resultado.polinomicas
    : [{ ...resultado.polinomica, formula: FORMULA_BASE }];
  const varias = propuestas.length > 1;
  const v2 = texto(input.proyecto.version_calculo) === "2";
  // All proposals are checked before a row is built, so one observed formula stops the copy of the
  // others too.
  for (const p of propuestas) {
    const obs = observacion(p, varias, v2);
    if (obs !== null) return negar(obs, "Propuesta con observaciones");
  }

  // The base formula is stored with an empty name, so rows are matched through this key and not by
  // FORMULA_BASE.
  const claveDe = (formula: string) => (formula === FORMULA_BASE ? "" : formula);
  const de = (filas: readonly FilaEntrada[], formula: string) =>
    filas.filter(f => texto(f.formula) === claveDe(formula));
  // A numeric coefficient is what counts as having a formula; rows with only an element or an
  // index do not ask for confirmation.
  const conFormula = propuestas.some(p => de(input.reajusteMonomios, p.formula).some(f => isnum(f.coef)));
  if (conFormula && !args.reemplazar) {
    return negar(
      "Reajuste ya tiene una fórmula. ¿Reemplazar elemento, IU y coeficientes?\n\nEn los monomios cuyo IU cambia se borran el índice base, los de adelantos y los de períodos no cerrados para que los ingrese de nuevo; los índices de períodos cerrados se conservan.",
      "Reajuste con datos",
    );
  }

  const newId = idGen(args);
  // A period is open when it is not in this set, which decides the index rows that may be deleted.
  const cerrados = new Set(input.cierres.filter(esCerradoExacto).map(perDe));
  const filas: FilaSalida[] = [];
  const borrados: string[] = [];
  const limpiados: string[] = [];
  for (const p of propuestas) {
    const monomios = de(input.reajusteMonomios, p.formula);
    const indices = de(input.reajusteIndices, p.formula);
    // Goes through all eight numbers and not just the proposed ones, so a previous monomial absent
    // from the new formula is blanked instead of staying active.
    for (let num = 1; num <= 8; num++) {
      const nueva = (): FilaSalida => ({
        id: newId(),
        ord: num,
        num,
        elem: null,
        iu: null,
        coef: null,
        io: null,
        iad: null,
        iam: null,
        ...(p.formula === FORMULA_BASE ? {} : { formula: p.formula }),
      });
      const copiado = copiarMonomio(
        monomios.find(f => f.num === num),
        nueva,
        p.monomios.find(m => m.num === num),
        indices.filter(f => f.num === num),
        f => !cerrados.has(perDe(f)),
      );
      if (copiado.fila) filas.push(copiado.fila);
      borrados.push(...copiado.borrados);
      // The leading space works with the comma that join adds: monomials 2 and 5 read " 2, 5",
      // which follows directly on the word before it.
      if (copiado.limpiado) limpiados.push(` ${varias ? `${p.formula}:` : ""}${num}`);
    }
  }

  const lista = propuestas.map(p => p.formula).join(", ");
  const aviso =
    limpiados.length === 0
      ? ""
      : `\n\nSe borraron el índice base, los de adelantos y los de períodos no cerrados de los monomios${limpiados.join()} porque cambió su IU; los de períodos cerrados se conservan.`;
  return {
    ok: true,
    mensaje: `${varias ? `Fórmulas ${lista} copiadas.` : "Fórmula copiada."} Complete índice base, índices de adelantos e índices por período en Reajuste.${aviso}`,
    upserts: {
      reajuste_monomio: filas,
      registro: [
        registro(
          input,
          args,
          varias
            ? `Fórmulas polinómicas ${lista} copiadas a Reajuste`
            : "Fórmula polinómica copiada a Reajuste",
          null,
          `Revise y complete los índices${limpiados.length === 0 ? "" : ` · índices borrados en monomios${limpiados.join()}`}`,
        ),
      ],
    },
    deletes: borrados.length === 0 ? {} : { reajuste_indice: borrados },
  };
}
