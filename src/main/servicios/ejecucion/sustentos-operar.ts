// Editar una planilla de sustento: sus filas y la cantidad que sustentan cambian en un solo paso.
import { randomUUID } from "node:crypto";
import { ErrorUsuario } from "@marevia/shared/base/errores";
import { esRegistro, soloTexto, texto, vacio } from "@marevia/shared/base/leer";
import { sustentadaPor } from "@marevia/shared/catalogo";
import { normalizarDiam } from "@marevia/shared/metrados/metrados-acero";
import { esNoNegativo } from "@marevia/shared/metrados/metrados-planilla";
import { estaAprobado } from "@marevia/shared/nube/aprobado";
import { cifra } from "@marevia/shared/texto/formato-num";
import type { FilaParcial } from "../../db/filas/filas-db";
import type { ObraSesion } from "../../db/sesion";
import { proyectoDe } from "../filas";
import { numeroEscrito } from "../metrados/metrados-operar";
import { MSG_FILA_BORRADA, type Pedido } from "../operaciones";
import { type DuenoSustento, filasDe, periodoCerradoDe } from "./sustentos";
import {
  type AmbitoSustento,
  ambitoDe,
  DUENO_SUSTENTO,
  esAmbito,
  refDe,
  TABLA_SUSTENTO,
  valeComoCantidad,
} from "./sustentos-ambito";
import {
  aceroDeObra,
  calcularSustento,
  type FilaSustento,
  formaFijada,
  mismaCantidad,
  partidaDe,
} from "./sustentos-calculo";

/**
 * What every edit that reaches `aplicar` returns. A null `total` means the sheet gives no usable
 * sum, and `cant` then keeps the quantity the record already had.
 */
interface ResultadoSustento {
  total: number | null;
  /** La del registro después de la edición. */
  cant: number | null;
  /**
   * Notices for the user; they accompany a saved edit and do not stop it.
   */
  avisos: string[];
}

const NOMBRES = {
  avance: { falta: "El avance ya no existe.", de: "del avance", quien: "avance" },
  modif: { falta: "La modificación ya no existe.", de: "de la modificación", quien: "modificación" },
} as const;

/**
 * The record and its rows as they were when the operation began. `aplicar` needs that earlier
 * state to work out both the new total and the one before the edit.
 */
interface Planilla {
  readonly sesion: ObraSesion;
  readonly ambito: AmbitoSustento;
  readonly dueno: DuenoSustento;
  readonly filas: readonly FilaSustento[];
}

/**
 * An id that is not text gets the same message as a record that no longer exists.
 */
function duenoDe({ db }: ObraSesion, ambito: AmbitoSustento, id: unknown): DuenoSustento {
  const dueno = typeof id === "string" ? db.obtener(DUENO_SUSTENTO[ambito], id) : null;
  if (!dueno) throw new ErrorUsuario(NOMBRES[ambito].falta);
  return dueno;
}

function abrir(sesion: ObraSesion, ambito: AmbitoSustento, reg: unknown): Planilla {
  const dueno = duenoDe(sesion, ambito, reg);
  return { sesion, ambito, dueno, filas: filasDe(sesion, ambito, dueno.id) };
}

// ——— Escribir ———

/** Escribe y borra filas de la planilla, y lleva su total a la cantidad del registro. */
function aplicar(
  { sesion, ambito, dueno, filas }: Planilla,
  etiqueta: string,
  cambios: readonly FilaParcial[],
  borrar: readonly string[] = [],
  conLaCantidad: Readonly<Record<string, string>> = {},
): ResultadoSustento {
  // Checked before anything is validated or written. Since every writing operation here ends in
  // `aplicar`, this one test protects the sheets of closed periods.
  const cerrado = periodoCerradoDe(sesion, ambito, dueno);
  if (cerrado !== null)
    throw new ErrorUsuario(
      `El período ${cerrado} está cerrado: la planilla de metrado ejecutado de este avance se conserva como se valorizó. Para corregir, registre una cantidad negativa aprobada en el período abierto.`,
      "periodo_cerrado",
    );
  const tabla = TABLA_SUSTENTO[ambito];
  const proyecto = proyectoDe(sesion);
  const acero = aceroDeObra(proyecto);
  // Holds changed and deleted ids, so the steel table update below neither repeats a row already
  // being written nor revives one being deleted.
  const tocadas = new Set([...cambios.map(({ id }) => id), ...borrar]);
  // The calculation takes one steel table for the whole sheet, from the first row that has one.
  // Any edit therefore brings the untouched rows to the current table too, so that all rows agree.
  const conOtraTabla = filas.filter(fila => !tocadas.has(fila.id) && fila.acero !== acero);
  const limpias = sesion.validarSinGuardar(tabla, [
    ...cambios.map(cambio => ({ ...cambio, acero })),
    ...conOtraTabla.map(({ id }) => ({ id, acero })),
  ]);

  // Builds the sheet as it will be after the edit. Each change is laid over the existing row, so a
  // partial change such as `id` and `oper` keeps the measurements.
  const quedan = new Map(filas.filter(({ id }) => !borrar.includes(id)).map(fila => [fila.id, fila]));
  for (const fila of limpias) quedan.set(fila.id!, { ...quedan.get(fila.id!), ...fila } as FilaSustento);
  // Order matters for the calculation, because the first row with a valid form sets the form of
  // the whole sheet.
  const nuevas = [...quedan.values()].sort((a, b) => a.ord - b.ord);
  const partida = partidaDe(sesion.db, dueno.par);
  const { total, errores } = calcularSustento(nuevas, partida, proyecto);

  const avisos: string[] = [];
  // A null total never touches the quantity, and differences below 1e-9 do not count as a change.
  const cambia = total !== null && !mismaCantidad(total, dueno.cant);
  // Only a modification can end here: a total of -4 saves the rows, leaves the quantity alone and
  // adds a notice.
  const sinSigno = cambia && !valeComoCantidad(total, ambito);
  if (sinSigno)
    avisos.push(
      `El total de la planilla (${cifra(total)}) no es mayor que 0: la cantidad de la modificación no cambió (escríbala en positivo; el tipo da el signo).`,
    );
  // A sheet left without rows also has a null total but no errors, so it keeps the quantity
  // without this notice.
  if (total === null && errores > 0)
    avisos.push("La planilla tiene filas por revisar: la cantidad no cambió hasta que se corrijan.");
  const lleva = cambia && !sinSigno;
  // Si dos equipos la midieron a la vez, quedó la cantidad de uno con las filas de los dos.
  const antes = lleva ? calcularSustento(filas, partida, proyecto).total : null;
  // Example: the rows added up to 12 while the record said 10, and a new row adds 3. The quantity
  // goes to 15, and the user is told that 12 and 10 did not match before. A null earlier total
  // gives no warning.
  if (antes !== null && !mismaCantidad(antes, dueno.cant))
    avisos.push(
      `La cantidad pasó de ${cifra(dueno.cant ?? 0)} a ${cifra(total ?? 0)}, el total de toda la planilla: antes no coincidían. Revise que no repita, ni le falte, lo que midió otra persona.`,
    );
  // Primero la planilla: la regla que protege la cantidad la compara con el total nuevo.
  sesion.editarVarias(etiqueta, [
    { tabla, filas: limpias, borrar },
    ...(lleva
      ? [{ tabla: DUENO_SUSTENTO[ambito], filas: [{ id: dueno.id, cant: total, ...conLaCantidad }] }]
      : []),
  ]);
  return { total, cant: lleva ? total : dueno.cant, avisos };
}

// ——— Dónde y cómo nace una fila ———

interface Lugar {
  ord: number;
  /**
   * Existing rows that need a new `ord` to make room. They must be saved in the same edit as the
   * new row, or two rows could share a position.
   */
  mover: { id: string; ord: number }[];
}

/**
 * Inserting repeatedly after the same row halves the gap each time. From a gap of 1, twenty
 * insertions bring it below this limit and the next one renumbers the sheet.
 */
const HUECO_MINIMO = 1e-6;

/** El lugar de una fila nueva tras la dada, o al final de su grupo o de la planilla. */
export function lugar(
  filas: readonly FilaSustento[],
  tras: string | null,
  grupo: string | null = null,
): Lugar {
  // `filas` must come sorted by `ord`. Without a row to follow, the anchor is the last member of
  // the group, or the group's own row if it is empty, or the last row of the sheet when no group
  // is given.
  const ancla =
    tras === null
      ? filas.findLastIndex(fila => grupo === null || fila.id === grupo || fila.grupo === grupo)
      : filas.findIndex(({ id }) => id === tras);
  // An anchor that is not found falls back to the last row. With no rows `k` is -1, the base is 0
  // and the new row gets 1.
  const k = ancla < 0 ? filas.length - 1 : ancla;
  const base = filas[k]?.ord ?? 0;
  const siguiente = filas[k + 1]?.ord;
  if (siguiente === undefined) return { ord: base + 1, mover: [] };
  // Between 2 and 3 the new row takes 2.5 and no other row is rewritten.
  if (siguiente - base > HUECO_MINIMO) return { ord: base + (siguiente - base) / 2, mover: [] };
  // Renumbers from 1 and leaves one number free after the anchor. With orders 1, 2, 2, 3 and the
  // anchor at index 1, the last two become 4 and 5 and the new row takes 3. Rows that already have
  // their number are left out.
  const mover = filas
    .map(({ id, ord }, i) => ({ id, ord: i <= k ? i + 1 : i + 2, antes: ord }))
    .filter(({ ord, antes }) => ord !== antes)
    .map(({ id, ord }) => ({ id, ord }));
  return { ord: k + 2, mover };
}

/** Tras todas las de la tabla: el orden es común a todas las planillas. */
const ordFinal = ({ sesion, ambito }: Planilla): number =>
  sesion.db.listado(TABLA_SUSTENTO[ambito]).reduce((mayor, { ord }) => Math.max(mayor, ord), 0) + 1;
const ordUltimo = ({ filas }: Planilla): number => filas.reduce((mayor, { ord }) => Math.max(mayor, ord), 0);
/**
 * A sheet with rows continues after its own last one; an empty sheet starts after the whole table.
 */
const ordNuevo = (p: Planilla): number => (p.filas.length > 0 ? ordUltimo(p) + 1 : ordFinal(p));

/** Lo que toda fila nueva lleva de su planilla. */
function marcas({ sesion, dueno, filas }: Planilla) {
  // A sheet already begun keeps its form and unit even if the item has changed since; only one
  // without a valid form takes them from the item.
  const { forma, und } = formaFijada(filas) ?? partidaDe(sesion.db, dueno.par);
  return { reg: dueno.id, par: dueno.par, forma, und };
}

// ——— Operaciones ———

function agregar(p: Planilla, { tipo: pedido, despuesDe, grupo: enGrupo, elem, veces: escritas }: Pedido) {
  const { filas } = p;
  // Any other requested type becomes a plain row.
  const tipo = pedido === "Grupo" || pedido === "Barra" ? pedido : "Fila";
  const id = randomUUID();
  const quien = quienDe(p);
  if (tipo === "Grupo") {
    const veces = numeroEscrito(escritas);
    if (veces !== null && !esNoNegativo(veces))
      throw new ErrorUsuario("El N° de veces del grupo debe ser un número mayor o igual que 0.");
    // A group goes at the end of the sheet. `veces` is stored only when it was given and is not 1.
    const nuevo = {
      ...{ ...marcas(p), id, tipo, ord: ordNuevo(p), elem: soloTexto(elem) || "Nuevo grupo" },
      ...(veces !== null && veces !== 1 ? { veces } : {}),
    };
    return { id, ...aplicar(p, `Nuevo grupo en la planilla del ${quien}`, [nuevo]) };
  }
  // A group or a preceding row that is not in this sheet is ignored without an error, and the new
  // row goes to the default place.
  const grupo = filas.find(fila => fila.tipo === "Grupo" && fila.id === enGrupo)?.id ?? null;
  const tras = filas.find(fila => fila.id === despuesDe)?.id ?? null;
  const { ord, mover } = filas.length > 0 ? lugar(filas, tras, grupo) : { ord: ordFinal(p), mover: [] };
  // A new bar copies the diameter of the last bar that has one, or starts at 1/2.
  const ultimaBarra = filas.findLast(fila => fila.tipo === "Barra" && !vacio(fila.diam));
  const diam = tipo === "Barra" ? { diam: ultimaBarra?.diam ?? "1/2" } : {};
  const nueva = { ...marcas(p), id, tipo, grupo, ord, ...diam };
  return { id, ...aplicar(p, `Nueva fila en la planilla del ${quien}`, [...mover, nueva]) };
}

function guardar(p: Planilla, { filas: pedidas, etiqueta }: Pedido) {
  const dadas = (Array.isArray(pedidas) ? pedidas : []).filter(esRegistro);
  // Nothing to save counts as success and returns before the closed period check.
  if (dadas.length === 0) return { ok: true };
  const tabla = TABLA_SUSTENTO[p.ambito];
  const propias = new Set(p.filas.map(({ id }) => id));
  const comunes = marcas(p);
  let ord = ordNuevo(p);
  const filas = dadas.map(dada => {
    // The owner, item, order, form and unit sent by the caller are dropped, so saving cannot move
    // a row to another sheet or change how it is measured.
    const { reg: _reg, par: _par, ord: _ord, forma: _forma, und: _und, ...fila } = dada;
    if (!vacio(fila.diam)) {
      const diam = normalizarDiam(fila.diam);
      if (diam === null) throw new ErrorUsuario(`Diámetro no reconocido: ${fila.diam}.`);
      Object.assign(fila, { diam });
    }
    if (fila.tipo === "Vínculo")
      throw new ErrorUsuario("La planilla de sustento no admite vínculos a otras partidas.");
    const id = typeof fila.id === "string" && fila.id !== "" ? fila.id : randomUUID();
    // A row of this sheet is a partial update and keeps its place. The ids that remain are new,
    // deleted by someone else or from another sheet, and the next two tests reject the last two.
    if (propias.has(id)) return { ...fila, id };
    if (p.sesion.db.laBorroOtro(tabla, id)) throw new ErrorUsuario(MSG_FILA_BORRADA);
    if (p.sesion.db.obtener(tabla, id)) throw new ErrorUsuario("La fila pertenece a otra planilla.");
    // `comunes` comes after the caller's fields so that it prevails. `ord++` keeps several new
    // rows in the order they were sent.
    return { ...fila, ...comunes, id, tipo: fila.tipo || "Fila", ord: ord++ };
  });
  return { ok: true, ...aplicar(p, soloTexto(etiqueta) || `Planilla del ${quienDe(p)}`, filas) };
}

function elegidas({ filas }: Planilla, ids: unknown): FilaSustento[] {
  const pedidas = new Set(Array.isArray(ids) ? ids : []);
  // Returns rows in sheet order, not in the order of `ids`, and drops ids from other sheets.
  return filas.filter(({ id }) => pedidas.has(id));
}

function cambiarElegidas(
  p: Planilla,
  ids: unknown,
  etiqueta: string,
  cambiar: (fila: FilaSustento, i: number) => FilaParcial,
) {
  // Group rows are skipped, so a selection made only of groups writes nothing and returns `ok:
  // false`.
  const filas = elegidas(p, ids).filter(({ tipo }) => tipo !== "Grupo");
  return filas.length > 0 ? { ok: true, ...aplicar(p, etiqueta, filas.map(cambiar)) } : { ok: false };
}

const descuento = (p: Planilla, { ids, resta }: Pedido) =>
  cambiarElegidas(p, ids, resta === true ? "Marcar descuento" : "Quitar descuento", ({ id }) => ({
    id,
    oper: resta === true ? "Resta" : null,
  }));

function moverAGrupo(p: Planilla, { ids, grupo }: Pedido) {
  if (vacio(grupo))
    return cambiarElegidas(p, ids, "Quitar filas del grupo", ({ id }) => ({ id, grupo: null }));
  if (!p.filas.some(fila => fila.tipo === "Grupo" && fila.id === grupo))
    throw new ErrorUsuario("El grupo ya no existe.");
  // Read once before the move: with a last order of 7, three rows become 8, 9 and 10 and keep
  // their relative order.
  const ultimo = ordUltimo(p);
  return cambiarElegidas(p, ids, "Mover filas al grupo", ({ id }, i) => ({ id, grupo, ord: ultimo + i + 1 }));
}

function eliminar(p: Planilla, { ids }: Pedido) {
  const pedidas = new Set<unknown>(elegidas(p, ids).map(({ id }) => id));
  // Deleting a group takes its rows with it, so `borradas` can exceed the number of ids requested.
  const borrar = p.filas.filter(({ id, grupo }) => pedidas.has(id) || pedidas.has(grupo)).map(({ id }) => id);
  const n = borrar.length;
  if (n === 0) return { borradas: 0 };
  const etiqueta = n === 1 ? "Eliminar fila de la planilla" : `Eliminar ${n} filas de la planilla`;
  return { borradas: n, ...aplicar(p, etiqueta, [], borrar) };
}

const quienDe = ({ ambito, dueno }: Planilla): string =>
  `${NOMBRES[ambito].quien} ${texto(refDe(ambito, dueno))}`.trim();

const OPERACIONES = { agregar, guardar, descuento, moverAGrupo, eliminar };
type Respuesta = { id?: string; ok?: boolean; borradas?: number } & Partial<ResultadoSustento>;

export function operarSustento(sesion: ObraSesion, datos: Pedido): Respuesta {
  const { amb, reg, op } = datos;
  if (!esAmbito(amb)) throw new ErrorUsuario("Planilla desconocida.");
  const planilla = abrir(sesion, amb, reg);
  // Every row copies its item from the record and the total is measured with it, so no operation
  // runs without one.
  if (vacio(planilla.dueno.par)) throw new ErrorUsuario(`Elija primero la partida ${NOMBRES[amb].de}.`);
  // Looks only at own keys, so inherited names such as "toString" are rejected as unknown
  // operations.
  if (typeof op !== "string" || !Object.hasOwn(OPERACIONES, op))
    throw new ErrorUsuario(`Operación desconocida: ${op}`);
  return OPERACIONES[op as keyof typeof OPERACIONES](planilla, datos);
}

export const msgSinAprobar = (aprobada: number | null): string =>
  `El avance volvió a Borrador: se había aprobado con ${cifra(aprobada ?? 0, 0, 4)}. Revíselo y apruébelo otra vez.`;

/** Repone una versión de la fila, o la borra si no hay versión. Dice cómo la siguió la cantidad del registro. */
export function recuperarFilaSustento(
  sesion: ObraSesion,
  tabla: string,
  id: string,
  version: FilaParcial | null,
): string[] {
  const ambito = ambitoDe(sustentadaPor(tabla));
  if (!ambito) throw new ErrorUsuario("Planilla desconocida.");
  const actual = sesion.db.obtener(TABLA_SUSTENTO[ambito], id);
  const p = abrir(sesion, ambito, version?.reg ?? actual?.reg);
  const etiqueta = "Recuperar versión";
  if (!version && !actual) return [];
  // The recovered row is left out so that its old form does not decide. It takes the form of the
  // remaining rows, or of the item if it was the only one.
  const otras = { ...p, filas: p.filas.filter(fila => fila.id !== id) };
  const { reg, forma, und } = marcas(otras);
  // Lo que se aprobó fue otra cantidad.
  const aprobado = ambito === "avance" && estaAprobado(p.dueno.estado);
  // Travels with the quantity: `aplicar` writes it only when the total is carried to the record,
  // so an approval survives a recovery that leaves the quantity the same.
  const sinAprobar = aprobado ? { estado: "Borrador" } : undefined;
  const { cant, avisos } = version
    ? aplicar(p, etiqueta, [{ ...version, id, reg, forma, und }], [], sinAprobar)
    : aplicar(p, etiqueta, [], [id], sinAprobar);
  const antes = p.dueno.cant;
  if (mismaCantidad(cant, antes)) return avisos;
  // The lost approval is announced before the other cases because the user has to approve again;
  // the plain change message appears only when there are no other notices.
  if (aprobado) return [...avisos, msgSinAprobar(antes)];
  if (avisos.length > 0) return avisos;
  return [
    `La cantidad pasó de ${cifra(antes ?? 0)} a ${cifra(cant ?? 0)}, el total de su planilla. Revise que no repita lo que midió otra persona.`,
  ];
}
