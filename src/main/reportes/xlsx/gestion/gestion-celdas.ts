// Cómo se escriben los registros de la gestión de obra en una hoja: títulos, formatos, fechas y referencias.
import { type DocumentoGestion, porId } from "@marevia/shared/gestion/modelo";
import { esFecha } from "@marevia/shared/gestion/modelo-lectores";
import type { TablaG } from "@marevia/shared/gestion/modelo-tablas";
import { texto } from "../../../servicios/filas";
import { type Estilo, Fila, type Hoja, type Libro, letraDe, type ValorCelda } from "../documento";
import { BORDE, FMT, LETRA, RELLENO } from "../estilos";
import { doceCifras } from "../hoja";

/**
 * A column reads the field `clave` from each record and shows `titulo` exactly as given, so any
 * change of currency in the title has to happen before it gets here.
 */
export interface ColumnaColeccion {
  readonly clave: string;
  readonly titulo: string;
  /**
   * Applies to cells whose value is a number and that bring no format of their own; a text in the
   * same column ignores it.
   */
  readonly formato?: string;
}

// ——— Títulos y formatos ———

export const ROTULOS_GESTION: Readonly<Record<string, string>> = {
  id: "Id",
  codigo: "Código",
  nombre: "Nombre",
  sector: "Sector",
  especialidad: "Especialidad",
  funcion: "Función",
  estado: "Estado",
  observacion: "Observación",
  avanceDuracion: "Avance por duración",
  cantidad: "Cantidad",
  desde: "Desde",
  duracion: "Duración (días)",
  finReal: "Fin real",
  frente: "Frente",
  inicioReal: "Inicio real",
  minutoInicio: "Minuto de inicio",
  minutoFin: "Minuto de fin",
  orden: "Orden",
  padre: "Resumen superior",
  partida: "Partida",
  predecesoras: "Predecesoras",
  projectUID: "UID de MS Project",
  responsable: "Responsable",
  restante: "Restante",
  resumen: "Es resumen",
  sinRestriccion: "Sin restricciones",
  unidad: "Unidad",
  actividad: "Actividad",
  detalle: "Detalle",
  sobre: "Sobre qué",
  evidencia: "Evidencia",
  fechaCierre: "Fecha de cierre",
  hasta: "Hasta",
  tipo: "Tipo",
  autor: "Autor",
  fechaCompromiso: "Fecha del compromiso",
  inicio: "Inicio",
  fin: "Fin",
  ppc: "PPC",
  accion: "Acción",
  aceptacion: "Aceptación",
  causa: "Causa",
  criterio: "Criterio",
  semana: "Semana",
  minimo: "Mínimo",
  ubicacion: "Ubicación",
  almacen: "Almacén",
  material: "Material",
  documento: "Documento",
  precio: "Precio (S/)",
  proveedor: "Proveedor",
  requerimiento: "Requerimiento",
  cotizacion: "Cotización",
  avanceExportado: "Avance enviado al presupuesto",
  compromiso: "Compromiso",
  confirmadoEn: "Confirmado el",
  equipo: "Equipo",
  fecha: "Fecha",
  horas: "Horas",
  horasEquipo: "Horas de equipo",
  referenciaAvance: "Avance vinculado",
  referencia: "Referencia",
  revision: "Revisión",
  avance: "Avance",
  pagado: "Pagado",
  compra: "Orden de compra",
  destino: "Destino",
  reserva: "Reserva",
  valor: "Valor (S/)",
  cancelada: "Cancelada",
  usada: "Usada",
  reservado: "Reservado",
  disponible: "Disponible",
  promedio: "Costo promedio (S/)",
  adelanto: "Adelanto N°",
  huella: "Huella",
  planAntes: "Plan antes",
  planDespues: "Plan después",
  alerta: "Alerta",
  correccion: "Corrección",
  temprano: "Inicio temprano (día)",
  tardio: "Inicio tardío (día)",
  holgura: "Holgura (días)",
  critica: "Crítica",
  edt: "EDT",
  nivel: "Nivel",
  cronograma: "Cronograma",
};

/**
 * Two decimals are always written and up to four when the quantity has them: 2 shows as 2.00 and
 * 1.2345 keeps its four.
 */
const FMT_CANTIDAD = "#,##0.00##";
/**
 * The key is the visible title in soles, not the field name, so renaming a title here or in the
 * title tables loses its format. The two percentages differ: Desviación multiplies by 100 (0.05
 * shows as 5.00%), while PPC just appends the sign to a figure that is already a percentage (85
 * shows as 85.00 %).
 */
const FORMATOS_GESTION: Readonly<Record<string, string>> = {
  Desviación: "0.00%",
  PPC: '0.00" %"',
  "Costo promedio (S/)": FMT_CANTIDAD,
  "Duración (días)": "#,##0.##",
  ...Object.fromEntries(
    [
      ...["Cantidad", "Reservado", "Disponible", "Entrada", "Salida", "Saldo", "Contrato vigente"],
      ...["Programado al corte", "Requerido", "Comprado", "Recibido", "Consumido"],
    ].map(titulo => [titulo, FMT_CANTIDAD]),
  ),
};
/**
 * An exact title wins over the "(S/)" rule, which is why "Costo promedio (S/)" shows up to four
 * decimals and "Precio (S/)" two. It must receive the title before its currency is changed, or
 * neither rule would find it.
 */
export const formatoDe = (titulo: string): string | undefined =>
  FORMATOS_GESTION[titulo] ?? (titulo.includes("(S/)") ? "#,##0.00" : undefined);

// ——— Valores ———

const MAX_TEXTO = 32_000;
const FMT_MOMENTO = "dd/mm/yyyy hh:mm";
/**
 * A cell holds a date without a time zone, so the instant itself is moved five hours back and its
 * UTC fields then read as Lima time.
 */
const A_LIMA_MS = -5 * 3_600_000;

/**
 * `formato` comes with dates and instants, whose value needs it to be read; for the rest the
 * column decides.
 */
export interface CeldaGestion {
  readonly valor: ValorCelda;
  readonly formato?: string;
}

/**
 * Turns any stored value into something a cell accepts. The order matters: dates are tried before
 * plain text, and whatever looks like a date but is not one falls through and is kept as written,
 * as "2026-02-30" does.
 */
export function celdaGestion(dato: unknown): CeldaGestion {
  if (typeof dato === "boolean") return { valor: dato ? "Sí" : "No" };
  // A number that is not finite leaves an empty text; the others lose their binary noise, so 0.1 +
  // 0.2 is written as 0.3.
  if (typeof dato === "number") return { valor: Number.isFinite(dato) ? doceCifras(dato) : "" };
  if (dato === null || dato === undefined) return { valor: "" };
  // Midnight is fixed in UTC so that the day does not depend on the time zone of the machine that
  // writes the book.
  if (esFecha(dato)) return { valor: new Date(`${dato}T00:00:00Z`), formato: FMT.fecha };
  // The pattern looks at the beginning of the text and Date.parse has the last word; if it rejects
  // the text, the cell keeps it as text.
  if (typeof dato === "string" && /^\d{4}-\d{2}-\d{2}T\d{2}:\d{2}/.test(dato)) {
    const instante = Date.parse(dato);
    if (!Number.isNaN(instante)) return { valor: new Date(instante + A_LIMA_MS), formato: FMT_MOMENTO };
  }
  const escrito = typeof dato === "string" ? dato : JSON.stringify(dato);
  if (escrito.length <= MAX_TEXTO) return { valor: escrito };
  // The cut stays below the 32,767 characters a cell admits and leaves room for the note, which
  // gives the full length: a text of 32,001 keeps its first 32,000.
  return { valor: `${escrito.slice(0, MAX_TEXTO)} …[recortado: ${escrito.length} caracteres]` };
}

// ——— Referencias ———

type ConNombre = { readonly id: string } & Readonly<Record<string, unknown>>;
type Coleccion = TablaG | "reservas";

/**
 * Which collection holds the id kept in each field. `rotulo` also looks up `actividad`,
 * `material`, `requerimiento` and `semana` here without checking that they exist, so those entries
 * cannot be removed on their own.
 */
const REFERENCIAS: Readonly<Record<string, Coleccion>> = {
  almacen: "almacenes",
  destino: "almacenes",
  material: "materiales",
  actividad: "actividades",
  padre: "actividades",
  frente: "frentes",
  responsable: "personas",
  requerimiento: "requerimientos",
  cotizacion: "cotizaciones",
  compra: "compras",
  reserva: "reservas",
  compromiso: "compromisos",
  semana: "semanas",
  equipo: "equipos",
  subcontrato: "subcontratos",
};

/**
 * Lowercase or numeric groups joined by hyphens: "f-01" matches and is left out of the label,
 * while "F1" and "A01" do not match and are shown.
 */
const CLAVE_INTERNA = /^[a-z0-9]+(-[a-z0-9]+)+$/;
/**
 * These collections are named after the material and activity they refer to when they have no code
 * or name to show.
 */
const PEDIDOS: Readonly<Partial<Record<Coleccion, string>>> = {
  requerimientos: "Requerimiento",
  reservas: "Reserva",
  necesidades: "Necesidad",
};

/** El registro como lo nombraría una persona; su id si no hay cómo. */
function rotulo(g: DocumentoGestion, coleccion: Coleccion, id: string, nivel = 0): string {
  // A reference to a record that no longer exists gives back the id, so the cell still says what
  // was stored.
  const registro = porId<ConNombre>(g[coleccion] as unknown as readonly ConNombre[]).get(id);
  if (!registro) return id;
  const codigo = texto(registro.codigo);
  // The set avoids repeating a code that equals the name, and the filter drops whichever is empty:
  // "CEM" and "Cemento" give "CEM Cemento".
  const partes = new Set([CLAVE_INTERNA.test(codigo) ? "" : codigo, texto(registro.nombre)].filter(Boolean));
  if (partes.size > 0) return [...partes].join(" ");
  // Stops the chain of references, which could otherwise go round forever. A purchase without a
  // document reaches its request at level 1 and the material of that request at level 2, where a
  // code or a name still serves but no further reference is followed.
  if (nivel > 1) return id;
  // An empty field gives an empty text instead of a lookup, which lets the callers below drop that
  // part.
  const de = (campo: string): string => {
    const suyo = texto(registro[campo]);
    return suyo && rotulo(g, REFERENCIAS[campo]!, suyo, nivel + 1);
  };
  const pedido = PEDIDOS[coleccion];
  if (pedido) {
    const actividad = de("actividad");
    // With both references it reads "Requerimiento de CEM Cemento para A01 Losa"; without an
    // activity the part from "para" on disappears.
    return `${pedido} de ${de("material") || "material"}${actividad && ` para ${actividad}`}`;
  }
  if (coleccion === "compras")
    return texto(registro.documento) || `Orden de compra de ${de("requerimiento")}`;
  // Any other collection finds nothing in this table and ends up with its id, as does a record
  // whose parts are all empty.
  const campos = {
    cotizaciones: [texto(registro.proveedor), texto(registro.documento)],
    compromisos: [de("semana"), de("actividad")],
  }[coleccion as string];
  return campos?.filter(Boolean).join(" · ") || id;
}

/**
 * Replaces an id with its label when the field is a known reference; other fields, empty texts and
 * values that are not text come back unchanged. Checking own keys keeps a field called like an
 * inherited property of objects from passing as a reference.
 */
export function etiquetaGestion(g: DocumentoGestion, clave: string, valor: unknown): unknown {
  const coleccion = Object.hasOwn(REFERENCIAS, clave) ? REFERENCIAS[clave] : undefined;
  return coleccion && typeof valor === "string" && valor !== "" ? rotulo(g, coleccion, valor) : valor;
}

// ——— La hoja ———

const ANCHO = 25;
const titulo = (horizontal: "left" | "right"): Estilo => ({
  font: LETRA.columnas,
  fill: RELLENO.columnas,
  border: BORDE.cierre,
  alignment: { horizontal, vertical: "middle" },
});
const TITULO = { texto: titulo("left"), cifras: titulo("right") } as const;

/** Se sabe por lo primero que trae. */
const esDeCifras = (registros: readonly object[], clave: string): boolean => {
  const valores = registros as readonly Readonly<Record<string, unknown>>[];
  // Null, undefined and empty text are skipped, but a zero counts as a figure: a column with null
  // and then 0 is numeric. With no value at all it is treated as text.
  return typeof valores.find(r => (r[clave] ?? "") !== "")?.[clave] === "number";
};

/** Una fila de títulos y una por registro. */
export function hojaColeccion(
  libro: Libro,
  nombre: string,
  columnas: readonly ColumnaColeccion[],
  registros: readonly object[],
  transformar: (clave: string, valor: unknown) => unknown = (_, valor) => valor,
): Hoja {
  const titulos = columnas.length > 0 ? columnas.map(({ titulo }) => titulo) : ["Sin registros"];
  const anchos = titulos.map(() => ANCHO);
  const hoja = libro.addWorksheet(nombre, anchos, { horizontal: true, fijas: 1 });
  hoja.setRow(
    1,
    new Fila(
      titulos,
      titulos.map((_, i) => {
        // There is no column behind the "Sin registros" title, so it takes the text style.
        const columna = columnas[i];
        return columna && esDeCifras(registros, columna.clave) ? TITULO.cifras : TITULO.texto;
      }),
      20,
    ),
  );
  if (columnas.length === 0) return hoja;
  // Cells with the same format share one style object, so a style must be replaced, not modified
  // in place.
  const estilos = new Map<string | undefined, Estilo>();
  const estiloDe = (formato?: string): Estilo => {
    let estilo = estilos.get(formato);
    if (!estilo) {
      // Una fecha va como un texto: a la derecha se pegaría a la columna siguiente.
      const alignment = formato?.startsWith("dd/") ? { horizontal: "left" as const } : undefined;
      estilo = { font: LETRA.dato, ...(formato && { numFmt: formato }), ...(alignment && { alignment }) };
      estilos.set(formato, estilo);
    }
    return estilo;
  };
  // `n` is the row number in the sheet, and the titles take row 1, so row 2 corresponds to record
  // 0.
  hoja.ponerTabla(2, registros.length, n => {
    const registro = registros[n - 2] as Readonly<Record<string, unknown>>;
    const celdas = columnas.map(({ clave, formato }) => {
      // The reference is resolved before the cell is built, so a label goes through the same
      // length limit as any other text.
      const celda = celdaGestion(transformar(clave, registro[clave]));
      return { ...celda, formato: celda.formato ?? (typeof celda.valor === "number" ? formato : undefined) };
    });
    return new Fila(
      celdas.map(({ valor }) => valor),
      celdas.map(({ formato }) => estiloDe(formato)),
    );
  });
  // Covers the titles and the records: four columns with three records give A1:D4.
  hoja.filtro = `A1:${letraDe(columnas.length)}${registros.length + 1}`;
  return hoja;
}
