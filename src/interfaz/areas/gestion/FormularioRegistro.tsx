import type { DocumentoGestion } from "@marevia/shared/gestion/modelo";
import { type FormEvent, useId, useMemo, useRef, useState } from "react";
import { Boton } from "../../kit/Boton";
import { Modal } from "../../kit/Modal";
import {
  type CampoRegistro,
  type ValoresRegistro,
  validarFormularioRegistro,
  valoresIniciales,
} from "./campos";
import type { PedidoEditor } from "./gestion";
import { type Opcion, opcionesDe } from "./rotulos";

const MAX_TEXTO = 500;

interface PropsCampo {
  g: DocumentoGestion;
  campo: CampoRegistro;
  valor: unknown;
  alCambiar: (valor: unknown) => void;
}

function opcionesCampo(
  g: DocumentoGestion,
  { opciones, ref, op }: CampoRegistro,
): readonly Opcion[] | undefined {
  return opciones ?? (ref ? opcionesDe(g, ref) : op?.map(texto => ({ v: texto, l: texto })));
}

function Campo({ g, campo, valor, alCambiar }: PropsCampo) {
  const { k, l, t = "text", opcional, valor: marcado } = campo;
  const id = useId();
  const opciones = useMemo(() => opcionesCampo(g, campo), [g, campo]);
  const texto = String(valor ?? "");
  if (t === "checkbox") {
    return (
      <label className="marca-casilla ancho">
        <input
          type="checkbox"
          checked={valor === marcado}
          onChange={({ target }) => alCambiar(target.checked ? marcado : "")}
        />
        {l}
      </label>
    );
  }
  const comunes = { id, name: k, value: texto, "aria-required": !opcional };
  return (
    <div className={t === "textarea" ? "campo ancho" : "campo"}>
      <label htmlFor={id}>
        {l}
        {opcional && !l.endsWith("(opcional)") && <span className="campo-marca"> · opcional</span>}
      </label>
      {opciones ? (
        <select {...comunes} onChange={({ target }) => alCambiar(target.value)}>
          <option value="">{campo.opciones && opcional ? "— Ninguno —" : "Seleccionar…"}</option>
          {opciones.map(opcion => (
            <option key={opcion.v} value={opcion.v}>
              {opcion.l}
            </option>
          ))}
        </select>
      ) : t === "textarea" ? (
        <textarea
          {...comunes}
          rows={3}
          maxLength={MAX_TEXTO}
          onChange={({ target }) => alCambiar(target.value)}
        />
      ) : t === "number" ? (
        <input
          {...comunes}
          type="number"
          className="num"
          min={0}
          step="any"
          onFocus={({ target }) => target.select()}
          onChange={({ target }) => alCambiar(target.value === "" ? "" : Number(target.value))}
        />
      ) : (
        <input
          {...comunes}
          type={t}
          maxLength={t === "text" ? MAX_TEXTO : undefined}
          onChange={({ target }) => alCambiar(target.value)}
        />
      )}
    </div>
  );
}

interface PropsFormulario {
  pedido: PedidoEditor;
  g: DocumentoGestion;
  hoy: string;
  inicioObra: string;
  ocupado: boolean;
  /** Por qué no se pudo guardar. */
  error: string;
  cerrar: () => void;
  guardar: (valores: ValoresRegistro) => Promise<unknown>;
}

export function FormularioRegistro(props: PropsFormulario) {
  const { pedido, g, hoy, inicioObra, ocupado, error, cerrar, guardar } = props;
  const { titulo, campos, nota } = pedido;
  const [valores, fijarValores] = useState(() => valoresIniciales(pedido, { hoy, inicioObra }));
  const [problema, fijarProblema] = useState("");
  const enviando = useRef(false);
  const idFormulario = useId();

  const enviar = async (evento: FormEvent) => {
    evento.preventDefault();
    if (enviando.current || ocupado) return;
    const mensaje = validarFormularioRegistro(campos, valores);
    fijarProblema(mensaje);
    if (mensaje) return;
    enviando.current = true;
    try {
      await guardar(valores);
    } finally {
      enviando.current = false;
    }
  };
  const alerta = problema || error;
  return (
    <Modal
      titulo={titulo}
      cerrarRotulo="Cerrar formulario"
      className="ges-formulario"
      alCerrar={() => {
        if (!ocupado) cerrar();
      }}
      pie={
        <>
          <span className="ges-pie-nota">Los datos se validan antes de confirmarse.</span>
          <Boton disabled={ocupado} onClick={cerrar}>
            Cancelar
          </Boton>
          <button type="submit" form={idFormulario} className="btn primario" disabled={ocupado}>
            {ocupado ? "Validando…" : "Guardar registro"}
          </button>
        </>
      }
    >
      {nota && <p className="dlg-explicacion">{nota}</p>}
      {alerta && (
        <p className="dlg-errores" role="alert">
          {alerta}
        </p>
      )}
      <form id={idFormulario} className="campos dos-columnas" noValidate onSubmit={enviar}>
        {campos.map(campo => (
          <Campo
            key={campo.k}
            g={g}
            campo={campo}
            valor={valores[campo.k]}
            alCambiar={valor => {
              fijarValores(antes => ({ ...antes, [campo.k]: valor }));
              fijarProblema("");
            }}
          />
        ))}
      </form>
    </Modal>
  );
}
