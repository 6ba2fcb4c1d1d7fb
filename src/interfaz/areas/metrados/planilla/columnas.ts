// Las columnas de una planilla: las pone la forma en que se mide la partida.

import { CUALQUIER_SIGNO } from "@marevia/shared/catalogo/campos";
import { DIAM_OTRO, DIAMETROS, etiquetaDiam, ordenDiametro } from "@marevia/shared/metrados/metrados-acero";
import type { FormaPlanilla } from "@marevia/shared/metrados/metrados-planilla";
import type { ColumnaGrilla, FilaGrilla } from "../../../grilla/tipos";
import { textoCadena } from "../../../nucleo/formato";
import {
  cifra2,
  cifraFactor,
  cifraVeces,
  esAceroAnterior,
  esBarra,
  esDescuento,
  esFilaMedida,
  esGrupo,
  estaVacio,
  esVinculo,
  textoFormulaFila,
  tieneMedidas,
} from "./filas";

export interface OpcionesColumnasPlanilla {
  factor?: boolean;
  ganchos?: boolean;
  /** Los de la obra; sin ellos no hay columna. */
  sectores?: readonly string[];
  /** Los que tienen columna de longitud. */
  diametros?: readonly string[];
  /** Alguna barra es de un diámetro fuera de la tabla. */
  otro?: boolean;
}

export const SANGRIA = "\u2003";

const cifra = (
  campo: string,
  titulo: string,
  ancho: number,
  resto: Partial<ColumnaGrilla> = {},
): ColumnaGrilla => ({ campo, titulo, tipo: "num", ancho, dec: 2, entrada: true, ...resto });
/** Escrita en negativo, la fila pasa a ser un descuento. */
const RESTABLE = { def: CUALQUIER_SIGNO };

/** Mientras no llega con la vista, de una fila nueva no se sabe qué es: se puede seguir escribiendo. */
const si =
  (admite: (fila: FilaGrilla) => boolean) =>
  (fila: FilaGrilla): boolean =>
    fila._tipo === undefined || admite(fila);

const medida = (campo: string, titulo: string, ancho = 78): ColumnaGrilla =>
  cifra(campo, titulo, ancho, { ...RESTABLE, editableEn: si(esFilaMedida) });
const deBarra = (campo: string, titulo: string, ancho: number, resto: Partial<ColumnaGrilla> = {}) =>
  cifra(campo, titulo, ancho, { editableEn: si(esBarra), ...resto });

const TRES_MEDIDAS = [medida("largo", "Largo"), medida("ancho", "Ancho"), medida("alto", "Alto")];
const MEDIDAS: Readonly<Record<Exclude<FormaPlanilla, "acero">, readonly ColumnaGrilla[]>> = {
  lin: [medida("largo", "Largo")],
  area: TRES_MEDIDAS,
  vol: TRES_MEDIDAS,
  secc: [medida("largo", "Distancia"), medida("ancho", "Área inicial"), medida("alto", "Área final")],
  cant: [medida("cdir", "Cantidad", 90)],
};

export const textoElemento = (valor: unknown, fila: FilaGrilla): string =>
  (fila._nivel === 2 ? SANGRIA : "") + (esDescuento(fila) ? "(−) " : "") + textoCadena(valor);

const FACTOR = cifra("factor", "Factor", 72, {
  dec: 4,
  editableEn: si(fila => !(esGrupo(fila) || esBarra(fila) || esAceroAnterior(fila))),
  formato: cifraFactor,
});

export const claseParcial = (valor: unknown, fila: FilaGrilla): string | undefined => {
  if (esGrupo(fila)) return "gr-subtotal";
  if (typeof valor === "number" && valor < 0) return "neg";
  return fila._directa ? "gr-directa" : undefined;
};
const PARCIAL = cifra("_parcial", "Parcial", 96, {
  ...RESTABLE,
  campoGuardar: "cdir",
  // Tras la última medida, Tab sigue en el plano: lo que se tecleara aquí la anularía.
  editableEn: fila => !tieneMedidas(fila) && si(esFilaMedida)(fila),
  tambienEnNueva: true,
  origen: "sale de sus medidas",
  formato: cifra2,
  clase: claseParcial,
  ayuda: "Calculado. En una fila sin medidas, escriba aquí la cantidad directa (con su sustento en Plano).",
});
const PESO_DIRECTO: ColumnaGrilla = {
  ...PARCIAL,
  titulo: "Peso directo (kg)",
  ancho: 84,
  // Una barra sin nada que medir todavía puede ser una fila de peso: se empieza por su nombre.
  editableEn: fila =>
    PARCIAL.editableEn!(esBarra(fila) && estaVacio(fila.np) ? { ...fila, tipo: "Fila" } : fila),
  formato: (valor, fila) => (esBarra(fila) || esGrupo(fila) ? "" : cifra2(valor)),
  ayuda:
    "Solo para cantidades en kg sin barras (con su sustento). El peso de las barras va por diámetro, debajo.",
};

/** Las dos últimas y, si la obra tiene sectores, el de cada grupo. */
const finales = (sectores: readonly string[], anchos: readonly [number, number, number]): ColumnaGrilla[] => [
  ...(sectores.length > 0
    ? [
        {
          campo: "sector",
          titulo: "Sector",
          tipo: "texto",
          ancho: anchos[0],
          entrada: true,
          // Una fila nueva no es un grupo: quien escribe sin parar sigue en el plano.
          editableEn: esGrupo,
          tambienEnNueva: true,
          def: { opciones: sectores },
        } as const,
      ]
    : []),
  { campo: "sust", titulo: "Plano / sustento", tipo: "texto", ancho: anchos[1], entrada: true },
  {
    campo: "_obs",
    titulo: "Observación",
    tipo: "texto",
    ancho: anchos[2],
    clase: (_, fila) => textoFormulaFila(fila).clase,
  },
];

const elemento = (titulo: string): ColumnaGrilla => ({
  campo: "elem",
  titulo,
  tipo: "texto",
  entrada: true,
  crecer: true,
  formato: textoElemento,
});
const veces = (titulo: string, ancho: number) =>
  cifra("veces", titulo, ancho, {
    ...RESTABLE,
    editableEn: si(fila => !esAceroAnterior(fila)),
    formato: cifraVeces,
    ayuda: "En un grupo, multiplica a todas sus filas.",
  });

const rotuloDiametro = (k: string): string => DIAMETROS.find(d => d.k === k)?.lbl ?? DIAM_OTRO;
const longitudDe = (k: string): ColumnaGrilla => ({
  campo: `_ld_${k}`,
  titulo: `Ø ${rotuloDiametro(k)} (m)`,
  tipo: "num",
  ancho: 68,
  dec: 2,
  clase: (_, fila) => (esGrupo(fila) ? "gr-subtotal" : undefined),
});

function textoDiametro(fila: FilaGrilla): string {
  if (esBarra(fila)) return etiquetaDiam(fila.diam);
  return esAceroAnterior(fila) ? etiquetaDiam(fila._diam ?? DIAM_OTRO, fila.peso) : "";
}
const OPCIONES_DIAMETRO = [...DIAMETROS.map(({ k }) => k), DIAM_OTRO];

function columnasAcero(opciones: OpcionesColumnasPlanilla): ColumnaGrilla[] {
  const { ganchos = false, otro = false, diametros = [], sectores = [] } = opciones;
  return [
    elemento("Elemento"),
    {
      campo: "_rotuloDiam",
      campoGuardar: "diam",
      titulo: "Ø",
      tipo: "codigo",
      ancho: 56,
      entrada: true,
      editableEn: si(esBarra),
      def: { opciones: OPCIONES_DIAMETRO },
    },
    veces("N° elem.", 66),
    deBarra("np", "N° piezas", 68, { ...RESTABLE, formato: cifraVeces }),
    deBarra("largo", "Longitud (m)", 78, RESTABLE),
    ...(ganchos
      ? [
          deBarra("ng", "N° ganchos", 68, { formato: cifraVeces }),
          deBarra("nemp", "N° empalmes", 74, { formato: cifraVeces }),
        ]
      : []),
    ...(otro
      ? [
          deBarra("peso", "kg/m (otro Ø)", 80, {
            dec: 3,
            editableEn: fila => fila.diam === DIAM_OTRO && si(esBarra)(fila),
            tambienEnNueva: true,
          }),
        ]
      : []),
    ...(ganchos
      ? [
          {
            campo: "_longPieza",
            titulo: "Long. pieza (m)",
            tipo: "num",
            ancho: 84,
            dec: 2,
            ayuda: "Longitud + ganchos + empalmes (longitudes de la Tabla de acero).",
          } as const,
        ]
      : []),
    ...diametros.map(longitudDe),
    PESO_DIRECTO,
    ...finales(sectores, [92, 96, 128]),
  ];
}

export function columnasPlanilla(
  forma: FormaPlanilla,
  opciones: OpcionesColumnasPlanilla = {},
): ColumnaGrilla[] {
  if (forma === "acero") return columnasAcero(opciones);
  return [
    elemento("Descripción"),
    veces("N° veces", 72),
    ...MEDIDAS[forma],
    ...(opciones.factor ? [FACTOR] : []),
    forma === "cant" ? { ...PARCIAL, entrada: false } : PARCIAL,
    ...finales(opciones.sectores ?? [], [110, 110, 150]),
  ];
}

// ——— Las filas, con un campo por columna ———

function longitudes({ _longDiam, _diam, _longitud }: FilaGrilla): [string, unknown][] {
  if (_longDiam) return Object.entries(_longDiam);
  return estaVacio(_diam) ? [] : [[String(_diam), _longitud]];
}

/** Cuentan en la cantidad, y la planilla en que se copia la fila puede no tener su columna. */
const QUIZA_SIN_COLUMNA = ["tipo", "oper", "factor", "ng", "nemp", "peso"];

/** El parcial no se copia: un grupo mediría otra vez a sus filas. Un vínculo deja la cantidad que trae. */
const copiaDe = (fila: FilaGrilla): Record<string, unknown> => ({
  ...Object.fromEntries(
    QUIZA_SIN_COLUMNA.filter(campo => !estaVacio(fila[campo])).map(campo => [campo, fila[campo]]),
  ),
  ...(esVinculo(fila) && { cdir: fila._vinculado }),
});

const hechas = new WeakMap<FilaGrilla, FilaGrilla>();

/** Con lo calculado en su propio campo, cada columna sabe cuánto medir y qué copiar. */
export function filaConColumnas(fila: FilaGrilla): FilaGrilla {
  let hecha = hechas.get(fila);
  if (!hecha) {
    hecha = {
      ...fila,
      _parcial: esGrupo(fila) ? fila._subtotal : fila._parcial,
      _copia: copiaDe(fila),
      _rotuloDiam: textoDiametro(fila),
      _obs: textoFormulaFila(fila).texto,
      ...Object.fromEntries(longitudes(fila).map(([k, longitud]) => [`_ld_${k}`, longitud])),
    };
    hechas.set(fila, hecha);
  }
  return hecha;
}

// ——— Qué columnas pide cada planilla ———

const DIAMETROS_BASE = ["6mm", "3/8", "1/2", "5/8"];
/** «Otro» no está en la tabla y va delante. */
const lugar = (k: string): number => (k === DIAM_OTRO ? -1 : ordenDiametro(k));

type Filas = readonly Readonly<Record<string, unknown>>[];

export const diametrosUsados = (filas: Filas): string[] => [
  ...new Set(filas.map(({ _diam }) => _diam).filter(diam => !estaVacio(diam)) as string[]),
];

export function diametrosConColumna(filas: Filas, soloUsados: boolean): string[] {
  const usados = diametrosUsados(filas);
  const base = soloUsados && usados.length > 0 ? [] : DIAMETROS_BASE;
  return [...new Set([...base, ...usados])].sort((a, b) => lugar(a) - lugar(b));
}

export const llevaFactor = (filas: Filas): boolean => filas.some(({ factor }) => !estaVacio(factor));
export const llevaGanchos = (filas: Filas): boolean =>
  filas.some(({ ng, nemp }) => !estaVacio(ng) || !estaVacio(nemp));
export const llevaOtro = (filas: Filas): boolean =>
  filas.some(fila => esBarra(fila) && fila.diam === DIAM_OTRO);
