// Quien escribe donde no se puede sabe por qué no cambia y dónde se cambia: si no, creería que quedó.

import { mostrarAviso } from "../nucleo/avisos";
import { leerEstado } from "../nucleo/estado";
import { accionesPara } from "../nucleo/lugares";
import { porQueNoEdita } from "../nucleo/permisos";
import { columnaEditable, reuneFilas } from "./celda";
import type { ControlGrilla } from "./control";
import type { DatosGrilla } from "./datos";
import type { Celda } from "./seleccion";
import type { ColumnaGrilla, FilaGrilla } from "./tipos";

/**
 * The first reason that applies wins: permission, then the row, then the column. Each is a
 * fragment that completes the sentence built by the caller, hence no capital or full stop.
 */
function porQue({ editable, props }: DatosGrilla, columna: ColumnaGrilla, fila: FilaGrilla): string {
  const sinPermiso = editable ? null : porQueNoEdita(leerEstado(), props.tabla);
  if (sinPermiso) return sinPermiso;
  // Goes before the _bloq check because a heading may carry that mark too, and would be blamed on
  // a closed period.
  if (reuneFilas(fila)) return "esta fila reúne a las de abajo";
  if (fila._bloq) return "es de un período cerrado";
  const { origen } = columna;
  const dicho = typeof origen === "function" ? origen(fila) : origen;
  if (dicho) return dicho;
  if (!columnaEditable(columna)) return "sale de los demás datos";
  // Here neither a lock nor the column explains it, so what remains is the row itself or a
  // read-only grid.
  return editable ? "en esta fila no se usa" : "aquí solo se consulta";
}

export function avisarQueNoSeEscribe({ datos }: ControlGrilla, { fila: i, col }: Celda): void {
  const [columna, fila] = [datos.columnas[col]!, datos.filas[i]!];
  // Una lista calculada no es de nadie.
  if (!datos.tabla) return;
  const texto = `«${datos.rotulo(columna.titulo)}» no se escribe: ${porQue(datos, columna, fila)}.`;
  // The action is looked up from the finished sentence, so rewording a reason can change which one
  // is offered.
  const accion = accionesPara(texto);
  mostrarAviso("info", texto, undefined, accion.length > 0 ? { accion, duracion: 8000 } : {});
}
