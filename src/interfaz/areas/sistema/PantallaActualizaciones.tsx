// Qué versión es esta y cómo se pasa a la siguiente.

import { useEffect, useState } from "react";
import { CabeceraPantalla } from "../../kit/CabeceraPantalla";
import { invocar } from "../../nucleo/puente";

export function PantallaActualizaciones() {
  const [version, fijarVersion] = useState("");
  useEffect(() => {
    invocar<{ version: string }>("app:info").then(
      info => fijarVersion(info.version),
      () => {},
    );
  }, []);
  return (
    <>
      <CabeceraPantalla titulo="Actualizaciones" sub={version && `Marevia ${version}`} />
      <p className="pref-texto">
        Para actualizar, cierre Marevia, reemplace la carpeta del programa por la nueva versión y ábralo con{" "}
        <code>npm start</code>. Sus obras, respaldos y preferencias están en otra carpeta.
      </p>
    </>
  );
}
