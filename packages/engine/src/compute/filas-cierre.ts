// Las filas que leyó un cierre y que después pueden cambiar o quitarse: los papeles de su mes las recuperan.
import { type NombreTabla, TABLES } from "@marevia/shared/catalogo";
import { leerBase, usadoDelCierre } from "@marevia/shared/cierres/bases";
import { esRegistro, numero, texto } from "@marevia/shared/leer";
import type { ClaveLista, FilaEntrada } from "../entrada";
import type { ObraInput } from "../tipos";
import { adelantosDelCierre } from "./bases-cierre";
import { esCerradoExacto, perDe } from "./cerrados";

type Registro = { readonly [campo: string]: unknown };

interface Leidas {
  clave: ClaveLista;
  campos: readonly string[];
  leyo(fila: FilaEntrada, per: number): boolean;
  /** Las que el cierre nombra; sin él, todas las de su mes y los anteriores. */
  nombradas?(cierre: Registro): readonly string[];
  /** Lo que se sabe de una fila que un cierre de antes nombró sin guardarla. */
  seguro?: Registro;
}
const aprobada = (fila: Registro): boolean => fila.estado === "Aprobado";
const usadas =
  (tabla: "contrato" | "modificaciones") =>
  (cierre: Registro): string[] =>
    Object.keys(usadoDelCierre(cierre)?.[tabla] ?? {});

/**
 * Los índices llegan definitivos, lo que aprobó un documento que se anula se quita del contrato, y un adelanto se
 * corrige en su registro.
 */
const LEIDAS = {
  reajuste_indice: {
    clave: "reajusteIndices",
    campos: ["num", "per", "formula", "valor", "valor2", "valor3"],
    leyo: (fila, per) => (perDe(fila) ?? per + 1) <= per,
  },
  contrato: {
    clave: "contrato",
    campos: [
      ...["item", "cod", "desc", "und", "cbase", "pu", "origen", "doc", "fecha", "estado"],
      ...["gg_ad", "ut_ad", "subp"],
    ],
    leyo: fila => aprobada(fila) && texto(fila.origen) === "Adicional",
    nombradas: usadas("contrato"),
    seguro: { estado: "Aprobado" },
  },
  modificaciones: {
    clave: "modificaciones",
    campos: ["num", "tipo", "par", "cant", "doc", "fecha", "estado", "motivo"],
    leyo: aprobada,
    nombradas: usadas("modificaciones"),
    seguro: { estado: "Aprobado" },
  },
  adelantos: {
    clave: "adelantos",
    campos: ["tipo", "numero", "fecha", "monto", "mono", "iam"],
    leyo: fila => numero(fila.monto) !== null,
    nombradas: cierre => adelantosDelCierre(cierre) ?? [],
  },
} satisfies { readonly [T in NombreTabla]?: Leidas };
export type TablaLeida = keyof typeof LEIDAS;

const soloCampos = (tabla: TablaLeida, fila: Registro): Registro =>
  Object.fromEntries(LEIDAS[tabla].campos.map(campo => [campo, fila[campo] ?? null]));
const difieren = (a: Registro, b: Registro): boolean =>
  Object.keys(a).some(campo => a[campo] !== (b[campo] ?? null));

/** Por id, como las dejó el último cierre que las guardó, hasta el de ese período. */
function guardadas(cierres: readonly Registro[], per: number, tabla: TablaLeida): Map<string, Registro> {
  const hasta = cierres
    .filter(cierre => esCerradoExacto(cierre) && (perDe(cierre) ?? 0) <= per)
    .sort((a, b) => perDe(a)! - perDe(b)!);
  const filas = new Map<string, Registro>();
  for (const cierre of hasta) {
    const suyas = leerBase(cierre, "~filas");
    const deTabla = esRegistro(suyas) ? suyas[tabla] : null;
    if (!esRegistro(deTabla)) continue;
    for (const [id, fila] of Object.entries(deTabla))
      if (esRegistro(fila)) filas.set(id, soloCampos(tabla, fila));
  }
  return filas;
}

/** Las que los cierres anteriores no guardaron, o guardaron distintas. */
export function filasAlCerrar(input: ObraInput, per: number): Registro | undefined {
  const porTabla = (Object.keys(LEIDAS) as TablaLeida[]).flatMap(tabla => {
    const { clave, leyo }: Leidas = LEIDAS[tabla];
    const previas = guardadas(input.cierres, per - 1, tabla);
    const nuevas = input[clave].flatMap(fila => {
      const previa = previas.get(fila.id);
      if (!leyo(fila, per) || (previa && !difieren(previa, fila))) return [];
      const conValor = Object.entries(soloCampos(tabla, fila)).filter(([, valor]) => valor !== null);
      return [[fila.id, Object.fromEntries(conValor)] as const];
    });
    return nuevas.length > 0 ? [[tabla, Object.fromEntries(nuevas)] as const] : [];
  });
  return porTabla.length > 0 ? Object.fromEntries(porTabla) : undefined;
}

/** La tabla como la leyó ese cierre; null si lo que leyó sigue igual. */
export function filasDelCierre<F extends { readonly id: string }>(
  tabla: TablaLeida,
  filas: readonly F[],
  cierres: readonly Registro[],
  cierre: Registro,
): readonly F[] | null {
  const { nombradas, seguro = {} }: Leidas = LEIDAS[tabla];
  const previas = guardadas(cierres, perDe(cierre) ?? 0, tabla);
  const faltan = new Set(nombradas?.(cierre));
  let cambio = false;
  const suyas = filas.map(fila => {
    if (nombradas && !faltan.delete(fila.id)) return fila;
    const previa = previas.get(fila.id) ?? seguro;
    if (!difieren(previa, fila)) return fila;
    cambio = true;
    return Object.freeze({ ...fila, ...previa });
  });
  const vacia = Object.fromEntries(TABLES[tabla].fields.map(campo => [campo.key, null]));
  const quitadas = [...faltan].flatMap(id => {
    const previa = previas.get(id);
    return previa ? Object.freeze({ ...vacia, ord: 0, ...previa, id }) : [];
  });
  return cambio || quitadas.length > 0 ? [...suyas, ...(quitadas as unknown as F[])] : null;
}
