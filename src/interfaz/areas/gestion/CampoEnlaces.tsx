// El campo de las dependencias de una actividad: cada una se busca por su código o su nombre.
import type { ActividadGestion } from "@marevia/shared/gestion/modelo-tablas";
import { type InputHTMLAttributes, useMemo } from "react";
import { CampoCodigo } from "../../tabla/CampoCodigo";

interface PropsCampoEnlaces extends Omit<InputHTMLAttributes<HTMLInputElement>, "value" | "onChange"> {
  id: string;
  valor: unknown;
  /** De las que puede depender. */
  actividades: readonly ActividadGestion[];
  alCambiar: (predecesoras: string) => void;
}

export function CampoEnlaces({ valor, actividades, ...resto }: PropsCampoEnlaces) {
  const [codigos, nombres] = useMemo(
    () => [actividades.map(({ codigo }) => codigo), actividades.map(({ nombre }) => nombre)],
    [actividades],
  );
  return <CampoCodigo {...resto} varios valor={String(valor ?? "")} codigos={codigos} nombres={nombres} />;
}
