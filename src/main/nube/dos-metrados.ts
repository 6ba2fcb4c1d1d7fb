// Una partida se mide con su metrado directo o con su planilla: con los dos, el presupuesto entero queda por revisar. Uno
// pudo pasarlo a la planilla mientras otro lo corregía.
import { clave, texto, vacio } from "@marevia/shared/leer";
import type { FilaParcial } from "../db/filas-db";
import type { ObraDb } from "../db/obra-db";
import { agrupadas } from "../db/seguir-codigos";

const MEDIDAS = ["largo", "ancho", "alto", "cdir", "peso", "vinc"] as const;
const mide = (fila: FilaParcial): boolean =>
  fila.tipo !== "Grupo" && MEDIDAS.some(medida => !vacio(fila[medida]));

const tienePlanilla = (db: ObraDb, cod: unknown): boolean =>
  !vacio(cod) && !!agrupadas(db, "metrados", "par").get(clave(cod))?.some(mide);

/** Por qué no se admite lo que dejaría a una partida con los dos. */
export function seMediriaDosVeces(db: ObraDb, tabla: string, fila: FilaParcial): string | null {
  if (tabla === "partidas" && !vacio(fila.metd) && tienePlanilla(db, fila.cod))
    return "La partida se mide ahora en su planilla de metrados: corrija allí la cantidad.";
  if (tabla !== "metrados" || !mide(fila)) return null;
  const directo = agrupadas(db, "partidas", "cod")
    .get(clave(fila.par))
    ?.some(({ metd }) => !vacio(metd));
  return directo
    ? "La partida tiene ahora un metrado directo: páselo a la planilla antes de recuperar esta fila."
    : null;
}

export const conDosMetrados = (db: ObraDb): ReadonlySet<string> =>
  new Set(
    db
      .listado("partidas")
      .flatMap(({ item, cod, metd }) =>
        !vacio(metd) && tienePlanilla(db, cod) ? [texto(item) || texto(cod)] : [],
      ),
  );
