// Dónde está la obra en este equipo, y qué hace falta para trabajarla entre varios.

import { SIN_ACCESO } from "@marevia/shared/permisos/roles";
import { useEffect, useState } from "react";
import { Boton } from "../../kit/Boton";
import { CabeceraPantalla } from "../../kit/CabeceraPantalla";
import { navegarA, useEstado } from "../../nucleo/estado";
import { fechaHora, textoConteo } from "../../nucleo/formato";
import { invocarConAviso } from "../../nucleo/peticiones";
import { invocar } from "../../nucleo/puente";
import { NOTA_SIN_CONEXION, Seccion } from "./piezas";
import { SeccionConflictos } from "./SeccionConflictos";
import { SeccionObrasNube } from "./SeccionObrasNube";
import { SeccionParticipantes } from "./SeccionParticipantes";
import { SeccionSincronizar } from "./SeccionSincronizar";
import "./preferencias.css";

/**
 * Shows where the open work is kept and offers the cloud sections that fit its state.
 * `PantallaNube` reads from the shared store whether a work is open, linked to the cloud and
 * connected, whose account the file belongs to, and the user's role; combinations of these decide
 * which sections appear. The pieces here read the store themselves, so they take no props, and
 * those that need a connection send the user to the preferences screen.
 */
interface Respaldo {
  obraId: string;
  fecha: string;
}

/** El último respaldo de esta obra, con su fecha ISO. */
function useUltimoRespaldo(obraId: string | undefined): string | null {
  const [fecha, fijar] = useState<string | null>(null);
  useEffect(() => {
    // Without an open work the date is cleared, so the previous work's backup date does not
    // linger.
    if (!obraId) return fijar(null);
    let vigente = true;
    // `find` takes the first entry for this work, so the date is the latest only if the answer
    // lists the newest first. A failed request is ignored and leaves the date as it was.
    invocar<readonly Respaldo[]>("obra:respaldos").then(
      todos => vigente && fijar(todos.find(respaldo => respaldo.obraId === obraId)?.fecha ?? null),
      () => {},
    );
    return () => {
      vigente = false;
    };
  }, [obraId]);
  return fecha;
}

function EstaObra() {
  const obra = useEstado(e => e.obra);
  // Both this hook and the effect below must run before the early return, since React needs the
  // same hooks in the same order on each render.
  const respaldo = useUltimoRespaldo(obra.abierta ? obra.obraId : undefined);
  const [carpeta, fijarCarpeta] = useState("");
  useEffect(() => {
    // Asked once on mount. If it fails, the folder stays blank and the user gets no notice.
    invocar<{ carpetaObras: string }>("app:info").then(
      info => fijarCarpeta(info.carpetaObras),
      () => {},
    );
  }, []);
  if (!obra.abierta) return <p>Sus obras están en la carpeta {carpeta}</p>;
  return (
    <>
      <dl className="pares">
        <dt>Archivo</dt>
        <dd>{obra.ruta}</dd>
        <dt>Último&nbsp;respaldo</dt>
        <dd>{respaldo ? fechaHora(respaldo) : "—"}</dd>
      </dl>
      <div className="pref-acciones">
        <Boton chico onClick={() => invocarConAviso("app:mostrarArchivo", { ruta: obra.ruta })}>
          Mostrar el archivo
        </Boton>
        <Boton chico onClick={() => navegarA("preferencias", { seccion: "pref-respaldos" })}>
          Ver respaldos
        </Boton>
      </div>
    </>
  );
}

const Conectar = () => (
  <div className="pref-acciones">
    <Boton chico onClick={() => navegarA("preferencias", { seccion: "pref-nube" })}>
      Conectar
    </Boton>
  </div>
);

const SinServidor = () => (
  <Seccion titulo="Trabajar entre varios" nota="Sin servidor, una persona a la vez.">
    <p>
      Guarde la obra en una carpeta compartida: Marevia avisa si otro equipo la tiene abierta, y quien llega
      después la abre en solo lectura.
    </p>
    <p>Si su empresa tiene un servidor de Marevia, conéctelo para compartir obras.</p>
    <Conectar />
  </Seccion>
);

function CompartidaSinConectar() {
  const pendientes = useEstado(e => e.sync.pendientes) ?? 0;
  const archivoDe = useEstado(e => e.obra.archivoDe);
  // Another account's file takes precedence: the pending changes are not mentioned, and the user
  // is told to connect with that account's owner in view.
  if (archivoDe)
    return (
      <Seccion titulo="Sincronización" nota={`Este archivo es de la cuenta «${archivoDe}».`}>
        <p>Conéctese con la suya para abrir la obra, o descargarla, y trabajar en ella.</p>
        <Conectar />
      </Seccion>
    );
  return (
    <Seccion titulo="Sincronización" nota={NOTA_SIN_CONEXION}>
      <p>
        Esta obra se comparte en la nube y este equipo no está conectado.{" "}
        {pendientes > 0 && `${textoConteo(pendientes, "cambio espera", "cambios esperan")} subir.`}
      </p>
      <Conectar />
    </Seccion>
  );
}

export function PantallaNube() {
  const abierta = useEstado(e => e.obra.abierta);
  // The id serves as a flag and also as the `key` of `SeccionConflictos`. That section keeps
  // conflicts it has already shown and marks those absent from a new reading as resolved; without
  // the remount, one work's conflicts would appear as resolved in the next.
  const enlazada = useEstado(e => e.obra.nube?.obraId);
  const conectado = useEstado(e => e.sync.conectado);
  const archivoDe = useEstado(e => e.obra.archivoDe);
  // Only `SIN_ACCESO` excludes the user; a work with no role set counts as taking part.
  const participa = useEstado(e => e.obra.rol !== SIN_ACCESO);
  // For example, a linked work without a connection shows the notice to connect, plus its
  // conflicts unless the file belongs to another account. An unlinked one without a connection
  // shows the advice for working without a server.
  return (
    <>
      <CabeceraPantalla titulo="Nube y sincronización" />
      <div className="preferencias">
        <Seccion
          titulo="Esta obra"
          nota={
            !abierta
              ? "No hay una obra abierta."
              : enlazada
                ? "En este equipo y en la nube."
                : "Se guarda solo en este equipo."
          }
        >
          <EstaObra />
        </Seccion>
        {conectado && abierta && <SeccionSincronizar />}
        {!conectado && enlazada && <CompartidaSinConectar />}
        {conectado && enlazada && participa && <SeccionParticipantes />}
        {enlazada && !archivoDe && <SeccionConflictos key={enlazada} />}
        {conectado ? <SeccionObrasNube /> : !enlazada && <SinServidor />}
      </div>
    </>
  );
}
