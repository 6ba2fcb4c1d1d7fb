// Lo que dice una tabla sin filas: qué va en ella y cómo empezar.
import { conImpuesto } from "@marevia/shared/texto/internacional";
import type { ReactNode } from "react";
import { Icono } from "../kit/Icono";
import { ICONO_PANTALLA } from "../kit/iconos";
import { TextoConLugares } from "../kit/TextoConLugares";
import { VACIOS_GRILLA } from "./vacios";
import "./tabla.css";

const iconoDe = (vista: string) => (vista === "ensayos" ? "escudo" : (ICONO_PANTALLA[vista] ?? "xlsx"));

interface PropsGrillaVacia {
  vista: string;
  accion?: ReactNode;
  /** Quien solo la consulta no lee cómo llenarla. */
  consulta?: boolean;
}

/** Va sobre la hoja sin taparla: se puede escribir en la fila nueva que hay debajo. */
export function GrillaVacia({ vista, accion, consulta }: PropsGrillaVacia) {
  const vacio = VACIOS_GRILLA[vista];
  if (!vacio) return null;
  return (
    <div className="grilla-vacia">
      <Icono n={iconoDe(vista)} t={23} />
      <strong>{vacio.titulo}</strong>
      {!consulta && (
        <p>
          <TextoConLugares texto={conImpuesto(vacio.texto)} />
        </p>
      )}
      {accion && <div className="grilla-vacia-accion">{accion}</div>}
    </div>
  );
}
