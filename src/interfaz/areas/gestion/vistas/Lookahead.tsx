// La matriz de las próximas semanas: qué toca cada día y qué se puede ejecutar ya.
import { addDays } from "@marevia/shared/base/dates";
import { useMemo } from "react";
import { Boton } from "../../../kit/Boton";
import { Insignia } from "../../../kit/Insignia";
import { SelectorCabecera } from "../../../kit/SelectorCabecera";
import { type ColumnaTramos, TablaTramos } from "../../../kit/TablaTramos";
import { fechaCorta, formatoNumero, textoConteo, unirPuntos } from "../../../nucleo/formato";
import { useRecordado } from "../../../nucleo/recordado";
import { type DatosLookahead, datosLookahead, type FilaLookahead } from "../calculo/lookahead";
import type { Gestion, PropsGestion } from "../gestion";
import { numeroGestion, unirSi } from "../rotulos";
import { fechaBase } from "./fecha-base";
import { CampoFecha } from "./piezas";

/**
 * Draws a window of coming weeks as a day matrix and lets the user record a restriction on an
 * activity or commit it to a weekly plan. `datosLookahead` turns the document, the start date and
 * the number of weeks into days, rows and totals; the view then narrows the rows by front and by
 * readiness before handing them to the table. The day headings, the bars and the width of their
 * column share one pixel measure. The row's `estadoIte` governs its badge, the tone of its bar and
 * whether it can be committed.
 */
const HORIZONTES = [
  ["3", "3 semanas"],
  ["4", "4 semanas (Estándar LPS)"],
  ["6", "6 semanas"],
] as const;

/**
 * The row's `id` is the activity's own id, added when the rows are filtered; the action buttons
 * pass it to the forms.
 */
type Fila = FilaLookahead & { id: string };

/**
 * Pixels per day. The heading grid, the column width and the offset and length of each bar are all
 * multiples of it, so using another figure in just one of them would shift bars away from their
 * dates.
 */
const ANCHO_DIA = 18;

/** Pasa la actividad al primer plan en borrador; sin él, primero se crea el plan. */
function comprometer({ g, abrirFormulario }: Gestion, { id: actividad }: Fila): void {
  // The first draft in the stored order of `g.semanas` wins, which need not be the one that starts
  // earliest.
  const plan = g.semanas.find(({ estado }) => estado === "Borrador");
  // With no draft, `plan &&` yields undefined and the form opens without preset values. With one,
  // the due date is four days after the plan starts: a plan beginning on the 3rd proposes the 7th.
  abrirFormulario("compromisos", plan && { semana: plan.id, actividad, hasta: addDays(plan.inicio, 4) });
}

/**
 * Turns readiness into a badge. Free rows leave early; for the others the tooltip lists every
 * impediment, while the badge names one kind only. Restrictions get their own badge, and any
 * remaining state is shown as missing material, so a new state added to the calculation would land
 * there unless a branch is added.
 */
function EstadoEjecutable({ estadoIte, ...fila }: FilaLookahead) {
  if (estadoIte === "ite_libre") return <Insignia texto="ITE Libre" clase="est-ok" />;
  const { restriccionesAbiertas, restriccionesVencidas, materialesFaltantes, impedimentosTexto } = fila;
  return (
    <span title={impedimentosTexto.join(" · ")}>
      {estadoIte === "con_restricciones" ? (
        <Insignia
          texto={`${restriccionesAbiertas} restricc.${restriccionesVencidas > 0 ? " (!)" : ""}`}
          clase="est-rev"
        />
      ) : (
        <Insignia texto={`Falta material (${materialesFaltantes})`} clase="est-err" />
      )}
    </span>
  );
}

/** Los días de la ventana, agrupados por semana. */
function CabeceraDias({ dias }: Pick<DatosLookahead, "dias">) {
  // One grid holds both heading rows. A week title is emitted only where the week index differs
  // from the previous day's, and it spans as many columns as that week has days. For 14 days in
  // two weeks of 7, titles appear at positions 0 and 7 and fill the 14 columns, so the day cells
  // wrap to the second row. Days of the same week must therefore be contiguous.
  return (
    <span className="ges-dias-cab" style={{ gridTemplateColumns: `repeat(${dias.length}, ${ANCHO_DIA}px)` }}>
      {dias.map(({ fecha, semanaIdx }, i) =>
        dias[i - 1]?.semanaIdx === semanaIdx ? null : (
          <b
            key={semanaIdx}
            style={{ gridColumn: `span ${dias.filter(dia => dia.semanaIdx === semanaIdx).length}` }}
          >
            SEMANA {String(semanaIdx).padStart(2, "0")} ({fechaCorta(fecha).slice(0, 5)})
          </b>
        ),
      )}
      {dias.map(({ fecha, letraDia }) => (
        <span key={fecha}>
          {letraDia}
          <br />
          {fecha.slice(8)}
        </span>
      ))}
    </span>
  );
}

/**
 * Draws a single bar from the first active day to the last, so inactive days in between are
 * covered too.
 */
function BarraDias({ diasActivos, actividad, estadoIte }: FilaLookahead) {
  // An overdue activity gets its due date in words instead of a bar, whatever its active days are.
  if (actividad.atrasada)
    return <span className="est-err">Debió terminar el {fechaCorta(actividad.fin)}</span>;
  const primero = diasActivos.indexOf(true);
  // `indexOf` gives -1 when no day in the window is active; without this exit the bar would get a
  // negative margin.
  if (primero < 0) return null;
  // Both ends count, hence the +1. Active days at positions 2 to 5 give 4 days, a left margin of 2
  // × 18 + 1 = 37 px and a width of 4 × 18 - 3 = 69 px, which leaves a small gap at each side.
  const dias = diasActivos.lastIndexOf(true) - primero + 1;
  // Being blocked outranks being critical: a critical activity with impediments takes the blocked
  // tone, and the critical tone is kept for those that can be executed.
  const tono = estadoIte !== "ite_libre" ? "bloqueada" : actividad.critica ? "critica" : "libre";
  return (
    <span
      className="ges-barra"
      data-tono={tono}
      title={`${fechaCorta(actividad.inicio)} → ${fechaCorta(actividad.fin)}`}
      style={{ marginLeft: primero * ANCHO_DIA + 1, width: dias * ANCHO_DIA - 3 }}
    />
  );
}

/**
 * Permissions are asked once per build of the columns, not once per row, so the columns must be
 * rebuilt when `gestion` changes.
 */
function columnasDe(gestion: Gestion, dias: DatosLookahead["dias"]): readonly ColumnaTramos<Fila>[] {
  const { permite, abrirFormulario } = gestion;
  const restringir = permite("guardar", "restricciones");
  const prometer = permite("guardar", "compromisos");
  return [
    {
      titulo: "Actividad / Frente",
      ancho: 236,
      crecer: true,
      clase: "ges-dos-lineas",
      celda: ({ actividad: a, frenteNombre }) => (
        <>
          <b title={a.nombre}>
            {a.codigo} · {a.nombre}
          </b>
          <small className="ges-menor">
            {unirSi(
              frenteNombre,
              `${fechaCorta(a.inicio)} → ${fechaCorta(a.fin)}`,
              a.critica && "Ruta crítica",
            )}
          </small>
        </>
      ),
    },
    {
      titulo: "Metrado",
      ancho: 116,
      num: true,
      clase: "ges-dos-lineas",
      // Progress appears only above zero, so an activity not yet started shows just its quantity
      // and unit.
      celda: ({ actividad, pctFisico }) => (
        <>
          {formatoNumero(actividad.cantidad)} {actividad.unidad}
          {pctFisico > 0 && <small className="ges-menor">Avance: {numeroGestion(pctFisico)} %</small>}
        </>
      ),
    },
    {
      titulo: "Responsable",
      ancho: 100,
      clase: "tramos-corta",
      celda: ({ responsableNombre }) => <span title={responsableNombre}>{responsableNombre}</span>,
    },
    { titulo: "Estado ITE", ancho: 134, celda: EstadoEjecutable },
    {
      titulo: "Días",
      cabecera: <CabeceraDias dias={dias} />,
      ancho: dias.length * ANCHO_DIA,
      clase: "ges-columna-dias",
      celda: BarraDias,
    },
    {
      titulo: "Acciones LPS",
      ancho: 164,
      clase: "ges-columna-acciones ges-acciones-matriz",
      // Recording a restriction depends on permission alone, while committing also needs the row
      // to be free. The permission's own message, when there is one, takes precedence in the
      // tooltip over the reason tied to readiness.
      celda: fila => (
        <span className="ges-acciones">
          <Boton
            chico
            disabled={restringir.disabled}
            title={restringir.title ?? "Registrar restricción para liberar antes de ejecutar"}
            onClick={() => abrirFormulario("restricciones", { actividad: fila.id })}
          >
            + Restricc.
          </Boton>
          <Boton
            chico
            disabled={prometer.disabled || fila.estadoIte !== "ite_libre"}
            title={
              prometer.title ??
              (fila.estadoIte === "ite_libre"
                ? "Pasar al Plan Semanal como compromiso"
                : "Libere primero las restricciones para comprometer en semana")
            }
            onClick={() => comprometer(gestion, fila)}
          >
            + Semana
          </Boton>
        </span>
      ),
    },
  ];
}

type Filtro = "todas" | "listas" | "bloqueadas";

export function LookaheadLps({ gestion }: PropsGestion) {
  const { g } = gestion;
  const [inicio, empezar] = useRecordado("lookahead:inicio", () => fechaBase(gestion));
  // Kept as text because the selector's options are text; it becomes a number only when the window
  // is calculated.
  const [semanas, abarcar] = useRecordado("lookahead:semanas", "4");
  const [frente, elegirFrente] = useRecordado("lookahead:frente", "");
  const [filtro, filtrar] = useRecordado<Filtro>("lookahead:filtro", "todas");
  // Front and readiness are left out on purpose from the inputs: changing them does not
  // recalculate the window, and the totals in the selector and in the note cover all fronts.
  const datos = useMemo(() => datosLookahead(g, inicio, Number(semanas)), [g, inicio, semanas]);
  const { dias, fin, totalHorizonte, listasIte, bloqueadas, atrasadas } = datos;
  const columnas = useMemo(() => columnasDe(gestion, dias), [gestion, dias]);
  // An empty front lets every row through. For readiness, two booleans are compared: "listas"
  // keeps rows where being free is true, and "bloqueadas" keeps those where it is false, whatever
  // blocks them.
  const filas = useMemo(
    () =>
      datos.filas
        .filter(({ actividad }) => !frente || actividad.frente === frente)
        .filter(
          ({ estadoIte }) => filtro === "todas" || (estadoIte === "ite_libre") === (filtro === "listas"),
        )
        .map(fila => ({ ...fila, id: fila.actividad.id })),
    [datos, frente, filtro],
  );
  return (
    <>
      <div className="banda">
        <CampoFecha rotulo="Inicio ventana" valor={inicio} alCambiar={empezar} />
        <SelectorCabecera rotulo="Horizonte" valor={semanas} opciones={HORIZONTES} alCambiar={abarcar} />
        <SelectorCabecera
          rotulo="Frente"
          valor={frente}
          opciones={[
            ["", "Todos los frentes"],
            ...g.frentes.map(f => [f.id, unirPuntos(f.codigo, f.nombre)] as const),
          ]}
          alCambiar={elegirFrente}
        />
        <SelectorCabecera
          rotulo="Filtro ITE"
          valor={filtro}
          opciones={[
            ["todas", `Todas (${totalHorizonte})`],
            ["listas", `Listas en ITE (${listasIte})`],
            ["bloqueadas", `Con restricciones (${bloqueadas})`],
          ]}
          alCambiar={valor => filtrar(valor as Filtro)}
        />
        <span className="banda-nota">
          Ventana {fechaCorta(datos.inicio)} al {fechaCorta(fin)} ·{" "}
          <b>
            {listasIte} listas ITE · {bloqueadas} por liberar
            {atrasadas > 0 && ` · ${textoConteo(atrasadas, "atrasada", "atrasadas")}`}
          </b>
        </span>
      </div>
      <div className="ges-leyenda">
        <span>
          <i className="ges-barra" data-tono="libre" /> Libre
        </span>
        <span>
          <i className="ges-barra" data-tono="critica" /> Libre y crítica
        </span>
        <span>
          <i className="ges-barra" data-tono="bloqueada" /> Por liberar
        </span>
      </div>
      <TablaTramos
        rotulo="Lookahead"
        columnas={columnas}
        filas={filas}
        fijas={1}
        vacio={
          <p className="ges-sin-filas">
            No hay actividades programadas en esta ventana de fechas. Ajuste la fecha «Inicio ventana» o
            agregue actividades.
          </p>
        }
      />
    </>
  );
}
