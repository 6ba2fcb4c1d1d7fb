// La numeración de los ítems al dividir un presupuesto por especialidades, cada una desde 01, y al volver a unirlo.

import { ErrorUsuario } from "@marevia/shared/base/errores";
import { CODIGO_ESPECIALIDAD } from "@marevia/shared/catalogo";
import { clave, type Registro, texto } from "../filas";

type Fila = Registro & { readonly id: string };

/**
 * A proposal only: nothing here is saved. There is one change for each row with content, and the
 * speciality is null when the catalogue has no code for it.
 */
export interface PropuestaDivision {
  subps: { cod: string; desc: string; esp: string | null }[];
  cambios: { id: string; subp: string; item: string }[];
}

interface Capitulo {
  subp: string;
  numero: string;
}

/** "01" y "1" son el mismo número de ítem. */
const normSegmento = (segmento: string): string =>
  /^\d+$/.test(segmento) ? segmento.replace(/^0+(?=\d)/, "") : segmento.toUpperCase();
/**
 * First segment, normalised: "03.02" and "3" both give "3", and an empty item gives an empty
 * string.
 */
const capitulo = (item: unknown): string => normSegmento(texto(item).split(".")[0]!);
const normItem = (item: unknown): string => texto(item).split(".").map(normSegmento).join(".");

/**
 * Pads but does not cut: 7 gives "007".
 */
export const codigoDeTres = (n: number): string => String(n).padStart(3, "0");

/** Una fila en blanco no pertenece a ningún subpresupuesto. */
export const conContenido = (fila: Registro): boolean =>
  [fila.item, fila.desc, fila.cod].some(v => texto(v) !== "");

const esCapitulo = (fila: Registro): boolean =>
  fila.tipo === "Título" && texto(fila.item) !== "" && !texto(fila.item).includes(".");

const especialidadDe = ({ esp }: Fila): string => texto(esp) || "Otras especialidades";

/**
 * Works in three passes: find the level 1 titles, give every chapter a subbudget and a new number,
 * then rewrite the rows. With chapters 01 and 03 in one speciality and 02 in another, 001 receives
 * 01 and 03 as 01 and 02, and 002 receives 02 as 01.
 */
export function propuestaDivision(partidas: readonly Fila[]): PropuestaDivision {
  const titulos = new Map<string, Fila>();
  for (const fila of partidas) {
    const numero = capitulo(fila.item);
    // If a chapter number has several titles, the first one decides its speciality.
    if (esCapitulo(fila) && !titulos.has(numero)) titulos.set(numero, fila);
  }
  if (titulos.size === 0) throw new ErrorUsuario("El presupuesto no tiene títulos de nivel 1 (01, 02…).");
  if ([...titulos.values()].every(fila => texto(fila.esp) === ""))
    throw new ErrorUsuario(
      "Indique la especialidad de los títulos de nivel 1 (Metrados → Especialidad) o cree un solo subpresupuesto con todas las partidas.",
    );

  const especialidades = new Map<string, number>();
  const capitulos = new Map<string, Capitulo>();
  const subps: PropuestaDivision["subps"] = [];
  // Starts from the first title, so chapters that appear before any title also have a speciality.
  let [especialidad = ""] = Array.from(titulos.values(), especialidadDe);
  for (const { item } of partidas) {
    const numero = capitulo(item);
    // A chapter is numbered at its first appearance, so row order decides both the numbers and the
    // order of the subbudgets.
    if (texto(item) === "" || capitulos.has(numero)) continue;
    // Lo que no tiene título sigue con el capítulo anterior.
    const titulo = titulos.get(numero);
    if (titulo) especialidad = especialidadDe(titulo);
    const enEspecialidad = (especialidades.get(especialidad) ?? 0) + 1;
    if (enEspecialidad === 1)
      subps.push({
        cod: codigoDeTres(subps.length + 1),
        desc: especialidad,
        esp: Object.hasOwn(CODIGO_ESPECIALIDAD, especialidad) ? especialidad : null,
      });
    especialidades.set(especialidad, enEspecialidad);
    // Keeps the width of the original number, with two digits as the minimum: "001" stays at
    // three.
    const cifras = Math.max(2, texto(item).split(".")[0]!.length);
    capitulos.set(numero, {
      subp: subps.find(({ desc }) => desc === especialidad)!.cod,
      numero: String(enEspecialidad).padStart(cifras, "0"),
    });
  }

  // Rows without an item follow the last level 1 title above them, or the first subbudget if there
  // is none yet. The map therefore depends on running in row order.
  let ultimo = subps[0]!.cod;
  const cambios = partidas.filter(conContenido).map(fila => {
    const item = texto(fila.item);
    const suyo = item === "" ? undefined : capitulos.get(capitulo(item));
    if (!suyo) return { id: fila.id, subp: ultimo, item };
    if (esCapitulo(fila)) ultimo = suyo.subp;
    const punto = item.indexOf(".");
    // Only the chapter changes: "03.02.01" in a chapter renumbered 02 becomes "02.02.01".
    return { id: fila.id, subp: suyo.subp, item: suyo.numero + (punto < 0 ? "" : item.slice(punto)) };
  });
  return { subps, cambios };
}

/** Las partidas del contrato siguen a la del presupuesto con su mismo código. */
export function contratoDividido(
  contrato: readonly Fila[],
  partidas: readonly Fila[],
  { subps, cambios }: PropuestaDivision,
): { id: string; subp: string; item?: string }[] {
  const cambioDe = new Map(cambios.map(cambio => [cambio.id, cambio]));
  // Blank codes are left out so that a contract row without a code does not match a budget row
  // without one. For a repeated code, the last row counts.
  const porCodigo = new Map(partidas.flatMap(({ id, cod }) => (clave(cod) ? [[clave(cod), id]] : [])));
  return contrato.map(({ id, cod }) => {
    const cambio = cambioDe.get(porCodigo.get(clave(cod)) ?? "");
    // Without a match the row goes to the first subbudget and no item is returned for it.
    return cambio ? { id, subp: cambio.subp, item: cambio.item } : { id, subp: subps[0]!.cod };
  });
}

/** El ítem de cada fila en un solo presupuesto: los capítulos en secuencia. Nulo si ninguno se repetía. */
export function numeracionUnida(partidas: readonly Fila[]): ((fila: Registro) => string) | null {
  // Compared in normalised form, so "01.1" and "1.01" count as a repeat; empty items do not count.
  const items = partidas.map(({ item }) => normItem(item)).filter(Boolean);
  if (new Set(items).size === items.length) return null;
  // The subbudget is part of the key because each one may have its own chapter 01. With 01 and 02
  // in 001, and 01 in 002, the sequence gives 01, 02 and 03.
  const deCapitulo = ({ subp, item }: Registro) => `${clave(subp)} ${capitulo(item)}`;
  const numeros = new Map<string, string>();
  for (const fila of partidas)
    if (texto(fila.item) !== "" && !numeros.has(deCapitulo(fila)))
      numeros.set(deCapitulo(fila), String(numeros.size + 1).padStart(2, "0"));
  return fila => {
    const item = texto(fila.item);
    // The function also accepts rows outside the list it was built from; an empty item or an
    // unknown chapter comes back as it was.
    const numero = item && numeros.get(deCapitulo(fila));
    if (!numero) return item;
    const punto = item.indexOf(".");
    return numero + (punto < 0 ? "" : item.slice(punto));
  };
}
