// Lo que se dice después de cada operación: qué pasó y, si lo hay, el paso que sigue.
import { buscar, porId } from "@marevia/shared/gestion/modelo";
import { porDevolver, recibido, saldo } from "@marevia/shared/gestion/modelo-almacen";
import { ppc } from "@marevia/shared/gestion/modelo-lean";
import { cantidadParte } from "@marevia/shared/gestion/modelo-partes";
import { NOMBRES_G, type TablaG } from "@marevia/shared/gestion/modelo-tablas";
import type { AccionGestion, OperacionGestion } from "@marevia/shared/gestion/operaciones-borrador";
import { rotuloRegistro } from "@marevia/shared/gestion/rotulos";
import { navegarA } from "../../nucleo/estado";
import { formatoNumero } from "../../nucleo/formato";
import { aprobarCompra } from "./acciones";
import { cronogramaO, textoFin } from "./cronograma/filas";
import type { Gestion } from "./gestion";
import { enviarAvance } from "./partes";
import { cantidadGestion, montoGestion } from "./rotulos";
import { porRecibir } from "./sugeridos";

/**
 * The message is plain text, while the next step is a function that runs only when it is invoked.
 * Building a confirmation therefore changes nothing, and the step works on the Gestion handed to
 * it at that moment. A confirmation without sigue offers no next step.
 */
export interface Confirmacion {
  texto: string;
  sigue?: { rotulo: string; hacer: (gestion: Gestion) => unknown };
}

type Pedida = Pick<OperacionGestion, "accion" | "tabla" | "datos">;
/**
 * A handler may leave out trailing parameters it does not need; only guardar reads the request and
 * the earlier document.
 */
type Decir = (g: Gestion["g"], id: string, pedida: Pedida, antes: Gestion["g"]) => Confirmacion;

/**
 * Sends the id and nothing else, so it fits actions that need no further input from the user.
 */
const operacion = (rotulo: string, accion: AccionGestion, id: string): Confirmacion["sigue"] => ({
  rotulo,
  hacer: ({ operar }) => operar(accion, { id }),
});
/**
 * The given data prefills the form. A partial object such as { semana: id } starts a new record,
 * while a whole record carries its own id and so reopens that record for editing.
 */
const formulario = (rotulo: string, tabla: TablaG, datos: object): Confirmacion["sigue"] => ({
  rotulo,
  hacer: ({ abrirFormulario }) => abrirFormulario(tabla, datos),
});
const pestana = (rotulo: string, cual: string): Confirmacion["sigue"] => ({
  rotulo,
  hacer: ({ irATab }) => irATab(cual),
});

/**
 * The jump needs the date, the partida and the row together. The partida is not on the parte
 * itself, so it is reached through its activity. All three are read while the message is built,
 * not on the click.
 */
function suAvance(g: Gestion["g"], parte: string): Confirmacion["sigue"] {
  const { fecha, actividad, avanceId: fila } = buscar(g, "partes", parte);
  const par = buscar(g, "actividades", actividad).partida;
  return { rotulo: "Ver en Avances", hacer: () => navegarA("avances", { fecha, par, fila }) };
}

/** Los que nacen en borrador no cuentan hasta el paso que sigue. */
const GUARDADOS: { readonly [T in TablaG]?: (g: Gestion["g"], id: string) => Confirmacion } = {
  partes: (_g, id) => ({
    texto: "Parte guardado en borrador: su producción cuenta cuando lo confirme.",
    sigue: operacion("Confirmar parte", "confirmar_parte", id),
  }),
  requerimientos: (_g, id) => ({
    texto: "Requerimiento guardado en borrador.",
    sigue: operacion("Aprobar", "aprobar_requerimiento", id),
  }),
  compras: (_g, id) => ({
    texto: "Orden guardada en borrador: se recibe material cuando esté aprobada.",
    sigue: {
      rotulo: "Aprobar compra",
      // The order is looked up in the document of the gestion received on the click, not in the g
      // of the message, so changes made while the message was on screen are taken into account.
      hacer: gestion => aprobarCompra(buscar(gestion.g, "compras", id), gestion),
    },
  }),
  cotizaciones(g, id) {
    const cotizacion = buscar(g, "cotizaciones", id);
    // A price of zero is accepted but changes the advice: instead of moving on to the order, the
    // next step reopens this same quotation so that its price can be written.
    if (cotizacion.precio > 0)
      return {
        texto: "Cotización guardada.",
        sigue: formulario("Hacer la orden", "compras", { cotizacion: id }),
      };
    return {
      texto: "Cotización guardada con precio 0: su material entrará al almacén sin costo.",
      sigue: formulario("Escribir el precio", "cotizaciones", cotizacion),
    };
  },
  semanas: (_g, id) => ({
    texto: "Plan semanal guardado en borrador.",
    sigue: formulario("Agregar compromiso", "compromisos", { semana: id }),
  }),
  // The next form starts with the same week, so several commitments can be entered in a row
  // without choosing it again.
  compromisos(g, id) {
    const { semana } = buscar(g, "compromisos", id);
    return {
      texto: `Compromiso guardado en «${rotuloRegistro(g, "semanas", semana)}».`,
      sigue: formulario("Agregar otro", "compromisos", { semana }),
    };
  },
};

/**
 * An action without an entry falls through to the default of confirmacionDe, which speaks of the
 * schedule and offers Deshacer. A new action that does not touch the schedule needs its own entry
 * here, and giving an entry to a schedule action takes that offer away.
 */
const DICHOS: { readonly [A in AccionGestion]?: Decir } = {
  guardar(g, id, { tabla, datos }, antes) {
    // Tables with their own text win, and that text is the same for a new record and an edited
    // one. The rest get the generic sentence, where an id in the request data is what tells «se
    // guardó» from «se agregó».
    const propio = tabla && GUARDADOS[tabla]?.(g, id);
    if (propio) return propio;
    const que = tabla ? NOMBRES_G[tabla].pantalla : "Registro";
    const texto = `${que}: ${datos.id ? "se guardó" : "se agregó"} «${rotuloRegistro(g, tabla!, id)}».`;
    if (tabla !== "actividades") return { texto };
    // Activities can move the end of the plan, so the schedules before and after the save are both
    // computed and compared.
    return { texto: `${texto} ${textoFin(cronogramaO(antes), cronogramaO(g))}` };
  },
  movimiento(g, id) {
    // A movement that is not found gets a short generic text, since everything below reads its
    // fields.
    const m = g.movimientos.find(movimiento => movimiento.id === id);
    if (!m) return { texto: "Movimiento registrado." };
    const { nombre = "", unidad = "" } = g.materiales.find(material => material.id === m.material) ?? {};
    const en = (cantidad: number) => `${cantidadGestion(cantidad)} ${unidad}`;
    // One sentence per warehouse involved: a movement with a destination reports two balances, and
    // one without it reports one. The balances come from the document that already includes this
    // movement.
    const hay = [m.almacen, m.destino]
      .filter(Boolean)
      .map(
        almacen =>
          `En ${rotuloRegistro(g, "almacenes", almacen)} hay ${en(saldo(g, m.material, almacen).cantidad)}.`,
      );
    const falta = m.compra ? porRecibir(g, m.compra) : 0;
    // Only a return points back to the movement it came from. For other types this is false, queda
    // stays 0 and its sentence is left out.
    const salida = m.tipo === "Devolución" && porId(g.movimientos).get(m.referencia);
    const queda = salida ? porDevolver(g, salida) : 0;
    // A zero value matters only for stock coming in, because it affects the average cost; the
    // message then shows the resulting average.
    const gratis = ["Inicial", "Recepción"].includes(m.tipo) && m.valor === 0;
    const costo = gratis
      ? ` Entró con costo 0: el promedio queda en ${montoGestion(saldo(g, m.material, m.almacen).promedio)}.`
      : "";
    // The quantity is shown without its sign, so -5 reads as 5; the type already says what
    // happened.
    return {
      texto: `${m.tipo}: ${en(Math.abs(m.cantidad))} de ${nombre}.${falta > 0 ? ` De la orden faltan ${en(falta)}.` : ""}${queda > 0 ? ` Quedan por devolver ${en(queda)}.` : ""} ${hay.join(" ")}${costo}`,
    };
  },
  reservar: () => ({ texto: "Material reservado." }),
  liberar_reserva: () => ({ texto: "Reserva liberada: el material vuelve a estar disponible." }),
  liberar: () => ({ texto: "Cerrado con su evidencia." }),
  causa: () => ({ texto: "Causa y acción de mejora registradas." }),
  comprometer: () => ({
    texto: "Plan semanal comprometido.",
    sigue: pestana("Registrar partes", "partes"),
  }),
  // With 3 of 4 fulfilled, pct is « PPC 75 %» and the step to the causes is offered. With no
  // commitments pct stays empty, which avoids dividing by zero and leaves just «Semana cerrada.»
  // with no next step.
  cerrar_semana(g, id) {
    const { cumplidos, total } = ppc(g, id);
    const pct = total > 0 ? ` PPC ${formatoNumero((100 * cumplidos) / total, 0)} %` : "";
    return {
      texto: `Semana cerrada.${pct && `${pct}: ${cumplidos} de ${total} compromisos cumplidos.`}`,
      sigue: cumplidos < total ? pestana("Ver causas", "ppc_cnc") : undefined,
    };
  },
  reabrir_semana: () => ({ texto: "Semana reabierta. Su PPC se recalcula al volver a cerrarla." }),
  aprobar_requerimiento: (_g, id) => ({
    texto: "Requerimiento aprobado.",
    sigue: formulario("Registrar cotización", "cotizaciones", { requerimiento: id }),
  }),
  aprobar_compra: (g, id) => ({
    texto: "Orden de compra aprobada.",
    sigue:
      recibido(g, id) === 0
        ? {
            rotulo: "Recibir material",
            hacer: ({ abrirMovimiento }) => abrirMovimiento("Recepción", { compra: id }),
          }
        : undefined,
  }),
  confirmar_parte(g, id) {
    const parte = buscar(g, "partes", id);
    // Sending to Avances needs both a quantity above zero and an activity tied to a partida;
    // otherwise the message ends without a next step.
    const enContrato = cantidadParte(parte) > 0 && buscar(g, "actividades", parte.actividad).partida;
    return {
      texto: "Parte confirmado: su producción ya cuenta.",
      sigue: enContrato
        ? { rotulo: "Enviar a Avances", hacer: gestion => enviarAvance({ id }, gestion) }
        : undefined,
    };
  },
  anular_parte: () => ({ texto: "Parte anulado. Se conserva con su motivo." }),
  // An exported parte already has a counterpart in Avances that this correction does not change,
  // so the user is led to that row. Without an export there is nothing further to do.
  corregir_parte: (g, id) =>
    buscar(g, "partes", id).avanceExportado
      ? {
          texto:
            "Producción corregida. La rectificación económica se registra en Avances, en un período abierto.",
          // Donde cada uno se corrige por separado.
          sigue: {
            rotulo: "Corregir en Avances",
            hacer: () => navegarA("avances", { fila: buscar(g, "partes", id).avanceId }),
          },
        }
      : { texto: "Producción corregida." },
  marcar_avance: (g, id) => ({ texto: "El avance quedó en Avances, en borrador.", sigue: suAvance(g, id) }),
  reconciliar_avance: () => ({ texto: "El parte quedó vinculado a su avance." }),
  desvincular_avance: () => ({ texto: "Parte desvinculado: se puede enviar otra vez a Avances." }),
  linea_base: () => ({ texto: "Línea base guardada.", sigue: pestana("Ver líneas base", "bases") }),
  configurar: () => ({ texto: "Calendario aplicado: las fechas del cronograma se recalcularon." }),
};

/** `g` es el documento después de la operación y `antes`, el que se veía; `id`, el de lo que creó o cambió. */
export const confirmacionDe = (
  g: Gestion["g"],
  id: string,
  pedida: Pedida,
  antes: Gestion["g"],
  etiqueta?: string,
): Confirmacion =>
  DICHOS[pedida.accion]?.(g, id, pedida, antes) ?? {
    texto: `Cronograma actualizado${etiqueta ? ` (${etiqueta[0]!.toLowerCase()}${etiqueta.slice(1)})` : ""}.`,
    sigue: { rotulo: "Deshacer", hacer: ({ historialPlan }) => historialPlan("deshacer") },
  };
