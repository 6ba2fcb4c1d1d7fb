// Revisar un cambio del cronograma antes de confirmarlo: qué actividades se mueven o se quitan.
import type { FilaCronograma } from "@marevia/shared/gestion/modelo";
import { useEffect, useMemo } from "react";
import { Boton } from "../../../kit/Boton";
import { Modal } from "../../../kit/Modal";
import { type ColumnaTramos, TablaTramos } from "../../../kit/TablaTramos";
import { quitarAviso, useEstado } from "../../../nucleo/estado";
import { fechaCorta, textoConteo, unirPuntos } from "../../../nucleo/formato";
import { numeroGestion } from "../rotulos";
import { Alerta, Pronosticos } from "./CampoPlan";
import { type FilaCambiada, filasCambiadas, type VistaPrevia } from "./cambios";
import { textoFin } from "./filas";

/**
 * Shows a prepared schedule change and lets the user confirm it or go back, without computing or
 * saving the plan itself. It compares the current rows with those of the preview, and that one
 * list of differences feeds the counts, the table and the button's wording. A problem in the
 * preview is shown in the dialog and disables confirming, and a general notice with the same text
 * is removed.
 */
const fechas = ({ inicio, fin }: FilaCronograma): string => `${fechaCorta(inicio)} → ${fechaCorta(fin)}`;

/**
 * A row without antes did not exist in the current schedule, so it reads as new instead of showing
 * dates.
 */
const COLUMNAS: readonly ColumnaTramos<FilaCambiada>[] = [
  { titulo: "Actividad", ancho: 190, crecer: true, celda: f => unirPuntos(f.codigo, f.nombre) },
  { titulo: "Antes", ancho: 202, celda: ({ antes }) => (antes ? fechas(antes) : "Nueva") },
  {
    titulo: "Propuesta",
    ancho: 202,
    // A removed row still carries its old dates, so seQuita has to be checked first; otherwise
    // they would read as a proposal.
    celda: f => (f.seQuita ? <strong className="est-err">Se quita</strong> : fechas(f)),
  },
  { titulo: "Duración", ancho: 84, num: true, celda: f => `${numeroGestion(f.duracion)} d` },
  { titulo: "Vínculos", ancho: 110, celda: f => f.predecesoras || "—" },
];

interface PropsRevisar {
  previa: VistaPrevia;
  actuales: readonly FilaCronograma[];
  libre: boolean;
  volver: () => void;
  confirmar: () => Promise<unknown>;
}

export function RevisarCambio({ previa, actuales, libre, volver, confirmar }: PropsRevisar) {
  // A preview that can be confirmed has no problema; the empty text stands for that case in the
  // button and in the alert.
  const { filas, problema = "" } = previa;
  // Lo que ya se lee aquí no se repite en un aviso.
  const repetido = useEstado(e => e.avisos.find(({ texto }) => texto === problema)?.id);
  // Removing a notice changes shared state, so it is done in an effect and not while rendering. It
  // runs again only if another notice with that text appears.
  useEffect(() => {
    if (repetido !== undefined) quitarAviso(repetido);
  }, [repetido]);
  // Only dates, duration, predecessors and place in the EDT are compared. A change of name alone
  // leaves this list empty and hides the table, yet it can still be confirmed.
  const cambiadas = useMemo(() => filasCambiadas(actuales, filas), [actuales, filas]);
  // Removed rows are part of cambiadas, so the remaining changes are the difference: 5 rows with 2
  // removed leave 3 to announce in the note. One removal is enough to turn the button into a
  // dangerous action that states the count.
  const quitadas = cambiadas.filter(({ seQuita }) => seQuita).length;
  const cuantas = textoConteo(quitadas, "actividad", "actividades");
  return (
    <Modal
      titulo="Revisar cambio del cronograma"
      cerrarRotulo="Cerrar diálogo"
      className="crono-ventana"
      alCerrar={volver}
      pie={
        <>
          <Boton onClick={volver}>Volver</Boton>
          <Boton
            variante={quitadas > 0 ? "peligro" : "primario"}
            disabled={!libre || problema !== ""}
            onClick={confirmar}
          >
            {quitadas > 0 ? `Confirmar y quitar ${cuantas}` : "Confirmar cambio"}
          </Boton>
        </>
      }
    >
      <Alerta texto={problema} />
      <p>
        <strong>{previa.motivo}.</strong> Se modificará solo la planificación operativa (versión{" "}
        {previa.revision} de la gestión de esta obra).
      </p>
      <p>
        {quitadas > 0 && (
          <strong className="est-err">
            {quitadas === 1 ? "Se quita" : "Se quitan"} {cuantas} del cronograma.{" "}
          </strong>
        )}
        {textoFin(actuales, filas)}
      </p>
      <Pronosticos avisos={previa.avisos} />
      {cambiadas.length !== quitadas && (
        <p className="crono-nota">
          {textoConteo(cambiadas.length - quitadas, "actividad con cambios", "actividades con cambios")} de
          fechas, duración, EDT o dependencias. Los demás datos del formulario también se confirmarán.
        </p>
      )}
      {cambiadas.length > 0 && (
        <TablaTramos rotulo="Actividades que cambian" columnas={COLUMNAS} filas={cambiadas} />
      )}
    </Modal>
  );
}
