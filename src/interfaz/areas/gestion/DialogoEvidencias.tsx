// Las evidencias de campo de un registro: adjuntar y ver sus fotos y sus PDF.
import { deId } from "@marevia/shared/gestion/modelo";
import { rotuloRegistro } from "@marevia/shared/gestion/rotulos";
import { useCallback, useEffect, useState } from "react";
import type { Respuestas } from "../../../respuestas";
import { Boton } from "../../kit/Boton";
import { Modal } from "../../kit/Modal";
import { fechaCorta, formatoNumero } from "../../nucleo/formato";
import { escuchar, invocar } from "../../nucleo/puente";
import type { Gestion, RegistroConEvidencias } from "./gestion";
import { usePedido } from "./pedido";

/** Lo que se escribió al registrarlo, corregirlo o cerrarlo. */
const ESCRITO = {
  evidencia: "Sustento",
  fechaCierre: "Cierre",
  motivoCorreccion: "Motivo de la corrección",
  evidenciaCorreccion: "Evidencia de la corrección",
  motivoAnulacion: "Motivo de anulación",
  motivoDesvinculo: "Motivo para desvincular su avance",
};

/**
 * Shows the evidence files of one record, attaches new ones and opens them. The list is read on
 * opening, whenever the obra changes and after attaching. Attaching sends the revision of the
 * document on screen, so `actualizar` has to bring in the new document afterwards. Loading,
 * attaching and opening run through `pedir`, and its `error` is drawn above the list.
 */
type Evidencia = Respuestas["gestion:evidencias"][number];

interface PropsEvidencias extends RegistroConEvidencias {
  g: Gestion["g"];
  permiso: ReturnType<Gestion["permite"]>;
  cerrar: () => void;
  actualizar: () => Promise<void>;
}

export function DialogoEvidencias(props: PropsEvidencias) {
  const { tabla, registro, g, permiso, cerrar, actualizar } = props;
  const { revision } = g;
  // The copy is retyped as a plain dictionary so the keys of `ESCRITO` can be looked up in records
  // of any table; those with no value get no line.
  const datos = { ...deId<{ id: string }>(g[tabla], registro) } as Readonly<Record<string, unknown>>;
  // `null` means not read yet and an empty list means read and without files; only the second
  // shows the text that says there are none.
  const [archivos, fijarArchivos] = useState<readonly Evidencia[] | null>(null);
  const [imagen, mostrar] = useState("");
  const { error, pedir } = usePedido();
  const [adjuntando, ocupar] = useState(false);

  // Changes only with the table or the record, and then both effects below run again: one reads
  // the new list, the other renews its subscription.
  const listar = useCallback(
    async () => fijarArchivos(await invocar("gestion:evidencias", { tabla, registro })),
    [tabla, registro],
  );
  // `void` discards the promise, because an effect may return only a cleanup function. This first
  // read goes through `pedir`, unlike the background refresh below, whose failures are silent.
  useEffect(() => void pedir(listar), [pedir, listar]);
  // Las que otro adjuntó pueden llegar con la ventana abierta.
  useEffect(() => escuchar("obra:cambio", () => void listar().catch(() => {})), [listar]);

  // `ocupado` has no part here: `adjuntando` disables the button and holds the dialog open until
  // the file has been sent and both refreshes are over.
  const adjuntar = async () => {
    ocupar(true);
    await pedir(async () => {
      try {
        // A falsy answer ends the action with nothing to refresh and no error.
        if (!(await invocar("gestion:adjuntar", { tabla, registro, revision }))) return;
      } catch (fallo) {
        // Otro pudo adelantarse, o el archivo llegó y se perdió la respuesta.
        void actualizar()
          .then(listar)
          .catch(() => {});
        // Rethrown so that `pedir` still receives the failure. The refresh above is not awaited,
        // so the message does not wait for it, and its own failure cannot replace the original
        // one.
        throw fallo;
      }
      await listar();
      // Brings in the document with its new revision while the button is still disabled, so the
      // next attachment does not start from the old one.
      await actualizar();
    });
    ocupar(false);
  };
  const abrir = ({ id, mime }: Evidencia) =>
    pedir(async () => {
      // A PDF is requested with `guardar` on, which matches its button for saving a copy. For an
      // `image/jpeg` it is off, and the picture that comes back is drawn under the list.
      const abierta = await invocar("gestion:evidencia", { id, guardar: mime === "application/pdf" });
      // An answer without a picture leaves the one already on screen.
      if (abierta?.imagen) mostrar(abierta.imagen);
    });
  // Shared by the modal and the footer button, so neither can close the dialog halfway through an
  // attachment.
  const alCerrar = () => {
    if (!adjuntando) cerrar();
  };
  return (
    <Modal
      titulo="Evidencias de campo"
      cerrarRotulo="Cerrar evidencias"
      className="ges-evidencias"
      alCerrar={alCerrar}
      pie={
        <>
          <span className="ges-pie-nota">Adjunte únicamente información autorizada para esta obra.</span>
          <Boton disabled={adjuntando} onClick={alCerrar}>
            Cerrar
          </Boton>
        </>
      }
    >
      <p>
        <strong>{rotuloRegistro(g, tabla, registro)}</strong>
      </p>
      <div className="banda">
        <span className="banda-nota">
          Fotos PNG/JPEG o PDF de hasta 10 MB. Se conservan dentro de la obra. Límite total: 100 MB.
        </span>
        <Boton
          variante="primario"
          icono="adjunto"
          title={permiso.title}
          disabled={permiso.disabled || adjuntando}
          onClick={adjuntar}
        >
          {adjuntando ? "Adjuntando…" : "Adjuntar foto o PDF"}
        </Boton>
      </div>
      {Object.entries(ESCRITO)
        .filter(([clave]) => datos[clave])
        .map(([clave, rotulo]) => (
          <p key={clave}>
            <strong>{rotulo}:</strong> {fechaCorta(datos[clave])}
          </p>
        ))}
      {error && (
        <p className="dlg-errores" role="alert">
          {error}
        </p>
      )}
      <ul className="ges-archivos">
        {archivos?.map(archivo => (
          <li key={archivo.id}>
            <strong>{archivo.nombre}</strong>
            <span>
              {formatoNumero(archivo.tamano / 1024, 1)} KB · {fechaCorta(archivo.fecha)}
            </span>
            <Boton chico onClick={() => abrir(archivo)}>
              {archivo.mime === "application/pdf" ? "Guardar copia del PDF" : "Ver fotografía"}
            </Boton>
          </li>
        ))}
      </ul>
      {archivos?.length === 0 && <p className="ges-sin-filas">Todavía no hay evidencias adjuntas.</p>}
      {imagen && <img className="ges-foto" src={imagen} alt="Evidencia adjunta al registro de campo" />}
    </Modal>
  );
}
