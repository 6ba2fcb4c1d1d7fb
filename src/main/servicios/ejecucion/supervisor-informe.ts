// El informe del supervisor sobre una valorización. Un período puede tener varias filas, de equipos distintos:
// se leen como un solo informe y se juntan al guardarlo.
import { ErrorUsuario } from "@marevia/shared/base/errores";
import { esRegistro } from "@marevia/shared/base/leer";
import { NP_MAX } from "@marevia/shared/base/periodos";
import { type Fila, fieldOf } from "@marevia/shared/catalogo";
import { fechaPe } from "@marevia/shared/norma/plazos-habiles";
import type { ObraSesion } from "../../db/sesion";
import { deCodigo, type Lectura, numero, texto } from "../filas";

/**
 * The clave is what the checklist column stores in its JSON, so renaming one would leave the marks
 * already saved under the old key. The texto can change freely.
 */
export const CHECKLIST_SUPERVISOR = [
  { clave: "metrados", texto: "Metrados del período verificados en campo" },
  { clave: "especificaciones", texto: "Partidas ejecutadas según planos y especificaciones técnicas" },
  { clave: "calidad", texto: "Controles de calidad del período revisados" },
  { clave: "fotos", texto: "Panel fotográfico de las partidas ejecutadas" },
  { clave: "cuaderno", texto: "Cuaderno de incidencias al día" },
  { clave: "personal", texto: "Personal clave en obra según la oferta" },
  { clave: "seguridad", texto: "Seguridad y salud en el trabajo" },
  { clave: "programa", texto: "Avance frente al programa (80 %) y ruta crítica" },
  { clave: "penalidades", texto: "Penalidades del período evaluadas" },
  { clave: "planos", texto: "Plano o croquis del avance" },
] as const;

export type Marcas = Readonly<Record<string, boolean>>;

/**
 * Empty or broken JSON, or JSON that is not a record, gives no marks instead of an error, so one
 * bad row does not block reading the report. Only a literal true counts as marked: 1 or "true"
 * become false.
 */
export function marcasDelInforme(checklist: unknown): Marcas {
  try {
    const marcas: unknown = JSON.parse(texto(checklist));
    if (!esRegistro(marcas)) return {};
    return Object.fromEntries(Object.entries(marcas).map(([clave, v]) => [clave, v === true]));
  } catch {
    return {};
  }
}

type Informe = Readonly<Fila<"sup_informe">>;

export interface InformePeriodo {
  informe: Informe | null;
  /** Las filas que sobran. */
  duplicados: string[];
  /** Los campos que no coincidían. */
  conflictos: string[];
}

/**
 * When rows differ, the long texts are joined so that none is lost, while a date or a path can
 * hold just one value.
 */
const MEMOS = ["calidad", "penalidades", "recomendacion"] as const;
const UNICOS = ["f_informe", "ruta"] as const;

/**
 * Compares as text, drops blanks and keeps the order of first appearance: "a", "", "b", "a" gives
 * "a", "b".
 */
const distintos = (valores: readonly unknown[]): string[] => [...new Set(valores.map(texto).filter(Boolean))];
const rotulo = (campo: string): string => fieldOf("sup_informe", campo)?.label ?? campo;

/**
 * The rows are sorted by ord and then by id, so the same rows merge in the same order on each
 * reading. This only reads; the merge reaches the database through guardarInformeSupervisor.
 */
export function informeDelPeriodo({ db }: Lectura, per: number): InformePeriodo {
  const filas = deCodigo(db.listado("sup_informe"), "per", per).toSorted(
    (a, b) => a.ord - b.ord || a.id.localeCompare(b.id),
  );
  const [primera, ...sobran] = filas;
  const duplicados = sobran.map(({ id }) => id);
  // A single row is returned as it stands, without rewriting its fields or adding an observation.
  if (!primera || sobran.length === 0) return { informe: primera ?? null, duplicados, conflictos: [] };

  const informe: { -readonly [C in keyof Informe]: Informe[C] } = { ...primera };
  const conflictos: string[] = [];
  for (const campo of UNICOS) {
    const valores = distintos(filas.map(fila => fila[campo]));
    // A row that leaves the field blank does not erase the value of another. With 2024-04-04 and
    // then 2024-04-05, the second is shown and both go into the conflict.
    if (valores.length > 0) Object.assign(informe, { [campo]: valores.at(-1) });
    if (valores.length > 1)
      conflictos.push(`${rotulo(campo)}: ${valores.map(valor => fechaPe(valor) || valor).join(" / ")}`);
  }
  for (const campo of MEMOS) {
    const valores = distintos(filas.map(fila => fila[campo]));
    if (valores.length > 0) informe[campo] = valores.join("\n\n");
  }
  const { marcas, discuerdan } = juntarMarcas(filas);
  if (Object.keys(marcas).length > 0) informe.checklist = JSON.stringify(marcas);
  if (discuerdan)
    conflictos.push(
      "Lista de control: había respuestas Sí y No para una misma comprobación; queda sin marcar para revisión",
    );
  const aviso =
    conflictos.length > 0
      ? [
          `Revisar: se conciliaron informes del mismo período con valores distintos. ${conflictos.join("; ")}. Se muestra el último valor registrado; los anteriores quedan conservados en esta observación.`,
        ]
      : [];
  // The notice becomes part of the observations, so it stays in the row when the merged report is
  // saved. With no text at all the field is null, not an empty string.
  informe.obs = [...distintos(filas.map(({ obs }) => obs)), ...aviso].join("\n\n") || null;
  return { informe, duplicados, conflictos };
}

/**
 * A mark survives only if no row denies it. With fotos true in one row and false in another, the
 * result is false and there is a disagreement; planos, true in one row and absent in the other,
 * stays true without one.
 */
function juntarMarcas(filas: readonly Informe[]): { marcas: Marcas; discuerdan: boolean } {
  const marcas: Record<string, boolean> = {};
  let discuerdan = false;
  for (const { checklist } of filas)
    for (const [clave, marcada] of Object.entries(marcasDelInforme(checklist))) {
      const previa = marcas[clave] ?? marcada;
      if (previa !== marcada) discuerdan = true;
      marcas[clave] = previa && marcada;
    }
  return { marcas, discuerdan };
}

/**
 * Accepts whole numbers from 1 to NP_MAX. Null, 0 and 1.5 are rejected with the same message.
 */
export function periodoDelInforme(per: unknown): number {
  const n = numero(per);
  if (n === null || !Number.isInteger(n) || n < 1 || n > NP_MAX)
    throw new ErrorUsuario("Elija un período válido para el informe.");
  return n;
}

/** Guarda esos campos sobre el informe del período, y de paso junta sus filas repetidas. */
export function guardarInformeSupervisor(
  sesion: ObraSesion,
  per: number,
  campos: Readonly<Record<string, unknown>>,
): void {
  periodoDelInforme(per);
  // The period comes from its own argument, so having it among the fields is refused, as is any
  // name that the sup_informe catalogue does not know.
  if (Object.keys(campos).some(campo => campo === "per" || !fieldOf("sup_informe", campo)))
    throw new ErrorUsuario("Revise los campos del informe que desea guardar.");
  const { informe, duplicados } = informeDelPeriodo(sesion, per);
  // The new fields go over the merged report, and per comes last so that it prevails. The merged
  // row keeps the id of the first one, and the ids of the repeated rows travel in the same batch,
  // so the merge and the clean-up are a single edit.
  sesion.editarLote(
    "sup_informe",
    [{ ...informe, ...campos, per }],
    duplicados,
    "Supervisor: informe del período",
  );
}
