import type { DocumentoGestion } from "@marevia/shared/gestion/modelo";
import { type FormEvent, useId, useMemo, useRef, useState } from "react";
import { Boton } from "../../kit/Boton";
import { CampoCifra } from "../../kit/CampoCifra";
import { Modal } from "../../kit/Modal";
import { useDescarte } from "../../kit/useDescarte";
import { igualJson } from "../../nucleo/pendientes";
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
  /** Por qué no se puede enviar. */
  problema?: string;
  alCambiar: (valor: unknown) => void;
}

function opcionesCampo(
  g: DocumentoGestion,
  { opciones, ref, op }: CampoRegistro,
): readonly Opcion[] | undefined {
  return opciones ?? (ref ? opcionesDe(g, ref) : op?.map(texto => ({ v: texto, l: texto })));
}

function Campo({ g, campo, valor, problema, alCambiar }: PropsCampo) {
  const { k, l, t = "text", opcional, valor: marcado } = campo;
  const id = useId();
  const opciones = useMemo(() => opcionesCampo(g, campo), [g, campo]);
  const texto = String(valor ?? "");
  const marcas = {
    id,
    name: k,
    "aria-required": !opcional,
    "aria-invalid": problema ? true : undefined,
    "aria-describedby": problema && `${id}-error`,
  };
  const error = problema && (
    <p id={`${id}-error`} className="campo-error">
      {problema}
    </p>
  );
  if (t === "checkbox") {
    return (
      <label className="marca-casilla ancho">
        <input
          {...marcas}
          type="checkbox"
          checked={valor === marcado}
          onChange={({ target }) => alCambiar(target.checked ? marcado : "")}
        />
        {l}
        {error}
      </label>
    );
  }
  const comunes = { ...marcas, value: texto };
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
        <CampoCifra {...marcas} valor={valor} alCambiar={alCambiar} />
      ) : (
        <input
          {...comunes}
          type={t}
          maxLength={t === "text" ? MAX_TEXTO : undefined}
          onChange={({ target }) => alCambiar(target.value)}
        />
      )}
      {error}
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
  const [limpio] = useState(() => valoresIniciales(pedido, { hoy, inicioObra }));
  const [valores, fijarValores] = useState(limpio);
  const [problema, fijarProblema] = useState<{ k: string; mensaje: string } | null>(null);
  const enviando = useRef(false);
  const formulario = useRef<HTMLFormElement>(null);
  const idFormulario = useId();
  const { pedirCierre, pregunta } = useDescarte(valores, () => !igualJson(valores, limpio), cerrar);

  const enviar = async (evento: FormEvent) => {
    evento.preventDefault();
    if (enviando.current || ocupado) return;
    const hallado = validarFormularioRegistro(campos, valores);
    fijarProblema(hallado);
    if (hallado) return formulario.current?.querySelector<HTMLElement>(`[name="${hallado.k}"]`)?.focus();
    enviando.current = true;
    try {
      await guardar(valores);
    } finally {
      enviando.current = false;
    }
  };
  return (
    <Modal
      titulo={titulo}
      cerrarRotulo="Cerrar formulario"
      className="ges-formulario"
      alCerrar={() => {
        if (!ocupado) pedirCierre();
      }}
      pie={
        pregunta || (
          <>
            <span className="ges-pie-nota">Los datos se validan antes de confirmarse.</span>
            <Boton disabled={ocupado} onClick={pedirCierre}>
              Cancelar
            </Boton>
            <button type="submit" form={idFormulario} className="btn primario" disabled={ocupado}>
              {ocupado ? "Validando…" : "Guardar registro"}
            </button>
          </>
        )
      }
    >
      {nota && <p className="dlg-explicacion">{nota}</p>}
      {error && (
        <p className="dlg-errores" role="alert">
          {error}
        </p>
      )}
      <form ref={formulario} id={idFormulario} className="campos dos-columnas" noValidate onSubmit={enviar}>
        {campos.map(campo => (
          <Campo
            key={campo.k}
            g={g}
            campo={campo}
            valor={valores[campo.k]}
            problema={problema?.k === campo.k ? problema.mensaje : undefined}
            alCambiar={valor => {
              fijarValores(antes => ({ ...antes, [campo.k]: valor }));
              fijarProblema(null);
            }}
          />
        ))}
      </form>
    </Modal>
  );
}
