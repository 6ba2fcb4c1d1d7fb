// Factores de reajuste del INEI: de su resolución o de una tabla a la obra.
import { basename, extname } from "node:path";
import type { FilaObra } from "@marevia/shared/base/tipos";
import { factorIneiProtegido } from "../../db/edicion/permisos";
import type { ObraSesion } from "../../db/sesion";
import { texto } from "../filas";
import { segun } from "../item-control";
import { leerLibro } from "../leer-libro";
import { leerLimitado } from "../leer-limitado";
import { textoDePdf } from "../texto-pdf";
import { errorInei, type FactorInei, mesInei } from "./inei-factores";
import { factorDeRj, parsearRjInei } from "./inei-resolucion";
import { filasDeTexto, leerTablaFactores, MAX_FILAS } from "./inei-tabla";

// ——— Leer ———

type OrigenFactores = { ruta: string } | { texto: string; nombre?: string };
interface FactoresLeidos {
  factores: FactorInei[];
  origen: "resolución" | "tabla";
  detalle: string;
}

/**
 * Fixed at four decimals, so 1.001 shows as 1.0010; a value that is not a number becomes a dash.
 */
const conDecimales = (factor: unknown): string => (typeof factor === "number" ? factor.toFixed(4) : "—");
const meses = (n: number): string => `${n} ${segun(n, "mes", "meses")}`;

/**
 * Any content is first tried as a resolution, whatever its extension, and only then as a table.
 * The proyecto is used just for the resolution, to pick the factor of its building type and area;
 * a table already brings one factor per month.
 */
export async function leerFactoresInei(
  origen: OrigenFactores,
  proyecto: FilaObra | null,
): Promise<FactoresLeidos> {
  const { dado, filas, esPdf } = await contenidoDe(origen);
  const cuadro = parsearRjInei(dado);
  if (cuadro) {
    const factor = factorDeRj(cuadro, proyecto?.inei_tipo, proyecto?.inei_area);
    const suyo = `${texto(proyecto?.inei_tipo)}, área ${texto(proyecto?.inei_area)}`;
    return {
      factores: [factor],
      origen: "resolución",
      detalle: `${cuadro.rj}, factores del mes ${factor.mes} (${suyo}): total ${conDecimales(factor.factor)} y M.O. ${conDecimales(factor.factor_mo)}`,
    };
  }
  // Must stay ahead of the table reader, or the loose text of an unrelated PDF would be reported
  // as bad table rows.
  if (esPdf) {
    throw errorInei(
      "El PDF no es una resolución jefatural del INEI de factores de reajuste para obras de edificación (no se encontró su cuadro «OBRAS DE EDIFICACIÓN»).",
    );
  }
  // Cells already separated are preferred because they keep their dates and numbers; the text is
  // split only when there are none.
  const factores = leerTablaFactores(filas ?? filasDeTexto(dado));
  // AAAA-MM sorts as text in calendar order. The map makes a new array, so the factors keep the
  // order of the file.
  const ordenados = factores.map(({ mes }) => mes).sort();
  const hasta = ordenados.length > 1 ? ` a ${ordenados.at(-1)}` : "";
  return { factores, origen: "tabla", detalle: `${meses(factores.length)} (${ordenados[0]}${hasta})` };
}

const MAX_DOCUMENTO_MB = 20;
const MAX_TEXTO_MB = 1;

interface Contenido {
  /**
   * Plain text in which the resolution is looked for; it is filled in even when the cells come
   * separately.
   */
  dado: string;
  /** Las celdas, cuando el archivo ya las trae separadas. */
  filas?: readonly (readonly unknown[])[];
  esPdf?: boolean;
}

/**
 * Returning never lets it serve as a catch handler without changing the string type of the
 * promise.
 */
function ilegible(causa: Error): never {
  throw errorInei(
    "No se pudo leer el PDF: está dañado, tiene contraseña o es demasiado grande. Su obra no cambió; pruebe con la tabla en CSV.",
    causa.message,
  );
}

async function contenidoDe(origen: OrigenFactores): Promise<Contenido> {
  if (!("ruta" in origen)) return { dado: origen.texto };
  const { ruta } = origen;
  const extension = extname(basename(ruta)).toLowerCase();
  const consejo = "revise que sea la resolución o la tabla de factores del INEI.";
  if (extension === ".pdf") {
    const pdf = await leerLimitado(ruta, MAX_DOCUMENTO_MB, consejo);
    // The catch covers only the text extraction; an error from leerLimitado passes through with
    // its own message.
    return { dado: await textoDePdf(pdf).catch(ilegible), esPdf: true };
  }
  if (extension === ".xlsx" || extension === ".xlsm") {
    const libro = await leerLimitado(ruta, MAX_DOCUMENTO_MB, consejo);
    // Una fila más de las que caben: así la tabla dice que sobran.
    const [hoja] = await leerLibro(libro, { filas: MAX_FILAS + 1 }).catch(({ message }: Error) => {
      throw errorInei(`No se pudo leer el archivo: ${message} Su obra no cambió.`);
    });
    if (!hoja) throw errorInei("El libro no tiene hojas.");
    const filas = hoja.filas.filter(({ length }) => length > 0);
    // Dates are blanked only in the text searched for a resolution; the table still receives them
    // through filas.
    const enTexto = (celda: unknown) => (celda instanceof Date ? "" : texto(celda));
    return { dado: filas.map(celdas => celdas.map(enTexto).join(" ")).join("\n"), filas };
  }
  // A file without extension is read as text; any other extension is refused here, before opening
  // the file.
  if (!["", ".csv", ".txt", ".tsv"].includes(extension)) {
    throw errorInei(
      "Elija la resolución jefatural del INEI (PDF o su texto) o una tabla de factores (CSV, TXT o Excel).",
    );
  }
  return { dado: (await leerLimitado(ruta, MAX_TEXTO_MB, consejo)).toString() };
}

// ——— Aplicar ———

type AplicacionInei = { nuevos: number; iguales: number; cambian: number } & (
  | { ok: true; mensaje: string }
  | { ok: false; mensaje: string }
  | { ok: false; confirmar: string }
);

/**
 * «conservado» is a month whose stored factor is protected by a closed period: it is reported but
 * never written.
 */
type Clase = "nuevo" | "igual" | "conservado" | "cambia";

/**
 * A null reading means the source does not give that value, so it matches whatever is stored. The
 * tolerance absorbs floating-point noise.
 */
const mismo = (guardado: unknown, leido: number | null): boolean =>
  leido === null || (typeof guardado === "number" && Math.abs(guardado - leido) <= 1e-9);
/**
 * Needs a stored number: filling an empty value does not count as replacing it.
 */
const esOtro = (guardado: unknown, leido: number | null): boolean =>
  typeof guardado === "number" && !mismo(guardado, leido);

function clasificar(
  { db }: ObraSesion,
  { mes, factor, factor_mo, rj }: FactorInei,
  fila: Readonly<FilaObra> | undefined,
): Clase {
  if (!fila) return "nuevo";
  if (mismo(fila.factor, factor) && mismo(fila.factor_mo, factor_mo) && (!rj || rj === texto(fila.rj))) {
    return "igual";
  }
  // Protection matters only when a stored number would be altered. With 1.001 stored and no M.O.,
  // reading 1.001 with M.O. 1.002 is «cambia» even in a closed month, as is a different R.J.
  // alone.
  const difiere = esOtro(fila.factor, factor) || esOtro(fila.factor_mo, factor_mo);
  return difiere && factorIneiProtegido(db, mes) ? "conservado" : "cambia";
}

const MAX_CAMBIOS = 6;

/**
 * Classifies everything before writing, then leaves by one of three ways: nothing to write,
 * confirmation needed, or a single batch. While confirmation is pending not even the new months
 * are saved, so the caller must repeat the call with confirmado set to true.
 */
export function aplicarFactoresInei(
  sesion: ObraSesion,
  factores: readonly FactorInei[],
  { confirmado, etiqueta = "Factores del INEI desde archivo" }: { confirmado: boolean; etiqueta?: string },
): AplicacionInei {
  const porMes = new Map<string | null, Readonly<FilaObra>>();
  for (const fila of sesion.db.listado("factores_inei")) {
    const mes = mesInei(fila.mes);
    // Stored months are normalized to match those read. Rows with an unreadable month are skipped,
    // and the first row of a repeated month wins.
    if (mes && !porMes.has(mes)) porMes.set(mes, fila);
  }
  const clasificados = factores.map(leido => {
    const fila = porMes.get(leido.mes);
    return { leido, fila, clase: clasificar(sesion, leido, fila) };
  });
  const de = (clase: Clase) => clasificados.filter(c => c.clase === clase);
  const [nuevos, iguales, cambian] = [de("nuevo"), de("igual"), de("cambia")];
  const cuenta = { nuevos: nuevos.length, iguales: iguales.length, cambian: cambian.length };
  const nota = notaConservados(de("conservado").map(({ leido }) => leido.mes));

  // With protected months among the input the result is a refusal; if all were equal it is a
  // success without an edit, which leaves the undo history alone.
  if (nuevos.length + cambian.length === 0) {
    if (nota) return { ok: false, ...cuenta, mensaje: `No se reemplazó ningún factor.${nota}` };
    const mensaje = `Los factores ya estaban registrados (${meses(iguales.length)}): no hay cambios.`;
    return { ok: true, ...cuenta, mensaje };
  }
  if (cambian.length > 0 && !confirmado) {
    const cambios = cambian
      .slice(0, MAX_CAMBIOS)
      .map(
        ({ leido, fila }) => `${leido.mes}: ${conDecimales(fila?.factor)} → ${conDecimales(leido.factor)}`,
      );
    const inicio =
      cambian.length === 1
        ? "Un mes ya registrado tiene otro factor y se reemplaza ("
        : `${cambian.length} meses ya registrados tienen otro factor y se reemplazan (`;
    const agregan = nuevos.length > 0 ? ` Además se agregan ${meses(nuevos.length)}.` : "";
    return {
      ok: false,
      ...cuenta,
      confirmar: `${inicio}${cambios.join("; ")}${cambian.length > MAX_CAMBIOS ? "…" : ""}).${agregan} Los períodos ya cerrados conservan sus importes.${nota}`,
    };
  }

  // Replacements carry the id of the stored row and keep its M.O. and R.J. where the source gives
  // null. New months have no id and go in calendar order.
  const filas = [
    ...cambian.map(({ leido, fila }) => ({
      id: fila!.id,
      factor: leido.factor,
      factor_mo: leido.factor_mo ?? fila!.factor_mo,
      rj: leido.rj ?? fila!.rj,
    })),
    ...nuevos.map(({ leido }) => ({ ...leido })).sort((a, b) => (a.mes < b.mes ? -1 : 1)),
  ];
  // One batch for changes and additions, so a single undo reverts the whole import.
  sesion.editarLote("factores_inei", filas, [], etiqueta);
  // A count of zero is falsy and drops out, so the message names only what happened.
  const partes = [
    cuenta.nuevos && `${cuenta.nuevos} ${segun(cuenta.nuevos, "mes nuevo", "meses nuevos")}`,
    cuenta.cambian && `${cuenta.cambian} ${segun(cuenta.cambian, "reemplazado", "reemplazados")}`,
    cuenta.iguales && `${cuenta.iguales} sin cambio`,
  ].filter(Boolean);
  return {
    ok: true,
    ...cuenta,
    mensaje: `Factores del INEI: ${partes.join(", ")}. Ctrl+Z deshace la importación.${nota}`,
  };
}

/**
 * The text starts with a space because it is appended to other sentences; with no months it is
 * empty, which the caller also uses as its test.
 */
function notaConservados(conservados: readonly string[]): string {
  if (conservados.length === 0) return "";
  const cuales =
    conservados.length === 1
      ? `El mes ${conservados[0]} ya entra en el K de los períodos cerrados y conserva su factor`
      : `Los meses ${conservados.join(", ")} ya entran en el K de los períodos cerrados y conservan sus factores`;
  return ` ${cuales}: si el INEI corrigió la publicación, use «Cambios contractuales…» en Proyecto (Corregir índice publicado) con la resolución jefatural.`;
}
