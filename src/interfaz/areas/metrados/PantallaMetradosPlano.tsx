// Sacar metrados de un plano DXF (AutoCAD) o un modelo IFC (Revit) y llevarlos a la planilla.
import { AVISO_PLANOS_SIN_VALIDAR } from "@marevia/shared/metrados/planos-ia";
import { useEffect, useMemo, useRef, useState } from "react";
import { Bloque } from "../../kit/Bloque";
import { Boton } from "../../kit/Boton";
import { hayAsistente } from "../../kit/BotonIa";
import { CabeceraPantalla } from "../../kit/CabeceraPantalla";
import { EstadoVacio } from "../../kit/Insignia";
import { BotonMostrarAyuda, NotaAyuda } from "../../kit/NotaAyuda";
import { SelectorCabecera } from "../../kit/SelectorCabecera";
import { navegarA, useEstado } from "../../nucleo/estado";
import { textoConteo } from "../../nucleo/formato";
import { usePermisoEdicion } from "../../nucleo/permisos";
import { invocar } from "../../nucleo/puente";
import { AsignacionAsistida } from "./plano/AsignacionAsistida";
import { Aviso } from "./plano/Aviso";
import {
  estaAsignada,
  type PartidaPlano,
  type Partidas,
  primerProblema,
  type VistaPlano,
} from "./plano/asignaciones";
import { RevisionPlano } from "./plano/RevisionPlano";
import { TablaGrupos } from "./plano/TablaGrupos";
import { usePlano } from "./plano/usePlano";
import { VistaPreviaPlano } from "./plano/VistaPreviaPlano";
import "./plano/plano.css";

const NOTA =
  "Lee un plano DXF (en AutoCAD: Guardar como → DXF) o un modelo IFC (en Revit: Exportar → IFC con «Exportar cantidades base») y agrupa lo que encuentra por capa, bloque o categoría. Asigne cada grupo a una partida y elija la medida: longitud, área, volumen, cantidad o acero; los factores convierten longitud × alto en área o longitud × ancho × alto en volumen. Cada fila guarda en «Plano / sustento» el archivo y el elemento de origen: al cargar una revisión del mismo plano solo cambia lo que cambió. El encofrado no viene en el plano: calcúlelo con factores o en la planilla.";

/**
 * The number is how many metres one drawing unit measures: with 0.0254, a line of 100 units is
 * 2.54 m. It also serves as the value of the option in the list, converted to text and back, and
 * it is compared exactly with the detected unit.
 */
const UNIDADES_DIBUJO: readonly (readonly [metros: number, nombre: string])[] = [
  [1, "metros"],
  [0.01, "centímetros"],
  [0.001, "milímetros"],
  [0.1, "decímetros"],
  [1000, "kilómetros"],
  [0.0254, "pulgadas"],
  [0.3048, "pies"],
  [0.9144, "yardas"],
];

/**
 * Version codes that a DXF carries, with the AutoCAD release they are known by. A code that is not
 * here is shown as it comes.
 */
const VERSIONES_DXF: Readonly<Record<string, string>> = {
  AC1009: "R12",
  AC1012: "R13",
  AC1014: "R14",
  AC1015: "2000",
  AC1018: "2004",
  AC1021: "2007",
  AC1024: "2010",
  AC1027: "2013",
  AC1032: "2018",
};

/**
 * The presence of "esquema" tells an IFC model from a DXF. A DXF with version AC1015 starts with
 * "DXF de AutoCAD 2000"; without a version it says just "DXF".
 */
function textoInfoPlano({ info, grupos }: Pick<VistaPlano, "info" | "grupos">): string {
  const partes =
    "esquema" in info
      ? [
          `Modelo ${info.esquema || "IFC"}`,
          info.aplicacion && `exportado con ${info.aplicacion}`,
          textoConteo(info.elementos, "elemento", "elementos"),
          info.niveles && `niveles: ${info.niveles}`,
        ]
      : [
          info.version ? `DXF de AutoCAD ${VERSIONES_DXF[info.version] ?? info.version}` : "DXF",
          textoConteo(info.entidades, "entidad medida", "entidades medidas"),
          textoConteo(grupos.length, "grupo", "grupos"),
        ];
  // Removes the parts that came out empty, such as a model without an application or levels, so no
  // separators are left over.
  return partes.filter(Boolean).join(" · ");
}

/**
 * A single empty map for the initial state; it keeps the same reference between renders and
 * remains in place if the reading fails.
 */
const SIN_PARTIDAS: Partidas = new Map();

/** Las partidas del presupuesto; si no se pueden leer, la tabla no ofrece ninguna. */
function usePartidas(): Partidas {
  const [partidas, fijar] = useState(SIN_PARTIDAS);
  useEffect(() => {
    // Turned off when the screen closes, so a reply that arrives late is not written to a
    // component that is gone.
    let vigente = true;
    invocar<readonly Record<string, string | null>[]>("datos:listar", { tabla: "partidas" }).then(
      filas => {
        // Leaves out titles and partidas without a code, which cannot be assigned. This filter is
        // what makes it valid to assert below that cod is not null.
        const conCodigo = filas.filter(({ tipo, cod }) => tipo === "Partida" && cod);
        const leidas = conCodigo.map(
          ({ cod, desc, und }): PartidaPlano => ({ cod: cod!, desc: desc ?? "", und: und ?? "" }),
        );
        // Indexed by code for the lookups of the table and the checks; if two rows shared a code,
        // the later one would remain.
        if (vigente) fijar(new Map(leidas.map(partida => [partida.cod, partida])));
      },
      () => {},
    );
    return () => {
      vigente = false;
    };
  }, []);
  return partidas;
}

/**
 * usePlano holds the working state: the plan read, its rows, the revision, the preview and the
 * task in progress. This component derives the counts, the first problem and the map of groups
 * from it, and passes them to the blocks. The order for the user is to open a plan, adjust how it
 * is read, assign groups, then preview or import.
 */
export function PantallaMetradosPlano() {
  const partidas = usePartidas();
  const editable = usePermisoEdicion("metrados");
  // Decides only whether the assisted assignment block appears; assigning by hand in the table
  // does not depend on it.
  const conAsistente = useEstado(hayAsistente);
  // Created here because two parties need it: RevisionPlano attaches it to its list and usePlano
  // asks for the focus through the callback. The list exists only when the plan has earlier
  // versions, hence the optional call.
  const listaRevision = useRef<HTMLSelectElement>(null);
  const estado = usePlano(partidas, () => listaRevision.current?.focus());
  const { plano, filas, revision, previa, ocupado, abrir } = estado;
  // Without a plan the map is empty. Keeping it until the plan changes prevents the problem below
  // from being calculated again on every render, and the same map goes to the preview and the
  // import.
  const grupos = useMemo(() => new Map(plano?.grupos.map(grupo => [grupo.clave, grupo])), [plano]);
  // Zero disables both the preview and the import, since there would be nothing to take to the
  // sheet.
  const asignadas = filas.filter(estaAsignada).length;
  // Goes through the rows against the partidas and the groups, so it is repeated only when one of
  // the three changes. The result is a text shown beside the buttons.
  const problema = useMemo(() => primerProblema(filas, partidas, grupos), [filas, partidas, grupos]);
  // ocupado is the message of the task under way, or null when there is none. While it lasts,
  // opening, rereading, previewing and importing are disabled.
  const ocupada = ocupado !== null;

  return (
    <>
      <CabeceraPantalla
        titulo="Metrados desde plano"
        sub={plano ? `${plano.archivo} · ${plano.formato.toUpperCase()}` : "DXF de AutoCAD o IFC de Revit"}
      >
        <Boton variante={plano ? undefined : "primario"} icono="abrir" disabled={ocupada} onClick={abrir}>
          {plano ? "Cargar otro plano" : "Elegir plano"}
        </Boton>
        <Boton onClick={() => navegarA("metrados")}>Volver a Metrados</Boton>
        <BotonMostrarAyuda />
      </CabeceraPantalla>
      <NotaAyuda>{NOTA}</NotaAyuda>
      <Aviso>{AVISO_PLANOS_SIN_VALIDAR}</Aviso>
      {ocupado && (
        <p role="status" className="plano-ocupado">
          {ocupado}
        </p>
      )}
      {plano ? (
        <>
          <BloquePlano plano={plano} ocupada={ocupada} recalcular={estado.recalcular} />
          {plano.anteriores.length > 0 && (
            <RevisionPlano
              plano={plano}
              revision={revision}
              cambiar={estado.cambiarRevision}
              lista={listaRevision}
            />
          )}
          {conAsistente && <AsignacionAsistida estado={estado} grupos={grupos} partidas={partidas} />}
          <Bloque
            titulo="Grupos encontrados"
            extra={
              <>
                <span className="insignia">{plano.grupos.length}</span>
                {textoConteo(asignadas, "asignado", "asignados")}
              </>
            }
          >
            <TablaGrupos
              filas={filas}
              grupos={grupos}
              partidas={partidas}
              cambiarFilas={estado.cambiarFilas}
            />
            <div className="plano-acciones">
              {problema && <span className="est-err">{problema}</span>}
              {!editable && <span>Sin permiso para editar Metrados: solo vista previa.</span>}
              <Boton disabled={ocupada || asignadas === 0} onClick={() => estado.verPrevia(grupos)}>
                Vista previa
              </Boton>
              <Boton
                variante="primario"
                disabled={ocupada || asignadas === 0 || !editable}
                title={
                  editable
                    ? "Escribe las filas en Metrados (Ctrl+Z deshace)"
                    : "Requiere poder editar Metrados"
                }
                onClick={() => estado.importar(grupos)}
              >
                Importar a Metrados
              </Boton>
            </div>
          </Bloque>
          {previa && <VistaPreviaPlano previa={previa} casillas={estado.casillas} marcar={estado.marcar} />}
        </>
      ) : (
        <EstadoVacio titulo="Cargue un plano DXF o un modelo IFC">
          <p>
            AutoCAD (también LT, BricsCAD o ZWCAD): Guardar como → DXF. Si el dibujo usa referencias externas,
            únalas antes (comando BIND).
          </p>
          <p>
            Revit: Archivo → Exportar → IFC; en Modificar configuración → Conjuntos de propiedades, active
            «Exportar cantidades base».
          </p>
          <Boton variante="primario" icono="abrir" disabled={ocupada} onClick={abrir}>
            Elegir plano
          </Boton>
        </EstadoVacio>
      )}
    </>
  );
}

interface PropsBloquePlano {
  plano: VistaPlano;
  ocupada: boolean;
  /**
   * Taken from the hook itself, so a change in its signature shows up here as a type error instead
   * of leaving two definitions apart.
   */
  recalcular: ReturnType<typeof usePlano>["recalcular"];
}

/**
 * Shows how the plan was read and lets the user change it. The unit and the contents of blocks are
 * offered only for a DXF. Each control asks for a new reading with just the option that changed,
 * and the disabled fieldset blocks both while a task is running.
 */
function BloquePlano({ plano, ocupada, recalcular }: PropsBloquePlano) {
  // unidad is the one in use and unidadDetectada the one found in the file; the second only marks
  // its option in the list, so the user can choose another and still see which came with the
  // drawing.
  const { formato, unidad, unidadDetectada, explotar, avisos } = plano;
  return (
    <Bloque
      titulo="Plano"
      extra={
        formato === "dxf" && (
          <fieldset className="plano-lectura" disabled={ocupada}>
            <SelectorCabecera
              rotulo="Dibujado en"
              valor={String(unidad)}
              opciones={UNIDADES_DIBUJO.map(([metros, nombre]) => [
                String(metros),
                metros === unidadDetectada ? `${nombre} (según el DXF)` : nombre,
              ])}
              alCambiar={elegida => recalcular({ unidad: Number(elegida) })}
            />
            <label className="marca-casilla">
              <input
                type="checkbox"
                checked={explotar}
                onChange={evento => recalcular({ explotarBloques: evento.target.checked })}
              />
              Medir también el contenido de los bloques
            </label>
          </fieldset>
        )
      }
    >
      <p>{textoInfoPlano(plano)}</p>
      {avisos.map(aviso => (
        <Aviso key={aviso}>{aviso}</Aviso>
      ))}
    </Bloque>
  );
}
