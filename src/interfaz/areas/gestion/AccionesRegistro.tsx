// Los botones de una fila: los primeros a la vista, los demás en un menú que comparten todas.
import type { RegistroG, TablaG } from "@marevia/shared/gestion/modelo-tablas";
import { type MouseEvent, useRef, useState } from "react";
import { Boton } from "../../kit/Boton";
import { MENU_ACCIONES } from "../../kit/menu-acciones";
import { type AccionRegistro, accionesDe, motivoDe } from "./acciones";
import type { Gestion } from "./gestion";

/** Dos caben; de más, la primera y el menú. */
const aLaVista = (acciones: readonly AccionRegistro[]): number => (acciones.length > 2 ? 1 : 2);

interface PropsAcciones {
  tabla: TablaG;
  registro: RegistroG;
  gestion: Gestion;
  alPedirMas: (registro: RegistroG, boton: HTMLElement) => void;
}

function BotonAccion({
  tabla,
  accion,
  registro,
  gestion,
}: Omit<PropsAcciones, "alPedirMas"> & { accion: AccionRegistro }) {
  const motivo = motivoDe(accion, tabla, registro, gestion);
  const { lectura } = accion;
  return (
    <Boton
      chico
      disabled={!lectura && (!gestion.editable || motivo !== "")}
      title={motivo || undefined}
      // Mientras algo está en marcha no se apaga: el foco pasaría a «Más», y no a lo que sigue en la fila.
      onClick={() => (lectura || gestion.libre) && accion.hacer(registro, gestion)}
    >
      {accion.rotulo}
    </Boton>
  );
}

export function AccionesRegistro({ tabla, registro, gestion, alPedirMas }: PropsAcciones) {
  const acciones = accionesDe(tabla, registro, gestion);
  const caben = aLaVista(acciones);
  return (
    <span className="ges-acciones">
      {acciones.slice(0, caben).map(accion => (
        <BotonAccion
          key={accion.rotulo}
          tabla={tabla}
          accion={accion}
          registro={registro}
          gestion={gestion}
        />
      ))}
      {acciones.length > caben && (
        <Boton
          chico
          variante="fantasma"
          title="Más acciones"
          onClick={({ currentTarget }) => alPedirMas(registro, currentTarget)}
        >
          Más
        </Boton>
      )}
    </span>
  );
}

/** Da el menú, para dibujarlo una vez, y con qué abrirlo junto al botón de una fila. */
export function useMenuAcciones(tabla: TablaG, gestion: Gestion) {
  const menu = useRef<HTMLDivElement>(null);
  const [registro, elegir] = useState<RegistroG | null>(null);
  const [abrir] = useState(() => (de: RegistroG, boton: HTMLElement) => {
    const { right, bottom } = boton.getBoundingClientRect();
    const { style } = menu.current!;
    elegir(de);
    style.top = `${bottom + 4}px`;
    style.right = `${document.documentElement.clientWidth - right}px`;
    menu.current!.showPopover();
  });
  const cerrar = (evento: MouseEvent) => {
    if ((evento.target as Element).closest("button")) menu.current!.hidePopover();
  };
  const acciones = registro ? accionesDe(tabla, registro, gestion) : [];
  const dibujo = (
    // biome-ignore lint/a11y/noStaticElementInteractions lint/a11y/useKeyWithClickEvents: los botones de dentro son los que se pulsan.
    <div {...MENU_ACCIONES} ref={menu} onClick={cerrar}>
      {registro &&
        acciones
          .slice(aLaVista(acciones))
          .map(accion => (
            <BotonAccion
              key={accion.rotulo}
              tabla={tabla}
              accion={accion}
              registro={registro}
              gestion={gestion}
            />
          ))}
    </div>
  );
  return { dibujo, abrir };
}
