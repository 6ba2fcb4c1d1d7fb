// Las secciones del informe mensual del residente, en su orden.
import type { FotosPorPagina } from "./galeria";

export type ClaveSeccion =
  | "datos_generales"
  | "valorizacion"
  | "avance"
  | "metrados"
  | "trabajos"
  | "ocurrencias"
  | "calidad"
  | "sst"
  | "personal"
  | "problemas"
  | "modificaciones"
  | "fotos"
  | "conclusiones"
  | "firmas";

export interface Seccion {
  clave: ClaveSeccion;
  titulo: string;
  /** De dónde sale: las cifras de la obra con un texto opcional, solo el texto del residente, las fotos o las firmas. */
  tipo: "datos" | "texto" | "fotos" | "firmas";
  /** Va en el informe mientras nadie diga otra cosa. */
  porDefecto: boolean;
  rotuloTexto?: string;
  /** Columnas de su tabla libre. */
  tabla?: readonly string[];
  ayuda: string;
  /** Qué se pide al asistente para redactarla. */
  ia?: string;
}

export const SECCIONES: readonly Seccion[] = [
  {
    clave: "datos_generales",
    titulo: "Datos generales de la obra",
    tipo: "datos",
    porDefecto: true,
    rotuloTexto: "Antecedentes (opcional)",
    ayuda:
      "Los datos salen de Proyecto, Contrato y Modificaciones. Agregue antecedentes si hace falta (contrato, entrega de terreno, inicio de plazo).",
  },
  {
    clave: "valorizacion",
    titulo: "Resumen de la valorización del período",
    tipo: "datos",
    porDefecto: true,
    rotuloTexto: "Comentario (opcional)",
    ayuda:
      "Cifras del cálculo: las mismas de la pantalla Valorización. Si el período está cerrado, son las conservadas en el cierre.",
    ia: "Explique cómo se llega al neto a pagar del período (valorización, reajuste, deducciones, amortizaciones, IGV y retención) y el control de valorizaciones y adelantos.",
  },
  {
    clave: "avance",
    titulo: "Avance físico y financiero",
    tipo: "datos",
    porDefecto: true,
    rotuloTexto: "Análisis del avance (opcional)",
    ayuda:
      "Programado frente a ejecutado del período y acumulado, SPI, CPI, curva S y cuadro por partida, tomados del cálculo.",
    ia: "Analice lo programado frente a lo ejecutado en el período y en el acumulado, el SPI y el CPI, y diga si la obra está adelantada o atrasada.",
  },
  {
    clave: "metrados",
    titulo: "Metrados ejecutados del período",
    tipo: "datos",
    porDefecto: true,
    rotuloTexto: "Comentario (opcional)",
    ayuda:
      "Metrados del período por partida (de Avances aprobados o del cierre) y detalle de los avances registrados.",
  },
  {
    clave: "trabajos",
    titulo: "Descripción de los trabajos ejecutados",
    tipo: "texto",
    porDefecto: true,
    rotuloTexto: "Descripción general",
    tabla: ["Frente / partida", "Trabajos ejecutados"],
    ayuda: "Describa lo ejecutado en el período. Use la tabla para detallar por frente o por partida.",
    ia: "Describa los trabajos ejecutados a partir de las partidas valorizadas y de las notas del residente.",
  },
  {
    clave: "ocurrencias",
    titulo: "Ocurrencias y asientos relevantes del período",
    tipo: "texto",
    porDefecto: true,
    rotuloTexto: "Comentario (opcional)",
    ayuda:
      "Los registros de Bitácora del período se listan solos; desmarque los que no quiera incluir. Para corregirlos, use Bitácora.",
    ia: "Resuma las ocurrencias relevantes del período a partir de los registros de Bitácora.",
  },
  {
    clave: "calidad",
    titulo: "Control de calidad",
    tipo: "texto",
    porDefecto: true,
    rotuloTexto: "Controles realizados",
    tabla: ["Fecha", "Ensayo / protocolo", "Partida / elemento", "Resultado", "Conformidad"],
    ayuda: "Ensayos de laboratorio, protocolos y pruebas del período. Registre cada uno en la tabla.",
    ia: "Redacte el control de calidad a partir de la tabla de ensayos y protocolos y de las notas.",
  },
  {
    clave: "sst",
    titulo: "Seguridad y salud en el trabajo y medio ambiente",
    tipo: "texto",
    porDefecto: true,
    rotuloTexto: "Seguridad, salud y medio ambiente",
    ayuda:
      "Charlas, inspecciones, equipos de protección, incidentes, señalización, manejo de residuos y medidas ambientales.",
    ia: "Redacte la seguridad, la salud y el medio ambiente solo con las notas del residente, sin agregar hechos que no estén en ellas.",
  },
  {
    clave: "personal",
    titulo: "Personal y equipo en obra",
    tipo: "texto",
    porDefecto: false,
    rotuloTexto: "Comentario (opcional)",
    tabla: ["Cargo / equipo", "Nombre / descripción", "Cantidad o días", "Observación"],
    ayuda: "Personal clave, mano de obra y equipo mecánico presentes en el período.",
    ia: "Resuma el personal y el equipo en obra a partir de la tabla del residente.",
  },
  {
    clave: "problemas",
    titulo: "Problemas, causas y medidas adoptadas",
    tipo: "texto",
    porDefecto: true,
    rotuloTexto: "Descripción",
    tabla: ["Problema", "Causa", "Medida adoptada", "Estado"],
    ayuda: "Problemas que limitaron la ejecución, su causa y lo que se hizo o se recomienda para superarlos.",
    ia: "Redacte los problemas, sus causas y las medidas adoptadas a partir de la tabla y de las incidencias de Bitácora.",
  },
  {
    clave: "modificaciones",
    titulo: "Estado de adicionales, deductivos y ampliaciones de plazo",
    tipo: "datos",
    porDefecto: true,
    rotuloTexto: "Estado de los trámites (opcional)",
    ayuda:
      "Modificaciones registradas y plazo original y vigente, del cálculo. Anote aquí el estado de los trámites de ampliación.",
    ia: "Resuma el estado de los adicionales, los deductivos y las ampliaciones a partir de las modificaciones registradas y del plazo vigente.",
  },
  {
    clave: "fotos",
    titulo: "Panel fotográfico",
    tipo: "fotos",
    porDefecto: true,
    ayuda:
      'Arrastre fotos aquí o use "Agregar fotos". Se guardan en la obra como JPEG de hasta 1600 px por lado.',
  },
  {
    clave: "conclusiones",
    titulo: "Conclusiones y recomendaciones",
    tipo: "texto",
    porDefecto: true,
    rotuloTexto: "Conclusiones y recomendaciones",
    ayuda: "Conclusiones del período y recomendaciones a la entidad o a la supervisión.",
    ia: "Redacte las conclusiones y recomendaciones a partir del avance, la valorización, las ocurrencias y los problemas del período.",
  },
  {
    clave: "firmas",
    titulo: "Firmas",
    tipo: "firmas",
    porDefecto: true,
    ayuda: "Firma del residente y visto bueno del supervisor o inspector (nombres de Proyecto).",
  },
];

export const SECCION = Object.fromEntries(SECCIONES.map(seccion => [seccion.clave, seccion])) as Readonly<
  Record<ClaveSeccion, Seccion>
>;
export const esClaveSeccion = (v: unknown): v is ClaveSeccion =>
  typeof v === "string" && Object.hasOwn(SECCION, v);

/** La clave de la fila que guarda las opciones de todo el informe. */
export const SEC_GENERAL = "_general";
export type ClaveGuardada = ClaveSeccion | typeof SEC_GENERAL;

export const MAX_TEXTO_SECCION = 50_000;
export const MAX_FILAS_TABLA = 200;

export interface OpcionesInforme {
  numero: string;
  /** Fecha ISO del informe. */
  fecha: string;
  lugar: string;
  fotosPorPagina: FotosPorPagina;
  indice: boolean;
  /** Números de colegiatura. */
  cipResidente: string;
  cipSupervisor: string;
}

export const ROTULO_OPCION: Readonly<Record<keyof OpcionesInforme | "excluir", string>> = {
  numero: "Informe N°",
  fecha: "Fecha del informe",
  lugar: "Lugar",
  cipResidente: "CIP del residente",
  cipSupervisor: "CIP del supervisor / inspector",
  fotosPorPagina: "Fotos por página (A4)",
  indice: "Incluir índice en la portada",
  excluir: "Asientos que no van en el informe",
};
