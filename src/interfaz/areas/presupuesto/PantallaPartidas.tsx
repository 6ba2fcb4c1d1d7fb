// La pantalla de Partidas y APU: las partidas del presupuesto y el análisis de precios unitarios de cada una.
import { esSintetica } from "@marevia/shared/metrados/agrupar";
import { useCallback, useEffect, useMemo, useReducer, useRef, useState } from "react";
import type { ApiGrilla, FilaGrilla } from "../../grilla/tipos";
import { CabeceraPantalla } from "../../kit/CabeceraPantalla";
import { NotaAyuda } from "../../kit/NotaAyuda";
import { mostrarAviso } from "../../nucleo/avisos";
import { type ParametrosPantalla, useEstado } from "../../nucleo/estado";
import { formatoMoneda, textoCadena } from "../../nucleo/formato";
import { usePermisoEdicion } from "../../nucleo/permisos";
import { invocarConAviso } from "../../nucleo/peticiones";
import { useCabeceraVista, useVista } from "../../nucleo/vistas";
import { EsperaVista } from "../../tabla/EsperaVista";
import { GrillaVacia } from "../../tabla/GrillaVacia";
import { useFiltrosColumna } from "../../tabla/useFiltrosColumna";
import { DialogoImportarS10, type PreviaAbierta } from "../inicio/DialogoImportarS10";
import { AccionesPartidas } from "./partidas/AccionesPartidas";
import { insertarDeBiblioteca } from "./partidas/biblioteca";
import { DosPaneles } from "./partidas/DosPaneles";
import { type CabeceraPartidas, type DatosPartidas, esPartida, type FilaPartida } from "./partidas/datos";
import { eliminarLineas, eliminarPartidas } from "./partidas/eliminar";
import { FormulariosPartidas } from "./partidas/FormulariosPartidas";
import { flujoAlta, SIN_ALTA } from "./partidas/flujo-alta";
import { GrillaPartidas } from "./partidas/GrillaPartidas";
import { PanelApu } from "./partidas/PanelApu";
import { SinPartida } from "./partidas/SinPartida";
import { usePartidaElegida } from "./partidas/usePartidaElegida";
import { useTeclado } from "./partidas/useTeclado";
import "./partidas/partidas.css";

const TITULO = "Partidas y APU";
const NOTA =
  "Ítem jerárquico (01, 01.01, 01.01.01). Tipo Título agrupa; tipo Partida lleva código único, unidad y APU. Metrado: se suma de Metrados; si la partida no tiene planilla, use Metrado directo. Rendimiento (und/día) y jornada (h, por defecto 8) se usan en las líneas de cuadrilla del APU. En Cuadrilla, use recursos hh/hm y deje vacíos Cantidad, % MO y Desperdicio; escribir 0 también cuenta como dato.";

/**
 * Holds back Partidas until both the view data and the header derived from it exist. Partidas
 * mounts with complete props, so none of its hooks has to deal with missing data, and state
 * initialised on mount, such as the filter, starts from loaded data.
 */
export function PantallaPartidas() {
  const { datos, error, recargar } = useVista("partidas");
  const cabecera = useCabeceraVista(datos);
  if (!datos || !cabecera) return <EsperaVista titulo={TITULO} error={error} recargar={recargar} />;
  return <Partidas datos={datos} cabecera={cabecera} />;
}

/**
 * True for a row of type Partida whose code is null or empty. A Título without a code does not
 * count, since it has no price analysis that could be mixed up with another one.
 */
const sinCodificar = ({ tipo, cod }: FilaPartida) => tipo === "Partida" && !cod;

/**
 * Comparison key for codes: null becomes an empty string, outer spaces go and letters are raised
 * by Spanish rules, so " e-01 " and "E-01" match. It is meant for comparing, not for showing or
 * saving.
 */
const mayusculas = (texto: string | null) => (texto ?? "").trim().toLocaleUpperCase("es");

/** Lleva la grilla a una fila, salvo que el usuario ya esté en ella o escribiendo en una celda. */
function mostrarFila(grilla: ApiGrilla | null, id: string) {
  // Without a grid this check yields undefined and the function goes on, but the later irAFila
  // call is skipped by the same optional chaining.
  if (grilla?.filasSeleccionadas().some(fila => fila.id === id)) return;
  // The focused element is noted before the grid moves, because it is needed again afterwards to
  // return the focus.
  const foco = document.activeElement;
  if (foco instanceof HTMLInputElement && foco.closest(".grilla")) return;
  grilla?.irAFila(id);
  // If the focus was inside a .velo element, it is put back there after the jump, so that going to
  // the row does not take the keyboard away from what is open on top.
  if (foco instanceof HTMLElement && foco.closest(".velo")) foco.focus();
}

/** Las filas que un enlace a esta pantalla pide mostrar. */
function filaPedida({ tabla, fila, par }: ParametrosPantalla, filas: readonly FilaPartida[]) {
  // Link parameters are not typed as text here, so a fila that is not a string counts as no
  // request.
  const pedida = typeof fila === "string" ? fila : null;
  // Lo de una partida que ya no está no lleva a la fila en que se estaba: se vería el análisis de otra.
  const dePar = par ? (filas.find(f => esPartida(f) && f.cod === par)?.id ?? String(par)) : null;
  // An explicit row of the partidas table wins over par. With tabla "apu", fila "7" and par "A1",
  // the upper grid is asked for the id of the partida coded A1 and the lower one for line "7".
  // With tabla "partidas", the lower grid gets null.
  return { partidas: tabla === "partidas" ? pedida : dePar, apu: tabla === "apu" ? pedida : null };
}

/** El código que un enlace pide y ya no es de ninguna partida. */
const sinPartida = ({ par }: ParametrosPantalla, filas: readonly FilaPartida[]): string | null =>
  typeof par === "string" &&
  par &&
  !filas.some(fila => esPartida(fila) && mayusculas(fila.cod) === mayusculas(par))
    ? par
    : null;

/**
 * Joins the two grids through one chosen code: selecting a row above sets cod, cod finds fila
 * among the visible rows, and both go to PanelApu, which shows the analysis. Toolbar actions read
 * the live selection through the grid refs, while the forms open and close through the alta
 * reducer.
 */
function Partidas({ datos, cabecera }: { datos: DatosPartidas; cabecera: CabeceraPartidas }) {
  const { filas, presupuesto, subpresupuestos } = datos;
  const editable = usePermisoEdicion("partidas");
  const filtros = useFiltrosColumna();
  const params = useEstado(e => e.params);
  // The initialiser runs once, on mount: a link's subp sets the starting filter, and a later
  // change of params does not touch it.
  const [filtro, filtrar] = useState(() => textoCadena(params.subp));
  const [alta, despachar] = useReducer(flujoAlta, SIN_ALTA);
  const [previaS10, fijarPreviaS10] = useState<PreviaAbierta | null>(null);
  // Code of a partida just created, kept until its row appears among the visible ones. Null means
  // nothing is pending.
  const [creada, mostrarCreada] = useState<string | null>(null);
  const partidas = useRef<ApiGrilla>(null);
  const apu = useRef<ApiGrilla>(null);
  // Which grid last reported a selection; eliminar uses it to decide what to delete. It is a ref
  // because changing it must not redraw anything.
  const ultima = useRef<"partidas" | "apu">("partidas");

  // La fila en que se está no se va al pasarla a otro subpresupuesto: quizá se siga escribiendo en ella.
  const enMano = useRef<string | null>(null);
  // enMano is read here but is not a dependency, so selecting a row does not refilter the list.
  // With filter "E1", moving the selected row to "E2" leaves it in view thanks to its id; once
  // another row is selected, it drops out at the next change of filas or filtro. An empty filter
  // returns filas itself.
  const visibles = useMemo(
    () =>
      filtro
        ? filas.filter(({ id, subp }) => mayusculas(subp) === mayusculas(filtro) || id === enMano.current)
        : filas,
    [filas, filtro],
  );
  const [cod, elegir] = usePartidaElegida(visibles, partidas);
  // Null when no code is chosen or when the filter hides the partida that has it. Code that uses
  // fila must allow for that even if cod has a value.
  const fila = useMemo(() => visibles.find(f => esPartida(f) && f.cod === cod) ?? null, [visibles, cod]);
  useTeclado({ visibles, cod, partidas, apu });
  // Mientras la partida elegida no tenga código no se muestra el análisis de otra: se escribiría en él.
  const [sinCodigo, esperarCodigo] = useState<string | null>(null);
  // Searched by id, because the row has no code to be found by. It is looked up again whenever the
  // rows change, which is how the code typed by the user reaches the effect below. Undefined when
  // nothing is awaited or the row is no longer visible.
  const porCodificar = useMemo(() => visibles.find(({ id }) => id === sinCodigo), [visibles, sinCodigo]);

  // Hasta que se elija una partida de la lista.
  const [atendido, atender] = useState<ParametrosPantalla | null>(null);
  // The comparison is by reference: selecting a row stores the current params object and silences
  // the notice for that link only. Another params object whose code is missing brings the notice
  // back.
  const suelto = useMemo(
    () => (atendido === params ? null : sinPartida(params, filas)),
    [atendido, params, filas],
  );

  // Runs on each selection in the upper grid and keeps the refs, the attended link, the chosen
  // code and the wait for a code in step. It depends on params so that it marks the link in force
  // and not an older one.
  const alSeleccionarPartida = useCallback(
    (elegida: FilaGrilla) => {
      ultima.current = "partidas";
      // Remembers the row so that the filter keeps it in view if its subpresupuesto changes while
      // it is being edited.
      enMano.current = elegida.id;
      // Marks the link as attended, which makes suelto null and lets PanelApu take the place of
      // SinPartida.
      atender(params);
      // A row that esPartida rejects, such as a title, does not change the chosen code here, so
      // the lower panel is not emptied by passing over it.
      if (esPartida(elegida)) elegir(String(elegida.cod));
      // Any row other than an uncoded partida resets the wait to null; otherwise PanelApu would go
      // on receiving a null code after the user had moved elsewhere.
      esperarCodigo(sinCodificar(elegida as FilaPartida) ? elegida.id : null);
    },
    [elegir, params],
  );
  // Completes the selection of a partida that had no code when it was selected: once the refreshed
  // row brings one, that code is chosen and the wait ends.
  useEffect(() => {
    if (!porCodificar?.cod) return;
    elegir(porCodificar.cod);
    // Ending the wait makes porCodificar undefined, so the panel receives cod again and later
    // edits of this row do not choose it a second time.
    esperarCodigo(null);
  }, [porCodificar, elegir]);
  // Only writes a ref, so it needs no dependencies and the lower grid receives the same function
  // on every render.
  const alSeleccionarLinea = useCallback(() => {
    ultima.current = "apu";
  }, []);

  // La selección pasa a la partida recién creada: si no, Editar y Eliminar irían a la anterior.
  const alCrear = (nueva: string) => {
    // Used both after inserting from the library and after saving the form. The new row may not
    // have arrived yet, so the code is chosen now and the jump to the row is left to the effect
    // below.
    elegir(nueva);
    mostrarCreada(nueva);
  };
  useEffect(() => {
    // Waits until the chosen row is the created one. If the filter hides it, the request stays
    // pending and is fulfilled when the row becomes visible.
    if (!fila || fila.cod !== creada) return;
    // Cleared before the jump, so that the next refresh of the data does not drag the user back to
    // this row.
    mostrarCreada(null);
    mostrarFila(partidas.current, fila.id);
  }, [fila, creada]);

  // Reads the grid at the moment of the call, so actions work on the present selection and not on
  // that of the last render. An unmounted grid counts as nothing selected.
  const seleccionadas = () => partidas.current?.filasSeleccionadas() ?? [];

  const editar = () => {
    // The grid's first selected row goes first because it may be a title, which fila never
    // represents through the chosen code alone; fila serves when the grid has no selection.
    const registro = seleccionadas()[0] ?? fila;
    if (registro) despachar({ tipo: "abrir", tabla: "partidas", registro });
    else mostrarAviso("aviso", "Seleccione la partida o el título que quiere editar.");
  };

  const insertar = async () => {
    // Target subpresupuesto in order of preference: the active filter, then that of the chosen
    // partida, then null.
    const insertada = await insertarDeBiblioteca({
      subpresupuestos,
      subp: filtro || (fila?.subp ?? null),
    });
    if (insertada) alCrear(insertada);
  };

  const eliminar = () => {
    // Lines count only if the lower grid was the last one used; a selection left there earlier
    // must not divert a deletion meant for the partidas.
    const lineas = ultima.current === "apu" ? (apu.current?.filasSeleccionadas() ?? []) : [];
    // One line that is not synthetic is enough to treat the action as a deletion of lines, and the
    // whole selection is handed over. With no lines, or only synthetic ones, the action goes to
    // the selected partidas.
    return lineas.some(linea => !esSintetica(linea))
      ? eliminarLineas(lineas, cod)
      : eliminarPartidas(seleccionadas());
  };

  // Con contrato, el que no tiene partidas es el de un adicional recién creado: las espera.
  const porLlenar =
    cabecera.listas.contrato.length > 0
      ? subpresupuestos.findLast(
          suyo => !filas.some(f => esPartida(f) && mayusculas(f.subp) === mayusculas(suyo.cod)),
        )
      : undefined;

  // Resolved against all the rows and not just the visible ones, so the filter does not alter
  // which row a link refers to.
  const pedida = useMemo(() => filaPedida(params, filas), [params, filas]);
  return (
    <>
      <CabeceraPantalla
        titulo={TITULO}
        sub={
          <span className="num">Costo directo estimado {formatoMoneda(presupuesto.cd, cabecera.moneda)}</span>
        }
      >
        <AccionesPartidas
          cabecera={cabecera}
          visibles={visibles}
          subpresupuestos={subpresupuestos}
          filtro={filtro}
          editable={editable}
          botonFiltros={filtros.boton}
          seleccionadas={seleccionadas}
          alFiltrar={subp => {
            // Must come before the filter changes: the list is recomputed with the new filter, and
            // a remembered row from the former subpresupuesto would otherwise show up in it.
            enMano.current = null;
            filtrar(subp);
          }}
          alAgregar={() => despachar({ tipo: "abrir", tabla: "partidas" })}
          alEditar={editar}
          alInsertar={insertar}
          alImportarS10={async () => fijarPreviaS10(await invocarConAviso("s10:previa", {}))}
          alEliminar={eliminar}
        />
      </CabeceraPantalla>
      <NotaAyuda>{NOTA}</NotaAyuda>
      <DosPaneles
        arriba={
          <>
            <GrillaPartidas
              visibles={visibles}
              listas={cabecera.listas}
              conSubpresupuestos={subpresupuestos.length > 0}
              filtro={filtro}
              editable={editable}
              verFiltros={filtros.ver}
              alFiltrar={filtros.setN}
              elegida={fila?.id ?? null}
              pedida={pedida.partidas}
              apiRef={partidas}
              alSeleccionar={alSeleccionarPartida}
            />
            {visibles.length === 0 && <GrillaVacia vista="partidas" consulta={!editable} />}
          </>
        }
        abajo={
          suelto ? (
            <SinPartida cod={suelto} editable={editable} />
          ) : (
            <PanelApu
              cod={porCodificar ? null : cod}
              sinCodigo={porCodificar !== undefined || (cod === null && visibles.some(sinCodificar))}
              fila={fila}
              cabecera={cabecera}
              editable={editable}
              pedida={pedida.apu}
              grilla={apu}
              alSeleccionar={alSeleccionarLinea}
              despachar={despachar}
            />
          )
        }
      />
      <FormulariosPartidas
        alta={alta}
        despachar={despachar}
        listas={cabecera.listas}
        cod={cod}
        subp={filtro}
        subpElegido={porLlenar?.cod ?? fila?.subp ?? ""}
        alGuardarPartida={alCrear}
      />
      <DialogoImportarS10 abierto={previaS10} modo="enObra" onCerrar={() => fijarPreviaS10(null)} />
    </>
  );
}
