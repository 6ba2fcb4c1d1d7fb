// El libro con todos los registros de la gestión de obra.
import type { ResultadoMotor } from "@marevia/engine/tipos";
import type { DocumentoGestion } from "@marevia/shared/gestion/modelo";
import type { ConfigIdentidad } from "../../../common/membrete";
import { pendiente } from "../../../common/pendiente";
import type { ObraSesion } from "../../db/sesion";

export const libroGestion: (
  app: { readonly ent: { readonly config: ConfigIdentidad } },
  sesion: ObraSesion,
  g: DocumentoGestion,
  resultado: ResultadoMotor,
) => Promise<Uint8Array> = pendiente("libroGestion");
