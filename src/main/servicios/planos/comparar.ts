// Qué cambia en la planilla al importar otra vez un plano: cada fila nueva busca a la que ya salió del mismo
// elemento.
import { clave as claveCodigo, texto } from "@marevia/shared/base/leer";
import type { ValorFila } from "@marevia/shared/base/tipos";
import type { FilaMetrado } from "@marevia/shared/metrados/metrados-planilla";
import type { FilaPlano } from "./filas";
import { idGrupo } from "./grupos";
import { resumenMedidas } from "./medidas-dadas";
import { esHuellaDeNombre, type PlanoLeido } from "./plano-leido";
import { MARCA_ACERO, MARCA_BRUTA, nombreId, type OrigenPlano, origenDe, sustento } from "./sustento";

export const CAMPOS = ["par", "elem", "metodo", "veces", "largo", "ancho", "alto", "cdir", "peso"] as const;

/** Una fila de la planilla con lo que dice su sustento; sin origen, la escribió el usuario. */
export interface FilaExistente {
  readonly fila: FilaMetrado;
  readonly origen: OrigenPlano | null;
  /** Lo que el sustento añade después del origen. */
  readonly marcas: string;
}

export function leerExistente(fila: FilaMetrado): FilaExistente {
  const sust = texto(fila.sust);
  const marcas = [MARCA_ACERO, MARCA_BRUTA].filter(marca => sust.includes(marca));
  const limpio = marcas.reduce((resto, marca) => resto.replace(marca, ""), sust);
  return { fila, origen: origenDe(limpio), marcas: marcas.join("") };
}

export interface ContextoComparacion {
  readonly archivo: string;
  readonly huella: string;
  readonly revisionDe: string | null;
  readonly revisionHuella: string | null;
  readonly propias: boolean;
  readonly grupoDe: ReadonlyMap<string, string>;
  /** A qué partidas va cada grupo asignado, vanos incluidos. */
  readonly asignados: ReadonlyMap<string, ReadonlySet<string>>;
  /** Lo que los planos dieron hasta hoy. */
  readonly dadas?: ReadonlySet<string>;
}

export type CamposAntes = Readonly<Record<(typeof CAMPOS)[number], ValorFila>>;
interface FilaQueCambia {
  readonly fila: FilaPlano;
  readonly id: string;
  readonly antes: CamposAntes;
  /** Alguien la corrigió, o no se sabe: el plano no la pisa sin preguntar. */
  readonly aMano: boolean;
  /** El de la fila si se queda como está; null si ya lo tiene. */
  readonly sust: string | null;
}
export interface ComparacionPlano {
  readonly nuevas: FilaPlano[];
  readonly cambian: FilaQueCambia[];
  readonly iguales: FilaPlano[];
  /** El plano da lo mismo que la otra vez: lo que difiere lo corrigió alguien y se queda, salvo que se pida. */
  readonly corregidas: FilaQueCambia[];
  readonly renombradas: { readonly id: string; readonly sust: string }[];
  readonly reemplazadas: FilaMetrado[];
  readonly ausentes: FilaMetrado[];
  /** Filas de este plano en partidas que no se importan; sin grupo, su elemento ya no está en el plano. */
  readonly otrasPartidas: { readonly grupo: string | null; readonly par: string; readonly n: number }[];
}

/** Ids de elementos y de grupos del plano, con la clave de su grupo. */
export function mapaGrupos({ grupos }: PlanoLeido): Map<string, string> {
  const mapa = new Map<string, string>();
  for (const { clave, elementos } of grupos) {
    mapa.set(idGrupo(clave), clave);
    for (const { id } of elementos) if (!mapa.has(id)) mapa.set(id, clave);
  }
  return mapa;
}

type Contexto = Pick<ContextoComparacion, "archivo" | "huella" | "revisionDe" | "revisionHuella" | "propias">;

function deEstePlano({ archivo, huella }: OrigenPlano, ctx: Contexto): boolean {
  if (ctx.propias && archivo === nombreId(ctx.archivo) && huella === ctx.huella) return true;
  if (!ctx.revisionDe || archivo !== nombreId(ctx.revisionDe)) return false;
  return !ctx.revisionHuella || huella === ctx.revisionHuella;
}

function igual(a: ValorFila | undefined, b: ValorFila | undefined): boolean {
  const [x, y] = [a === "" ? null : (a ?? null), b === "" ? null : (b ?? null)];
  if (typeof x === "number" && typeof y === "number") return Math.abs(x - y) < 1e-9;
  if (typeof x === "string" && typeof y === "string") return x.trim() === y.trim();
  return x === y;
}

const esResta = ({ oper }: { readonly oper?: ValorFila }): boolean => texto(oper).toLowerCase() === "resta";
const esBruta = ({ marcas }: FilaExistente): boolean => marcas.includes(MARCA_BRUTA);

/** Una fila de barras, de grupo o de vínculo pasa a ser una medida del plano aunque sus cifras coincidan. */
const difiere = (existente: FilaExistente, nueva: FilaPlano): boolean =>
  texto(existente.fila.tipo) !== "" ||
  esResta(existente.fila) !== esResta(nueva) ||
  esBruta(existente) !== (nueva.bruta === true) ||
  CAMPOS.some(campo => !igual(existente.fila[campo], nueva[campo]));

/** El resumen con que se recuerda lo que el plano dio a un elemento. */
export const huellaMedidas = (id: string, fila: FilaPlano | FilaMetrado, bruta: boolean): string =>
  resumenMedidas(id, [...CAMPOS.map(campo => fila[campo] ?? null), String(esResta(fila)), String(bruta)]);

type DePlano = FilaExistente & { readonly origen: OrigenPlano };
interface Elegida {
  readonly elegida: DePlano;
  /** La mejor de cada una de las otras importaciones del mismo elemento. */
  readonly otras: readonly DePlano[];
}

const clavePar = (id: string, par: unknown): string => `${id}|${claveCodigo(par)}`;

export function comparar(
  ctx: ContextoComparacion,
  filas: readonly FilaPlano[],
  existentes: readonly FilaExistente[],
): ComparacionPlano {
  const actual = nombreId(ctx.archivo);
  const esActual = ({ archivo, huella }: OrigenPlano) => archivo === actual && huella === ctx.huella;
  const porClave = new Map(filas.map(fila => [clavePar(fila.id, fila.par), fila]));
  const elegidas = elegir(porClave, existentes, ctx, esActual);
  const resultado: ComparacionPlano = {
    nuevas: [],
    cambian: [],
    iguales: [],
    corregidas: [],
    renombradas: [],
    reemplazadas: [],
    ausentes: [],
    otrasPartidas: [],
  };

  const usadas = new Set<DePlano>();
  for (const fila of filas) {
    const existente = elegidas.get(clavePar(fila.id, fila.par))?.elegida;
    if (!existente) {
      resultado.nuevas.push(fila);
      continue;
    }
    usadas.add(existente);
    const { id } = existente.fila;
    if (difiere(existente, fila)) {
      const aMano = !ctx.dadas?.has(huellaMedidas(fila.id, existente.fila, esBruta(existente)));
      const daLoMismo = ctx.dadas?.has(huellaMedidas(fila.id, fila, fila.bruta === true));
      const sust = esActual(existente.origen) ? null : fila.sust + existente.marcas;
      const lista = aMano && daLoMismo ? resultado.corregidas : resultado.cambian;
      lista.push({ fila, id, antes: camposDe(existente.fila), aMano, sust });
      continue;
    }
    resultado.iguales.push(fila);
    if (!esActual(existente.origen)) {
      resultado.renombradas.push({ id, sust: fila.sust + existente.marcas });
    }
  }

  const renombrar = ({ fila: { id }, origen, marcas }: DePlano) => {
    if (esActual(origen)) return;
    resultado.renombradas.push({ id, sust: sustento(ctx.archivo, ctx.huella, origen.id) + marcas });
  };
  const destino = destinos(ctx, filas);
  const ajenas = new Map<string, { grupo: string | null; par: string; n: number }>();
  for (const { elegida, otras } of elegidas.values()) {
    const que = usadas.has(elegida) ? "reemplazada" : destino(elegida);
    if (!usadas.has(elegida)) {
      if (que === "reemplazada") resultado.reemplazadas.push(elegida.fila);
      else renombrar(elegida);
      if (que === "ausente") resultado.ausentes.push(elegida.fila);
      if (que === "ajena") {
        const [grupo, par] = [ctx.grupoDe.get(elegida.origen.id) ?? null, texto(elegida.fila.par)];
        const ajena = ajenas.get(`${grupo}|${par}`) ?? { grupo, par, n: 0 };
        ajena.n++;
        ajenas.set(`${grupo}|${par}`, ajena);
      }
    }
    for (const otra of otras) {
      if (que === "reemplazada") resultado.reemplazadas.push(otra.fila);
      if (que !== "ausente") continue;
      resultado.ausentes.push(otra.fila);
      renombrar(otra);
    }
  }
  resultado.otrasPartidas.push(...ajenas.values());
  return resultado;
}

const camposDe = (fila: FilaMetrado): CamposAntes =>
  Object.fromEntries(CAMPOS.map(campo => [campo, fila[campo] ?? null])) as CamposAntes;

/** De cada elemento y partida, la fila que más se parece a la nueva; prefiere la de este mismo plano. */
function elegir(
  porClave: ReadonlyMap<string, FilaPlano>,
  existentes: readonly FilaExistente[],
  ctx: ContextoComparacion,
  esActual: (origen: OrigenPlano) => boolean,
): Map<string, Elegida> {
  const porFuente = new Map<string, Map<string, { fila: DePlano; parecido: number }>>();
  for (const existente of existentes) {
    const { origen, fila } = existente;
    if (!origen || !deEstePlano(origen, ctx)) continue;
    const clave = clavePar(origen.id, fila.par);
    const nueva = porClave.get(clave);
    const campos = nueva ? CAMPOS.filter(campo => igual(fila[campo], nueva[campo])).length : 0;
    const parecido = campos + (esActual(origen) ? 100 : 0);
    const fuentes = porFuente.get(clave) ?? new Map();
    porFuente.set(clave, fuentes);
    const fuente = `${origen.archivo}|${origen.huella}`;
    const mejor = fuentes.get(fuente);
    if (!mejor || parecido > mejor.parecido)
      fuentes.set(fuente, { fila: { ...existente, origen }, parecido });
  }
  return new Map(
    [...porFuente].map(([clave, fuentes]) => {
      const candidatas = [...fuentes.values()];
      const mejor = candidatas.reduce((a, b) => (b.parecido > a.parecido ? b : a));
      const otras = candidatas.filter(c => c !== mejor).map(({ fila }) => fila);
      return [clave, { elegida: mejor.fila, otras }];
    }),
  );
}

type Destino = "reemplazada" | "ausente" | "ajena" | "queda";

/** Qué pasa con una fila del plano que ninguna fila nueva busca. */
function destinos(ctx: ContextoComparacion, filas: readonly FilaPlano[]): (existente: DePlano) => Destino {
  const esDeGrupo = (id: string) => id.startsWith("G-");
  const partidas = new Set(filas.map(({ par }) => claveCodigo(par)));
  const formas = new Map(filas.map(({ grupo, par, id }) => [clavePar(grupo, par), esDeGrupo(id)]));
  return ({ fila, origen }) => {
    const par = claveCodigo(fila.par);
    const grupo = ctx.grupoDe.get(origen.id);
    if (grupo === undefined) return partidas.has(par) ? "ausente" : "ajena";
    const asignadas = ctx.asignados.get(grupo);
    if (!asignadas) return "queda";
    if (!asignadas.has(par)) return "ajena";
    const forma = formas.get(clavePar(grupo, par));
    return forma !== undefined && forma !== esDeGrupo(origen.id) ? "reemplazada" : "ausente";
  };
}

// ——— Importaciones anteriores ———

export interface ImportacionAnterior {
  readonly archivo: string;
  readonly huella: string;
  readonly filas: number;
  readonly mismoDibujo: boolean;
  readonly mismoArchivo: boolean;
  /** Mide elementos que este plano también tiene, y nada dice que sean dibujos distintos. */
  readonly puedeSerVersion: boolean;
}

export function importacionesAnteriores(
  existentes: readonly FilaExistente[],
  plano: PlanoLeido,
): ImportacionAnterior[] {
  const { archivo, formato, huella } = plano;
  const enPlano = mapaGrupos(plano);
  const cuentas = new Map<string, OrigenPlano & { filas: number; comunes: number }>();
  for (const { origen } of existentes) {
    if (!origen?.archivo.toLowerCase().endsWith(`.${formato}`)) continue;
    const clave = `${origen.archivo}|${origen.huella}`;
    const cuenta = cuentas.get(clave) ?? { ...origen, filas: 0, comunes: 0 };
    cuenta.filas++;
    if (enPlano.has(origen.id)) cuenta.comunes++;
    cuentas.set(clave, cuenta);
  }
  const propio = nombreId(archivo);
  const anonimo = esHuellaDeNombre(plano);
  /** Dos dibujos sin identidad propia solo se conocen por sus elementos, y los números bajos se repiten en todos. */
  const parecidos = ({ archivo, huella, filas, comunes }: OrigenPlano & { filas: number; comunes: number }) =>
    anonimo && esHuellaDeNombre({ archivo, formato, huella }) && comunes * 2 >= filas;
  const { compare } = new Intl.Collator("es");
  return [...cuentas.values()]
    .map(cuenta => {
      const mismoDibujo = cuenta.huella === huella;
      const mismoArchivo = mismoDibujo && cuenta.archivo === propio;
      return {
        archivo: cuenta.archivo,
        huella: cuenta.huella,
        filas: cuenta.filas,
        mismoDibujo,
        mismoArchivo,
        puedeSerVersion: cuenta.comunes > 0 && (mismoDibujo || parecidos(cuenta)),
      };
    })
    .sort(
      (a, b) =>
        Number(b.mismoArchivo) - Number(a.mismoArchivo) ||
        Number(b.mismoDibujo) - Number(a.mismoDibujo) ||
        compare(a.archivo, b.archivo) ||
        compare(a.huella, b.huella),
    );
}

// ——— El orden de las filas nuevas ———

/** Las de cada partida van después de su última fila; las de una partida sin filas, al final. */
export function ordenesNuevas(
  nuevas: readonly { readonly par: string }[],
  existentes: readonly { readonly par?: ValorFila; readonly ord: number }[],
): number[] {
  const ultimos = new Map<string, number>();
  const ordenes: number[] = [];
  for (const { par, ord } of existentes) {
    if (!Number.isFinite(ord)) continue;
    ordenes.push(ord);
    const suya = claveCodigo(par);
    ultimos.set(suya, Math.max(ord, ultimos.get(suya) ?? ord));
  }
  ordenes.sort((a, b) => a - b);
  const cuantas = new Map<string, number>();
  for (const { par } of nuevas) cuantas.set(par, (cuantas.get(par) ?? 0) + 1);
  const siguientes = new Map<string, () => number>();
  for (const [par, n] of cuantas) {
    const desde = ultimos.get(claveCodigo(par));
    if (desde === undefined) continue;
    const hasta = ordenes.find(ord => ord > desde) ?? desde + 1;
    let k = 0;
    siguientes.set(par, () => desde + ((hasta - desde) * ++k) / (n + 1));
  }
  let final = ordenes.at(-1) ?? 0;
  return nuevas.map(({ par }) => siguientes.get(par)?.() ?? ++final);
}
