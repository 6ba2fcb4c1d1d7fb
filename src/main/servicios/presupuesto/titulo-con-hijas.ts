// Un título que cambia de ítem lleva consigo lo que cuelga de él.
import type { FilaParcial } from "../../db/filas-db";
import type { ObraSesion } from "../../db/sesion";
import { clave, porId, texto } from "../filas";

/** Con las filas que lo siguen. Ninguna si el ítem anterior también es de otro título, o el nuevo ya está en uso. */
export function conSusHijas(sesion: ObraSesion, guardadas: readonly FilaParcial[]): readonly FilaParcial[] {
  if (!guardadas.some(({ id, item }) => id && texto(item))) return guardadas;
  const filas = sesion.db.listado("partidas");
  const registradas = porId(filas);
  const escritas = new Set(guardadas.map(({ id }) => id));
  const siguen = guardadas.flatMap(fila => {
    const previa = registradas.get(String(fila.id));
    const [de, a] = [texto(previa?.item), texto(fila.item)];
    if (!de || !a || de === a || { ...previa, ...fila }.tipo !== "Título" || previa!.tipo !== "Título")
      return [];
    const otras = filas.filter(({ id, subp }) => !escritas.has(id) && clave(subp) === clave(previa!.subp));
    const enUso = ({ item }: { item: string | null }) => item === a || texto(item).startsWith(`${a}.`);
    if (otras.some(otra => enUso(otra) || (otra.tipo === "Título" && otra.item === de))) return [];
    return otras.flatMap(({ id, item }) =>
      texto(item).startsWith(`${de}.`) ? { id, item: a + item!.slice(de.length) } : [],
    );
  });
  return siguen.length > 0 ? [...guardadas, ...siguen] : guardadas;
}
