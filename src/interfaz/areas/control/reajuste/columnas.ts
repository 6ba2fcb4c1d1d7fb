// Las columnas de las tablas de Reajuste: los monomios, sus índices por período y si son definitivos.
import { fieldOf } from "@marevia/shared/catalogo";
import { columnaSimple, columnasDe } from "../../../columnas/base";
import type { ColumnaGrilla } from "../../../grilla/tipos";
import { columnasPorPeriodo } from "../../../textos/filas";
import type { DatosReajuste } from "./datos";

const ANCHO_MONOMIO = 262;

/**
 * The order is the order on screen, and num and elem must stay first: they are taken out by
 * position and placed ahead of the filter, so they are shown in every case. The cast tells
 * TypeScript that those two exist.
 */
const [NUM, ELEMENTO, ...CAMPOS] = columnasDe("reajuste_monomio", c => [
  c("num", 5, { entrada: false }),
  c("elem", 24, { crecer: true }),
  c("iu", 6),
  c("coef", 10),
  c("io", 10),
  c("iad", 10),
  c("iam", 10),
  c("iaav", 10),
  c("iu_dic25", 11),
  c("iu25", 9),
  c("iu2", 6),
  c("w1", 8),
  c("w2", 8),
  c("io2", 10),
  c("iu_dic25_2", 11),
  c("iad2", 10),
  c("iam2", 10),
  c("iaav2", 10),
  c("iu3", 6),
  c("w3", 8),
  c("io3", 10),
  c("iu_dic25_3", 11),
  c("iad3", 10),
  c("iam3", 10),
  c("iaav3", 10),
]) as [ColumnaGrilla, ColumnaGrilla, ...ColumnaGrilla[]];
const ESTADO = columnaSimple("est", "Estado", "estado", 18);

/**
 * Matches names ending in 2 or 3, or starting with w: iu2, w1 and iu_dic25_2 are hidden without a
 * weighted formula, while iu25 and iu_dic25 end in 5 and stay.
 */
const PONDERADAS = /2$|3$|^w/;
/**
 * For directo and materiales only the second and third index columns depend on the advance; iad
 * and iam remain. The avance pattern has no ending, so iaav, iaav2 and iaav3 all go.
 */
const DEL_ADELANTO = [
  ["directo", /^iad[23]$/],
  ["materiales", /^iam[23]$/],
  ["avance", /^iaav/],
] as const;

/** Los índices de cada adelanto solo se piden si la obra lo tiene. */
export const columnasMonomio = (
  adelantos: DatosReajuste["adelantos"],
  ponderada: boolean,
): ColumnaGrilla[] => [
  NUM,
  ELEMENTO,
  ...CAMPOS.filter(
    ({ campo }) =>
      (ponderada || !PONDERADAS.test(campo)) &&
      DEL_ADELANTO.every(([adelanto, suyas]) => adelantos[adelanto] || !suyas.test(campo)),
  ).map(columna => (columna.tipo === "num" ? { dec: 2, ...columna } : columna)),
  ESTADO,
];

type Periodos = DatosReajuste["calendario"];

const primera = (titulo: string): ColumnaGrilla => ({
  campo: "elem",
  titulo,
  tipo: "texto",
  ancho: ANCHO_MONOMIO,
  crecer: true,
});

/** El mes del índice, cuando no es el valorizado. */
const tituloPeriodo = ({ per, mes, mesIndice }: Periodos[number]) => ({
  per,
  mes: mesIndice === mes ? mes : `${mes} · índ. ${mesIndice}`,
});

/**
 * Zero is set as an exclusive minimum, so an index has to be greater than it.
 */
export const columnasIndice = (periodos: Periodos): ColumnaGrilla[] => [
  primera("Monomio"),
  ...columnasPorPeriodo(periodos.map(tituloPeriodo), {
    dec: 2,
    entrada: true,
    def: { minExcl: true, min: 0 },
  }),
];

/**
 * Read when the module loads: if the catalogue lacked this field, the import itself would fail.
 */
const { opciones } = fieldOf("reajuste_tipo", "tipo")!;

/**
 * Takes the periods unchanged, so its headings don't mention the index month as those of
 * columnasIndice do.
 */
export const columnasTipo = (periodos: Periodos): ColumnaGrilla[] => [
  primera(""),
  ...columnasPorPeriodo(periodos, { tipo: "lista", entrada: true, opciones }),
];
