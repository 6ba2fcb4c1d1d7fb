// Lo que responde cada canal, como lo declara quien lo atiende. La página toma de aquí sus tipos.
import type { RespuestasGaleria } from "../galeria/ipc";
import type { RespuestasGestion } from "../gestion/ipc";
import type { RespuestasPlan } from "../gestion/plan-ipc";
import type { RespuestasIa } from "../ia/ipc";
import type { RespuestasImportar } from "../importar/ipc";
import type { RespuestasInforme } from "../informe-residente/ipc";
import type { RespuestasNormativa } from "../normativa/ipc";
import type { RespuestasActualizaciones } from "../nube/actualizaciones";
import type { RespuestasNube } from "../nube/ipc";
import type { RespuestasPlanos } from "../planos/ipc";
import type { RespuestasBiblioteca } from "../servicios/biblioteca/biblioteca";
import type { SERVICIOS } from "./servicios";

type Servicios = typeof SERVICIOS;

export type Respuestas = {
  readonly [C in keyof Servicios]: Awaited<ReturnType<Servicios[C]["atender"]>>;
} & RespuestasActualizaciones &
  RespuestasBiblioteca &
  RespuestasGaleria &
  RespuestasGestion &
  RespuestasIa &
  RespuestasImportar &
  RespuestasInforme &
  RespuestasNormativa &
  RespuestasNube &
  RespuestasPlan &
  RespuestasPlanos;
