// Ocho obras pequeñas, una de cada clase, desde su presupuesto hasta su liquidación.
import type { ResultadoOperacion } from "@marevia/engine/tipos";
import type { Fila, NombreTabla } from "@marevia/shared/catalogo";
import type { ContextoSesion } from "../src/main/db/apertura";
import { ObraSesion } from "../src/main/db/sesion";
import { PuenteMotor } from "../src/main/puente/puente";
import { operarLiquidacion } from "../src/main/servicios/cierre/liquidacion-operar";
import { operarVersiones } from "../src/main/servicios/contrato/programa-versiones-operar";
import { operarSupervisor } from "../src/main/servicios/ejecucion/supervisor";

type Campos<T extends NombreTabla> = Partial<Fila<T>>;
type Tablas = { readonly [T in NombreTabla]?: readonly Campos<T>[] };

/**
 * What a class changes with respect to the common work. An empty object means the base work as it
 * stands.
 */
interface Clase {
  proyecto?: Campos<"proyecto">;
  subpresupuestos?: readonly Campos<"subpresupuestos">[];
  /** Los meses que se ejecutaron; los tres si llegó a su fin. */
  meses?: 2 | 3;
  /**
   * Leaves out both additional-quantity changes and their documents, while the additional work and
   * the reduction remain.
   */
  sinMayorMetrado?: true;
}

/**
 * The first entry names no formula, so presupuestar gives it F1, while preparar collects only the
 * named F2 and adds it to the rows with a null formula.
 */
const dosFormulas = [{ cod: "001" }, { cod: "002", formula: "F2" }] as const;

/**
 * The project fields of a class are spread over PROYECTO, so a class lists only what differs from
 * it.
 */
export const CLASES: Readonly<Record<string, Clase>> = {
  "a precios unitarios": {},
  "a suma alzada": { proyecto: { sistema: "Suma alzada" }, sinMayorMetrado: true },
  "privada, en dólares": {
    proyecto: {
      ...{ regimen: "Privado", moneda: "USD", tipo_cambio: 3.752, cliente_tipo: "Empresa privada" },
      ...{ ad_con_igv: "No", ret: 0.05, ret_modo: "Porcentaje de cada pago", pen_igv: "Antes del IGV" },
    },
  },
  "con dos fórmulas": { subpresupuestos: dosFormulas },
  "con tasas por subpresupuesto": {
    proyecto: { pie_modo: "Pie por subpresupuesto" },
    subpresupuestos: [
      { cod: "001", gg_pct: 0.0513, ut_pct: 0.05 },
      { cod: "002", gg_pct: 0.1987, ut_pct: 0.0725 },
    ],
  },
  "de la Ley 30225": { proyecto: { regimen: "Ley 30225", fecha_conv: "2024-01-10" } },
  "resuelta a medio camino": { meses: 2 },
  "de esquema mixto": {
    proyecto: { sistema: "Esquema mixto", reaj_momento: "En la liquidación" },
    subpresupuestos: [
      { cod: "001", sistema: "Suma alzada" },
      { cod: "002", sistema: "Precios unitarios" },
    ],
  },
};

const HOY = "2024-09-02";
const USUARIO = "Ana";

/**
 * The 92 days from 1 March cover March, April and May, the three periods that can be executed. The
 * cut-off starts at 1 and terminarObra moves it.
 */
const PROYECTO = {
  ...{ nombre: "Puente Sur", codigo: "PS-1", regimen: "Ley 32069", sistema: "Precios unitarios" },
  ...{ cliente: "Municipio", contratista: "Andina", resp: "Rosa Díaz", sup: "Luis Vega" },
  ...{ moneda: "PEN", inicio: "2024-03-01", plazo: 92, plazo_orig: 92, fecha_ppto: "2024-01-15" },
  ...{ contrato_num: "015", contrato_fecha: "2024-02-10", fecha_conv: "2024-01-20", cui: "245" },
  ...{ gg: 0.1037, ut: 0.0713, igv: 0.18, reaj: "Sí", reaj_tipo: "Fórmula polinómica" },
  ...{ reaj_base: "Valorización (CD+GG+U)", reaj_momento: "En cada valorización", base_io: "1992" },
  ...{ version_calculo: "2", pen_modo: "En cada valorización", modif_val: "Independiente", corte: 1 },
  ...{ ded_ad: "Sí", amort: "Proporcional", detraccion: 0.04, ret: 0 },
} as const satisfies Campos<"proyecto">;

/** Subpresupuesto, ítem, código, metrado, precio del insumo y cantidad del análisis. */
const PARTIDAS = [
  ["001", "01.01", "E1", 37.46, 183.17, 1.0537],
  ["001", "01.02", "E2", 212.33, 41.93, 0.8291],
  ["001", "02.01", "E3", 1893.07, 5.37, 1.0301],
  ["002", "01.01", "A1", 158.61, 63.79, 1.1033],
  ["002", "01.02", "A2", 77.77, 97.03, 0.9177],
  ["002", "02.01", "A3", 9.13, 811.11, 1.0077],
] as const;

/** Qué parte de cada partida se ejecuta en cada mes; el último completa lo que falte. */
const PARTES = [0.3127, 0.3571];
/**
 * Rounds the month's quantities to two decimals; the last month makes up for what rounding leaves
 * over.
 */
const dosDecimales = (x: number): number => Math.round(x * 100) / 100;

/**
 * The coefficients add up to 1, and the order must match the columns of INDICES.
 */
const MONOMIOS = [
  { num: 1, elem: "Mano de obra", iu: "47", coef: 0.587, io: 583.41, iad: 590.12 },
  { num: 2, elem: "Índice general", iu: "39", coef: 0.413, io: 471.33, iad: 473.05 },
] as const;
/**
 * One row per month and one column per monomial, in the order of MONOMIOS.
 */
const INDICES = [
  [591.72, 474.19],
  [597.03, 476.88],
  [603.91, 479.02],
] as const;

/**
 * Turns a failed result into an exception, so the preparation stops at the operation that failed
 * instead of going on with a half-made work.
 */
function exigir(r: ResultadoOperacion): void {
  if (!r.ok) throw new Error(`${r.mensaje} ${r.detalle}`);
}

/**
 * The order of the steps is part of the result: budget, contract, programme and indices, then the
 * months one by one, and finally the paperwork for the liquidation. The returned motor remains
 * tied to the session it filled.
 */
export function terminarObra(ctx: ContextoSesion, clase: Clase): PuenteMotor {
  const { meses = 3 } = clase;
  const sesion = ObraSesion.nueva(ctx);
  const motor = new PuenteMotor(
    sesion,
    () => {},
    () => HOY,
  );
  // The helpers receive this function instead of the session, so their writes all go in as one
  // operation per call.
  const guardar = (tablas: Tablas) => sesion.aplicarOperacion("Preparar", tablas as never, {});
  const subps = clase.subpresupuestos ?? [];
  presupuestar(guardar, clase);
  const doc = "Contrato 015";
  // Approval needs the budget already saved, and ejecutar later takes its quantities from the
  // valuation lines of the resulting contract.
  exigir(motor.aprobarContrato({ usuario: USUARIO, fecha: "2024-02-10", doc, fechaDoc: "2024-02-10" }));
  preparar(guardar, subps);
  const programa = { op: "guardar", tipo: "Contractual", doc };
  operarVersiones(sesion, motor.resultado(), programa, "2024-02-20");
  // The session is new and just one version has been saved, so the first in the list is the one to
  // approve.
  const { id } = sesion.db.listado("programa_version")[0]!;
  operarVersiones(sesion, motor.resultado(), { op: "aprobar", id, confirmado: true }, "2024-02-20");

  for (let corte = 1; corte <= meses; corte++) {
    // The cut-off is saved before anything else in the month, so that progress and closing refer
    // to this period.
    sesion.guardarFilas("proyecto", [{ id: "proyecto", corte }]);
    // The changes go in before the progress of month 2, so ejecutar already finds the new partida
    // N1 and the altered quantities.
    if (corte === 2) modificar(guardar, clase);
    ejecutar(guardar, motor, corte);
    // The deliverable is saved before the last closing. A work resolved after two months never
    // gets here.
    if (corte === 3) guardar({ entregables: [{ tipo: "Plano post construcción", numero: "1", fecha: HOY }] });
    exigir(motor.cerrarPeriodo({ usuario: USUARIO, fecha: HOY }));
    // Comes after the closing, since the supervisor's agreement is given for the period just
    // closed.
    operarSupervisor(sesion, motor.resultado(), HOY, { per: corte, op: "conforme" });
  }
  terminar(guardar, meses);
  operarLiquidacion(sesion, motor.resultado(), HOY, { op: "precargarComparativo", confirmado: true });
  return motor;
}

type Guardar = (tablas: Tablas) => void;

function presupuestar(guardar: Guardar, { proyecto, subpresupuestos = [] }: Clase): void {
  const conSubp = subpresupuestos.length > 0;
  // Without subpresupuestos both halves share one numbering, so items of 002 move to chapters 11
  // and 12: 01.01 becomes 11.01. With them, each half keeps its own numbering and items may
  // repeat.
  const item = (subp: string, suyo: string) => (conSubp || subp === "001" ? suyo : `1${suyo.slice(1)}`);
  // The map removes repeated chapters: six partidas leave four titles, in the order in which they
  // first appear.
  const titulos = new Map(
    PARTIDAS.map(([subp, suyo]) => {
      const titulo = item(subp, suyo).slice(0, 2);
      return [`${subp}-${titulo}`, { item: titulo, subp: conSubp ? subp : null }];
    }),
  );
  // Each partida has one material of its own, named M plus its code, so its cost depends on that
  // price and that quantity alone. Values given by the class are spread last and win over the
  // defaults.
  guardar({
    proyecto: [{ id: "proyecto", ...PROYECTO, ...proyecto }],
    subpresupuestos: subpresupuestos.map(fila => ({ desc: `Parte ${fila.cod}`, formula: "F1", ...fila })),
    recursos: PARTIDAS.map(([, , cod, , precio]) => ({
      ...{ cod: `M${cod}`, desc: `Insumo de ${cod}`, tipo: "Material", und: "und", precio, iu: "21" },
    })),
    partidas: [
      ...[...titulos.values()].map(
        fila => ({ ...fila, tipo: "Título", desc: `Capítulo ${fila.item}` }) as const,
      ),
      ...PARTIDAS.map(([subp, suyo, cod, metd]) => ({
        ...{ item: item(subp, suyo), cod, desc: `Partida ${cod}`, und: "m3", tipo: "Partida", rend: 10 },
        ...{ metd, subp: conSubp ? subp : null },
      })),
    ],
    apu: PARTIDAS.map(([, , par, , , cant]) => ({ par, rec: `M${par}`, met: "Cantidad", cant })),
  } as Tablas);
}

function preparar(guardar: Guardar, subps: readonly Campos<"subpresupuestos">[]): void {
  // Null stands for the rows without a named formula and is always there. With two formulas the
  // list is null and F2; in the other classes of CLASES it is null alone.
  const formulas = [null, ...subps.flatMap(({ formula = null }) => formula ?? [])];
  // Programmes alternate between months 1 to 3 and months 2 to 3, so they share the same end. A
  // second formula has its indices raised by 3.1 over the same base: 591.72 becomes 594.82, which
  // gives it a different K.
  guardar({
    programa: PARTIDAS.map(([, , par], i) => ({ par, ini: 1 + (i % 2), dur: 3 - (i % 2) })),
    penalidades: [{ tipo: "Otra penalidad", fecha: "2024-03-20", per: 1, monto: 85.5, doc: "Carta 2" }],
    adelantos: [{ tipo: "Directo", numero: "1", fecha: "2024-02-28", monto: 5000 }],
    proyecto: [{ id: "proyecto", ad_dir: 5000, fecha_ad_dir: "2024-02-28" }],
    reajuste_monomio: formulas.flatMap(formula => MONOMIOS.map(m => ({ ...m, formula }))),
    reajuste_indice: formulas.flatMap((formula, f) =>
      INDICES.flatMap((valores, i) =>
        valores.map((valor, m) => ({ num: m + 1, per: i + 1, valor: valor + f * 3.1, formula })),
      ),
    ),
    reajuste_tipo: INDICES.map((_, i) => ({ per: i + 1, tipo: "Definitivo" })),
  });
}

/** En abril llegan un adicional, una reducción y dos mayores metrados, uno todavía sin aprobar. */
function modificar(guardar: Guardar, { subpresupuestos = [], sinMayorMetrado }: Clase): void {
  const fecha = "2024-04-08";
  // New work hangs from the second subpresupuesto, or from none if the class doesn't have them.
  const subp = subpresupuestos[1]?.cod ?? null;
  const aprobado = { fecha, estado: "Aprobado" } as const;
  // Enters the contract with a base quantity of 0; its 21.37 come from change number 1, so the
  // quantity isn't counted twice.
  const nueva = { item: "99.01", cod: "N1", desc: "Muro", und: "m3", cbase: 0, pu: 87.43, subp } as const;
  const mayor = { tipo: "Mayor metrado", par: "A1", ...aprobado } as const;
  // The second entry replaces the approved state because its own estado comes after the spread.
  const mayores = sinMayorMetrado
    ? []
    : [
        { ...mayor, num: "3", cant: 13.33, doc: "MM-01" },
        { ...mayor, num: "4", cant: 2.41, doc: "MM-02", estado: "Autorizado" } as const,
      ];
  // The additional-quantity documents are derived from the changes themselves, so a class without
  // those changes has no loose documents.
  guardar({
    modif_docs: [
      { cod: "AD-01", tipo: "Adicional", resolucion: "R-1", res_fecha: fecha },
      { cod: "RD-01", tipo: "Reducción", resolucion: "R-2", res_fecha: fecha },
      ...mayores.map(({ doc: cod }) => ({ cod, tipo: "Mayor metrado", as_aut: "12" }) as const),
    ],
    contrato: [{ ...nueva, ...aprobado, origen: "Adicional", doc: "AD-01", gg_ad: 0.0891 }],
    modificaciones: [
      { num: "1", tipo: "Adicional", par: "N1", cant: 21.37, doc: "AD-01", ...aprobado },
      { num: "2", tipo: "Deductivo", par: "A3", cant: 1.07, doc: "RD-01", ...aprobado },
      ...mayores,
    ],
    programa: [{ par: "N1", ini: 2, dur: 2 }],
  });
}

function ejecutar(guardar: Guardar, motor: PuenteMotor, per: number): void {
  // There are two fractions for three months, so month 3 gets undefined, which marks the month
  // that takes the whole balance.
  const parte = PARTES[per - 1];
  // Quantities come from the engine's current valuation and not from PARTIDAS, so they already
  // include approved changes and previous closings.
  const avances = motor.resultado().valorizacion.lineas.flatMap(({ cod, cvig, saldo }) => {
    const queda = Number(saldo);
    // In month 1, E1 takes 37.46 × 0.3127 = 11.71. The minimum stops a month from going beyond the
    // balance, for example after a reduction.
    const cant = parte === undefined ? queda : Math.min(queda, dosDecimales(Number(cvig) * parte));
    // Lines with nothing left to execute produce no progress row.
    return cant > 0 ? [{ par: cod, cant }] : [];
  });
  // Period 1 is March, so the dates are 20 March, 20 April and 20 May. The fixed zero works only
  // while the month has one digit.
  const fecha = `2024-0${per + 2}-20`;
  guardar({
    avances: avances.map(({ par, cant }) => ({
      ...{ ref: `${par}-${per}`, fecha, par, cant, estado: "Aprobado", doc: "Planilla" },
    })) as Tablas["avances"],
    costos: [{ ref: `C-${per}`, fecha, tipo: "Material", importe: 9000.37 * per, doc: "F-1" }],
  } as Tablas);
}

function terminar(guardar: Guardar, meses: number): void {
  // One final quantity is below the budgeted one, 209.17 against 212.33, and the other above it,
  // 78.91 against 77.77, so the final measurement differs in both directions.
  const metrado_final = [
    { par: "E2", cant_final: 209.17 },
    { par: "A2", cant_final: 78.91 },
  ];
  const constatacion = [{ fecha: "2024-06-10", acta: "3", participantes: "Ana Ríos" }];
  const tramite = { f_presenta: "2024-08-10", elaboro: "Contratista" } as const;
  // Fewer than three months means the contract was resolved: the work is marked as such and has
  // neither reception nor final quantities, and the liquidation process states what starts it.
  if (meses < 3)
    guardar({
      proyecto: [{ id: "proyecto", estado_obra: "Resuelta", estado_doc: "R-9" }],
      constatacion,
      liquidacion_tramite: [{ ...tramite, inicio_tipo: "Resolución del contrato consentida" }],
    });
  else
    guardar({
      metrado_final,
      constatacion,
      recepcion: [{ f_solicitud: "2024-06-01", comite: "Ana Ríos", f_recepcion: "2024-06-20" }],
      liquidacion_tramite: [tramite],
    });
}
