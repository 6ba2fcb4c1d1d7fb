// Lo que se hace con las filas elegidas de una planilla, sea de metrados o de sustento.

import { AVISO_ELEGIR_FILAS } from "../../../grilla/borrado";
import type { FilaGrilla, FilaParcial } from "../../../grilla/tipos";
import { abrirDialogo, eliminarSiConfirma } from "../../../kit/dialogos";
import { mostrarAviso } from "../../../nucleo/avisos";
import { textoCadena, textoConteo } from "../../../nucleo/formato";
import { anotarBorradas } from "../../../nucleo/peticiones";
import type { RespuestaPlanilla } from "../datos";
import { pedirYEnviar } from "../dialogos/pedir";
import { esDescuento, esGrupo, estaVacio } from "./filas";
import { filasPorGuardar, type PlanillaAbierta, ultimoGrupo } from "./guardar";

/**
 * Names of what the sheet asks for, independent of who saves it; each Planilla translates them in
 * its own enviar.
 */
export type OperacionPlanilla = "guardar" | "agregar" | "descuento" | "mover" | "eliminar";

/** Una planilla abierta y cómo se le habla a quien la guarda. */
export interface Planilla extends PlanillaAbierta {
  /**
   * Narrows the rows of PlanillaAbierta to grid rows, which the actions below need.
   */
  readonly filas: readonly FilaGrilla[];
  /**
   * Null means it was not done: guardarEnPlanilla turns it into false, and the functions that add
   * rows into a null id.
   */
  enviar(
    que: OperacionPlanilla,
    datos: Readonly<Record<string, unknown>>,
    textoOk?: string,
  ): Promise<RespuestaPlanilla | null>;
  /** Alguna de sus filas está a medio escribir. */
  readonly seEscribe?: () => boolean;
  readonly textos: {
    readonly ejemploGrupo: string;
    readonly sinDescuento: string;
    borrado(elegidas: readonly FilaGrilla[], filas: readonly FilaGrilla[]): string;
  };
}

const idsDe = (filas: readonly FilaGrilla[]): string[] => filas.map(({ id }) => id);
const avisar = (texto: string) => mostrarAviso("aviso", texto);

/** Una fila se guarda celda por celda: lo que le falta solo se dice si se deja sin completarla. */
const PARA_COMPLETARLA_MS = 3000;
/**
 * One timer for the whole module, so at most one batch of notices is waiting, whichever sheet it
 * came from.
 */
let porDecir: ReturnType<typeof setTimeout> | undefined;

function decirAlDejarla(planilla: Planilla, decir: () => void): void {
  // While a row is still being written the wait starts again, 3 seconds at a time. Each new timer
  // is kept in porDecir, so a later answer can still cancel it. A sheet without seEscribe speaks
  // after the first wait.
  const siSeDejo = () => (planilla.seEscribe?.() ? decirAlDejarla(planilla, decir) : decir());
  porDecir = setTimeout(siSeDejo, PARA_COMPLETARLA_MS);
}

/**
 * Every action goes through here, so that its notices are shown or held back in the same way.
 */
async function enviar(
  planilla: Planilla,
  ...[que, datos, textoOk]: Parameters<Planilla["enviar"]>
): Promise<RespuestaPlanilla | null> {
  const respuesta = await planilla.enviar(que, datos, textoOk);
  // A failed request leaves before the timer is touched, so notices still waiting from an earlier
  // save are not lost.
  if (!respuesta) return null;
  const { avisos = [], total } = respuesta;
  const decir = () => {
    for (const aviso of avisos)
      avisar(typeof aviso === "string" ? aviso : `${aviso.campo}: ${aviso.mensaje}`);
  };
  // A newer answer replaces the notices that were waiting: what was lacking then may have been
  // filled in since.
  clearTimeout(porDecir);
  // Only a null total delays the notices; an answer that has no total at all is spoken at once.
  if (total === null) decirAlDejarla(planilla, decir);
  else decir();
  return respuesta;
}

/** La grilla devuelve la celda a como estaba si no se guarda. */
export async function guardarEnPlanilla(
  planilla: Planilla,
  cambios: readonly FilaParcial[],
  etiqueta: string,
): Promise<boolean> {
  // Takes the label as it came, because filasPorGuardar recognises a paste by the exact word
  // "Pegar". The longer wording is made afterwards, for sending. A text in return is the reason
  // for refusing, and then none of the changes is sent.
  const filas = filasPorGuardar(cambios, etiqueta, planilla);
  if (typeof filas === "string") {
    mostrarAviso("error", filas);
    return false;
  }
  const paso = etiqueta === "Pegar" ? "Pegar en la planilla" : etiqueta;
  return (await enviar(planilla, "guardar", { filas, etiqueta: paso })) !== null;
}

/** El grupo en que va lo nuevo: el de la fila elegida, o el último. */
export const grupoDestino = ({ filas }: Planilla, elegida: FilaGrilla | undefined): string | null =>
  elegida ? (esGrupo(elegida) ? elegida.id : textoCadena(elegida.grupo) || null) : ultimoGrupo(filas);

/** Da el id de la fila creada. */
export async function agregarFila(
  planilla: Planilla,
  elegida: FilaGrilla | undefined,
): Promise<string | null> {
  // With a row chosen, the new one goes into the same group and right after it. With a group
  // chosen, it goes into that group without a despuesDe. With nothing chosen, it goes into the
  // last group, or none if there are no groups.
  const respuesta = await enviar(planilla, "agregar", {
    tipo: planilla.forma === "acero" ? "Barra" : "Fila",
    grupo: grupoDestino(planilla, elegida),
    ...(elegida && !esGrupo(elegida) && { despuesDe: elegida.id }),
  });
  return respuesta?.id ?? null;
}

/**
 * The number of times is sent as the text that was typed, trimmed, and a blank becomes null. Gives
 * the id of the new group, or null if there was no answer.
 */
export async function agregarGrupo(planilla: Planilla): Promise<string | null> {
  const grupo = await pedirYEnviar(
    {
      titulo: "Nuevo grupo",
      campos: [
        {
          clave: "elem",
          etiqueta: "Descripción del grupo",
          placeholder: planilla.forma === "acero" ? "Columna C-1" : planilla.textos.ejemploGrupo,
        },
        { clave: "veces", etiqueta: "N° de veces (multiplica a sus filas)", valor: "1", num: true },
      ],
      boton: "Crear grupo",
    },
    ({ elem, veces }) => enviar(planilla, "agregar", { tipo: "Grupo", elem, veces: veces?.trim() || null }),
  );
  return grupo?.id ?? null;
}

const sinGrupos = (filas: readonly FilaGrilla[]) => filas.filter(fila => !esGrupo(fila));

export async function marcarDescuento(planilla: Planilla, elegidas: readonly FilaGrilla[]): Promise<void> {
  const filas = sinGrupos(elegidas);
  // Has to come before the next test: every is true for an empty list, and would ask to unmark
  // nothing.
  if (filas.length === 0) return void avisar(planilla.textos.sinDescuento);
  // Works as a switch for the whole selection. If 2 of 3 rows are discounts, all 3 become
  // discounts; only when all 3 already are does the mark come off.
  const resta = !filas.every(esDescuento);
  const hecho = resta ? "Marcadas como descuento." : "Ya no son descuento.";
  await enviar(planilla, "descuento", { ids: idsDe(filas), resta }, hecho);
}

/**
 * Needs a value of its own because the empty text already means "Sin grupo".
 */
const CANCELAR = "cancelar";

/** Dos grupos que se llaman igual se distinguen por su orden. */
function conNombrePropio(grupos: readonly FilaGrilla[]) {
  // Counts how often each name has appeared: two groups called "Eje A" are offered as "Eje A" and
  // "Eje A (2)". Groups without a name share the count of "Grupo". The number is just for reading;
  // the choice travels as the id.
  const veces = new Map<string, number>();
  return grupos.map(({ id, elem }) => {
    const nombre = textoCadena(elem) || "Grupo";
    const n = (veces.get(nombre) ?? 0) + 1;
    veces.set(nombre, n);
    return { texto: n === 1 ? nombre : `${nombre} (${n})`, valor: id };
  });
}

export async function moverAGrupo(planilla: Planilla, elegidas: readonly FilaGrilla[]): Promise<void> {
  const filas = sinGrupos(elegidas);
  if (filas.length === 0) return void avisar("Seleccione las filas que quiere mover.");
  // Taken from the whole sheet and not from the selection, so any group can be the destination.
  const grupos = planilla.filas.filter(esGrupo);
  const destino = await abrirDialogo<string>(
    "Mover a un grupo",
    <p className="met-mover">Mover {textoConteo(filas.length, "fila", "filas")} a:</p>,
    [{ texto: "Cancelar", valor: CANCELAR }, { texto: "Sin grupo", valor: "" }, ...conNombrePropio(grupos)],
  );
  // Closing and cancelling are compared one by one. A plain falsy test would also stop on the
  // empty text, which is a real choice and is sent as a null group.
  if (destino === null || destino === CANCELAR) return;
  await enviar(planilla, "mover", { ids: idsDe(filas), grupo: destino || null });
}

export async function eliminarFilas(planilla: Planilla, elegidas: readonly FilaGrilla[]): Promise<void> {
  if (elegidas.length === 0) return void avisar(AVISO_ELEGIR_FILAS);
  // The warning needs all the rows of the sheet, to count those that go with a chosen group though
  // they were not selected themselves.
  const texto = planilla.textos.borrado(elegidas, planilla.filas);
  const ids = idsDe(elegidas);
  await eliminarSiConfirma("Eliminar filas", texto, () => {
    // Noted inside the confirmed step, so cancelling leaves no trace, and before sending, so the
    // ids are already marked while the request is on its way.
    anotarBorradas(ids);
    return enviar(planilla, "eliminar", { ids });
  });
}

// ——— Con qué empieza una fila nueva ———

/** Su tipo lo decide cómo se guarda: puede resultar un grupo. */
export function valoresNuevaFila({ forma, filas }: PlanillaAbierta): Record<string, unknown> {
  // The key grupo is given even when its value is null: filasPorGuardar tells a new row by that
  // key being present.
  const grupo = ultimoGrupo(filas);
  if (forma !== "acero") return { grupo };
  // Steel repeats the diameter of the last bar that has one, skipping bars still without it; a
  // sheet with none starts at "1/2".
  const barra = filas.findLast(({ tipo, diam }) => tipo === "Barra" && !estaVacio(diam));
  return { grupo, diam: barra?.diam ?? "1/2" };
}
