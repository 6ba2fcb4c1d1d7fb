// Los formularios de la pantalla, uno a la vez: partida, línea del análisis, insumo nuevo y catálogo.

import { useMemo } from "react";
import type { FilaParcial } from "../../../grilla/tipos";
import { guardarEnTabla } from "../../../nucleo/peticiones";
import { AltaFlujo } from "../../../tabla/AltaFlujo";
import { CatalogoRecursos } from "../../../tabla/CatalogoRecursos";
import { TITULO_ALTA, type ValoresAlta } from "../../../tabla/reglas-alta";
import type { AccionAlta, EstadoAlta, TablaPartidas } from "./flujo-alta";

/**
 * Shows at most one form, chosen by `alta`: the resource catalogue comes first, then the open
 * form, and otherwise nothing. The component holds no form state itself; closing, saving, and
 * jumping to the catalogue or to a new resource are dispatched as actions, the jumps carrying what
 * was already typed.
 */
interface PropsFormularios {
  alta: EstadoAlta;
  despachar: (accion: AccionAlta) => void;
  listas: Readonly<Record<string, readonly string[]>>;
  /** La partida del análisis. */
  cod: string | null;
  /** El subpresupuesto de lo que se agrega. */
  subp: string;
  /** Si se ven todos, el de la partida elegida: se propone. */
  subpElegido: string;
  alGuardarPartida: (cod: string) => void;
}

export function FormulariosPartidas(props: PropsFormularios) {
  const { alta, despachar, listas, cod, subp, subpElegido, alGuardarPartida } = props;
  const { abierto, preseleccion, creados } = alta;

  // Adds the resources in `creados` to the options, so they can be picked before `listas` includes
  // them; the Set drops the repeats once it does. The hook must stay above the early returns,
  // since hooks have to run in the same order on every render.
  const opciones = useMemo(
    () => ({ ...listas, recursos: [...new Set([...(listas.recursos ?? []), ...creados])] }),
    [listas, creados],
  );

  if (alta.catalogo) {
    return (
      <CatalogoRecursos cerrar={() => despachar({ tipo: "cerrarCatalogo", conPartida: cod !== null })} />
    );
  }
  if (!abierto) return null;
  const { tabla, registro, escrito } = abierto;

  const guardar = async (fila: FilaParcial, estaba?: boolean) => {
    // When the save fails, this returns before dispatching, so the form's state stays as it was.
    if (!(await guardarEnTabla(tabla, [fila], TITULO_ALTA[tabla], estaba))) return false;
    despachar({ tipo: "guardado", tabla, fila });
    // The saved row wins over the original record, which fills in the fields the row leaves out.
    // Changing only `cod` from 01.01 to 01.02 reports 01.02 and still finds `tipo` in the record.
    const { tipo, cod: suyo } = { ...registro, ...fila };
    // Titles, and items still without a code, are not reported to the parent.
    if (tabla === "partidas" && tipo === "Partida" && suyo) alGuardarPartida(String(suyo));
    return true;
  };

  // A new item starts in the current subbudget; an existing record gets no such default. An
  // analysis line is tied to its item through `par`.
  const inicial: Record<TablaPartidas, ValoresAlta> = {
    partidas: subp && !registro ? { subp } : {},
    apu: { par: cod ?? "" },
    recursos: {},
  };

  return (
    <AltaFlujo
      key={alta.n}
      tabla={tabla}
      opciones={opciones}
      inicial={inicial[tabla]}
      preseleccion={preseleccion ?? (tabla === "partidas" ? { subp: subpElegido } : undefined)}
      registro={registro}
      escrito={escrito}
      cerrar={() => despachar({ tipo: "cerrar" })}
      guardar={guardar}
      onCrearRecursoDesdeApu={dejado => despachar({ tipo: "crearInsumo", escrito: dejado })}
      onBibliotecaDesdeApu={dejado => despachar({ tipo: "catalogo", escrito: dejado })}
    />
  );
}
