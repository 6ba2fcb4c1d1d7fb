// Los estilos de un libro en XML: cada letra, relleno, borde y formato se escribe una vez.
import type { Estilo, Letra } from "./estilos";
import { escapar } from "./xml";

/** Piezas de XML sin repetir, por orden de llegada. */
function lista(etiqueta: string, ...iniciales: readonly string[]) {
  // Maps each piece's text to its position. The initial ones take 0, 1 and so on, which lets the
  // caller reserve places.
  const posiciones = new Map(iniciales.map((pieza, i) => [pieza, i]));
  return {
    posicion(pieza: string): number {
      // The size before inserting is the next free position: after two reserved fills, the first
      // new one gets 2. A repeated text keeps its first position.
      if (!posiciones.has(pieza)) posiciones.set(pieza, posiciones.size);
      return posiciones.get(pieza)!;
    },
    // A Map keeps insertion order, so each piece is written exactly at the position that was
    // handed out for it.
    xml: () => `<${etiqueta} count="${posiciones.size}">${[...posiciones.keys()].join("")}</${etiqueta}>`,
  };
}

const letraXml = ({ size, bold, italic, color }: Letra): string =>
  `<font>${bold ? "<b/>" : ""}${italic ? "<i/>" : ""}<sz val="${size}"/>${color ? `<color rgb="${color}"/>` : ""}<name val="Calibri"/><family val="2"/></font>`;
const rellenoXml = (color: string): string =>
  `<fill><patternFill patternType="solid"><fgColor rgb="${color}"/><bgColor indexed="64"/></patternFill></fill>`;
/**
 * A side without a line still writes its empty tag.
 */
const lado = (nombre: string, linea: string | undefined): string =>
  linea ? `<${nombre} style="${linea}"><color rgb="FF1E293B"/></${nombre}>` : `<${nombre}/>`;
const bordeXml = ({ top, bottom }: NonNullable<Estilo["border"]>): string =>
  `<border><left/><right/>${lado("top", top)}${lado("bottom", bottom)}<diagonal/></border>`;
/**
 * Falsy properties are left out: an indent of 0 writes no attribute, and an empty object gives a
 * bare alignment tag.
 */
const alineacionXml = ({
  horizontal,
  vertical,
  wrapText,
  indent,
}: NonNullable<Estilo["alignment"]>): string =>
  `<alignment${horizontal ? ` horizontal="${horizontal}"` : ""}${vertical ? ` vertical="${vertical}"` : ""}${wrapText ? ` wrapText="1"` : ""}${indent ? ` indent="${indent}"` : ""}/>`;

/** Los códigos menores son de los formatos que la hoja de cálculo ya conoce. */
const PRIMER_FORMATO = 164;

/**
 * Collects styles as they are asked for and writes them all at the end. Positions are final once
 * given, but xml() includes only what is registered so far, so it must follow the last call to
 * posicion.
 */
export function registroEstilos() {
  // Position 0 is the default font; a style without its own points there. The first border and the
  // first cell style play the same part.
  const letras = lista("fonts", letraXml({ size: 11 }));
  // Los dos primeros rellenos están reservados.
  const rellenos = lista(
    "fills",
    `<fill><patternFill patternType="none"/></fill>`,
    `<fill><patternFill patternType="gray125"/></fill>`,
  );
  const bordes = lista("borders", bordeXml({}));
  const formatos: string[] = [];
  const estilos = lista("cellXfs", `<xf numFmtId="0" fontId="0" fillId="0" borderId="0" xfId="0"/>`);
  // Keyed by object identity to skip rebuilding the XML for a style already seen. Changing an
  // Estilo after its first use has no effect on the position returned. Distinct objects with equal
  // content still share a position, since the list compares text.
  const posiciones = new Map<Estilo, number>();

  // No code means 0, the general format. The first custom code gets 164, the second 165, and a
  // repeated one its earlier number.
  function formatoDe(codigo: string | undefined): number {
    if (!codigo) return 0;
    if (!formatos.includes(codigo)) formatos.push(codigo);
    return PRIMER_FORMATO + formatos.indexOf(codigo);
  }
  function agregar({ font, fill, border, numFmt, alignment }: Estilo): number {
    const letra = font ? letras.posicion(letraXml(font)) : 0;
    const relleno = fill ? rellenos.posicion(rellenoXml(fill)) : 0;
    const borde = border ? bordes.posicion(bordeXml(border)) : 0;
    const partes = `numFmtId="${formatoDe(numFmt)}" fontId="${letra}" fillId="${relleno}" borderId="${borde}" xfId="0"`;
    const aplica = `applyNumberFormat="1" applyFont="1" applyFill="1" applyBorder="1" applyAlignment="1"`;
    // The whole text acts as the key, so it must contain everything that tells two styles apart.
    // The first style that differs from the initial entry gets position 1.
    return estilos.posicion(`<xf ${partes} ${aplica}>${alineacionXml(alignment ?? {})}</xf>`);
  }
  return {
    posicion(estilo: Estilo): number {
      let i = posiciones.get(estilo);
      if (i === undefined) posiciones.set(estilo, (i = agregar(estilo)));
      return i;
    },
    xml(): string {
      // The numbers are rebuilt from the array index and match those of formatoDe because codes
      // are only ever appended. Escaping is needed as a code may contain quotes, which would end
      // the attribute.
      const codigos = formatos.map(
        (codigo, i) => `<numFmt numFmtId="${PRIMER_FORMATO + i}" formatCode="${escapar(codigo)}"/>`,
      );
      // With no custom formats the element is omitted altogether instead of being written empty.
      const propios =
        codigos.length > 0 ? `<numFmts count="${codigos.length}">${codigos.join("")}</numFmts>` : "";
      const normal = `<cellStyleXfs count="1"><xf numFmtId="0" fontId="0" fillId="0" borderId="0"/></cellStyleXfs>`;
      const nombres = `<cellStyles count="1"><cellStyle name="Normal" xfId="0" builtinId="0"/></cellStyles>`;
      // The order is the one the SpreadsheetML schema fixes for these elements and cannot be
      // rearranged. Only the children are returned; the caller supplies the root element around
      // them.
      return propios + letras.xml() + rellenos.xml() + bordes.xml() + normal + estilos.xml() + nombres;
    },
  };
}
export type RegistroEstilos = ReturnType<typeof registroEstilos>;
