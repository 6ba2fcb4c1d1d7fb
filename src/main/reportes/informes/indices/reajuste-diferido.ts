// El reajuste que los períodos dejan para la liquidación.

import { modoDelPeriodo, tieneReajusteEnLiquidacion } from "@marevia/engine/compute/modo-cierre";
import type { FilaCalendario, ResultadoMotor } from "@marevia/engine/tipos";
import { importeVisible } from "@marevia/shared/base/centimos";
import { decimalesK } from "@marevia/shared/indices/ka";
import { etiquetaImpuesto } from "@marevia/shared/texto/internacional";
import { MOTIVO_FALTA_INDICE } from "@marevia/shared/texto/valor-motivo";
import type { SesionLectura } from "../../../db/filas/lectura";
import { numero } from "../../../servicios/filas";
import { estaCerrado, sumar } from "../../../servicios/indices/regularizaciones";
import { tiposDeIndice } from "../../../servicios/periodos-cerrados";
import { CIFRA, columnas, indiceCon, JUNTO, lista, TEXTO, total } from "../../lista";
import { n4 } from "../../pagina";
import { nota, num } from "../../piezas";

/**
 * All optional because a row already collected leaves them out and prints blanks.
 */
type Importes = { readonly [C in "reaj" | "ddir" | "dmat" | "dav" | "dr"]?: unknown };

interface FilaReajusteDiferido extends Importes {
  per: number;
  mes: string;
  estado: string;
  /** Del índice; vacío si no se registró. */
  tipo: string;
  /**
   * Kept as `unknown` so that an error value reaches the printer, which can then show the
   * missing-index reason.
   */
  k: unknown;
  kvig: unknown;
  /** Regularización. */
  reg?: number;
  neto: number;
  /** Ya se cobró en su valorización. */
  pagado: boolean;
  abierto: boolean;
}

interface ModeloReajusteDiferido {
  filas: FilaReajusteDiferido[];
  /** Lo de los períodos cerrados. */
  total: number;
  /** Lo que calcula la liquidación. */
  motor: number | null;
}

/**
 * Starts from the readjustment and subtracts the deductions and the delay retention; anything that
 * is not a number counts as zero. A readjustment of 50 with 5, 0 and 1 to subtract and no `dav`
 * gives 44.
 */
const netoDe = ({ reaj, ddir, dmat, dav, dr }: FilaCalendario): number =>
  importeVisible(
    [ddir, dmat, dav, dr].reduce<number>((neto, v) => neto - (numero(v) ?? 0), numero(reaj) ?? 0),
  );

/**
 * Walks the calendar and joins each period to its settlement entry by number. The result carries
 * the rows' own total beside the engine's figure so that the printer can compare them.
 */
function modeloReajusteDiferido(sesion: SesionLectura, r: ResultadoMotor): ModeloReajusteDiferido {
  const tipos = tiposDeIndice(sesion);
  // If the settlement has no list, the map is simply empty and no closed period gets a row.
  const diferidos = new Map(r.liquidacion.reajusteDiferido?.map(entrada => [entrada.per, entrada]));
  const filas = r.calendario.flatMap((fila): FilaReajusteDiferido[] => {
    const { per, mes, estado, k, reaj, ddir, dmat, dav, dr } = fila;
    const entrada = diferidos.get(per);
    const cerrado = estaCerrado(fila);
    // Closed and open periods qualify differently: a closed one needs an entry in the settlement,
    // an open one needs its mode to defer the readjustment. A readjustment of zero passes; one
    // that is not a number does not.
    if (numero(reaj) === null || !(cerrado ? entrada : modoDelPeriodo(r, per).reajDif)) return [];
    const pagado = entrada?.pagado ?? false;
    // The settlement's net takes precedence because it can include the regularisation, as in 44 +
    // 2 = 46. The current K is blank for open periods.
    return [
      {
        ...{ per, mes, estado, k, pagado },
        tipo: tipos.get(per) ?? "",
        kvig: cerrado ? fila.kvig : null,
        ...(pagado ? {} : { reaj, ddir, dmat, dav, dr }),
        reg: entrada?.reg,
        neto: entrada?.neto ?? netoDe(fila),
        abierto: !cerrado,
      },
    ];
  });
  // Open periods are listed but not added, since they enter the settlement only once closed.
  return {
    filas,
    total: sumar(filas.filter(({ abierto }) => !abierto).map(({ neto }) => neto)),
    motor: numero(r.liquidacion.valores.reajusteDiferido),
  };
}

const DESDE_VIGENTES =
  "La regularización usa los índices vigentes del período y descuenta lo ya pagado en las valorizaciones.";
const DESDE_CIERRES =
  "La regularización de esta tabla es la registrada en los cierres diferidos sin haberla pagado. Las regularizaciones posteriores siguen el pago por valorización y se muestran en su reporte.";

function estadoDe({ estado, pagado, abierto }: FilaReajusteDiferido): string {
  // Collected is tested first, so such a row gets this label whatever its other flags say.
  if (pagado) return `${estado} (cobrado en su valorización)`;
  return abierto ? `${estado} (entra en la liquidación al cerrarlo)` : estado;
}

const diferidosDe = (r: ResultadoMotor) => {
  // Decimals are chosen row by row, because each period may have closed under a different INEI
  // mode.
  const coeficiente = (campo: "k" | "kvig") => (f: FilaReajusteDiferido) =>
    n4(f[campo], decimalesK(modoDelPeriodo(r, f.per).inei), MOTIVO_FALTA_INDICE);
  const importe = indiceCon(2);
  return columnas<FilaReajusteDiferido>(
    ["Per.", f => f.per, TEXTO],
    ["Mes", f => f.mes, JUNTO],
    ["Estado", estadoDe, TEXTO],
    ["Índice", f => f.tipo || "—", TEXTO],
    ["K", coeficiente("k"), String],
    ["K con índices vigentes", coeficiente("kvig"), String],
    ["Reajuste", f => f.reaj, importe],
    ["Ded. directo", f => f.ddir, importe],
    ["Ded. materiales", f => f.dmat, importe],
    ["Ded. avance", f => f.dav, importe],
    ["Ret. por atraso", f => f.dr, importe],
    ["Regularización", f => f.reg, importe],
    ["Neto", f => f.neto, CIFRA],
  );
};

/**
 * Leaves early when no readjustment goes to the settlement. Otherwise the printed total is the
 * engine's, and the sum of the rows replaces it only if the engine gives no number.
 */
export function htmlReajusteDiferido(sesion: SesionLectura, r: ResultadoMotor): string {
  if (!tieneReajusteEnLiquidacion(r))
    return "<p>El reajuste se paga en cada valorización («Pago del reajuste» en Proyecto): no hay reajuste diferido a la liquidación.</p>";
  const { filas, total: suma, motor } = modeloReajusteDiferido(sesion, r);
  const pagar = `Reajuste que se paga en la liquidación (sin ${etiquetaImpuesto()})`;
  // A missing engine figure is reported before any comparison. Differences under half a cent are
  // ignored: 49 against 49.00 is silent, 50 against 49.00 prints the notice.
  const revisar =
    motor === null
      ? "Revisar: la liquidación no calcula el reajuste diferido (faltan índices o hay datos con error)."
      : Math.abs(motor - suma) >= 0.005
        ? `Revisar: la suma de las filas (${n4(suma)}) no coincide con el reajuste diferido de la liquidación.`
        : "";
  // The lead sentence varies with the current project setting, while the rows follow the mode of
  // each period. An empty `revisar` adds nothing after the table.
  return `<p>Reajuste que los períodos dejaron para la liquidación (RLGCP 209.4), sin ${etiquetaImpuesto()}: reajuste − deducciones por adelantos − retención por atraso. Cada fila conserva la modalidad de su cierre.</p>
<p>${r.config.reajDif ? DESDE_VIGENTES : DESDE_CIERRES}</p>
${lista(diferidosDe(r), [...filas, total(pagar, num(motor ?? suma))])}${revisar && nota(revisar, true)}`;
}
