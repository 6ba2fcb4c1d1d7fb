// Los plazos de una valorización ante la entidad, y cuándo vencía el cobro que no lo dice.
import { memorizar } from "@marevia/shared/base/memorizar";
import type { Fila } from "@marevia/shared/catalogo";
import { pagaValorizacion } from "@marevia/shared/norma/estado-tramite";
import {
  esFecha,
  Habiles,
  masMeses,
  primerHabilDelMes,
  venceCalendario,
} from "@marevia/shared/norma/plazos-habiles";
import type { FilasQueSiguen } from "../../db/edicion/seguir-codigos";
import { type Lectura, type Leible, texto } from "../filas";
import { finDeMes, mesSiguiente } from "./fin-de-mes";

type Filas<T extends "cobros" | "val_estado" | "proyecto"> = readonly Readonly<Fila<T>>[];

/** Fechas ISO; vacías cuando el régimen no fija el plazo o aún no empieza a correr. */
export interface Plazos {
  limPresentacion: string;
  limInforme: string;
  limPago: string;
  limRevision: string;
}

const SIN_PLAZOS: Plazos = { limPresentacion: "", limInforme: "", limPago: "", limRevision: "" };

/** Ley 32069: los tres primeros días del mes siguiente. */
const tresPrimerosDias = (fin: string, habiles: Habiles): string =>
  venceCalendario(`${mesSiguiente(fin)}-03`, 0, habiles);

/** Hasta cuándo se presenta la valorización de un período que termina ese día; vacío si no hay plazo. */
export const limitePresentacion = ({ regimen, dias_no_habiles }: Leible<"proyecto">, fin: string): string =>
  texto(regimen) === "Ley 32069" ? tresPrimerosDias(fin, new Habiles(dias_no_habiles)) : "";

/** `fin` es un día del mes valorizado. */
export function plazosDe(
  regimen: string,
  fin: string,
  tramite: Readonly<Fila<"val_estado">> | null,
  habiles: Habiles,
): Plazos {
  const siguiente = mesSiguiente(fin);
  if (regimen === "Ley 30225")
    return {
      ...SIN_PLAZOS,
      limInforme: venceCalendario(primerHabilDelMes(siguiente, habiles), 5, habiles),
      limPago: venceCalendario(finDeMes(siguiente), 0, habiles),
    };
  if (regimen !== "Ley 32069") return SIN_PLAZOS;
  const { f_presenta: presentada, f_subsana: subsanada } = tramite ?? {};
  return {
    limPresentacion: tresPrimerosDias(fin, habiles),
    limInforme: esFecha(presentada) ? venceCalendario(presentada, 5, habiles) : "",
    limPago: esFecha(presentada) ? venceCalendario(finDeMes(presentada), 0, habiles) : "",
    limRevision: esFecha(subsanada) ? habiles.sumar(subsanada, 2) : "",
  };
}

/** Hasta cuándo se paga la valorización de cada período, según su trámite de hoy; null si no hay plazo. */
export function plazosDePago({ db }: Lectura): (per: number) => string | null {
  const [proyecto] = db.listado("proyecto");
  return limitesDePago(db.listado("val_estado"), proyecto);
}

/** Los vencimientos que salen de una presentación la siguen; los escritos a mano quedan. */
export function quienesSiguenSuPlazo(sesion: Lectura): () => readonly FilasQueSiguen[] {
  const antes = plazosDePago(sesion);
  const suyos = sesion.db
    .listado("cobros")
    .filter(({ concepto, per, vence }) => pagaValorizacion(concepto) && per && vence === antes(per));
  return () => {
    const plazo = plazosDePago(sesion);
    const filas = suyos.flatMap(({ id, per, vence }) =>
      plazo(per!) === vence ? [] : [{ id, vence: plazo(per!) }],
    );
    return [{ tabla: "cobros", filas }];
  };
}

function limitesDePago(
  tramites: Filas<"val_estado">,
  proyecto: Filas<"proyecto">[number] | undefined,
): (per: number) => string | null {
  const inicio = proyecto?.inicio;
  if (!proyecto || !esFecha(inicio)) return () => null;
  const habiles = new Habiles(proyecto.dias_no_habiles);
  return per => {
    const tramite = tramites.findLast(t => t.per === per) ?? null;
    const mes = masMeses(`${inicio.slice(0, 7)}-01`, per - 1);
    return plazosDe(texto(proyecto.regimen), mes, tramite, habiles).limPago || null;
  };
}

const conVencimiento = memorizar(
  (
    cobros: Filas<"cobros">,
    tramites: Filas<"val_estado">,
    [proyecto]: Filas<"proyecto">,
  ): Filas<"cobros"> => {
    const sinFecha = ({ concepto, per, vence }: Filas<"cobros">[number]) =>
      pagaValorizacion(concepto) && per !== null && !vence;
    if (!cobros.some(sinFecha)) return cobros;
    const limite = limitesDePago(tramites, proyecto);
    return Object.freeze(
      cobros.map(cobro => (sinFecha(cobro) ? Object.freeze({ ...cobro, vence: limite(cobro.per!) }) : cobro)),
    );
  },
);

/** Los cobros; al de una valorización que no dice cuándo vencía, le rige el plazo de pago de su trámite. */
export const cobrosConVencimiento = ({ db }: Lectura): Filas<"cobros"> =>
  conVencimiento(db.listado("cobros"), db.listado("val_estado"), db.listado("proyecto"));
