// Lo mínimo que la obra debe declarar para poder valorizarse, y su texto de identificación.
import { soloTexto } from "@marevia/shared/base/leer";
import { NP_MAX } from "@marevia/shared/base/periodos";
import { conCliente } from "@marevia/shared/norma/regimen";
import type { Celda } from "../tipos";
import { blank, eq, isnum, N, nb, ne, str } from "../util/xl";
import type { Parametros } from "./parametros";

/** Lo que la revisión lee del contexto, ya deducido de la obra. */
export interface DatosConfiguracion {
  P: Parametros;
  pNP: Celda;
  v2: boolean;
  inei: boolean;
  garantiaProrrateada: boolean;
}

/**
 * Rates are fractions, so 0.18 passes while 18 and exactly 1 do not.
 */
const esTasa = (v: Celda) => isnum(v) && v >= 0 && v < 1;
const esPlazo = (v: Celda) => isnum(v) && Number.isInteger(v) && v >= 1;
const esSiNo = (v: Celda) => eq(v, "Sí") || eq(v, "No");

export const esMonomio = (v: Celda): v is number => isnum(v) && v >= 1 && v <= 8;

/**
 * Works out every check first and then reports only one of them, so a user corrects the
 * configuration one message at a time.
 */
export function revisarConfiguracion(d: DatosConfiguracion): { cfg: string; cfgMsg: string } {
  const { P, pNP } = d;
  const tasas: Celda[] = [P.pGG, P.pUT, P.pIGV];
  // Needs a valid number of days, so a term of 0 or a text falls through to the missing-term
  // message instead of this one.
  const plazoExcede = esPlazo(P.pPlazo) && isnum(pNP) && pNP > NP_MAX;
  const plazoMal = !esPlazo(P.pPlazo) || !isnum(pNP) || pNP > NP_MAX;
  const baseReajMal = ne(P.pReaj, "No") && (blank(P.pReajBase) || blank(P.pDedAd));
  const amortMal = !eq(P.pAmort, "Proporcional") && !eq(P.pAmort, "Manual");
  // A retention other than 0 needs a base, unless the guarantee is prorated.
  const sinBaseRet = ne(P.pRet, 0) && blank(P.pRetBase) && !d.garantiaProrrateada;
  // The monomial is only required when the adjustment and its deduction both apply, there is an
  // advance for materials and the INEI flag is off.
  const monomioMal =
    eq(P.pReaj, "Sí") && eq(P.pDedAd, "Sí") && N(P.pAdMat) !== 0 && !d.inei && !esMonomio(P.pMonoMat);

  // The order is the priority, because the first true row gives the message. An excessive term
  // also makes plazoMal true, so its row has to stay above that one.
  const faltas: [boolean, string][] = [
    [plazoExcede, "Revisar: el plazo excede 60 períodos de valorización"],
    [blank(P.pNombre), "Falta: nombre"],
    [blank(P.pCodigo), "Falta: código"],
    [!isnum(P.pInicio), "Falta: fecha de inicio"],
    [plazoMal, "Falta: plazo vigente en días (hasta 60 períodos de valorización)"],
    [!tasas.every(isnum), "Falta: tasas GG, utilidad e IGV"],
    [!esSiNo(P.pReaj), "Falta: si aplica reajuste"],
    [baseReajMal, "Falta: base y deducción del reajuste"],
    [amortMal, "Falta: modo de amortización"],
    [!isnum(P.pRet) || (P.pRet > 0 && sinBaseRet), "Falta: retención (0% si no aplica)"],
    [monomioMal, "Falta: monomio del adelanto para materiales"],
  ];
  // Valores que impiden valorizar sin un mensaje propio.
  const montos: Celda[] = [P.pAdDir, P.pAdMat, P.pRetTope];
  // These faults block the status but leave the message empty. An IGV of 18 is a number, so it
  // passes the rates row above, yet it fails esTasa: cfg asks for a revision and cfgMsg is "".
  const fueraDeRango =
    blank(P.pMoneda) ||
    !tasas.every(esTasa) ||
    !esTasa(P.pRet) ||
    (ne(P.pReaj, "No") && !esSiNo(P.pDedAd)) ||
    sinBaseRet ||
    montos.some(v => N(v) < 0);

  const falta = faltas.find(([mal]) => mal)?.[1] ?? "";
  // A missing regime only adds a message; cfg can still be "OK".
  const sinRegimen = d.v2 && blank(P.pRegimen);
  return {
    cfg: falta !== "" || fueraDeRango ? "Revisar configuración" : "OK",
    cfgMsg:
      falta === "" && sinRegimen
        ? "Falta: régimen de contratación (Ley 32069, Ley 30225, Privado u Otro)"
        : falta,
  };
}

const SEPARADOR = "     ·     ";

export function identificar(P: Parametros): string {
  if (blank(P.pNombre)) return "Datos de la obra: complete la hoja Proyecto";
  // A value made only of spaces also becomes a dash, while any other text is shown untrimmed.
  const dato = (v: Celda) => (nb(v) && str(v).trim() !== "" ? str(v) : "—");
  const obra = ["Obra: " + dato(P.pNombre), "Código: " + dato(P.pCodigo)];
  const partes = [
    conCliente("Entidad: ", soloTexto(P.pRegimen)) + dato(P.pCliente),
    "Contratista: " + dato(P.pContratista),
    "Ubicación: " + dato(P.pLugar),
  ];
  return `${obra.join(SEPARADOR)}\n${partes.join(SEPARADOR)}`;
}
