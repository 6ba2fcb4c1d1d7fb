// Columnas y filas de la planilla de Avances, bajo los títulos del presupuesto, y lo que cada celda admite.

import { conTitulos, esSintetica, type Titulo } from "@marevia/shared/metrados/agrupar";
import { esNumeroFinito } from "@marevia/shared/texto/valor-motivo";
import { columnaSimple } from "../../../columnas/base";
import { soloEstado } from "../../../columnas/ejecucion";
import { columnaDeCampo } from "../../../grilla/campos";
import type { ColumnaGrilla, FilaGrilla, FilaParcial } from "../../../grilla/tipos";
import {
  formatoNumero,
  itemYCodigo,
  numeroOGuion,
  porCien,
  textoConteo,
  unirPuntos,
} from "../../../nucleo/formato";
import { conSangria } from "../../../textos/filas";
import type { LineaAvances, RegistroAvance } from "./datos";

/**
 * Converts the lines of a period into grid rows under their budget titles, defines the columns
 * with what each cell admits, and converts edited rows back into the changes the operation
 * expects. The quantity travels under two names: it is read as "act" but saved as "cant", so rows
 * carry both. Rows of partidas and title rows go through the same columns, which is why several
 * functions here first tell them apart.
 */
type Valorizada = Pick<LineaAvances, "acum" | "cvig" | "pu">;

/**
 * Adds money, not quantities, because partidas under one title may have different units. A line
 * without a finite quantity or price adds nothing.
 */
const porMonto = (lineas: readonly Valorizada[], campo: "acum" | "cvig"): number =>
  lineas.reduce((suma, linea) => {
    const [cantidad, pu] = [linea[campo], linea.pu];
    return esNumeroFinito(cantidad) && esNumeroFinito(pu) ? suma + cantidad * pu : suma;
  }, 0);

/** El avance de un título, por montos; null si no hay nada contratado. */
function avancePorMontos(lineas: readonly Valorizada[]): number | null {
  // Two partidas of 100 at 10 and 50 at 20 give 2000 in force; with 50 and 10 done, 700 is
  // accumulated and the result is 0.35. The check for zero prevents a division without meaning.
  const vigente = porMonto(lineas, "cvig");
  return vigente === 0 ? null : porMonto(lineas, "acum") / vigente;
}

/**
 * The added fields come after the spread so that they win over the line's own. In a closed period
 * each row is marked as blocked, and any amount left in draft replaces the observation; in an open
 * one that last spread adds nothing. Title rows receive their percentage from the lines beneath
 * them.
 */
export const filasPlanilla = (
  lineas: readonly LineaAvances[],
  titulos: readonly Titulo[],
  cerrado = false,
): readonly FilaGrilla[] =>
  conTitulos(
    // Con el nombre del campo que se guarda, la celda sabe cuándo llegó lo escrito.
    lineas.map(linea => ({
      ...linea,
      cant: linea.act,
      _bloq: cerrado,
      // Lo conservado es lo valorizado: lo que quedó en borrador no se lee en su cantidad.
      ...(cerrado &&
        linea.borr !== 0 && { est: `Revisar: ${formatoNumero(linea.borr)} en borrador, sin valorizar` }),
    })),
    titulos,
    { extra: debajo => ({ pct: avancePorMontos(debajo) }) },
  );

/**
 * Rows without registros, such as titles, are read as having an empty list.
 */
const registrosDe = (fila: FilaGrilla) => (fila.registros ?? []) as readonly RegistroAvance[];

/** La cantidad de un solo registro sin planilla; con más, se editan uno por uno. */
export function admiteCantidad(fila: FilaGrilla): boolean {
  // None passes, since typing then creates the avance; one passes only without a planilla; two or
  // more never do, because a single figure could not be shared out among them.
  const registros = registrosDe(fila);
  return !esSintetica(fila) && registros.length <= 1 && registros.every(({ npl }) => npl === 0);
}

function textoRegistros(_: unknown, fila: FilaGrilla): string {
  if (esSintetica(fila)) return "";
  const registros = registrosDe(fila);
  // Three registros, one of them with a planilla, read "3 · 1 con planilla"; with none measured,
  // only the number remains.
  const conPlanilla = registros.filter(({ npl }) => npl > 0).length;
  if (registros.length === 0) return "—";
  return `${registros.length}${conPlanilla > 0 ? ` · ${conPlanilla} con planilla` : ""}`;
}

const num = (campo: string, titulo: string, ayuda?: string) =>
  columnaSimple(campo, titulo, "num", 10, { ayuda });

const COLUMNAS: readonly ColumnaGrilla[] = [
  columnaSimple("item", "Ítem", "codigo", 9),
  columnaSimple("cod", "Código", "codigo", 9),
  conSangria(columnaSimple("desc", "Descripción", "texto", 30, { crecer: true })),
  columnaSimple("und", "Und.", "texto", 5),
  num("cvig", "Vigente", "Cantidad vigente del contrato (con modificaciones aprobadas)."),
  num("ant", "Anterior", "Aprobado y valorizado en períodos anteriores."),
  columnaDeCampo("avances", "cant", 11, {
    campo: "act",
    campoGuardar: "cant",
    titulo: "Este período",
    def: { min: -1_000_000_000_000 },
    ayuda:
      "Lo registrado en el período (aprobado y en borrador). Sin avances, escribir aquí crea uno en borrador; con planilla de metrado ejecutado, sale de la planilla.",
    // Sin registros queda en blanco: se ve de un vistazo lo que falta escribir.
    formato: (valor, fila) => (valor === 0 && registrosDe(fila).length === 0 ? "" : formatoNumero(valor)),
    // Negative drafts are highlighted too: the test is for other than zero, not for greater than
    // zero.
    clase: (_, { borr }) => (Number(borr ?? 0) !== 0 ? "est-rev" : undefined),
    editableEn: admiteCantidad,
    // Explains a locked cell of a partida: either several avances add up in it, or its only one is
    // measured in a planilla.
    origen: fila => {
      const { length: n } = registrosDe(fila);
      return n > 1
        ? `suma ${n} avances: corríjalos en «Registros»`
        : "sale de su planilla de metrado ejecutado";
    },
    aLaVista: true,
  }),
  columnaDeCampo("avances", "estado", 11, {
    // Three cases: approved, any other state, and no state at all, which gets no class.
    clase: estado => (estado === "Aprobado" ? "est-ok" : estado ? "est-rev" : undefined),
    // Without a registro there is nothing to hold a state, so the quantity has to come first.
    editableEn: fila => registrosDe(fila).length > 0,
    origen: "escriba primero la cantidad",
  }),
  num("acum", "Acumulado"),
  { ...num("saldo", "Saldo"), aLaVista: true },
  columnaSimple("pct", "% avance", "pct", 8, { dec: 1 }),
  columnaSimple("_regs", "Registros", "texto", 11, { formato: textoRegistros }),
  columnaSimple("est", "Observación", "estado", 20),
];

/**
 * Derived once when the module loads, so the grid receives the same array on each render instead
 * of a new one.
 */
const DEL_SUPERVISOR = soloEstado(COLUMNAS);

export const columnasPlanilla = (supervisor: boolean): readonly ColumnaGrilla[] =>
  supervisor ? DEL_SUPERVISOR : COLUMNAS;

/**
 * Titles return early with their percentage, since the figures below belong to a partida. That
 * percentage is stored as a fraction, hence the conversion, and it is omitted when null.
 */
export function contextoPlanilla(fila: FilaGrilla): string {
  const { item, cod, desc, und, cvig, ant, act, acum, saldo, pct } = fila;
  if (esSintetica(fila)) {
    const avance = esNumeroFinito(pct) ? ` — ${formatoNumero(porCien(pct), 1)} % de avance (por montos)` : "";
    return `${item} ${desc}${avance}`;
  }
  const cifras = unirPuntos(
    `Vigente ${numeroOGuion(cvig)}`,
    `Anterior ${numeroOGuion(ant)}`,
    `Este período ${numeroOGuion(act)}`,
    `Acumulado ${numeroOGuion(acum)}`,
    `Saldo ${numeroOGuion(saldo)}`,
  );
  return `${unirPuntos(itemYCodigo(item, cod), desc)} (${und}) — ${cifras}`;
}

/** Los cambios de cada partida, como los pide la operación. */
export const cambiosPlanilla = (nuevas: readonly FilaParcial[], filas: readonly FilaGrilla[]) =>
  nuevas.flatMap(({ id, cant, estado }) => {
    // The grid identifies rows by id but the operation wants the code, so each edit is looked up
    // here. Only the fields present are sent: undefined means untouched, while null goes through
    // as a value.
    const fila = filas.find(f => f.id === id);
    if (!fila || esSintetica(fila)) return [];
    return [{ cod: fila.cod, ...(cant !== undefined && { cant }), ...(estado !== undefined && { estado }) }];
  });

/**
 * In an open period the drafts can still be approved; in a closed one the text asks for a new date
 * instead, as approving there is no longer offered.
 */
export function textoBorradores(n: number, cerrado: boolean): string {
  const borradores = `${textoConteo(n, "avance", "avances")} en borrador`;
  const uno = n === 1;
  if (!cerrado)
    return `${borradores} ${uno ? "(no se valoriza hasta aprobarlo)" : "(no se valorizan hasta aprobarlos)"}`;
  return `${borradores} sin valorizar: en «Registros», ${uno ? "póngale" : "póngales"} una fecha del período abierto`;
}

export const textoSinPartida = (n: number): string =>
  n === 1
    ? "1 avance del período con una partida que no está en el contrato: revíselo en «Registros»."
    : `${n} avances del período con una partida que no está en el contrato: revíselos en «Registros».`;
