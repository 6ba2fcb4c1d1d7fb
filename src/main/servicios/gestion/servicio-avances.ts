// Los vínculos entre los partes de campo y sus filas de Avances, como los muestra la pantalla.

import { texto } from "@marevia/shared/base/leer";
import { periodoDeFecha } from "@marevia/shared/cierres/politica";
import { type DocumentoGestion, fijar, porId } from "@marevia/shared/gestion/modelo";
import type { ParteGestion } from "@marevia/shared/gestion/modelo-tablas";
import {
  type DiferenciaAvance,
  type FilaAvance,
  type VinculoAvance,
  vinculoAvance,
} from "@marevia/shared/gestion/vinculos";
import { avanceProtegido, periodosCerrados } from "../../db/edicion/reglas";
import type { ObraSesion } from "../../db/sesion";
import { memoriaDe, partesExportados, partidasDe } from "./memoria";

export interface VinculoParteAvance extends Omit<VinculoAvance, "fila"> {
  readonly diferencias: DiferenciaAvance[];
  /** Su avance está en un período cerrado. */
  readonly cerrado: boolean;
  /**
   * Null when the parte has no matching row in Avances.
   */
  readonly periodo: number | null;
  /** Filas de Avances que podrían ser la que falta. */
  readonly candidatos: readonly { id: string; ref: string; fecha: string; cant: number }[];
}

/**
 * Limit for each parte, not for the whole answer.
 */
const MAX_CANDIDATOS = 20;

/** El vínculo de un parte, mientras no cambie nada de lo que dice. */
interface Hecho {
  /**
   * The values the link was worked out from, compared one by one with `===`.
   */
  lee: readonly unknown[];
  vinculo: VinculoParteAvance;
}
/**
 * Keyed by the parte object itself, so a different object is worked out again even with the same
 * id, and the entry can be released together with its parte.
 */
const hechos = new WeakMap<ParteGestion, Hecho>();

/** Por parte enviado a Avances. */
export function vinculosAvances(
  sesion: ObraSesion,
  g: DocumentoGestion,
): Readonly<Record<string, VinculoParteAvance>> {
  const { db } = sesion;
  const partes = partesExportados(db, g);
  const avances = db.listado("avances");
  const cierres = db.listado("cierres");
  const inicio = texto(db.listado("proyecto")[0]?.inicio);
  return memoriaDe(db).etapa(
    "vinculos",
    [partes, avances, partidasDe(db, g), cierres, inicio],
    () => {
      // Read once here and reused for all the partes.
      const cerrados = periodosCerrados(db);
      const filas = porId<FilaAvance>(avances);
      const actividades = porId(g.actividades);
      const vincular = (parte: ParteGestion): VinculoParteAvance => {
        const propia = parte.avanceId ? filas.get(parte.avanceId) : undefined;
        const partida = actividades.get(parte.actividad)?.partida;
        const lee = [propia, partida, cierres, inicio];
        const hecho = hechos.get(parte);
        // Reuse requires the parte's own row. When it is missing, the link depends on the rest of
        // the Avances rows, which `lee` does not include, so it is worked out each time.
        if (propia && hecho?.lee.every((valor, i) => valor === lee[i])) return hecho.vinculo;
        const { fila, ...resto } = vinculoAvance(parte, avances, g);
        // Without a row, `cerrado` is false. Candidates stay empty here because they depend on the
        // other partes and would go stale in an entry kept per parte.
        const vinculo = fijar({
          ...resto,
          cerrado: !!fila && avanceProtegido(db, { fecha: texto(fila.fecha) }, cerrados),
          periodo: fila ? periodoDeFecha(inicio, fila.fecha) : null,
          candidatos: [],
        });
        hechos.set(parte, { lee, vinculo });
        return vinculo;
      };
      const vinculos = partes.map(vincular);
      // Needs all the links finished first; otherwise a row that belongs to a later parte could be
      // offered as a candidate.
      const ocupados = new Set(vinculos.map(({ avanceId }) => avanceId));
      // Offers free rows of the same partida, in the order of the listing and up to the limit.
      const candidatosDe = ({ actividad }: ParteGestion) =>
        avances
          .filter(a => !ocupados.has(a.id) && texto(a.par) === (actividades.get(actividad)?.partida ?? ""))
          .slice(0, MAX_CANDIDATOS)
          .map(a => ({ id: a.id, ref: texto(a.ref), fecha: texto(a.fecha), cant: Number(a.cant ?? 0) }));
      // Builds a new object for each missing link, leaving the stored one untouched and without
      // candidates.
      const conCandidatos = vinculos.map((vinculo, i) =>
        vinculo.falta ? { ...vinculo, candidatos: candidatosDe(partes[i]!) } : vinculo,
      );
      return fijar(Object.fromEntries(conCandidatos.map(vinculo => [vinculo.parte, vinculo])));
    },
    1,
  );
}
