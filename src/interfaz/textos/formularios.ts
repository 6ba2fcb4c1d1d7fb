// Validación de las preguntas con varios datos y textos del Panel y del inicio.

import { type DefCampo, fieldOf } from "@marevia/shared/catalogo";
import { esNumeroFinito } from "../../common/valor-motivo";
import { validarEntrada } from "../../common/valores";
import { formatoMoneda, formatoNumero, formatoPorcentaje, partesMensaje } from "../nucleo/formato";
import { textoCadena } from "./contrato";

type Valores = Readonly<Record<string, unknown>>;
type Errores = Record<string, string>;

const vacio = (valor: unknown) => textoCadena(valor).trim() === "";

/** `obligatorios` lleva el mensaje de cada clave que no puede quedar vacía. */
export function erroresFormulario(
  valores: Valores,
  campos: Readonly<Record<string, DefCampo>>,
  obligatorios: Readonly<Record<string, string>>,
): Errores {
  const errores: Errores = {};
  for (const [clave, mensaje] of Object.entries(obligatorios)) {
    if (vacio(valores[clave])) errores[clave] = mensaje;
  }
  for (const [clave, campo] of Object.entries(campos)) {
    if (errores[clave] || vacio(valores[clave])) continue;
    const resultado = validarEntrada(campo, textoCadena(valores[clave]));
    if (!resultado.ok) errores[clave] = partesMensaje(resultado).principal;
  }
  return errores;
}

/** El valor que se guarda, o null si lo escrito no es válido. */
export function valorValidado(valores: Valores, clave: string, campo: DefCampo): string | number | null {
  const resultado = validarEntrada(campo, textoCadena(valores[clave]));
  return resultado.ok ? resultado.valor : null;
}

/** La validación de `pedirDatos`: un dato que falta pesa más que cualquier otra observación. */
export const validadorFormulario =
  <V extends Valores>(
    obligatorios: Readonly<Record<string, string>>,
    extra?: (valores: V) => Readonly<Record<string, string | false | null | undefined>>,
  ) =>
  (valores: V): Errores => {
    const observados = Object.entries(extra?.(valores) ?? {}).filter((par): par is [string, string] =>
      Boolean(par[1]),
    );
    return { ...Object.fromEntries(observados), ...erroresFormulario(valores, {}, obligatorios) };
  };

const CAMPOS_NUEVA_OBRA = Object.fromEntries(
  ["fecha_ppto", "inicio", "plazo", "codigo", "regimen", "dpto", "ubic", "igv"].map(clave => [
    clave,
    fieldOf("proyecto", clave)!,
  ]),
);

export const erroresNuevaObra = (valores: Valores): Errores =>
  erroresFormulario(valores, CAMPOS_NUEVA_OBRA, { nombre: "Escriba el nombre de la obra." });

export const numeroONulo = (valor: unknown): number | null => (esNumeroFinito(valor) ? valor : null);

/** Con el empate hacia arriba: no es el redondeo del dinero de la obra, sino el de la curva del Panel. */
export const redondearCentimos = (valor: number): number => Math.round(valor * 100) / 100;

/** Con "+" delante de lo positivo: desviaciones. */
export const conSigno = (valor: number, dec = 2): string =>
  (valor > 0 ? "+" : "") + formatoNumero(valor, dec);

export function valorKpi(valor: unknown, formato: string, moneda: string): string {
  if (valor === "#N/A" || valor === "REVISAR") return "Revisar";
  if (typeof valor === "string") return valor;
  if (!esNumeroFinito(valor)) return "—";
  if (formato === "monto") return formatoMoneda(valor, moneda);
  return formato === "pct" ? formatoPorcentaje(valor) : formatoNumero(valor);
}

export interface PasoInicial {
  id: string;
  titulo: string;
  texto: string;
  boton: string;
  pantalla: string;
}

const paso = (pantalla: string, titulo: string, texto: string, boton: string): PasoInicial => ({
  id: pantalla,
  titulo,
  texto,
  boton,
  pantalla,
});

export const PASOS_INICIALES: readonly PasoInicial[] = [
  paso(
    "proyecto",
    "Complete los datos del proyecto",
    "Plazo, fecha de inicio, gastos generales, utilidad, IGV, adelantos y retención.",
    "Abrir Proyecto",
  ),
  paso(
    "partidas",
    "Defina los títulos y las partidas",
    "Cree código, descripción y unidad. Complete el APU después de preparar cantidades y recursos.",
    "Abrir Partidas y APU",
  ),
  paso(
    "metrados",
    "Registre los metrados",
    "Planilla por elemento; deje Metrado directo vacío si usa planilla.",
    "Abrir Metrados",
  ),
  paso(
    "recursos",
    "Prepare recursos y complete los APU",
    "Registre precios sin IGV; vuelva a Partidas y APU para definir consumos, cuadrillas y rendimiento. Revise el Presupuesto antes de aprobar.",
    "Abrir Recursos",
  ),
  paso(
    "contrato",
    "Apruebe el presupuesto como contrato",
    "Copia metrados y precios como base contractual.",
    "Abrir Contrato",
  ),
  paso(
    "programa",
    "Programe las partidas por mes",
    "Da el calendario valorizado y el avance programado.",
    "Abrir Programa",
  ),
  paso(
    "reajuste",
    "Registre la fórmula polinómica",
    "Puede copiarla desde Polinómica y completar los índices.",
    "Abrir Reajuste",
  ),
];

export const textoInicio = (internacional: boolean): string =>
  internacional
    ? "Presupuestos tipo S10, análisis de precios unitarios (APU), metrados, insumos, fórmula polinómica, cronograma CPM y Curva S — con opción de seguimiento Lean y valorizaciones de obra. En su equipo, con o sin internet."
    : "Presupuesto con APU y metrados, contrato, avances, valorizaciones con reajuste por fórmula polinómica (DS 011-79-VC), cierres de período y liquidación. En su equipo, con o sin internet.";
