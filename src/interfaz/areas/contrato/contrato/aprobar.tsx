// El presupuesto pasa a ser la base del contrato, con sus precios o con los de la oferta.

import type { Vistas } from "../../../../respuestas";
import { PREGUNTA_CAMBIADA, pedirDatos, type ValoresDialogo } from "../../../kit/dialogos";
import { type ColumnaTramos, TablaTramos } from "../../../kit/TablaTramos";
import { mostrarAviso } from "../../../nucleo/avisos";
import { leerEstado } from "../../../nucleo/estado";
import { codigoYDescripcion, fechaCorta, formatoMoneda, textoConteo } from "../../../nucleo/formato";
import { invocarConAviso, mostrarError } from "../../../nucleo/peticiones";
import { leerVista } from "../../../nucleo/vistas";
import { campoFechaContrato } from "../../../textos/contrato";
import { erroresFormulario, valorValidado } from "../../../textos/formularios";
import { CAMPO_DOCUMENTO, CAMPO_FECHA } from "./DocumentoContrato";
import { importarPreciosOferta } from "./oferta";

type DatosPartidas = Vistas["partidas"];
/**
 * Element type of the rows; it includes rows whose tipo is not "Partida", which are filtered out
 * before being shown.
 */
type Partida = DatosPartidas["filas"][number];

const COLUMNAS: readonly ColumnaTramos<Partida>[] = [
  { titulo: "Partida", celda: codigoYDescripcion, ancho: 150, crecer: true },
  { titulo: "Unidad", campo: "und", ancho: 66 },
  { titulo: "Metrado", campo: "met", formato: "num", ancho: 86 },
  { titulo: "PU", campo: "pu", formato: "num", ancho: 80 },
  { titulo: "Estado", campo: "est", formato: "estado", ancho: 84 },
];

/**
 * Also used by the dialog's validation to recognise a field where nothing was added after the
 * prefix.
 */
const PREFIJO = "Contrato N° ";

/**
 * Avoids doubling the word: "CONTRATO 12" stays as it is, "12" becomes "Contrato N° 12", and a
 * missing number leaves the bare prefix.
 */
const documentoDe = (numero?: string | null): string =>
  /^contrato/i.test(numero ?? "") ? numero! : PREFIJO + (numero ?? "");

/**
 * The first element of each pair is the value compared later; changing "Oferta" here requires
 * changing that comparison too.
 */
const PRECIOS = [
  ["Expediente", "Expediente técnico (metrados y precios del presupuesto)"],
  [
    "Oferta",
    "Oferta del contratista (después de copiar los metrados, importe su archivo con los precios, los APU y el GG)",
  ],
] as const;

/**
 * Receives the rows already filtered, so the count covers partidas only, while the direct cost
 * comes from the budget itself.
 */
function LoQueSeCopia({ filas, presupuesto, _cab }: DatosPartidas) {
  return (
    <div className="contrato-revisar">
      <p>
        Revise antes de copiar. Cambiar los precios de Recursos después no alterará esta base contractual.
      </p>
      <p>
        <b>
          {textoConteo(filas.length, "partida", "partidas")} · Costo directo{" "}
          {formatoMoneda(presupuesto.cd, _cab.moneda)}
        </b>
      </p>
      <details className="desplegable">
        <summary>Revisar cantidades y precios que se copiarán</summary>
        <TablaTramos rotulo="Partidas que se copian al contrato" columnas={COLUMNAS} filas={filas} />
      </details>
    </div>
  );
}

/**
 * Fingerprint for telling whether the data changed during the dialog. It leaves out _cab, and the
 * order of the rows counts as part of the content.
 */
const loQueSeCopia = ({ filas, presupuesto }: DatosPartidas) => JSON.stringify([filas, presupuesto]);

/**
 * Starts with no earlier answers, so the fields are filled from Proyecto.
 */
export const aprobarPresupuesto = (): Promise<void> => pedirAprobacion({});

/**
 * The flow is a check, a dialog, a second reading and then the approval. It calls itself again
 * when the data changed, and previos returns the user's answers to the new dialog so they are not
 * typed twice.
 */
async function pedirAprobacion(previos: ValoresDialogo): Promise<void> {
  // Lo que falte se dice antes de que alguien llene los datos.
  if (!(await invocarConAviso("ops:aprobarContrato", { revisar: true }))) return;
  // A failed reading is reported by mostrarError and the flow stops at the next line, before any
  // dialog opens.
  const leidas = await Promise.all([leerVista("partidas"), leerVista("proyecto")]).catch(mostrarError);
  if (!leidas) return;
  const [datos, { proyecto }] = leidas;
  const filas = datos.filas.filter(({ tipo }) => tipo === "Partida");
  // Validation works on a copy in which the bare prefix counts as empty, so "Contrato N°" alone
  // triggers the message for a required document. The text in the field itself is not altered.
  const valores = await pedirDatos(
    "Aprobar presupuesto como contrato",
    [
      { ...CAMPO_DOCUMENTO, valor: previos.doc ?? documentoDe(proyecto?.contrato_num), obligatorio: true },
      { ...CAMPO_FECHA, valor: previos.fecha ?? fechaCorta(proyecto?.contrato_fecha) },
      { clave: "precios", etiqueta: "Precios del contrato", opciones: PRECIOS, valor: previos.precios },
    ],
    "Aprobar",
    <LoQueSeCopia {...datos} filas={filas} />,
    false,
    escritos =>
      erroresFormulario(
        // El prefijo solo no es un documento.
        { ...escritos, doc: escritos.doc!.trim() === PREFIJO.trim() ? "" : escritos.doc },
        { fecha: campoFechaContrato },
        { doc: "Indique el documento que aprueba la base contractual." },
      ),
  );
  // Cancelling the dialog and failing to read again both leave a falsy value here, so a single
  // check ends either path.
  const ahora = valores && (await leerVista("partidas").catch(mostrarError));
  if (!ahora) return;
  // The unfiltered data is compared on both sides. If a price went from 10 to 12 while the dialog
  // was open, the user agreed to figures that no longer hold, so they are warned and asked again.
  if (loQueSeCopia(ahora) !== loQueSeCopia(datos)) {
    mostrarAviso("aviso", PREGUNTA_CAMBIADA);
    return pedirAprobacion(valores);
  }
  const conOferta = valores.precios === "Oferta";
  // Trimming happens here, after validation, and a date without a value travels as undefined
  // instead of null.
  const pedido = {
    // Hasta leer la oferta tiene los precios del expediente: todavía no es el contrato.
    aprobado: !conOferta,
    doc: valores.doc!.trim(),
    fechaDoc: valorValidado(valores, "fecha", campoFechaContrato) ?? undefined,
  };
  const aprobado = await invocarConAviso<{ mensaje: string }>(
    "ops:aprobarContrato",
    pedido,
    ({ mensaje }) => mensaje,
  );
  // The offer is imported last because its prices go onto the metrados this approval has just
  // copied. A failed approval skips it, and the state is read again at this point because the obra
  // may have been closed during the wait.
  if (aprobado && conOferta && leerEstado().obra.abierta) await importarPreciosOferta();
}
