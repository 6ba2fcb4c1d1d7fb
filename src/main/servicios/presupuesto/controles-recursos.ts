// Lo que conviene corregir en los recursos, sus precios y los análisis antes de usar el presupuesto.
import type { ResultadoMotor } from "@marevia/engine/tipos";
import { memorizar } from "@marevia/shared/base/memorizar";
import type { FilaObra } from "@marevia/shared/base/tipos";
import { IU_MANO_DE_OBRA } from "@marevia/shared/indices/iu";
import { fechaPe } from "@marevia/shared/norma/plazos-habiles";
import { esPublico } from "@marevia/shared/norma/regimen";
import { clave, type Lectura, porId, proyectoDe, type Registro, texto } from "../filas";
import { type ItemControl, informar, revisar, segun } from "../item-control";
import { resumenCotizaciones } from "./cotizaciones";
import { fechaFueraDe2026, PRECIO_REFERENCIAL } from "./mano-obra-avisos";
import { calcularManoObra, horaPorCategoria } from "./mano-obra-calculo";
import { VIGENCIA_2026 } from "./mano-obra-tablas";

/**
 * The sheets a finding may send the user to; a misspelt name fails to compile.
 */
type Destino = "Recursos" | "Mano de obra" | "Partidas y APU" | "Cotizaciones";

/**
 * The index check takes all labour resources, because the index matters whatever the unit. The
 * price checks take only those in hh, the unit that the hourly cost can be compared with.
 * Quotations are asked for only in public works.
 */
export function controlesRecursos(sesion: Lectura, r: ResultadoMotor): ItemControl[] {
  const trabajo = sesion.db.listado("recursos").filter(({ tipo }) => tipo === "Mano de obra");
  const manoDeObra = trabajo.filter(({ und }) => texto(und) === "hh");
  return [
    ...otroIndice(trabajo),
    ...preciosReferenciales(manoDeObra),
    ...jornales(sesion, manoDeObra),
    ...herramientas(sesion),
    ...sinPrecio(sesion, r),
    ...(esPublico(proyectoDe(sesion)) ? cotizaciones(sesion, r) : []),
  ];
}

/**
 * Limits the codes written in a message, not the count: the result still carries the total.
 */
const MOSTRADOS = 3;
const primeros = (codigos: readonly string[]): string => codigos.slice(0, MOSTRADOS).join(", ");
/**
 * Adds the ellipsis when codes are left out: four give «M-1, M-2, M-3…», three give no mark.
 */
const primerosDe = (codigos: readonly string[]): string =>
  primeros(codigos) + (codigos.length > MOSTRADOS ? "…" : "");

/** Nada cuando no se halló ningún código. */
function hallazgo(
  codigos: readonly string[],
  [uno, varios]: readonly [string, string],
  resto: string,
  anotar: typeof informar,
  ir: Destino,
): ItemControl[] {
  // `resto` is joined as it comes, so each caller starts it with a space. The plural gets its
  // number here, while the singular already says «Un» or «Una».
  const n = codigos.length;
  return n === 0 ? [] : [anotar(segun(n, uno, `${n} ${varios}`) + resto, n, "0", ir)];
}

const codigosDe = (filas: readonly { readonly cod?: unknown }[]): string[] =>
  filas.map(({ cod }) => texto(cod));

/**
 * A resource with an empty index is not reported here.
 */
function otroIndice(manoDeObra: readonly Registro[]): ItemControl[] {
  const otro = manoDeObra.filter(({ iu }) => texto(iu) !== "" && texto(iu) !== IU_MANO_DE_OBRA);
  const codigos = codigosDe(otro);
  return hallazgo(
    codigos,
    ["Un recurso de mano de obra tiene", "recursos de mano de obra tienen"],
    ` otro índice unificado que el ${IU_MANO_DE_OBRA} (${primerosDe(codigos)}): la fórmula polinómica sale de él`,
    revisar,
    "Recursos",
  );
}

/**
 * Either field can reveal a reference price; the space between them keeps the end of one from
 * forming a word with the start of the other.
 */
function preciosReferenciales(manoDeObra: readonly Registro[]): ItemControl[] {
  const codigos = codigosDe(
    manoDeObra.filter(({ sust, fuente }) => PRECIO_REFERENCIAL.test(`${texto(sust)} ${texto(fuente)}`)),
  );
  return hallazgo(
    codigos,
    ["Un recurso de mano de obra tiene", "recursos de mano de obra tienen"],
    ` un precio referencial de la biblioteca (${primeros(codigos)}). Calcule la hora-hombre en Mano de obra con la tabla vigente y actualice el precio`,
    informar,
    "Mano de obra",
  );
}

/**
 * Gives two independent findings: prices that differ from the calculated hour, and wages from a
 * table outside the budget's period. The second can appear even when all prices agree.
 */
function jornales(sesion: Lectura, manoDeObra: readonly Registro[]): ItemControl[] {
  const categorias = sesion.db.listado("mo_categorias");
  const horas = horaPorCategoria(calcularManoObra(categorias, sesion.db.listado("mo_componentes")));
  const codigos = codigosDe(
    manoDeObra.filter(({ cat_mo, precio }) => {
      const hora = horas.get(texto(cat_mo)) ?? null;
      // A category without a calculated hour is passed over, since there is nothing to compare.
      // The comparison is exact, so an empty price counts as different.
      return hora !== null && hora !== precio;
    }),
  );
  const fecha = fechaFueraDe2026(proyectoDe(sesion), categorias);
  return [
    ...hallazgo(
      codigos,
      ["Un recurso de mano de obra no tiene", "recursos de mano de obra no tienen"],
      ` el precio calculado en Mano de obra (${primeros(codigos)})`,
      informar,
      "Mano de obra",
    ),
    ...(fecha === null
      ? []
      : [
          informar(
            `Los jornales son de la tabla 2026 (${VIGENCIA_2026.texto}) y la fecha del presupuesto es ${fechaPe(fecha)}: use la tabla del período del presupuesto`,
            fecha,
            VIGENCIA_2026.texto,
            "Mano de obra",
          ),
        ]),
  ];
}

/**
 * What was found among the resources of one partida's analysis.
 */
interface Contenido {
  manoDeObra: boolean;
  herramientas: boolean;
}

/**
 * Goes through the analyses once and notes, for each partida, whether it has labour and tools.
 * Lines whose resource does not exist, or that name no partida, leave no entry.
 */
const contenidoDeAnalisis = memorizar((recursos: readonly FilaObra[], apu: readonly FilaObra[]) => {
  const recursoDe = new Map(recursos.map(recurso => [clave(recurso.cod), recurso]));
  const analisis = new Map<string, Contenido>();
  for (const { par, rec } of apu) {
    const recurso = recursoDe.get(clave(rec));
    const partida = texto(par);
    if (!recurso || partida === "") continue;
    // The entry is created on the first valid line and its flags are only ever set to true, so the
    // order of the lines does not matter. The map keeps that first appearance, which sets the
    // order of the codes in the messages.
    let suyo = analisis.get(partida);
    if (!suyo) analisis.set(partida, (suyo = { manoDeObra: false, herramientas: false }));
    if (recurso.tipo === "Mano de obra") suyo.manoDeObra = true;
    // Tools are recognised by the unit %MO, not by the type: in the tests the resource is an
    // Equipo.
    if (texto(recurso.und) === "%MO") suyo.herramientas = true;
  }
  return analisis;
});

/**
 * `as const` makes it a pair; a plain array of strings would not fit the tuple that `hallazgo`
 * asks for.
 */
const PARTIDAS = ["Una partida tiene", "partidas tienen"] as const;

/** Las herramientas manuales son un porcentaje de la mano de obra: una pide a la otra. */
function herramientas({ db }: Lectura): ItemControl[] {
  const analisis = contenidoDeAnalisis(db.listado("recursos"), db.listado("apu"));
  // Lists the partidas that have one flag and lack the other. Called in both directions, it gives
  // the two findings; a partida with both, or with neither, appears in none.
  const con = (tiene: keyof Contenido, falta: keyof Contenido) =>
    [...analisis].flatMap(([partida, suyo]) => (suyo[tiene] && !suyo[falta] ? partida : []));
  const sinHerramientas = con("manoDeObra", "herramientas");
  const sinManoDeObra = con("herramientas", "manoDeObra");
  return [
    ...hallazgo(
      sinHerramientas,
      PARTIDAS,
      ` mano de obra y no ${segun(sinHerramientas.length, "tiene", "tienen")} herramientas manuales como % de la mano de obra (${primerosDe(sinHerramientas)}). En S10 se usa 3 % o 5 %`,
      informar,
      "Partidas y APU",
    ),
    ...hallazgo(
      sinManoDeObra,
      PARTIDAS,
      ` herramientas manuales (% MO) sin recursos de mano de obra (${primerosDe(sinManoDeObra)}): su parcial es 0.00`,
      revisar,
      "Partidas y APU",
    ),
  ];
}
/**
 * Joins the stored partidas with the engine's results by id, because quantity and unit price are
 * calculated values.
 */
function sinPrecio({ db }: Lectura, r: ResultadoMotor): ItemControl[] {
  const calculadas = porId(r.partidas);
  const codigos = codigosDe(
    db.listado("partidas").filter(({ id, tipo, cod }) => {
      const calculada = calculadas.get(id);
      // A partida without a result is not reported: its quantity becomes NaN, which is not above
      // 0. The price must be exactly 0; an empty one does not count.
      return tipo === "Partida" && texto(cod) !== "" && Number(calculada?.met) > 0 && calculada?.pu === 0;
    }),
  );
  return hallazgo(
    codigos,
    PARTIDAS,
    ` metrado mayor que cero y precio unitario 0.00 (${primerosDe(codigos)}): revise su APU y precios de recursos`,
    revisar,
    "Partidas y APU",
  );
}

/**
 * Sorts resources by how their state text begins, so rewording those states in
 * `resumenCotizaciones` without changing these prefixes would silence the findings.
 */
function cotizaciones(sesion: Lectura, r: ResultadoMotor): ItemControl[] {
  const conEstado = (inicio: string) =>
    codigosDe(resumenCotizaciones(sesion, r).filter(({ est }) => est.startsWith(inicio)));
  const pocas = conEstado("Aviso: insumo de");
  const ninguna = conEstado("Revisar");
  return [
    ...hallazgo(
      pocas,
      ["Un material de mayor incidencia tiene", "materiales de mayor incidencia tienen"],
      ` menos de dos cotizaciones (${primeros(pocas)}). Las guías del MEF y de MINEDU las piden con proforma`,
      informar,
      "Cotizaciones",
    ),
    ...hallazgo(
      ninguna,
      ["Un recurso usa", "recursos usan"],
      ` una regla de precio por cotizaciones sin cotizaciones registradas (${primeros(ninguna)})`,
      revisar,
      "Cotizaciones",
    ),
  ];
}
