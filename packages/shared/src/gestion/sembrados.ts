// Lo que se llena desde la obra: con qué id nace, y qué pasa si otro ya lo había planeado por su cuenta.
import { idComun } from "../id-comun";
import { type DocumentoGestion, porId } from "./modelo";
import { normalizarCodigo } from "./modelo-codigos";
import { totalesPorActividad } from "./modelo-partes";
import type { ActividadGestion, TablaG } from "./modelo-tablas";

/** Dos personas que la traen de la obra sin saber una de la otra crean el mismo registro. */
export function idSembrado(
  ocupados: readonly { readonly id: string }[],
  ...clave: readonly [tabla: TablaG, ...unknown[]]
): string {
  const usados = porId(ocupados);
  let n = 0;
  let id: string;
  do id = idComun(...clave, ++n);
  while (usados.has(id));
  return id;
}

/** También si le cambiaron el código. */
export const esSembrada = ({ id, codigo, partida }: ActividadGestion): boolean =>
  [codigo, partida].some(suyo => id === idSembrado([], "actividades", suyo));
const partidaDe = ({ partida, codigo }: ActividadGestion): string => normalizarCodigo(partida || codigo);

/**
 * Las actividades que se llenaron desde la obra cuando la otra copia ya planeaba su partida, y la de ella que queda en
 * su lugar. Una que no admitiría lo registrado en las dos sigue aparte.
 */
export function sembradasDeMas(g: DocumentoGestion, otra: DocumentoGestion): ReadonlyMap<string, string> {
  const suyas = porId(otra.actividades);
  const aMano = otra.actividades.filter(una => !una.resumen && !esSembrada(una));
  const planeadas = new Map(aMano.toReversed().map(una => [partidaDe(una), una]));
  const [aqui, alla] = [totalesPorActividad(g.partes), totalesPorActividad(otra.partes)];
  return new Map(
    g.actividades.flatMap(una => {
      const queda = planeadas.get(partidaDe(una));
      if (!queda || suyas.has(una.id) || una.padre || !esSembrada(una)) return [];
      const producido = (aqui.get(una.id) ?? 0) + (alla.get(queda.id) ?? 0);
      const prometido = g.compromisos.flatMap(c => (c.actividad === una.id ? c.cantidad : []));
      const cabe = Math.max(producido, ...prometido) <= queda.cantidad;
      return cabe && una.unidad === queda.unidad ? [[una.id, queda.id]] : [];
    }),
  );
}
