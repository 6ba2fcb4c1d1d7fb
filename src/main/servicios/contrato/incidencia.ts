// Cuánto cambian las modificaciones el contrato original, documento por documento y en total.
import type { ResultadoMotor } from "@marevia/engine/tipos";
import { r2 } from "@marevia/shared/base/round";
import { rlceAnterior162 } from "@marevia/shared/norma/rlce";
import { clave, type Lectura, leerProyecto, numero, porResultado } from "../filas";
import {
  type ConFilas,
  type DocumentoModificacion,
  documentosDe,
  estaVigente,
} from "./incidencia-documentos";
import { hallazgosDelNivel, hallazgosDelTramite } from "./incidencia-hallazgos";
import { type NivelAprobacion, pctExactoDe, tramoAprobacion } from "./incidencia-tramos";

/**
 * Measures how much the modifications change the original contract, document by document and as a
 * whole. `documentosDe` supplies the documents, and `Cuenta` decides which of them add up when one
 * is evaluated, or when none is given and the contract itself is measured. A first pass writes
 * percentages, approval level and level findings onto each document; a second adds the procedure
 * findings; the totals come last. Both passes change the same objects that are returned in `docs`.
 */
export interface IncidenciaContrato extends NivelAprobacion {
  /** Contrato original con IGV. */
  mc: number | null;
  regimen: string;
  entrega: string;
  sumaAlzada: boolean;
  docs: DocumentoModificacion[];
  /** Totales con IGV de los adicionales, los mayores metrados y los deductivos vinculados que cuentan. */
  sumPA: number;
  sumMM: number;
  sumPDV: number;
  pct: number | null;
  /** Sin redondear: con él se comparan los límites. */
  pctExacto: number | null;
  reducciones: { total: number; pct: number | null; pctExacto: number | null };
}

const SIN_NIVEL: NivelAprobacion = { tramo: "", aprobador: "", nivel: 0 };

/** Qué documentos suman cuando se evalúa uno de ellos, o el contrato. */
class Cuenta {
  /**
   * Position of each document in the list, by normalised number. With a repeated number the last
   * position wins.
   */
  readonly #posiciones: ReadonlyMap<string, number>;

  constructor(readonly documentos: readonly DocumentoModificacion[]) {
    this.#posiciones = new Map(documentos.map(({ doc }, i) => [clave(doc), i]));
  }

  adicionalDe({ tipo, vinculado }: DocumentoModificacion): DocumentoModificacion | undefined {
    const i = tipo === "Deductivo vinculado" ? this.#posiciones.get(clave(vinculado)) : undefined;
    return i === undefined ? undefined : this.documentos[i];
  }

  /** Sin `evaluado`, lo que hoy compromete al contrato. */
  que(evaluado?: DocumentoModificacion): DocumentoModificacion[] {
    return this.documentos.filter(x => {
      if (x.tipo === "Reducción" || x.estado === "Anulado") return false;
      // Un deductivo vinculado sigue la suerte de su adicional.
      const adicional = this.adicionalDe(x);
      // A linked deductive counts when its additional is the one being evaluated, even if the
      // deductive is not yet in force; otherwise both must be in force. Any other document counts
      // if in force or if it is the one evaluated.
      const cuenta = adicional
        ? adicional === evaluado || (estaVigente(adicional) && estaVigente(x))
        : estaVigente(x) || (x === evaluado && x.tipo !== "Deductivo vinculado");
      // The deductive is placed by its additional's position, not its own: with the additional at
      // 0 and its deductive at 3, evaluating the additional still includes the deductive.
      return cuenta && (x === evaluado || this.#esPrevio(adicional ?? x, evaluado));
    });
  }

  /** Un documento que aún no rige se evalúa como si se aprobara hoy: después de todos. */
  #esPrevio({ doc }: DocumentoModificacion, evaluado?: DocumentoModificacion): boolean {
    // With three documents in force, evaluating the second adds the first two; if the second were
    // still a draft, all three would be considered.
    if (!evaluado || !estaVigente(evaluado)) return true;
    return this.#posiciones.get(clave(doc))! <= this.#posiciones.get(clave(evaluado.doc))!;
  }
}

const sumar = (documentos: readonly DocumentoModificacion[], campo: "total" | "aporte"): number =>
  r2(documentos.reduce((s, documento) => s + documento[campo], 0));

export const incidenciaModificaciones = porResultado(
  (sesion: Lectura, r: ResultadoMotor): IncidenciaContrato => {
    const { proyecto, txt } = leerProyecto(sesion);
    const mc = numero(r.presupuesto.original.tot);
    const [regimen, entrega] = [txt("regimen"), txt("entrega")];
    const anterior = rlceAnterior162(proyecto);
    // Null when there is no positive contract amount to divide by. The rounding is for display:
    // 149,996 over 1,000,000 reads 15 here, while the exact 14.9996 is what gets compared with a
    // limit of 15.
    const pctDe = (monto: number): number | null => (mc !== null && mc > 0 ? r2((monto / mc) * 100) : null);

    const conFilas = documentosDe(sesion, r);
    const docs = conFilas.map(({ documento }) => documento);
    const cuenta = new Cuenta(docs);
    const evaluar = (evaluado: ConFilas) => {
      const { documento } = evaluado;
      documento.parcial = pctDe(documento.tipo === "Reducción" ? documento.total : documento.aporte);
      // Reductions and annulled documents keep just their partial percentage: no accumulated
      // figure and no approval level.
      if (documento.tipo === "Reducción" || documento.estado === "Anulado") return;
      const acumulado = sumar(cuenta.que(documento), "aporte");
      const exacta = pctExactoDe(acumulado, mc);
      documento.acumulada = pctDe(acumulado);
      documento.acumuladaExacta = exacta;
      if (exacta === null || documento.tipo === "Deductivo vinculado") return;
      Object.assign(documento, tramoAprobacion(exacta, regimen, entrega, documento.tipo, anterior));
      documento.est.push(...hallazgosDelNivel(proyecto, evaluado, exacta));
    };
    conFilas.forEach(evaluar);
    // A separate pass, because a deductive may be listed before its additional, which has to be
    // evaluated by then.
    for (const evaluado of conFilas)
      evaluado.documento.est.push(
        ...hallazgosDelTramite(sesion, evaluado, cuenta.adicionalDe(evaluado.documento)),
      );

    const vigentes = cuenta.que();
    const deTipo = (tipo: DocumentoModificacion["tipo"]) =>
      vigentes.filter(documento => documento.tipo === tipo);
    const sumPA = sumar(deTipo("Adicional"), "total");
    const sumMM = sumar(deTipo("Mayor metrado"), "aporte");
    const sumPDV = sumar(deTipo("Deductivo vinculado"), "total");
    // Deductives are subtracted here: 120,000 + 30,000 − 50,000 gives 100,000, or 10 % of a
    // 1,000,000 contract.
    const total = r2(sumPA + sumMM - sumPDV);
    const pctExacto = pctExactoDe(total, mc);
    // One additional in force is enough for the whole contract to be measured as "Adicional".
    const tipo = deTipo("Adicional").length > 0 ? "Adicional" : "Mayor metrado";
    // Reductions are reported apart and do not lower `pct`.
    const reducido = sumar(
      docs.filter(d => d.tipo === "Reducción" && d.estado !== "Borrador" && d.estado !== "Anulado"),
      "total",
    );
    return {
      mc,
      regimen,
      entrega,
      sumaAlzada: txt("sistema") === "Suma alzada",
      docs,
      sumPA,
      sumMM,
      sumPDV,
      pct: pctDe(total),
      pctExacto,
      reducciones: { total: reducido, pct: pctDe(reducido), pctExacto: pctExactoDe(reducido, mc) },
      ...(pctExacto === null ? SIN_NIVEL : tramoAprobacion(pctExacto, regimen, entrega, tipo, anterior)),
    };
  },
);
