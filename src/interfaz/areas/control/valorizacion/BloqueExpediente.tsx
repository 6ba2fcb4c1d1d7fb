// Qué lleva el expediente de cada valorización para el SEACE y qué le falta.

import { useState } from "react";
import { Bloque } from "../../../kit/Bloque";
import { Boton } from "../../../kit/Boton";
import { Insignia } from "../../../kit/Insignia";
import { SelectorCabecera } from "../../../kit/SelectorCabecera";
import { mostrarAviso } from "../../../nucleo/avisos";
import { textoConteo } from "../../../nucleo/formato";
import { usePermisoEdicion } from "../../../nucleo/permisos";
import { invocarConAviso, vaciarConAviso } from "../../../nucleo/peticiones";
import { CasillaGuardada } from "./CasillaGuardada";
import type { Expediente } from "./datos";

/**
 * Tooltip of the export button while it can be pressed. When the expediente carries a motivo, that
 * text takes its place and the button is disabled.
 */
const AYUDA_EXPORTAR =
  "Hasta 3 PDF de 350 MB (valorización, sustentos e informe del supervisor), las 2 fotos JPG elegidas en la Galería (obra principal) y la ficha con los campos del formulario (Directiva 018-2025-OECE-CD)";

/**
 * "Generado" is tested first, so a document that is both generated and mandatory reads "lo genera
 * el programa". The mandatory flag only matters for documents that somebody has to attach.
 */
const origenDe = ({ origen, obligatorio }: Expediente["docs"][number]): string =>
  origen === "Generado"
    ? "lo genera el programa"
    : obligatorio
      ? "adjunto obligatorio"
      : "adjunto si corresponde";

/**
 * In milliseconds, so 20 seconds: the final notice holds a folder path and possibly several
 * warnings, which take time to read.
 */
const PARA_LEERLO_MS = 20_000;

interface Guardado {
  carpeta: string;
  archivos: readonly string[];
  avisos: readonly string[];
}

/**
 * Runs in a fixed order: vaciarConAviso must succeed, then the progress notice opens, the request
 * is sent, the notice closes and the result is shown. Nothing is returned to the button; the
 * notices carry the outcome.
 */
async function exportar({ tipo, doc }: Expediente): Promise<void> {
  if (!(await vaciarConAviso())) return;
  // With an infinite duration the notice stays until terminar is called. That call comes before
  // the test of hecho, so an export that gave no result also takes its progress notice away.
  const terminar = mostrarAviso("info", "Preparando el expediente…", undefined, { duracion: Infinity });
  const hecho = await invocarConAviso<Guardado>("valorizacion:exportarSeace", { tipo, doc });
  terminar();
  if (!hecho) return;
  const { carpeta, archivos, avisos } = hecho;
  const guardado = `Expediente para el SEACE guardado (${textoConteo(archivos.length, "archivo", "archivos")}): ${carpeta}`;
  // Warnings do not turn the result into a failure: they are appended to the same "ok" text,
  // separated by spaces. With none, the sentence ends at the folder path.
  const texto = avisos.length > 0 ? `${guardado}. Avisos: ${avisos.join(" ")}` : guardado;
  mostrarAviso("ok", texto, undefined, {
    duracion: PARA_LEERLO_MS,
    accion: {
      rotulo: "Mostrar en carpeta",
      hacer: () => invocarConAviso("app:mostrarArchivo", { ruta: carpeta }),
    },
  });
}

interface PropsExpediente {
  per: number;
  expedientes: readonly Expediente[];
}

export function BloqueExpediente({ per, expedientes }: PropsExpediente) {
  const [elegido, elegir] = useState(0);
  const editable = usePermisoEdicion("val_estado");
  // The list can shrink while elegido keeps its old value. With elegido at 2 and two expedientes
  // left, 2 < 2 is false and the first one is shown.
  const n = elegido < expedientes.length ? elegido : 0;
  // Needs at least one expediente, since an empty list would leave nothing to destructure below.
  // BloqueTramite meets this by passing a substitute entry when its own list is empty.
  const expediente = expedientes[n]!;
  const { tipo, doc, titulo, listo, faltan, docs, motivo } = expediente;
  const varios = expedientes.length > 1;
  // Takes the document key first and gives back the function that CasillaGuardada calls with the
  // new mark. Any result other than null counts as saved; null makes the box drop the requested
  // mark.
  const marcar = (clave: string) => async (valor: boolean) => {
    const pedido = { op: "marcar", per, tipo, doc: doc || undefined, clave, valor };
    return (await invocarConAviso("valorizacion:operar", pedido)) !== null;
  };
  return (
    <Bloque
      titulo={`Expediente de la valorización ${per} para el SEACE${varios ? "" : ` (${titulo})`}`}
      extra={
        <>
          {varios && (
            <SelectorCabecera
              rotulo="Expediente"
              sinRotulo
              valor={String(n)}
              opciones={expedientes.map((e, i) => [String(i), e.titulo])}
              alCambiar={valor => elegir(Number(valor))}
            />
          )}
          {listo ? (
            <Insignia texto="Listo para presentar" clase="est-ok" />
          ) : (
            <Insignia texto={`Faltan ${faltan.length}`} clase="est-rev" />
          )}
          <Boton
            chico
            icono="pdf"
            disabled={Boolean(motivo)}
            title={motivo || AYUDA_EXPORTAR}
            onClick={() => exportar(expediente)}
          >
            Exportar para el SEACE
          </Boton>
        </>
      }
    >
      {motivo && <p className="bloque-nota">{motivo}</p>}
      <div className="val-casillas">
        {docs.map(documento => (
          <CasillaGuardada
            key={`${tipo}${doc}${documento.clave}`}
            marcada={documento.marcado}
            disabled={documento.origen === "Generado" || !editable}
            guardar={marcar(documento.clave)}
          >
            {documento.doc} <span className="val-casilla-nota">({origenDe(documento)})</span>
          </CasillaGuardada>
        ))}
      </div>
    </Bloque>
  );
}
