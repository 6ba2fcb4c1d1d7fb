// Validación de las preguntas con varios datos.

import { vacio } from "@marevia/shared/base/leer";
import { type DefCampo, fieldOf } from "@marevia/shared/catalogo";
import { validarEntrada } from "@marevia/shared/texto/valores";
import type { ErroresDialogo } from "../kit/dialogos";
import { partesMensaje, textoCadena } from "../nucleo/formato";

type Valores = Readonly<Record<string, unknown>>;
type Errores = Record<string, string>;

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
    extra?: (valores: V) => ErroresDialogo,
  ) =>
  (valores: V): ErroresDialogo => ({ ...extra?.(valores), ...erroresFormulario(valores, {}, obligatorios) });

const CAMPOS_NUEVA_OBRA = Object.fromEntries(
  ["fecha_ppto", "inicio", "plazo", "codigo", "regimen", "dpto", "ubic", "igv"].map(clave => [
    clave,
    fieldOf("proyecto", clave)!,
  ]),
);

export const erroresNuevaObra = (valores: Valores): Errores =>
  erroresFormulario(valores, CAMPOS_NUEVA_OBRA, { nombre: "Escriba el nombre de la obra." });
