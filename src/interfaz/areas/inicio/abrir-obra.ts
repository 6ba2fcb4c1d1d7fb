// Las acciones que terminan con una obra abierta en la ventana.

import type { EstadoObra } from "@marevia/shared/programa/ipc";
import { abrirDialogo, type BotonDialogo, pedirDatos } from "../../kit/dialogos";
import { mostrarAviso } from "../../nucleo/avisos";
import { fijarEstado, leerEstado, navegarA } from "../../nucleo/estado";
import { fechaHora } from "../../nucleo/formato";
import { guardarEnTabla, invocarConAviso, mostrarError } from "../../nucleo/peticiones";
import { ErrorIpc, invocar } from "../../nucleo/puente";
import { erroresNuevaObra } from "../../textos/formularios";
import { avisoImportacion, camposNuevaObra, explicacionNuevaObra, proyectoInicial } from "./nueva-obra";

/**
 * One flag for the whole module, not one per action: while the Demo is being copied, "Nueva obra"
 * and "Abrir obra" are ignored too.
 */
let abriendo = false;

/** Un segundo clic mientras se abre una obra no abre otra. */
export async function unaALaVez(abrir: () => Promise<void>): Promise<void> {
  // There is no await between this check and the assignment below, so two calls in a row cannot
  // both pass. The ignored call resolves at once; it does not wait for the running one.
  if (abriendo) return;
  abriendo = true;
  try {
    await abrir();
  } finally {
    // In `finally` so that a rejected action also frees the flag; otherwise every later attempt
    // would be ignored. The error itself still reaches the caller.
    abriendo = false;
  }
}

/**
 * Asks for the data, creates the obra and then writes its first project row. Cancelling the form
 * or failing to create ends it with nothing written and no change of screen.
 */
async function crear() {
  const contexto = leerEstado();
  const { modoInternacional } = contexto;
  const valores = await pedirDatos(
    "Nueva obra",
    camposNuevaObra(contexto),
    "Crear obra",
    explicacionNuevaObra(modoInternacional),
    true,
    erroresNuevaObra,
  );
  if (!valores) return;
  const nombre = valores.nombre?.trim();
  const creada = await invocarConAviso("obra:nueva", { plantilla: "vacia", nombre }, "Obra creada.");
  if (!creada) return;
  const fila = proyectoInicial(valores, modoInternacional);
  // Comes after the creation because the row belongs to the new obra, and is awaited so that the
  // panel is not shown while the save is still pending.
  await guardarEnTabla("proyecto", [fila], "Nueva obra: datos iniciales");
  navegarA("panel");
}

async function copiarDemo() {
  if (!(await invocarConAviso("obra:nueva", { plantilla: "demo" }, "Copia de la Demo creada."))) return;
  fijarEstado({ mostrarTodas: true });
  navegarA("panel");
}

const AVISO_IMPORTACION_MS = 20_000;

async function migrar() {
  const respuesta = await invocarConAviso("obra:importar050", {}, "Libro 0.5.0 importado como obra nueva.");
  if (!respuesta) return;
  // A reply without `avisos` counts as one with no remarks and goes straight to the panel.
  const { avisos = [] } = respuesta;
  if (avisos.length > 0) {
    const { texto, detalle } = avisoImportacion(avisos);
    mostrarAviso("aviso", texto, detalle, { duracion: AVISO_IMPORTACION_MS });
  }
  navegarA("panel");
}

export const crearObra = () => unaALaVez(crear);
export const abrirDemo = () => unaALaVez(copiarDemo);
export const migrarLibro050 = () => unaALaVez(migrar);

// ——— Abrir ———

type Modo = "lectura" | "forzar" | "recuperarRespaldo" | "reimportar";

/**
 * What accompanies a refused opening. `ficha` identifies the attempt and is sent back with the
 * chosen mode in place of the path; without it no choice can be offered.
 */
interface DetalleApertura {
  ficha: string;
  soloLectura?: boolean;
  respaldo?: { fecha: string } | null;
}

interface Salida {
  titulo: string;
  parrafo: string;
  botones: BotonDialogo<Modo | null>[];
}

const CANCELAR: BotonDialogo<null> = { texto: "Cancelar", valor: null };
/**
 * The id is fixed, so a dialogue can hold just one button made by this function. In the lists
 * below it goes last, after Cancel and the riskier choices.
 */
const principal = (texto: string, valor: Modo): BotonDialogo<Modo> => ({
  texto,
  valor,
  variante: "primario",
  id: "dlg-aceptar",
});
const EN_LECTURA = principal("Abrir en solo lectura", "lectura");

/**
 * The recovery button exists if there is a backup to name by its date. With `respaldo` null or
 * absent, Cancel and reimport remain, and neither is styled as the primary button.
 */
const copiaDanada = ({ respaldo }: DetalleApertura): Salida => ({
  titulo: "La copia de trabajo está dañada",
  parrafo:
    "Al reimportar, la obra empieza de nuevo desde el original: no continúa los respaldos ni los cambios de la copia anterior.",
  botones: [
    CANCELAR,
    { texto: "Reimportar el original", valor: "reimportar" },
    ...(respaldo
      ? [principal(`Recuperar respaldo (${fechaHora(respaldo.fecha)})`, "recuperarRespaldo")]
      : []),
  ],
});

/**
 * `soloLectura` removes the forced opening from the choices. If it is absent, three buttons
 * appear, with the forced one marked as dangerous because it can cost the other session its
 * ability to save.
 */
const yaAbierta = ({ soloLectura }: DetalleApertura): Salida =>
  soloLectura
    ? {
        titulo: "La obra está abierta en otra ventana",
        parrafo:
          "Puede abrirla aquí en solo lectura (ver, imprimir, exportar). Para editarla, use la otra ventana.",
        botones: [CANCELAR, EN_LECTURA],
      }
    : {
        titulo: "La obra está abierta en otro lugar",
        parrafo:
          "Puede abrirla en solo lectura (ver, imprimir, exportar), o abrirla de todos modos si está seguro de que nadie la está usando (por ejemplo, si Marevia se cerró de golpe en el otro equipo): si la otra sesión sigue abierta, ya no podrá guardar.",
        botones: [
          CANCELAR,
          { texto: "Abrir de todos modos", valor: "forzar", variante: "peligro" },
          EN_LECTURA,
        ],
      };

/**
 * Indexed by the error code. A code with no entry here ends as an ordinary error notice, so a new
 * recoverable refusal needs its own function in this table.
 */
const SALIDAS: Readonly<Record<string, (detalle: DetalleApertura) => Salida>> = {
  copia_danada: copiaDanada,
  abierta: yaAbierta,
};

/** Sin ruta se elige el archivo. Null si el usuario cancela o la obra no se pudo abrir, y ya lo sabe. */
export async function abrirObraConDialogos(opciones: { ruta?: string }): Promise<EstadoObra | null> {
  // The first attempt uses `invocar` directly, without the automatic notice, because a refusal may
  // turn into a question instead of an error message.
  try {
    return await invocar<EstadoObra | null>("obra:abrir", opciones);
  } catch (error) {
    // An error that is not an ErrorIpc takes the default values, has no ficha and so falls through
    // to the plain notice.
    const { codigo = "", detalle = null, message = "" } = error instanceof ErrorIpc ? error : {};
    const apertura = detalle as DetalleApertura | null;
    // Both a ficha and a known code are needed. "abierta" with a ficha gives the dialogue of
    // yaAbierta; "abierta" without one gives undefined and the error is shown as it came.
    const salida = apertura?.ficha ? SALIDAS[codigo]?.(apertura) : undefined;
    if (!apertura || !salida) {
      mostrarError(error);
      return null;
    }
    const texto = `${message}\n\n${salida.parrafo}`;
    const modo = await abrirDialogo<Modo | null>(salida.titulo, texto, salida.botones);
    // Cancel has the value null, which short-circuits and becomes the result. Otherwise the
    // opening is repeated with the chosen mode, now through invocarConAviso: a second failure does
    // not lead to another question.
    return modo && invocarConAviso<EstadoObra>("obra:abrir", { ficha: apertura.ficha, modo });
  }
}
