// Cómo se ve el programa, quién firma los cambios y los reportes, y los respaldos de las obras.

import { useCallback, useEffect, useState } from "react";
import { CabeceraPantalla } from "../../kit/CabeceraPantalla";
import { useEstado } from "../../nucleo/estado";
import "./preferencias.css";
import { type Ajustes, type CambiarAjustes, guardarAjustes, leerAjustes } from "./ajustes";
import { SeccionAspecto } from "./SeccionAspecto";
import { SeccionInternacional } from "./SeccionInternacional";
import { SeccionMareviaCloud } from "./SeccionMareviaCloud";
import { SeccionMembrete } from "./SeccionMembrete";
import { SeccionRespaldos } from "./SeccionRespaldos";

/**
 * Loads the settings once and hands them to the preference sections, which appear together when
 * the reading ends. Changes go through `cambiar`, which saves them and replaces the state with the
 * settings that come back; the logo is the exception, as its section sets the state directly.
 */
export function PantallaPreferencias() {
  const [ajustes, fijarAjustes] = useState<Ajustes | null>(null);

  useEffect(() => {
    let vigente = true;
    leerAjustes().then(leidos => vigente && fijarAjustes(leidos));
    return () => {
      vigente = false;
    };
  }, []);

  // A null result leaves the settings on screen untouched and returns false, so the section that
  // asked can tell that nothing was saved.
  const cambiar: CambiarAjustes = useCallback(async cambio => {
    const nuevos = await guardarAjustes(cambio);
    if (nuevos) fijarAjustes(nuevos);
    return nuevos !== null;
  }, []);

  const pedida = useEstado(e => e.params.seccion);
  // The requested section does not exist in the page until the settings arrive, so scrolling waits
  // for this. Depending on the boolean instead of `ajustes` keeps each later save from scrolling
  // again.
  const completa = ajustes !== null;
  useEffect(() => {
    if (completa && typeof pedida === "string") document.getElementById(pedida)?.scrollIntoView();
  }, [completa, pedida]);

  return (
    <>
      <CabeceraPantalla titulo="Preferencias" />
      <div className="preferencias">
        {/* Todas a la vez: si unas llegaran después, correrían lo que se va a pulsar. */}
        {ajustes && (
          <>
            <SeccionAspecto ajustes={ajustes} cambiar={cambiar} />
            <SeccionMembrete ajustes={ajustes} cambiar={cambiar} alCambiarLogo={fijarAjustes} />
            <SeccionInternacional ajustes={ajustes} cambiar={cambiar} />
            <SeccionMareviaCloud />
            <SeccionRespaldos />
          </>
        )}
      </div>
    </>
  );
}
