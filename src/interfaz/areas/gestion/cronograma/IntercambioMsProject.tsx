import type { DocumentoGestion } from "@marevia/shared/gestion/modelo";
import { useState } from "react";
import type { Respuestas } from "../../../../main/ipc/respuestas";
import { Boton } from "../../../kit/Boton";
import { Modal } from "../../../kit/Modal";
import { textoConteo, unirPuntos } from "../../../nucleo/formato";
import { invocar } from "../../../nucleo/puente";
import { usePedido } from "../pedido";
import { Alerta, CamposPlan, Pronosticos } from "./CampoPlan";
import type { CambioPlan } from "./cambios";

export interface PropsVentanaPlan {
  g: DocumentoGestion;
  libre: boolean;
  cerrar: () => void;
  /** Una línea en el editor. */
  informar: (texto: string) => void;
}

type Analisis = NonNullable<Respuestas["plan:importarXML"]>;

interface PropsIntercambio extends PropsVentanaPlan {
  /** Da por qué no se puede, o vacío si el plan ya se está revisando. */
  proponer: (cambio: CambioPlan) => string;
}

export function IntercambioMsProject({ g, libre, cerrar, informar, proponer }: PropsIntercambio) {
  const [asignar, fijarAsignar] = useState({
    frente: g.frentes[0]?.id ?? "",
    responsable: g.personas[0]?.id ?? "",
  });
  const [analisis, fijarAnalisis] = useState<Analisis | null>(null);
  const { ocupado, error, fijarError, pedir } = usePedido();

  const analizar = () =>
    pedir(async () => {
      const leido = await invocar("plan:importarXML", asignar);
      if (leido) fijarAnalisis(leido);
    });
  const exportar = () =>
    pedir(async () => {
      const hecho = await invocar("plan:exportarXML");
      if (!hecho) return;
      informar(`XML exportado: ${hecho.ruta}`);
      cerrar();
    });
  const revisar = ({ plan, avisos }: Analisis) =>
    fijarError(proponer({ motivo: "Importar MS Project XML", ...plan, avisos }));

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
            disabled={!libre || ocupado || !asignar.frente || !asignar.responsable}
            title={
              asignar.frente && asignar.responsable
                ? undefined
                : "Registre primero un frente y un responsable."
            }
            onClick={analizar}
          >
            Elegir XML y analizar
          </Boton>
          {analisis && (
            <Boton
              variante="primario"
              disabled={!libre || analisis.bloqueos.length > 0}
              onClick={() => revisar(analisis)}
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
            opciones: g.frentes.map(f => [f.id, unirPuntos(f.codigo, f.nombre)]),
          },
          {
            clave: "responsable",
            rotulo: "Responsable para tareas nuevas",
            opciones: g.personas.map(p => [p.id, p.nombre]),
          },
        ]}
        valores={asignar}
        alCambiar={(clave, valor) => fijarAsignar(antes => ({ ...antes, [clave]: valor }))}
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
