// La Bitácora como espejo del cuaderno de obra: su numeración, sus fechas y sus enlaces.

import type { Fila } from "@marevia/shared/catalogo";
import type { LISTAS } from "@marevia/shared/catalogo/listas";
import { esFecha, fechaPe } from "@marevia/shared/norma/plazos-habiles";
import { cita, esPublico } from "@marevia/shared/norma/regimen";
import { clave, deCodigo, type Lectura, leerProyecto, numero, texto } from "../filas";
import { type ItemControl, informar, revisar } from "../item-control";

type TipoAsiento = (typeof LISTAS.tipoCdi)[number];
/**
 * Compared literally with the type stored in the row, so it has to match the list's text;
 * satisfies checks that when compiling.
 */
const TIPO_MM = "l. Ejecución de mayores metrados" satisfies TipoAsiento;

type Asiento = Readonly<Fila<"bitacora">>;
interface Numerado {
  fila: Asiento;
  n: number;
}

/**
 * Keeps only the "yyyy-mm-dd" part, which makes comparing strings the same as comparing days. An
 * empty string means there is no valid date.
 */
const dia = (v: unknown): string => (esFecha(v) ? v.slice(0, 10) : "");
/**
 * The date of the entry itself prevails; the row's general date is used only when that one is
 * missing or not valid.
 */
const fechaDe = ({ fecha, fecha_asiento }: Asiento): string => dia(fecha_asiento) || dia(fecha);
const enviado = ({ estado_cdi }: Asiento): boolean => texto(estado_cdi) === "Enviado";
/**
 * The type and title are demanded only once the row is marked as sent; a draft may lack them.
 */
const sinClasificar = (fila: Asiento): boolean =>
  enviado(fila) && !(texto(fila.tipo_cdi) && texto(fila.titulo));

/**
 * Rows without a number drop out here, so they take no part in counting repeats or in the date
 * order.
 */
const numerados = (filas: readonly Asiento[]): Numerado[] =>
  filas.flatMap(fila => {
    const n = numero(fila.asiento);
    return n === null ? [] : [{ fila, n }];
  });

interface Desorden extends Numerado {
  fecha: string;
  /** El asiento de menor número y fecha posterior. */
  previo: { n: number; fecha: string };
}

/** La numeración es cronológica: los que llevan una fecha anterior a la de un asiento de menor número. */
function desordenados(filas: readonly Numerado[]): Desorden[] {
  // An empty date sorts before any other, so the first dated entry is never out of order.
  let previo = { n: 0, fecha: "" };
  return filas
    .map(({ fila, n }) => ({ fila, n, fecha: fechaDe(fila) }))
    .filter(({ fecha }) => fecha !== "")
    .sort((a, b) => a.n - b.n)
    .flatMap(asiento => {
      const { n, fecha } = asiento;
      // An entry out of order does not become the reference. With 1 on 10/03, 2 on 08/03 and 3 on
      // 09/03, both 2 and 3 are measured against 1; had 2 taken its place, 3 would pass. An
      // earlier date under the same number is not reported here, as that is a repeated number.
      if (fecha < previo.fecha) return n > previo.n ? [{ ...asiento, previo }] : [];
      // Reached also with an equal date: two entries on one day are in order, and the later number
      // becomes the reference.
      previo = { n, fecha };
      return [];
    });
}

/** Lo que se observa en cada fila de la pantalla; "OK" cuando nada. */
export function estadoFilasBitacora(filas: readonly Asiento[]): ReadonlyMap<string, string> {
  const conNumero = numerados(filas);
  const veces = new Map<number, number>();
  for (const { n } of conNumero) veces.set(n, (veces.get(n) ?? 0) + 1);
  // Keyed by row id and not by number, because two rows may carry the same number with different
  // dates.
  const fueraDeOrden = new Map(desordenados(conNumero).map(({ fila, previo }) => [fila.id, previo.n]));
  // Each row shows one remark, the first that applies: missing number, repeated number, date,
  // classification. A repeated entry with an early date therefore reads as repeated until its
  // number is corrected.
  const estado = (fila: Asiento): string => {
    const n = numero(fila.asiento);
    if (n === null) return enviado(fila) ? "Revisar: falta N° de asiento" : "OK";
    if (veces.get(n)! > 1) return `Revisar: asiento N° ${n} repetido`;
    const anterior = fueraDeOrden.get(fila.id);
    if (anterior !== undefined) return `Revisar: fecha anterior al asiento N° ${anterior}`;
    return sinClasificar(fila) ? "Revisar: falta título o tipo" : "OK";
  };
  return new Map(filas.map(fila => [fila.id, estado(fila)]));
}

// ——— Comprobaciones ———

export function controlesCuaderno(sesion: Lectura): ItemControl[] {
  const filas = sesion.db.listado("bitacora");
  /** El primero de cada número. */
  const registrados = new Map<number, Asiento>();
  // Besides giving findings, this pass fills registrados, which the order, link and quantity
  // checks below read. It has to finish before any of them.
  const numeracion = filas.flatMap(fila => numerar(fila, registrados));
  // Only the first row of each number goes on to the date check, so a repeated row is reported for
  // its number and not also for its date.
  const unicos = [...registrados].map(([n, fila]) => ({ n, fila }));
  return [
    ...numeracion,
    ...desordenados(unicos).map(({ n, fecha, previo }) =>
      revisar(
        `Asiento N° ${n} (${fechaPe(fecha)}): su fecha es anterior a la del asiento N° ${previo.n} (${fechaPe(previo.fecha)}); la numeración del cuaderno es cronológica`,
        fechaPe(fecha),
        `≥ ${fechaPe(previo.fecha)}`,
        "Bitácora",
      ),
    ),
    ...filas.flatMap(({ asiento, ref, enlazado }) =>
      enlazado === null || registrados.has(enlazado)
        ? []
        : informar(
            `Asiento ${asiento ?? texto(ref)}: el asiento enlazado N° ${enlazado} no está en la Bitácora`,
            enlazado,
            "Registrado",
            "Bitácora",
          ),
    ),
    ...mayoresMetrados(sesion, registrados),
  ];
}

/**
 * Examines one row and records its number if it is still free. The order of calls matters:
 * whichever row comes first holds the number, and later ones are reported against it.
 */
function numerar(fila: Asiento, registrados: Map<number, Asiento>): ItemControl[] {
  const n = numero(fila.asiento);
  const ref = texto(fila.ref) || "—";
  if (n === null)
    return enviado(fila)
      ? [revisar(`Bitácora ${ref}: está «Enviado» sin N° de asiento`, "—", "N°", "Bitácora")]
      : [];
  const hallazgos: ItemControl[] = [];
  // The holder is not replaced. With number 12 in B-1, B-2 and B-3, the findings pair B-1 with B-2
  // and B-1 with B-3.
  const primero = registrados.get(n);
  if (primero)
    hallazgos.push(
      revisar(
        `El asiento N° ${n} está en dos registros de la Bitácora (${texto(primero.ref) || "—"} y ${ref}): la numeración del cuaderno es correlativa y única (Directiva 017-2025, 10.6.3)`,
        n,
        "Único",
        "Bitácora",
      ),
    );
  else registrados.set(n, fila);
  // Not an alternative to the repeat above: one row can yield both findings.
  if (sinClasificar(fila))
    hallazgos.push(
      revisar(
        `Asiento N° ${n}: registre el título y el tipo de la clasificación de la Directiva 017-2025 (10.6.5)`,
        texto(fila.tipo_cdi) || "—",
        "Tipo y título",
        "Bitácora",
      ),
    );
  return hallazgos;
}

// ——— Mayores metrados: el supervisor los autoriza en el cuaderno antes de ejecutarlos ———

const MARGEN = 1e-9;

/** El día en que lo avanzado de una partida pasa su metrado contratado; null si nunca. */
export function fechaExceso({ db }: Lectura, par: unknown): string | null {
  // Rows whose origin is "Adicional" do not widen the limit, and an empty quantity adds zero. An
  // item not in the contract has a limit of 0, so its first positive advance already exceeds it.
  const contratado = deCodigo(db.listado("contrato"), "cod", par)
    .filter(({ origen }) => texto(origen) !== "Adicional")
    .reduce((s, { cbase }) => s + (cbase ?? 0), 0);
  // Running total updated inside the map below, so the advances must be sorted by day first. With
  // 60 on 01/04 and 50 on 15/04 against 100, it reads 60, then 110, and the answer is 15/04.
  // MARGEN absorbs floating-point residue, as when 0.1 + 0.2 is compared with 0.3.
  let acumulado = 0;
  return (
    deCodigo(db.listado("avances"), "par", par)
      .filter(({ estado, fecha }) => texto(estado) === "Aprobado" && dia(fecha) !== "")
      .toSorted((a, b) => dia(a.fecha).localeCompare(dia(b.fecha)))
      .map(({ cant, fecha }) => ({ fecha: dia(fecha), acumulado: (acumulado += cant ?? 0) }))
      .find(avance => avance.acumulado > contratado + MARGEN)?.fecha ?? null
  );
}

/**
 * For each approved pair of document and item, compares the authorization date with the day of the
 * excess and looks at the type of the entry cited. It needs registrados already filled.
 */
function mayoresMetrados(sesion: Lectura, registrados: ReadonlyMap<number, Asiento>): ItemControl[] {
  const { db } = sesion;
  const { proyecto } = leerProyecto(sesion);
  if (!esPublico(texto(proyecto.regimen))) return [];
  const norma = cita(proyecto, "RLGCP 197.1", "RLCE 205.10");
  const vistos = new Set<string>();
  return db.listado("modificaciones").flatMap(({ tipo, estado, doc, par }) => {
    const id = `${clave(doc)}|${clave(par)}`;
    // The pair is marked as seen only after passing the other conditions, so a row not yet
    // approved does not hide an approved one for the same document and item.
    if (texto(tipo) !== "Mayor metrado" || texto(estado) !== "Aprobado" || !clave(par) || vistos.has(id))
      return [];
    vistos.add(id);
    const documento = texto(doc) || "—";
    const registro = deCodigo(db.listado("modif_docs"), "cod", doc)[0];
    const autorizado = dia(registro?.as_aut_fecha);
    // Without an authorization date this stays empty and no comparison is made. It is null when
    // the advances never pass the contracted quantity.
    const exceso = autorizado && fechaExceso(sesion, par);
    const hallazgos: ItemControl[] = [];
    if (exceso && autorizado > exceso)
      hallazgos.push(
        revisar(
          `Mayor metrado ${documento} (${texto(par)}): el asiento de autorización (${fechaPe(autorizado)}) es posterior al primer avance que excede el metrado contractual (${fechaPe(exceso)}); el supervisor lo autoriza antes de ejecutarse (${norma})`,
          fechaPe(autorizado),
          `≤ ${fechaPe(exceso)}`,
          "Modificaciones",
        ),
      );
    // Number("") is 0, which would look up an entry numbered 0; an empty citation becomes NaN
    // instead.
    const n = Number(texto(registro?.as_aut) || Number.NaN);
    const clase = texto(registrados.get(n)?.tipo_cdi);
    // If the cited entry is not in the log or has no type, there is nothing to compare and no
    // finding is given.
    if (clase && clase !== TIPO_MM)
      hallazgos.push(
        informar(
          `Mayor metrado ${documento}: el asiento N° ${n} de la autorización es de tipo «${clase}»; corresponde «${TIPO_MM}»`,
          clase,
          TIPO_MM,
          "Bitácora",
        ),
      );
    return hallazgos;
  });
}
