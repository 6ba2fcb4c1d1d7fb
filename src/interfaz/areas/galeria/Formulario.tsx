// La ventana con que se editan los datos de las fotos, y la pregunta antes de descartar cambios sin guardar.
import { mensajeDe } from "@marevia/shared/base/errores";
import { type ReactNode, useState } from "react";
import { Boton } from "../../kit/Boton";
import { Modal } from "../../kit/Modal";

/** Antes de perder lo escrito o recibido. */
export function ConfirmarDescarte(props: { mensaje: string; alSeguir: () => void; alDescartar: () => void }) {
  return (
    <div className="gal-descarte" role="alert">
      <span>{props.mensaje}</span>
      <Boton onClick={props.alSeguir}>Seguir trabajando</Boton>
      <Boton variante="peligro" onClick={props.alDescartar}>
        Descartar y cerrar
      </Boton>
    </div>
  );
}

interface PropsFormulario {
  titulo: string;
  boton: string;
  /** Hay algo que guardar. */
  listo: boolean;
  /** Lo que se perdería al cerrar; vacío si nada. */
  porPerder: string;
  guardar: () => Promise<unknown>;
  alGuardar: () => unknown;
  alCerrar: () => void;
  children: (guardando: boolean) => ReactNode;
}

/** Una ventana que guarda lo escrito, o dice por qué no pudo. */
export function Formulario(props: PropsFormulario) {
  const { titulo, boton, listo, porPerder, guardar, alGuardar, alCerrar, children } = props;
  const [guardando, ocupar] = useState(false);
  const [error, fijarError] = useState("");
  const [descarta, descartar] = useState(false);
  const cerrar = () => {
    if (guardando) return;
    if (porPerder) descartar(true);
    else alCerrar();
  };
  const aceptar = async () => {
    ocupar(true);
    try {
      await guardar();
      alCerrar();
      await alGuardar();
    } catch (fallo) {
      fijarError(mensajeDe(fallo));
      ocupar(false);
    }
  };
  return (
    <Modal
      titulo={titulo}
      alCerrar={cerrar}
      className="gal-formulario"
      pie={
        <>
          <Boton disabled={guardando} onClick={cerrar}>
            Cancelar
          </Boton>
          <Boton variante="primario" disabled={!listo || guardando} onClick={aceptar}>
            {guardando ? "Guardando…" : boton}
          </Boton>
        </>
      }
    >
      {error && (
        <p className="dlg-errores" role="alert">
          {error}
        </p>
      )}
      {descarta && (
        <ConfirmarDescarte mensaje={porPerder} alSeguir={() => descartar(false)} alDescartar={alCerrar} />
      )}
      {children(guardando)}
    </Modal>
  );
}
