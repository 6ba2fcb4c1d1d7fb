// Lee un modelo IFC como una lista de elementos de obra con lo que el modelo dice que miden.
import { enTramos } from "../../db/en-tramos";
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
  /** De abajo hacia arriba. */
  readonly niveles: readonly string[];
}

export async function leerIfc(trozos: AsyncIterable<string>): Promise<LecturaIfc> {
  const modelo = await leerRegistros(trozos);
  return enTramos(elementosDe(modelo));
}

function* elementosDe(modelo: ModeloIfc): Generator<undefined, LecturaIfc> {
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
    yield;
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
  const enOrden = [...niveles.values()].sort((a, b) => a.cota - b.cota).map(({ nombre }) => nombre);
  const { esquema, aplicacion } = modelo;
  return { formato: "ifc", esquema, aplicacion, elementos, sinCantidades, niveles: enOrden };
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
