// Metrados traídos de otra planilla u otra obra: se leen una vez, se revisan y se aplican en un solo paso.
import { randomUUID } from "node:crypto";
import { ErrorUsuario } from "@marevia/shared/base/errores";
import { detectarEncabezado, type EncabezadoDetectado } from "@marevia/shared/metrados/metrados-importar";
import type { Adelantar } from "../../db/filas/obra-db";
import type { MotorSql } from "../../db/filas/sqlite";
import type { ObraSesion } from "../../db/sesion";
import type { Pedido } from "../operaciones";
import { armarObra, armarPlanilla } from "./importar-metrados-aplicar";
import type { ResultadoImportacion } from "./importar-metrados-edicion";
import { type FuenteImportacion, leerArchivo, leerPegado } from "./importar-metrados-leer";
import { type PartidaDeObraImportada, revisarObra, revisarPlanilla } from "./importar-metrados-revisar";

/**
 * Reads a takeoff source once and serves the review and apply steps from that stored copy. `leer`
 * parses a file or pasted text, files the result under the session with a fresh token and returns
 * what can be imported. `revisar` and `aplicar` must send that token back, so neither opens the
 * file again. A source is either a whole project or a spreadsheet, and its `tipo` picks the
 * matching review and build functions.
 */
interface HojaOfrecida {
  readonly nombre: string;
  readonly filas: number;
  readonly encabezado: EncabezadoDetectado | null;
}
export type LecturaImportacion = { readonly token: string; readonly nombre: string } & (
  | {
      readonly tipo: "planilla";
      readonly hojas: readonly HojaOfrecida[];
      readonly hoja: string;
      readonly encabezado: EncabezadoDetectado | null;
      readonly aviso: string | null;
    }
  | { readonly tipo: "obra"; readonly partidas: readonly PartidaDeObraImportada[] }
);

/** Lo último leído para cada obra abierta. */
const fuentes = new WeakMap<ObraSesion, { token: string; fuente: FuenteImportacion }>();

/**
 * A session holds one source at a time, so a second read makes the token of the first one fail
 * here instead of applying rows the user did not review.
 */
function fuenteDe(sesion: ObraSesion, { token }: Pedido): FuenteImportacion {
  const guardada = fuentes.get(sesion);
  if (!guardada || guardada.token !== token)
    throw new ErrorUsuario("Vuelva a elegir el archivo que quiere importar.");
  return guardada.fuente;
}

export async function leer(
  sesion: ObraSesion,
  SQL: MotorSql,
  origen: { texto?: string; ruta?: string; subp?: unknown },
): Promise<LecturaImportacion> {
  const fuente =
    origen.texto === undefined ? await leerArchivo(SQL, origen.ruta ?? "") : leerPegado(origen.texto);
  const token = randomUUID();
  fuentes.set(sesion, { token, fuente });
  const { nombre } = fuente;
  if (fuente.tipo === "obra")
    return { token, tipo: "obra", nombre, partidas: revisarObra(sesion, fuente, origen.subp) };

  const hojas = fuente.hojas.map(({ nombre, filas }) => ({
    nombre,
    filas: filas.length,
    encabezado: detectarEncabezado(filas),
  }));
  // The first sheet with a detected header is preselected; when none has one, the first sheet is
  // offered with a null header. This needs at least one sheet in the source.
  const { nombre: hoja, encabezado } = hojas.find(({ encabezado }) => encabezado !== null) ?? hojas[0]!;
  const cortadas = fuente.hojas.flatMap(({ nombre, cortada }) => (cortada ? nombre : []));
  const aviso =
    cortadas.length > 0
      ? `Solo se leyeron las primeras 20,000 filas de ${cortadas.join(", ")}: divida la planilla para importar el resto.`
      : null;
  return { token, tipo: "planilla", nombre, hojas, hoja, encabezado, aviso };
}

export function revisar(sesion: ObraSesion, datos: Pedido) {
  const fuente = fuenteDe(sesion, datos);
  return fuente.tipo === "obra"
    ? { tipo: fuente.tipo, partidas: revisarObra(sesion, fuente, datos.subp) }
    : revisarPlanilla(sesion, fuente, datos);
}

export async function aplicar(
  sesion: ObraSesion,
  datos: Pedido,
  adelantar?: Adelantar,
): Promise<ResultadoImportacion> {
  const fuente = fuenteDe(sesion, datos);
  // Filled in by `armar`, so it is only set once `editarVariasAparte` has called that function. If
  // it were called more than once, the last result would be the one returned.
  let resultado!: ResultadoImportacion;
  const armar = () => {
    const armada =
      fuente.tipo === "obra" ? armarObra(sesion, fuente, datos) : armarPlanilla(sesion, fuente, datos);
    resultado = armada.resultado;
    return armada.pasos;
  };
  await sesion.editarVariasAparte(`Importar metrados de ${fuente.nombre}`, armar, adelantar);
  return resultado;
}
