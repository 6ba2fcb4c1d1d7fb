// Lo que se calculó de una obra abierta y vale mientras no cambie lo que se leyó.
import { conservarLista, Memoria } from "@marevia/engine/util/memoria";
import type { DocumentoGestion } from "@marevia/shared/gestion/modelo";
import type { ParteGestion } from "@marevia/shared/gestion/modelo-tablas";
import type { ObraDb } from "../../db/filas/obra-db";

const memorias = new WeakMap<ObraDb, Memoria>();

export function memoriaDe(db: ObraDb): Memoria {
  const memoria = memorias.get(db) ?? new Memoria();
  memorias.set(db, memoria);
  return memoria;
}

/** Qué partida lleva cada actividad: la misma lista mientras ninguna cambie de partida. */
export const partidasDe = (db: ObraDb, { actividades }: DocumentoGestion): readonly string[] =>
  memoriaDe(db).etapa<readonly string[]>(
    "partidas",
    [actividades],
    previas =>
      conservarLista(
        previas,
        actividades.flatMap(({ id, partida }) => [id, partida]),
      ),
    1,
  );

/** Los partes que tienen su avance: la misma lista mientras sean los mismos. */
export const partesExportados = (db: ObraDb, { partes }: DocumentoGestion): readonly ParteGestion[] =>
  memoriaDe(db).etapa<readonly ParteGestion[]>(
    "exportados",
    [partes],
    previos =>
      conservarLista(
        previos,
        partes.filter(({ estado, avanceExportado }) => estado === "Confirmado" && avanceExportado),
      ),
    1,
  );
