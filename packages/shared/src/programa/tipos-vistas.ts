// Lo que llevan las vistas calculadas. La petición y el envío que las traen están en `ipc`.

/** Los códigos que una celda puede elegir, por tabla. */
export type ListasOpciones = {
  partidas: readonly string[];
  recursos: readonly string[];
  contrato: readonly string[];
  bitacora: readonly string[];
  iu: readonly string[];
  subpresupuestos: readonly string[];
};

export interface PeriodoCabecera {
  per: number;
  mes: string;
  estado: string;
  /** Fechas ISO. */
  ini: string | null;
  fin: string | null;
}

/** Lo que toda vista dice de la obra, en `_cab`. */
export interface CabeceraVista {
  corte: number | null;
  /** Períodos del plazo. */
  np: number | null;
  horizonte: number;
  /** Períodos valorizables de una obra atrasada. */
  nv: number | null;
  tipo_cambio: number | null;
  moneda: "PEN" | "USD";
  identificacion: string;
  configOk: boolean;
  inei: boolean;
  penAntesIgv: boolean;
  periodos: readonly PeriodoCabecera[];
  listas: ListasOpciones;
  /** Qué es cada código de esas listas, en el mismo orden. */
  nombres: ListasOpciones;
}

/** Sus filas se comparten con otras vistas y con la siguiente: nadie las modifica. */
export type DatosVista = { readonly _cab: CabeceraVista } & { readonly [campo: string]: unknown };
