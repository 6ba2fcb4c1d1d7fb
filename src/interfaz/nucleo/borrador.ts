// Textos y datos que se guardan solos poco después de dejar de escribir.

import { useCallback, useEffect, useLayoutEffect, useState } from "react";
import { movimientosHistorial, useMovimientosHistorial } from "./historial";
import { igualJson, type PendienteEdicion, registrarPendiente } from "./pendientes";
import { guardarViendo, versionVista } from "./reemplazo";
import { crearSenal, type Senal } from "./senal";

export type EstadoGuardado = "listo" | "pendiente" | "guardando" | "error";
/**
 * `guardado`: lo último que se guardó; la vista puede traer todavía lo anterior. `alEmpezar`: lo que se veía al empezar
 * a escribir.
 */
export type GuardarBorrador<T> = (valor: T, guardado: T, alEmpezar?: T) => Promise<boolean> | boolean;

const DEMORA_MS = 900;

export class ErrorBorrador extends Error {
  constructor(
    /** Donde se escribió, si sigue en pantalla. */
    readonly campo: HTMLElement | null,
  ) {
    super("El borrador no se pudo guardar.");
  }
}

/** Un valor en edición: lo escrito se muestra siempre y nunca hay dos guardados a la vez. */
export class Borrador<T> implements PendienteEdicion {
  /** Donde se escribe. */
  campo: HTMLElement | null = null;
  readonly visto: Senal<{ valor: T; estado: EstadoGuardado }>;
  #ultimo: T;
  #recibido: T;
  /** Lo que había al empezar a escribir, y en qué versión de la obra. */
  #alEmpezar: { valor: T; version: number } | null = null;
  #historial = movimientosHistorial();
  #pendiente: { valor: T; guardar: GuardarBorrador<T> } | null = null;
  #vaciado: Promise<void> | null = null;
  #reloj: ReturnType<typeof setTimeout> | undefined;

  constructor(valor: T) {
    this.#ultimo = valor;
    this.#recibido = valor;
    this.visto = crearSenal({ valor, estado: "listo" });
  }

  #mostrar(estado: EstadoGuardado, valor = this.visto.leer().valor) {
    this.visto.fijar({ valor, estado });
  }

  /**
   * Un valor nuevo de la obra; no pisa lo que se está escribiendo. El mismo de antes es una vista atrasada,
   * salvo que se haya deshecho lo guardado: entonces no llegará otra.
   */
  recibir(valor: T): void {
    const historial = movimientosHistorial();
    if (historial === this.#historial && igualJson(valor, this.#recibido)) return;
    this.#historial = historial;
    this.#recibido = valor;
    if (this.#vaciado) return;
    this.#ultimo = valor;
    if (!this.#pendiente) this.#mostrar("listo", valor);
  }

  /** Sin demora, solo se guarda al vaciar. */
  cambiar(valor: T, guardar: GuardarBorrador<T>, demora: number | null): void {
    this.#pendiente = { valor, guardar };
    this.#alEmpezar ??= { valor: this.#ultimo, version: versionVista() };
    this.#mostrar("pendiente", valor);
    clearTimeout(this.#reloj);
    if (demora !== null) this.#reloj = setTimeout(() => void this.guardarYa(), demora);
  }

  /** Vuelve a lo guardado; lo que ya se está guardando sigue su curso. */
  descartar(): void {
    if (this.#vaciado || !this.#pendiente) return;
    clearTimeout(this.#reloj);
    this.#pendiente = null;
    this.#alEmpezar = null;
    this.#mostrar("listo", this.#ultimo);
  }

  /** Guarda lo pendiente; el resultado queda en el estado. */
  guardarYa(): Promise<void> {
    clearTimeout(this.#reloj);
    if (!this.#vaciado && this.#pendiente) {
      this.#vaciado = this.#guardar().finally(() => {
        this.#vaciado = null;
      });
    }
    return this.#vaciado ?? Promise.resolve();
  }

  async #guardar() {
    while (this.#pendiente) {
      const intento = this.#pendiente;
      this.#pendiente = null;
      if (!igualJson(intento.valor, this.#ultimo)) {
        this.#mostrar("guardando");
        let guardado = false;
        try {
          const { valor, version } = this.#alEmpezar!;
          const guardar = () => intento.guardar(intento.valor, this.#ultimo, valor);
          guardado = Boolean(await guardarViendo(version, guardar));
        } catch {
          // Quien guarda ya avisó; aquí basta con no perder el texto.
        }
        if (!guardado) {
          this.#pendiente ??= intento;
          this.#mostrar("error");
          return;
        }
        this.#ultimo = intento.valor;
      }
      this.#alEmpezar = this.#pendiente && { valor: this.#ultimo, version: versionVista() };
      this.#mostrar(this.#pendiente ? "pendiente" : "listo");
    }
  }

  hayPendiente(): boolean {
    return (
      this.#vaciado !== null || (this.#pendiente !== null && !igualJson(this.#pendiente.valor, this.#ultimo))
    );
  }

  async vaciar(): Promise<void> {
    await this.guardarYa();
    if (this.visto.leer().estado === "error") throw new ErrorBorrador(this.campo);
  }
}

interface BorradorUsado<T> {
  local: T;
  cambiar: (valor: T) => void;
  descartar: () => void;
  vaciar: () => void;
  vaciarAsync: () => Promise<void>;
  estado: EstadoGuardado;
  /** Para el campo: si no se puede guardar, se lleva a él. */
  ref: (campo: HTMLElement | null) => void;
}

/** `contexto` dice qué se edita: al cambiar, lo anterior se guarda y se empieza con el valor nuevo. */
export function useBorrador<T>(
  valor: T,
  guardar: GuardarBorrador<T>,
  demora: number | null = DEMORA_MS,
  contexto = "",
): BorradorUsado<T> {
  const [actual, fijarActual] = useState(() => ({ contexto, borrador: new Borrador(valor) }));
  let { borrador } = actual;
  if (actual.contexto !== contexto) {
    borrador = new Borrador(valor);
    fijarActual({ contexto, borrador });
  }

  const movimientos = useMovimientosHistorial();
  // biome-ignore lint/correctness/useExhaustiveDependencies: lo deshecho vuelve al valor de la obra.
  useLayoutEffect(() => borrador.recibir(valor), [borrador, valor, movimientos]);

  useEffect(() => {
    const retirar = registrarPendiente(borrador);
    return () => void borrador.guardarYa().finally(retirar);
  }, [borrador]);

  const { valor: local, estado } = borrador.visto.useValor(visto => visto);
  return {
    local,
    estado,
    cambiar: nuevo => {
      borrador.cambiar(nuevo, guardar, demora);
      // Recién abierta la pantalla, React aún no escucha al borrador, y el campo perdería la letra.
      fijarActual({ contexto, borrador });
    },
    descartar: () => borrador.descartar(),
    vaciar: useCallback(() => void borrador.guardarYa(), [borrador]),
    vaciarAsync: useCallback(() => borrador.guardarYa(), [borrador]),
    ref: useCallback(campo => void (borrador.campo = campo), [borrador]),
  };
}
