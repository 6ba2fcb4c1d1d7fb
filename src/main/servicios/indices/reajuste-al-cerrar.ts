// Lo que el reajuste hace por su cuenta al cerrar un período, si nadie eligió otra cosa.
import type { ResultadoMotor } from "@marevia/engine/tipos";
import { LISTAS } from "@marevia/shared/catalogo";
import { f2 } from "@marevia/shared/texto/formato-num";
import { simboloMoneda } from "@marevia/shared/texto/moneda";
import { clave, type Lectura, leerProyecto, numero, texto } from "../filas";
import { notable } from "./regularizaciones";

/** Con la fórmula del contrato: un adicional con la suya no se compara con el programa de los demás. */
function valorizadasSinPrograma({ db }: Lectura, { cierre }: ResultadoMotor): string[] {
  // Keys of the formulas that have monomials; an additional whose document is among them has its
  // own formula.
  const formulas = new Set(db.listado("reajuste_monomio").map(({ formula }) => clave(formula)));
  const aparte = db
    .listado("contrato")
    .filter(({ origen, doc }) => texto(origen) === "Adicional" && formulas.has(clave(doc)));
  // Items that need no warning: those already in the programme and those of additionals with their
  // own formula. What remains was valued in the period without being programmed.
  const otras = new Set(
    [...db.listado("programa").map(({ par }) => par), ...aparte.map(({ cod }) => cod)].map(clave),
  );
  return cierre.detalle.flatMap(({ cod, cper }) =>
    (numero(cper) ?? 0) > 0 && !otras.has(clave(cod)) ? texto(cod) : [],
  );
}

export function avisosDeReajuste(sesion: Lectura, r: ResultadoMotor, per: number): string[] {
  const { proyecto, txt } = leerProyecto(sesion);
  // Periods start at 1 and the array at 0, so this relies on the calendar having one row per
  // period, in order and without gaps.
  const fila = r.calendario[per - 1];
  if (txt("reaj") !== "Sí" || !fila?.cde) return [];
  const avisos: string[] = [];
  // Positive means withheld and negative means returned, which is why the message chooses the verb
  // by sign and prints the absolute value.
  const retenido = numero(fila.dr) ?? 0;
  if (notable(retenido)) {
    // An adjustment entered by hand explains the amount, so it is named instead of the project
    // rule.
    const regla = notable(numero(fila.draj) ?? 0)
      ? "con el ajuste ingresado en Calendario"
      : `con la regla «${txt("reaj_atraso") || LISTAS.reajAtraso[0]}» (Proyecto, «Retención de reajuste en obras atrasadas»)`;
    // Missing programme entries are only looked for when money is withheld. One item is named by
    // its code; three are summed up as «3 partidas».
    const [una, ...otras] = retenido > 0 ? valorizadasSinPrograma(sesion, r) : [];
    const cuales = otras.length > 0 ? `${otras.length + 1} partidas` : una;
    const faltan = una ? `. Lo de ${cuales} no cuenta como programado: falta en Programación valorizada` : "";
    avisos.push(
      `${retenido > 0 ? "Se retienen" : "Se devuelven"} ${simboloMoneda(proyecto)} ${f2(Math.abs(retenido))} del reajuste por atraso, ${regla}${faltan}`,
    );
  }
  if (!texto(r.cierre.resumen.tipoidx))
    avisos.push(
      "El tipo de índice del período está vacío en Reajuste: se cierra como «Provisional» y después habrá que regularizarlo",
    );
  return avisos;
}
