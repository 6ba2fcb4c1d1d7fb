// El informe ejecutivo de la reunión semanal.
import type { DocumentoGestion } from "@marevia/shared/gestion/modelo";
import { pendiente } from "../../../common/pendiente";
import type { AppVantrel } from "../../app";
import type { ObraSesion } from "../../db/sesion";

/**
 * Callers compile against this explicit type: the cut-off and the person responsible travel as
 * plain strings, and the bytes are awaited through a Promise.
 */
export const informeSemanal: (
  app: AppVantrel,
  sesion: ObraSesion,
  g: DocumentoGestion,
  corte: string,
  responsable: string,
) => Promise<Uint8Array> = pendiente("informeSemanal");
