// Lo que dice el código de un insumo de S10. Según la versión, el índice unificado va en sus dos primeras cifras,
// detrás de un prefijo que dice la clase de insumo, o no va.

import { normaliza } from "@marevia/shared/base/leer";
import { LISTAS } from "@marevia/shared/catalogo";
import { CATALOGO_IU_1992, CATALOGO_IU_2025 } from "@marevia/shared/indices/iu";

const ESQUEMAS = ["clasico", "prefijado", "sin_indice"] as const;
export type EsquemaCodigosS10 = (typeof ESQUEMAS)[number];
export const esEsquema = (valor: unknown): valor is EsquemaCodigosS10 =>
  ESQUEMAS.some(esquema => esquema === valor);
export type TipoRecurso = (typeof LISTAS.tipoRecurso)[number];
export type Especialidad = (typeof LISTAS.especialidad)[number];

export interface MuestraCodigoS10 {
  cod: string;
  und: string;
  seccion: string;
  /** En cuántas líneas está; una, si no se dice. */
  veces?: number;
}

const IUS_INEI: ReadonlySet<string> = new Set([...CATALOGO_IU_2025, ...CATALOGO_IU_1992].map(([cod]) => cod));

// ——— Clase de recurso ———

const POR_SECCION: readonly (readonly [RegExp, TipoRecurso])[] = [
  [/mano de obra/i, "Mano de obra"],
  [/material/i, "Material"],
  [/equipo/i, "Equipo"],
  [/subcontrat|subpartid/i, "Subcontrato"],
];

/** Cada regla mira el código y la unidad juntos: "470101 hh". */
const POR_CODIGO: Readonly<Record<EsquemaCodigosS10, readonly (readonly [RegExp, TipoRecurso])[]>> = {
  clasico: [
    [/^47|^\S* hh$/i, "Mano de obra"],
    [/^(48|49|37)|^\S* hm$/i, "Equipo"],
    [/^93\S* (glb|und|ser|srv)$/i, "Subcontrato"],
  ],
  prefijado: [
    [/^01/, "Mano de obra"],
    [/^03/, "Equipo"],
    [/^(04|9)/, "Subcontrato"],
  ],
  sin_indice: [
    [/^01|^\S* hh$/i, "Mano de obra"],
    [/^03|^\S* hm$/i, "Equipo"],
    [/^(04|9)/, "Subcontrato"],
  ],
};

export function tipoDesdeSeccionOCodigo(
  seccion: string,
  cod: string,
  und: string,
  esquema: EsquemaCodigosS10,
): TipoRecurso {
  if (/^\s*%MO\s*$/i.test(und)) return "Equipo";
  const codigo = `${cod.replace(/\s/g, "")} ${und.trim()}`;
  const regla =
    POR_SECCION.find(([dice]) => dice.test(seccion)) ?? POR_CODIGO[esquema].find(([es]) => es.test(codigo));
  return regla?.[1] ?? "Material";
}

// ——— Índice unificado ———

export function extraerIuDesdeCodigoS10(
  cod: string,
  ius: ReadonlySet<string> | null | undefined,
  esquema: EsquemaCodigosS10,
): string | null {
  if (esquema === "sin_indice") return null;
  const codigo = cod.trim();
  const conPrefijo = esquema === "prefijado" && /^0[1-4]/.test(codigo);
  const [, iu] = (conPrefijo ? /^0[1-4](\d\d)\d{4,14}$/ : /^(\d\d)\d{4,8}$/).exec(codigo) ?? [];
  return iu && validos(ius).has(iu) ? iu : null;
}

const validos = (ius: ReadonlySet<string> | null | undefined): ReadonlySet<string> =>
  ius?.size ? ius : IUS_INEI;

// ——— Esquema ———

const sinSubpartidas = (muestras: readonly MuestraCodigoS10[]): MuestraCodigoS10[] =>
  muestras
    .map(({ cod, und, seccion, veces }) => ({
      veces,
      cod: cod.trim(),
      und: und.trim().toLowerCase(),
      seccion: seccion.toLowerCase(),
    }))
    .filter(({ seccion }) => !seccion.includes("subpartid"));
const utiles = (muestras: readonly MuestraCodigoS10[]): MuestraCodigoS10[] =>
  sinSubpartidas(muestras).filter(({ cod }) => /^\d{6,16}$/.test(cod));

/** Todos los códigos admiten las dos lecturas: lo tiene que decir el usuario. */
export function esquemaS10Ambiguo(muestras: readonly MuestraCodigoS10[]): boolean {
  const suyas = utiles(muestras);
  return (
    suyas.length > 0 &&
    suyas.every(
      ({ cod, und, seccion }) =>
        /^0[1-4]\d{8}$/.test(cod) && !/^(hh|hm|%mo)$/.test(und) && !/mano de obra|equipo/.test(seccion),
    )
  );
}

interface Voto {
  esquema: Exclude<EsquemaCodigosS10, "sin_indice">;
  peso: number;
}

/** Por la unidad y la sección de una línea, cómo empieza su código en cada esquema. */
const CLASES: readonly { es: RegExp; prefijado: RegExp; clasico: RegExp; peso: number }[] = [
  { es: /^hh\||mano de obra/, prefijado: /^0147\d{6}/, clasico: /^47\d{4,8}$/, peso: 5 },
  { es: /^%mo\|/, prefijado: /^0337\d{6}/, clasico: /^37\d{4,8}$/, peso: 5 },
  { es: /^hm\||equipo/, prefijado: /^03(48|49|37)\d{6}/, clasico: /^(48|49)\d{4,8}$/, peso: 3 },
];

/** La mano de obra es siempre el índice 47: si casi ninguno de sus códigos lo dice, los demás no dicen el suyo. */
function dicenSuIndice(muestras: readonly MuestraCodigoS10[]): boolean {
  const suyas = sinSubpartidas(muestras);
  // Sin mano de obra, lo dicen las herramientas o los equipos.
  const clase = CLASES.find(({ es }) => suyas.some(({ und, seccion }) => es.test(`${und}|${seccion}`)));
  if (!clase) return true;
  let aFavor = 0;
  for (const { cod, und, seccion, veces = 1 } of suyas)
    if (clase.es.test(`${und}|${seccion}`))
      aFavor += clase.prefijado.test(cod) || clase.clasico.test(cod) ? veces : -veces;
  return aFavor >= 0;
}

function votoDe({ cod, und, seccion }: MuestraCodigoS10, ius: ReadonlySet<string>): Voto | null {
  const clase = CLASES.find(({ es }) => es.test(`${und}|${seccion}`));
  if (clase) {
    if (clase.prefijado.test(cod)) return { esquema: "prefijado", peso: clase.peso };
    return clase.clasico.test(cod) ? { esquema: "clasico", peso: clase.peso } : null;
  }
  const conPrefijo = /^0[1-4]/.test(cod);
  const empiezaConIu = ius.has(cod.slice(0, 2));
  if (!conPrefijo && cod.length <= 10 && empiezaConIu) return { esquema: "clasico", peso: 2 };
  if (conPrefijo && cod.length >= 10 && ius.has(cod.slice(2, 4))) return { esquema: "prefijado", peso: 1 };
  return cod.length <= 8 && empiezaConIu ? { esquema: "clasico", peso: 1 } : null;
}

export function detectarEsquemaCodigosS10(
  muestras: readonly MuestraCodigoS10[],
  ius?: ReadonlySet<string> | null,
): EsquemaCodigosS10 {
  if (!dicenSuIndice(muestras)) return "sin_indice";
  const votos = { clasico: 0, prefijado: 0 };
  for (const muestra of utiles(muestras)) {
    const voto = votoDe(muestra, validos(ius));
    if (voto) votos[voto.esquema] += voto.peso * (muestra.veces ?? 1);
  }
  return votos.clasico > votos.prefijado ? "clasico" : "prefijado";
}

// ——— Títulos ———

/** Por cómo se nombra el capítulo, el lugar de su especialidad en la lista. */
const ESPECIALIDADES: readonly RegExp[] = [
  /provisional|seguridad|salud/,
  /estructura/,
  /arquitectura/,
  /sanitaria/,
  /electrica|mecanica/,
  /comunicacion/,
  /gas/,
];

export function especialidadDeTitulo(desc: string): Especialidad | null {
  const titulo = normaliza(desc);
  return LISTAS.especialidad[ESPECIALIDADES.findIndex(nombre => nombre.test(titulo))] ?? null;
}
