// El trámite de las valorizaciones ante la entidad, el expediente del período para el SEACE y las
// valorizaciones independientes.

import { motivoSoloPublico } from "@marevia/shared/norma/regimen";
import { BotonEdicion } from "../../../kit/BotonEdicion";
import { operarConConfirmacion } from "../../../kit/dialogos";
import { useEstado } from "../../../nucleo/estado";
import { useRegimen, useTextoRegimen } from "../../../nucleo/permisos";
import { BloqueGrilla } from "../../../tabla/BloqueGrilla";
import { textoPlazosValorizacion } from "../../../textos/regimen";
import { BloqueExpediente } from "./BloqueExpediente";
import type { DatosValorizacion } from "./datos";
import { TablaIndependientes } from "./TablaIndependientes";

/**
 * Replaces the text of textoPlazosValorizacion in international mode, where the deadlines come
 * from the contract.
 */
const NOTA_INTERNACIONAL =
  "Seguimiento de fechas de presentación, revisión, aprobación y pago de cada período valorizado según el contrato.";

/**
 * Stacks the procedure grid, the SEACE expediente and the independent valorizaciones.
 * International mode is tested before the regime: it fixes the norm text and the note, and it
 * hides the expediente whatever the regime is. Otherwise the expediente is shown unless
 * motivoSoloPublico gives a reason against it.
 */
export function BloqueTramite({ datos, per }: { datos: DatosValorizacion; per: number }) {
  // expedientes may be empty. In that case one "OP" entry is built from expediente, so
  // BloqueExpediente still receives the one element it needs. The spread comes last, so a field
  // present in expediente wins over the fixed ones.
  const { tramiteFilas, expedientes, expediente, independientes } = datos;
  const internacional = useEstado(e => e.modoInternacional);
  const regimen = useRegimen();
  const porRegimen = useTextoRegimen();
  const norma = internacional
    ? "según el contrato"
    : porRegimen("RLGCP 210", "RLCE 194", "según el contrato");
  return (
    <>
      <BloqueGrilla
        titulo={`Trámite de las valorizaciones (${norma})`}
        tabla="val_estado"
        filas={tramiteFilas}
        extra={
          <BotonEdicion
            tabla="val_estado"
            chico
            onClick={() => operarConConfirmacion("valorizacion:operar", { op: "filas", per }, "Valorización")}
          >
            Agregar los períodos cerrados
          </BotonEdicion>
        }
        nota={internacional ? NOTA_INTERNACIONAL : textoPlazosValorizacion(regimen)}
        vacio="Cada período cerrado tiene su fila: use «Agregar los períodos cerrados»."
      />
      {!internacional && !motivoSoloPublico(regimen, "seace") && (
        <BloqueExpediente
          per={per}
          expedientes={
            expedientes.length > 0
              ? expedientes
              : [{ tipo: "OP", doc: "", titulo: "OP · Obra principal", ...expediente }]
          }
        />
      )}
      <TablaIndependientes independientes={independientes} />
    </>
  );
}
