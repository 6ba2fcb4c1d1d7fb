// Lo que se ha preguntado y respondido en esta obra. Dura lo que la página, se vea o no el panel.

import { mensajeDe } from "@marevia/shared/base/errores";
import type { CuotaIa, PropuestaIa } from "@marevia/shared/programa/ia";
import { mostrarAviso } from "../nucleo/avisos";
import { leerEstado } from "../nucleo/estado";
import { vaciarConAviso } from "../nucleo/peticiones";
import { escuchar, invocar } from "../nucleo/puente";
import { crearSenal } from "../nucleo/senal";
import { TAREA_DE_SUGERENCIA, TEXTO_HERRAMIENTA } from "../textos/ia";

interface Dicho {
  n: number;
  rol: "usuario" | "asistente" | "fallo";
  texto: string;
  propuesta?: PropuestaIa | null;
  /** Qué se hizo con la propuesta. */
  decidido?: string;
}

interface Conversacion {
  obraId: string | undefined;
  dichos: readonly Dicho[];
  /** Lo que el asistente hace ahora; null si espera. */
  haciendo: string | null;
  cuota: CuotaIa | null;
}

const VACIA: Conversacion = { obraId: undefined, dichos: [], haciendo: null, cuota: null };
const senal = crearSenal<Conversacion>(VACIA);
export const useConversacion = senal.useValor;

const cambiar = (cambio: Partial<Conversacion>) => senal.fijar({ ...senal.leer(), ...cambio });
export const fijarCuota = (cuota: CuotaIa | null) => cuota && cambiar({ cuota });

let cuenta = 0;
const decir = (dicho: Omit<Dicho, "n">) =>
  cambiar({ dichos: [...senal.leer().dichos, { ...dicho, n: ++cuenta }] });

/** Lo que se hizo con una propuesta queda dicho junto a ella. */
export const decidir = (propuesta: PropuestaIa, decidido: string) =>
  cambiar({
    dichos: senal
      .leer()
      .dichos.map(dicho => (dicho.propuesta === propuesta ? { ...dicho, decidido } : dicho)),
  });

/** Otra obra empieza de cero. */
export function entrarEnObra(obraId: string | undefined): void {
  if (senal.leer().obraId !== obraId) senal.fijar({ ...VACIA, cuota: senal.leer().cuota, obraId });
}

export const empezarDeNuevo = () => cambiar({ dichos: [] });

/** Dónde se preguntó: la respuesta solo sirve ahí. */
const lugar = () => {
  const { obra, pantalla } = leerEstado();
  return `${obra.obraId} ${pantalla}`;
};

export async function preguntar(texto: string, modulo: string, tarea?: string): Promise<void> {
  if (!texto.trim()) return;
  if (senal.leer().haciendo !== null) {
    mostrarAviso(
      "info",
      "El asistente está respondiendo otra pregunta. Espere a que termine y pídalo de nuevo.",
    );
    return;
  }
  const desde = lugar();
  const { obraId } = senal.leer();
  decir({ rol: "usuario", texto });
  cambiar({ haciendo: "Pensando…" });
  const dejarDeOir = escuchar("ia:delta", datos => {
    const { nombre } = datos as { nombre: string };
    cambiar({ haciendo: TEXTO_HERRAMIENTA[nombre] ?? "Consultando la obra…" });
  });
  try {
    // Las cifras que lea tienen que incluir lo que se está escribiendo.
    if (!(await vaciarConAviso())) throw new Error("Corrija primero lo que está escribiendo en la pantalla.");
    if (lugar() !== desde) {
      throw new Error("Cambió el contexto. Vuelva a consultar desde la pantalla deseada.");
    }
    const mensajes = senal.leer().dichos.filter(({ rol }) => rol !== "fallo");
    const respuesta = await invocar("ia:chat", {
      mensajes: mensajes.map(dicho => ({ rol: dicho.rol, texto: dicho.texto })),
      modulo,
      tarea: tarea ?? TAREA_DE_SUGERENCIA[texto] ?? (modulo === "ayuda" ? "ayuda" : "asistente"),
    });
    if (senal.leer().obraId !== obraId) return;
    decir({ rol: "asistente", texto: respuesta.texto, propuesta: respuesta.propuesta });
    fijarCuota(respuesta.cuota);
  } catch (error) {
    if (senal.leer().obraId === obraId) decir({ rol: "fallo", texto: mensajeDe(error) });
  } finally {
    dejarDeOir();
    cambiar({ haciendo: null });
  }
}
