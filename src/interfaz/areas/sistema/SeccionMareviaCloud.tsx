// Conectar este equipo al servidor de la empresa, Marevia Cloud, con su dirección y su clave, o desconectarlo.
import { useState } from "react";
import { Boton } from "../../kit/Boton";
import { useEstado } from "../../nucleo/estado";
import { invocarConAviso } from "../../nucleo/peticiones";
import { Seccion } from "./piezas";

/** El servidor de la empresa. La clave no vuelve a mostrarse. */
export function SeccionMareviaCloud() {
  // `claveRechazada` counts only while `conectado` is true. That gives three views: connected with
  // server and account, connected but asking for a new key, and not connected. The disconnect
  // button belongs to the first two, so a rejected key does not prevent leaving the server.
  const { conectado, claveRechazada, usuario, servidor } = useEstado(e => e.sync);
  return (
    <Seccion
      id="pref-nube"
      titulo="Marevia Cloud"
      nota="El servidor de su empresa, para compartir obras entre varios equipos."
    >
      {conectado ? (
        <>
          {claveRechazada ? (
            <>
              <p className="est-err">El servidor ya no acepta la clave de {usuario}. Escriba la nueva.</p>
              <Conexion ultimo={servidor} />
            </>
          ) : (
            <dl className="pares">
              <dt>Servidor</dt>
              <dd>{servidor}</dd>
              <dt>Cuenta</dt>
              <dd>{usuario}</dd>
            </dl>
          )}
          <div className="pref-acciones">
            <Boton
              chico
              onClick={() =>
                invocarConAviso(
                  "sync:configurar",
                  { clave: "" },
                  "Este equipo ya no está conectado. Sus obras siguen en él.",
                )
              }
            >
              Desconectar
            </Boton>
          </div>
        </>
      ) : (
        <Conexion ultimo={servidor} />
      )}
    </Seccion>
  );
}

/** Mientras no se conecte a ninguno, el configurado es uno de ejemplo. */
const ES_EJEMPLO = /\.example$/;

/**
 * Used both for a first connection and to replace a rejected key. In both cases it starts from the
 * last server, so usually the key is all that has to be typed.
 */
function Conexion({ ultimo = "" }: { ultimo?: string }) {
  // An address ending in `.example` starts as an empty box. `useState` reads this initial value on
  // mount only, so a later change of `ultimo` does not overwrite what is being typed.
  const [servidor, fijarServidor] = useState(ES_EJEMPLO.test(ultimo) ? "" : ultimo);
  const [clave, fijarClave] = useState("");
  // Trimming serves this test alone: a key of three spaces counts as missing, yet the values sent
  // are the ones typed.
  const completo = servidor.trim() !== "" && clave.trim() !== "";
  // The notice is a function because the account name is known only from the reply.
  const conectar = () =>
    invocarConAviso("sync:configurar", { servidor, clave }, ({ usuario }) => `Conectado como ${usuario}.`);
  return (
    <form
      className="pref-cuerpo"
      noValidate
      onSubmit={evento => {
        // Without this the browser would submit the form itself and reload the window. `completo`
        // is tested again below, so the handler does not rely on the button being disabled.
        evento.preventDefault();
        if (completo) void conectar();
      }}
    >
      <div className="campo">
        <label htmlFor="nube-servidor">Dirección del servidor</label>
        <input
          id="nube-servidor"
          type="url"
          placeholder="https://"
          value={servidor}
          onChange={evento => fijarServidor(evento.target.value)}
        />
      </div>
      <div className="campo">
        <label htmlFor="nube-clave">Clave de acceso</label>
        <input
          id="nube-clave"
          type="password"
          autoComplete="off"
          value={clave}
          onChange={evento => fijarClave(evento.target.value)}
        />
      </div>
      <div className="pref-acciones">
        <Boton
          tipo="submit"
          disabled={!completo}
          title={completo ? undefined : "Escriba la dirección del servidor y su clave de acceso."}
        >
          Conectar
        </Boton>
      </div>
    </form>
  );
}
