// Las obras en la nube de esta cuenta: descargarlas a este equipo o abrirlas.
import type { EstadoObra } from "@marevia/shared/programa/ipc";
import type { ObraEnNube } from "@marevia/shared/programa/nube";
import { Boton } from "../../kit/Boton";
import { TablaResumen } from "../../kit/TablaResumen";
import { navegarA, useEstado } from "../../nucleo/estado";
import { invocarConAviso, vaciarConAviso } from "../../nucleo/peticiones";
import { Seccion } from "./piezas";
import { nombreRol } from "./roles";
import { useListaNube } from "./useListaNube";

/**
 * Lists the works the server offers and brings one into use. A row with `ruta` already has a file
 * on this computer and is opened; one without it is downloaded first. Both routes wait for
 * `vaciarConAviso`, and a falsy answer stops them before the current work is replaced. The screen
 * moves to the panel only if the reply says the work is open; otherwise the user stays on the
 * list.
 */
async function abrir({ id, nombre, ruta }: ObraEnNube) {
  if (!(await vaciarConAviso())) return;
  const obra = ruta
    ? await invocarConAviso<EstadoObra>("obra:abrir", { ruta })
    : await invocarConAviso<EstadoObra>(
        "sync:descargarObra",
        { id, nombre },
        `«${nombre}» está en este equipo.`,
      );
  if (obra?.abierta) navegarA("panel");
}

/** Las obras que el servidor ofrece a esta cuenta. */
export function SeccionObrasNube() {
  const abierta = useEstado(e => e.obra.nube?.obraId);
  const cuenta = useEstado(e => e.sync.usuario);
  // The id alone does not identify the open work. With work 7 open from file A, a row for 7 with
  // file B still offers «Abrir», because the paths differ. A row without a path matches by id,
  // provided `rolPendiente` is not set.
  const { ruta: archivo, rolPendiente } = useEstado(e => e.obra);
  // El archivo abierto puede ser el de otra cuenta.
  const esLaAbierta = ({ id, ruta }: ObraEnNube) =>
    id === abierta && (ruta === null ? !rolPendiente : ruta === archivo);
  // `obras` is null until a list arrives and after a failed request, and then `espera` fills the
  // empty table; an empty list shows the invitation instead. The refresh button makes no request
  // itself: it navigates to «nube», and the hook asks again when `params` changes.
  const { lista: obras, espera } = useListaNube("sync:obrasRemotas");
  return (
    <Seccion titulo="Obras en la nube" nota="Las que le compartieron y las suyas.">
      <TablaResumen
        columnas={[
          {
            titulo: "Obra",
            celda: ({ nombre }: ObraEnNube) => nombre,
          },
          { titulo: "Rol", celda: ({ rol }: ObraEnNube) => nombreRol(rol) },
          {
            titulo: "",
            // The open work gets plain text in place of a button, so it cannot be opened again
            // from here.
            celda: (obra: ObraEnNube) =>
              esLaAbierta(obra) ? (
                <span className="tenue">Abierta</span>
              ) : (
                <Boton
                  chico
                  ariaLabel={`${obra.ruta ? "Abrir" : "Descargar"} ${obra.nombre}`}
                  mientras={obra.ruta ? "Abriendo…" : "Descargando…"}
                  onClick={() => abrir(obra)}
                >
                  {obra.ruta ? "Abrir" : "Descargar"}
                </Boton>
              ),
          },
        ]}
        filas={obras ?? []}
        vacio={
          obras
            ? `Todavía no hay ninguna. Quien comparta una obra lo agrega como «${cuenta}» en Participantes, y aparece aquí.`
            : espera
        }
      />
      <p className="tenue">Conectado como «{cuenta}».</p>
      <div className="pref-acciones">
        <Boton chico onClick={() => navegarA("preferencias", { seccion: "pref-nube" })}>
          Entrar con otra cuenta
        </Boton>
        <Boton chico icono="sync" onClick={() => navegarA("nube")}>
          Actualizar la lista
        </Boton>
      </div>
    </Seccion>
  );
}
