// Constatación física e inventario de la obra cuando se resuelve el contrato, con su acta.
import { conCliente } from "@marevia/shared/norma/regimen";
import { simboloMoneda } from "@marevia/shared/texto/moneda";
import { Bloque } from "../../kit/Bloque";
import { Boton } from "../../kit/Boton";
import { CabeceraPantalla } from "../../kit/CabeceraPantalla";
import type { ColumnaLectura } from "../../kit/columnas-lectura";
import { operarConConfirmacion } from "../../kit/dialogos";
import { BotonMostrarAyuda, NotaAyuda } from "../../kit/NotaAyuda";
import { TablaResumen } from "../../kit/TablaResumen";
import { fechaDmaOGuion, unirPuntos } from "../../nucleo/formato";
import { claseEstado } from "../../nucleo/palabras";
import { usePermisoEdicion, useTextoRegimen } from "../../nucleo/permisos";
import { exportarPdf } from "../../nucleo/peticiones";
import { useCabeceraVista, useVista } from "../../nucleo/vistas";
import { BloqueGrilla } from "../../tabla/BloqueGrilla";
import { EsperaVista } from "../../tabla/EsperaVista";
import type { DatosLiquidacion } from "./liq-contrato/datos";

const TITULO = "Constatación física e inventario";
/**
 * Tooltip for the two buttons that need the date: the PDF record and the inventory preload.
 */
const SIN_FECHA = "Registre primero la fecha de la constatación";

/**
 * Two places in the text vary: how the inspection is announced and witnessed, and what profit is
 * recognised when the cause lies with the entity. The rest is shared by the three texts built
 * below.
 */
const nota = (aviso: string, utilidad: string): string =>
  `Resolución del contrato: la parte que resuelve fija la fecha y hora de la constatación física e inventario, ${aviso}. El inventario se precarga con el metrado ejecutado (avances aprobados) hasta la fecha de la constatación, al PU contractual; corríjalo con lo constatado. Con la obra «Resuelta» (o el trámite iniciado por la resolución), la liquidación toma el inventario de las partidas como metrado final. La causa (entidad o contratista) va en el trámite de la liquidación: con causa atribuible a la entidad, se reconoce ${utilidad}.`;

/**
 * Both public regimes share the notice period and the 50 % share, so callers pass the article
 * numbers alone: "RLGCP 123.4" ends up in brackets after the justice of the peace, "RLGCP 123.5"
 * after the outstanding balance.
 */
const notaPublica = (aviso: string, utilidad: string): string =>
  nota(
    `con 3 días hábiles de aviso, en presencia del supervisor y de un notario o juez de paz (${aviso})`,
    `el 50 % de la utilidad prevista sobre el saldo no ejecutado (${utilidad})`,
  );

export function PantallaConstatacion() {
  // Reads the same view as the contract settlement screen, so a change to the shape of that view
  // affects both.
  const { datos, error, recargar } = useVista("liq_contrato");
  const cabecera = useCabeceraVista(datos);
  if (!datos || !cabecera) return <EsperaVista titulo={TITULO} error={error} recargar={recargar} regla />;
  return <Constatacion datos={datos} />;
}

/**
 * Needs nothing from the component, so it lives outside it. The operation is sent through a
 * confirmation step, and its button is drawn with edit permission on the inventory and enabled
 * once there is a date.
 */
const precargar = () =>
  operarConConfirmacion("liquidacion:operar", { op: "precargarInventario" }, "Inventario", "Precargar");

function Constatacion({ datos }: { datos: DatosLiquidacion }) {
  const { resolucion, constatacion, inventario } = datos;
  // Asks about the inventory table by name, the one the second grid shows, so the preload button
  // follows the permission for that table.
  const editaInventario = usePermisoEdicion("inventario_obra");
  // The function returned by useTextoRegimen receives the texts by position: the two public
  // regimes first, the private contract last. Swapping the first two would still compile and would
  // cite the wrong regulation.
  const explicacion = useTextoRegimen()(
    notaPublica("RLGCP 123.4", "RLGCP 123.5"),
    notaPublica("RLCE 207.2", "RLCE 207.5"),
    conCliente(
      nota("con el aviso y ante quienes fije el contrato", "la utilidad que fije el contrato"),
      "Privado",
    ),
  );
  // An empty text counts as no date, just like null. Both the record and the preload wait for it,
  // since the inventory is filled with the progress up to that day.
  const sinFecha = !resolucion.fecha;
  return (
    <>
      <CabeceraPantalla titulo={TITULO} regla>
        <Boton
          variante="primario"
          icono="pdf"
          disabled={sinFecha}
          title={sinFecha ? SIN_FECHA : undefined}
          onClick={() => exportarPdf("acta_constatacion")}
        >
          Acta de constatación
        </Boton>
        <BotonMostrarAyuda />
      </CabeceraPantalla>
      <NotaAyuda>{explicacion}</NotaAyuda>
      <EstadoResolucion datos={datos} />
      <BloqueGrilla
        titulo="Constatación física (acta)"
        tabla="constatacion"
        filas={constatacion}
        filaNueva
        vacio="Si el contrato se resuelve, anote aquí la fecha y el acta de la constatación."
      />
      <BloqueGrilla
        titulo="Inventario valorizado"
        tabla="inventario_obra"
        filas={inventario}
        filaNueva
        vacio="Con la fecha de la constatación, precárguelo desde el contrato y corrija lo que se halló."
        extra={
          editaInventario && (
            <Boton
              chico
              disabled={sinFecha}
              title={
                sinFecha ? SIN_FECHA : "Partidas del contrato con el metrado ejecutado hasta la constatación"
              }
              onClick={precargar}
            >
              Precargar desde el contrato
            </Boton>
          )
        }
      />
    </>
  );
}

/**
 * A row put together for the small summary table: the labels are fixed text and the amounts come
 * from inventarioTotal.
 */
interface Renglon {
  concepto: string;
  importe: number;
}

const RENGLONES: readonly ColumnaLectura<Renglon>[] = [
  { titulo: "Concepto", campo: "concepto" },
  { titulo: "Importe", campo: "importe", formato: "num" },
];

function EstadoResolucion({ datos }: { datos: DatosLiquidacion }) {
  const { resolucion, inventarioTotal, controlesResolucion, _cab } = datos;
  // fecha and imputable add their part of the title when they have a value; with neither, the
  // title comes down to whether the contract is resolved. comoMetradoFinal chooses which source of
  // final quantities the note names.
  const { resuelta, fecha, imputable, comoMetradoFinal } = resolucion;
  // total arrives already calculated; the two rows are not added up here.
  const { partidas, otros, total } = inventarioTotal;
  return (
    <Bloque
      titulo={unirPuntos(
        resuelta ? "Contrato resuelto" : "Sin resolución registrada",
        fecha && `constatación del ${fechaDmaOGuion(fecha)}`,
        imputable && `causa atribuible a: ${imputable}`,
      )}
      simbolo={simboloMoneda(_cab)}
    >
      <TablaResumen
        columnas={RENGLONES}
        filas={[
          { concepto: "Avance constatado (partidas, costo directo)", importe: partidas },
          { concepto: "Materiales, insumos y equipos", importe: otros },
        ]}
        total={{ concepto: "Total inventariado", importe: total }}
        corta
      />
      <p className="bloque-nota">
        Metrado final de la liquidación:{" "}
        <b>{comoMetradoFinal ? "El inventario de las partidas" : "El de la recepción o lo valorizado"}</b>
      </p>
      {controlesResolucion.map(({ estado, comprobacion }) => (
        <p key={comprobacion} className="bloque-nota">
          <b className={claseEstado(estado)}>{estado}</b>: {comprobacion}
        </p>
      ))}
    </Bloque>
  );
}
