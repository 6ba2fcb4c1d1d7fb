// Los parámetros de la obra, que gobiernan presupuesto, valorización, reajuste y liquidación.

import { useEffect, useState } from "react";
import { Boton } from "../../../kit/Boton";
import { CabeceraPantalla } from "../../../kit/CabeceraPantalla";
import { BotonMostrarAyuda, NotaAyuda, useNotaOculta } from "../../../kit/NotaAyuda";
import { leerEstado, type ParametrosPantalla, useEstado } from "../../../nucleo/estado";
import { textoCadena } from "../../../nucleo/formato";
import { usePermisoEdicion } from "../../../nucleo/permisos";
import { useCabeceraVista, useVista } from "../../../nucleo/vistas";
import { EsperaVista } from "../../../tabla/EsperaVista";
import { CAMPOS_ESENCIALES, SECCIONES_PROYECTO } from "../../../textos/proyecto";
import { idCampo } from "./CampoProyecto";
import { Esenciales } from "./Esenciales";
import { Lateral } from "./Lateral";
import { habilitarCambioContractual, migrarAVersion2 } from "./operaciones";
import { esVersion2, type SituacionObra, type VistaFormulario } from "./reglas";
import { Buscador, Filtros, Secciones } from "./Secciones";
import "./proyecto.css";

// Con lo que tarda la página en mostrar el campo si estaba filtrado.
const ESPERA_FOCO_MS = 30;

/**
 * The migration strip depends on the help note too: hiding the note for "proyecto" also hides the
 * offer to migrate, and showing the help again brings it back.
 */
function Avisos({ conMigracion }: { conMigracion: boolean }) {
  const ayudaOculta = useNotaOculta("proyecto");
  return (
    <>
      <NotaAyuda>
        Una obra por archivo. Los parámetros gobiernan presupuesto, valorización, reajuste, amortización y
        retención. Revise el contrato antes de definirlos.
      </NotaAyuda>
      {conMigracion && !ayudaOculta && (
        <div className="franja">
          <span>
            Esta obra calcula con la versión 1. La versión 2 aplica las reglas vigentes (índice del mes de
            pago, mayores metrados sin GG, retención, penalidades, intereses y deducciones por adelantos según
            el D.S. 011-79-VC).
          </span>
          <Boton chico onClick={migrarAVersion2}>
            Migrar a la versión 2…
          </Boton>
        </div>
      )}
    </>
  );
}

/**
 * Callers change the filter just before calling this, so the field may not be in the page yet; the
 * delay lets it render. If it is still absent, nothing happens. The focus must not scroll by
 * itself, or it would cut across the smooth scroll already started.
 */
function enfocarCampo(clave: string): void {
  setTimeout(() => {
    const campo = document.getElementById(idCampo(clave));
    campo?.scrollIntoView({ behavior: "smooth", block: "center" });
    campo?.focus({ preventScroll: true });
  }, ESPERA_FOCO_MS);
}

/**
 * An explicit field wins. Otherwise the section text is matched against the start of each title
 * and the first field of the first match is used. The check on seccion matters because an empty
 * prefix would match any title. Gives undefined when nothing is requested or found.
 */
const campoPedido = ({ campo, seccion }: ParametrosPantalla): string | undefined =>
  textoCadena(campo) ||
  SECCIONES_PROYECTO.find(({ titulo }) => seccion && titulo.startsWith(textoCadena(seccion)))?.campos[0];

/**
 * Also the state restored when another screen asks for a field, so that no earlier filter or
 * search keeps that field hidden.
 */
const VISTA_INICIAL = { filtro: "todas", busqueda: "", todas: false };

export function PantallaProyecto() {
  const { datos, error, recargar } = useVista("proyecto");
  useCabeceraVista(datos);
  const puedeEditar = usePermisoEdicion("proyecto");
  const internacional = useEstado(e => e.modoInternacional);
  const [elegido, elegir] = useState(VISTA_INICIAL);
  const params = useEstado(e => e.params);
  // The effect depends on this boolean and not on datos. It waits for the first load, but a later
  // refresh of the data does not move the user back to the requested field.
  const hayDatos = datos !== null;
  // With closed periods, contract data needs a document. This controls both the header button and
  // the automatic opening of the dialog.
  const conDocumento = puedeEditar && datos?.inicioBloqueado === true;
  // Un mensaje de otra pantalla trajo aquí para llenar ese campo, quizá con el documento que lo cambia.
  // biome-ignore lint/correctness/useExhaustiveDependencies: una vez por mensaje, como esté entonces la obra.
  useEffect(() => {
    if (!hayDatos) return;
    const pedido = campoPedido(params);
    if (pedido) {
      elegir(VISTA_INICIAL);
      enfocarCampo(pedido);
    }
    // Reads the state at this moment, without subscribing to it. The dialog is not opened when
    // sinProteccion already lists something.
    if (params.cambios && conDocumento && !leerEstado().obra.sinProteccion?.length)
      void habilitarCambioContractual();
  }, [params, hayDatos]);
  // Must stay below the hooks: returning earlier would change how many run between renders, which
  // React does not allow.
  if (!datos) return <EsperaVista titulo="Proyecto" error={error} recargar={recargar} />;

  // The international mode comes from the global state and is joined here, not copied into the
  // local state, so the two can't drift apart.
  const vista: VistaFormulario = { ...elegido, internacional };
  // Merges into the latest state, so a caller passes only what changes and two changes in a row
  // don't undo each other.
  const cambiar = (cambio: Partial<VistaFormulario>) => elegir(antes => ({ ...antes, ...cambio }));
  const proyecto: Partial<NonNullable<typeof datos.proyecto>> = datos.proyecto ?? {};
  const obra: SituacionObra = {
    proyecto,
    hayCierres: datos.inicioBloqueado,
    conContrato: datos.conContrato,
    plazoCalculado: typeof datos.plazoCalculado === "number",
  };
  const esenciales = elegido.filtro === "esenciales";

  const irACampo = (clave: string) => {
    // Keeps the quick-start filter if the target is one of its fields. For any other field it goes
    // back to "todas", since a field that is filtered out is not in the page and could not take
    // the focus. The search is cleared in both cases.
    const aLaVista = esenciales && CAMPOS_ESENCIALES.has(clave);
    cambiar({ filtro: aLaVista ? "esenciales" : "todas", busqueda: "" });
    enfocarCampo(clave);
  };

  return (
    <>
      <CabeceraPantalla titulo="Proyecto" sub="Configuración del proyecto">
        <Buscador vista={vista} cambiar={cambiar} />
        <BotonMostrarAyuda />
        {conDocumento && <Boton onClick={habilitarCambioContractual}>Cambios contractuales…</Boton>}
      </CabeceraPantalla>
      <Avisos conMigracion={puedeEditar && !esVersion2(proyecto)} />
      <div className="proyecto">
        <Esenciales
          proyecto={proyecto}
          config={datos.config}
          internacional={internacional}
          activo={esenciales}
          alAlternar={() => cambiar({ filtro: esenciales ? "todas" : "esenciales", busqueda: "" })}
          irACampo={irACampo}
        />
        <Filtros vista={vista} cambiar={cambiar} />
        <div className="formulario-proyecto">
          <Secciones vista={vista} cambiar={cambiar} obra={obra} puedeEditar={puedeEditar} />
        </div>
        <Lateral config={datos.config} proyecto={proyecto} puedeEditar={puedeEditar} irACampo={irACampo} />
      </div>
    </>
  );
}
