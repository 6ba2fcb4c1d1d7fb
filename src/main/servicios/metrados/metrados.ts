// Planillas de metrados del presupuesto: lo que muestran y lo que se hace en ellas.
import { ErrorUsuario } from "@marevia/shared/base/errores";
import { clave, esRegistro, texto, vacio } from "@marevia/shared/base/leer";
import {
  type AceroDiametro,
  normalizarTablaAcero,
  tablaAcero,
} from "@marevia/shared/metrados/metrados-acero";
import { leerFirmas, leerSectores, MAX_CLAVE_FIRMA } from "@marevia/shared/metrados/metrados-planilla";
import type { ObraSesion } from "../../db/sesion";
import type { Biblioteca } from "../biblioteca/biblioteca";
import { conContrato, proyectoDe } from "../filas";
import { leerGestion } from "../gestion/servicio";
import type { Pedido } from "../operaciones";
import { arbol, type NodoMetrados } from "./metrados-arbol";
import { type FilaPlanillaContinua, planillaContinua } from "./metrados-continua";
import { type ContextoMetrados, contextoDe, type OperacionMetrados } from "./metrados-operar";
import {
  agregarFila,
  convertirAcero,
  descuento,
  eliminarFilas,
  guardarFilas,
  moverAGrupo,
  pasarMetd,
  vincular,
} from "./metrados-operar-filas";
import {
  crearPartida,
  crearTitulo,
  eliminar,
  eliminarLoQueQueda,
  mover,
  partidaBiblioteca,
} from "./metrados-operar-partidas";
import { type MotorMetrados, valoresDeFilas } from "./metrados-propios";
import { type PlanillaPartida, vistaPlanilla } from "./metrados-vista";

/**
 * The answer to one request for the metrados page. planilla stays null unless a partida was found,
 * and continua unless it was asked for, so a reader must handle both.
 */
export interface VistaMetrados {
  readonly arbol: readonly NodoMetrados[];
  readonly contrato: boolean;
  readonly sectores: readonly string[];
  readonly sugerenciasSectores: readonly string[];
  readonly acero: readonly AceroDiametro[];
  readonly firmas: Readonly<Record<string, string>>;
  readonly planilla: (PlanillaPartida & { readonly partida: NodoMetrados }) | null;
  readonly continua: readonly FilaPlanillaContinua[] | null;
}

/**
 * `partida` pide la planilla de una por su id, y `par`, por su código; `continua`, las de toda la obra, una
 * tras otra. Con `arbol: false` no van los títulos y partidas, que son miles y la página ya tiene.
 */
export function vistaMetrados(sesion: ObraSesion, motor: MotorMetrados, params: Pedido): VistaMetrados {
  const nodos = arbol(sesion, motor);
  const proyecto = proyectoDe(sesion);
  // Worked out once and shared by verPlanilla, which both the single planilla and the continuous
  // one go through.
  const valores = valoresDeFilas(sesion, motor);
  const verPlanilla = (nodo: NodoMetrados) => vistaPlanilla(nodo, motor.planilla(), valores);
  // An empty code must not count as a request: without the par !== "" test, a partida with no code
  // could match a request that names none. Both codes pass through clave so they are compared in
  // the same form. If id and code point to different partidas, the first one in tree order wins,
  // and a title never matches.
  const par = texto(params.par);
  const partida = nodos.find(
    ({ tipo, id, cod }) =>
      tipo === "Partida" && (id === params.partida || (par !== "" && clave(cod) === clave(par))),
  );
  const sectores = leerSectores(proyecto?.met_sectores);
  // The tree is computed even when it is left out of the answer, because the search for the
  // partida and the continuous planilla both walk it. The literal false is what leaves it out; a
  // missing value sends it.
  return {
    arbol: params.arbol === false ? [] : nodos,
    contrato: conContrato(sesion),
    sectores,
    sugerenciasSectores: frentesNuevos(sesion, sectores),
    acero: [...tablaAcero(proyecto?.met_acero).values()],
    firmas: leerFirmas(proyecto?.met_firmas),
    planilla: partida ? { ...verPlanilla(partida), partida } : null,
    continua: params.continua ? planillaContinua(nodos, verPlanilla) : null,
  };
}

/** Los frentes de la gestión de obra que aún no son sectores. */
function frentesNuevos(sesion: ObraSesion, sectores: readonly string[]): string[] {
  // Names are compared in lower case, so a frente "Norte" is not suggested when the sector "norte"
  // exists. The suggestion itself keeps the spelling of the frente.
  const conocidos = new Set(sectores.map(sector => sector.toLowerCase()));
  try {
    const frentes = leerGestion(sesion)?.frentes;
    const nombres = (Array.isArray(frentes) ? frentes : []).map(frente => texto(frente?.nombre));
    return [...new Set(nombres)].filter(nombre => nombre !== "" && !conocidos.has(nombre.toLowerCase()));
  } catch {
    // Un documento de gestión dañado no impide medir.
    return [];
  }
}

// ——— Operaciones ———

const MAX_FIRMA = 200;

/** Los escritos, con lo que otra persona agregó, quitó u ordenó desde que se abrió la lista. */
function sectoresCon(
  hoy: readonly string[],
  antes: readonly string[],
  escritos: readonly string[],
): string[] {
  // The entries of the first list that are also in the second, in the order of the first. Joined
  // into one string, two results can be compared with !==.
  const comunes = (unos: readonly string[], otros: readonly string[]) =>
    unos.filter(sector => otros.includes(sector)).join("\n");
  // Looks at shared entries alone, so adding or removing is not reordering. From [A, B, C] to [A,
  // X, C] both sides give A, C; to [C, A] they give A, C against C, A.
  const seOrdeno = (lista: readonly string[]) => comunes(antes, lista) !== comunes(lista, antes);
  // The list that goes first sets the final order. Today's order leads when someone else
  // rearranged it and this user did not; in the other cases the written order leads.
  const listas = seOrdeno(hoy) && !seOrdeno(escritos) ? [hoy, escritos] : [escritos, hoy];
  // A three-way merge. A sector unknown in antes is kept from either side, and one that was there
  // survives if both sides still have it. With antes [A, B], hoy [A, B, C] and escritos [B], the
  // joined list is B, A, C; A falls because it was removed, and the result is [B, C].
  return [...new Set(listas.flat())].filter(
    sector => !antes.includes(sector) || (hoy.includes(sector) && escritos.includes(sector)),
  );
}

/** De las firmas y del acero llega solo lo que se cambió: lo demás queda como está hoy. */
function guardarConfig({ sesion }: ContextoMetrados, datos: Pedido) {
  // Collects just the columns the request mentions, so the others are not part of the edit. A null
  // clears its column.
  const campos: Record<string, string | null> = {};
  const proyecto = proyectoDe(sesion);
  if ("sectores" in datos) {
    const [hoy, antes, escritos] = [proyecto?.met_sectores, datos.antes, datos.sectores].map(leerSectores);
    campos.met_sectores = sectoresCon(hoy!, antes!, escritos!).join("\n") || null;
  }
  if ("acero" in datos) {
    const hoy = Object.fromEntries(tablaAcero(proyecto?.met_acero));
    const cambiados = Object.entries(esRegistro(datos.acero) ? datos.acero : {}).map(
      ([diametro, valores]) => [diametro, esRegistro(valores) ? valores : {}] as const,
    );
    // Merges field by field within each diameter: if today's entry has two values and one arrives,
    // the other stays. The next line then lays these entries over the whole table, which keeps the
    // diameters that were not sent.
    const nuevos = cambiados.map(([diametro, valores]) => [diametro, { ...hoy[diametro], ...valores }]);
    const tabla = normalizarTablaAcero({ ...hoy, ...Object.fromEntries(nuevos) });
    // Thrown before editarVarias, so a rejected steel table also leaves the sectors of the same
    // request unsaved.
    if (!tabla.ok) throw new ErrorUsuario(tabla.error);
    // Otra persona pudo cambiar otra medida del mismo diámetro: queda la de cada una.
    const antes = esRegistro(datos.antes) ? datos.antes : {};
    for (const [diametro, valores] of cambiados) {
      const [vista, suya] = [antes[diametro], hoy[diametro]] as Pedido[];
      // Compares what the user had seen with what is stored today, for the fields sent. Stored
      // values are turned into strings and a missing one counts as "", so antes must carry strings
      // to match. A single difference skips the call for that diameter, while the table is saved
      // either way.
      const siguen = Object.keys(valores).every(campo => vista?.[campo] === String(suya?.[campo] ?? ""));
      if (siguen) sesion.db.sinVer.seConserva("proyecto", "proyecto", `met_acero:${diametro}`);
    }
    campos.met_acero = tabla.json;
  }
  if ("firmas" in datos) {
    const escritas = esRegistro(datos.firmas) ? datos.firmas : {};
    // Written signatures replace stored ones with the same key. Blanks are dropped after the
    // merge, not before, and that is how sending an empty signature deletes the stored one.
    const todas = { ...leerFirmas(proyecto?.met_firmas), ...escritas };
    const firmas = Object.entries(todas).flatMap(([quien, firma]) =>
      typeof firma === "string" && !vacio(firma)
        ? [[quien.slice(0, MAX_CLAVE_FIRMA), firma.trim().slice(0, MAX_FIRMA)]]
        : [],
    );
    campos.met_firmas = firmas.length > 0 ? JSON.stringify(Object.fromEntries(firmas)) : null;
  }
  sesion.editarVarias("Configurar la planilla de metrados", [
    { tabla: "proyecto", filas: [{ id: "proyecto", ...campos }] },
  ]);
  return { ok: true };
}

/**
 * The keys are the names a request sends in op, so renaming a function here changes what callers
 * must send. Using satisfies checks each signature and still keeps its own return type, from which
 * operarMetrados derives its result.
 */
const OPERACIONES = {
  crearTitulo,
  crearPartida,
  partidaBiblioteca,
  eliminar,
  eliminarLoQueQueda,
  mover,
  pasarMetd,
  agregarFila,
  vincular,
  moverAGrupo,
  eliminarFilas,
  guardarFilas,
  descuento,
  convertirAcero,
  guardarConfig,
} satisfies Readonly<Record<string, OperacionMetrados>>;
type Operaciones = typeof OPERACIONES;

/**
 * Own keys count and inherited ones do not: "toString" is rejected here, though the in operator
 * would accept it.
 */
const esOperacion = (op: string): op is keyof Operaciones => Object.hasOwn(OPERACIONES, op);

export function operarMetrados(
  sesion: ObraSesion,
  motor: MotorMetrados,
  datos: Pedido,
  biblioteca: Biblioteca | null,
): ReturnType<Operaciones[keyof Operaciones]> {
  const op = texto(datos.op);
  if (!esOperacion(op)) throw new ErrorUsuario(`Operación desconocida: ${op}`);
  return OPERACIONES[op](contextoDe(sesion, motor, biblioteca), datos);
}
