import type { DocumentoGestion } from "@marevia/shared/gestion/modelo";
import type { ActividadGestion } from "@marevia/shared/gestion/modelo-tablas";
import { useMemo, useState } from "react";
import { Boton } from "../../../kit/Boton";
import { Modal } from "../../../kit/Modal";
import { useDescarte } from "../../../kit/useDescarte";
import { igualJson } from "../../../nucleo/pendientes";
import { avisosConCambio } from "./actividad";
import { Alerta, CamposPlan, type DatosCampo, Pronosticos } from "./CampoPlan";

export interface CorreccionSeguimiento {
  readonly id: string;
  readonly inicioReal: string;
  readonly finReal: string;
  readonly avanceDuracion: number | string;
  readonly restante: number | string;
  readonly motivo: string;
}

const CAMPOS: readonly DatosCampo<Exclude<keyof CorreccionSeguimiento, "id">>[] = [
  { clave: "inicioReal", rotulo: "Inicio real corregido", tipo: "date" },
  { clave: "finReal", rotulo: "Fin real corregido", tipo: "date" },
  { clave: "avanceDuracion", rotulo: "Avance de duración corregido (%)", tipo: "number" },
  { clave: "restante", rotulo: "Duración restante corregida (días)", tipo: "number" },
  { clave: "motivo", rotulo: "Motivo de corrección", tipo: "textarea", obligatorio: true },
];

interface PropsCorregir {
  fila: ActividadGestion;
  g: DocumentoGestion;
  hoy: string;
  libre: boolean;
  cerrar: () => void;
  guardar: (correccion: CorreccionSeguimiento) => Promise<unknown>;
}

export function CorregirSeguimiento({ fila, g, hoy, libre, cerrar, guardar }: PropsCorregir) {
  const { id, codigo, inicioReal, finReal, avanceDuracion, restante } = fila;
  const [limpia] = useState<CorreccionSeguimiento>({
    id,
    inicioReal,
    finReal,
    avanceDuracion: avanceDuracion || 0,
    restante,
    motivo: "",
  });
  const [correccion, corregir] = useState(limpia);
  const [error, fijarError] = useState("");
  const avisos = useMemo(() => {
    const { motivo: _, ...seguimiento } = correccion;
    return avisosConCambio(g, { ...fila, ...seguimiento }, hoy);
  }, [g, fila, correccion, hoy]);
  const { pedirCierre, pregunta } = useDescarte(correccion, () => !igualJson(correccion, limpia), cerrar);
  return (
    <Modal
      titulo={`Corregir seguimiento · ${codigo}`}
      cerrarRotulo="Cerrar diálogo"
      className="crono-ventana"
      alCerrar={pedirCierre}
      pie={
        pregunta || (
          <>
            <Boton onClick={pedirCierre}>Cancelar</Boton>
            <Boton
              variante="primario"
              disabled={!libre}
              onClick={() => {
                if (correccion.motivo.trim()) return guardar(correccion);
                fijarError("Complete el campo obligatorio «Motivo de corrección».");
              }}
            >
              Confirmar corrección auditada
            </Boton>
          </>
        )
      }
    >
      <p className="dlg-explicacion">
        Para reabrir, quite el fin real, indique un avance menor de 100 % y la duración restante. La restante
        puede superar la duración original. Esta corrección conserva su historial y no cambia los partes de
        campo.
      </p>
      <Pronosticos avisos={avisos} />
      <Alerta texto={error} />
      <CamposPlan
        campos={CAMPOS}
        valores={correccion}
        alCambiar={(clave, valor) => {
          corregir(antes => ({ ...antes, [clave]: valor }));
          fijarError("");
        }}
      />
    </Modal>
  );
}
