// Toda pregunta al usuario pasa por aquí: una a la vez, y quien pregunta espera la respuesta.

import type { CanalInvoke } from "@marevia/shared/programa/ipc";
import { type ReactNode, useEffect, useId, useRef } from "react";
import type { Respuestas } from "../../respuestas";
import { mostrarAviso } from "../nucleo/avisos";
import { accionesPara } from "../nucleo/lugares";
import { invocarConAviso } from "../nucleo/peticiones";
import type { CanalConRespuesta, OtroCanal } from "../nucleo/puente";
import { guardarViendo, versionVista } from "../nucleo/reemplazo";
import { crearSenal } from "../nucleo/senal";
import { Boton } from "./Boton";
import {
  type CampoDialogo,
  type ErroresDialogo,
  FormularioDialogo,
  type ValoresDialogo,
} from "./FormularioDialogo";
import { useFocoModal } from "./foco";

export type { CampoDialogo, ErroresDialogo, ValoresDialogo } from "./FormularioDialogo";

export interface BotonDialogo<T = unknown> {
  texto: string;
  valor: T;
  variante?: "primario" | "peligro";
  /** `dlg-aceptar` es el de la acción principal. */
  id?: string;
}

interface Dialogo {
  n: number;
  titulo: string;
  contenido: ReactNode;
  botones: readonly BotonDialogo[];
  ancho: boolean;
  resolver: (valor: unknown) => void;
}

let cuenta = 0;
const actual = crearSenal<Dialogo | null>(null);

function responder(dialogo: Dialogo, valor: unknown) {
  if (actual.leer() === dialogo) actual.fijar(null);
  dialogo.resolver(valor);
}

/** Da el valor del botón elegido, o null si se canceló. Una pregunta nueva cancela a la que estaba. */
export function abrirDialogo<T = unknown>(
  titulo: string,
  contenido: ReactNode,
  botones: readonly BotonDialogo<T>[],
  ancho = false,
): Promise<T | null> {
  return new Promise(resolve => {
    const anterior = actual.leer();
    actual.fijar({
      n: ++cuenta,
      titulo,
      contenido,
      botones,
      ancho,
      resolver: valor => resolve(valor as T | null),
    });
    anterior?.resolver(null);
  });
}

const CANCELAR: BotonDialogo<boolean> = { texto: "Cancelar", valor: false };
const aceptar = (texto: string, variante: "primario" | "peligro" = "primario"): BotonDialogo<boolean> => ({
  texto,
  valor: true,
  variante,
  id: "dlg-aceptar",
});

export const pedirConfirmacion = async (
  titulo: string,
  texto: ReactNode,
  rotulo = "Aceptar",
  peligro = false,
): Promise<boolean> =>
  (await abrirDialogo(titulo, texto, [CANCELAR, aceptar(rotulo, peligro ? "peligro" : "primario")])) === true;

/** Si el texto nombra dónde se sigue, ofrece ir ahí. */
export async function mostrarInformacion(titulo: string, texto: ReactNode): Promise<void> {
  const acciones = typeof texto === "string" ? accionesPara(texto) : [];
  const ir = acciones.map(({ rotulo, hacer }) => ({ texto: rotulo, valor: hacer }));
  (await abrirDialogo(titulo, texto, [...ir, { ...aceptar("Entendido"), valor: null }]))?.();
}

/** Solo lo que se cambió: lo demás pudo escribirlo otra persona con la ventana abierta. */
export const loCambiado = (campos: readonly CampoDialogo[], valores: ValoresDialogo): ValoresDialogo =>
  Object.fromEntries(
    campos.flatMap(({ clave, valor = "" }) =>
      valores[clave] === valor ? [] : [[clave, valores[clave] ?? ""]],
    ),
  );

/** Con la pregunta abierta pudo llegar lo de otra persona: se elimina viendo lo que se veía al preguntar. */
export async function eliminarSiConfirma(
  titulo: string,
  pregunta: string,
  eliminar: () => Promise<unknown>,
): Promise<void> {
  const vista = versionVista();
  if (await pedirConfirmacion(titulo, pregunta, "Eliminar", true)) await guardarViendo(vista, eliminar);
}

/** Pide varios datos y vuelve a preguntar, con lo escrito, hasta que `validar` no encuentre errores. */
export async function pedirDatos(
  titulo: string,
  campos: readonly CampoDialogo[],
  rotulo = "Aceptar",
  explicacion?: ReactNode,
  dosColumnas = false,
  validar?: (valores: ValoresDialogo) => ErroresDialogo,
): Promise<ValoresDialogo | null> {
  const valores: ValoresDialogo = {};
  for (const { clave, valor, opciones } of campos) valores[clave] = valor ?? opciones?.[0]?.[0] ?? "";
  let errores: [string, string][] = [];
  for (;;) {
    const formulario = (
      <FormularioDialogo
        campos={campos}
        valores={valores}
        errores={errores}
        explicacion={explicacion}
        dosColumnas={dosColumnas}
      />
    );
    if ((await abrirDialogo(titulo, formulario, [CANCELAR, aceptar(rotulo)])) !== true) return null;
    errores = Object.entries(validar?.(valores) ?? {}).filter((par): par is [string, string] =>
      Boolean(par[1]),
    );
    if (errores.length === 0) return valores;
  }
}

export interface RespuestaOperacion {
  ok?: boolean;
  /** Lo que el usuario debe consentir para seguir. */
  confirmar?: string;
  /** Distingue dos preguntas que se leen igual. */
  deQue?: string;
  mensaje?: string;
}

type RespuestaDe<C extends CanalInvoke> = C extends CanalConRespuesta ? Respuestas[C] : RespuestaOperacion;

interface OpcionesOperacion {
  /** Campos de la respuesta que vuelven con el consentimiento. */
  devolver?: readonly string[];
}

export const PREGUNTA_CAMBIADA =
  "No se hizo todavía: con esta ventana abierta cambió la obra. Revise otra vez lo que se hará.";

/** Lo pedido que aún no termina: un doble clic no lo hace dos veces. */
const enCurso = new Set<string>();

/** Corre una operación que puede pedir permiso; null si falló o no se consintió. */
export async function operarConPermiso<C extends CanalInvoke>(
  canal: C,
  datos: object,
  titulo: string,
  boton = "Continuar",
  { devolver = [] }: OpcionesOperacion = {},
): Promise<RespuestaDe<C> | null> {
  const operar = (pedidos: object) => invocarConAviso(canal as OtroCanal, pedidos) as Promise<RespuestaDe<C>>;
  const pedido = `${canal} ${JSON.stringify(datos)}`;
  if (enCurso.has(pedido)) return null;
  enCurso.add(pedido);
  try {
    let pedidos = datos;
    let aceptada = "";
    for (;;) {
      const respuesta = await operar(pedidos);
      const { ok, confirmar, deQue = "" } = (respuesta ?? {}) as RespuestaOperacion;
      if (ok !== false || !confirmar) return respuesta;
      // Con la pregunta abierta pudo llegar lo de otra persona: se hace lo que se leyó, o se lee lo nuevo.
      const pedida = confirmar + deQue;
      if (pedida === aceptada) return await operar({ ...pedidos, confirmado: true });
      const pregunta = aceptada ? `${PREGUNTA_CAMBIADA}\n\n${confirmar}` : confirmar;
      if (!(await pedirConfirmacion(titulo, pregunta, boton))) return null;
      aceptada = pedida;
      const devueltos = Object.entries(respuesta as object).filter(([campo]) => devolver.includes(campo));
      pedidos = { ...datos, ...Object.fromEntries(devueltos) };
    }
  } finally {
    enCurso.delete(pedido);
  }
}

/** Con el camino a donde se sigue. */
function avisarTermino(mensaje: string): void {
  const [texto = "", ...resto] = mensaje.split("\n\n");
  mostrarAviso("ok", texto, resto.join("\n") || undefined, {
    accion: accionesPara(mensaje),
  });
}

/** Además dice cómo terminó. */
export async function operarConConfirmacion<C extends CanalInvoke>(
  canal: C,
  datos: object,
  titulo: string,
  boton?: string,
  opciones?: OpcionesOperacion,
): Promise<RespuestaDe<C> | null> {
  const respuesta = await operarConPermiso(canal, datos, titulo, boton, opciones);
  const { mensaje } = (respuesta ?? {}) as RespuestaOperacion;
  if (mensaje) avisarTermino(mensaje);
  return respuesta;
}

const FOCO_INICIAL = ["[data-autofoco]", "input, textarea, select", ".btn.primario"];

function CajaDialogo({ dialogo }: { dialogo: Dialogo }) {
  const { titulo, contenido, botones, ancho } = dialogo;
  const idTitulo = useId();
  const caja = useRef<HTMLDivElement>(null);
  useFocoModal(caja, FOCO_INICIAL);

  // En captura: Escape cierra la pregunta y nada de lo que haya debajo.
  useEffect(() => {
    const alPulsar = (evento: KeyboardEvent) => {
      if (evento.key !== "Escape" || evento.isComposing) return;
      evento.preventDefault();
      evento.stopPropagation();
      responder(dialogo, null);
    };
    window.addEventListener("keydown", alPulsar, true);
    return () => window.removeEventListener("keydown", alPulsar, true);
  }, [dialogo]);

  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: el teclado cierra con Escape.
    <div
      className="velo velo-dialogo"
      onMouseDown={evento => {
        // El segundo clic de un doble clic es del botón que abrió el cuadro.
        if (evento.target === evento.currentTarget && evento.detail < 2) responder(dialogo, null);
      }}
    >
      <div
        ref={caja}
        className={ancho ? "dialogo ancho" : "dialogo"}
        role="dialog"
        aria-modal="true"
        aria-labelledby={idTitulo}
        tabIndex={-1}
      >
        <h2 id={idTitulo}>{titulo}</h2>
        <div className="dialogo-cuerpo">{contenido}</div>
        <footer className="dialogo-pie">
          {botones.map(({ texto, valor, variante, id }) => (
            <Boton key={texto} id={id} variante={variante} onClick={() => responder(dialogo, valor)}>
              {texto}
            </Boton>
          ))}
        </footer>
      </div>
    </div>
  );
}

/** Se monta una sola vez, en la raíz de la página. */
export function VeloDialogo() {
  const dialogo = actual.useValor(d => d);
  return dialogo && <CajaDialogo key={dialogo.n} dialogo={dialogo} />;
}
