// Las columnas de la tabla de una lista salen de su formulario.
import { recibido } from "@marevia/shared/gestion/modelo-almacen";
import { faltantes } from "@marevia/shared/gestion/modelo-lean";
import type { RegistroG, TablaG } from "@marevia/shared/gestion/modelo-tablas";
import { Insignia } from "../../kit/Insignia";
import type { ColumnaTramos } from "../../kit/TablaTramos";
import { fechaCorta } from "../../nucleo/formato";
import { CAMPOS_COLECCION, type CampoRegistro } from "./campos";
import type { Gestion } from "./gestion";
import { textoEstadoParte } from "./partes";
import { numeroGestion, rotuloCompleto } from "./rotulos";

const ANCHOS = { number: 100, date: 98, textarea: 190, text: 120, checkbox: 90 } as const;
const ANCHO_NOMBRE = 190;
const ANCHO_REFERENCIA = 140;
/** Un título de varias palabras, en dos líneas. */
const ANCHO_TITULO_LARGO = 124;
const NOMBRES: ReadonlySet<string> = new Set(["nombre", "proveedor", "detalle"]);

const valorDe = (registro: RegistroG, { k }: CampoRegistro) =>
  (registro as unknown as Readonly<Record<string, unknown>>)[k];

/** Como se lee en la tabla, y como se busca. */
export function textoCampo({ g }: Pick<Gestion, "g">, registro: RegistroG, campo: CampoRegistro): string {
  const valor = valorDe(registro, campo);
  if (campo.ref) return valor ? rotuloCompleto(g, campo.ref, String(valor)) : "";
  return typeof valor === "number" ? numeroGestion(valor) : fechaCorta(String(valor ?? ""));
}

const ESTADOS: { readonly [T in TablaG]?: (registro: RegistroG<T>, gestion: Gestion) => string } = {
  compras: ({ id, estado, cantidad }, { g }) =>
    `${estado} · Recibido ${numeroGestion(recibido(g, id))}/${numeroGestion(cantidad)}`,
  partes: (parte, { vista }) => textoEstadoParte(parte, vista.vinculos[parte.id]),
  necesidades: ({ id, actividad }, { g }) =>
    `Faltante ${numeroGestion(faltantes(g, actividad).find(n => n.id === id)?.faltante ?? 0)}`,
};

function textoEstado(tabla: TablaG, registro: RegistroG, gestion: Gestion): string {
  const propio = ESTADOS[tabla] as ((registro: RegistroG, gestion: Gestion) => string) | undefined;
  if (propio) return propio(registro, gestion);
  return "estado" in registro && registro.estado ? registro.estado : "Registrado";
}

/** Su estado dice también cuánto falta o qué revisar. */
const CON_DETALLE: ReadonlySet<TablaG> = new Set(["compras", "partes"]);

const TONOS: readonly (readonly [RegExp, string])[] = [
  [/Revisar|^Faltante (?!0$)|^Fuera/, "est-err"],
  [/^(?:Abierta|Borrador|Mantenimiento|En revisión)/, "est-rev"],
  [/^(?:Confirmado|Aprobad|Liberada|Disponible|Vigente|Faltante 0)/, "est-ok"],
  [/^Comprometida/, "est-info"],
];
/** El color de un estado de gestión. */
export const tonoEstado = (texto: string): string | undefined =>
  TONOS.find(([forma]) => forma.test(texto))?.[1];

function columnaCampo(gestion: Pick<Gestion, "g">, campo: CampoRegistro): ColumnaTramos<RegistroG> {
  const { k, l, t = "text", ref } = campo;
  const titulo = l.replace(/:.*| \(.*| \/ .*/, "");
  const ancho = NOMBRES.has(k)
    ? ANCHO_NOMBRE
    : ref
      ? ANCHO_REFERENCIA
      : k === "codigo" || k === "unidad"
        ? 90
        : Math.max(ANCHOS[t], titulo.length > 18 ? ANCHO_TITULO_LARGO : 0);
  return {
    titulo,
    ayuda: l,
    ancho,
    crecer: ancho >= ANCHO_REFERENCIA,
    num: t === "number",
    celda: registro => textoCampo(gestion, registro, campo),
  };
}

export const columnasDe = (tabla: TablaG, gestion: Gestion): readonly ColumnaTramos<RegistroG>[] => [
  ...CAMPOS_COLECCION[tabla]
    .filter(({ k }) => k !== "estado")
    .map((campo, i) => {
      const columna = columnaCampo(gestion, campo);
      // La primera queda a la vista al desplazar la tabla: dice de qué es la fila.
      return i === 0 && campo.ref ? { ...columna, ancho: ANCHO_NOMBRE } : columna;
    }),
  {
    titulo: "Estado / seguimiento",
    ancho: CON_DETALLE.has(tabla) ? 215 : 130,
    clase: "ges-columna-estado",
    celda: registro => {
      const texto = textoEstado(tabla, registro, gestion);
      return <Insignia texto={texto} clase={tonoEstado(texto)} />;
    },
  },
];
