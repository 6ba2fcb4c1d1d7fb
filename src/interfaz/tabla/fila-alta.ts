// Del registro al formulario guiado, y del formulario a la fila que se guarda.

import { clave } from "@marevia/shared/base/leer";
import { type DefCampo, fieldOf, TABLES } from "@marevia/shared/catalogo";
import { compararItem } from "@marevia/shared/metrados/agrupar";
import { padreDe, siguienteItem } from "@marevia/shared/metrados/metrados-planilla";
import { esNumeroFinito } from "@marevia/shared/texto/valor-motivo";
import { validarEntrada } from "@marevia/shared/texto/valores";
import { estaVacio, opcionVisible } from "../grilla/celda";
import type { FilaGrilla, FilaParcial } from "../grilla/tipos";
import { porCien } from "../nucleo/formato";
import { mismoValor } from "../nucleo/pendientes";
import {
  CAMPO_UNICO_ALTA,
  campoAplica,
  campoObligatorio,
  campoVisible,
  defectosFilaNueva,
  naceBorrador,
  type TablaAlta,
  type ValoresAlta,
} from "./reglas-alta";

export type Codigos = Readonly<Record<string, readonly string[]>>;
export type ErroresAlta = Readonly<Record<string, string>>;

export const camposAlta = (tabla: TablaAlta): readonly DefCampo[] => TABLES[tabla].fields;

function textoCampo(campo: DefCampo, valor: unknown): string {
  if (estaVacio(valor)) return "";
  if (campo.kind === "pct" && esNumeroFinito(valor)) return String(porCien(valor));
  return String(opcionVisible(campo, valor));
}

/** Lo propuesto por quien abre el formulario puede más que lo habitual, y el registro más que todo. */
export function valoresIniciales(
  tabla: TablaAlta,
  preseleccion: ValoresAlta = {},
  inicial: ValoresAlta = {},
  registro?: FilaGrilla,
): Record<string, string> {
  const valores = { ...defectosFilaNueva(tabla), ...preseleccion, ...inicial };
  if (registro)
    for (const campo of camposAlta(tabla)) valores[campo.key] = textoCampo(campo, registro[campo.key]);
  return valores;
}

/** Por dónde se empieza a escribir: lo primero que falta y el usuario puede llenar. */
export const primerCampoVacio = (
  tabla: TablaAlta,
  valores: ValoresAlta,
  fijos: ValoresAlta = {},
): string | undefined =>
  camposAlta(tabla).find(
    ({ key }) => !valores[key]?.trim() && !(key in fijos) && campoObligatorio(tabla, key, valores),
  )?.key;

/** El formulario está como se abrió: escribir y borrar no cuenta. */
export const sinCambios = (tabla: TablaAlta, valores: ValoresAlta, limpio: ValoresAlta): boolean =>
  camposAlta(tabla).every(({ key }) => (valores[key] ?? "") === (limpio[key] ?? ""));

interface FormularioAlta {
  tabla: TablaAlta;
  valores: ValoresAlta;
  codigos: Codigos;
  registro?: FilaGrilla;
}

/** Lee los campos a la vista; sin `exigir`, lo que falta no es un error. */
export function leerFormulario(
  { tabla, valores, codigos, registro }: FormularioAlta,
  exigir: boolean,
): { fila: FilaParcial; errores: ErroresAlta } {
  const fila: FilaParcial = registro ? { id: registro.id } : {};
  const errores: Record<string, string> = {};
  for (const campo of camposAlta(tabla)) {
    const { key, fuente } = campo;
    if (!campoVisible(tabla, key, valores)) {
      // Al cambiar de método no quedan las medidas del anterior.
      if (!campoAplica(tabla, key, valores)) fila[key] = null;
      continue;
    }
    const texto = valores[key] ?? "";
    if (exigir && texto.trim() === "" && campoObligatorio(tabla, key, valores)) {
      errores[key] = `Complete «${campo.label.replace(/\.$/, "")}».`;
      continue;
    }
    const leido = validarEntrada(campo, texto, fuente ? codigos[fuente] : undefined);
    if (leido.ok) fila[key] = leido.valor;
    else errores[key] = leido.mensaje;
  }
  if (naceBorrador(tabla)) {
    const estado = String(registro?.estado || "Borrador");
    fila.estado = fieldOf(tabla, "estado")?.alias?.[estado] ?? estado;
  }
  if (tabla === "avances" && esNumeroFinito(fila.cant) && fila.cant < 0 && !fila.doc) {
    errores.doc ??= "Indique el documento que sustenta la corrección negativa.";
  }
  return { fila, errores };
}

/** De un registro que se corrige, solo lo que cambió aquí: lo demás pudo cambiarlo otro con el formulario abierto. */
export const soloLoCambiado = (fila: FilaParcial, registro: FilaGrilla): FilaParcial =>
  Object.fromEntries(
    Object.entries(fila).filter(([campo, valor]) => campo === "id" || !mismoValor(valor, registro[campo])),
  );

const ERROR_REPETIDA = "Esta referencia ya existe. Revise el registro anterior o use otra.";

/** Lo que no se puede repetir y ya es de otro registro; el ítem, solo dentro de su subpresupuesto, si lo tiene. */
export function repetidas(
  { tabla, valores, registro }: Omit<FormularioAlta, "codigos">,
  registradas: readonly FilaGrilla[],
): ErroresAlta {
  const otras = registradas.filter(({ id }) => id !== registro?.id);
  const errores: Record<string, string> = {};
  const unico = CAMPO_UNICO_ALTA[tabla];
  const buscada = unico && campoVisible(tabla, unico, valores) ? clave(valores[unico]) : "";
  if (unico && buscada && otras.some(fila => clave(fila[unico]) === buscada)) errores[unico] = ERROR_REPETIDA;

  const item = tabla === "partidas" ? clave(valores.item) : "";
  const subp = clave(valores.subp);
  // Uno repetido desde antes no impide corregir lo demás.
  const sigueEnSuLugar = item === clave(registro?.item) && subp === clave(registro?.subp);
  if (!item || sigueEnSuLugar) return errores;
  const suyas = subp ? otras.filter(fila => clave(fila.subp) === subp) : otras;
  const previa = suyas.find(fila => fila.item && compararItem(fila.item, item) === 0);
  if (previa)
    errores.item = `El ítem ${previa.item} es de «${previa.desc ?? ""}». El siguiente libre es ${siguienteItem(suyas, padreDe(item))}.`;
  return errores;
}
