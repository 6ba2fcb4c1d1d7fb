// El expediente de un adicional en un libro que se puede editar: su resumen, su presupuesto y sus sustentos.

import type { ObraInput } from "@marevia/engine/tipos";
import { r2 } from "@marevia/shared/base/round";
import type { Fila } from "@marevia/shared/catalogo";
import { enNoPublico, noPublicoMin } from "@marevia/shared/norma/regimen";
import { porcentaje } from "@marevia/shared/texto/formato-num";
import { conImpuesto } from "@marevia/shared/texto/internacional";
import { type SesionLectura, sesionDeFilas } from "../../../db/filas/lectura";
import type { ObraSesion } from "../../../db/sesion";
import {
  type DatosExpedienteAdicional,
  datosExpedienteAdicional,
  delDocumento,
  partidasNuevas,
  planillaNueva,
  primerAdicional,
} from "../../../servicios/contrato/expediente-adicional";
import { verificacionCgr } from "../../../servicios/contrato/expediente-adicional-verificacion";
import { conMayuscula } from "../../../servicios/contrato/observar";
import { deCodigo, numero, porId, texto } from "../../../servicios/filas";
import { cambioTrasAprobar } from "../../../servicios/presupuesto/presupuesto-adicional-estados";
import type { PresupuestoPropio } from "../../../servicios/presupuesto/presupuesto-adicional-tipos";
import { cabecera, enFormula, filaCab, firmasHoja, fx, montoEn, rotular } from "../basico";
import type { CtxLibro } from "../contexto";
import { type Libro, nombreHoja } from "../documento";
import { estilar, estilarFila, FMT, LETRA } from "../estilos";
import { type ColumnaHoja, doceCifras, type FilaHoja, hoja, type OpcionesHoja, PRIMERA } from "../hoja";
import { libroPolinomica } from "../presupuesto/polinomica";
import { libroPresupuesto } from "../presupuesto/presupuesto";

/**
 * Builds the book for one additional. The summary comes first; the budget, unit price, quantity
 * and duration sheets depend on its having its own calculated budget, and the verification sheet
 * closes the book. The context must bring a session, which is taken as present without checking.
 */
export function libroExpedienteAdicional(c: CtxLibro): void {
  const { libro, ident, opciones, hoy } = c;
  const sesion = c.sesion!;
  // The document chosen in the options wins; if it is blank, the first additional of the work is
  // used, and there may be none.
  const doc = texto(opciones.doc) || primerAdicional(sesion, c.resultado());
  const datos = doc ? datosExpedienteAdicional(sesion, c.resultado(), doc) : null;
  // Without data the book still gets one sheet, which says whether the document was not found or
  // the work has no additionals.
  if (!datos) {
    const h = cabecera(libro, "Expediente del adicional", "Expediente del adicional", ident, [90]);
    const falta = doc
      ? `El documento ${doc} no está en Modificaciones ni tiene su presupuesto propio en Subpresupuestos.`
      : "La obra no tiene adicionales: elija el documento del adicional en Modificaciones o cree su presupuesto propio en Subpresupuestos.";
    rotular(h, PRIMERA, falta, LETRA.dato);
    return;
  }
  hojaResumen(libro, ident, datos);
  const { pp } = datos;
  // Both are needed: r holds the calculated results and input the tables from which the budget
  // sheets are drawn.
  if (pp?.r && pp.input) {
    hojasDelPresupuesto(libro, ident, datos, pp, propiaComoObra(sesion, pp.input));
    hojaAnalisis(libro, ident, datos, pp, sesion);
    hojaMetrados(libro, ident, datos, pp, sesion);
    hojaDuracion(libro, ident, datos);
  }
  hojaVerificacion(libro, ident, datos, sesion, hoy);
}

// ——— Resumen ———

const PCT = "0.00%";

/**
 * The lines are written from top to bottom with a shared row counter. Each one records the address
 * of its cell, and the later formulas use those addresses, so a line has to come after the ones it
 * refers to.
 */
function hojaResumen(libro: Libro, ident: string, d: DatosExpedienteAdicional): void {
  const delTipo = delDocumento(d.tipo);
  const titulo = `Expediente ${delTipo} ${d.doc}: hoja resumen`;
  const h = cabecera(libro, "Resumen del adicional", titulo, ident, [56, 18]);
  filaCab(h, PRIMERA - 1, ["Concepto", "Monto"]);
  const { mc } = d.inc;
  const igv = d.p.igv ?? 0;
  const acumulada = d.acumuladaExacta ?? d.acumulada;
  // The breakdown is shown when both parts are known; with one missing, the total of general
  // expenses stands alone.
  const conDesagregado = d.ggFijos !== null && d.ggVariables !== null;
  const celdas: Record<string, string> = {};
  let n = PRIMERA;
  // Writes a caption in A and its amount in B on the next free row, then moves the counter on.
  // Without a formula the amount is left as a plain figure.
  const linea = (
    clave: string,
    rotulo: string,
    cifra: number | null,
    formula: string | null = null,
    numFmt: string = FMT.num,
  ) => {
    celdas[clave] = `B${n}`;
    rotular(h, n, conImpuesto(rotulo), LETRA.dato);
    montoEn(h, `B${n}`, formula, cifra, numFmt);
    n++;
  };
  linea("cd", "Costo directo", d.cd);
  if (conDesagregado) {
    linea("ggf", "Gastos generales fijos", d.ggFijos);
    linea("ggv", "Gastos generales variables", d.ggVariables);
  }
  // Goes in as a figure even when the fixed and variable parts are listed above; the subtotal adds
  // this line and not those two.
  linea("gg", "Gastos generales", d.gg);
  linea("ut", "Utilidad", d.ut);
  linea("sub", "Subtotal", d.sub, `ROUND(${celdas.cd}+${celdas.gg}+${celdas.ut},2)`);
  // The rate is written inside the formula, so a change to it has to be made there; a missing rate
  // counts as 0.
  linea("igv", `IGV (${porcentaje(igv)})`, d.igv, `ROUND(${celdas.sub}*${enFormula(igv)},2)`);
  linea("tot", `Total ${delTipo}`, d.tot, `ROUND(${celdas.sub}+${celdas.igv},2)`);
  // The counter has already moved on, so the total just written is on n - 1.
  estilarFila(h, n - 1, { font: LETRA.total });
  linea("mc", "Monto del contrato original con IGV (MC)", mc);
  // La incidencia es la de Modificaciones: si el presupuesto propio suma otra cosa, no sale de él.
  const deEste = mc && d.tot !== null && r2((d.tot / mc) * 100) === d.parcial;
  // The data hold percentages as 7.5 and the cell needs 0.075 for its format, hence the division
  // by 100. Rounding the formula to four decimals matches two decimals of a percentage.
  linea(
    "parcial",
    "Incidencia parcial (Anexo 1)",
    d.parcial === null || !mc ? null : d.parcial / 100,
    deEste ? `ROUND(${celdas.tot}/${celdas.mc},4)` : null,
    PCT,
  );
  linea(
    "acumulada",
    `Incidencia acumulada ${d.enTramite ? "(si se aprobara)" : "(hasta este documento)"}`,
    acumulada === null ? null : acumulada / 100,
    null,
    PCT,
  );
  rotular(h, n, `Tramo: ${d.tramo || "—"} · ${d.aprobador || "—"}`, LETRA.dato);
  const cambio = d.pp && cambioTrasAprobar(d.pp);
  // The counter advances before writing, because the line above left it on its own row; the
  // signatures then keep their distance in both cases.
  if (cambio) rotular(h, ++n, `Revisar: ${cambio}`, LETRA.dato);
  firmasHoja(h, n + 3, d.p, ["A", "B"]);
}

// ——— El presupuesto propio, con las hojas del presupuesto de obra ———

/** Las tablas del presupuesto propio, presentadas como las de una obra. */
function propiaComoObra({ nombre }: ObraSesion, input: ObraInput): SesionLectura {
  // Pairs the table names the sheets ask for with the fields of the input. A new sheet that reads
  // another table needs its entry here, or it will find no rows.
  const tablas: Readonly<Record<string, ObraInput[keyof ObraInput]>> = {
    partidas: input.partidas,
    apu: input.apu,
    metrados: input.metrados,
    recursos: input.recursos,
    iu: input.iu,
    gg_desagregado: input.ggDesagregado,
    polinomica: input.polinomica,
    polinomica_mono: input.polinomicaMono,
    reajuste_monomio: input.reajusteMonomios,
    reajuste_indice: input.reajusteIndices,
  };
  // Su total no es el presupuesto de la obra ni la cuantía de la contratación.
  const proyecto = { ...input.proyecto, regimen: "Otro", rotulo_total: "Total del presupuesto adicional" };
  // The project comes from the adapted copy above, and a table without an entry answers with an
  // empty list.
  const filasDe = (tabla: string) => (tabla === "proyecto" ? [proyecto] : (tablas[tabla] ?? []));
  return sesionDeFilas(filasDe as Parameters<typeof sesionDeFilas>[0], nombre);
}

/**
 * Reuses the sheets of the work's budget with the session of the additional, then completes or
 * adjusts what they leave. The caller has to make sure pp.r exists.
 */
function hojasDelPresupuesto(
  libro: Libro,
  ident: string,
  { doc, cd, gg }: DatosExpedienteAdicional,
  pp: PresupuestoPropio,
  lectura: SesionLectura,
): void {
  const r = pp.r!;
  const tipos = new Map(lectura.db.listado("partidas").map(({ id, tipo }) => [id, texto(tipo)]));
  libroPresupuesto(libro, lectura, r, ident, tipos);
  // Has to come after libroPresupuesto, since it checks whether that call already made the sheet.
  // If not, a short one shows how the percentage gives the amount.
  if (!libro.getWorksheet("Gastos generales")) {
    const h = cabecera(libro, "Gastos generales", `Gastos generales del adicional ${doc}`, ident, [56, 18]);
    filaCab(h, PRIMERA - 1, ["Concepto", "Monto"]);
    const origen = pp.ggFuente === "Porcentaje" ? "del subpresupuesto" : "del contrato";
    // Tests whether cost times percentage gives the amount to the cent, as 100,000 × 0.085 gives
    // 8,500.00. When it does not, the amount is written without a formula.
    const cuadra = cd !== null && pp.ggPct !== null && r2(cd * doceCifras(pp.ggPct)) === gg;
    // The formula in the last entry names B6 and B7 directly, so it relies on PRIMERA being 6 and
    // on cost and percentage being the first two entries.
    const filas = [
      ["Costo directo", cd, FMT.num, null],
      [`GG (% del CD, ${origen}: sin desagregado)`, pp.ggPct, "0.0000%", null],
      ["Gastos generales", gg, FMT.num, cuadra ? "ROUND(B6*B7,2)" : null],
    ] as const;
    for (const [i, [rotulo, cifra, numFmt, formula]] of filas.entries()) {
      rotular(h, PRIMERA + i, rotulo, LETRA.dato);
      montoEn(h, `B${PRIMERA + i}`, formula, cifra, numFmt);
    }
  }
  // Su cálculo lista todos los recursos de la obra: aquí van los que usa.
  const conCosto = <F extends { costo: unknown }>(filas: readonly F[]) =>
    filas.filter(({ costo }) => costo !== 0);
  // Filtered in both places, the formula's own rows and the list of inputs, so the two agree on
  // which resources appear. A null cost is different from 0 and stays.
  const polinomica = { ...r.polinomica, filas: conCosto(r.polinomica.filas) };
  libroPolinomica(libro, lectura, { ...r, insumos: conCosto(r.insumos), polinomica }, ident);
  // Looked up by the name it is given for a work; if it was not made there is nothing to rename.
  // The heading in A2 is replaced as well, so that it speaks of the additional.
  const registrada = libro.getWorksheet("Fórmula del contrato");
  if (!registrada) return;
  registrada.name = nombreHoja(libro, "Fórmula registrada");
  registrada.getCell("A2").value = `Fórmula polinómica propia del adicional ${doc} (registrada en Reajuste)`;
}

// ——— Bloques por partida ———

/** Cada partida termina con un total que suma lo suyo, y una fila vacía la separa de la siguiente. */
interface FilaBloque extends FilaHoja {
  /**
   * Marks the heading and the closing total of a block, which the sheet then treats as titles.
   */
  _titulo?: true;
  /** Cuántas filas suma, de las que la preceden. */
  _suma?: number;
}

/**
 * Options shared by the unit price and quantity sheets; the key passed in is the column where each
 * block is added up.
 */
const enBloques = (columna: string): OpcionesHoja => ({
  titulos: fila => fila._titulo === true,
  // The total looks upwards: on row 20 with _suma = 3 it adds rows 17 to 19. Without _suma the row
  // keeps its figure.
  formulaFila: (fila, n, letra) => {
    const { _suma } = fila as FilaBloque;
    if (!_suma) return {};
    const l = letra(columna);
    return { [columna]: fx(`ROUND(SUM(${l}${n - _suma}:${l}${n - 1}),2)`, fila[columna]) };
  },
});

/** Solo se suma con una fórmula lo que da la cifra del cálculo. */
const sumaExacta = (sumandos: readonly (number | null)[], total: number | null): number | undefined => {
  // Nulls count as 0 in the sum, but one is enough to rule the formula out. 1.50 and 2.25 against
  // a total of 3.75 return 2, the number of rows to add; against 3.76, or with an empty list, the
  // result is undefined.
  const todos = sumandos.every(x => x !== null);
  const suma = r2(sumandos.reduce<number>((s, x) => s + (x ?? 0), 0));
  return todos && sumandos.length > 0 && suma === total ? sumandos.length : undefined;
};

/**
 * It is both the caption of the closing row and the mark by which its format is changed later.
 */
const PRECIO_UNITARIO = "Precio unitario";
/**
 * The partial amount has to remain seventh, since the price format is applied to column G by
 * letter.
 */
const COLUMNAS_APU: readonly ColumnaHoja[] = [
  { clave: "rec", titulo: "Recurso", ancho: 12 },
  { clave: "desc", titulo: "Descripción", ancho: 40 },
  { clave: "und", titulo: "Und.", ancho: 8 },
  { clave: "cuad", titulo: "Cuadrilla", ancho: 12, tipo: "num4" },
  { clave: "aporte", titulo: "Cantidad", ancho: 12, tipo: "num4" },
  { clave: "precio", titulo: "Precio", ancho: 12, tipo: "num" },
  { clave: "parcial", titulo: "Parcial", ancho: 14, tipo: "num4" },
];

/**
 * One block for each new item: heading, resource lines, unit price and an empty row.
 */
function hojaAnalisis(
  libro: Libro,
  ident: string,
  d: DatosExpedienteAdicional,
  pp: PresupuestoPropio,
  { db }: ObraSesion,
): void {
  // Calculated lines are looked up by id. The recorded table decides which lines an item has and
  // gives resource and crew, while description, quantity, price and partial come from the
  // calculation.
  const calculadas = porId(pp.r!.apu);
  const filas = partidasNuevas(d).flatMap(({ item, cod, desc, und, pu }): FilaBloque[] => {
    const lineas = deCodigo<Readonly<Fila<"apu">>>(db.listado("apu"), "par", cod).map(({ id, rec, cuad }) => {
      const { desc, und, aporte, precio, parcial } = calculadas.get(id) ?? {};
      return { rec, desc, und, cuad, aporte, precio, parcial: numero(parcial) };
    });
    const partida = `${item ? `${item} · ` : ""}${desc} (${und})`;
    const _suma = sumaExacta(
      lineas.map(({ parcial }) => parcial),
      pu,
    );
    // The lines must stay right above the price, because _suma counts rows upwards from it; a row
    // placed in between would push the first line out of the sum.
    return [
      { rec: cod, desc: partida, _titulo: true },
      ...lineas,
      { desc: PRECIO_UNITARIO, parcial: pu, _titulo: true, _suma },
      {},
    ];
  });
  const titulo = `APU de las partidas nuevas del adicional ${d.doc}`;
  const h = hoja(libro, "APU", titulo, ident, COLUMNAS_APU, filas, enBloques("parcial"));
  // Los parciales llevan cuatro decimales; el precio, los del dinero.
  filas.forEach(({ desc }, i) => {
    // The index in filas leads to the sheet row because the blocks, empty rows included, are
    // written one after another from PRIMERA.
    if (desc === PRECIO_UNITARIO) estilar(h.getCell(`G${PRIMERA + i}`), { numFmt: FMT.num });
  });
}

const COLUMNAS_METRADOS: readonly ColumnaHoja[] = [
  { clave: "par", titulo: "Partida", ancho: 12 },
  { clave: "elem", titulo: "Elemento / eje", ancho: 34 },
  { clave: "metodo", titulo: "Método", ancho: 12 },
  { clave: "veces", titulo: "Veces", ancho: 10, tipo: "num" },
  { clave: "largo", titulo: "Largo", ancho: 10, tipo: "num" },
  { clave: "ancho", titulo: "Ancho", ancho: 10, tipo: "num" },
  { clave: "alto", titulo: "Alto", ancho: 10, tipo: "num" },
  { clave: "cdir", titulo: "Cantidad directa", ancho: 14, tipo: "num" },
  { clave: "metrado", titulo: "Metrado", ancho: 14, tipo: "num" },
];

/**
 * Follows the same block scheme as the unit prices, but without a heading row: the total closes
 * each item and carries its code.
 */
function hojaMetrados(
  libro: Libro,
  ident: string,
  d: DatosExpedienteAdicional,
  pp: PresupuestoPropio,
  sesion: ObraSesion,
): void {
  const filas = partidasNuevas(d).flatMap(({ cod, und, met }): FilaBloque[] => {
    const suyas = planillaNueva(sesion, pp, cod);
    // An item without measurement rows is labelled as a direct quantity. sumaExacta then gets an
    // empty list, so its figure goes in without a formula.
    const rotulo = suyas.length > 0 ? `Total (${und})` : `Metrado directo (${und})`;
    const _suma = sumaExacta(
      suyas.map(({ metrado }) => metrado),
      met,
    );
    return [
      ...suyas.map(fila => ({ ...fila })),
      { par: cod, elem: rotulo, metrado: met, _titulo: true, _suma },
      {},
    ];
  });
  const titulo = `Planilla de metrados del adicional ${d.doc}`;
  hoja(libro, "Metrados", titulo, ident, COLUMNAS_METRADOS, filas, enBloques("metrado"));
}

// ——— Duración y verificación ———

const COLUMNAS_DURACION: readonly ColumnaHoja[] = [
  { clave: "cod", titulo: "Código", ancho: 12 },
  { clave: "desc", titulo: "Partida", ancho: 40 },
  { clave: "und", titulo: "Und.", ancho: 8 },
  { clave: "met", titulo: "Metrado", ancho: 14, tipo: "num" },
  { clave: "rend", titulo: "Rendimiento (und/día)", ancho: 16, tipo: "num" },
  { clave: "cuadrillas", titulo: "Cuadrillas", ancho: 12, tipo: "int" },
  { clave: "dias", titulo: "Días", ancho: 10, tipo: "int" },
];

function hojaDuracion(libro: Libro, ident: string, d: DatosExpedienteAdicional): void {
  // The crew count is set to 1 for each item, but it takes part in the formula, so changing it in
  // the sheet recalculates the days.
  const filas = partidasNuevas(d).map(({ cod, desc, und, met, rend, dias }) => ({
    ...{ cod, desc, und, met, rend, dias },
    cuadrillas: 1,
  }));
  const titulo = `Cuadro de duración por partida del adicional ${d.doc}`;
  const h = hoja(libro, "Duración", titulo, ident, COLUMNAS_DURACION, filas, {
    formulaFila: ({ dias }, n) => {
      // D is the quantity, E the output per day and F the crews, according to the order of
      // COLUMNAS_DURACION.
      const cociente = `D${n}/(E${n}*F${n})`;
      // Rounds up by comparing: 22 ÷ 10 rounds to 2, which is below 2.2, so it becomes 3; 25 ÷ 10
      // already rounds to 3, and 20 ÷ 10 stays at 2.
      const entero = `ROUND(${cociente},0)`;
      // Items whose days could not be calculated get no formula, which keeps a missing output from
      // turning into a division error.
      return dias === null ? {} : { dias: fx(`IF(${entero}<${cociente},${entero}+1,${entero})`, dias) };
    },
  });
  const nota = "Días = metrado ÷ (rendimiento × cuadrillas), al entero superior.";
  rotular(h, PRIMERA + filas.length + 1, nota, LETRA.nota);
}

const COLUMNAS_VERIFICACION: readonly ColumnaHoja[] = [
  { clave: "n", titulo: "N°", ancho: 8 },
  { clave: "item", titulo: "Ítem", ancho: 70 },
  { clave: "estado", titulo: "Estado", ancho: 60 },
];

/**
 * Prints the checklist for the document as of the given day. When there is none, the sheet is
 * still made, with a title that refers to the contract and a single row that explains it.
 */
function hojaVerificacion(
  libro: Libro,
  ident: string,
  datos: DatosExpedienteAdicional,
  sesion: ObraSesion,
  hoy: string,
): void {
  const lista = verificacionCgr(sesion, datos, hoy);
  const titulo = lista?.titulo ?? `Hoja de verificación (${noPublicoMin(datos.p)}: según contrato)`;
  const segunContrato = `${conMayuscula(enNoPublico(datos.p))} el expediente del adicional es el que pida el contrato.`;
  const items = lista?.items ?? [{ n: "", item: segunContrato, estado: "" }];
  hoja(libro, "Verificación CGR", titulo, ident, COLUMNAS_VERIFICACION, items);
}
