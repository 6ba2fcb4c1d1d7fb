// Una sola función lee cualquier vista de la obra para el asistente.
import { clave, esRegistro, normaliza, soloTexto } from "@marevia/shared/base/leer";
import { type DefTabla, isTableName, TABLES } from "@marevia/shared/catalogo";
import type { NombreVista } from "@marevia/shared/programa/ipc";
import type { ObraDeVentana } from "../programa/guardas";
import { construirVista } from "../puente/vistas/index";
import { legible, type Pagina, paginar } from "./paginas";

type Fila = Readonly<Record<string, unknown>>;

/** Las listas de la vista, a cualquier profundidad, como filas que dicen de qué parte son. */
function filasDe(valor: unknown, parte = ""): Fila[] {
  // Rows of a list are not flattened further, so an object nested in one stays inside it. A row's
  // own parte field would override the path.
  if (Array.isArray(valor)) {
    return valor.map(fila => ({ parte, ...(esRegistro(fila) ? fila : { valor: fila }) }));
  }
  // Binary views stop here; otherwise their bytes would be collected as loose fields.
  if (!esRegistro(valor) || ArrayBuffer.isView(valor)) return [];
  const sueltos: Record<string, unknown> = {};
  const listas: Fila[] = [];
  // With {total: 5, lista: [{a: 1}]} the result is {parte: "", total: 5} followed by {parte:
  // "lista", a: 1}. Null and empty values are dropped, and a record left with no loose values adds
  // no row of its own.
  for (const [nombre, suyo] of Object.entries(valor)) {
    if (nombre === "_cab") continue;
    if (typeof suyo === "object" && suyo !== null) {
      listas.push(...filasDe(suyo, parte ? `${parte}.${nombre}` : nombre));
    } else if (suyo !== null && suyo !== "") sueltos[nombre] = suyo;
  }
  return Object.keys(sueltos).length > 0 ? [{ parte, ...sueltos }, ...listas] : listas;
}

/**
 * Only text directly in the row is searched, not numbers or nested objects. The caller must pass
 * buscado already normalised.
 */
const contiene = (fila: Fila, buscado: string): boolean =>
  Object.values(fila).some(valor => typeof valor === "string" && normaliza(valor).includes(buscado));

/**
 * A negative number, a fraction or a numeric string such as "3" counts as not given.
 */
const entero = (valor: unknown): number | undefined =>
  typeof valor === "number" && Number.isInteger(valor) && valor >= 0 ? valor : undefined;

/** Con qué nombres se proponen cambios en las filas de una vista que edita la tabla de su mismo nombre. */
function fichaTabla(vista: string): { tabla?: string; campos?: object[] } {
  if (!isTableName(vista)) return {};
  const campos = (TABLES[vista] as DefTabla).fields.map(({ key, label, opciones }) => ({
    campo: key,
    nombre: label,
    ...(opciones && { opciones }),
  }));
  return { tabla: vista, campos };
}

export function consultarVista(
  { s, motor }: Pick<ObraDeVentana, "s" | "motor">,
  vista: NombreVista,
  datos: Fila,
): Pagina<unknown> & ReturnType<typeof fichaTabla> {
  const texto = soloTexto(datos.texto);
  const per = entero(datos.per);
  // A text equal to a partida code is also passed to the view as par, and it still filters the
  // resulting rows below.
  const esPartida = texto !== "" && s.db.listado("partidas").some(({ cod }) => clave(cod) === clave(texto));
  const parametros = { ...(per !== undefined && { per }), ...(esPartida && { par: texto }) };
  const buscado = normaliza(texto);
  // Rows without a numeric per survive the period filter, so general data stays beside the rows of
  // the requested period.
  const filas = filasDe(construirVista(s, motor, vista, parametros)).filter(
    fila =>
      (buscado === "" || contiene(fila, buscado)) &&
      (per === undefined || typeof fila.per !== "number" || fila.per === per),
  );
  const desde = entero(datos.desde) ?? 0;
  // The table's field names go only with the first page; later pages would just repeat them.
  return { ...(desde === 0 && fichaTabla(vista)), ...paginar(filas, desde, legible) };
}
