// Las filas que siguen citando un código que se cambió o se borró: se dice al guardar, porque quedan sin cálculo.
import { clave, texto } from "@marevia/shared/base/leer";
import type { CambioFila, FilaObra } from "@marevia/shared/base/tipos";
import { type NombreTabla, quienesNombran, TABLE_NAMES, TABLES } from "@marevia/shared/catalogo";
import { codigosDeFuente } from "../filas/fuentes";
import type { ObraDb } from "../filas/obra-db";
import { agrupadas, llevaLoSuyo, tieneCitas } from "./seguir-codigos";
import type { AvisoCampo } from "./validar-filas";

const MAXIMO = 4;
const DISTINTIVOS = ["par", "cod", "num", "ref", "item"];

const distintivoDe = (fila: FilaObra, citado: string): string =>
  DISTINTIVOS.filter(campo => campo !== citado)
    .map(campo => texto(fila[campo]))
    .find(Boolean) ?? "";

/** Una partida del contrato toma su análisis de la del presupuesto que tiene su mismo código. */
export const GEMELAS: Readonly<Record<string, string>> = { partidas: "contrato", contrato: "partidas" };

interface Citante {
  tabla: NombreTabla;
  campo: string;
  porCodigo: ReadonlyMap<string, readonly FilaObra[]>;
}

/** Los campos que citan a la tabla, con sus filas por código. */
const citantesDe = (db: ObraDb, fuente: string, gemela = ""): Citante[] =>
  TABLE_NAMES.flatMap(tabla =>
    TABLES[tabla].fields
      .filter(
        campo => ("fuente" in campo && campo.fuente === fuente) || (tabla === gemela && campo.key === "cod"),
      )
      .map(({ key }) => ({ tabla, campo: key, porCodigo: agrupadas(db, tabla, key) })),
  );

/** Cada tabla que cita alguno de los códigos, con lo que distingue a sus filas. */
const citasDe = (citantes: readonly Citante[], codigos: readonly string[]): string[] =>
  citantes.flatMap(({ tabla, campo, porCodigo }) => {
    const filas = codigos.flatMap(codigo => porCodigo.get(clave(codigo)) ?? []);
    if (filas.length === 0) return [];
    const cuales = [...new Set(filas.map(fila => distintivoDe(fila, campo)).filter(Boolean))];
    const resto = cuales.length > MAXIMO ? ` y ${cuales.length - MAXIMO} más` : "";
    return `${TABLES[tabla].label} (${cuales.slice(0, MAXIMO).join(", ") + resto || filas.length})`;
  });

/** Por qué no se va sin lo que la nombra, que nadie vería; lo que es suyo, como el análisis de una partida, no cuenta. */
export function todaviaLaUsan(db: ObraDb, tabla: string, fila: FilaObra): string | null {
  const suyas = agrupadas(db, tabla, "cod").get(clave(fila.cod)) ?? [];
  if (!tieneCitas(tabla) || llevaLoSuyo(tabla) || suyas.some(({ id }) => id !== fila.id)) return null;
  const citantes = quienesNombran(tabla).map(([cita, campo]) => ({
    tabla: cita,
    campo,
    porCodigo: agrupadas(db, cita, campo),
  }));
  const usos = citasDe(citantes, [texto(fila.cod)].filter(Boolean));
  return usos.length > 0
    ? `Todavía la usan: ${usos.join("; ")}. Para borrarla, quite antes lo que la usa.`
    : null;
}

export function avisosDeCitas(db: ObraDb, tabla: string, cambios: readonly CambioFila[]): AvisoCampo[] {
  const tomados = new Set(cambios.map(({ despues }) => clave(despues?.cod)));
  let citantes: readonly Citante[] | undefined;
  let codigos: ReturnType<typeof agrupadas> | undefined;
  return cambios.flatMap(({ id, antes, despues }) => {
    const [previo, nuevo] = [texto(antes?.cod), texto(despues?.cod)];
    if (!previo || !despues || clave(previo) === clave(nuevo)) return [];
    // Lo suyo se fue con él, pero su gemela ahora corresponde a la fila que tomó su código.
    const relevado = tomados.has(clave(previo));
    if (!relevado && codigosDeFuente(db, tabla).has(previo)) return [];
    citantes ??= citantesDe(db, tabla, GEMELAS[tabla]);
    const citas = citasDe(relevado ? citantes.filter(c => c.tabla === GEMELAS[tabla]) : citantes, [previo]);
    if (citas.length === 0) return [];
    codigos ??= agrupadas(db, tabla, "cod");
    const remedio =
      llevaLoSuyo(tabla) && nuevo && codigos.get(clave(nuevo))!.length > 1
        ? `Otra fila ya es «${nuevo}»: cambie también su código y cada una seguirá con lo suyo`
        : "Cámbielo también ahí";
    const mensaje = `«${previo}» ahora es «${nuevo || "(vacío)"}», pero todavía lo usan: ${citas.join("; ")}. ${remedio}, o deshaga con Ctrl+Z: mientras tanto ${relevado ? "toman lo de otra fila" : "quedan sin cálculo"}.`;
    return [{ id, campo: "Código", mensaje }];
  });
}

/** Lo cotizado no guarda por qué unidad es: puede ser la anterior, o la de ahora si se vuelve a ella. */
export function avisosDeUnidad(db: ObraDb, tabla: string, cambios: readonly CambioFila[]): AvisoCampo[] {
  const conOtra = cambios.filter(
    ({ antes, despues }) =>
      texto(antes?.und) && texto(despues?.und) && clave(antes?.und) !== clave(despues?.und),
  );
  if (tabla !== "recursos" || conOtra.length === 0) return [];
  const cotizaciones = agrupadas(db, "cotizaciones", "rec");
  return conOtra.flatMap(({ id, despues }) => {
    const suyas = cotizaciones.get(clave(despues!.cod))?.filter(({ precio }) => precio !== null) ?? [];
    if (suyas.length === 0 || texto(despues!.cod) === "") return [];
    const mensaje = `${texto(despues!.cod)} ahora va por ${texto(despues!.und)}: revise que sus precios de Cotizaciones también sean por esa unidad.`;
    return [{ id, campo: "Unidad", mensaje }];
  });
}

/** Lo que sigue citando los códigos que la tabla tenía y perdió al borrar filas. */
export function avisoDeBorrados(db: ObraDb, tabla: string, tenia: ReadonlySet<string>): string | null {
  const quedan = codigosDeFuente(db, tabla);
  const faltan = [...tenia].filter(codigo => !quedan.has(codigo));
  const citas = faltan.length > 0 ? citasDe(citantesDe(db, tabla), faltan) : [];
  if (citas.length === 0) return null;
  return `Todavía usan lo que borró: ${citas.join("; ")}. Cámbielo también ahí, o deshaga con Ctrl+Z: mientras tanto quedan sin cálculo.`;
}
