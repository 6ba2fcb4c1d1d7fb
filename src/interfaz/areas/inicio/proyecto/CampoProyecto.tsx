// Un parámetro de la obra: se guarda solo al terminar de escribirlo, junto con los que dependen de él.

import type { DefCampo } from "@marevia/shared/catalogo";
import { esNumeroFinito } from "@marevia/shared/texto/valor-motivo";
import { validarEntrada } from "@marevia/shared/texto/valores";
import { type KeyboardEvent, useEffect, useState } from "react";
import { mostrarAviso } from "../../../nucleo/avisos";
import { useBorrador } from "../../../nucleo/borrador";
import { useEstado } from "../../../nucleo/estado";
import { formatoNumero, partesMensaje, porCien, textoNoGuardado } from "../../../nucleo/formato";
import { mismoValor } from "../../../nucleo/pendientes";
import { guardarEnTabla } from "../../../nucleo/peticiones";
import { camposDerivados, textoValorCampo } from "../../../textos/proyecto";
import { confirmarMoneda } from "./moneda";
import { ayudaDe } from "./reglas";
import { OBLIGATORIOS, rotuloCampo, rotuloOpcion } from "./rotulos";

export interface PropsCampoProyecto {
  f: DefCampo;
  valor: unknown;
  obra: Readonly<Record<string, unknown>>;
  editable: boolean;
  /** Hay algún período cerrado. */
  cerrados?: boolean;
  modoIntl?: boolean;
  /** Por qué no se escribe aquí; ocupa el lugar de la ayuda. */
  motivo?: string | null;
}

export const idCampo = (clave: string): string => `pr-${clave}`;

const NUMERICOS: ReadonlySet<string> = new Set(["num", "int", "pct"]);
/** Textos largos: dos columnas del formulario. */
const ANCHOS: ReadonlySet<string> = new Set([
  "nombre",
  "ubic",
  "consorcio",
  "dias_no_habiles",
  "int_factores",
]);

export function CampoProyecto(props: PropsCampoProyecto) {
  const { f, valor, obra, editable, cerrados = false, modoIntl = false, motivo } = props;
  const { key, kind, label, opciones } = f;
  const obraId = useEstado(e => e.obra.obraId);
  const [mensaje, fijarMensaje] = useState("");
  const id = idCampo(key);
  const mostrado = textoValorCampo(f, valor);

  const rechazar = (porque: string) => {
    fijarMensaje(porque);
    // Al cambiar de pantalla con un dato mal escrito, el campo puede haber quedado lejos.
    document.getElementById(id)?.closest(".campo")?.scrollIntoView({ block: "nearest" });
    return false;
  };

  const guardar = async (texto: string, guardado: string) => {
    const resultado = validarEntrada(f, texto);
    if (!resultado.ok) {
      const { principal } = partesMensaje(resultado);
      // Un filtro u otra pantalla ya quitaron el campo: lo escrito se pierde, pero no en silencio.
      if (!document.getElementById(id)) {
        mostrarAviso("aviso", textoNoGuardado(label, principal));
      }
      return rechazar(principal);
    }
    if (guardado === mostrado && mismoValor(resultado.valor, valor)) return true;
    const fila = {
      id: "proyecto",
      [key]: resultado.valor,
      ...camposDerivados(key, resultado.valor, cerrados),
    };
    return (
      (await guardarEnTabla("proyecto", [fila], `Proyecto: ${label}`)) ||
      rechazar("No se guardó. Su valor sigue aquí; corrija el dato o vuelva a intentarlo.")
    );
  };

  const { local, cambiar, descartar, vaciar, estado, ref } = useBorrador(
    mostrado,
    guardar,
    null,
    `${obraId}:${key}`,
  );
  const error = estado === "error" ? mensaje : "";
  // Lo que otro campo llenó en este, cuando el cursor ya estaba aquí, se reemplaza al teclear.
  // biome-ignore lint/correctness/useExhaustiveDependencies: solo al llegar un valor de la obra.
  useEffect(() => {
    const campo = document.activeElement;
    if (estado === "listo" && campo instanceof HTMLInputElement && campo.id === id) campo.select();
  }, [local]);

  const alPulsar = (evento: KeyboardEvent) => {
    if (evento.nativeEvent.isComposing) return;
    if (evento.key === "Enter") vaciar();
    else if (evento.key === "Escape") descartar();
  };

  const comunes = {
    ref,
    id,
    // Una tasa calculada se lee como en las demás pantallas; la que se escribe, con todas sus cifras.
    value: !editable && kind === "pct" && esNumeroFinito(valor) ? formatoNumero(porCien(valor)) : local,
    disabled: !editable,
    "aria-invalid": error ? true : undefined,
    "aria-describedby": `${id}-ayuda`,
    onKeyDown: alPulsar,
  };
  return (
    <div className={ANCHOS.has(key) ? "campo doble" : "campo"}>
      <label htmlFor={id}>
        {rotuloCampo(f, modoIntl)}
        {OBLIGATORIOS.has(key) && <span className="campo-marca"> Obligatorio</span>}
      </label>
      {kind === "list" ? (
        <select
          {...comunes}
          onChange={async ({ target: { value } }) => {
            if (key === "moneda" && !(await confirmarMoneda(obra, value))) return;
            cambiar(value);
            vaciar();
          }}
        >
          <option value="">—</option>
          {opciones?.map(opcion => (
            <option key={opcion} value={opcion}>
              {rotuloOpcion(key, opcion, obra, modoIntl)}
            </option>
          ))}
        </select>
      ) : (
        <span className="con-unidad" data-unidad={kind === "pct" ? "%" : undefined}>
          <input
            {...comunes}
            type="text"
            autoComplete="off"
            className={NUMERICOS.has(kind) ? "num" : undefined}
            inputMode={NUMERICOS.has(kind) ? "decimal" : undefined}
            placeholder={kind === "date" ? "dd/mm/aaaa" : undefined}
            onChange={evento => cambiar(evento.target.value)}
            onBlur={({ currentTarget, relatedTarget }) => {
              // Otro intento quitaría «Volver al valor guardado» justo cuando recibe el foco.
              if (!currentTarget.closest(".campo")!.contains(relatedTarget)) vaciar();
            }}
          />
        </span>
      )}
      <p className="campo-ayuda" id={`${id}-ayuda`}>
        {motivo ?? ayudaDe(key, modoIntl)}
      </p>
      {error && (
        <p className="campo-error" role="alert">
          {error}{" "}
          <button
            type="button"
            className="enlace"
            onClick={() => {
              descartar();
              document.getElementById(id)?.focus();
            }}
          >
            Volver al valor guardado
          </button>
        </p>
      )}
    </div>
  );
}
