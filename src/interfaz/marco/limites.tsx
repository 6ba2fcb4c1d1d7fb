// Un fallo al dibujar no se lleva la ventana: se muestra, se registra y se puede seguir.

import { Component, type ErrorInfo, type ReactNode } from "react";
import { Boton } from "../kit/Boton";
import { invocar } from "../nucleo/puente";

/**
 * JavaScript can throw any value: a thrown string "x" becomes Error("x"), so the rest can rely on
 * name and message.
 */
const comoError = (fallo: unknown): Error => (fallo instanceof Error ? fallo : new Error(String(fallo)));

const resumen = ({ name, message }: Error) => `${name}: ${message}`;

/**
 * The component stack goes after the JavaScript stack in the same pila field. The catch keeps a
 * failed report from becoming an unhandled rejection on top of the error being reported.
 */
function reportarErrorPantalla(pantalla: string, error: Error, info?: ErrorInfo): void {
  const componentes = info?.componentStack ? `\n${info.componentStack}` : "";
  const informe = { pantalla, mensaje: resumen(error), pila: (error.stack ?? "") + componentes };
  invocar("app:registrarError", informe).catch(() => {});
}

/**
 * filter(Boolean) drops the parts that are null, undefined or empty, so an error without a stack,
 * or a copy made before pila is known, leaves no blank lines.
 */
const textoDetalleError = (pantalla: string, error: Error, pila?: string | null): string =>
  [`Pantalla: ${pantalla}`, resumen(error), error.stack, pila && `Componentes:${pila}`]
    .filter(Boolean)
    .join("\n");

const copiar = (texto: string) => {
  // navigator.clipboard is undefined outside a secure context; the optional chain then skips the
  // catch as well and nothing is copied. A refused write is ignored too.
  navigator.clipboard?.writeText(texto).catch(() => {});
};

interface PropsLimitePantalla {
  pantalla: string;
  volver: () => void;
  children: ReactNode;
}

/**
 * error decides what is drawn: null means the children. pila arrives later, from
 * componentDidCatch, so it can still be null once error is set.
 */
interface EstadoLimite {
  error: Error | null;
  pila: string | null;
}

/**
 * React calls getDerivedStateFromError first, to draw the panel in place of the children, and
 * componentDidCatch once that panel is committed, which is where the report is sent. Errors thrown
 * in event handlers or promises do not reach it.
 */
export class LimitePantalla extends Component<PropsLimitePantalla, EstadoLimite> {
  override state: EstadoLimite = { error: null, pila: null };

  static getDerivedStateFromError = (fallo: unknown) => ({ error: comoError(fallo) });

  override componentDidCatch(fallo: unknown, info: ErrorInfo) {
    this.setState({ pila: info.componentStack ?? null });
    reportarErrorPantalla(this.props.pantalla, comoError(fallo), info);
  }

  override render() {
    const { error, pila } = this.state;
    const { pantalla, volver, children } = this.props;
    if (!error) return children;
    return (
      <div className="error-pantalla" role="alert" data-error-pantalla={pantalla}>
        <h2>Esta pantalla tuvo un error</h2>
        <p>
          Los datos de la obra no se perdieron: lo registrado sigue en la obra. Vuelva al Panel o elija otra
          pantalla en la barra lateral. Si el error se repite, copie el detalle y envíelo con Ayuda → Enviar
          diagnóstico.
        </p>
        <pre data-error-detalle="">{resumen(error)}</pre>
        <div className="acciones">
          <Boton
            id="btn-error-volver"
            variante="primario"
            onClick={() => {
              // The error has to be cleared here: as long as it is set, this boundary goes on
              // drawing the panel, whatever volver does.
              this.setState({ error: null, pila: null });
              volver();
            }}
          >
            Volver al Panel
          </Boton>
          <Boton id="btn-error-copiar" onClick={() => copiar(textoDetalleError(pantalla, error, pila))}>
            Copiar detalle
          </Boton>
        </div>
      </div>
    );
  }
}

/**
 * Same mechanism as LimitePantalla but with no way back: error is never cleared, so the button
 * offered is a reload. It keeps no component stack in its state, so the copied detail lacks the
 * one that the report carries.
 */
export class LimiteVentana extends Component<{ children: ReactNode }, { error: Error | null }> {
  override state: { error: Error | null } = { error: null };

  static getDerivedStateFromError = (fallo: unknown) => ({ error: comoError(fallo) });

  override componentDidCatch(fallo: unknown, info: ErrorInfo) {
    reportarErrorPantalla("ventana", comoError(fallo), info);
  }

  override render() {
    const { error } = this.state;
    if (!error) return this.props.children;
    return (
      <div className="error-pantalla" role="alert" data-error-ventana="">
        <h2>La ventana tuvo un error</h2>
        <p>
          Los datos de la obra no se perdieron. Recargue la ventana para seguir trabajando; si el error se
          repite, envíe el diagnóstico desde Ayuda.
        </p>
        <pre>{resumen(error)}</pre>
        <div className="acciones">
          <Boton variante="primario" onClick={() => window.location.reload()}>
            Recargar la ventana
          </Boton>
          <Boton onClick={() => copiar(textoDetalleError("ventana", error))}>Copiar detalle</Boton>
        </div>
      </div>
    );
  }
}
