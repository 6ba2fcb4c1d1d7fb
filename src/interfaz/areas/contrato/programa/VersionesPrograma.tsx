// Las versiones congeladas del programa y el avance frente a la vigente.

import { actualizaElPrograma } from "@marevia/shared/cierres/versiones-programa";
import { useEffect, useRef, useState } from "react";
import type { ApiGrilla, FilaGrilla } from "../../../grilla/tipos";
import { Acciones } from "../../../kit/Acciones";
import { Bloque } from "../../../kit/Bloque";
import { Boton } from "../../../kit/Boton";
import { SeparadorCabecera } from "../../../kit/CabeceraPantalla";
import type { ColumnaLectura } from "../../../kit/columnas-lectura";
import { operarConConfirmacion } from "../../../kit/dialogos";
import { NotasAviso } from "../../../kit/NotasAviso";
import { SelectorCabecera } from "../../../kit/SelectorCabecera";
import { TablaResumen } from "../../../kit/TablaResumen";
import { mostrarAviso } from "../../../nucleo/avisos";
import { usePermisoEdicion, useTextoRegimen } from "../../../nucleo/permisos";
import { exportarPdf, exportarXlsx } from "../../../nucleo/peticiones";
import { GrillaTabla } from "../../../tabla/BloqueGrilla";
import { unica } from "../../../textos/filas";
import { hayCerrados } from "./AvisoActualizacion";
import type { DatosPrograma } from "./gantt";
import { pedirVersionPrograma, TIPOS_VERSION } from "./versiones";

/**
 * Heads both the block and the confirmations, and is the same text that
 * `AvisoActualizacionPrograma` passes as `bloque` when it sends the user here.
 */
const TITULO = "Versiones del programa";
const SIN_PERMISO = "La obra está en solo lectura o su rol no cambia el programa.";

/**
 * Saving, approving and restoring share one request name; the `op` inside the order tells them
 * apart.
 */
const operar = (pedido: object) => operarConConfirmacion("programa:versiones", pedido, TITULO);

/**
 * The buttons above the grid act on the version selected in it. `grilla` is the bridge: the
 * handlers read the selection through it, and the effect below moves that selection after a save.
 */
export function VersionesPrograma({ datos }: { datos: DatosPrograma }) {
  const porRegimen = useTextoRegimen();
  const versiona = usePermisoEdicion("programa_version");
  const programa = usePermisoEdicion("programa");
  // Only affects the next save; changing it leaves the stored versions as they are.
  const [tipo, elegirTipo] = useState("Contractual");
  const grilla = useRef<ApiGrilla>(null);
  // La recién guardada es la que sigue por aprobar, aunque antes se eligiera otra.
  const ultima = datos.versiones.at(-1)?.id;
  // Starts with the version already last at mount, so opening the screen does not select anything
  // by itself.
  const conocida = useRef(ultima);
  // Saving appends a version, the last id changes and the effect selects it. The known id is
  // updated even when the list becomes empty, so a later version counts as new again.
  useEffect(() => {
    if (ultima && ultima !== conocida.current) grilla.current?.elegir(ultima);
    conocida.current = ultima;
  }, [ultima]);

  // With closed periods the dialog asks for the document first; without them the order comes back
  // at once. Null means the user cancelled, and then nothing is sent.
  const guardar = async () => {
    const pedido = await pedirVersionPrograma(tipo, hayCerrados(datos));
    if (pedido) await operar(pedido);
  };
  // Wraps an action so that the selection is read at the moment of the click and not when the
  // button was drawn. Each button supplies only how to turn the chosen version into its order.
  const conElegida = (pedir: (version: FilaGrilla) => object) => () => {
    // With nothing selected, `unica` has the chance to supply the version from the list before the
    // user is asked to pick one.
    const elegida = grilla.current?.filasSeleccionadas()[0] ?? unica(datos.versiones);
    // The warning depends on the cause: an empty list asks to save first, a list with versions
    // asks to select one. No order is sent in either case.
    if (!elegida)
      return mostrarAviso(
        "aviso",
        datos.versiones.length === 0
          ? "Todavía no hay versiones: use primero «Guardar como versión»."
          : "Seleccione una versión.",
      );
    return operar(pedir(elegida));
  };

  // Saving and approving depend on the permission over `programa_version`, while restoring depends
  // on the one over `programa`. A disabled button explains itself in its tooltip. The exports need
  // neither permission.
  return (
    <Bloque titulo={TITULO}>
      <div className="banda">
        <Acciones>
          <SelectorCabecera
            rotulo="Tipo de la versión"
            valor={tipo}
            opciones={TIPOS_VERSION.map(opcion => [opcion, opcion] as const)}
            alCambiar={elegirTipo}
          />
          <Boton chico disabled={!versiona} title={versiona ? undefined : SIN_PERMISO} onClick={guardar}>
            Guardar como versión
          </Boton>
          <Boton
            chico
            disabled={!versiona}
            title={versiona ? undefined : SIN_PERMISO}
            onClick={conElegida(({ id, f_aprobacion }) => ({ op: "aprobar", id, fecha: f_aprobacion }))}
          >
            Aprobar
          </Boton>
          <Boton
            chico
            disabled={!programa}
            title={programa ? undefined : SIN_PERMISO}
            onClick={conElegida(({ id }) => ({ op: "restaurar", id }))}
          >
            Restaurar en Programa
          </Boton>
          <SeparadorCabecera />
          <Boton
            chico
            icono="pdf"
            title="Calendario de avance de obra valorizado por partida y mes, con su pie"
            onClick={() => exportarPdf("caov")}
          >
            CAOV
          </Boton>
          <Boton
            chico
            icono="xlsx"
            title="CAOV en Excel con fórmulas: general, por subpresupuesto y por adicional con fórmula propia (D.S. 011-79-VC, art. 4)"
            onClick={() => exportarXlsx("caov")}
          >
            CAOV (Excel)
          </Boton>
          <Boton
            chico
            icono="pdf"
            title="Calendario de adquisición de materiales y de utilización de equipos"
            onClick={() => exportarPdf("adquisicion")}
          >
            Adquisición de materiales
          </Boton>
        </Acciones>
      </div>
      <p className="bloque-nota">
        Cada versión congela los tramos y el monto programado por partida y mes. La tabla de arriba es la
        versión vigente: el reajuste, la retención por atraso (7.B) y las ampliaciones la usan. El programa
        acelerado ({porRegimen("RLGCP 207", "RLCE 203", "según contrato")}) solo controla el avance
        reprogramado; no se usa para el reajuste ni para las ampliaciones, ni se restaura como vigente. Una
        versión aprobada no se edita. {datos.plazos.texto}
      </p>
      {datos.cambiosSinAprobar && (
        <NotasAviso
          avisos={[
            `${datos.cambiosSinAprobar}. ${datos.versiones.some(actualizaElPrograma) ? "Apruébelo" : "Guárdelo y apruébelo"} aquí, o restaure el aprobado.`,
          ]}
        />
      )}
      <GrillaTabla
        id="programa-versiones"
        tabla="programa_version"
        filas={datos.versiones}
        apiRef={grilla}
        vacio="Sin versiones guardadas: use «Guardar como versión» para congelar el programa vigente."
      />
    </Bloque>
  );
}

/**
 * The row type comes from the view's own data, so the `campo` names below are checked against it.
 */
type Indicador = DatosPrograma["indicadores"][number];

/**
 * These columns are shown in any case; those of the accelerated program are added after them when
 * there is one.
 */
const COLUMNAS: readonly ColumnaLectura<Indicador>[] = [
  { titulo: "Período", campo: "per", formato: "num", dec: 0 },
  { titulo: "Mes", campo: "mes" },
  { titulo: "Programado acumulado", campo: "prog", formato: "num" },
  { titulo: "Valorizado acumulado", campo: "ejec", formato: "num" },
  { titulo: "% del programado", campo: "ia", formato: "pct" },
];
/**
 * Kept apart so that a project without an accelerated program does not show two empty columns.
 */
const DEL_ACELERADO: readonly ColumnaLectura<Indicador>[] = [
  { titulo: "Programado acelerado", campo: "progAcel", formato: "num" },
  { titulo: "% del acelerado", campo: "iaAcel", formato: "pct" },
];

/** Lo valorizado de cada mes frente a lo programado. */
export function TablaRegla80({ indicadores, rotulo80 }: Pick<DatosPrograma, "indicadores" | "rotulo80">) {
  // Null means the month has no valuation yet and drops out; an amount of 0 is a valuation and
  // stays in the table.
  const valorizados = indicadores.filter(({ ejec }) => ejec !== null);
  // Looks through all the indicators, also the months without a valuation. One non-null figure is
  // enough to bring in both columns.
  const conAcelerado = indicadores.some(({ progAcel }) => progAcel !== null);
  return (
    <Bloque titulo={`Valorizado frente al programado (regla del 80 %, ${rotulo80})`}>
      <TablaResumen
        columnas={conAcelerado ? [...COLUMNAS, ...DEL_ACELERADO] : COLUMNAS}
        filas={valorizados}
        claseFila={({ bajo80 }) => (bajo80 ? "prog-bajo" : undefined)}
        vacio="Todavía no hay períodos valorizados."
        corta
      />
    </Bloque>
  );
}
