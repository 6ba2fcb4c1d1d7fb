// El estado del plan semanal de un vistazo y, en una obra sin planificar, por dónde empezar.

import { calcularConsolidadoPpc, META_LEAN } from "@marevia/shared/gestion/lps-calculos";
import type { DocumentoGestion } from "@marevia/shared/gestion/modelo";
import { ppc } from "@marevia/shared/gestion/modelo-lean";
import { useMemo, useState } from "react";
import { Boton } from "../../../kit/Boton";
import { navegarA } from "../../../nucleo/estado";
import { formatoNumero, textoConteo } from "../../../nucleo/formato";
import { invocarConAviso } from "../../../nucleo/peticiones";
import { avisarArchivo } from "../archivo";
import { datosLookahead } from "../calculo/lookahead";
import type { PropsGestion } from "../gestion";
import { useMetas } from "../metas";
import { fechaBase, hoyDe } from "./fecha-base";
import { Tarjetas } from "./piezas";

/**
 * Start screen for a site with neither activities nor weeks; ResumenLps makes that choice. The
 * first button seeds through sembrar("lean"), and its label changes with the state: the busy text
 * wins, then the number of partidas when it is above zero, then the generic guide wording. The
 * other two buttons lead out by hand, to the week form or to the schedule tab.
 */
function Bienvenida({ gestion }: PropsGestion) {
  // The result of permite is spread straight into each Boton, so whatever disabled and title it
  // yields for that action and table reach the button unchanged.
  const { permite, ocupado, sembrar, abrirFormulario } = gestion;
  const { partidasConMetrado, capitulos } = useMetas().disponible;
  // Each title also serves as the React key of its step, so titles must stay distinct. The printed
  // number comes from the position, so reordering the pairs renumbers the steps. A count of 0
  // capitulos is shown as 1.
  const pasos = [
    ["Plan Maestro y Frentes", `${capitulos || 1} capítulos detectados en presupuesto`],
    ["Sectorización y Takt", "Balance de metrados, HH/sector y tren de actividades"],
    ["Lookahead 4S + ITE", "Análisis y liberación anticipada de restricciones"],
    ["Plan Semanal (7 días)", "Compromisos firmes por capataz/responsable"],
    ["PPC % y Causas CNC", "Confiabilidad semanal (meta ≥ 80 %) y mejora continua"],
  ] as const;
  return (
    <section className="ges-bienvenida">
      <span className="ges-rotulo">LAST PLANNER SYSTEM® · FLUJO LEAN CONSTRUCTION</span>
      <h2>Active la planificación colaborativa y el control semanal de producción</h2>
      <p>
        Conecte directamente su presupuesto con el campo: estructure frentes/sectores, evalúe el{" "}
        <b>Lookahead de 4 semanas</b>, libere restricciones para formar el{" "}
        <b>Inventario de Trabajo Ejecutable (ITE)</b>, comprometa el <b>Plan Semanal</b> y mida el{" "}
        <b>PPC %</b>.
      </p>
      <div className="banda">
        <Boton variante="primario" {...permite("guardar", "personas")} onClick={() => sembrar("lean")}>
          {ocupado
            ? "Inicializando Last Planner…"
            : partidasConMetrado > 0
              ? `⚡ Inicializar Last Planner con ${partidasConMetrado} partidas`
              : "⚡ Crear estructura guía Last Planner"}
        </Boton>
        <Boton {...permite("guardar", "semanas")} onClick={() => abrirFormulario("semanas")}>
          + Plan semanal manual
        </Boton>
        <Boton onClick={() => navegarA("gestion_plan", { pestana: "cronograma" })}>
          Ir a Cronograma operativo →
        </Boton>
      </div>
      <ol className="ges-pasos">
        {pasos.map(([titulo, texto], i) => (
          <li key={titulo}>
            <b>0{i + 1}</b>
            <strong>{titulo}</strong>
            <span>{texto}</span>
          </li>
        ))}
      </ol>
    </section>
  );
}

/**
 * Picks the week the summary tile reports: the first committed one, else the first draft, else the
 * last in the list, and undefined when there are none. With weeks Cerrada, Borrador, Comprometida
 * in that order, the third is chosen although the draft comes earlier. This differs from
 * planInicial in the week view, which prefers the last closed week.
 */
const semanaActual = ({ semanas }: DocumentoGestion) =>
  semanas.find(({ estado }) => estado === "Comprometida") ??
  semanas.find(({ estado }) => estado === "Borrador") ??
  semanas.at(-1);

/**
 * The count in partes only feeds the label; the request itself is sent with an empty object, so
 * changing the number does not change what is exported.
 */
function BotonInforme({ partes }: { partes: number }) {
  const [imprimiendo, ocupar] = useState(false);
  const imprimir = async () => {
    ocupar(true);
    // The busy flag is lowered before the result is examined, so the label recovers even when
    // nothing usable comes back. A falsy result skips the notice, because there is no ruta to
    // show.
    const hecho = await invocarConAviso("gestion:informeSemanalPdf", {});
    ocupar(false);
    if (hecho) avisarArchivo("Informe ejecutivo de reunión semanal exportado en PDF.", hecho.ruta);
  };
  return (
    <Boton chico onClick={imprimir}>
      {imprimiendo ? "PDF…" : `Informe PDF (${textoConteo(partes, "parte", "partes")})`}
    </Boton>
  );
}

/**
 * Summary strip for a site that already has activities or weeks. It gathers its figures from the
 * same document g and hands them to Tarjetas, where each tile with a pestana becomes a button for
 * that tab.
 */
function Tira({ gestion }: PropsGestion) {
  const { g, editable, permite, pestana, irATab, verSemana, sembrar } = gestion;
  const { disponible } = useMetas();
  // Two reference dates are needed. Overdue items are judged against hoy, while the lookahead
  // starts at inicio, which is later when the site has not begun: with today 2025-03-10 and a
  // start of 2025-04-01, the horizon opens on 1 April but restrictions are still compared with 10
  // March. In a demo both are the demo date.
  const hoy = hoyDe(gestion);
  const inicio = fechaBase(gestion);
  // Both memos depend on the identity of g, so a change has to arrive as a new document object;
  // mutating g in place would leave these figures stale.
  const consolidado = useMemo(() => calcularConsolidadoPpc(g, hoy), [g, hoy]);
  const { listasIte, totalHorizonte, pctIte, atrasadas } = useMemo(
    () => datosLookahead(g, inicio),
    [g, inicio],
  );
  // A null accumulated PPC means there is no figure to judge and is shown as "Sin cierre", not as
  // 0 %. Reaching META_LEAN exactly already counts as met.
  const { ppcAcumuladoGlobal, totalCumplidos, totalCompromisos } = consolidado;
  // Open means any state other than "Liberada", so a new intermediate state would be counted here
  // without further changes.
  const abiertas = g.restricciones.filter(({ estado }) => estado !== "Liberada");
  // Dates are compared as year-first text, which sorts in calendar order. The comparison is
  // strict: a restriction due today is not yet overdue.
  const vencidas = abiertas.filter(({ hasta }) => hasta < hoy).length;
  const semana = semanaActual(g);
  // With no week at all the tile falls back to 0 / 0, since ppc needs a week id.
  const { cumplidos, total } = semana ? ppc(g, semana.id) : { cumplidos: 0, total: 0 };
  const confirmados = g.partes.filter(({ estado }) => estado === "Confirmado").length;
  // Summary rows are left out because this count is set against partidasConMetrado to decide
  // whether to offer the sync button: 120 partidas against 100 tasks shows it, 120 against 120
  // hides it.
  const tareas = g.actividades.filter(({ resumen }) => !resumen).length;
  return (
    <Tarjetas
      actual={pestana}
      irATab={irATab}
      tarjetas={[
        {
          etq: "PPC Acumulado",
          valor:
            ppcAcumuladoGlobal === null ? (
              "Sin cierre"
            ) : (
              <span data-est={ppcAcumuladoGlobal >= META_LEAN ? "est-ok" : "est-rev"}>
                {formatoNumero(ppcAcumuladoGlobal, 1)} %
              </span>
            ),
          sub: `${totalCumplidos} de ${totalCompromisos} cumplidos · Meta ≥ ${META_LEAN} %`,
          pestana: "ppc_cnc",
        },
        {
          etq: "Inventario Ejecutable (ITE · 4S)",
          valor: `${listasIte} / ${totalHorizonte}`,
          sub:
            pctIte === null
              ? "Ajuste fechas en Lookahead"
              : `${formatoNumero(pctIte, 0)} % libre en horizonte${atrasadas > 0 ? ` · ${textoConteo(atrasadas, "atrasada", "atrasadas")}` : ""}`,
          alerta: atrasadas > 0,
          pestana: "lookahead",
        },
        {
          etq: "Restricciones Abiertas",
          valor: abiertas.length,
          sub: `${textoConteo(vencidas, "vencida", "vencidas")}${vencidas > 0 ? " · liberar urgente" : " al corte"}`,
          alerta: vencidas > 0,
          pestana: "restricciones_lean",
        },
        {
          etq: semana?.nombre || "Plan Semanal",
          valor: `${cumplidos} / ${total}`,
          sub: semana ? `Estado: ${semana.estado}` : "Cree su primer plan semanal",
          pestana: "semana",
          // Tarjetas runs this before switching tab, so the week view opens on the same week the
          // tile describes instead of its own default. Without a week nothing is selected, yet the
          // tab still opens.
          alAbrir: () => semana && verSemana(semana.id),
        },
      ]}
    >
      <div className="kpi ges-tarjeta-acciones">
        <div className="kpi-etq">Acciones rápidas LPS</div>
        <Boton
          chico
          title="Simular Sectorización, Balance de Cuadrillas y Tren de Actividades"
          onClick={() => irATab("trenes")}
        >
          Tren Takt
        </Boton>
        {editable && disponible.partidasConMetrado > tareas && (
          <Boton
            chico
            title="Incorporar partidas faltantes del presupuesto como actividades operativas"
            {...permite("guardar", "personas")}
            onClick={() => sembrar("lean")}
          >
            + Sincronizar partidas
          </Boton>
        )}
        <BotonInforme partes={confirmados} />
      </div>
    </Tarjetas>
  );
}

/**
 * The choice sits in a component without hooks of its own, so moving from the welcome to the strip
 * swaps whole components and never alters the hook order inside either. One activity or one week
 * is enough to leave the welcome.
 */
export function ResumenLps({ gestion }: PropsGestion) {
  const { actividades, semanas } = gestion.g;
  return actividades.length === 0 && semanas.length === 0 ? (
    <Bienvenida gestion={gestion} />
  ) : (
    <Tira gestion={gestion} />
  );
}
