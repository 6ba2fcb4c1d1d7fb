// La vista previa del informe del residente, antes de exportarlo a PDF o Word.
import regular from "@fontsource/inter/files/inter-latin-400-normal.woff2";
import semibold from "@fontsource/inter/files/inter-latin-600-normal.woff2";
import type { Respuestas } from "../../../respuestas";
import { Boton } from "../../kit/Boton";
import { Modal } from "../../kit/Modal";

export type Previa = Respuestas["ir:vistaPrevia"];

/**
 * These values are also compared with ocupado to decide which button shows that it is working.
 */
export type Formato = "pdf" | "docx";

interface PropsPrevia {
  previa: Previa;
  per: number;
  /**
   * Null leaves both export buttons enabled. Any string disables both, and "pdf" or "docx" also
   * changes the label of the matching button.
   */
  ocupado: string | null;
  exportar: (formato: Formato) => Promise<void>;
  alCerrar: () => void;
}

/**
 * A frame does not inherit the fonts declared by the page around it, so the faces have to be
 * declared again inside its document.
 */
const cara = (peso: number, url: string) =>
  `@font-face { font-family: Inter; font-weight: ${peso}; src: url("${url}") format("woff2"); }`;
/**
 * Goes after the report's own styles in the same style tag, so at equal specificity these
 * background, width and padding rules win.
 */
const HOJA = `${cara(400, regular)}${cara(600, semibold)}
html { background: #fff; } body { max-width: 188mm; margin: 0 auto; padding: 12mm 6mm; }`;

/**
 * The report's buttons carry in their value the id of the element to show. The search starts with
 * closest because the click may land on something inside the button, and it uses the button's own
 * document because the ids live in the frame, not in the host page. An unknown id does nothing.
 */
function irASeccion({ target }: Event): void {
  const boton = (target as Element).closest("button");
  if (boton) boton.ownerDocument.getElementById(boton.value)?.scrollIntoView();
}

/** El documento va en su propio marco: sus estilos no se mezclan con los de la página. */
export function VistaPrevia({ previa, per, ocupado, exportar, alCerrar }: PropsPrevia) {
  // Key events inside a frame do not bubble to the page that holds it, so once the preview has the
  // focus these shortcuts must be handled on its own document.
  const alTeclear = (evento: KeyboardEvent) => {
    const { key, ctrlKey, metaKey } = evento;
    // The key is compared in lower case below so that Ctrl+P also works with Caps Lock on, when
    // the browser reports "P".
    if (key === "Escape") alCerrar();
    else if (key.toLowerCase() === "p" && (ctrlKey || metaKey)) {
      // Keeps the browser's print dialog from opening; the shortcut exports the PDF instead.
      evento.preventDefault();
      void exportar("pdf");
    }
  };
  // The frame's sandbox leaves out script permission, so scripts within the report do not run. It
  // does keep the same origin, and without that contentDocument would be null and the page could
  // not attach its listeners.
  return (
    <Modal
      titulo={`${previa.titulo} · Período ${per}`}
      nombre="Vista previa del informe"
      className="ir-previa"
      alCerrar={alCerrar}
      pie={
        <>
          <Boton onClick={alCerrar}>Volver al editor</Boton>
          <Boton disabled={ocupado !== null} onClick={() => exportar("docx")}>
            {ocupado === "docx" ? "Generando…" : "Word"}
          </Boton>
          <Boton variante="primario" icono="pdf" disabled={ocupado !== null} onClick={() => exportar("pdf")}>
            {ocupado === "pdf" ? "Generando…" : "PDF"}
          </Boton>
        </>
      }
    >
      <iframe
        title="Vista previa"
        sandbox="allow-same-origin"
        srcDoc={`<!doctype html><html lang="es-PE"><style>${previa.css}${HOJA}</style><body>${previa.html}</body></html>`}
        onLoad={({ currentTarget: { contentDocument: documento } }) => {
          // Attached on load because only then does the frame hold the parsed report. A different
          // srcDoc loads a new document, which gets its own pair of listeners.
          documento?.addEventListener("keydown", alTeclear);
          documento?.addEventListener("click", irASeccion);
        }}
      />
    </Modal>
  );
}
