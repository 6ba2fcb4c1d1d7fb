// Cómo se reajustan los mayores gastos y costos, y cuándo los pierde el contratista.
import type { CambioFila, FilaObra } from "@marevia/shared/base/tipos";
import { LISTAS } from "@marevia/shared/catalogo";
import { fechaPe } from "@marevia/shared/norma/plazos-habiles";
import {
  type ConRegimen,
  cita,
  claveRegimen,
  esPublico,
  noPublicoMin,
  regimenDe,
  rotuloNoPublico,
} from "@marevia/shared/norma/regimen";
import { ErrorReglaContrato } from "../../db/filas/errores";
import type { ObraDb } from "../../db/filas/obra-db";
import { type Leible, texto } from "../filas";
import { dia } from "./observar";

/**
 * The three criteria are taken by position, so the order of the catalogue list is part of the
 * contract. Reordering it would give each constant another meaning without any type error.
 */
export const [MGG_REAJ_SIN, MGG_REAJ_KMES, MGG_REAJ_KGASTO] = LISTAS.mggReaj;
export const [CAUSA_INTERV_INCUMPLIMIENTO] = LISTAS.causaIntervencion;
export const AVISO_ASESOR = "Es una interpretación del reglamento: conviene confirmarla con su asesor legal.";

type Obra = Leible<"proyecto"> | null;

// ——— Reajuste ———

export interface CriterioMayores {
  /**
   * Later code branches on this key, not on the visible texts. Just "kmes" and "kgasto" lead to an
   * adjustment; with the other two the amount is paid as accredited.
   */
  clave: "sin" | "kmes" | "kgasto" | "no_aplica";
  /** Lo elegido en Proyecto. */
  valor: string;
  rotulo: string;
  /** La explicación que va bajo las valorizaciones. */
  texto: string;
}

const RECONOCEN = "los conceptos reconocidos «contemplan el reconocimiento de reajustes»";

/**
 * The regime is looked at before the stored choice: under Ley 30225 the result is "no_aplica"
 * whatever was chosen, though the choice is still returned in valor. Outside that law the stored
 * text must equal a catalogue entry exactly, and anything else falls through to "sin".
 */
export function criterioReajusteMayores(proyecto: Obra): CriterioMayores {
  const regimen: ConRegimen = regimenDe(proyecto);
  const valor = texto(proyecto?.mgg_reaj);
  if (regimen === "Ley 30225") {
    return {
      clave: "no_aplica",
      valor,
      rotulo: "No aplica en la Ley 30225",
      texto:
        "En la Ley 30225 no se agrega reajuste: el gasto general variable diario ya se actualiza con Ip/Io (RLCE 200) y los costos directos se pagan acreditados (RLCE 199.2).",
    };
  }
  const privada = claveRegimen(regimen) === "Privado";
  const norma = privada ? "según el contrato" : "RLGCP 201.2";
  const referencia = privada
    ? `${noPublicoMin(regimen)}: según el contrato; como referencia, RLGCP 201.2: ${RECONOCEN}`
    : `${norma}: ${RECONOCEN}`;
  if (valor === MGG_REAJ_KGASTO) {
    return {
      clave: "kgasto",
      valor,
      rotulo: valor,
      texto: `Cada comprobante se reajusta desde el mes del gasto hasta el mes de pago de la valorización: reajuste = importe × (K del mes de pago ÷ K del mes del gasto − 1), con la fórmula del contrato; el factor no se redondea y el reajuste de cada comprobante se redondea al céntimo (${referencia}). ${AVISO_ASESOR}`,
    };
  }
  if (valor === MGG_REAJ_KMES) {
    return {
      clave: "kmes",
      valor,
      rotulo: valor,
      texto: `Reajuste = monto × (K − 1), con el K de la fórmula del contrato que se aplica a la valorización del período (${norma}). Los montos acreditados ya están a precios del mes del gasto: este criterio los reajusta también desde la fecha del presupuesto. ${AVISO_ASESOR}`,
    };
  }
  // An empty choice and an explicit one for no adjustment share the key "sin". Only this text
  // tells them apart, by pointing the user to the setting in Proyecto.
  const sinElegir = valor ? "" : " (criterio anterior; Proyecto → Reajuste)";
  const porque = privada
    ? `${rotuloNoPublico(regimen)}: según el contrato (como referencia, RLGCP 201.2: ${RECONOCEN}).`
    : `${norma}: ${RECONOCEN}; las obras nuevas de la Ley 32069 usan «${MGG_REAJ_KGASTO}».`;
  return {
    clave: "sin",
    valor,
    rotulo: MGG_REAJ_SIN,
    texto: `Los montos acreditados se pagan sin reajuste adicional${sinElegir}. ${porque} ${AVISO_ASESOR}`,
  };
}

// ——— Intervención económica ———

export interface EstadoIntervencion {
  intervenida: boolean;
  causa: string;
  /** Fecha ISO. */
  desde: string | null;
  /** Por incumplimiento del contratista, en una obra pública. */
  incumplimiento: boolean;
}

export function intervencionDe(proyecto: Obra): EstadoIntervencion {
  const regimen = regimenDe(proyecto);
  const causa = texto(proyecto?.interv_causa);
  const desde = dia(proyecto?.interv_fecha) || null;
  const intervenida = texto(proyecto?.estado_obra) === "Intervenida";
  // A project with no regime yet is treated as public, so the loss of the right also applies to
  // it.
  const publica = regimen === "" || esPublico(regimen);
  // Besides the cause, either the state or a date is enough. A dated intervention therefore still
  // counts after the works leave the state «Intervenida».
  const incumplimiento = publica && causa === CAUSA_INTERV_INCUMPLIMIENTO && (intervenida || desde !== null);
  return { intervenida, causa, desde, incumplimiento };
}

/** Lo aprobado antes de la intervención se paga. */
export function pierdeMggPorIntervencion(
  { incumplimiento, desde }: EstadoIntervencion,
  aprobacion: unknown,
): boolean {
  // Both days are compared as ISO text, which sorts like the dates. With an intervention on
  // 2024-04-01, an approval on 2024-03-31 is kept, while one on 2024-04-01 or 2024-05-02 is lost.
  // If either date is missing the right is lost too, because nothing shows that the approval came
  // first.
  const aprobado = dia(aprobacion);
  return incumplimiento && (!desde || !aprobado || aprobado >= desde);
}

/**
 * The text starts in lower case and has no final stop because it is inserted after a colon in a
 * longer sentence.
 */
export function textoIntervencion(proyecto: Obra, { desde }: EstadoIntervencion): string {
  const desdeEl = desde ? ` desde el ${fechaPe(desde)}` : "";
  const norma = cita(proyecto, "RLGCP 208.3", "RLCE 204.1", "según el contrato");
  return `la obra está intervenida económicamente por incumplimiento del contratista${desdeEl}: el contratista pierde el derecho al reconocimiento de mayores gastos generales (${norma})`;
}

const aprobada = (fila: FilaObra | null): boolean => texto(fila?.estado) === "Aprobado";

/** Regla de cada edición: no se aprueban los que una intervención por incumplimiento hace perder. */
export function verificarAprobacionIntervenida(
  db: ObraDb,
  tabla: string,
  cambios: readonly CambioFila[],
): void {
  // Other tables pass untouched; this rule covers general expenses alone.
  if (tabla !== "mgg") return;
  const proyecto = db.listado("proyecto")[0] ?? null;
  const intervencion = intervencionDe(proyecto);
  const negada = cambios.find(({ antes, despues }) => {
    // A row already approved with the same resolution date may still be edited in its other
    // fields. Changing that date makes it count as a new approval, so it is checked again.
    const yaEstaba = aprobada(antes) && dia(antes?.res_fecha) === dia(despues?.res_fecha);
    return aprobada(despues) && !yaEstaba && pierdeMggPorIntervencion(intervencion, despues?.res_fecha);
  });
  // The first refused row is enough to reject the edit, and the message names that row alone.
  if (!negada) return;
  const documento = texto(negada.despues?.cod) || "el documento de mayores gastos generales";
  throw new ErrorReglaContrato(
    `No se puede aprobar ${documento}: ${textoIntervencion(proyecto, intervencion)}. Si la intervención no es por incumplimiento, corrija su causa en Proyecto.`,
  );
}
