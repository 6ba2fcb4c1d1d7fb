// Los datos de la pantalla de Metrados: el árbol de partidas y la planilla de la que está abierta.
import { useMemo } from "react";
import { useVista } from "../../nucleo/vistas";
import { conPlanillas, type DatosMetrados } from "./datos";

interface MetradosUsados {
  datos: DatosMetrados | null;
  error: string | null;
  recargar: () => void;
}

/** Por su id, porque otra persona puede cambiarle el código mientras se mide; por código, la de un enlace. */
export type PartidaPedida = { readonly partida: string } | { readonly par: string | undefined };

/** El árbol llega una vez; al pasar de una partida a otra solo viaja su planilla. */
export function useMetrados(continua: boolean, pedida: PartidaPedida): MetradosUsados {
  const obra = useVista("metrados", { planilla: true });
  const abierta = useVista("metrados", {
    planilla: true,
    arbol: false,
    ...(continua ? { continua } : pedida),
  });
  const deObra = conPlanillas(obra.datos);
  const deAbierta = conPlanillas(abierta.datos);
  const datos = useMemo(
    () =>
      deObra && { ...deObra, planilla: deAbierta?.planilla ?? null, continua: deAbierta?.continua ?? null },
    [deObra, deAbierta],
  );
  const recargar = () => {
    obra.recargar();
    abierta.recargar();
  };
  return { datos, error: obra.error ?? abierta.error, recargar };
}
