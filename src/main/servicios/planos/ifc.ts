// Lee un modelo IFC como una lista de elementos de obra con lo que el modelo dice que miden.
import { agruparPor } from "@marevia/shared/base/agrupar-por";
import { type MedidoIfc, medirElemento } from "./ifc-cantidades";
import { AMBIENTE, CLASES_IFC, NIVEL } from "./ifc-clases";
import { type Ficha, leerRegistros, type ModeloIfc } from "./ifc-registros";
import type { RelacionesIfc } from "./ifc-relaciones";
import { UnidadesIfc } from "./ifc-unidades";
import { almacenTextos, copiar } from "./textos";

export interface ElementoIfc extends MedidoIfc {
  readonly id: string;
  readonly clase: string;
  readonly nombre: string;
  readonly tipo: string;
  readonly nivel: string;
  readonly marca: string;
}
export interface LecturaIfc {
  readonly formato: "ifc";
  readonly esquema: string;
  readonly aplicacion: string | null;
  readonly elementos: readonly ElementoIfc[];
  readonly sinCantidades: number;
  /** Trozos de un muro partido por nivel, cada uno con las medidas del muro entero: se cuenta uno. */
  readonly repetidos: number;
  /** De abajo hacia arriba. */
  readonly niveles: readonly string[];
}

export async function leerIfc(trozos: AsyncIterable<string>): Promise<LecturaIfc> {
  const modelo = await leerRegistros(trozos);
  return elementosDe(modelo);
}

function elementosDe(modelo: ModeloIfc): LecturaIfc {
  const unidades = new UnidadesIfc(modelo);
  const { relaciones } = modelo;
  const niveles = new Map<number, { nombre: string; cota: number }>();
  for (const nivel of modelo.fichas(tipo => tipo === NIVEL)) {
    const nombre = copiar(nivel.texto(2)) || `Nivel #${nivel.id}`;
    niveles.set(nivel.id, { nombre, cota: nivel.numero(9) ?? 0 });
  }

  const propio = almacenTextos();
  const elementos: ElementoIfc[] = [];
  let sinCantidades = 0;
  for (const ficha of modelo.fichas(tipo => CLASES_IFC.has(tipo))) {
    const tipo = modelo.ficha(relaciones.tipo.get(ficha.id) ?? null);
    const medido = medirElemento(modelo, unidades, ficha, tipo, relaciones.definiciones.get(ficha.id) ?? []);
    if (Object.keys(medido.cantidades).length === 0) sinCantidades++;
    const esAmbiente = ficha.tipo === AMBIENTE;
    const nombre = ficha.texto(2);
    elementos.push({
      ...medido,
      id: copiar(ficha.texto(0)) || `#${ficha.id}`,
      clase: ficha.tipo,
      nombre: copiar(esAmbiente ? [nombre, ficha.texto(7)].filter(Boolean).join(" ") : nombre),
      tipo: propio(nombreTipo(ficha, tipo)),
      nivel: nivelDe(ficha.id, niveles, relaciones),
      marca: esAmbiente ? "" : copiar(ficha.texto(7)),
    });
  }
  const partes = murosRepetidos(elementos);
  const enOrden = [...niveles.values()].sort((a, b) => a.cota - b.cota).map(({ nombre }) => nombre);
  const { esquema, aplicacion } = modelo;
  return {
    ...{ formato: "ifc", esquema, aplicacion, sinCantidades },
    elementos: partes.size > 0 ? elementos.filter(elemento => !partes.has(elemento)) : elementos,
    repetidos: partes.size,
    niveles: enOrden,
  };
}

const ES_MURO = /^IFCWALL/;

/** Los que repiten en otro nivel la marca, el tipo y las medidas de un muro, cifra por cifra. */
function murosRepetidos(elementos: readonly ElementoIfc[]): ReadonlySet<ElementoIfc> {
  const muros = elementos.filter(({ clase, marca }) => marca !== "" && ES_MURO.test(clase));
  const iguales = agruparPor(muros, ({ tipo, marca, cantidades }) =>
    JSON.stringify([tipo, marca, cantidades]),
  );
  return new Set(
    [...iguales.values()].flatMap(grupo => {
      const { cantidades } = grupo[0]!;
      // Dos con la misma marca en un nivel son dos muros: la marca no es de cada pieza.
      const unoPorNivel = new Set(grupo.map(({ nivel }) => nivel)).size === grupo.length;
      return unoPorNivel && Object.keys(cantidades).length > 0 ? grupo.slice(1) : [];
    }),
  );
}

/** Lo que el programa de origen añade al nombre para distinguir a cada elemento. */
export const sinNumero = (nombre: string): string => nombre.replace(/:\d+$/, "");

function nombreTipo(elemento: Ficha, tipo: Ficha | null): string {
  if (elemento.tipo === AMBIENTE) return elemento.texto(4) || "Ambientes";
  return tipo?.texto(2) || elemento.texto(4) || sinNumero(elemento.texto(2));
}

const MAX_LUGARES = 12;

/** Sube por quien lo contiene o lo agrupa hasta dar con un nivel. */
function nivelDe(
  id: number,
  niveles: ReadonlyMap<number, { nombre: string }>,
  { contenedor, padre }: RelacionesIfc,
): string {
  let lugar: number | undefined = id;
  for (let i = 0; i < MAX_LUGARES && lugar !== undefined; i++) {
    const nivel = niveles.get(lugar);
    if (nivel) return nivel.nombre;
    lugar = contenedor.get(lugar) ?? padre.get(lugar);
  }
  return "";
}
