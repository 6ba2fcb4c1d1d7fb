// Lo que una ventana pide al programa: mientras se espera y si falló, lo dice ella misma.
import { mensajeDe } from "@marevia/shared/base/errores";
import { useCallback, useState } from "react";

export function usePedido() {
  const [ocupado, ocupar] = useState(false);
  const [error, fijarError] = useState("");
  const pedir = useCallback(async (hacer: () => Promise<unknown>) => {
    fijarError("");
    ocupar(true);
    try {
      await hacer();
    } catch (fallo) {
      fijarError(mensajeDe(fallo));
    } finally {
      ocupar(false);
    }
  }, []);
  return { ocupado, error, fijarError, pedir };
}
