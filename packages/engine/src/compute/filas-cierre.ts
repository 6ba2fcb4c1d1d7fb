// Las filas que leyó un cierre y que después pueden cambiar o quitarse: los papeles de su mes las recuperan.
import { type NombreTabla, TABLES } from "@marevia/shared/catalogo";
import { leerBase, usadoDelCierre } from "@marevia/shared/cierres/bases";
import { periodoDeFecha } from "@marevia/shared/cierres/calendario";
import { siCompleta } from "@marevia/shared/cierres/completas";
import { sinAprobar, ubicador } from "@marevia/shared/cierres/partidas";
import { esRegistro, numero, texto } from "@marevia/shared/leer";
import { memorizar } from "@marevia/shared/memorizar";
import type { FilaObra } from "@marevia/shared/tipos";
import { adelantosDelCierre } from "./bases-cierre";
import { esCerradoExacto, perDe } from "./cerrados";

type Registro = { readonly [campo: string]: unknown };

type Leer = (tabla: NombreTabla) => readonly FilaObra[];

interface Leidas {
  campos: readonly string[];
  leyo(fila: FilaObra, per: number, leer: Leer): boolean;
  /** Las que el cierre nombra aparte. */
  nombradas?(cierre: Registro): readonly string[];
  /** Las que guarda cada cierre aunque otro ya las tenga: dicen también cuáles eran. */
  siempre?(fila: Registro): boolean;
  /** Los que se anotan cuando la fila ya rige: si estaban vacíos, valen los de hoy. */
  seCompletan?: readonly string[];
  /** Lo que se sabe de una fila que un cierre de antes nombró sin guardarla. */
  seguro?: Registro;
  /** De una de otro mes, que se guarda sin su fecha, solo importa esto. */
  deOtroMes?: readonly string[];
}
const enTramite = (fila: Registro): boolean => fila.estado !== "Aprobado";
const usadas =
  (tabla: "contrato" | "modificaciones") =>
  (cierre: Registro): string[] =>
    Object.keys(usadoDelCierre(cierre)?.[tabla] ?? {});

/** El mes de cada avance sin aprobar, por su id. */
const borradores = memorizar((avances, proyecto) => {
  const periodo = ubicador(proyecto[0]?.inicio, new Set());
  return new Map(avances.filter(sinAprobar).map(({ id, fecha }) => [id, periodo(fecha)]));
});
const mesDelBorrador = (leer: Leer, id: unknown) =>
  borradores(leer("avances"), leer("proyecto")).get(texto(id));

const delMes: Leidas["leyo"] = ({ fecha }, per, leer) =>
  periodoDeFecha(leer("proyecto")[0]?.inicio, fecha) === per;

const enteras = (
  tabla: NombreTabla,
  leyo: Leidas["leyo"] = () => true,
  seCompletan: readonly string[] = [],
): Leidas => ({
  campos: ["ord", ...TABLES[tabla].fields.map(({ key }) => key)],
  ...{ leyo, seCompletan, siempre: () => true },
});
const REGISTRO = ["f_infobras", "f_08a"];
const REINICIO = ["f_reinicio", "as_reinicio", "acta_reinicio"];

/**
 * Los índices llegan definitivos, un laudo rectifica la fórmula, lo que aprobó un documento que se anula se quita del
 * contrato, un avance sin aprobar pasa con su planilla a otro mes, un costo, un asiento o un ensayo llega tarde, y un
 * adelanto, una resolución o una garantía se corrigen en su registro.
 */
const LEIDAS = {
  subpresupuestos: enteras("subpresupuestos"),
  reajuste_monomio: enteras("reajuste_monomio"),
  reajuste_indice: {
    campos: ["num", "per", "formula", "valor", "valor2", "valor3"],
    leyo: (fila, per) => (perDe(fila) ?? per + 1) <= per,
  },
  contrato: {
    campos: [
      ...["item", "cod", "desc", "und", "cbase", "pu", "origen", "doc", "fecha", "estado"],
      ...["gg_ad", "ut_ad", "subp"],
    ],
    leyo: fila => texto(fila.origen) === "Adicional",
    siempre: enTramite,
    nombradas: usadas("contrato"),
    seguro: { estado: "Aprobado" },
  },
  modificaciones: {
    campos: ["ord", "num", "tipo", "par", "cant", "doc", "fecha", "estado", "motivo"],
    // Los primeros cierres no lo guardaban.
    seCompletan: ["ord"],
    leyo: () => true,
    siempre: enTramite,
    nombradas: usadas("modificaciones"),
    seguro: { estado: "Aprobado" },
  },
  adelantos: {
    campos: ["tipo", "numero", "fecha", "monto", "mono", "iam"],
    leyo: fila => numero(fila.monto) !== null,
    nombradas: cierre => adelantosDelCierre(cierre) ?? [],
  },
  avances: enteras("avances", ({ id }, per, leer) => mesDelBorrador(leer, id) === per),
  planilla_avance: enteras("planilla_avance", ({ reg }, per, leer) => mesDelBorrador(leer, reg) === per),
  modif_docs: enteras("modif_docs", undefined, REGISTRO),
  ampliaciones: enteras("ampliaciones", ({ estado }) => texto(estado).startsWith("Aprobada"), REGISTRO),
  suspensiones: enteras("suspensiones", undefined, REINICIO),
  garantias: enteras("garantias"),
  garantia_renov: enteras("garantia_renov"),
  costos: enteras("costos", ({ posterior }) => posterior === "Sí"),
  bitacora: {
    ...enteras("bitacora", (fila, per, leer) => fila.estado === "Abierto" || delMes(fila, per, leer)),
    deOtroMes: ["estado"],
  },
  ensayos: enteras("ensayos", delMes),
  penalidades: enteras("penalidades", fila => siCompleta("penalidades", fila) !== null),
} satisfies { readonly [T in NombreTabla]?: Leidas };
export type TablaLeida = keyof typeof LEIDAS;
export const TABLAS_LEIDAS = Object.keys(LEIDAS) as readonly TablaLeida[];

/** Las filas que guardó ese mismo cierre, por su id; null si es de antes de guardarlas. */
export function guardadasEn(cierre: Registro, tabla: TablaLeida): ReadonlyMap<unknown, Registro> | null {
  const filas = leerBase(cierre, "~filas");
  const suyas = esRegistro(filas) && filas[tabla];
  if (!esRegistro(suyas)) return null;
  return new Map(Object.entries(suyas).flatMap(([id, fila]) => (esRegistro(fila) ? [[id, fila]] : [])));
}

function soloCampos(tabla: TablaLeida, fila: Registro): Registro {
  const { campos, seCompletan = [], deOtroMes }: Leidas = LEIDAS[tabla];
  const suyos = (!fila.fecha && deOtroMes ? deOtroMes : campos).filter(
    campo => (fila[campo] ?? null) !== null || !seCompletan.includes(campo),
  );
  return Object.fromEntries(suyos.map(campo => [campo, fila[campo] ?? null]));
}
const difieren = (a: Registro, b: Registro): boolean =>
  Object.keys(a).some(campo => a[campo] !== (b[campo] ?? null));

/** Por id, como las dejó el último cierre que las guardó, hasta el de ese período. */
function guardadas(cierres: readonly Registro[], per: number, tabla: TablaLeida): Map<unknown, Registro> {
  const hasta = cierres
    .filter(cierre => esCerradoExacto(cierre) && (perDe(cierre) ?? 0) <= per)
    .sort((a, b) => perDe(a)! - perDe(b)!);
  const todas = hasta.flatMap(cierre => [...(guardadasEn(cierre, tabla) ?? [])]);
  return new Map(todas.map(([id, fila]) => [id, soloCampos(tabla, fila)]));
}

/** Las que los cierres anteriores no guardaron, o guardaron distintas. */
export function filasAlCerrar(leer: Leer, per: number): Registro | undefined {
  const porTabla = TABLAS_LEIDAS.flatMap(tabla => {
    const { leyo, siempre, deOtroMes }: Leidas = LEIDAS[tabla];
    const previas = guardadas(leer("cierres"), per - 1, tabla);
    const nuevas = leer(tabla).flatMap(fila => {
      const previa = !siempre?.(fila) && previas.get(fila.id);
      if (!leyo(fila, per, leer) || (previa && !difieren(previa, fila))) return [];
      const suya = deOtroMes && !delMes(fila, per, leer) ? { ...fila, fecha: null } : fila;
      const conValor = Object.entries(soloCampos(tabla, suya)).filter(([, valor]) => valor !== null);
      return [[fila.id, Object.fromEntries(conValor)] as const];
    });
    return siempre || nuevas.length > 0 ? [[tabla, Object.fromEntries(nuevas)] as const] : [];
  });
  return porTabla.length > 0 ? Object.fromEntries(porTabla) : undefined;
}

/** La tabla como la leyó ese cierre; null si lo que leyó sigue igual. */
export function filasDelCierre<F extends { readonly id: string; readonly ord: number }>(
  tabla: TablaLeida,
  filas: readonly F[],
  cierres: readonly Registro[],
  cierre: Registro,
): readonly F[] | null {
  const { nombradas, siempre, seguro = {} }: Leidas = LEIDAS[tabla];
  const suyas = [...(guardadasEn(cierre, tabla) ?? [])].flatMap(([id, fila]) =>
    siempre?.(fila) ? [id] : [],
  );
  const solo = (nombradas || siempre) && [...suyas, ...(nombradas?.(cierre) ?? [])];
  const faltan = new Set<unknown>(solo);
  if (solo && faltan.size === 0) return null;
  const previas = guardadas(cierres, perDe(cierre) ?? 0, tabla);
  let cambio = false;
  const leidas = filas.map(fila => {
    if (solo && !faltan.delete(fila.id)) return fila;
    const previa = previas.get(fila.id) ?? seguro;
    if (!difieren(previa, fila)) return fila;
    cambio = true;
    return Object.freeze({ ...fila, ...previa });
  });
  const vacia = Object.fromEntries(TABLES[tabla].fields.map(campo => [campo.key, null]));
  const quitadas = [...faltan].flatMap(id => {
    const previa = previas.get(id);
    return previa ? Object.freeze({ ...vacia, ord: Number.MAX_SAFE_INTEGER, ...previa, id }) : [];
  });
  if (!cambio && quitadas.length === 0) return null;
  return [...leidas, ...(quitadas as unknown as F[])].sort((a, b) => a.ord - b.ord);
}
