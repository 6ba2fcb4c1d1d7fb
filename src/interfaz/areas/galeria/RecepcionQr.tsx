// Recibir fotos del celular con un código QR, por la red Wi-Fi, y aceptarlas en la galería.
import { mensajeDe } from "@marevia/shared/base/errores";
import { useCallback, useEffect, useState } from "react";
import type { Respuestas } from "../../../respuestas";
import { Boton } from "../../kit/Boton";
import { Modal } from "../../kit/Modal";
import { textoConteo, textoTamano } from "../../nucleo/formato";
import { invocarConAviso, mostrarError } from "../../nucleo/peticiones";
import { invocar } from "../../nucleo/puente";
import { ConfirmarDescarte } from "./Formulario";

/**
 * Runs the dialog that brings phone photos into the gallery: it offers the local networks, starts
 * a QR session on the chosen one and lists what has arrived, to be accepted or discarded. The
 * session itself lives behind `invocar`; the dialog holds only its latest snapshot, refreshed by a
 * timer and after accepting or discarding. The pending list, the switch between network picker and
 * QR panel, and the question on closing are all derived from that snapshot. Unmounting stops the
 * timer and asks for the session to be closed.
 */
type Estado = Respuestas["galeria:qrEstado"];

/**
 * Milliseconds between polls, so a photo can take about a second and a half to show up after it is
 * received.
 */
const CADA_MS = 1500;
/**
 * `h23` writes midnight as 00, so half past twelve at night reads 00:30 and not 24:30.
 */
const HORA = new Intl.DateTimeFormat("es-PE", { hour: "2-digit", minute: "2-digit", hourCycle: "h23" });

const PASOS = [
  "Conecte ambos equipos al mismo Wi-Fi o punto de acceso local.",
  "Elija la red de la laptop y genere el QR. Si Windows pregunta, permita solo la red privada de confianza.",
  "Escanee con la cámara del celular, elija las fotos y envíelas.",
  "Revise las fotos y acepte las recibidas. Luego guarde la obra.",
];

/** Fotos que llegan de un teléfono. Al salir de la ventana nada queda escuchando. */
export function RecepcionQr({ alCerrar }: { alCerrar: () => void }) {
  const [redes, fijarRedes] = useState<Respuestas["galeria:redes"] | null>(null);
  const [ip, elegirIp] = useState("");
  const [estado, fijarEstado] = useState<Estado | null>(null);
  const [error, fijarError] = useState("");
  const [ocupado, ocupar] = useState(false);
  const [descarta, descartar] = useState(false);
  // Until the first answer arrives there is no snapshot, which counts as nothing pending:
  // accepting is disabled and closing asks nothing.
  const pendientes = estado?.pendientes ?? [];

  // The empty dependency list keeps this function the same across renders; the effect below
  // depends on it, and a new identity would close the session and start over. A failed poll leaves
  // the previous snapshot on screen and the timer running.
  const consultar = useCallback(async () => {
    try {
      fijarEstado(await invocar("galeria:qrEstado"));
    } catch (fallo) {
      fijarError(mensajeDe(fallo));
    }
  }, []);

  useEffect(() => {
    invocar("galeria:redes").then(halladas => {
      fijarRedes(halladas);
      // Preselects the first network found. With none, the empty string stays and keeps the button
      // that generates the QR disabled.
      elegirIp(halladas[0]?.ip ?? "");
    }, mostrarError);
    // Asks at once instead of waiting for the first tick, so the dialog does not spend its first
    // 1500 ms without a snapshot.
    void consultar();
    const reloj = setInterval(() => void consultar(), CADA_MS);
    return () => {
      clearInterval(reloj);
      // By now the dialog is gone, so a failure has nowhere to be shown and is dropped.
      invocar("galeria:qrCerrar").catch(() => {});
    };
  }, [consultar]);

  const generar = async () => {
    ocupar(true);
    fijarError("");
    try {
      // The answer has the same shape as a poll, so an active session replaces the network picker
      // with the QR straight away.
      fijarEstado(await invocar("galeria:qrIniciar", { ip }));
    } catch (fallo) {
      fijarError(mensajeDe(fallo));
    }
    ocupar(false);
  };
  // Accepts the photos one after another, whether it gets the whole pending list or a single one.
  // A failure does not stop the rest: with three photos and the second failing, the first and
  // third are still accepted and the error box shows one line with the name of the second.
  const aceptar = async (fotos: Estado["pendientes"]) => {
    ocupar(true);
    const fallos: string[] = [];
    for (const { id, nombre } of fotos) {
      // Turns the rejection into a line of text; without this catch the loop would end here and
      // `ocupado` would stay on.
      await invocar("galeria:qrAceptar", { id }).catch(fallo =>
        fallos.push(`${nombre}: ${mensajeDe(fallo)}`),
      );
      // Refreshing inside the loop lets the list follow the progress instead of changing only at
      // the end.
      await consultar();
    }
    // When nothing failed the join gives an empty string, which also removes the message of an
    // earlier attempt.
    fijarError(fallos.join("\n"));
    ocupar(false);
  };
  // Both the footer button and the modal itself close through here. Nothing closes while a request
  // is in progress, and with photos still pending the question comes first; only its confirmation,
  // or an empty list, reaches `alCerrar`.
  const cerrar = () => {
    if (ocupado) return;
    if (pendientes.length > 0) descartar(true);
    else alCerrar();
  };

  return (
    <Modal
      titulo="Recibir fotos del celular"
      alCerrar={cerrar}
      className="gal-qr"
      pie={
        <>
          <Boton disabled={ocupado} onClick={cerrar}>
            Cerrar recepción
          </Boton>
          <Boton
            variante="primario"
            disabled={ocupado || pendientes.length === 0}
            onClick={() => aceptar(pendientes)}
          >
            {ocupado ? "Procesando…" : "Aceptar todas las recibidas"}
          </Boton>
        </>
      }
    >
      {descarta && pendientes.length > 0 && (
        <ConfirmarDescarte
          mensaje="Al cerrar se descartan las fotos recibidas que aún no aceptó."
          alSeguir={() => descartar(false)}
          alDescartar={alCerrar}
        />
      )}
      <div className="gal-qr-partes">
        <div>
          <ol>
            {PASOS.map(paso => (
              <li key={paso}>{paso}</li>
            ))}
          </ol>
          <p className="bloque-nota">
            Sesión de 15 minutos; hasta 100 fotos y 300 MB pendientes. El enlace permite enviar fotos a esta
            sesión, no consultar sus obras. Úselo en una red de confianza.
          </p>
        </div>
        {estado?.activa ? (
          <CodigoQr estado={estado} />
        ) : (
          <div className="gal-qr-red">
            {redes?.length === 0 ? (
              <p className="est-rev">
                No se detectó una red privada IPv4. Conecte la laptop al Wi-Fi y vuelva a abrir esta ventana.
              </p>
            ) : (
              <div className="campo">
                <label htmlFor="gal-red">Red local</label>
                <select
                  id="gal-red"
                  value={ip}
                  disabled={ocupado}
                  onChange={({ target }) => elegirIp(target.value)}
                >
                  <option value="">Elija una red</option>
                  {redes?.map(red => (
                    <option key={red.ip} value={red.ip}>
                      {red.nombre} · {red.ip}
                    </option>
                  ))}
                </select>
              </div>
            )}
            <Boton variante="primario" disabled={!ip || ocupado || pendientes.length > 0} onClick={generar}>
              Generar QR
            </Boton>
          </div>
        )}
      </div>
      {estado?.mensaje && <p role="status">{estado.mensaje}</p>}
      {error && (
        <p className="dlg-errores gal-lineas" role="alert">
          {error}
        </p>
      )}
      <h3>{textoConteo(pendientes.length, "foto pendiente", "fotos pendientes")} de aceptar</h3>
      <ul className="gal-recibidas">
        {pendientes.map(foto => (
          <li key={foto.id}>
            <Recibida id={foto.id} nombre={foto.nombre} />
            <span>
              {foto.nombre} · {textoTamano(foto.bytes)}
            </span>
            <Boton chico disabled={ocupado} onClick={() => aceptar([foto])}>
              Aceptar
            </Boton>
            <Boton
              chico
              variante="fantasma"
              disabled={ocupado}
              onClick={async () => {
                // The new snapshot is asked for only after the discard has been answered;
                // requested together, it could still contain the photo.
                await invocarConAviso("galeria:qrDescartar", { id: foto.id });
                await consultar();
              }}
            >
              Descartar
            </Boton>
          </li>
        ))}
      </ul>
    </Modal>
  );
}

/** Se acepta lo que se ve. */
function Recibida({ id, nombre }: { id: string; nombre: string }) {
  // Empty while the thumbnail is loading and also if it fails; in both cases the placeholder is
  // drawn.
  const [src, mostrar] = useState("");
  useEffect(() => {
    // Each run of the effect has its own flag, so an answer that arrives after unmounting, or
    // after `id` has changed, is ignored instead of showing the picture of another photo.
    let vigente = true;
    invocar("galeria:qrMiniatura", { id }).then(
      leida => vigente && mostrar(leida),
      () => {},
    );
    return () => {
      vigente = false;
    };
  }, [id]);
  return src ? <img src={src} alt={nombre} draggable={false} /> : <i className="gal-recibida" />;
}

/**
 * Rendered only while the session is active. Focusing the read-only field selects the whole link,
 * ready to be copied.
 */
const CodigoQr = ({ estado: { qr, url, expira } }: { estado: Estado }) => (
  <div className="gal-qr-codigo">
    <img src={qr} alt="QR temporal para enviar fotos desde el celular" />
    <p>
      QR activo hasta {HORA.format(expira)}. <b>Deje esta ventana abierta.</b>
    </p>
    <details>
      <summary>Ver enlace para copiar manualmente</summary>
      <input readOnly aria-label="Enlace temporal QR" value={url} onFocus={({ target }) => target.select()} />
    </details>
  </div>
);
