// Los botones para ver los avances como planilla del período o como registros.
import { Boton } from "../../../kit/Boton";

export type VistaAvances = "periodo" | "registros";

const VISTAS = [
  ["periodo", "Planilla del período"],
  ["registros", "Registros"],
] as const;

export interface PropsModo {
  vista: VistaAvances;
  alElegir: (vista: VistaAvances) => void;
}

export const ModoAvances = ({ vista, alElegir }: PropsModo) => (
  <fieldset className="segmentos" aria-label="Vista de Avances">
    {VISTAS.map(([clave, rotulo]) => (
      <Boton key={clave} presionado={clave === vista} onClick={() => alElegir(clave)}>
        {rotulo}
      </Boton>
    ))}
  </fieldset>
);
