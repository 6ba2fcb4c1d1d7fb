// El estado que comparten todas las pantallas de la ventana. Se reemplaza, nunca se modifica.

import type { EstadoUpdate } from "@marevia/shared/programa/actualizaciones";
import type { EstadoObra, TipoAviso } from "@marevia/shared/programa/ipc";
import type { EstadoNube } from "@marevia/shared/programa/nube";
import type { PerfilTrabajo } from "@marevia/shared/programa/perfiles";
import type { CabeceraVista, ListasOpciones } from "@marevia/shared/programa/tipos-vistas";
import { type ContextoInternacional, fijarContextoInternacional } from "@marevia/shared/texto/internacional";
import { leerLocal } from "./local";
import { crearSenal } from "./senal";

type Tema = "claro" | "oscuro";
export type ParametrosPantalla = Readonly<Record<string, unknown>>;

/** Un botón que sigue desde un aviso. */
export interface AccionAviso {
  rotulo: string;
  hacer: () => unknown;
}

export interface Aviso {
  id: number;
  tipo: TipoAviso;
  texto: string;
  detalle?: string;
  accion?: AccionAviso | readonly AccionAviso[];
  /** Se siguió su enlace: deja ver la pantalla a la que lleva. */
  plegado?: true;
  /** En un aviso que reúne a otros: los que representa, del más antiguo al último. */
  resumen?: readonly Aviso[];
}

export type EstadoSync = Pick<EstadoNube, "estado"> & Partial<EstadoNube>;

interface PedidoIa {
  texto: string;
  tarea?: string;
  /** Crece en cada pedido: la misma pregunta hecha dos veces son dos pedidos. */
  n: number;
}

export type CabeceraPeriodos = Pick<CabeceraVista, "periodos" | "corte">;

export interface EstadoApp extends ContextoInternacional {
  obra: EstadoObra;
  pantalla: string;
  params: ParametrosPantalla;
  /** En una obra compartida, quién más edita el módulo que se mira. */
  editadoPor: string | null;
  iaAbierto: boolean;
  tema: Tema;
  avisos: readonly Aviso[];
  sync: EstadoSync;
  update: EstadoUpdate | null;
  iaPedido: PedidoIa | null;
  cab: CabeceraPeriodos | null;
  /** Los códigos que ofrecen las celdas enlazadas a otra tabla, y qué es cada uno. */
  listas?: ListasOpciones;
  nombres?: ListasOpciones;
  iaAncho: number | null;
  /** Grupos del menú que el usuario plegó; null deja que el menú se pliegue solo. */
  navPlegados: readonly string[] | null;
  perfilTrabajo: PerfilTrabajo;
  mostrarTodas: boolean;
}

const estado = crearSenal<EstadoApp>({
  obra: { abierta: false },
  pantalla: "inicio",
  params: {},
  editadoPor: null,
  iaAbierto: false,
  // El de la última vez, hasta leer las preferencias: una página clara deslumbra a quien usa la oscura.
  tema: leerLocal("tema") === "oscuro" ? "oscuro" : "claro",
  avisos: [],
  sync: { estado: "sin_nube" },
  update: null,
  iaPedido: null,
  cab: null,
  iaAncho: null,
  navPlegados: null,
  perfilTrabajo: "Empresa",
  mostrarTodas: true,
  modoInternacional: false,
  internacionalObraCompleta: false,
  paisInternacional: "INT",
  monedaInternacional: "USD",
  impuestoEtiqueta: "IVA",
  idFiscalEtiqueta: "ID Fiscal",
  colegiaturaEtiqueta: "Reg. Prof.",
});

export const leerEstado = estado.leer;

export function fijarEstado(cambio: Partial<EstadoApp> | ((actual: EstadoApp) => Partial<EstadoApp>)): void {
  const actual = estado.leer();
  const nuevo = { ...actual, ...(typeof cambio === "function" ? cambio(actual) : cambio) };
  // Antes de avisar: lo que se redibuje ya lee los rótulos del país elegido.
  fijarContextoInternacional(nuevo);
  estado.fijar(nuevo);
}

/** El selector devuelve un campo o un valor simple: un objeto nuevo en cada lectura redibujaría sin fin. */
export const useEstado = estado.useValor;

/** Cambia de pantalla sin guardar lo que se esté escribiendo; los menús usan `navegarConVaciado`. */
export const navegarA = (pantalla: string, params: ParametrosPantalla = {}): void =>
  fijarEstado({ pantalla, params });

export function quitarAviso(id: number): void {
  const { avisos } = leerEstado();
  if (avisos.some(aviso => aviso.id === id)) fijarEstado({ avisos: avisos.filter(aviso => aviso.id !== id) });
}

let pedidosIa = 0;

/** Abre el asistente con una pregunta o una tarea ya hecha. */
export const pedirIa = (texto: string, tarea?: string): void =>
  fijarEstado({ iaAbierto: true, iaPedido: { texto, tarea, n: ++pedidosIa } });

type Cabecera = CabeceraPeriodos & Partial<Pick<CabeceraVista, "listas" | "nombres">>;

/** Guarda lo que la última vista dice de la obra; sin cambios no avisa, para no redibujar en cada recálculo. */
export function fijarCabecera(cabecera: Cabecera | null | undefined): void {
  if (!cabecera) return;
  const { periodos, corte, listas, nombres } = cabecera;
  const antes = leerEstado();
  const { cab } = antes;
  const mismos = cab && cab.corte === corte && JSON.stringify(cab.periodos) === JSON.stringify(periodos);
  if (mismos && listas === antes.listas && nombres === antes.nombres) return;
  fijarEstado({ cab: mismos ? cab : { periodos, corte }, listas, nombres });
}
