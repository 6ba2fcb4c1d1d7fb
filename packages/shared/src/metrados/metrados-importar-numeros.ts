// Números de una planilla ajena, donde la coma y el punto pueden separar los decimales o los miles.

/** Una celda leída; null si está vacía. */
export type Celda = string | number | null;
export type Tabla = readonly (readonly Celda[])[];
/** Qué separa los decimales. */
export type EstiloDecimal = "coma" | "punto";

const SEPARADOR: Readonly<Record<EstiloDecimal, string>> = { coma: ",", punto: "." };
const CON_MILES: Readonly<Record<string, RegExp>> = {
  ",": /^-?[1-9]\d{0,2}(?:,\d{3})+$/,
  ".": /^-?[1-9]\d{0,2}(?:\.\d{3})+$/,
};

/** El texto con punto decimal y sin miles; null si los separadores no cuadran. */
function conPuntoDecimal(t: string, estilo: EstiloDecimal | null): string | null {
  const [coma, punto] = [t.lastIndexOf(","), t.lastIndexOf(".")];
  if (coma >= 0 && punto >= 0) {
    const [decimal, miles] = coma > punto ? [",", "."] : [".", ","];
    const [entero = "", fraccion = "", ...sobra] = t.split(decimal!);
    if (sobra.length > 0 || !CON_MILES[miles!]!.test(entero)) return null;
    return `${entero.replaceAll(miles!, "")}.${fraccion}`;
  }
  const separador = coma >= 0 ? "," : ".";
  const agrupa = CON_MILES[separador]!.test(t);
  const unoSolo = t.indexOf(separador) === t.lastIndexOf(separador);
  if (!unoSolo && !agrupa) return null;
  const sonMiles = !unoSolo || (agrupa && estilo !== null && SEPARADOR[estilo] !== separador);
  return sonMiles ? t.replaceAll(separador, "") : t.replace(separador, ".");
}

/** El número de una celda. "1,250" depende del estilo de la planilla; sin él, es 1.25. */
export function leerNumero(celda: Celda | undefined, estilo: EstiloDecimal | null = null): number | null {
  if (typeof celda === "number") return Number.isFinite(celda) ? celda : null;
  const escrito = (celda ?? "").replace(/\s/g, "").replace(/[−–]/g, "-");
  const entreParentesis = /^\((.*)\)$/.exec(escrito)?.[1];
  const t = conPuntoDecimal(entreParentesis ?? escrito, estilo);
  if (t === null || !/^-?(?:\d+\.?\d*|\.\d+)$/.test(t)) return null;
  return entreParentesis === undefined || Number(t) === 0 ? Number(t) : -Number(t);
}

const votosDe = (decimal: string, miles: string) => ({
  seguros: new RegExp(
    `^(?:\\d+${decimal}(?:\\d{1,2}|\\d{4,})|0${decimal}\\d+|\\d{1,3}(?:${miles}\\d{3})+${decimal}\\d+)$`,
  ),
  dudosos: new RegExp(`^[1-9]\\d{0,2}${decimal}\\d{3}$`),
});
const VOTOS = { coma: votosDe(",", "\\."), punto: votosDe("\\.", ",") };

/** El estilo de la mayoría de los textos; null si empatan. `dudosos`: cuánto cuenta uno como «1,250». */
export function estiloDecimal(celdas: Iterable<Celda>, dudosos = 0.5): EstiloDecimal | null {
  let comas = 0;
  for (const celda of celdas) {
    if (typeof celda !== "string") continue;
    const t = celda
      .replace(/\s/g, "")
      .replace(/^[(−–-]+/, "")
      .replace(/\)$/, "");
    if (VOTOS.coma.seguros.test(t)) comas += 1;
    else if (VOTOS.punto.seguros.test(t)) comas -= 1;
    else if (VOTOS.coma.dudosos.test(t)) comas += dudosos;
    else if (VOTOS.punto.dudosos.test(t)) comas -= dudosos;
  }
  return comas === 0 ? null : comas > 0 ? "coma" : "punto";
}
