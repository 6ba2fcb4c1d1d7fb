// El libro de las planillas de metrados: cada cantidad es una fórmula sobre las celdas de su fila.
import { clave, numero, texto } from "@marevia/shared/base/leer";
import { r2 } from "@marevia/shared/base/round";
import { rotuloSubpresupuesto } from "@marevia/shared/metrados/metrados-importar";
import { factorUnidadAcero } from "@marevia/shared/metrados/metrados-planilla";
import type { SesionLectura } from "../../../db/filas/lectura";
import type { NodoMetrados } from "../../../servicios/metrados/metrados-arbol";
import {
  esResta,
  type FilaVistaPlanilla,
  type PlanillaPartida,
} from "../../../servicios/metrados/metrados-vista";
import { TITULOS_XLSX } from "../../claves";
import { type ModeloMetrados, planillasDeAcero, usaMetd } from "../../informes/metrados/metrados-modelo";
import { METRADO_DIRECTO } from "../../informes/metrados/metrados-piezas";
import { cabecera, filaCab } from "../basico";
import type { CtxLibro } from "../contexto";
import type { Libro, ValorCelda } from "../documento";
import { FMT } from "../estilos";
import { doceCifras, PRIMERA } from "../hoja";
import { hojaMetrados } from "../relaciones";
import { hojaAcero } from "./metrados-acero";
import {
  CONTEO,
  conFormula,
  EscritorFilas,
  type Factor,
  MEDIDA,
  productoDe,
  REVISAR,
} from "./metrados-celdas";

/**
 * Without a metrados model in the context, the workbook falls back to the simple sheet of
 * hojaMetrados.
 */
export function libroMetrados(c: CtxLibro): void {
  const modelo = c.metrados?.();
  if (modelo) libroPlanilla(c.libro, modelo, c.ident, c.lectura);
  else hojaMetrados(c);
}

function libroPlanilla(libro: Libro, modelo: ModeloMetrados, ident: string, { db }: SesionLectura): void {
  // The names are keyed by clave because queEmpieza looks them up with the same normalised key.
  const subps = db.listado("subpresupuestos").map(({ cod, desc }) => [clave(cod), texto(desc)] as const);
  hojaPlanilla(libro, modelo, ident, new Map(subps));
  // The steel sheet exists just when some partida has a bar schedule; it sits between the other
  // two.
  if (planillasDeAcero(modelo, null).length > 0) hojaAcero(libro, modelo, ident);
  hojaResumen(libro, modelo, ident, new Map(subps));
}

// ——— Planilla ———

const COLUMNAS = [
  ["Ítem", 10],
  ["Descripción", 50],
  ["Und.", 7],
  ["N° veces", 8, CONTEO],
  ["Largo", 9, MEDIDA],
  ["Ancho", 9, MEDIDA],
  ["Alto", 9, MEDIDA],
  ["Cantidad", 10, MEDIDA],
  ["kg/m", 9, "General"],
  ["Factor", 8, CONTEO],
  ["Parcial", 12, MEDIDA],
  ["Total", 13, MEDIDA],
  ["Plano / sustento", 18],
  ["Especialidad", 18],
] as const satisfies readonly (readonly [titulo: string, ancho: number, formato?: string])[];

type Celdas = {
  [L in "A" | "B" | "C" | "D" | "E" | "F" | "G" | "H" | "I" | "J" | "K" | "L" | "M" | "N"]?: ValorCelda;
};
/**
 * The letters follow the order of COLUMNAS, one for each of its 14 entries. Adding or moving a
 * column means changing both, and the letters written into the formulas as well.
 */
const LETRAS = [..."ABCDEFGHIJKLMN"] as (keyof Celdas)[];
const enFila = (celdas: Celdas): ValorCelda[] => LETRAS.map(letra => celdas[letra] ?? null);

/**
 * Null stays null, so a measure left blank can be told from a 0 and kept out of the product.
 */
const dato = (valor: unknown): number | null => {
  const n = numero(valor);
  return n === null ? null : doceCifras(n);
};
/**
 * Reads a cell as SUM would: a formula counts by its result, and text such as REVISAR or an empty
 * cell counts 0.
 */
const valorDe = (celda: ValorCelda | undefined): number => {
  const valor = typeof celda === "object" && celda !== null && "formula" in celda ? celda.result : celda;
  return typeof valor === "number" ? valor : 0;
};

/**
 * A link waiting for its target: the sheet row that shows it, the key of the partida it copies and
 * the quantity to store as the formula's result.
 */
interface Vinculo {
  readonly fila: number;
  readonly cod: string;
  readonly total: number;
}

/** Cada subpresupuesto vuelve a numerar sus ítems desde 01: dice cuál empieza con ese nodo. `subps` da sus nombres. */
function queEmpieza(subps: ReadonlyMap<string, string>): (nodo: NodoMetrados) => string | null {
  // The last key seen is kept between calls, so nodes must be passed once and in order, and every
  // sheet needs a function of its own.
  let anterior = "";
  return ({ subp }) => {
    if (clave(subp) === anterior) return null;
    anterior = clave(subp);
    return rotuloSubpresupuesto(texto(subp) || "(sin asignar)", subps.get(anterior) ?? "");
  };
}

function hojaPlanilla(
  libro: Libro,
  modelo: ModeloMetrados,
  ident: string,
  subps: ReadonlyMap<string, string>,
): void {
  const anchos = COLUMNAS.map(([, ancho]) => ancho);
  const h = cabecera(libro, "Planilla", TITULOS_XLSX.metrados, ident, anchos, {
    horizontal: true,
    fijas: PRIMERA - 1,
  });
  filaCab(
    h,
    PRIMERA - 1,
    COLUMNAS.map(([titulo]) => titulo),
    [0, 1, 2, 12, 13],
  );
  const escritor = new EscritorFilas(
    h,
    COLUMNAS.map(([, , formato]) => formato),
    1,
  );
  // Sheet row of each partida by its key, for the links to point at.
  const totales = new Map<string, number>();
  const vinculos: Vinculo[] = [];
  let n = PRIMERA;
  const rotuloDe = queEmpieza(subps);
  for (const nodo of modelo.nodos) {
    const { item: A, desc: B, esp: N } = nodo;
    const rotulo = rotuloDe(nodo);
    if (rotulo) escritor.escribir(n++, "titulo", enFila({ B: rotulo }));
    if (nodo.tipo === "Título") {
      escritor.escribir(n++, nodo.nivel > 1 ? "subtitulo" : "titulo", enFila({ A, B, N }));
      continue;
    }
    // The partida's row is reserved here and written after its detail, because its total needs the
    // partials below it.
    const partida = n++;
    // n is already the first row of the detail. FilasDePartida builds its formulas from that
    // number, so the rows must be written in list order with nothing in between.
    const filas = new FilasDePartida(nodo, modelo.vistas.get(nodo), n);
    for (const { clase, celdas, sangria } of filas.lista)
      escritor.escribir(n++, clase, enFila(celdas), sangria);
    vinculos.push(...filas.vinculos);
    const suma = filas.lista.reduce((total, { celdas }) => total + valorDe(celdas.K), 0);
    // With the partida in row 10 and three rows below, the range is K11:K13. With none, Math.max
    // keeps it at K11:K11, where n - 1 alone would give the backwards K11:K10.
    const L = conFormula(`SUM(K${partida + 1}:K${Math.max(partida + 1, n - 1)})`, r2(suma), nodo.met);
    escritor.escribir(partida, "partida", enFila({ A, B, C: nodo.und, L, N }));
    // A total under review is text, so it is not offered as a target: a link to it keeps its plain
    // figure.
    if (L !== REVISAR) totales.set(clave(nodo.cod), partida);
  }
  // La partida vinculada puede estar más abajo: su total se enlaza cuando ya se sabe en qué fila quedó.
  for (const { fila, cod, total } of vinculos) {
    const destino = totales.get(cod);
    if (destino) h.getCell(`H${fila}`).value = { formula: `L${destino}`, result: total };
  }
  // Math.max keeps at least one row under the header in the filter when there are no nodes.
  h.filtro = `A${PRIMERA - 1}:N${Math.max(PRIMERA, n - 1)}`;
}

interface FilaDeHoja {
  clase: "grupo" | "dato" | "descuento";
  celdas: Celdas;
  sangria: number;
}

/** Lo que va debajo de una partida, desde la fila dada. */
class FilasDePartida {
  /**
   * Position i here is sheet row primera + i; the row arithmetic in this class rests on that.
   */
  readonly lista: FilaDeHoja[] = [];
  readonly vinculos: Vinculo[] = [];

  constructor(
    nodo: NodoMetrados,
    vista: PlanillaPartida | undefined,
    readonly primera: number,
  ) {
    // This comes before the check on vista, so a partida with a direct quantity and no schedule
    // still gets its row.
    if (usaMetd(vista, nodo)) this.#poner("dato", { B: METRADO_DIRECTO, K: dato(nodo.metd) });
    if (!vista) return;
    // Las barras ya cuentan las veces de su grupo: van fuera de todos.
    for (const barra of vista.barras) this.#barras(barra, factorUnidadAcero(nodo.und));
    const grupos = new Map<string, number>();
    // Ids of the groups that hold bars, and of those that hold other rows. A group with bars alone
    // is skipped, as its bars are already summed up above; one with both kinds, or with no rows,
    // is written.
    const [deBarras, deMedidas] = [true, false].map(
      barras => new Set(vista.filas.filter(({ tipo }) => (tipo === "Barra") === barras).map(f => f.grupo)),
    );
    const soloBarras = ({ id }: FilaVistaPlanilla) => deBarras!.has(id) && !deMedidas!.has(id);
    for (const fila of vista.filas) {
      if (fila.tipo === "Barra" || soloBarras(fila)) continue;
      // A group's row is known from here on, so its measures must come after it in vista.filas;
      // otherwise they are written as if they had no group.
      if (fila.tipo === "Grupo") grupos.set(fila.id, this.#grupo(fila));
      else this.#medida(fila, grupos.get(texto(fila.grupo)));
    }
    // Subtotals wait until the whole list is in place, because a group's range ends where the next
    // group begins.
    if (vista.forma !== "acero") for (const fila of vista.filas) this.#sumarGrupo(fila, grupos.get(fila.id));
  }

  get #n(): number {
    return this.primera + this.lista.length;
  }
  /**
   * Adds a row and returns the sheet row it took: with primera at 11 and an empty list, 11.
   */
  #poner(clase: FilaDeHoja["clase"], celdas: Celdas, sangria = 1): number {
    this.lista.push({ clase, celdas, sangria });
    return this.#n - 1;
  }

  #grupo({ elem, sector, _mult, sust }: FilaVistaPlanilla): number {
    const B = [elem, sector].map(texto).filter(Boolean).join(" · ");
    // Column D holds the group's multiplier, 1 when it has none, and the formulas of its measures
    // refer to that cell.
    return this.#poner("grupo", { B, D: dato(_mult) ?? 1, M: texto(sust) || null });
  }

  #medida(fila: FilaVistaPlanilla, grupo: number | undefined): void {
    // The row number is taken before the row is added, so nothing may be put in the list until
    // #poner below.
    const n = this.#n;
    const resta = esResta(fila);
    const vinculo = fila.tipo === "Vínculo";
    const nota = vinculo ? ` (= ${texto(fila.vinc)})` : fila._directa ? " (cantidad directa)" : "";
    const celdas: Celdas = {
      B: (resta ? "Descuento: " : "") + texto(fila.elem) + nota,
      M: texto(fila.sust) || null,
    };
    // With no partial there is nothing to multiply. The row keeps its times, and its partial says
    // REVISAR just when there is an error.
    if (fila._parcial === null) {
      celdas.D = dato(fila.veces);
      if (fila._error !== null) celdas.K = REVISAR;
    } else {
      // Besides returning the factors, this call fills the measures into celdas.
      const factores = this.#factores(fila, n, celdas, grupo);
      const [formula, calculado] = productoDe(factores, resta);
      celdas.K = conFormula(formula, calculado, fila._parcial);
      if (vinculo) this.vinculos.push({ fila: n, cod: clave(fila.vinc), total: fila._vinculado ?? 0 });
    }
    this.#poner(resta ? "descuento" : "dato", celdas, grupo === undefined ? 1 : 2);
  }

  /** Escribe las medidas de la fila y da lo que se multiplica. */
  #factores(fila: FilaVistaPlanilla, n: number, celdas: Celdas, grupo: number | undefined): Factor[] {
    const factores: Factor[] = [];
    const por = (letra: keyof Celdas, valor: unknown) => {
      const cifra = dato(valor);
      // A blank measure gives neither cell nor factor, which in a product is the same as 1.
      if (cifra === null) return;
      celdas[letra] = cifra;
      factores.push([`${letra}${n}`, cifra]);
    };
    // The times default to 1, so the product has at least one factor.
    por("D", dato(fila.veces) ?? 1);
    por("J", fila.factor);
    const multiplicador = grupo === undefined ? undefined : this.lista[grupo - this.primera]!.celdas.D;
    if (grupo !== undefined) factores.push([`$D$${grupo}`, valorDe(multiplicador)]);
    const { largo, ancho, alto } = fila;
    switch (fila._metodo) {
      case "Directo":
        por("H", fila.tipo === "Vínculo" ? fila._vinculado : fila.cdir);
        break;
      case "Secciones": {
        por("E", largo);
        // The average of two end sections needs both, so here a blank counts as 0 and is written:
        // 0.6 and 0.4 give 0.5, 0.6 and a blank give 0.3.
        const [inicial, final] = [dato(ancho) ?? 0, dato(alto) ?? 0];
        Object.assign(celdas, { F: inicial, G: final });
        factores.push([`(F${n}+G${n})/2`, (inicial + final) / 2]);
        break;
      }
      case "Acero":
        por("E", largo);
        por("I", fila.peso);
        break;
      default:
        por("E", largo);
        por("F", ancho);
        por("G", alto);
    }
    return factores;
  }

  #sumarGrupo({ id, tipo, _subtotal }: FilaVistaPlanilla, grupo: number | undefined): void {
    if (tipo !== "Grupo" || grupo === undefined) return;
    // Index of the first row after the group. With primera 11 and the group in row 12, desde is 2;
    // if two rows follow, hasta stops at 4 and the range is K13:K14.
    const desde = grupo - this.primera + 1;
    let hasta = desde;
    while (this.lista[hasta]?.clase !== "grupo" && hasta < this.lista.length) hasta++;
    if (hasta === desde || id === "") return;
    const suma = this.lista.slice(desde, hasta).reduce((total, { celdas }) => total + valorDe(celdas.K), 0);
    const formula = `SUM(K${grupo + 1}:K${this.primera + hasta - 1})`;
    // The subtotal goes in L, not K, so the partida's sum over K does not count it twice. If the
    // range does not add up to _subtotal, conFormula leaves the plain figure.
    this.lista[desde - 1]!.celdas.L = conFormula(formula, r2(suma), _subtotal);
  }

  #barras({ lbl, longitud, kgm, peso }: PlanillaPartida["barras"][number], factor: number): void {
    const n = this.#n;
    // The length is rounded before multiplying so that the formula and the calculated product
    // start from the same number.
    const [E, I] = [r2(longitud), doceCifras(kgm * factor)];
    const enT = factor === 1 ? "" : " (en t)";
    const [formula, calculado] = productoDe([
      [`E${n}`, E],
      [`I${n}`, I],
    ]);
    this.#poner("dato", {
      B: `Barras Ø ${lbl}: longitud total × kg/m${enT} (detalle en la hoja Acero)`,
      E,
      I,
      K: peso === null ? REVISAR : conFormula(formula, calculado, peso),
    });
  }
}

// ——— Resumen ———

function hojaResumen(
  libro: Libro,
  { nodos }: ModeloMetrados,
  ident: string,
  subps: ReadonlyMap<string, string>,
): void {
  const anchos = [11, 60, 8, 14, 22];
  const h = cabecera(libro, "Resumen", "Resumen de metrados", ident, anchos, { fijas: PRIMERA - 1 });
  filaCab(h, PRIMERA - 1, ["Ítem", "Descripción", "Und.", "Metrado", "Especialidad"], [0, 1, 2, 4]);
  const escritor = new EscritorFilas(h, [undefined, undefined, undefined, FMT.num, undefined], 1);
  const rotuloDe = queEmpieza(subps);
  let n = PRIMERA;
  for (const nodo of nodos) {
    const { tipo, nivel, item, desc, und, met, esp } = nodo;
    const rotulo = rotuloDe(nodo);
    if (rotulo) escritor.escribir(n++, "titulo", [null, rotulo, null, null, null]);
    const titulo = nivel > 1 ? "subtitulo" : "titulo";
    // Here the quantity is a plain figure, not a formula; a null met in a partida is shown as
    // REVISAR.
    const valores: ValorCelda[] =
      tipo === "Título" ? [item, desc, null, null, esp] : [item, desc, und, dato(met) ?? REVISAR, esp];
    escritor.escribir(n++, tipo === "Título" ? titulo : "dato", valores);
  }
}
