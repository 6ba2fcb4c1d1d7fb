// El documento que aprobó el contrato principal, una vez para todas sus partidas.

import { numeroContrato } from "@marevia/shared/valorizacion/numero-contrato";
import { Boton } from "../../../kit/Boton";
import { pedirDatos } from "../../../kit/dialogos";
import { Insignia } from "../../../kit/Insignia";
import { fechaCorta, textoConteo } from "../../../nucleo/formato";
import { usePermisoEdicion } from "../../../nucleo/permisos";
import { guardarEnTabla } from "../../../nucleo/peticiones";
import { guardarViendo, versionVista } from "../../../nucleo/reemplazo";
import { leerVista } from "../../../nucleo/vistas";
import { campoFechaContrato, documentoAprobacion, escritoEnDocumento } from "../../../textos/contrato";
import { erroresFormulario, valorValidado } from "../../../textos/formularios";
import type { DatosContrato } from "./columnas";
import { importarPreciosOferta } from "./oferta";

/**
 * The null result, meaning there is nothing to describe, is removed here; callers must rule it out
 * first.
 */
type Documento = NonNullable<ReturnType<typeof documentoAprobacion>>;

/**
 * Exported because the approval dialog asks for the same document; the clave is also the key under
 * which the answer is read.
 */
export const CAMPO_DOCUMENTO = { clave: "doc", etiqueta: "Documento que aprueba la base contractual" };
export const CAMPO_FECHA = {
  clave: "fecha",
  etiqueta: "Fecha del documento (dd/mm/aaaa)",
  placeholder: "dd/mm/aaaa",
};

const ESTADOS = ["Aprobado", "Borrador"].map(estado => [estado, estado] as const);

/**
 * Saves one document over all the partidas of the main contract, then carries the change to
 * Proyecto if that still mirrored the old one. The order matters: Proyecto and the current rows
 * are read before saving, so the old number and date remain available for comparison.
 */
async function editarDocumento(documento: Documento) {
  const { ids, doc, fecha, estado } = documento;
  // Taken before the dialog opens, so that guardarViendo receives the version the user was looking
  // at and not one that arrived while they were typing.
  const alAbrir = versionVista();
  const valores = await pedirDatos(
    "Documento del contrato",
    [
      { ...CAMPO_DOCUMENTO, valor: doc },
      { ...CAMPO_FECHA, valor: fechaCorta(fecha) },
      { clave: "estado", etiqueta: "Estado", opciones: ESTADOS, valor: estado || "Aprobado" },
    ],
    "Guardar",
    `Se aplica ${ids.length === 1 ? "a la única partida" : `a las ${ids.length} partidas`} del contrato principal. Las partidas adicionales conservan su propio documento.`,
    false,
    escritos => erroresFormulario(escritos, { fecha: campoFechaContrato }, {}),
  );
  if (!valores) return;
  // A document left blank is saved as null, not as an empty string.
  const comunes = {
    doc: valores.doc!.trim() || null,
    fecha: valorValidado(valores, "fecha", campoFechaContrato),
    estado: valores.estado,
  };
  const escrito = escritoEnDocumento(documento, comunes);
  // Nothing to write means no request at all.
  if (Object.keys(escrito).length === 0) return;
  const { proyecto } = await leerVista("proyecto");
  // Con la ventana abierta, otra persona pudo agregar o quitar partidas.
  const hoy = documentoAprobacion((await leerVista("contrato")).filas);
  if (!hoy) return;
  // The ids come from the fresh reading, while the values are the ones written in the dialog. If
  // the dialog opened with 10 partidas and there are now 11, all 11 receive the change.
  const filas = hoy.ids.map(id => ({ id, ...escrito }));
  if (!(await guardarViendo(alAbrir, () => guardarEnTabla("contrato", filas, "Documento del contrato"))))
    return;
  // Los papeles toman el número y la fecha de Proyecto.
  if (!proyecto || !comunes.doc) return;
  // Both sides go through numeroContrato, so they are compared as numbers and not by their full
  // wording. If Proyecto already holds a different number, it was not following this document and
  // is left alone.
  if (numeroContrato(proyecto.contrato_num ?? "") !== numeroContrato(hoy.doc)) return;
  // The number and the date are decided separately. The date is copied only when Proyecto still
  // had the document's previous date; one that was set apart is respected. Conditions that fail
  // spread a falsy value, which adds no key.
  const suyos = {
    ...("doc" in escrito && comunes.doc !== hoy.doc && { contrato_num: numeroContrato(comunes.doc) }),
    ...("fecha" in escrito &&
      comunes.fecha !== hoy.fecha &&
      proyecto.contrato_fecha === hoy.fecha && { contrato_fecha: comunes.fecha }),
  };
  if (Object.keys(suyos).length > 0)
    await guardarEnTabla("proyecto", [{ id: "proyecto", ...suyos }], "Documento del contrato");
}

/**
 * Shows one shared document, or a notice when the rows disagree. Without a document for the main
 * contract it draws nothing.
 */
export function DocumentoContrato({ filas }: Pick<DatosContrato, "filas">) {
  const editable = usePermisoEdicion("contrato");
  const documento = documentoAprobacion(filas);
  if (!documento) return null;
  const { doc, fecha, estado, ids, uniforme } = documento;
  // Requiring uniforme keeps the offer import from appearing when only some of the partidas are
  // drafts.
  const enBorrador = uniforme && estado === "Borrador";
  return (
    <div className="banda">
      {uniforme ? (
        <span title={textoConteo(ids.length, "partida", "partidas")}>
          <b>Contrato principal:</b> {doc || <i>sin documento</i>}
          {fecha && ` · ${fechaCorta(fecha)}`} {estado && "· "}
          <Insignia texto={estado} clase={enBorrador ? "est-rev" : undefined} />
          {enBorrador && " Sus precios son los del presupuesto: todavía no se valoriza."}
        </span>
      ) : (
        <span>
          Las partidas del contrato principal tienen documentos, fechas o estados distintos: se muestran en
          cada fila.
        </span>
      )}
      {editable && enBorrador && (
        <Boton chico variante="primario" onClick={importarPreciosOferta}>
          Importar precios de la oferta
        </Boton>
      )}
      {editable && (
        <Boton chico onClick={() => editarDocumento(documento)}>
          Editar documento
        </Boton>
      )}
    </div>
  );
}
