// Comprueba lo que el usuario asignó y arma las filas que iría a tener cada partida.
import { ErrorUsuario } from "@marevia/shared/base/errores";
import { clave as claveCodigo, numero, texto, vacio } from "@marevia/shared/base/leer";
import type { FilaObra } from "@marevia/shared/base/tipos";
import { esPartida } from "@marevia/shared/metrados/metrados-planilla";
import type { AsignacionGrupo } from "@marevia/shared/metrados/planos";
import { cifra, f2 } from "@marevia/shared/texto/formato-num";
import { esMedidaPlano, unidadNormal, unidadResultado } from "@marevia/shared/texto/unidades";
import type { ObraSesion } from "../../db/sesion";
import { type FilaPlano, filasDeAsignacion, filasDeVanos } from "./filas";
import type { GrupoPlano } from "./grupos";
import type { PlanoLeido } from "./plano-leido";

/**
 * Checks each assignment against the drawing and the budget, and gathers the rows that every
 * budget item would receive. One `Preparacion` object collects rows, totals and notices while
 * assignments are processed in order; `terminar` then runs the checks that need all of them. A
 * rule that is broken throws at once and no partial result comes out. Unit mismatches and steel do
 * not throw: they are returned in `confirmar` for the caller to settle.
 */
const MAX_FILAS = 20_000;

export interface ResumenPartidaPlano {
  readonly par: string;
  readonly desc: string;
  readonly und: string;
  readonly filas: number;
  /** Lo que suma la planilla, con cada fila redondeada. */
  readonly total: number;
  /**
   * Sum of the unrounded values, kept beside `total` so that `terminar` can measure what rounding
   * each row has cost.
   */
  readonly exacto: number;
  readonly unidades: readonly string[];
}
export interface ImportacionPreparada {
  readonly filas: readonly FilaPlano[];
  readonly porPartida: readonly ResumenPartidaPlano[];
  readonly avisos: readonly string[];
  /**
   * `unidades` holds one sentence for each assignment whose unit differs and was not confirmed.
   * `acero` is true as soon as one assignment measures steel.
   */
  readonly confirmar: { readonly unidades: readonly string[]; readonly acero: boolean };
}

/**
 * Returning `never` lets calls such as `get(...) ?? rechazar(...)` leave a value the compiler
 * knows is present.
 */
const rechazar = (mensaje: string): never => {
  throw new ErrorUsuario(mensaje, "plano");
};
export const plural = (n: number): string => (n === 1 ? "" : "s");
const sinUnidad = (und: string): string => und || "(sin unidad)";

type Partida = Readonly<Record<"par" | "desc" | "und", string>>;
/**
 * Removing `readonly` frees the property but not the array type inside it, hence the extra
 * `string[]` that allows `push`.
 */
type ResumenAbierto = { -readonly [C in keyof ResumenPartidaPlano]: ResumenPartidaPlano[C] } & {
  unidades: string[];
};

const leerPartida = (fila: Readonly<FilaObra>): Partida => ({
  par: texto(fila.cod),
  desc: texto(fila.desc),
  und: texto(fila.und),
});

export function preparar(
  plano: PlanoLeido,
  sesion: ObraSesion,
  asignaciones: readonly AsignacionGrupo[],
): ImportacionPreparada {
  // The declared type is not enforced at run time, so a value that is not an array is refused with
  // the same message as an empty list.
  if (!Array.isArray(asignaciones) || asignaciones.length === 0) {
    rechazar("Asigne al menos un grupo a una partida.");
  }
  const preparacion = new Preparacion(plano, sesion);
  for (const asignacion of asignaciones) preparacion.asignar(asignacion);
  return preparacion.terminar();
}

/**
 * Meant for one use: `terminar` hands over its inner row list without copying it, so nothing
 * should be assigned afterwards.
 */
class Preparacion {
  readonly #plano: PlanoLeido;
  readonly #grupos: ReadonlyMap<string, GrupoPlano>;
  readonly #partidas: ReadonlyMap<string, Partida>;
  readonly #filas: FilaPlano[] = [];
  readonly #resumenes = new Map<string, ResumenAbierto>();
  /**
   * A set, because two groups assigned to the same item can raise the identical notice and it
   * should appear once.
   */
  readonly #avisos = new Set<string>();
  readonly #unidades: string[] = [];
  #conAcero = false;
  /** Qué se suma y qué se resta de cada partida; lo restado, con el título de quien lo resta. */
  readonly #sumados = new Set<string>();
  readonly #restados = new Map<string, { par: string; vanos: GrupoPlano; por: string }>();

  constructor(plano: PlanoLeido, sesion: ObraSesion) {
    this.#plano = plano;
    this.#grupos = new Map(plano.grupos.map(grupo => [grupo.clave, grupo]));
    // Rows that are not budget items, or have no code, cannot be the target of an assignment and
    // are left out of the lookup.
    const partidas = sesion.db.listado("partidas").filter(fila => esPartida(fila) && !vacio(fila.cod));
    this.#partidas = new Map(partidas.map(fila => [claveCodigo(fila.cod), leerPartida(fila)]));
  }

  asignar(asignacion: AsignacionGrupo): void {
    const grupo =
      this.#grupos.get(String(asignacion.clave)) ??
      rechazar("Un grupo asignado ya no está en el plano. Vuelva a cargarlo.");
    const { titulo } = grupo;
    const partida =
      this.#partidas.get(claveCodigo(asignacion.par)) ??
      rechazar(`La partida «${texto(asignacion.par)}» no existe en el presupuesto (grupo ${titulo}).`);
    const { par, und } = partida;
    if (!esMedidaPlano(asignacion.medida) || !grupo.medidas.includes(asignacion.medida)) {
      rechazar(`El grupo ${titulo} no tiene la medida elegida.`);
    }
    // Missing and null values pass and mean "not given". Anything else must be above zero: text
    // that `numero` cannot read counts as 0, so it is refused along with 0 and negatives.
    for (const [campo, nombre] of NUMEROS) {
      const valor = asignacion[campo] ?? null;
      if (valor !== null && !((numero(valor) ?? 0) > 0)) {
        rechazar(`${nombre} no válido en el grupo ${titulo}: use un número mayor que cero o déjelo vacío.`);
      }
    }
    // Group and item together form the key, so a group may feed several items but each of them
    // only once. `#restados` uses the same key format, which `terminar` depends on to cross the
    // two.
    const lugar = `${grupo.clave}|${par}`;
    if (this.#sumados.has(lugar)) {
      rechazar(`El grupo ${titulo} está asignado dos veces a la partida ${par}.`);
    }
    this.#sumados.add(lugar);
    if (unidadNormal(und) === "glb") {
      rechazar(
        `La partida ${par} se mide en Glb: un global no se mide desde el plano. Desagréguela en partidas medibles o asigne el grupo a otra partida.`,
      );
    }
    const unidad = unidadResultado(asignacion);
    const vanos = asignacion.vanos ? this.#vanosDe(asignacion, grupo, par, unidad) : null;
    this.#avisarAreas(partida, asignacion, unidad, vanos !== null);

    // Turns absent options into null or false, and the opening rows reuse this same object, so
    // they get the same factors and `veces` as the area they reduce.
    const pedido = {
      par,
      medida: asignacion.medida,
      veces: asignacion.veces ?? null,
      f1: asignacion.f1 ?? null,
      f2: asignacion.f2 ?? null,
      agrupar: asignacion.agrupar === true,
      bruta: asignacion.bruta === true,
    };
    const filas = filasDeAsignacion(this.#plano, grupo, pedido, und);
    if (vanos) {
      const restadas = filasDeVanos(this.#plano, vanos, pedido, und);
      // Opening rows carry negative amounts, so subtracting them gives a positive area to show:
      // -1.89 and -2.10 give 3.99.
      const area = restadas.reduce((suma, { exacto }) => suma - exacto, 0);
      const veces = pedido.veces === null ? "" : `, con ${pedido.veces} veces`;
      this.#avisos.add(
        `En la partida ${par} se descuentan ${restadas.length} fila${plural(restadas.length)} de vanos de ${vanos.titulo} (${f2(area)} m²${veces}).`,
      );
      filas.push(...restadas);
    }
    // Openings go in together with the group's own rows, so the item's totals are already net and
    // the row limit counts both.
    this.#sumar(partida, titulo, filas, unidad, asignacion.confirmaUnidad === true);
    this.#conAcero ||= asignacion.medida === "acero";
  }

  /**
   * Registers the subtraction only after all its checks have passed, and stores the title of the
   * group that asked for it so that a later duplicate can name it.
   */
  #vanosDe(
    { vanos: claveVanos, bruta }: AsignacionGrupo,
    { clave, titulo }: GrupoPlano,
    par: string,
    unidad: string,
  ): GrupoPlano {
    const vanos =
      this.#grupos.get(String(claveVanos)) ??
      rechazar(`El grupo de vanos de ${titulo} ya no está en el plano. Vuelva a cargarlo.`);
    if (vanos.clave === clave) {
      rechazar(
        `${titulo}: los vanos deben ser otro grupo del plano (contornos o sombreados de puertas y ventanas).`,
      );
    }
    if (!vanos.medidas.includes("area")) {
      rechazar(
        `${vanos.titulo} no tiene áreas: no sirve como vanos. Elija contornos cerrados o sombreados (DXF), o puertas y ventanas con área (IFC).`,
      );
    }
    // Openings are areas, so taking them from a length, volume or count would mix units.
    if (unidad !== "m2") {
      rechazar(`Descontar vanos solo se aplica a un área (m²): ${titulo} en la partida ${par} da ${unidad}.`);
    }
    if (bruta) {
      rechazar(`${titulo}: elija descontar vanos o importar el área bruta, no las dos cosas.`);
    }
    const lugar = `${vanos.clave}|${par}`;
    const previo = this.#restados.get(lugar);
    if (previo) {
      rechazar(
        `Los vanos de ${vanos.titulo} ya se descuentan de la partida ${par} en la asignación de ${previo.por}: un vano se resta una sola vez de cada partida.`,
      );
    }
    this.#restados.set(lugar, { par, vanos, por: titulo });
    return vanos;
  }

  /**
   * The two notices exclude each other. Gross area always warns; otherwise the warning needs
   * square metres, no openings chosen and a matching description. "Tarrajeo interior" matches once
   * in lower case.
   */
  #avisarAreas({ par, desc }: Partida, { bruta }: AsignacionGrupo, unidad: string, conVanos: boolean): void {
    const nombre = desc.toLowerCase();
    if (bruta) {
      this.#avisos.add(
        `La partida ${par} se importa con área bruta, sin descontar vanos: la Norma de Metrados mide muros, tabiques y tarrajeos con áreas netas. Descuente los vanos en la planilla (filas con operación «Resta»); el sustento de cada fila lo indica.`,
      );
    } else if (!conVanos && unidad === "m2" && /muro|tabique|tarraje/.test(nombre)) {
      this.#avisos.add(
        `La partida ${par} (área de ${nombre}): la Norma de Metrados mide muros, tabiques y tarrajeos con áreas netas, descontando vanos. Verifique que el área del plano ya los descuente, elija la capa de vanos en «Vanos» o marque «Área bruta».`,
      );
    }
  }

  #sumar(
    { par, desc, und }: Partida,
    titulo: string,
    filas: readonly FilaPlano[],
    unidad: string,
    confirmada: boolean,
  ): void {
    // Checked before adding anything. With 19,500 rows so far and 600 more, 20,100 exceeds the
    // limit and is refused; exactly 20,000 is accepted.
    const cuantas = this.#filas.length + filas.length;
    if (cuantas > MAX_FILAS) {
      rechazar(
        `La importación daría ${cifra(cuantas, 0)} filas o más (máximo ${cifra(MAX_FILAS, 0)}); solo ${titulo} da ${cifra(filas.length, 0)}. Use «Una por grupo» en los grupos con muchas piezas.`,
      );
    }
    let resumen = this.#resumenes.get(par);
    // Created by the first group that reaches the item, so `porPartida` follows the order in which
    // items were first assigned.
    if (!resumen) {
      resumen = { par, desc, und, filas: 0, total: 0, exacto: 0, unidades: [] };
      this.#resumenes.set(par, resumen);
    }
    for (const fila of filas) {
      this.#filas.push(fila);
      resumen.filas++;
      resumen.total += fila.metrado;
      resumen.exacto += fila.exacto;
    }
    if (!resumen.unidades.includes(unidad)) resumen.unidades.push(unidad);
    // Confirming only removes the entry from this list. The mismatch stays in `unidades` of the
    // summary, so `terminar` still issues its notice.
    if (unidadNormal(und) !== unidad && !confirmada) {
      this.#unidades.push(
        `${titulo} → ${par}: la partida se mide en ${sinUnidad(und)} y lo asignado da ${unidad}.`,
      );
    }
  }

  terminar(): ImportacionPreparada {
    // Has to wait until the end, because the group may be added to the item in an assignment that
    // comes after the one subtracting it.
    for (const [lugar, { par, vanos }] of this.#restados) {
      if (this.#sumados.has(lugar)) {
        rechazar(
          `${vanos.titulo} se suma a la partida ${par} y también se descuenta de ella como vanos: elija una de las dos.`,
        );
      }
    }
    const porPartida = [...this.#resumenes.values()];
    for (const { par, und, unidades, total, exacto, filas } of porPartida) {
      if (unidades.some(unidad => unidad !== unidadNormal(und))) {
        this.#avisos.add(
          `La partida ${par} se mide en ${sinUnidad(und)} y lo asignado da ${unidades.join(" y ")}: revise la medida o los factores.`,
        );
      }
      if (total < 0) {
        this.#avisos.add(
          `En la partida ${par}, los vanos descontados superan el área: el metrado queda en ${f2(total)}. Revise el grupo de vanos.`,
        );
      }
      const diferencia = Math.abs(total - exacto);
      // Warns only if the gap reaches 0.01 and exceeds 0.1 % of the exact total. A hundred rows of
      // 0.004 round to 0 against 0.40, so they warn; 1000.00 against 1000.50 does not. A single
      // row is exempt, since there is no accumulated rounding.
      if (filas > 1 && diferencia >= 0.01 && diferencia > 0.001 * Math.abs(exacto)) {
        this.#avisos.add(
          `En la partida ${par}, las filas redondeadas a 2 decimales suman ${total.toFixed(2)} y el total exacto es ${exacto.toFixed(2)}: para piezas pequeñas use «Una fila por grupo».`,
        );
      }
    }
    const confirmar = { unidades: this.#unidades, acero: this.#conAcero };
    return { filas: this.#filas, porPartida, avisos: [...this.#avisos], confirmar };
  }
}

/**
 * Declared after the class, which works because `asignar` reads it only when called, once the
 * module has loaded. Both factors share one label in the error text.
 */
const NUMEROS = [
  ["f1", "Factor"],
  ["f2", "Factor"],
  ["veces", "Veces"],
] as const;
