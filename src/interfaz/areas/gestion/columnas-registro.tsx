// Las columnas de la tabla de una lista salen de su formulario.
import { porId } from "@marevia/shared/gestion/modelo";
import { recibido } from "@marevia/shared/gestion/modelo-almacen";
import { faltantes } from "@marevia/shared/gestion/modelo-lean";
import { cantidadParte } from "@marevia/shared/gestion/modelo-partes";
import type { RegistroG, TablaG } from "@marevia/shared/gestion/modelo-tablas";
import { Insignia } from "../../kit/Insignia";
import { anchoDatos } from "../../kit/TablaTramos";
import { fechaCorta } from "../../nucleo/formato";
import { CAMPOS_COLECCION, type CampoRegistro } from "./campos";
import type { Gestion } from "./gestion";
import { textoEstadoParte } from "./partes";
import { cantidadGestion, numeroGestion, precioGestion, rotuloCompleto } from "./rotulos";
import type { ColumnaVentana } from "./TablaVentana";

const ANCHOS = { number: 100, date: 98, textarea: 190, text: 150, checkbox: 90 } as const;
const ANCHO_PRINCIPAL = 280;
const ANCHO_COMPARTIDO = 240;
const ANCHO_ANGOSTO = 200;
const ANCHO_REFERENCIA = 140;
const ANCHO_CODIGO = 90;
/** «Semana del 25/05/2026», entera; a la de un compromiso la sigue su actividad. */
const ANCHOS_REFERENCIA: { readonly [T in TablaG]?: number } = { semanas: 172, compromisos: 200 };
/** Un título de varias palabras, en dos líneas. */
const ANCHO_TITULO_LARGO = 124;
const NOMBRES: ReadonlySet<string> = new Set(["nombre", "proveedor", "detalle"]);
const DE_QUE_ES: ReadonlySet<unknown> = new Set<TablaG>(["actividades", "materiales", "requerimientos"]);

const valorDe = (registro: RegistroG, { k }: CampoRegistro) =>
  (registro as unknown as Readonly<Record<string, unknown>>)[k];

/** En qué se mide la cantidad de un registro que no lo dice en otra columna. */
function unidadDe(g: Gestion["g"], registro: RegistroG): string {
  if ("unidad" in registro) return "";
  const requerimiento =
    "requerimiento" in registro ? porId(g.requerimientos).get(registro.requerimiento) : registro;
  if (requerimiento && "material" in requerimiento)
    return porId(g.materiales).get(requerimiento.material)?.unidad ?? "";
  return "actividad" in registro ? (porId(g.actividades).get(registro.actividad)?.unidad ?? "") : "";
}
const unirPalabras = (...palabras: readonly string[]): string => palabras.filter(Boolean).join(" ");

/** Como se lee en la tabla, y como se busca. */
export function textoCampo({ g }: Pick<Gestion, "g">, registro: RegistroG, campo: CampoRegistro): string {
  // De un parte corregido cuenta la corregida; la reportada la dice su estado.
  const valor =
    campo.k === "cantidad" && "horas" in registro ? cantidadParte(registro) : valorDe(registro, campo);
  if (campo.ref) return valor ? rotuloCompleto(g, campo.ref, String(valor)) : "";
  if (campo.k === "cantidad") return unirPalabras(cantidadGestion(valor), unidadDe(g, registro));
  if (campo.k === "precio" && typeof valor === "number") return precioGestion(valor);
  return typeof valor === "number" ? numeroGestion(valor) : fechaCorta(String(valor ?? ""));
}

const ESTADOS: { readonly [T in TablaG]?: (registro: RegistroG<T>, gestion: Gestion) => string } = {
  compras: ({ id, estado, cantidad }, { g }) =>
    `${estado} · Recibido ${cantidadGestion(recibido(g, id))}/${cantidadGestion(cantidad)}`,
  partes: (parte, { vinculos }) => textoEstadoParte(parte, vinculos?.[parte.id]),
  necesidades: ({ id, actividad }, { g }) =>
    `Faltante ${cantidadGestion(faltantes(g, actividad).find(n => n.id === id)?.faltante ?? 0)}`,
};

function textoEstado(tabla: TablaG, registro: RegistroG, gestion: Gestion): string {
  const propio = ESTADOS[tabla] as ((registro: RegistroG, gestion: Gestion) => string) | undefined;
  if (propio) return propio(registro, gestion);
  return "estado" in registro && registro.estado ? registro.estado : "Registrado";
}

/** Su estado dice también cuánto falta o qué revisar. */
const ANCHOS_ESTADO: { readonly [T in TablaG]?: number } = { compras: 236, partes: 200 };

const TONOS: readonly (readonly [RegExp, string])[] = [
  [/Revisar|^Faltante (?!0$)|^Fuera/, "est-err"],
  [/^(?:Abierta|Borrador|Mantenimiento|En revisión)/, "est-rev"],
  [/^(?:Confirmado|Aprobad|Liberada|Disponible|Vigente|Faltante 0)/, "est-ok"],
  [/^Comprometida/, "est-info"],
];
/** El color de un estado de gestión. */
export const tonoEstado = (texto: string): string | undefined =>
  TONOS.find(([forma]) => forma.test(texto))?.[1];

function columnaCampo(
  gestion: Pick<Gestion, "g">,
  campo: CampoRegistro,
  registros: readonly RegistroG[],
): ColumnaVentana<RegistroG> {
  const { k, l, t = "text", ref, op } = campo;
  const titulo = l.replace(/:.*| \(.*| \/ .*/, "");
  const celda = (registro: RegistroG) => textoCampo(gestion, registro, campo);
  const ancho = ref
    ? (ANCHOS_REFERENCIA[ref] ?? ANCHO_REFERENCIA)
    : k === "codigo"
      ? Math.min(ANCHO_ANGOSTO, Math.max(ANCHO_CODIGO, anchoDatos(titulo, registros.map(celda))))
      : k === "unidad"
        ? ANCHO_CODIGO
        : op
          ? anchoDatos(titulo, op)
          : Math.max(ANCHOS[t], titulo.length > 18 ? ANCHO_TITULO_LARGO : 0);
  return {
    titulo,
    ayuda: l,
    ancho,
    crecer: t === "textarea" || k === "observacion",
    num: t === "number",
    celda,
  };
}

const esPrincipal = ({ k, ref }: CampoRegistro): boolean => NOMBRES.has(k) || DE_QUE_ES.has(ref);

/** De qué es cada fila: su actividad, su material y su nombre o, si no tiene, lo primero. Se reparten el ancho que sobra. */
function principalesDe(campos: readonly CampoRegistro[]): readonly CampoRegistro[] {
  const principales = campos.filter(esPrincipal);
  return principales.length > 0 ? principales : campos.slice(0, 1).filter(({ ref }) => ref);
}

function columnasCampos(tabla: TablaG, gestion: Gestion): readonly ColumnaVentana<RegistroG>[] {
  const registros: readonly RegistroG[] = gestion.g[tabla];
  // Sin ver su columna, nadie sabe que a un material se le fija un mínimo, ni que a una oferta le falta el precio.
  const usados = CAMPOS_COLECCION[tabla].filter(
    (campo, i) =>
      campo.k !== "estado" &&
      (i === 0 ||
        ["minimo", "precio"].includes(campo.k) ||
        registros.some(registro => valorDe(registro, campo))),
  );
  const principales = principalesDe(usados);
  // Las cifras van antes que los textos: en una ventana angosta, el estado taparía la mitad de un número.
  const alFinal = (campo: CampoRegistro) =>
    campo !== usados[0] &&
    !principales.includes(campo) &&
    !["number", "date"].includes(campo.t ?? "") &&
    campo.k !== "unidad";
  const campos = [...usados.filter(campo => !alFinal(campo)), ...usados.filter(alFinal)];
  const ancho = principales.length > 1 ? ANCHO_COMPARTIDO : ANCHO_PRINCIPAL;
  return campos.map(campo => {
    const columna = columnaCampo(gestion, campo, registros);
    return principales.includes(campo)
      ? { ...columna, ancho, angosto: ANCHO_ANGOSTO, crecer: true }
      : columna;
  });
}

export const columnasDe = (tabla: TablaG, gestion: Gestion): readonly ColumnaVentana<RegistroG>[] => [
  ...columnasCampos(tabla, gestion),
  {
    titulo: "Estado / seguimiento",
    ancho: ANCHOS_ESTADO[tabla] ?? 130,
    clase: "ges-columna-estado",
    celda: registro => {
      const texto = textoEstado(tabla, registro, gestion);
      const tono = tonoEstado(texto);
      return <Insignia texto={texto} clase={texto.includes(" · ") ? `${tono ?? "neutra"} frase` : tono} />;
    },
  },
];
