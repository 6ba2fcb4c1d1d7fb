// Cómo se leen una fila de la obra y sus valores fuera de su hoja, como en Conflictos.

import { clave, esRegistro, texto } from "@marevia/shared/base/leer";
import type { FilaObra } from "@marevia/shared/base/tipos";
import { type DefCampo, fieldOf } from "@marevia/shared/catalogo";
import { valorRegistro } from "@marevia/shared/cierres/contrato";
import { monomioDe, tituloFormula } from "@marevia/shared/cierres/formulas";
import { esFecha } from "@marevia/shared/gestion/modelo-lectores";
import { fechaPe } from "@marevia/shared/norma/plazos-habiles";
import { cualDe, juntaDe } from "@marevia/shared/nube/respuestas";
import { esClaveSeccion, ROTULO_OPCION, SECCION } from "@marevia/shared/programa/informe-residente";
import type { DatosSync } from "@marevia/shared/sync/filas";
import { cifra, porcentaje } from "@marevia/shared/texto/formato-num";
import { refAvanceVisible } from "@marevia/shared/texto/ref-avance";
import type { ObraDb } from "../db/filas/obra-db";
import { CHECKLIST_SUPERVISOR } from "../servicios/ejecucion/supervisor-informe";

// ——— La fila ———

/** Con qué se distingue una fila de las demás de su partida, o la que no lleva código. */
const CUAL = ["rec", "elem", "elemento", "insumo", "numero", "titulo", "hechos", "concepto", "comp", "cat"];
const LARGO_CUAL = 80;

/** `deQue` es el nombre de la partida o del monomio al que pertenece. */
export function nombreDe(fila: DatosSync, deQue = ""): string {
  const primero = (...campos: string[]) => campos.map(campo => texto(fila[campo])).find(Boolean);
  // De un avance, su número no dice a qué partida corresponde.
  const partes = [
    primero("cod", "codigo", "ref", "num", "par"),
    primero("desc", "nombre", "detalle", "asunto", "par"),
    deQue,
  ];
  const nombre = [...new Set(partes)].filter(Boolean).join(" ");
  const cual = primero(...CUAL) ?? "";
  const corto = cual.length > LARGO_CUAL ? `${cual.slice(0, LARGO_CUAL)}…` : cual;
  const periodo = fila.per ? `período ${fila.per}` : "";
  const todo =
    [nombre, deQue === cual ? "" : corto, periodo].filter(Boolean).join(", ") || (primero("doc") ?? "");
  return todo.charAt(0).toUpperCase() + todo.slice(1);
}

const enPalabras = (leido: unknown) => ` ${clave(leido).replaceAll(",", "")} `;
/** Quien ya leyó el nombre de la fila no necesita otra vez su código. */
export const loDiceSuNombre = (nombre: string, columna: string, valor: unknown): boolean =>
  ["cod", "ref", "desc", "par", "rec"].includes(columna)
    ? enPalabras(nombre).includes(enPalabras(refAvanceVisible(valor)))
    : columna === "per" && nombre.endsWith(`período ${valor}`);

/** Los de una obra: lo que solo lleva un código se lee con el nombre de lo que nombra. */
export function nombresDe(db: ObraDb): (tabla: string, datos: DatosSync) => string {
  const porCodigo = (...filas: (readonly FilaObra[])[]) => {
    const nombres = new Map(filas.flat().map(({ cod, desc }) => [clave(cod), texto(desc)]));
    // Los títulos no tienen código.
    nombres.delete("");
    return (cod: DatosSync[string] | undefined) => nombres.get(clave(cod)) ?? "";
  };
  const partida = porCodigo(db.listado("contrato"), db.listado("partidas"));
  const recurso = porCodigo(db.listado("recursos"));
  const indice = porCodigo(db.listado("iu"));
  const monomio = (indice: DatosSync) => texto(monomioDe(db.listado("reajuste_monomio"), indice)?.elem);
  const deFormula = (tabla: string, { formula }: DatosSync) =>
    tabla.startsWith("reajuste_") && texto(formula) ? tituloFormula(texto(formula)) : "";
  const propio = (tabla: string, { rec, iu, sec, ref, tipo, numero, garantia }: DatosSync): DatosSync => {
    switch (tabla) {
      case "avances":
        return { ref: refAvanceVisible(ref) };
      case "apu":
      case "cotizaciones":
        return { rec: `${texto(rec)} ${recurso(rec)}`.trim() };
      case "polinomica":
        return { concepto: `${texto(iu)} ${indice(iu)}`.trim() };
      case "informe_residente":
        return { titulo: esClaveSeccion(sec) ? SECCION[sec].titulo : null };
      case "adelantos":
        return { numero: `${texto(tipo)} ${texto(numero)}`.trim() };
      case "garantia_renov":
        return { numero: garantia ?? null };
      default:
        return {};
    }
  };
  return (tabla, datos) =>
    nombreDe(
      { ...datos, ...propio(tabla, datos) },
      [deFormula(tabla, datos), tabla === "reajuste_indice" ? monomio(datos) : partida(datos.par)]
        .filter(Boolean)
        .join(", "),
    );
}

// ——— Sus valores ———

export const rotuloDe = (tabla: string, columna: string): string =>
  tabla === "cierres" && columna === "neto"
    ? "Neto a pagar"
    : juntaDe(columna)
      ? rotuloRespuesta(columna)
      : (fieldOf(tabla, columna)?.label ?? columna);

export const seLee = (tabla: string, columna: string): boolean => !fieldOf(tabla, columna)?.interno;

/** De las respuestas que viajan juntas en una columna, cómo la nombra su pantalla. */
const nombreRespuesta = (cual: string): string =>
  CHECKLIST_SUPERVISOR.find(una => una.clave === cual)?.texto ??
  (Object.hasOwn(ROTULO_OPCION, cual) ? ROTULO_OPCION[cual as keyof typeof ROTULO_OPCION] : null) ??
  cual.replace(/^[A-Z]{2,3}(@.*)?:/, "");

/** Las firmas se guardan por cargo o especialidad, y el acero por diámetro. */
function rotuloRespuesta(columna: string): string {
  const [junta, cual] = [juntaDe(columna), cualDe(columna)];
  if (junta === "met_acero") return `Tabla de acero: Ø ${cual}`;
  return junta.endsWith("_firmas") ? `Firma: ${cual}` : nombreRespuesta(cual);
}

/** Casillas, tablas y opciones se guardan en JSON: se leen como una lista. */
function sinJson(escrito: string): string {
  const leer = (valor: unknown): string => {
    if (Array.isArray(valor)) return valor.map(leer).filter(Boolean).join("; ");
    if (!esRegistro(valor)) return esFecha(valor) ? fechaPe(valor) : texto(valor);
    return Object.entries(valor)
      .filter(([, suyo]) => suyo !== false)
      .map(([cual, suyo]) => [nombreRespuesta(cual), suyo === true ? "" : leer(suyo)])
      .map(partes => partes.filter(Boolean).join(": "))
      .join("; ");
  };
  try {
    return /^[[{]/.test(escrito) ? leer(JSON.parse(escrito)) : escrito;
  } catch {
    return escrito;
  }
}

export function visible(valor: unknown, campo?: DefCampo): string {
  if (Array.isArray(valor)) return String(valor.length);
  if (esRegistro(valor)) return "$b64" in valor ? "(archivo)" : sinJson(JSON.stringify(valor));
  if (typeof valor === "boolean") return valor ? "Sí" : "No";
  if (esFecha(valor)) return fechaPe(valor);
  if (typeof valor === "number") {
    if (campo?.kind === "pct") return porcentaje(valor, 0, 4);
    if (campo?.kind === "int") return String(valor);
    return cifra(valor, campo?.dec === 2 || !Number.isInteger(valor) ? 2 : 0, 6);
  }
  // Un texto largo se lee entero: lo que cambió puede estar al final.
  return sinJson(refAvanceVisible(valor)) || valorRegistro(null);
}
