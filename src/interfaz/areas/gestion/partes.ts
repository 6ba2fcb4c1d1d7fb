// Un parte de campo confirmado y su avance: en qué estado están y cómo se corrigen.
import { porId } from "@marevia/shared/gestion/modelo";
import { cantidadParte } from "@marevia/shared/gestion/modelo-partes";
import type { ParteGestion } from "@marevia/shared/gestion/modelo-tablas";
import { textoDiferencias } from "@marevia/shared/gestion/vinculos";
import type { Vistas } from "../../../respuestas";
import { pedirConfirmacion } from "../../kit/dialogos";
import { fechaCorta, mesAnio } from "../../nucleo/formato";
import { campoRegistro } from "./campos";
import type { Gestion, PedidoEditor } from "./gestion";
import { numeroGestion, unirSi } from "./rotulos";

export type Vinculo = Vistas["gestion_avances"]["vinculos"][string];

const sinEstado = ({ estadoAvance }: Vinculo) => estadoAvance || "sin estado";

/**
 * Describes the avance of a part that was sent. Without a link it can only say so, and a missing
 * avance hides the other details. A quantity difference is dropped when the avance already holds
 * what cantidadParte gives: with the part corrected to 12, an edit from 10 to 12 needs no review,
 * while an edited date still does.
 */
function textoAvance(parte: ParteGestion, vinculo: Vinculo | undefined): string {
  if (!vinculo) return "Avance enviado";
  if (vinculo.falta) return "Revisar: avance no encontrado en Avances; reconcilie o desvincule";
  const { cerrado } = vinculo;
  // Rectificado como su parte, no hay nada que revisar.
  const diferencias = vinculo.diferencias.filter(
    ({ campo, actual }) => campo !== "cant" || actual !== cantidadParte(parte),
  );
  return unirSi(
    `Avance ${sinEstado(vinculo)}${cerrado ? " (período cerrado)" : ""}`,
    diferencias.length > 0 && `Revisar: avance editado (${textoDiferencias(diferencias)})`,
  );
}

export function textoEstadoParte(parte: ParteGestion, vinculo?: Vinculo): string {
  const { estado, cantidad, cantidadCorregida, avanceExportado } = parte;
  // Comparing with an empty string instead of testing truthiness lets a correction to 0 show as
  // "corregido 0", while null, undefined and an empty value show nothing. The avance is mentioned
  // just for a confirmed part that was sent.
  return unirSi(
    estado || "Registrado",
    (cantidadCorregida ?? "") !== "" &&
      `corregido ${numeroGestion(cantidadCorregida)} (reportado ${numeroGestion(cantidad)})`,
    estado === "Confirmado" && avanceExportado && textoAvance(parte, vinculo),
  );
}

/** Por qué el parte no se anula junto con su avance; vacío si se puede. */
export function motivoSinAnular(vinculo: Vinculo | undefined): string {
  // A closed period does not block by itself: what counts is that the avance is still Borrador, or
  // that there is none to retire.
  return !vinculo || vinculo.falta || vinculo.estadoAvance === "Borrador"
    ? ""
    : `El avance está «${sinEstado(vinculo)}»: use Corregir producción y registre la rectificación en Avances.`;
}

/**
 * Shared by reconciling and unlinking; annulling and correcting word their own reason field.
 */
const MOTIVO = campoRegistro("motivo", "Motivo", { t: "textarea" });

/**
 * Builds one of three forms. With nothing to confirm it asks for the reason alone; with an edited
 * Borrador it adds a confirmation; when motivoSinAnular objects, the form is still built and that
 * objection becomes its nota.
 */
export function pedidoAnular({ id }: Pick<ParteGestion, "id">, vinculo?: Vinculo): PedidoEditor {
  const impide = motivoSinAnular(vinculo);
  // These are the unfiltered differences, so an avance rectified to match its part, which
  // textoAvance does not flag, still asks for confirmation here.
  const editado = !impide && vinculo && !vinculo.falta && vinculo.diferencias.length > 0;
  const motivo = campoRegistro("motivo", "Motivo de anulación", { t: "textarea" });
  // Ticking the box sends the avance's current fingerprint instead of a plain yes, which ties the
  // confirmation to the content the user was shown.
  const confirmar = { t: "checkbox", valor: vinculo?.huellaActual } as const;
  return {
    titulo: "Anular parte: conserva evidencia; retira su avance solo si es Borrador",
    accion: "anular_parte",
    datos: { id, ...(editado && { confirmarAvance: "" }) },
    campos: editado
      ? [motivo, campoRegistro("confirmarAvance", "Confirmo retirar el avance editado", confirmar)]
      : [motivo],
    nota: editado
      ? `El avance vinculado se editó después de enviarse (${textoDiferencias(vinculo.diferencias)}). Para retirarlo junto con el parte, confírmelo explícitamente.`
      : impide,
  };
}

/**
 * The form opens with the quantity that counts now, while the nota cites the reported one: a part
 * reported at 10 and corrected to 8 starts at 8 and mentions 10.
 */
export function pedidoCorregir(parte: ParteGestion): PedidoEditor {
  const enviado = parte.avanceExportado;
  return {
    titulo: "Corregir producción del parte",
    accion: "corregir_parte",
    datos: { id: parte.id, cantidadCorregida: cantidadParte(parte) },
    // Looks the part up again in the document it receives, because the one captured here may have
    // aged; if its id is gone, the captured one serves.
    vigente: ({ partes }) => ({ cantidadCorregida: cantidadParte(porId(partes).get(parte.id) ?? parte) }),
    campos: [
      campoRegistro("cantidadCorregida", "Cantidad corregida", { t: "number" }),
      campoRegistro("motivo", "Motivo de la corrección", { t: "textarea" }),
      campoRegistro("evidencia", "Evidencia de la corrección (acta, medición, foto)", { t: "textarea" }),
    ],
    nota: `Corrige el registro de campo: el % físico y el PPC usarán la cantidad corregida; la reportada (${numeroGestion(parte.cantidad)}) queda visible. No modifica Avances ni cierres.${
      enviado ? " La rectificación económica se registra en Avances, en un período abierto." : ""
    }`,
  };
}

/**
 * For a link whose avance is missing. An empty avance in datos means creating it anew, so the same
 * datos serve whether the user leaves the list blank or there were no candidates and the field is
 * not shown.
 */
export function pedidoReconciliar({ id }: ParteGestion, { candidatos }: Vinculo): PedidoEditor {
  const opciones = candidatos.map(c => ({
    v: c.id,
    l: [c.ref || "Sin referencia", fechaCorta(c.fecha), numeroGestion(c.cant)].join(" · "),
  }));
  const avance = campoRegistro(
    "avance",
    "Avance existente que se vincula (vacío: crearlo de nuevo en Borrador)",
    { opciones, opcional: true },
  );
  const salida =
    opciones.length > 0
      ? "Elija un avance existente de la misma partida o deje la lista vacía para crearlo de nuevo en Borrador."
      : "Se creará de nuevo en Borrador con la cantidad vigente del parte.";
  return {
    titulo: "Reconciliar el avance del parte",
    accion: "reconciliar_avance",
    datos: { id, avance: "" },
    campos: opciones.length > 0 ? [avance, MOTIVO] : [MOTIVO],
    nota: `El avance vinculado ya no está en Avances. ${salida} Queda en el historial con su motivo.`,
  };
}

export const pedidoDesvincular = ({ id }: ParteGestion): PedidoEditor => ({
  titulo: "Desvincular el avance del parte",
  accion: "desvincular_avance",
  datos: { id },
  campos: [MOTIVO],
  nota: "El parte queda sin avance vinculado y podrá enviarse otra vez a Avances. Queda en el historial con su motivo.",
});

/**
 * Lo que la partida del parte ya tiene en Avances ese mes sin que lo enviara ningún parte: puede ser el mismo trabajo.
 */
function yaEscrito({ g, vista }: Pick<Gestion, "g" | "vista">, { actividad, fecha }: ParteGestion) {
  // The defaults let this go on when the activity is not found or lacks these values.
  const { partida = "", unidad = "" } = porId(g.actividades).get(actividad) ?? {};
  // A date such as 2026-07-20 is cut to 2026-07, which startsWith then matches against any day of
  // that month.
  const mes = fecha.slice(0, 7);
  // Only partida and month are compared here; that no part sent these avances has to hold already
  // in vista.avancesContrato.
  const cantidad = vista.avancesContrato
    .filter(avance => avance.par === partida && avance.fecha.startsWith(mes))
    .reduce((suma, { cant }) => suma + cant, 0);
  return { partida, unidad, cantidad };
}

/** Lo escrito a mano y lo de campo se pagarían los dos: antes de sumar, se pregunta. */
export async function enviarAvance({ id }: Pick<ParteGestion, "id">, gestion: Gestion): Promise<unknown> {
  const parte = porId(gestion.g.partes).get(id);
  // A part that is not in the document counts as 0, which skips the question and leaves the id to
  // operar.
  const { partida, unidad, cantidad } = parte ? yaEscrito(gestion, parte) : { cantidad: 0 };
  if (parte && cantidad > 0) {
    // Uses the corrected quantity if there is one, so the question and its button name the amount
    // that counts for the part.
    const suyo = `${numeroGestion(cantidadParte(parte))} ${unidad}`;
    const seguir = await pedirConfirmacion(
      "Enviar a Avances",
      `${partida} ya tiene ${numeroGestion(cantidad)} ${unidad} en ${mesAnio(parte.fecha)}, escritos a mano. ¿Sumar ${suyo} más? Si es el mismo trabajo, se valorizaría dos veces.`,
      `Sumar ${suyo}`,
    );
    // Declining ends with undefined and no operation started.
    if (!seguir) return;
  }
  return gestion.operar("marcar_avance", { id });
}
