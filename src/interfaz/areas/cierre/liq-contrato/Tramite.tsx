// El trámite de la liquidación del contrato: plazos para presentarla, observarla y pagarla, y su consentimiento.
import { COLUMNAS_GRILLA } from "../../../columnas";
import { Bloque } from "../../../kit/Bloque";
import { Boton } from "../../../kit/Boton";
import { operarConConfirmacion } from "../../../kit/dialogos";
import { fechaDmaOGuion } from "../../../nucleo/formato";
import { usePermisoEdicion, useTextoRegimen } from "../../../nucleo/permisos";
import { GrillaTabla } from "../../../tabla/BloqueGrilla";
import { filasEntregables } from "../../../textos/regimen";
import { ListaDatos } from "../ListaDatos";
import { type DatosLiquidacion, soloCampo, useEsSupervisor } from "./datos";

/**
 * Label and field of each deadline, in the order in which they are listed. The satisfies clause
 * makes a misspelt field a type error, while as const keeps the exact names needed to index
 * tramite.
 */
const PLAZOS = [
  ["Inicio del cómputo", "inicio"],
  ["Presentar hasta", "limPresenta"],
  ["Pronunciamiento hasta", "limPronuncia"],
  ["Respuesta a las observaciones hasta", "limResponde"],
  ["Pago del saldo hasta", "limPago"],
] as const satisfies readonly (readonly [string, keyof DatosLiquidacion["tramite"]])[];

/**
 * Values a new row starts with; the supervisor does not get them because the new row is turned off
 * for that role.
 */
const NUEVO_TRAMITE = {
  inicio_tipo: "Recepción de la obra",
  elaboro: "Contratista",
  estado: "Borrador",
};
/**
 * The supervisor's grid is reduced through this one field of the shared columns.
 */
const DEL_SUPERVISOR = soloCampo(COLUMNAS_GRILLA.liquidacion_tramite, "saldo_supervisor");

/** En qué va la liquidación, cuándo vence cada paso y qué falta para pagarla. */
export function Tramite({ datos: { tramite, filas } }: { datos: DatosLiquidacion }) {
  const supervisor = useEsSupervisor();
  // The supervisor is left out even with edit permission on the table, so registering the consent
  // is reserved for the other roles that can edit it.
  const registra = usePermisoEdicion("liquidacion_tramite") && !supervisor;
  // The article is not shown directly: it is passed to filasEntregables, which builds the rows
  // that follow the deadlines.
  const articulo = useTextoRegimen()("RLGCP 214.1", "RLCE 211.1");
  const { estado, regimen, fictaConsentida } = tramite;
  // If regimen is an empty string, the title ends at the state, with no empty brackets. The
  // consent button needs both fictaConsentida and the right to register, and it sends only the
  // operation, with no date or row.
  return (
    <Bloque
      titulo={`Trámite: ${estado}${regimen && ` (${regimen})`}`}
      extra={
        fictaConsentida &&
        registra && (
          <Boton
            chico
            onClick={() =>
              operarConConfirmacion("liquidacion:operar", { op: "consentir" }, "Liquidación", "Registrar")
            }
          >
            Registrar el consentimiento por vencimiento del plazo
          </Boton>
        )
      }
    >
      <ListaDatos
        datos={[
          ...PLAZOS.map(([rotulo, campo]) => ({ rotulo, valor: fechaDmaOGuion(tramite[campo]) })),
          ...filasEntregables(tramite, articulo),
        ]}
      />
      <GrillaTabla
        tabla="liquidacion_tramite"
        columnas={supervisor ? DEL_SUPERVISOR : COLUMNAS_GRILLA.liquidacion_tramite}
        filas={filas}
        filaNueva={!supervisor}
        valoresNuevaFila={NUEVO_TRAMITE}
        vacio="Sin trámite. Al presentar la liquidación, anote aquí la fecha."
      />
    </Bloque>
  );
}
