// Lo que el supervisor o inspector verifica e informa de la valorización del período.

import { etiquetaImpuesto } from "@marevia/shared/texto/internacional";
import { useId } from "react";
import { Bloque } from "../../../kit/Bloque";
import { Boton } from "../../../kit/Boton";
import { BotonEdicion } from "../../../kit/BotonEdicion";
import { CampoAutoguardado } from "../../../kit/CampoAutoguardado";
import { operarConConfirmacion } from "../../../kit/dialogos";
import { CeldaNumero, Insignia } from "../../../kit/Insignia";
import { textoCadena } from "../../../nucleo/formato";
import { usePermisoEdicion, useTextoRegimen } from "../../../nucleo/permisos";
import { exportarPdf, invocarConAviso } from "../../../nucleo/peticiones";
import { GrillaTabla } from "../../../tabla/BloqueGrilla";
import { CasillaGuardada } from "./CasillaGuardada";
import type { DatosValorizacion, Supervisor } from "./datos";

/**
 * Label and key of each figure, in screen order. The key is read straight from supervisor; a null
 * or undefined figure shows a dash, while a zero stays a zero.
 */
const CIFRAS = [
  ["Costo directo del período", "cd"],
  ["Conforme", "cdConforme"],
  ["Observado (CD)", "cdObservado"],
  ["Monto observado de la valorización", "observadoNeto"],
] as const;

/**
 * The name in campo serves twice: it reads the current value from informe and names the property
 * sent when saving. What remains after rotulo and campo is spread onto CampoAutoguardado, so tipo
 * and opciones must be props that it accepts.
 */
interface CampoInforme {
  rotulo: string;
  campo: "f_informe" | "ruta" | "calidad" | "penalidades" | "recomendacion";
  tipo?: string;
  opciones?: readonly string[];
}

const CAMPOS: readonly CampoInforme[] = [
  { rotulo: "Fecha del informe", campo: "f_informe", tipo: "date" },
  {
    rotulo: "Ruta crítica",
    campo: "ruta",
    opciones: ["Sin afectación de la ruta crítica", "Afecta la ruta crítica"],
  },
  { rotulo: "Calidad", campo: "calidad", tipo: "textarea" },
  { rotulo: "Penalidades", campo: "penalidades", tipo: "textarea" },
  { rotulo: "Conclusión y recomendación", campo: "recomendacion", tipo: "textarea" },
];

/**
 * Adapts the supervisor's lines to the editable grid. The incoming id is dropped and a new one is
 * built from period and item: period 3 with cod "01.02" gives "sup:3:01.02". The verified quantity
 * moves from verif to cant_verif, and "Por revisar" becomes an empty estado, so a line not yet
 * reviewed shows no choice made.
 */
function filasRevision({ per, lineas }: Supervisor) {
  return lineas.map(({ id: _, verif, estado, ...linea }) => ({
    ...linea,
    id: `sup:${per}:${linea.cod}`,
    cant_verif: verif,
    estado: estado === "Por revisar" ? "" : estado,
  }));
}

interface PropsSupervisor {
  supervisor: Supervisor;
  checklist: DatosValorizacion["checklistSup"];
}

/**
 * Shows one period's review from top to bottom: grid, figures, report fields and checklist. Writes
 * leave by three ways: the grid through claveDe, the header operations through operar, and fields
 * and boxes through guardar. Each of them carries per, so a write belongs to the period on screen.
 */
export function BloqueSupervisor({ supervisor, checklist }: PropsSupervisor) {
  // duplicados counts the reports beyond the first, hence the + 1 in the notice: a value of 1
  // reads as 2 informes. At 0 the notice and its "Conciliar informe" button are absent.
  const { per, mes, lineas, porRevisar, duplicados, informe, plazo } = supervisor;
  const porRegimen = useTextoRegimen();
  // Governs the report fields and the checklist only. The header buttons and the grid name their
  // own tabla, so a user may be able to review items without being able to edit the report.
  const informa = usePermisoEdicion("sup_informe");
  // Prefix that makes each field's id unique in the page. The label's htmlFor and the control's id
  // must be built the same way, or clicking the label would no longer focus its field.
  const id = useId();

  // For operations that act on the whole period and ask for confirmation first: "conforme",
  // "aplicar" and "conciliar". Only the operation name and the period are sent.
  const operar = (op: string) =>
    operarConConfirmacion("supervisor:operar", { op, per }, "Informe del supervisor", "Aplicar");
  // Saves without asking and resolves to true only when the answer has ok equal to true; a null
  // answer gives false. CasillaGuardada relies on that boolean to keep or withdraw a mark. The
  // request is spread after per, so a per inside pedido would replace the one from the screen.
  const guardar = async (pedido: object) =>
    (await invocarConAviso("supervisor:operar", { per, ...pedido }))?.ok === true;

  // The badge has three cases: pending items show how many are missing, no pending items with
  // lines shows "Partidas revisadas", and a period without lines shows no badge. Further down,
  // contexto joins period and field so that the autosaved control can tell the same field of two
  // periods apart. A field left empty is saved as null rather than as an empty string.
  return (
    <Bloque
      titulo={`Informe del supervisor o inspector · valorización ${per} (${mes})`}
      extra={
        <>
          {porRevisar > 0 ? (
            <Insignia texto={`Faltan ${porRevisar}`} clase="est-rev" />
          ) : (
            lineas.length > 0 && <Insignia texto="Partidas revisadas" clase="est-ok" />
          )}
          <BotonEdicion
            tabla="sup_revision"
            chico
            disabled={porRevisar === 0}
            title={porRevisar === 0 ? "No quedan partidas por revisar en el período." : undefined}
            onClick={() => operar("conforme")}
          >
            Todo conforme
          </BotonEdicion>
          <BotonEdicion tabla="val_estado" chico onClick={() => operar("aplicar")}>
            Aplicar al trámite
          </BotonEdicion>
          <Boton chico icono="pdf" onClick={() => exportarPdf("informe_supervisor")}>
            PDF
          </Boton>
        </>
      }
    >
      {duplicados > 0 && (
        <p className="bloque-nota nota-aviso">
          Revisar: se muestran juntos los campos de {duplicados + 1} informes del período. Las discrepancias
          se conservan en las observaciones.{" "}
          <BotonEdicion tabla="sup_informe" chico onClick={() => operar("conciliar")}>
            Conciliar informe
          </BotonEdicion>
        </p>
      )}
      {informe?.obs && <p className="bloque-nota val-obs">{informe.obs}</p>}
      <p className="bloque-nota">
        El supervisor o inspector informa la valorización{" "}
        {porRegimen(
          "en 5 días desde su presentación (RLGCP 210.2)",
          "en 5 días desde el primer día hábil del mes siguiente (RLCE 194.7)",
          "en el plazo del contrato",
        )}
        : {plazo.estado}. Verifique cada partida (conforme, observada o ajustada, con el metrado verificado).
        El monto observado, con los gastos generales, la utilidad, el reajuste y el {etiquetaImpuesto()} del
        período en proporción, pasa al trámite: {porRegimen("la entidad", "la entidad", "el cliente")} paga el
        monto no cuestionado ({porRegimen("RLGCP 210.3", "RLCE 196.1", "según el contrato")}).
      </p>
      <GrillaTabla
        // Lo que se escribe es del período que se ve.
        key={per}
        tabla="sup_revision"
        filas={filasRevision(supervisor)}
        claveDe={({ cod }) => ({ per, par: cod })}
        etiqueta="Supervisor: revisión de partidas"
        vacio="Sin partidas valorizadas en el período: registre y apruebe sus avances en Avances."
      />
      <dl className="val-cifras">
        {CIFRAS.map(([rotulo, clave]) => (
          <div key={clave}>
            <dt>{rotulo}</dt>
            <dd>
              <CeldaNumero v={supervisor[clave] ?? "—"} />
            </dd>
          </div>
        ))}
      </dl>
      <div className="val-campos">
        {CAMPOS.map(({ rotulo, campo, ...control }) => (
          <div key={campo} className="val-campo">
            <label htmlFor={id + campo}>{rotulo}</label>
            <CampoAutoguardado
              id={id + campo}
              contexto={`${per}:${campo}`}
              valor={textoCadena(informe?.[campo])}
              disabled={!informa}
              guardar={texto => guardar({ op: "guardar", campos: { [campo]: texto || null } })}
              {...control}
            />
          </div>
        ))}
      </div>
      <div className="val-casillas">
        {checklist.map(({ clave, texto }) => (
          <CasillaGuardada
            key={`${per}${clave}`}
            marcada={supervisor.checklist[clave] === true}
            disabled={!informa}
            guardar={valor => guardar({ op: "marcar", clave, valor })}
          >
            {texto}
          </CasillaGuardada>
        ))}
      </div>
    </Bloque>
  );
}
