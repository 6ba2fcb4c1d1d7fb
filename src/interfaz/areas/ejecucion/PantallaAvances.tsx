import { useState } from "react";
import { useEstado } from "../../nucleo/estado";
import { vistaAvancesRecordada } from "../../textos/contrato";
import type { VistaAvances } from "./avances/ModoAvances";
import { PlanillaPeriodo } from "./avances/PlanillaPeriodo";
import { RegistrosAvances } from "./avances/RegistrosAvances";

export function PantallaAvances() {
  // Quien viene a corregir un registro lo busca por su id, y eso solo está en «Registros».
  const { fila, fecha } = useEstado(e => e.params);
  const [vista, fijarVista] = useState<VistaAvances>(
    typeof fila === "string" ? "registros" : fecha ? "periodo" : vistaAvancesRecordada.actual,
  );
  const alElegir = (elegida: VistaAvances) => {
    vistaAvancesRecordada.actual = elegida;
    fijarVista(elegida);
  };
  return vista === "periodo" ? (
    <PlanillaPeriodo vista={vista} alElegir={alElegir} />
  ) : (
    <RegistrosAvances vista={vista} alElegir={alElegir} />
  );
}
