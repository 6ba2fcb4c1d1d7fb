// Qué texto, color y permiso tiene cada celda, y cómo se lee lo que se escribe en ella.

import type { DefCampo } from "@marevia/shared/catalogo";
import { esSintetica } from "@marevia/shared/metrados/agrupar";
import { rotuloLista } from "@marevia/shared/norma/regimen";
import { conImpuesto } from "@marevia/shared/texto/internacional";
import { esErrorMotor, esNumeroFinito, motivoFila, valorOMotivo } from "@marevia/shared/texto/valor-motivo";
import { normaliza, type ResultadoValidacion, validarEntrada } from "@marevia/shared/texto/valores";
import {
  fechaCorta,
  fechaHora,
  formatoNumero,
  formatoPorcentaje,
  porCien,
  type TextoCelda,
} from "../nucleo/formato";
import { claseEstado } from "../nucleo/palabras";
import { type ColumnaGrilla, type FilaGrilla, ID_FILA_NUEVA, type TipoColumna } from "./tipos";

export const esTipoNumerico = (tipo: TipoColumna): boolean =>
  tipo === "num" || tipo === "int" || tipo === "pct" || tipo === "mix";

/** Cifras, códigos y fechas: a medias dirían otra cosa. */
export const esExacta = (tipo: TipoColumna): boolean =>
  esTipoNumerico(tipo) || tipo === "codigo" || tipo === "fecha" || tipo === "fechahora";

/** Un título u opción con la cita del régimen de la obra y el impuesto de su país. */
export const rotuloOpcion = (texto: string, regimen: string): string =>
  conImpuesto(rotuloLista(texto, regimen));

export const estaVacio = (valor: unknown): boolean => valor === null || valor === undefined || valor === "";

export const campoGuardado = ({ campo, campoGuardar }: ColumnaGrilla): string => campoGuardar ?? campo;

function textoValor(valor: unknown, { tipo, dec }: ColumnaGrilla, regimen: string): string {
  if (estaVacio(valor)) return "";
  switch (tipo) {
    case "num":
    case "mix":
      return formatoNumero(valor, dec);
    case "int":
      return formatoNumero(valor, 0);
    case "pct":
      return formatoPorcentaje(valor, dec);
    case "fecha":
      return fechaCorta(valor);
    case "fechahora":
      return fechaHora(valor);
    case "lista":
      return rotuloOpcion(String(valor), regimen);
    default:
      return String(valor);
  }
}

/** Texto y clase de estado de una celda; un error del motor se lee como su motivo. */
export function escribirCelda(columna: ColumnaGrilla, fila: FilaGrilla, regimen: string): TextoCelda {
  const valor = fila[columna.campo];
  if (fila.id === ID_FILA_NUEVA && estaVacio(valor)) return { texto: "" };
  const dicho = columna.formato ? columna.formato(valor, fila) : valor;
  const error = esErrorMotor(dicho);
  const texto = error
    ? String(valorOMotivo(dicho, motivoFila(fila)))
    : columna.formato
      ? String(dicho ?? "")
      : textoValor(valor, columna, regimen);
  const propia = columna.clase?.(valor, fila);
  if (propia) return { texto, clase: propia };
  if (error) return { texto, clase: "est-rev" };
  if (columna.tipo === "estado") return { texto, clase: claseEstado(texto) };
  return {
    texto,
    clase: esTipoNumerico(columna.tipo) && esNumeroFinito(valor) && valor < 0 ? "neg" : undefined,
  };
}

export const textoCelda = (columna: ColumnaGrilla, fila: FilaGrilla, regimen: string): string =>
  escribirCelda(columna, fila, regimen).texto;

/** Reúne a las de abajo: la calculada, o la que el presupuesto guarda. */
export const reuneFilas = (fila: FilaGrilla): boolean => esSintetica(fila) || fila.tipo === "Título";

/** La columna admite que se escriba en ella; cada fila puede negarlo con `celdaEditable`. */
export const columnaEditable = ({ entrada, bloqueada }: ColumnaGrilla): boolean =>
  entrada === true && !bloqueada;

export function celdaEditable(columna: ColumnaGrilla, fila: FilaGrilla): boolean {
  if (fila._bloq) return false;
  const sinCrear = fila.id === ID_FILA_NUEVA && !fila._idReal;
  return (sinCrear && !columna.tambienEnNueva) || (columna.editableEn?.(fila) ?? true);
}

/** Vaciar una de estas celdas equivale a borrar la fila: sin ella no es nada. */
export function esCampoClave(tabla: string | undefined, campo: string, fila: FilaGrilla): boolean {
  switch (tabla) {
    case "apu":
      return campo === "rec";
    case "partidas":
      return campo === "item" || campo === "tipo" || (campo === "cod" && fila.tipo === "Partida");
    case "recursos":
      return campo === "cod";
    default:
      return false;
  }
}

/** El valor como se corrige: sin miles, sin signo de porcentaje. */
export function textoEdicion(valor: unknown, { kind }: DefCampo, regimen: string): string {
  if (estaVacio(valor) || valor === "#N/A") return "";
  if (kind === "date") return fechaCorta(valor);
  if (kind === "list") return rotuloOpcion(String(valor), regimen);
  if (kind === "pct" && esNumeroFinito(valor)) return String(porCien(valor));
  return String(valor);
}

/** La opción con que las pantallas nombran un valor guardado con otro texto. */
export const opcionVisible = ({ opciones, alias }: DefCampo, valor: unknown): unknown =>
  (alias && opciones?.find(opcion => alias[opcion] === valor)) ?? valor;

/** Del rótulo que se ve a la opción que se guarda. */
function opcionDeRotulo(texto: string, opciones: readonly string[], regimen: string): string {
  const buscado = texto.trim();
  return opciones.find(opcion => opcion !== texto && rotuloOpcion(opcion, regimen) === buscado) ?? texto;
}

/** El código de la lista que solo difiere en mayúsculas o tildes; si hay dos así, no se elige por el usuario. */
function buscadorDeCodigos(exactos: ReadonlySet<string>): (texto: string) => string {
  let parecidos: Map<string, string | null> | undefined;
  return texto => {
    if (exactos.has(texto.trim())) return texto;
    if (!parecidos) {
      parecidos = new Map();
      for (const codigo of exactos) {
        const comparable = normaliza(codigo);
        parecidos.set(comparable, parecidos.has(comparable) ? null : codigo);
      }
    }
    const dicho = normaliza(texto);
    // Una hoja de cálculo convierte el índice 03 en 3, y una partida importada lleva el código de su ítem: P-01.01.
    return parecidos.get(dicho) ?? parecidos.get(`0${dicho}`) ?? parecidos.get(`p-${dicho}`) ?? texto;
  };
}

/** Las reglas de una columna para leer lo escrito o pegado en ella. */
export interface LectorColumna {
  campo: DefCampo;
  opciones: readonly string[];
  leer(texto: string): ResultadoValidacion;
}

export function lectorDeColumna(
  campo: DefCampo,
  codigos: Readonly<Record<string, readonly string[]>> | undefined,
  regimen: string,
): LectorColumna {
  const { fuente } = campo;
  const opciones = (fuente ? codigos?.[fuente] : campo.opciones) ?? [];
  const admitidos = new Set(opciones);
  const elegir = fuente
    ? buscadorDeCodigos(admitidos)
    : (texto: string) => opcionDeRotulo(texto, opciones, regimen);
  const lista = fuente && codigos?.[fuente] ? admitidos : undefined;
  return { campo, opciones, leer: texto => validarEntrada(campo, elegir(texto), lista) };
}
