// Los avances de obra (metrados ejecutados): en la planilla del período o registro por registro.
import { useState } from "react";
import { useEstado } from "../../nucleo/estado";
import { vistaAvancesRecordada } from "../../textos/contrato";
import type { VistaAvances } from "./avances/ModoAvances";
import { PlanillaPeriodo, usePeriodoPedido } from "./avances/PlanillaPeriodo";
import { RegistrosAvances } from "./avances/RegistrosAvances";

export function PantallaAvances() {
  // Quien viene a corregir un registro lo busca por su id, y eso solo está en «Registros».
  const { fila } = useEstado(e => e.params);
  const periodo = usePeriodoPedido();
  const [vista, fijarVista] = useState<VistaAvances>(
    periodo ? "periodo" : typeof fila === "string" ? "registros" : vistaAvancesRecordada.actual,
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
