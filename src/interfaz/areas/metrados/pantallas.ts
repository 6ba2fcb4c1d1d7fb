// Las pantallas de Metrados y de Metrados desde plano.
import { PantallaMetrados } from "./PantallaMetrados";
import { PantallaMetradosPlano } from "./PantallaMetradosPlano";

export const COMPONENTES = {
  metrados: PantallaMetrados,
  metrados_plano: PantallaMetradosPlano,
};
