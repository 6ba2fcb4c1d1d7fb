// El anexo de la oferta económica: las partidas con su precio, el pie de la oferta y lo que se le compara.
import type { Columna, ResultadoMotor, Salida } from "@marevia/engine/tipos";
import { reglaOferta } from "@marevia/shared/regimen";
import { r2 } from "@marevia/shared/round";
import { porcentaje } from "../../../common/formato-num";
import { etiquetaImpuesto } from "../../../common/internacional";
import type { SesionLectura } from "../../db/lectura";
import { numero, type Proyecto, porId, proyectoDe, texto } from "../../servicios/filas";
import { pieSubpActivo } from "../../servicios/presupuesto/hoja-resumen";
import { enFormula, escribirPie, type LineaPie, montoEn, nota, productoVisible, rotular } from "./basico";
import { COLS_DET, type FilaDetalle, filasDetalle, hojaDetalle } from "./detalle";
import type { Libro } from "./documento";
import { FMT_PIE, LETRA } from "./estilos";

interface Fuente {
  /** Las partidas son las del contrato firmado. */
  deContrato: boolean;
  filas: readonly FilaDetalle[];
  pie: Columna<Salida>;
}

/** El contrato como se firmó; antes de tenerlo, el presupuesto. */
function fuenteDe({ db }: SesionLectura, r: ResultadoMotor, tipos: ReadonlyMap<string, string>): Fuente {
  // The contract row holds what was typed; its amount comes from the engine's result, matched by
  // id, and stays null when the engine has none for that row.
  const calculadas = porId(r.contrato);
  const filas = db.listado("contrato").flatMap((fila): FilaDetalle[] => {
    const parc = calculadas.get(fila.id)?.mbase ?? null;
    // Rows without a code are left out, and so are "Adicional" rows whose amount is null or zero:
    // they would add blank lines to an annex about the original offer.
    if (texto(fila.cod) === "" || (fila.origen === "Adicional" && !numero(parc))) return [];
    const { item, desc, und, cbase, pu } = fila;
    return [
      { clase: "partida", item: texto(item), desc: texto(desc), und: texto(und), met: cbase, pu, parc },
    ];
  });
  const { detalle, original, estimado } = r.presupuesto;
  // Rows and foot are chosen together, so the total belongs to the lines above it. A contract
  // whose rows were all filtered out counts as no contract and falls back to the budget.
  if (filas.length > 0) return { deContrato: true, filas, pie: original };
  return { deContrato: false, filas: filasDetalle(detalle, tipos), pie: estimado };
}

interface TasasOferta {
  /** Gastos generales de la oferta; null mientras no se registre con su utilidad. */
  gastos: { ggf: number; ggv: number } | null;
  /**
   * Null when no single rate explains the figure; the foot then shows the label without a
   * percentage and the amount without a formula.
   */
  gg: number | null;
  ut: number | null;
  igv: number | null;
}

/** Con tasas por subpresupuesto, el gasto general y la utilidad no salen de una sola. */
function tasasDe(proyecto: Proyecto, porSubp: boolean): TasasOferta {
  const { oferta_ggf: ggf, oferta_ggv: ggv, oferta_ut: ut } = proyecto;
  // The offer counts as registered with its utility plus at least one of the two general expenses.
  // A utility of 0 is a valid entry, since the test is against null, and the missing expense is
  // taken as 0.
  const registrada = numero(ut) !== null && (numero(ggf) ?? numero(ggv)) !== null;
  return {
    gastos: registrada ? { ggf: numero(ggf) ?? 0, ggv: numero(ggv) ?? 0 } : null,
    gg: porSubp || proyecto.gg_modo === "Desagregado" ? null : numero(proyecto.gg),
    ut: porSubp ? null : (numero(ut) ?? numero(proyecto.ut)),
    igv: numero(proyecto.igv),
  };
}

/** Antes del contrato, el pie del presupuesto no conoce la oferta: aquí se aplica sobre su costo directo. */
function pieOfertado(estimado: Columna<Salida>, { gastos, ut: tasaUt, igv: tasaIgv }: TasasOferta) {
  const [cd, utEstimada] = [numero(estimado.cd), numero(estimado.ut)];
  // With any of these missing there is nothing complete to apply, so the budget's foot is returned
  // untouched rather than half recalculated.
  if (!gastos || cd === null || utEstimada === null || tasaIgv === null) return estimado;
  // Each step is rounded before the next uses it, so the printed lines add up. With cd 100000, ggf
  // 5000, ggv 7000, ut 0.10 and igv 0.18: gg 12000, ut 10000, sub 122000, igv 21960, tot 143960.
  const gg = r2(gastos.ggf + gastos.ggv);
  // The rate is null when rates go by subpresupuesto; the utility already worked out in the budget
  // is then kept.
  const ut = tasaUt === null ? utEstimada : r2(cd * tasaUt);
  const sub = r2(cd + gg + ut);
  const igv = r2(sub * tasaIgv);
  return { cd, gg, ut, sub, igv, tot: r2(sub + igv) };
}

type ClaveOferta = "cd" | "ggf" | "ggv" | "gg" | "ut" | "sub" | "igv" | "tot";
type Linea = LineaPie<ClaveOferta>;

function lineasPie(pie: Fuente["pie"], tasas: TasasOferta, formulaCd: string | null): Linea[] {
  const { gastos, gg, ut, igv } = tasas;
  const conTasa = (nombre: string, tasa: number | null, sufijo = ""): string =>
    tasa === null ? nombre : `${nombre} (${porcentaje(tasa)}${sufijo})`;
  // El contrato pudo firmarse con tasas por subpresupuesto: la cuenta general va solo donde da su cifra.
  const sobre = (base: "cd" | "sub", tasa: number | null, cifra: unknown): Linea["formula"] => {
    const monto = numero(pie[base]);
    // The formula is written where it gives the very figure in the foot. Otherwise the cell keeps
    // its plain amount, because a formula that disagreed would change the total as soon as the
    // sheet recalculated.
    const cuadra = tasa !== null && monto !== null && productoVisible(monto, tasa) === cifra;
    return celdas => (cuadra ? `ROUND(${celdas[base]}*${enFormula(tasa)},2)` : null);
  };
  const dato = (clave: "ggf" | "ggv", rotulo: string, valor: number): Linea => ({
    clave,
    rotulo,
    formula: () => null,
    valor,
  });
  const cd = numero(pie.cd);
  const sumaGg = gastos && r2(gastos.ggf + gastos.ggv);
  // A signed contract can carry general expenses other than the registered ones. In that case both
  // the percentage and the sum formula are dropped, and the contract's figure stands as it is. The
  // percentage also needs a cd other than zero, as it divides by it: 12000 over 100000 reads as
  // 12%.
  const cuadraGg = sumaGg === pie.gg;
  const lineasGg: Linea[] = gastos
    ? [
        dato("ggf", "Gastos generales fijos (oferta)", gastos.ggf),
        dato("ggv", "Gastos generales variables (oferta)", gastos.ggv),
        {
          clave: "gg",
          rotulo: conTasa("Gastos generales", cd && cuadraGg ? sumaGg! / cd : null, " del CD"),
          formula: c => (cuadraGg ? `${c.ggf}+${c.ggv}` : null),
          valor: pie.gg,
        },
      ]
    : [
        {
          clave: "gg",
          rotulo: conTasa("Gastos generales", gg),
          formula: sobre("cd", gg, pie.gg),
          valor: pie.gg,
        },
      ];
  // The formulas name other lines by key, not by row, so the two extra lines of a registered offer
  // don't disturb them. A key used in a formula must belong to a line in this list.
  return [
    { clave: "cd", rotulo: "Costo directo", formula: () => formulaCd, valor: pie.cd },
    ...lineasGg,
    { clave: "ut", rotulo: conTasa("Utilidad", ut), formula: sobre("cd", ut, pie.ut), valor: pie.ut },
    { clave: "sub", rotulo: "Subtotal", formula: c => `${c.cd}+${c.gg}+${c.ut}`, valor: pie.sub },
    {
      clave: "igv",
      rotulo: conTasa(etiquetaImpuesto(), igv),
      formula: sobre("sub", igv, pie.igv),
      valor: pie.igv,
    },
    { clave: "tot", rotulo: "Total de la oferta", formula: c => `${c.sub}+${c.igv}`, valor: pie.tot },
  ];
}

const COLUMNAS = COLS_DET.map(columna =>
  columna.clave === "pu" ? { ...columna, titulo: "Precio unitario ofertado" } : columna,
);

export function libroOferta(
  libro: Libro,
  lectura: SesionLectura,
  r: ResultadoMotor,
  ident: string,
  tipos: ReadonlyMap<string, string>,
): void {
  const proyecto: Proyecto = proyectoDe(lectura) ?? {};
  const porSubp = pieSubpActivo(lectura, r);
  const tasas = tasasDe(proyecto, porSubp);
  const fuente = fuenteDe(lectura, r, tipos);
  // The contract's foot is already the agreed one; the offer's rates are applied to the budget's
  // foot alone.
  if (!fuente.deContrato) fuente.pie = pieOfertado(fuente.pie, tasas);
  // The detail goes first: it tells where the foot may start and which formula gives the direct
  // cost.
  const detalle = hojaDetalle(libro, "Oferta", "Anexo de la oferta económica", ident, fuente.filas, COLUMNAS);

  const { hoja: h, ultima } = detalle;
  const inicio = ultima + 2;
  const lineas = lineasPie(fuente.pie, tasas, detalle.formulaCd(fuente.pie.cd));
  const { tot } = escribirPie(h, inicio, lineas);
  // First row below the foot, which has eight lines with a registered offer and six without. If
  // the detail ends at row 40, the foot starts at 42 and eight lines leave this at 50.
  let fila = inicio + lineas.length;

  const regla = reglaOferta(proyecto);
  if (!regla.aplica) {
    rotular(h, fila + 1, "Rango de la oferta", LETRA.bloque, 2);
    rotular(h, fila + 2, regla.rotulo, LETRA.dato, 2);
    fila += 3;
  }
  // The comparison takes up rows only when an amount was registered. The difference is a formula
  // on the total's cell, so it follows any price changed in the sheet; without a numeric total its
  // stored value is null.
  const monto = numero(proyecto.oferta_monto);
  if (monto !== null) {
    const total = numero(fuente.pie.tot);
    rotular(h, fila, "Monto ofertado registrado (Proyecto)", LETRA.dato, 2);
    montoEn(h, `F${fila}`, null, monto, FMT_PIE);
    rotular(h, fila + 1, "Diferencia: total de la oferta − monto registrado", LETRA.dato, 2);
    montoEn(
      h,
      `F${fila + 1}`,
      `ROUND(${tot}-F${fila},2)`,
      total === null ? null : r2(total - monto),
      FMT_PIE,
    );
    fila += 2;
  }
  // One row is left blank between the note and whatever was written last.
  nota(h, fila + 1, notaOferta(fuente.deContrato, tasas.gastos !== null, porSubp), 2);
}

const notaOferta = (deContrato: boolean, conOferta: boolean, porSubp: boolean): string =>
  [
    deContrato
      ? "Metrados y precios del contrato original (los de la oferta, si se importaron en Contrato)."
      : "Metrados del expediente y precios del presupuesto: escriba los precios unitarios ofertados en la columna E.",
    "Precios sin IGV.",
    conOferta
      ? "Gastos generales y utilidad de la oferta registrada en Proyecto."
      : "Gastos generales y utilidad del expediente; registre los de la oferta en Proyecto → Contrato.",
    ...(porSubp
      ? [
          "Con el pie por subpresupuesto, el GG y la utilidad son los del presupuesto (ver el libro del presupuesto).",
        ]
      : []),
  ].join(" ");
