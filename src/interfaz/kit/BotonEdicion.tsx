// Un botón que se desactiva cuando no se puede editar, y dice por qué: solo lectura, rol u otra persona.
import { useEstado } from "../nucleo/estado";
import { porQueNoEdita } from "../nucleo/permisos";
import { Boton, type PropsBoton } from "./Boton";

/** Un botón que escribe en esa tabla; quien no puede editarla lee por qué. */
export function BotonEdicion({ tabla, disabled, title, ...resto }: PropsBoton & { tabla: string }) {
  const motivo = useEstado(estado => porQueNoEdita(estado, tabla));
  return (
    <Boton
      disabled={motivo !== null || disabled}
      title={motivo === null ? title : `No disponible: ${motivo}.`}
      {...resto}
    />
  );
}
