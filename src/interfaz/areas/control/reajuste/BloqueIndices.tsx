// El índice de cada monomio en cada período y, debajo, si el del período ya es definitivo.

import { useEffect, useMemo, useRef } from "react";
import type { ApiGrilla } from "../../../grilla/tipos";
import { Bloque } from "../../../kit/Bloque";
import { guardarEnTabla } from "../../../nucleo/peticiones";
import { GrillaTabla } from "../../../tabla/BloqueGrilla";
import { ANCHO_PERIODO } from "../../../textos/filas";
import { columnasIndice, columnasTipo } from "./columnas";
import { type FormulaElegida, filasIndice, indicesEscritos, periodosDe, tiposEscritos } from "./datos";

const ANTERIORES_A_LA_VISTA = 4;

/**
 * Two grids share the same periods but save to different tables, so each has its own save handler.
 * Each one passes its horizontal scroll to the other through the refs, which keeps a period's type
 * under its indices.
 */
export function BloqueIndices({ elegida }: { elegida: FormulaElegida }) {
  const { datos } = elegida;
  const indices = useRef<ApiGrilla>(null);
  const tipos = useRef<ApiGrilla>(null);

  const filas = useMemo(() => filasIndice(elegida), [elegida]);
  // Turns the list of types into the single row the lower grid needs, with one field per period:
  // period 3 fills p3. The fixed id gives the row a stable identity.
  const fila = useMemo(
    () => ({
      id: "tipo",
      elem: "Tipo de índice del período",
      ...Object.fromEntries(datos.tipos.map(({ per, tipo }) => [`p${per}`, tipo])),
    }),
    [datos.tipos],
  );
  // Both column sets come from one list of periods, so they cannot differ in number or order; the
  // shared scroll depends on that.
  const [deIndices, deTipos] = useMemo(() => {
    const periodos = periodosDe(datos);
    return [columnasIndice(periodos), columnasTipo(periodos)];
  }, [datos]);

  // En el tercer año, el mes que toca está muy a la derecha.
  const { corte } = datos._cab;
  useEffect(() => {
    // Leaves some earlier periods in view: cut-off 10 scrolls six period widths, while 3 or null
    // would give a negative number and is held at 0. The effect depends on corte alone, so saving
    // an index does not move the grid under the user.
    indices.current?.scrollX(Math.max(0, (corte ?? 0) - ANTERIORES_A_LA_VISTA) * ANCHO_PERIODO);
  }, [corte]);

  return (
    <Bloque titulo="Índices por período y tipo de índice">
      <GrillaTabla
        tabla="reajuste_indice"
        permiso="reajuste_monomio"
        columnas={deIndices}
        filas={filas}
        filasFijas
        apiRef={indices}
        onScrollX={x => tipos.current?.scrollX(x)}
        onGuardar={editadas =>
          guardarEnTabla("reajuste_indice", indicesEscritos(editadas, filas, elegida), "Reajuste: índices")
        }
      />
      <GrillaTabla
        tabla="reajuste_tipo"
        permiso="reajuste_monomio"
        columnas={deTipos}
        filas={[fila]}
        filasFijas
        sinCabecera
        apiRef={tipos}
        onScrollX={x => indices.current?.scrollX(x)}
        onGuardar={editadas =>
          guardarEnTabla("reajuste_tipo", tiposEscritos(editadas), "Reajuste: tipo de índice")
        }
      />
      {datos.monomios.some(({ formula }) => formula) && (
        <p className="bloque-nota">
          El tipo vale para todas las fórmulas: escriba antes los índices definitivos de cada una.
        </p>
      )}
    </Bloque>
  );
}
