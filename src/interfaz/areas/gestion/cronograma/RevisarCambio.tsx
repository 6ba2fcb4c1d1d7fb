import type { FilaCronograma } from "@marevia/shared/gestion/modelo";
import { useMemo } from "react";
import { Boton } from "../../../kit/Boton";
import { Modal } from "../../../kit/Modal";
import { type ColumnaTramos, TablaTramos } from "../../../kit/TablaTramos";
import { fechaCorta, textoConteo, unirPuntos } from "../../../nucleo/formato";
import { numeroGestion } from "../rotulos";
import { Alerta, Pronosticos } from "./CampoPlan";
import { type FilaCambiada, filasCambiadas, MSG_PREPARE_OTRA_VEZ, type VistaPrevia } from "./cambios";

const fechas = ({ inicio, fin }: FilaCronograma): string => `${fechaCorta(inicio)} → ${fechaCorta(fin)}`;

const COLUMNAS: readonly ColumnaTramos<FilaCambiada>[] = [
  { titulo: "Actividad", ancho: 190, crecer: true, celda: f => unirPuntos(f.codigo, f.nombre) },
  { titulo: "Antes", ancho: 202, celda: ({ antes }) => (antes ? fechas(antes) : "Nueva") },
  { titulo: "Propuesta", ancho: 202, celda: fechas },
  { titulo: "Duración", ancho: 84, num: true, celda: f => `${numeroGestion(f.duracion)} d` },
  { titulo: "Vínculos", ancho: 110, celda: f => f.predecesoras || "—" },
];

interface PropsRevisar {
  previa: VistaPrevia;
  actuales: readonly FilaCronograma[];
  vigente: boolean;
  libre: boolean;
  volver: () => void;
  confirmar: () => Promise<unknown>;
}

export function RevisarCambio({ previa, actuales, vigente, libre, volver, confirmar }: PropsRevisar) {
  const cambiadas = useMemo(() => filasCambiadas(actuales, previa.filas), [actuales, previa]);
  return (
    <Modal
      titulo="Revisar cambio del cronograma"
      cerrarRotulo="Cerrar diálogo"
      className="crono-ventana"
      alCerrar={volver}
      pie={
        <>
          <Boton onClick={volver}>Volver</Boton>
          <Boton variante="primario" disabled={!libre || !vigente} onClick={confirmar}>
            Confirmar cambio
          </Boton>
        </>
      }
    >
      {!vigente && <Alerta texto={MSG_PREPARE_OTRA_VEZ} />}
      <p>
        <strong>{previa.motivo}.</strong> Se modificará solo la planificación operativa (versión{" "}
        {previa.revision} de la gestión de esta obra).
      </p>
      <Pronosticos avisos={previa.avisos} />
      <p className="crono-nota">
        {textoConteo(cambiadas.length, "actividad con cambios", "actividades con cambios")} de fechas,
        duración, EDT o dependencias. Los demás datos del formulario también se confirmarán.
      </p>
      {cambiadas.length > 0 && (
        <TablaTramos rotulo="Actividades que cambian" columnas={COLUMNAS} filas={cambiadas} />
      )}
    </Modal>
  );
}
