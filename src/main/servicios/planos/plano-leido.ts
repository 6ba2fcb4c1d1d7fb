// Un plano ya leído, como se muestra y se asigna: sus grupos y lo que hay que saber de él.
import type { LecturaDxf } from "./dxf";
import { type GrupoPlano, gruposDxf, gruposIfc, resumenCorto } from "./grupos";
import type { LecturaIfc } from "./ifc";

/**
 * Builds the common shape that the rest of the program shows and assigns from, whether the source
 * was a DXF drawing or an IFC model. Each format has its own builder, and both do the same three
 * things: word the warnings, compute the fingerprint and delegate the grouping. The fingerprint
 * comes from an identity inside the file or, failing that, from the file name, and
 * `esHuellaDeNombre` can later tell which by repeating the calculation. DXF groups leave here
 * still in drawing units.
 */
export interface PlanoLeido {
  /** El nombre del archivo, o aquel con que se importa. */
  readonly archivo: string;
  readonly formato: "dxf" | "ifc";
  /** Identifica al dibujo aunque cambie de nombre. */
  readonly huella: string;
  readonly grupos: readonly GrupoPlano[];
  readonly avisos: readonly string[];
  /**
   * Follows `formato`: the DXF builder fills `InfoDxf` and the IFC builder `InfoIfc`, though the
   * type itself does not tie the two together.
   */
  readonly info: InfoDxf | InfoIfc;
}
interface InfoDxf {
  readonly version: string | null;
  readonly insunits: number;
  readonly entidades: number;
}
interface InfoIfc {
  readonly esquema: string;
  readonly aplicacion: string | null;
  readonly elementos: number;
  /**
   * The level names joined with commas, ready to display.
   */
  readonly niveles: string;
}

/** "1 entidad", "2 entidades". */
const contar = (n: number, nombre: string, plural = "s"): string => `${n} ${nombre}${n > 1 ? plural : ""}`;

// ——— Dibujos ———

const NOMBRES_DXF: Readonly<Record<string, string>> = {
  TEXT: "textos",
  MTEXT: "textos de párrafo",
  ATTDEF: "definiciones de atributo",
  DIMENSION: "cotas",
  ARC_DIMENSION: "cotas",
  LEADER: "directrices",
  MULTILEADER: "directrices",
  MLEADER: "directrices",
  TOLERANCE: "tolerancias",
  POINT: "puntos",
  SOLID: "sólidos 2D",
  TRACE: "trazos",
  "3DFACE": "caras 3D",
  "3DSOLID": "sólidos 3D",
  REGION: "regiones",
  BODY: "cuerpos 3D",
  SURFACE: "superficies 3D",
  PLANESURFACE: "superficies 3D",
  EXTRUDEDSURFACE: "superficies 3D",
  MESH: "mallas",
  SPLINE: "splines",
  LINE: "líneas",
  CIRCLE: "círculos",
  INSERT: "bloques",
  IMAGE: "imágenes",
  WIPEOUT: "coberturas",
  OLE2FRAME: "objetos OLE",
  OLEFRAME: "objetos OLE",
  XLINE: "líneas auxiliares",
  RAY: "rayos",
  MLINE: "multilíneas",
  ACAD_TABLE: "tablas",
  UNDERLAY: "calcos",
  PDFUNDERLAY: "calcos PDF",
  DWFUNDERLAY: "calcos DWF",
  DGNUNDERLAY: "calcos DGN",
  HELIX: "hélices",
  LIGHT: "luces",
  SECTIONOBJECT: "planos de sección",
  POLYLINE: "polilíneas",
  LWPOLYLINE: "polilíneas",
  HATCH: "sombreados",
  ARC: "arcos",
  ELLIPSE: "elipses",
};
/**
 * Plural endings for the reason in brackets of an omitted key. A reason missing here is shown as
 * it is.
 */
const MOTIVOS: Readonly<Record<string, string>> = {
  ilegible: "ilegibles",
  malla: "mallas",
  "demasiado grande": "demasiado grandes",
};

/** Cómo se llama, para el usuario, lo que no se midió. */
function nombreOmitida(clave: string): string {
  // Splits a key into type and optional reason. "HATCH (ilegible)" gives HATCH and "ilegible",
  // which becomes "sombreados ilegibles"; plain "HATCH" leaves the reason undefined.
  const [, tipo = "", motivo] = /^(.*?)(?: \((.*)\))?$/.exec(clave) ?? [];
  // The type is text taken from the key, so `hasOwn` keeps a word like "constructor" from matching
  // something inherited by the object. An unlisted type such as FOO becomes "entidades foo".
  const nombre = Object.hasOwn(NOMBRES_DXF, tipo) ? NOMBRES_DXF[tipo] : `entidades ${tipo.toLowerCase()}`;
  return motivo === undefined ? `${nombre}` : `${nombre} ${MOTIVOS[motivo] ?? motivo}`;
}

/**
 * Adds up by displayed name, since several types share one: 4 DIMENSION and 2 ARC_DIMENSION come
 * out as "cotas (6)".
 */
function avisoOmitidas(omitidas: LecturaDxf["omitidas"]): string | null {
  const porNombre = new Map<string, number>();
  for (const [clave, n] of omitidas) {
    const nombre = nombreOmitida(clave);
    if (n > 0) porNombre.set(nombre, (porNombre.get(nombre) ?? 0) + n);
  }
  const lista = [...porNombre].map(([nombre, n]) => `${nombre} (${n})`).join(", ");
  // With nothing omitted this is an empty string, which the filter in `planoDesdeDxf` drops just
  // like null.
  return lista && `No se miden: ${lista}.`;
}

const CITADOS = 5;

/**
 * The total covers every layer, while only the first `CITADOS` are named. With six layers, five
 * are listed and an ellipsis marks the rest.
 */
function avisoDuplicadas(repetidas: LecturaDxf["superpuestas"]): string | null {
  if (repetidas.size === 0) return null;
  const n = [...repetidas.values()].reduce((suma, r) => suma + r, 0);
  const capas = [...repetidas].slice(0, CITADOS).map(([capa, r]) => `${capa} (${r})`);
  const s = n > 1 ? "s" : "";
  return `Se detectaron ${contar(n, "entidad", "es")} duplicada${s} superpuesta${s} en la misma capa: ${capas.join(", ")}${repetidas.size > CITADOS ? "…" : ""}. Revise el dibujo (comando OVERKILL en AutoCAD) para evitar duplicar el metrado.`;
}

/**
 * The format is part of the hashed text, so the same identity in a DXF and an IFC does not produce
 * the same input. Changing this formula would stop stored fingerprints from matching.
 */
const huellaDe = (formato: PlanoLeido["formato"], identidad: string): string =>
  resumenCorto(`${formato}:${identidad}`);
/** El archivo no llevaba dentro ninguna identidad: se le puso la de su nombre. */
export const esHuellaDeNombre = ({
  archivo,
  formato,
  huella,
}: Pick<PlanoLeido, "archivo" | "formato" | "huella">): boolean => huella === huellaDe(formato, archivo);

/** En las unidades del dibujo. `identidad`: la que lleva dentro. */
export function planoDesdeDxf(archivo: string, lectura: LecturaDxf, identidad: string | null): PlanoLeido {
  const { enPapel, omitidas, superpuestas, noUniformes, aproximadas, xrefs, entidades, version, insunits } =
    lectura;
  // A condition that does not hold leaves false, null or an empty string in the list, and the
  // filter at the end removes them. The order written here is the order in which the user reads
  // the notices.
  const avisos = [
    enPapel > 0 &&
      `${contar(enPapel, "entidad", "es")} del espacio papel (presentaciones y rótulos) no se miden.`,
    avisoOmitidas(omitidas),
    noUniformes > 0 &&
      `${contar(noUniformes, "entidad", "es")} dentro de bloques con distinta escala en X e Y: se mide su área, no su longitud ni su perímetro.`,
    aproximadas > 0 &&
      `${contar(aproximadas, "spline")} con un grado imposible: su longitud es la de sus puntos de control. Revísela en el dibujo.`,
    xrefs.length > 0 &&
      `El plano inserta referencias externas (${xrefs.slice(0, CITADOS).join(", ")}): su geometría no está en este archivo. Únalas con el comando BIND (Unir) antes de exportar.`,
    avisoDuplicadas(superpuestas),
  ].filter(aviso => !!aviso) as string[];
  // Falling back to the file name means that a drawing without its own identity gets another
  // fingerprint when it is renamed.
  return {
    archivo,
    formato: "dxf",
    huella: huellaDe("dxf", identidad ?? archivo),
    grupos: gruposDxf(lectura),
    avisos,
    info: { version, insunits, entidades: entidades.length },
  };
}

// ——— Modelos ———

export function planoDesdeIfc(archivo: string, lectura: LecturaIfc, idProyecto: string | null): PlanoLeido {
  const { elementos, sinCantidades, repetidos, esquema, aplicacion, niveles } = lectura;
  const avisos: string[] = [];
  // One element with base quantities is enough to silence this notice, and a model with no
  // elements does not trigger it either.
  if (elementos.length > 0 && !elementos.some(({ fuente }) => fuente === "base")) {
    avisos.push(
      "El IFC no trae cantidades base. En Revit, al exportar a IFC active «Exportar cantidades base» (Configuración → Conjuntos de propiedades) para obtener volúmenes y áreas netas.",
    );
  }
  // Verbs agree with the count: 1 gives "1 trozo … no se cuenta: repite", 3 gives "3 trozos … no
  // se cuentan: repiten".
  if (repetidos > 0) {
    avisos.push(
      `${contar(repetidos, "trozo")} de muros partidos por nivel no se cuenta${repetidos > 1 ? "n" : ""}: repite${repetidos > 1 ? "n" : ""} la marca, el tipo y las medidas del muro entero. Si son muros distintos, deles marcas distintas en el modelo.`,
    );
  }
  if (sinCantidades > 0) {
    avisos.push(`${contar(sinCantidades, "elemento")} sin cantidades: solo se pueden contar.`);
  }
  // Unlike a drawing, a model needs no later unit step, so these groups are used as they are.
  return {
    archivo,
    formato: "ifc",
    huella: huellaDe("ifc", idProyecto ?? archivo),
    grupos: gruposIfc(lectura),
    avisos,
    info: { esquema, aplicacion, elementos: elementos.length, niveles: niveles.join(", ") },
  };
}
