// La pantalla Polinómica: qué índices unificados forman cada monomio de la fórmula de reajuste.
import { useMemo, useRef } from "react";
import { COLUMNAS_POLINOMICA } from "../../columnas/calendario";
import { Grilla } from "../../grilla/Grilla";
import type { FilaParcial } from "../../grilla/tipos";
import { Boton } from "../../kit/Boton";
import { BotonIa } from "../../kit/BotonIa";
import { CabeceraPantalla, SeparadorCabecera } from "../../kit/CabeceraPantalla";
import { BotonMostrarAyuda, NotaAyuda } from "../../kit/NotaAyuda";
import { pedirIa } from "../../nucleo/estado";
import { usePermisoEdicion } from "../../nucleo/permisos";
import { exportarPdf, exportarXlsx, guardarEnTabla } from "../../nucleo/peticiones";
import { useCabeceraVista, useVista } from "../../nucleo/vistas";
import { EsperaVista } from "../../tabla/EsperaVista";
import { copiarAReajuste, elegirIndice } from "./polinomica/acciones";
import {
  type DatosPolinomica,
  filasPorAsignar,
  formulasALaVista,
  indicesALaVista,
  nombresDeFormulas,
  PRINCIPAL,
  propuestaDe,
  redondeoDe,
} from "./polinomica/propuesta";
import { TablaMonomios } from "./polinomica/TablaMonomios";
import "./polinomica/polinomica.css";
import { SelectorCabecera } from "../../kit/SelectorCabecera";
import { useFormulaElegida } from "../../kit/useFormulaElegida";

// En píxeles: el costo y la incidencia se leen enteros junto a los monomios.
const ANCHOS: Readonly<Record<string, number>> = { mono: 64, desc: 200, costo: 100, inc: 80 };
/**
 * Copies each shared column with the width for this screen, leaving the original objects untouched
 * for other users of them. The costo column gets 100; a field not listed in ANCHOS keeps its own
 * width. Built once at module level, so the grid receives the same array on every render.
 */
const COLUMNAS = COLUMNAS_POLINOMICA.map(columna => ({
  ...columna,
  ancho: ANCHOS[columna.campo] ?? columna.ancho,
}));

/**
 * The limits quoted in this text are not enforced here: the screen only shows what propuestaDe
 * returns. If the rules change there, this note has to change too.
 */
const NOTA =
  "Incidencia de cada Índice Unificado en el presupuesto estimado (CD + gastos generales y utilidad, estos con el índice 39). Asigne cada índice a un monomio (1 a 8). La propuesta respeta el milésimo, el mínimo de 0.05 por monomio y la suma igual a 1. La fórmula contractual se registra en Reajuste.";
/**
 * Shown by the grid when the proposal has no indices; it names the data that must be filled in
 * first.
 */
const VACIA =
  "Sin índices todavía: aparecen cuando las partidas tienen APU y metrado, y sus recursos, su índice unificado (IU).";

/**
 * Hands the assistant a request and the name of an action. Nothing is assigned on this screen by
 * the call itself.
 */
const proponerConIa = () =>
  pedirIa(
    "Proponga la agrupación de índices en monomios para la fórmula polinómica, respetando el mínimo de 0.05 por monomio.",
    "proponer_monomios",
  );

/**
 * Waits for the header as well as the data, although only the data is passed on.
 */
export function PantallaPolinomica() {
  const { datos, error, recargar } = useVista("polinomica");
  const cabecera = useCabeceraVista(datos);
  if (!datos || !cabecera) return <EsperaVista titulo="Polinómica" error={error} recargar={recargar} />;
  return <Polinomica datos={datos} />;
}

/**
 * The chosen formula and the data produce vista, from which the grid rows, the monomial table and
 * the saved edits all derive. For the formula of an adicional the copy button disappears, and the
 * table receives a rounding of 0 and no list of resources without index, because those two values
 * are computed for the whole of datos and not for that formula.
 */
function Polinomica({ datos }: { datos: DatosPolinomica }) {
  const editable = usePermisoEdicion("polinomica");
  // The selection is made among the names present in the data, with PRINCIPAL given as the
  // reference name.
  const [elegida, elegir] = useFormulaElegida(nombresDeFormulas(datos), PRINCIPAL);
  // One map for the whole life of the component. filasPorAsignar receives it on every save, so
  // what it holds survives renders and refreshes; a map created inside asignar would start empty
  // each time.
  const creadas = useRef(new Map<string, string>());
  // Recomputed only when the data or the choice changes. Keeping the object stable also keeps
  // filas stable, so unrelated renders do not hand the grid a new list.
  const vista = useMemo(() => propuestaDe(datos, elegida), [datos, elegida]);
  // From here on the formula comes from vista and not from elegida, so the heading, the selector
  // and the context for new rows name the same formula the figures were computed for.
  const { propuesta, formula } = vista;
  const filas = useMemo(() => indicesALaVista(propuesta), [propuesta]);
  const formulas = formulasALaVista(datos);
  // La suya se lleva a Reajuste desde Subpresupuestos.
  const deAdicional = datos.adicionales.some(adicional => adicional.formula === formula);
  // The selector also appears with a single formula if polinomicas is not null. With one formula
  // and null, the heading omits the name.
  const varias = formulas.length > 1 || datos.polinomicas !== null;

  // Single way out for changes in the grid: edited cells come here directly, and removed rows come
  // as an id with mono null, so both are saved by the same route.
  const asignar = async (editadas: readonly FilaParcial[]) => {
    // Edited rows carry only some fields, so vista is passed along to relate them to the formula
    // on screen.
    const porGuardar = filasPorAsignar(editadas, vista, creadas.current);
    // With nothing to save it answers true without sending a request, so the grid takes the edit
    // as accepted; otherwise the answer is the outcome of the save.
    return porGuardar.length === 0 || guardarEnTabla("polinomica", porGuardar, "Asignar monomios");
  };

  return (
    <>
      <CabeceraPantalla
        titulo="Polinómica"
        sub={varias ? `Fórmula polinómica propuesta ${formula}` : "Fórmula polinómica propuesta"}
      >
        {varias && (
          <SelectorCabecera
            id="sel-formula-poli"
            rotulo="Fórmula"
            valor={formula}
            opciones={formulas}
            alCambiar={elegir}
          />
        )}
        {editable && !deAdicional && (
          <Boton id="btn-copiar-poli" variante="primario" onClick={() => copiarAReajuste(datos)}>
            Copiar a Reajuste
          </Boton>
        )}
        <BotonIa onClick={proponerConIa}>Proponer monomios con IA</BotonIa>
        <SeparadorCabecera />
        <Boton id="btn-xlsx-polinomica" icono="xlsx" onClick={() => exportarXlsx("polinomica")}>
          Excel
        </Boton>
        <Boton icono="pdf" onClick={() => exportarPdf("polinomica")}>
          PDF
        </Boton>
        <BotonMostrarAyuda />
      </CabeceraPantalla>
      <NotaAyuda>{NOTA}</NotaAyuda>
      <div className="poli">
        <div className="poli-cuerpo">
          <Grilla
            id="polinomica"
            tabla="polinomica"
            columnas={COLUMNAS}
            filas={filas}
            editable={editable}
            contextoNueva={formula}
            vacio={VACIA}
            onGuardar={asignar}
            // Las filas son índices de la obra: quitar una es dejarla sin monomio.
            onEliminarFilas={quitadas => void asignar(quitadas.map(({ id }) => ({ id, mono: null })))}
          />
          <TablaMonomios
            propuesta={propuesta}
            redondeo={deAdicional ? 0 : redondeoDe(datos)}
            recursosSinIu={deAdicional ? "" : datos.recursosSinIu}
            alElegirIndice={editable ? num => void elegirIndice(datos, vista, num) : undefined}
          />
        </div>
      </div>
    </>
  );
}
