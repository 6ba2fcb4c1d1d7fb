// La hoja resumen del expediente, sus firmas y los conceptos que no son de la obra.

import { useMemo, useState } from "react";
import { COLUMNAS_GRILLA } from "../../../columnas";
import { Grilla } from "../../../grilla/Grilla";
import { ALTO_FILAS, anchoColumna, type FilaGrilla } from "../../../grilla/tipos";
import { Bloque } from "../../../kit/Bloque";
import { Boton } from "../../../kit/Boton";
import { loCambiado, pedirDatos } from "../../../kit/dialogos";
import { CeldaNumero } from "../../../kit/Insignia";
import { formatoNumero, numeroOGuion } from "../../../nucleo/formato";
import { usePermisoEdicion } from "../../../nucleo/permisos";
import { guardarEnTabla } from "../../../nucleo/peticiones";
import { guardarViendo, versionVista } from "../../../nucleo/reemplazo";
import { leerVista } from "../../../nucleo/vistas";
import { guardarConTasas } from "../tasas";
import { conMontos, firmasPorGuardar } from "./conceptos";
import type { Firma, HojaResumen } from "./datos";

/**
 * Asks for the names by position, then merges the answer into the signatures as they stand at
 * saving time, not as they were when the dialog opened. Cancelling ends it before anything is read
 * or written.
 */
async function editarFirmas(firmas: readonly Firma[]) {
  const campos = firmas.map(({ cargo, nombre }) => ({
    clave: cargo,
    etiqueta: `${cargo} (nombre y CIP)`,
    valor: nombre,
    ancho: true,
  }));
  // Taken before waiting for the dialog, so it stands for the data the user was looking at. Taken
  // afterwards, it could already include changes that arrived while the dialog was open.
  const alAbrir = versionVista();
  const valores = await pedirDatos(
    "Firmas del presupuesto",
    campos,
    "Guardar",
    "Se imprimen al pie del presupuesto, el desagregado de gastos generales y los demás reportes del expediente.",
  );
  if (!valores) return;
  const cambiadas = loCambiado(campos, valores);
  // Signatures are read again because the whole set is saved as one text. If the user edits one
  // position while another one's name changes elsewhere, building from the old list would undo
  // that second change.
  const { firmas: hoy } = await leerVista("presupuesto");
  // With `??`, a name the user emptied still counts as changed: the empty text replaces the old
  // name and `firmasPorGuardar` then drops that position. With `||` the old name would come back.
  const nuevas = hoy.map(({ cargo, nombre }) => ({ cargo, nombre: cambiadas[cargo] ?? nombre }));
  const fila = { id: "proyecto", ppto_firmas: firmasPorGuardar(nuevas) };
  await guardarViendo(alAbrir, () => guardarEnTabla("proyecto", [fila], "Firmas del presupuesto"));
}

/** Se lee «Revisar»: un importe que falta no es cero ni un vacío. */
const SIN_CALCULAR = "#N/A";

/**
 * A line without `clase` skips this lookup and gets no class.
 */
const CLASE_LINEA = { tot: "total", nota: "linea-nota", sub: "linea-fuerte" } as const;

interface PropsHoja {
  hoja: HojaResumen;
  firmas: readonly Firma[];
  conceptos: readonly FilaGrilla[];
  simbolo: string;
}

/**
 * A single permission, the one for the project, governs both the signatures button and the
 * concepts grid. An amount that is null or undefined becomes `SIN_CALCULAR`, while a real 0 is
 * kept, because `??` does not replace it. The note per square metre appears only when `m2` has
 * data.
 */
export function HojaResumenExpediente({ hoja, firmas, conceptos, simbolo }: PropsHoja) {
  const { lineas, m2 } = hoja;
  const editable = usePermisoEdicion("proyecto");
  return (
    <Bloque
      titulo="Hoja resumen del expediente"
      simbolo={simbolo}
      extra={
        <Boton chico disabled={!editable} onClick={() => editarFirmas(firmas)}>
          Firmas
        </Boton>
      }
    >
      <table className="tabla tabla-corta">
        <tbody>
          {lineas.map(({ clave, concepto, monto, clase }) => (
            <tr key={clave} className={clase && CLASE_LINEA[clase]}>
              <td>{concepto.trim()}</td>
              <td className="num">
                <CeldaNumero v={monto ?? SIN_CALCULAR} />
              </td>
            </tr>
          ))}
        </tbody>
      </table>
      {m2 && (
        <p className="bloque-nota">
          Área techada {formatoNumero(m2.area)} m²: costo directo por m² {numeroOGuion(m2.cd)}; total por m²{" "}
          {numeroOGuion(m2.total)}.
        </p>
      )}
      <ConceptosFuera hoja={hoja} conceptos={conceptos} editable={editable} />
    </Bloque>
  );
}

/**
 * Worked out once when the module loads. Only the width of `base` changes, and on a copy, so the
 * shared column definition stays intact for its other users.
 */
const COLUMNAS = COLUMNAS_GRILLA.ppto_conceptos.map(columna =>
  columna.campo === "base" ? { ...columna, ancho: anchoColumna(25) } : columna,
);

interface PropsConceptos extends Pick<PropsHoja, "hoja" | "conceptos"> {
  editable: boolean;
}

/**
 * The project total shows only when the calculation returned at least one concept line, so a list
 * of unnamed rows does not bring it up.
 */
function ConceptosFuera({ hoja: { fuera, totalProyecto }, conceptos, editable }: PropsConceptos) {
  // Solo decide cómo empieza: después la abre y la cierra el usuario.
  const [abierta] = useState(conceptos.length > 0);
  // The rows keep their identity until the concepts or their calculated amounts change. The
  // amounts are only for display: saving receives the original `conceptos`, without the added
  // `monto`.
  const filas = useMemo(() => conMontos(conceptos, fuera), [conceptos, fuera]);
  return (
    <details className="conceptos" open={abierta}>
      <summary>Conceptos fuera del presupuesto de obra (supervisión, expediente, gestión)</summary>
      <Grilla
        id="ppto_conceptos"
        tabla="ppto_conceptos"
        columnas={COLUMNAS}
        filas={filas}
        editable={editable}
        filaNueva
        vacio=""
        altura={ALTO_FILAS}
        onGuardar={guardarConTasas("ppto_conceptos", conceptos)}
      />
      {fuera.length > 0 && (
        <p>
          Total del proyecto:{" "}
          <b>
            <CeldaNumero v={totalProyecto ?? SIN_CALCULAR} />
          </b>
        </p>
      )}
    </details>
  );
}
