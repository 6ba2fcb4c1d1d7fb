// El tablero del plan semanal: lo comprometido día por día y sus partes de campo.
import { addDays } from "@marevia/shared/base/dates";
import { type DocumentoGestion, porId } from "@marevia/shared/gestion/modelo";
import { cumplido, ppc } from "@marevia/shared/gestion/modelo-lean";
import { producidoCompromiso } from "@marevia/shared/gestion/modelo-partes";
import type { RegistroG } from "@marevia/shared/gestion/modelo-tablas";
import { DIAS_SEMANA, rotuloRegistro } from "@marevia/shared/gestion/rotulos";
import { Boton } from "../../../kit/Boton";
import { EstadoVacio, Insignia } from "../../../kit/Insignia";
import { SelectorCabecera } from "../../../kit/SelectorCabecera";
import { fechaCorta, formatoNumero, textoConteo } from "../../../nucleo/formato";
import { impedimentosDe } from "../calculo/preparacion";
import { CAMPOS_COLECCION } from "../campos";
import { tonoEstado } from "../columnas-registro";
import type { Gestion, PropsGestion } from "../gestion";
import { numeroGestion } from "../rotulos";
import { hoyDe } from "./fecha-base";

type Compromiso = RegistroG<"compromisos">;

/**
 * Noon UTC read back with getUTCDay keeps the calendar day the same in every browser time zone;
 * local getters could slip to a neighbouring day. Index 0 is Sunday, so DIAS_SEMANA has to start
 * there: "2025-03-10" gives 1, Monday. A malformed date yields NaN, finds no name and throws on
 * toLowerCase.
 */
const nombreDia = (fecha: string): string =>
  DIAS_SEMANA[new Date(`${fecha}T12:00:00Z`).getUTCDay()]!.toLowerCase();

/** La última semana cerrada: es la que ya se puede juzgar. */
const planInicial = ({ semanas }: Pick<DocumentoGestion, "semanas">): RegistroG<"semanas"> | undefined =>
  semanas.findLast(({ estado }) => estado === "Cerrada") ?? semanas.at(-1);

/**
 * Opens the editor on a new row for partes, already filled from the commitment. The id stored in
 * compromiso is what ties the parte to it; the activity and the person responsible are copied to
 * save typing.
 */
function abrirParte({ abrirEditor }: Gestion, { id, actividad, responsable }: Compromiso): void {
  abrirEditor({
    titulo: "Parte del compromiso",
    accion: "guardar",
    tabla: "partes",
    campos: CAMPOS_COLECCION.partes,
    datos: { actividad, compromiso: id, responsable },
  });
}

/**
 * Both flags derive from the state of the same plan and are never true together; a draft has both
 * false.
 */
interface PropsCompromiso extends PropsGestion {
  compromiso: Compromiso;
  enCurso: boolean;
  cerrada: boolean;
}

/**
 * One commitment with its progress, its badge and the button to report on it. The badge follows a
 * fixed priority: fulfilled, then not fulfilled if the week is closed or the due date has passed,
 * then the number of restrictions, then "Preparada". A commitment due yesterday in a week still
 * committed reads "No cumplido"; one due today still shows its restrictions or its readiness.
 */
function FichaCompromiso({ gestion, compromiso, enCurso, cerrada }: PropsCompromiso) {
  const { g, permite } = gestion;
  // Taken apart instead of spread because the button adds a condition of its own: outside a
  // committed week it is disabled whatever the permission says, and the title then explains that
  // reason instead.
  const { disabled, title } = permite("guardar", "partes");
  const { id, actividad, cantidad, responsable, criterio } = compromiso;
  // This list drives the blocked mark on the row, the tooltip and the count in the badge, so the
  // three cannot disagree.
  const impedimentos = impedimentosDe(g, actividad);
  // Ya juzgado, lo que importa es si se cumplió.
  const resultado = cumplido(g, compromiso)
    ? { texto: "Cumplido", clase: "est-ok" }
    : cerrada || compromiso.hasta < hoyDe(gestion)
      ? { texto: "No cumplido", clase: "est-err" }
      : null;
  // The attribute must vanish when nothing blocks. React writes a false data attribute as the text
  // "false", which a selector testing only for its presence would still match; undefined removes
  // it.
  return (
    <li className="ges-compromiso" data-bloqueado={impedimentos.length > 0 || undefined}>
      <strong>{rotuloRegistro(g, "actividades", actividad)}</strong>
      <span>
        {numeroGestion(producidoCompromiso(g, id))} / {numeroGestion(cantidad)}{" "}
        {porId(g.actividades).get(actividad)?.unidad}
      </span>
      <span className="ges-rotulo">{rotuloRegistro(g, "personas", responsable)}</span>
      <span title={impedimentos.join(" · ") || undefined}>
        {resultado ? (
          <Insignia {...resultado} />
        ) : impedimentos.length > 0 ? (
          <Insignia
            texto={textoConteo(impedimentos.length, "restricción", "restricciones")}
            clase="est-rev"
          />
        ) : (
          <Insignia texto="Preparada" clase="est-ok" />
        )}
      </span>
      <small title={criterio}>{criterio}</small>
      <Boton
        chico
        disabled={disabled || !enCurso}
        title={enCurso ? title : "Los partes se registran en una semana comprometida."}
        onClick={() => abrirParte(gestion, compromiso)}
      >
        Parte de campo
      </Boton>
    </li>
  );
}

/** Un plan semanal, día por día. */
export function VistaSemana({ gestion }: PropsGestion) {
  // The semana held in gestion may be unset or name a week that no longer exists; either way the
  // lookup fails and planInicial decides.
  const { g, permite, abrirFormulario, semana: elegida, verSemana } = gestion;
  const { disabled, title } = permite("guardar", "compromisos");
  const plan = porId(g.semanas).get(elegida) ?? planInicial(g);
  // planInicial ends in the last element, so reaching this branch means there are no weeks at all.
  // If activities are missing too, nothing is drawn, the same condition under which ResumenLps
  // shows its welcome; otherwise the empty state explains how to begin.
  if (!plan) {
    return g.actividades.length === 0 ? null : (
      <EstadoVacio titulo="Todavía no hay un plan semanal">
        <p>
          Cree el plan en Planes semanales, agregue compromisos y compruebe restricciones antes de
          comprometerlo.
        </p>
      </EstadoVacio>
    );
  }
  const { id, estado, inicio } = plan;
  // The percentage is renamed to keep the imported ppc function visible in this scope. It may be
  // null, which the header prints as a dash instead of 0 %.
  const { ppc: pct, cumplidos, total } = ppc(g, id);
  const suyos = g.compromisos.filter(({ semana }) => semana === id);
  // New commitments enter only while the plan is a draft, and partes only once it is committed, so
  // the two buttons are never both usable for the same plan.
  const enBorrador = estado === "Borrador";
  return (
    <>
      <div className="banda">
        <SelectorCabecera
          rotulo="Plan"
          valor={id}
          opciones={g.semanas.map(s => [s.id, `${s.nombre} · ${fechaCorta(s.inicio)}`])}
          alCambiar={verSemana}
        />
        <Insignia texto={estado} clase={tonoEstado(estado)} />
        <dl className="ges-cifras">
          <dt>PPC</dt>
          <dd title="Cumplimiento a tiempo">{pct === null ? "—" : `${formatoNumero(pct, 1)} %`}</dd>
          <dt>Compromisos cumplidos</dt>
          <dd>
            {cumplidos} / {total}
          </dd>
          <dt>Restricciones abiertas</dt>
          <dd>{g.restricciones.filter(r => r.estado !== "Liberada").length}</dd>
        </dl>
        <Boton
          variante="primario"
          disabled={disabled || !enBorrador}
          title={enBorrador ? title : "Solo un plan en borrador admite compromisos nuevos."}
          onClick={() => abrirFormulario("compromisos", { semana: id })}
        >
          + Compromiso
        </Boton>
      </div>
      <div className="ges-semana">
        {Array.from({ length: 7 }, (_, i) => {
          // The seven columns run from the plan's own start, not from a fixed Monday, which is why
          // the day name is worked out from each date. A plan starting on Wednesday 2025-03-12
          // ends on Tuesday 2025-03-18.
          const fecha = addDays(inicio, i);
          // A commitment is placed once, on the day it is due, even if the work spans several. The
          // match is exact text equality, so hasta must have the same format that addDays returns.
          const delDia = suyos.filter(({ hasta }) => hasta === fecha);
          return (
            <section key={fecha}>
              <h3>
                {nombreDia(fecha)} <span className="ges-rotulo">{fechaCorta(fecha)}</span>
              </h3>
              <ul>
                {delDia.map(compromiso => (
                  <FichaCompromiso
                    key={compromiso.id}
                    gestion={gestion}
                    compromiso={compromiso}
                    enCurso={estado === "Comprometida"}
                    cerrada={estado === "Cerrada"}
                  />
                ))}
              </ul>
              {delDia.length === 0 && <p className="ges-rotulo">Sin compromisos</p>}
            </section>
          );
        })}
      </div>
    </>
  );
}
