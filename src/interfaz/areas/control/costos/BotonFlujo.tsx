// El botón que muestra u oculta el flujo de caja en Costos y en Cobros.
import { useState } from "react";
import { Boton } from "../../../kit/Boton";

interface FlujoVisible {
  visible: boolean;
  alternar: () => void;
}

export function useFlujoVisible(): FlujoVisible {
  const [visible, ver] = useState(false);
  return { visible, alternar: () => ver(antes => !antes) };
}

export const BotonFlujo = ({ visible, alternar }: FlujoVisible) => (
  <Boton presionado={visible} onClick={alternar}>
    {visible ? "Ocultar flujo de caja" : "Flujo de caja (Ppto vs. Real)"}
  </Boton>
);
