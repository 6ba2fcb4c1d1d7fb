// El control de subcontratos: avance, valorizado, fondo de garantía retenido y saldo por pagar.
import { useMemo } from "react";
import { Boton } from "../../../kit/Boton";
import { Insignia } from "../../../kit/Insignia";
import { Progreso } from "../../../kit/Progreso";
import { type ColumnaTramos, TablaTramos } from "../../../kit/TablaTramos";
import { navegarA } from "../../../nucleo/estado";
import { formatoMoneda, formatoNumero, textoConteo } from "../../../nucleo/formato";
import { controlSubcontratos, type EstadoSubcontrato, type LineaSubcontrato } from "../calculo/subcontratos";
import type { PropsGestion } from "../gestion";
import { TablaRegistros } from "../TablaRegistros";
import { Parte, Tarjetas } from "./piezas";

/**
 * The Record type demands an entry for each EstadoSubcontrato, so adding a state to the union
 * stops compilation until it is given a class here.
 */
const TONOS: Readonly<Record<EstadoSubcontrato, string>> = {
  "Conforme y al día": "est-ok",
  "Saldo exigible": "est-rev",
  "En ejecución": "est-info",
  "Por iniciar": "neutra",
};

/**
 * Builds the money columns with one shared width and number format. Typing campo as a key of
 * LineaSubcontrato makes a misspelt field a compile error. The result is a plain object, so a
 * column can be spread and extended, as the net one does to gain its stronger class.
 */
const importe = (titulo: string, campo: keyof LineaSubcontrato): ColumnaTramos<LineaSubcontrato> => ({
  titulo,
  ancho: 104,
  formato: "num",
  campo,
});

/**
 * Kept at module level because nothing in it depends on props, so the table receives the same
 * array on each render. Columns that show one field as it is use campo; those that combine fields
 * or draw something use celda.
 */
const COLUMNAS: readonly ColumnaTramos<LineaSubcontrato>[] = [
  {
    titulo: "Código / Subcontratista",
    ancho: 210,
    crecer: true,
    // The first column identifies the row and is the one the panel keeps fixed through fijas, so
    // it should stay first.
    celda: ({ codigo, proveedor, documento }) => (
      <>
        <b>
          {codigo} · {proveedor}
        </b>
        <small className="ges-menor">Doc: {documento}</small>
      </>
    ),
  },
  { titulo: "Actividad vinculada", ancho: 160, crecer: true, campo: "actividad" },
  importe("Contratado", "contratado"),
  {
    titulo: "Avance físico",
    ancho: 110,
    num: true,
    // The text is rounded to one decimal while the bar receives the unrounded value. The code goes
    // into the bar's label so that each one can be told apart.
    celda: ({ codigo, fisicoPct }) => (
      <>
        {formatoNumero(fisicoPct, 1)} %
        <Progreso rotulo={`Avance físico de ${codigo}`} valor={fisicoPct} tono="ejecutado" />
      </>
    ),
  },
  importe("Valorizado", "valorizado"),
  {
    titulo: "Retención",
    ancho: 128,
    num: true,
    // The test looks at the percentage, not the amount: a contract with 10 % agreed but nothing
    // retained yet shows a zero amount with its 10 %, while the dash is kept for contracts without
    // retention.
    celda: ({ retencion, retencionPct }) =>
      retencionPct > 0 ? `${formatoNumero(retencion)} (${formatoNumero(retencionPct, 1)} %)` : "—",
  },
  importe("Pagado", "pagado"),
  { ...importe("Neto por pagar", "neto"), clase: "ges-fuerte" },
  { titulo: "Estado", ancho: 130, celda: ({ estado }) => <Insignia texto={estado} clase={TONOS[estado]} /> },
];

/**
 * Joins a calculated panel with the table of records beneath it. The tiles get neither pestana nor
 * irATab, so Tarjetas draws them as plain figures and not as buttons.
 */
export function PanelSubcontratos({ gestion }: PropsGestion) {
  const { g, moneda } = gestion;
  // Tiles and table come from a single calculation, so the totals and the lines belong to the same
  // state of g. With no lines the tiles remain and only the control table is dropped. The net tile
  // raises its alert strictly above zero.
  const { lineas, total, avancePct } = useMemo(() => controlSubcontratos(g), [g]);
  const monto = (valor: number) => formatoMoneda(valor, moneda);
  return (
    <>
      <Parte
        rotulo="CONTROL ECONÓMICO DE SUBCONTRATOS (SIN IGV)"
        titulo="Valorización con conformidad, fondo de garantía y saldo neto por pagar"
        extra={
          <Boton chico onClick={() => navegarA("costos")}>
            Conciliar pagos en Costos reales →
          </Boton>
        }
      >
        <Tarjetas
          tarjetas={[
            {
              etq: "Contratado total",
              valor: monto(total.contratado),
              sub: textoConteo(lineas.length, "contrato vigente", "contratos vigentes"),
            },
            {
              etq: "Valorizado conforme",
              valor: monto(total.valorizado),
              sub: `${formatoNumero(avancePct, 1)} % de avance ponderado`,
            },
            {
              etq: "Fondo garantía retenido",
              valor: monto(total.retencion),
              sub: "Retención sobre conformidad",
            },
            { etq: "Pagado acumulado", valor: monto(total.pagado), sub: "Desembolsos registrados" },
            {
              etq: "Saldo neto exigible",
              valor: monto(total.neto),
              sub: "Conforme − Retención − Pagado",
              alerta: total.neto > 0,
            },
          ]}
        />
        {lineas.length > 0 && (
          <TablaTramos rotulo="Control de subcontratos" columnas={COLUMNAS} filas={lineas} fijas={1} />
        )}
      </Parte>
      <TablaRegistros gestion={gestion} />
    </>
  );
}
