// Abrir el editor de una celda, guardar lo escrito y seguir a la celda siguiente.

import type { ListasOpciones } from "@marevia/shared/programa/tipos-vistas";
import { leerEstado } from "../nucleo/estado";
import { mismoValor } from "../nucleo/pendientes";
import { guardarViendo, versionVista } from "../nucleo/reemplazo";
import { borrarFilasGrilla, vaciarFilaNueva } from "./borrado";
import { campoDeColumna } from "./campos";
import {
  campoGuardado,
  esCampoClave,
  esTipoNumerico,
  estaVacio,
  type LectorColumna,
  lectorDeColumna,
  reuneFilas,
  textoEdicion,
} from "./celda";
import type { ControlGrilla } from "./control";
import { abrirEditor } from "./editor";
import { type Celda, destino, type Paso, unaCelda } from "./seleccion";
import { type ColumnaGrilla, type FilaGrilla, ID_FILA_NUEVA } from "./tipos";

export const lectorDe = ({ datos }: ControlGrilla, columna: ColumnaGrilla): LectorColumna =>
  lectorDeColumna(campoDeColumna(datos.props.tabla, columna), datos.props.opciones, datos.regimen);

/** Un título se salta: lo que se tecleara en él se perdería, y lo siguiente caería una fila más arriba. */
function filasHastaEscribible(control: ControlGrilla, { fila, col }: Celda, direccion: Paso): number {
  const { filas } = control.datos;
  const paso = direccion === "abajo" ? 1 : -1;
  for (let n = 1; filas[fila + n * paso]; n++) {
    const i = fila + n * paso;
    if (!reuneFilas(filas[i]!) || control.esEditable({ fila: i, col })) return n;
  }
  return 0;
}

/** Lo calculado se salta: lo que se tecleara ahí se perdería. Cero si ya no queda dónde escribir. */
function columnasHastaEscribible(control: ControlGrilla, { fila, col }: Celda, direccion: Paso): number {
  const paso = direccion === "derecha" ? 1 : -1;
  for (let n = 1; control.datos.columnas[col + n * paso]; n++)
    if (control.esEditable({ fila, col: col + n * paso })) return n;
  return 0;
}

/** Mueve la celda activa; hacia abajo, o tras su última celda, la fila nueva se da por terminada. */
export function moverCelda(control: ControlGrilla, direccion: Paso): void {
  const { filas, columnas } = control.datos;
  if (filas.length === 0 || columnas.length === 0) return;
  const origen = control.rango?.ancla;
  // La fila que se escribía ya no está a la vista: lo que siga no es para otra.
  if (!origen) return;
  const enVertical = direccion === "arriba" || direccion === "abajo";
  const pasos = enVertical
    ? filasHastaEscribible(control, origen, direccion)
    : columnasHastaEscribible(control, origen, direccion);
  const termina = direccion === "abajo" || (direccion === "derecha" && pasos === 0);
  if (termina && control.datos.filaEnCurso && filas[origen.fila]!.id === ID_FILA_NUEVA) {
    control.datos.terminarFilaNueva();
    control.refrescar();
    // La fila siguiente se empieza por su código, no por la cantidad en que terminó la anterior.
    control.scrollX(0);
    control.seleccionar(unaCelda({ fila: control.rango!.ancla.fila, col: 0 }));
  } else {
    const tamano = { filas: filas.length, columnas: columnas.length };
    // Sin dónde escribir al lado, se ve lo que sigue.
    control.seleccionar(unaCelda(destino(origen, direccion, tamano, enVertical ? pasos : pasos || 1)));
    // Los títulos de la primera partida se ven aunque no se pase por ellos.
    if (enVertical && pasos === 0)
      control.widget.mostrar({ fila: direccion === "arriba" ? 0 : filas.length - 1, col: origen.col });
  }
}

/** Guarda el valor de una celda, o borra su fila si era la clave y quedó vacía. */
function guardarCelda(
  control: ControlGrilla,
  fila: FilaGrilla,
  columna: ColumnaGrilla,
  valor: string | number | null,
  escribio: boolean,
): void {
  const { datos } = control;
  const campo = campoGuardado(columna);
  const antes = fila[campo];
  const nueva = fila.id === ID_FILA_NUEVA;
  if (nueva && valor === null) {
    if (datos.filaEnCurso) void vaciarFilaNueva(control, [columna]);
  } else if (!nueva && valor === null && !estaVacio(antes) && esCampoClave(datos.props.tabla, campo, fila)) {
    void borrarFilasGrilla(control, [fila]);
  } else if (escribio || !mismoValor(valor, antes)) {
    void datos.guardarCelda(fila, columna, valor);
  }
}

/** `tecla`: la que abrió el editor y reemplaza a lo que había. */
export function editorCelda(control: ControlGrilla, celda: Celda, tecla: string | null = null): void {
  control.editor?.cerrar();
  const { datos, widget } = control;
  const fila = datos.filas[celda.fila];
  const columna = datos.columnas[celda.col];
  if (!fila || !columna || !control.esEditable(celda)) return;
  widget.mostrar(celda);
  widget.asomar(celda);
  const { campo, opciones, leer } = lectorDe(control, columna);
  const version = versionVista();
  control.editor = abrirEditor({
    raiz: control.raiz,
    celda: () => widget.nodoALaVista(celda),
    titulo: datos.rotulo(columna.titulo),
    memo: columna.tipo === "memo",
    numerica: esTipoNumerico(columna.tipo),
    texto: textoEdicion(fila[campoGuardado(columna)], campo, datos.regimen),
    tecla,
    idLista: `dl-${datos.props.id}-${campo.key}`,
    opciones: campo.fuente ? opciones : opciones.map(opcion => datos.rotulo(opcion)),
    nombres: campo.fuente ? leerEstado().nombres?.[campo.fuente as keyof ListasOpciones] : undefined,
    listaCerrada: campo.kind === "list" || campo.fuente !== undefined,
    leer,
    confirmar(valor, escribio) {
      guardarViendo(version, () => guardarCelda(control, fila, columna, valor, escribio));
    },
    terminar(direccion, devolverFoco) {
      control.editor = null;
      if (devolverFoco) control.enfocar();
      control.refrescar();
      if (direccion) moverCelda(control, direccion);
    },
  });
}
