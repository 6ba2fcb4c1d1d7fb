// Títulos y partidas desde las planillas: crearlos, quitarlos y moverlos.
import { randomUUID } from "node:crypto";
import { ErrorUsuario } from "@marevia/shared/base/errores";
import { clave, texto, vacio } from "@marevia/shared/base/leer";
import { compararItem } from "@marevia/shared/metrados/agrupar";
import {
  type FilaPartida,
  padreDe,
  siguienteCodigo,
  siguienteItem,
} from "@marevia/shared/metrados/metrados-planilla";
import { agrupadas } from "../../db/edicion/seguir-codigos";
import type { FilaParcial } from "../../db/filas/filas-db";
import type { Pedido } from "../operaciones";
import { enOrden, referencias } from "./metrados-arbol";
import { ordTrasTitulo } from "./metrados-lugar";
import { ambitoDe, type ContextoMetrados, filaPartida } from "./metrados-operar";

/** El lugar de una fila nueva: su ítem, su orden y su subpresupuesto. */
function lugarEn(c: ContextoMetrados, padre: FilaPartida | null, subp: unknown) {
  // Numbering and order use different ranges: siguienteItem sees just the rows of the
  // subpresupuesto, so two of them can both hold an item 01, while ordTrasTitulo also receives
  // every row of the obra.
  const ambito = ambitoDe(c, subp);
  return {
    item: siguienteItem(ambito, texto(padre?.item)),
    ord: ordTrasTitulo(ambito, padre, c.partidas),
    ...(c.subps.length > 0 && !vacio(subp) ? { subp: texto(subp) } : {}),
  };
}

/**
 * A blank padre asks for a top-level title. Under a parent, the subpresupuesto is taken from the
 * parent and the one sent is ignored, so a subtitle can't land in a different one from its title.
 * Only top-level titles store esp.
 */
export function crearTitulo(c: ContextoMetrados, { padre: id, subp, desc, esp }: Pedido) {
  const padre = vacio(id) ? null : filaPartida(c, id);
  if (padre && padre.tipo !== "Título")
    throw new ErrorUsuario("Un título solo puede ir dentro de otro título.");
  // Only a top-level title has to name its subpresupuesto. c.subps already went through clave in
  // contextoDe, so the value sent needs the same treatment before the comparison.
  if (!padre && c.subps.length > 0 && !c.subps.includes(clave(subp)))
    throw new ErrorUsuario("Elija el subpresupuesto del título nuevo.");
  const fila = {
    id: randomUUID(),
    tipo: "Título",
    desc: texto(desc) || (padre ? "NUEVO SUBTÍTULO" : "NUEVO TÍTULO"),
    ...(padre ? {} : { esp: texto(esp) || null }),
    ...lugarEn(c, padre, padre ? padre.subp : subp),
  };
  // All checks come before this call, so a rejected request writes nothing. The text is the name
  // of the undo step.
  c.sesion.editarVarias(`Nuevo título ${fila.item}`, [{ tabla: "partidas", filas: [fila] }]);
  return { id: fila.id, item: fila.item };
}

function tituloDestino(c: ContextoMetrados, id: unknown): FilaPartida {
  const padre = filaPartida(c, id);
  if (padre.tipo !== "Título") throw new ErrorUsuario("Elija el título donde va la partida.");
  return padre;
}

/** El motor compara los códigos sin mirar mayúsculas. */
const ocupado = ({ partidas }: ContextoMetrados, cod: string): boolean =>
  partidas.some(partida => clave(partida.cod) === clave(cod));

/**
 * The code sent is used, or the next one in the series if it is blank; both go through the same
 * duplicate check. Unlike partidaBiblioteca, a taken code is an error here, because the user typed
 * it.
 */
export function crearPartida(c: ContextoMetrados, { padre: id, cod: dado, desc, und, plantilla }: Pedido) {
  const padre = tituloDestino(c, id);
  const cod = texto(dado) || siguienteCodigo(c.partidas);
  if (ocupado(c, cod)) throw new ErrorUsuario(`La obra ya tiene una partida con código ${cod}.`);
  const fila = {
    id: randomUUID(),
    tipo: "Partida",
    cod,
    desc: texto(desc) || "Nueva partida",
    und: texto(und) || null,
    plantilla: texto(plantilla) || null,
    ...lugarEn(c, padre, padre.subp),
  };
  c.sesion.editarVarias(`Nueva partida ${fila.item}`, [{ tabla: "partidas", filas: [fila] }]);
  return { id: fila.id, cod, item: fila.item };
}

/**
 * Same destination rule as crearPartida, but the row is written by the library, which receives the
 * place already worked out by lugarEn.
 */
export function partidaBiblioteca(c: ContextoMetrados, { padre: id, codBib }: Pedido) {
  const { biblioteca, sesion, partidas } = c;
  if (!biblioteca) throw new ErrorUsuario("La biblioteca no está disponible.");
  const padre = tituloDestino(c, id);
  const cod = texto(codBib);
  if (cod === "") throw new ErrorUsuario("Elija una partida de la biblioteca.");
  // A taken code is replaced, not rejected: asking for CON in an obra that has con inserts the
  // partida under the next code of the series. cod still says which library entry to copy.
  const codNuevo = ocupado(c, cod) ? siguienteCodigo(partidas) : cod;
  const lugar = lugarEn(c, padre, padre.subp);
  const insertada = biblioteca.insertarPartida(sesion, { cod, codNuevo, ...lugar });
  // The id is not chosen here, so the row is looked up by the code the insertion returned; id is
  // null if no row has it.
  const nueva = sesion.db.listado("partidas").find(partida => partida.cod === insertada.cod);
  return { ...insertada, id: nueva?.id ?? null, item: lugar.item };
}

/**
 * A title is held back by what hangs from it. A partida is held back first by its references and
 * then by its own metrado rows; one without a code skips both checks, since nothing can be matched
 * to it.
 */
export function eliminar(c: ContextoMetrados, { id }: Pedido) {
  const fila = filaPartida(c, id);
  const item = texto(fila.item);
  const cod = texto(fila.cod);
  if (fila.tipo === "Título") {
    // The final dot matters: "01." matches 01.01 and 01.02.03 but not 010. Descendants at any
    // depth count, within the same subpresupuesto only, because another may repeat the number.
    const debajo = ambitoDe(c, fila.subp).filter(otra => texto(otra.item).startsWith(`${item}.`)).length;
    const s = debajo > 1 ? "s" : "";
    if (item !== "" && debajo > 0)
      throw new ErrorUsuario(
        `El título ${item} tiene ${debajo} partida${s} o título${s}: elimínelos o muévalos primero.`,
      );
  } else if (cod !== "") {
    const lugares = referencias(c.sesion).get(clave(cod)) ?? [];
    if (lugares.length > 0)
      throw new ErrorUsuario(
        `La partida ${cod} se usa en ${lugares.join(", ")}: no se elimina desde Metrados.`,
        "referencias",
        "Si es lo que necesita, elimínela en Partidas y APU, que muestra lo que queda pendiente.",
      );
    if (c.metrados.some(({ par }) => clave(par) === clave(cod)))
      throw new ErrorUsuario(`La partida ${cod} tiene filas de metrado: elimínelas primero.`);
  }
  const que = fila.tipo === "Título" ? "título" : "partida";
  c.sesion.editarVarias(`Eliminar ${que} ${item}`, [{ tabla: "partidas", borrar: [fila.id] }]);
  return { ok: true };
}

/** El análisis y los metrados de un código que ya no es de ninguna partida. */
export function eliminarLoQueQueda({ sesion, partidas }: ContextoMetrados, { cod }: Pedido) {
  // Works on a code instead of a row id, since no partida is left to point at. A blank code is
  // refused too.
  const buscado = clave(cod);
  if (buscado === "" || partidas.some(partida => clave(partida.cod) === buscado))
    throw new ErrorUsuario(`La partida ${texto(cod)} está en el presupuesto: elimine sus líneas en ella.`);
  // One step per table, both sent in a single edit so that one undo restores them together. A
  // table with no rows for the code gets an empty list.
  const pasos = (["apu", "metrados"] as const).map(tabla => ({
    tabla,
    borrar: (agrupadas(sesion.db, tabla, "par").get(buscado) ?? []).map(({ id }) => id),
  }));
  sesion.editarVarias(`Eliminar lo que queda de ${texto(cod)}`, pasos);
  return { ok: true };
}

/** Cambia de sitio con su vecina del mismo nivel: las dos intercambian su número, con todo lo que les cuelga. */
export function mover(c: ContextoMetrados, { id, dir }: Pedido) {
  const fila = filaPartida(c, id);
  if (c.conContrato)
    throw new ErrorUsuario(
      "La obra ya tiene base contractual: el orden y los ítems del presupuesto no se cambian desde Metrados.",
    );
  const item = texto(fila.item);
  if (item === "") throw new ErrorUsuario("La fila no tiene ítem.");
  const ambito = ambitoDe(c, fila.subp);
  const nivel = item.split(".").length;
  const hermanas = ambito
    .filter(otra => {
      // Siblings share depth and parent: for 01.02 they are 01.01 and 01.03, but not 02.01 or
      // 01.02.01.
      const suyo = texto(otra.item);
      return suyo !== "" && suyo.split(".").length === nivel && padreDe(suyo) === padreDe(item);
    })
    .sort((a, b) => compararItem(a.item, b.item));
  // A negative dir looks at the previous sibling and any other value at the next. Past either end
  // there is no neighbour, so nothing is written and ok is false.
  const vecina = hermanas[hermanas.indexOf(fila) + (Number(dir) < 0 ? -1 : 1)];
  if (!vecina) return { ok: false };

  const otro = texto(vecina.item);
  // Swaps the leading number and keeps the rest. With 01 and 02 exchanged, 01.03 becomes 02.03 and
  // 02.01 becomes 01.01. It returns at the first match; otherwise the second pair could turn the
  // number back.
  const cambiar = (suyo: string): string => {
    for (const [de, a] of [
      [item, otro],
      [otro, item],
    ] as const)
      if (suyo === de || suyo.startsWith(`${de}.`)) return a + suyo.slice(de.length);
    return suyo;
  };
  // Membership goes by object, not by item, so rows of another subpresupuesto with the same
  // numbers stay as they are.
  const movidas = new Set(ambito);
  const conItem = c.partidas
    .filter(partida => !vacio(partida.item))
    .map(partida => ({
      ...partida,
      item: movidas.has(partida) ? cambiar(texto(partida.item)) : texto(partida.item),
    }));
  const previas = new Map(c.partidas.map(partida => [partida.id, partida]));
  // Rows are sorted by their new items and numbered from 1 across the whole obra. Only those whose
  // item or ord changes are saved; rows without an item were left out above and keep their ord.
  const filas = enOrden(conItem, c.subps).flatMap(({ id, item }, i): FilaParcial[] => {
    const previa = previas.get(id)!;
    return previa.item === item && previa.ord === i + 1 ? [] : [{ id, item, ord: i + 1 }];
  });
  c.sesion.editarVarias(`Mover ${item}`, [{ tabla: "partidas", filas }]);
  return { ok: true };
}
