// Textos guardados que las pantallas muestran de otra forma, y nombres de códigos.
import { LISTAS } from "./listas";

/** Modificaciones: lo guardado es "Deductivo vinculante"; se escribe y se lee "vinculado". */
export const TIPO_MODIF_VISIBLE = ["Adicional", "Mayor metrado", "Deductivo", "Deductivo vinculado"] as const;
export const ALIAS_TIPO_MODIF = { "Deductivo vinculado": "Deductivo vinculante" } as const;
export const tipoModifVisible = <T>(tipo: T) =>
  tipo === "Deductivo vinculante" ? "Deductivo vinculado" : tipo;

/** Solo para los mayores metrados: aprobarlos es aprobar su pago. */
export const ALIAS_ESTADO_MODIF = { "Aprobado para pago": "Aprobado" } as const;
export const estadoModifVisible = <T>(estado: T) => (estado === "Aprobado" ? "Aprobado para pago" : estado);
export const estadoModifGuardado = (estado: string): string =>
  estado === "Aprobado para pago" ? ALIAS_ESTADO_MODIF[estado] : estado;

/** La retención que hace de garantía de fiel cumplimiento; el nombre guardado cita una ley y el visible no. */
export const RET_MODO_GARANTIA = LISTAS.retModo[1];
export const RET_MODO_NEUTRO = "Garantía prorrateada (retención)";
export const ALIAS_RET_MODO = { [RET_MODO_NEUTRO]: RET_MODO_GARANTIA } as const;
export const retModoVisible = <T>(modo: T) => (modo === RET_MODO_GARANTIA ? RET_MODO_NEUTRO : modo);

/** Opciones que cambian el cálculo. */
export const REAJ_TIPO_INEI = LISTAS.reajTipo[1];
export const AMORT_MAT_UTILIZADO = LISTAS.amortMat[2];
/** Estas dos se reconocen por cómo empiezan. */
export const DED_LITERAL = "Literal 7 E";
export const DMAT_TEXTO = "Texto del art. 7 D";
export const PIE_POR_SUBPRESUPUESTO = LISTAS.pieModo[1];
export const PIE_REDONDEO_SUMA = LISTAS.pieRedondeo[0];

export const NOMBRE_TIPO_VALORIZACION = {
  OP: "Obra principal",
  AD: "Prestación adicional",
  MM: "Mayores metrados",
  MGG: "Mayores gastos generales",
  MCD: "Mayores costos directos",
  IL: "Intereses legales",
} as const;

/** Especialidades de la norma de metrados; una especialidad es válida si es clave de esta tabla. */
export const CODIGO_ESPECIALIDAD = {
  "Obras provisionales, trabajos preliminares, seguridad y salud": "OE.1",
  Estructuras: "OE.2",
  Arquitectura: "OE.3",
  "Instalaciones sanitarias": "OE.4",
  "Instalaciones eléctricas y mecánicas": "OE.5",
  Comunicaciones: "OE.6",
  Gas: "OE.7",
  "Habilitación urbana": "HU",
  "Otras especialidades": "Otras",
} as const;

/** Nombres que usaban los archivos antiguos. */
export const ESPECIALIDAD_ANTERIOR = {
  "Instalaciones eléctricas": "Instalaciones eléctricas y mecánicas",
  "Instalaciones mecánicas": "Instalaciones eléctricas y mecánicas",
} as const;

/** Sin decirlo, la garantía exigida no se explica con los aumentos. */
export const EXIGIDA_CON_REDUCCIONES =
  "La garantía exigida no pasa de la del monto vigente, que ya descuenta las reducciones aprobadas.";
