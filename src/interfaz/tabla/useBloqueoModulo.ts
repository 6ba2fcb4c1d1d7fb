import { useEffect, useState } from "react";
import { useEstado } from "../nucleo/estado";
import { invocar } from "../nucleo/puente";

const RENOVAR_MS = 120_000;

interface RespuestaBloqueo {
  bloqueado: boolean;
  por?: string;
}

/** Quién más edita el módulo en una obra compartida; null si nadie. Mientras se usa, el módulo es nuestro. */
export function useBloqueoModulo(modulo: string): string | null {
  const nube = useEstado(({ obra }) => (obra.abierta ? obra.nube?.obraId : undefined));
  const [por, fijarPor] = useState<string | null>(null);

  useEffect(() => {
    fijarPor(null);
    if (!nube) return;
    let vigente = true;
    const tomar = () => {
      invocar<RespuestaBloqueo>("sync:bloqueo", { modulo, accion: "tomar" }).then(
        respuesta => vigente && fijarPor(respuesta.bloqueado ? (respuesta.por ?? "otro usuario") : null),
        // Sin red se sigue como se estaba; el próximo intento lo dirá.
        () => {},
      );
    };
    tomar();
    const reloj = setInterval(tomar, RENOVAR_MS);
    return () => {
      vigente = false;
      clearInterval(reloj);
      invocar("sync:bloqueo", { modulo, accion: "liberar" }).catch(() => {});
    };
  }, [modulo, nube]);
  return por;
}
