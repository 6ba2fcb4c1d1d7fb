// El F-01: lo que corresponde por cada concepto, lo reconocido y lo cobrado, y su saldo.

import { useMemo } from "react";
import { conImpuesto } from "../../../../common/internacional";
import { simboloMoneda } from "../../../../common/moneda";
import { Bloque } from "../../../kit/Bloque";
import { Boton } from "../../../kit/Boton";
import { type ColumnaTramos, TablaTramos } from "../../../kit/TablaTramos";
import { navegarA } from "../../../nucleo/estado";
import { numeroOGuion, unirPuntos } from "../../../nucleo/formato";
import type { DatosLiquidacion } from "./datos";

type Fila = F01["filas"][number] & { id: string };
type F01 = DatosLiquidacion["f01"];

const importe = (titulo: string, campo: keyof Fila & string): ColumnaTramos<Fila> => ({
  titulo,
  campo,
  formato: "num",
  ancho: 108,
});

const COLUMNAS: readonly ColumnaTramos<Fila>[] = [
  {
    titulo: "Concepto",
    celda: ({ tipo, concepto, base }) => conImpuesto(tipo === "info" ? unirPuntos(concepto, base) : concepto),
    ancho: 190,
    crecer: true,
  },
  { titulo: "Base", celda: ({ base }) => conImpuesto(base), ancho: 170, crecer: true },
  importe("Calculado", "calculado"),
  importe("Valorizado", "valorizado"),
  importe("Diferencia", "saldo"),
  importe("Pagado", "pagado"),
  importe("Por pagar", "porPagar"),
];

const claseFila = ({ tipo }: Fila) => (tipo === "info" ? "liq-info" : tipo ? "total" : undefined);
const abarca = ({ tipo }: Fila) => (tipo === "info" ? COLUMNAS.length : 1);

const aFavorDe = ({ aFavor }: F01): string => (aFavor === "saldado" ? "" : `a favor ${aFavor}`);

const alPie = (f01: F01): Partial<Fila>[] => [
  { concepto: "Cobrado", base: "Cobros confirmados (sin los adelantos)", calculado: f01.cobrado },
  {
    concepto: `Saldo de la liquidación ${aFavorDe(f01)}`.trim(),
    base: `Incluye la retención por devolver: ${numeroOGuion(f01.retencionPorDevolver)}`,
    calculado: Math.abs(f01.saldo),
  },
];

function tituloCuadro(f01: F01): string {
  const titulo = "Resumen de la liquidación (F-01)";
  if (!f01.aplica) return titulo;
  const saldo = aFavorDe(f01);
  return `${titulo} · saldo ${saldo ? `${saldo}: ${numeroOGuion(Math.abs(f01.saldo))}` : "saldado"}`;
}

export function CuadroF01({ datos: { f01, _cab } }: { datos: DatosLiquidacion }) {
  const filas = useMemo(() => f01.filas.map((fila, i): Fila => ({ ...fila, id: `${i}` })), [f01.filas]);
  return (
    <Bloque titulo={tituloCuadro(f01)} simbolo={f01.aplica ? simboloMoneda(_cab) : undefined}>
      {f01.aplica && f01.avisoAbiertos && (
        <p className="bloque-nota est-rev">Aviso: {conImpuesto(f01.avisoAbiertos)}.</p>
      )}
      {f01.aplica ? (
        <TablaTramos
          rotulo="Resumen de la liquidación (F-01)"
          columnas={COLUMNAS}
          filas={filas}
          claseFila={claseFila}
          abarca={abarca}
          total={alPie(f01)}
        />
      ) : (
        <p className="bloque-nota">{conImpuesto(f01.motivo)}</p>
      )}
      {!f01.aplica && f01.migrar && (
        <p className="bloque-nota">
          <Boton chico onClick={() => navegarA("proyecto")}>
            Migrar a la versión 2… (Proyecto)
          </Boton>
        </p>
      )}
    </Bloque>
  );
}
