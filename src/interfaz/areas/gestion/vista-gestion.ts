// El documento de gestión de la obra abierta, tal como lo dio el proceso principal la última vez.
import { mensajeDe } from "@marevia/shared/errores";
import { useCallback, useEffect, useRef, useState } from "react";
import type { Respuestas } from "../../../main/ipc/respuestas";
import { useEstado } from "../../nucleo/estado";
import { escuchar, invocar } from "../../nucleo/puente";
import { recuerdoDeObra } from "../../nucleo/recuerdo";

export type VistaGestion = Respuestas["gestion:leer"];

/** Volver a una pantalla de gestión la muestra al instante, mientras se lee de nuevo. */
const ultima = recuerdoDeObra<{ vista: VistaGestion | null }>(() => ({ vista: null }));

interface Lectura {
  vista: VistaGestion | null;
  /** Por qué falló la última lectura. */
  error: string;
  leer: () => Promise<void>;
  /** Lo que respondió una operación, que vale más que una lectura empezada antes. */
  poner: (vista: VistaGestion) => void;
}

export function useVistaGestion(): Lectura {
  const obra = useEstado(e => e.obra.obraId);
  const [vista, fijar] = useState(() => ultima().vista);
  const [error, fijarError] = useState("");
  const turno = useRef(0);
  const leyendo = useRef<Promise<void> | null>(null);
  const falta = useRef(false);

  const poner = useCallback((nueva: VistaGestion) => {
    turno.current++;
    falta.current = leyendo.current !== null;
    ultima().vista = nueva;
    fijar(nueva);
    fijarError("");
  }, []);

  // Una obra con años de registros pesa: nunca hay más de una lectura en marcha y otra en espera.
  const leer = useCallback((): Promise<void> => {
    falta.current = true;
    const seguir = async () => {
      while (falta.current) {
        falta.current = false;
        const mio = ++turno.current;
        try {
          const leida = await invocar("gestion:leer");
          if (mio !== turno.current) continue;
          ultima().vista = leida;
          fijar(leida);
          fijarError("");
        } catch (fallo) {
          if (mio === turno.current) fijarError(mensajeDe(fallo));
        }
      }
      leyendo.current = null;
    };
    leyendo.current ??= seguir();
    return leyendo.current;
  }, []);

  // biome-ignore lint/correctness/useExhaustiveDependencies: otra obra es otro documento.
  useEffect(() => {
    fijar(ultima().vista);
    void leer();
    const terminar = escuchar("obra:cambio", ({ abierta }) => {
      if (abierta) void leer();
    });
    return () => {
      turno.current++;
      falta.current = false;
      terminar();
    };
  }, [obra, leer]);

  return { vista, error, leer, poner };
}
