// Lo que la gestión de este equipo tenía y no quedó en la de la nube: va a Conflictos, y de ahí se recupera.
import { randomUUID } from "node:crypto";
import { agruparPor } from "@marevia/shared/base/agrupar-por";
import type { ValorFila } from "@marevia/shared/base/tipos";
import { type DocumentoGestion, deId, porId } from "@marevia/shared/gestion/modelo";
import { colisionesCodigos } from "@marevia/shared/gestion/modelo-codigos";
import { cantidadParte } from "@marevia/shared/gestion/modelo-partes";
import {
  CAMPOS_G,
  type CampoG,
  NOMBRES_G,
  type RegistroG,
  TABLAS_G,
  type TablaG,
} from "@marevia/shared/gestion/modelo-tablas";
import type { OperacionGestion } from "@marevia/shared/gestion/operaciones-borrador";
import { motivoSinGuardar } from "@marevia/shared/gestion/operaciones-registro";
import { cambiadas, type DatosSync } from "@marevia/shared/sync/filas";
import type { ObraDb } from "../../db/filas/obra-db";
import type { FilaConflicto } from "../../db/filas/remotas";

const LISTAS = [...TABLAS_G, "movimientos", "reservas", "lineasBase"] as const;
export const MOTIVO_DE_NUBE = "Quedó la gestión de obra de la nube.";
/** A quien su rol no deja reponerla. */
export const MOTIVO_VOLVERA =
  "Al servidor le falta este registro. Volverá cuando sincronice el Residente o el Administrador.";
const APARTE = { movimientos: "Almacén", reservas: "Almacén", lineasBase: "Líneas base" };
const nombreDe = (tabla: (typeof LISTAS)[number]): string =>
  `Gestión de obra: ${tabla in APARTE ? APARTE[tabla as keyof typeof APARTE] : NOMBRES_G[tabla as TablaG].pantalla}`;
/** Una línea base se lee por su nombre: su cronograma puede tener miles de filas. */
const seAnota = ({ cronograma: _, programa: __, ...registro }: Readonly<Record<string, ValorFila>>) =>
  registro;

/**
 * Cada registro de este equipo que se perdió, o quedó como otro lo cambió, va a sus conflictos; devuelve cuántos. La
 * lista muestra primero lo último anotado: así se recupera en su orden, cada uno después de los que nombra.
 */
export function anotarPerdidos(
  db: ObraDb,
  local: DocumentoGestion,
  queda: DocumentoGestion,
  sePerdio: (tabla: (typeof LISTAS)[number], id: string) => boolean,
  motivo: string,
): number {
  let perdidos = 0;
  for (const tabla of LISTAS.toReversed()) {
    const quedan = porId<{ readonly id: string }>(queda[tabla]);
    for (const registro of local[tabla]) {
      const suyo = quedan.get(registro.id);
      if (suyo && JSON.stringify(suyo) === JSON.stringify(registro)) continue;
      if (!sePerdio(tabla, registro.id)) continue;
      const [gana, pierde] = (
        [suyo ?? { borrada: 1 }, registro] as Readonly<Record<string, ValorFila>>[]
      ).map(seAnota);
      db.registrarConflicto(nombreDe(tabla), registro.id, gana!, pierde!, null, null, motivo);
      perdidos++;
    }
  }
  return perdidos;
}

/** Lo que otro equipo trajo de vuelta tal como estaba ya no falta. */
export function olvidarVueltos(db: ObraDb, gestion: DocumentoGestion): void {
  for (const { id, tbl, row_id, perdedor } of db.conflictos()) {
    const suyas = LISTAS.filter(tabla => nombreDe(tabla) === tbl);
    const hoy = suyas.map(tabla => deId<{ readonly id: string }>(gestion[tabla], row_id)).find(Boolean);
    if (hoy && JSON.stringify(seAnota(hoy)) === perdedor) db.olvidarConflicto(id);
  }
}

/** Lo que no vuelve solo: el cronograma es entero de uno, y el almacén comprueba cada movimiento en su fecha. */
const A_MANO: Readonly<Record<string, string>> = {
  [nombreDe("actividades")]:
    "Escríbalo otra vez en Cronograma operativo. Si allí se puede deshacer «Cronograma de la nube», vuelve entero el de este equipo.",
  [nombreDe("movimientos")]: "Regístrelo otra vez en el almacén.",
  [nombreDe("lineasBase")]: "Guárdela otra vez en Cronograma operativo.",
};

/** La lista a la que vuelve lo perdido. */
export const listaPerdida = ({ tbl }: Pick<FilaConflicto, "tbl">): TablaG | undefined =>
  TABLAS_G.find(tabla => tabla !== "actividades" && nombreDe(tabla) === tbl);

/** El que sigue en la obra, quizá con lo que otro cambió después. */
export function registroDeHoy(
  gestion: DocumentoGestion,
  { tbl, row_id }: Pick<FilaConflicto, "tbl" | "row_id">,
): DatosSync | null {
  const lista = listaPerdida({ tbl });
  const registro = lista && deId<{ readonly id: string }>(gestion[lista], row_id);
  return (registro as DatosSync | undefined) ?? null;
}

/** Por qué un registro de la lista no vuelve; nulo si vuelve. */
export function motivoSinVuelta(
  gestion: DocumentoGestion,
  { tbl, row_id, perdedor }: FilaConflicto,
): string | null {
  const lista = listaPerdida({ tbl });
  if (!lista) return null;
  const perdido = JSON.parse(perdedor);
  const hoy = deId<{ readonly id: string }>(gestion[lista], row_id) as RegistroG | undefined;
  // El compromiso que se perdió con su semana vuelve después de ella.
  const esperaSemana = !hoy && !deId(gestion.semanas, perdido.semana);
  return esperaSemana ? null : motivoSinGuardar(gestion, lista, perdido, hoy);
}

/** Qué falta hacer para tenerlo como estaba: un registro vuelve en su estado inicial. */
export function comoVuelve({ tbl, perdedor }: Pick<FilaConflicto, "tbl" | "perdedor">): string {
  const lista = listaPerdida({ tbl });
  const campos: Readonly<Record<string, CampoG>> = lista ? CAMPOS_G[lista] : {};
  const inicial = campos.estado?.fijo && campos.estado.leer({}, "estado", () => ({}));
  const { estado } = JSON.parse(perdedor);
  if (!inicial || estado === inicial) return A_MANO[tbl] ?? "";
  return `Al recuperarlo queda «${inicial}»: vuelva a dejarlo «${estado}».`;
}

/** La gestión con lo que este equipo perdió: un registro perdido nombra a otros que se perdieron con él. */
export function conPerdidos(
  gestion: DocumentoGestion,
  conflictos: readonly FilaConflicto[],
): DocumentoGestion {
  const perdidos = agruparPor(conflictos, ({ tbl }) => tbl);
  const listas = ([...TABLAS_G, "reservas"] as const).map(tabla => {
    const suyos = (perdidos.get(nombreDe(tabla)) ?? []).map(({ perdedor }) => JSON.parse(perdedor));
    // El que sigue en la obra vale como está.
    return [tabla, [...suyos, ...gestion[tabla]]];
  });
  return { ...gestion, ...Object.fromEntries(listas) };
}

/**
 * Si otro registro tomó su código mientras tanto, vuelve con uno libre. De uno que sigue, solo lo que se perdió: lo demás
 * pudo cambiarlo otro después.
 */
export function recuperarRegistro(
  tabla: TablaG,
  { perdedor, ganador }: FilaConflicto,
  gestion: DocumentoGestion,
): OperacionGestion {
  const suyo = JSON.parse(perdedor);
  const hoy = deId<{ readonly id: string }>(gestion[tabla], suyo.id);
  const perdidos = cambiadas(JSON.parse(ganador), suyo).map(campo => [campo, suyo[campo]]);
  const perdido = hoy ? { ...suyo, ...hoy, ...Object.fromEntries(perdidos) } : suyo;
  const otros = (gestion[tabla] as readonly { readonly id: string }[]).filter(({ id }) => id !== perdido.id);
  const choque = colisionesCodigos({ ...gestion, [tabla]: [...otros, perdido] }).find(
    ({ tabla: suya, sugerencias }) => suya === tabla && perdido.id in sugerencias,
  );
  const codigo = choque?.sugerencias[perdido.id];
  // Vuelve sin sus correcciones: con la cantidad que ya tenía corregida.
  const corregida = tabla === "partes" && { cantidad: cantidadParte(perdido) };
  return {
    id: randomUUID(),
    revision: gestion.revision,
    accion: "guardar",
    tabla,
    datos: { ...perdido, ...(codigo && { codigo }), ...corregida },
  };
}
