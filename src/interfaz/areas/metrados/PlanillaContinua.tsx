// La planilla de toda la obra en una sola grilla, para revisarla y corregirla.

import { CUALQUIER_SIGNO } from "@marevia/shared/catalogo/campos";
import { etiquetaDiam } from "@marevia/shared/metrados/metrados-acero";
import type { FormaPlanilla } from "@marevia/shared/metrados/metrados-planilla";
import { useMemo, useRef } from "react";
import { Grilla } from "../../grilla/Grilla";
import type { ApiGrilla, ColumnaGrilla, FilaGrilla, FilaParcial } from "../../grilla/tipos";
import { mostrarAviso } from "../../nucleo/avisos";
import { numeroONulo, textoCadena } from "../../nucleo/formato";
import { type FilaContinua, operar } from "./datos";
import { claseParcial, filaConColumnas, SANGRIA, textoElemento } from "./planilla/columnas";
import {
  cifra2,
  cifraVeces,
  claseFila as claseFilaPlanilla,
  esAceroAnterior,
  esBarra,
  esFilaMedida,
  esVinculo,
  textoFormulaFila,
  tieneMedidas,
  vecesOUna,
} from "./planilla/filas";
import { cambioCompleto } from "./planilla/guardar";
import { planillaMetrados } from "./planilla/metrados";
import { eliminarFilas } from "./planilla/operaciones";

/**
 * Separates rows that hold planilla data from the headings around them. It decides which rows get
 * their derived columns through filaConColumnas, which may have their text corrected and which may
 * reach eliminarFilas, so a new _tipo must be admitted here before any of that applies to it.
 */
const esDePlanilla = ({ _tipo }: FilaGrilla): boolean => _tipo === "fila" || _tipo === "grupo";
/** Las barras, los vínculos y el acero anterior se corrigen en la planilla de su partida. */
const seCorrige = (fila: FilaGrilla): boolean =>
  esDePlanilla(fila) && !(esBarra(fila) || esVinculo(fila) || esAceroAnterior(fila));
/**
 * A "grupo" fails here whatever esFilaMedida would say, so a column that must also accept groups
 * has to name them itself, as "N° veces" does.
 */
const seMide = (fila: FilaGrilla): boolean => fila._tipo === "fila" && esFilaMedida(fila);
/**
 * Builds an editableEn predicate from a list of forms. seMide runs first, so a group or a heading
 * is refused even if it carries a matching _forma, and a row with no _forma matches nothing in the
 * list.
 */
const conForma =
  (...formas: FormaPlanilla[]) =>
  (fila: FilaGrilla): boolean =>
    seMide(fila) && formas.includes(fila._forma as FormaPlanilla);

/**
 * Headings keep their bare text, while everything else is indented beneath them. A bar also spells
 * out its diameter and pieces in the description, because this grid has no columns for them: veces
 * 2, np 3 and a length of 4 read as 2 × 3 × 4 m, the length going through cifra2.
 */
function textoFila(valor: unknown, fila: FilaGrilla): string {
  if (fila._tipo === "titulo" || fila._tipo === "partida") return textoCadena(valor);
  if (!esBarra(fila)) return SANGRIA + textoElemento(valor, fila);
  const { diam, peso, veces, np, _longPieza } = fila;
  const piezas = `${vecesOUna(veces)} × ${vecesOUna(np)} × ${cifra2(_longPieza)} m`;
  return `${SANGRIA}${textoElemento(valor, fila)} · Ø ${etiquetaDiam(diam, peso)} · ${piezas}`;
}

/**
 * Only a partida shows a total. The computed one wins; failing that, _metd is shown marked
 * "(directo)", and a dash means neither exists. Both tests compare with null instead of relying on
 * truthiness.
 */
function textoTotal(total: unknown, { _tipo, _metd }: FilaGrilla): string {
  if (_tipo !== "partida") return "";
  if (numeroONulo(total) !== null) return cifra2(total);
  return numeroONulo(_metd) === null ? "—" : `${cifra2(_metd)} (directo)`;
}

/**
 * Makes one dimension column, editable just in the forms passed to it. A "lin" row therefore
 * accepts Largo but neither Ancho nor Alto, while "area", "vol" and "secc" rows accept all three.
 */
const medida = (campo: string, titulo: string, ...formas: FormaPlanilla[]): ColumnaGrilla => ({
  campo,
  titulo,
  tipo: "num",
  dec: 2,
  ancho: 76,
  entrada: true,
  def: CUALQUIER_SIGNO,
  editableEn: conForma(...formas),
});

const COLUMNAS: readonly ColumnaGrilla[] = [
  {
    campo: "elem",
    titulo: "Descripción",
    tipo: "texto",
    entrada: true,
    crecer: true,
    editableEn: seCorrige,
    formato: textoFila,
  },
  { campo: "und", titulo: "Und.", tipo: "texto", ancho: 50 },
  {
    campo: "veces",
    titulo: "N° veces",
    tipo: "num",
    ancho: 70,
    entrada: true,
    def: CUALQUIER_SIGNO,
    editableEn: fila => fila._tipo === "grupo" || seMide(fila),
    formato: cifraVeces,
  },
  medida("largo", "Largo", "lin", "area", "vol", "secc"),
  medida("ancho", "Ancho", "area", "vol", "secc"),
  medida("alto", "Alto", "area", "vol", "secc"),
  {
    campo: "_parcial",
    titulo: "Parcial",
    tipo: "num",
    ancho: 96,
    entrada: true,
    campoGuardar: "cdir",
    def: CUALQUIER_SIGNO,
    // A typed partial is accepted only when the row has no measures of its own, so it can't
    // compete with a computed one. _directa must be exactly true; undefined keeps the cell closed.
    // The cell shows _parcial, but the value is stored under cdir.
    editableEn: fila => seMide(fila) && !tieneMedidas(fila) && fila._directa === true,
    origen: "sale de sus medidas",
    formato: cifra2,
    clase: claseParcial,
  },
  { campo: "_total", titulo: "Total", tipo: "num", ancho: 100, formato: textoTotal },
  { campo: "sust", titulo: "Plano", tipo: "texto", ancho: 90, entrada: true, editableEn: seCorrige },
  {
    campo: "_obs",
    titulo: "Observación",
    tipo: "texto",
    ancho: 170,
    clase: (_, fila) => (esDePlanilla(fila) ? textoFormulaFila(fila).clase : undefined),
  },
];

const CLASES: Readonly<Record<string, string>> = {
  titulo: "fila-titulo",
  partida: "fila-titulo-2",
  acero: "met-diametro",
};
/**
 * The three heading types have fixed classes. Any other _tipo, or a missing one, falls through to
 * the class rules shared with the planilla.
 */
const claseFila = (fila: FilaGrilla) => CLASES[fila._tipo ?? ""] ?? claseFilaPlanilla(fila);

const contexto = (fila: FilaGrilla): string =>
  textoCadena(fila.elem) + (fila._tipo === "partida" ? " — doble clic para abrir su planilla" : "");

/**
 * Saves all or nothing: every change is completed first, and a single operation then sends them
 * together under one label. The first change that can't be completed shows its message and returns
 * false before anything has been sent.
 */
async function guardar(filas: ReadonlyMap<string, FilaGrilla>, cambios: FilaParcial[], etiqueta: string) {
  const hechas: FilaParcial[] = [];
  for (const cambio of cambios) {
    const fila = filas.get(cambio.id ?? "");
    const forma = fila?._forma as FormaPlanilla;
    // A string result is an error message and anything else is the completed row, hence the typeof
    // test. fila can be undefined when the id isn't in the map, and the cast on forma hides that
    // from the type checker.
    const hecha = cambioCompleto(cambio, fila, forma, forma === "secc");
    if (typeof hecha === "string") {
      mostrarAviso("error", hecha);
      return false;
    }
    hechas.push(hecha);
  }
  return (await operar({ op: "guardarFilas", filas: hechas, etiqueta })) !== null;
}

interface PropsContinua {
  continua: readonly FilaContinua[];
  editable: boolean;
  /** Abre la planilla de una partida. */
  irA: (cod: string) => void;
}

export function PlanillaContinua({ continua, editable, irA }: PropsContinua) {
  const grilla = useRef<ApiGrilla>(null);
  // Kept in a ref because nothing drawn depends on it: moving the selection doesn't render the
  // component again, and abrir reads the latest row at the moment of the double click.
  const elegida = useRef<FilaGrilla | null>(null);
  const filas = useMemo(
    () => continua.map((fila: FilaGrilla) => (esDePlanilla(fila) ? filaConColumnas(fila) : fila)),
    [continua],
  );
  // Built from the transformed rows, not from continua, so guardar sees the same derived fields as
  // the grid.
  const porId = useMemo(() => new Map(filas.map(fila => [fila.id, fila])), [filas]);
  const abrir = () => {
    const fila = elegida.current;
    if (fila?._tipo === "partida" && fila._par) irA(String(fila._par));
  };
  return (
    <section className="met-editor" aria-label="Planilla continua">
      <div className="banda">
        <input
          type="search"
          className="met-buscar"
          placeholder="Buscar en la planilla"
          aria-label="Buscar en la planilla"
          onChange={evento => grilla.current?.buscar(evento.target.value)}
        />
        <p className="banda-nota">
          Revise y corrija toda la obra. Para agregar filas, grupos o barras use «Por partida» (doble clic en
          una partida).
        </p>
      </div>
      {/* biome-ignore lint/a11y/noStaticElementInteractions: con el teclado se abre desde el árbol. */}
      <div className="met-hoja" onDoubleClick={abrir}>
        <Grilla
          id="metrados-continua"
          tabla="metrados"
          columnas={COLUMNAS}
          filas={filas}
          editable={editable}
          apiRef={grilla}
          claseFila={claseFila}
          contexto={contexto}
          onSeleccionar={fila => {
            elegida.current = fila;
          }}
          onEliminarFilas={elegidas => {
            // The selection may include headings, so it is filtered down to planilla rows before
            // deletion, while the planilla itself is built from all the rows.
            const planilla = planillaMetrados(filas, "vol", null);
            void eliminarFilas(planilla, elegidas.filter(esDePlanilla));
          }}
          onGuardar={(cambios, etiqueta) => guardar(porId, cambios, etiqueta)}
        />
      </div>
    </section>
  );
}
