// El contenido de los bloques insertados, medido con la escala de cada inserción.
import { type EntidadDxf, situar } from "./dxf-medir";
import { ErrorPlano } from "./error-plano";

export interface InsercionDxf {
  /** Vacío si el dibujo no se lo dio. */
  readonly id: string;
  readonly capa: string;
  /** El nombre escrito, con que se halla su definición. */
  readonly bloque: string;
  /**
   * Scales may be negative for mirrored inserts; only their absolute values reach lengths and
   * areas.
   */
  readonly sx: number;
  readonly sy: number;
  readonly n: number;
}
export interface BloqueDxf {
  readonly marcas: number;
  readonly entidades: EntidadDxf[];
  readonly inserciones: InsercionDxf[];
}
type Bloques = ReadonlyMap<string, BloqueDxf>;
type NombreVisible = (nombre: string) => string;

const MAX_REPETICIONES = 10_000;
const MAX_ENTIDADES = 2_000_000;
/**
 * Bounds a block that inserts itself: depths 0 to 8 expand, and definicion gives nothing beyond
 * them.
 */
const MAX_PROFUNDIDAD = 8;
const ES_EXTERNO = 4;

/** Los bloques cuya geometría está en otro archivo. */
export function referenciasExternas(
  bloques: Bloques,
  inserciones: readonly InsercionDxf[],
  nombreVisible: NombreVisible,
): string[] {
  const externos = new Set<string>();
  // Each name is followed once, so blocks that insert each other cannot loop here.
  const vistos = new Set<string>();
  const pendientes = inserciones.map(({ bloque }) => bloque);
  while (pendientes.length > 0) {
    const nombre = pendientes.pop()!;
    if (vistos.has(nombre)) continue;
    vistos.add(nombre);
    const bloque = bloques.get(nombre) ?? bloques.get(nombreVisible(nombre));
    if (!bloque) continue;
    // An external block is reported but not entered; only local definitions add more names to the
    // queue.
    if (bloque.marcas & ES_EXTERNO) externos.add(nombreVisible(nombre));
    else for (const insercion of bloque.inserciones) pendientes.push(insercion.bloque);
  }
  return [...externos];
}

interface Explosion {
  readonly bloques: Bloques;
  readonly inserciones: readonly InsercionDxf[];
  readonly nombreVisible: NombreVisible;
  /** Donde se suma lo que sale de los bloques. */
  readonly entidades: EntidadDxf[];
  /**
   * Called detached from its object in explotar, so an implementation must not rely on this.
   */
  omitir(clave: string): void;
}
/** Una copia de un bloque: lo que hereda su contenido. */
interface Copia {
  readonly id: string;
  readonly capa: string;
  readonly enBloque: string;
  readonly largo: number;
  readonly area: number;
  readonly uniforme: boolean;
}

/** Devuelve cuántas entidades están bajo una escala distinta en X y en Y. */
export function explotar(explosion: Explosion): number {
  const { bloques, inserciones, nombreVisible, entidades, omitir } = explosion;
  const { deBloque, deInserciones } = contadorPiezas(bloques);
  // Counted before anything is pushed, so when this throws, entidades is still untouched.
  if (deInserciones(inserciones, 0) > MAX_ENTIDADES) {
    throw new ErrorPlano(
      "El contenido de los bloques pasa de 2,000,000 de entidades. Desmarque «Medir también el contenido de los bloques» y vuelva a cargar el plano.",
    );
  }
  let noUniformes = 0;

  function insertar(lista: readonly InsercionDxf[], profundidad: number, padre?: Copia): void {
    for (const [i, { id, capa, bloque, sx, sy, n }] of lista.entries()) {
      if (n > MAX_REPETICIONES) {
        omitir("INSERT (demasiadas repeticiones)");
        continue;
      }
      const contenido = definicion(bloques, bloque, profundidad);
      // Skips unknown, external, too deep or empty blocks, sparing up to 10,000 useless rounds.
      if (!contenido || deBloque(contenido, profundidad) === 0) continue;
      // Ids are paths: under parent A, a second insertion without id becomes A/i2, and with n = 3
      // its copies are A/i2.1 to A/i2.3.
      const base = padre ? `${padre.id}/${id || `i${i + 1}`}` : id;
      // Factors multiply down the nesting: scale 2 inside scale 3 gives largo 6 and area 36. Largo
      // follows sx alone because lengths are discarded once the scale is not uniform. enBloque
      // stays the outermost block's name.
      const copia = {
        capa: heredada(capa, padre),
        enBloque: padre?.enBloque ?? nombreVisible(bloque),
        largo: (padre?.largo ?? 1) * Math.abs(sx),
        area: (padre?.area ?? 1) * Math.abs(sx * sy),
        uniforme: (padre?.uniforme ?? true) && esUniforme(sx, sy),
      };
      for (let q = 1; q <= n; q++) {
        expandir(contenido, profundidad, { ...copia, id: n > 1 ? `${base}.${q}` : base });
      }
    }
  }

  function expandir(bloque: BloqueDxf, profundidad: number, copia: Copia): void {
    const { enBloque, uniforme } = copia;
    for (const [k, entidad] of bloque.entidades.entries()) {
      const id = `${copia.id}/${entidad.id || `e${k + 1}`}`;
      const capa = heredada(entidad.capa, copia);
      if (!uniforme) {
        // Counts dropped entities too. Only surfaces go on, since area still scales exactly by sx
        // times sy, while a length under uneven scales depends on its direction.
        noUniformes++;
        if (entidad.medida !== "superficie") continue;
      }
      const soloArea = uniforme ? undefined : true;
      entidades.push(situar(entidad, { id, capa, enBloque, soloArea, escala: copia }));
    }
    insertar(bloque.inserciones, profundidad + 1, copia);
  }

  insertar(inserciones, 0);
  return noUniformes;
}

/** Lo dibujado en la capa 0 toma la de quien lo inserta. */
const heredada = (capa: string, padre?: Copia): string => (capa === "0" && padre ? padre.capa : capa);

function esUniforme(sx: number, sy: number): boolean {
  const [x, y] = [Math.abs(sx), Math.abs(sy)];
  // The tolerance is relative for large scales and never below 1e-9; 1 and -1 count as uniform.
  return Math.abs(x - y) <= 1e-9 * Math.max(x, y, 1);
}

/**
 * Shared by the counter and the expansion, so both leave out the same blocks.
 */
function definicion(bloques: Bloques, nombre: string, profundidad: number): BloqueDxf | undefined {
  const bloque = profundidad > MAX_PROFUNDIDAD ? undefined : bloques.get(nombre);
  return bloque && bloque.marcas & ES_EXTERNO ? undefined : bloque;
}

/** Cuánto saldría de unas inserciones, sin expandirlas: unas matrices anidadas llenarían la memoria. */
function contadorPiezas(bloques: Bloques) {
  // Cached by block and depth, because the depth limit makes the same block yield less when nested
  // deeper. Without the cache, nested blocks would be recounted along every path.
  const contadas = new Map<BloqueDxf, number[]>();
  const deBloque = (bloque: BloqueDxf, profundidad: number): number => {
    const porProfundidad = contadas.get(bloque) ?? [];
    contadas.set(bloque, porProfundidad);
    return (porProfundidad[profundidad] ??=
      bloque.entidades.length + deInserciones(bloque.inserciones, profundidad + 1));
  };
  const deInserciones = (inserciones: readonly InsercionDxf[], profundidad: number): number =>
    inserciones.reduce((suma, { bloque, n }) => {
      // Counting 1 keeps a block that holds nothing but this insertion from looking empty;
      // insertar then enters it and reaches the omitir call.
      if (n > MAX_REPETICIONES) return suma + 1;
      const contenido = definicion(bloques, bloque, profundidad);
      return contenido ? suma + n * deBloque(contenido, profundidad) : suma;
    }, 0);
  return { deBloque, deInserciones };
}
