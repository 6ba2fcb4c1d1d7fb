// Los partes de campo después de escritos: confirmarlos, corregirlos, anularlos y su vínculo con Avances.
import { ErrorUsuario } from "../base/errores";
import { buscar, type DocumentoGestion } from "./modelo";
import { conSeisDecimales, numero, texto } from "./modelo-lectores";
import { cantidadParte } from "./modelo-partes";
import type { ParteGestion } from "./modelo-tablas";
import { type AplicarAccion, type ContextoGestion, cambiar, corregir, pedido } from "./operaciones-borrador";
import { finSemana } from "./operaciones-semana";
import { contenidoAvance, huellaAvance, referenciaDe } from "./vinculos";

/**
 * The condition is typed unknown so that callers can pass a string, an object or a missing flag as
 * it comes: an empty string or undefined throws just as false does. It narrows no types, so code
 * that needs narrowing throws by hand, as reconciliarAvance does.
 */
const exigir = (seCumple: unknown, mensaje: string): void => {
  if (!seCumple) throw new ErrorUsuario(mensaje);
};

/**
 * Goes from the parte to its compromiso and from there to the semana. A parte with no compromiso
 * gives null, and callers read that as "no week restricts it".
 */
const semanaDe = (g: DocumentoGestion, { compromiso }: ParteGestion) =>
  compromiso ? buscar(g, "semanas", buscar(g, "compromisos", compromiso).semana) : null;

export const confirmarParte: AplicarAccion = (g, { datos }, { ahora, autor, hoy }) => {
  const parte = pedido(g, "partes", datos);
  // Anulado is checked on its own first, because the next check would also stop it, but with the
  // message for a parte that is already confirmed.
  exigir(
    parte.estado !== "Anulado",
    "El parte está anulado y se conserva como registro. Registre un parte nuevo.",
  );
  exigir(parte.estado === "Borrador", "El parte ya está confirmado.");
  // Today itself is admitted. The comparison uses the date at the site, which can differ from the
  // UTC day in ahora.
  exigir(parte.fecha <= hoy, "No confirme producción con fecha futura.");
  const plan = semanaDe(g, parte);
  // A parte without a compromiso skips these checks and can be confirmed outside a weekly plan.
  if (plan) {
    exigir(
      buscar(g, "compromisos", parte.compromiso).actividad === parte.actividad,
      "El compromiso pertenece a otra actividad.",
    );
    exigir(plan.estado === "Comprometida", "El plan debe estar comprometido y abierto.");
    // Both ends count: a parte dated on the first or the last day of the week is accepted.
    exigir(
      parte.fecha >= plan.inicio && parte.fecha <= finSemana(plan),
      "El parte no pertenece a la semana seleccionada.",
    );
  }
  // Written as a negated "greater than" so that missing hours pass: undefined > 0 is false, while
  // a plain "<= 0" would also be false and reject them. With no equipo, 3 hours throw, and 0 or
  // none do not.
  exigir(parte.equipo || !(parte.horasEquipo > 0), "Seleccione el equipo al registrar sus horas.");
  exigir(
    !parte.equipo || buscar(g, "equipos", parte.equipo).estado === "Disponible",
    "El equipo no está disponible.",
  );
  // Whoever confirms replaces the previous autor. Nothing is returned, so this operation adds no
  // correccion to its history row.
  cambiar(g, "partes", parte, { estado: "Confirmado", autor, confirmadoEn: ahora });
};

export const corregirParte: AplicarAccion = (g, { datos }, { ahora, autor }) => {
  const parte = pedido(g, "partes", datos);
  exigir(parte.estado === "Confirmado", "Solo se corrige la producción de un parte confirmado.");
  const motivo = texto(datos, "motivo");
  const evidencia = texto(datos, "evidencia");
  // Goes through conSeisDecimales before the comparison, so the value compared with the current
  // quantity is the same one that is stored.
  const cantidad = conSeisDecimales(numero(datos, "cantidadCorregida"));
  exigir(cantidad !== cantidadParte(parte), "La cantidad corregida es igual a la vigente.");
  // With no week, the optional chaining gives undefined, which differs from Cerrada, so the
  // correction goes ahead.
  exigir(
    semanaDe(g, parte)?.estado !== "Cerrada",
    "La semana está cerrada. Reábrala con motivo antes de corregir; su PPC se conserva.",
  );
  // The parte stays Confirmado, so it can be corrected again. The new figure goes into
  // cantidadCorregida and leaves the quantity first written untouched; the note returned keeps the
  // whole record before and after.
  return corregir(g, "partes", parte, motivo, {
    cantidadCorregida: cantidad,
    motivoCorreccion: motivo,
    evidenciaCorreccion: evidencia,
    corregidoPor: autor,
    corregidoEn: ahora,
  });
};

export const anularParte: AplicarAccion = (g, { datos }, { ahora, autor, anularAvanceBorrador }) => {
  const parte = pedido(g, "partes", datos);
  const motivo = texto(datos, "motivo");
  exigir(parte.estado === "Confirmado", "Solo se anula un parte confirmado.");
  // Once an avance is exported, the parte cannot be annulled alone: the caller has to say through
  // the context that the draft avance is annulled with it.
  exigir(
    !parte.avanceExportado || anularAvanceBorrador,
    "El parte tiene un avance contractual. Solo se anula junto con su avance en Borrador y en un período abierto.",
  );
  exigir(
    semanaDe(g, parte)?.estado !== "Cerrada",
    "La semana está cerrada. Su PPC se conserva; revise el cierre antes de corregir.",
  );
  // avanceExportado is not reset here. avanceRetirado records which avance went with the parte,
  // using referenciaDe when no avanceId was stored; spreading a false or missing flag adds no
  // field.
  return corregir(g, "partes", parte, motivo, {
    estado: "Anulado",
    motivoAnulacion: motivo,
    anuladoPor: autor,
    anuladoEn: ahora,
    ...(parte.avanceExportado && { avanceRetirado: parte.avanceId || referenciaDe(parte) }),
  });
};

// ——— El vínculo con Avances ———

const vinculoCon = ({ id, datos }: NonNullable<ContextoGestion["avance"]>) => ({
  avanceId: id,
  avanceDatos: JSON.stringify(contenidoAvance(datos)),
  avanceHuella: huellaAvance(datos),
});

export const marcarAvance: AplicarAccion = (g, { datos }, { avance }) => {
  const parte = pedido(g, "partes", datos);
  // The flag prevents a second export of the same parte. Only desvincularAvance sets it back to
  // false.
  exigir(
    parte.estado === "Confirmado" && !parte.avanceExportado,
    "El parte no está disponible para registrar avance.",
  );
  // Without an avance in the context only the flag is stored, and that is why other operations
  // fall back to referenciaDe when avanceId is empty.
  cambiar(g, "partes", parte, { avanceExportado: true, ...(avance && vinculoCon(avance)) });
};

/** El parte cuyo avance ya no existe y el motivo de repararlo. */
function sinSuAvance(
  g: DocumentoGestion,
  datos: Parameters<typeof pedido>[2],
  { avanceFaltante }: ContextoGestion,
): { parte: ParteGestion; motivo: string } {
  const parte = pedido(g, "partes", datos);
  const motivo = texto(datos, "motivo");
  exigir(parte.estado === "Confirmado" && parte.avanceExportado, "El parte no tiene un avance vinculado.");
  // The caller establishes that the avance is missing and passes it in the context, not in the
  // data. If it says nothing, the flag is undefined and the repair is refused.
  exigir(avanceFaltante, MSG_AVANCE_EXISTE);
  return { parte, motivo };
}
export const MSG_AVANCE_EXISTE = "El avance vinculado existe en Avances; no se reconcilia ni se desvincula.";

export const reconciliarAvance: AplicarAccion = (g, { datos }, contexto) => {
  const { parte, motivo } = sinSuAvance(g, datos, contexto);
  const { avance, ahora, autor } = contexto;
  if (!avance) throw new ErrorUsuario("Indique el avance que se vincula.");
  // avanceExportado stays true and the three link fields are overwritten together. The old link
  // survives in the "antes" of the correction.
  return corregir(g, "partes", parte, motivo, {
    ...vinculoCon(avance),
    reconciliadoEn: ahora,
    reconciliadoPor: autor,
  });
};

export const desvincularAvance: AplicarAccion = (g, { datos }, contexto) => {
  const { parte, motivo } = sinSuAvance(g, datos, contexto);
  // The fields set to undefined are removed from the record by cambiar, not stored empty. With the
  // flag at false, marcarAvance accepts the parte again, and avanceAnterior remembers the avance
  // it had.
  return corregir(g, "partes", parte, motivo, {
    avanceExportado: false,
    avanceAnterior: parte.avanceId || referenciaDe(parte),
    avanceId: undefined,
    avanceDatos: undefined,
    avanceHuella: undefined,
    desvinculadoEn: contexto.ahora,
    desvinculadoPor: contexto.autor,
    motivoDesvinculo: motivo,
  });
};
