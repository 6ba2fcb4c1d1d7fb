// El borrador de un asiento del cuaderno de obra.
import type { DatosCuaderno } from "@marevia/engine/sheets/cuaderno";
import { ErrorUsuario } from "@marevia/shared/base/errores";
import type { Fila } from "@marevia/shared/catalogo";
import { nombreCuaderno } from "../../../puente/revision/presentada";
import { contarAdjuntos } from "../../../puente/vistas/filas";
import { texto } from "../../../servicios/filas";
import type { CtxReporte, Cuerpo } from "../../contexto";
import { esc, fecha2 } from "../../pagina";

export function cuerpoCuaderno({ sesion, motor, proyecto, opciones }: CtxReporte): Cuerpo {
  const ref = texto(opciones.ref);
  // Without a reference there is nothing to look up, so the user is asked to choose a record
  // before the engine is called.
  if (ref === "") throw new ErrorUsuario("Elija un registro de Bitácora.");
  // Compared as text, like ref itself. If no row matches, asiento stays undefined and the draft is
  // printed without the entry's data.
  const asiento = sesion.db.listado("bitacora").find(fila => texto(fila.ref) === ref);
  // The sheet comes from the engine and the entry's data from the database, joined by the same
  // ref. A record absent from the attachment count has 0.
  return {
    cuerpo: cuaderno(
      motor.cuaderno(ref),
      asiento && { ...asiento, adjuntos: contarAdjuntos(sesion, "bitacora")[asiento.id] ?? 0 },
    ),
    titulo: `Borrador para ${nombreCuaderno(proyecto)}`,
  };
}

type CampoAsiento = "titulo" | "tipo_cdi" | "asiento" | "fecha_asiento" | "enlazado" | "estado_cdi";

interface DatosAsiento extends Readonly<Pick<Fila<"bitacora">, CampoAsiento>> {
  /** Cuántos archivos lleva. */
  adjuntos: number;
}

type Par = [rotulo: string, valor: string];

function filasAsiento(a: DatosAsiento): Par[] {
  const fecha = a.fecha_asiento ? ` del ${fecha2(a.fecha_asiento)}` : "";
  // The date is shown only next to a number: 14 with 2025-10-07 reads "14 del 07/10/2025", while a
  // null number reads "Por registrar" even if a date exists.
  return [
    ["Título", texto(a.titulo)],
    ["Tipo de asiento", texto(a.tipo_cdi)],
    ["Asiento N°", a.asiento === null ? "Por registrar" : `${a.asiento}${fecha}`],
    ["Asiento enlazado", a.enlazado === null ? "—" : `N° ${a.enlazado}`],
    ["Estado", texto(a.estado_cdi) || "Borrador"],
    ...(a.adjuntos > 0 ? [["Adjuntos", String(a.adjuntos)] satisfies Par] : []),
  ];
}

/**
 * The entry's rows go first; without asiento the table begins at "Registro".
 */
export function cuaderno(hoja: DatosCuaderno, asiento?: DatosAsiento): string {
  const pares: Par[] = [
    ...(asiento ? filasAsiento(asiento) : []),
    ["Registro", hoja.ref],
    ["Fecha", hoja.fecha],
    ["Frente", hoja.frente],
    ["Clase y responsable", hoja.tipoResp],
    ["Descripción (hechos)", hoja.hechos],
    ["Sustento", hoja.sust],
    ["Acción", hoja.accion],
  ];
  // Values are escaped because they hold what people typed, and pre-line keeps their line breaks
  // visible. Labels are literals from this module and go in unescaped, so a label built from data
  // would need esc.
  const filas = pares.map(
    ([rotulo, valor]) =>
      `<tr><td style="width:120pt">${rotulo}</td><td style="white-space:pre-line">${esc(valor)}</td></tr>`,
  );
  return `<table class="pares"><tbody>${filas.join("")}</tbody></table>
<div class="nota">Borrador para revisión: no registra asientos en plataformas oficiales ni aplica firmas.</div>`;
}
