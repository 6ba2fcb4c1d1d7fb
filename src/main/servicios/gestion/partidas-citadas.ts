// Las actividades del cronograma que se quedan con el código que tenía su partida del contrato.
import type { DocumentoGestion } from "@marevia/shared/gestion/modelo";
import type { AvisoCampo } from "../../db/edicion/validar-filas";
import type { ObraSesion } from "../../db/sesion";
import { texto } from "../filas";
import { listaCorta } from "../item-control";
import { leerGestion } from "./servicio";

type ConAvisos = { readonly avisos: readonly AvisoCampo[] };

function actividadesDe(sesion: ObraSesion): DocumentoGestion["actividades"] {
  try {
    return leerGestion(sesion).actividades;
  } catch {
    // Una gestión que no se puede leer se avisa en su pantalla.
    return [];
  }
}

/** Guarda filas del contrato y dice qué actividades dejaron de tener partida. */
export function conAvisosDelCronograma<R extends ConAvisos>(sesion: ObraSesion, guardar: () => R): R {
  const codigos = () => new Map(sesion.db.listado("contrato").map(({ id, cod }) => [id, texto(cod)]));
  const antes = codigos();
  const hecho = guardar();
  const ahora = codigos();
  const vigentes = new Set(ahora.values());
  const perdidos = [...antes].filter(([id, cod]) => cod && ahora.get(id) !== cod && !vigentes.has(cod));
  if (perdidos.length === 0) return hecho;
  const actividades = actividadesDe(sesion);
  const avisos = perdidos.flatMap(([id, cod]): AvisoCampo[] => {
    const suyas = actividades.filter(({ partida }) => partida === cod);
    if (suyas.length === 0) return [];
    const cuales = listaCorta(suyas, ({ codigo }) => codigo);
    const mensaje = `En el cronograma siguen vinculadas a «${cod}»: ${cuales}. Vincúlelas a «${ahora.get(id) || "su partida"}» en Actividades: mientras tanto no cuentan en la curva S semanal ni pasan a Avances.`;
    return [{ id, campo: "Código", mensaje }];
  });
  return { ...hecho, avisos: [...hecho.avisos, ...avisos] };
}
