// Con qué programa se compara la obra: el de la versión aprobada, o uno que cambió después y nadie aprobó.
import type { ResultadoMotor } from "@marevia/engine/tipos";
import { memorizar } from "@marevia/shared/base/memorizar";
import { r2 } from "@marevia/shared/base/round";
import type { Fila } from "@marevia/shared/catalogo";
import { actualizaElPrograma } from "@marevia/shared/cierres/versiones-programa";
import { f2 } from "@marevia/shared/texto/formato-num";
import { type Lectura, numero, texto } from "../filas";
import { cierresCerrados } from "../periodos-cerrados";
import {
  claveTramos,
  elegirVigentes,
  leerSnapshot,
  type VersionPrograma,
  versionesVigentes,
} from "./programa-versiones";

/** Ordenar miles de tramos cuesta: se repite solo si cambia el programa o una versión. */
const buscar = memorizar(
  (
    programa: readonly Readonly<Fila<"programa">>[],
    versiones: readonly VersionPrograma[],
  ): VersionPrograma | null => {
    const { vigente } = elegirVigentes(versiones);
    const guardado = vigente && leerSnapshot(vigente);
    const actual = programa.filter(({ par }) => texto(par));
    return guardado && claveTramos(guardado.tramos) === claveTramos(actual) ? vigente : null;
  },
);

/** La versión aprobada que tiene el programa de hoy; null si nadie aprobó el que tiene. */
export const versionEnUso = ({ db }: Lectura): VersionPrograma | null =>
  buscar(db.listado("programa"), db.listado("programa_version"));

/** Como lo nombran los papeles, con el detalle de la versión que cada uno agrega. */
export function nombreDelPrograma(sesion: Lectura, detalle = (_: VersionPrograma) => ""): string {
  const version = versionEnUso(sesion);
  return version
    ? `${version.cod} · ${version.tipo}${detalle(version)}`
    : cambiosSinAprobar(sesion) || "Programa vigente sin versión aprobada registrada";
}

/** Vacío si el programa de hoy es el aprobado, o si no hay ninguno. */
export const cambiosSinAprobar = (sesion: Lectura): string =>
  versionesVigentes(sesion).vigente && !versionEnUso(sesion) ? programaComparado(sesion) : "";

/** Con qué se compara lo valorizado, en pocas palabras. */
export function programaComparado(sesion: Lectura): string {
  const version = versionEnUso(sesion);
  if (version) return `Programa ${version.cod}`;
  const { vigente } = versionesVigentes(sesion);
  const borrador = sesion.db.listado("programa_version").findLast(actualizaElPrograma);
  if (!vigente) return `Programa sin versión aprobada${borrador ? ` (${borrador.cod}, en borrador)` : ""}`;
  return borrador
    ? `Programa en borrador (${borrador.cod}), no el aprobado (${vigente.cod})`
    : `Programa con cambios sin aprobar desde ${vigente.cod}`;
}

/** Al cerrar, lo programado del mes queda fijo: conviene saber antes que no es lo aprobado. */
export function avisosDelPrograma(sesion: Lectura, r: ResultadoMotor): string[] {
  const per = numero(r.config.corte);
  const { vigente } = versionesVigentes(sesion);
  if (per === null || !vigente || versionEnUso(sesion) || cierresCerrados(sesion).has(per)) return [];
  const [deHoy, aprobado] = [r.calendario[per - 1]?.cdp, leerSnapshot(vigente)?.cd[per - 1]].map(cd =>
    r2(numero(cd) ?? 0),
  );
  if (deHoy === aprobado) return [];
  return [
    `${programaComparado(sesion)}: el período se cierra con ${f2(deHoy)} programados, y la versión aprobada ${vigente.cod} tiene ${f2(aprobado)}`,
  ];
}
