// Del formulario del asistente al asiento: el texto que se copia y la fila que se guarda.

import type { Fila } from "@marevia/shared/catalogo";
import { hoyGestion } from "@marevia/shared/texto/hora-local";
import type { FilaParcial } from "../../../grilla/tipos";
import { fechaCorta } from "../../../nucleo/formato";
import { PLANTILLAS_CDI, type PlantillaCdi } from "./plantillas";

const GUIAS = ["titulo", "hecho", "efecto", "solicitud"] as const;

export interface TextosAsiento extends Pick<PlantillaCdi, (typeof GUIAS)[number]> {
  /** Clave de la plantilla. */
  plantilla: string;
  fecha: string;
  rol: string;
  frente: string;
  partidas: string;
  enlazado: string;
  sustento: string;
}

export const plantillaDe = ({ plantilla }: Pick<TextosAsiento, "plantilla">): PlantillaCdi =>
  PLANTILLAS_CDI.find(({ clave }) => clave === plantilla)!;

const guiasDe = ({ titulo, hecho, efecto, solicitud }: PlantillaCdi) => ({
  titulo,
  hecho,
  efecto,
  solicitud,
});

export const textosIniciales = (): TextosAsiento => ({
  plantilla: PLANTILLAS_CDI[0]!.clave,
  fecha: hoyGestion(),
  rol: "Residente",
  frente: "General",
  partidas: "",
  enlazado: "",
  sustento: "",
  ...guiasDe(PLANTILLAS_CDI[0]!),
});

/** Lo que el usuario ya escribió se queda; las guías sin tocar son las de la plantilla nueva. */
export function elegirPlantilla(textos: TextosAsiento, clave: string): TextosAsiento {
  const antes = plantillaDe(textos);
  const elegida = { ...textos, plantilla: clave };
  const nueva = plantillaDe(elegida);
  for (const guia of GUIAS) if (textos[guia] === antes[guia]) elegida[guia] = nueva[guia];
  return elegida;
}

const POR_COMPLETAR = /\[[^\]]+\]/g;
/** Lo que sigue entre corchetes, que solo sabe el residente. */
export const porCompletar = (textos: TextosAsiento): string[] => [
  ...new Set(GUIAS.flatMap(guia => textos[guia].match(POR_COMPLETAR) ?? [])),
];

type Registro = Readonly<Pick<Fila<"bitacora">, "ref" | "asiento" | "resp" | "rol">>;

export const asientoSiguiente = (filas: readonly Registro[]): number =>
  filas.reduce((mayor, { asiento }) => Math.max(mayor, asiento ?? 0), 0) + 1;

/** Los hechos, una línea por parte; las vacías no van. */
export function hechosAsiento(textos: TextosAsiento): string {
  const { hecho, efecto, solicitud, partidas, sustento } = recortar(textos);
  const frente = frenteDe(textos);
  return [
    hecho && `1. HECHO CONSTATADO: ${hecho}`,
    partidas
      ? `2. PARTIDAS / SECTOR INVOLUCRADOS: ${partidas} (Frente: ${frente}).`
      : `2. FRENTE / SECTOR: ${frente}.`,
    efecto && `3. EFECTO CONTRACTUAL EN PLAZO / COSTO: ${efecto}`,
    sustento && `4. SUSTENTO TÉCNICO / DOCUMENTAL: ${sustento}.`,
    solicitud && `5. SOLICITUD / CONSTANCIA: ${solicitud}`,
  ]
    .filter(Boolean)
    .join("\n");
}

const recortar = (textos: TextosAsiento): TextosAsiento =>
  Object.fromEntries(Object.entries(textos).map(([campo, texto]) => [campo, texto.trim()])) as never;

const frenteDe = ({ frente }: TextosAsiento) => frente.trim() || "General";
const tituloDe = (textos: TextosAsiento) => textos.titulo.trim() || plantillaDe(textos).titulo;

export const textoParaCopiar = (textos: TextosAsiento, numero: number): string =>
  [
    `ASIENTO N° ${numero} (${fechaCorta(textos.fecha)})`,
    `TIPO: ${plantillaDe(textos).tipoCdi}`,
    `TÍTULO: ${tituloDe(textos)}`,
    `ROL: ${textos.rol}`,
    "",
    hechosAsiento(textos),
  ].join("\n");

const LARGO_ACCION = 120;

/** El del asiento, o el que sigue si ya lo tiene un borrador sin número: cada hoja se imprime por su registro. */
function registroLibre(numero: number, filas: readonly Registro[]): string {
  const ref = `CDI-${String(numero).padStart(3, "0")}`;
  return filas.some(fila => fila.ref === ref) ? registroLibre(numero + 1, filas) : ref;
}

/** `norma` sustenta el asiento que no cita otro documento. */
export function filaAsiento(
  textos: TextosAsiento,
  numero: number,
  filas: readonly Registro[],
  norma: string,
): FilaParcial {
  const { tipoCdi, claseInterna } = plantillaDe(textos);
  const { fecha, rol } = textos;
  const enlazado = Math.trunc(Number(textos.enlazado));
  return {
    ref: registroLibre(numero, filas),
    fecha,
    frente: frenteDe(textos),
    tipo: claseInterna,
    hechos: hechosAsiento(textos),
    sust: textos.sustento.trim() || norma,
    // El residente no firma con el nombre del inspector que abrió el cuaderno.
    resp: filas.find(fila => fila.resp && fila.rol === rol)?.resp ?? rol,
    rol,
    // Lo que falta se completa una vez, en los hechos: aquí quedaría entre corchetes.
    accion: textos.solicitud.match(POR_COMPLETAR) ? "" : textos.solicitud.trim().slice(0, LARGO_ACCION),
    estado: "Abierto",
    titulo: tituloDe(textos),
    tipo_cdi: tipoCdi,
    asiento: numero,
    fecha_asiento: fecha,
    ...(enlazado > 0 && { enlazado }),
    estado_cdi: "Borrador",
  };
}
