// El borrador del asiento para el cuaderno de obra, a partir de un registro de la bitácora.
import { useState } from "react";
import { Boton } from "../../kit/Boton";
import { BotonIa } from "../../kit/BotonIa";
import { CabeceraPantalla, SeparadorCabecera } from "../../kit/CabeceraPantalla";
import { EstadoVacio } from "../../kit/Insignia";
import { BotonMostrarAyuda, NotaAyuda } from "../../kit/NotaAyuda";
import { SelectorCabecera } from "../../kit/SelectorCabecera";
import { navegarA, pedirIa } from "../../nucleo/estado";
import { useTextoRegimen } from "../../nucleo/permisos";
import { exportarPdf } from "../../nucleo/peticiones";
import { useVista } from "../../nucleo/vistas";
import { EsperaVista } from "../../tabla/EsperaVista";
import { HojaAsiento, UltimosAsientos } from "./cuaderno/HojaAsiento";

/**
 * Turns one bitácora record into a draft entry that can be read, handed to the AI or exported as
 * PDF. A first read supplies the list of refs, and a second read, made with the ref in force,
 * supplies the entry itself. That ref is worked out on each render from the user's choice and the
 * list, and the selector, the strip of latest entries, the AI request and the PDF share it.
 * Without refs the screen points to Bitácora instead.
 */
const TITULO = "Cuaderno";
const ANTE_LA_ENTIDAD =
  "conforme a la Directiva N° 017-2025-OECE-CD para revisión previa antes de su registro en Pladicop";
const PLANTILLAS_PUBLICAS = "8 plantillas Directiva 017-2025-OECE-CD";
const irABitacora = () => navegarA("bitacora");

export function PantallaCuaderno() {
  const segunRegimen = useTextoRegimen();
  // The first two variants are the same text and the third leaves the directive out, so the hook's
  // choice only matters between naming it and not naming it.
  const proceso = segunRegimen(ANTE_LA_ENTIDAD, ANTE_LA_ENTIDAD, "para revisión previa");
  const [elegida, elegir] = useState("");
  const { datos: todas, error, recargar } = useVista("cuaderno", { ref: "" });
  const refs = todas?.refs ?? [];
  // El registro elegido pudo borrarse en la Bitácora.
  const ref = refs.includes(elegida) ? elegida : (refs.at(-1) ?? "");
  // With refs A1 and A2, a chosen A9 that is no longer listed gives A2, the last one, and this
  // read asks for that.
  const { datos: leida } = useVista("cuaderno", { ref });
  // While the second read has nothing, the list data keeps the header and selector on screen; the
  // waiting view appears only when both are missing.
  const datos = leida ?? todas;
  if (!datos) return <EsperaVista titulo={TITULO} error={error} recargar={recargar} />;
  const libro = datos.nombreCuaderno || "cuaderno de obra";
  // The data in hand may still belong to another ref, so the entry counts only if its own ref
  // matches. Otherwise it is null and, with refs in the list, the loading notice is drawn.
  const asiento = datos.cuaderno?.ref === ref ? datos.cuaderno : null;
  return (
    <>
      <CabeceraPantalla titulo={TITULO} sub={`Borrador para ${libro}`}>
        <SelectorCabecera
          rotulo="Registro de bitácora"
          valor={ref}
          opciones={[["", "Elija un registro de Bitácora…"], ...refs.map(r => [r, r] as const)]}
          alCambiar={elegir}
        />
        <Boton onClick={irABitacora}>Ir a Bitácora / Asistente CDI</Boton>
        <BotonIa
          disabled={!ref}
          onClick={() =>
            pedirIa(
              `Redacte el asiento de ${libro} a partir del registro ${ref} de la bitácora, en lenguaje técnico y formal.`,
              "redactar_cuaderno",
            )
          }
        >
          Redactar con IA
        </BotonIa>
        <SeparadorCabecera />
        <Boton
          icono="pdf"
          disabled={!ref}
          title={ref ? undefined : "Elija un registro de Bitácora."}
          onClick={() => exportarPdf("cuaderno", { ref })}
        >
          PDF
        </Boton>
        <BotonMostrarAyuda />
      </CabeceraPantalla>
      <NotaAyuda>
        Borrador estructurado {proceso}; no aplica firmas digitales ni sustituye al {libro} oficial.
      </NotaAyuda>
      {refs.length > 0 && <UltimosAsientos refs={refs} mostrada={ref} alElegir={elegir} />}
      {asiento ? (
        <HojaAsiento asiento={asiento} />
      ) : refs.length > 0 ? (
        <EstadoVacio titulo="Cargando asiento…">Seleccione un asiento en la barra superior.</EstadoVacio>
      ) : (
        <EstadoVacio titulo="Aún no hay asientos en Bitácora">
          Use el Asistente de Asientos Probatorios CDI (
          {segunRegimen(PLANTILLAS_PUBLICAS, PLANTILLAS_PUBLICAS, "8 plantillas")}) en Bitácora para redactar
          ocurrencias, inicio de causal, consultas o recepción.
          <Boton variante="primario" onClick={irABitacora}>
            Abrir Bitácora y Asistente CDI →
          </Boton>
        </EstadoVacio>
      )}
    </>
  );
}
