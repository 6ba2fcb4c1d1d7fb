// Si otra persona edita ahora el mismo módulo de una obra compartida: el bloqueo se toma, se renueva y se libera.
import { useEffect } from "react";
import { fijarEstado, useEstado } from "../nucleo/estado";
import { invocar } from "../nucleo/puente";

const RENOVAR_MS = 120_000;

interface RespuestaBloqueo {
  bloqueado: boolean;
  por?: string;
}

/** Quién más edita el módulo en una obra compartida; null si nadie. Mientras se usa, el módulo es nuestro. */
export function useBloqueoModulo(modulo: string): string | null {
  const nube = useEstado(({ obra }) => (obra.abierta ? obra.nube?.obraId : undefined));

  useEffect(() => {
    if (!nube) return;
    let vigente = true;
    const tomar = () => {
      invocar<RespuestaBloqueo>("sync:bloqueo", { modulo, accion: "tomar" }).then(
        ({ bloqueado, por = "otro usuario" }) =>
          vigente && fijarEstado({ editadoPor: bloqueado ? por : null }),
        // Sin red se sigue como se estaba; el próximo intento lo dirá.
        () => {},
      );
    };
    tomar();
    const reloj = setInterval(tomar, RENOVAR_MS);
    return () => {
      vigente = false;
      clearInterval(reloj);
      fijarEstado({ editadoPor: null });
      invocar("sync:bloqueo", { modulo, accion: "liberar" }).catch(() => {});
    };
  }, [modulo, nube]);
  return useEstado(({ editadoPor }) => editadoPor);
}
