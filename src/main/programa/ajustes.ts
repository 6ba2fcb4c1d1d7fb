// Las preferencias que guarda `config.json` y qué valores admite cada una.

import { type PerfilTrabajo, perfilValido } from "@marevia/shared/programa/perfiles";
import type { ContextoInternacional } from "@marevia/shared/texto/internacional";
import type { Marco } from "../escritorio/contrato";

const TEMAS = ["claro", "oscuro", "sistema"] as const;
const CANALES = ["estable", "beta"] as const;
const DENSIDADES = ["compacta", "normal"] as const;

export interface ConfigUsuario extends Partial<ContextoInternacional> {
  tema: (typeof TEMAS)[number];
  /** El usuario eligió el tema alguna vez; antes de eso siempre es el claro. */
  temaElegido?: boolean;
  /** Rutas de obras, la última primero. */
  recientes: string[];
  /** Huella de cada copia que «Guardar como» dejó fuera de la carpeta de trabajo, por su ruta; la última al final. */
  copiasAfuera?: Record<string, string>;
  servidor: string;
  canal: (typeof CANALES)[number];
  syncAuto: boolean;
  /** La última que se conectó a la nube en este equipo. */
  cuenta?: string;
  /** Identifica a este equipo en los sellos de los cambios. */
  nodeId: string;
  usuario: string;
  densidad: (typeof DENSIDADES)[number];
  ventana?: Marco;
  ultimaCarpeta?: string;
  iaAncho?: number;
  iaPanelAbierto?: boolean;
  navPlegados?: string[];
  reportesSinPreguntar?: boolean;
  marcaSoftwareReportes?: boolean;
  empresaNombre?: string;
  empresaRuc?: string;
  empresaSub?: string;
  /** Como `data:`; vacío si se quitó. */
  empresaLogo?: string;
  perfilTrabajo?: PerfilTrabajo;
  mostrarTodas?: boolean;
}

/** Da el valor por guardar, o `undefined` si no se admite. */
type Regla = (valor: unknown) => unknown;

const cuando =
  (admite: (valor: unknown) => boolean): Regla =>
  valor =>
    admite(valor) ? valor : undefined;

const unoDe = (lista: readonly string[]): Regla => cuando(valor => lista.includes(valor as string));
const booleano = cuando(valor => typeof valor === "boolean");

/** El largo se mide antes de recortar los blancos. */
const texto =
  (largo: number, limpiar: (recibido: string) => string | undefined = recibido => recibido.trim()): Regla =>
  valor =>
    typeof valor === "string" && valor.length <= largo ? limpiar(valor) : undefined;

const codigo =
  (forma: RegExp): Regla =>
  valor => {
    const limpio = typeof valor === "string" ? valor.trim() : "";
    return forma.test(limpio) ? limpio.toUpperCase() : undefined;
  };

const anchoIa = cuando(valor => typeof valor === "number" && valor >= 280 && valor <= 520);
const plegados = cuando(
  valor =>
    Array.isArray(valor) &&
    valor.length <= 12 &&
    valor.every(grupo => typeof grupo === "string" && grupo.length <= 24),
);

type Reglas = { readonly [C in keyof ConfigUsuario]?: Regla };

/** Lo que la página puede cambiar; `servidor`, con su propia comprobación, no está aquí. */
export const REGLAS_PAGINA: Reglas = {
  tema: unoDe(TEMAS),
  canal: unoDe(CANALES),
  densidad: unoDe(DENSIDADES),
  syncAuto: booleano,
  reportesSinPreguntar: booleano,
  marcaSoftwareReportes: booleano,
  modoInternacional: booleano,
  internacionalObraCompleta: booleano,
  iaPanelAbierto: booleano,
  mostrarTodas: booleano,
  empresaNombre: texto(140),
  empresaRuc: texto(24, ruc => ruc.replace(/[^0-9A-Za-z.-]/g, "").slice(0, 22)),
  empresaSub: texto(160),
  paisInternacional: codigo(/^[A-Za-z]{2,3}$/),
  monedaInternacional: codigo(/^[A-Za-z]{3}$/),
  impuestoEtiqueta: texto(20),
  idFiscalEtiqueta: texto(28),
  colegiaturaEtiqueta: texto(28),
  usuario: texto(60, usuario => usuario.trim() || undefined),
  perfilTrabajo: cuando(perfilValido),
  iaAncho: anchoIa,
  navPlegados: plegados,
};

const cualquiera: Regla = valor => valor;

/** Lo que además cambia el propio programa. */
export const REGLAS_PROGRAMA: Reglas = {
  ...REGLAS_PAGINA,
  servidor: cualquiera,
  cuenta: cualquiera,
  ultimaCarpeta: cualquiera,
  ventana: cualquiera,
  recientes: cualquiera,
  copiasAfuera: cualquiera,
  empresaLogo: cualquiera,
};

/** Los cambios que las reglas admiten, ya como se guardan. */
export function admitidos(
  cambios: Readonly<Record<string, unknown>>,
  reglas: Reglas,
): Partial<ConfigUsuario> {
  const pares = Object.entries(reglas).flatMap(([clave, regla]) => {
    const valor = regla(cambios[clave]);
    return valor === undefined ? [] : [[clave, valor]];
  });
  return Object.fromEntries(pares);
}
