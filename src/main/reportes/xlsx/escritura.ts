// Del documento a los bytes de su archivo XLSX.
import { type CeldaFormula, type Fila, type Hoja, type Libro, letraDe } from "./documento";
import { type RegistroEstilos, registroEstilos } from "./escritura-estilos";
import { escapar } from "./xml";
import { type EntradaZip, zip } from "./zip";

const MAX_TEXTO = 32_767;
const MAX_FORMULA = 8192;
const DIA = 86_400_000;
/** El 1 de enero de 1970 en los días de una hoja de cálculo. */
const DIA_1970 = 25_569;
const EMU_POR_PIXEL = 9525;

const CABEZA = `<?xml version="1.0" encoding="UTF-8" standalone="yes"?>\n`;
const ESQUEMAS = "http://schemas.openxmlformats.org";
const PRINCIPAL = `${ESQUEMAS}/spreadsheetml/2006/main`;
const RELACION = `${ESQUEMAS}/officeDocument/2006/relationships`;
const PAQUETE = `${ESQUEMAS}/package/2006`;
const TIPO = "application/vnd.openxmlformats-officedocument";

// ——— Filas ———

/** Los textos del libro, una vez cada uno. */
type Textos = Map<string, number>;

function textoCompartido(texto: string, textos: Textos): number {
  const corto = texto.length > MAX_TEXTO ? `${texto.slice(0, MAX_TEXTO - 1)}…` : texto;
  let i = textos.get(corto);
  if (i === undefined) textos.set(corto, (i = textos.size));
  return i;
}

function formulaXml(abre: string, { formula, result }: CeldaFormula): string {
  const f = `<f>${escapar(formula)}</f>`;
  if (typeof result === "string") return `${abre} t="str">${f}<v>${escapar(result)}</v></c>`;
  return `${abre}>${f}${Number.isFinite(result) ? `<v>${result}</v>` : ""}</c>`;
}

function filaXml(fila: Fila, n: number, estilos: RegistroEstilos, textos: Textos): string {
  const { valores, estilos: suyos, height } = fila;
  const alto = height === undefined ? "" : ` ht="${height}" customHeight="1"`;
  let xml = `<row r="${n}"${alto}>`;
  const columnas = Math.max(valores.length, suyos.length);
  for (let c = 0; c < columnas; c++) {
    const estilo = suyos[c];
    let valor = valores[c] ?? null;
    if (valor === null && !estilo) continue;
    const abre = `<c r="${letraDe(c + 1)}${n}"${estilo ? ` s="${estilos.posicion(estilo)}"` : ""}`;
    if (typeof valor === "object" && valor !== null && "formula" in valor) {
      if (valor.formula.length <= MAX_FORMULA) {
        xml += formulaXml(abre, valor);
        continue;
      }
      valor = valor.result ?? null;
    }
    if (typeof valor === "string") xml += `${abre} t="s"><v>${textoCompartido(valor, textos)}</v></c>`;
    else {
      const numero = valor instanceof Date ? valor.getTime() / DIA + DIA_1970 : valor;
      xml += numero !== null && Number.isFinite(numero) ? `${abre}><v>${numero}</v></c>` : `${abre}/>`;
    }
  }
  return `${xml}</row>`;
}

// ——— Hojas ———

function* hojaXml(hoja: Hoja, estilos: RegistroEstilos, textos: Textos): Generator<string> {
  const { anchos, combinadas, filas, filtro, pagina, pie, logoEn } = hoja;
  const { fijas = 0, horizontal } = pagina;
  const panel = `<pane ySplit="${fijas}" topLeftCell="A${fijas + 1}" activePane="bottomLeft" state="frozen"/><selection pane="bottomLeft"/>`;
  const columnas = anchos.map(
    (ancho, c) => `<col min="${c + 1}" max="${c + 1}" width="${ancho}" customWidth="1"/>`,
  );
  yield `${CABEZA}<worksheet xmlns="${PRINCIPAL}" xmlns:r="${RELACION}"><sheetPr><pageSetUpPr fitToPage="1"/></sheetPr><sheetViews><sheetView workbookViewId="0">${fijas > 0 ? panel : ""}</sheetView></sheetViews><sheetFormatPr defaultRowHeight="15"/><cols>${columnas.join("")}</cols><sheetData>`;

  for (const [i, fila] of filas.entries()) if (fila) yield filaXml(fila, i + 1, estilos, textos);

  const rangos = combinadas.map(rango => `<mergeCell ref="${rango}"/>`);
  yield [
    "</sheetData>",
    filtro ? `<autoFilter ref="${filtro}"/>` : "",
    rangos.length > 0 ? `<mergeCells count="${rangos.length}">${rangos.join("")}</mergeCells>` : "",
    `<pageMargins left="0.7" right="0.7" top="0.75" bottom="0.75" header="0.3" footer="0.3"/>`,
    // A4, a lo ancho de una página y con las que haga falta a lo alto.
    `<pageSetup paperSize="9" orientation="${horizontal ? "landscape" : "portrait"}" fitToHeight="0"/>`,
    `<headerFooter><oddFooter>${escapar(pie)}</oddFooter></headerFooter>`,
    logoEn === undefined ? "" : `<drawing r:id="rId1"/>`,
    "</worksheet>",
  ].join("");
}

/** Con la letra por defecto, cada carácter del ancho de una columna ocupa siete píxeles. */
function dibujoXml({ anchos, workbook: { logo } }: Hoja, posicion: number): string {
  const columna = Math.floor(posicion);
  const desde = Math.round((posicion - columna) * (anchos[columna] ?? 9) * 7 * EMU_POR_PIXEL);
  const [ancho, alto] = [logo!.ancho, logo!.alto].map(pixeles => Math.round(pixeles * EMU_POR_PIXEL));
  const dibujo = `${ESQUEMAS}/drawingml/2006`;
  return `${CABEZA}<xdr:wsDr xmlns:xdr="${dibujo}/spreadsheetDrawing" xmlns:a="${dibujo}/main"><xdr:oneCellAnchor><xdr:from><xdr:col>${columna}</xdr:col><xdr:colOff>${desde}</xdr:colOff><xdr:row>0</xdr:row><xdr:rowOff>${3 * EMU_POR_PIXEL}</xdr:rowOff></xdr:from><xdr:ext cx="${ancho}" cy="${alto}"/><xdr:pic><xdr:nvPicPr><xdr:cNvPr id="2" name="Logo"/><xdr:cNvPicPr><a:picLocks noChangeAspect="1"/></xdr:cNvPicPr></xdr:nvPicPr><xdr:blipFill><a:blip xmlns:r="${RELACION}" r:embed="rId1"/><a:stretch><a:fillRect/></a:stretch></xdr:blipFill><xdr:spPr><a:xfrm><a:off x="0" y="0"/><a:ext cx="${ancho}" cy="${alto}"/></a:xfrm><a:prstGeom prst="rect"><a:avLst/></a:prstGeom></xdr:spPr></xdr:pic><xdr:clientData/></xdr:oneCellAnchor></xdr:wsDr>`;
}

// ——— El paquete ———

const relaciones = (lista: readonly (readonly [tipo: string, destino: string])[]): string =>
  `${CABEZA}<Relationships xmlns="${PAQUETE}/relationships">${lista
    .map(([tipo, destino], i) => `<Relationship Id="rId${i + 1}" Type="${tipo}" Target="${destino}"/>`)
    .join("")}</Relationships>`;

function libroXml({ worksheets }: Libro): string {
  const hojas = worksheets.map(
    ({ name }, i) => `<sheet name="${escapar(name)}" sheetId="${i + 1}" r:id="rId${i + 1}"/>`,
  );
  const nombres = worksheets.flatMap(({ name, filtro, pagina: { fijas } }, i) => {
    const nombre = (cual: string, rango: string, oculto = "") =>
      `<definedName name="_xlnm.${cual}" localSheetId="${i}"${oculto}>${escapar(`'${name.replaceAll("'", "''")}'!${rango}`)}</definedName>`;
    return [
      ...(filtro ? [nombre("_FilterDatabase", filtro.replace(/[A-Z]+|\d+/g, "$$$&"), ` hidden="1"`)] : []),
      ...(fijas ? [nombre("Print_Titles", `$${fijas}:$${fijas}`)] : []),
    ];
  });
  const definidos = nombres.length > 0 ? `<definedNames>${nombres.join("")}</definedNames>` : "";
  return `${CABEZA}<workbook xmlns="${PRINCIPAL}" xmlns:r="${RELACION}"><bookViews><workbookView/></bookViews><sheets>${hojas.join("")}</sheets>${definidos}<calcPr calcId="191029" fullCalcOnLoad="1"/></workbook>`;
}

function tiposXml({ worksheets, logo }: Libro): string {
  const hoja = `${TIPO}.spreadsheetml`;
  const partes = [
    ["/xl/workbook.xml", `${hoja}.sheet.main+xml`],
    ["/xl/styles.xml", `${hoja}.styles+xml`],
    ["/xl/sharedStrings.xml", `${hoja}.sharedStrings+xml`],
    ["/docProps/core.xml", "application/vnd.openxmlformats-package.core-properties+xml"],
    ["/docProps/app.xml", `${TIPO}.extended-properties+xml`],
    ...worksheets.flatMap(({ logoEn }, i) => [
      [`/xl/worksheets/sheet${i + 1}.xml`, `${hoja}.worksheet+xml`],
      ...(logoEn === undefined ? [] : [[`/xl/drawings/drawing${i + 1}.xml`, `${TIPO}.drawing+xml`]]),
    ]),
  ].map(([parte, tipo]) => `<Override PartName="${parte}" ContentType="${tipo}"/>`);
  const imagen = logo ? `<Default Extension="${logo.extension}" ContentType="image/${logo.extension}"/>` : "";
  return `${CABEZA}<Types xmlns="${PAQUETE}/content-types"><Default Extension="rels" ContentType="application/vnd.openxmlformats-package.relationships+xml"/><Default Extension="xml" ContentType="application/xml"/>${imagen}${partes.join("")}</Types>`;
}

function propiedadesXml({ company }: Libro): readonly [nucleo: string, programa: string] {
  const emisor = escapar(company);
  const ahora = new Date().toISOString().replace(/\.\d+/, "");
  return [
    `${CABEZA}<cp:coreProperties xmlns:cp="${PAQUETE}/metadata/core-properties" xmlns:dc="http://purl.org/dc/elements/1.1/" xmlns:dcterms="http://purl.org/dc/terms/" xmlns:xsi="http://www.w3.org/2001/XMLSchema-instance"><dc:creator>${emisor}</dc:creator><cp:lastModifiedBy>${emisor}</cp:lastModifiedBy><dcterms:created xsi:type="dcterms:W3CDTF">${ahora}</dcterms:created></cp:coreProperties>`,
    `${CABEZA}<Properties xmlns="${ESQUEMAS}/officeDocument/2006/extended-properties"><Company>${emisor}</Company></Properties>`,
  ];
}

function* entradas(libro: Libro): Generator<EntradaZip> {
  const { worksheets, logo } = libro;
  yield ["[Content_Types].xml", [tiposXml(libro)]];
  const estilos = registroEstilos();
  const textos: Textos = new Map();
  for (const [i, hoja] of worksheets.entries()) {
    const n = i + 1;
    yield [`xl/worksheets/sheet${n}.xml`, hojaXml(hoja, estilos, textos)];
    if (hoja.logoEn === undefined) continue;
    yield [
      `xl/worksheets/_rels/sheet${n}.xml.rels`,
      [relaciones([[`${RELACION}/drawing`, `../drawings/drawing${n}.xml`]])],
    ];
    yield [`xl/drawings/drawing${n}.xml`, [dibujoXml(hoja, hoja.logoEn)]];
    yield [
      `xl/drawings/_rels/drawing${n}.xml.rels`,
      [relaciones([[`${RELACION}/image`, `../media/logo.${logo!.extension}`]])],
    ];
  }
  if (logo) yield [`xl/media/logo.${logo.extension}`, logo.bytes];

  const [nucleo, programa] = propiedadesXml(libro);
  const unicos = [...textos.keys()].map(texto => `<si><t xml:space="preserve">${escapar(texto)}</t></si>`);
  yield [
    "xl/sharedStrings.xml",
    [`${CABEZA}<sst xmlns="${PRINCIPAL}" uniqueCount="${unicos.length}">`, ...unicos, "</sst>"],
  ];
  yield ["xl/styles.xml", [`${CABEZA}<styleSheet xmlns="${PRINCIPAL}">${estilos.xml()}</styleSheet>`]];
  yield ["xl/workbook.xml", [libroXml(libro)]];
  yield [
    "xl/_rels/workbook.xml.rels",
    [
      relaciones([
        ...worksheets.map((_, i) => [`${RELACION}/worksheet`, `worksheets/sheet${i + 1}.xml`] as const),
        [`${RELACION}/styles`, "styles.xml"],
        [`${RELACION}/sharedStrings`, "sharedStrings.xml"],
      ]),
    ],
  ];
  yield ["docProps/core.xml", [nucleo]];
  yield ["docProps/app.xml", [programa]];
  yield [
    "_rels/.rels",
    [
      relaciones([
        [`${RELACION}/officeDocument`, "xl/workbook.xml"],
        [`${PAQUETE}/relationships/metadata/core-properties`, "docProps/core.xml"],
        [`${RELACION}/extended-properties`, "docProps/app.xml"],
      ]),
    ],
  ];
}

export const bytesDelLibro = (libro: Libro): Promise<Uint8Array> => zip(entradas(libro));
