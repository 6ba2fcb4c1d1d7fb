// Copiar, pegar y vaciar rangos, como texto tabulado que entienden las hojas de cálculo.

import { esSintetica } from "@marevia/shared/metrados/agrupar";
import { leerTabla } from "@marevia/shared/texto/leer-tabla";
import { abrirDialogo } from "../kit/dialogos";
import { mostrarAviso } from "../nucleo/avisos";
import { listaAcotada, textoConteo, textoCopia } from "../nucleo/formato";
import { avisarSinLugar } from "../nucleo/sin-lugar";
import { borrarFilasGrilla, rotuloFila, vaciarFilaNueva } from "./borrado";
import { columnaEditable } from "./celda";
import type { ControlGrilla } from "./control";
import { lectorDe } from "./edicion";
import { avisarQueNoSeEscribe } from "./no-se-escribe";
import { type PedidoPegado, planPegado, type Reparto, repartosPosibles } from "./pegado";
import { pegadoPorCodigo } from "./pegado-por-codigo";
import { limitesDe } from "./seleccion";
import { type ColumnaGrilla, type FilaGrilla, ID_FILA_NUEVA } from "./tipos";
import { planVaciado } from "./vaciado";

interface Copiado {
  texto: string;
  campos: readonly string[];
  filas: readonly FilaGrilla[];
  sinTitulos: boolean;
}

/** Lo último copiado aquí: al pegarlo en las mismas columnas, cada valor vuelve a la suya. */
let copiado: Copiado = { texto: "", campos: [], filas: [], sinTitulos: false };
// El portapapeles del sistema puede cambiar los saltos de línea.
const sinRetornos = (texto: string) => texto.replaceAll("\r", "");

/** Las celdas copiadas, cada una en su columna de destino; null si no son las mismas. */
function enSusColumnas(celdas: string[][], destino: readonly string[]): (string | undefined)[][] | null {
  const { campos, filas } = copiado;
  if (campos.every((campo, i) => campo === destino[i])) return celdas;
  // Dos planillas tienen unas columnas u otras según lo que se mide en ellas.
  if (campos[0] !== destino[0] || !filas.some(({ _copia }) => _copia)) return null;
  const lugares = destino.map(campo => campos.indexOf(campo));
  const ancho = lugares.findLastIndex(lugar => lugar >= 0) + 1;
  return celdas.map(fila => lugares.slice(0, ancho).map(lugar => fila[lugar]));
}

/** Sin el subtotal de un grupo: al volver de la hoja de cálculo mediría otra vez a sus filas. */
const porCopiar = (fila: FilaGrilla, { campo, campoGuardar = campo }: ColumnaGrilla): unknown =>
  fila[fila._tipo === "grupo" ? campoGuardar : campo];

/** El texto del rango elegido; null si no hay nada elegido. */
function copiarRango(control: ControlGrilla): string | null {
  if (!control.rango) return null;
  const { arriba, abajo, izquierda, derecha } = limitesDe(control.rango);
  const columnas = control.datos.columnas.slice(izquierda, derecha + 1);
  const filas = control.datos.filas.slice(arriba, abajo + 1).filter(fila => !esSintetica(fila));
  const texto = filas
    .map(fila =>
      columnas.map(columna => textoCopia(porCopiar(fila, columna), columna.tipo, columna.dec)).join("\t"),
    )
    .join("\r\n");
  copiado = {
    texto: sinRetornos(texto),
    campos: columnas.map(({ campo }) => campo),
    filas,
    sinTitulos: control.datos.filas.some(esSintetica),
  };
  return texto;
}

function avisarSinCambios({ cerradas, sinteticas, omitidas }: ReturnType<typeof planPegado>) {
  if (cerradas > 0) {
    mostrarAviso("aviso", "Las filas de un período cerrado no se pueden modificar.");
  } else if (omitidas > 0) {
    mostrarAviso("aviso", "Las celdas calculadas no se pueden pegar.");
  } else if (sinteticas > 0) {
    mostrarAviso("aviso", "Las filas de título o de grupo no se editan: pegue en las filas de las partidas.");
  }
}

const NO_CABE = "No se pegó: desde esa celda no caben las filas copiadas.";

/** Dónde cae cada fila; si lo copiado no lo dice, lo dice el usuario. */
async function elegirReparto({ datos }: ControlGrilla, pedido: PedidoPegado): Promise<Reparto | null> {
  const { repartos, ultima, seguro } = repartosPosibles(pedido);
  if (seguro) return repartos[0]!;
  if (repartos.length === 0) {
    mostrarAviso("error", NO_CABE);
    return null;
  }
  const valor = pedido.celdas[ultima]!.find(celda => celda?.trim());
  return abrirDialogo(
    "¿En qué filas va lo copiado?",
    `Tiene filas vacías, que pueden ser títulos o filas sin valor. Su último valor, «${valor}», es de:`,
    [
      { texto: "Cancelar", valor: null },
      ...repartos.map(reparto => {
        const fila = pedido.filas[reparto[ultima]!];
        return { texto: fila ? rotuloFila(fila, datos.regimen) : "Una fila nueva", valor: reparto };
      }),
    ],
  );
}

/** El último pegado rechazado sigue en pantalla hasta que otro sale bien. */
let olvidarRechazo = () => {};

function avisarDudosos(codigos: readonly string[]): void {
  olvidarRechazo();
  olvidarRechazo = mostrarAviso(
    "error",
    `No se pegó: ${textoConteo(codigos.length, "ítem no está", "ítems no están")} en esta hoja, o está más de una vez. Corrija su lista, o pegue solo las cantidades.`,
    listaAcotada(codigos),
  );
}

/** Pega todo o nada, en un solo paso que se puede deshacer. */
export async function pegarTexto(control: ControlGrilla, texto: string): Promise<void> {
  const { datos } = control;
  const celdas = leerTabla(texto);
  if (control.seFueLaElegida) return avisarSinLugar();
  if (!control.rango || celdas.length === 0) return;
  const enCurso = datos.filaEnCurso;
  const rango = limitesDe(control.rango);
  const ancho = celdas[0]!.length;
  const copiadoAqui = sinRetornos(texto) === copiado.texto;
  const destino = datos.columnas.slice(rango.izquierda).map(({ campo }) => campo);
  const propias = copiadoAqui ? enSusColumnas(celdas, destino) : null;
  const pedido: PedidoPegado = {
    celdas: propias ?? celdas,
    rango,
    filas: datos.filas.map(fila =>
      enCurso && fila.id === ID_FILA_NUEVA ? { ...fila, _idReal: enCurso.cola.id } : fila,
    ),
    columnas: datos.columnas,
    nuevas: datos.admiteNuevas ? (datos.props.valoresNuevaFila ?? {}) : null,
    copiadas: propias && copiado.filas,
    sinTitulos: copiadoAqui && copiado.sinTitulos,
    lector: columna => lectorDe(control, columna),
    titulo: ({ titulo }) => datos.rotulo(titulo),
  };
  const porCodigo = pegadoPorCodigo(pedido);
  if (porCodigo && porCodigo.dudosos.length > 0) return avisarDudosos(porCodigo.dudosos);
  const reparto = porCodigo?.reparto ?? (await elegirReparto(control, pedido));
  if (!reparto) return;
  const plan = planPegado(porCodigo?.pedido ?? pedido, reparto);
  const { length: errores } = plan.errores;
  if (errores > 0) {
    const cuantos = textoConteo(errores, "valor no válido", "valores no válidos");
    const esperadas = datos.columnas
      .slice(rango.izquierda)
      .filter(columnaEditable)
      .map(({ titulo }) => datos.rotulo(titulo));
    const orden = ancho > 1 && `\nDesde esa celda van, en este orden: ${esperadas.join(", ")}.`;
    olvidarRechazo();
    olvidarRechazo = mostrarAviso(
      "error",
      `No se pegó: ${cuantos}.`,
      listaAcotada(plan.errores) + (orden || ""),
    );
    return;
  }
  olvidarRechazo();
  if (plan.filas.length === 0) return avisarSinCambios(plan);
  if (!(await datos.guardarVarias(plan.filas, "Pegar"))) return;
  // Si ya se escribe otra celda suya, la fila sigue hasta que se salga de ella.
  const sigueEnEsa = enCurso !== null && datos.filaEnCurso === enCurso;
  if (sigueEnEsa && !control.editor && plan.filas.some(({ id }) => id === enCurso.cola.id)) {
    datos.terminarFilaNueva();
    control.refrescar();
  }
  if (plan.omitidas > 0) {
    const celdasOmitidas = textoConteo(plan.omitidas, "celda calculada", "celdas calculadas");
    mostrarAviso("info", `Se omitieron ${celdasOmitidas} o fuera de la grilla.`);
  }
  if (plan.cerradas > 0) {
    const valores = textoConteo(plan.cerradas, "valor", "valores");
    mostrarAviso("aviso", `No se pegó en filas de un período cerrado: ${valores}.`);
  }
}

/** Vacía las celdas elegidas, o borra sus filas si eso es lo que se pide. */
export async function borrarCeldas(control: ControlGrilla): Promise<void> {
  const { datos } = control;
  const { tabla } = datos.props;
  if (!tabla || !control.rango) return;
  if (!datos.editable) return avisarQueNoSeEscribe(control, control.rango.ancla);
  const rango = limitesDe(control.rango);
  const { filasEnteras } = control;
  const todas =
    datos.columnas.length >= 2 && rango.izquierda === 0 && rango.derecha === datos.columnas.length - 1;

  const plan = planVaciado({
    rango,
    filas: datos.filas.filter(({ id }) => id !== ID_FILA_NUEVA),
    columnas: datos.columnas,
    tabla,
    filasEnteras: filasEnteras || todas,
    puedeBorrar: Boolean(datos.props.onEliminarFilas) || datos.admiteNuevas,
  });
  // Con el plan ya hecho: al irse la fila a medio escribir, las demás cambian de lugar.
  const enNueva = datos.filaEnCurso && datos.filas[rango.abajo]?.id === ID_FILA_NUEVA;
  if (enNueva) {
    void vaciarFilaNueva(control, datos.columnas.slice(rango.izquierda, rango.derecha + 1), filasEnteras);
    control.refrescar();
  }
  if ("borrar" in plan) await borrarFilasGrilla(control, plan.borrar);
  else if (plan.vaciar.length > 0) await datos.guardarVarias(plan.vaciar, "Borrar celdas");
  else if (!enNueva && !control.esEditable(control.rango.ancla))
    avisarQueNoSeEscribe(control, control.rango.ancla);
}

/** Los eventos llegan a la página entera: la hoja no es un campo de texto. */
export function atenderPortapapeles(control: ControlGrilla): () => void {
  const { marco } = control.widget;
  const esSuyo = () => !control.editor && document.activeElement === marco;

  const copiar = (evento: ClipboardEvent) => {
    const texto = esSuyo() ? copiarRango(control) : null;
    if (texto === null) return;
    evento.clipboardData?.setData("text/plain", texto);
    evento.preventDefault();
  };
  const cortar = (evento: ClipboardEvent) => {
    copiar(evento);
    if (esSuyo() && evento.defaultPrevented && control.datos.editable)
      mostrarAviso("info", "Se copió y sigue aquí. Para moverlo, péguelo y después borre esto con Supr.");
  };
  const pegar = (evento: ClipboardEvent) => {
    if (!esSuyo()) return;
    evento.preventDefault();
    const texto = evento.clipboardData?.getData("text/plain") ?? "";
    if (control.datos.editable) void pegarTexto(control, texto);
    else mostrarAviso("aviso", "Esta grilla es de solo lectura.");
  };
  document.addEventListener("copy", copiar);
  document.addEventListener("cut", cortar);
  document.addEventListener("paste", pegar);
  return () => {
    document.removeEventListener("copy", copiar);
    document.removeEventListener("cut", cortar);
    document.removeEventListener("paste", pegar);
  };
}
