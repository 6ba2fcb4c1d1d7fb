// Las garantías del contrato: cuánto exige cada una, en qué estado está y qué cubre el fiel cumplimiento.
import type { ResultadoMotor } from "@marevia/engine/tipos";
import { importeVisible } from "@marevia/shared/base/centimos";
import type { Opcion } from "@marevia/shared/catalogo";
import { diasEntre, esFecha, fechaPe, masMeses, sumarDias } from "@marevia/shared/norma/plazos-habiles";
import { cita, esPublico } from "@marevia/shared/norma/regimen";
import { cifra, f2 } from "@marevia/shared/texto/formato-num";
import { clave, type Lectura, type Proyecto, porId, porResultado, proyectoDe, texto } from "../filas";
import {
  type CoberturaAdelanto,
  coberturaAdelantos,
  cubre,
  DIAS_POR_VENCER_ADELANTO,
  deudaAdelantos,
  razonGarantiaAdelanto,
  sumaDeGarantias,
} from "./garantias-adelantos";
import { aumentosGarantia } from "./garantias-aumentos";
import { fianzasDeFiel, fielExigido, garantiasDeFiel } from "./garantias-fiel";
import { esVigente, type GarantiaVigente, garantiasVigentes } from "./garantias-vigentes";
import { dia, enDias, observar, porEscritura } from "./observar";
import { estadoOferta } from "./oferta";
import { estadoRetencion } from "./retencion-garantia";

type TipoGarantia = Opcion<"garantias", "tipo">;

/** Desde cuántos días antes se avisa que vence una garantía. */
const DIAS_POR_VENCER = 15;

// ——— Lo exigido ———

type MontosExigidos = Record<TipoGarantia, number | null>;

/**
 * Advances take their amounts from deudaAdelantos, keyed by guarantee type. A type with no debt
 * row may be absent despite the cast, so readers must expect undefined as well as null.
 * «Prestación accesoria» has no required amount, and so no shortfall is worked out for it.
 */
export const montosExigidos = porResultado(
  (sesion: Lectura, r: ResultadoMotor): MontosExigidos => ({
    "Fiel cumplimiento": fielExigido(sesion, r),
    "Prestación accesoria": null,
    ...(Object.fromEntries(
      deudaAdelantos(sesion, r).map(({ garantia, exigido }) => [garantia, exigido]),
    ) as Omit<MontosExigidos, "Fiel cumplimiento" | "Prestación accesoria">),
  }),
);

// ——— Cada garantía ———

export interface EstadoGarantia extends GarantiaVigente {
  /**
   * Null once the guarantee has been returned, executed or renewed, and also when its type has no
   * required amount.
   */
  exigido: number | null;
  /**
   * Covered less required: negative means money is lacking, null that there is nothing to compare.
   * Guarantees judged together all carry the difference of the group.
   */
  diferencia: number | null;
  /** Los que faltan para que venza. */
  dias: number | null;
  /**
   * The controls pick their items by how this text begins, so its prefixes are part of the
   * contract between both modules.
   */
  est: string;
  /** Son las garantías del adelanto, juntas, las que no alcanzan. */
  sumaInsuficiente?: true;
}

/** La garantía de un adelanto dura al menos tres meses, salvo que el plazo de la obra termine antes. */
function venceAntesDeTresMeses(
  { tipo, forma, emision, vence }: Pick<GarantiaVigente, "tipo" | "forma" | "emision" | "vence">,
  proyecto: Proyecto,
): boolean {
  if (!esPublico(proyecto) || !tipo?.startsWith("Adelanto") || forma === "Fideicomiso") return false;
  // A missing date is not a breach of this rule, and the lack of an expiry has its own message in
  // estadoGarantias.
  if (!esFecha(emision) || !esFecha(vence) || dia(vence) >= masMeses(emision, 3)) return false;
  const plazo = proyecto.plazo ?? proyecto.plazo_orig ?? null;
  const { inicio } = proyecto;
  // The first day counts as part of the term, hence plazo - 1. From 2026-01-05, 90 days end on
  // 2026-04-04, before the three months are up on 2026-04-05, so the rule does not apply; with 91
  // days it does.
  return !(plazo !== null && esFecha(inicio) && masMeses(inicio, 3) > sumarDias(inicio, plazo - 1));
}

/**
 * For an advance the joint coverage replaces the amount of the single guarantee, since several
 * letters may back the same debt.
 */
function diferenciaDe(monto: number | null, exigido: number | null, cobertura?: CoberturaAdelanto) {
  const cubierto = cobertura ? cobertura.cubierto : monto;
  return cubierto === null || exigido === null ? null : importeVisible(cubierto - exigido);
}

/**
 * What concerns the whole contract is worked out once, before the loop: required amounts, coverage
 * of the advances and the sum of live fiel guarantees. Each row is then judged against its group,
 * not alone.
 */
export const estadoGarantias = porEscritura(
  (sesion: Lectura, r: ResultadoMotor, hoy: string): readonly EstadoGarantia[] => {
    const proyecto: Proyecto = proyectoDe(sesion) ?? {};
    const exigidos = montosExigidos(sesion, r);
    const coberturas = coberturaAdelantos(sesion, r, hoy);
    const fieles = garantiasDeFiel(sesion, hoy);
    const sumaFiel = sumaDeGarantias(fieles);
    // The stored rows are kept at hand because garantiasVigentes overwrites monto and vence with
    // those of the last renewal, while the three-month rule needs the first expiry next to the
    // first emission.
    const guardadas = porId(sesion.db.listado("garantias"));
    const cita3Meses = cita(proyecto, "RLGCP 113.3", "RLCE 153.2");

    return garantiasVigentes(sesion).map(garantia => {
      const { id, tipo, forma, monto, vence } = garantia;
      const vigente = esVigente(garantia);
      // A la devuelta, ejecutada o renovada ya no se le exige nada ni le corre el plazo.
      const exigido = vigente ? (exigidos[tipo as TipoGarantia] ?? null) : null;
      const cobertura = coberturas.find(c => c.garantia === tipo);
      const dias = vigente && esFecha(vence) ? diasEntre(hoy, vence) : null;
      // A guarantee that expires today has 0 days left and is not expired; one without a date is
      // not treated as expired either.
      const vencida = (dias ?? 0) < 0;
      const guardada = guardadas.get(id) ?? garantia;
      const pendiente = cobertura?.exigido ?? 0;
      const sumaInsuficiente = vigente && cobertura !== undefined && !cubre(cobertura.cubierto, pendiente);
      const suman =
        (cobertura?.garantias.length ?? 0) > 1
          ? `las ${cobertura!.garantias.length} garantías vigentes de este adelanto suman ${f2(cobertura!.cubierto)}, menos que lo exigido (${f2(pendiente)})`
          : `monto menor que el exigido (${f2(pendiente)})`;
      const deFiel = tipo === "Fiel cumplimiento" && vigente;
      const porVencer = (limite: number) => vigente && dias !== null && dias <= limite;
      const aviso = `Aviso: vence en ${enDias(dias ?? 0)}`;
      // Each pair is a condition and its message. The messages are built even when their condition
      // is false, so the fallbacks such as dias ?? 0 keep null values out of the formatting calls.
      const est = observar([
        [!tipo || !forma, "Revisar: tipo y forma"],
        [vigente && forma !== "Retención" && !esFecha(vence), "Revisar: falta el vencimiento"],
        [vencida, "Revisar: vencida"],
        [
          vigente && venceAntesDeTresMeses(guardada, proyecto),
          `Revisar: la garantía del adelanto vence el ${fechaPe(guardada.vence)}, antes de los tres meses desde su emisión (${fechaPe(guardada.emision)}): su vigencia mínima es de tres meses, renovable hasta la amortización total del adelanto (${cita3Meses})`,
        ],
        [sumaInsuficiente, `Revisar: ${suman}: ${razonGarantiaAdelanto(proyecto, cobertura?.igv ?? 0)}`],
        [
          deFiel && monto !== null && exigido !== null && !cubre(sumaFiel, exigido),
          `Revisar: ${fieles.length > 1 ? `las ${fieles.length} garantías vigentes suman ${f2(sumaFiel)}, menos que lo exigido` : "monto menor que el exigido"} (${cifra(exigido ?? 0, 2, 3)})`,
        ],
        [pendiente > 0.005 && porVencer(DIAS_POR_VENCER_ADELANTO), aviso],
        [porVencer(DIAS_POR_VENCER), aviso],
      ]);
      // sumaInsuficiente is added just when true, so its absence means that no joint shortfall was
      // found for an advance.
      return {
        ...garantia,
        ...{ exigido, dias, est },
        // La vencida no cubre, pero su monto no es lo que le falta.
        diferencia: diferenciaDe(deFiel && !vencida ? sumaFiel : monto, exigido, cobertura),
        ...(sumaInsuficiente && { sumaInsuficiente }),
      };
    });
  },
);

// ——— Fiel cumplimiento ———

export interface FielVigente {
  fianzas: readonly GarantiaVigente[];
  /**
   * Sum of the live guarantees other than the retention, which is counted by what was really
   * withheld.
   */
  montoFianzas: number;
  /** Una parte de la garantía es lo retenido en las valorizaciones. */
  porRetencion: boolean;
  retenido: number;
  monto: number;
  texto: string;
}

/**
 * Adds two sources without counting either twice: letters by their amount, retention by its
 * balance. A registered row with forma «Retención» switches the second one on, but its own monto
 * is not added. 500 in letters and 70 still withheld give 570.
 */
export function fielCumplimientoVigente(sesion: Lectura, r: ResultadoMotor, hoy: string): FielVigente {
  const registradas = garantiasDeFiel(sesion, hoy);
  const fianzas = fianzasDeFiel(sesion, hoy);
  const montoFianzas = sumaDeGarantias(fianzas);
  const retencion = estadoRetencion(sesion, r);
  // Retention counts if estadoRetencion says it applies, or if a live row declares it and the
  // project has a rate above zero; a declared row with no rate withholds nothing.
  const porRetencion =
    retencion.aplica ||
    (registradas.some(({ forma }) => forma === "Retención") && (proyectoDe(sesion)?.ret ?? 0) > 0);
  // A negative balance is taken as 0, so it cannot eat into what the letters cover.
  const retenido = porRetencion ? Math.max(0, retencion.saldo) : 0;
  // A letter without a number is named by its forma, so the text still says what it refers to.
  const cuales = fianzas.map(({ numero, forma }) => texto(numero) || texto(forma)).join("; ");
  const partes = [
    ...(fianzas.length > 0 ? [`${f2(montoFianzas)} en ${cuales}`] : []),
    ...(porRetencion ? [`la retención como garantía, con ${f2(retenido)} retenidos y no devueltos`] : []),
  ];
  return {
    ...{ fianzas, montoFianzas, porRetencion, retenido },
    monto: importeVisible(montoFianzas + retenido),
    texto: partes.join(" y ") || "ninguna registrada",
  };
}

// ——— La vista ———

export const vistaGarantias = (sesion: Lectura, r: ResultadoMotor, hoy: string) => {
  // Numbers go through clave on both sides, so a renewal written «g-1» finds G-1. A renewal that
  // matches no number changes no guarantee, and the view says so in its row.
  const registradas = new Set(sesion.db.listado("garantias").map(fila => clave(fila.numero)));
  return {
    filas: estadoGarantias(sesion, r, hoy),
    exigidos: montosExigidos(sesion, r),
    oferta: estadoOferta(sesion, r),
    renovaciones: sesion.db.listado("garantia_renov").map(fila => ({
      ...fila,
      est: observar([
        [!texto(fila.garantia), "Falta: N° de la garantía que renueva"],
        [
          !registradas.has(clave(fila.garantia)),
          `Revisar: no hay ninguna garantía N° ${texto(fila.garantia)} registrada; así no renueva nada`,
        ],
        [fila.monto === null, "Falta: monto; sin él la renovación no cuenta"],
        [!esFecha(fila.vence), "Falta: vencimiento; sin él la renovación no cuenta"],
      ]),
    })),
    aumentos: aumentosGarantia(sesion, r, hoy),
    retencion: estadoRetencion(sesion, r),
    fiel: fielCumplimientoVigente(sesion, r, hoy),
  };
};
