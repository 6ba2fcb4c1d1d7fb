// Los informes que redacta el asistente, con las cifras que no salen de la obra marcadas.

import { type InformeIa, TIPOS_INFORME_IA } from "@marevia/shared/programa/ia";
import { useCallback, useEffect, useState } from "react";
import type { Respuestas } from "../../respuestas";
import { Boton } from "../kit/Boton";
import { abrirDialogo } from "../kit/dialogos";
import { mostrarAviso } from "../nucleo/avisos";
import { useEstado } from "../nucleo/estado";
import { fechaHora } from "../nucleo/formato";
import { avisarArchivo, invocarConAviso, vaciarConAviso } from "../nucleo/peticiones";
import { fijarCuota } from "./conversacion";
import { ConMarcas, TextoIa } from "./TextoIa";

/**
 * Figures to check come before the sections, so they are seen before the text that contains them.
 * Titles go through ConMarcas, which handles marks within one line, while paragraphs go through
 * TextoIa and may therefore also contain tables.
 */
const VistaInformeIa = ({ secciones, observaciones }: InformeIa) => (
  <div className="ia-informe">
    {observaciones.length > 0 && (
      <div className="ia-observaciones" role="note">
        <b>Cifras por revisar.</b> No están en los datos de la obra:
        <ul>
          {observaciones.map((observacion, i) => (
            // biome-ignore lint/suspicious/noArrayIndexKey: una misma cifra puede estar dos veces.
            <li key={i}>{observacion}</li>
          ))}
        </ul>
      </div>
    )}
    {secciones.map(({ titulo, parrafos }) => (
      <section key={titulo}>
        <h3>
          <ConMarcas texto={titulo} />
        </h3>
        {parrafos.map(parrafo => (
          <TextoIa key={parrafo} texto={parrafo} />
        ))}
      </section>
    ))}
  </div>
);

/**
 * Shared by redactar and abrir, so a report just written and a saved one look the same.
 */
const abrirInformeIa = (informe: InformeIa) =>
  abrirDialogo(
    informe.titulo,
    <VistaInformeIa {...informe} />,
    [{ texto: "Cerrar", valor: true, variante: "primario", id: "dlg-aceptar" }],
    true,
  );

/**
 * The notice needs the path that comes back in the reply. An empty result ends here with nothing
 * more to show.
 */
async function exportar(id: string) {
  const hecho = await invocarConAviso("ia:informeExportar", { id });
  if (hecho) avisarArchivo("PDF guardado", hecho.ruta);
}

async function abrir(id: string) {
  const informe = await invocarConAviso("ia:informeAbrir", { id });
  if (informe) await abrirInformeIa(informe);
}

export function Informes() {
  // Without a corte the period list still offers period 1. With a corte of 3 it offers 1, 2 and 3.
  const corte = useEstado(e => e.obra.corte) ?? 1;
  const soloLectura = useEstado(e => e.obra.soloLectura);
  const [tipo, fijarTipo] = useState(TIPOS_INFORME_IA[0]![0]);
  // The latest period is preselected, but only on mount, since useState ignores later values of
  // corte. LateralIa gives this component obraId as its key, so opening another obra mounts it
  // again and takes that obra's corte.
  const [per, fijarPer] = useState(corte);
  const [guardados, fijarGuardados] = useState<Respuestas["ia:informes"]>([]);
  // The empty dependency list keeps the same function between renders, so the effect below runs
  // once per mount. A reply of null or undefined leaves the list empty.
  const leer = useCallback(async () => fijarGuardados((await invocarConAviso("ia:informes")) ?? []), []);
  useEffect(() => void leer(), [leer]);

  const redactar = async () => {
    // Pending edits are flushed first so that the report is written from what is on screen. If
    // that does not succeed, no report is requested.
    if (!(await vaciarConAviso())) return;
    const hecho = await invocarConAviso("ia:informe", { tipo, per });
    if (!hecho) return;
    // The quota lives in the shared conversation signal, so the counter in the panel header
    // changes without asking for it again.
    fijarCuota(hecho.cuota);
    // Not awaited: the list of saved reports refreshes while the new report is already opening.
    void leer();
    const { observaciones, verificadas } = hecho.informe;
    // The success notice appears only when no figure is in doubt. With 12 verified figures and no
    // observaciones it says that 12 match; with a single observación there is no notice, and the
    // dialog lists it at the top.
    if (observaciones.length === 0) {
      mostrarAviso("ok", `Informe redactado: ${verificadas} cifras coinciden con los datos de la obra.`);
    }
    void abrirInformeIa(hecho.informe);
  };

  return (
    <div className="ia-informes">
      <div className="campo">
        <label htmlFor="ia-tipo">Informe</label>
        <select id="ia-tipo" value={tipo} onChange={evento => fijarTipo(evento.target.value)}>
          {TIPOS_INFORME_IA.map(([clave, titulo]) => (
            <option key={clave} value={clave}>
              {titulo}
            </option>
          ))}
        </select>
      </div>
      <div className="campo">
        <label htmlFor="ia-per">Período</label>
        <select id="ia-per" value={per} onChange={evento => fijarPer(Number(evento.target.value))}>
          {Array.from({ length: corte }, (_, i) => i + 1).map(n => (
            <option key={n} value={n}>
              {n}
            </option>
          ))}
        </select>
      </div>
      <Boton
        variante="primario"
        disabled={soloLectura}
        title={soloLectura ? "La obra está en solo lectura" : "Usa una consulta. Puede tardar un minuto."}
        onClick={redactar}
      >
        Redactar
      </Boton>
      {guardados.length > 0 && (
        <ul className="ia-guardados">
          {guardados.map(({ id, titulo, per: suyo, fecha, usuario }) => (
            <li key={id}>
              <span>
                {titulo}
                <small>
                  Período {suyo} · {fechaHora(fecha)}
                  {usuario && ` · ${usuario}`}
                </small>
              </span>
              <Boton chico onClick={() => abrir(id)} ariaLabel={`Abrir ${titulo}`}>
                Abrir
              </Boton>
              <Boton chico onClick={() => exportar(id)} ariaLabel={`Guardar ${titulo} en PDF`}>
                PDF
              </Boton>
            </li>
          ))}
        </ul>
      )}
    </div>
  );
}
