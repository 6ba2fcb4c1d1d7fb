// Lo que una pantalla de gestión ofrece a cada una de sus pestañas.
import type { DocumentoGestion, TipoMovimiento } from "@marevia/shared/gestion/modelo";
import type { TablaG } from "@marevia/shared/gestion/modelo-tablas";
import type { AccionGestion } from "@marevia/shared/gestion/operaciones-borrador";
import type { Vistas } from "../../../respuestas";
import type { CampoRegistro, ValoresRegistro } from "./campos";
import type { VistaGestion } from "./vista-gestion";

/** Lo que se pide al usuario antes de una operación. */
export interface PedidoEditor {
  titulo: string;
  campos: readonly CampoRegistro[];
  datos: ValoresRegistro;
  accion: AccionGestion;
  tabla?: TablaG;
  /** Si la acción no guarda un registro de su lista: lo que ahora tiene de lo que el formulario muestra. */
  vigente?: (g: DocumentoGestion) => ValoresRegistro | undefined;
  nota?: string;
  /** Lo que ya se había escrito al ir a agregar lo que faltaba en una lista. */
  escrito?: ValoresRegistro;
  /** El que se estaba llenando, y el campo en que se elige lo que ahora se agrega. */
  vuelve?: { pedido: PedidoEditor; campo: string };
}

export interface RegistroConEvidencias {
  tabla: TablaG;
  registro: string;
}

export interface Gestion {
  vista: VistaGestion;
  /** El avance de cada parte, donde se muestran. */
  vinculos?: Vistas["gestion_avances"]["vinculos"];
  /** El documento: `vista.gestion`. */
  g: DocumentoGestion;
  /** La obra y el rol admiten cambios. */
  editable: boolean;
  /** Por qué ahora nadie puede registrar nada, aunque la obra lo admita; vacío si se puede. */
  impedimento: string;
  /** Hay una operación en marcha. */
  ocupado: boolean;
  /** Se puede pulsar lo que escribe: editable y sin nada en marcha. */
  libre: boolean;
  rol: string | null | undefined;
  /** Para el botón que lleva a una operación: apagado, y con su razón si es el rol quien no puede. */
  permite: (accion: AccionGestion, tabla?: TablaG) => { disabled: boolean; title?: string };
  moneda: string;
  pestana: string;
  /** El último registro guardado: su fila queda elegida. */
  reciente: string;
  /** El plan que muestra el tablero semanal; vacío hasta que se elija uno. */
  semana: string;
  verSemana: (id: string) => void;
  irATab: (pestana: string) => void;
  /** Da el registro que creó o cambió; vacío si no se pudo, y la pantalla ya dice por qué. */
  operar: (accion: AccionGestion, datos: object, tabla?: TablaG, etiqueta?: string) => Promise<string>;
  /** Un paso del historial del cronograma. */
  historialPlan: (que: "deshacer" | "rehacer") => Promise<boolean>;
  /** Trae del presupuesto los registros que faltan. */
  sembrar: (modo: "lean" | "campo") => Promise<boolean>;
  /** El formulario de un registro nuevo, o el de uno que ya está. */
  abrirFormulario: (tabla: TablaG, registro?: object, vuelve?: PedidoEditor["vuelve"]) => void;
  abrirEditor: (pedido: PedidoEditor) => void;
  abrirMovimiento: (tipo: TipoMovimiento, datos?: ValoresRegistro) => void;
  abrirEvidencias: (de: RegistroConEvidencias) => void;
}

export interface PropsGestion {
  gestion: Gestion;
}
