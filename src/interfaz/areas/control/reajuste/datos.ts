// Las filas con que se escribe la fórmula y sus índices: siempre ocho monomios, estén o no registrados.

import type { Vistas } from "../../../../respuestas";
import type { FilaGrilla, FilaParcial } from "../../../grilla/tipos";

export type DatosReajuste = Vistas["reajuste"];
type Monomio = DatosReajuste["monomios"][number];
type Hoja = DatosReajuste["reajuste"];
type FormulaCalculada = NonNullable<Hoja["formulasAd"]>[number];

const NUMEROS = [1, 2, 3, 4, 5, 6, 7, 8] as const;
const PERIODOS_SIN_PLAZO = 12;

const texto = (valor: string | null): string => (valor ?? "").trim();

/** Lo que se ve de una fórmula: la del contrato, con texto vacío, o una propia de adicionales o subpresupuestos. */
export class FormulaElegida {
  readonly monomios: ReadonlyMap<number | null, Monomio>;
  readonly calculada: Hoja | FormulaCalculada | undefined;

  constructor(
    readonly datos: DatosReajuste,
    readonly formula: string,
  ) {
    this.monomios = new Map(
      datos.monomios.filter(m => texto(m.formula) === formula).map(m => [m.num, m] as const),
    );
    this.calculada = formula ? datos.reajuste.formulasAd?.find(f => f.formula === formula) : datos.reajuste;
  }

  get estado(): string {
    return this.calculada?.estado ?? "Sin fórmula";
  }
  /** La fórmula del contrato no lleva nombre. */
  get clave(): { formula?: string } {
    return this.formula ? { formula: this.formula } : {};
  }
  get ponderada(): boolean {
    return [...this.monomios.values()].some(({ iu2 }) => iu2);
  }
}

/** Los del plazo y los de su atraso; sin plazo todavía, un año. */
export const periodosDe = ({ _cab: { np, nv }, calendario }: DatosReajuste) =>
  calendario.slice(0, Math.max(np ?? 0, nv ?? 0) || PERIODOS_SIN_PLAZO);

export const filasMonomio = ({ monomios, calculada }: FormulaElegida): FilaGrilla[] =>
  NUMEROS.map(num => ({
    ...monomios.get(num),
    id: `mon-${num}`,
    num,
    est: calculada?.monomios.find(m => m.num === num)?.est ?? "",
  }));

const CAMPOS_INDICE = ["valor", "valor2", "valor3"] as const;

/** Una fila por índice: los de un promedio ponderado van bajo su monomio, cada uno con su código. */
export function filasIndice({ datos, formula, monomios }: FormulaElegida): FilaGrilla[] {
  const guardados = datos.indices.filter(indice => texto(indice.formula) === formula);
  return NUMEROS.flatMap(num => {
    const { elem = null, iu2 = null, iu3 = null } = monomios.get(num) ?? {};
    const suyos = guardados.filter(indice => indice.num === num);
    const rotulos = [elem || `Monomio ${num}`, iu2 && `  IU 2: ${iu2}`, iu3 && `  IU 3: ${iu3}`];
    return rotulos.flatMap((rotulo, i): FilaGrilla[] => {
      if (rotulo === null || (i > 0 && !rotulo)) return [];
      const campo = CAMPOS_INDICE[i]!;
      return [
        {
          id: i === 0 ? `idx-${num}` : `idx${i + 1}-${num}`,
          num,
          campo,
          elem: rotulo,
          ...Object.fromEntries(suyos.map(indice => [`p${indice.per}`, indice[campo]])),
        },
      ];
    });
  });
}

const CELDA_PERIODO = /^p(\d+)$/;

/** De la columna de un período al registro que la guarda. */
const porCelda = (fila: FilaParcial) =>
  Object.entries(fila).flatMap(([columna, valor]) => {
    const per = CELDA_PERIODO.exec(columna)?.[1];
    return per ? [{ per: Number(per), valor }] : [];
  });

/** Sin id: la clave natural halla el índice ya registrado, o crea el que falta. */
export function indicesEscritos(
  editadas: readonly FilaParcial[],
  filas: readonly FilaGrilla[],
  { clave, monomios }: Pick<FormulaElegida, "clave" | "monomios">,
): FilaParcial[] {
  const porId = new Map(filas.map(fila => [fila.id, fila]));
  return editadas.flatMap(editada => {
    const fila = porId.get(editada.id!)!;
    const { num, campo } = fila;
    // Una columna pegada trae en blanco los monomios que la fórmula no tiene.
    const sobra = ({ per, valor }: ReturnType<typeof porCelda>[number]) =>
      valor === null && !monomios.has(num as number) && (fila[`p${per}`] ?? null) === null;
    return porCelda(editada)
      .filter(celda => !sobra(celda))
      .map(({ per, valor }) => ({ num, per, ...clave, [String(campo)]: valor }));
  });
}

/** Con índices definitivos ya no queda ninguno a cuenta. */
export const tiposEscritos = (editadas: readonly FilaParcial[]): FilaParcial[] =>
  editadas
    .flatMap(porCelda)
    .map(({ per, valor }) => ({ per, tipo: valor, ...(valor === "Definitivo" && { a_cuenta: null }) }));
