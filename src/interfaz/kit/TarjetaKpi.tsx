// Las tarjetas de indicadores (KPI): una cifra destacada con su etiqueta, su detalle y su alerta.
import type { ReactNode } from "react";
import { formatoNumero } from "../nucleo/formato";
import { Icono } from "./Icono";

const ICONO_KPI: Readonly<Record<string, string>> = {
  contrato: "contrato_doc",
  avance: "grafico",
  neto: "caja",
  spi: "pulso",
};

interface PropsKpi {
  etq: string;
  /** Un número es una cuenta. */
  valor: ReactNode;
  sub?: string;
  alerta?: boolean;
  id?: string;
}

export const TarjetaKpi = ({ etq, valor, sub, alerta, id }: PropsKpi) => (
  <div className={alerta ? "kpi alerta" : "kpi"} data-kpi={id}>
    <div className="kpi-etq" title={etq}>
      {id && ICONO_KPI[id] && <Icono n={ICONO_KPI[id]} t={14} />}
      <span>{etq}</span>
    </div>
    <div className="kpi-valor">{typeof valor === "number" ? formatoNumero(valor, 0) : valor}</div>
    {sub && (
      <div className="kpi-sub" title={sub}>
        {sub}
      </div>
    )}
  </div>
);

/** Por qué una tarjeta no tiene cifra. */
export const MotivoKpi = ({ texto }: { texto: string }) => <small className="kpi-motivo">{texto}</small>;
