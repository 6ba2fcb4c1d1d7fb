// Los textos del motor, con las palabras y los colores de la página.

import { esErrorMotor } from "@marevia/shared/texto/valor-motivo";

const CLASES_ESTADO: readonly (readonly [RegExp, string])[] = [
  [/^(?:OK|Íntegro|Coincide con Partidas|LISTO PARA CERRAR)$|^Conciliado/, "est-ok"],
  [/^(?:REVISAR|Sin aprobación)$|^(?:Revisar|Pendiente|Vencido|NO DISPONIBLE)/, "est-rev"],
  [/^(?:Alterado|#N\/A)$|^Error/, "est-err"],
  [/^Cerrado$/, "est-cerrado"],
  [/^Informativo$/, "est-info"],
];

/** Clase que da color a un texto de estado; ninguna si el texto no es un estado. */
export const claseEstado = (texto: unknown): string | undefined =>
  typeof texto === "string" ? CLASES_ESTADO.find(([forma]) => forma.test(texto))?.[1] : undefined;

export const capitalizar = (texto: string): string =>
  texto.charAt(0).toLocaleUpperCase("es") + texto.slice(1).toLocaleLowerCase("es");

const SIGLAS = new Set(
  "IGV CD SPI CPI ISP ITE PPC CNC IU APU K GG N° INEI DS PDF OK REABRIR N/A #N/A".split(" "),
);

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
      trozos[i] = (primera ? capitalizar(nucleo) : nucleo.toLocaleLowerCase("es")) + (cierra ? ":" : "");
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
  // Las hojas llevan mayúscula; «la hoja metálica» es de quien la escribió.
  [/la hoja (?=[A-Z])/g, "la pantalla "],
  [/Detalle cierres/g, "Detalle de cierres"],
  [/\s+\(¿se ordenó la hoja\?\)/g, ""],
];

/** Lo que el motor no pudo escribir no se lee. */
export const textoPantalla = (texto: unknown): string =>
  esErrorMotor(texto)
    ? ""
    : VOCABULARIO.reduce((dicho, [forma, cambio]) => dicho.replace(forma, cambio), String(texto ?? ""));
