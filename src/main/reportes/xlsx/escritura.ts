// Del documento a los bytes de su archivo XLSX.
import { once } from "node:events";
import { Worker } from "node:worker_threads";
import type { AddWorksheetOptions, AutoFilter, Column, ImagePosition } from "exceljs";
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
type Enviada = Pick<Fila, "height" | "combinadas"> & {
  n: number;
  valores: Exclude<ValorCelda, Date>[];
  /** El lugar de su lista entre las que ya se enviaron. */
  estilos: number;
};
interface Tanda {
  /** Las listas que no se habían enviado. */
  estilos: (readonly Estilo[])[];
  filas: Enviada[];
}
/** Una tanda va como texto: copiar sus objetos al otro hilo detendría las ventanas. */
type Pedido = NuevaHoja | { tanda: string } | "guardar";

/**
 * Corre en un hilo propio: solo cargar la biblioteca ya detendría las ventanas. Se envía como texto, así que no
 * puede usar nada de fuera.
 */
async function obrero(): Promise<void> {
  const { parentPort, workerData } = process.getBuiltinModule("node:worker_threads");
  const { createRequire } = process.getBuiltinModule("node:module");
  const { on } = process.getBuiltinModule("node:events");
  const { setImmediate } = process.getBuiltinModule("node:timers/promises");
  const { modulo, company, logo }: DatosObrero = workerData;
  const pedirModulo = createRequire(modulo);
  const { Workbook, stream }: typeof import("exceljs") = pedirModulo("exceljs");
  const { xmlEncode } = pedirModulo("exceljs/lib/utils/utils");

  // Con todas las celdas en memoria, un libro grande agota la del programa entero: las filas se escriben según
  // llegan. Ese escritor no sabe de logos ni de la empresa; lo hacen, en su archivo, las partes del corriente.
  // biome-ignore-start lint/suspicious/noExplicitAny: la biblioteca no declara estas partes.
  const corriente: any = new Workbook().xlsx;
  const libro: any = new stream.xlsx.WorkbookWriter({
    useStyles: true,
    useSharedStrings: true,
    zip: { zlib: { level: 4 } },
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
    hoja._writeColumns();
    hoja._writeOpenSheetData();
    hoja.startedData = true;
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
  /** Lo que va dentro de una celda, con el atributo que dice de qué clase es. */
  const contenido = (valor: Exclude<ValorCelda, Date>): readonly [clase: string, xml: string] | null => {
    if (valor !== null && typeof valor === "object") {
      const { formula } = valor;
      const result = dato(valor.result);
      if (formula.length > MAX_FORMULA) return contenido(result ?? null);
      const f = `<f>${xmlEncode(formula)}</f>`;
      if (result === undefined) return ["", f];
      return typeof result === "number"
        ? ["", `${f}<v>${result}</v>`]
        : [' t="str"', `${f}<v>${xmlEncode(result)}</v>`];
    }
    const suyo = dato(valor ?? undefined);
    if (suyo === undefined) return null;
    return typeof suyo === "number"
      ? ["", `<v>${suyo}</v>`]
      : [' t="s"', `<v>${libro.sharedStrings.add(suyo)}</v>`];
  };

  const listas: Tanda["estilos"] = [];
  const SIN_ESTILO: Estilo = {};
  /** Escrita aquí: la biblioteca haría un objeto de cada celda, y en un libro grande son un millón. */
  const textoFila = ({ n, valores, estilos: lista, height, combinadas }: Enviada): string => {
    const estilos = listas[lista]!;
    const [desde, hasta] = combinadas ?? [0, 0];
    const direccion = (c: number) => `${hoja.getColumn(c).letter}${n}`;
    if (combinadas) hoja._merges.push(`${direccion(desde)}:${direccion(hasta)}`);
    const columnas: number[] = [];
    let celdas = "";
    let conDatos = desde < hasta;
    for (let c = 1; c <= Math.max(valores.length, estilos.length, hasta); c++) {
      const dentro = contenido(valores[c - 1] ?? null);
      let estilo = estilos[c - 1] ?? SIN_ESTILO;
      // Sin fondo ni borde no se vería, y son casi la mitad: basta el estilo de su columna. Las que cubre una
      // combinada sí van, con el de la primera.
      if (!dentro && !estilo.fill && !estilo.border) {
        if (c < desde || c > hasta) continue;
        estilo = hoja.getColumn(desde).style;
      }
      const id = libro.styles.addStyleModel(estilo);
      const [clase, xml] = dentro ?? ["", ""];
      celdas += `<c r="${direccion(c)}"${id ? ` s="${id}"` : ""}${clase}${xml ? `>${xml}</c>` : "/>"}`;
      columnas.push(c);
      conDatos ||= dentro !== null;
    }
    if (!conDatos && !height) return "";
    const alto = height ? ` ht="${height}" customHeight="1"` : "";
    const tramo = columnas.length > 0 ? ` spans="${columnas[0]}:${columnas.at(-1)}"` : "";
    return `<row r="${n}"${alto}${tramo} x14ac:dyDescent="0.25">${celdas}</row>`;
  };
  const agregarFilas = ({ estilos, filas }: Tanda) => {
    listas.push(...estilos);
    hoja._write(filas.map(textoFila).join(""));
  };

  // Entre una tanda y otra se sigue comprimiendo lo anterior.
  for await (const [pedido] of on(parentPort!, "message") as AsyncIterable<[Pedido]>) {
    if (pedido === "guardar") break;
    if ("nombre" in pedido) agregarHoja(pedido);
    else agregarFilas(JSON.parse(pedido.tanda));
    await setImmediate();
  }
  await corriente.addDrawings(libro.zip, { worksheets: hojas });
  await libro.commit();
  parentPort!.postMessage(libro.stream.read());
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
const DIA_MS = 86_400_000;
/** El día 25 569 de la hoja de cálculo es el primero de 1970. */
const sinFecha = (valor: ValorCelda) => (valor instanceof Date ? 25_569 + valor.getTime() / DIA_MS : valor);

async function enviar({ worksheets }: Libro, pedir: (pedido: Pedido) => void): Promise<void> {
  const lugares = new Map<readonly Estilo[], number>();
  for (const hoja of worksheets) {
    pedir(nuevaHoja(hoja));
    for (let desde = 1; desde <= hoja.rowCount; desde += TANDA) {
      const tanda: Tanda = { estilos: [], filas: [] };
      for (let n = desde; n < desde + TANDA; n++) {
        const fila = hoja.leerFila(n);
        if (!fila) continue;
        const { valores, estilos, height, combinadas } = fila;
        if (!lugares.has(estilos)) {
          lugares.set(estilos, lugares.size);
          tanda.estilos.push(estilos);
        }
        const lista = lugares.get(estilos)!;
        tanda.filas.push({ n, valores: valores.map(sinFecha), estilos: lista, height, combinadas });
      }
      pedir({ tanda: JSON.stringify(tanda) });
      await cederTurno();
    }
  }
  pedir("guardar");
}

/**
 * `armar` pone sus hojas y empieza a correr enseguida: mientras, el hilo que escribe carga la biblioteca, que
 * tarda casi lo mismo.
 */
export async function bytesDelLibro(libro: Libro, armar?: () => unknown): Promise<Uint8Array> {
  const workerData: DatosObrero = { modulo: import.meta.url, company: libro.company, logo: libro.logo };
  const hilo = new Worker(`(${obrero})()`, { eval: true, workerData });
  try {
    const armarYEnviar = async () => {
      await armar?.();
      await enviar(libro, pedido => hilo.postMessage(pedido));
    };
    const [[bytes]] = await Promise.all([once(hilo, "message"), armarYEnviar()]);
    return bytes;
  } finally {
    void hilo.terminate();
  }
}
