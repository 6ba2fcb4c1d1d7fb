// Junta lo que se midió en un plano en grupos de elementos iguales, que es lo que se asigna a las partidas.
import { createHash } from "node:crypto";
import { MEDIDAS_PLANO, type MedidaPlano } from "@marevia/shared/texto/unidades";
import { kgPorMetro, nombreDiametro } from "./acero-plano";
import type { LecturaDxf } from "./dxf";
import type { EntidadDxf } from "./dxf-medir";
import { type ElementoIfc, type LecturaIfc, sinNumero } from "./ifc";
import { BARRA, CLASES_IFC, medidaSugeridaIfc } from "./ifc-clases";
import { almacenTextos } from "./textos";

/**
 * Sorts the measured pieces of a drawing or model into groups, each with its members and the
 * running sum of their measures. gruposDxf and gruposIfc build a text key per element and hand it
 * to Grupos.sumar, which opens a group the first time a key appears and adds to it afterwards. The
 * IFC path then needs completar, because its measures and detail depend on the finished totals.
 * Both return the groups in Spanish alphabetical order. gruposEnMetros rescales finished groups in
 * small steps, building new ones.
 */
type Medidas = Partial<Record<MedidaPlano, number>>;

export interface ElementoPlano {
  readonly id: string;
  readonly etiqueta: string;
  readonly m: Readonly<Medidas>;
  /** Solo de las barras de refuerzo. */
  readonly kgm?: number;
}
export interface GrupoPlano {
  readonly clave: string;
  readonly titulo: string;
  readonly detalle: string;
  readonly medidas: readonly MedidaPlano[];
  readonly sugerida: MedidaPlano;
  readonly n: number;
  readonly totales: Readonly<Medidas>;
  readonly elementos: readonly ElementoPlano[];
}

/** Seis cifras que distinguen a un texto de otro. */
export const resumenCorto = (texto: string): string =>
  createHash("sha256").update(texto).digest("hex").slice(0, 6).toUpperCase();
/**
 * Depends on the key alone, so the same layer or type gets the same id at each reading. A change
 * in how keys are written changes the ids.
 */
export const idGrupo = (clave: string): string => `G-${resumenCorto(clave)}`;

/**
 * Cada fila importada debe hallar a su elemento: los que comparten un id se distinguen por su orden, y un
 * espacio partiría el sustento.
 */
function idsUnicos(): (id: string) => string {
  const vistos = new Set<string>();
  const repetidos = new Map<string, number>();
  return escrito => {
    // Spaces are replaced before looking for repeats, so "a b" and "a_b" count as the same id: the
    // first gives "a_b", the next "a_b~2", then "a_b~3".
    const id = /\s/.test(escrito) ? escrito.replace(/\s/g, "_") : escrito;
    // If the size does not grow after add, the id was already there; this saves a separate lookup.
    const cuantos = vistos.size;
    if (vistos.add(id).size > cuantos) return id;
    const n = (repetidos.get(id) ?? 1) + 1;
    repetidos.set(id, n);
    return `${id}~${n}`;
  };
}

/**
 * The writable form of GrupoPlano, used while elements are still arriving. The same objects are
 * returned at the end, without a copy.
 */
interface GrupoAbierto {
  clave: string;
  titulo: string;
  detalle: string;
  medidas: MedidaPlano[];
  sugerida: MedidaPlano;
  n: number;
  totales: Medidas;
  elementos: ElementoPlano[];
}
type Cabecera = Pick<GrupoAbierto, "titulo" | "detalle" | "medidas" | "sugerida">;

class Grupos {
  readonly #grupos = new Map<string, GrupoAbierto>();

  /**
   * The header comes as a function so that its texts are built just once per group; the first
   * element with the key decides them. The group is returned so the caller can still adjust it.
   */
  sumar(clave: string, cabecera: () => Cabecera, elemento: ElementoPlano): GrupoAbierto {
    let grupo = this.#grupos.get(clave);
    if (!grupo) {
      grupo = { clave, ...cabecera(), n: 0, totales: {}, elementos: [] };
      this.#grupos.set(clave, grupo);
    }
    grupo.n++;
    grupo.elementos.push(elemento);
    // A measure the element lacks leaves no entry in the totals, not a zero; completar relies on
    // that to know what the group can offer.
    for (const medida in elemento.m) {
      const cual = medida as MedidaPlano;
      grupo.totales[cual] = (grupo.totales[cual] ?? 0) + elemento.m[cual]!;
    }
    return grupo;
  }

  todos(): Iterable<GrupoAbierto> {
    return this.#grupos.values();
  }

  /**
   * Sorts a copy. Groups of one layer share a title, so the detail decides their order, and what
   * still ties stays in order of arrival.
   */
  ordenados(): GrupoAbierto[] {
    const { compare } = new Intl.Collator("es");
    return [...this.#grupos.values()].sort(
      (a, b) => compare(a.titulo, b.titulo) || compare(a.detalle, b.detalle),
    );
  }
}

// ——— Dibujos ———

const TIPO_DXF: Readonly<Record<string, string>> = {
  LINE: "línea",
  ARC: "arco",
  LWPOLYLINE: "polilínea",
  POLYLINE: "polilínea",
  SPLINE: "spline",
  ELLIPSE: "elipse",
  CIRCLE: "círculo",
  HATCH: "sombreado",
};
const DETALLE_SUPERFICIE = {
  H: "Sombreados (área de los rellenos)",
  C: "Contornos cerrados (polilíneas cerradas, círculos, elipses)",
};

const etiquetaBloque = ({ bloque, atributos = {}, capa }: EntidadDxf): string =>
  `${[bloque, ...Object.values(atributos)].filter(Boolean).join(" ")} · capa ${capa}`;

/** En las unidades del dibujo. */
export function gruposDxf({ entidades }: Pick<LecturaDxf, "entidades">): GrupoPlano[] {
  const grupos = new Grupos();
  const idUnico = idsUnicos();
  const propio = almacenTextos();
  const titulo = ({ capa, enBloque }: EntidadDxf) =>
    `Capa ${capa}${enBloque ? ` · dentro del bloque ${enBloque}` : ""}`;
  for (const e of entidades) {
    const id = idUnico(e.id);
    if (e.medida === "bloque") {
      const cabecera = (): Cabecera => ({
        titulo: `Bloque ${e.bloque}`,
        detalle: `Inserciones del bloque (capa ${e.capa})`,
        medidas: ["cantidad"],
        sugerida: "cantidad",
      });
      const elemento = { id, etiqueta: etiquetaBloque(e), m: { cantidad: e.cantidad } };
      // The key leaves out the layer: inserts of one block on several layers are counted together,
      // while each label keeps its own layer.
      grupos.sumar(`dxf|B|${e.bloque}`, cabecera, elemento);
      continue;
    }
    const etiqueta = propio(`${e.capa} · ${TIPO_DXF[e.tipo] ?? e.tipo.toLowerCase()}`);
    // Linework drawn inside a block stays apart from linework drawn directly on the same layer.
    const lugar = `${e.capa}|${e.enBloque ?? ""}`;
    if (e.medida === "lineal") {
      const cabecera = (): Cabecera => ({
        titulo: titulo(e),
        detalle: "Líneas, arcos y polilíneas abiertas",
        medidas: ["longitud", "cantidad"],
        sugerida: "longitud",
      });
      const m = { longitud: e.longitud, cantidad: 1 };
      grupos.sumar(`dxf|L|${lugar}`, cabecera, { id, etiqueta, m });
      continue;
    }
    // What is neither a block nor linear is treated as a surface. Hatches and contours get
    // separate keys, so a room drawn with outline and fill does not add its area twice to one
    // total.
    const relleno = e.tipo === "HATCH" ? "H" : "C";
    const cabecera = (): Cabecera => ({
      titulo: titulo(e),
      detalle: DETALLE_SUPERFICIE[relleno],
      medidas: ["area", "perimetro", "cantidad"],
      sugerida: "area",
    });
    const { area, longitud: perimetro } = e;
    const m = e.soloArea ? { area, cantidad: 1 } : { area, perimetro, cantidad: 1 };
    const grupo = grupos.sumar(`dxf|S|${relleno}|${lugar}`, cabecera, { id, etiqueta, m });
    // A single member without perimeter withdraws that measure from the whole group, since the sum
    // would cover only some of its members.
    if (e.soloArea) grupo.medidas = grupo.medidas.filter(medida => medida !== "perimetro");
  }
  return grupos.ordenados();
}

/** `f`: metros por unidad del dibujo. */
export function* gruposEnMetros(
  grupos: readonly GrupoPlano[],
  f: number,
): Generator<undefined, readonly GrupoPlano[]> {
  // Nothing to convert: the same array is returned, without a single pause.
  if (f === 1) return grupos;
  // With millimetres, f = 0.001: a length of 2500 becomes 2.5 and an area of 1,000,000 becomes 1.
  // Measures not listed here, such as cantidad, keep their value.
  const factores: Medidas = { longitud: f, perimetro: f, area: f ** 2 };
  const enMetros: GrupoPlano[] = [];
  for (const grupo of grupos) {
    const totales: Medidas = {};
    const elementos: ElementoPlano[] = [];
    for (const elemento of grupo.elementos) {
      // One pause per element lets the caller share out the work. The groups arrive as the
      // generator's return value, which a plain for...of would discard.
      yield;
      const m: Medidas = {};
      for (const medida in elemento.m) {
        const cual = medida as MedidaPlano;
        m[cual] = elemento.m[cual]! * (factores[cual] ?? 1);
        // Totals are added again from the converted values, so they match the sum of the elements
        // shown.
        totales[cual] = (totales[cual] ?? 0) + m[cual]!;
      }
      elementos.push({ ...elemento, m });
    }
    enMetros.push({ ...grupo, totales, elementos });
  }
  return enMetros;
}

// ——— Modelos ———

const MAX_ETIQUETA = 120;
const MAX_NIVELES = 4;

/** Hay modelos que ponen por marca el número interno del elemento: al que revisa le dice más su nombre. */
const MARCA_INTERNA = /^(?:ID)?[\dA-F]{8}(?:-[\dA-F]{2,12}){4,}$/i;

function etiquetaIfc(nivel: string, nombre: string, tipo: string, marca: string): string {
  const interna = MARCA_INTERNA.test(marca);
  let propio = sinNumero(nombre);
  // With type "M20", "Muro:M20" is left as "Muro", as the group title already carries the type. If
  // the mark is internal the name stays whole, being what identifies the element.
  if (!interna && tipo && propio.endsWith(tipo)) propio = propio.slice(0, -tipo.length).replace(/:$/, "");
  // The level goes first even when missing, because completar recovers it by cutting the label at
  // the first separator.
  return [nivel || "Sin nivel", propio, !interna && marca && `Id ${marca}`]
    .filter(Boolean)
    .join(" · ")
    .slice(0, MAX_ETIQUETA);
}

const MEDIDAS_IFC = ["volumen", "area", "longitud", "perimetro", "peso"] as const;

function elementoIfc(e: ElementoIfc, id: string): ElementoPlano {
  const m: Medidas = { cantidad: 1 };
  for (const medida of MEDIDAS_IFC) {
    const valor = e.cantidades[medida];
    if (valor !== undefined) m[medida] = valor;
  }
  const etiqueta = etiquetaIfc(e.nivel, e.nombre, e.tipo, e.marca);
  const { diametro, longitud } = e.cantidades;
  // A zero diameter or length counts as missing: the bar then gets neither kgm nor acero, and its
  // group title carries no diameter.
  if (e.clase !== BARRA || !diametro || !longitud) return { id, etiqueta, m };
  const kgm = e.kgm ?? kgPorMetro(diametro);
  // For 12 m at 0.888 kg/m, acero is 10.656 kg.
  return { id, etiqueta, kgm, m: { ...m, acero: longitud * kgm } };
}

export function gruposIfc({ elementos }: Pick<LecturaIfc, "elementos">): GrupoPlano[] {
  const grupos = new Grupos();
  const idUnico = idsUnicos();
  for (const e of elementos) {
    const elemento = elementoIfc(e, idUnico(e.id));
    const categoria = CLASES_IFC.get(e.clase)?.categoria ?? e.clase;
    // kgm is present only if the bar had a diameter, which is why the assertion holds.
    const barra = elemento.kgm === undefined ? null : nombreDiametro(e.cantidades.diametro!);
    const cabecera = (): Cabecera => ({
      titulo: `${categoria} · ${e.tipo || "sin tipo"}${barra === null ? "" : ` · Ø ${barra}`}`,
      detalle: "",
      medidas: [],
      sugerida: medidaSugeridaIfc(e.clase),
    });
    grupos.sumar(`ifc|${categoria}|${e.tipo}${barra === null ? "" : `|${barra}`}`, cabecera, elemento);
  }
  // Must wait until the loop ends: an element added later would change the measures, levels and
  // counts written here.
  for (const grupo of grupos.todos()) completar(grupo);
  return grupos.ordenados();
}

function completar(grupo: GrupoAbierto): void {
  grupo.medidas = MEDIDAS_PLANO.filter(medida => grupo.totales[medida] !== undefined);
  // The measure suggested by class may not have been declared by any member; the first available
  // one then takes its place.
  if (!grupo.medidas.includes(grupo.sugerida)) grupo.sugerida = grupo.medidas[0] ?? "cantidad";
  const niveles = [...new Set(grupo.elementos.map(({ etiqueta }) => etiqueta.split(" · ", 1)[0]!))];
  // Each element carries cantidad, so a single key means it brought no other measure.
  const sinMedidas = grupo.elementos.filter(({ m }) => Object.keys(m).length === 1).length;
  const vistos = niveles.slice(0, MAX_NIVELES).join(", ") + (niveles.length > MAX_NIVELES ? "…" : "");
  grupo.detalle = [
    vistos && `Niveles: ${vistos}`,
    sinMedidas > 0 && `${sinMedidas} sin cantidades (solo se cuentan)`,
  ]
    .filter(Boolean)
    .join(" · ");
}
