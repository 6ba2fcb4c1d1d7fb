// Ensayos y protocolos, y las fotos que acompañan a cada valorización.
import type { ResultadoMotor } from "@marevia/engine/tipos";
import { agruparPor } from "@marevia/shared/base/agrupar-por";
import { memorizar } from "@marevia/shared/base/memorizar";
import type { Fila } from "@marevia/shared/catalogo";
import { periodoDeFecha } from "@marevia/shared/cierres/politica";
import { esFecha, fechaPe } from "@marevia/shared/norma/plazos-habiles";
import type { ObraSesion } from "../../db/sesion";
import { clave, type Lectura, type Leible, proyectoDe, texto } from "../filas";
import { type ItemControl, informar, revisar, segun } from "../item-control";

type Ensayo = Readonly<Fila<"ensayos">>;

const MAX_FOTOS_SEACE = 2;

/**
 * The codes a test may refer to, and which list they come from, since that changes the wording of
 * the warnings.
 */
export interface PartidasEnsayo {
  codigos: ReadonlySet<string>;
  delContrato: boolean;
}

/**
 * Rows without a code are dropped, so they cannot make the set look filled.
 */
const codigosDe = (filas: readonly { readonly cod: string | null }[]): ReadonlySet<string> =>
  new Set(filas.map(({ cod }) => clave(cod)).filter(Boolean));
/**
 * The first contract row switches the source completely: budget items missing from the contract
 * stop being valid. From the budget only rows of type "Partida" count, which leaves the other row
 * types out.
 */
const validas = memorizar(
  (contrato: readonly Fila<"contrato">[], partidas: readonly Fila<"partidas">[]): PartidasEnsayo =>
    contrato.length > 0
      ? { codigos: codigosDe(contrato), delContrato: true }
      : { codigos: codigosDe(partidas.filter(({ tipo }) => tipo === "Partida")), delContrato: false },
);

/** Las del contrato o, mientras no lo haya, las del presupuesto. */
export const partidasValidasEnsayo = ({ db }: Lectura): PartidasEnsayo =>
  validas(db.listado("contrato"), db.listado("partidas"));

/**
 * False when either date is missing or invalid, so a gap is never reported as an early date. Only
 * the day part is compared, as text, which works because year, month and day come in that order.
 * With a start on 2026-03-10, the 9th is early and the 10th is not.
 */
const esPrevio = (fecha: unknown, inicio: unknown): boolean =>
  esFecha(fecha) && esFecha(inicio) && fecha.slice(0, 10) < inicio.slice(0, 10);
/**
 * An empty item is not foreign, and neither is any item while there are no codes to compare with.
 */
const esAjena = (par: unknown, codigos: ReadonlySet<string>): boolean =>
  texto(par) !== "" && codigos.size > 0 && !codigos.has(clave(par));

/**
 * Gives a single state, the first that applies, so the order is the priority: a non-conforming
 * test with an unknown item shows the item. controlesEnsayos, by contrast, reports each fault it
 * finds.
 */
export function estEnsayo(
  { fecha, par, tipo, conforme, resultado }: Leible<"ensayos">,
  inicio: unknown,
  codigos: ReadonlySet<string>,
  delContrato: boolean,
): string {
  // Has to come before the date comparison, which says nothing about a missing date.
  if (!texto(fecha)) return "Falta: fecha";
  if (esPrevio(fecha, inicio)) return "Revisar: fecha previa al inicio";
  if (esAjena(par, codigos))
    return delContrato ? "Revisar: partida fuera del contrato" : "Revisar: partida inexistente";
  if (!texto(tipo)) return "Falta: ensayo";
  if (conforme === "No conforme") return "Revisar: no conforme";
  // A result is demanded only from a test declared "Conforme": "215" gives "OK", an empty one asks
  // for it.
  if (conforme === "Conforme") return texto(resultado) ? "OK" : "Revisar: falta resultado";
  // Reached with no verdict, or with a value other than the two above.
  return "Pendiente";
}

/** Los del período, por fecha. */
export function ensayosDelPeriodo(sesion: Lectura, per: number): Ensayo[] {
  const inicio = proyectoDe(sesion)?.inicio;
  // The filter creates a new array, so sorting does not disturb the list read from the database.
  // Dates are ordered as text, and tests of the same day keep their listed order.
  return sesion.db
    .listado("ensayos")
    .filter(({ fecha }) => periodoDeFecha(inicio, fecha) === per)
    .sort((a, b) => (texto(a.fecha) < texto(b.fecha) ? -1 : Number(texto(a.fecha) > texto(b.fecha))));
}

/**
 * Empty parts are dropped before joining, so a test without a standard reads "Compresión", with no
 * loose separator.
 */
const unir = (...textos: readonly unknown[]): string => textos.map(texto).filter(Boolean).join(" · ");

/** Fecha, ensayo, partida y elemento, resultado y conformidad, para el informe del mes. */
export const filasCalidadInforme = (
  sesion: Lectura,
  per: number,
): [fecha: string, ensayo: string, lugar: string, resultado: string, conformidad: string][] =>
  ensayosDelPeriodo(sesion, per).map(({ fecha, tipo, norma, par, elemento, resultado, conforme }) => [
    fechaPe(fecha),
    unir(tipo, norma),
    unir(par, elemento),
    texto(resultado),
    texto(conforme),
  ]);

// ——— Comprobaciones ———

export const controlesCalidad = (sesion: ObraSesion, r: ResultadoMotor): ItemControl[] => [
  ...controlesEnsayos(sesion),
  ...controlesFotos(sesion, r),
];

/**
 * The checks are independent, so one test can add several findings. A missing certificate only
 * informs; the others ask for a correction.
 */
function controlesEnsayos(sesion: ObraSesion): ItemControl[] {
  const ensayos = sesion.db.listado("ensayos");
  if (ensayos.length === 0) return [];
  const inicio = proyectoDe(sesion)?.inicio;
  const { codigos, delContrato } = partidasValidasEnsayo(sesion);
  return ensayos.flatMap(({ ref, fecha, par, tipo, conforme, resultado, certificado }) => {
    // Names the test by its type, then by its reference, then by a generic word, so the message
    // has a subject even for a half-filled row.
    const ensayo = `Ensayo «${texto(tipo) || texto(ref) || "ensayo"}» del ${fechaPe(fecha)}`;
    // The finding is passed as a function so its text is built only when the condition holds; the
    // empty array otherwise vanishes when spread.
    const halla = (si: boolean, hallar: () => ItemControl) => (si ? [hallar()] : []);
    return [
      ...halla(esPrevio(fecha, inicio), () =>
        revisar(
          `${ensayo}: la fecha es anterior al inicio del plazo de la obra (${fechaPe(inicio)})`,
          fechaPe(fecha),
          `≥ ${fechaPe(inicio)}`,
          "Calidad",
        ),
      ),
      ...halla(esAjena(par, codigos), () =>
        revisar(
          `${ensayo}: la partida ${texto(par)} no está en ${delContrato ? "el Contrato" : "Partidas"}`,
          par,
          delContrato ? "Partida del contrato" : "Partida existente",
          "Calidad",
        ),
      ),
      ...halla(conforme === "Conforme" && !texto(resultado), () =>
        revisar(
          `${ensayo}: figura «Conforme» sin resultado registrado`,
          "Sin resultado",
          "Resultado del ensayo",
          "Calidad",
        ),
      ),
      ...halla(conforme === "No conforme", () =>
        revisar(
          `${ensayo} no conforme${texto(par) ? ` (${texto(par)})` : ""}: registre la acción correctiva antes de valorizar lo observado`,
          "No conforme",
          "Conforme",
          "Calidad",
        ),
      ),
      ...halla(!texto(certificado), () =>
        informar(`${ensayo}: falta el N° del certificado o protocolo`, "—", "Certificado", "Calidad"),
      ),
    ];
  });
}

function controlesFotos(sesion: ObraSesion, r: ResultadoMotor): ItemControl[] {
  const inicio = proyectoDe(sesion)?.inicio;
  // Photos used in other documents are left out; the rest are judged by the valuation they are
  // attached to.
  const vinculadas = sesion.db.listado("galeria_uso").filter(({ documento }) => documento === "valorizacion");
  return [...agruparPor(vinculadas, ({ per }) => per)].flatMap(([per, fotos]) => {
    const periodo = r.calendario.find(fila => fila.per === per);
    // A group whose period is not in the calendar is skipped, as there is no month to name in the
    // messages.
    if (!periodo) return [];
    const valorizacion = `Valorización ${per}`;
    // A photo without a date is not counted. One taken on 30 March and attached to period 2,
    // April, is.
    const otroMes = fotos.filter(({ fecha }) => texto(fecha) && periodoDeFecha(inicio, fecha) !== per).length;
    // Counted apart from the date, so the same photo can appear in both totals.
    const sinPartida = fotos.filter(({ par }) => !texto(par)).length;
    const filas: ItemControl[] = [];
    if (otroMes > 0)
      filas.push(
        revisar(
          `${valorizacion}: ${segun(otroMes, "una foto tiene", `${otroMes} fotos tienen`)} la fecha de toma fuera del período (${periodo.mes})`,
          otroMes,
          0,
          "Galería de fotos",
        ),
      );
    if (sinPartida > 0)
      filas.push(
        revisar(
          `${valorizacion}: ${segun(sinPartida, "una foto no indica", `${sinPartida} fotos no indican`)} la partida ejecutada (Directiva 018: vistas de las partidas del período)`,
          sinPartida,
          0,
          "Galería de fotos",
        ),
      );
    // One photo marked for SEACE is enough to drop this reminder.
    if (!fotos.some(({ seace }) => seace === 1))
      filas.push(
        informar(
          `${valorizacion}: elija hasta ${MAX_FOTOS_SEACE} fotos para el SEACE (el panel completo va en el PDF)`,
          0,
          `1 a ${MAX_FOTOS_SEACE}`,
          "Galería de fotos",
        ),
      );
    return filas;
  });
}
