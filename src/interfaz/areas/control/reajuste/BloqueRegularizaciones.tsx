// Las regularizaciones del reajuste cuando se publican los índices definitivos: proponerlas y cobrarlas.
import { Bloque } from "../../../kit/Bloque";
import { Boton } from "../../../kit/Boton";
import { BotonEdicion } from "../../../kit/BotonEdicion";
import type { ColumnaLectura } from "../../../kit/columnas-lectura";
import { TablaResumen } from "../../../kit/TablaResumen";
import { numeroOGuion } from "../../../nucleo/formato";
import { useTextoRegimen } from "../../../nucleo/permisos";
import { exportarPdf } from "../../../nucleo/peticiones";
import { BloqueGrilla } from "../../../tabla/BloqueGrilla";
import { aplicarRegularizaciones, proponerRegularizaciones } from "./acciones";
import type { DatosReajuste } from "./datos";

const TITULO = "Regularizaciones del reajuste por período de origen";
/**
 * Smaller amounts would round to 0.00, so they do not count as pending.
 */
const MEDIO_CENTIMO = 0.005;

type Origen = DatosReajuste["porOrigen"][number];

const COLUMNAS: readonly ColumnaLectura<Origen>[] = [
  { titulo: "Período de origen", celda: ({ per }) => `P${per}` },
  { titulo: "Mes", campo: "mes" },
  { titulo: "Sugerida (índices vigentes)", campo: "sugerida", formato: "num" },
  { titulo: "Registrada", campo: "registrada", formato: "num" },
  { titulo: "Se cobra en", celda: ({ cobro }) => cobro || "—" },
  {
    titulo: "Pendiente",
    num: true,
    // pendiente decides whether the period is regularised at all, but the amount shown is dif. A
    // null pendiente gives the text even when dif has a value.
    celda: ({ pendiente, dif }) => (pendiente === null ? "No se regulariza" : numeroOGuion(dif)),
  },
];

/**
 * Has two forms. When reajDif is set, the block is read-only and nothing is registered here.
 * Otherwise it offers the editable grid with its steps in order: propose from what is pending,
 * keep or correct the rows, then apply them to the calendar.
 */
export function BloqueRegularizaciones({ datos }: { datos: DatosReajuste }) {
  const { reajDif, porOrigen, regularizaciones } = datos;
  // The hook returns a function that picks the text for the regime, and it is called at once. It
  // must stay above the return for reajDif, although that form does not use the result.
  const norma = useTextoRegimen()("RLGCP 209.2", "RLCE 38.3", "según contrato");
  // Shared by both forms. With no origin periods it is false and React renders nothing in its
  // place.
  const tabla = porOrigen.length > 0 && <TablaResumen columnas={COLUMNAS} filas={porOrigen} corta />;
  if (reajDif) {
    return (
      <Bloque titulo={TITULO}>
        <p className="bloque-nota">
          El reajuste se paga en la liquidación (RLGCP 209.4): la regularización de cada período cerrado entra
          sola en la liquidación con los índices vigentes; no se registra aquí.
        </p>
        {tabla}
      </Bloque>
    );
  }
  // The absolute value lets amounts to give back count as well as amounts to collect: -0.01
  // enables the proposal, while 0.004 and null do not. Applying has its own condition, at least
  // one registered row, so it stays available when nothing is pending.
  const hayPendientes = porOrigen.some(({ pendiente }) => Math.abs(pendiente ?? 0) >= MEDIO_CENTIMO);
  return (
    <BloqueGrilla
      titulo={TITULO}
      tabla="regularizaciones"
      permiso="reajuste_monomio"
      filas={regularizaciones}
      filaNueva
      extra={
        <>
          <BotonEdicion
            chico
            tabla="reajuste_monomio"
            disabled={!hayPendientes}
            title={hayPendientes ? undefined : "No hay regularizaciones pendientes."}
            onClick={proponerRegularizaciones}
          >
            Proponer regularizaciones
          </BotonEdicion>
          <BotonEdicion
            chico
            tabla="reajuste_monomio"
            disabled={regularizaciones.length === 0}
            title={regularizaciones.length > 0 ? undefined : "Registre primero una regularización."}
            onClick={aplicarRegularizaciones}
          >
            Aplicar al Calendario
          </BotonEdicion>
          <Boton chico icono="pdf" onClick={() => exportarPdf("reajuste_regularizaciones")}>
            PDF
          </Boton>
        </>
      }
      nota={`Al publicarse los índices del mes de pago se regulariza el reajuste a cuenta (${norma}). Registre cada regularización con su período de origen y la valorización en que se cobra; «Aplicar al Calendario» escribe la suma en la regularización ingresada de esos períodos.`}
      vacio="Sin regularizaciones registradas."
    >
      {tabla}
    </BloqueGrilla>
  );
}
