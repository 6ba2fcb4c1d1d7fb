// Lo que se hace con los subpresupuestos: crearlos, dividir la obra, asignarles partidas y quitarlos.

import { compute } from "@marevia/engine/compute";
import { gastosGenerales } from "@marevia/engine/compute/gastos-generales";
import type { FilaEntrada, ResultadoMotor } from "@marevia/engine/tipos";
import { ErrorUsuario } from "@marevia/shared/base/errores";
import type { FilaObra } from "@marevia/shared/base/tipos";
import { FORMULA_CONTRATO } from "@marevia/shared/cierres/formulas";
import { f2 } from "@marevia/shared/texto/formato-num";
import { hoyIso } from "@marevia/shared/texto/hora-local";
import { simboloMoneda } from "@marevia/shared/texto/moneda";
import { periodosCerrados } from "../../db/edicion/reglas";
import type { PasoEdicion } from "../../db/ediciones";
import type { ObraSesion } from "../../db/sesion";
import { armarInput } from "../entrada";
import { clave, conContrato, proyectoDe, texto } from "../filas";
import {
  hecho,
  operacionDesconocida,
  type Pedido,
  porConfirmar,
  type RespuestaConfirmable,
} from "../operaciones";
import { tasaDelMonto } from "./gastos-generales-plantilla";
import { plazoDelPresupuesto } from "./gastos-generales-presupuestos";
import { aprobarAdicional, nuevoAdicional, proponerFormulaAdicional } from "./presupuesto-adicional-operar";
import {
  conContenido,
  contratoDividido,
  numeracionUnida,
  propuestaDivision,
} from "./subpresupuestos-division";
import {
  codigosSubpPropios,
  conSubpresupuestos,
  esSubpPropio,
  listaSubpresupuestos,
  todosSubpresupuestos,
} from "./subpresupuestos-filas";
import { resumenSubpresupuestos } from "./subpresupuestos-resumen";

/**
 * One shape for the handlers in the table below. The result may be null because some operations
 * run without a calculation; those that can't do so pass it through calculada first.
 */
type Operacion = (
  sesion: ObraSesion,
  datos: Pedido,
  resultado: ResultadoMotor | null,
) => RespuestaConfirmable;

/**
 * Keyed by unknown because datos.op arrives unchecked from the request. Handlers whose parameters
 * match Operacion go in directly. The others are wrapped to reorder arguments, and where calculada
 * is used it throws before the handler has touched the session.
 */
const OPERACIONES: ReadonlyMap<unknown, Operacion> = new Map<unknown, Operacion>([
  ["tasasDesagregado", (sesion, _, resultado) => registrarTasas(sesion, calculada(resultado))],
  ["unico", crearUnico],
  ["dividir", dividir],
  ["asignar", asignar],
  ["quitar", quitar],
  ["nuevoAdicional", (sesion, datos) => nuevoAdicional(sesion, datos)],
  ["formulaAdicional", (sesion, datos, r) => proponerFormulaAdicional(sesion, calculada(r), datos)],
  ["aprobarAdicional", (sesion, datos, r) => aprobarAdicional(sesion, calculada(r), datos)],
]);

/**
 * An op that isn't in the table falls through to operacionDesconocida, which receives the same
 * three arguments as a real handler.
 */
export const operarSubpresupuestos: Operacion = (sesion, datos, resultado) =>
  (OPERACIONES.get(datos.op) ?? operacionDesconocida)(sesion, datos, resultado);

/**
 * Narrows the type: past this call the result is not null, so the handlers need no check of their
 * own.
 */
function calculada(resultado: ResultadoMotor | null): ResultadoMotor {
  if (!resultado) throw new ErrorUsuario("Falta el cálculo de la obra.");
  return resultado;
}

/** Las filas de Partidas que no son de un presupuesto propio. */
function partidasExpediente(sesion: ObraSesion): FilaObra[] {
  // The codes come from the full list of subpresupuestos, since the own budgets of adicionales
  // have to be known before they can be left out. Rows with a code nobody registered still count
  // as part of the expediente.
  const propios = codigosSubpPropios(todosSubpresupuestos(sesion));
  return sesion.db.listado("partidas").filter(fila => !propios.has(clave(fila.subp)));
}

const LAS_CIFRAS = "Las cifras no cambian.";

// ——— Tasas ———

/** La de `gg_pct` en Subpresupuestos. */
const TASA_MAXIMA = 0.99;

/**
 * Turns the overhead breakdown of the subpresupuestos into gg_pct rates. The loop only collects;
 * the single write comes after it, so an error on the last subpresupuesto leaves the earlier ones
 * unchanged too.
 */
function registrarTasas(sesion: ObraSesion, r: ResultadoMotor): RespuestaConfirmable {
  if (conContrato(sesion)) throw new ErrorUsuario("El contrato ya está aprobado: sus tasas no cambian.");
  const proyecto = proyectoDe(sesion);
  const lineas = sesion.db.listado("gg_desagregado");
  // With no project row, or with these fields empty, both rates count as zero.
  const [ut, igv] = [proyecto?.ut ?? 0, proyecto?.igv ?? 0];
  const plazo = plazoDelPresupuesto(proyecto);
  const tasas: { id: string; gg_pct: number }[] = [];
  const sinDesagregado: string[] = [];
  for (const { id, cod, cd, _bloq } of resumenSubpresupuestos(sesion, r).filas) {
    // The cost is text when a partida could not be priced. That stops the whole operation instead
    // of skipping the row, because a rate needs a numeric direct cost to be measured against.
    if (typeof cd === "string")
      throw new ErrorUsuario(
        `El subpresupuesto ${cod} todavía no tiene costo directo: alguna de sus partidas dice «Revisar». Corríjala en Partidas y APU y registre luego las tasas.`,
      );
    // Rows marked _bloq stand for codes without a stored row: their id is made up by the summary,
    // so there is nothing to write a rate to. A cost of zero or less can't serve as divisor.
    // Neither kind is reported as lacking a breakdown.
    if (_bloq || cd <= 0) continue;
    const { total, estado } = gastosGenerales(lineas, cd, ut, igv, plazo, cod);
    // The ceiling is 99 % of direct cost. On 600.00 the limit is 594.00, so a breakdown of
    // 1,500.00 is refused and no rate is written, not even for the other subpresupuestos.
    if (total > cd * TASA_MAXIMA)
      throw new ErrorUsuario(
        `No se registró ninguna tasa: los gastos generales del subpresupuesto ${cod} (${f2(total)}) son más del 99 % de su costo directo (${f2(cd)}). Revise su desagregado en Gastos generales.`,
      );
    // The amount becomes a fraction of direct cost: 48.00 over 600.00 gives 0.08. A breakdown
    // whose state is not OK is named in the message and its stored rate stays as it was.
    if (estado === "OK" && total >= 0) tasas.push({ id, gg_pct: tasaDelMonto(total, cd, 8) });
    else sinDesagregado.push(cod);
  }
  const codigos = sinDesagregado.join(", ");
  // Without a single usable breakdown there is nothing to write, so this is an error and not an
  // empty success. When codigos is empty, the && yields an empty string and the list drops out of
  // the sentence.
  if (tasas.length === 0)
    throw new ErrorUsuario(
      `No hay desagregado de gastos generales por subpresupuesto (Gastos generales → Presupuesto = código del subpresupuesto)${codigos && `: ${codigos}`}.`,
    );
  // The rows carry just id and gg_pct, the one field this edit is about.
  sesion.editarVarias("Subpresupuestos: tasas de GG desde el desagregado", [
    { tabla: "subpresupuestos", filas: tasas },
  ]);
  const de = tasas.length > 1 ? "subpresupuestos" : "subpresupuesto";
  return hecho(
    `Se registró el GG de ${tasas.length} ${de}.${codigos && ` Sin desagregado propio: ${codigos}.`}`,
  );
}

// ——— División del expediente ———

/** El código del que reúne todas las partidas del expediente. */
export const UNICO = "001";

/**
 * Builds the edit steps without applying them; the caller passes them to editarVarias. Expediente
 * rows with content take the code even if they had another one, while contract rows take it only
 * if theirs is blank. An empty desc becomes "Presupuesto".
 */
export function pasosUnico(sesion: ObraSesion, { cod = UNICO, desc = "" }): PasoEdicion[] {
  // Leaves item out on purpose: putting everything under one code needs no renumbering, which is
  // why crearUnico can run with an approved contract and without asking for confirmation.
  const asignada = ({ id }: FilaObra) => ({ id, subp: cod });
  const contrato = sesion.db.listado("contrato");
  return [
    {
      tabla: "subpresupuestos",
      filas: [{ ord: 1, cod, desc: desc || "Presupuesto", tipo: "Expediente", formula: FORMULA_CONTRATO }],
    },
    { tabla: "partidas", filas: partidasExpediente(sesion).filter(conContenido).map(asignada) },
    { tabla: "contrato", filas: contrato.filter(({ subp }) => texto(subp) === "").map(asignada) },
  ];
}

function crearUnico(sesion: ObraSesion, datos: Pedido): RespuestaConfirmable {
  if (conSubpresupuestos(sesion)) throw new ErrorUsuario("La obra ya tiene subpresupuestos.");
  // Own budgets don't make the obra count as divided, so one of them may already hold 001.
  // Creating a second 001 would mix its partidas with those of the expediente.
  if (codigosSubpPropios(todosSubpresupuestos(sesion)).has(UNICO))
    throw new ErrorUsuario(
      "El código 001 es el del presupuesto propio de un adicional: cámbielo en Subpresupuestos antes de crear el subpresupuesto del expediente.",
    );
  sesion.editarVarias(
    "Subpresupuestos: un solo subpresupuesto",
    pasosUnico(sesion, { desc: texto(datos.desc) }),
  );
  const numeracion = conContrato(sesion) ? " La numeración del contrato no cambia." : "";
  return hecho(`Se creó el subpresupuesto 001 con todas las partidas.${numeracion} ${LAS_CIFRAS}`);
}

/**
 * Splits the expediente by speciality and renumbers items inside each part. The refusals come
 * first, then the proposal, then the question if there is a contract, and the write last, so an
 * unconfirmed call changes nothing.
 */
function dividir(sesion: ObraSesion, datos: Pedido): RespuestaConfirmable {
  if (conSubpresupuestos(sesion))
    throw new ErrorUsuario("La obra ya tiene subpresupuestos. Para volver a dividir, quítelos primero.");
  const contratada = conContrato(sesion);
  const cerrados = periodosCerrados(sesion.db).size;
  // Both conditions are needed: closed periods matter here because the contract items would be
  // renumbered under them. Without a contract the division goes ahead.
  if (contratada && cerrados > 0)
    throw new ErrorUsuario(
      `Hay ${cerrados} ${cerrados > 1 ? "períodos cerrados" : "período cerrado"}: dividir renumeraría las partidas del contrato, y las valorizaciones cerradas conservan su numeración. Use «Un solo subpresupuesto (001)»: la numeración del contrato no cambia.`,
    );
  if (todosSubpresupuestos(sesion).some(esSubpPropio))
    throw new ErrorUsuario(
      "La obra tiene presupuestos propios de adicionales: divida el expediente por especialidades asignando las partidas con «Asignar a subpresupuesto» en Partidas y APU.",
    );
  const actuales = sesion.db.listado("partidas");
  // Otra persona pudo dividirlo, y sus subpresupuestos todavía no llegaron.
  const itemUnido = numeracionUnida(actuales);
  // Works on copies, so the stored rows keep their items until the edit. The same copies feed the
  // proposal and the contract step, which keeps both numbered from one starting point.
  const partidas = itemUnido ? actuales.map(fila => ({ ...fila, item: itemUnido(fila) })) : actuales;
  const propuesta = propuestaDivision(partidas);
  // Without a contract the division is applied straight away. With one, the client has to repeat
  // the request with confirmado set to exactly true; any other value gets the question again.
  if (contratada && datos.confirmado !== true)
    return porConfirmar(
      "Hay un contrato aprobado. Se renumeran los ítems de Partidas y de Contrato dentro de cada subpresupuesto (los códigos no cambian). Todos quedan en la fórmula F1: después de firmar el contrato no se agrega otra fórmula (D.S. 011-79-VC, art. 2).",
    );
  // ord follows the order of the proposal, starting at 1. The fixed fields come after the spread,
  // so they win over anything the proposal may carry under those names.
  const nuevos = propuesta.subps.map((subp, i) => ({
    ...subp,
    ord: i + 1,
    tipo: "Expediente",
    formula: FORMULA_CONTRATO,
  }));
  // The three tables change in one edit, so a single undo brings back the undivided obra. Split
  // into separate edits, an undo could leave items renumbered without their subpresupuestos.
  sesion.editarVarias("Subpresupuestos: dividir por especialidades", [
    { tabla: "subpresupuestos", filas: nuevos },
    { tabla: "partidas", filas: propuesta.cambios },
    { tabla: "contrato", filas: contratoDividido(sesion.db.listado("contrato"), partidas, propuesta) },
  ]);
  return hecho(
    `Se crearon ${nuevos.length} subpresupuestos y se renumeraron los ítems dentro de cada uno. Los códigos y las cifras no cambian. Revise la fórmula de cada subpresupuesto.`,
  );
}

/**
 * Joins the expediente again. Own budgets of adicionales are left out of all three lists, so their
 * partidas, contract rows and registration stay as they are.
 */
function quitar(sesion: ObraSesion, datos: Pedido, resultado: ResultadoMotor | null): RespuestaConfirmable {
  const subps = listaSubpresupuestos(sesion);
  if (subps.length === 0) throw new ErrorUsuario("La obra no tiene subpresupuestos.");
  const partidas = partidasExpediente(sesion);
  const propios = codigosSubpPropios(todosSubpresupuestos(sesion));
  const contrato = sesion.db.listado("contrato").filter(({ subp }) => !propios.has(clave(subp)));
  const itemUnido = numeracionUnida(partidas);
  const cerrados = periodosCerrados(sesion.db).size;
  // Removal is blocked by closed periods only if joining has to renumber and contract rows are
  // affected. When itemUnido is empty the items can stay, and the subpresupuestos may go even with
  // periods closed.
  if (itemUnido && contrato.length > 0 && cerrados > 0)
    throw new ErrorUsuario(
      `Hay ${cerrados} ${cerrados > 1 ? "períodos cerrados" : "período cerrado"}: los subpresupuestos repiten ítems, y unirlos renumeraría las partidas del contrato. Las valorizaciones cerradas conservan su numeración.`,
    );
  // When renumbering, rows without a subpresupuesto are included too, because their item may move
  // as well. Otherwise only rows that have one are touched, and item is absent from the change, so
  // the stored number stays. An empty joined item is saved as null.
  const sinSubp = (filas: readonly FilaObra[]) =>
    filas
      .filter(({ subp }) => texto(subp) !== "" || itemUnido)
      .map(fila => ({ id: fila.id, subp: null, ...(itemUnido && { item: itemUnido(fila) || null }) }));
  const unidas = { partidas: sinSubp(partidas), contrato: sinSubp(contrato) };
  // Has to run before the edit: the comparison reads the session while the subpresupuestos and
  // their rates are still there. The same sentence serves the question and the final message.
  const cifras = resultado ? cifrasUnidas(sesion, resultado) : LAS_CIFRAS;
  if (datos.confirmado !== true) {
    // Entries that don't apply evaluate to false and are filtered out before joining, so the
    // question mentions just what will really change.
    const preguntas = [
      "La obra vuelve a ser un solo presupuesto: se quitan los subpresupuestos y la asignación de las partidas.",
      itemUnido && "Los capítulos se renumeran en secuencia (los códigos no cambian).",
      contrato.length > 0 &&
        `Hay un contrato aprobado: ${itemUnido ? "también cambian el subpresupuesto y el ítem" : "también se quita el subpresupuesto"} de sus partidas.`,
      cifras,
    ];
    return porConfirmar(preguntas.filter(Boolean).join(" "));
  }
  sesion.editarVarias("Subpresupuestos: volver a un solo presupuesto", [
    { tabla: "partidas", filas: unidas.partidas },
    { tabla: "contrato", filas: unidas.contrato },
    { tabla: "subpresupuestos", borrar: subps.map(({ id }) => id) },
  ]);
  return hecho(`La obra vuelve a ser un solo presupuesto. ${cifras}`);
}

/** Sin subpresupuestos rigen las tasas generales: el total puede ser otro. */
function cifrasUnidas(sesion: ObraSesion, r: ResultadoMotor): string {
  // When the own rates are not in force, the general ones already produce the total, so removing
  // the subpresupuestos can't move it and the second calculation is spared.
  if (!resumenSubpresupuestos(sesion, r).pieMotor) return LAS_CIFRAS;
  const input = armarInput(sesion);
  const sinSubp = (filas: readonly FilaEntrada[]) => filas.map(fila => ({ ...fila, subp: null }));
  const { partidas, contrato } = input;
  // A trial calculation in memory: the same input with the subpresupuestos taken out, and nothing
  // saved. With 1,000.00 of direct cost and an own overhead rate of 20 %, the total goes from
  // 1,475.00 to 1,357.00 under the general 10 %.
  const unida = compute(
    { ...input, partidas: sinSubp(partidas), contrato: sinSubp(contrato), subpresupuestos: [] },
    { hoy: hoyIso() },
  );
  const moneda = simboloMoneda(proyectoDe(sesion));
  const cambio = (rotulo: string, columna: "estimado" | "vigente") => {
    // Compares the formatted amounts, not the raw numbers, so a difference that doesn't show at
    // two decimals is reported as no change.
    const [antes, despues] = [r, unida].map(({ presupuesto }) => `${moneda} ${f2(presupuesto[columna].tot)}`);
    return antes === despues ? `${rotulo} sigue en ${antes}` : `${rotulo} pasa de ${antes} a ${despues}`;
  };
  const delContrato = conContrato(sesion) ? `; ${cambio("el del contrato", "vigente")}` : "";
  return `Rigen los gastos generales y la utilidad de Proyecto: ${cambio("el total del presupuesto", "estimado")}${delContrato}.`;
}

// ——— Asignación de partidas ———

function asignar(sesion: ObraSesion, datos: Pedido): RespuestaConfirmable {
  // Anything that isn't an array counts as no selection and ends in the error below. Ids that
  // match no partida are dropped silently.
  const ids = new Set(Array.isArray(datos.ids) ? datos.ids : []);
  const elegidas = sesion.db.listado("partidas").filter(({ id }) => ids.has(id));
  if (elegidas.length === 0) throw new ErrorUsuario("Seleccione las filas de Partidas.");
  const subp = texto(datos.subp);
  const subps = todosSubpresupuestos(sesion);
  if (subp === "" || !subps.some(({ cod }) => clave(cod) === clave(subp)))
    throw new ErrorUsuario("Elija un subpresupuesto registrado.");

  // Blank codes are removed. Otherwise a selected row without a code would match any contract row
  // that has none either, and drag it along.
  const codigos = new Set(elegidas.map(({ cod }) => clave(cod)).filter(Boolean));
  // Contract rows are matched by code, not by id, because the two tables have their own ids.
  const contratadas = sesion.db.listado("contrato").filter(({ cod }) => codigos.has(clave(cod)));
  const propios = codigosSubpPropios(subps);
  // Two refusals that confirmation can't override. Moving into an own budget is barred if a
  // selected code is in the contract. Moving elsewhere is barred if the selection includes a row
  // from an own budget and a matching contract row comes from an adicional.
  if (propios.has(clave(subp))) {
    if (contratadas.length > 0)
      throw new ErrorUsuario(
        `${contratadas.length > 1 ? "Esas partidas están" : "Esa partida está"} en el contrato (${contratadas.map(({ cod }) => texto(cod)).join(", ")}): no pasan al presupuesto propio de un adicional. Registre las partidas del adicional con códigos nuevos.`,
      );
  } else if (
    elegidas.some(fila => propios.has(clave(fila.subp))) &&
    contratadas.some(({ origen }) => origen === "Adicional")
  )
    throw new ErrorUsuario(
      "Las partidas de un adicional aprobado (en Contrato) siguen en su presupuesto propio.",
    );
  // The number shown counts contract rows, not selected ones: choosing C-1 and A-1 with just C-1
  // contracted says 1.
  if (contratadas.length > 0 && datos.confirmado !== true)
    return porConfirmar(
      `${contratadas.length} de esas partidas están en el contrato aprobado: también cambia su subpresupuesto en Contrato. Si cambia la fórmula, el reajuste de esas partidas cambia (después de firmar el contrato los elementos no se sustituyen: D.S. 011-79-VC, art. 2).`,
    );

  // The same change goes to both tables, so a partida and its contract row end up in the same
  // subpresupuesto. Items are not renumbered, hence the advice in the final message to look for
  // repeats.
  const asignada = ({ id }: FilaObra) => ({ id, subp });
  sesion.editarVarias(`Subpresupuestos: asignar a ${subp}`, [
    { tabla: "partidas", filas: elegidas.map(asignada) },
    { tabla: "contrato", filas: contratadas.map(asignada) },
  ]);
  const n = elegidas.length;
  return hecho(
    `${n} ${n > 1 ? "filas asignadas" : "fila asignada"} al subpresupuesto ${subp}. Revise que los ítems no se repitan dentro de él.`,
  );
}
