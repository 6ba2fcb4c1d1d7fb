// El reajuste de precios: la fórmula del contrato con sus índices y su K, o los factores del INEI.

import { leerPartesCierre } from "@marevia/engine/compute/bases-cierre";
import type { FormulaAdicionalPublica, ResultadoMotor } from "@marevia/engine/tipos";
import { DIFERENCIA_REDONDEO, esRedondeo, importeVisible, sumaVisible } from "@marevia/shared/base/centimos";
import type { Fila } from "@marevia/shared/catalogo";
import { periodoDeFecha } from "@marevia/shared/cierres/calendario";
import { esFormulaDeSubpresupuestos, nombreFormula } from "@marevia/shared/cierres/formulas";
import { baseIuDeMes } from "@marevia/shared/indices/iu";
import { type OpcionesKa, opcionesKa, tituloReajuste, usaKaMateriales } from "@marevia/shared/indices/ka";
import { cita } from "@marevia/shared/norma/regimen";
import type { SesionLectura } from "../../../db/filas/lectura";
import { valorizacionesIndependientes } from "../../../servicios/ejecucion/valorizaciones-independientes";
import { ambitoValorizacion } from "../../../servicios/ejecucion/valorizaciones-independientes-ambito";
import { clave, numero, type Proyecto, texto } from "../../../servicios/filas";
import { codigoEnBase, INDICES_MONOMIO, mesDelIndice } from "../../../servicios/indices/indices-codigos";
import { partesReajustadas } from "../../../servicios/indices/reajuste-formulas";
import { cierresCerrados } from "../../../servicios/periodos-cerrados";
import type { CtxDelMes, Cuerpo } from "../../contexto";
import {
  CIFRA,
  type ColumnaLista,
  columnas,
  Franja,
  indiceCon,
  lista,
  pie,
  TEXTO,
  total,
  vacia,
} from "../../lista";
import { esc, fecha2, n4 } from "../../pagina";
import { celda, deIndices, nota, num, seccion } from "../../piezas";
import { emDe, listaPeriodos } from "../../tabla-ancha";
import { textoKa } from "../ejecucion/resumen-periodo";

/**
 * Printed when reaj is exactly "No". The notice goes above the sheet, which is still drawn in
 * full.
 */
const SIN_REAJUSTE =
  "El contrato no tiene reajuste de precios (Proyecto): lo que sigue no cambia ninguna valorización.";

/** En el expediente de una valorización, cuánto de lo del período es suyo. */
function suParte(sesion: SesionLectura, r: ResultadoMotor, deBloque: unknown): string {
  // Without a block for this valuation the function returns an empty string, so the sheet carries
  // no note about its share.
  const bloque = ambitoValorizacion(sesion, r, deBloque)?.bloque;
  // The cut-off counts periods from 1 and the calendar from 0, so a cut-off of 3 reads position 2.
  // A cut-off that is not a number falls back to the first period.
  const delPeriodo = r.calendario[(numero(r.config.corte) ?? 1) - 1]?.reaj;
  return bloque && bloque.reaj !== delPeriodo
    ? nota(
        `Del reajuste del período, ${n4(delPeriodo)}, esta valorización cobra ${n4(bloque.reaj)}. El resto va en las demás.`,
      )
    : "";
}

/**
 * Gathers what the sheet needs from the session and leaves the drawing to reajuste, which receives
 * plain rows and can work without a database. The notices go in front of the drawn body, and the
 * title follows the same engine flag that picks the INEI branch.
 */
export function cuerpoReajuste({ sesion, resultado, np, proyecto, opciones }: CtxDelMes): Cuerpo {
  const { db } = sesion;
  const r = resultado();
  // Documents with an empty key, or whose resolution date gives no period, stay out of the map;
  // formulaAdicional then looks for the starting period by other means. If two rows share a key,
  // the later one stays.
  const desdeFormula = new Map(
    db.listado("modif_docs").flatMap(({ cod, res_fecha }): [string, number][] => {
      const per = periodoDeFecha(proyecto.inicio, res_fecha);
      return clave(cod) && per !== null ? [[clave(cod), per]] : [];
    }),
  );
  const { inei_tipo: tipo, inei_area: area, fecha_ppto: fechaPpto, inei_desde: desde } = proyecto;
  // The Ka options are spread after the project, so on a shared name they replace the project's
  // own value.
  const cuerpo = reajuste(
    r,
    np,
    db.listado("reajuste_monomio"),
    db.listado("reajuste_indice"),
    {
      ...proyecto,
      ...opcionesKa(proyecto, db.listado("adelantos")),
      desdeFormula,
      valorizado: valorizadoAparte(sesion, r),
    },
    { factores: db.listado("factores_inei"), tipo, area, fechaPpto, desde },
  );
  const aviso = proyecto.reaj === "No" ? nota(SIN_REAJUSTE) : "";
  return {
    cuerpo: aviso + suParte(sesion, r, opciones.bloque) + cuerpo,
    titulo: tituloReajuste(r.config.inei === true),
  };
}

/**
 * valorizadoAparte writes with this key and reajustePorFormula reads with it, so both must build
 * it here. Period 3 and block "AD:X" give "3 AD:X".
 */
const claveValorizado = (per: unknown, bloque: string) => `${per} ${bloque}`;

/**
 * Joins the blocks of the open period with those stored in each closing. The open ones count only
 * when independent valuations are active, and a closing whose parts cannot be read adds nothing.
 */
function valorizadoAparte(sesion: SesionLectura, r: ResultadoMotor): ReadonlyMap<string, number> {
  const abierto = valorizacionesIndependientes(sesion, r);
  const meses = [
    [abierto.per, abierto.activo ? abierto.bloques : []] as const,
    ...[...cierresCerrados(sesion)].map(([per, cierre]) => [per, leerPartesCierre(cierre) ?? []] as const),
  ];
  // Blocks of a type other than "AD" are dropped. The open period goes first in the list, so if a
  // key were repeated the value from the closing would replace it.
  return new Map(
    meses.flatMap(([per, bloques]) =>
      bloques.flatMap(({ tipo, clave: bloque, v }): [string, number][] =>
        tipo === "AD" ? [[claveValorizado(per, bloque), v]] : [],
      ),
    ),
  );
}

type Monomio = Readonly<Fila<"reajuste_monomio">>;
type Indice = Readonly<Fila<"reajuste_indice">>;

/**
 * The optional fields let a caller ask for the sheet with less data: without valorizado, each row
 * keeps the base that the engine's split gives it.
 */
export interface OpcionesReajuste
  extends OpcionesKa,
    Pick<Proyecto, "regimen">,
    Partial<Pick<Proyecto, "base_io" | "version_calculo" | "reaj" | "reaj_base">> {
  /** Primer período de la fórmula de cada documento, por su clave. */
  desdeFormula: ReadonlyMap<string, number>;
  /** Lo que cada adicional valorizó, por período y documento, como dice su propia valorización. */
  valorizado?: ReadonlyMap<string, number>;
}

/**
 * The project values arrive as unknown because they are just printed or compared with a text here;
 * the K itself comes from the engine.
 */
export interface DatosInei {
  factores: readonly Readonly<Fila<"factores_inei">>[];
  tipo: unknown;
  area: unknown;
  fechaPpto: unknown;
  /** Desde qué mes cuentan los factores. */
  desde: unknown;
}

/** La fórmula del contrato y las demás. */
interface Formulas {
  monomios: readonly Monomio[];
  indices: readonly Indice[];
  opciones: OpcionesReajuste;
}

/**
 * Both conditions are needed for the INEI sheet: the engine's flag and the factor data. If the
 * flag is set but no data is passed, the polynomial formula is drawn.
 */
export const reajuste = (
  r: ResultadoMotor,
  np: number,
  monomios: readonly Monomio[],
  indices: readonly Indice[],
  opciones: OpcionesReajuste,
  inei?: DatosInei,
): string =>
  r.config.inei === true && inei
    ? factoresInei(r, np, opciones, inei)
    : formulaPolinomica(r, np, { monomios, indices, opciones });

// ——— Factores del INEI ———

const FACTORES = columnas<DatosInei["factores"][number]>(
  ["Mes", f => f.mes, TEXTO],
  ["Factor", f => f.factor, factor => n4(factor, 4)],
  ["Resolución jefatural", f => f.rj, TEXTO],
);

/**
 * Draws two sections: the monthly factors with the rule that combines them, and the K of each
 * period as the engine left it. Nothing is multiplied here, so the listed factors serve as support
 * for a K already calculated.
 */
function factoresInei(
  { reajuste: hoja }: ResultadoMotor,
  np: number,
  { directo, materiales }: OpcionesKa,
  { factores, tipo, area, fechaPpto, desde }: DatosInei,
): string {
  const { k, estado } = hoja;
  // This changes the wording of the explanation and has no effect on the K. Any value other than
  // "Mes del presupuesto" reads as the following month.
  const mesInicial = desde === "Mes del presupuesto" ? "el mes" : "el mes siguiente al";
  // toSorted returns a new array, so the caller's read-only rows keep their order. Months are
  // compared as text.
  const porMes = factores.toSorted((a, b) => (texto(a.mes) < texto(b.mes) ? -1 : 1));
  const producto = `<p>Tipo: ${esc(tipo) || "—"} · área geográfica ${esc(area) || "—"} · presupuesto al ${fecha2(fechaPpto) || "—"}. K de cada período = producto de los factores mensuales desde ${mesInicial} del presupuesto hasta el mes del índice del período, al diezmilésimo. Se aplican si el contrato no pacta otra modalidad de reajuste.</p>
${lista(FACTORES, porMes)}`;
  // The table has a single row, k itself, and its p array is read by position: period 1 is at
  // index 0.
  const tablaK = listaPeriodos<typeof k>(np, ({ p }, i) => deIndices(p[i], 4), {
    fijas: columnas<typeof k>(
      ["", () => "K", TEXTO],
      ["Ka dir.", () => textoKa(k.iad, 4, directo), String],
      ["Ka mat.", () => textoKa(k.iam, 4, materiales), String],
    ),
    filas: [k],
    deFila: () => "tot",
  });
  return (
    seccion(`Factores de reajuste del INEI para edificación · ${estado}`, producto) +
    seccion("K por período", tablaK)
  );
}

// ——— Fórmula polinómica ———

/** Uno de los índices de un monomio: un promedio ponderado tiene dos o tres. */
interface IndiceDeMonomio {
  monomio: Monomio;
  /** El que lleva el nombre y el coeficiente del monomio. */
  primero: boolean;
  /**
   * The names of the columns that hold this index inside the monomial row (code, Io, weight,
   * value), so the same code reads the first, second or third index.
   */
  campos: (typeof INDICES_MONOMIO)[number];
}

/**
 * Counts the indices by their codes, in order: an empty iu2 means one even if iu3 is filled, and
 * an empty iu3 means two. A monomial with iu and iu2 therefore gives two rows, of which the first
 * is marked primero.
 */
const indicesDe = (monomio: Monomio): IndiceDeMonomio[] => {
  const n = texto(monomio.iu2) === "" ? 1 : texto(monomio.iu3) === "" ? 2 : 3;
  return INDICES_MONOMIO.slice(0, n).map((campos, i) => ({ monomio, primero: i === 0, campos }));
};

/** Los índices de los monomios de una fórmula; la del contrato no tiene código. */
function deFormula({ monomios, indices }: Formulas, formula: string) {
  // Both codes go through clave so that they are compared in the same form.
  const suyo = (fila: { readonly formula: string | null }) => clave(fila.formula) === clave(formula);
  // Values are looked up by monomial number and period, as in "2 5" for monomial 2 in period 5. A
  // repeated pair keeps its last row.
  const valores = new Map(indices.filter(suyo).map(i => [`${i.num} ${i.per}`, i]));
  // A missing row or value becomes null and not zero, which lets formulaAdicional find the first
  // period that really has an index.
  const valor = ({ monomio, campos }: IndiceDeMonomio, per: number) =>
    valores.get(`${monomio.num} ${per}`)?.[campos.valor] ?? null;
  return { filas: monomios.filter(suyo).flatMap(indicesDe), valor };
}

/** Períodos cuyo índice ya está en base diciembre de 2025 y la fórmula no. */
function periodosEnlazados(r: ResultadoMotor, np: number, { base_io, version_calculo }: OpcionesReajuste) {
  // A formula whose Io is already in the 2025 base needs no link, so no period is reported and the
  // extra columns stay hidden.
  if (base_io === "2025") return [];
  return r.calendario.slice(0, np).flatMap(({ per, ini }) => {
    // The month that counts is the one of the index, which depends on the calculation version and
    // may differ from the month of the period. A period with no index month is skipped.
    const mes = mesDelIndice(ini, version_calculo === "2");
    return mes && baseIuDeMes(mes) === "2025" ? [per] : [];
  });
}

/**
 * Draws the contract's formula first, then each additional formula from the engine, and last the
 * amounts they produce. The linked periods are worked out once, so every formula table agrees on
 * whether to show the base 2025 columns.
 */
function formulaPolinomica(r: ResultadoMotor, np: number, datos: Formulas): string {
  const propia = deFormula(datos, "");
  const { opciones } = datos;
  const enlazados = periodosEnlazados(r, np, opciones);
  const adicionales = r.reajuste.formulasAd ?? [];
  return [
    seccion("Fórmula", tablaFormula(r, propia.filas, opciones, enlazados.length > 0)),
    seccion("Índices por período", tablaIndices(np, propia) + comoSeCalcula(propia.filas, enlazados)),
    seccion("K por período (al milésimo)", tablaK(r, np, opciones)),
    ...adicionales.map(formula => formulaAdicional(formula, np, datos, enlazados.length > 0)),
    reajustePorFormula(r, np, opciones),
  ].join("");
}

/** La última fila puede ser la del K de la fórmula. */
const delIndice = (em?: number) =>
  columnas<IndiceDeMonomio | null>(
    ["N°", f => (f?.primero ? f.monomio.num : ""), { ...TEXTO, em }],
    ["IU", f => f?.monomio[f.campos.iu], TEXTO],
  );

/**
 * Columns count from 0 and stored periods from 1, hence the plus one.
 */
const tablaIndices = (np: number, { filas, valor }: ReturnType<typeof deFormula>): string =>
  listaPeriodos(np, (fila, i) => num(fila && valor(fila, i + 1)), { fijas: delIndice(), filas });

/**
 * Builds the explanation from what the table really contains: the weighted-average clause appears
 * if some monomial has a second index, and the link clause if some period is linked. The first
 * linked period is quoted, in calendar order.
 */
function comoSeCalcula(filas: readonly IndiceDeMonomio[], enlazados: readonly number[]): string {
  const ponderado = filas.some(({ primero }) => !primero)
    ? "; con varios índices, la suma de cada uno por su peso, entre la de sus Io por su peso"
    : "";
  const enlace =
    enlazados.length > 0
      ? ` Desde el período ${enlazados[0]} los índices están en base diciembre 2025 = 100 y dividen entre el «Io en base 2025» (Io × 100 ÷ IU de diciembre de 2025; R.J. 016-2026-INEI, art. 8).`
      : "";
  return nota(
    `Término de un monomio = coeficiente × índice del período ÷ Io${ponderado}. Cada término se redondea al milésimo, y K es su suma.${enlace}`,
  );
}

/**
 * This title is also what sumaCoeficientes searches for to place the sum, so the column and the
 * search must share the constant.
 */
const COEFICIENTE = "Coef.";

/** Algunas solo las lleva la fórmula que las necesita. */
function columnasIndice(filas: readonly IndiceDeMonomio[], enlazada: boolean) {
  const ponderada = filas.some(({ primero }) => !primero);
  // Once the formula is linked, a code that changes in the 2025 base is shown with both values, as
  // "old (hoy new)". The monomial's own iu25 belongs to its first index, so the others pass null
  // and rely on codigoEnBase alone.
  const codigo = ({ monomio, primero, campos }: IndiceDeMonomio) => {
    const cod = texto(monomio[campos.iu]);
    const nuevo = codigoEnBase({ iu: cod, iu25: primero ? monomio.iu25 : null }, "2025");
    return enlazada && nuevo !== cod ? `${cod} (hoy ${nuevo})` : cod;
  };
  // Converts Io to the new base: an Io of 450 with a December 2025 index of 500 gives 450 × 100 ÷
  // 500 = 90. If either is missing or zero the result is null, which also avoids dividing by zero.
  const ioEnBase2025 = ({ monomio, campos }: IndiceDeMonomio) => {
    const [io, enlace] = [monomio[campos.io], monomio[campos.dic25]];
    return io && enlace ? (io * 100) / enlace : null;
  };
  const conCuatro = (valor: unknown) => n4(valor, 4);
  return columnas<IndiceDeMonomio>(
    ["N°", f => (f.primero ? f.monomio.num : ""), TEXTO],
    ["Monomio", f => (f.primero ? f.monomio.elem : ""), TEXTO],
    ["IU", codigo, TEXTO],
    ...(ponderada ? [["Peso", (f: IndiceDeMonomio) => f.monomio[f.campos.peso], conCuatro] as const] : []),
    [COEFICIENTE, f => f, { clase: "n", celda: f => coeficienteDe(f as IndiceDeMonomio) }],
    ["Io", f => f.monomio[f.campos.io], CIFRA],
    ...(enlazada
      ? ([
          ["IU dic. 2025", (f: IndiceDeMonomio) => f.monomio[f.campos.dic25], CIFRA],
          ["Io en base 2025", ioEnBase2025, conCuatro],
        ] as const)
      : []),
  );
}

/**
 * The coefficient belongs to the whole monomial. Repeating it beside each of its indices would
 * make the column look as if it added up to more than the printed sum.
 */
const coeficienteDe = ({ monomio, primero }: IndiceDeMonomio): string =>
  primero ? num(monomio.coef, 3) : vacia();

/** Hasta el coeficiente, que lleva la suma. */
function sumaCoeficientes(
  suyas: readonly ColumnaLista<IndiceDeMonomio>[],
  rotulo: string,
  suma: unknown,
): Franja {
  // Counts the columns to the right of the coefficient, which the total row must fill with blanks.
  // With eight columns and the coefficient at position 3, 8 − 3 − 1 leaves 4.
  const siguen = suyas.length - suyas.findIndex(({ titulo }) => titulo === COEFICIENTE) - 1;
  return total(rotulo, num(suma, 3), vacia(siguen));
}

/**
 * Each list follows the order of INDICES_MONOMIO: the position of an index there picks its advance
 * column here. Reordering one without the other would print the values of another index.
 */
const CAMPOS_ADELANTO = {
  iad: ["iad", "iad2", "iad3"],
  iam: ["iam", "iam2", "iam3"],
  iaav: ["iaav", "iaav2", "iaav3"],
} as const;

function tablaFormula(
  { reajuste: hoja }: ResultadoMotor,
  filas: readonly IndiceDeMonomio[],
  { avance }: OpcionesKa,
  enlazada: boolean,
) {
  // The engine gives one status per monomial, so it is indexed by number and printed on the row of
  // its first index.
  const estados = new Map(hoja.monomios.map(({ num: n, est }) => [n, est]));
  const adelantos = [
    ["I adel. dir.", "iad"],
    ["I adel. mat.", "iam"],
    ...(avance ? [["I adel. avance", "iaav"] as const] : []),
  ] as const;
  // indexOf finds campos by identity, which works because indicesDe passes on the very objects of
  // INDICES_MONOMIO. A copied object would give −1 and no column.
  const indiceDe =
    (campo: keyof typeof CAMPOS_ADELANTO) =>
    ({ monomio, campos }: IndiceDeMonomio) =>
      monomio[CAMPOS_ADELANTO[campo][INDICES_MONOMIO.indexOf(campos)]!];
  const todas = [
    ...columnasIndice(filas, enlazada),
    ...columnas<IndiceDeMonomio>(
      ...adelantos.map(([titulo, campo]) => [titulo, indiceDe(campo), CIFRA] as const),
      ["Estado", f => (f.primero ? estados.get(f.monomio.num ?? 0) : ""), TEXTO],
    ),
  ];
  // Needs the complete list of columns, including the optional ones, because the blanks after the
  // sum are counted from it.
  const suma = sumaCoeficientes(todas, `Suma de coeficientes · ${hoja.estado}`, hoja.sumaCoef);
  return lista(todas, [...filas, suma]);
}

// ——— Lo que reajusta cada fórmula ———

function reajustePorFormula(
  r: ResultadoMotor,
  np: number,
  { reaj, reaj_base, valorizado }: OpcionesReajuste,
): string {
  // Under "Costo directo" the adjustment is taken on direct cost, so the base column, its title
  // and the total all switch from v to cde.
  const soloCd = reaj_base === "Costo directo";
  // El papel de un mes no cuenta los que se cerraron después.
  const corte = numero(r.config.corte) ?? np;
  // Months beyond the cut-off or the requested periods are left out, as are those with nothing
  // valued.
  const meses = r.calendario
    .slice(0, Math.min(np, corte))
    .filter(({ v }) => typeof v === "number" && v !== 0);
  // With no adjustment agreed, or no month to show, the whole section disappears, heading
  // included.
  if (reaj === "No" || meses.length === 0) return "";
  const filas = meses.flatMap(fila =>
    partesReajustadas(r, fila, soloCd).map(parte => {
      // An additional valued on its own shows the base from its own valuation. This does not apply
      // on direct cost, since the stored figure is the valued amount.
      const suyo = soloCd
        ? undefined
        : valorizado?.get(claveValorizado(fila.per, `AD:${clave(parte.formula)}`));
      // Just the base is replaced. The K and the adjustment stay as partesReajustadas returned
      // them.
      return { ...parte, base: suyo ?? parte.base, per: fila.per, mes: fila.mes };
    }),
  );
  // Lo que pagaron los meses, como en las demás hojas.
  const pagado = {
    base: sumaVisible(meses.map(({ v, cde }) => numero(soloCd ? cde : v) ?? 0)),
    reaj: sumaVisible(meses.map(({ reaj: suyo }) => numero(suyo) ?? 0)),
  };
  // What the months paid minus what the rows show. If the months add up to 100.00 and three rows
  // show 33.33, the rest is 0.01.
  const resto = (campo: "base" | "reaj") =>
    importeVisible(pagado[campo] - sumaVisible(filas.map(fila => fila[campo])));
  const importes = (base: number, reajustado: number) => [num(base), vacia(), num(reajustado)];
  const redondeo = [resto("base"), resto("reaj")] as const;
  // The rounding row goes before the total, so that rows plus difference reach the printed total.
  // It is added when esRedondeo accepts either of the two differences, and then it shows both.
  const alPie = [
    ...(redondeo.some(esRedondeo) ? [pie(DIFERENCIA_REDONDEO, importes(...redondeo))] : []),
    total("Total", ...importes(pagado.base, pagado.reaj)),
  ];
  // Compares the K used in each row with the one in force now, if there is one. A single differing
  // row is enough to add the explanation.
  const conOtroK = filas.some(({ k, kVigente }) => typeof kVigente === "number" && kVigente !== k)
    ? " Un período cerrado lleva el K de su cierre: lo que cambian los índices publicados después se regulariza."
    : "";
  const titulos = columnas<(typeof filas)[number]>(
    ["Período", f => `P${f.per}`, TEXTO],
    ["Mes", f => f.mes, TEXTO],
    ["Fórmula", f => f.nombre, TEXTO],
    [soloCd ? "Costo directo valorizado" : "Valorizado", f => f.base, CIFRA],
    ["K", f => f.k, indiceCon(3)],
    ["Reajuste", f => f.reaj, CIFRA],
  );
  return seccion(
    "Reajuste por fórmula",
    lista(titulos, [...filas, ...alPie]) +
      nota(`Reajuste = valorizado × (K − 1), antes de las deducciones por adelantos.${conOtroK}`),
  );
}

/** Una columna fija tan ancha como sus textos; los más largos se parten. */
const ELEMENTO_MAX = 14;

/**
 * One row per term of the formula plus a final row with K, under the same columns. The Ka cells
 * are prepared as text beforehand, so the table just places them.
 */
function tablaK({ reajuste: hoja }: ResultadoMotor, np: number, opciones: OpcionesKa): string {
  const { directo, materiales, avance, literal, monoMat } = opciones;
  // The material Ka is decided term by term through usaKaMateriales, which receives the monomial
  // number. The K row passes no number.
  const ka = (iad: unknown, iam: unknown, iaav: unknown, monomio?: number): string[] => [
    textoKa(iad, 3, directo, !literal),
    textoKa(iam, 3, materiales, usaKaMateriales(monoMat, iam, monomio)),
    ...(avance ? [textoKa(iaav, 3, true, !literal)] : []),
  ];
  // Terms without an element name are not printed.
  const terminos = hoja.terminos
    .filter(({ elem }) => elem !== "")
    .map(t => ({ rotulo: `${t.num} ${t.elem}`, ka: ka(t.iad, t.iam, t.iaav, t.num), p: t.p }));
  // The advance Ka of the total comes from kaAv on the sheet, not from k as the other two do.
  const suma = { rotulo: "K", ka: ka(hoja.k.iad, hoja.k.iam, hoja.kaAv), p: hoja.k.p };
  const filas = [...terminos, suma];
  // The leading 1 gives a valid width when there are no terms; Math.max of an empty list would be
  // minus infinity.
  const em = Math.max(1, ...terminos.map(({ rotulo }) => emDe(rotulo)));
  const columnasKa = ["Ka dir.", "Ka mat.", ...(avance ? ["Ka avance"] : [])];
  type Termino = (typeof filas)[number];
  return listaPeriodos<Termino>(np, ({ p }, i) => deIndices(p[i], 3), {
    fijas: columnas<Termino>(
      ["", ({ rotulo }) => rotulo, { ...TEXTO, em: Math.min(ELEMENTO_MAX, em) }],
      ...columnasKa.map((titulo, i) => [titulo, ({ ka: suyos }: Termino) => suyos[i], String] as const),
    ),
    filas,
    // The total is recognised by being the same object, so a term whose label happened to read "K"
    // would not be styled as one.
    deFila: fila => (fila === suma ? "tot" : ""),
  });
}

// ——— Fórmulas de subpresupuestos y de adicionales ———

function rotulosFormula(formula: string, obra: OpcionesReajuste) {
  // Subbudget formulas and those of additionals share the same drawing and differ in these texts.
  // Only the second case needs the project, because its citation depends on the procurement
  // regime.
  if (esFormulaDeSubpresupuestos(formula))
    return {
      titulo: `Fórmula ${formula} de los subpresupuestos (D.S. 011-79-VC, art. 4)`,
      base: "Io: índice a la fecha del presupuesto base (D.S. 011-79-VC, art. 2).",
      rotuloK: `K de ${formula}`,
    };
  return {
    titulo: `Fórmula del adicional ${formula} (${cita(obra, "RLGCP 209.2", "RLCE 38.3")})`,
    base: "Io: índice a la fecha del presupuesto base del contrato (Opinión OSCE 007-2024/DTN; criterio del programa mientras no se verifique la cita en la fuente oficial).",
    rotuloK: "K del adicional",
  };
}

/**
 * Draws an additional or subbudget formula in two pieces: its monomials with the sum of
 * coefficients, and a period table with its indices and K. It reads its rows from the same data as
 * the contract's formula, filtered by code.
 */
function formulaAdicional(
  ad: FormulaAdicionalPublica,
  np: number,
  datos: Formulas,
  enlazada: boolean,
): string {
  const { formula, k, sumaCoef, estado } = ad;
  const propia = deFormula(datos, formula);
  const periodos = Array.from({ length: np }, (_, i) => i + 1);
  // The first period in which at least one of its indices has a value, or undefined if none has.
  const conIndice = periodos.find(per => propia.filas.some(fila => propia.valor(fila, per) !== null));
  // The document's own period comes first, then the first period with an index, and finally 1,
  // which leaves no period marked as not applicable.
  const desde = datos.opciones.desdeFormula.get(clave(formula)) ?? conIndice ?? 1;
  // A period before the start is marked unless the engine gave it a K. With a start at 4 and no
  // earlier K, periods 1 to 3 show a dash.
  const noAplica = (per: number) => per < desde && typeof k.p[per - 1] !== "number";

  const { titulo, base, rotuloK } = rotulosFormula(formula, datos.opciones);
  const coeficiente = (i: number) => (noAplica(i + 1) ? celda("—") : deIndices(k.p[i], 3));
  const deK = new Franja({ rotulo: `${rotuloK} (al milésimo)`, clase: "tot" });
  // The null added after the indices stands for the K row: the cell function, the fixed columns
  // and the band all recognise it by that.
  const tabla = listaPeriodos<IndiceDeMonomio | null>(
    np,
    (fila, i) => (fila ? num(propia.valor(fila, i + 1)) : coeficiente(i)),
    {
      fijas: delIndice(emDe(rotuloK)),
      filas: [...propia.filas, null],
      franja: fila => (fila ? undefined : deK),
    },
  );
  // The dash is explained just when some period carries it.
  const sinAplicar = periodos.some(noAplica)
    ? nota(
        `«—»: períodos anteriores al período ${desde}, el primero de ${nombreFormula(formula)} (no aplica).`,
      )
    : "";
  const suyas = columnasIndice(propia.filas, enlazada);
  const suma = sumaCoeficientes(suyas, "Suma de coeficientes", sumaCoef);
  const tablaMonomios = lista(suyas, [...propia.filas, suma]);
  // The formula goes in a section marked as a block, while the period table follows in its own div
  // outside it.
  return `${seccion(`${titulo} · ${estado}`, `<p>${base}</p>${tablaMonomios}`, "bloque")}<div>${tabla}${sinAplicar}</div>`;
}
