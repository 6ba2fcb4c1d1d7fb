// Dibujos y modelos pequeños para las pruebas, escritos solo con lo que importa.
import { leerDxf, type OpcionesDxf } from "./dxf";
import { decodificarDxf } from "./dxf-texto";

type Valor = string | number;
/** Una entidad DXF: su tipo y sus códigos con sus valores, de dos en dos. */
export type EntidadEscrita = readonly [tipo: string, ...pares: Valor[]];

const escribir = (...valores: readonly Valor[]): string => valores.map(valor => `${valor}\n`).join("");
const escribirEntidad = (entidad: EntidadEscrita): string =>
  `0\n${entidad.map(valor => `${valor}\n`).join("")}`;
const seccion = (nombre: string, ...partes: readonly string[]): string =>
  escribir(0, "SECTION", 2, nombre) + partes.join("") + escribir(0, "ENDSEC");

export interface DibujoEscrito {
  readonly cabecera?: readonly Valor[];
  readonly tablas?: readonly EntidadEscrita[];
  /** Las entidades de cada bloque. */
  readonly bloques?: Readonly<Record<string, readonly EntidadEscrita[]>>;
  readonly marcasBloque?: number;
  readonly entidades: readonly EntidadEscrita[];
}

export function dibujo({
  cabecera = [],
  tablas = [],
  bloques = {},
  marcasBloque = 0,
  entidades,
}: DibujoEscrito): string {
  const definiciones = Object.entries(bloques).flatMap(([nombre, suyas]) => [
    escribir(0, "BLOCK", 2, nombre, 70, marcasBloque),
    ...suyas.map(escribirEntidad),
    escribir(0, "ENDBLK"),
  ]);
  return [
    seccion("HEADER", escribir(...cabecera)),
    seccion("TABLES", ...tablas.map(escribirEntidad)),
    seccion("BLOCKS", ...definiciones),
    seccion("ENTITIES", ...entidades.map(escribirEntidad)),
    escribir(0, "EOF"),
  ].join("");
}

export const leerTextoDxf = (texto: string, opciones?: OpcionesDxf) =>
  leerDxf(decodificarDxf(Buffer.from(texto, "latin1")), opciones);

/** Un cuadrado cerrado, con una esquina en (x, y). */
export const cuadrado = (lado: number, x = 0, y = 0, ...resto: Valor[]): EntidadEscrita => [
  "LWPOLYLINE",
  ...[70, 1, 10, x, 20, y, 10, x + lado, 20, y, 10, x + lado, 20, y + lado, 10, x, 20, y + lado],
  ...resto,
];

/** Un modelo IFC con estos registros, numerados como estén escritos. */
export const modelo = (...registros: readonly string[]): string =>
  [
    "ISO-10303-21",
    "HEADER",
    "FILE_NAME('','',(''),(''),'Intérprete','Programa','')",
    "FILE_SCHEMA(('ifc4'))",
    "ENDSEC",
    "DATA",
    ...registros,
    "ENDSEC",
    "END-ISO-10303-21",
  ]
    .map(registro => `${registro};\n`)
    .join("");

/** El texto de un archivo, cortado en trozos de ese largo. */
export async function* enTrozos(texto: string, largo = texto.length): AsyncGenerator<string, void> {
  for (let i = 0; i < texto.length; i += largo) yield texto.slice(i, i + largo);
}
