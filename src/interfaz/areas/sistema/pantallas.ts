import { PantallaPreferencias } from "./PantallaPreferencias";

export const COMPONENTES = { preferencias: PantallaPreferencias };
