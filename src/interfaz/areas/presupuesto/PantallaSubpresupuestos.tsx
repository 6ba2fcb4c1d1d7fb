// La pantalla de Subpresupuestos: en qué partes se divide el presupuesto y qué fórmula polinómica lleva cada una.
import { etiquetaImpuesto } from "@marevia/shared/texto/internacional";
import { useRef } from "react";
import { COLUMNAS_GRILLA } from "../../columnas";
import type { ApiGrilla, FilaGrilla } from "../../grilla/tipos";
import { numeroOGuion, textoConteo } from "../../nucleo/formato";
import { PantallaTabla } from "../../tabla/PantallaTabla";
import { BandaDivision } from "./subpresupuestos/BandaDivision";
import { ResumenDivision } from "./subpresupuestos/ResumenDivision";

const Nota = () => (
  <>
    El presupuesto se divide en tantas partes como fórmulas polinómicas (D.S. 011-79-VC, art. 4): cada
    subpresupuesto pertenece a una fórmula (F1 a F4; F5 a F8 solo con obras de diversa naturaleza) y tiene su
    propia numeración (001 · 01.02.03). El código de partida sigue único en la obra. Con el <b>pie general</b>
    , el GG, la utilidad y el {etiquetaImpuesto()} del presupuesto se reparten por el costo directo de cada
    subpresupuesto, y la suma da el presupuesto general al céntimo.
  </>
);

/**
 * Values a new row starts with, so that it already has a type and belongs to a formula before
 * anything is typed.
 */
const FILA_NUEVA = { tipo: "Expediente", formula: "F1" };

function contexto({ cod, desc, n, cd, est }: FilaGrilla): string {
  // Only a state other than "OK" is added. With est "Revisar" the line ends in " · Revisar"; with
  // "OK" or no state nothing follows the CD.
  const observacion = est && est !== "OK" ? ` · ${est}` : "";
  // A missing code or description becomes empty text instead of "undefined", and a missing n
  // counts as 0 partidas.
  return `${cod ?? ""} · ${desc ?? ""} — ${textoConteo(Number(n ?? 0), "partida", "partidas")} · CD ${numeroOGuion(cd)}${observacion}`;
}

export function PantallaSubpresupuestos() {
  // PantallaTabla hands its grid to this ref and BandaDivision reads it. The band gets a function
  // and not a row, so it obtains the selection at the moment it asks; the result is undefined with
  // no grid or no selected row.
  const grilla = useRef<ApiGrilla>(null);
  return (
    <PantallaTabla
      titulo="Subpresupuestos"
      vista="subpresupuestos"
      tabla="subpresupuestos"
      columnas={COLUMNAS_GRILLA.subpresupuestos}
      valoresNuevaFila={FILA_NUEVA}
      apiRef={grilla}
      contexto={contexto}
      nota={<Nota />}
      arriba={datos => (
        <BandaDivision datos={datos} elegida={() => grilla.current?.filasSeleccionadas()[0]} />
      )}
      abajo={datos => <ResumenDivision datos={datos} />}
    />
  );
}
