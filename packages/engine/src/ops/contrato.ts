// Aprobación del presupuesto: sus partidas pasan al contrato como valores.
import { texto } from "@marevia/shared/base/leer";
import { completa, compute } from "../compute";
import { CON_IN } from "../compute/contrato";
import type { FilaEntrada } from "../entrada";
import type {
  EntradaParcial,
  FilaSalida,
  OpcionesOperacion,
  PartidaCalculada,
  ResultadoOperacion,
} from "../tipos";
import { countaRow, isnum, type Valor } from "../util/xl";
import { idGen, negar, nextOrd, registro, soloFecha, textoONull } from "./comun";

/**
 * Options for the approval; without a usable document text the operation refuses, whatever the
 * other fields hold.
 */
export interface OpcionesAprobacion extends OpcionesOperacion {
  /** Documento que aprueba la base contractual y su fecha. */
  doc?: string;
  fechaDoc?: string;
  /** Solo un `false` explícito deja las partidas en borrador. */
  aprobado?: boolean;
}

/**
 * Runs its checks in order and returns at the first that fails: contract already filled, observed
 * partidas, missing document. Only after all three does it build the contract rows and one log
 * entry.
 */
export function approveBudgetAsContract(
  entrada: EntradaParcial,
  args: OpcionesAprobacion,
): ResultadoOperacion {
  const input = completa(entrada);
  // Existing rows do not block by themselves; one blocks when it has content in some CON_IN field.
  if (input.contrato.some(f => countaRow(f as { [campo: string]: Valor }, CON_IN) > 0)) {
    return negar(
      "La hoja Contrato ya tiene datos. Para no sobrescribir la base contractual, esta acción solo funciona con el contrato vacío. Registre los cambios como modificaciones.",
      "Contrato con datos",
    );
  }
  const { partidas } = compute(input, { hoy: soloFecha(args.fecha) });
  if (partidas.some(p => p.est.toLowerCase().startsWith("revisar"))) {
    return negar(
      "Hay partidas con observaciones en la hoja Partidas. Corríjalas antes de aprobar el presupuesto.",
      "Partidas con observaciones",
    );
  }
  const doc = texto(args.doc);
  if (doc === "") {
    return negar(
      "Documento que aprueba la base contractual (por ejemplo, Contrato N° 015-2026):",
      "Cancelado",
    );
  }
  // An empty fechaDoc also falls back to the operation date, and both are cut to ten characters.
  const fecha = soloFecha(args.fechaDoc || args.fecha);
  const estado = args.aprobado === false ? "Borrador" : "Aprobado";
  const newId = idGen(args);
  let ord = nextOrd(input.contrato);
  // Quantities and prices come from the computed row, so later budget changes do not reach the
  // contract. A result that is not a number is stored as null.
  const linea = (f: FilaEntrada, calc: PartidaCalculada): FilaSalida => ({
    id: newId(),
    ord: ord++,
    item: String(f.item ?? ""),
    cod: String(f.cod),
    desc: textoONull(f.desc),
    und: textoONull(f.und),
    cbase: isnum(calc.met) ? calc.met : null,
    pu: isnum(calc.pu) ? calc.pu : null,
    origen: "Base",
    doc,
    fecha,
    estado,
    ...(textoONull(f.subp) === null ? {} : { subp: String(f.subp) }),
  });
  // The index is taken before titles are dropped, because partidas is read by the position of the
  // input row. With a title at 0, the first partida reads partidas[1].
  const contrato = input.partidas.flatMap((f, i) =>
    f.tipo === "Partida" && textoONull(f.cod) !== null ? [linea(f, partidas[i]!)] : [],
  );
  const n = contrato.length;
  return {
    ok: true,
    mensaje: `${n} ${n === 1 ? "partida copiada" : "partidas copiadas"} a Contrato como valores (${estado}).`,
    upserts: {
      contrato,
      registro: [
        registro(
          input,
          args,
          "Presupuesto aprobado como contrato",
          null,
          `${n} partidas · ${doc} · ${estado}`,
        ),
      ],
    },
    deletes: {},
  };
}
