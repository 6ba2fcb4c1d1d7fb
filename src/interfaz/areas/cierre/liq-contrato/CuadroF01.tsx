// El F-01: lo que corresponde por cada concepto, lo reconocido y lo cobrado, y su saldo.

import { conImpuesto } from "@marevia/shared/texto/internacional";
import { simboloMoneda } from "@marevia/shared/texto/moneda";
import { Bloque } from "../../../kit/Bloque";
import { Boton } from "../../../kit/Boton";
import type { ColumnaLectura } from "../../../kit/columnas-lectura";
import { TablaResumen } from "../../../kit/TablaResumen";
import { navegarA } from "../../../nucleo/estado";
import { numeroOGuion, unirPuntos } from "../../../nucleo/formato";
import type { DatosLiquidacion } from "./datos";

/**
 * Partial because the rows for the amount collected and for the balance are built by hand and fill
 * only concepto, base and calculado.
 */
type Fila = Partial<F01["filas"][number]>;
type F01 = DatosLiquidacion["f01"];

const importe = (titulo: string, campo: keyof Fila & string): ColumnaLectura<Fila> => ({
  titulo,
  campo,
  formato: "num",
});

/** Puede ser un párrafo: lo que no cabe en sus líneas está en su globo. */
const Base = ({ texto }: { texto: string }) => (
  <span className="liq-base" title={texto}>
    {texto}
  </span>
);

/**
 * Besides defining the table, its length is what abarca uses to stretch the info rows, so adding a
 * column widens them too.
 */
const COLUMNAS: readonly ColumnaLectura<Fila>[] = [
  {
    titulo: "Concepto",
    // An info row occupies the full width with this single cell, so its base is joined to the
    // concept here; otherwise it would not be seen.
    celda: ({ tipo, concepto = "", base }) =>
      conImpuesto(tipo === "info" ? unirPuntos(concepto, base) : concepto),
  },
  { titulo: "Base", celda: ({ base = "" }) => <Base texto={conImpuesto(base)} /> },
  importe("Calculado", "calculado"),
  importe("Valorizado", "valorizado"),
  importe("Diferencia", "saldo"),
  importe("Pagado", "pagado"),
  importe("Por pagar", "porPagar"),
];

/**
 * Three cases: info rows have their own class, any other non-empty tipo is styled as a total, and
 * rows without tipo, such as the one from filaCobrado, get no class.
 */
const claseFila = ({ tipo }: Fila) => (tipo === "info" ? "liq-info" : tipo ? "total" : undefined);
/**
 * With the seven columns defined above, an info row spans 7 and any other row spans 1.
 */
const abarca = ({ tipo }: Fila) => (tipo === "info" ? COLUMNAS.length : 1);

/**
 * Empty when the balance is settled; filaSaldo and tituloCuadro rely on that to leave out the
 * party.
 */
const aFavorDe = ({ aFavor }: F01): string => (aFavor === "saldado" ? "" : `a favor ${aFavor}`);

/** Lo que se le resta al neto para llegar al saldo. */
const filaCobrado = ({ cobrado }: F01): Fila => ({
  concepto: "Cobrado",
  base: "Cobros confirmados (sin los adelantos)",
  calculado: cobrado,
});

/**
 * The amount goes without sign because the concept already says in whose favour it is: a saldo of
 * -500 is shown as 500. When settled there is no party, and trim removes the space left at the
 * end.
 */
const filaSaldo = (f01: F01): Partial<Fila> => ({
  concepto: `Saldo de la liquidación ${aFavorDe(f01)}`.trim(),
  base: `Incluye la retención por devolver: ${numeroOGuion(f01.retencionPorDevolver)}`,
  calculado: Math.abs(f01.saldo),
});

/**
 * Puts the result in the title so it can be read without going through the table. If the F-01 does
 * not apply, it is the bare name; if settled, it ends in "saldo saldado" with no figure.
 */
function tituloCuadro(f01: F01): string {
  const titulo = "Resumen de la liquidación (F-01)";
  if (!f01.aplica) return titulo;
  const saldo = aFavorDe(f01);
  return `${titulo} · saldo ${saldo ? `${saldo}: ${numeroOGuion(Math.abs(f01.saldo))}` : "saldado"}`;
}

/**
 * aplica splits the block in two: with it, the open-items notice and the table; without it, the
 * reason and, if migrar is set, the button to Proyecto. The currency symbol is shown only in the
 * first case, where there are amounts.
 */
export function CuadroF01({ datos: { f01, _cab } }: { datos: DatosLiquidacion }) {
  return (
    <Bloque titulo={tituloCuadro(f01)} simbolo={f01.aplica ? simboloMoneda(_cab) : undefined}>
      {f01.aplica && f01.avisoAbiertos && (
        <p className="bloque-nota">
          <b className="est-rev">Aviso:</b> {conImpuesto(f01.avisoAbiertos)}.
        </p>
      )}
      {f01.aplica ? (
        <div className="liq-cuadro">
          <TablaResumen
            columnas={COLUMNAS}
            filas={[...f01.filas, filaCobrado(f01)]}
            claseFila={claseFila}
            abarca={abarca}
            total={filaSaldo(f01)}
          />
        </div>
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
