// Lo que depende del régimen de contratación: citas, rótulos y la regla de la oferta.

import { soloTexto } from "../base/leer";
import { LISTAS } from "../catalogo/listas";

type Regimen = (typeof LISTAS.regimen)[number];
type ClaveRegimen = "Ley 32069" | "Ley 30225" | "Privado";
type Obra = {
  readonly [C in "regimen" | "oferta_metodo" | "entrega" | "modalidad" | "sistema"]?: unknown;
};
/** La fila de la obra, o el régimen escrito. */
export type ConRegimen = Obra | string | null | undefined;

export function regimenDe(obra: Obra | null | undefined): Regimen | "" {
  const r = soloTexto(obra?.regimen);
  return LISTAS.regimen.find(x => x === r) ?? "";
}
export const regimenTexto = (r: ConRegimen): string => (typeof r === "object" ? regimenDe(r) : soloTexto(r));

export function claveRegimen(r: ConRegimen): ClaveRegimen {
  const regimen = regimenTexto(r);
  if (regimen === "Ley 30225") return regimen;
  return regimen === "Privado" || regimen === "Otro" ? "Privado" : "Ley 32069";
}

/** En la obra privada que así lo pactó, los mayores metrados llevan los gastos generales del contrato. */
export const mayoresConGastos = (
  obra: (Obra & { readonly gg_mm_priv?: unknown }) | null | undefined,
): boolean =>
  claveRegimen(obra) === "Privado" && soloTexto(obra?.gg_mm_priv) === "Según contrato (CD × % GG)";

export const esPublico = (r: ConRegimen): boolean => ["Ley 32069", "Ley 30225"].includes(regimenTexto(r));

/** El texto que corresponde al régimen; sin régimen registrado, el de la ley vigente. */
export function cita(r: ConRegimen, rlgcp: string, rlce: string, privado = "según contrato"): string {
  const clave = claveRegimen(r);
  return clave === "Ley 30225" ? rlce : clave === "Privado" ? privado : rlgcp;
}

const segunOtro = (otro: string, privada: string) => (r: ConRegimen) =>
  regimenTexto(r) === "Otro" ? otro : privada;
export const rotuloNoPublico = segunOtro("Régimen «Otro»", "Obra privada");
export const noPublicoMin = segunOtro("régimen «Otro»", "obra privada");
export const enNoPublico = segunOtro("en el régimen «Otro»", "en la obra privada");
export const enUnaNoPublica = segunOtro("En una obra del régimen «Otro»", "En una obra privada");

export const METODO_OFERTA_30225 = "Rango 90 % a 110 % (RLCE 68.6)";
export const RETENCION_30225 =
  "La retención de fiel cumplimiento se devuelve con el consentimiento de la liquidación, no con la recepción (RLCE 149.1 y 149.5)";
export const MSG_SEACE_PRIVADA =
  "Obra privada: el expediente para el SEACE (Pladicop) es de las contrataciones del Estado (Ley 32069 y Ley 30225) y no se aplica. Exporte la valorización y sus sustentos en PDF desde Ejecución.";
export const MSG_INFOBRAS_PRIVADA =
  "Obra privada: INFOBRAS (registro de obras públicas de la Contraloría, Directiva 005-2023-CG/GMPL) y los Formatos 12-B y 08-A (Invierte.pe, Directiva 001-2019-EF/63.01) son de las obras públicas y no se aplican. Si la obra es pública, registre su régimen en Proyecto.";

/** Lo que ordena el supervisor cuando el avance baja del 80 % del programa. */
export const ordenAcelerado = (r: ConRegimen): string =>
  cita(
    r,
    "un nuevo programa de ejecución acelerado y un nuevo calendario de avance de obra valorizado acelerado (RLGCP 207.1)",
    "un calendario acelerado (RLCE 203.1)",
    "un programa acelerado, según el contrato (como referencia, RLGCP 207.1: programa de ejecución acelerado y calendario de avance de obra valorizado acelerado)",
  );

/** Por qué una salida para el Estado no se emite; vacío cuando procede. */
export function motivoSoloPublico(r: ConRegimen, salida: string): string {
  if (regimenTexto(r) !== "Privado") return "";
  return salida === "seace" ? MSG_SEACE_PRIVADA : MSG_INFOBRAS_PRIVADA;
}

export function avisoSoloPublico(r: ConRegimen, que: string): string {
  const regimen = regimenTexto(r);
  if (regimen === "Otro") {
    return `Régimen «Otro»: ${que} es de las contrataciones públicas de la Ley 32069 o la Ley 30225; verifique si el régimen de su contrato lo exige.`;
  }
  return regimen === ""
    ? `Sin régimen registrado en Proyecto: ${que} es de las contrataciones públicas; en una obra privada no se aplica.`
    : "";
}

export function citaIntereses(r: ConRegimen, corta = false): string {
  if (corta) return cita(r, "Ley 32069, 67.5", "RLCE 194.8 y 201.3", "Según contrato");
  return cita(
    r,
    "Ley 32069, art. 67.5: la demora en el pago genera intereses legales, salvo caso fortuito o fuerza mayor.",
    "RLCE 194.8: desde el vencimiento del plazo de pago de las valorizaciones, por razones imputables a la entidad, corren los intereses legales efectivos (Código Civil, arts. 1234, 1245 y 1246); los de la valorización de mayores costos directos y mayores gastos generales, RLCE 201.3.",
    `${rotuloNoPublico(r)}: según el contrato.`,
  );
}

export const notaDevolucionRetencion = (r: ConRegimen): string =>
  cita(
    r,
    "Desde la recepción se devuelve el 5 % del monto vigente retenido, siempre que las penalidades aplicadas a ese hito hayan sido deducidas de las valorizaciones (RLGCP 183.2 y 183.3); el saldo se devuelve con el consentimiento de la liquidación (RLGCP 215.5).",
    `${RETENCION_30225}.`,
    "La devolución del saldo retenido procede según el contrato.",
  );

/** En una obra privada quien contrata es el cliente, y así se lee lo que nombra a la entidad. */
export const conCliente = (texto: string, r: ConRegimen): string =>
  regimenTexto(r) !== "Privado"
    ? texto
    : texto
        .replace(/\b([Dd]e|[Aa]) la entidad\b/g, "$1l cliente")
        .replace(/\bla entidad\b/g, "el cliente")
        .replace(/\bentidad\b/g, "cliente")
        .replace(/\bEntidad\b(?! pública| \/)/g, "Cliente");

/** Una obra privada no lleva en su ficha los códigos de las obras del Estado. */
export const filasFicha = <F extends readonly [string, ...unknown[]]>(
  filas: readonly F[],
  r: ConRegimen,
): F[] =>
  regimenTexto(r) !== "Privado"
    ? [...filas]
    : filas
        .filter(([rotulo]) => !/\bCUI\b|INFOBRAS|SEACE/i.test(rotulo))
        .map(([rotulo, ...resto]) => [conCliente(rotulo, r), ...resto] as unknown as F);

/** Cita neutra de las opciones de lista → RLGCP, RLCE. */
export const CITAS_LISTA: Readonly<Record<string, readonly [string, string]>> = {
  "R 190.4": ["RLGCP 190.4", "RLCE 193.9"],
  "R 212.11": ["RLGCP 212.11", "RLCE 208.16"],
  "R 202.3": ["RLGCP 202.3", "RLCE 178.5"],
  "R 202.1": ["RLGCP 202.1", "RLCE 142.7"],
  "R 207": ["RLGCP 207", "RLCE 203"],
  "R 162 a": ["RLGCP 162 a", "Ley 32069; el RLCE no lo prevé"],
  "R 210.5": ["RLGCP 210.5", "RLCE 189"],
  "R 215.2": ["RLGCP 215.2", "RLCE 209.3"],
  "R 123.5": ["RLGCP 123.5", "RLCE 207.5"],
  "R 205.4": ["RLGCP 205.4", "Ley 32069; el RLCE no la prevé"],
  "R 200.2": ["RLGCP 200.2", "RLCE 198.6"],
  "R 215.7": ["RLGCP 215.7", "RLCE 209.1"],
  "R 107.1": ["RLGCP 107.1", "RLCE 142.7"],
  "R 107.5": ["RLGCP 107.5", "Ley 32069; el RLCE no la prevé"],
  "R 202.5": ["RLGCP 202.5", "RLCE 178.3"],
};

export const ROTULOS_REGIMEN: Readonly<Record<string, Readonly<Record<ClaveRegimen, string>>>> = {
  "Acreditación (Ley 32069)": {
    "Ley 32069": "Acreditación con comprobantes (RLGCP 201.1)",
    "Ley 30225": "Acreditación con comprobantes (RLCE 178.5, 199.4 y 208.16)",
    Privado: "Acreditación con comprobantes (según el contrato)",
  },
  "GG variable diario (Ley 30225)": {
    "Ley 32069": "GG variable diario (de la Ley 30225: no aplica en la Ley 32069)",
    "Ley 30225": "GG variable diario (RLCE 199.3 y 200)",
    Privado: "GG variable diario × días (según el contrato)",
  },
  "Garantía prorrateada (Ley 32069)": {
    "Ley 32069": "Garantía prorrateada (retención)",
    "Ley 30225": "Garantía prorrateada (retención)",
    Privado: "Garantía prorrateada (retención)",
  },
  "Fija (100 %)": {
    "Ley 32069": "Fija (100 %)",
    "Ley 30225": "Fija (100 %): no aplica en la Ley 30225 (rige el rango del RLCE 68.6)",
    Privado: "Fija (100 %), referencia de la Ley 32069",
  },
  "Limitada (95 % a 110 %)": {
    "Ley 32069": "Limitada (95 % a 110 %)",
    "Ley 30225": "Rango 90 % a 110 % (RLCE 68.6)",
    Privado: "Limitada (95 % a 110 %), referencia de la Ley 32069",
  },
};

/** Cómo se lee una opción de lista bajo un régimen; lo guardado no cambia. */
export function rotuloLista(valor: unknown, r: ConRegimen): string {
  const opcion = conCliente(String(valor ?? ""), r);
  if (Object.hasOwn(ROTULOS_REGIMEN, opcion)) return ROTULOS_REGIMEN[opcion]![claveRegimen(r)];
  const [, antes, clave] = /^(.*)\((R [^()]*)\)\s*$/s.exec(opcion) ?? [];
  const neutra = clave?.trim() ?? "";
  if (!Object.hasOwn(CITAS_LISTA, neutra)) return opcion;
  return `${antes}(${cita(r, ...CITAS_LISTA[neutra]!)})`;
}

export interface ReglaOferta {
  aplica: boolean;
  /** Porcentajes mínimo y máximo. */
  rango: readonly [number, number] | null;
  /** Los que el usuario puede elegir. */
  metodos: readonly string[];
  metodo: string;
  rotulo: string;
  cita: string;
}

const [LIMITADA, FIJA] = LISTAS.ofertaMetodo;

function oferta32069(obra: Obra, guardado: string): ReglaOferta {
  const reembolsable = [obra.modalidad, obra.sistema].includes("Costo reembolsable");
  if (obra.entrega === "Diseño y construcción" && !reembolsable) {
    return {
      aplica: true,
      rango: [100, 100],
      metodos: [FIJA],
      metodo: FIJA,
      rotulo: "Fija: 100 % en ejecución de obra; diseño ≥ 90 % (RLGCP 166.2)",
      cita: "RLGCP 166.2",
    };
  }
  const fija = guardado === FIJA;
  return {
    aplica: true,
    rango: [95, 110],
    metodos: [LIMITADA, FIJA],
    metodo: fija ? FIJA : LIMITADA,
    rotulo: fija ? "Fija: 100 % de la cuantía (RLGCP 165 b)" : "Rango 95 % a 110 % (RLGCP 165 a)",
    cita: "RLGCP 165",
  };
}

export function reglaOferta(r: ConRegimen, metodoGuardado?: unknown): ReglaOferta {
  const obra = typeof r === "object" && r ? r : {};
  const guardado = soloTexto(typeof metodoGuardado === "string" ? metodoGuardado : obra.oferta_metodo);
  const regimen = regimenTexto(r);
  const sinRango = (rotulo: string): ReglaOferta => ({
    aplica: false,
    rango: null,
    metodos: [],
    metodo: guardado,
    rotulo,
    cita: "",
  });
  switch (regimen) {
    case "Ley 32069":
      return oferta32069(obra, guardado);
    case "Ley 30225":
      return {
        aplica: true,
        rango: [90, 110],
        metodos: [],
        metodo: METODO_OFERTA_30225,
        rotulo: METODO_OFERTA_30225,
        cita: "RLCE 68.6",
      };
    case "Otro":
      return sinRango("No aplica (régimen «Otro»: según el contrato)");
    case "":
      return sinRango("Registre el régimen en Proyecto");
    default:
      return sinRango("No aplica (obra privada)");
  }
}
