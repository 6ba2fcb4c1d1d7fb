// Los controles nombran el lugar por corregir con el nombre de una hoja; la página, con su pantalla.

import { FICHAS_PANTALLA } from "../marco/fichas";

export const PANTALLA_DE_HOJA: Readonly<Record<string, string>> = {
  Proyecto: "proyecto",
  Recursos: "recursos",
  Partidas: "partidas",
  APU: "partidas",
  Metrados: "metrados",
  Contrato: "contrato",
  Modificaciones: "modificaciones",
  Avances: "avances",
  Programa: "programa",
  Valorizacion: "valorizacion",
  Reajuste: "reajuste",
  Calendario: "calendario",
  Cierres: "cierres",
  CierreDetalle: "cierredetalle",
  Cobros: "cobros",
  Costos: "costos",
  Insumos: "insumos",
  Polinomica: "polinomica",
  Cierre: "cierre",
  Liquidacion: "liquidacion",
};

export const tituloDeHoja = (hoja: string): string =>
  FICHAS_PANTALLA.find(({ id }) => id === PANTALLA_DE_HOJA[hoja])?.titulo ?? hoja;
