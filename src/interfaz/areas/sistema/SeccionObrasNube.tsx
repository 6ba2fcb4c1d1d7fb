import { useEffect, useState } from "react";
import type { EstadoObra } from "../../../common/ipc";
import type { ObraEnNube } from "../../../common/nube";
import { Boton } from "../../kit/Boton";
import { TablaResumen } from "../../kit/TablaResumen";
import { navegarA, useEstado } from "../../nucleo/estado";
import { invocarConAviso, vaciarConAviso } from "../../nucleo/peticiones";
import { invocar } from "../../nucleo/puente";
import { Seccion } from "./piezas";
import { nombreRol } from "./roles";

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
  const [obras, fijar] = useState<readonly ObraEnNube[] | null>(null);
  // biome-ignore lint/correctness/useExhaustiveDependencies: compartir una obra cambia la lista.
  useEffect(() => {
    let vigente = true;
    invocar("sync:obrasRemotas").then(
      leidas => vigente && fijar(leidas),
      () => vigente && fijar(null),
    );
    return () => {
      vigente = false;
    };
  }, [abierta]);
  return (
    <Seccion titulo="Obras en la nube" nota="Las que le compartieron y las suyas.">
      <TablaResumen
        columnas={[
          { titulo: "Obra", campo: "nombre" },
          { titulo: "Rol", celda: ({ rol }: ObraEnNube) => nombreRol(rol) },
          {
            titulo: "",
            celda: (obra: ObraEnNube) =>
              obra.id === abierta ? (
                <span className="tenue">Abierta</span>
              ) : (
                <Boton
                  chico
                  ariaLabel={`${obra.ruta ? "Abrir" : "Descargar"} ${obra.nombre}`}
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
            ? "Todavía no hay ninguna: comparta una obra abierta."
            : "Se verán cuando haya conexión con el servidor."
        }
      />
    </Seccion>
  );
}
