// Avisos breves sobre el área de trabajo y las palabras con que la página dice las cosas.

import type { TipoAviso } from "../../common/ipc";
import { type Aviso, fijarEstado, leerEstado, quitarAviso } from "./estado";

/** Milisegundos en pantalla. */
export const DURACION_AVISO: Readonly<Record<TipoAviso, number>> = {
  ok: 3500,
  info: 3500,
  aviso: 6000,
  error: 20000,
};
const DURACION_OTRO = 4500;
const MAX_AVISOS = 3;

let ultimoId = 0;
const nuevoNumero = () => ++ultimoId;

const esLeve = ({ tipo }: Aviso) => tipo === "ok" || tipo === "info";

function reunir(avisos: readonly Aviso[], id: number): Aviso {
  const resumen = avisos.flatMap(aviso => aviso.resumen ?? aviso).filter(aviso => !esLeve(aviso));
  const lineas = resumen.map(({ texto, detalle }) =>
    detalle ? `• ${texto} — ${detalle.replace(/\s*\n\s*/g, "; ")}` : `• ${texto}`,
  );
  return {
    id,
    tipo: resumen.some(({ tipo }) => tipo === "error") ? "error" : "aviso",
    texto: `${resumen.length} avisos anteriores`,
    detalle: lineas.join("\n"),
    resumen,
  };
}

/** Añade un aviso sin pasar del máximo: primero se van los leves; los demás se reúnen, no se pierden. */
export function compactarAvisos(
  lista: readonly Aviso[],
  nuevo: Aviso,
  max: number = MAX_AVISOS,
  nuevoId: () => number = nuevoNumero,
): Aviso[] {
  const avisos = [...lista, nuevo];
  while (avisos.length > Math.max(1, max)) {
    const leve = avisos.findIndex(aviso => aviso !== nuevo && esLeve(aviso));
    if (leve >= 0) avisos.splice(leve, 1);
    else avisos.splice(0, 2, reunir(avisos.slice(0, 2), nuevoId()));
  }
  return avisos;
}

const dicenLoMismo = (a: string, b: string) => a === b || a.endsWith(`: ${b}`) || b.endsWith(`: ${a}`);

const caduca = ({ id }: Aviso, duracion: number) => setTimeout(quitarAviso, duracion, id);

export function mostrarAviso(tipo: TipoAviso, texto: string, detalle?: string, duracion?: number): void {
  const nuevo: Aviso = { id: 0, tipo, texto: textoPantalla(texto) };
  if (detalle) nuevo.detalle = textoPantalla(detalle);
  const anteriores = leerEstado().avisos;
  if (anteriores.some(aviso => dicenLoMismo(aviso.texto, nuevo.texto))) return;
  nuevo.id = nuevoNumero();
  const avisos = compactarAvisos(anteriores, nuevo);
  fijarEstado({ avisos });
  for (const aviso of avisos) {
    if (aviso === nuevo) caduca(aviso, duracion ?? DURACION_AVISO[tipo] ?? DURACION_OTRO);
    else if (!anteriores.includes(aviso)) caduca(aviso, DURACION_AVISO[aviso.tipo]);
  }
}

const CLASES_ESTADO: readonly (readonly [RegExp, string])[] = [
  [/^(?:OK|Íntegro|Coincide con Partidas|LISTO PARA CERRAR)$|^Conciliado/, "est-ok"],
  [/^(?:REVISAR|Sin aprobación)$|^(?:Revisar|Pendiente|NO DISPONIBLE)/, "est-rev"],
  [/^(?:Alterado|#N\/A)$|^Error/, "est-err"],
  [/^Cerrado$/, "est-cerrado"],
  [/^Informativo$/, "est-info"],
];

/** Clase que da color a un texto de estado; ninguna si el texto no es un estado. */
export const claseEstado = (texto: unknown): string | undefined =>
  typeof texto === "string" ? CLASES_ESTADO.find(([forma]) => forma.test(texto))?.[1] : undefined;

const SIGLAS = new Set("IGV CD SPI CPI IU APU K GG N° INEI DS PDF OK REABRIR N/A #N/A".split(" "));

/** Pasa a minúsculas las palabras en mayúsculas con que empieza un rótulo; las siglas quedan. */
export function suavizarMayusculas(texto: unknown): string {
  if (typeof texto !== "string") return "";
  const trozos = texto.split(/(\s+)/);
  let primera = true;
  for (const [i, palabra] of trozos.entries()) {
    if (palabra === "" || /^\s/.test(palabra)) continue;
    if (palabra === "·" || /[a-záéíóúñ]/.test(palabra)) break;
    const cierra = palabra.endsWith(":");
    const nucleo = cierra ? palabra.slice(0, -1) : palabra;
    if (!SIGLAS.has(nucleo) && !/\d/.test(nucleo) && /[A-ZÁÉÍÓÚÑ]{2}/.test(nucleo)) {
      const suave = nucleo.toLocaleLowerCase("es");
      trozos[i] =
        (primera ? suave.charAt(0).toLocaleUpperCase("es") + suave.slice(1) : suave) + (cierra ? ":" : "");
    }
    primera = false;
    if (cierra) break;
  }
  return trozos.join("");
}

// El motor habla de hojas y celdas; la pantalla, de pantallas y campos.
const VOCABULARIO: readonly (readonly [RegExp, string])[] = [
  [/definidas para esta celda/g, "definidas para este campo"],
  [/en la celda de la derecha/g, "en la regla de períodos"],
  [/la hoja (?=\w)/g, "la pantalla "],
  [/Detalle cierres/g, "Detalle de cierres"],
  [/\s+\(¿se ordenó la hoja\?\)/g, ""],
];

export function textoPantalla(texto: unknown): string {
  if (texto === null || texto === undefined) return "";
  return VOCABULARIO.reduce((dicho, [forma, cambio]) => dicho.replace(forma, cambio), String(texto));
}
