// La valorización del período: partidas, neto a pagar, trámite y lo que verifica el supervisor.
import { simboloMoneda } from "@marevia/shared/texto/moneda";
import { Bloque } from "../../kit/Bloque";
import { Boton } from "../../kit/Boton";
import { BotonIa } from "../../kit/BotonIa";
import { CabeceraPantalla, SeparadorCabecera } from "../../kit/CabeceraPantalla";
import { CeldaNumero } from "../../kit/Insignia";
import { BotonMostrarAyuda, NotaAyuda } from "../../kit/NotaAyuda";
import { navegarA, pedirIa, useEstado } from "../../nucleo/estado";
import { exportarPdf, exportarXlsx } from "../../nucleo/peticiones";
import { useCabeceraVista, useVista } from "../../nucleo/vistas";
import { EsperaVista } from "../../tabla/EsperaVista";
import { BloqueSupervisor } from "./valorizacion/BloqueSupervisor";
import { BloqueTramite } from "./valorizacion/BloqueTramite";
import type { CabeceraValorizacion, DatosValorizacion } from "./valorizacion/datos";
import { ResumenValorizacion } from "./valorizacion/ResumenValorizacion";
import { TablaLineas } from "./valorizacion/TablaLineas";
import "./valorizacion/valorizacion.css";

const PREGUNTA =
  "Explique la valorización del período de corte: qué partidas avanzaron y cómo se llega al neto a pagar.";

/**
 * The wait view covers both loading and failure, because it gets the error and the retry function
 * along with the title. Valorizacion is mounted once the data and the header derived from it both
 * exist, so it takes them as non-null props and needs no checks of its own. The hooks stay above
 * the early return because React needs them called in the same order on every render.
 */
export function PantallaValorizacion() {
  const { datos, error, recargar } = useVista("valorizacion");
  const cabecera = useCabeceraVista(datos);
  // Cambian el símbolo de la moneda y el nombre del impuesto.
  useEstado(e => e.modoInternacional);
  // The value returned is dropped on purpose: the call makes the screen render again when the
  // label changes. Removing it as unused would leave the old text on screen.
  useEstado(e => e.impuestoEtiqueta);
  if (!datos || !cabecera)
    return <EsperaVista titulo="Valorización" error={error} recargar={recargar} regla />;
  return <Valorizacion datos={datos} cabecera={cabecera} />;
}

/**
 * Lays out figures that already come in the data and calculates none of them. The supervisor block
 * depends on supervisor.per: null leaves it out, while 0 would still show it.
 */
function Valorizacion({ datos, cabecera }: { datos: DatosValorizacion; cabecera: CabeceraValorizacion }) {
  const { valorizacion, titulos, supervisor, checklistSup } = datos;
  // A null or undefined cut-off becomes period 1, but a 0 would pass through unchanged because of
  // ??. The same number goes to the photo gallery link and to BloqueTramite, so both point at one
  // period.
  const per = cabecera.corte ?? 1;
  return (
    <>
      <CabeceraPantalla titulo="Valorización" regla>
        <Boton onClick={() => navegarA("galeria", { destino: { documento: "valorizacion", per } })}>
          Fotos del período
        </Boton>
        <Boton variante="primario" icono="pdf" onClick={() => exportarPdf("valorizacion")}>
          PDF con firmas
        </Boton>
        <BotonIa onClick={() => pedirIa(PREGUNTA)}>Explicar con IA</BotonIa>
        <SeparadorCabecera />
        <Boton icono="xlsx" onClick={() => exportarXlsx("valorizacion")}>
          Excel
        </Boton>
        <BotonMostrarAyuda />
      </CabeceraPantalla>
      <NotaAyuda>
        Muestra el período de corte elegido en la barra de período. Si está cerrado, presenta lo conservado en
        el cierre; si está abierto, lo calcula con los avances aprobados y los precios del contrato.
      </NotaAyuda>
      <ResumenValorizacion datos={datos} cabecera={cabecera} />
      <Bloque
        titulo="Partidas valorizadas"
        simbolo={simboloMoneda(cabecera)}
        extra={
          <span className="val-fechas">
            CD del período{" "}
            <b>
              <CeldaNumero v={valorizacion.totalPeriodo} />
            </b>
          </span>
        }
      >
        <TablaLineas hoja={valorizacion} titulos={titulos} />
      </Bloque>
      <BloqueTramite datos={datos} per={per} />
      {supervisor.per !== null && <BloqueSupervisor supervisor={supervisor} checklist={checklistSup} />}
    </>
  );
}
