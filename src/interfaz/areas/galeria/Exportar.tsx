// Exportar el panel fotográfico a PDF o Word, con las fotos elegidas o las de un documento.
import type { DestinoFoto } from "@marevia/shared/programa/galeria";
import { useState } from "react";
import { Bloque } from "../../kit/Bloque";
import { Boton } from "../../kit/Boton";
import { Opciones } from "../../kit/Opciones";
import { invocarConAviso } from "../../nucleo/peticiones";

/**
 * Offers four buttons that send the same "galeria:exportar" request and differ in format and in
 * which photos they name: the marked ids or the document's destination. A source with nothing to
 * export becomes null, which both disables its buttons and brings up the reason as a tooltip. The
 * chosen page size is shared by the four.
 */
const POR_PAGINA = [
  ["2", "2"],
  ["4", "4"],
  ["6", "6"],
] as const;

interface PropsExportar {
  seleccion: readonly string[];
  /** Null si el documento no tiene fotos. */
  destino: DestinoFoto | null;
}

export function Exportar({ seleccion, destino }: PropsExportar) {
  const [porPagina, fijarPorPagina] = useState<(typeof POR_PAGINA)[number][0]>("4");
  // `fotos` is spread into the request, so it carries either `ids` or `destino`. With two marked
  // photos and "4" chosen, the data is `{ ids: [a, b], porPagina: 4, formato: "pdf" }`.
  const boton = (rotulo: string, formato: "pdf" | "docx", fotos: object | null, motivo: string) => (
    <Boton
      chico
      icono={formato === "pdf" ? "pdf" : undefined}
      disabled={!fotos}
      title={fotos ? undefined : motivo}
      onClick={() =>
        invocarConAviso(
          "galeria:exportar",
          { ...fotos, porPagina: Number(porPagina), formato },
          ({ ruta }) => `Panel guardado: ${ruta}`,
        )
      }
    >
      {rotulo}
    </Boton>
  );
  // An empty array is truthy, so the length has to decide whether this is null.
  const elegidas = seleccion.length > 0 ? { ids: seleccion } : null;
  const documento = destino && { destino };
  const [sinElegir, sinFotos] = ["Marque primero las fotos en la galería", "El documento no tiene fotos"];
  return (
    <Bloque titulo="Exportar panel fotográfico">
      <Opciones
        etiqueta="Fotos por página"
        valor={porPagina}
        opciones={POR_PAGINA}
        alElegir={fijarPorPagina}
      />
      <div className="gal-exportar">
        {boton("Selección a PDF", "pdf", elegidas, sinElegir)}
        {boton("Selección a Word", "docx", elegidas, sinElegir)}
        {boton("Panel del documento PDF", "pdf", documento, sinFotos)}
        {boton("Panel del documento Word", "docx", documento, sinFotos)}
      </div>
    </Bloque>
  );
}
