// Quién emite un documento: el membrete, el logo y si se nombra el programa.
import { texto } from "../base/leer";
import { etiquetaIdFiscal } from "./internacional";

const PROGRAMA = "Marevia";
const SIN_MARCA = "EXPEDIENTE TÉCNICO";
const MAX_LOGO = 360_000;

type Obra = { readonly [C in "contratista" | "ruc" | "cliente"]?: unknown } | null | undefined;
interface OpcionesMembrete {
  empresaNombre?: unknown;
  empresaRuc?: unknown;
  incluirMarcaSoftware?: boolean;
  ocultarMarcaSoftware?: boolean;
  /** Lo que se escribe cuando no hay a quién nombrar y el programa no debe aparecer. */
  respaldoSinMarca?: string;
}
export type ConfigIdentidad = {
  readonly [C in
    | "empresaNombre"
    | "empresaRuc"
    | "empresaSub"
    | "empresaLogo"
    | "marcaSoftwareReportes"]?: unknown;
};
export interface IdentidadReporte {
  membrete: string;
  empresaSub: string;
  logoDataUri: string | null;
  ocultarMarcaSoftware: boolean;
}

function conIdFiscal(nombre: unknown, id: unknown): string {
  const [n, i] = [texto(nombre), texto(id)];
  return n && i && !n.includes(i) ? `${n} · ${etiquetaIdFiscal()} ${i}` : n;
}

const sinNombre = (oculta: boolean | undefined, respaldo?: string): string =>
  oculta ? texto(respaldo) || SIN_MARCA : PROGRAMA;

export function membreteDocumento(obra: Obra, opciones: OpcionesMembrete = {}): string {
  const { ocultarMarcaSoftware: oculta, incluirMarcaSoftware, respaldoSinMarca } = opciones;
  const base =
    conIdFiscal(opciones.empresaNombre, opciones.empresaRuc) ||
    conIdFiscal(obra?.contratista, obra?.ruc) ||
    texto(obra?.cliente);
  if (!base) return sinNombre(oculta, respaldoSinMarca);
  return incluirMarcaSoftware && !oculta ? `${base} · ${PROGRAMA}` : base;
}

/** El logo como data URI de mapa de bits, sin espacios; null si no lo es. */
export function validarLogoDataUri(valor: unknown): string | null {
  if (typeof valor !== "string") return null;
  const uri = valor.trim();
  if (uri.length > MAX_LOGO) return null;
  return /^data:image\/(png|jpeg|jpg|webp);base64,[A-Za-z0-9+/=\s]+$/i.test(uri)
    ? uri.replace(/\s+/g, "")
    : null;
}

export function resolverIdentidadReporte(
  config: ConfigIdentidad | null | undefined,
  obra: Obra,
  respaldoSinMarca = SIN_MARCA,
): IdentidadReporte {
  const incluirMarcaSoftware = config?.marcaSoftwareReportes === true;
  const ocultarMarcaSoftware = !incluirMarcaSoftware;
  return {
    membrete: membreteDocumento(obra, {
      empresaNombre: config?.empresaNombre,
      empresaRuc: config?.empresaRuc,
      incluirMarcaSoftware,
      ocultarMarcaSoftware,
      respaldoSinMarca,
    }),
    empresaSub: texto(config?.empresaSub),
    logoDataUri: validarLogoDataUri(config?.empresaLogo),
    ocultarMarcaSoftware,
  };
}

/** La identidad según los ajustes del programa en marcha. */
export const identidadDeApp = (
  app: { readonly ent?: { readonly config?: ConfigIdentidad } },
  obra: Obra,
  respaldoSinMarca?: string,
): IdentidadReporte => resolverIdentidadReporte(app.ent?.config, obra, respaldoSinMarca);

/** Código del pie de página de una hoja de cálculo; allí un "&" suelto empieza una orden. */
export function pieExcel(membrete: string, ocultarMarcaSoftware = false): string {
  const izquierda = texto(membrete) || sinNombre(ocultarMarcaSoftware);
  return `&L${izquierda.replaceAll("&", "&&")}&RPágina &P de &N`;
}
