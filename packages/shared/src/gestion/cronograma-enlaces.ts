// Las predecesoras de una actividad: el texto que escribe el usuario y los enlaces que dice.
import { ErrorUsuario } from "../base/errores";
import { memorizar } from "../base/memorizar";
import type { DocumentoGestion } from "./modelo";
import { normalizarCodigo } from "./modelo-codigos";
import type { ActividadGestion } from "./modelo-tablas";

export type TipoEnlace = "FC" | "CC" | "FF" | "CF";
export interface EnlacePredecesora {
  readonly id: string;
  readonly tipo: TipoEnlace;
  /**
   * May be negative, which brings the link forward instead of delaying it.
   */
  readonly demora: number;
  readonly unidad: "d" | "h";
}

/** Una entrada que se lee como el código de una actividad o como el de otra con desfase. */
export interface PredecesoraAmbigua {
  actividad: string;
  codigo: string;
  /** Posición entre las comas del texto. */
  indice: number;
  texto: string;
  comoCodigo: { id: string; codigo: string };
  comoDesfase: { id: string; codigo: string } & Omit<EnlacePredecesora, "id">;
  reemplazoCodigo: string;
  reemplazoDesfase: string;
}

type Actividades = readonly ActividadGestion[];
/**
 * With neither field filled, nothing matched; `varias` is set only when two or more codes read the
 * same and none is exact.
 */
interface Hallazgo {
  fila?: ActividadGestion;
  varias?: Actividades;
}

/**
 * Compared with the bare number, so it allows 1500 days as well as 1500 hours.
 */
const MAX_DESFASE = 1500;

export const esResumen = ({ resumen }: Pick<ActividadGestion, "resumen">): boolean => resumen === true;

/** Busca una actividad por su código exacto o, si es la única, por uno que se lee igual. */
export const resolverCodigo = memorizar((actividades: Actividades): ((codigo: string) => Hallazgo) => {
  const exactas = new Map<string, ActividadGestion>();
  const porClave = new Map<string, ActividadGestion[]>();
  for (const a of actividades) {
    // If a code is repeated, the first activity holding it answers the exact search.
    if (!exactas.has(a.codigo)) exactas.set(a.codigo, a);
    const clave = normalizarCodigo(a.codigo);
    const iguales = porClave.get(clave);
    if (iguales) iguales.push(a);
    else porClave.set(clave, [a]);
  }
  return codigo => {
    const exacta = exactas.get(codigo);
    if (exacta) return { fila: exacta };
    const iguales = porClave.get(normalizarCodigo(codigo)) ?? [];
    return iguales.length > 1 ? { varias: iguales } : { fila: iguales[0] };
  };
});

/**
 * The code is matched lazily and may itself contain dots and hyphens, so "A-1" reads as the code A
 * with an offset of -1. That is why callers also try the whole entry as a code.
 */
const FORMA = /^([\w.-]+?)(?::(FC|CC|FF|CF))?(?:([+-]\d+(?:\.\d+)?)([dh])?)?$/i;

function leerEnlace(entrada: string) {
  // Spaces and invisible characters go before matching, and NFKC turns full-width characters into
  // plain ones: "A01 : fc + 2 d" is read as "A01:fc+2d".
  const junta = entrada.normalize("NFKC").replace(/[\s\u200B-\u200D\u2060\uFEFF]/g, "");
  const partes = FORMA.exec(junta);
  if (!partes) return null;
  const [, codigo, tipo = "FC", demora, unidad = "d"] = partes;
  return {
    codigo: codigo!,
    tipo: tipo.toUpperCase() as TipoEnlace,
    demora: Number(demora ?? 0),
    conDesfase: demora !== undefined,
    unidad: unidad.toLowerCase() as "d" | "h",
  };
}

/** En el orden en que están escritos. */
export function enlacesActividad(
  a: ActividadGestion,
  actividades: Actividades,
): readonly EnlacePredecesora[] {
  const { codigo, predecesoras } = a;
  if (!predecesoras) return [];
  const resolver = resolverCodigo(actividades);
  const vistos = new Set<string>();
  const entradas = predecesoras.split(",").map(entrada => entrada.trim());
  // Empty entries are skipped, so a trailing or doubled comma does no harm.
  return entradas.filter(Boolean).map(entrada => {
    const unica = (hallazgo: Hallazgo): ActividadGestion | undefined => {
      if (!hallazgo.varias) return hallazgo.fila;
      const lista = hallazgo.varias.map(v => v.codigo).join(", ");
      throw new ErrorUsuario(
        `La predecesora «${entrada}» de ${codigo} coincide con varios códigos (${lista}). Escriba el código exacto.`,
      );
    };
    // The whole entry is tried as a code first. If both A and A-1 exist, "A-1" means the second
    // with no offset; only when nothing matches is it split into code and offset.
    let previa = unica(resolver(entrada));
    let enlace: Omit<EnlacePredecesora, "id"> = { tipo: "FC", demora: 0, unidad: "d" };
    if (!previa) {
      const leido = leerEnlace(entrada);
      if (leido) {
        previa = unica(resolver(leido.codigo));
        enlace = leido;
      }
    }
    if (previa?.id === a.id) {
      throw new ErrorUsuario(
        `La actividad ${codigo} no puede depender de sí misma. Revise sus predecesoras.`,
      );
    }
    if (!previa) {
      // Read again only to choose the message: a well-formed entry names the code that was not
      // found, any other is reported as invalid.
      const escrita = leerEnlace(entrada);
      const falta = escrita
        ? `${codigo} depende de «${escrita.codigo}», y el cronograma no tiene una actividad con ese código`
        : `Predecesora inválida en ${codigo}`;
      throw new ErrorUsuario(`${falta}. Ejemplo: A01:FC+2d, A02:CC-4h.`);
    }
    if (esResumen(a) || esResumen(previa)) {
      throw new ErrorUsuario(
        "Vincule las tareas u hitos; las barras resumen se calculan a partir de sus hijos.",
      );
    }
    const { tipo, demora, unidad } = enlace;
    // The same predecessor may appear once for each type. "A1:FC, A1:CC" passes, while "A1,
    // A1:FC+2d" is a repeat because a bare code counts as FC.
    const repetido = `${previa.id} ${tipo}`;
    if (vistos.has(repetido)) throw new ErrorUsuario(`Enlace repetido en ${codigo}.`);
    vistos.add(repetido);
    if (Math.abs(demora) > MAX_DESFASE) {
      throw new ErrorUsuario(`El desfase excede el límite de ${MAX_DESFASE} unidades.`);
    }
    return { id: previa.id, tipo, demora, unidad };
  });
}

/** «A01:FC+2d». */
export const textoEnlace = (
  codigo: string,
  { tipo, demora, unidad }: Omit<EnlacePredecesora, "id">,
): string => `${codigo}:${tipo}${demora >= 0 ? "+" : ""}${demora}${unidad}`;

/** Nulo si algún enlace no vale entre esas actividades. */
function enlacesEntre(a: ActividadGestion, actividades: Actividades): readonly EnlacePredecesora[] | null {
  try {
    return enlacesActividad(a, actividades);
  } catch {
    // The error is dropped on purpose: `conservarEnlaces` needs to know whether the text can be
    // read, not why it fails.
    return null;
  }
}

/** Al juntar dos planes, cada actividad sigue dependiendo de las mismas que en el suyo. */
export function conservarEnlaces(
  juntas: Actividades,
  /** El plan de cada una, por su id. */
  planes: ReadonlyMap<string, Actividades>,
  /** Las que no están, con la que queda en su lugar. */
  reemplazadas: ReadonlyMap<string, string>,
): Actividades {
  const codigos = new Map(juntas.map(({ id, codigo }) => [id, codigo]));
  return juntas.map(una => {
    // Read against the plan the activity came from, where its codes still mean what its author
    // meant. If the text was not valid even there, it is left untouched.
    const enlaces = una.predecesoras ? enlacesEntre(una, planes.get(una.id)!) : null;
    // Compared by id, type and offset, so text that still says the same in the joined list is kept
    // exactly as written.
    if (!enlaces || JSON.stringify(enlacesEntre(una, juntas)) === JSON.stringify(enlaces)) return una;
    const predecesoras = enlaces.flatMap(enlace => {
      const codigo = codigos.get(reemplazadas.get(enlace.id) ?? enlace.id);
      // A predecessor that did not stay in the joined plan, and has nothing in its place, loses
      // its link.
      if (!codigo) return [];
      return enlace.tipo === "FC" && enlace.demora === 0 ? codigo : textoEnlace(codigo, enlace);
    });
    return { ...una, predecesoras: predecesoras.join(", ") };
  });
}

/** Las que citan un código que se acaba de cambiar lo siguen: con el anterior ya no dirían de cuál dependen. */
export function seguirCodigos(antes: Actividades, ahora: Actividades): Actividades {
  const codigos = new Map(antes.map(({ id, codigo }) => [id, codigo]));
  const cambiadas = new Map(
    ahora.flatMap(({ id, codigo }) => (codigos.has(id) && codigos.get(id) !== codigo ? [[id, codigo]] : [])),
  );
  // Returns the same array when no code changed, so callers can tell by identity.
  if (cambiadas.size === 0) return ahora;
  const [previa, vigente] = [resolverCodigo(antes), resolverCodigo(ahora)];
  const seguir = (entrada: string): string => {
    // Looks in the old list for what the entry cited, first as a whole and then without its
    // offset. An entry that matched nothing, or several, is left alone.
    const citado = [entrada.trim(), leerEnlace(entrada)?.codigo].find(
      codigo => codigo && previa(codigo).fila,
    );
    // A citation that still finds an activity in the new list is kept as written.
    if (!citado || vigente(citado).fila) return entrada;
    // Only the code inside the entry is replaced, so type and offset survive: if A1 becomes B1,
    // "A1:FC+2d" becomes "B1:FC+2d".
    return entrada.replace(citado, cambiadas.get(previa(citado).fila!.id) ?? citado);
  };
  const seguidas = ahora.map(a => {
    const predecesoras = a.predecesoras?.split(",").map(seguir).join(",");
    return predecesoras === a.predecesoras ? a : Object.freeze({ ...a, predecesoras });
  });
  return Object.freeze(seguidas);
}

/**
 * Finds entries where both readings lead to different activities. With codes A and A-1, the entry
 * "A-1" is either the second one or A with an offset of -1. The proposed texts are "A-1:FC", where
 * the type closes the code, and "A:FC-1d".
 */
export function predecesorasAmbiguas({
  actividades,
}: Pick<DocumentoGestion, "actividades">): PredecesoraAmbigua[] {
  const resolver = resolverCodigo(actividades);
  return actividades.flatMap(a =>
    (a.predecesoras ?? "").split(",").flatMap((escrita, indice) => {
      const texto = escrita.trim();
      const leido = texto ? leerEnlace(texto) : null;
      // Without a written number there is no second reading, so "A1:FC" is never ambiguous.
      if (!leido?.conDesfase) return [];
      const { fila: entera } = resolver(texto);
      const { fila: conDesfase } = resolver(leido.codigo);
      if (!entera || !conDesfase || entera === conDesfase) return [];
      const { tipo, demora, unidad } = leido;
      const comoDesfase = { id: conDesfase.id, codigo: conDesfase.codigo, tipo, demora, unidad };
      return {
        actividad: a.id,
        codigo: a.codigo,
        indice,
        texto,
        comoCodigo: { id: entera.id, codigo: entera.codigo },
        comoDesfase,
        reemplazoCodigo: `${entera.codigo}:FC`,
        reemplazoDesfase: textoEnlace(conDesfase.codigo, comoDesfase),
      };
    }),
  );
}

/** Las actividades con esa entrada escrita sin duda posible. */
export function aclararPredecesora(
  actividades: Actividades,
  { actividad, indice, texto, reemplazoCodigo, reemplazoDesfase }: PredecesoraAmbigua,
  opcion: string,
): ActividadGestion[] {
  return actividades.map(a => {
    if (a.id !== actividad) return a;
    // Empty entries are kept for now, since `indice` counts them too; filtering here would shift
    // the position.
    const entradas = a.predecesoras.split(",").map(entrada => entrada.trim());
    // The text found earlier must still be in its place, or the choice would overwrite a different
    // predecessor.
    if (entradas[indice] !== texto) {
      throw new ErrorUsuario("Las predecesoras cambiaron. Actualice y vuelva a revisar.");
    }
    // Any option other than "codigo" is taken as the reading with an offset.
    entradas[indice] = opcion === "codigo" ? reemplazoCodigo : reemplazoDesfase;
    return { ...a, predecesoras: entradas.filter(Boolean).join(", ") };
  });
}
