// Un segundo presupuesto de S10 en la misma obra. Todos empiezan en 01 y llaman P-01.01 a su primera partida:
// sus capítulos siguen a los de la obra.
import type { ObraSesion } from "../../db/sesion";
import { type Registro, texto } from "../filas";
import { delSubp } from "../metrados/importar-metrados-revisar";
import { mismos, repartirCodigos } from "./codigos-libres";
import { codigoDirecto } from "./s10-analisis";
import type { LecturaS10 } from "./s10-hojas";

const capituloDe = (item: unknown): number => Number.parseInt(texto(item), 10) || 0;

/** Cuánto suben los capítulos leídos para no chocar con los que hay. */
function desplazamiento(hay: readonly { item?: unknown }[], leidas: LecturaS10["partidas"]): number {
  const suyos = new Set(hay.map(({ item }) => capituloDe(item)));
  const nuevos = leidas.map(({ item }) => capituloDe(item));
  if (!nuevos.some(capitulo => suyos.has(capitulo))) return 0;
  return Math.max(...suyos) - nuevos.reduce((menor, n) => Math.min(menor, n)) + 1;
}

function subir(item: string, cuanto: number): string {
  const [capitulo = "", ...resto] = item.split(".");
  return [String(Number(capitulo) + cuanto).padStart(capitulo.length, "0"), ...resto].join(".");
}

const mismoPrecio = mismos("precio", "und", "tipo");
const mismaDescripcion = mismos("desc");
/** El que lleva el precio directo de una partida es solo suyo. */
const mismoRecurso = (una: Registro, otra: Registro): boolean =>
  mismoPrecio(una, otra) && (!/^S10-P/i.test(texto(otra.cod)) || mismaDescripcion(una, otra));

/** Las filas que se suman a las de la obra; van al final, con los recursos que ella ya tenía al mismo precio. */
export function agregarAlPresupuesto(
  sesion: ObraSesion,
  { partidas, apu, recursos }: LecturaS10,
  subp: string,
): Record<"partidas" | "apu" | "recursos", Registro[]> {
  const { db } = sesion;
  const hay = db.listado("partidas");
  const suben = desplazamiento(delSubp(hay, subp), partidas);

  // Los códigos que inventó la lectura siguen al nuevo número de su partida.
  const renumerados = new Map<unknown, string>();
  const renumeradas = partidas.map(({ ord: _, ...fila }): Registro => {
    const item = subir(fila.item, suben);
    if (!("cod" in fila)) return { ...fila, item };
    const cod = fila.cod.replace(fila.item, item);
    renumerados.set(fila.cod, cod).set(codigoDirecto(fila.cod), codigoDirecto(cod));
    return { ...fila, item, cod };
  });
  const renumerado = (cod: string) => renumerados.get(cod) ?? cod;

  const deObra = repartirCodigos(
    renumeradas.filter(({ cod }) => cod),
    hay,
    () => false,
  );
  const deRecurso = repartirCodigos(
    recursos.map(({ ord: _, ...recurso }) => ({ ...recurso, cod: renumerado(recurso.cod) })),
    db.listado("recursos"),
    mismoRecurso,
  );
  return {
    recursos: deRecurso.nuevas,
    partidas: renumeradas.map(fila => (fila.cod ? { ...fila, cod: deObra.codigoDe(fila.cod) } : fila)),
    apu: apu.map(({ ord: _, par, rec, ...linea }) => ({
      ...linea,
      par: deObra.codigoDe(renumerado(par)),
      rec: deRecurso.codigoDe(renumerado(rec)),
    })),
  };
}
