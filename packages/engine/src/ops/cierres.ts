// Cierre de un período y reapertura del último.

import { isIsoDate } from "@marevia/shared/base/dates";
import { numero, positivo, texto } from "@marevia/shared/base/leer";
import { NP_MAX } from "@marevia/shared/base/periodos";
import { r2 } from "@marevia/shared/base/round";
import { ACCION_CIERRE, ACCION_REAPERTURA } from "@marevia/shared/cierres/anotaciones";
import { ampliarBases, leerJson } from "@marevia/shared/cierres/bases";
import { esPublico } from "@marevia/shared/norma/regimen";
import { completa, compute } from "../compute";
import { cierreDelPeriodo, esCerradoExacto, perDe } from "../compute/cerrados";
import { formulasDelCierre, huellaFormula, huellaIndices, soloLoUsado } from "../compute/huellas";
import { PEN_ANTES_DEL_IGV, parametrosAlCerrar } from "../compute/modo-cierre";
import { sinLoQueSigue } from "../compute/particion";
import type { FilaEntrada } from "../entrada";
import type {
  EntradaParcial,
  FilaCalendario,
  FilaDetalleCierre,
  FilaSalida,
  ObraInput,
  OpcionesOperacion,
  ResultadoMotor,
  ResultadoOperacion,
} from "../tipos";
import { fmt, idGen, materialIncompatible, negar, nextOrd, registro, soloFecha, textoONull } from "./comun";
import { usadoAlCerrar } from "./usado";

export interface OpcionesCierre extends OpcionesOperacion {
  resp?: string;
  obs?: string;
}

export interface OpcionesReapertura extends OpcionesOperacion {
  motivo?: string;
}

type Campos = { [campo: string]: string | number | null };

const esV2 = (input: ObraInput): boolean => texto(input.proyecto.version_calculo) === "2";

/** Un importe como se guarda: al céntimo en la versión 2, como se calculó en la 1. */
const dineroDe =
  (v2: boolean) =>
  (v: unknown): number | null => {
    const n = numero(v);
    return n === null || !v2 ? n : r2(n) + 0; // sin -0
  };

export function closePeriod(entrada: EntradaParcial, per: number, args: OpcionesCierre): ResultadoOperacion {
  const input = completa(entrada);
  const { proyecto } = input;
  const publica = esPublico(texto(proyecto.regimen));
  const gravada = positivo(proyecto.igv);
  if (esV2(input) && publica && gravada && texto(proyecto.pen_igv) === PEN_ANTES_DEL_IGV) {
    return negar(
      "En la obra pública gravada seleccione «Después del IGV» en Proyecto antes del cierre.",
      "Revise las penalidades y el sustento fiscal.",
    );
  }
  if (materialIncompatible(proyecto)) {
    return negar(
      "Seleccione Formato 21 en Proyecto antes del cierre con material utilizado.",
      "La combinación anterior puede deducir después de agotar el adelanto. Se mantienen los cierres anteriores.",
    );
  }
  return reconstruirPeriodo(input, per, args);
}

function noEstaListo({ cierre, revision }: ResultadoMotor): ResultadoOperacion {
  const condiciones = cierre.condiciones.filter(c => c.estado !== "OK");
  const bloqueos = revision.checks.filter(c => c.bloquea === "Sí" && c.estado === "Revisar");
  return negar(
    `No se puede cerrar el período.\n\n${cierre.estado}\n\nRevise las condiciones de la hoja Cierre y las comprobaciones de la hoja Revisión.`,
    [
      cierre.estado,
      ...condiciones.map(c => `Condición: ${c.condicion} (${c.estado})`),
      ...bloqueos.map(c => `Revisión: ${c.comprobacion} (${c.resultado ?? ""})`),
    ].join("\n"),
  );
}

const TEXTOS_DEL_DETALLE = ["cod", "item", "desc", "und", "idc", "clave"] as const;
const NUMEROS_DEL_DETALLE = ["cvig", "pu", "cper", "cacum", "mper", "macum", "mvig"] as const;

function filaDetalle(input: ObraInput, per: number, d: FilaDetalleCierre): Campos {
  const contrato = typeof d.fila === "number" ? input.contrato[d.fila - 1] : undefined;
  const campos: Campos = { per, subp: textoONull(contrato?.subp) };
  for (const c of TEXTOS_DEL_DETALLE) campos[c] = textoONull(d[c]);
  for (const c of NUMEROS_DEL_DETALLE) campos[c] = numero(d[c]);
  return campos;
}

/** Lo que los períodos siguientes y la liquidación leerán de este cierre. */
function basesDelCierre(input: ObraInput, resultado: ResultadoMotor, fila: FilaCalendario): string | null {
  const programa = leerJson(fila.bprog ?? "") ?? undefined;
  const { partes } = resultado.valorizacion;
  return ampliarBases(fila.bfad ?? null, {
    "~partes": partes && sinLoQueSigue(partes, input.cierres, fila.per),
    "~prog": programa,
    ...(esV2(input) && {
      "~fin": isIsoDate(fila.fin) ? fila.fin : undefined,
      // La fecha del contrato, para que las reglas sepan que ya estaba.
      "~par": {
        ...parametrosAlCerrar(input.proyecto),
        contrato_fecha: texto(input.proyecto.contrato_fecha) || undefined,
      },
      // Lo que está a medio escribir puede terminar siendo de después.
      "~adelantos": input.adelantos.filter(a => numero(a.monto) !== null).map(a => a.id),
      "~usado": usadoAlCerrar(input, fila),
      "~amort": leerJson(fila.amatPor ?? "") ?? undefined,
    }),
  });
}

/** Los importes que solo trae el calendario, cuando la obra los usa. */
function importesDelCalendario(fila: FilaCalendario, dinero: (v: unknown) => number | null): Campos {
  const campos: Campos = {};
  if ("aav" in fila) {
    for (const c of ["aav", "dav", "dr", "rad", "draj"] as const) campos[c] = dinero(fila[c]);
    campos.ing = fila.ingresados?.join(",") || null;
    campos.drdoc = texto(fila.drdoc) === "" ? null : (fila.drdoc ?? null);
  }
  if ("pen" in fila) for (const c of ["pen", "penm", "peno"] as const) campos[c] = dinero(fila[c]);
  if ("detr" in fila) {
    campos.detr = dinero(fila.detr);
    campos.rigv = dinero(fila.rigv ?? 0);
    campos.abono = dinero(fila.abono);
  }
  return campos;
}

function huellas(obra: ObraInput, per: number, detalle: FilaSalida[], cierre: Campos): Campos {
  if (texto(obra.proyecto.reaj) !== "Sí") return {};
  const input = soloLoUsado(obra, cierre);
  const formulas = formulasDelCierre(input, () => detalle);
  const { adir, amat, aav } = cierre;
  return {
    huella_formula: huellaFormula(input, formulas, "h2", { per, adir, amat, aav }),
    huella_indices: huellaIndices(input, per, formulas),
  };
}

function filaCierre(input: ObraInput, per: number, args: OpcionesCierre, resultado: ResultadoMotor): Campos {
  // Lo que queda del resumen son importes.
  const { fecha, version, mes, resp, obs, tipoidx, estado, k, ctrl, cdprog, ...importes } =
    resultado.cierre.resumen;
  const dinero = dineroDe(esV2(input));
  const calendario = resultado.calendario[per - 1]!;
  const bases = basesDelCierre(input, resultado, calendario);
  return {
    per,
    fecha: soloFecha(args.fecha),
    version: textoONull(version),
    mes: textoONull(mes),
    ...Object.fromEntries(Object.entries(importes).map(([c, v]) => [c, dinero(v)])),
    k: numero(k),
    ctrl: numero(ctrl),
    resp: textoONull(args.resp) ?? textoONull(resp),
    obs: textoONull(args.obs),
    // Sin tipo elegido, sus índices todavía esperan los definitivos.
    tipoidx: textoONull(tipoidx) ?? (texto(input.proyecto.reaj) === "Sí" ? "Provisional" : null),
    cdprog: numero(cdprog),
    estado: "Cerrado",
    ...importesDelCalendario(calendario, dinero),
    ...(bases === null ? {} : { bases_fad: bases }),
    ...(resultado.config.reajDif ? { reaj_dif: "Sí" } : {}),
  };
}

/** Una fila abierta que quedó del período cede su lugar: nada de lo que guardaba puede pasar al cierre. */
const lugarDelCierre = (previa: FilaEntrada | undefined, per: number, newId: () => string): FilaSalida =>
  previa
    ? { ...Object.fromEntries(Object.keys(previa).map(c => [c, null])), id: previa.id, ord: previa.ord }
    : { id: newId(), ord: per };

/** Calcula el período con él como corte y devuelve las filas que lo cierran. */
export function reconstruirPeriodo(
  entrada: EntradaParcial,
  per: number,
  args: OpcionesCierre,
): ResultadoOperacion {
  const input = completa(entrada);
  const resultado = compute(input, { hoy: soloFecha(args.fecha), corte: per });
  if (!resultado.cierre.listo) return noEstaListo(resultado);
  if (!Number.isInteger(per) || per < 1 || per > NP_MAX) {
    return negar(
      `Elija en el Panel un período de corte válido (1 a ${NP_MAX}).`,
      "Período de corte inválido",
    );
  }
  const previa = cierreDelPeriodo(input.cierres, per);
  if ((previa && esCerradoExacto(previa)) || input.cierreDetalle.some(f => perDe(f) === per)) {
    return negar(
      `El período ${per} ya tiene datos en Cierres o en Detalle cierres. Revise esas hojas (o reabra el período) antes de cerrar.`,
      "Datos de cierre existentes",
    );
  }

  const newId = idGen(args);
  const ord = nextOrd(input.cierreDetalle);
  const detalle = resultado.cierre.detalle.map(
    (d, i): FilaSalida => ({ id: newId(), ord: ord + i, ...filaDetalle(input, per, d) }),
  );
  const campos = filaCierre(input, per, args, resultado);
  const cierre: FilaSalida = {
    ...lugarDelCierre(previa, per, newId),
    ...campos,
    ...huellas(input, per, detalle, campos),
  };
  const constancia = `ID ${campos.version ?? ""} · neto ${fmt(Number(campos.neto ?? 0))} · ${detalle.length} partidas`;
  return {
    ok: true,
    mensaje: `Período ${per} cerrado y conservado.`,
    upserts: {
      cierre_detalle: detalle,
      cierres: [cierre],
      registro: [registro(input, args, ACCION_CIERRE, per, constancia)],
    },
    deletes: {},
  };
}

/** Las filas que cumplen están juntas, sin otras en medio. */
function formanBloque<F>(filas: readonly F[], cumple: (f: F) => boolean): boolean {
  const inicio = filas.findIndex(cumple);
  const n = filas.filter(cumple).length;
  return filas.slice(Math.max(0, inicio), inicio + n).every(cumple);
}

export function reopenLastPeriod(entrada: EntradaParcial, args: OpcionesReapertura): ResultadoOperacion {
  const input = completa(entrada);
  const cerrados = input.cierres
    .filter(esCerradoExacto)
    .map(perDe)
    .filter(per => per !== null && Number.isInteger(per) && per >= 1 && per <= NP_MAX);
  const n = cerrados.length;
  if (n === 0) return negar("No hay períodos cerrados.", "Sin cierres");
  const per = Math.max(...cerrados.map(Number));
  if (n !== per) {
    return negar(
      `Los cierres no están en secuencia (hay ${n} cerrados y el último es el ${per}). Revise la hoja Cierres antes de reabrir.`,
      "Cierres fuera de secuencia",
    );
  }
  const delPeriodo = (f: FilaEntrada) => perDe(f) === per;
  if (!formanBloque(input.cierreDetalle, delPeriodo)) {
    return negar(
      `Las filas del período ${per} en Detalle cierres no forman un bloque continuo (¿se ordenó la hoja?). No se borró nada: restaure el orden por período antes de reabrir.`,
      "Detalle no contiguo",
    );
  }
  const ids = (filas: readonly FilaEntrada[]) => filas.filter(delPeriodo).map(f => f.id);
  const motivo = texto(args.motivo);
  return {
    ok: true,
    mensaje: `Período ${per} reabierto.`,
    upserts: {
      registro: [
        registro(
          input,
          args,
          ACCION_REAPERTURA,
          per,
          `Confirmado por el usuario${motivo === "" ? "" : ` · Motivo: ${motivo}`}`,
        ),
      ],
    },
    // También los cierres repetidos del período, que el cálculo no lee.
    deletes: { cierre_detalle: ids(input.cierreDetalle), cierres: ids(entrada.cierres ?? []) },
  };
}
