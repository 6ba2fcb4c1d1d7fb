// Lo que Regularizaciones y el Calendario dicen distinto: puede impedir el cierre del período de corte.
import type { ResultadoMotor } from "@marevia/engine/tipos";
import { f2 } from "@marevia/shared/texto/formato-num";
import { type Lectura, leerProyecto, numero } from "../filas";
import { type ItemControl, revisar } from "../item-control";
import { cierresCerrados } from "../periodos-cerrados";
import {
  esDeMas,
  estaCerrado,
  notable,
  periodosDeCobro,
  regularizacionesPorOrigen,
  sumar,
} from "./regularizaciones";

export function controlesRegularizaciones(sesion: Lectura, r: ResultadoMotor): ItemControl[] {
  // These checks apply only to calculation version "2" and when reajDif is not set; otherwise the
  // list is empty and bloqueoRegularizaciones finds nothing that blocks.
  if (leerProyecto(sesion).txt("version_calculo") !== "2" || r.config.reajDif) return [];
  // With rows in the table, their sums are compared with the Calendario. With none there is
  // nothing to compare, so the search is for Calendario amounts that no origin period explains.
  const sinTabla = sesion.db.listado("regularizaciones").length === 0;
  return [
    ...definitivasQueNoCoinciden(sesion, r),
    ...(sinTabla ? montosSinOrigen(r) : montosSinAplicar(sesion, r)),
  ];
}

/** El texto del primer control que impide cerrar. */
export const bloqueoRegularizaciones = (sesion: Lectura, r: ResultadoMotor): string | null =>
  controlesRegularizaciones(sesion, r).find(({ bloquea }) => bloquea === "Sí")?.comprobacion ?? null;

/**
 * Returns a copy with the mark that bloqueoRegularizaciones looks for; the exact text "Sí" is what
 * stops a closing.
 */
const conBloqueo = (control: ItemControl, bloquea: boolean): ItemControl => ({
  ...control,
  bloquea: bloquea ? "Sí" : "No",
});

function definitivasQueNoCoinciden(sesion: Lectura, r: ResultadoMotor): ItemControl[] {
  const cierres = cierresCerrados(sesion);
  const deMas = esDeMas(sesion);
  // A definitive closing is reported for a notable difference; an origin that deMas accepts is
  // reported whatever its type of closing.
  return regularizacionesPorOrigen(sesion, r)
    .filter(origen => (origen.tipoCierre === "Definitivo" && notable(origen.dif)) || deMas(origen))
    .map(({ per, tipoCierre, sugerida, registrada }) => {
      const propias = sesion.db.listado("regularizaciones").filter(({ origen }) => origen === per);
      // Only collecting periods that are still open can be corrected, so they decide the advice:
      // with some open, fix the table; with none but something registered, document a correction;
      // with nothing registered, propose it.
      const abiertos = periodosDeCobro(propias).filter(cobro => !cierres.has(cobro));
      const consejo =
        abiertos.length > 0
          ? `En Reajuste, ${notable(sugerida) ? "corrija" : "elimine"} la regularización de P${per} y use «Aplicar al Calendario» antes de cerrar P${abiertos.join(", P")}`
          : propias.length > 0 || notable(registrada)
            ? "El cobro ya está cerrado: revise la diferencia y documente su corrección en un período abierto o en la liquidación; los cierres se conservan"
            : "Todavía no se cobró: en Reajuste, use «Proponer regularizaciones»";
      const conQue = tipoCierre === "Definitivo" ? "su cierre definitivo" : "sus índices definitivos";
      const texto = `La regularización de P${per} ya no coincide con ${conQue}: sugerida ${f2(sugerida)}, registrada ${f2(registrada)}. ${consejo}.`;
      // The mismatch blocks only while closing a period that collects it. For an origin P2
      // collected in P5, it blocks with the cutoff at 5 and is just a warning at 4.
      return conBloqueo(
        revisar(texto, registrada, sugerida, "Reajuste"),
        abiertos.some(cobro => cobro === r.config.corte),
      );
    });
}

function montosSinAplicar(sesion: Lectura, r: ResultadoMotor): ItemControl[] {
  const cierres = cierresCerrados(sesion);
  const enTabla = new Map<number, number>();
  // Several origins may be collected in one period, so their amounts are added up by cobro. Rows
  // without a collecting period are left out.
  for (const { cobro, monto } of sesion.db.listado("regularizaciones"))
    if (cobro !== null) enTabla.set(cobro, sumar([enTabla.get(cobro) ?? 0, monto]));
  const aMano = new Map<number, number>();
  for (const { per, rregm } of sesion.db.listado("calendario_manual"))
    if (per !== null) aMano.set(per, rregm ?? 0);

  // Walks the periods of both sources, taking the missing side as 0. That way an amount left in
  // the Calendario after its table rows were deleted is noticed too.
  return [...new Set([...enTabla.keys(), ...aMano.keys()])].flatMap(per => {
    const registrado = enTabla.get(per) ?? 0;
    const monto = aMano.get(per) ?? 0;
    // If the table adds up to 120 for P4 and the Calendario has 100, the difference of 20 is
    // reported, unless P4 is already closed.
    if (cierres.has(per) || !notable(registrado - monto)) return [];
    const texto = `La regularización de P${per} en Reajuste (${f2(registrado)}) no coincide con el Calendario (${f2(monto)}). Revise Reajuste y use «Aplicar al Calendario» antes de cerrar.`;
    return [conBloqueo(revisar(texto, monto, registrado, "Reajuste"), per === r.config.corte)];
  });
}

function montosSinOrigen({ calendario, config }: ResultadoMotor): ItemControl[] {
  // The earliest closed period with a suggested amount, in calendar order; undefined if there is
  // none.
  const primerOrigen = calendario.find(f => estaCerrado(f) && numero(f.rsugp) !== null)?.per;
  return calendario.flatMap(f => {
    const monto = f.rregm ?? 0;
    // An origin has to come before the period that collects it. If the first origin is P2, an
    // amount in P3 is accepted and one in P2 is reported; with no origin at all, every notable
    // amount in an open period is.
    const conOrigen = primerOrigen !== undefined && primerOrigen < f.per;
    if (estaCerrado(f) || !notable(monto) || conOrigen) return [];
    const texto = `La regularización del Calendario de P${f.per} (${f2(monto)}) no tiene un período de origen pendiente de regularización. En Reajuste revise los registros y use «Aplicar al Calendario» para retirar el importe que quedó después de eliminarlos.`;
    return [conBloqueo(revisar(texto, monto, 0, "Reajuste"), f.per === config.corte)];
  });
}
