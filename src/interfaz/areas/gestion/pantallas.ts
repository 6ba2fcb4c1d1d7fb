// Las pantallas de la gestión de obra: cronograma, almacén, campo, producción, dirección y guía.
import { createElement } from "react";
import { PantallaGestion } from "./PantallaGestion";
import type { Seccion } from "./titulos";

const deSeccion = (seccion: Seccion) => () => createElement(PantallaGestion, { seccion });

export const COMPONENTES = {
  gestion_guia: deSeccion("guia"),
  gestion_plan: deSeccion("planificacion"),
  gestion_logistica: deSeccion("logistica"),
  gestion_operacion: deSeccion("operacion"),
  gestion_produccion: deSeccion("produccion"),
  gestion_direccion: deSeccion("direccion"),
};
