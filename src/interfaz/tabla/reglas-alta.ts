// Qué pide el formulario guiado según lo que se registra.

export const TITULO_ALTA = {
  recursos: "Agregar recurso",
  partidas: "Agregar partida o título",
  apu: "Agregar recurso al APU",
  metrados: "Registrar metrado",
  contrato: "Agregar partida contractual",
  modificaciones: "Registrar modificación",
  avances: "Registrar avance",
} as const;

export type TablaAlta = keyof typeof TITULO_ALTA;
export type ValoresAlta = Readonly<Record<string, string>>;

export const tieneAlta = (tabla: string): tabla is TablaAlta => Object.hasOwn(TITULO_ALTA, tabla);

/** El campo que no se repite entre los registros de la tabla. */
export const CAMPO_UNICO_ALTA: Partial<Record<TablaAlta, string>> = {
  recursos: "cod",
  partidas: "cod",
  metrados: "ref",
  contrato: "cod",
  avances: "ref",
};

const DEFECTOS: Partial<Record<TablaAlta, ValoresAlta>> = {
  partidas: { tipo: "Partida" },
  apu: { met: "Cantidad" },
  metrados: { metodo: "Directo", veces: "1", oper: "Suma" },
  contrato: { origen: "Base", estado: "Borrador" },
};

/** Con períodos cerrados el contrato original ya no recibe partidas: la nueva es de un adicional. */
export const CON_CIERRES: Partial<Record<TablaAlta, ValoresAlta>> = {
  contrato: { origen: "Adicional", cbase: "0" },
};

export const defectosFilaNueva = (tabla: TablaAlta): ValoresAlta => DEFECTOS[tabla] ?? {};

const CAMPOS_OBLIGATORIOS: Readonly<Record<TablaAlta, readonly string[]>> = {
  recursos: ["cod", "desc", "tipo", "und"],
  partidas: ["item", "tipo", "desc"],
  apu: ["par", "rec", "met"],
  metrados: ["ref", "par", "elem", "metodo", "veces", "oper"],
  contrato: ["item", "cod", "desc", "und", "cbase", "pu", "origen", "estado"],
  modificaciones: ["num", "tipo", "par", "cant", "motivo"],
  avances: ["ref", "fecha", "par", "cant"],
};

const DE_TITULO = ["item", "tipo", "desc", "subp", "esp"];

/** Las medidas de cada método; sin método no se pide ninguna. */
const MEDIDAS_APU: Readonly<Record<string, readonly string[]>> = {
  Cantidad: ["cant", "desp"],
  Cuadrilla: ["cuad"],
  "% MO": ["pct"],
};
const MEDIDAS_METRADO: Readonly<Record<string, readonly string[]>> = {
  Directo: ["cdir"],
  Longitud: ["largo"],
  Área: ["largo", "ancho"],
  Volumen: ["largo", "ancho", "alto"],
  Acero: ["largo", "peso"],
  Secciones: ["largo", "ancho", "alto"],
};

export const MEDIDAS_DE_APU: readonly string[] = Object.values(MEDIDAS_APU).flat();
export const usaMedidaApu = (metodo: unknown, medida: string): boolean =>
  segunMetodo(MEDIDAS_APU, String(metodo), medida);

/** Cómo entra un recurso en un análisis, según su unidad. */
export function metodoDeUnidad(und: unknown): string {
  const unidad = String(und ?? "")
    .trim()
    .toLowerCase();
  if (unidad === "hh" || unidad === "hm") return "Cuadrilla";
  return unidad === "%mo" ? "% MO" : "Cantidad";
}

/** Al elegir el recurso de un análisis se propone el método de su unidad, salvo que el usuario ya eligiera otro. */
export function elegirRecurso(
  valores: ValoresAlta,
  rec: string,
  unidadDe: (cod: string) => unknown,
): ValoresAlta {
  const propuesto = (cod = "") => metodoDeUnidad(unidadDe(cod));
  return { ...valores, rec, met: valores.met === propuesto(valores.rec) ? propuesto(rec) : valores.met! };
}

const segunMetodo = (medidas: typeof MEDIDAS_APU, metodo: string | undefined, campo: string): boolean =>
  !Object.values(medidas).flat().includes(campo) || Boolean(medidas[metodo ?? ""]?.includes(campo));

/** Un campo que no aplica se guarda vacío. */
export function campoAplica(tabla: TablaAlta, campo: string, valores: ValoresAlta): boolean {
  switch (tabla) {
    case "partidas":
      return valores.tipo !== "Título" || DE_TITULO.includes(campo);
    case "apu":
      return segunMetodo(MEDIDAS_APU, valores.met, campo);
    case "metrados":
      return segunMetodo(MEDIDAS_METRADO, valores.metodo, campo);
    case "modificaciones":
      return campo !== "motivo_tipo" || valores.tipo === "Mayor metrado";
    default:
      return true;
  }
}

/** Los avances y las modificaciones se aprueban desde la tabla, nunca al registrarlos. */
export const naceBorrador = (tabla: TablaAlta): boolean => tabla === "avances" || tabla === "modificaciones";

export const campoVisible = (tabla: TablaAlta, campo: string, valores: ValoresAlta): boolean =>
  campoAplica(tabla, campo, valores) && !(campo === "estado" && naceBorrador(tabla));

export function campoObligatorio(tabla: TablaAlta, campo: string, valores: ValoresAlta): boolean {
  if (!campoVisible(tabla, campo, valores)) return false;
  if (CAMPOS_OBLIGATORIOS[tabla].includes(campo)) return true;
  switch (tabla) {
    case "recursos":
      return campo === "precio" && valores.und?.trim() !== "%MO";
    case "partidas":
      return valores.tipo === "Partida" && (campo === "cod" || campo === "und");
    case "apu":
      return campo === "cant" || campo === "cuad" || campo === "pct";
    case "metrados":
      return Boolean(MEDIDAS_METRADO[valores.metodo ?? ""]?.includes(campo));
    case "contrato":
      return valores.estado === "Aprobado" && (campo === "doc" || campo === "fecha");
    default:
      return false;
  }
}
