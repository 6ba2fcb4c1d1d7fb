// Mientras dura un cambio con documento, lo cerrado está sin protección: se dice en todas las pantallas.

import { terminarCambioContractual } from "../areas/inicio/proyecto/operaciones";
import { Boton } from "../kit/Boton";
import { Icono } from "../kit/Icono";
import { useEstado } from "../nucleo/estado";

export function SinProteccion() {
  const enCurso = useEstado(e => e.obra.sinProteccion);
  return enCurso?.map(({ ambito, nombre, doc }) => (
    <div key={ambito} className="mv-sin-proteccion" role="status">
      <Icono n="alerta" t={16} />
      <span>
        <b>
          {nombre} habilitado con {doc}.
        </b>{" "}
        Lo cerrado está sin protección hasta que lo termine.
      </span>
      <Boton chico onClick={() => terminarCambioContractual(ambito)}>
        Terminar
      </Boton>
    </div>
  ));
}
