// La Revisión y la liquidación del motor, completadas con lo que él no ve.
import { PENDIENTE } from "@marevia/engine/compute/control/liquidacion/estado";
import { PROGRAMA_DIF, SALDO_ADELANTOS, SIN_PROGRAMA } from "@marevia/engine/sheets/definiciones";
import type { FilaRevision, HojaLiquidacion, HojaRevision, ResultadoMotor } from "@marevia/engine/tipos";
import { DIFERENCIA_REDONDEO, esRedondeo } from "@marevia/shared/base/centimos";
import { r2 } from "@marevia/shared/base/round";
import { cita, regimenDe } from "@marevia/shared/norma/regimen";
import { cifra } from "@marevia/shared/texto/formato-num";
import { esModoInternacional } from "@marevia/shared/texto/internacional";
import { textoEnMoneda } from "@marevia/shared/texto/moneda";
import { esErrorMotor } from "@marevia/shared/texto/valor-motivo";
import { estaBajo80, porcentaje80 } from "../../servicios/contrato/indicadores-80";
import { type Leible, leer, numero, texto } from "../../servicios/filas";
import { notable } from "../../servicios/indices/regularizaciones";
import { conforme, type ItemControl, revisar, segun } from "../../servicios/item-control";
import { controlCoeficientes, kSinValor } from "./coeficientes";
import { controlesExpediente } from "./expediente";
import type { DatosExpediente } from "./expediente/datos";
import { controlesV2 } from "./v2";

type Obra = Leible<"proyecto"> | null | undefined;

/** Liquidada la obra, ya no se amortiza ni se programa nada. */
const SOLO_EN_EJECUCION = new Set([SALDO_ADELANTOS, SIN_PROGRAMA, PROGRAMA_DIF]);

/**
 * The engine's checks go first and the new ones after them. Neither r nor its checks are modified:
 * the criteria are rewritten on copies.
 */
export function revisionPresentada(
  r: ResultadoMotor,
  proyecto: Obra,
  modificaciones: readonly Leible<"modificaciones">[],
  contrato: readonly Leible<"contrato">[] = [],
  cierres: readonly Leible<"cierres">[] = [],
  datos: DatosExpediente = {},
): HojaRevision {
  // The order matters beyond display: when the engine reports no blocks, the message names the
  // first new check that blocks.
  const nuevas = [
    ...coeficientes(r, proyecto),
    ...avanceProgramado(r, proyecto),
    ...sumaAlzada(proyecto, modificaciones),
    ...controlesV2(r, proyecto, contrato, cierres),
    ...controlesExpediente(r, proyecto, datos),
  ];
  const { bloqueos, mensaje } = r.revision;
  // El motor escribe los importes en soles.
  const checks = r.revision.checks.map(c => ({ ...c, criterio: textoEnMoneda(c.criterio, proyecto) }));
  // A check marked as blocking counts only while its state is not OK, so a passed one stays in the
  // list without stopping the close.
  const impiden = nuevas.filter(({ bloquea, estado }) => bloquea === "Sí" && estado !== "OK");
  // The engine's count can be an error text. It is then returned as it is, with the engine's
  // message, since adding a number would produce a meaningless string.
  const total = typeof bloqueos === "number" ? bloqueos + impiden.length : bloqueos;
  return {
    checks: [
      ...checks.filter(({ comprobacion }) => !datos.liquidada || !SOLO_EN_EJECUCION.has(comprobacion)),
      ...nuevas,
    ],
    bloqueos: total,
    mensaje: impiden.length > 0 && typeof bloqueos === "number" ? resumen(bloqueos, impiden) : mensaje,
  };
}

/**
 * Also the key by which resumen recognises this check, so the list and the message must share this
 * constant.
 */
const COEFICIENTES = "Coeficientes K y Ka del período de corte dentro del rango esperado";

/**
 * Called only with at least one blocking check, which is why impiden[0] can be asserted. With
 * blocks from the engine, just the sum is given: 2 and 1 read as 3. Otherwise the first new one is
 * named as the cause.
 */
function resumen(delMotor: number, impiden: readonly FilaRevision[]): string {
  const n = impiden.length;
  if (delMotor > 0) return `${delMotor + n} comprobaciones bloquean el cierre`;
  const primera = impiden[0]!.comprobacion;
  const causa =
    primera === COEFICIENTES ? "coeficientes K, Ka o Ia/Io fuera de rango" : `«${recortar(primera)}»`;
  return `Hay ${segun(n, "1 comprobación que bloquea", `${n} comprobaciones que bloquean`)} el cierre: ${causa}.`;
}

const LARGO = 140;
/**
 * Cuts at 140 characters and then removes the last run of non-spaces with the space before it, so
 * no word is left halved. A phrase of up to 140 characters is returned whole.
 */
const recortar = (frase: string): string =>
  frase.length > LARGO ? `${frase.slice(0, LARGO).replace(/\s+\S*$/, "")}…` : frase;

function coeficientes(r: ResultadoMotor, proyecto: Obra): ItemControl[] {
  const n = numero(r.cierre.periodo);
  // A state that starts with "PERÍODO" is that of a period already closed, whose coefficients are
  // no longer examined.
  if (n === null || r.cierre.estado.startsWith("PERÍODO")) return [];
  const avisos = controlCoeficientes(proyecto, r, n).length;
  // Without adjustment the check is omitted, unless there are warnings to show.
  if (avisos === 0 && leer<"proyecto">(proyecto).txt("reaj") !== "Sí") return [];
  // A K without a value gives no range warning, so it is added here as one more finding; otherwise
  // an error would pass as in range.
  const hallazgos = avisos + (kSinValor(proyecto, r, n) ? 1 : 0);
  const control = (hallazgos > 0 ? revisar : conforme)(COEFICIENTES, hallazgos, "0", "Reajuste");
  return [{ ...control, bloquea: "Sí" }];
}

const SIN_IGV = "Valorización sin IGV";

/** Lo valorizado con gastos generales y utilidad frente a lo programado con las mismas tasas. */
function razonSinIgv({ calendario, presupuesto }: ResultadoMotor, n: number, programado: number): number {
  const { cd, gg, ut } = presupuesto.vigente;
  const costo = numero(cd) ?? 0;
  // Overheads and profit become rates on the direct cost: 100 and 50 on 1000 give 1.15. A cost of
  // 0 gives factor 1, which avoids dividing by it.
  const factor = costo === 0 ? 1 : 1 + (numero(gg) ?? 0) / costo + (numero(ut) ?? 0) / costo;
  // v is per period, so it is added up to the cut-off, rounding at each step to keep float residue
  // from building up.
  const valorizado = calendario
    .filter(({ per }) => per <= n)
    .reduce((suma, { v }) => r2(suma + (numero(v) ?? 0)), 0);
  return valorizado / (programado * factor);
}

function avanceProgramado(r: ResultadoMotor, proyecto: Obra): ItemControl[] {
  const n = numero(r.cierre.periodo);
  const fila = r.calendario.find(({ per }) => per === n);
  const [programado, valorizado] = [numero(fila?.cdpa), numero(fila?.cdea)];
  // A programme that is missing, zero or negative cannot be a divisor, so no check is made. A
  // valued amount of 0 does go on and counts as 0 % progress.
  if (n === null || !programado || programado < 0 || valorizado === null) return [];
  const sinIgv = leer<"proyecto">(proyecto).txt("base80") === SIN_IGV;
  const razon = sinIgv ? razonSinIgv(r, n, programado) : valorizado / programado;
  const base = sinIgv ? "valorización sin IGV: CD + GG + utilidad, sin reajuste" : "costo directo";
  const norma = cita(proyecto, "RLGCP 207.1", "RLCE 203.1", "RLGCP 207.1, como referencia");
  return [
    (estaBajo80(razon) ? revisar : conforme)(
      `Avance valorizado acumulado frente al programado (base: ${base}; atraso si es menor al 80 %; ${norma}). No declara por sí solo responsabilidad ni penalidad`,
      porcentaje80(razon),
      "≥ 80",
      "Calendario",
    ),
  ];
}

function sumaAlzada(proyecto: Obra, modificaciones: readonly Leible<"modificaciones">[]): ItemControl[] {
  if (leer<"proyecto">(proyecto).txt("sistema") !== "Suma alzada") return [];
  // Every modification of this type counts, whatever its state, drafts included.
  const mayores = modificaciones.filter(({ tipo }) => texto(tipo) === "Mayor metrado").length;
  return [
    (mayores > 0 ? revisar : conforme)(
      "Suma alzada: sin mayores metrados (en suma alzada no se pagan mayores metrados)",
      mayores,
      "0",
      "Modificaciones",
    ),
  ];
}

type FilasLiquidacion = HojaLiquidacion["filas"];

/** Lo que también entra en el total de las valorizaciones, tras la fila que ya lo acompaña. */
const DE_LAS_VALORIZACIONES: Readonly<Record<string, readonly string[]>> = {
  deducciones: ["deduccionesAvance", "reajusteRetenido"],
  amortMateriales: ["amortAvance"],
};

/** Cada cuadro con todo lo que lleva a su total, también lo que deja el redondeo de cada partida. */
function queSuman(filas: FilasLiquidacion): FilasLiquidacion {
  // Rows are looked up by key because a moved row can come before or after the one it will
  // accompany. An absent key counts as 0 in the amounts.
  const por = new Map(filas.map(fila => [fila.clave, fila]));
  const monto = (clave: string) => numero(por.get(clave)?.valor) ?? 0;
  const redondeo = r2(
    monto("contratoVigente") - monto("contratoOriginal") - monto("adicionales") - monto("deductivos"),
  );
  // These rows are dropped where they stood and reinserted after their companion, so none appears
  // twice.
  const movidas = new Set(Object.values(DE_LAS_VALORIZACIONES).flat());
  return filas.flatMap(fila => {
    const { clave, seccion } = fila;
    if (movidas.has(clave) || (clave === "detracciones" && !fila.valor && esModoInternacional())) return [];
    const suyas = (DE_LAS_VALORIZACIONES[clave] ?? []).flatMap(otra => por.get(otra) ?? []);
    // The moved copy takes its companion's section; otherwise it would still be shown in the table
    // it came from.
    const propias = [fila, ...suyas.map(suya => ({ ...suya, seccion }))];
    // The rounding row goes just before the current contract, so the rows above lead to that
    // total. It appears only when esRedondeo accepts the difference.
    return clave === "contratoVigente" && esRedondeo(redondeo)
      ? [{ clave: "redondeo", rotulo: DIFERENCIA_REDONDEO, seccion, valor: redondeo }, ...propias]
      : propias;
  });
}

/** El pago final que saldó la liquidación devolvió la retención y compensó lo que se debía de cada lado. */
function conTodoPagado(filas: FilasLiquidacion): FilasLiquidacion {
  const monto = (clave: string) => numero(filas.find(fila => fila.clave === clave)?.valor) ?? 0;
  // With a balance of 100 and 50 retained, collected rises by 100, returned retentions by 50, and
  // the other settlement items fall by 150: the three changes cancel out. Both pending rows go to
  // 0.
  const [saldo, retenido] = [monto("saldoPorCobrar"), monto("retencionPendiente")];
  // Lo cobrado en total no cambia.
  const cambio: Readonly<Record<string, number>> = {
    cobrado: saldo,
    saldoPorCobrar: -saldo,
    retencionesDevueltas: retenido,
    retencionPendiente: -retenido,
    cobradoOtrosLiquidacion: -saldo - retenido,
  };
  return filas.map(fila => {
    const suyo = cambio[fila.clave];
    // A row without a change, or with a change of 0, is returned as it was.
    return suyo ? { ...fila, valor: r2(monto(fila.clave) + suyo) } : fila;
  });
}

/**
 * En la versión de cálculo 1 el motor da por conciliada una obra con regularizaciones sin registrar. Y para él un
 * contrato resuelto, o un saldo que se compensó con otros conceptos de la liquidación, queda siempre por revisar.
 */
export function liquidacionPresentada(
  { liquidacion: { filas, ...hoja }, calendario }: ResultadoMotor,
  saldada = false,
): HojaLiquidacion {
  // The rows are completed before the state is decided, so every outcome below carries the same
  // added and moved rows.
  const liquidacion = { ...hoja, filas: queSuman(filas) };
  if (saldada && hoja.estado === PENDIENTE)
    return {
      ...liquidacion,
      filas: conTodoPagado(liquidacion.filas),
      estado: "Conciliado: la liquidación del contrato (F-01) está pagada y saldada.",
    };
  // Declared unknown because an error value may arrive where the type promises a text. It is
  // handled before the test for "Conciliado", which would otherwise return the bare error as the
  // state.
  const calculado: unknown = liquidacion.estado;
  if (esErrorMotor(calculado))
    return {
      ...liquidacion,
      estado: "Pendiente: hay importes que no se pueden calcular. Vea en Revisión qué dato les falta.",
    };
  // Only a reconciled state without its own pending figure goes on to the calendar. The key's
  // presence is enough, even with value 0.
  if ("regularizacionPendiente" in liquidacion.valores || !liquidacion.estado.startsWith("Conciliado"))
    return liquidacion;
  const pendientes = calendario.flatMap(({ per, rsug, rsugf, rsugp }) => {
    // rsugp takes priority when it has a value, including 0. Otherwise rsug counts only if its
    // flag is 1: 1000 with flag 1 is pending, 9 with flag 0 is not.
    const monto = numero(rsugp) ?? (rsugf === 1 ? (numero(rsug) ?? 0) : 0);
    return notable(monto) ? [{ per, monto }] : [];
  });
  const n = pendientes.length;
  if (n === 0) return liquidacion;
  const s = segun(n, "", "s");
  const periodos = pendientes.map(({ per }) => per).join(", ");
  const monto = cifra(pendientes.reduce((suma, p) => suma + p.monto, 0));
  return {
    ...liquidacion,
    estado: `Pendiente: hay ${segun(n, "una regularización", `${n} regularizaciones`)} de reajuste sugerida${s} (período${s} ${periodos}; ${monto}) sin registrar. ${segun(n, "Regístrela", "Regístrelas")} en una valorización posterior o en la liquidación contractual antes de dar por conciliada la obra.`,
  };
}

/**
 * The name chosen in the project prevails, in lower case; an empty one leaves the decision to the
 * regime.
 */
export function nombreCuaderno(proyecto: Obra): string {
  const elegido = leer<"proyecto">(proyecto).txt("cuaderno_nombre");
  if (elegido) return elegido.toLowerCase();
  return regimenDe(proyecto) === "Ley 32069" ? "cuaderno de incidencias" : "cuaderno de obra";
}
