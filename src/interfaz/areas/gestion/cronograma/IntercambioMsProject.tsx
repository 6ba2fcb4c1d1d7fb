// Importar el cronograma de MS Project o exportarlo para abrirlo ahí, en archivos XML.
import type { DocumentoGestion } from "@marevia/shared/gestion/modelo";
import { useState } from "react";
import type { Respuestas } from "../../../../respuestas";
import { Boton } from "../../../kit/Boton";
import { Modal } from "../../../kit/Modal";
import { textoConteo, unirPuntos } from "../../../nucleo/formato";
import { invocar } from "../../../nucleo/puente";
import { avisarArchivo } from "../archivo";
import type { Gestion } from "../gestion";
import { usePedido } from "../pedido";
import { Alerta, CamposPlan, Pronosticos } from "./CampoPlan";
import type { CambioPlan } from "./cambios";

/**
 * What the plan's windows have in common; the printing and MS Project windows build their props on
 * it.
 */
export interface PropsVentanaPlan {
  g: DocumentoGestion;
  libre: boolean;
  cerrar: () => void;
  /** Una línea en el editor. */
  informar: (texto: string) => void;
}

/** Sin ninguna que elegir, el campo se escribe. */
const opcionesO = (opciones: readonly (readonly [string, string])[]) =>
  opciones.length > 0 ? opciones : undefined;

/**
 * The call can answer without an analysis, so the empty case is removed here and checked before
 * storing.
 */
type Analisis = NonNullable<Respuestas["plan:importarXML"]>;

/** En una obra recién abierta se escriben aquí: la importación los crea. */
const SIN_REGISTRAR = { frente: "Frente principal", responsable: "" };

/**
 * The two differ in effect: `operar` is used to save a frente or a persona at once, while
 * `proponer` only takes the plan to review.
 */
interface PropsIntercambio extends PropsVentanaPlan {
  operar: Gestion["operar"];
  /** Da por qué no se puede, o vacío si el plan ya se está revisando. */
  proponer: (cambio: CambioPlan) => string;
}

/**
 * Works in two stages: `analizar` reads the XML and shows what it would bring, and `revisar` asks
 * for the analysis again and proposes it. Exporting is independent of both and does not need
 * `libre`.
 */
export function IntercambioMsProject(props: PropsIntercambio) {
  const { g, libre, cerrar, operar, proponer } = props;
  // Holds only what the user picked, so the defaults keep following the document.
  const [elegidos, elegir] = useState<Partial<typeof SIN_REGISTRAR>>({});
  const [nuevos, nombrar] = useState(SIN_REGISTRAR);
  // Starts with the first frente and the first persona registered, and the user's picks override
  // them. An empty id means there is none to choose, which turns the field into free text.
  const asignar = { frente: g.frentes[0]?.id ?? "", responsable: g.personas[0]?.id ?? "", ...elegidos };
  // Each of the two needs an existing id or a written name. With no frente registered and only
  // spaces typed, `trim` leaves nothing and the analysis stays disabled; with one registered, the
  // written name is not looked at.
  const falta =
    (asignar.frente || nuevos.frente.trim()) === "" ||
    (asignar.responsable || nuevos.responsable.trim()) === "";
  const [analisis, fijarAnalisis] = useState<Analisis | null>(null);
  const { ocupado, error, fijarError, pedir } = usePedido();

  const analizar = () =>
    pedir(async () => {
      const frente = { codigo: "F-01", nombre: nuevos.frente.trim() };
      // Creates the frente only when there is none to assign. A failed save stops here, before the
      // file is requested. Once the document carries the new frente, `asignar.frente` is filled
      // and a retry does not save a second one.
      if (!asignar.frente && !(await operar("guardar", frente, "frentes"))) return;
      const persona = { nombre: nuevos.responsable.trim(), funcion: "Residente" };
      // Same rule for the persona, saved after the frente; if this fails, the frente already saved
      // remains.
      if (!asignar.responsable && !(await operar("guardar", persona, "personas"))) return;
      const leido = await invocar("plan:importarXML", asignar);
      // An empty answer leaves the previous analysis on screen.
      if (leido) fijarAnalisis(leido);
    });
  const exportar = () =>
    pedir(async () => {
      const hecho = await invocar("plan:exportarXML");
      // Without a file there is nothing to announce, so the window stays open.
      if (!hecho) return;
      avisarArchivo(`XML exportado: ${hecho.ruta}`, hecho.ruta);
      cerrar();
    });
  /** El cronograma pudo cambiar desde que se analizó el archivo. */
  const revisar = () =>
    pedir(async () => {
      // Uses the frente and responsable chosen now, which may differ from those of the first
      // analysis.
      const leido = await invocar("plan:importarXML", { ...asignar, otraVez: true });
      if (!leido) return;
      // Stored before looking at the blocks, so any new one appears on screen and disables the
      // review button.
      fijarAnalisis(leido);
      const { plan, avisos, bloqueos } = leido;
      // Proposes only an analysis without blocks, with its warnings alongside the plan. The answer
      // goes to the alert: a reason if it cannot be reviewed, or empty text, which clears it.
      if (bloqueos.length === 0) fijarError(proponer({ motivo: "Importar MS Project XML", ...plan, avisos }));
    });

  return (
    <Modal
      titulo="MS Project · intercambio XML experimental"
      cerrarRotulo="Cerrar diálogo"
      className="crono-ventana"
      alCerrar={cerrar}
      pie={
        <>
          <Boton disabled={ocupado} onClick={exportar}>
            Exportar cronograma XML
          </Boton>
          <Boton
            variante={analisis ? undefined : "primario"}
            disabled={!libre || ocupado || falta}
            title={falta ? "Escriba el frente y el responsable de las tareas." : undefined}
            onClick={analizar}
          >
            Elegir XML y analizar
          </Boton>
          {analisis && (
            <Boton
              variante="primario"
              disabled={!libre || ocupado || analisis.bloqueos.length > 0}
              onClick={revisar}
            >
              Revisar importación
            </Boton>
          )}
        </>
      }
    >
      <Alerta texto={error} />
      <p className="dlg-explicacion">
        Exporte desde Project usando «Guardar como → XML». Se revisan tareas, EDT, hitos, calendario,
        vínculos, desfases y seguimiento. No se importan costos ni asignaciones de recursos.
      </p>
      <CamposPlan
        campos={[
          {
            clave: "frente",
            rotulo: "Frente para tareas nuevas",
            opciones: opcionesO(g.frentes.map(f => [f.id, unirPuntos(f.codigo, f.nombre)])),
          },
          {
            clave: "responsable",
            rotulo: "Responsable para tareas nuevas",
            opciones: opcionesO(g.personas.map(p => [p.id, p.nombre])),
          },
        ]}
        valores={{
          frente: asignar.frente || nuevos.frente,
          responsable: asignar.responsable || nuevos.responsable,
        }}
        alCambiar={(clave, valor) =>
          asignar[clave] === ""
            ? nombrar(antes => ({ ...antes, [clave]: valor }))
            : elegir(antes => ({ ...antes, [clave]: valor }))
        }
      />
      {analisis && (
        <>
          <p>
            <strong>
              {textoConteo(
                analisis.plan.actividades.length,
                "actividad propuesta.",
                "actividades propuestas.",
              )}
            </strong>{" "}
            El archivo reemplaza la planificación después de confirmar; los registros vinculados se protegen.
            Si al archivo le falta una actividad que los tiene, no se importa: parta del XML que exporta esta
            obra, o impórtelo en una obra nueva.
          </p>
          {analisis.bloqueos.map(bloqueo => (
            <Alerta key={bloqueo} texto={bloqueo} />
          ))}
          <Pronosticos avisos={analisis.avisos} />
        </>
      )}
      <p className="crono-nota">
        Compatibilidad XML validada con pruebas automáticas. La comprobación en Microsoft Project real está
        pendiente.
      </p>
    </Modal>
  );
}
