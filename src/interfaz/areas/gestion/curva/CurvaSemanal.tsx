// La curva S por semanas: el cronograma de obra frente a lo producido en campo.

import {
  type AvanceFechado,
  calcularCurvaSemanal,
  type ResultadoCurvaSemanal,
  type SemanaCurva,
} from "@marevia/shared/gestion/curva-semanal";
import { notaDelPlan, type SegunPlan } from "@marevia/shared/gestion/dos-planes";
import type { DocumentoGestion } from "@marevia/shared/gestion/modelo";
import { type ReactNode, useMemo, useState } from "react";
import { Bloque } from "../../../kit/Bloque";
import { Boton } from "../../../kit/Boton";
import type { ColumnaLectura } from "../../../kit/columnas-lectura";
import { Grafico } from "../../../kit/Grafico";
import type { SerieGrafico } from "../../../kit/grafico-config";
import { TablaResumen } from "../../../kit/TablaResumen";
import { TarjetaKpi } from "../../../kit/TarjetaKpi";
import { conSigno, fechaCorta, formatoNumero } from "../../../nucleo/formato";
import { mostrarError } from "../../../nucleo/peticiones";
import { invocar } from "../../../nucleo/puente";
import { avisarArchivo } from "../archivo";
import { useVistaGestion } from "../vista-gestion";
import "./curva.css";

/**
 * Undefined means no tone: React then leaves out the `data-tono` attribute and no style rule for
 * it applies.
 */
type Tono = "neg" | "pos" | "alerta" | undefined;

/**
 * Null is "not measured" and gives a dash, so it cannot be mistaken for a real zero, which is
 * written with its decimals and unit.
 */
const conUnidad = (valor: number | null, unidad: string, dec = 2): string =>
  valor === null ? "—" : `${formatoNumero(valor, dec)} ${unidad}`;
/**
 * For differences, where the sign carries the meaning; null is treated as in conUnidad.
 */
const signado = (valor: number | null, unidad: string, dec = 2): string =>
  valor === null ? "—" : `${conSigno(valor, dec)} ${unidad}`;

/** Entre los dos umbrales no hay nada que celebrar ni que corregir. */
const tono = (valor: number | null, umbral: number): Tono =>
  valor === null || Math.abs(valor) <= umbral ? undefined : valor < 0 ? "neg" : "pos";

const Cifra = ({ tono, children }: { tono: Tono; children: ReactNode }) => (
  <span data-tono={tono}>{children}</span>
);

/**
 * Partial on purpose of its type: a source without a text here gives undefined, and Origen then
 * leaves out the whole phrase about where the progress was read.
 */
const FUENTES: Readonly<Partial<Record<ResultadoCurvaSemanal["fuenteReal"], string>>> = {
  partes_lean: "Partes diarios de campo",
  avances_contrato: "Avances registrados del contrato",
  mixto: "Partes diarios + Avances del contrato",
};

function Origen({
  corte,
  curva: { criterioPeso, fuenteReal },
}: {
  corte: string;
  curva: ResultadoCurvaSemanal;
}) {
  const fuente = FUENTES[fuenteReal];
  return (
    <p className="curva-origen">
      Corte al <strong>{fechaCorta(corte)}</strong> · Ponderación:{" "}
      <strong>
        {criterioPeso === "monto_contrato"
          ? "Monto contractual de partidas vinculadas (CD)"
          : "Duración laborable de actividades"}
      </strong>
      {fuente && (
        <>
          {" "}
          · Avance real leído de: <strong>{fuente}</strong>
        </>
      )}
      .
    </p>
  );
}

/**
 * Handles its own failures and does not reject, which BotonInforme relies on to leave its busy
 * state. An answer without a path gives neither notice nor error.
 */
async function exportarInforme(): Promise<void> {
  try {
    const hecho = await invocar("gestion:informeSemanalPdf", {});
    if (hecho?.ruta) avisarArchivo("Informe ejecutivo de reunión semanal exportado en PDF.", hecho.ruta);
  } catch (error) {
    mostrarError(error);
  }
}

function BotonInforme() {
  // While true, the button is disabled and its label changes, so a second click cannot ask for
  // another PDF before the first one ends.
  const [generando, generar] = useState(false);
  return (
    <Boton
      id="btn-informe-semanal-pdf"
      variante="primario"
      icono="pdf"
      title="Exportar Informe Ejecutivo de Reunión Semanal en PDF"
      disabled={generando}
      onClick={async () => {
        generar(true);
        // Has to be awaited: otherwise the button would be enabled again while the report is still
        // being generated.
        await exportarInforme();
        generar(false);
      }}
    >
      {generando ? "Generando PDF…" : "Informe reunión semanal PDF"}
    </Boton>
  );
}

/**
 * Shows the week of the cut-off only. The figures arrive already calculated, and a null one
 * appears as a dash without tone.
 */
function AlCorte({ semana }: { semana: SemanaCurva }) {
  const { etiqueta, inicio, fin, metaAcumPct, realAcumPct, desvPtsPct, ritmoSemanas } = semana;
  // Unlike the general `tono`, this has no neutral band: zero counts as "pos". The caller chooses
  // the tone for being behind, so −2 points is "neg" while −0.5 weeks is only "alerta".
  const signo = (valor: number | null, atraso: Tono): Tono =>
    valor === null ? undefined : valor < 0 ? atraso : "pos";
  return (
    <div className="curva-cifras">
      <TarjetaKpi etq="Semana de corte" valor={etiqueta} sub={`${fechaCorta(inicio)} → ${fechaCorta(fin)}`} />
      <TarjetaKpi etq="Meta acumulada" valor={conUnidad(metaAcumPct, "%")} />
      <TarjetaKpi
        etq="Real al corte"
        valor={<Cifra tono={realAcumPct === null ? undefined : "pos"}>{conUnidad(realAcumPct, "%")}</Cifra>}
      />
      <TarjetaKpi
        etq="Desviación Δ (Real − Meta)"
        valor={<Cifra tono={signo(desvPtsPct, "neg")}>{signado(desvPtsPct, "puntos")}</Cifra>}
      />
      <TarjetaKpi
        etq="Ritmo equivalente"
        valor={<Cifra tono={signo(ritmoSemanas, "alerta")}>{signado(ritmoSemanas, "sem", 1)}</Cifra>}
      />
    </div>
  );
}

/**
 * Builds the chart series from the same weeks that give the categories, so each value falls on its
 * week. The bars depend on the button and the baseline on whether the project has one; the plan
 * and the actual production are drawn in either case.
 */
function seriesDe(curva: ResultadoCurvaSemanal, barras: boolean): SerieGrafico[] {
  const { semanas, tieneLineaBase, nombreLineaBase } = curva;
  // Takes one field across the weeks, nulls included: dropping them would shift the later values
  // to the wrong week.
  const serie = (nombre: string, campo: keyof SemanaCurva, resto: Partial<SerieGrafico>): SerieGrafico => ({
    nombre,
    valores: semanas.map(semana => semana[campo]),
    ...resto,
  });
  // Shared by the accumulated lines; the baseline spreads it first and then replaces `orden` with
  // 2, so the order of the properties matters there.
  const linea = { estilo: "linea", orden: 1 } as const;
  const deBarras = { estilo: "barras", orden: 3 } as const;
  return [
    ...(barras
      ? [
          serie("Meta semanal", "metaParcialPct", { ...deBarras, color: "--g-programado" }),
          serie("Real semanal", "realParcialPct", { ...deBarras, color: "--g-ejecutado" }),
        ]
      : []),
    ...(tieneLineaBase
      ? [
          serie(`Línea base (${nombreLineaBase || "Base"})`, "baseAcumPct", {
            ...linea,
            orden: 2,
            punteada: true,
            color: "#94a3b8",
          }),
        ]
      : []),
    serie("Plan vigente (Meta acum.)", "metaAcumPct", {
      ...linea,
      punteada: true,
      color: "--g-programado",
    }),
    serie("Producción real al corte", "realAcumPct", { ...linea, punteada: false, color: "--g-ejecutado" }),
  ];
}

/**
 * One row of the table: `texto` and `tono` are asked once per week. Without `tono`, the cells of
 * the row carry no tone.
 */
interface FilaSemanal {
  concepto: string;
  texto: (semana: SemanaCurva) => string;
  tono?: (semana: SemanaCurva) => Tono;
}

/**
 * Kept apart from FILAS because TablaSemanal puts it on top only when there is a baseline.
 */
const BASE: FilaSemanal = { concepto: "Línea base acum. (%)", texto: s => conUnidad(s.baseAcumPct, "%") };
/**
 * The order here is the order on screen, and `concepto` is also the React key of the row, so it
 * must not be repeated.
 */
const FILAS: readonly FilaSemanal[] = [
  { concepto: "Meta vigente acum. (%)", texto: s => conUnidad(s.metaAcumPct, "%") },
  { concepto: "Real confirmado acum. (%)", texto: s => conUnidad(s.realAcumPct, "%") },
  {
    concepto: "Desviación Δ (puntos)",
    texto: s => signado(s.desvPtsPct, "pts"),
    // The tiny threshold only absorbs the remains of decimal arithmetic: −0.0000004 has no tone,
    // while −0.01 is already "neg".
    tono: s => tono(s.desvPtsPct, 0.000001),
  },
  { concepto: "Ritmo (semanas)", texto: s => signado(s.ritmoSemanas, "sem", 1) },
];

/** Una columna por semana; la del concepto no se mueve. */
const TablaSemanal = ({ curva: { semanas, tieneLineaBase } }: { curva: ResultadoCurvaSemanal }) => (
  <div className="desborde curva-semanas">
    <table className="tabla">
      <thead>
        <tr>
          <th>Semana / Concepto</th>
          {semanas.map(({ sem, etiqueta, inicio, esCorte }) => (
            <th key={sem} className="num" data-corte={esCorte || undefined}>
              {etiqueta}
              {esCorte && " ★"}
              <small>{fechaCorta(inicio).slice(0, 5)}</small>
            </th>
          ))}
        </tr>
      </thead>
      <tbody>
        {[...(tieneLineaBase ? [BASE] : []), ...FILAS].map(fila => (
          <tr key={fila.concepto}>
            <th>{fila.concepto}</th>
            {semanas.map(semana => (
              <td
                key={semana.sem}
                className="num"
                data-corte={semana.esCorte || undefined}
                data-tono={fila.tono?.(semana)}
              >
                {fila.texto(semana)}
              </td>
            ))}
          </tr>
        ))}
      </tbody>
    </table>
  </div>
);

/**
 * Derived from the result of the calculation, so a change in its shape shows up here as a type
 * error.
 */
type Frente = ResultadoCurvaSemanal["frentes"][number];
/**
 * Makes a percentage column with one decimal. Limiting `campo` to these three names lets the
 * compiler check the lookup, and `satisfies` gives `f` its type without a further annotation.
 */
const pct1 = (titulo: string, campo: "pesoPct" | "metaAlCortePct" | "realAlCortePct") =>
  ({ titulo, num: true, celda: f => conUnidad(f[campo], "%", 1) }) satisfies ColumnaLectura<Frente>;

/**
 * A front without a code shows only its name, without the separator, and one without a sector
 * shows a dash.
 */
const FRENTES: readonly ColumnaLectura<Frente>[] = [
  { titulo: "Frente", celda: ({ codigo, nombre }) => (codigo ? `${codigo} · ${nombre}` : nombre) },
  { titulo: "Sector", celda: ({ sector }) => sector || "—" },
  pct1("Peso (%)", "pesoPct"),
  pct1("Meta al corte", "metaAlCortePct"),
  pct1("Real al corte", "realAlCortePct"),
  { titulo: "Desv. frente", num: true, celda: f => signado(f.desvFrentePct, "%", 1) },
  {
    titulo: "Impacto en obra",
    num: true,
    // Here the neutral band is wider: an impact of −0.05 points is written but has no tone, and
    // −0.06 is "neg". This keeps small differences between fronts from standing out.
    celda: ({ impactoGlobalPts: puntos }) => (
      <strong data-tono={tono(puntos, 0.05)}>{signado(puntos, "puntos")}</strong>
    ),
  },
  { titulo: "Horas-persona", num: true, celda: f => formatoNumero(f.horasPersona, 1) },
];

type Causa = ResultadoCurvaSemanal["paretoCausas"][number];
/**
 * The first two columns name a field and leave the reading to the table; the percentages use
 * `celda` because they need the unit and the dash for null. The accumulated column makes sense
 * only in the order in which the causes arrive, which is not changed here.
 */
const CAUSAS: readonly ColumnaLectura<Causa>[] = [
  { titulo: "Causa de incumplimiento", campo: "causa" },
  { titulo: "Compromisos no cumplidos", campo: "cantidad", formato: "num", dec: 0 },
  { titulo: "Incidencia (%)", num: true, celda: c => conUnidad(c.pct, "%", 1) },
  { titulo: "Acumulado (%)", num: true, celda: c => conUnidad(c.acumPct, "%", 1) },
];

export interface PropsCurvaSemanal {
  g: DocumentoGestion;
  corte: string;
  /**
   * When missing, it reaches the calculation as undefined, like the contract progress and the day;
   * this component sets no values of its own for them.
   */
  montosPartida?: Readonly<Record<string, number>>;
  avancesContrato?: readonly AvanceFechado[];
  hoy?: string;
  segunContrato?: SegunPlan | null;
}

export function CurvaSemanal(props: PropsCurvaSemanal) {
  // The default covers a missing property, so the note about the plan receives null and not
  // undefined.
  const { g, corte, montosPartida, avancesContrato, hoy, segunContrato = null } = props;
  // Whether the bars and the table are shown is local to the component: it starts visible on each
  // mount. These switches are not among the inputs of the memoised calculation below, so pressing
  // them does not by itself repeat it.
  const [barras, mostrarBarras] = useState(true);
  const [tabla, mostrarTabla] = useState(true);
  const curva = useMemo(
    () => calcularCurvaSemanal(g, corte, montosPartida, avancesContrato, hoy),
    [g, corte, montosPartida, avancesContrato, hoy],
  );
  const { semanas, indiceCorte, frentes, paretoCausas } = curva;
  // Undefined when the index does not point to a week; the figures are then left out and the chart
  // gets no cut-off mark. Further down the week is tested and not the index, because an index of 0
  // is a valid cut-off in the first week and would be taken as false.
  const semanaCorte = semanas[indiceCorte];
  return (
    <section className="curva-semanal">
      <div className="curva-cab">
        <Origen corte={corte} curva={curva} />
        <div className="curva-botones">
          <Boton presionado={barras} onClick={() => mostrarBarras(!barras)}>
            Barras semanales
          </Boton>
          <Boton presionado={tabla} onClick={() => mostrarTabla(!tabla)}>
            Tabla semanal Δ
          </Boton>
          <BotonInforme />
        </div>
      </div>
      {semanas.length === 0 ? (
        <p className="curva-vacia">
          Registre actividades operativas en Planificación para construir automáticamente la Curva S semanal
          (SEM 01, SEM 02…).
        </p>
      ) : (
        <>
          {semanaCorte && <AlCorte semana={semanaCorte} />}
          <Grafico
            id="curva-semanal-gestion"
            tipo="linea"
            unidad="%"
            corte={semanaCorte && indiceCorte}
            altura={285}
            datos={{
              titulo: "Curva S semanal de producción",
              categorias: semanas.map(({ etiqueta }) => etiqueta),
              series: seriesDe(curva, barras),
            }}
          />
          <p className="bloque-nota">
            {notaDelPlan("cronograma", { contrato: segunContrato, cronograma: null })}
          </p>
          {tabla && <TablaSemanal curva={curva} />}
          {frentes.length > 0 && (
            <Bloque titulo="Impacto ponderado por frente / sector al corte">
              <TablaResumen columnas={FRENTES} filas={frentes} />
            </Bloque>
          )}
          {paretoCausas.length > 0 && (
            <Bloque titulo="Pareto de causas de no cumplimiento (Last Planner)">
              <TablaResumen columnas={CAUSAS} filas={paretoCausas} />
            </Bloque>
          )}
        </>
      )}
    </section>
  );
}

/** La de la obra abierta, al día con sus cambios. */
export function CurvaSemanalObra() {
  // Without a view there is nothing to calculate from, so the error is shown or, until there is
  // one, the loading message. CurvaSemanal is mounted only after that, with its data complete.
  const { vista, error } = useVistaGestion();
  if (!vista) {
    return (
      <p className="curva-vacia" role="status">
        {error || "Cargando seguimiento semanal…"}
      </p>
    );
  }
  // Takes the data from the shared view, and if no weekly cut-off has been set, today takes its
  // place. `hoy` is also passed separately, because the calculation receives the cut-off and the
  // current day as different inputs.
  const { gestion, fechaCorteSemanal, montosPartida, avancesContrato, hoy, segunContrato } = vista;
  return (
    <CurvaSemanal
      g={gestion}
      corte={fechaCorteSemanal || hoy}
      montosPartida={montosPartida}
      avancesContrato={avancesContrato}
      hoy={hoy}
      segunContrato={segunContrato}
    />
  );
}
