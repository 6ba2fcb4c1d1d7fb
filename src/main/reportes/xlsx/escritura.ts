// Del documento a los bytes de su archivo XLSX.
import { once } from "node:events";
import { Worker } from "node:worker_threads";
import type { AddWorksheetOptions, AutoFilter, CellValue, Column, ImagePosition } from "exceljs";
import type { Estilo, Fila, Hoja, Libro, Logo, ValorCelda } from "./documento";
import { cederTurno } from "./turnos";

interface DatosObrero {
  /** Desde dónde se busca la biblioteca. */
  modulo: string;
  company: string;
  logo: Logo | null;
}
interface NuevaHoja {
  nombre: string;
  opciones: Partial<AddWorksheetOptions>;
  columnas: Partial<Column>[];
  filtro?: AutoFilter;
  lugarLogo?: ImagePosition;
}
type FilaNumerada = readonly [n: number, fila: Fila];
type Pedido = NuevaHoja | readonly FilaNumerada[] | "guardar";

/**
 * Corre en un hilo propio: solo cargar la biblioteca ya detendría las ventanas. Se envía como texto, así que no
 * puede usar nada de fuera.
 */
function obrero(): void {
  const { parentPort, workerData } = process.getBuiltinModule("node:worker_threads");
  const { createRequire } = process.getBuiltinModule("node:module");
  const { modulo, company, logo }: DatosObrero = workerData;
  const { Workbook, stream }: typeof import("exceljs") = createRequire(modulo)("exceljs");

  // Con todas las celdas en memoria, un libro grande agota la del programa entero: las filas se escriben según
  // llegan. Ese escritor no sabe de logos ni de la empresa; lo hacen, en su archivo, las partes del corriente.
  // biome-ignore-start lint/suspicious/noExplicitAny: la biblioteca no declara estas partes.
  const corriente: any = new Workbook().xlsx;
  const libro: any = new stream.xlsx.WorkbookWriter({
    useStyles: true,
    useSharedStrings: true,
    zip: { zlib: { level: 6 } },
  });
  let hoja: any;
  // biome-ignore-end lint/suspicious/noExplicitAny: hasta aquí.
  const hojas: { drawing?: object }[] = [];
  const partes = () => ({
    ...libro,
    company,
    worksheets: hojas,
    drawings: hojas.flatMap(h => h.drawing ?? []),
  });
  libro.creator = libro.lastModifiedBy = company;
  libro.addApp = () => corriente.addApp(libro.zip, partes());
  libro.addContentTypes = () => corriente.addContentTypes(libro.zip, partes());
  if (logo) libro.addImage({ extension: logo.extension, buffer: Buffer.from(logo.bytes) });

  const ponerLogo = (range: ImagePosition) => {
    const tipo = "http://schemas.openxmlformats.org/officeDocument/2006/relationships";
    const name = `drawing${hoja.id}`;
    const enHoja = { Type: `${tipo}/drawing`, Target: `../drawings/${name}.xml` };
    const rId = hoja._sheetRelsWriter.addRelationship(enHoja);
    hoja._writeLegacyData = () => hoja._write(`<drawing r:id="${rId}"/>`);
    const imagen = { Id: "rId1", Type: `${tipo}/image`, Target: `../media/${libro.media[0].name}` };
    hoja.drawing = { name, rels: [imagen], anchors: [{ picture: { rId: imagen.Id }, range }] };
  };
  const agregarHoja = ({ nombre, opciones, columnas, filtro, lugarLogo }: NuevaHoja) => {
    hoja?.commit();
    hoja = libro.addWorksheet(nombre, opciones);
    hojas.push(hoja);
    hoja.columns = columnas;
    hoja.autoFilter = filtro;
    if (lugarLogo) ponerLogo(lugarLogo);
  };

  const MAX_TEXTO = 32_767;
  const MAX_FORMULA = 8192;
  /** Lo que haría que la hoja de cálculo diera el archivo por dañado no pasa. */
  const dato = (valor: string | number | undefined) => {
    if (typeof valor !== "string") return Number.isFinite(valor) ? valor : undefined;
    const texto = valor.replace(/[\ufffe\uffff]/g, "");
    return texto.length > MAX_TEXTO ? `${texto.slice(0, MAX_TEXTO - 1)}…` : texto;
  };
  const contenido = (valor: ValorCelda): CellValue => {
    if (valor === null || valor instanceof Date) return valor;
    if (typeof valor !== "object") return dato(valor);
    const { formula } = valor;
    const result = dato(valor.result);
    return formula.length > MAX_FORMULA ? result : { formula, result };
  };
  const SIN_ESTILO: Estilo = {};
  const agregarFila = ([n, { valores, estilos, height, combinadas }]: FilaNumerada) => {
    const fila = hoja.getRow(n);
    if (height) fila.height = height;
    if (combinadas) hoja.mergeCells(n, combinadas[0], n, combinadas[1]);
    for (let c = 0; c < Math.max(valores.length, estilos.length); c++) {
      const valor = contenido(valores[c] ?? null) ?? null;
      const estilo = estilos[c] ?? SIN_ESTILO;
      // Sin fondo ni borde no se vería, y son casi la mitad: basta el estilo de su columna.
      if (valor === null && !estilo.fill && !estilo.border) continue;
      const celda = fila.getCell(c + 1);
      celda.style = estilo;
      if (valor !== null) celda.value = valor;
    }
    fila.commit();
  };

  parentPort!.on("message", async (pedido: Pedido) => {
    if (pedido === "guardar") {
      await corriente.addDrawings(libro.zip, { worksheets: hojas });
      await libro.commit();
      parentPort!.postMessage(libro.stream.read());
    } else if ("nombre" in pedido) agregarHoja(pedido);
    else pedido.forEach(agregarFila);
  });
}

const A4 = 9;
/** Los caracteres que caben a lo ancho con letra legible; una hoja con más columnas sale en varias. */
const MAX_ANCHO = { horizontal: 260, vertical: 180 } as const;
/** Ya repartida, cada una lleva menos columnas y su letra no se achica. */
const REPARTIDA = 0.6;
const EMU_POR_PIXEL = 9525;

function nuevaHoja({ name, anchos, estilos, pagina, pie, filtro, logoEn, workbook }: Hoja): NuevaHoja {
  const { fijas = 0, horizontal } = pagina;
  const ancho = anchos.reduce((suma, suyo) => suma + suyo, 0);
  const cabe = horizontal ? MAX_ANCHO.horizontal : MAX_ANCHO.vertical;
  const hojasAlAncho = ancho <= cabe ? 1 : Math.ceil(ancho / (cabe * REPARTIDA));
  return {
    nombre: name,
    opciones: {
      properties: { defaultColWidth: 9 },
      pageSetup: {
        paperSize: A4,
        orientation: horizontal ? "landscape" : "portrait",
        fitToPage: true,
        fitToWidth: hojasAlAncho,
        ...(hojasAlAncho > 1 && { printTitlesColumn: "A:B" }),
        fitToHeight: 0,
        ...(fijas > 0 && { printTitlesRow: `${fijas}:${fijas}` }),
      },
      headerFooter: { oddFooter: pie },
      views: fijas > 0 ? [{ state: "frozen", ySplit: fijas }] : [],
    },
    columnas: anchos.map((width, c) => ({ width, style: estilos[c] })),
    filtro,
    ...(logoEn !== undefined && { lugarLogo: lugarDelLogo(workbook.logo!, logoEn, anchos) }),
  };
}

/** Con la letra por defecto, cada carácter del ancho de una columna ocupa siete píxeles. */
function lugarDelLogo({ ancho, alto }: Logo, en: number, anchos: readonly number[]): ImagePosition {
  const nativeCol = Math.floor(en);
  const nativeColOff = Math.round((en - nativeCol) * (anchos[nativeCol] ?? 9) * 7 * EMU_POR_PIXEL);
  const tl = { col: en, row: 0, nativeCol, nativeColOff, nativeRow: 0, nativeRowOff: 3 * EMU_POR_PIXEL };
  return { tl, ext: { width: ancho, height: alto } };
}

/** Filas que se envían de una vez. */
const TANDA = 200;

async function enviar({ worksheets }: Libro, pedir: (pedido: Pedido) => void): Promise<void> {
  for (const hoja of worksheets) {
    pedir(nuevaHoja(hoja));
    for (let desde = 1; desde <= hoja.rowCount; desde += TANDA) {
      const filas: FilaNumerada[] = [];
      for (let n = desde; n < desde + TANDA; n++) {
        const fila = hoja.leerFila(n);
        if (fila) filas.push([n, fila]);
      }
      pedir(filas);
      await cederTurno();
    }
  }
  pedir("guardar");
}

export async function bytesDelLibro(libro: Libro): Promise<Uint8Array> {
  const workerData: DatosObrero = { modulo: import.meta.url, company: libro.company, logo: libro.logo };
  const hilo = new Worker(`(${obrero})()`, { eval: true, workerData });
  try {
    const envio = enviar(libro, pedido => hilo.postMessage(pedido));
    const [[bytes]] = await Promise.all([once(hilo, "message"), envio]);
    return bytes;
  } finally {
    void hilo.terminate();
  }
}
