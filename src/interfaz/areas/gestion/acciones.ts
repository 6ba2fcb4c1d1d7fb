// Lo que se puede hacer con cada registro, según su lista y su estado.
import { porId } from "@marevia/shared/gestion/modelo";
import { recibido } from "@marevia/shared/gestion/modelo-almacen";
import { alertaReapertura, faltantes } from "@marevia/shared/gestion/modelo-lean";
import { redondear } from "@marevia/shared/gestion/modelo-lectores";
import type { RegistroG, TablaG } from "@marevia/shared/gestion/modelo-tablas";
import type { AccionGestion } from "@marevia/shared/gestion/operaciones-borrador";
import { admiteEdicion } from "@marevia/shared/gestion/operaciones-registro";
import { permisoGestion } from "@marevia/shared/gestion/permisos";
import { pedirConfirmacion } from "../../kit/dialogos";
import { campoRegistro } from "./campos";
import type { Gestion } from "./gestion";
import {
  enviarAvance,
  motivoSinAnular,
  pedidoAnular,
  pedidoCorregir,
  pedidoDesvincular,
  pedidoReconciliar,
} from "./partes";
import { rotuloCompleto } from "./rotulos";
import { hoyDe } from "./vistas/fecha-base";

/**
 * One button of a record. accionesDe looks at cuando alone to decide whether it shows. motivoDe
 * then decides whether it can be pressed, and the first reason found wins: the role, then the
 * impediment of the whole obra unless lectura is set, then impide.
 */
export interface AccionRegistro<R = RegistroG> {
  rotulo: string;
  /** Sin él, siempre se ofrece. */
  cuando?: (registro: R, gestion: Gestion) => unknown;
  /** La operación que el rol debe admitir. */
  permiso?: AccionGestion;
  /** Otra razón por la que ahora no se puede. */
  impide?: (registro: R, gestion: Gestion) => string;
  /** También en una obra de solo lectura. */
  lectura?: true;
  /**
   * Receives the whole gestion, so an action can run an operation at once or just open an editor
   * or form.
   */
  hacer: (registro: R, gestion: Gestion) => unknown;
}

/**
 * Ties the callbacks to the record type of their table, so a field that table lacks fails to
 * compile.
 */
type Acciones<T extends TablaG> = readonly AccionRegistro<RegistroG<T>>[];

/**
 * Builds an action that runs with no form: it shows in a single state and sends nothing but the
 * id. The same accion serves as permiso and as the operation, so the two cannot drift apart.
 */
const directa = (rotulo: string, accion: AccionGestion, estado: string): AccionRegistro<{ id: string }> => ({
  rotulo,
  // The generic record promises just an id, so the "in" test is what lets estado be read.
  cuando: registro => "estado" in registro && registro.estado === estado,
  permiso: accion,
  hacer: ({ id }, { operar }) => operar(accion, { id }),
});

/** Aprobada, ya no cambia de cotización: un precio que falta se quedaría en cero. */
export async function aprobarCompra(
  { id, precio }: Pick<RegistroG<"compras">, "id" | "precio">,
  { operar }: Pick<Gestion, "operar">,
): Promise<unknown> {
  // A positive price skips the dialog; with 0 the operation waits for the answer.
  const seguir =
    precio > 0 ||
    (await pedirConfirmacion(
      "Aprobar compra",
      "La orden tiene precio 0: su material entrará al almacén sin costo, y después no se corrige. Si falta el precio, registre otra cotización y elíjala al editar la orden.",
      "Aprobar con precio 0",
    ));
  // A refused dialog returns its falsy answer and operar is never called.
  return seguir && operar("aprobar_compra", { id });
}

/**
 * Shared by two tables whose records close the same way. The table name travels on to the editor,
 * because "liberar" needs it to know which list the id belongs to.
 */
const resolver = (tabla: "restricciones" | "incidencias"): AccionRegistro<RegistroG<typeof tabla>> => ({
  rotulo: "Resolver",
  cuando: ({ estado }) => estado === "Abierta",
  permiso: "liberar",
  hacer: ({ id }, gestion) => cerrarConEvidencia(gestion, tabla, id),
});

/**
 * Opens the editor and changes nothing by itself; tabla and id go in datos beside the evidence
 * that the user writes.
 */
export function cerrarConEvidencia(gestion: Gestion, tabla: TablaG, id: string): void {
  gestion.abrirEditor({
    titulo: "Cerrar con evidencia",
    accion: "liberar",
    datos: { tabla, id },
    campos: [campoRegistro("evidencia", "Evidencia de resolución", { t: "textarea" })],
  });
}

/** Las diez causas de incumplimiento con que se compara una obra con otra. */
export const CAUSAS_CNC = [
  "1. Materiales no disponibles a tiempo",
  "2. Información / planos / RFI pendiente",
  "3. Cancha o partida predecesora no liberada",
  "4. Sobrestimación de rendimiento en programación",
  "5. Mano de obra insuficiente o ausentismo",
  "6. Falla o indisponibilidad de equipo",
  "7. Cambio de prioridad o alcance por supervisión/cliente",
  "8. Clima adverso o factor externo",
  "9. Observación de calidad / retrabajo",
  "10. Condición insegura o permiso SSOMA pendiente",
] as const;

/** Una causa escrita a mano en otra versión se conserva como texto. */
export function registrarCausa(gestion: Gestion, id: string, causa = "", accion = ""): void {
  // Decides between a closed list and free text. "8. Clima adverso o factor externo" or an empty
  // cause gives the ten options; a text such as "Lluvia" matches none of them, so the field is
  // created without options.
  const deLista = causa === "" || (CAUSAS_CNC as readonly string[]).includes(causa);
  gestion.abrirEditor({
    titulo: "Aprender del resultado",
    accion: "causa",
    datos: { id, causa, accion },
    nota: rotuloCompleto(gestion.g, "compromisos", id),
    // Looks the commitment up by id in the document it is given, not in the one captured on
    // opening, and yields undefined if it is no longer there.
    vigente: ({ compromisos }) => porId(compromisos).get(id),
    campos: [
      campoRegistro("causa", "Causa de incumplimiento", deLista ? { op: CAUSAS_CNC } : {}),
      campoRegistro("accion", "Acción de mejora"),
    ],
  });
}

function reabrirSemana(semana: RegistroG<"semanas">, gestion: Gestion): void {
  const { g, abrirEditor } = gestion;
  // The alert is worked out before the editor opens, so the user reads it in the note before
  // giving a reason. An empty alert adds nothing to that note.
  const { alerta } = alertaReapertura(g, semana, hoyDe(gestion));
  abrirEditor({
    titulo: "Reabrir semana para corregir",
    accion: "reabrir_semana",
    datos: { id: semana.id },
    campos: [campoRegistro("motivo", "Motivo de reapertura", { t: "textarea" })],
    nota: `${alerta ? `Alerta: ${alerta} ` : ""}La reapertura queda en el historial con su motivo y autor; el PPC se recalcula al volver a cerrar.`,
  });
}

/**
 * Links are keyed by the id of the parte. Without vinculos, or without an entry, the result is
 * undefined, and the falta checks below then treat the parte as one whose avance is not missing.
 */
const vinculoDe = ({ id }: { id: string }, { vinculos }: Gestion) => vinculos?.[id];

/** Lo que le falta a una necesidad y nadie pidió todavía. */
export function porPedir(
  g: Gestion["g"],
  { id, actividad, material, almacen }: RegistroG<"necesidades">,
): number {
  // A need that faltantes does not list counts as lacking 0, which makes the final result 0 as
  // well.
  const { faltante = 0 } = faltantes(g, actividad).find(necesidad => necesidad.id === id) ?? {};
  // What is still on its way, one figure per request for the same activity, material and store:
  // its quantity less what its orders have received. Receipts are taken off because they already
  // lower faltante; counting them twice would hide a real shortage. With 10 needed, 7 requested
  // and 5 received, faltante is 5, 2 are on the way and 3 remain. The state of the request is not
  // looked at, so drafts count too.
  const enCamino = g.requerimientos
    .filter(r => r.actividad === actividad && r.material === material && r.almacen === almacen)
    .map(({ id: suyo, cantidad }) =>
      g.compras
        .filter(({ requerimiento }) => requerimiento === suyo)
        .reduce((resta, compra) => resta - recibido(g, compra.id), cantidad),
    );
  // Requests above the shortage would give a negative figure, so it stops at 0: lacking 5 with 8
  // on the way gives 0, not -3.
  return Math.max(0, redondear(enCamino.reduce((resta, cantidad) => resta - cantidad, faltante)));
}

/** Primero lo que hace avanzar el registro. */
const PROPIAS: { readonly [T in TablaG]?: Acciones<T> } = {
  restricciones: [resolver("restricciones")],
  incidencias: [resolver("incidencias")],
  semanas: [
    directa("Comprometer plan", "comprometer", "Borrador"),
    directa("Cerrar semana", "cerrar_semana", "Comprometida"),
    {
      rotulo: "Reabrir con motivo",
      cuando: ({ estado }) => estado === "Cerrada",
      permiso: "reabrir_semana",
      hacer: reabrirSemana,
    },
  ],
  compromisos: [
    {
      rotulo: "Causa / mejora",
      permiso: "causa",
      // Blocks instead of hiding, so the user learns where to reopen the week. A commitment whose
      // week is not found is not blocked here.
      impide: ({ semana }, { g }) =>
        porId(g.semanas).get(semana)?.estado === "Cerrada"
          ? "La semana está cerrada. Para corregir la causa, reábrala en Planes semanales."
          : "",
      hacer: ({ id, causa, accion }, gestion) => registrarCausa(gestion, id, causa, accion),
    },
  ],
  partes: [
    directa("Confirmar parte", "confirmar_parte", "Borrador"),
    {
      rotulo: "Reconciliar avance",
      // Shares its condition with Desvincular, and Anular uses the opposite one. A confirmed parte
      // therefore shows either the two repairs or the annulment, never both; keep the three in
      // step.
      cuando: (parte, gestion) => parte.estado === "Confirmado" && vinculoDe(parte, gestion)?.falta,
      permiso: "anular_parte",
      // The non-null assertion rests on cuando, which required a link with falta.
      hacer: (parte, gestion) => gestion.abrirEditor(pedidoReconciliar(parte, vinculoDe(parte, gestion)!)),
    },
    {
      rotulo: "Enviar a Avances",
      permiso: "marcar_avance",
      hacer: enviarAvance,
      // Needs an activity that exists and has a partida, since an avance has nowhere to go without
      // one. Once exported, the button disappears.
      cuando: ({ estado, avanceExportado, actividad }, { g }) =>
        estado === "Confirmado" && !avanceExportado && porId(g.actividades).get(actividad)?.partida,
    },
    {
      rotulo: "Corregir producción",
      cuando: ({ estado }) => estado === "Confirmado",
      permiso: "anular_parte",
      hacer: (parte, { abrirEditor }) => abrirEditor(pedidoCorregir(parte)),
    },
    {
      rotulo: "Desvincular avance",
      cuando: (parte, gestion) => parte.estado === "Confirmado" && vinculoDe(parte, gestion)?.falta,
      permiso: "anular_parte",
      hacer: (parte, { abrirEditor }) => abrirEditor(pedidoDesvincular(parte)),
    },
    {
      rotulo: "Anular con motivo",
      // A parte with no link at all also passes, so it can be annulled from here.
      cuando: (parte, gestion) => parte.estado === "Confirmado" && !vinculoDe(parte, gestion)?.falta,
      permiso: "anular_parte",
      // The link can still forbid the annulment; the button then stays visible and shows this
      // reason.
      impide: (parte, gestion) => motivoSinAnular(vinculoDe(parte, gestion)),
      // Unlike in Reconciliar, the link may be undefined here and is passed on as it is.
      hacer: (parte, gestion) => gestion.abrirEditor(pedidoAnular(parte, vinculoDe(parte, gestion))),
    },
  ],
  necesidades: [
    {
      rotulo: "Pedir lo que falta",
      cuando: (necesidad, { g }) => porPedir(g, necesidad) > 0,
      hacer: (necesidad, { g, abrirFormulario }) => {
        const { actividad, material, almacen, hasta } = necesidad;
        // Uses the same calculation that made the button appear, so the form opens with a quantity
        // above 0. Nothing is stored yet: the user completes the request in the form.
        const cantidad = porPedir(g, necesidad);
        abrirFormulario("requerimientos", { actividad, material, almacen, hasta, cantidad });
      },
    },
  ],
  requerimientos: [directa("Aprobar", "aprobar_requerimiento", "Borrador")],
  compras: [
    { ...directa("Aprobar compra", "aprobar_compra", "Borrador"), hacer: aprobarCompra },
    {
      rotulo: "Recibir material",
      // Stays through partial deliveries: with 7 ordered it shows at 5 received and goes at 7.
      cuando: ({ id, estado, cantidad }, { g }) => estado === "Aprobada" && recibido(g, id) < cantidad,
      permiso: "movimiento",
      hacer: ({ id }, { abrirMovimiento }) => abrirMovimiento("Recepción", { compra: id }),
    },
  ],
};

/**
 * Tables whose rows end with the Evidencias button; accionesDe consults this set whatever the
 * state of the record.
 */
const CON_EVIDENCIAS: ReadonlySet<TablaG> = new Set([
  "partes",
  "incidencias",
  "documentos",
  "compras",
  "restricciones",
  "subcontratos",
]);

/** Lo que ocupan los botones de sus filas; sin él, solo «Editar». */
const ANCHO_ACCIONES: Partial<Record<TablaG, number>> = {
  semanas: 204,
  compromisos: 178,
  partes: 194,
  necesidades: 206,
  requerimientos: 142,
  compras: 216,
  incidencias: 150,
  documentos: 150,
  subcontratos: 150,
};
/**
 * The widths are set by hand, so a button added or renamed in PROPIAS needs its table's figure
 * checked. A table without an entry, such as frentes, gets 78.
 */
export const anchoAcciones = (tabla: TablaG): number => ANCHO_ACCIONES[tabla] ?? 78;

/**
 * Puts the table's own actions first, then Editar, then Evidencias, and filters without
 * reordering, so the first visible button is the one that moves the record forward.
 */
export function accionesDe(tabla: TablaG, registro: RegistroG, gestion: Gestion): readonly AccionRegistro[] {
  // The cast drops the link between table and record type; callers must pass a registro that
  // belongs to tabla.
  const propias = (PROPIAS[tabla] ?? []) as readonly AccionRegistro[];
  const editar: AccionRegistro = {
    rotulo: "Editar",
    // The shared rule admiteEdicion decides, which is why a closed week offers no Editar while a
    // draft purchase does.
    cuando: (r, { g }) => admiteEdicion(g, tabla, r),
    permiso: "guardar",
    hacer: r => gestion.abrirFormulario(tabla, r),
  };
  const evidencias: AccionRegistro = {
    rotulo: "Evidencias",
    lectura: true,
    // Table and id travel together because the evidence window serves several tables.
    hacer: ({ id }) => gestion.abrirEvidencias({ tabla, registro: id }),
  };
  const todas = [...propias, editar, ...(CON_EVIDENCIAS.has(tabla) ? [evidencias] : [])];
  // An action without cuando passes; cuando may return any value, and what counts is whether it is
  // truthy.
  return todas.filter(({ cuando }) => !cuando || cuando(registro, gestion));
}

/** Por qué una acción visible no se puede pulsar; vacío si se puede. */
export const motivoDe = (
  { permiso, impide, lectura }: AccionRegistro,
  tabla: TablaG,
  registro: RegistroG,
  gestion: Gestion,
): string =>
  (permiso && permisoGestion(gestion.rol, permiso, tabla)) ||
  (!lectura && gestion.impedimento) ||
  impide?.(registro, gestion) ||
  "";
