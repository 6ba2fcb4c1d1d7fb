import { SIN_PERMISO_EDICION, usePermisoEdicion } from "../nucleo/permisos";
import { Boton, type PropsBoton } from "./Boton";

/** Un botón que escribe en esa tabla; quien no puede editarla lee por qué. */
export function BotonEdicion({ tabla, disabled, title, ...resto }: PropsBoton & { tabla: string }) {
  const puede = usePermisoEdicion(tabla);
  return <Boton disabled={!puede || disabled} title={puede ? title : SIN_PERMISO_EDICION} {...resto} />;
}
