// Un contrato para las pruebas del reparto por documento, con sus filas ya calculadas.
import { avances } from "../avances";
import { contrato, modificaciones, programa } from "../contrato";
import { type Campos, preparar, proyecto, tabla } from "../obra-de-prueba";
import type { Contratado } from "./segmentos";

/**
 * Defaults for the project sheet; whatever a test passes in `proyecto` replaces them field by
 * field.
 */
const PROYECTO: Campos = {
  regimen: "Ley 32069",
  inicio: "2025-01-01",
  plazo: 180,
  gg: 0.1,
  ut: 0.05,
  igv: 0.18,
};

/**
 * Row defaults are spread before the row, so a row with its own `estado` or `doc` keeps it, and a
 * key set to undefined also wins.
 */
const DE_CONTRATO = { und: "m3", origen: "Base", doc: "CT-01", fecha: "2025-01-01", estado: "Aprobado" };
const DE_MODIFICACION = { tipo: "Adicional", fecha: "2025-01-10", estado: "Aprobado" };
const DE_AVANCE = { estado: "Aprobado", resp: "R", doc: "VAL" };

export interface Documentos {
  proyecto?: Campos;
  contrato: readonly Campos[];
  modificaciones?: readonly Campos[];
  avances?: readonly Campos[];
  programa?: readonly Campos[];
  cierres?: readonly Campos[];
  tablas?: { readonly [clave: string]: readonly Campos[] };
}

export function obraPorDocumentos(o: Documentos) {
  const conBase = (base: Campos, filas: readonly Campos[] = []) => tabla(filas.map(f => ({ ...base, ...f })));
  // `tablas` is spread first, so a named table below replaces one given there under the same key.
  // Modifications without a `num` are numbered from 1 in the order given.
  const { ctx, filas } = preparar({
    ...Object.fromEntries(Object.entries(o.tablas ?? {}).map(([clave, f]) => [clave, tabla(f)])),
    proyecto: proyecto({ ...PROYECTO, ...o.proyecto }),
    contrato: tabla(o.contrato.map(f => ({ ...DE_CONTRATO, item: f.cod!, desc: `Partida ${f.cod}`, ...f }))),
    modificaciones: tabla((o.modificaciones ?? []).map((f, i) => ({ ...DE_MODIFICACION, num: i + 1, ...f }))),
    avances: conBase(DE_AVANCE, o.avances),
    programa: conBase({}, o.programa),
    cierres: conBase({ estado: "Cerrado" }, o.cierres),
  });
  const [con, mods, detalle] = [filas("contrato"), filas("modificaciones"), ctx.input.cierreDetalle] as const;
  // The order matters: the contract calculation takes the calculated modifications, and both the
  // progress and the programme take the calculated contract.
  const { filas: calcMods } = modificaciones(ctx, mods, con);
  const calcContrato = contrato(ctx, con, mods, calcMods, detalle);
  // Calculated rows pair with their source rows by index, so neither list may be filtered or
  // sorted on its own.
  const contratado: Contratado = { contrato: con, calcContrato, mods, calcMods };
  // Keyed by numeric period: two closings of the same period leave the last one, and `size` counts
  // them once.
  const cierres = new Map(filas("cierres").map(f => [Number(f.per), f]));
  const calcAvances = avances(ctx, filas("avances"), con, calcContrato, cierres, detalle, cierres.size);
  return {
    ctx,
    contratado,
    ejecutado: { avances: filas("avances"), calcAvances },
    programado: {
      programa: filas("programa"),
      calcPrograma: programa(ctx, filas("programa"), con, calcContrato),
    },
  };
}
