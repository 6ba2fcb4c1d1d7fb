// Proponer las regularizaciones pendientes y llevarlas a lo que cobra el Calendario.

import { REAJ_EN_LIQUIDACION } from "@marevia/engine/compute/modo-cierre";
import type { ResultadoMotor } from "@marevia/engine/tipos";
import { importeVisible as r2 } from "@marevia/shared/base/centimos";
import { ErrorUsuario } from "@marevia/shared/base/errores";
import type { CambioFila } from "@marevia/shared/base/tipos";
import { reglasGeneralesCierres } from "@marevia/shared/cierres/politica";
import { SIN_REAJUSTE } from "@marevia/shared/indices/ka";
import { cita } from "@marevia/shared/norma/regimen";
import { f2 } from "@marevia/shared/texto/formato-num";
import { conErrorLocal, conPermisoAcotado, lectorDe, permisosDe } from "../../db/edicion/permisos";
import { anotarCambiosProtegidos } from "../../db/edicion/registro";
import { ErrorPeriodoCerrado } from "../../db/filas/errores";
import { conIdComun } from "../../db/filas/id-comun";
import type { ObraDb } from "../../db/filas/obra-db";
import type { ObraSesion } from "../../db/sesion";
import { obraCompleta } from "../contrato/contrato-culminacion";
import { leerProyecto, numero } from "../filas";
import { segun } from "../item-control";
import { hecho, porConfirmar, type RespuestaConfirmable } from "../operaciones";
import { cierresCerrados } from "../periodos-cerrados";
import {
  conIndiceDefinitivo,
  imputacionSinTabla,
  notable,
  PROPUESTA,
  type RegularizacionOrigen,
  regularizacionesPorOrigen,
  sumar,
} from "./regularizaciones";

/**
 * Both operations work in two steps: without confirmado they only return the question, and the
 * second call, with it set, recalculates everything and writes.
 */
interface PedidoRegularizaciones {
  confirmado?: boolean;
}

/**
 * Only the new proposals carry a date, today's; the rows rebuilt from what was already collected
 * have none.
 */
type FilaPropuesta = { origen: number; cobro: number; monto: number; doc: string; fecha?: string };

const unir = (...frases: readonly string[]): string => frases.filter(Boolean).join(" ");
const importes = (montos: readonly (readonly [per: number, monto: number])[]): string =>
  montos.map(([per, monto]) => `P${per} = ${f2(monto)}`).join("; ");

/**
 * Both operations call this first, since an adjustment settled in the liquidation leaves nothing
 * to collect in the Calendario.
 */
function exigirCobroEnValorizaciones(sesion: ObraSesion): void {
  if (leerProyecto(sesion).txt("reaj_momento") === REAJ_EN_LIQUIDACION)
    throw new ErrorUsuario(
      "Con el reajuste en la liquidación, las regularizaciones entran solas en la liquidación: no se cobran en el Calendario.",
    );
}

// ——— Proponer ———

export function proponerRegularizaciones(
  sesion: ObraSesion,
  r: ResultadoMotor,
  hoy: string,
  { confirmado }: PedidoRegularizaciones = {},
): RespuestaConfirmable {
  exigirCobroEnValorizaciones(sesion);
  const { proyecto, txt, num } = leerProyecto(sesion);
  if (txt("reaj") !== "Sí") throw new ErrorUsuario(SIN_REAJUSTE);

  // A null pending amount counts as zero and drops out here, which is what lets the new rows
  // further down use pendiente! without another check.
  const pendientes = regularizacionesPorOrigen(sesion, r).filter(o => notable(o.pendiente ?? 0));
  // Only origins with definitive indices are proposed. The provisional ones go into the waiting
  // note, which accompanies the answer or, if nothing else is ready, is the answer.
  const listas = pendientes.filter(conIndiceDefinitivo);
  const espera = notaDeEspera(pendientes.filter(o => !conIndiceDefinitivo(o)));
  if (listas.length === 0) return hecho(espera || "No hay regularizaciones pendientes.");

  // All the proposals of one run are collected in the same period.
  const cobro = periodoQueCobra(sesion, num("corte"), listas);
  const { nv, np } = r.config;
  const valorizables = nv ?? numero(np) ?? r.calendario.length;
  // Ejecutada y cerrada toda la obra, no habrá otra valorización que la cobre.
  const terminada = obraCompleta(r) && r.liquidacion.abiertos.every(({ cd }) => !notable(cd));
  // periodoQueCobra may return a period that does not exist: with 6 periods, all closed, it gives
  // 7. The smaller of the two limits applies, and in that case nothing is saved and the user is
  // sent to the liquidation.
  if (terminada || cobro > Math.min(valorizables, r.calendario.length)) {
    const origenes = listas.map(({ per }) => `P${per}`).join(", ");
    const total = f2(sumar(listas.map(({ pendiente }) => pendiente)));
    return hecho(
      `Todos los períodos están cerrados: la regularización pendiente (${total}, ${origenes}) se registra en la liquidación («Regularización de reajuste en la liquidación» de Proyecto).`,
    );
  }

  // Needed only while the table is empty. Applying later replaces the open periods of the
  // Calendario with the table's sums: if P5 already holds 100 and 40 is proposed there, without a
  // row for the 100 it would end up as 40.
  const cobradas = sesion.db.listado("regularizaciones").length === 0 ? yaCobradas(r) : [];
  const nuevas = listas.map(
    ({ per, pendiente }): FilaPropuesta => ({
      origen: per,
      cobro,
      monto: pendiente!,
      fecha: hoy,
      doc: PROPUESTA,
    }),
  );
  // Rows that explain what a closing already collected are written by their own path below; the
  // remaining ones are saved together with the new proposals.
  const valorizadas = cobradas.filter(enSuCierre(sesion, cobradas));
  const filas = [...cobradas.filter(fila => !valorizadas.includes(fila)), ...nuevas];
  // Runs before the question, so a row that the closing rules reject stops the operation before
  // the user is asked to confirm.
  exigirAgregables(sesion.db, filas);

  const descripcion = importes(nuevas.map(({ origen, monto }) => [origen, monto]));
  if (!confirmado) {
    const n = nuevas.length;
    const m = cobradas.length;
    const agrega = segun(n, "agrega una regularización", `agregan ${n} regularizaciones`);
    const definitivos = cita(proyecto, "RLGCP 209.2", "RLCE 195");
    const antes =
      m > 0 &&
      `Antes se ${segun(m, "registra", "registran")} con su período de origen ${segun(m, "la ya cobrada", `las ${m} ya cobradas`)} en el Calendario.`;
    return porConfirmar(
      unir(
        `Se ${agrega} en Regularizaciones, que se ${segun(n, "cobra", "cobran")} en la valorización N° ${cobro}: ${descripcion} (con los índices definitivos, ${definitivos}).`,
        antes || "",
        espera,
        "Después use «Aplicar al Calendario».",
      ),
    );
  }
  const comunes = (suyas: readonly FilaPropuesta[]) =>
    conIdComun(sesion, "regularizaciones", suyas, ({ origen, cobro }) => [origen, cobro]);
  sesion.edicionesJuntas(() => {
    // Son historia del cierre: no se deshacen con la propuesta.
    for (const fila of comunes(valorizadas)) {
      // The write goes first because the change it returns is what the log entry records. The
      // permission is limited to this table.
      const cambio = sesion.db.escribir("regularizaciones", fila);
      const permiso = { doc: fila.doc, motivo: fila.doc, tablas: ["regularizaciones"] };
      // Sin su nota en el registro, la nube no admite una fila de un período cerrado.
      conPermisoAcotado(sesion.db, permiso, () =>
        anotarCambiosProtegidos(sesion.db, "regularizaciones", [cambio]),
      );
    }
    sesion.guardarFilas("regularizaciones", comunes(filas), "Reajuste: proponer regularizaciones");
  });
  return hecho(
    unir(
      `Regularizaciones propuestas para la valorización N° ${cobro}: ${descripcion}. Use «Aplicar al Calendario» para cobrarlas.`,
      espera,
    ),
  );
}

/**
 * The empty string matters: the caller tests it with || and unir leaves it out of the sentence.
 */
function notaDeEspera(provisionales: readonly RegularizacionOrigen[]): string {
  const n = provisionales.length;
  if (n === 0) return "";
  const periodos = provisionales.map(({ per }) => per).join(", ");
  return `${segun(n, "El período", "Los períodos")} ${periodos} ${segun(n, "sigue", "siguen")} con índices provisionales: complete los definitivos en Reajuste y vuelva a proponer.`;
}

function periodoQueCobra(
  sesion: ObraSesion,
  corte: number | null,
  listas: readonly RegularizacionOrigen[],
): number {
  const cerrados = cierresCerrados(sesion);
  // The cutoff period is used only if it is open and later than every origin, since a period
  // cannot collect its own regularization. With 1 to 3 closed, cutoff 4 and origins 1 and 2, the
  // answer is 4.
  if (corte !== null && !cerrados.has(corte) && listas.every(({ per }) => per < corte)) return corte;
  // Otherwise it is the one after the last closed period; the 0 covers a work with no closings,
  // which gives 1. The caller checks that the period exists.
  return Math.max(0, ...cerrados.keys()) + 1;
}

function yaCobradas(r: ResultadoMotor): FilaPropuesta[] {
  // The origin of each collected amount has to be deduced from the result. If that fails the
  // operation stops, because guessed origins would enter the table as facts.
  const imputacion = imputacionSinTabla(r);
  if (!imputacion)
    throw new ErrorUsuario(
      "No se pudo identificar el período de origen de lo ya cobrado con la «Regularización ingresada» del Calendario: registre esas regularizaciones en la tabla (origen, período en que se cobró y monto) y vuelva a proponer.",
    );
  // Flattens origin → collecting period → amount into rows: an origin P2 collected in P4 and P5
  // yields two.
  return [...imputacion].flatMap(([origen, cobros]) =>
    [...cobros]
      .filter(([, monto]) => notable(monto))
      .map(([cobro, monto]) => ({
        origen,
        cobro,
        monto,
        doc: `Cobrada en la valorización N° ${cobro}`,
      })),
  );
}

/** Las de un período cerrado que suman lo que su cierre cobró: anotar de dónde vino no cambia ningún importe. */
function enSuCierre(sesion: ObraSesion, cobradas: readonly FilaPropuesta[]) {
  const cierres = cierresCerrados(sesion);
  return ({ cobro }: FilaPropuesta): boolean => {
    // The sum takes in every row collected in that period, so they pass or fail together: 60 and
    // 40 match a closing that collected 100, but with 90 neither does and both go through the
    // ordinary save.
    const suyas = cobradas.filter(fila => fila.cobro === cobro).map(({ monto }) => monto);
    return cierres.has(cobro) && !notable(sumar(suyas) - (cierres.get(cobro)!.rreg ?? 0));
  };
}

/** Lo que la regla de los períodos cerrados rechazaría al guardar se dice antes de pedir el consentimiento. */
function exigirAgregables(db: ObraDb, filas: readonly FilaPropuesta[]): void {
  // The rows do not exist yet, so each is presented as an addition: nothing before, and a blank id
  // and a zero order as fillers for the rules to read.
  const altas = filas.map(
    (fila): CambioFila => ({
      tbl: "regularizaciones",
      id: "",
      antes: null,
      despues: { id: "", ord: 0, ...fila, fecha: fila.fecha ?? null },
    }),
  );
  conErrorLocal(
    () => reglasGeneralesCierres(lectorDe(db), "regularizaciones", altas, permisosDe(db)),
    mensaje => new ErrorPeriodoCerrado(mensaje),
  );
}

// ——— Aplicar ———

/** Lo que la tabla cobra en un período ya cerrado. */
interface CobroCerrado {
  total: number;
  origenes: (number | string)[];
}

export function aplicarRegularizaciones(
  sesion: ObraSesion,
  { confirmado }: PedidoRegularizaciones = {},
): RespuestaConfirmable {
  exigirCobroEnValorizaciones(sesion);
  const { db } = sesion;
  const cierres = cierresCerrados(sesion);
  const tabla = db.listado("regularizaciones");
  const manual = new Map(db.listado("calendario_manual").map(fila => [fila.per, fila]));

  // Un monto escrito a mano que la tabla no respalda vuelve a cero.
  const abiertos = new Map<number, number>();
  // Starting these periods at zero is what clears them: a hand-written 50 in P4 with no rows in
  // the table ends as 0, while a period that has rows adds them to this zero.
  for (const [per, { rregm }] of manual)
    if (per !== null && !cierres.has(per) && notable(rregm ?? 0)) abiertos.set(per, 0);
  if (tabla.length === 0 && abiertos.size === 0)
    throw new ErrorUsuario(
      "Registre primero las regularizaciones (período de origen, período en que se cobra y monto).",
    );

  const cerrados = new Map<number, CobroCerrado>();
  for (const { origen, cobro, monto } of tabla) {
    // A row without a collecting period is skipped; if no other row or amount remains, the last
    // error below asks for it.
    if (cobro === null) continue;
    if (!cierres.has(cobro)) {
      // Rounding after each addition keeps floating-point residue, such as 0.1 + 0.2, from looking
      // like a change in the strict comparison with rregm.
      abiertos.set(cobro, r2((abiertos.get(cobro) ?? 0) + (monto ?? 0)));
      continue;
    }
    const previo = cerrados.get(cobro) ?? { total: 0, origenes: [] };
    cerrados.set(cobro, {
      total: r2(previo.total + (monto ?? 0)),
      origenes: [...previo.origenes, origen ?? "—"],
    });
  }
  for (const [per, { total, origenes }] of cerrados) {
    // A closed period is not rewritten, only checked: its rows must add up to what the closing
    // collected, taken as 0 if it has no figure. A mismatch stops the operation before anything is
    // written.
    const valorizada = cierres.get(per)?.rreg ?? 0;
    if (notable(total - valorizada))
      throw new ErrorUsuario(
        `La regularización del período ${origenes.join(", ")} se cobra en el período ${per}, que está cerrado (su valorización cobró ${f2(valorizada)} de regularización, no ${f2(total)}). Elija un período abierto.`,
      );
  }
  // With no open period to write, either the rows belong to closed periods that match, or none of
  // them says where it is collected.
  if (abiertos.size === 0) {
    if (cerrados.size > 0)
      return hecho("Las regularizaciones registradas ya se cobraron en períodos cerrados.");
    throw new ErrorUsuario("Indique en qué período se cobra cada regularización.");
  }

  const sumas = [...abiertos].sort(([a], [b]) => a - b);
  // Only periods whose value differs are written, so applying twice in a row changes nothing the
  // second time. A period with no manual row goes without an id.
  const cambios = sumas
    .filter(([per, suma]) => manual.get(per)?.rregm !== suma)
    .map(([per, rregm]) => ({ id: manual.get(per)?.id, per, rregm }));
  if (cambios.length === 0) return hecho("El Calendario ya tiene las regularizaciones registradas.");
  // The count covers the periods that change, but the list of amounts shows every open period
  // considered, including those already up to date.
  if (!confirmado)
    return porConfirmar(
      `Se escribe la regularización ingresada del Calendario en ${segun(cambios.length, "un período", `${cambios.length} períodos`)}: ${importes(sumas)} (la suma de las regularizaciones que se cobran en cada uno). Reemplaza lo que haya escrito a mano en esos períodos.`,
    );
  // All the periods go in a single named edit.
  sesion.editarVarias("Reajuste: regularizaciones al Calendario", [
    { tabla: "calendario_manual", filas: cambios },
  ]);
  return hecho("Regularizaciones aplicadas al Calendario.");
}
