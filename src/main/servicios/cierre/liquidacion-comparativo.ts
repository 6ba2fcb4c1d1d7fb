// Lo que calculan el contratista, el supervisor y la entidad de cada concepto, frente al F-01.
import type { ResultadoMotor } from "@marevia/engine/tipos";
import { agruparPor } from "@marevia/shared/base/agrupar-por";
import { importeVisible } from "@marevia/shared/base/centimos";
import type { Fila } from "@marevia/shared/catalogo";
import { conCliente } from "@marevia/shared/norma/regimen";
import { conIdComun } from "../../db/filas/id-comun";
import type { ObraSesion } from "../../db/sesion";
import { type Lectura, proyectoDe, texto } from "../filas";
import { hecho, porConfirmar, type RespuestaConfirmable } from "../operaciones";
import { cuadroF01, saldoPresentable } from "./liquidacion-f01";
import type { LiquidacionF01 } from "./liquidacion-tipos";

export type FilaComparativo = Pick<
  Readonly<Fila<"liq_comparativo">>,
  "id" | "contratista" | "supervisor" | "entidad"
> & {
  concepto: string;
  obs: string;
  /** Lo que da el F-01. */
  programa: number | null;
  /** Respecto del contratista. */
  difSupervisor: number | null;
  /**
   * Null when either side has no amount, which is different from a difference of zero.
   */
  difEntidad: number | null;
};

interface Comparable {
  concepto: string;
  importe: number;
}

/** Un concepto guardado cuando el cuadro nombraba a la entidad es el mismo que hoy nombra al cliente. */
const claveDe = ({ concepto }: { readonly concepto: unknown }): string =>
  conCliente(texto(concepto), "Privado").toLowerCase();

/** Los conceptos del cuadro y su saldo. */
const comparables = (f01: LiquidacionF01): Comparable[] => [
  ...f01.filas
    .filter(({ tipo }) => !tipo)
    .map(({ concepto, calculado }) => ({ concepto, importe: calculado })),
  { concepto: "Saldo de la liquidación", importe: saldoPresentable(f01) },
];

/** Dos conceptos con el mismo nombre se corresponden en su orden. */
function enOrden<F extends { readonly concepto: unknown }>(filas: readonly F[]) {
  const porConcepto = agruparPor(filas, claveDe);
  // Each match is removed from its group, so the function returned is stateful: the second row
  // with a repeated name gets the second concept, and a further one gets undefined. Build a new
  // one for each pass over the rows.
  return (otra: { readonly concepto: unknown }): F | undefined => porConcepto.get(claveDe(otra))?.shift();
}

/**
 * The contractor goes second, so a supervisor's 950 against 1000 gives −50.
 */
const diferencia = (a: number | null, b: number | null): number | null =>
  a === null || b === null ? null : importeVisible(a - b);

export function comparativoLiquidacion(
  sesion: Lectura,
  r: ResultadoMotor,
  hoy: string,
): { filas: FilaComparativo[]; f01: LiquidacionF01 } {
  const f01 = cuadroF01(sesion, r, hoy);
  const neto = f01.filas.filter(({ clave }) => clave === "neto");
  // When the F-01 does not apply the list is empty and every row shows programa as null. The net
  // rows are added so that a stored row with that name finds its figure; precargarComparativo does
  // not append them.
  const delPrograma = enOrden(
    f01.aplica
      ? [...comparables(f01), ...neto.map(({ concepto, calculado }) => ({ concepto, importe: calculado }))]
      : [],
  );
  // Rows must be visited once and in stored order, since delPrograma uses up its matches.
  const filas = sesion.db.listado("liq_comparativo").map(fila => {
    const { id, contratista, supervisor, entidad } = fila;
    return {
      ...{ id, contratista, supervisor, entidad },
      concepto: texto(fila.concepto),
      obs: texto(fila.obs),
      programa: delPrograma(fila)?.importe ?? null,
      difSupervisor: diferencia(supervisor, contratista),
      difEntidad: diferencia(entidad, contratista),
    };
  });
  return { filas, f01 };
}

export function precargarComparativo(
  sesion: ObraSesion,
  r: ResultadoMotor,
  hoy: string,
  confirmado: boolean,
): RespuestaConfirmable {
  const f01 = cuadroF01(sesion, r, hoy);
  // Leaves with the F-01's own reason before reading or proposing any row.
  if (!f01.aplica) return hecho(f01.motivo);
  const registrado = enOrden(sesion.db.listado("liq_comparativo"));
  // Here the stored rows are the ones used up. With two F-01 concepts of the same name and one
  // stored, the first finds it and only the second is proposed. Existing rows are not updated,
  // even if the F-01's amount has changed.
  const nuevas = comparables(f01)
    .filter(fila => !registrado(fila))
    .map(({ concepto, importe }) => ({ concepto, contratista: importe }));
  const n = nuevas.length;
  if (n === 0) return hecho("El comparativo ya tiene todos los conceptos del F-01.");
  // Without confirmation it only returns the proposed rows and saves nothing. The confirmed call
  // works the list out again, so it saves what is missing at that moment.
  if (!confirmado)
    return porConfirmar(
      conCliente(
        `Se agregan ${n} conceptos del F-01 al comparativo, con lo calculado como «según el contratista». El supervisor y la entidad registran después sus montos.`,
        proyectoDe(sesion),
      ),
      nuevas,
    );
  const filas = conIdComun(sesion, "liq_comparativo", nuevas, ({ concepto }) => concepto);
  sesion.guardarFilas("liq_comparativo", filas, "Liquidación: comparativo precargado");
  return hecho(`${n} conceptos agregados.`);
}
