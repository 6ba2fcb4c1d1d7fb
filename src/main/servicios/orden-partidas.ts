// Dónde va en la lista una partida nueva. Sin esto quedaría al final, lejos de su capítulo.
import { texto } from "@marevia/shared/leer";
import { compararItem } from "../../common/agrupar";
import type { FilaParcial } from "../db/obra-db";
import type { ObraSesion } from "../db/sesion";

interface Puesta {
  item?: unknown;
  subp?: unknown;
  ord: number;
}

const clave = (subp: unknown): string => texto(subp).toLocaleUpperCase("es");

/** Con pasos chicos caben miles de partidas seguidas antes de la misma fila. */
const PASO = 1e-3;

/** El orden que deja a un ítem tras los que lo preceden; sin vecinos, el que le toque al guardarse. */
function ordenDeItem(filas: readonly Puesta[], { item, subp }: FilaParcial): number | undefined {
  if (!item) return undefined;
  const suyo = clave(subp);
  const esVecina = (fila: Puesta) => Boolean(fila.item) && clave(fila.subp) === suyo;
  const anterior = filas.findLastIndex(fila => esVecina(fila) && compararItem(fila.item, item) <= 0);
  const previa = anterior < 0 ? filas.findIndex(esVecina) - 1 : anterior;
  if (previa < -1) return undefined;
  const siguiente = filas[previa + 1];
  if (!siguiente) return undefined;
  const desde = previa < 0 ? siguiente.ord - 1 : filas[previa]!.ord;
  return desde + Math.min(PASO, (siguiente.ord - desde) / 2);
}

/** La última que se creó en cada obra: quien la escribe celda por celda le da su ítem después. */
const recienCreada = new WeakMap<ObraSesion, string>();

/** Pone cada partida nueva en su lugar; las que se guardan juntas se ordenan también entre ellas. */
export function enSuLugar(sesion: ObraSesion, guardadas: readonly FilaParcial[]): FilaParcial[] {
  const puestas: Puesta[] = [...sesion.db.listado("partidas")];
  const [unica] = guardadas;
  if (guardadas.length === 1 && unica?.id) {
    const lugar = puestas.findIndex(fila => (fila as FilaParcial).id === unica.id);
    if (lugar < 0) recienCreada.set(sesion, unica.id);
    else if (unica.id !== recienCreada.get(sesion) || !(unica.item || unica.subp)) return [unica];
    else {
      const [escrita] = puestas.splice(lugar, 1);
      const ord = ordenDeItem(puestas, { ...escrita, ...unica });
      return [ord === undefined ? unica : { ...unica, ord }];
    }
  }
  const ids = new Set(puestas.map(fila => (fila as FilaParcial).id));
  return guardadas.map(nueva => {
    if ((nueva.id && ids.has(nueva.id)) || Number.isFinite(nueva.ord)) return nueva;
    const ord = ordenDeItem(puestas, nueva);
    if (ord === undefined) return nueva;
    const lugar = puestas.findIndex(fila => fila.ord > ord);
    puestas.splice(lugar, 0, { item: nueva.item, subp: nueva.subp, ord });
    return { ...nueva, ord };
  });
}
