// Las partidas frente a la Norma Técnica de Metrados: su unidad, su código, los globales y el acero.
import { memorizar } from "@marevia/shared/base/memorizar";
import { roundHalfAwayFromZero } from "@marevia/shared/base/round";
import type { Fila, NombreTabla } from "@marevia/shared/catalogo";
import { cita } from "@marevia/shared/norma/regimen";
import { cifra } from "@marevia/shared/texto/formato-num";
import { unidadCanonica } from "@marevia/shared/texto/unidades";
import { clave, type Lectura, type Leible, texto } from "../filas";
import { type ItemControl, informar, listaCorta, revisar, segun } from "../item-control";

/**
 * «acero» counts only when one of the other words comes after it, so «Acero corrugado» matches and
 * «Acero» alone does not; «armadura» is enough by itself. It decides both the expected unit and
 * whether the partida enters the double-waste check.
 */
const ACERO = /\bacero\b.*(refuerzo|corrugad|fy|grado)|\barmadura\b/i;

/** Vale la primera que reconoce la descripción. */
const UNIDADES_NORMA: readonly { tipo: string; patron: RegExp; und: string }[] = [
  { tipo: "encofrado y desencofrado", patron: /encofrad/i, und: "m2" },
  { tipo: "acero de refuerzo", patron: ACERO, und: "kg" },
  { tipo: "concreto", patron: /\bconcreto\b/i, und: "m3" },
  { tipo: "excavación o relleno", patron: /excavaci|\brelleno/i, und: "m3" },
  { tipo: "nivelación", patron: /nivelaci[oó]n/i, und: "m2" },
  { tipo: "tarrajeo", patron: /tarraje/i, und: "m2" },
  { tipo: "muro o tabique", patron: /\b(muro|tabique)/i, und: "m2" },
  { tipo: "salida", patron: /\bsalida/i, und: "pto" },
];
/**
 * Anchored at both ends, so the whole code must fit: OE.2.3 passes, while OE9, OE.8 and a trailing
 * dot do not. Letter case is ignored.
 */
const CODIGO_NORMA = /^(OE\.[1-7](\.\d+)*|HU\.[1-6](\.\d+)*|No normalizada)$/i;

/**
 * What one row of the table yields by itself, without looking at other tables; that is what lets
 * it be cached per row.
 */
interface Partida {
  id: string;
  /**
   * Normalised code, used to join the partida with the `par` of analyses and metrados.
   */
  clave: string;
  item: string;
  desc: string;
  /**
   * The unit as the user wrote it, for the messages; comparisons use `unidadCanonica`.
   */
  und: string;
  /** La unidad de la norma, cuando la partida usa otra. */
  undNorma: string | null;
  /**
   * Text ready for the message, or null when the code is empty or well formed.
   */
  observada: string | null;
  esGlobal: boolean;
  esAcero: boolean;
}

/**
 * Read-only because classifications are cached by row object: a row changed in place would keep
 * its old result.
 */
type Filas<T extends NombreTabla> = readonly Readonly<Fila<T>>[];

/**
 * Gives null for rows that are not partidas, such as titles.
 */
function clasificar(fila: Filas<"partidas">[number]): Partida | null {
  if (texto(fila.tipo) !== "Partida") return null;
  const [item, desc, codigo] = [texto(fila.item), texto(fila.desc), texto(fila.cod_norma)];
  const und = unidadCanonica(fila.und);
  // A partida without a unit is not compared with the norm. Order decides when several patterns
  // fit: «Encofrado de muros de concreto» stops at formwork and expects m2, not the m3 of
  // concrete.
  const norma = und ? UNIDADES_NORMA.find(({ patron }) => patron.test(desc)) : undefined;
  return {
    id: fila.id,
    clave: clave(fila.cod),
    item,
    desc,
    und: texto(fila.und),
    undNorma: norma && norma.und !== und ? norma.und : null,
    observada: codigo && !CODIGO_NORMA.test(codigo) ? `${item} (${codigo})` : null,
    esGlobal: und === "glb",
    esAcero: (und === "kg" || und === "t") && ACERO.test(desc),
  };
}

/**
 * The cut adds no ellipsis; the lists of globals pass 24 instead of 30.
 */
const nombrar = ({ item, desc }: Partida, largo = 30): string => `${item} ${desc.slice(0, largo)}`;

/** Una edición cambia pocas filas: las demás conservan lo que se dedujo de ellas. */
const clasificadas = new WeakMap<object, Partida | null>();

/**
 * Flattens the classified rows in table order, leaving out those that are not partidas.
 */
const partidasDe = memorizar((filas: Filas<"partidas">) =>
  filas.flatMap(fila => {
    let partida = clasificadas.get(fila);
    // Undefined means not classified yet, while null is a stored answer. Testing for any empty
    // value would classify titles again on each pass.
    if (partida === undefined) clasificadas.set(fila, (partida = clasificar(fila)));
    return partida ?? [];
  }),
);

/**
 * `conDetalle` receives the lists themselves, not the session, so its memorised result depends on
 * its arguments alone. `partidasGlobales` stays outside because it also needs the project.
 */
export function controlesPartidas({ db }: Lectura): ItemControl[] {
  const filas = db.listado("partidas");
  return [
    ...conOtraUnidad(partidasDe(filas)),
    ...conOtroCodigo(partidasDe(filas)),
    ...conDetalle(
      filas,
      db.listado("apu"),
      db.listado("metrados"),
      db.listado("recursos"),
      db.listado("adjuntos"),
    ),
  ];
}

/**
 * Shows the written unit beside the norm's, as in «m2 (norma: m3)».
 */
function conOtraUnidad(partidas: readonly Partida[]): ItemControl[] {
  const distintas = partidas.filter(({ undNorma }) => undNorma !== null);
  const n = distintas.length;
  if (n === 0) return [];
  const lista = listaCorta(distintas, p => `${nombrar(p)} en ${p.und} (norma: ${p.undNorma})`);
  return [
    informar(
      `${segun(n, "Una partida tiene", `${n} partidas tienen`)} una unidad distinta de la Norma Técnica de Metrados (R.D. 073-2010-VIVIENDA/VMCS-DNC): ${lista}`,
      n,
      "0",
      "Partidas y APU",
    ),
  ];
}

function conOtroCodigo(partidas: readonly Partida[]): ItemControl[] {
  const observadas = partidas.flatMap(({ observada }) => observada ?? []);
  if (observadas.length === 0) return [];
  return [
    informar(
      `Código de la Norma de Metrados sin el formato OE.x, HU.x o «No normalizada»: ${listaCorta(observadas)}`,
      observadas.length,
      "0",
      "Partidas y APU",
    ),
  ];
}

/**
 * Reports all globals, supported or not, for information; `globalesSinSustento` asks for a
 * correction only on those lacking support.
 */
export function partidasGlobales({ db }: Lectura, proyecto: Leible<"proyecto">): ItemControl[] {
  const globales = partidasDe(db.listado("partidas")).filter(({ esGlobal }) => esGlobal);
  const n = globales.length;
  if (n === 0) return [];
  const norma = cita(
    proyecto,
    "RLGCP, Anexo I, num. 61",
    "RLCE 194.2: se valoriza con los metrados ejecutados",
    "para valorizarla con metrados",
  );
  return [
    informar(
      `${segun(n, "Una partida es global", `${n} partidas son globales`)} (Glb): ${listaCorta(globales, p => nombrar(p, 24))}. Una partida debe ser medible (${norma}); la guía del MEF pide minimizar los globales y sustentarlos con un desagregado`,
      n,
      "0",
      "Partidas y APU",
    ),
  ];
}

// ——— Lo que necesita los análisis y los metrados ———

/** Las filas de esas partidas. Las de una misma partida suelen ir seguidas: su código se lee una vez. */
function filasPorPartida<F extends { readonly par: string | null }>(
  filas: readonly F[],
  partidas: readonly Partida[],
): (partida: Partida) => readonly F[] {
  // Groups exist only for the partidas asked about, so other rows are passed over. Partidas that
  // repeat a code share one group and see the same rows.
  const grupos = new Map(partidas.map(partida => [partida.clave, [] as F[]]));
  // Otherwise partidas with an empty key would gather the rows whose key is empty too.
  grupos.delete("");
  // Starting at null with no group means that leading rows without a code are skipped with no
  // lookup.
  let codigo: string | null = null;
  let grupo: F[] | undefined;
  for (const fila of filas) {
    // Compares the raw code, which only saves lookups: if the rows of a partida are scattered, or
    // written «P1» and « p1», the group is found again and the result is the same.
    if (fila.par !== codigo) {
      codigo = fila.par;
      grupo = grupos.get(clave(codigo));
    }
    grupo?.push(fila);
  }
  // A partida without rows gets an empty list, so callers can filter it without checking.
  return partida => grupos.get(partida.clave) ?? [];
}

const conDetalle = memorizar(
  (
    partidas: Filas<"partidas">,
    apu: Filas<"apu">,
    metrado: Filas<"metrados">,
    recursos: Filas<"recursos">,
    adjuntos: Filas<"adjuntos">,
  ): readonly ItemControl[] => {
    // The two lists cannot overlap: a global is measured in glb and a steel partida in kg or t.
    const globales = partidasDe(partidas).filter(({ esGlobal }) => esGlobal);
    const aceros = partidasDe(partidas).filter(({ esAcero }) => esAcero);
    // Leaves before grouping the analyses and metrados, which can be long, when no partida needs
    // them.
    if (globales.length + aceros.length === 0) return [];
    const examinadas = [...globales, ...aceros];
    const analisis = filasPorPartida(apu, examinadas);
    const metrados = filasPorPartida(metrado, examinadas);
    return [
      ...globalesSinSustento(adjuntos, globales, analisis, metrados),
      ...aceroConDobleDesperdicio(recursos, aceros, analisis, metrados),
    ];
  },
);

type Analisis = (partida: Partida) => Filas<"apu">;
type Metrados = (partida: Partida) => Filas<"metrados">;

function globalesSinSustento(
  adjuntos: Filas<"adjuntos">,
  globales: readonly Partida[],
  analisis: Analisis,
  metrados: Metrados,
): ItemControl[] {
  // Attachments point to the row id, not to the code. The table is checked so that the id of a row
  // elsewhere is not taken for a partida.
  const conAdjunto = new Set(
    adjuntos.flatMap(({ ref_tbl, ref_id }) => (ref_tbl === "partidas" ? [ref_id] : [])),
  );
  // Any one support is enough: two analysis lines that name a resource, one metrado with `sust`
  // filled in, or an attachment. Lines without a resource don't count towards the two.
  const sueltas = globales.filter(
    partida =>
      analisis(partida).filter(({ rec }) => texto(rec)).length < 2 &&
      !metrados(partida).some(({ sust }) => texto(sust)) &&
      !conAdjunto.has(partida.id),
  );
  const n = sueltas.length;
  if (n === 0) return [];
  return [
    revisar(
      `${segun(n, "Una partida global no tiene", `${n} partidas globales no tienen`)} desagregado (un APU de 2 líneas o más) ni sustento («Plano / sustento» en Metrados): ${listaCorta(sueltas, p => nombrar(p, 24))}. La guía del MEF pide minimizar los globales y sustentar cada uno con su desagregado`,
      n,
      "0",
      "Partidas y APU",
    ),
  ];
}

/**
 * Keyed by canonical unit; a unit that is not here gives undefined and leaves the resource out.
 */
const KILOS: Readonly<Record<string, number>> = { kg: 1, t: 1000 };
/**
 * Absorbs floating-point noise, so a factor or consumption that should be exactly 1 is not taken
 * for waste.
 */
const MARGEN = 1e-9;
/**
 * Reports a steel partida only when both sides add waste: the analysis consumes more than 1 kg per
 * kg and the metrado has a factor other than 1.
 */
function aceroConDobleDesperdicio(
  recursos: Filas<"recursos">,
  aceros: readonly Partida[],
  analisis: Analisis,
  metrados: Metrados,
): ItemControl[] {
  if (aceros.length === 0) return [];
  /** Kilos por unidad de cada recurso de acero. */
  const materiales = new Map<string, number>();
  // Keeps the Material resources measured in kg or t, by type and unit alone. A repeated code
  // keeps its last row.
  for (const { cod, tipo, und } of recursos) {
    const kilos = KILOS[unidadCanonica(und)];
    if (kilos !== undefined && texto(tipo) === "Material") materiales.set(clave(cod), kilos);
  }
  const dobles = aceros.flatMap(partida => {
    // Cannot be undefined: `esAcero` is true only for units that read as kg or t.
    const kilosPartida = KILOS[unidadCanonica(partida.und)]!;
    const consumos = analisis(partida).map(({ met, rec, cant, desp }) => {
      const kilos = texto(met) === "Cantidad" ? materiales.get(clave(rec)) : undefined;
      // Brings both units to kilos. With a partida in t and a resource in kg, a quantity of 1050
      // without waste gives 1050 × 1 / 1000 = 1.05. Empty quantity and waste count as 0.
      return kilos === undefined ? 0 : ((cant ?? 0) * (1 + (desp ?? 0)) * kilos) / kilosPartida;
    });
    // Takes the largest line, not the sum, so tie wire at 0.06 beside steel at 1.07 leaves 1.07.
    // The leading 0 covers a partida without lines, where `Math.max` would return -Infinity.
    const consumo = Math.max(0, ...consumos);
    const factores = metrados(partida).flatMap(({ tipo, factor }) =>
      texto(tipo) !== "Grupo" && factor !== null && Math.abs(factor - 1) > MARGEN ? [factor] : [],
    );
    if (consumo <= 1 + MARGEN || factores.length === 0) return [];
    // Writes up to three distinct factors; repeated ones appear once.
    const escritos = [...new Set(factores)].slice(0, 3).map(factor => cifra(factor, 2, 4));
    return [
      `${nombrar(partida)}: ${cifra(roundHalfAwayFromZero(consumo, 4), 2, 4)} kg por kg en el APU y factor ${escritos.join(", ")} en su metrado`,
    ];
  });
  if (dobles.length === 0) return [];
  return [
    revisar(
      `Acero con doble desperdicio: ${listaCorta(dobles)}. La Norma de Metrados mide el acero por su peso según planos, con ganchos, dobleces y traslapes y sin desperdicios, que van solo en el APU (R.D. 073-2010-VIVIENDA/VMCS-DNC, OE.2): quite el factor del metrado o el desperdicio del APU`,
      dobles.length,
      "0",
      "Metrados",
    ),
  ];
}
