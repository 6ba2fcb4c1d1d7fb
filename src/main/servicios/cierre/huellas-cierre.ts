// La fórmula o los índices que cambiaron después de un cierre, con el documento que lo ordenó.
import type { ResultadoMotor } from "@marevia/engine/tipos";
import { cantidadVigente, partidasCerradas, TOLERANCIA_CANTIDAD } from "@marevia/shared/cierres/cantidades";
import { decimalesK } from "@marevia/shared/indices/ka";
import { cita } from "@marevia/shared/norma/regimen";
import { cifra, f2 } from "@marevia/shared/texto/formato-num";
import { clave, type Lectura, leerProyecto, numero, texto } from "../filas";
import { notable, type RegularizacionOrigen, regularizacionesPorOrigen } from "../indices/regularizaciones";
import { type ItemControl, informar, revisar, segun } from "../item-control";
import { cierresCerrados } from "../periodos-cerrados";

export interface CambioHuella {
  per: number;
  formula: boolean;
  indices: boolean;
  /**
   * K saved at the close; null when there is none, and then shown as a dash.
   */
  kCierre: number | null;
  kActual: number | null;
  /** De cuál son los K, cuando no cambió el de la fórmula del contrato. */
  cual?: string;
  /** Regularización sugerida. */
  rsug: number | null;
  /** Documento del cambio. */
  doc: string;
  /** Decimales de K. */
  decK?: number;
}

/**
 * Crosses the calendar with the closed periods and yields one entry for each closed period whose
 * formula or indices no longer match.
 */
export function huellasCambiadas(sesion: Lectura, r: ResultadoMotor): CambioHuella[] {
  const cierres = cierresCerrados(sesion);
  const origenes = new Map(regularizacionesPorOrigen(sesion, r).map(origen => [origen.per, origen]));
  return r.calendario.flatMap(({ per, huella, kvig, rsug }) => {
    const cierre = cierres.get(per);
    // An open or reopened period has no close to contradict, so it is skipped even if its flags
    // are set.
    if (!cierre || !(huella?.formula || huella?.indices)) return [];
    // When the contract's K is the same as at the close, the change may lie in another formula, so
    // otroK's values are spread after kCierre and kActual to replace them. Moving that spread
    // earlier would bring back the contract's figures. If both flags are set, the document is
    // looked up for the formula.
    return [
      {
        per,
        ...huella,
        kCierre: cierre.k,
        kActual: numero(kvig),
        ...(cierre.k === numero(kvig) && otroK(origenes.get(per))),
        rsug: numero(rsug),
        doc: ultimoDocumento(sesion, huella.formula ? "reajuste_monomio" : "reajuste_indice"),
        decK: decimalesK(r.config.inei === true),
      },
    ];
  });
}

/** El K que cambió entre los de los subpresupuestos y adicionales. */
function otroK(origen: RegularizacionOrigen | undefined) {
  // Takes the first formula whose K differs. If there is none it returns undefined, which adds
  // nothing when spread.
  const otra = origen?.formulas?.find(({ kCierre, kVigente }) => kCierre !== kVigente);
  return otra && { kCierre: numero(otra.kCierre), kActual: numero(otra.kVigente), cual: otra.nombre };
}

/**
 * Searches from the end and skips notes without a document, so a later blank note does not hide
 * the one that ordered the change.
 */
const ultimoDocumento = ({ db }: Lectura, tabla: string): string =>
  texto(db.listado("registro").findLast(nota => texto(nota.tabla) === tabla && texto(nota.doc))?.doc);

/**
 * A K of 1.0385 reads 1.039 with the default three decimals and 1.0385 with four.
 */
const coeficiente = (k: number | null, decimales = 3): string => (k === null ? "—" : cifra(k, decimales));

export const origenDeLaHuella = (deFormula: boolean): string =>
  deFormula ? "Rectificación de fórmula" : "Corrección del índice publicado";

/**
 * The document and the formula name appear in parentheses only when they exist; an empty document
 * leaves no trace in the sentence.
 */
export function textoHuella({ per, formula, kCierre, kActual, cual, rsug, doc, decK }: CambioHuella): string {
  const cambio = origenDeLaHuella(formula);
  const vigente = formula ? "la fórmula actual" : "los índices actuales";
  return `${cambio}${doc && ` (${doc})`}: período ${per}${cual ? ` (${cual})` : ""}, K del cierre ${coeficiente(kCierre, decK)}, K con ${vigente} ${coeficiente(kActual, decK)}; regularización sugerida ${f2(rsug)}`;
}

export const controlesCierres = (sesion: Lectura, r: ResultadoMotor): ItemControl[] => [
  ...cambiosDespuesDelCierre(sesion, r),
  ...documentosAnulados(sesion),
];

function cambiosDespuesDelCierre(sesion: Lectura, r: ResultadoMotor): ItemControl[] {
  const articulo = "D.S. 011-79-VC art. 2";
  const norma = cita(
    leerProyecto(sesion).proyecto,
    `${articulo}; RLGCP 209.2`,
    `${articulo}; RLCE 195`,
    `${articulo}, según contrato`,
  );
  // A period is settled when something was registered for it and no notable difference remains.
  // Both conditions are needed: without the first, a period with nothing registered and nothing
  // pending would pass as regularized.
  const regularizados = new Set(
    regularizacionesPorOrigen(sesion, r)
      .filter(({ registrada, dif }) => notable(registrada) && !notable(dif))
      .map(({ per }) => per),
  );
  // The change is reported even once settled, but as information and no longer for review. The
  // current K goes as the result and the K of the close as the criterion.
  return huellasCambiadas(sesion, r).map(cambio =>
    (regularizados.has(cambio.per) ? informar : revisar)(
      `Cambió ${cambio.formula ? "la fórmula" : "el índice publicado"} después del cierre ${cambio.per}. ${textoHuella(cambio)}. El cierre conserva sus importes: la diferencia se regulariza en una valorización posterior o en la liquidación (${norma})`,
      coeficiente(cambio.kActual, cambio.decK),
      coeficiente(cambio.kCierre, cambio.decK),
      "Reajuste",
    ),
  );
}

/** El contrato ya bajó hasta lo que se valorizó de la partida: de su fila no queda nada por quitar. */
function yaSeRegularizo(db: Lectura["db"], partida: string): boolean {
  const valorizada =
    partidasCerradas(db.listado("cierre_detalle"), db.listado("cierres")).get(partida)?.valorizada ?? 0;
  const vigente = cantidadVigente(db.listado("contrato"), db.listado("modificaciones"), partida);
  // Requires a valued quantity above 0, so a partida that never entered a close is not taken as
  // settled. With 80 valued, a contract quantity brought down to 80 is settled and one of 100 is
  // not; the tolerance absorbs decimal noise.
  return valorizada > 0 && vigente <= valorizada + TOLERANCIA_CANTIDAD;
}

function documentosAnulados({ db }: Lectura): ItemControl[] {
  const anulados = db
    .listado("modif_docs")
    .filter(({ cod, estado }) => texto(cod) && texto(estado) === "Anulado");
  if (anulados.length === 0) return [];
  const citas = new Map<string, number>();
  // Counts citations by normalized document code, leaving out the rows whose partida is already
  // regularized, since nothing can be taken from them.
  const citar = (doc: unknown, partida: unknown) => {
    if (!yaSeRegularizo(db, clave(partida))) citas.set(clave(doc), (citas.get(clave(doc)) ?? 0) + 1);
  };
  // Both tables feed the same count, but the partida is in cod in the contract and in par in the
  // modifications.
  for (const { doc, estado, cod } of db.listado("contrato"))
    if (texto(estado) === "Aprobado") citar(doc, cod);
  for (const { doc, estado, par } of db.listado("modificaciones"))
    if (texto(estado) === "Aprobado") citar(doc, par);

  return anulados.flatMap(({ cod, motivo_anula }) => {
    const n = citas.get(clave(cod));
    // An annulled document that no approved row cites needs no warning.
    if (!n) return [];
    const motivo = texto(motivo_anula) && ` (${texto(motivo_anula)})`;
    const filas = segun(
      n,
      "fila de Contrato o Modificaciones lo cita como aprobada",
      "filas de Contrato o Modificaciones lo citan como aprobadas",
    );
    return [
      revisar(
        `El documento ${texto(cod)} está anulado${motivo}, pero ${n} ${filas}: lo valorizado en períodos cerrados se regulariza con el deductivo o la modificación que corresponda; las filas que no entraron en un cierre pasan a Borrador`,
        n,
        0,
        "Modificaciones",
      ),
    ];
  });
}
