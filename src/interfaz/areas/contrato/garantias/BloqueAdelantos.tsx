// Los adelantos (directo, para materiales y por avance): topes, saldo por amortizar y garantía exigida.
import { conImpuesto } from "@marevia/shared/texto/internacional";
import { Boton } from "../../../kit/Boton";
import { BotonEdicion } from "../../../kit/BotonEdicion";
import type { ColumnaLectura } from "../../../kit/columnas-lectura";
import { operarConConfirmacion } from "../../../kit/dialogos";
import { TablaResumen } from "../../../kit/TablaResumen";
import { useTextoRegimen } from "../../../nucleo/permisos";
import { exportarPdf, exportarXlsx } from "../../../nucleo/peticiones";
import { BloqueGrilla } from "../../../tabla/BloqueGrilla";
import type { DatosGarantias } from "./BloqueOferta";

/**
 * Starting values of the blank row, kept outside the component so that each render passes the same
 * object.
 */
const DIRECTO = { tipo: "Directo" };

type Saldo = DatosGarantias["saldosAdelantos"][number];
/**
 * These titles are not final: BloqueAdelantos passes each one through conImpuesto when it renders,
 * so the tax wording is settled there and not when the module loads.
 */
const SALDOS: readonly ColumnaLectura<Saldo>[] = [
  { titulo: "Adelanto", campo: "tipo" },
  { titulo: "Monto", campo: "monto", formato: "num" },
  { titulo: "Tope", campo: "tope", formato: "num" },
  { titulo: "Amortizado", campo: "amortizado", formato: "num" },
  { titulo: "Saldo al corte (sin IGV)", campo: "saldo", formato: "num" },
  { titulo: "Garantía exigida", campo: "exigido", formato: "num" },
  { titulo: "Garantía", campo: "garantia", formato: "num" },
  { titulo: "Vence", campo: "vence", formato: "fecha" },
  { titulo: "Estado", campo: "est", formato: "estado" },
];

type Materiales = DatosGarantias["camAdelantos"][number];
/**
 * The first column uses a cell function because an empty number must read as a dash; the other
 * fields rely on their declared format.
 */
const MATERIALES: readonly ColumnaLectura<Materiales>[] = [
  { titulo: "Adelanto", celda: ({ numero }) => numero || "—" },
  { titulo: "Monto", campo: "monto", formato: "num" },
  { titulo: "CAM desde su mes", campo: "camSiguientes", formato: "num" },
  { titulo: "Estado", campo: "est", formato: "estado" },
];

/** Qué insumos financia cada adelanto para materiales. */
function AdelantosMateriales({ datos }: { datos: DatosGarantias }) {
  // The hook returns a function that picks one of the texts by regime. It is called at the top of
  // the component, as React requires, and only its result goes into the help text.
  const cita = useTextoRegimen()("RLGCP 181.2", "RLCE 182.2");
  return (
    <BloqueGrilla
      titulo="Insumos de los adelantos para materiales"
      ayuda={`Adelantos para materiales: los insumos y cantidades del calendario de adquisición de materiales que financia cada uno, por su N° (${cita}). Sobre el 20 % del contrato original no se aplica a Proyecto ni deja cerrar el período.`}
      tabla="adelanto_cam"
      permiso="garantias"
      filas={datos.adelantoCam}
      filaNueva
      vacio="Sin insumos. Anote los que financia cada adelanto, con su N°."
    >
      {datos.camAdelantos.length > 0 && <TablaResumen columnas={MATERIALES} filas={datos.camAdelantos} />}
    </BloqueGrilla>
  );
}

/**
 * Editing the grid and applying it are separate steps. Rows are saved in the "adelantos" table,
 * while Proyecto receives the totals and first payment dates only through the confirmed operation,
 * so its button stays disabled while there are no rows. The refund button uses that same operation
 * with op "devolucion", and shows only while a refund exists that is not yet registered.
 */
export function BloqueAdelantos({ datos }: { datos: DatosGarantias }) {
  const { adelantos, devolucion } = datos;
  // Each text begins inside a parenthesis that the note opens with "Topes (", so it must carry its
  // own "):" and leave out the final period. With the third one the note reads "Topes (según
  // contrato): los del contrato." before going on. A new variant has to keep that shape.
  const topes = useTextoRegimen()(
    "RLGCP 178.3 b, solo construcción): directo y por avance hasta el 10 %, materiales hasta el 20 % del contrato original",
    "RLCE 180 a y b; el RLCE no prevé el adelanto por avance): directo hasta el 10 %, materiales hasta el 20 % del contrato original",
    "según contrato): los del contrato",
  );
  // The materials block follows the main grid only when some advance has exactly the type
  // "Materiales". Its own summary has a second condition, that camAdelantos is not empty, so the
  // grid of supplies can appear without a summary above its rows.
  return (
    <>
      <BloqueGrilla
        titulo="Adelantos"
        extra={
          <>
            <BotonEdicion
              chico
              tabla="proyecto"
              disabled={adelantos.length === 0}
              title={
                adelantos.length === 0
                  ? "Registre primero un adelanto en la fila nueva."
                  : "Lleva a Proyecto el total de cada adelanto y la fecha de su primer pago"
              }
              onClick={() => operarConConfirmacion("adelantos:aplicar", {}, "Adelantos", "Aplicar")}
            >
              Aplicar a Proyecto
            </BotonEdicion>
            <Boton chico icono="pdf" onClick={() => exportarPdf("adelantos")}>
              Saldos y garantías
            </Boton>
            <Boton
              chico
              icono="xlsx"
              title="Calendario de adquisición de materiales y adelantos para materiales en Excel"
              onClick={() => exportarXlsx("adquisicion")}
            >
              CAM (Excel)
            </Boton>
            {devolucion && !devolucion.registrado && (
              <BotonEdicion
                chico
                tabla="proyecto"
                title="Agrega a Cobros la devolución que corresponde desde la recepción"
                onClick={() =>
                  operarConConfirmacion(
                    "adelantos:aplicar",
                    { op: "devolucion" },
                    "Devolución de la retención",
                    "Registrar",
                  )
                }
              >
                Devolución de la retención
              </BotonEdicion>
            )}
          </>
        }
        nota={`Topes (${topes}. El cálculo usa el total de cada tipo con la fecha del primer pago («Aplicar a Proyecto»).`}
        tabla="adelantos"
        permiso="garantias"
        filas={adelantos}
        filaNueva
        valoresNuevaFila={DIRECTO}
        vacio="Sin adelantos. Anote cada pago con su fecha, su monto y su garantía."
      >
        <TablaResumen
          columnas={SALDOS.map(c => ({ ...c, titulo: conImpuesto(c.titulo) }))}
          filas={datos.saldosAdelantos}
        />
      </BloqueGrilla>
      {adelantos.some(({ tipo }) => tipo === "Materiales") && <AdelantosMateriales datos={datos} />}
    </>
  );
}
