// El progreso de la carga de fotos a la galería: detenerla, seguirla y ver qué pasó con cada una.
import { Boton } from "../../kit/Boton";
import { Progreso } from "../../kit/Progreso";
import { cerrarLote, detenerLote, estaHecha, seguirLote, useLote } from "./lote";

/** El lote que se está cargando y qué pasó con cada foto. */
export function ProgresoLote({ obra, editable }: { obra: string | null | undefined; editable: boolean }) {
  const { subidas, subiendo, detener } = useLote(obra);
  if (subidas.length === 0) return null;
  const hechas = subidas.filter(estaHecha).length;
  const fallidas = subidas.filter(({ estado }) => estado === "error").length;
  return (
    <section className="gal-lote" aria-label="Progreso de carga">
      <div className="banda">
        <span role="status">
          {hechas} de {subidas.length} procesadas
        </span>
        {subiendo ? (
          <Boton chico disabled={detener} onClick={detenerLote}>
            Detener después de la foto actual
          </Boton>
        ) : (
          <>
            {hechas < subidas.length && (
              <Boton chico disabled={!editable} onClick={() => void seguirLote()}>
                Reintentar pendientes
              </Boton>
            )}
            <Boton chico variante="fantasma" icono="cerrar" title="Cerrar resultados" onClick={cerrarLote} />
          </>
        )}
      </div>
      <Progreso rotulo="Fotos cargadas" valor={((hechas + fallidas) / subidas.length) * 100} />
      <details className="desplegable" open={fallidas > 0 || undefined}>
        <summary>Ver resultados del lote</summary>
        <ul className="gal-resultados">
          {subidas.map(({ archivo, estado, mensaje }, i) => (
            // biome-ignore lint/suspicious/noArrayIndexKey: el lote no cambia de orden.
            <li key={i} className={estado === "error" ? "est-err" : undefined}>
              {archivo.name} · {mensaje || estado}
            </li>
          ))}
        </ul>
      </details>
    </section>
  );
}
