// Lo que responde cada canal, como lo declara quien lo atiende. La página toma de aquí sus tipos.
import type { RespuestasGestion } from "../gestion/ipc";
import type { RespuestasImportar } from "../importar/ipc";
import type { RespuestasPlanos } from "../planos/ipc";
import type { SERVICIOS } from "./servicios";

type Servicios = typeof SERVICIOS;

export type Respuestas = {
  readonly [C in keyof Servicios]: Awaited<ReturnType<Servicios[C]["atender"]>>;
} & RespuestasGestion &
  RespuestasImportar &
  RespuestasPlanos;
