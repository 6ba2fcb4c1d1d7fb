// Lo que va bajo las categorías: los aportes que forman su costo y los recursos que lo usan.

import { simboloMoneda } from "@marevia/shared/texto/moneda";
import { COLUMNAS_GRILLA } from "../../../columnas";
import { Grilla } from "../../../grilla/Grilla";
import { ALTO_FILAS } from "../../../grilla/tipos";
import { Bloque } from "../../../kit/Bloque";
import { numeroOGuion } from "../../../nucleo/formato";
import { usePermisoEdicion } from "../../../nucleo/permisos";
import { guardarConTasas } from "../tasas";
import type { DatosManoObra, RecursoVinculado } from "./datos";

/**
 * Renders two blocks from a single labour view: an editable grid of the employer's components, and
 * a read-only table of the resources linked to a labour category. Both lists arrive together in
 * `datos`, so nothing is fetched here. Edits in the grid leave through the handler that
 * `guardarConTasas` builds from the table name and the current rows, while the resource table has
 * no handlers. With no resources, one cell spanning the six columns says how to link them.
 */
export function BloquesManoObra({ datos }: { datos: DatosManoObra }) {
  const { componentes, recursos, _cab } = datos;
  // The right is looked up under `mo_categorias`, not under the grid's own table `mo_componentes`;
  // the resource table below does not depend on it.
  const editable = usePermisoEdicion("mo_categorias");
  return (
    <>
      <Bloque titulo="Beneficios y aportes del empleador">
        <Grilla
          id="mo-componentes"
          tabla="mo_componentes"
          columnas={COLUMNAS_GRILLA.mo_componentes}
          filas={componentes}
          editable={editable}
          filaNueva
          altura={ALTO_FILAS}
          vacio="Sin componentes: cargue la tabla de referencia o escriba en la fila «+» cada beneficio con su fuente."
          onGuardar={guardarConTasas("mo_componentes", componentes)}
        />
      </Bloque>
      <Bloque titulo="Recursos de mano de obra vinculados" simbolo={simboloMoneda(_cab)}>
        <div className="desborde">
          <table className="tabla">
            <thead>
              <tr>
                <th>Código</th>
                <th>Recurso</th>
                <th>Categoría</th>
                <th className="num">Precio actual</th>
                <th className="num">Calculado</th>
                <th className="num">Diferencia</th>
              </tr>
            </thead>
            <tbody>
              {recursos.length > 0 ? (
                recursos.map(recurso => <FilaRecurso key={recurso.id} recurso={recurso} />)
              ) : (
                <tr>
                  <td colSpan={6}>
                    Asigne la categoría de mano de obra en Recursos o use «Vincular recursos por su nombre».
                  </td>
                </tr>
              )}
            </tbody>
          </table>
        </div>
      </Bloque>
    </>
  );
}

/**
 * Declared after its use, which works because it is only read at render time, once the module has
 * loaded. A `dif` of 0 or null is falsy and keeps the plain `num` class; 3.5 and -3.5 both add
 * `est-rev`, since the sign is not looked at.
 */
const FilaRecurso = ({ recurso: { cod, desc, cat, actual, nuevo, dif } }: { recurso: RecursoVinculado }) => (
  <tr>
    <td className="justa">{cod}</td>
    <td>{desc}</td>
    <td>{cat}</td>
    <td className="num">{numeroOGuion(actual)}</td>
    <td className="num">{numeroOGuion(nuevo)}</td>
    <td className={dif ? "num est-rev" : "num"}>{numeroOGuion(dif)}</td>
  </tr>
);
