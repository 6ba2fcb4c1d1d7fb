// Los índices publicados: de la biblioteca, de un archivo o de los boletines.

import { operarConConfirmacion, operarConPermiso, pedirConfirmacion } from "../../../kit/dialogos";
import { mostrarAviso } from "../../../nucleo/avisos";
import { mesAnio, textoConteo } from "../../../nucleo/formato";
import { invocarConAviso } from "../../../nucleo/peticiones";

interface IndicesCompletados {
  completados: number;
  actualizados: number;
  aCuenta: number;
  /**
   * How many gaps could be filled a cuenta; above zero, completarIndices asks the user before a
   * second pass.
   */
  posiblesACuenta: number;
  faltantes: readonly { iu: string; area: string; mes: string; formula?: string }[];
  /** Un texto por cada período cerrado que conservó su índice. */
  conservados: readonly string[];
  /**
   * Null counts as zero downloads in the notice.
   */
  nube: { descargados: number } | null;
}

const FALTANTES_A_LA_VISTA = 6;

const plural = (n: number, uno: string, varios: string) => (n === 1 ? uno : varios);

/**
 * Names the first six gaps and counts the rest: with 8 missing, six are listed, followed by "y 2
 * más"; with 6 or fewer there is no suffix.
 */
function textoFaltantes(faltantes: IndicesCompletados["faltantes"]): string {
  const primeros = faltantes
    .slice(0, FALTANTES_A_LA_VISTA)
    .map(({ iu, area, mes, formula }) => `IU ${iu} área ${area} ${mes}${formula ? ` (${formula})` : ""}`);
  const resto = faltantes.length - primeros.length;
  return `Sin valor en la biblioteca: ${primeros.join(", ")}${resto > 0 ? ` y ${resto} más` : ""}`;
}

/** Lo que el programa no trae está en las publicaciones del INEI. */
const DESDE_ARCHIVO = {
  duracion: 20_000,
  accion: { rotulo: "Índices desde archivo", hacer: () => importarIndices() },
};

/**
 * Turns the counts into a single notice. Either missing or preserved indices make it an "aviso",
 * but the button for loading a file appears only when something is missing, since a file doesn't
 * help with an index kept because its period is closed.
 */
function avisarCompletados({ nube, ...indices }: IndicesCompletados) {
  const { completados, aCuenta, actualizados, faltantes, conservados } = indices;
  const descargados = nube?.descargados ?? 0;
  const partes = [
    `Índices: ${completados} ${plural(completados, "completado", "completados")}`,
    aCuenta > 0 ? ` (${aCuenta} a cuenta)` : "",
    `, ${actualizados} ${plural(actualizados, "actualizado", "actualizados")}`,
    descargados > 0
      ? ` (${textoConteo(descargados, "valor descargado", "valores descargados")} de la nube)`
      : "",
    ".",
  ];
  // With nothing missing the first entry is an empty string; the filter removes it so that it
  // neither adds a blank line nor changes the notice to "aviso".
  const detalle = [faltantes.length > 0 ? textoFaltantes(faltantes) : "", ...conservados].filter(Boolean);
  mostrarAviso(
    detalle.length > 0 ? "aviso" : "ok",
    partes.join(""),
    detalle.join("\n") || undefined,
    faltantes.length > 0 ? DESDE_ARCHIVO : undefined,
  );
}

const completar = (datos: object) => invocarConAviso<IndicesCompletados>("iu:completarIndices", datos);

/** `norma`: la que manda regularizar lo pagado a cuenta. */
export async function completarIndices(norma: string): Promise<void> {
  // The first pass sends no options and fills what it can without using indices a cuenta. Without
  // a result the function ends here, with no question and no summary.
  const primera = await completar({});
  if (!primera) return;
  const { posiblesACuenta: n } = primera;
  // With n at zero the dialog never opens, and declining it skips the second pass.
  const conACuenta =
    n > 0 &&
    (await pedirConfirmacion(
      "Índices a cuenta",
      `${n === 1 ? "Falta 1 índice" : `Faltan ${n} índices`} de períodos que ya empezaron y el INEI todavía no los publica. ¿Usar a cuenta el último índice publicado de cada IU (hasta 3 meses antes)? El período queda Provisional y, al publicarse el índice del mes, «Completar índices» lo reemplaza y la diferencia se regulariza (${norma}).`,
      "Usar a cuenta",
    ));
  // The second pass runs only after the user agrees. It turns desdeNube off, which is why the
  // summary takes its nube data from the first pass.
  const segunda = conACuenta ? await completar({ aCuenta: true, desdeNube: false }) : null;
  // One notice covers both passes. Completed and updated counts are added, so 5 and then 2
  // completed read as 7, while missing and a cuenta come from the second pass, the later state.
  // Preserved texts are joined through a Set so that one returned by both passes appears once. If
  // the second pass gives no result, the first is still reported.
  avisarCompletados(
    segunda
      ? {
          ...segunda,
          completados: primera.completados + segunda.completados,
          actualizados: primera.actualizados + segunda.actualizados,
          conservados: [...new Set([...primera.conservados, ...segunda.conservados])],
          nube: primera.nube,
        }
      : primera,
  );
}

interface Enlazados {
  completados: number;
  faltantes: readonly { num: number; iu: string }[];
  informativo?: string;
}

export async function enlazarBase(): Promise<void> {
  const respuesta = await invocarConAviso<Enlazados>("iu:enlazarBase");
  if (!respuesta) return;
  const { completados, faltantes, informativo } = respuesta;
  // An informative message replaces the summary, so the counts are not shown.
  if (informativo) {
    mostrarAviso("info", informativo);
    return;
  }
  // An empty list gives an empty string, which also serves below as the sign that nothing is
  // missing.
  const faltan = faltantes.map(({ num, iu }) => `monomio ${num} (IU ${iu})`).join(", ");
  mostrarAviso(
    faltan ? "aviso" : "ok",
    `${textoConteo(completados, "monomio enlazado", "monomios enlazados")} a base diciembre 2025.`,
    faltan
      ? `Falta IU dic-2025 en base 1992: ${faltan}. Importe la publicación o registre el valor con su sustento.`
      : undefined,
  );
}

export async function cargarBoletines(): Promise<void> {
  const respuesta = await invocarConAviso<{ agregados: number; omitidos: number; meses: readonly string[] }>(
    "iu:cargarBoletinesInei",
  );
  if (!respuesta) return;
  const { agregados, omitidos, meses } = respuesta;
  // Months arrive as year and month run together: "202512" is cut after the fourth character and
  // becomes "2025-12-01", the date handed to mesAnio.
  const deMeses = meses.map(mes => mesAnio(`${mes.slice(0, 4)}-${mes.slice(4)}-01`)).join(", ");
  mostrarAviso(
    "ok",
    `Boletines oficiales INEI: ${textoConteo(agregados, "valor incorporado", "valores incorporados")} a la biblioteca (${omitidos} ya existentes conservados).`,
    `El programa trae algunos índices de ${deMeses}. Los demás se cargan de la publicación del INEI.`,
    DESDE_ARCHIVO,
  );
}

/**
 * DESDE_ARCHIVO calls this from inside an arrow function, so it is looked up on click and can be
 * defined further down the module.
 */
export const importarIndices = () =>
  invocarConAviso<{ leidas: number; cargadas: number }>(
    "iu:importarArchivo",
    {},
    ({ leidas, cargadas }) =>
      `Archivo de índices: ${textoConteo(leidas, "fila leída", "filas leídas")}, ${textoConteo(cargadas, "valor nuevo", "valores nuevos")} en la biblioteca.`,
  );

interface FactoresImportados {
  ok: boolean;
  mensaje?: string;
  detalle?: string;
}

export async function importarFactores(): Promise<void> {
  const respuesta = await operarConPermiso("inei:importarArchivo", {}, "Factores del INEI", "Reemplazar", {
    devolver: ["ruta"],
  });
  // Without a response, the empty object leaves mensaje undefined and no notice is shown.
  const { ok, mensaje, detalle } = (respuesta ?? {}) as Partial<FactoresImportados>;
  if (mensaje) mostrarAviso(ok ? "ok" : "aviso", mensaje, detalle);
}

/**
 * Uses the same channel as aplicarRegularizaciones; op: "proponer" is what tells the two requests
 * apart, so dropping it would send the request that applies them.
 */
export const proponerRegularizaciones = () =>
  operarConConfirmacion(
    "reajuste:regularizaciones",
    { op: "proponer" },
    "Proponer regularizaciones",
    "Agregar",
  );
export const aplicarRegularizaciones = () =>
  operarConConfirmacion("reajuste:regularizaciones", {}, "Regularizaciones del reajuste", "Aplicar");
