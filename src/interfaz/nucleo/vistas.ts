// Vistas calculadas: se piden una vez y llegan solas tras cada recálculo.

import { mensajeDe } from "@marevia/shared/base/errores";
import type { NombreVista, RespuestaVista } from "@marevia/shared/programa/ipc";
import { startTransition, useCallback, useEffect, useState } from "react";
import { flushSync } from "react-dom";
import type { Vistas } from "../../respuestas";
import { type CabeceraPeriodos, fijarCabecera, useEstado } from "./estado";
import { vaciarPendientes } from "./pendientes";
import { escuchar, invocar } from "./puente";
import { verVersion } from "./reemplazo";

type Datos = Record<string, unknown>;
type Oyente = (datos: Datos) => void;

/** Quién muestra cada vista, por la clave que dio el proceso principal. */
export const OYENTES_VISTA = new Map<string, Set<Oyente>>();

// Suscripciones vivas por petición, hayan recibido respuesta o no. Cerrar una vista que otra
// suscripción acaba de pedir la dejaría en pantalla sin actualizarse nunca más.
const vivas = new Map<string, number>();

let escuchando = false;
let recalculo = 0;

/** Cuándo llegó el último recálculo, aunque no trajera cambios. */
export const ultimoRecalculo = (): number => recalculo;

/** Atiende los recálculos; la primera llamada basta para toda la página. */
export function suscribirCalculo(): void {
  if (escuchando) return;
  escuchando = true;
  escuchar("calc:listo", ({ vistas, version }) => {
    recalculo = Date.now();
    verVersion(version);
    // Enseguida: a la espera de su turno, lo que depende de la celda perdería un cuadro.
    flushSync(() => {
      for (const [clave, datos] of Object.entries(vistas)) {
        for (const oyente of OYENTES_VISTA.get(clave) ?? []) oyente(datos);
      }
    });
  });
}

const cerrarVista = (clave: string) => {
  invocar("calc:cerrarVista", { clave }).catch(() => {});
};

export interface Receptor {
  datos(datos: Datos): void;
  error(mensaje: string): void;
}

/** Pide una vista y la mantiene al día hasta que se llame a la función devuelta. */
export function abrirVista(vista: NombreVista, textoParams: string, receptor: Receptor): () => void {
  suscribirCalculo();
  const peticion = `${vista}:${textoParams}`;
  vivas.set(peticion, (vivas.get(peticion) ?? 0) + 1);
  let viva = true;
  let clave: string | null = null;

  const oyente: Oyente = datos => {
    if (typeof datos._error === "string") receptor.error(datos._error);
    else receptor.datos(datos);
  };

  invocar<RespuestaVista>("calc:vista", { vista, params: JSON.parse(textoParams) }).then(
    respuesta => {
      if (!viva) {
        if (!vivas.has(peticion)) cerrarVista(respuesta.clave);
        return;
      }
      clave = respuesta.clave;
      const oyentes = OYENTES_VISTA.get(clave) ?? new Set();
      OYENTES_VISTA.set(clave, oyentes.add(oyente));
      // Lo que se acaba de editar se pinta antes que un panel que recién se abre.
      startTransition(() => receptor.datos(respuesta.datos));
    },
    error => {
      if (viva) receptor.error(mensajeDe(error));
    },
  );

  return () => {
    viva = false;
    const quedan = (vivas.get(peticion) ?? 1) - 1;
    if (quedan > 0) vivas.set(peticion, quedan);
    else vivas.delete(peticion);
    if (clave === null) return;
    const oyentes = OYENTES_VISTA.get(clave);
    oyentes?.delete(oyente);
    if (oyentes?.size === 0) OYENTES_VISTA.delete(clave);
    if (quedan <= 0) cerrarVista(clave);
  };
}

/** Una vista al día con lo último que se escribió, sin mantenerla. */
export async function leerVista<N extends NombreVista>(vista: N, params: object = {}): Promise<Vistas[N]> {
  await vaciarPendientes();
  return new Promise((resolver, rechazar) => {
    const cerrar = abrirVista(vista, JSON.stringify(params), {
      datos(datos) {
        cerrar();
        resolver(datos as Vistas[N]);
      },
      error(mensaje) {
        cerrar();
        rechazar(new Error(mensaje));
      },
    });
  });
}

interface VistaUsada<D> {
  /** Null hasta la primera respuesta y mientras no haya obra; un fallo conserva los últimos. */
  datos: D | null;
  error: string | null;
  recargar: () => void;
}

export function useVista<N extends NombreVista>(vista: N, params: object = {}): VistaUsada<Vistas[N]> {
  type D = Vistas[N];
  const abierta = useEstado(({ obra }) => obra.abierta);
  const obraId = useEstado(({ obra }) => obra.obraId);
  const textoParams = JSON.stringify(params);
  const [vuelta, fijarVuelta] = useState(0);
  const [recibido, fijarRecibido] = useState<{ datos: D | null; error: string | null }>({
    datos: null,
    error: null,
  });

  // biome-ignore lint/correctness/useExhaustiveDependencies: otra obra o `recargar` piden la vista de nuevo.
  useEffect(() => {
    if (!abierta) {
      fijarRecibido(({ error }) => ({ datos: null, error }));
      return;
    }
    return abrirVista(vista, textoParams, {
      datos: datos => fijarRecibido({ datos: datos as D, error: null }),
      error: error => fijarRecibido(({ datos }) => ({ datos, error })),
    });
  }, [vista, textoParams, abierta, obraId, vuelta]);

  return { ...recibido, recargar: useCallback(() => fijarVuelta(n => n + 1), []) };
}

/** Lleva a la regla de períodos la cabecera de la vista y la devuelve. */
export function useCabeceraVista<C extends CabeceraPeriodos>(
  datos: { readonly _cab?: C } | null | undefined,
): C | null {
  const cabecera = datos?._cab ?? null;
  useEffect(() => fijarCabecera(cabecera), [cabecera]);
  return cabecera;
}
