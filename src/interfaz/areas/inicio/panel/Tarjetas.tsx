// Las tarjetas del panel: la obra, el subpresupuesto elegido y el seguimiento del contrato.

import { conImpuesto, esModoInternacional } from "@marevia/shared/texto/internacional";
import { MotivoKpi, TarjetaKpi } from "../../../kit/TarjetaKpi";
import { fechaCorta, formatoMoneda, formatoPorcentaje, textoConteo, valorKpi } from "../../../nucleo/formato";
import { useTextoRegimen } from "../../../nucleo/permisos";
import type { Contractual, GastosValorizados, HojaPanel, PanelSubpresupuesto } from "./datos";

type Formato = "monto" | "pct" | "indice";
/**
 * Leaves out the keys ending in Sub, which hold captions. KpiMotor builds the caption key by
 * adding Sub to the id, so each figure and its caption must keep that pairing of names.
 */
type ClaveKpi = Exclude<keyof HojaPanel["kpis"], `${string}Sub`>;

interface PropsKpiMotor {
  id: ClaveKpi;
  etq: string;
  formato: Formato;
  kpis: HojaPanel["kpis"];
  moneda: string;
}

/**
 * A figure marked REVISAR raises the alert for whichever card it belongs to; other text or a
 * missing value does not. For spi the decision comes from the caption, not the number, so
 * rewording the text that starts with "Por debajo" would silence it. For cpi the limit is 1: 0.95
 * alerts and 1 does not.
 */
function alertaDe(id: ClaveKpi, kpis: HojaPanel["kpis"]): boolean {
  const valor = kpis[id];
  if (valor === "REVISAR") return true;
  if (typeof valor !== "number") return false;
  if (id === "spi") return String(kpis.spiSub).startsWith("Por debajo");
  return id === "cpi" && valor < 1;
}

/** Una cifra del motor, o lo que dijo en su lugar. */
export const KpiMotor = ({ id, etq, formato, kpis, moneda }: PropsKpiMotor) => (
  <TarjetaKpi
    id={id}
    etq={etq}
    valor={valorKpi(kpis[id], formato, moneda)}
    sub={String(kpis[`${id}Sub`] ?? "")}
    alerta={alertaDe(id, kpis)}
  />
);

/**
 * The array order is the order on screen. Labels are kept with IGV and pass through conImpuesto
 * when drawn, so the tax wording is settled at render time and not when the module loads.
 */
const PRINCIPALES: readonly (readonly [id: ClaveKpi, etq: string, formato: Formato])[] = [
  ["contrato", "Contrato vigente con IGV", "monto"],
  ["avance", "Avance acumulado (CD)", "pct"],
  ["neto", "Neto del período", "monto"],
  ["spi", "Índice de plazo (SPI)", "indice"],
];

export const TarjetasPrincipales = (props: Pick<PropsKpiMotor, "kpis" | "moneda">) => (
  <div className="tarjetas">
    {PRINCIPALES.map(([id, etq, formato]) => (
      <KpiMotor key={id} id={id} etq={conImpuesto(etq)} formato={formato} {...props} />
    ))}
  </div>
);

const NETO_MENOS = "Neto menos detracción y retención del IGV";

// Bajo este índice la norma pide un calendario acelerado.
const IA_MINIMO = 0.8;

/**
 * The ratios are fractions: an ia of 0.75 falls under the 0.8 minimum and alerts, while exactly
 * 0.8 does not. A null ratio shows its reason instead of a percentage, and the alert tests for
 * null first because JavaScript would read null as 0 in the comparison and flag a subpresupuesto
 * that has no programme.
 */
export function TarjetasSubpresupuesto({ subp, moneda }: { subp: PanelSubpresupuesto; moneda: string }) {
  const monto = (valor: number) => formatoMoneda(valor, moneda);
  const { cod, desc, cdVigente, cdValorizado, cdProgramado, avance, ia, valorizadoCerrado } = subp;
  return (
    <div className="tarjetas subp">
      <TarjetaKpi id="subp-vigente" etq={`CD vigente del ${cod}`} valor={monto(cdVigente)} sub={desc} />
      <TarjetaKpi
        id="subp-avance"
        etq="Avance acumulado (CD)"
        valor={avance === null ? <MotivoKpi texto="Sin CD vigente" /> : formatoPorcentaje(avance)}
        sub={`${monto(cdValorizado)} valorizado al corte`}
      />
      <TarjetaKpi
        id="subp-programado"
        etq="Programado acumulado (CD)"
        valor={monto(cdProgramado)}
        sub="Programa vigente al corte"
      />
      <TarjetaKpi
        id="subp-ia"
        etq="Valorizado / programado"
        valor={ia === null ? <MotivoKpi texto="Sin programa al corte" /> : formatoPorcentaje(ia)}
        alerta={ia !== null && ia < IA_MINIMO}
      />
      <TarjetaKpi
        id="subp-cerrado"
        etq="Valorizado en los cierres (CD + GG + U)"
        valor={monto(valorizadoCerrado)}
        sub="GG y utilidad de cada cierre repartidos por partida"
      />
    </div>
  );
}

/**
 * The split is written when both parts are present; if either is missing, the card explains the
 * criterion used instead of showing half a breakdown.
 */
function textoGastos({ fijos, variables, criterio }: GastosValorizados): string {
  if (!fijos || !variables) return criterio;
  // A null percentage means there is no current amount to divide by, which is different from 0 %
  // and is said in words.
  const parte = ({ pct }: { pct: number | null }) => (pct === null ? "sin vigente" : formatoPorcentaje(pct));
  return `Fijos ${parte(fijos)} · variables ${parte(variables)}`;
}

/**
 * In percentage points, unlike the fractions of the other cards; that is why the card divides by
 * 100 before formatting. An incidence of 55 is formatted from 0.55 and alerts, and exactly 50 does
 * not.
 */
const INCIDENCIA_ALTA = 50;

interface PropsContractuales {
  contractual: Contractual;
  gastos: GastosValorizados | null;
  moneda: string;
}

/**
 * Each nullable figure passes through oMotivo, so a card without a figure keeps its place and says
 * why. The general expenses card is the exception: it is left out entirely when gastos is null.
 */
export function KpisContractuales({ contractual, gastos, moneda }: PropsContractuales) {
  const textoRegimen = useTextoRegimen();
  const { ia80, fin, diasAtraso, penalidad, tope, incidencia, tramo, abono, proximo, nulos } = contractual;
  const monto = (valor: number) => formatoMoneda(valor, moneda);
  // Just null gives way to the reason, so a real 0 is still written as a figure. The key looks up
  // nulos and need not match the field name, as with adelantos and adelantosPendientes. The comma
  // in the type parameter keeps TSX from reading it as a tag.
  const oMotivo = <T,>(clave: string, valor: T | null, escribir: (valor: T) => string) =>
    valor === null ? <MotivoKpi texto={nulos[clave] ?? "Sin calcular"} /> : escribir(valor);
  // A penalty equal to the cap already counts as reaching it. This is the fallback for when
  // alertaTope is null or undefined; a false there prevails over this comparison.
  const enTope = penalidad !== null && tope !== null && penalidad >= tope;
  return (
    <div className="tarjetas muchas">
      <TarjetaKpi
        id="ia80"
        etq="Valorizado / programado vigente"
        valor={oMotivo("ia80", ia80, formatoPorcentaje)}
        sub={`${contractual.ia80Alerta ? "Menos del 80 %: calendario acelerado" : "Mínimo 80 %"} (${textoRegimen("RLGCP 207.1", "RLCE 203.1")})`}
        alerta={contractual.ia80Alerta}
      />
      <TarjetaKpi
        id="termino"
        etq="Término vigente"
        valor={oMotivo("fin", fin, fechaCorta)}
        sub={
          diasAtraso ? `${textoConteo(diasAtraso, "día", "días")} de atraso al corte` : "Sin atraso al corte"
        }
        alerta={Boolean(diasAtraso)}
      />
      <TarjetaKpi
        id="penalidad"
        etq="Penalidades / tope"
        valor={oMotivo("penalidad", penalidad, monto)}
        sub={tope === null ? undefined : `tope ${monto(tope)}`}
        alerta={contractual.alertaTope ?? enTope}
      />
      <TarjetaKpi
        id="incidencia"
        etq="Incidencia de modificaciones"
        valor={oMotivo("incidencia", incidencia, puntos => formatoPorcentaje(puntos / 100))}
        sub={tramo}
        alerta={incidencia !== null && incidencia > INCIDENCIA_ALTA}
      />
      <TarjetaKpi
        id="adelantos"
        etq="Adelantos por amortizar"
        valor={oMotivo("adelantos", contractual.adelantosPendientes, monto)}
      />
      <TarjetaKpi
        id="abono"
        etq="Neto a abonar del período"
        valor={oMotivo("abono", abono, monto)}
        sub={abono === null || esModoInternacional() ? undefined : NETO_MENOS}
      />
      <TarjetaKpi
        id="proximo"
        etq="Próximo vencimiento"
        valor={oMotivo("proximo", proximo, ({ fecha }) => fechaCorta(fecha))}
        sub={proximo?.que}
      />
      {gastos && (
        <TarjetaKpi
          id="gg"
          etq="GG valorizado / vigente"
          valor={gastos.pct === null ? <MotivoKpi texto="Sin GG vigente" /> : formatoPorcentaje(gastos.pct)}
          sub={textoGastos(gastos)}
        />
      )}
    </div>
  );
}
