// Lo que solo una parte de las pantallas de gestión muestra, y en una obra larga es casi todo lo que hay.

import { extraerMetasLean } from "../../servicios/gestion/lean-obra";
import { leerGestion } from "../../servicios/gestion/servicio";
import { vinculosAvances } from "../../servicios/gestion/servicio-avances";
import type { Vista } from "./comunes";

export const VISTAS_GESTION = {
  gestion_historial: ({ sesion }) => ({ filas: leerGestion(sesion).auditoria }),
  gestion_avances: ({ sesion }) => ({ vinculos: vinculosAvances(sesion, leerGestion(sesion)) }),
  gestion_metas: ({ sesion, r }) => extraerMetasLean(sesion, r),
} satisfies Record<string, Vista>;
