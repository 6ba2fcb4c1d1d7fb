// Cuánto se debe a cada subcontratista: lo conforme menos la garantía y lo pagado.

import { importeVisible } from "@marevia/shared/base/centimos";
import { type DocumentoGestion, porId } from "@marevia/shared/gestion/modelo";
import type { RegistroG } from "@marevia/shared/gestion/modelo-tablas";
import { unirPuntos } from "../../../nucleo/formato";

export type EstadoSubcontrato = "Conforme y al día" | "Saldo exigible" | "En ejecución" | "Por iniciar";

export interface LineaSubcontrato {
  id: string;
  codigo: string;
  proveedor: string;
  documento: string;
  actividad: string;
  contratado: number;
  valorizado: number;
  fisicoPct: number;
  retencionPct: number;
  retencion: number;
  pagado: number;
  neto: number;
  estado: EstadoSubcontrato;
}

/**
 * Debt is checked first, so a finished contract with money owed is still "Saldo exigible". A
 * balance of exactly 0.01 is not enough, and 99.99 percent already counts as finished.
 */
function estadoDe(fisicoPct: number, neto: number): EstadoSubcontrato {
  if (neto > 0.01) return "Saldo exigible";
  if (fisicoPct >= 99.99) return "Conforme y al día";
  return fisicoPct > 0 ? "En ejecución" : "Por iniciar";
}

/**
 * Empty, non-numeric or infinite values become 0, so a record without retencionPct simply retains
 * nothing.
 */
const numero = (valor: unknown): number => (Number.isFinite(Number(valor)) ? Number(valor) : 0);

/**
 * Amounts are rounded step by step, each from the previous one. With 10 units at 1000, 8 accepted,
 * 5 percent retained and 4000 paid, valorizado is 8000, retencion 400 and neto 3600, with 80
 * percent done and the state "Saldo exigible".
 */
function lineaDe(subcontrato: RegistroG<"subcontratos">, actividad: string): LineaSubcontrato {
  const { id, codigo, proveedor, documento } = subcontrato;
  const [cantidad, precio, avance] = [subcontrato.cantidad, subcontrato.precio, subcontrato.avance].map(
    numero,
  );
  const valorizado = importeVisible(avance! * precio!);
  const pagado = importeVisible(numero(subcontrato.pagado));
  const retencionPct = numero(subcontrato.retencionPct);
  const retencion = importeVisible((retencionPct / 100) * valorizado);
  const fisicoPct = cantidad! > 0 ? Math.min(100, importeVisible((avance! / cantidad!) * 100)) : 0;
  // Paying more than is due leaves 0, not a negative balance.
  const neto = Math.max(0, importeVisible(valorizado - retencion - pagado));
  return {
    ...{
      id,
      codigo,
      proveedor,
      documento,
      actividad,
      valorizado,
      fisicoPct,
      retencionPct,
      retencion,
      pagado,
      neto,
    },
    contratado: importeVisible(cantidad! * precio!),
    estado: estadoDe(fisicoPct, neto),
  };
}

export function controlSubcontratos({ subcontratos, actividades }: DocumentoGestion) {
  const tareas = porId(actividades);
  const lineas = subcontratos.map(s => {
    // The activity may no longer exist; the line is kept with a dash so its amounts still reach
    // the totals.
    const tarea = tareas.get(s.actividad);
    return lineaDe(s, tarea ? unirPuntos(tarea.codigo, tarea.nombre) : "—");
  });
  // Adds the rounded amounts of the lines, so the totals match what is listed. As no line's neto
  // goes below zero, an overpaid contract does not reduce what is owed to the others, and the
  // total may exceed valorizado less retencion and pagado.
  const suma = (campo: "contratado" | "valorizado" | "retencion" | "pagado" | "neto") =>
    importeVisible(lineas.reduce((total, linea) => total + linea[campo], 0));
  // Progress is measured in money, so a large contract weighs more than a small one.
  const contratado = suma("contratado");
  const valorizado = suma("valorizado");
  return {
    lineas,
    total: {
      ...{ contratado, valorizado },
      retencion: suma("retencion"),
      pagado: suma("pagado"),
      neto: suma("neto"),
    },
    avancePct: contratado > 0 ? importeVisible((valorizado / contratado) * 100) : 0,
  };
}
