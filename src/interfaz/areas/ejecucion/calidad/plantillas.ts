// Los ensayos más comunes de la obra, listos para completar con lo que diga el laboratorio.

import type { CabeceraVista } from "@marevia/shared/programa/tipos-vistas";
import { hoyGestion } from "@marevia/shared/texto/hora-local";
import type { FilaParcial } from "../../../grilla/tipos";

export interface PlantillaEnsayo {
  boton: string;
  tipo: string;
  norma: string;
  /** Cómo se anota un resultado: solo se muestra, nadie ha ensayado nada todavía. */
  ejemplo: string;
}

export const PLANTILLAS_ENSAYO: readonly PlantillaEnsayo[] = [
  {
    boton: "+ Probeta f'c",
    tipo: "Rotura de probetas de concreto f'c",
    norma: "NTP 339.034 / ASTM C39",
    ejemplo: "218 kg/cm2 (≥ 210 kg/cm2)",
  },
  {
    boton: "+ Slump",
    tipo: "Asentamiento de concreto fresco (Slump)",
    norma: "NTP 339.035 / ASTM C143",
    ejemplo: '3.5" (rango 3"–4")',
  },
  {
    boton: "+ Densidad campo",
    tipo: "Densidad de campo (Cono de arena)",
    norma: "NTP 339.143 / ASTM D1556",
    ejemplo: "96.4 % MDS (≥ 95 %)",
  },
  {
    boton: "+ Prueba hidráulica",
    tipo: "Prueba hidráulica de tubería y estanqueidad",
    norma: "RNE OS.050 / IS.010",
    ejemplo: "Sin fugas a 150 psi · 2 h",
  },
];

/** El que sigue aunque se hayan borrado filas: dos ensayos no llevan el mismo número. */
function numeroSiguiente(filas: readonly { readonly ref: string | null }[]): string {
  const usados = filas.map(({ ref }) => Number(/^QC-(\d+)$/.exec(ref ?? "")?.[1] ?? 0));
  return String(Math.max(filas.length, ...usados) + 1).padStart(3, "0");
}

/** Queda en espera: la partida, el lugar, el certificado, el resultado y la conformidad los pone quien hizo el ensayo. */
export function ensayoDePlantilla(
  { tipo, norma }: PlantillaEnsayo,
  filas: readonly { readonly ref: string | null }[],
  { corte, periodos }: Pick<CabeceraVista, "corte" | "periodos">,
  hoy = hoyGestion(),
): FilaParcial {
  const numero = numeroSiguiente(filas);
  const fin = periodos.find(({ per }) => per === corte)?.fin;
  return {
    ref: `QC-${numero}`,
    fecha: fin && fin < hoy ? fin : hoy,
    tipo,
    norma,
    lab: "Control de calidad en obra",
  };
}
