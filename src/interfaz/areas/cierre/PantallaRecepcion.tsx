// La recepción de obra: trámite, acta o pliego de observaciones, metrado final y planos post construcción.
import { rotuloNoPublico } from "@marevia/shared/norma/regimen";
import { Bloque } from "../../kit/Bloque";
import { Boton } from "../../kit/Boton";
import { CabeceraPantalla, SeparadorCabecera } from "../../kit/CabeceraPantalla";
import { operarConConfirmacion } from "../../kit/dialogos";
import { BotonMostrarAyuda, NotaAyuda } from "../../kit/NotaAyuda";
import { usePermisoEdicion, useTextoRegimen } from "../../nucleo/permisos";
import { exportarPdf, exportarXlsx } from "../../nucleo/peticiones";
import { useCabeceraVista, useVista } from "../../nucleo/vistas";
import { BloqueGrilla } from "../../tabla/BloqueGrilla";
import { EsperaVista } from "../../tabla/EsperaVista";
import { ListaDatos } from "./ListaDatos";
import { type DatosRecepcion, datosDelEstado, moraSinLlevar } from "./recepcion/estado";
import { MetradoFinal } from "./recepcion/MetradoFinal";

/**
 * Shown whenever privado is false. The screen does not choose between public regimes here, so this
 * single text has to carry the terms of both; a change for one regime must leave the other's
 * sentences in place.
 */
const NOTA_PUBLICA =
  "RLGCP 212: solicitud en el cuaderno → certificado de conformidad técnica del supervisor (5 días) → comité (5 días hábiles) → verificación (hasta 15 días desde el certificado) → acta o pliego. Subsanación en 1/10 del plazo vigente o 40 días, el menor, desde el día siguiente del pliego; el exceso es mora (212.6). La demora de la entidad se suma al plazo con sus gastos generales (212.11). Con la recepción, la fianza de fiel cumplimiento puede bajar al 5 % y, si la garantía es la retención, se devuelve el 5 % del monto vigente (183.2 y 183.3). En la Ley 30225 (RLCE 208): comité en 5 días hábiles (D.S. 162-2021-EF; coteje la versión aplicable según la convocatoria), verificación en 20 días desde su designación, subsanación en 1/10 del plazo o 45 días, y 3 y 7 días para verificar la subsanación; la retención se devuelve con el consentimiento de la liquidación (RLCE 149.1 y 149.5). Los plazos en días calendario que vencen en día inhábil pasan al primer día hábil siguiente (Código Civil 183, inc. 5).";

/**
 * A function and not a constant, because the opening label is worked out from the regimen of the
 * work; the rest of the sentence is the same for every regimen that reaches it.
 */
const notaPrivada = (regimen: string): string =>
  `${rotuloNoPublico(regimen)}: la conformidad y la aceptación de la obra siguen el contrato; desde la aceptación corren los 5 años de responsabilidad del contratista (Código Civil art. 1784).`;

/**
 * Starting values for a new row in each of the three grids below. They live outside the component,
 * so the grids receive the same object on every render.
 */
const NUEVA_RECEPCION = { parcial: "No" };
const NUEVA_OBSERVACION = { estado: "Pendiente" };
const NUEVO_ENTREGABLE = { tipo: "Plano post construcción" };

/**
 * Waits for the data and only then mounts Recepcion. The split lets Recepcion call its own hooks
 * freely: it never renders without datos, so it needs no null checks.
 */
export function PantallaRecepcion() {
  const { datos, error, recargar } = useVista("recepcion");
  // Called before the early return, even while datos is still empty, because React needs the same
  // hooks in the same order on every render.
  const cabecera = useCabeceraVista(datos);
  // Loading and failure share this branch: error and recargar are handed to EsperaVista. Once
  // datos and cabecera are both present, error is no longer looked at here.
  if (!datos || !cabecera)
    return <EsperaVista titulo="Recepción de obra" error={error} recargar={recargar} regla />;
  return <Recepcion datos={datos} />;
}

/**
 * Splits one reading of the view among the blocks: filas, obs and entregables go to editable
 * grids, metrado to its own component, and the whole datos to EstadoRecepcion. The tabla given to
 * each grid must match the rows it receives.
 */
function Recepcion({ datos }: { datos: DatosRecepcion }) {
  const { estado, filas, obs, metrado, entregables } = datos;
  // privado changes the label of the first button and the help note, but the exported document is
  // acta_recepcion in both cases.
  const { privado, regimen } = estado;
  // useTextoRegimen returns a function, called at once with the two candidate texts. The result is
  // used only in the title of the entregables grid, so the articles quoted there follow the
  // regimen of the work.
  const norma = useTextoRegimen()(
    "última valorización, RLGCP 210.10; liquidación, 214.1",
    "liquidación, RLCE 211.1",
  );
  return (
    <>
      <CabeceraPantalla titulo="Recepción de obra" regla>
        <Boton
          id="btn-pdf-acta"
          variante="primario"
          icono="pdf"
          onClick={() => exportarPdf("acta_recepcion")}
        >
          {privado ? "Acta de conformidad" : "Acta o pliego"}
        </Boton>
        <SeparadorCabecera />
        <Boton id="btn-pdf-metrado-final" icono="pdf" onClick={() => exportarPdf("metrado_final")}>
          Metrado final
        </Boton>
        <Boton
          id="btn-xlsx-metrado-final"
          icono="xlsx"
          title="Metrado final de obra en Excel, con fórmulas"
          onClick={() => exportarXlsx("metrado_final")}
        >
          Metrado final (Excel)
        </Boton>
        <BotonMostrarAyuda />
      </CabeceraPantalla>
      <NotaAyuda>{privado ? notaPrivada(regimen) : NOTA_PUBLICA}</NotaAyuda>
      <EstadoRecepcion datos={datos} />
      <BloqueGrilla
        titulo="Trámite de la recepción (una fila por recepción; la parcial, con su componente)"
        tabla="recepcion"
        filas={filas}
        filaNueva
        valoresNuevaFila={NUEVA_RECEPCION}
        vacio="Anote en la fila nueva el asiento y la fecha en que el residente pidió la recepción."
      />
      <BloqueGrilla
        titulo="Pliego de observaciones"
        tabla="recepcion_obs"
        filas={obs}
        filaNueva
        valoresNuevaFila={NUEVA_OBSERVACION}
        vacio="Sin observaciones. Si el comité levanta un pliego, anote aquí cada una."
      />
      <MetradoFinal metrado={metrado} />
      <BloqueGrilla
        titulo={`Planos post construcción y entregables (${norma})`}
        tabla="entregables"
        filas={entregables}
        filaNueva
        valoresNuevaFila={NUEVO_ENTREGABLE}
        vacio="Registre cada plano post construcción y los demás documentos que se entregan."
      />
    </>
  );
}

/**
 * Sends only the name of the operation, without the amount or the reception it concerns, so the
 * figure is not taken from what the screen shows. It needs nothing from the render and can
 * therefore live outside the component.
 */
const llevarMora = () =>
  operarConConfirmacion("recepcion:operar", { op: "llevarMora" }, "Recepción", "Aceptar");

/**
 * The button needs two things at once: permission to edit and a mora that moraSinLlevar reports as
 * not yet carried over. When either is lacking, the block shows just the state and its list.
 */
function EstadoRecepcion({ datos }: { datos: DatosRecepcion }) {
  // The permission asked for is the one on proyecto, not the one on recepcion: someone who can
  // fill in the grids below may still not see this button.
  const escribeProyecto = usePermisoEdicion("proyecto");
  return (
    <Bloque
      titulo={`Estado: ${datos.estado.estado}`}
      extra={
        escribeProyecto &&
        moraSinLlevar(datos) && (
          <Boton id="btn-mora-recepcion" chico onClick={llevarMora}>
            Llevar a Penalidades
          </Boton>
        )
      }
    >
      <ListaDatos datos={datosDelEstado(datos)} />
    </Bloque>
  );
}
