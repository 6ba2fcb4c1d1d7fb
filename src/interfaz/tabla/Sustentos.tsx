// Los archivos que respaldan una fila: planillas, fotos y documentos.

import { useCallback, useEffect, useState } from "react";
import { Boton } from "../kit/Boton";
import { abrirDialogo } from "../kit/dialogos";
import { mostrarAviso } from "../nucleo/avisos";
import { mostrarError } from "../nucleo/peticiones";
import { invocar } from "../nucleo/puente";
import "./tabla.css";

interface Sustento {
  id: string;
  nombre: string;
  mime: string | null;
  /** Foto del informe del residente: se administra allí. */
  fotoInforme?: boolean;
}

/**
 * The keys are the labels shown on screen. Extensions must be written in lower case, because the
 * lookup lowers the file's extension but not these lists.
 */
const TIPOS: Readonly<Record<string, readonly string[]>> = {
  PDF: ["pdf"],
  "Hoja de cálculo": ["xlsx", "xls", "xlsm", "csv"],
  Documento: ["docx", "doc", "txt"],
  Plano: ["dwg", "dxf"],
};

/**
 * The MIME type matters only for images; otherwise the name decides. "plano.DWG" gives "Plano",
 * "datos.json" is in no list and gives "JSON", and "acta" has no extension and gives "Archivo".
 */
export function tipoAdjunto(mime: string | null | undefined, nombre: string): string {
  if (mime?.startsWith("image/")) return "Imagen";
  // Takes what follows the last dot, so "a.tar.gz" yields "gz". A name that ends in a dot does not
  // match.
  const extension = /\.([^.]+)$/.exec(nombre)?.[1];
  if (!extension) return "Archivo";
  const conocido = Object.entries(TIPOS).find(([, lista]) => lista.includes(extension.toLowerCase()));
  return conocido?.[0] ?? extension.toUpperCase();
}

function PanelSustentos({ tabla, fila, editable }: { tabla: string; fila: string; editable: boolean }) {
  // Null means still loading and an empty array means the row has no files; the render shows a
  // different message for each.
  const [lista, fijarLista] = useState<readonly Sustento[] | null>(null);
  // This object is new on every render. The loader below builds its own from the two strings,
  // since depending on this one would change its identity each time and rerun the effect without
  // end.
  const ref = { ref_tbl: tabla, ref_id: fila };

  // Handles its own failure, so a reload that fails after adding or removing a file shows its
  // error without rejecting the action that called it.
  const cargar = useCallback(async () => {
    try {
      fijarLista(await invocar<Sustento[]>("adj:listar", { ref_tbl: tabla, ref_id: fila }));
    } catch (error) {
      mostrarError(error);
    }
  }, [tabla, fila]);

  useEffect(() => {
    // Empties the list before loading, so the files of the previous row are not shown under the
    // new one.
    fijarLista(null);
    void cargar();
  }, [cargar]);

  const agregar = async () => {
    const nuevo = await invocar<{ nombre: string; comprimida: boolean } | null>("adj:agregar", ref);
    // A null answer means nothing was attached, so there is no notice and no reload.
    if (!nuevo) return;
    const { nombre, comprimida } = nuevo;
    mostrarAviso(
      "ok",
      comprimida
        ? `Foto adjuntada: ${nombre} (reducida a 1600 px, sin datos de ubicación).`
        : `Sustento adjuntado: ${nombre}.`,
    );
    // The notice comes first because the file is already attached by then; the reload only brings
    // the table up to date.
    await cargar();
  };
  // Opening can succeed without launching the file: when abierto is false, the notice tells the
  // user to look in the folder.
  const abrir = async ({ id }: Sustento) => {
    const { nombre, abierto } = await invocar<{ nombre: string; abierto: boolean }>("adj:abrir", { id });
    if (!abierto) {
      mostrarAviso("info", `"${nombre}" se muestra en su carpeta (Marevia no abre ese tipo de archivo).`);
    }
  };
  // If the removal fails, the rejection skips both the notice and the reload and reaches the
  // button's catch. The button is not drawn for report photos, nor when the panel is read-only.
  const quitar = async ({ id, nombre }: Sustento) => {
    await invocar("adj:borrar", { id });
    mostrarAviso("ok", `Se quitó "${nombre}".`);
    await cargar();
  };

  return (
    <div className="sustentos">
      {lista === null && <p>Cargando…</p>}
      {lista?.length === 0 && (
        <p>
          Esta fila no tiene sustentos. Adjunte la planilla, la foto o el documento que la respalda (máximo 10
          MB por archivo).
        </p>
      )}
      {lista && lista.length > 0 && (
        <table className="tabla">
          <thead>
            <tr>
              <th>Archivo</th>
              <th>Tipo</th>
              <th aria-label="Acciones" />
            </tr>
          </thead>
          <tbody>
            {lista.map(sustento => (
              <tr key={sustento.id}>
                <td>{sustento.nombre}</td>
                <td>
                  {sustento.fotoInforme ? "Foto del informe" : tipoAdjunto(sustento.mime, sustento.nombre)}
                </td>
                <td className="justa">
                  <Boton chico onClick={() => abrir(sustento).catch(mostrarError)}>
                    Abrir
                  </Boton>
                  {editable && !sustento.fotoInforme && (
                    <Boton chico variante="fantasma" onClick={() => quitar(sustento).catch(mostrarError)}>
                      Quitar
                    </Boton>
                  )}
                </td>
              </tr>
            ))}
          </tbody>
        </table>
      )}
      {editable && (
        <Boton id="btn-agregar-sustento" icono="adjunto" onClick={() => agregar().catch(mostrarError)}>
          Agregar sustento…
        </Boton>
      )}
    </div>
  );
}

/**
 * The id is optional because a row may not have been saved yet; the other fields are unknown and
 * serve just for the title.
 */
type FilaConSustento = { id?: string } & Record<string, unknown>;

export async function abrirSustentos(
  tabla: string,
  fila: FilaConSustento | null | undefined,
  editable: boolean,
  rotulo?: string,
): Promise<void> {
  // Attachments are listed and added by table and row id, so without an id there is nothing to
  // hang them on.
  if (!fila?.id) {
    mostrarAviso("info", "Elija una fila para ver o adjuntar sus sustentos.");
    return;
  }
  // The first non-empty value wins, and || also skips empty strings. A row with ref "" and cod
  // "MAT-1" is titled "Sustentos de MAT-1"; with none of them the title is just "Sustentos".
  const nombre = rotulo || fila.ref || fila.cod || fila.num || fila.item;
  await abrirDialogo(
    nombre ? `Sustentos de ${nombre}` : "Sustentos",
    <PanelSustentos tabla={tabla} fila={fila.id} editable={editable} />,
    [{ texto: "Cerrar", valor: true, variante: "primario" }],
    true,
  );
}
