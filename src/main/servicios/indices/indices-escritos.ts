// Un índice es uno solo en cada mes: lo que la obra ya tiene en una fórmula vale para las demás.
import type { ResultadoMotor } from "@marevia/engine/tipos";
import { nombreFormula } from "@marevia/shared/cierres/formulas";
import { type BaseIu, baseIuDeMes } from "@marevia/shared/indices/iu";
import { f2 } from "@marevia/shared/texto/formato-num";
import { clave, type Lectura, leerProyecto, numero, texto } from "../filas";
import { type ItemControl, revisar } from "../item-control";
import {
  codigoDe,
  INDICES_MONOMIO,
  mesDelIndice,
  monomiosDe,
  rotuloMes,
  siPositivo,
} from "./indices-codigos";

interface IndiceEscrito {
  per: number;
  cod: string;
  valor: number;
  /** Vacía, la del contrato. */
  formula: string;
}

/** Los de cada período, con el código de la base en que se publica su mes; primero los del contrato. */
export function indicesEscritos(
  sesion: Lectura,
  baseDe: (per: number) => BaseIu | undefined,
): IndiceEscrito[] {
  // Keyed by number and formula, since numbers repeat between formulas; an index row whose monomio
  // is not found gives nothing.
  const monomios = new Map(monomiosDe(sesion).map(m => [`${m.num}|${clave(m.formula)}`, m]));
  // The closing sort maps the contract to 0 and the rest to 1 and is stable, so table order holds
  // within each group. Callers that take the first match for a period and code get the contract's
  // value when it has one.
  return sesion.db
    .listado("reajuste_indice")
    .flatMap(fila => {
      const monomio = monomios.get(`${fila.num}|${clave(fila.formula)}`);
      const per = numero(fila.per);
      const base = per === null ? undefined : baseDe(per);
      if (!monomio || per === null || !base) return [];
      return INDICES_MONOMIO.flatMap(indice => {
        const [cod, valor] = [codigoDe(monomio, indice, base), siPositivo(fila[indice.valor])];
        return cod && valor !== null ? { per, cod, valor, formula: texto(fila.formula) } : [];
      });
    })
    .sort((a, b) => Number(a.formula !== "") - Number(b.formula !== ""));
}

export function controlesIndicesDistintos(sesion: Lectura, r: ResultadoMotor): ItemControl[] {
  const versionDos = leerProyecto(sesion).txt("version_calculo") === "2";
  // Periods count from 1 and the calendar array from 0. When this gives no month, baseDe gives
  // undefined and indicesEscritos drops the row, which is why the message below can assert the
  // month.
  const mesDe = (per: number) => mesDelIndice(r.calendario[per - 1]?.ini, versionDos);
  const vistos = new Map<string, IndiceEscrito>();
  const avisos: ItemControl[] = [];
  const baseDe = (per: number) => {
    const mes = mesDe(per);
    return mes ? baseIuDeMes(mes) : undefined;
  };
  for (const escrito of indicesEscritos(sesion, baseDe)) {
    const { per, cod, valor, formula } = escrito;
    // Each value is compared, exactly and without tolerance, with the first one seen for its
    // period and code. With 104.50 in the contract and 105.40 in AD-01, the first is stored and
    // the second yields one notice quoting both.
    const primero = vistos.get(`${per}|${cod}`);
    if (!primero) vistos.set(`${per}|${cod}`, escrito);
    else if (primero.valor !== valor)
      avisos.push(
        revisar(
          `Período ${per}: el IU ${cod} de ${rotuloMes(mesDe(per)!)} es ${f2(valor)} en ${nombre(formula)} y ${f2(primero.valor)} en ${nombre(primero.formula)}. El índice de un mes es uno solo`,
          valor,
          primero.valor,
          "Reajuste",
        ),
      );
  }
  return avisos;
}

const nombre = (formula: string): string => (formula ? nombreFormula(formula) : "la fórmula del contrato");
