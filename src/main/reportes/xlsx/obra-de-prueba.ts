// Una obra pequeña con cifras que no son redondas: dos subpresupuestos, sus análisis y sus gastos generales.
import { closePeriod } from "@marevia/engine/ops/cierres";
import type { ObraSesion } from "../../db/sesion";
import { armarInput } from "../../servicios/entrada";
import { calcular, escribir, obraVacia } from "../../servicios/presupuesto-de-prueba";

type Campos = Readonly<Record<string, string | number | null>>;

/**
 * Defaults of the project row; obraConDecimales spreads its argument over them, so a test states
 * just what differs.
 */
const PROYECTO: Campos = {
  ...{
    id: "proyecto",
    nombre: "Escuela",
    codigo: "E-1",
    contratista: "Consorcio Mantaro",
    moneda: "PEN",
    regimen: "Ley 32069",
  },
  ...{ inicio: "2025-01-15", fecha_ppto: "2024-11-30", plazo: 150, gg: 0.0875, ut: 0.06, igv: 0.18 },
  ...{ version_calculo: "2", apu_redondeo: "Tipo S10", area_techada: 812.45, base_io: "1992", corte: 2 },
  ...{
    reaj: "Sí",
    reaj_tipo: "Fórmula polinómica",
    reaj_base: "Valorización (CD+GG+U)",
    ded_ad: "Sí",
    amort: "Proporcional",
    ret: 0,
  },
};
/**
 * HE has no price: its unit is %MO, and the analyses give it as a percentage of labour.
 */
const RECURSOS = [
  ["MO", "Operario", "Mano de obra", "hh", 27.98, "47"],
  ["PE", "Peón", "Mano de obra", "hh", 19.83, "47"],
  ["CE", "Cemento", "Material", "bol", 27.54, "21"],
  ["AC", "Acero", "Material", "kg", 4.37, "03"],
  ["HE", "Herramientas", "Equipo", "%MO", null, "48"],
] as const;
/** Subpresupuesto, ítem, código, metrado, rendimiento y cemento o acero por unidad. */
const PARTIDAS = [
  ["001", "01", null],
  ["001", "01.01", "E1", 87.456, 22, "CE", 9.73],
  ["001", "01.02", "E2", 4378.92, 250, "AC", 1.05],
  ["002", "01", null],
  ["002", "01.01", "A1", 518.66, 9.5, "CE", 0.218],
] as const;
/**
 * Fixed amounts, monthly items and percentages over three different bases, so that the distinct
 * ways of stating an expense appear in the breakdown.
 */
const GASTOS: readonly Campos[] = [
  { tipo: "Fijo", desc: "Licitación", und: "glb", pu: 1850.75 },
  { tipo: "Variable", desc: "Residente", und: "mes", pu: 6500, vinc: "Sí" },
  { tipo: "Variable", desc: "Seguridad", und: "mes", tiempo: 4.5, part: 0.5, pu: 4333.33 },
  { tipo: "Fijo", desc: "SENCICO", und: "%", tasa: 0.002, base: "Subtotal sin IGV" },
  { tipo: "Fijo", desc: "Fianza", und: "%", tasa: 0.0035, base: "Total con IGV" },
  { tipo: "Fijo", desc: "Seguro", und: "%", tasa: 0.0025, base: "Costo directo" },
];

/**
 * Builds the budget alone, without contract or progress. Called with no subpresupuestos, it gives
 * one run of items and a null subp; given them, the partidas keep their block and the repeated
 * numbering.
 */
export function obraConDecimales(proyecto: Campos = {}, subpresupuestos: readonly Campos[] = []): ObraSesion {
  const s = obraVacia();
  escribir(s, "proyecto", { ...PROYECTO, ...proyecto });
  escribir(
    s,
    "recursos",
    ...RECURSOS.map(([cod, desc, tipo, und, precio, iu]) => ({ cod, desc, tipo, und, precio, iu })),
  );
  const conSubp = subpresupuestos.length > 0;
  // Title entries stop at the code, so the defaults turn their missing quantity, yield and amount
  // into null.
  for (const [subp, item, cod, metd = null, rend = null, rec, cant = null] of PARTIDAS) {
    // Without subpresupuestos the second block would repeat the items of the first. replace
    // changes just the first match, so 01.01 becomes 02.01 and not 02.02.
    const numero = conSubp || subp === "001" ? item : item.replace("01", "02");
    const tipo = cod ? "Partida" : "Título";
    escribir(s, "partidas", {
      item: numero,
      cod,
      desc: `${tipo} ${item}`,
      und: "m3",
      tipo,
      metd,
      rend,
      subp: conSubp ? subp : null,
    });
    // Titles have no code and so no unit price analysis; past this point rec is present, which is
    // what rec! relies on.
    if (!cod) continue;
    escribir(
      s,
      "apu",
      { par: cod, rec: "MO", met: "Cuadrilla", cuad: 1 },
      { par: cod, rec: "PE", met: "Cuadrilla", cuad: 0.33 },
      { par: cod, rec: rec!, met: "Cantidad", cant, desp: 0.05 },
      { par: cod, rec: "HE", met: "% MO", pct: 0.03 },
    );
  }
  // With an empty list this call writes no rows.
  escribir(s, "subpresupuestos", ...subpresupuestos);
  escribir(s, "gg_desagregado", ...GASTOS);
  escribir(
    s,
    "polinomica",
    ...[
      ["47", 1],
      ["21", 2],
      ["03", 3],
      ["48", 4],
      ["39", 5],
    ].map(([iu, mono]) => ({ iu: iu!, mono: mono! })),
  );
  escribir(
    s,
    "ppto_conceptos",
    { desc: "Supervisión", base: "% del presupuesto de obra", valor: 0.045 },
    { desc: "Expediente", base: "Monto", valor: 12_500 },
  );
  // Two quotes for the same resource, one above and one below its price of 27.54.
  escribir(
    s,
    "cotizaciones",
    { rec: "CE", proveedor: "Ferretería", precio: 27.9 },
    { rec: "CE", proveedor: "Depósito", precio: 27.175 },
  );
  return s;
}

/** Un día de un mes de la obra, contado desde el de inicio. */
const diaDe = (s: ObraSesion, per: number, dia: number): string => {
  // The month is 1-based in the text and 0-based in Date.UTC, and per 1 is the starting month,
  // hence the - 2. Starting on 2025-01-15, per 2 and day 25 give 2025-02-25. A month past December
  // rolls into the next year, and UTC keeps toISOString from shifting the day.
  const [anio, mes] = String(s.db.listado("proyecto")[0]!.inicio).split("-").map(Number);
  return new Date(Date.UTC(anio!, mes! + per - 2, dia)).toISOString().slice(0, 10);
};

/** El presupuesto pasa al contrato, con su programa y los avances de dos meses. */
function ponerEnMarcha(s: ObraSesion): void {
  // Unit prices come from the calculated budget and are copied into the contract rows as numbers.
  const precios = new Map(calcular(s).partidas.map(({ id, pu }) => [id, Number(pu)]));
  const aprobado = { fecha: "2024-12-20", estado: "Aprobado" };
  for (const { id, item, cod, desc, und, tipo, metd, subp } of s.db.listado("partidas")) {
    // Titles and partidas without a quantity do not enter the contract, the programme or the
    // progress.
    if (tipo !== "Partida" || !cod || !metd) continue;
    const partida = { item, cod, desc, und, subp, cbase: metd, pu: precios.get(id)! };
    escribir(s, "contrato", { ...partida, origen: "Base", doc: "Contrato", ...aprobado });
    escribir(s, "programa", { par: cod, ini: 1, dur: 5 });
    for (const [per, dia] of [
      [1, 28],
      [2, 25],
    ] as const) {
      // A seventh of the quantity in each of the two months leaves long decimals, which puts
      // rounding to work: 87.456 / 7 = 12.4937… The partida stays unfinished, with five sevenths
      // to go.
      const avance = { ref: `${cod}-${per}`, fecha: diaDe(s, per, dia), par: cod, cant: metd / 7 };
      escribir(s, "avances", { ...avance, estado: "Aprobado", doc: "Planilla" });
    }
  }
}

/**
 * Closes period 1 on day 5 of the second month. The input is put together from what the session
 * holds at that moment, so progress and indices must be written before this call.
 */
function cerrarPrimerMes(s: ObraSesion): void {
  const cierre = closePeriod(armarInput(s), 1, { fecha: `${diaDe(s, 2, 5)}T10:00:00`, usuario: "Residente" });
  // A refused closing stops the set-up here, instead of leaving tests to run on a project with no
  // closed month.
  if (!cierre.ok) throw new Error(cierre.mensaje);
  // closePeriod returns the rows to save by table; they reach the project through this loop.
  for (const [tabla, filas] of Object.entries(cierre.upserts)) escribir(s, tabla, ...filas);
}

/** La misma obra en ejecución, con su primer mes cerrado. */
export function obraEnMarcha(proyecto?: Campos): ObraSesion {
  const s = obraConDecimales(proyecto);
  ponerEnMarcha(s);
  // Two terms whose coefficients add up to 1.
  [0.6, 0.4].forEach((coef, i) => {
    const num = i + 1;
    escribir(s, "reajuste_monomio", { num, elem: `M${num}`, iu: i ? "39" : "47", coef, io: 480.9 });
    // The indices rise by a different step for each term: term 1 has 484.6 in month 1, and term 2
    // reaches 503.1 in month 3.
    for (const per of [1, 2, 3]) escribir(s, "reajuste_indice", { num, per, valor: 480.9 + 3.7 * per * num });
  });
  escribir(s, "reajuste_tipo", ...[1, 2, 3].map(per => ({ per, tipo: "Definitivo" })));
  cerrarPrimerMes(s);
  return s;
}

/**
 * En marcha desde noviembre de 2025: el índice de su segundo mes ya está en la base nueva. F1 reajusta las
 * estructuras con un promedio ponderado, F2 la arquitectura, y un adicional tiene la suya.
 */
export function obraDeTresFormulas(proyecto: Campos = {}): ObraSesion {
  // The caller's fields are spread last, so they can override even the start date and the advance
  // set here.
  const s = obraConDecimales(
    { inicio: "2025-11-03", fecha_ad_dir: "2025-11-10", ad_dir: 15_000, ...proyecto },
    [
      { cod: "001", desc: "Estructuras", formula: "F1", gg_pct: 0.0913 },
      { cod: "002", desc: "Arquitectura", formula: "F2", gg_pct: 0.12, ut_pct: 0.05 },
    ],
  );
  ponerEnMarcha(s);
  const documento = { doc: "AD-01", fecha: "2025-11-05", estado: "Aprobado" };
  // The fence is not among the budget's partidas, so ponerEnMarcha does not reach it: its
  // contract, programme and progress rows are written by hand. Its base quantity is 0, and the 60
  // m come from the modification.
  const cerco = { item: "09.01", cod: "N1", desc: "Cerco", und: "m", cbase: 0, pu: 77.77, subp: "001" };
  escribir(s, "contrato", { ...cerco, ...documento, origen: "Adicional" });
  escribir(s, "modificaciones", { num: "1", tipo: "Adicional", par: "N1", cant: 60, ...documento });
  escribir(s, "programa", { par: "N1", ini: 2, dur: 3 });
  const avance = { ref: "N1-2", fecha: diaDe(s, 2, 20), par: "N1", cant: 20 };
  escribir(s, "avances", { ...avance, estado: "Aprobado", doc: "Planilla" });

  const mano = { num: 1, elem: "Mano de obra", iu: "47", io: 640.2, iu_dic25: 712.34, iad: 705.1 };
  const cemento = { iu2: "21", w1: 0.7, w2: 0.3, io2: 410.5, iu_dic25_2: 455.5, iad2: 450.8 };
  const general = { num: 2, elem: "Índice general", iu: "39", io: 510.4, iu_dic25: 540.6, iad: 538.2 };
  // Factors that set the three formulas' indices apart, so that using the wrong formula changes
  // the result: 712.34 becomes 726.59 for F2 and 740.83 for AD-01.
  const alza: Readonly<Record<string, number>> = { "": 1, F2: 1.02, "AD-01": 1.04 };
  for (const formula of ["", "F2", "AD-01"]) {
    const suya: Campos = formula ? { formula } : {};
    // The second index and its weights, 0.7 and 0.3, go just to the rows written without a formula
    // field; valor2 below follows the same condition.
    const ponderado: Campos = formula ? {} : cemento;
    escribir(
      s,
      "reajuste_monomio",
      { ...mano, ...ponderado, ...suya, coef: 0.6 },
      { ...general, ...suya, coef: 0.4 },
    );
    const sube = alza[formula]!;
    // Month 1 repeats the iu_dic25 values of the terms, while months 2 and 3 are near 100 because
    // they are in the new base.
    for (const [per, valores] of [
      [1, [712.34, 540.6, 455.5]],
      [2, [100.4, 101.2, 99.1]],
      [3, [101.9, 101.7, 100.3]],
    ] as const) {
      const [uno, dos, tres] = valores.map(valor => Number((valor * sube).toFixed(2)));
      const segundo: Campos = formula ? {} : { valor2: tres! };
      escribir(s, "reajuste_indice", { num: 1, per, valor: uno!, ...segundo, ...suya });
      escribir(s, "reajuste_indice", { num: 2, per, valor: dos!, ...suya });
    }
  }
  escribir(s, "reajuste_tipo", ...[1, 2, 3].map(per => ({ per, tipo: "Definitivo" })));
  // Closing comes last, once the indices and their types are in place.
  cerrarPrimerMes(s);
  return s;
}
