// Lo que se llena desde la obra: con qué id nace, y qué pasa si otro ya lo había planeado por su cuenta.
import { idComun } from "../sync/id-comun";
import { type DocumentoGestion, porId } from "./modelo";
import { normalizarCodigo } from "./modelo-codigos";
import { totalesPorActividad } from "./modelo-partes";
import type { ActividadGestion, TablaG } from "./modelo-tablas";

/** Lo que el historial dice de un plan que se llenó: lo demás que lo cambió lo escribió alguien. */
export const TRAIDAS = "Traídas del presupuesto";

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

/** El de una actividad sale de su partida, aunque después le cambien el código. */
export const esSembrada = ({ id, codigo, partida }: ActividadGestion): boolean =>
  [codigo, partida].some(suyo => id === idSembrado([], "actividades", suyo));
const partidaDe = ({ partida, codigo }: ActividadGestion): string => normalizarCodigo(partida || codigo);

type DeMas = [id: string, queda: string][];

/** La que no admitiría lo registrado en las dos sigue aparte. */
function actividadesDeMas(g: DocumentoGestion, otra: DocumentoGestion): DeMas {
  const suyas = porId(otra.actividades);
  const aMano = otra.actividades.filter(una => !una.resumen && !esSembrada(una));
  const planeadas = new Map(aMano.toReversed().map(una => [partidaDe(una), una]));
  const [aqui, alla] = [totalesPorActividad(g.partes), totalesPorActividad(otra.partes)];
  return g.actividades.flatMap((una): DeMas => {
    const queda = planeadas.get(partidaDe(una));
    if (!queda || una.padre || suyas.has(una.id) || !esSembrada(una)) return [];
    const producido = (aqui.get(una.id) ?? 0) + (alla.get(queda.id) ?? 0);
    const prometido = g.compromisos.flatMap(c => (c.actividad === una.id ? c.cantidad : []));
    const cabe = Math.max(producido, ...prometido) <= queda.cantidad;
    return cabe && una.unidad === queda.unidad ? [[una.id, queda.id]] : [];
  });
}

interface Catalogado {
  readonly id: string;
  readonly nombre: string;
  readonly codigo?: string;
  readonly unidad?: string;
}
/** De qué sale el id de cada registro que se llena. */
const CATALOGOS = {
  personas: ({ nombre }: Catalogado) => [nombre, undefined, undefined],
  equipos: ({ nombre }: Catalogado) => [nombre, undefined, undefined],
  frentes: ({ nombre }: Catalogado) => [nombre, undefined, undefined],
  materiales: ({ codigo, nombre }: Catalogado) => [codigo, nombre],
} as const;

/** Si alguno se corrigió después de llenarlos, siguen todos: no se sabe cuál. */
function registrosDeMas(g: DocumentoGestion, otra: DocumentoGestion, tabla: keyof typeof CATALOGOS): DeMas {
  const [suyos, ajenos] = [g, otra].map(de => porId<Catalogado>(de[tabla]));
  if (g.auditoria.some(a => a.accion === "guardar" && a.detalle === tabla && !suyos!.has(a.id))) return [];
  const esSembrado = (uno: Catalogado) => uno.id === idSembrado([], tabla, ...CATALOGOS[tabla](uno));
  const clave = ({ nombre, unidad }: Catalogado) => normalizarCodigo(`${nombre} ${unidad}`);
  const aMano = new Map(otra[tabla].flatMap(uno => (esSembrado(uno) ? [] : [[clave(uno), uno.id]])));
  return g[tabla].flatMap((uno): DeMas => {
    const queda = aMano.get(clave(uno));
    return queda && !ajenos!.has(uno.id) && esSembrado(uno) ? [[uno.id, queda]] : [];
  });
}

/** Lo que se llenó desde la obra cuando la otra copia ya lo tenía por su cuenta, y lo de ella que queda en su lugar. */
export const sembradosDeMas = (g: DocumentoGestion, otra: DocumentoGestion): ReadonlyMap<string, string> =>
  new Map([
    ...actividadesDeMas(g, otra),
    ...(["personas", "equipos", "frentes", "materiales"] as const).flatMap(tabla =>
      registrosDeMas(g, otra, tabla),
    ),
  ]);
