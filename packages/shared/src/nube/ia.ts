// Una pregunta al asistente: el modelo está en el servidor, y sus herramientas corren en este equipo.
import { esRegistro, soloTexto } from "../base/leer";
import type { NubeClient } from "./cliente";

export interface Llamada {
  id: string;
  nombre: string;
  datos: Readonly<Record<string, unknown>>;
}

export type Mensaje =
  | { rol: "usuario"; texto: string }
  | { rol: "asistente"; texto: string; llamadas?: readonly Llamada[] }
  | { rol: "herramienta"; id: string; contenido: unknown };

export interface HerramientaOfrecida {
  nombre: string;
  descripcion: string;
  /** JSON Schema. */
  parametros: object;
}

export interface PedidoTurno {
  tarea: string;
  modulo: string;
  contexto: Readonly<Record<string, unknown>>;
  mensajes: readonly Mensaje[];
  herramientas: readonly HerramientaOfrecida[];
}

export interface SeccionInformeIa {
  titulo: string;
  parrafos: readonly string[];
}

export interface CuotaIa {
  restantes: number;
  limite: number;
}

export interface RespuestaTurno {
  texto: string;
  llamadas: readonly Llamada[];
  /** Las secciones de un informe, si la tarea las pide. */
  informe: readonly SeccionInformeIa[] | null;
  /** El modelo no llegó a terminar. */
  incompleta: boolean;
  cuota: CuotaIa | null;
}

const VUELTAS = 8;

export class AiClient {
  constructor(
    private readonly nube: Pick<NubeClient, "post">,
    /** Da el contenido que recibe el modelo; un fallo suyo es parte de la conversación. */
    private readonly ejecutar: (llamada: Llamada) => unknown,
  ) {}

  /** Corre las herramientas que el modelo pida hasta que conteste, ocho vueltas como mucho. */
  async turno(pedido: PedidoTurno): Promise<RespuestaTurno> {
    const mensajes = [...pedido.mensajes];
    for (let vuelta = 1; ; vuelta++) {
      const respuesta = leerRespuesta(await this.nube.post("/api/v1/ia/turno", { ...pedido, mensajes }));
      const { texto, llamadas } = respuesta;
      if (llamadas.length === 0) return respuesta;
      if (vuelta === VUELTAS) return { ...respuesta, incompleta: true };
      mensajes.push({ rol: "asistente", texto, llamadas });
      for (const llamada of llamadas) {
        mensajes.push({ rol: "herramienta", id: llamada.id, contenido: await this.ejecutar(llamada) });
      }
    }
  }
}

function leerRespuesta(datos: Readonly<Record<string, unknown>>): RespuestaTurno {
  const { texto, llamadas, informe, incompleta, cuota } = datos;
  return {
    texto: soloTexto(texto),
    llamadas: lista(llamadas).map(({ id, nombre, datos }) => ({
      id: soloTexto(id),
      nombre: soloTexto(nombre),
      datos: esRegistro(datos) ? datos : {},
    })),
    informe: Array.isArray(informe) ? leerSecciones(informe) : null,
    incompleta: incompleta === true,
    cuota: leerCuota(cuota),
  };
}

const lista = (valor: unknown): Readonly<Record<string, unknown>>[] =>
  Array.isArray(valor) ? valor.filter(esRegistro) : [];

export const leerSecciones = (valor: unknown): SeccionInformeIa[] =>
  lista(valor).map(({ titulo, parrafos }) => ({
    titulo: soloTexto(titulo),
    parrafos: Array.isArray(parrafos) ? parrafos.map(soloTexto).filter(Boolean) : [],
  }));

export function leerCuota(valor: unknown): CuotaIa | null {
  if (!esRegistro(valor)) return null;
  const { restantes, limite } = valor;
  return typeof restantes === "number" && typeof limite === "number" ? { restantes, limite } : null;
}
