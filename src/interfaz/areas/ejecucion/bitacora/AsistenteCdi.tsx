// El asistente que arma un asiento del cuaderno de incidencias (CDI) y lo deja en borrador en la Bitácora.
import { type ReactNode, useId, useState } from "react";
import type { Vistas } from "../../../../respuestas";
import { Boton } from "../../../kit/Boton";
import { BotonEdicion } from "../../../kit/BotonEdicion";
import { Modal } from "../../../kit/Modal";
import { mostrarAviso } from "../../../nucleo/avisos";
import { navegarA } from "../../../nucleo/estado";
import { useTextoRegimen } from "../../../nucleo/permisos";
import { guardarEnTabla } from "../../../nucleo/peticiones";
import {
  asientoSiguiente,
  elegirPlantilla,
  filaAsiento,
  plantillaDe,
  porCompletar,
  type TextosAsiento,
  textoParaCopiar,
} from "./asiento";
import { PLANTILLAS_CDI } from "./plantillas";
import "./bitacora.css";

/**
 * The template key is left out because changing it must go through elegirPlantilla, which also
 * swaps the guide texts.
 */
type Campo = Exclude<keyof TextosAsiento, "plantilla">;
/**
 * Takes a function of the previous texts rather than a new object, so that two quick edits build
 * on each other instead of one overwriting the other.
 */
type Escritura = (cambio: (antes: TextosAsiento) => TextosAsiento) => void;

interface PropsCampo {
  rotulo: string;
  ancho?: boolean;
  /**
   * A function, not plain nodes: the control has to receive the id that its label points to.
   */
  children: (id: string) => ReactNode;
}

/**
 * useId gives each field its own id, and children(id) hands it to the control, which must set it
 * for the label to focus it.
 */
function CampoAsiento({ rotulo, ancho, children }: PropsCampo) {
  const id = useId();
  return (
    <div className={ancho ? "campo ancho" : "campo"}>
      <label htmlFor={id}>{rotulo}</label>
      {children(id)}
    </div>
  );
}

interface PropsAsistente {
  filas: Vistas["bitacora"]["filas"];
  textos: TextosAsiento;
  escribir: Escritura;
  cerrar: () => void;
}

/**
 * Any failure inside the try, such as a denied clipboard permission, ends in a notice instead of a
 * rejected promise, since the button does not wait for the result. With an empty paraDonde the &&
 * yields "", so the message ends right after «portapapeles».
 */
async function copiar(textos: TextosAsiento, numero: number, paraDonde: string) {
  try {
    await navigator.clipboard.writeText(textoParaCopiar(textos, numero));
    mostrarAviso("ok", `Texto estructurado copiado al portapapeles${paraDonde && ` ${paraDonde} / SEACE`}.`);
  } catch {
    mostrarAviso("aviso", "No se pudo acceder al portapapeles en este entorno.");
  }
}

/** «… mayores metrados (R 197.1)» sin su artículo del reglamento. */
const sinArticulo = (nombre: string): string => nombre.replace(/ \(R [\d.]+\)$/, "");

export function AsistenteCdi({ filas, textos, escribir, cerrar }: PropsAsistente) {
  // Mientras nadie lo escriba es el siguiente, aunque otra persona anote asientos.
  const [puesto, poner] = useState<string | null>(null);
  // Disables the save button while the request is running, so a second click cannot add the same
  // entry twice.
  const [guardando, fijarGuardando] = useState(false);
  const segunRegimen = useTextoRegimen();
  // Returns the text under the first two variants of segunRegimen and "" under the third. Callers
  // can therefore join the result straight into a label, and put any leading space inside the text
  // itself.
  const soloPublico = (texto: string) => segunRegimen(texto, texto, "");
  const paraDonde = soloPublico("para Pladicop");
  // Number(null) and Number("") are both 0 and letters give NaN, none of which passes the > 0 test
  // below. «12.7» becomes 12.
  const escrito = Math.trunc(Number(puesto));
  // A usable typed number wins; otherwise it is the one after the highest in filas. Clearing the
  // box leaves it blank, because puesto is then "" and not null, but the entry still takes the
  // suggested number.
  const numero = escrito > 0 ? escrito : asientoSiguiente(filas);

  // Saves the row first and reports, closes and navigates after that, so a failed save leaves the
  // dialog open with its texts intact.
  const guardar = async () => {
    fijarGuardando(true);
    // The last argument fills the supporting document when the user cites none; it is empty under
    // the third variant of the regime. filas is needed to find a free register code and the name
    // of whoever signs for the role.
    const fila = filaAsiento(textos, numero, filas, soloPublico("Directiva 017-2025-OECE-CD"));
    // The id is created here, not taken from the answer, so that navegarA can point at the new row
    // once it is saved.
    const id = crypto.randomUUID();
    const guardado = await guardarEnTabla("bitacora", [{ ...fila, id }], "Bitácora: borrador de asiento CDI");
    fijarGuardando(false);
    if (!guardado) return;
    // Placeholders still in brackets do not block the draft: they turn the notice into a warning
    // that lists them.
    const faltan = porCompletar(textos);
    mostrarAviso(
      faltan.length > 0 ? "aviso" : "ok",
      `Borrador de asiento N° ${numero} agregado a la Bitácora.`,
      faltan.length > 0 ? `Antes de presentarlo, complete ${faltan.join(", ")}.` : undefined,
    );
    cerrar();
    navegarA("bitacora", { fila: id });
  };

  // Binds one text to its control. Spread it into an input, select or textarea; each change
  // replaces that key and keeps the others.
  const enlace = (campo: Campo) => ({
    value: textos[campo],
    onChange: ({ target: { value } }: { target: { value: string } }) =>
      escribir(antes => ({ ...antes, [campo]: value })),
  });
  // Numbers and dates also travel as strings here; filaAsiento converts enlazado when the row is
  // built.
  const linea = (campo: Campo, rotulo: string, placeholder?: string, tipo = "text") => (
    <CampoAsiento rotulo={rotulo}>
      {id => <input id={id} type={tipo} placeholder={placeholder} {...enlace(campo)} />}
    </CampoAsiento>
  );
  const parrafo = (campo: Campo, rotulo: string) => (
    <CampoAsiento rotulo={rotulo} ancho>
      {id => <textarea id={id} rows={2} {...enlace(campo)} />}
    </CampoAsiento>
  );

  return (
    <Modal
      titulo={`Asistente probatorio de asiento CDI${soloPublico(" (Directiva 017-2025-OECE-CD)")}`}
      alCerrar={cerrar}
      pie={
        <>
          <span className="bita-tipo">
            Clasificación{soloPublico(" OECE")}: {plantillaDe(textos).tipoCdi}
          </span>
          <Boton onClick={() => copiar(textos, numero, paraDonde)}>
            {["Copiar texto", paraDonde].filter(Boolean).join(" ")}
          </Boton>
          <BotonEdicion tabla="bitacora" variante="primario" disabled={guardando} onClick={guardar}>
            {guardando ? "Guardando…" : "Guardar borrador en Bitácora"}
          </BotonEdicion>
        </>
      }
    >
      <p className="dlg-explicacion">
        Estructura Hecho → Partida/Frente → Efecto en plazo/costo → Sustento → Solicitud formal. Queda en
        Borrador en Bitácora. Complete lo que está entre corchetes.
      </p>
      <div className="campos bita-campos">
        <CampoAsiento rotulo="Plantilla de ocurrencia">
          {id => (
            <select
              id={id}
              data-autofoco=""
              value={textos.plantilla}
              onChange={({ target: { value } }) => escribir(antes => elegirPlantilla(antes, value))}
            >
              {PLANTILLAS_CDI.map(({ clave, nombre }) => (
                <option key={clave} value={clave}>
                  {segunRegimen(nombre, nombre, sinArticulo(nombre))}
                </option>
              ))}
            </select>
          )}
        </CampoAsiento>
        <CampoAsiento rotulo="N° de asiento">
          {id => (
            <input
              id={id}
              type="number"
              min={1}
              value={puesto ?? numero}
              onChange={({ target: { value } }) => poner(value)}
            />
          )}
        </CampoAsiento>
        {linea("fecha", "Fecha asiento", undefined, "date")}
        <CampoAsiento rotulo="Rol que anota">
          {id => (
            <select id={id} {...enlace("rol")}>
              <option>Residente</option>
              <option>Supervisor</option>
            </select>
          )}
        </CampoAsiento>
        <CampoAsiento rotulo={`Título del asiento${soloPublico(" (Directiva 017-2025, 10.6.5)")}`} ancho>
          {id => <input id={id} type="text" {...enlace("titulo")} />}
        </CampoAsiento>
        {linea("frente", "Frente / sector", "Ej. Torre A · Sótano 2")}
        {linea("partidas", "Partidas afectadas", "Ej. 02.03.01, 02.04")}
        {linea("enlazado", "Asiento enlazado (opc.)", "N° previo", "number")}
        {parrafo("hecho", "1. Hecho técnico constatado en obra")}
        {parrafo("efecto", "2. Efecto en ruta crítica / plazo / costo")}
        {parrafo("solicitud", "3. Solicitud o constancia formal + Sustento (plano, carta, informe)")}
        <CampoAsiento rotulo="Documento / plano / cláusula de sustento" ancho>
          {id => (
            <input
              id={id}
              type="text"
              placeholder={`Ej. Plano E-04 Rev.02 / Carta N° 018-2026${soloPublico(" / RLGCP art. 197.1")}`}
              {...enlace("sustento")}
            />
          )}
        </CampoAsiento>
      </div>
    </Modal>
  );
}
