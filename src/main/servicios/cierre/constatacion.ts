// La constatación física de un contrato resuelto y su inventario, que la liquidación toma como metrado final.
import type { ResultadoMotor } from "@marevia/engine/tipos";
import { importeVisible } from "@marevia/shared/base/centimos";
import { ErrorUsuario } from "@marevia/shared/base/errores";
import { memorizar } from "@marevia/shared/base/memorizar";
import type { Fila } from "@marevia/shared/catalogo";
import { fechaPe } from "@marevia/shared/norma/plazos-habiles";
import { f2 } from "@marevia/shared/texto/formato-num";
import { conIdComun } from "../../db/filas/id-comun";
import type { ObraSesion } from "../../db/sesion";
import { dia } from "../contrato/observar";
import { clave, type Lectura, leer, leerProyecto, texto } from "../filas";
import { segun } from "../item-control";
import { hecho, porConfirmar, type RespuestaConfirmable } from "../operaciones";
import { partidasVigentes } from "./metrado-final";

/**
 * resolucionDe compares this text for exact equality with the start type saved in the procedure,
 * so rewording it would stop rows already saved from counting as a resolved contract.
 */
export const INICIO_RESOLUCION = "Resolución del contrato consentida";

type Renglon = Readonly<Fila<"inventario_obra">>;

// ——— La resolución ———

export interface EstadoResolucion {
  resuelta: boolean;
  /** La de la constatación. */
  fecha: string | null;
  acta: string;
  participantes: string;
  /** "Contratista" o "Entidad"; vacío si no se registró. */
  imputable: string;
  inventario: readonly Renglon[];
  /** La liquidación toma el inventario como metrado final; a suma alzada paga lo valorizado. */
  comoMetradoFinal: boolean;
}

/** El último trámite; los demás son su historia. */
export const tramiteVigente = ({ db }: Lectura): Readonly<Fila<"liquidacion_tramite">> | null =>
  db.listado("liquidacion_tramite").at(-1) ?? null;

/**
 * Gathers the state from two sources: the dated rows of the constatación table come first, and the
 * current procedure fills in the date and the acta when there are none. The project sheet supplies
 * the state of the works and the contract system.
 */
export function resolucionDe(sesion: Lectura): EstadoResolucion {
  const { db } = sesion;
  const tramite = leer<"liquidacion_tramite">(tramiteVigente(sesion));
  const { txt } = leerProyecto(sesion);
  // Either sign is enough: the project marked as resolved, or a current procedure that starts from
  // the consented resolution.
  const resuelta = txt("estado_obra") === "Resuelta" || tramite.txt("inicio_tipo") === INICIO_RESOLUCION;
  // A row without a usable date cannot be placed in time, so neither its acta nor its participants
  // are taken.
  const fechadas = db.listado("constatacion").filter(({ fecha }) => dia(fecha) !== "");
  // Keeps the row with the latest day. The comparison is strict, so of two rows with the same day
  // the one listed later wins.
  const ultima = fechadas.reduce<(typeof fechadas)[number] | null>(
    (u, fila) => (u && dia(u.fecha) > dia(fila.fecha) ? u : fila),
    null,
  );
  // dia gives an empty string when there is no date, which is why this chains with || and not ??.
  // With no date in either source the result is null, and operarConstatacion then refuses to
  // preload.
  const fecha = dia(ultima?.fecha) || dia(tramite.txt("f_constatacion")) || null;
  const inventario = db.listado("inventario_obra");
  // The inventory becomes the final metrado only if four things hold: resolved contract, a system
  // other than suma alzada, a constatación date, and at least one line with both code and
  // quantity. A quantity of 0 is enough, because it records that nothing was found executed; a
  // null one is not.
  return {
    resuelta,
    fecha,
    acta: ultima ? texto(ultima.acta) : tramite.txt("doc_constatacion"),
    participantes: texto(ultima?.participantes),
    imputable: tramite.txt("resol_imputable"),
    inventario,
    comoMetradoFinal:
      resuelta &&
      txt("sistema") !== "Suma alzada" &&
      fecha !== null &&
      inventario.some(({ cod, cant }) => texto(cod) !== "" && cant !== null),
  };
}

/** Lo constatado de cada partida: dos renglones de la misma se suman. */
export function metradosConstatados({ inventario }: EstadoResolucion): ReadonlyMap<string, number> {
  const metrados = new Map<string, number>();
  // Lines with no code (materials, equipment) or no quantity are left out, so a partida missing
  // from the map is one nobody measured, which differs from one measured at 0. Two lines of the
  // same partida with 10 and 2.5 give 12.5.
  for (const { cod, cant } of inventario)
    if (texto(cod) && cant !== null) metrados.set(clave(cod), (metrados.get(clave(cod)) ?? 0) + cant);
  return metrados;
}

// ——— El inventario valorizado ———

export interface ImporteRenglon {
  /**
   * Null means the amount cannot be worked out yet; the totals count it as 0.
   */
  importe: number | null;
  est: string;
}

/**
 * The written amount is compared with the rounded product, with half a cent of slack for floating
 * point noise. With 3 × 10.50 = 31.50, a written 31.50 matches and 31.49 does not. If any of the
 * three values is missing there is nothing to compare.
 */
export const montoDistinto = ({ cant, pu, monto }: Renglon): boolean =>
  cant !== null && pu !== null && monto !== null && Math.abs(monto - importeVisible(cant * pu)) >= 0.005;

/**
 * Metrado × PU rules over the written amount whenever both factors exist, even if the two
 * disagree; the disagreement only shows in the status. The written amount counts when a factor is
 * missing.
 */
export function importeInventario(renglon: Renglon): ImporteRenglon {
  const { cant, pu, monto } = renglon;
  if (cant !== null && pu !== null) {
    const importe = importeVisible(cant * pu);
    const est = montoDistinto(renglon)
      ? `Revisar: el monto escrito (${f2(monto)}) no es metrado × PU (${f2(importe)}): el acta usa metrado × PU; borre el monto o corrija el metrado o el PU`
      : "OK";
    return { importe, est };
  }
  if (monto !== null) return { importe: monto, est: "OK" };
  // Reached only without a written amount. One factor alone asks for the other; a line with
  // neither, such as a bare description, gets an empty status and no warning.
  const aMedias = cant !== null || pu !== null;
  return {
    importe: null,
    est: aMedias ? "Revisar: falta el metrado o el PU (o escriba el monto del renglón)" : "",
  };
}

export interface ResumenInventario {
  filas: readonly (Renglon & ImporteRenglon)[];
  partidas: number;
  /** Materiales, insumos y equipos. */
  otros: number;
  total: number;
}

/**
 * The result is memoized by inventory list, so this function must depend on nothing but that list.
 */
const valorizar = memorizar((inventario: readonly Renglon[]): ResumenInventario => {
  const filas = inventario.map(fila => ({ ...fila, ...importeInventario(fila) }));
  // Adds up the lines with a code or those without one. Each group is rounded on its own and the
  // total is built from the two rounded figures, so what is shown always adds up.
  const sumar = (conCodigo: boolean) =>
    importeVisible(
      filas
        .filter(({ cod }) => (texto(cod) !== "") === conCodigo)
        .reduce((suma, { importe }) => suma + (importe ?? 0), 0),
    );
  const [partidas, otros] = [sumar(true), sumar(false)];
  return { filas, partidas, otros, total: importeVisible(partidas + otros) };
});

export const inventarioValorizado = ({ db }: Lectura): ResumenInventario =>
  valorizar(db.listado("inventario_obra"));

// ——— Precargarlo ———

/** A cuatro decimales, alejando de cero los empates. */
export const metradoVisible = (x: number): number =>
  (Math.sign(x) * Math.floor((Math.abs(x) + 1e-11) * 1e4 + 0.5)) / 1e4 + 0;

/** Todas las partidas del contrato, con lo ejecutado hasta la constatación. */
function inventarioPrecarga(sesion: Lectura, r: ResultadoMotor, corte: string) {
  const ejecutado = new Map<string, number>();
  // Only approved advances with a date count, and those of the cutoff day itself are included.
  // Several advances of one partida are added under the same normalized key.
  for (const { estado, fecha, par, cant } of sesion.db.listado("avances")) {
    const cuando = dia(fecha);
    if (estado === "Aprobado" && cuando !== "" && cuando <= corte)
      ejecutado.set(clave(par), (ejecutado.get(clave(par)) ?? 0) + (cant ?? 0));
  }
  // Walks the partidas in force, not the advances, so a partida without progress still gets its
  // line, with quantity 0. The amount stays null so that importeInventario values the line as
  // metrado × PU. An accumulated 12.34565 is stored as 12.3457.
  return partidasVigentes(sesion, r).map(({ cod, desc, und, pu }) => ({
    ...{ cod, desc, und, pu },
    cant: metradoVisible(ejecutado.get(clave(cod)) ?? 0),
    monto: null,
    obs: "Precargado: avances aprobados hasta la constatación",
  }));
}

/**
 * Works in two passes. The first call, unconfirmed, writes nothing and returns the question; the
 * confirmed call computes the rows again from the current data and saves them.
 */
export function operarConstatacion(
  sesion: ObraSesion,
  r: ResultadoMotor,
  confirmado: boolean,
): RespuestaConfirmable {
  const { fecha, inventario } = resolucionDe(sesion);
  // The date is the cutoff for the advances; without it there is no way to tell which ones belong
  // in the inventory.
  if (!fecha)
    throw new ErrorUsuario(
      "Registre la fecha de la constatación física (Constatación física e inventario) antes de precargar el inventario.",
    );
  const filas = inventarioPrecarga(sesion, r, fecha);
  const n = filas.length;
  if (n === 0) return hecho("El contrato no tiene partidas para inventariar.");
  if (!confirmado) {
    const reemplaza = inventario.length > 0 ? ` Reemplaza las ${inventario.length} filas registradas.` : "";
    return porConfirmar(
      `Se precarga el inventario valorizado con las ${n} partidas del contrato y el metrado ejecutado (avances aprobados) hasta el ${fechaPe(fecha)}, al PU contractual.${reemplaza} Corrija después cada metrado con lo constatado en el acta.`,
      [inventario, filas],
    );
  }
  // Every existing line is marked for deletion, so the preload replaces the inventory and does not
  // add to it. Quantities corrected by hand are lost, which is why the question states how many
  // rows are replaced.
  const borrar = inventario.map(({ id }) => id);
  const comunes = conIdComun(sesion, "inventario_obra", filas, ({ cod }) => cod, borrar);
  // The deletion and the new rows go in a single edit with one description, not as two separate
  // changes.
  sesion.editarVarias("Constatación: inventario precargado", [
    { tabla: "inventario_obra", filas: comunes, borrar },
  ]);
  return hecho(`${n} ${segun(n, "partida inventariada", "partidas inventariadas")}.`);
}
