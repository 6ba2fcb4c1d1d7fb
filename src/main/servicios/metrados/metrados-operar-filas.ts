// Las filas de una planilla: agregarlas, agruparlas, vincularlas, convertirlas y guardarlas.
import { randomUUID } from "node:crypto";
import { ErrorUsuario } from "@marevia/shared/base/errores";
import { clave, esRegistro, numero, texto, vacio } from "@marevia/shared/base/leer";
import { r2 } from "@marevia/shared/base/round";
import { DIAM_OTRO, diamDePeso } from "@marevia/shared/metrados/metrados-acero";
import {
  esNoNegativo,
  type FilaMetrado,
  type FilaPartida,
  filaDeMetradoDirecto,
  plantillaAFijar,
} from "@marevia/shared/metrados/metrados-planilla";
import type { FilaParcial } from "../../db/filas/filas-db";
import { conIdComun } from "../../db/filas/id-comun";
import { proyectoDe } from "../filas";
import type { Pedido } from "../operaciones";
import { metradoDe } from "./metrados-filas";
import { lugarFila } from "./metrados-lugar";
import { adaptarMetrados } from "./metrados-motor";
import { type ContextoMetrados, numeroEscrito, partidaPorCod } from "./metrados-operar";
import { conPropios } from "./metrados-propios";
import { referenciasNuevas } from "./metrados-refs";
import { esAceroAnterior } from "./metrados-vista";

const filasDe = ({ metrados }: ContextoMetrados, cod: unknown): readonly FilaMetrado[] =>
  metrados.filter(({ par }) => clave(par) === clave(cod));

/** Fija la plantilla de una partida de volumen antes de que sus filas nuevas cambien su forma. */
function fijarPlantilla(c: ContextoMetrados, partida: FilaPartida): FilaParcial[] {
  // Looks at the rows stored now, so it has to run before the new ones are written. Returns at
  // most one partial row, for the caller to send in the same edit.
  const plantilla = plantillaAFijar(partida, filasDe(c, partida.cod));
  return plantilla ? [{ id: partida.id, plantilla }] : [];
}

/** Escribe una fila nueva en su lugar, con la referencia que sigue. */
function agregar(
  c: ContextoMetrados,
  etiqueta: string,
  fila: Pedido & { par: unknown; grupo?: string | null },
  { tras = null, partidas = [] }: { tras?: FilaMetrado | null; partidas?: readonly FilaParcial[] } = {},
): string {
  // `mover` lists rows that must shift to open a gap. They go in the same edit as the new row,
  // whose `ord` is only right once they have moved.
  const { ord, mover } = lugarFila(c.metrados, texto(fila.par), tras, fila.grupo);
  // An id that came with the row is kept; otherwise a random one is made.
  const id = texto(fila.id) || randomUUID();
  const [ref] = referenciasNuevas(c.metrados, 1);
  c.sesion.editarVarias(etiqueta, [
    ...(partidas.length > 0 ? [{ tabla: "partidas", filas: partidas }] : []),
    { tabla: "metrados", filas: [...mover, { ...fila, id, ref, ord }] },
  ]);
  return id;
}

/** Sin `aplicar` dice cuánto tendría. `quitar` lo borra en lugar de sumarlo a las filas que ya hay. */
export function pasarMetd(c: ContextoMetrados, { cod: pedido, aplicar, quitar }: Pedido) {
  // Works out the figures before anything is written. With `aplicar` alone the direct amount
  // becomes a row; with `quitar` as well it is dropped. Both clear `metd`.
  const partida = partidaPorCod(c, pedido);
  const antes = numero(partida.metd);
  if (antes === null) throw new ErrorUsuario("La partida no tiene metrado directo.");
  const leidas = c.motor.planilla().planilla(partida.cod)?.filas ?? [];
  const medidas = leidas.flatMap(({ salida }) => salida ?? []);
  // Null, and not 0, when no row is measured. Passing null as `metd` measures the rows on their
  // own, without the direct amount that `antes` already holds.
  const enFilas = medidas.length === 0 ? null : metradoDe(medidas, null);
  // A single partial row carries both the pinned template, if there is one, and the cleared
  // `metd`.
  const partidas = () => [{ ...fijarPlantilla(c, partida)[0], id: partida.id, metd: null }];
  if (aplicar && quitar)
    c.sesion.editarVarias(`Quitar el metrado directo de ${partida.cod}`, [
      { tabla: "partidas", filas: partidas() },
    ]);
  else if (aplicar) {
    const [fila] = conIdComun(
      c.sesion,
      "metrados",
      [{ par: partida.cod, ...filaDeMetradoDirecto(antes) }],
      () => partida.id,
    );
    agregar(c, `Metrado directo de ${partida.cod} a la planilla`, fila!, { partidas: partidas() });
  }
  // With 10 direct and rows that add up to 2.5, `despues` is 12.5; with no measured rows it is 10
  // and `enFilas` is null.
  return { antes, enFilas: enFilas === null ? null : r2(enFilas), despues: r2(antes + (enFilas ?? 0)) };
}

/** El grupo pedido, si es de la partida. */
const grupoDe = (c: ContextoMetrados, cod: unknown, id: unknown): string | null =>
  filasDe(c, cod).find(fila => fila.tipo === "Grupo" && fila.id === id)?.id ?? null;

export function agregarFila(c: ContextoMetrados, datos: Pedido) {
  const partida = partidaPorCod(c, datos.cod);
  const { cod, metd, und } = partida;
  // A group goes ahead of the `metd` check, so it is accepted even in a partida with direct
  // metrado.
  if (datos.tipo === "Grupo") return { id: agregarGrupo(c, cod, datos) };
  if (!vacio(metd))
    throw new ErrorUsuario(
      `La partida ${cod} usa metrado directo (${metd} ${texto(und)}). Páselo a la planilla antes de agregar filas.`,
      "metd",
    );
  const suyas = filasDe(c, cod);
  const esBarra = datos.tipo === "Barra";
  // A new bar takes the diameter of the last bar of the partida that has one, or 1/2 if none does.
  const ultimaBarra = suyas.findLast(fila => fila.tipo === "Barra" && !vacio(fila.diam));
  const fila = {
    par: cod,
    tipo: esBarra ? "Barra" : "Fila",
    grupo: grupoDe(c, cod, datos.grupo),
    ...(esBarra ? { diam: ultimaBarra?.diam ?? "1/2" } : {}),
  };
  // A `despuesDe` that is not in this partida counts as none, and the row then goes after the last
  // one of its group or, without a group, of the partida.
  const tras = suyas.find(({ id }) => id === datos.despuesDe) ?? null;
  const partidas = esBarra ? [] : fijarPlantilla(c, partida);
  return { id: agregar(c, `Nueva fila en ${cod}`, fila, { tras, partidas }) };
}

function agregarGrupo(
  c: ContextoMetrados,
  cod: unknown,
  { elem, veces: escritas, despuesDe }: Pedido,
): string {
  const veces = numeroEscrito(escritas);
  if (veces !== null && !esNoNegativo(veces))
    throw new ErrorUsuario("El N° de veces del grupo debe ser un número mayor o igual que 0.");
  // A group that counts once is stored with null `veces`, and a blank name becomes `Nuevo grupo`.
  const fila = {
    par: cod,
    tipo: "Grupo",
    elem: texto(elem) || "Nuevo grupo",
    veces: veces === 1 ? null : veces,
  };
  const tras = filasDe(c, cod).find(({ id }) => id === despuesDe) ?? null;
  return agregar(c, `Nuevo grupo en ${cod}`, fila, { tras });
}

export function vincular(c: ContextoMetrados, datos: Pedido) {
  const partida = partidaPorCod(c, datos.cod);
  const destino = partidaPorCod(c, datos.vinc);
  // Compares the records found and not the codes as written. Longer cycles, such as A → B → A, are
  // let in here and show up as an error on a row when the planillas are adapted.
  if (partida === destino) throw new ErrorUsuario("Una partida no puede vincularse a sí misma.");
  const factor = numeroEscrito(datos.factor);
  if (factor !== null && !esNoNegativo(factor))
    throw new ErrorUsuario("El factor debe ser un número mayor o igual que 0.");
  if (!vacio(partida.metd))
    throw new ErrorUsuario(
      `La partida ${partida.cod} usa metrado directo: páselo a la planilla primero.`,
      "metd",
    );
  // The row keeps the code of the target and not its quantity, which is looked up when the
  // planillas are adapted. A factor of 1 is stored as null. With no `tras`, the row goes last in
  // its group or partida.
  const fila = {
    par: partida.cod,
    tipo: "Vínculo",
    vinc: destino.cod,
    factor: factor === 1 ? null : factor,
    grupo: grupoDe(c, partida.cod, datos.grupo),
    elem: `Igual a ${texto(destino.item)} ${texto(destino.desc)}`.trim(),
  };
  return { id: agregar(c, `Vincular ${partida.cod} a ${destino.cod}`, fila) };
}

// ——— Varias filas a la vez ———

function elegidas({ metrados }: ContextoMetrados, ids: unknown): FilaMetrado[] {
  // Anything but an array selects nothing. The result follows the order of the table, not that of
  // `ids`, and ids without a row are skipped.
  const pedidas = new Set(Array.isArray(ids) ? ids : []);
  return metrados.filter(({ id }) => pedidas.has(id));
}
/**
 * Moving to a group and marking a discount both pass through here, so a group caught in the
 * selection is left as it was.
 */
const sinGrupos = (filas: readonly FilaMetrado[]) => filas.filter(({ tipo }) => tipo !== "Grupo");

function escribir({ sesion }: ContextoMetrados, etiqueta: string, filas: readonly FilaParcial[]) {
  // With nothing to write there is no edit, and `ok` is false.
  if (filas.length > 0) sesion.editarVarias(etiqueta, [{ tabla: "metrados", filas }]);
  return { ok: filas.length > 0 };
}

export function moverAGrupo(c: ContextoMetrados, { ids, grupo: id }: Pedido) {
  const filas = sinGrupos(elegidas(c, ids));
  // Leaving a group does not touch `ord`, so each row keeps its position in the table.
  if (vacio(id))
    return escribir(
      c,
      "Quitar filas del grupo",
      filas.map(({ id }) => ({ id, grupo: null })),
    );
  const grupo = c.metrados.find(fila => fila.tipo === "Grupo" && fila.id === id);
  if (!grupo) throw new ErrorUsuario("El grupo ya no existe.");
  // A single row from another partida stops the whole move before anything is written.
  if (filas.some(({ par }) => clave(par) !== clave(grupo.par)))
    throw new ErrorUsuario("Solo se mueven filas de la misma partida del grupo.");
  // The maximum covers the whole table, so the moved rows go after everything else and keep the
  // order they had among themselves: if the highest is 7, three rows get 8, 9 and 10.
  const ultimo = c.metrados.reduce((mayor, { ord }) => Math.max(mayor, ord), 0);
  return escribir(
    c,
    `Mover filas a ${texto(grupo.elem)}`,
    filas.map((fila, i) => ({ id: fila.id, grupo: grupo.id, ord: ultimo + i + 1 })),
  );
}

export function eliminarFilas(c: ContextoMetrados, { ids }: Pedido) {
  // Going through `elegidas` drops ids that have no row, so the id of a group that is gone does
  // not delete rows that still name it.
  const pedidas = new Set(elegidas(c, ids).map(({ id }) => id));
  // A group takes its rows with it: deleting one that holds two rows counts 3.
  const borrar = c.metrados.filter(({ id, grupo }) => pedidas.has(id) || pedidas.has(grupo as string));
  const n = borrar.length;
  if (n > 0)
    c.sesion.editarVarias(n === 1 ? "Eliminar fila de metrado" : `Eliminar ${n} filas de metrado`, [
      { tabla: "metrados", borrar: borrar.map(({ id }) => id) },
    ]);
  return { borradas: n };
}

export const descuento = (c: ContextoMetrados, { ids, resta }: Pedido) =>
  escribir(
    c,
    resta ? "Marcar descuento" : "Quitar descuento",
    sinGrupos(elegidas(c, ids)).map(({ id }) => ({ id, oper: resta ? "Resta" : null })),
  );

export function guardarFilas(c: ContextoMetrados, { filas: pedidas, etiqueta }: Pedido) {
  // Entries that are not records are dropped without an error; if none is left the answer is `ok`,
  // with no `ids`.
  const filas = (Array.isArray(pedidas) ? pedidas : []).filter(esRegistro) as FilaParcial[];
  if (filas.length === 0) return { ok: true };
  const guardadas = new Map(c.metrados.map(fila => [fila.id, fila]));
  // Corregir una fila que ya se borró la dejaría sin partida.
  if (filas.some(({ id, par }) => !guardadas.has(id ?? "") && vacio(par)))
    throw new ErrorUsuario("La fila ya no existe: se borró o se deshizo. No se guardó nada.");
  const medidas = new Set(
    filas.flatMap(fila => {
      // What was sent overrides what is stored, so a row that turns into `Fila` or moves to
      // another partida counts for the partida where it will end up.
      const actual = { ...guardadas.get(fila.id ?? ""), ...fila };
      return actual.tipo === "Fila" ? clave(actual.par) : [];
    }),
  );
  // The template is decided with the rows as stored before this edit, and then travels in the same
  // call as the new ones.
  const partidas = c.partidas
    .filter(partida => partida.tipo === "Partida" && medidas.has(clave(partida.cod)))
    .flatMap(partida => fijarPlantilla(c, partida));
  const { ids, avisos } = c.sesion.editarVarias(texto(etiqueta) || "Planilla de metrados", [
    ...(partidas.length > 0 ? [{ tabla: "partidas", filas: partidas }] : []),
    { tabla: "metrados", filas },
  ]);
  return {
    ok: true,
    ids: ids.metrados ?? [],
    avisos: avisos.map(({ campo, mensaje }) => ({ campo, mensaje })),
  };
}

// ——— El acero de la planilla anterior ———

const enBarra = ({ id, peso }: FilaMetrado) => {
  // A weight that matches a known diameter gives way to that diameter; with no match the bar
  // becomes `DIAM_OTRO` and keeps its `peso`. Fields not named below, such as `largo` and `veces`,
  // keep their stored values.
  const diam = diamDePeso(peso);
  return {
    id,
    tipo: "Barra",
    diam: diam ?? DIAM_OTRO,
    peso: diam === null ? (peso ?? null) : null,
    np: null,
    ng: null,
    nemp: null,
    metodo: null,
    cdir: null,
    ancho: null,
    alto: null,
  };
};

export function convertirAcero(c: ContextoMetrados, { cod: pedido, aplicar }: Pedido) {
  const partida = partidaPorCod(c, pedido);
  const { cod } = partida;
  const barras = filasDe(c, cod).filter(esAceroAnterior).map(enBarra);
  if (barras.length === 0)
    throw new ErrorUsuario("La partida no tiene filas de acero de una versión anterior.");
  const cambios = new Map(barras.map(barra => [barra.id, barra]));
  const { db } = c.sesion;
  // Tries the change on a copy of the whole table, so links to other partidas resolve as well and
  // nothing is written yet.
  const convertidas = db
    .listado<string>("metrados")
    .map(fila => (cambios.has(fila.id) ? { ...fila, ...cambios.get(fila.id) } : fila));
  const adaptacion = adaptarMetrados(convertidas, db.listado<string>("partidas"), proyectoDe(c.sesion));
  // At least one row was converted, so the partida has rows and its planilla is not null.
  const leidas = adaptacion.planilla(cod)!.filas.flatMap(({ salida }) => salida ?? []);
  const despues = metradoDe(leidas, partida.metd);
  const antes = conPropios(c.sesion, c.motor).partidas.find(({ id }) => id === partida.id)?.met ?? null;
  // Written after both figures are known, so `antes` still shows the metrado before the change.
  // Without `aplicar` the same answer serves as a preview.
  if (aplicar) escribir(c, `Pasar el acero de ${cod} a la planilla de acero`, barras);
  return { antes, despues: despues === null ? null : r2(despues), filas: barras.length };
}
