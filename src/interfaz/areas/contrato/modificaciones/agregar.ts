// Un documento nuevo con su primera partida, u otra partida en uno que ya está.

import type { FilaGrilla } from "../../../grilla/tipos";
import { pedirDatos } from "../../../kit/dialogos";
import { leerEstado } from "../../../nucleo/estado";
import { unirPuntos } from "../../../nucleo/formato";
import { guardarEnTabla } from "../../../nucleo/peticiones";
import { campoModificacion } from "../../../textos/contrato";
import { erroresFormulario, valorValidado } from "../../../textos/formularios";
import { type DatosModificaciones, type GrupoDocumento, SIN_DOCUMENTO, siguienteNumero } from "./documentos";

/**
 * The same field rules serve twice, to report errors while the form is open and to convert the
 * text when saving, so what one accepts the other reads alike.
 */
const CANT = campoModificacion("cant");
const FECHA = campoModificacion("fecha");
/**
 * Relies on the catalogue giving options for the type; without them the module would fail on
 * loading.
 */
const TIPOS = campoModificacion("tipo").opciones!.map(tipo => [tipo, tipo] as const);

const DEL_DOCUMENTO = [
  {
    clave: "doc",
    etiqueta: "Documento (resolución, carta, solicitud)",
    placeholder: "Resolución N° 045-2026-GR",
  },
  { clave: "fecha", etiqueta: "Fecha (dd/mm/aaaa)", placeholder: "dd/mm/aaaa" },
];

/**
 * Codes and names are parallel lists joined by position. Read on each opening, so the choices
 * follow the current state; without a contract list there are none.
 */
const partidas = () => {
  const { listas, nombres } = leerEstado();
  return (listas?.contrato ?? []).map((cod, i) => [cod, unirPuntos(cod, nombres?.contrato?.[i])] as const);
};

/**
 * Without grupo it creates a document; with it, it adds a partida to that document and asks for
 * neither document nor date.
 */
export async function agregarPartida(
  { filas }: Pick<DatosModificaciones, "filas">,
  grupo?: GrupoDocumento,
  elegida?: FilaGrilla,
): Promise<void> {
  const titulo = grupo
    ? `Agregar partida al documento ${grupo.doc || SIN_DOCUMENTO}`
    : "Nuevo documento de modificación";
  const valores = await pedirDatos(
    titulo,
    [
      ...(grupo ? [] : DEL_DOCUMENTO),
      { clave: "tipo", etiqueta: "Tipo", opciones: TIPOS, valor: "Mayor metrado" },
      {
        clave: "par",
        etiqueta: "Partida del contrato",
        opciones: [["", "Elija la partida"], ...partidas()],
        obligatorio: true,
      },
      {
        clave: "cant",
        etiqueta: "Cantidad (en positivo; el tipo da el signo). Vacía si la saca de su planilla de sustento",
        num: true,
      },
      { clave: "motivo", etiqueta: "Motivo", ancho: true },
    ],
    grupo ? "Agregar" : "Crear documento",
    grupo
      ? "Se copian el documento, la fecha y el estado."
      : "Queda en Borrador. Después agregue sus demás partidas con «Agregar partida al documento».",
    true,
    escritos => {
      // The date is validated only when the form includes it; spreading false adds nothing.
      const errores = erroresFormulario(
        escritos,
        { cant: CANT, ...(!grupo && { fecha: FECHA }) },
        { par: "Elija la partida del contrato." },
      );
      // Compared by exact text, so it must match the message the shared validation gives.
      if (errores.cant === "Valor mayor que 0.")
        errores.cant = "Escriba la cantidad en positivo, mayor que 0 (el tipo da el signo).";
      return errores;
    },
  );
  if (!valores) return;
  // En un documento con fechas o estados distintos, manda la fila desde la que se agrega.
  const aprobacion = grupo?.uniforme ? grupo : elegida;
  // An existing group without a document has "", which ?? keeps: the new partida also stays
  // without one.
  const doc = grupo?.doc ?? valores.doc!.trim();
  // Example: adding from the heading of a mixed document, whose row carries no date or status,
  // saves a null date and "Borrador"; adding from an approved partida copies its date and
  // "Aprobado".
  const fila = {
    num: siguienteNumero(filas, doc),
    tipo: valores.tipo,
    par: valores.par,
    cant: valorValidado(valores, "cant", CANT),
    doc: doc || null,
    fecha: grupo ? (aprobacion?.fecha ?? null) || null : valorValidado(valores, "fecha", FECHA),
    estado: (grupo && aprobacion?.estado) || "Borrador",
    motivo: valores.motivo!.trim() || null,
  };
  await guardarEnTabla(
    "modificaciones",
    [fila],
    grupo ? "Agregar partida al documento" : "Nuevo documento de modificación",
  );
}
