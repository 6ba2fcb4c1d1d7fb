// Los avisos que aparecen sobre la ventana (notificaciones): éxito, advertencia o error, y cómo se cierran.
import { seguirEnlace } from "../nucleo/avisos";
import { quitarAviso, useEstado } from "../nucleo/estado";
import { Icono } from "./Icono";

const ICONO_AVISO: Readonly<Record<string, string>> = {
  ok: "check",
  aviso: "alerta",
  error: "alerta",
  info: "info",
};

/** Los avisos de la ventana, por encima de toda pantalla y de toda pregunta. */
export function ListaAvisos() {
  const avisos = useEstado(e => e.avisos);
  return (
    <div className="avisos" aria-live="polite">
      {avisos.map(({ id, tipo, texto, detalle, accion, plegado }) => (
        <div
          key={id}
          className="aviso"
          data-tipo={tipo}
          data-plegado={plegado}
          role={tipo === "error" ? "alert" : undefined}
        >
          <Icono n={ICONO_AVISO[tipo] ?? "info"} t={15} />
          <p>{texto}</p>
          <button
            type="button"
            aria-label="Cerrar aviso"
            title="Cerrar"
            // El foco se queda donde se estaba trabajando.
            onMouseDown={evento => evento.preventDefault()}
            onClick={() => quitarAviso(id)}
          >
            <Icono n="cerrar" t={13} />
          </button>
          {detalle && <div className="aviso-detalle">{detalle}</div>}
          {accion && (
            <div className="aviso-acciones">
              {[accion].flat().map(({ rotulo, hacer }) => (
                <button
                  key={rotulo}
                  type="button"
                  className="enlace"
                  onClick={() => void seguirEnlace(id, hacer)}
                >
                  {rotulo}
                </button>
              ))}
            </div>
          )}
        </div>
      ))}
    </div>
  );
}
