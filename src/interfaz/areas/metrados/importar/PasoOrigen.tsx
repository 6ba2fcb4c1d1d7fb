// Importar metrados: elegir un Excel, un CSV u otra obra, o pegar un rango copiado.
import { useState } from "react";
import { Boton } from "../../../kit/Boton";
import { SelectorCabecera } from "../../../kit/SelectorCabecera";
import { exportarXlsx } from "../../../nucleo/peticiones";
import type { Fuente } from "./destinos";

/** Como llama el servicio a lo pegado. */
const PEGADO = "Rango pegado";

/**
 * The parent owns the source and the subpresupuesto; this step keeps just the paste box for
 * itself.
 */
interface PropsOrigen {
  /**
   * Null until something has been read, and then the note at the bottom shows its name.
   */
  fuente: Fuente | null;
  /**
   * With an empty list the subpresupuesto selector is not shown.
   */
  subps: readonly string[];
  subp: string;
  alCambiarSubp: (subp: string) => void;
  /**
   * Disables both origin buttons and «Leer» while a request is under way, so a second reading
   * cannot start from here on top of the first.
   */
  ocupado: boolean;
  /** Sin texto, se elige un archivo. */
  leer: (origen: { texto?: string }) => Promise<unknown>;
}

/**
 * Both ways in end in the same leer: the file button passes an empty object and «Leer» passes the
 * pasted text. What comes back arrives later through fuente, not through the result of the call.
 */
export function PasoOrigen({ fuente, subps, subp, alCambiarSubp, ocupado, leer }: PropsOrigen) {
  // Depends only on its own button, so the box stays open after reading and the text can be
  // corrected and read again.
  const [pegando, abrirPegado] = useState(false);
  // Lives here and not in the box, so closing and reopening it keeps what was pasted. Text made
  // only of spaces does not enable «Leer».
  const [texto, escribir] = useState("");
  // A pasted range is also of type planilla, so the name is what tells it apart from a spreadsheet
  // file. PEGADO must therefore match the name given to the source exactly.
  const deArchivo = fuente?.tipo === "planilla" && fuente.nombre !== PEGADO;
  return (
    <section className="imp-paso">
      <h3>1. De dónde</h3>
      {subps.length > 0 && (
        <SelectorCabecera
          rotulo="Subpresupuesto de destino"
          valor={subp}
          opciones={subps.map(cod => [cod, `Subpresupuesto ${cod}`])}
          alCambiar={alCambiarSubp}
        />
      )}
      <div className="imp-origenes">
        <button type="button" aria-pressed={deArchivo} disabled={ocupado} onClick={() => leer({})}>
          <b>Libro de Excel, CSV u otra obra</b>
          .xlsx, .csv o .vantrel: la planilla de otra obra, de S10 exportado o de otro programa.
        </button>
        <button type="button" aria-pressed={pegando} disabled={ocupado} onClick={() => abrirPegado(!pegando)}>
          <b>Pegar desde Excel</b>
          Copie el rango en Excel (Ctrl+C) con su fila de encabezados y péguelo aquí.
        </button>
      </div>
      {pegando && (
        <div className="imp-pegado">
          <textarea
            rows={6}
            placeholder="Pegue aquí (Ctrl+V)"
            aria-label="Rango pegado"
            value={texto}
            onChange={evento => escribir(evento.target.value)}
          />
          <Boton disabled={ocupado || texto.trim() === ""} onClick={() => leer({ texto })}>
            Leer
          </Boton>
        </div>
      )}
      <p className="bloque-nota">
        {fuente ? (
          <>
            Archivo: <b>{fuente.nombre}</b>
          </>
        ) : (
          "Aún no se eligió un archivo."
        )}
        {" · "}
        <button type="button" className="enlace" onClick={() => exportarXlsx("plantilla_metrados")}>
          Descargar plantilla de metrados (.xlsx)
        </button>
      </p>
    </section>
  );
}
