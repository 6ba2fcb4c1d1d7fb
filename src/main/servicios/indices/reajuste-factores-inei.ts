// Los factores del INEI de edificación, con que se reajustan las obras privadas.
import { positivo } from "@marevia/shared/base/leer";
import { esPublico } from "@marevia/shared/norma/regimen";
import {
  AMORT_MAT_UTILIZADO,
  AVISO_MATERIAL_INEI,
} from "@marevia/shared/valorizacion/amortizacion-materiales";
import { type Lectura, type ProyectoLeido, texto } from "../filas";
import { type ItemControl, informar, revisar } from "../item-control";

/** El mes de un factor como aaaamm; null si no es un mes. */
export function mesDe(valor: unknown): number | null {
  // Two spellings of a month are tried in turn. The first accepts "2024-03" and "202403"; when it
  // does not match, the empty array leaves anio and mes undefined.
  const escrito = texto(valor);
  const [, anio, mes] = /^(\d{4})-?(\d{2})$/.exec(escrito) ?? [];
  // The defaults chain both patterns: "3/2024" gives m "3" and a "2024", while "2024-03" fails
  // here and keeps the mes and anio found above.
  const [, m = mes, a = anio] = /^(\d{1,2})\/(\d{4})$/.exec(escrito) ?? [];
  // With no match, m is undefined, Number gives NaN and both comparisons fail, so the result is
  // null; "2024-13" ends the same way. A good month becomes one number, 2024 * 100 + 3 = 202403,
  // which can be compared directly.
  return Number(m) >= 1 && Number(m) <= 12 ? Number(a) * 100 + Number(m) : null;
}

/**
 * Undoes mesDe for messages: 202403 gives 2024 by division and 3 as the remainder, padded to
 * "2024-03".
 */
const textoDelMes = (mes: number): string => `${Math.floor(mes / 100)}-${String(mes % 100).padStart(2, "0")}`;

/**
 * The closing note does not depend on the data, so the list has at least that item even when both
 * groups of checks return nothing.
 */
export const controlesFactoresInei = (sesion: Lectura, obra: ProyectoLeido): ItemControl[] => [
  ...delProyecto(obra),
  ...deLaTabla(sesion, obra),
  informar(
    "Factores del INEI: no se aplican a contratos ya reajustados por la misma variación de precios ni al adelanto para materiales específicos (R.J. del INEI, art. 3); en obra atrasada, se aplican sobre los montos del calendario de avance (art. 2)",
    "—",
    "—",
    "Reajuste",
  ),
];

function delProyecto({ txt, num, monto }: ProyectoLeido): ItemControl[] {
  const filas: ItemControl[] = [];
  const regimen = txt("regimen");
  if (!esPublico(regimen) && regimen !== "Privado" && regimen !== "Otro")
    filas.push(
      revisar(
        "Los factores del INEI de edificación se aplican a obras privadas",
        regimen || "—",
        "Privado",
        "Proyecto",
      ),
    );
  // One of the two dates is enough; the warning appears only when both are blank.
  if (!txt("fecha_ppto") && !txt("contrato_fecha"))
    filas.push(
      revisar(
        "Factores del INEI: registre la fecha del presupuesto contratado o, si no lo hay, la del contrato (los factores se acumulan desde ella, R.J. del INEI art. 6)",
        "—",
        "Fecha",
        "Proyecto",
      ),
    );
  // The area is compared with null, so an area of 0 counts as given. The value displayed joins
  // whichever of the two fields is filled.
  if (!txt("inei_tipo") || num("inei_area") === null)
    filas.push(
      revisar(
        "Factores del INEI: indique el tipo de edificación y el área geográfica en Proyecto (los factores dependen de ambos)",
        [txt("inei_tipo"), txt("inei_area")].filter(Boolean).join(" · ") || "—",
        "Tipo y área",
        "Proyecto",
      ),
    );
  // The materials setting wins over the general one, which counts only when amort_mat is blank.
  // Without a materials advance there is nothing to warn about.
  if ((txt("amort_mat") || txt("amort")) === AMORT_MAT_UTILIZADO && monto("ad_mat") > 0)
    filas.push(revisar(AVISO_MATERIAL_INEI, AMORT_MAT_UTILIZADO, "Proporcional o Manual", "Proyecto"));
  return filas;
}

function deLaTabla({ db }: Lectura, { txt, monto }: ProyectoLeido): ItemControl[] {
  const factores = db.listado("factores_inei");
  const filas: ItemControl[] = [];

  // A row with both a bad month and a bad factor counts once.
  const invalidos = factores.filter(f => mesDe(f.mes) === null || !positivo(f.factor)).length;
  if (invalidos > 0)
    filas.push(
      revisar(
        `Factores del INEI con mes (AAAA-MM) o factor inválido: ${invalidos}`,
        invalidos,
        0,
        "Reajuste",
      ),
    );

  // A null month turns into an empty array that flatMap drops, so rows already counted as invalid
  // do not show up as repeated.
  const meses = factores.flatMap(f => mesDe(f.mes) ?? []);
  // Keeps the second and later appearances: 202401, 202402, 202401, 202401 leaves 202401 twice.
  // The item therefore counts 2 surplus rows, while the Set names the month once.
  const repetidos = meses.filter((mes, i) => meses.indexOf(mes) < i);
  if (repetidos.length > 0)
    filas.push(
      revisar(
        `Factores del INEI con el mes repetido: ${[...new Set(repetidos)].map(textoDelMes).join(", ")} (se usa el primero)`,
        repetidos.length,
        0,
        "Reajuste",
      ),
    );

  const sinResolucion = factores.filter(f => !texto(f.rj)).length;
  if (sinResolucion > 0)
    filas.push(
      informar(
        "Registre la resolución jefatural del INEI de cada factor (sustento del reajuste)",
        sinResolucion,
        0,
        "Reajuste",
      ),
    );

  const sinManoDeObra = factores.filter(f => !positivo(f.factor_mo)).length;
  // True when at least one row has a labour factor; an empty table gives 0 < 0, false, which is
  // why the next check also asks for rows.
  const conManoDeObra = sinManoDeObra < factores.length;
  if (monto("ad_dir") > 0 && txt("ded_ad") === "Sí" && factores.length > 0 && !conManoDeObra)
    filas.push(
      revisar(
        "Factores del INEI: registre también el factor de mano de obra (M.O.) de cada mes: el adelanto en dinero solo se reajusta por la mano de obra (R.J. del INEI, art. 5). Sin él se deduce todo el reajuste del adelanto",
        "Sin M.O.",
        "Factor M.O.",
        "Reajuste",
      ),
    );
  // Covers the partly filled table. It cannot coincide with the previous warning, which needs
  // every row to lack the factor.
  if (conManoDeObra && sinManoDeObra > 0)
    filas.push(
      revisar("Factores del INEI: hay meses sin el factor de mano de obra", sinManoDeObra, 0, "Reajuste"),
    );
  return filas;
}
