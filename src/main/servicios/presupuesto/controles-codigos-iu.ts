// Los códigos de índices unificados de recursos y fórmulas frente a los que publica el INEI.
import type { ResultadoMotor } from "@marevia/engine/tipos";
import {
  IU_ASIMILADOS_1992,
  NOMBRES_IU,
  reagrupadoEn2025,
  SIN_INDICE_1992,
  SIN_INDICE_2025,
} from "@marevia/shared/indices/iu";
import { type Lectura, leerProyecto, numero, texto } from "../filas";
import { type ItemControl, informar, listaCorta, revisar } from "../item-control";

const EN_1992 = NOMBRES_IU["1992"];
const EN_2025 = NOMBRES_IU["2025"];

/**
 * Looks at own keys, so a code or area such as "constructor" does not return something inherited
 * from Object.
 */
const entrada = <T>(tabla: Readonly<Record<string, T>>, clave: string): T | undefined =>
  Object.hasOwn(tabla, clave) ? tabla[clave] : undefined;

/**
 * Drops blanks and repeats, keeping the order of first appearance: "02", "", "02", "01" gives
 * "02", "01".
 */
const distintos = (codigos: Iterable<string>): string[] => [...new Set(codigos)].filter(Boolean);

interface Codigos {
  recursos: string[];
  /** De los monomios de Reajuste. */
  monomios: string[];
  /** Índices de las fórmulas que propone el presupuesto; ninguno una vez aprobado el contrato. */
  propuestos: string[];
  /** El IU propio de cada monomio propuesto con coeficiente, y si no trae la lista de sus índices. */
  representativos: { iu: string; sinIndices: boolean }[];
  /**
   * From the rows of the polinomica table, not from the formulas the engine returns.
   */
  agrupados: string[];
}

function reunirCodigos({ db }: Lectura, r: ResultadoMotor): Codigos {
  // An empty list of formulas also falls back to the single one.
  const formulas = r.polinomicas?.length ? r.polinomicas : [r.polinomica];
  // Once there are contract rows the proposal no longer counts, which leaves both propuestos and
  // representativos empty.
  const propuestos = r.contrato.length > 0 ? [] : formulas.flatMap(({ monomios }) => monomios);
  return {
    recursos: distintos(db.listado("recursos").map(({ iu }) => texto(iu))),
    monomios: distintos(
      db.listado("reajuste_monomio").flatMap(({ iu, iu2, iu3 }) => [iu, iu2, iu3].map(texto)),
    ),
    propuestos: distintos(propuestos.flatMap(({ indice }) => indice.ius.map(({ iu }) => texto(iu)))),
    representativos: propuestos
      .filter(({ coef }) => (numero(coef) ?? 0) > 0)
      .map(({ iu, indice }) => ({ iu: texto(iu), sinIndices: indice.ius.length === 0 })),
    agrupados: distintos(db.listado("polinomica").map(({ iu }) => texto(iu))),
  };
}

/**
 * Gathers the codes once and hands them to the checks. Any base other than "2025", blank included,
 * follows the 1992 route; the check of areas without a published index runs in both cases, with
 * its own area field.
 */
export function controlesCodigosIu(sesion: Lectura, r: ResultadoMotor): ItemControl[] {
  const { txt } = leerProyecto(sesion);
  const codigos = reunirCodigos(sesion, r);
  return [
    ...(txt("base_io") === "2025" ? deBase2025(sesion, codigos) : deBase1992(codigos, r, txt("area_iu"))),
    ...sinIndiceEn2025(codigos, txt("area_iu25")),
  ];
}

/**
 * Meant for codes already known to be regrouped; any other has no new code to show.
 */
const reemplazo = (codigo: string): string => `${codigo} → ${reagrupadoEn2025(codigo)}`;

function deBase2025(sesion: Lectura, { recursos }: Codigos): ItemControl[] {
  const filas: ItemControl[] = [];
  const fuera = recursos.filter(codigo => !EN_2025.has(codigo));
  // Codes outside the 2025 catalogue split in two: those with a new code, where the message says
  // which one to use, and those with none, which are reported as nonexistent. No code appears in
  // both items.
  const reagrupados = fuera.filter(reagrupadoEn2025);
  const inexistentes = fuera.filter(codigo => !reagrupadoEn2025(codigo));
  if (reagrupados.length > 0)
    filas.push(
      revisar(
        `Recursos con IU reagrupados en la base diciembre 2025: ${listaCorta(reagrupados, reemplazo)} (R.J. 016-2026-INEI, art. 5). Cambie el IU del recurso`,
        reagrupados.length,
        "0",
        "Recursos",
      ),
    );
  if (inexistentes.length > 0)
    filas.push(
      revisar(
        `Recursos con IU que no existen en la base diciembre 2025: ${listaCorta(inexistentes)}`,
        inexistentes.length,
        "0",
        "Recursos",
      ),
    );
  // The item's value counts every use, while its message lists the distinct texts, so the two
  // figures may differ.
  const enFormulas = reagrupadosEnFormulas(sesion);
  if (enFormulas.length > 0)
    filas.push(
      revisar(
        `La fórmula polinómica de base diciembre 2025 usa IU reagrupados: ${listaCorta(distintos(enFormulas))}. En la base diciembre 2025 esos códigos se publican con su código nuevo (R.J. 016-2026-INEI, art. 5): cambie el IU del monomio`,
        enFormulas.length,
        "0",
        "Reajuste",
      ),
    );
  return filas;
}

/**
 * Reads the rows again instead of using the gathered codes, because each message must name the
 * monomial, and its formula if there is one.
 */
function reagrupadosEnFormulas({ db }: Lectura): string[] {
  const monomios = db.listado("reajuste_monomio").flatMap(({ num, formula, iu, iu2, iu3 }) => {
    // A blank formula gives "" and adds nothing to the message.
    const nombre = texto(formula) && ` de ${texto(formula)}`;
    return [iu, iu2, iu3]
      .map(texto)
      .filter(reagrupadoEn2025)
      .map(codigo => `${reemplazo(codigo)} (monomio ${num ?? "—"}${nombre})`);
  });
  // Groupings are checked as well, so a regrouped code is found even if no adjustment monomial
  // uses it.
  const agrupamientos = db
    .listado("polinomica")
    .filter(({ iu }) => reagrupadoEn2025(texto(iu)))
    .map(({ iu, mono }) => `${reemplazo(texto(iu))} (agrupamiento, monomio ${mono ?? "—"})`);
  return [...monomios, ...agrupamientos];
}

function deBase1992(codigos: Codigos, r: ResultadoMotor, area: string): ItemControl[] {
  const { recursos, monomios, propuestos, representativos, agrupados } = codigos;
  const filas: ItemControl[] = [];
  // In the 1992 base a code known to either catalogue is accepted; one missing from both is
  // reported.
  const inexistentes = recursos.filter(codigo => !EN_1992.has(codigo) && !EN_2025.has(codigo));
  if (inexistentes.length > 0)
    filas.push(
      revisar(
        `Recursos con IU que no existen en el catálogo de índices: ${listaCorta(inexistentes)}`,
        inexistentes.length,
        "0",
        "Recursos",
      ),
    );

  const reagrupados = recursos.filter(reagrupadoEn2025);
  // A notice that waits until some calendar period starts in 2026 or later. The dates are compared
  // as text, which works because year-month-day order is also alphabetical; periods without a
  // start are ignored.
  if (reagrupados.length > 0 && r.calendario.some(({ ini }) => ini !== null && ini >= "2026-01-01"))
    filas.push(
      informar(
        `Con los índices de 2026 (base diciembre 2025), los IU reagrupados se reajustan con su código nuevo: ${listaCorta(reagrupados, reemplazo)}`,
        reagrupados.length,
        "0",
        "Reajuste",
      ),
    );

  // Serves as the filter and as the source of the message, so the assertions on its result hold
  // for every code listed.
  const asimilado = (codigo: string) => entrada(IU_ASIMILADOS_1992, codigo);
  // Kept apart from the resources because it also decides the destination: if any suspended code
  // is used in a formula, the item points to Reajuste, otherwise to Recursos.
  const deFormulas = [...propuestos, ...representativos.map(({ iu }) => iu), ...agrupados, ...monomios];
  const suspendidos = distintos([...recursos, ...deFormulas]).filter(asimilado);
  if (suspendidos.length > 0)
    filas.push(
      revisar(
        `IU con publicación independiente suspendida en la base julio 1992: ${listaCorta(
          suspendidos,
          codigo => `${codigo} → ${asimilado(codigo)!.destino} (${asimilado(codigo)!.norma})`,
        )}. Sustitúyalo por el índice oficial asimilado (D.S. 011-79-VC, art. 6 a)`,
        suspendidos.length,
        "0",
        deFormulas.some(asimilado) ? "Reajuste" : "Recursos",
      ),
    );

  // An area that is not in the table gives an empty list, and so no warning.
  const sinPublicar = entrada(SIN_INDICE_1992, area) ?? [];
  // A monomial's own IU counts as an index when it brings no list of indices; otherwise those in
  // its list, already in propuestos, are the ones checked.
  const sueltos = representativos.flatMap(({ iu, sinIndices }) => (sinIndices ? [iu] : []));
  // Resources and groupings stay out: what matters here is a code used as the index of a monomial.
  const sinProduccion = distintos([...propuestos, ...sueltos, ...monomios]).filter(c =>
    sinPublicar.includes(c),
  );
  if (sinProduccion.length > 0)
    filas.push(
      revisar(
        `IU sin índice publicado en el área ${area} (base julio 1992, «(*) Sin Producción») usados como índice de un monomio: ${listaCorta(sinProduccion)}. Agrúpelos en un monomio con otro elemento representativo con índice publicado (D.S. 011-79-VC, art. 6 a)`,
        sinProduccion.length,
        "0",
        "Polinómica",
      ),
    );
  return filas;
}

/**
 * The same check against the 2025 table. It looks at the listed indices and the adjustment
 * monomials, not at the representative IU of monomials without a list.
 */
function sinIndiceEn2025({ propuestos, monomios }: Codigos, area: string): ItemControl[] {
  const sinPublicar = entrada(SIN_INDICE_2025, area) ?? [];
  const usados = distintos([...propuestos, ...monomios]).filter(codigo => sinPublicar.includes(codigo));
  if (usados.length === 0) return [];
  return [
    revisar(
      `IU sin índice publicado en el área ${area} usados como índice de un monomio: ${listaCorta(usados)}. Agrúpelos en un monomio con otro elemento representativo (R.J. 016-2026-INEI, art. 4); no se reemplazan por cero ni por 100`,
      usados.length,
      "0",
      "Polinómica",
    ),
  ];
}
