// Las fórmulas polinómicas: las que propone el presupuesto y las que reajustan la obra.
import { FORMULA_CONTRATO } from "@marevia/shared/cierres/formulas";
import { clave } from "../../../servicios/filas";
import { INDICES_MONOMIO } from "../../../servicios/indices/indices-codigos";
import { type ItemControl, informar, revisar, sinGravedad } from "../../../servicios/item-control";
import type { Expediente } from "./datos";

/**
 * The three look at different stages: proposed formulas only count while there is no contract,
 * whereas the price index check reads the monomials of Reajuste with or without one.
 */
export const controlesDeFormulas = (e: Expediente): ItemControl[] => [
  ...propuestas(e),
  ...variasFormulas(e),
  ...indiceDePrecios(e),
];

function propuestas({ r }: Expediente): ItemControl[] {
  if (r.contrato.length > 0) return [];
  // With no list, or an empty one, the single formula is given the contract's name so both shapes
  // go through the same loop. The name is printed only when there are several formulas.
  const formulas = r.polinomicas?.length ? r.polinomicas : [{ ...r.polinomica, formula: FORMULA_CONTRATO }];
  return formulas.flatMap(({ formula, monomios }) =>
    monomios
      .filter(({ indice }) => indice.obs.startsWith("Revisar"))
      .map(({ num, indice }) =>
        revisar(
          `Polinómica${formulas.length > 1 ? ` ${formula}` : ""}, monomio ${num}: ${sinGravedad(indice.obs)}`,
          num,
          "OK",
          "Polinómica",
        ),
      ),
  );
}

function variasFormulas({ txt, r, subpresupuestos, monomios, contrato }: Expediente): ItemControl[] {
  // Codes go through `clave` here and again for the contract lines; both sides must use it or "s1"
  // would not meet "S1". A blank formula means the contract's, and a repeated code keeps its last
  // formula.
  const formulaDe = new Map(
    subpresupuestos.map(subp => [clave(subp.txt("cod")), subp.txt("formula") || FORMULA_CONTRATO]),
  );
  const enUso = [...new Set(formulaDe.values())].filter(formula => formula !== FORMULA_CONTRATO).sort();
  if (enUso.length === 0) return [];
  const filas: ItemControl[] = [];
  // This row does not end the check: a project on version 1 with a contract can also get the rows
  // for unregistered formulas below.
  if (txt("version_calculo") !== "2")
    filas.push(
      revisar(
        `Varias fórmulas polinómicas (${enUso.join(", ")}): el reajuste por fórmula de cada subpresupuesto usa la versión de cálculo 2. Con la versión 1, todas las partidas se reajustan con la fórmula del contrato`,
        "Versión 1",
        "Versión 2",
        "Proyecto",
      ),
    );
  if (r.contrato.length === 0 || txt("reaj") !== "Sí") return filas;
  // Contract lines with an unknown subpresupuesto add undefined to the set, which matches no
  // formula in use.
  const conPartidas = new Set(contrato.map(({ subp }) => formulaDe.get(clave(subp))));
  // A formula whose monomials all have coefficient 0 counts as not registered.
  const registradas = new Set(monomios.filter(m => m.monto("coef") > 0).map(m => m.txt("formula")));
  // With S1 on F2, S2 on F3 and contract lines only for S1 and S3, F2 is reported if Reajuste
  // lacks it; F3 is not, since no contract line uses it.
  for (const formula of enUso)
    if (conPartidas.has(formula) && !registradas.has(formula))
      filas.push(
        revisar(
          `Las partidas de los subpresupuestos con la fórmula ${formula} se reajustan con la fórmula del contrato porque Reajuste no tiene la fórmula ${formula}. Cópiela desde Polinómica o regístrela (D.S. 011-79-VC, art. 4)`,
          formula,
          "Fórmula registrada",
          "Reajuste",
        ),
      );
  return filas;
}

function rotulo(formula: string): string {
  if (!formula) return "";
  // The leading space belongs to the label, so an empty formula leaves the sentence without a gap.
  // "F2" gives " F2"; a name outside F2 to F8, such as "AD-01", gives " del adicional AD-01".
  return /^F[2-8]$/.test(formula) ? ` ${formula}` : ` del adicional ${formula}`;
}

function indiceDePrecios({ monomios }: Expediente): ItemControl[] {
  // Formulas are taken from these monomials only, so one with nothing but zero coefficients
  // produces no rows here.
  const contados = monomios.filter(monomio => monomio.monto("coef") > 0);
  const formulas = new Set(contados.map(monomio => monomio.txt("formula")));
  return [...formulas].flatMap(formula => {
    const propios = contados.filter(monomio => monomio.txt("formula") === formula);
    // A second index makes the monomial an average; it is reported when any of its index fields is
    // 39, as with iu 21 and iu2 39.
    const promediados = propios.filter(
      monomio => monomio.txt("iu2") && INDICES_MONOMIO.some(({ iu }) => monomio.txt(iu) === "39"),
    );
    // Looks only at the first index, so a formula with 39 just in `iu2` gets the missing-IPC
    // notice as well as the averaged-monomial row.
    const conIpc = propios.some(monomio => monomio.txt("iu") === "39");
    return [
      ...(conIpc
        ? []
        : [
            informar(
              `La fórmula${rotulo(formula)} de Reajuste no tiene un monomio con el IPC (IU 39) para los gastos generales y la utilidad (D.S. 011-79-VC, arts. 2 y 5 d)`,
              "Sin IU 39",
              "IU 39",
              "Reajuste",
            ),
          ]),
      ...promediados.map(monomio =>
        revisar(
          `Reajuste${rotulo(formula)}, monomio ${monomio.txt("num")}: el monomio de gastos generales y utilidad usa solo el IPC (IU 39), no un promedio ponderado`,
          monomio.txt("num"),
          "Solo IU 39",
          "Reajuste",
        ),
      ),
    ];
  });
}
