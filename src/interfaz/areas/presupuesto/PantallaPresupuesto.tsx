// La pantalla de Presupuesto: la hoja resumen, la comparación con el contrato y el presupuesto detallado.
import { conImpuesto } from "@marevia/shared/texto/internacional";
import { simboloMoneda } from "@marevia/shared/texto/moneda";
import { useDeferredValue, useMemo, useRef, useState } from "react";
import { Boton } from "../../kit/Boton";
import { CabeceraPantalla } from "../../kit/CabeceraPantalla";
import { BotonMostrarAyuda, NotaAyuda } from "../../kit/NotaAyuda";
import { navegarA, useEstado } from "../../nucleo/estado";
import { exportarPdf, exportarXlsx } from "../../nucleo/peticiones";
import { useCabeceraVista, useVista } from "../../nucleo/vistas";
import { EsperaVista } from "../../tabla/EsperaVista";
import { agruparPorSubpresupuesto, buscarEnDetalle, esElegible } from "./hoja/agrupar-detalle";
import { ComparacionContrato } from "./hoja/ComparacionContrato";
import type { CabeceraPresupuesto, DatosPresupuesto } from "./hoja/datos";
import { HojaResumenExpediente } from "./hoja/HojaResumenExpediente";
import { ResumenCostos } from "./hoja/ResumenCostos";
import { ResumenGeneralSubpresupuestos } from "./hoja/ResumenGeneralSubpresupuestos";
import { TablaDetalle } from "./hoja/TablaDetalle";
import "./hoja/hoja.css";
import { FiltroSubpresupuesto } from "../../kit/SelectorCabecera";
import { primeraLinea } from "./textos";

/**
 * Loads the view and its header and waits for both before mounting Presupuesto, whose memos and
 * destructuring take them as present.
 */
export function PantallaPresupuesto() {
  const { datos, error, recargar } = useVista("presupuesto");
  const cabecera = useCabeceraVista(datos);
  // Cambian el símbolo de la moneda y el nombre del impuesto.
  useEstado(e => e.modoInternacional);
  // The returned value is not used: the call subscribes this component, so a change redraws it and
  // Presupuesto with it, where simboloMoneda and conImpuesto are called during render. Without the
  // subscription the old symbol or tax name would stay on screen. Both calls sit before the early
  // return because hooks must run in the same order on every render.
  useEstado(e => e.impuestoEtiqueta);
  if (!datos || !cabecera) return <EsperaVista titulo="Presupuesto" error={error} recargar={recargar} />;
  return <Presupuesto datos={datos} cabecera={cabecera} />;
}

const NOTA =
  "Hoja resumen del expediente (costo directo, gastos generales, utilidad, IGV y total con el rótulo del régimen), el presupuesto estimado frente a la base contractual (original y vigente con adicionales y deductivos aprobados), capítulos de primer nivel y presupuesto detallado.";

/**
 * The detail goes through a chain: grouped by subpresupuesto with the filter, then searched by
 * text, then reduced to one chosen partida. TablaDetalle shows the resulting lines and
 * ResumenCostos the chosen partida. The summary and contract blocks below take their data
 * directly, so neither the filter nor the search affects them.
 */
function Presupuesto({ datos, cabecera }: { datos: DatosPresupuesto; cabecera: CabeceraPresupuesto }) {
  const { presupuesto, subp, hoja, firmas, conceptos } = datos;
  const { detalle } = presupuesto;
  const { moneda, identificacion } = cabecera;
  // Computed on every render and not memoised by moneda, because the symbol also depends on state
  // that is not among its arguments.
  const simbolo = simboloMoneda({ moneda });
  const [filtro, filtrar] = useState("");
  const [texto, buscar] = useState("");
  // The input shows texto at once while the search works with this value, which may lag behind it.
  // Typing stays fluid even when filtering a long detail takes time.
  const buscado = useDeferredValue(texto);
  // Holds an id and not the line itself, so the choice survives when the lines are rebuilt with
  // new objects.
  const [elegida, elegir] = useState<string | null>(null);
  // This ref and the two below mark the destinations of the jump links; irA reads them on click,
  // when the blocks are already mounted.
  const resumen = useRef<HTMLDivElement>(null);
  const comparacion = useRef<HTMLDivElement>(null);
  const bloqueDetalle = useRef<HTMLElement>(null);

  // Empty when the division is not active; otherwise leaves out the rows flagged _bloq. The memo
  // also matters for the empty case: a new array on each render would force the grouping and the
  // search to run again.
  const registrados = useMemo(() => (subp.activo ? subp.filas.filter(({ _bloq }) => !_bloq) : []), [subp]);
  const agrupado = useMemo(
    () => agruparPorSubpresupuesto(detalle, registrados, filtro),
    [detalle, registrados, filtro],
  );
  // The search runs on the grouped result, so text and filter combine: a line has to get through
  // both.
  const lineas = useMemo(() => buscarEnDetalle(agrupado, buscado), [agrupado, buscado]);
  // The choice on screen is derived and elegida is never corrected. With eligible lines a, b and c
  // and c chosen, a search that leaves a and b shows a; clearing the search shows c again. Null
  // when no line is eligible.
  const partida = useMemo(() => {
    // Lines that esElegible rejects may appear in the table but cannot be the chosen partida, not
    // even as the default one.
    const elegibles = lineas.filter(esElegible);
    return elegibles.find(({ id }) => id === elegida) ?? elegibles[0] ?? null;
  }, [lineas, elegida]);

  // Returns the click handler for one destination. The ref is passed whole because its current is
  // still null during the first render.
  const irA = (destino: { current: HTMLElement | null }) => () => {
    // Scrolling and focus go separately: focusing normally scrolls at once, which would spoil the
    // smooth movement, hence preventScroll. The focus lets keyboard users continue from the block,
    // which can take it because it has tabIndex -1.
    destino.current?.scrollIntoView({ behavior: "smooth", block: "start" });
    destino.current?.focus({ preventScroll: true });
  };

  return (
    <>
      <CabeceraPantalla titulo="Presupuesto" sub={primeraLinea(identificacion)}>
        <FiltroSubpresupuesto subpresupuestos={registrados} valor={filtro} alCambiar={filtrar} />
        <Boton icono="xlsx" onClick={() => exportarXlsx("presupuesto")}>
          Excel
        </Boton>
        <Boton icono="pdf" onClick={() => exportarPdf("presupuesto")}>
          PDF
        </Boton>
        <Boton icono="pdf" onClick={() => exportarPdf("expediente_costos")}>
          Expediente de costos
        </Boton>
        <BotonMostrarAyuda />
      </CabeceraPantalla>
      <NotaAyuda>{conImpuesto(NOTA)}</NotaAyuda>
      <nav className="saltos" aria-label="Partes del presupuesto">
        <button type="button" className="enlace" onClick={irA(bloqueDetalle)}>
          Detalle de partidas
        </button>
        <button type="button" className="enlace" onClick={irA(resumen)}>
          Resumen y firmas
        </button>
        <button type="button" className="enlace" onClick={irA(comparacion)}>
          Comparar con contrato y capítulos
        </button>
      </nav>

      <div className="hoja-cuerpo">
        <div className="hoja-detalle">
          <section
            ref={bloqueDetalle}
            className="hoja-partidas"
            aria-label="Presupuesto detallado"
            tabIndex={-1}
          >
            <header className="bloque-cab">
              <h2>
                Presupuesto detallado (estimado) <span className="unidad">({simbolo})</span>
              </h2>
              <input
                type="search"
                placeholder="Buscar ítem o descripción"
                aria-label="Buscar partida"
                value={texto}
                onChange={evento => buscar(evento.target.value)}
              />
            </header>
            <TablaDetalle
              lineas={lineas}
              elegida={partida?.id ?? null}
              alElegir={elegir}
              vacio={
                <p className="detalle-vacio">
                  Sin partidas para esta selección.
                  {detalle.length === 0 && (
                    <button type="button" className="enlace" onClick={() => navegarA("partidas")}>
                      Agregue las primeras en Partidas y APU →
                    </button>
                  )}
                </p>
              }
            />
          </section>
          <ResumenCostos estimado={presupuesto.estimado} moneda={moneda} partida={partida} />
        </div>
      </div>

      <div ref={resumen} className="hoja-parte" tabIndex={-1}>
        {subp.activo && <ResumenGeneralSubpresupuestos subp={subp} simbolo={simbolo} />}
        <HojaResumenExpediente hoja={hoja} firmas={firmas} conceptos={conceptos} simbolo={simbolo} />
      </div>
      <div ref={comparacion} className="hoja-parte" tabIndex={-1}>
        <ComparacionContrato presupuesto={presupuesto} simbolo={simbolo} />
      </div>
    </>
  );
}
