// Las operaciones sobre las categorías y lo que conviene revisar antes de usar sus precios.

import { esNumeroFinito } from "@marevia/shared/texto/valor-motivo";
import { Acciones } from "../../../kit/Acciones";
import { Boton } from "../../../kit/Boton";
import { operarConConfirmacion } from "../../../kit/dialogos";
import { NotasAviso } from "../../../kit/NotasAviso";
import { useEstado } from "../../../nucleo/estado";
import { numeroOGuion } from "../../../nucleo/formato";
import { usePermisoEdicion } from "../../../nucleo/permisos";
import { exportarPdf } from "../../../nucleo/peticiones";
import type { ComparacionHh, DatosManoObra } from "./datos";

/**
 * These names travel as they are in the request, so changing one here alone would break the
 * operation.
 */
type Operacion = "cargar2026" | "cargarInternacional" | "completarLey" | "vincular" | "aplicar";

/**
 * All the operations share one command and one confirmation path; `op` is what tells them apart.
 */
const operar = (op: Operacion) => operarConConfirmacion("mo:operar", { op }, "Mano de obra");

/**
 * Each button is enabled only if there is something for it to do, and none of the editing ones
 * without permission; the PDF stays available either way. Updating prices looks at each resource:
 * without a current price, having a new one is enough; with one, the difference must be known and
 * not zero. So 0.5 enables the button, while 0 or null does not.
 */
export function BandaManoObra({ datos }: { datos: DatosManoObra }) {
  // The default covers only an undefined list, which then counts as a project without categories.
  const { filas = [], componentes, recursos, avisos, comparacion2026 } = datos;
  const editable = usePermisoEdicion("mo_categorias");
  // International mode swaps the two buttons tied to Peruvian rules for a single template, and
  // also hides the 2026 comparison even if its rows arrive. Linking and updating stay the same in
  // both modes.
  const internacional = useEstado(e => e.modoInternacional);
  // Loading a table or template is allowed only from empty, so these buttons do not load over
  // categories the project already has.
  const sinCategorias = filas.length === 0;
  // Serves as the tooltip that explains the disabled loading buttons. It is undefined when loading
  // is possible, so no tooltip appears then.
  const conCategorias = sinCategorias ? undefined : "La obra ya tiene sus categorías de mano de obra.";
  // One component without a finite number is enough: values 0.15 and null enable the button. A 0
  // is a valid value and does not count as missing.
  const faltanValores = componentes.some(({ valor }) => !esNumeroFinito(valor));
  // Un recurso recién traído de la biblioteca no tiene precio: también lo recibe.
  const porActualizar = recursos.some(({ actual, nuevo, dif }) =>
    actual === null ? nuevo !== null : dif !== null && dif !== 0,
  );
  return (
    <>
      <div className="banda">
        <Acciones>
          {internacional ? (
            <Boton
              id="btn-mo-internacional"
              disabled={!editable || !sinCategorias}
              title={conCategorias}
              onClick={() => operar("cargarInternacional")}
            >
              Cargar plantilla internacional
            </Boton>
          ) : (
            <>
              <Boton
                id="btn-mo-2026"
                disabled={!editable || !sinCategorias}
                title={conCategorias}
                onClick={() => operar("cargar2026")}
              >
                Cargar tabla 2026
              </Boton>
              <Boton
                id="btn-mo-completar-ley"
                disabled={!editable || !faltanValores}
                title="Completa gratificaciones, bonif. Ley 30334, dominical, EsSalud y tasas referenciales editables de SCTR, Vida Ley y escolaridad"
                onClick={() => operar("completarLey")}
              >
                Completar aportes de ley
              </Boton>
            </>
          )}
          <Boton id="btn-mo-vincular" disabled={!editable} onClick={() => operar("vincular")}>
            Vincular recursos por su nombre
          </Boton>
          <Boton
            id="btn-mo-aplicar"
            variante="primario"
            disabled={!editable || !porActualizar}
            title={
              porActualizar
                ? undefined
                : "Los precios de mano de obra de Recursos ya coinciden con el cálculo."
            }
            onClick={() => operar("aplicar")}
          >
            Actualizar precios de MO en Recursos
          </Boton>
          <Boton icono="pdf" onClick={() => exportarPdf("mano_obra")}>
            Memoria de cálculo
          </Boton>
        </Acciones>
      </div>
      {!internacional && comparacion2026.length > 0 && <Comparacion2026 filas={comparacion2026} />}
      <NotasAviso avisos={avisos} />
    </>
  );
}

/**
 * Shows only figures that arrive already calculated; nothing is subtracted or rounded here. For
 * example, a day of 164.14 over eight hours gives 20.52 and one of 164.11 gives 20.51, hence a
 * difference of 0.01 per hour. The category is the row key, so it must not repeat within the list.
 * The caller leaves the whole block out when there are no rows.
 */
const Comparacion2026 = ({ filas }: { filas: readonly ComparacionHh[] }) => (
  <details className="desplegable">
    <summary>Comparar el costo por hora con el ejemplo de edificación de 2026</summary>
    <p className="bloque-nota">
      Suplemento Técnico de junio de 2026, página 50. Jornada de ocho horas. Las diferencias se muestran en S/
      por hora y no modifican los precios.
    </p>
    <div className="desborde">
      <table className="tabla tabla-corta">
        <thead>
          <tr>
            <th>Categoría</th>
            <th className="num">Día de la obra</th>
            <th className="num">Día del ejemplo</th>
            <th className="num">HH de la obra</th>
            <th className="num">HH del ejemplo</th>
            <th className="num">Diferencia por HH</th>
          </tr>
        </thead>
        <tbody>
          {filas.map(({ cat, dia, diario, hh, referencia, diferencia }) => (
            <tr key={cat}>
              <td>{cat}</td>
              <td className="num">{numeroOGuion(dia)}</td>
              <td className="num">{numeroOGuion(diario)}</td>
              <td className="num">{numeroOGuion(hh)}</td>
              <td className="num">{numeroOGuion(referencia)}</td>
              <td className="num">{numeroOGuion(diferencia)}</td>
            </tr>
          ))}
        </tbody>
      </table>
    </div>
    <p className="bloque-nota">
      El cálculo redondea cada concepto diario y luego divide por la jornada. Revise las primas de Vida Ley y
      SCTR, escolaridad y overoles con las pólizas y documentos de su obra.
    </p>
  </details>
);
