// Personas, equipos y horas de trabajo frente a las del presupuesto.

import { memorizar } from "@marevia/shared/base/memorizar";
import type { DocumentoGestion } from "@marevia/shared/gestion/modelo";
import { Boton } from "../../../kit/Boton";
import { Grafico } from "../../../kit/Grafico";
import { Insignia } from "../../../kit/Insignia";
import { type ColumnaTramos, TablaTramos } from "../../../kit/TablaTramos";
import { navegarA } from "../../../nucleo/estado";
import { formatoNumero, textoConteo } from "../../../nucleo/formato";
import {
  consolidadoProductividad,
  type EstadoIsp,
  estadoIsp,
  type FilaProductividad,
  type MetasPartida,
} from "../calculo/productividad";
import type { Gestion, PropsGestion } from "../gestion";
import { useMetas } from "../metas";
import { Parte, Tarjetas } from "./piezas";

/**
 * The calculation takes activities, field reports and targets as separate arguments instead of the
 * whole document, so what is remembered hangs only on what it reads. Changes to people or
 * equipment, for instance, are not among its inputs.
 */
const consolidar = memorizar(
  (actividades: DocumentoGestion["actividades"], partes: DocumentoGestion["partes"], metas: MetasPartida) =>
    consolidadoProductividad({ actividades, partes }, metas),
);
/**
 * Both the strip of cards and the productivity view get their figures through here, so the global
 * index they show comes from the same calculation. What it returns is shared: treat it as
 * read-only.
 */
const consolidadoDe = ({ g }: Gestion, metas: MetasPartida) => consolidar(g.actividades, g.partes, metas);

/**
 * Being a Record over EstadoIsp, a new state will not compile until it is given a tone here. The
 * same classes serve the card, the table badge and the global figure.
 */
const TONO_ISP: Readonly<Record<EstadoIsp, string>> = {
  eficiente: "est-ok",
  alerta: "est-rev",
  perdida: "est-err",
  sin_meta: "est-info",
};

const horas = (valor: number): string => `${formatoNumero(valor, 1)} hh`;

/**
 * Draws the summary cards, each tied to the tab it opens, and the two shortcuts to the budget. The
 * productivity card copes with a null index: it shows a dash, and the tone comes from whatever
 * estadoIsp answers for null.
 */
export function TiraCampo({ gestion }: PropsGestion) {
  const { g, permite, ocupado, pestana, irATab, sembrar } = gestion;
  const { metasPartida, disponible } = useMetas();
  const { ispGlobal, hhGanadasTotal, hhRealesTotal } = consolidadoDe(gestion, metasPartida);
  const { recursosEq } = disponible;
  const { personas, equipos, incidencias, documentos } = g;
  // Counts only these two exact functions. The rest of the staff are still in the card's main
  // figure, which is the length of the whole list.
  const direccion = personas.filter(({ funcion }) => funcion === "Capataz" || funcion === "Residente").length;
  const cerradas = incidencias.filter(({ estado }) => estado === "Cerrada").length;
  // Whatever is not "Cerrada" counts as open, including any other state. With 7 incidents and 5
  // closed, the card says 2 open and turns on its alert.
  const abiertas = incidencias.length - cerradas;
  const disponibles = equipos.filter(({ estado }) => estado === "Disponible").length;
  // Decides whether the synchronising button stands out. It does with no people registered, or
  // when the budget has more equipment than the site: 5 against 3 highlights it, 3 against 5 does
  // not. Only the quantities are compared, not which machines they are.
  const faltan = personas.length === 0 || recursosEq > equipos.length;
  return (
    <Tarjetas
      actual={pestana}
      irATab={irATab}
      tarjetas={[
        {
          etq: "Equipo de Obra",
          valor: personas.length,
          sub: personas.length > 0 ? `${direccion} dirección/frentes` : "Registre o traiga desde Proyecto",
          pestana: "personas",
        },
        {
          etq: "Flota de Equipos",
          valor: `${disponibles} / ${equipos.length}`,
          sub:
            recursosEq > 0
              ? `${textoConteo(recursosEq, "equipo", "equipos")} en Presupuesto / HM`
              : "Disponibles en frente",
          pestana: "equipos",
        },
        {
          etq: "Productividad MO (ISP)",
          valor: (
            <span
              data-est={TONO_ISP[estadoIsp(ispGlobal)]}
              className={ispGlobal === null ? "ges-sin-cifra" : ""}
            >
              {ispGlobal === null ? "—" : formatoNumero(ispGlobal)}
            </span>
          ),
          sub:
            hhRealesTotal > 0
              ? `${formatoNumero(hhGanadasTotal, 1)} HH APU vs. ${formatoNumero(hhRealesTotal, 1)} HH real`
              : "Compare HH APU vs. Partes",
          alerta: estadoIsp(ispGlobal) === "perdida",
          pestana: "productividad_ip",
        },
        {
          etq: "Calidad y Seguridad",
          valor: textoConteo(abiertas, "abierta", "abiertas"),
          sub: `${textoConteo(cerradas, "liberada", "liberadas")} · ${documentos.length} planos/docs`,
          alerta: abiertas > 0,
          pestana: "incidencias",
        },
      ]}
    >
      <div className="kpi ges-tarjeta-acciones">
        <div className="kpi-etq">Sincronización con Presupuesto</div>
        <Boton
          id="btn-sincronizar-campo"
          chico
          variante={faltan ? "primario" : undefined}
          title="Traer Residente/Supervisor de Proyecto y los equipos de Recursos / Calculadora HM"
          {...permite("guardar", "personas")}
          onClick={() => sembrar("campo")}
        >
          {ocupado ? "Sincronizando…" : "⚡ Traer de Presupuesto / HM"}
        </Boton>
        <Boton
          chico
          title="Abrir calculadora de Costo horario de equipos (HM)"
          onClick={() => navegarA("equipos_hm")}
        >
          Tarifas HM →
        </Boton>
      </div>
    </Tarjetas>
  );
}

// ——— Productividad ———

type Fila = FilaProductividad & { id: string };

/**
 * Adds the plus sign only above zero. A negative value already carries its minus from the number
 * format, and zero has no sign.
 */
const signo = (valor: number): string => `${valor > 0 ? "+" : ""}${horas(valor)}`;

/**
 * Works directly as a table cell, since it takes the whole row as its argument. The row's state is
 * renamed to estado because its field has the same name as the imported function estadoIsp.
 * Without an index the text is "Pendiente", and only a loss adds a word after the number.
 */
function EtiquetaIsp({ isp, estadoIsp: estado }: Fila) {
  const texto =
    isp === null ? "Pendiente" : `ISP ${formatoNumero(isp)}${estado === "perdida" ? " · Pérdida" : ""}`;
  return <Insignia texto={texto} clase={TONO_ISP[estado]} />;
}

/**
 * Shortens the numeric columns whose cell is plain text; those that need markup or a tone are
 * written out in full in COLUMNAS.
 */
const cifra = (titulo: string, ancho: number, celda: (fila: Fila) => string): ColumnaTramos<Fila> => ({
  titulo,
  ancho,
  num: true,
  celda,
});

/**
 * A dash means the figure cannot be given, which is different from zero. Earned hours show it
 * unless there are some, or unless the activity has a target and real hours: then a 0 is worth
 * seeing, because people worked and earned nothing. The equipment column needs just one of its two
 * figures above zero to show both.
 */
const COLUMNAS: readonly ColumnaTramos<Fila>[] = [
  {
    titulo: "Actividad",
    ancho: 196,
    crecer: true,
    celda: ({ codigo, nombre }) => (
      <b>
        {codigo} · {nombre}
      </b>
    ),
  },
  { titulo: "Partida APU", ancho: 84, celda: ({ partidaCod }) => partidaCod || "—" },
  {
    titulo: "Producción Real",
    ancho: 206,
    num: true,
    celda: ({ produccionReal, metradoMeta, unidad, avancePct }) => (
      <>
        <b>{formatoNumero(produccionReal)}</b> / {formatoNumero(metradoMeta)} {unidad} (
        {formatoNumero(avancePct, 0)} %)
      </>
    ),
  },
  cifra("Ratio APU (hh/und)", 76, f => (f.hhUnitMeta > 0 ? formatoNumero(f.hhUnitMeta, 3) : "—")),
  cifra("Ratio Real (hh/und)", 76, f => (f.ratioRealHh === null ? "—" : formatoNumero(f.ratioRealHh, 3))),
  cifra("HH Ganadas", 84, f =>
    f.hhGanadas > 0 || (f.hhUnitMeta > 0 && f.hhReales > 0) ? horas(f.hhGanadas) : "—",
  ),
  cifra("HH Reales", 84, f => (f.hhReales > 0 ? horas(f.hhReales) : "—")),
  {
    titulo: "Brecha HH",
    ancho: 84,
    num: true,
    // The gap is shown only when there are both a target and hours worked, since without either
    // there is nothing to compare. Zero counts as good, the same limit the balance card uses.
    celda: ({ hhUnitMeta, hhReales, desviacionHh }) =>
      hhUnitMeta > 0 && hhReales > 0 ? (
        <span data-est={desviacionHh >= 0 ? "est-ok" : "est-err"}>{signo(desviacionHh)}</span>
      ) : (
        "—"
      ),
  },
  { titulo: "Índice ISP", ancho: 148, celda: EtiquetaIsp },
  cifra("HM Equipos (APU / Real)", 104, ({ hmGanadas, hmReales }) =>
    hmGanadas > 0 || hmReales > 0 ? `${formatoNumero(hmGanadas, 1)} / ${formatoNumero(hmReales, 1)} hm` : "—",
  ),
];

/**
 * Limits the columns of the chart only; the table below receives all the measured rows.
 */
const MAX_GRAFICO = 12;

/**
 * Shows the global figures, the chart and the table from one consolidated result. Activities with
 * no real hours do not reach the chart or the table; those that do report production are counted
 * in a note instead.
 */
export function VistaProductividad({ gestion }: PropsGestion) {
  const { metasPartida } = useMetas();
  // The totals come from the consolidated result and are not added up again from the rows filtered
  // below. Those rows are also shared with the other view, so they must not be sorted in place:
  // filter makes a new array before sort touches it. The id added to each row is its activity's.
  const { filas, ispGlobal, hhGanadasTotal, hhRealesTotal, desviacionHhTotal } = consolidadoDe(
    gestion,
    metasPartida,
  );
  // Lo que se midió, y lo que peor va primero.
  const medidas = filas
    .filter(({ hhReales }) => hhReales > 0)
    .map(f => ({ ...f, id: f.actividadId }))
    .sort((a, b) => (a.isp ?? Infinity) - (b.isp ?? Infinity));
  // As the rows are already ordered from the lowest index up, with those lacking one at the end,
  // the cut keeps the worst 12. With 20 measured activities, 8 are seen only in the table.
  const conHoras = medidas.slice(0, MAX_GRAFICO);
  // Has to start from filas, because medidas has already dropped whatever has no hours. An
  // activity with 30 units produced and 0 hours counts here; one with no production and no hours
  // does not.
  const sinMedir = filas.filter(
    ({ produccionReal, hhReales }) => produccionReal > 0 && hhReales === 0,
  ).length;
  return (
    <>
      <Tarjetas
        tarjetas={[
          {
            etq: "ISP Global Mano de Obra",
            valor:
              ispGlobal === null ? (
                "Sin partes"
              ) : (
                <span data-est={TONO_ISP[estadoIsp(ispGlobal)]}>{formatoNumero(ispGlobal)}</span>
              ),
            sub: "ISP = HH Ganadas APU ÷ HH Reales (≥ 1.00 = eficiente)",
          },
          {
            etq: "HH Ganadas (Meta APU)",
            valor: horas(hhGanadasTotal),
            sub: "Horas previstas según aporte HH del APU",
          },
          {
            etq: "HH Reales en Campo",
            valor: horas(hhRealesTotal),
            sub: "Suma de horas-persona en partes confirmados",
          },
          {
            etq: "Balance de Horas-Hombre",
            valor: signo(desviacionHhTotal),
            sub: desviacionHhTotal >= 0 ? "Ahorro neto frente al APU" : "Sobreconsumo de HH en campo",
            alerta: desviacionHhTotal < 0,
          },
        ]}
      />
      {conHoras.length > 0 && (
        <Parte
          rotulo="CURVA COMPARATIVA DE CUADRILLAS · HH PREVISTAS VS. REALES"
          titulo="Desempeño de Mano de Obra por Actividad Operativa"
        >
          <Grafico
            id="campo-isp-hh"
            tipo="columnas"
            altura={220}
            datos={{
              titulo: "Horas-hombre ganadas (APU) vs. reales (campo)",
              categorias: conHoras.map(({ codigo }) => codigo),
              series: [
                {
                  nombre: "HH Ganadas (Meta APU)",
                  valores: conHoras.map(({ hhGanadas }) => hhGanadas),
                  color: "--g-programado",
                },
                {
                  nombre: "HH Reales (Partes de campo)",
                  valores: conHoras.map(({ hhReales }) => hhReales),
                  color: "--g-ejecutado",
                },
              ],
            }}
          />
        </Parte>
      )}
      {sinMedir > 0 && (
        <p className="bloque-nota">
          {textoConteo(sinMedir, "actividad tiene", "actividades tienen")} producción sin horas-persona en sus
          partes: no se puede medir.
        </p>
      )}
      <TablaTramos
        rotulo="Productividad por actividad"
        columnas={COLUMNAS}
        filas={medidas}
        fijas={1}
        vacio={
          <p className="ges-sin-filas">
            Vincule actividades a partidas con APU (o inicialice Last Planner desde el Presupuesto) y confirme
            partes de campo con horas-persona para calcular el ISP.
          </p>
        }
      />
    </>
  );
}
