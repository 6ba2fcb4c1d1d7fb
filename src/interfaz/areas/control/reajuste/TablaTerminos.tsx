// Cómo se llega al K de cada período: el término de cada monomio.

import { esFormulaDeSubpresupuestos } from "@marevia/shared/cierres/formulas";
import { decimalesK, usaKaMateriales } from "@marevia/shared/indices/ka";
import { useMemo } from "react";
import { Bloque } from "../../../kit/Bloque";
import { type ColumnaTramos, TablaTramos } from "../../../kit/TablaTramos";
import { formatoK, textoNumeroAplica } from "../../../textos/k";
import { type FormulaElegida, periodosDe } from "./datos";

/** Todo ya escrito. */
interface Fila {
  id: string;
  num: string;
  elem: string;
  iad?: string;
  iam?: string;
  iaav?: string;
  /**
   * Position i holds the text for column P(i+1); a position without a value is shown blank.
   */
  p: readonly string[];
}

type Termino = { num?: number; iad?: unknown; iam?: unknown; iaav?: unknown };

/** El adelanto en efectivo no financia los adicionales: sus fórmulas no lo deducen. */
const deduceAdelanto = (formula: string): boolean => !formula || esFormulaDeSubpresupuestos(formula);

const MES = { num: true, ancho: 88 } as const;
const ka = (titulo: string, campo: "iad" | "iam" | "iaav"): ColumnaTramos<Fila> => ({
  ...{ titulo, campo, num: true, ancho: 100 },
  texto: fila => fila[campo] ?? "",
});

/**
 * Builds one row per calculated term, with numbers already turned into text. Each Ka goes to
 * textoNumeroAplica with two separate conditions: whether that advance applies to the chosen
 * formula, and whether the calculation uses the value. The materials Ka applies only to the
 * contract formula, whose name is empty; the other two also apply to subpresupuesto formulas.
 */
function filasTermino({ datos, formula, calculada, monomios }: FormulaElegida): Fila[] {
  const { adelantos, inei } = datos;
  const { directo, materiales, avance, literal, monoMat } = adelantos;
  const deAdelantos = ({ num, iad, iam, iaav }: Termino) => ({
    iad: textoNumeroAplica(iad, 3, directo && deduceAdelanto(formula), inei || !literal),
    iam: textoNumeroAplica(iam, 3, materiales && !formula, inei || usaKaMateriales(monoMat, iam, num)),
    iaav: textoNumeroAplica(iaav, 3, avance && deduceAdelanto(formula), !literal),
  });
  // A formula with no calculation gives no rows. A term without an element name stays only if its
  // number is registered for this formula, so unused monomios don't fill the table.
  return (calculada?.terminos ?? [])
    .filter(({ num, elem }) => elem || monomios.has(num))
    .map(termino => ({
      id: `t:${termino.num}`,
      num: String(termino.num),
      elem: termino.elem,
      ...deAdelantos(termino),
      p: termino.p.map(valor => formatoK(valor)),
    }));
}

/**
 * Builds the footer: the K row, and a second row only when some period used an index a cuenta. The
 * INEI label and its decimals are limited to the contract formula, so a named formula shows the
 * other label even when datos.inei is set.
 */
function piesDe({ datos, formula, calculada }: FormulaElegida): Partial<Fila>[] {
  const { tipos, reajuste, adelantos } = datos;
  const inei = datos.inei && !formula;
  const { directo, materiales, avance, literal, monoMat } = adelantos;
  // Order matters: an iaav inside the formula's own k replaces the general kaAv, which remains as
  // the fallback when k doesn't carry that key.
  const suyos: { iad?: unknown; iaav?: unknown } = { iaav: reajuste.kaAv, ...calculada?.k };
  // Inside this function the name hides the module-level ka, which builds columns.
  const ka = (valor: unknown, aplica: boolean, seUsa: boolean) => textoNumeroAplica(valor, 3, aplica, seUsa);
  const enEfectivo = deduceAdelanto(formula);
  const k: Partial<Fila> = {
    elem: inei ? "K (factores del INEI)" : "K (al milésimo)",
    iad: ka(suyos.iad, directo && enEfectivo, inei || !literal),
    iam: ka(reajuste.kaMat, materiales && !formula, inei || usaKaMateriales(monoMat, reajuste.kaMat)),
    iaav: ka(suyos.iaav, avance && enEfectivo, !literal),
    p: (calculada?.k.p ?? []).map(valor => formatoK(valor, decimalesK(inei))),
  };
  const aCuenta: string[] = [];
  // Periods count from 1 and positions from 0. If only period 3 has a_cuenta, the array has length
  // 3 with two holes, which is enough to show the row; the period columns turn holes into blanks.
  for (const { per, a_cuenta } of tipos) if (per && a_cuenta) aCuenta[per - 1] = a_cuenta;
  return aCuenta.length > 0 ? [k, { elem: "Índice a cuenta (mes usado)", p: aCuenta }] : [k];
}

export function TablaTerminos({ elegida }: { elegida: FormulaElegida }) {
  const { datos, formula } = elegida;
  const n = periodosDe(datos).length;
  const { avance } = datos.adelantos;
  const columnas = useMemo(
    (): readonly ColumnaTramos<Fila>[] => [
      { titulo: "N°", campo: "num", ancho: 40 },
      { titulo: "Monomio", campo: "elem", ancho: 270, crecer: true },
      ka("Ka directo", "iad"),
      ka("Ka materiales", "iam"),
      ...(avance ? [ka("Ka por avance", "iaav")] : []),
      ...Array.from({ length: n }, (_, i) => ({
        titulo: `P${i + 1}`,
        celda: ({ p }: Fila) => p[i] ?? "",
        ...MES,
      })),
    ],
    [n, avance],
  );
  // Recalculated only when elegida is a new object, so changing the same instance in place would
  // leave old rows on screen.
  const filas = useMemo(() => filasTermino(elegida), [elegida]);
  const pies = useMemo(() => piesDe(elegida), [elegida]);
  const titulo =
    datos.inei && !formula
      ? "K del período (producto de los factores del INEI, al diezmilésimo)"
      : "Término de cada monomio y K (al milésimo)";
  return (
    <Bloque titulo={titulo}>
      <TablaTramos rotulo={titulo} columnas={columnas} filas={filas} fijas={2} total={pies} />
      <p className="bloque-nota">
        El cálculo no determina por sí solo el monto legalmente reconocible. Verifique la fórmula y los
        índices con el expediente y la publicación del INEI.
      </p>
    </Bloque>
  );
}
