// Qué versión es esta y cómo se pasa a la siguiente.

import type { EstadoUpdate } from "@marevia/shared/programa/actualizaciones";
import { useEffect, useState } from "react";
import { Boton } from "../../kit/Boton";
import { CabeceraPantalla } from "../../kit/CabeceraPantalla";
import { descargar, instalar } from "../../marco/AvisoUpdate";
import { fijarEstado, useEstado } from "../../nucleo/estado";
import { invocarConAviso } from "../../nucleo/peticiones";
import { invocar } from "../../nucleo/puente";
import { guardarAjustes, leerAjustes } from "./ajustes";
import { Marca, Seccion } from "./piezas";
import "./preferencias.css";

/**
 * When the call gives no result, the shared state keeps the last known update instead of being
 * emptied.
 */
async function buscar() {
  const update = await invocarConAviso("update:buscar");
  if (update) fijarEstado({ update });
}

/**
 * The Record type demands a text for each state, so adding a state without one fails to compile.
 * All the texts are built on every call, and only the one for the current state is returned.
 */
function situacion({ estado, version, progreso = 0, mensaje = "" }: EstadoUpdate): string {
  const textos: Record<EstadoUpdate["estado"], string> = {
    sin_buscar: "Marevia busca versiones nuevas cada seis horas.",
    buscando: "Buscando…",
    al_dia: "Tiene la última versión.",
    disponible: `Hay una versión nueva: ${version}.`,
    descargando: `Descargando la versión ${version}: ${progreso} %`,
    descargada: `La versión ${version} está lista. También se instala al cerrar Marevia.`,
    error: mensaje,
  };
  return textos[estado];
}

function VersionesDePrueba() {
  // Stays undefined until the settings arrive, and the box shows unchecked meanwhile.
  const [canal, fijarCanal] = useState<string>();
  useEffect(() => {
    leerAjustes().then(ajustes => fijarCanal(ajustes?.canal));
  }, []);
  const cambiar = async (marcada: boolean) => {
    // The channel is saved before anything else. If saving gives nothing back, the box keeps its
    // previous value and no search starts; otherwise the box follows the channel in the answer,
    // and the search runs with the new choice already stored.
    const ajustes = await guardarAjustes({ canal: marcada ? "beta" : "estable" });
    if (!ajustes) return;
    fijarCanal(ajustes.canal);
    await buscar();
  };
  return (
    <Marca marcada={canal === "beta"} alCambiar={cambiar}>
      Recibir versiones de prueba
    </Marca>
  );
}

function Automatica({ update }: { update: EstadoUpdate }) {
  const { estado, version = "" } = update;
  // Blocks a new search while another search or a download is under way.
  const ocupada = estado === "buscando" || estado === "descargando";
  return (
    <div className="preferencias">
      <Seccion titulo="Versión nueva" nota="Sus obras, respaldos y preferencias no cambian.">
        <p role="status">{situacion(update)}</p>
        <div className="pref-acciones">
          {estado === "disponible" && (
            <Boton variante="primario" onClick={descargar}>
              Descargar
            </Boton>
          )}
          {estado === "descargada" && (
            <Boton variante="primario" onClick={() => instalar(version)}>
              Reiniciar y actualizar
            </Boton>
          )}
          <Boton onClick={buscar} disabled={ocupada}>
            Buscar ahora
          </Boton>
        </div>
        <VersionesDePrueba />
      </Seccion>
    </div>
  );
}

export function PantallaActualizaciones() {
  // Until a state with automatica set arrives, the screen shows the instructions for updating by
  // hand.
  const update = useEstado(e => e.update);
  const [version, fijarVersion] = useState("");
  // Two independent requests made once on mounting, in no required order. Their failures are
  // ignored on purpose: without "app:info" the version stays "" and the subtitle is empty, and
  // without "update:estado" the shared state stays as it was.
  useEffect(() => {
    invocar<{ version: string }>("app:info").then(
      info => fijarVersion(info.version),
      () => {},
    );
    invocar("update:estado").then(
      leido => fijarEstado({ update: leido }),
      () => {},
    );
  }, []);
  return (
    <>
      <CabeceraPantalla titulo="Actualizaciones" sub={version && `Marevia ${version}`} />
      {update?.automatica ? (
        <Automatica update={update} />
      ) : (
        <div className="preferencias">
          <Seccion titulo="Esta copia" nota="Se actualiza reemplazando su carpeta.">
            <p>
              Para actualizar, cierre Marevia, reemplace la carpeta del programa por la nueva versión y ábralo
              con <code>npm start</code>. Sus obras, respaldos y preferencias están en otra carpeta.
            </p>
          </Seccion>
        </div>
      )}
    </>
  );
}
