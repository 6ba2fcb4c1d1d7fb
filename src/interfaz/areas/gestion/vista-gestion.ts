// El documento de gestión de la obra abierta, tal como lo dio el proceso principal la última vez.
import { mensajeDe } from "@marevia/shared/base/errores";
import { useCallback, useEffect, useState } from "react";
import type { Respuestas } from "../../../respuestas";
import { useEstado } from "../../nucleo/estado";
import { escuchar, invocar } from "../../nucleo/puente";
import { recuerdoDeObra } from "../../nucleo/recuerdo";
import { crearLector } from "./lector";

export type VistaGestion = Respuestas["gestion:operar"];

/** Volver a una pantalla de gestión la muestra al instante, mientras se lee de nuevo. */
const ultima = recuerdoDeObra<{ vista: VistaGestion | null }>(() => ({ vista: null }));

/** La del último documento recibido, aunque todavía no se haya dibujado. */
export const gestionVigente = (): VistaGestion["gestion"] => ultima().vista!.gestion;

interface Lectura {
  vista: VistaGestion | null;
  /** Por qué falló la última lectura. */
  error: string;
  leer: () => Promise<void>;
  /** Si se podrá registrar, sin traer de nuevo lo que ya está. */
  comprobar: () => Promise<void>;
  /** Lo que respondió una operación, que vale más que una lectura empezada antes. */
  poner: (vista: VistaGestion) => void;
}

export function useVistaGestion(): Lectura {
  const obra = useEstado(e => e.obra.obraId);
  const [vista, fijar] = useState(() => ultima().vista);
  const [error, fijarError] = useState("");
  const [{ lector, guardar }] = useState(() => {
    const guardar = (leida: VistaGestion) => {
      ultima().vista = leida;
      fijar(leida);
      fijarError("");
    };
    const fallar = (fallo: unknown) => fijarError(mensajeDe(fallo));
    return {
      guardar,
      lector: crearLector(() => invocar("gestion:leer") as Promise<VistaGestion>, guardar, fallar),
    };
  });

  // biome-ignore lint/correctness/useExhaustiveDependencies: otra obra es otro documento.
  useEffect(() => {
    fijar(ultima().vista);
    void lector.pedir();
    const dejarDeEscuchar = escuchar("obra:cambio", ({ abierta }) => {
      if (abierta) void lector.pedir();
    });
    return () => {
      dejarDeEscuchar();
      lector.terminar();
    };
  }, [obra, lector]);

  const poner = useCallback(
    (nueva: VistaGestion) => {
      lector.adelantar();
      guardar(nueva);
    },
    [lector, guardar],
  );
  const comprobar = useCallback(async () => {
    const { revision } = gestionVigente();
    const leida = await invocar("gestion:leer", { revision }).catch(() => null);
    if (leida && "gestion" in leida) return lector.pedir();
    if (leida) fijar(antes => antes && (antes.aviso === leida.aviso ? antes : { ...antes, ...leida }));
  }, [lector]);
  return { vista, error, leer: lector.pedir, comprobar, poner };
}
