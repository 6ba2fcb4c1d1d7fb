// El asistente sugiere a qué partida va cada grupo del plano cargado. No escribe nada.
import { ErrorUsuario } from "@marevia/shared/base/errores";
import { clave as claveCodigo, esRegistro, soloTexto, texto } from "@marevia/shared/base/leer";
import { esPartida } from "@marevia/shared/metrados/metrados-planilla";
import {
  AVISO_PLANOS_SIN_VALIDAR,
  FACTORES_PLANO,
  type FactorPlano,
  type SugerenciaPlano,
  type SugerenciasPlano,
} from "@marevia/shared/metrados/planos-ia";
import type { Llamada } from "@marevia/shared/nube/ia";
import { esMedidaPlano } from "@marevia/shared/texto/unidades";
import type { ObraSesion } from "../db/sesion";
import type { AppVantrel } from "../programa/app";
import type { ObraDeVentana } from "../programa/guardas";
import type { VentanaObra } from "../programa/ventana";
import type { GrupoPlano } from "../servicios/planos/grupos";
import type { LecturaPlano } from "../servicios/planos/leer-plano";
import { preparar } from "../servicios/planos/preparar";
import { cabe, paginar } from "./paginas";
import { factoresQueFaltan, llevaFactor, loDice } from "./planos-factores";
import { exigirAsistente, preguntar } from "./turno";

type Datos = Llamada["datos"];
/**
 * A proposal that passed the checks of `#leer`, with its factors not yet compared with the texts
 * they quote.
 */
type Leida = Omit<SugerenciaPlano, "faltantes">;

const MAX_POR_LLAMADA = 300;
const MAX_EN_TOTAL = 3000;
const MAX_MOTIVO = 2000;
const MUESTRAS = 3;
const CAMPOS = ["clave", "par", "medida", "veces", "f1", "f2", "agrupar", "motivo", "fuente_factores"];

const rechazar = (mensaje: string): never => {
  throw new ErrorUsuario(mensaje);
};
/**
 * Shared by `consultar` and `#conSustento`, so the labels a quote may rest on are the same ones
 * the model was shown.
 */
const muestras = ({ elementos }: GrupoPlano): string[] =>
  elementos.slice(0, MUESTRAS).map(({ etiqueta }) => etiqueta);

/**
 * Holds the state of one request. The model reads groups through `consultar`, sends assignments
 * through `proponer`, and `terminar` turns what was kept into the result. A group can be assigned
 * only after a page containing it was returned, so the two tools must share one instance.
 */
class Asignador {
  readonly #grupos: ReadonlyMap<string, GrupoPlano>;
  readonly #consultados = new Set<string>();
  /**
   * Accepted suggestions by group and normalized item code. A group may go to several items, but
   * the same pair is accepted once.
   */
  readonly #hechas = new Map<string, SugerenciaPlano>();
  readonly #descartadas: { clave: string; par: string; motivo: string }[] = [];
  #recibidas = 0;

  constructor(
    private readonly l: LecturaPlano,
    private readonly sesion: ObraSesion,
  ) {
    this.#grupos = new Map(l.plano.grupos.map(grupo => [grupo.clave, grupo]));
  }

  /**
   * An arrow field, like `proponer`, because both are handed over as loose functions and still
   * need `this`.
   */
  consultar = ({ desde = 0 }: Datos) => {
    if (typeof desde !== "number" || !Number.isInteger(desde) || desde < 0) {
      return rechazar("Indique una página válida de grupos del plano.");
    }
    const { archivo, formato, info, grupos } = this.l.plano;
    const { filas, total, siguiente } = paginar(grupos, desde, grupo => {
      const { clave, titulo, detalle, n, medidas, totales } = grupo;
      const ficha = { clave, titulo, detalle, elementos: n, medidas, totales, muestras: muestras(grupo) };
      // `paginar` admits the first row of a page whatever its size, so an oversized record has to
      // be stopped here. The row that would overflow a page is also read before being left out, so
      // it can fail the page before its own.
      if (cabe(ficha)) return ficha;
      return rechazar(
        "Un nombre del plano es demasiado largo para consultar con IA. Acórtelo en el plano o asigne ese grupo manualmente.",
      );
    });
    // Marks just the rows that made it into the page. With 400 small groups, the first call covers
    // 300 and the rest stay unconsulted until the model asks again from `siguiente`.
    for (const { clave } of filas) this.#consultados.add(clave);
    return { archivo, formato, info, unidad: this.l.unidad, total, grupos: filas, siguiente };
  };

  proponer = ({ asignaciones }: Datos) => {
    if (!Array.isArray(asignaciones) || asignaciones.length === 0) rechazar("Dé al menos una asignación.");
    const dadas = asignaciones as unknown[];
    if (dadas.length > MAX_POR_LLAMADA) rechazar(`Como máximo ${MAX_POR_LLAMADA} asignaciones por llamada.`);
    // Counts what arrives, discarded or not, across calls. Ten full calls reach 3000; from then on
    // any further call is refused before its assignments are looked at.
    this.#recibidas += dadas.length;
    if (this.#recibidas > MAX_EN_TOTAL) rechazar(`Como máximo ${MAX_EN_TOTAL} asignaciones por consulta.`);
    // `#recibir` gives null for an accepted assignment, which `?? []` drops, so the list keeps the
    // refused ones alone. Three given and one refused make two accepted.
    const descartadas = dadas.flatMap(dada => this.#recibir(dada) ?? []);
    return { aceptadas: dadas.length - descartadas.length, descartadas };
  };

  /**
   * Handles one assignment so that a bad one does not stop the others. The reason goes back to the
   * model, which can send a corrected version, and is kept for the final result too.
   */
  #recibir(dada: unknown): { clave: string; par: string; motivo: string } | null {
    try {
      const leida = this.#leer(dada);
      this.#hechas.set(`${leida.clave}|${claveCodigo(leida.par)}`, this.#conSustento(leida));
      return null;
    } catch (error) {
      // Only user errors count as a bad proposal; anything else is a failure of the program and
      // ends the call.
      if (!(error instanceof ErrorUsuario)) throw error;
      const { clave, par } = esRegistro(dada) ? dada : {};
      const descartada = {
        clave: texto(clave).slice(0, 1000),
        par: texto(par).slice(0, 100),
        motivo: error.message,
      };
      this.#descartadas.push(descartada);
      return descartada;
    }
  }

  /**
   * Checks the shape first, then the group, the item and the factors, and throws on the first
   * problem. Nothing is stored until it returns, so a refused pair can be proposed again.
   */
  #leer(dada: unknown): Leida {
    if (!esRegistro(dada)) return rechazar("No es una asignación.");
    // Unknown fields are refused rather than ignored, so the model learns that, for example, a
    // `total` of its own has no effect.
    const ajeno = Object.keys(dada).find(campo => !CAMPOS.includes(campo));
    if (ajeno) rechazar(`El campo «${ajeno.slice(0, 50)}» no se admite.`);
    const { medida, agrupar = false } = dada;
    const [clave, par, motivo] = [soloTexto(dada.clave), soloTexto(dada.par), soloTexto(dada.motivo)];
    if (!clave || !par || !esMedidaPlano(medida)) return rechazar("Falta el grupo, la partida o la medida.");
    if (!this.#grupos.has(clave)) rechazar("El grupo no está en el plano.");
    if (!this.#consultados.has(clave)) rechazar("El grupo no fue consultado.");
    if (!this.#partida(par)) rechazar("El código no es de una partida del presupuesto.");
    if (!motivo || motivo.length > MAX_MOTIVO) rechazar("Falta un motivo breve.");
    if (typeof agrupar !== "boolean") return rechazar("«agrupar» debe ser verdadero o falso.");
    if (this.#hechas.has(`${clave}|${claveCodigo(par)}`))
      rechazar("Ese grupo ya está asignado a esa partida.");
    const factores: Partial<Record<FactorPlano, number>> = {};
    for (const [factor, nombre] of FACTORES_PLANO) {
      const valor = dada[factor];
      if (valor === undefined || valor === null) continue;
      // `!(valor > 0)` also catches NaN, and the last test catches Infinity.
      if (typeof valor !== "number" || !(valor > 0) || !Number.isFinite(valor)) {
        return rechazar(`${nombre} debe ser un número mayor que cero.`);
      }
      if (!llevaFactor(medida, factor)) rechazar(`Esa medida no lleva ${nombre}.`);
      factores[factor] = valor;
    }
    const leida = { clave, par, medida, agrupar, motivo, fuente_factores: fuentes(dada.fuente_factores) };
    // The result is dropped: the call is there so that whatever `preparar` refuses is discarded
    // here with its reason. It sees the factors as proposed, before any is removed for lack of
    // support.
    preparar(this.l.plano, this.sesion, [{ ...leida, ...factores, confirmaUnidad: true }]);
    return { ...leida, ...factores };
  }

  /**
   * Compares normalized codes on both sides, so the model need not copy the code exactly as it is
   * stored.
   */
  #partida = (par: string) =>
    this.sesion.db
      .listado("partidas")
      .find(fila => esPartida(fila) && claveCodigo(fila.cod) === claveCodigo(par));

  /** Se quedan los factores que algún texto dice; los demás los escribirá el usuario. */
  #conSustento(leida: Leida): SugerenciaPlano {
    // The factors are taken out before spreading, so that one without support cannot slip back in
    // through `comun`.
    const { veces: _, f1: __, f2: ___, ...comun } = leida;
    const { medida, fuente_factores } = comun;
    // `#leer` has already found both the group and the item, which is why neither is checked
    // again.
    const grupo = this.#grupos.get(leida.clave)!;
    const partida = this.#partida(leida.par)!;
    const textos = [grupo.titulo, grupo.detalle, ...muestras(grupo), texto(partida.desc)];
    const factores: Partial<Record<FactorPlano, number>> = {};
    const faltantes: string[] = [];
    for (const [factor, nombre] of FACTORES_PLANO) {
      const valor = leida[factor];
      if (valor === undefined) continue;
      // A factor of 3 that quotes "h=2.50" is left out, since the quote says 2.5. The suggestion
      // itself stays and tells the user what to fill in.
      if (loDice(fuente_factores[factor], textos, { medida, factor, valor })) factores[factor] = valor;
      else {
        faltantes.push(
          `${nombre} quedó vacío: no tiene una fuente explícita que coincida. Escríbalo si corresponde.`,
        );
      }
    }
    // Works from the factors that were kept, so one just removed is also reported as missing when
    // the item's unit needs it.
    faltantes.push(...factoresQueFaltan(medida, factores, texto(partida.und)));
    // Drops the quotes of removed factors, so that each quote left backs a value present in the
    // suggestion.
    const citadas = Object.entries(fuente_factores).filter(([factor]) => factor in factores);
    return { ...comun, ...factores, fuente_factores: Object.fromEntries(citadas), faltantes };
  }

  terminar(): Omit<SugerenciasPlano, "cuota"> {
    const sugerencias = [...this.#hechas.values()];
    const asignados = new Set(sugerencias.map(({ clave }) => clave));
    const pistas = sugerencias.flatMap(({ clave, faltantes }) =>
      faltantes.map(pista => `${this.#grupos.get(clave)!.titulo}: ${pista}`),
    );
    // Tells apart the groups the model never saw from those it saw without a valid proposal.
    const sinAsignar = [...this.#grupos.values()]
      .filter(({ clave }) => !asignados.has(clave))
      .map(({ clave, titulo }) =>
        this.#consultados.has(clave)
          ? `${titulo}: sin asignar; no se recibió una sugerencia válida con sustento suficiente.`
          : `${titulo}: sin asignar; la IA no consultó este grupo.`,
      );
    // The general warning goes first. The set removes repeated notices, which appear when one
    // group goes to two items and lacks the same thing in both.
    return {
      sugerencias,
      descartadas: this.#descartadas,
      avisos: [...new Set([AVISO_PLANOS_SIN_VALIDAR, ...pistas, ...sinAsignar])],
    };
  }
}

/**
 * No sources at all is valid and gives an empty object; the factors then fail `loDice`. One
 * unknown key or one value that is not text refuses the whole assignment.
 */
function fuentes(dadas: unknown): Partial<Record<FactorPlano, string>> {
  if (dadas === undefined || dadas === null) return {};
  const validas =
    esRegistro(dadas) &&
    Object.entries(dadas).every(
      ([factor, cita]) => FACTORES_PLANO.some(([clave]) => clave === factor) && typeof cita === "string",
    );
  return validas ? dadas : rechazar("Las fuentes de los factores deben ser textos de «veces», «f1» y «f2».");
}

/**
 * Fingerprint of the item fields the suggestions depend on. Editing one of them, adding or
 * removing an item, or changing the order gives a different text; edits to other columns do not.
 */
const huellaPartidas = ({ db }: ObraSesion): string =>
  JSON.stringify(db.listado("partidas").map(({ id, tipo, cod, desc, und }) => [id, tipo, cod, desc, und]));

/**
 * Windows with a request under way. Being weak, it does not keep a closed window in memory.
 */
const enCurso = new WeakSet<VentanaObra>();
const PEDIDO =
  "Consulte todos los grupos del plano y las partidas del presupuesto, y proponga a qué partida va cada grupo y con qué medida. Deje sin asignar los grupos que no tengan una partida clara.";

/**
 * Refuses early whatever would waste a question, asks the model with the two tools of a new
 * `Asignador`, and returns its result only if the plan and the items are still the same.
 */
export async function sugerirAsignaciones(
  app: AppVantrel,
  obra: ObraDeVentana,
  planoDe: (ventana: VentanaObra) => LecturaPlano | null,
): Promise<SugerenciasPlano> {
  const { v, s } = obra;
  exigirAsistente(s);
  const l = planoDe(v);
  if (!l) return rechazar("Cargue primero un plano.");
  if (!s.db.listado("partidas").some(fila => esPartida(fila) && texto(fila.cod))) {
    rechazar("Cree las partidas del presupuesto antes de pedir sugerencias.");
  }
  if (enCurso.has(v)) rechazar("Ya se están preparando sugerencias para esta ventana.");
  // No await separates this from the test above, so two quick requests from one window cannot both
  // get through.
  enCurso.add(v);
  try {
    const partidas = huellaPartidas(s);
    const asignador = new Asignador(l, s);
    const propias = { consultar_plano: asignador.consultar, proponer_asignaciones: asignador.proponer };
    const { incompleta, cuota } = await preguntar(
      { app, obra, tarea: "asignar_plano", cambios: [], propias },
      { modulo: "metrados", mensajes: [{ rol: "usuario", texto: PEDIDO }] },
    );
    // The plan is compared by identity, so loading another reading counts as a change. Without
    // this check, suggestions could point to groups or items that are no longer there.
    if (planoDe(v) !== l || huellaPartidas(s) !== partidas) {
      rechazar("El plano o las partidas cambiaron durante la consulta. Solicite nuevas sugerencias.");
    }
    if (incompleta) rechazar("La respuesta quedó incompleta. No se aplicó ninguna sugerencia.");
    return { ...asignador.terminar(), cuota };
  } finally {
    // Runs on failure too; otherwise one error would block the window for later requests.
    enCurso.delete(v);
  }
}
