// Lo que la Revisión avisa del F-01: si no concilia, lo que la garantía no cubre y lo que le falta para calcularse.
import type { ResultadoMotor } from "@marevia/engine/tipos";
import { cita } from "@marevia/shared/norma/regimen";
import { f2 } from "@marevia/shared/texto/formato-num";
import { resumenMayores } from "../contrato/mayores-valorizaciones";
import { enDias } from "../contrato/observar";
import { type Lectura, leerProyecto, numero, type ProyectoLeido, porId, texto } from "../filas";
import { type ItemControl, informar, revisar, segun } from "../item-control";
import { resolucionDe } from "./constatacion";
import { kLiquidacion } from "./k-liquidacion";
import { cobrosContados } from "./liquidacion-cobros";
import { CONCEPTO_INCENTIVO, CONCEPTO_SUPERVISION, registradoComo } from "./liquidacion-conceptos";
import { sumar } from "./liquidacion-contexto";
import { liquidacionEnTramite } from "./liquidacion-contrato";
import { cuadroF01 } from "./liquidacion-f01";
import type { LiquidacionF01 } from "./liquidacion-tipos";
import { diasDeSupervision } from "./liquidacion-tras-igv";

const LIQUIDACION = "Liquidación";

/**
 * Unlike the case of the general liquidation controls, here the F-01 is not nullable: controlesF01
 * returns before building it when the table does not apply.
 */
interface Caso extends ProyectoLeido {
  sesion: Lectura;
  r: ResultadoMotor;
  hoy: string;
  f01: LiquidacionF01;
}

export function controlesF01(sesion: Lectura, r: ResultadoMotor, hoy: string): readonly ItemControl[] {
  const f01 = cuadroF01(sesion, r, hoy);
  if (!f01.aplica) return [];
  const caso: Caso = { ...leerProyecto(sesion), sesion, r, hoy, f01 };
  return [
    ...conciliacion(caso),
    ...cobros(caso),
    ...garantia(caso),
    ...incentivo(caso),
    ...utilidad(caso),
    ...supervision(caso),
    ...mayoresSinK(caso),
  ];
}

/** Con qué se compara un saldo a favor de la entidad. */
export function textoGarantiaF01({ garantia: { monto, porRetencion, retenido } }: LiquidacionF01): string {
  // Without retention, the guarantee is just the amount of the guarantees. With it, the retained
  // sum is described apart, since the balance already includes it and adding it to the coverage
  // would count it twice.
  if (!porRetencion) return f2(monto);
  // Half a cent is the threshold so that an amount that would be shown as 0.00 is not mentioned.
  // With 0 in guarantees and 5000 retained, the text speaks only of the retention.
  const ademas = monto > 0.005 ? `${f2(monto)} en cartas fianza o pólizas; además, ` : "";
  return `${ademas}la garantía de esta obra es la retención: ${f2(retenido ?? 0)} retenidos y no devueltos, que el saldo ya incluye como retención por devolver`;
}

/**
 * The difference can come as text instead of a number; then there is no figure to compare and no
 * notice is given.
 */
const conciliacion = ({ f01: { diferenciaMotor, saldo } }: Caso): ItemControl[] =>
  typeof diferenciaMotor === "string" || Math.abs(diferenciaMotor) < 0.01
    ? []
    : [
        revisar(
          `Liquidación: el saldo del F-01 (${f2(saldo)}) no concilia con el saldo del cálculo y los conceptos de la liquidación (diferencia ${f2(diferenciaMotor)})`,
          diferenciaMotor,
          0,
          LIQUIDACION,
        ),
      ];

const MAX_COBROS = 3;

function cobros({ sesion, r, f01 }: Caso): ItemControl[] {
  const filas: ItemControl[] = [];
  const validados = porId(r.cobros);
  // Looks up each counted collection in the engine's validation by id. One that the engine does
  // not list is not reported, because there is no verdict on it.
  const incompletos = cobrosContados(sesion).filter(({ id }) => {
    const validado = validados.get(id);
    return validado !== undefined && validado.val !== "OK";
  });
  const n = incompletos.length;
  if (n > 0) {
    // Names at most three collections, by reference, or by concept when the reference is blank; n
    // still counts them all.
    const cuales = incompletos.slice(0, MAX_COBROS).map(({ ref, concepto }) => texto(ref) || concepto);
    filas.push(
      revisar(
        `Liquidación: ${n} ${segun(n, "cobro confirmado está incompleto", "cobros confirmados están incompletos")} (${cuales.join(", ")}): el F-01 los cuenta como cobrados, pero el saldo neto por cobrar del cálculo no; complete su documento y, si pagan una valorización, su N°`,
        n,
        0,
        "Cobros",
      ),
    );
  }
  // Adds the rows without a type plus the IGV row, the only typed one that enters. Including the
  // other typed rows would alter the total that has to match what was collected.
  const pagado = sumar(
    f01.filas.filter(({ tipo, clave }) => !tipo || clave === "igv").map(fila => fila.pagado),
  );
  if (Math.abs(pagado - f01.cobrado) >= 0.01)
    filas.push(
      revisar(
        `Liquidación: la columna «Pagado» (${f2(pagado)}) no suma lo cobrado (${f2(f01.cobrado)})`,
        pagado,
        f01.cobrado,
        "Cobros",
      ),
    );
  return filas;
}

function garantia({ sesion, r, f01, proyecto }: Caso): ItemControl[] {
  // Compares strictly with false: any other value means that the coverage is not known to fall
  // short, and gives no notice. It also waits until the work has reached its liquidation stage, so
  // a provisional balance does not trigger it during construction.
  if (f01.garantia.cubre !== false || !liquidacionEnTramite(sesion, r)) return [];
  return [
    revisar(
      `Revisar: el saldo a favor ${f01.aFavor} (${f2(-f01.saldo)}) supera la garantía de fiel cumplimiento vigente (${textoGarantiaF01(f01)}); la diferencia se cobra al contratista (${cita(proyecto, "RLGCP 118 y 123.1", "RLCE 155 y 166.1")})`,
      f01.garantia.monto,
      -f01.saldo,
      "Garantías y oferta",
    ),
  ];
}

function incentivo({ sesion, r }: Caso): ItemControl[] {
  const { incentivo } = r.liquidacion.valores;
  const calculado = numero(incentivo);
  const registrado = registradoComo(sesion, CONCEPTO_INCENTIVO);
  const filas: ItemControl[] = [];
  // Needs both figures. A registered 0 against a calculated 1200 is reported, because 0 is a
  // registered amount; with nothing registered there is no discrepancy.
  if (registrado !== null && calculado !== null && Math.abs(registrado - calculado) >= 0.01)
    filas.push(
      informar(
        `Liquidación: el incentivo por culminación anticipada registrado (${f2(registrado)}) difiere del calculado (${f2(calculado)}; RLGCP 162 a); manda lo registrado`,
        registrado,
        calculado,
        LIQUIDACION,
      ),
    );
  // Looks at the raw value from the engine, where this mark stands for an incentive that could not
  // be calculated, as opposed to one that simply does not apply.
  if (incentivo === "#N/A")
    filas.push(
      revisar(
        "Liquidación: la obra culminó antes del plazo vigente, pero sin los GG variables (desagregado o GG fijos de la oferta) no se calcula el incentivo (RLGCP 162 a)",
        "No calculado",
        "GG variables",
        "Gastos generales",
      ),
    );
  return filas;
}

function utilidad({ sesion, r, txt, proyecto, f01 }: Caso): ItemControl[] {
  const { resuelta, imputable, fecha } = resolucionDe(sesion);
  // The notice concerns only a termination attributable to the entity in a public work with price
  // adjustment. Without adjustment no K is expected, so its absence means nothing.
  if (f01.plantilla === "privado" || !resuelta || imputable !== "Entidad" || txt("reaj") !== "Sí") return [];
  if (kLiquidacion(sesion, r, fecha).k !== null) return [];
  return [
    revisar(
      `Liquidación: la utilidad por resolución imputable a la entidad va sin actualizar: no hay un K con índices definitivos hasta la resolución (${cita(proyecto, "RLGCP 123.5", "RLCE 207.5")})`,
      "—",
      "K definitivo",
      "Reajuste",
    ),
  ];
}

function supervision({ sesion, r, proyecto, monto, f01 }: Caso): ItemControl[] {
  const dias = diasDeSupervision(sesion, r);
  const registrada = registradoComo(sesion, CONCEPTO_SUPERVISION) !== null;
  // Asks for the daily cost only if it would change something: there are days to charge, no cost
  // is entered and the concept was not already registered by hand.
  if (f01.plantilla === "privado" || dias === 0 || monto("sup_costo_diario") > 0 || registrada) return [];
  return [
    informar(
      `Liquidación: ${enDias(dias)} de atraso imputable: registre en Proyecto el costo diario de la supervisión para descontar su mayor costo (${cita(proyecto, "RLGCP 210.5", "RLCE 189")})`,
      dias,
      "Costo diario",
      "Proyecto",
    ),
  ];
}

function mayoresSinK({ sesion, r, hoy }: Caso): ItemControl[] {
  // Keeps the entries that have a number but no adjustment. An adjustment of 0 is a calculated
  // result and is not included.
  const sinK = resumenMayores(sesion, r, hoy).valorizaciones.filter(
    ({ numero: n, reajuste }) => n !== null && reajuste === null,
  );
  // Has to come before the message, which takes its explanation from the first entry. The codes of
  // all the entries are listed, but only that first explanation is shown.
  if (sinK.length === 0) return [];
  return [
    revisar(
      `Liquidación: ${sinK.map(({ cod }) => cod).join(", ")} sin K para el reajuste: el F-01 los toma sin reajuste (${sinK[0]!.est})`,
      sinK.length,
      0,
      "Ampliaciones",
    ),
  ];
}
