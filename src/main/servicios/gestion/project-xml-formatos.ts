// Lo que el XML de MS Project escribe con números: duraciones, horas, enlaces y restricciones.
import { ErrorUsuario } from "@marevia/shared/base/errores";
import type { ConfigGestion, Turno } from "@marevia/shared/gestion/modelo";

export const ESPACIO_XML = "http://schemas.microsoft.com/project";

/** Delante de los campos propios que viajan en las notas de una tarea. */
export const MARCA_PROPIA = "MAREVIA_META:";
export const MARCA_NEUTRA = "OBRA_META:";

/** Por su número en el archivo. */
export const TIPOS_ENLACE = ["FF", "FC", "CF", "CC"] as const;

/** Solo se admiten las que este cronograma también tiene. */
export const LO_ANTES_POSIBLE = 0;
export const DEBE_COMENZAR = 2;
export const NO_ANTES_DE = 4;
export const OTRAS_RESTRICCIONES: Readonly<Record<number, string>> = {
  1: "lo más tarde posible",
  2: "debe comenzar el",
  3: "debe finalizar el",
  5: "no comenzar después del",
  6: "no finalizar antes del",
  7: "no finalizar después del",
};

export type ClaseDuracion = "laborable" | "estimada" | "transcurrida";
const CLASES: Readonly<Record<ClaseDuracion, readonly number[]>> = {
  laborable: [3, 5, 7, 9, 11, 19, 21],
  estimada: [35, 37, 39, 41, 43, 51, 53],
  transcurrida: [4, 6, 8, 10, 12, 20, 36, 38, 40, 42, 44, 52],
};
export const claseDuracion = (formato: number): ClaseDuracion | undefined =>
  (Object.keys(CLASES) as ClaseDuracion[]).find(clase => CLASES[clase].includes(formato));

// ——— Duraciones ———

/** Días laborables como duración ISO 8601. */
export function escribirDur(dias: number, horasDia: number): string {
  const minutos = Math.round(dias * horasDia * 60);
  return `PT${Math.floor(minutos / 60)}H${minutos % 60}M0S`;
}

const DURACION = /^P(?:(\d+)D)?(?:T(?:(\d+)H)?(?:(\d+)M)?(?:(\d+(?:\.\d+)?)S)?)?$/;

/** En días laborables. De lo que Project calcula trae también segundos. */
export function leerDur(texto: string, horasDia: number): number {
  const partes = DURACION.exec(texto);
  if (!partes) throw new ErrorUsuario("Duración XML no admitida: se requiere precisión de minutos.");
  const [dias, horas, minutos, segundos] = partes.slice(1).map(parte => Number(parte ?? 0));
  return (dias! * 1440 + horas! * 60 + minutos! + segundos! / 60) / (horasDia * 60);
}

// ——— Horas ———

const DESDE_LAS_OCHO = 480;

export const turnosDe = ({ turnos }: ConfigGestion, horasDia: number): readonly Turno[] =>
  turnos ?? [{ desde: DESDE_LAS_OCHO, hasta: DESDE_LAS_OCHO + horasDia * 60 }];

const dos = (n: number): string => String(n).padStart(2, "0");
export const escribirHora = (minuto: number): string =>
  `${dos(Math.floor(minuto / 60))}:${dos(minuto % 60)}:00`;

/** El reloj tras esos minutos de trabajo. Un fin al terminar un turno es de ese turno, no del siguiente. */
export function horaDeMinuto(minuto: number, turnos: readonly Turno[], esFin = false): string {
  let resto = minuto;
  for (const { desde, hasta } of turnos) {
    const largo = hasta - desde;
    if (resto < largo || (esFin && resto === largo)) return escribirHora(desde + resto);
    resto -= largo;
  }
  return escribirHora(turnos.at(-1)!.hasta);
}

/** Minutos desde la medianoche. */
export function leerHora(texto: string): number {
  const [, hora, minuto] = /^(\d{2}):(\d{2})(?::\d{2})?$/.exec(texto) ?? [];
  if (hora === undefined || Number(hora) > 24 || Number(minuto) > 59) {
    throw new ErrorUsuario("Hora de calendario no válida.");
  }
  return Number(hora) * 60 + Number(minuto);
}

/** Los minutos trabajados antes de esa hora, caiga donde caiga. */
export const minutosAntesDe = (hora: number, turnos: readonly Turno[]): number =>
  turnos.reduce((total, { desde, hasta }) => total + Math.max(0, Math.min(hora, hasta) - desde), 0);

/** Los mismos, de una hora que tiene que ser de trabajo. */
export function minutoDeHora(texto: string, turnos: readonly Turno[]): number {
  const hora = leerHora(texto);
  if (!turnos.some(({ desde, hasta }) => hora >= desde && hora <= hasta)) {
    throw new ErrorUsuario("Una hora de tarea cae fuera del calendario admitido.");
  }
  return minutosAntesDe(hora, turnos);
}
