// El saldo del F-01 por subpresupuesto, y cómo se llega a él desde el que calcula el motor.

import { conImpuesto } from "@marevia/shared/texto/internacional";
import { simboloMoneda } from "@marevia/shared/texto/moneda";
import { Bloque } from "../../../kit/Bloque";
import type { ColumnaLectura } from "../../../kit/columnas-lectura";
import { TablaResumen } from "../../../kit/TablaResumen";
import { numeroOGuion, unirPuntos } from "../../../nucleo/formato";
import type { DatosLiquidacion } from "./datos";

type Parte = DatosLiquidacion["f01Subp"][number];

/**
 * Without subp only the description is used, which is how the total row gets its name "Obra
 * (F-01)". With subp, the document is added in brackets if there is one.
 */
const nombreParte = ({ subp, desc, doc }: Parte): string =>
  subp ? `${unirPuntos(subp, desc)}${doc ? ` (${doc})` : ""}` : desc;

const PARTES: readonly ColumnaLectura<Parte>[] = [
  {
    titulo: "Subpresupuesto",
    // The motivo is shown on hovering over the name; if it is empty, the title attribute is left
    // out.
    celda: parte => <span title={parte.motivo || undefined}>{nombreParte(parte)}</span>,
  },
  { titulo: "Valorización", campo: "valorizacion", formato: "num" },
  { titulo: "Reajuste neto", campo: "reajuste", formato: "num" },
  { titulo: "Neto", campo: "neto", formato: "num" },
  { titulo: "Cobrado", campo: "cobrado", formato: "num" },
  { titulo: "Saldo", campo: "saldo", formato: "num" },
];

export function SubpresupuestosF01({ datos: { f01, f01Subp, _cab } }: { datos: DatosLiquidacion }) {
  // Looks up the row of the F-01 by its clave and takes its calculated amount. If that row does
  // not exist the total shows 0, so the two claves must keep matching those of f01.filas.
  const calculado = (clave: "valorizacion" | "reajuste") =>
    f01.filas.find(fila => fila.clave === clave)?.calculado ?? 0;
  // The total row is read from the F-01 of the whole work and not added up from f01Subp. It uses
  // the same field names as the parts, because the columns of PARTES draw both.
  const total = {
    desc: "Obra (F-01)",
    valorizacion: calculado("valorizacion"),
    reajuste: calculado("reajuste"),
    neto: f01.netoCalculado,
    cobrado: f01.cobrado,
    saldo: f01.saldo,
  };
  return (
    <Bloque titulo="F-01 por subpresupuesto" simbolo={simboloMoneda(_cab)}>
      <TablaResumen columnas={PARTES} filas={f01Subp} total={total} />
      <p className="bloque-nota">
        Valorización por sus partidas, reajuste con la base de su fórmula y los demás conceptos, que son del
        contrato principal, prorrateados por su valorización (criterio del programa); la suma de los
        subpresupuestos es el F-01 de la obra al céntimo.
      </p>
    </Bloque>
  );
}

/**
 * The total row of Conciliacion is drawn with these columns too, so it has to bring concepto and
 * importe.
 */
const CONCILIACION: readonly ColumnaLectura<DatosLiquidacion["f01"]["conciliacion"][number]>[] = [
  { titulo: "Concepto", celda: ({ concepto }) => conImpuesto(concepto) },
  { titulo: "Importe", campo: "importe", formato: "num" },
];

/** Desde cuándo se lee una diferencia entre dos cifras al céntimo. */
const CENTIMO = 0.01;
/**
 * Only numbers count: a text gives false. The sign does not matter, so 0.004 is no difference,
 * while 0.01 and -0.02 are. CuentaMancomunada uses this same threshold.
 */
export const hayDiferencia = (diferencia: number | string): boolean =>
  typeof diferencia === "number" && Math.abs(diferencia) >= CENTIMO;

/**
 * Asks only for f01 and _cab, so it can be used with an object that lacks the rest of the
 * liquidation data.
 */
export function Conciliacion({ datos: { f01, _cab } }: { datos: Pick<DatosLiquidacion, "f01" | "_cab"> }) {
  const { conciliacion, diferenciaMotor, saldo } = f01;
  // Shown in the title with its sign, and only from one céntimo; when the figures agree, the title
  // says nothing more.
  const diferencia = hayDiferencia(diferenciaMotor) ? ` · diferencia ${numeroOGuion(diferenciaMotor)}` : "";
  return (
    <Bloque
      titulo={`Conciliación con el saldo neto por cobrar del cálculo${diferencia}`}
      simbolo={simboloMoneda(_cab)}
    >
      <TablaResumen
        columnas={CONCILIACION}
        filas={conciliacion}
        total={{ concepto: "Saldo del F-01", importe: saldo }}
        corta
      />
    </Bloque>
  );
}
