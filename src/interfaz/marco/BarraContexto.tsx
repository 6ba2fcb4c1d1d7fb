// La barra superior: en qué obra se está, si está guardada y a dónde ir.

import { type KeyboardEvent, useEffect, useState } from "react";
import { PestanaIa } from "../ia/LateralIa";
import { hayAsistente } from "../kit/BotonIa";
import { hayDialogo } from "../kit/foco";
import { Icono } from "../kit/Icono";
import { ICONO_PANTALLA } from "../kit/iconos";
import { Modal } from "../kit/Modal";
import { fijarVistaCompacta, useVistaCompacta } from "../nucleo/densidad";
import { useEstado } from "../nucleo/estado";
import { navegarConVaciado } from "../nucleo/navegar";
import { buscar, type Destino } from "./busqueda";
import { type FichaPantalla, ICONO_GRUPO } from "./fichas";
import { moverFocoConFlechas } from "./foco-lista";

function BotonMenu() {
  const [oculto, fijarOculto] = useState(false);
  // The class goes on the root element, outside this component's own markup, so the fold is
  // applied from an effect instead of through `className`. The choice lives in local state and
  // starts as visible on each mount.
  useEffect(() => {
    document.documentElement.classList.toggle("mv-plegado", oculto);
  }, [oculto]);
  const titulo = oculto ? "Mostrar menú" : "Ocultar menú";
  return (
    <button
      type="button"
      className="mv-icono"
      title={titulo}
      aria-label={titulo}
      aria-expanded={!oculto}
      onClick={() => fijarOculto(!oculto)}
    >
      <Icono n="menu" t={18} />
    </button>
  );
}

function NombreObra() {
  const abierta = useEstado(e => e.obra.abierta);
  const nombre = useEstado(e => (e.obra.abierta ? e.obra.nombre || "Obra" : "Inicio"));
  return (
    <span className="mv-obra" title={nombre}>
      <Icono n={abierta ? "abrir" : "casa"} />
      <strong>{nombre}</strong>
    </span>
  );
}

/** Dos copias de una obra se llaman igual: las distingue su archivo. */
function ArchivoObra() {
  // Without an open obra, or with one that has no path, this gives an empty string, so the split
  // below still has something to work on.
  const ruta = useEstado(e => (e.obra.abierta && e.obra.ruta) || "");
  // Both separators count, so `C:\obras\casa.x` and `/obras/casa.x` both show `casa.x`, with the
  // full path in the tooltip. An empty path gives an empty label.
  return (
    <span className="mv-archivo" title={ruta}>
      {ruta.split(/[\\/]/).at(-1)}
    </span>
  );
}

function EstadoGuardado() {
  const obra = useEstado(e => e.obra);
  if (!obra.abierta) return null;
  const fallo = Boolean(obra.errorGuardado || obra.cerrojoPerdido);
  // The first match wins: a save error or lost lock hides everything else, and read-only hides
  // pending changes. An obra that is both `soloLectura` and `sucio` therefore reads "Solo
  // lectura".
  const [icono, texto] = fallo
    ? ["alerta", "Revisar guardado"]
    : obra.soloLectura
      ? ["candado", "Solo lectura"]
      : obra.sucio
        ? ["guardar", "Cambios pendientes"]
        : ["check", "Guardada"];
  // `undefined` leaves `data-error` out of the markup, whereas `false` would be written as the
  // text "false" and still match an attribute selector.
  return (
    <span className="mv-guardado" data-error={fallo || undefined}>
      <Icono n={icono} t={14} />
      {texto}
    </span>
  );
}

/**
 * From the most specific to the most general: the icon on the ficha itself, then the one for its
 * id, then the one for its group.
 */
const iconoFicha = ({ id, icono, grupo }: FichaPantalla) => icono ?? ICONO_PANTALLA[id] ?? ICONO_GRUPO[grupo];

function Buscador({ alCerrar }: { alCerrar: () => void }) {
  const [consulta, fijarConsulta] = useState("");
  const obra = useEstado(e => e.obra);
  const pantalla = useEstado(e => e.pantalla);
  const modoInternacional = useEstado(e => e.modoInternacional);
  const internacionalObraCompleta = useEstado(e => e.internacionalObraCompleta);
  // The search runs again on each render, so the list follows both the typed text and changes of
  // state. Its order matters, because Enter takes the first result.
  const halladas = buscar(consulta, { obra, pantalla, modoInternacional, internacionalObraCompleta });

  // With no results, Enter passes `undefined` here and the dialog stays open. Otherwise the dialog
  // closes first, and then the navigation starts without being awaited.
  const elegir = (destino: Destino | undefined) => {
    if (!destino) return;
    alCerrar();
    void navegarConVaciado(destino.ficha.id, destino.params);
  };
  const alPulsar = (evento: KeyboardEvent) => {
    // An Enter pressed while an input method is composing only confirms the characters, so it must
    // not choose a destination.
    if (evento.key !== "Enter" || evento.nativeEvent.isComposing) return;
    evento.preventDefault();
    elegir(halladas[0]);
  };

  return (
    <Modal
      className="mv-selector"
      titulo={<span className="sr">Buscar módulo</span>}
      cerrarRotulo="Cerrar búsqueda"
      alCerrar={alCerrar}
    >
      {/* biome-ignore lint/a11y/noStaticElementInteractions: las flechas mueven el foco entre los botones. */}
      <div
        className="mv-busqueda"
        // La primera ya está señalada mientras se escribe.
        onKeyDown={evento => moverFocoConFlechas(evento, "input, button:not(:first-of-type)")}
      >
        <input
          type="search"
          placeholder="Buscar módulo o función"
          aria-label="Buscar módulo o función"
          data-autofoco=""
          value={consulta}
          onChange={evento => fijarConsulta(evento.target.value)}
          onKeyDown={alPulsar}
        />
        {halladas.length === 0 && <p className="mv-sin-resultados">No se encontraron páginas disponibles.</p>}
        {halladas.map(destino => (
          <button
            key={destino.clave}
            type="button"
            data-destino={destino.clave}
            onClick={() => elegir(destino)}
          >
            <Icono n={iconoFicha(destino.ficha)} />
            <span>{destino.titulo}</span>
            <small>{destino.leyenda}</small>
          </button>
        ))}
      </div>
    </Modal>
  );
}

function BotonBuscar() {
  const [abierto, fijarAbierto] = useState(false);
  useEffect(() => {
    const alPulsar = (evento: globalThis.KeyboardEvent) => {
      // Ctrl or Cmd with K, also with Caps Lock or Shift, hence `toLowerCase`. Alt is excluded
      // because AltGr can arrive as Ctrl+Alt on some keyboards.
      const atajo = (evento.ctrlKey || evento.metaKey) && !evento.altKey && evento.key.toLowerCase() === "k";
      // Finding this input means that the open dialog is the search itself; `null` means that it
      // is closed.
      const escrito = document.querySelector<HTMLInputElement>(".mv-busqueda input");
      // Over another dialog the shortcut does nothing, so the search doesn't open on top of it.
      if (!atajo || (hayDialogo() && !escrito)) return;
      // Reached only when the shortcut will be used; otherwise the key keeps its normal effect in
      // the browser.
      evento.preventDefault();
      // Ya abierto, se busca otra cosa.
      escrito?.focus();
      escrito?.select();
      fijarAbierto(true);
    };
    // Registered once per mount. The empty dependency list is enough because the handler reads the
    // page at each key press and uses only the state setter, so it holds no old value.
    window.addEventListener("keydown", alPulsar);
    return () => window.removeEventListener("keydown", alPulsar);
  }, []);
  return (
    <>
      <button type="button" className="mv-buscar" onClick={() => fijarAbierto(true)}>
        <Icono n="buscar" /> Buscar módulo <kbd>Ctrl K</kbd>
      </button>
      {abierto && <Buscador alCerrar={() => fijarAbierto(false)} />}
    </>
  );
}

function BotonCompacta() {
  const compacta = useVistaCompacta();
  return (
    <button
      type="button"
      className="mv-icono"
      title="Vista compacta"
      aria-label="Vista compacta"
      aria-pressed={compacta}
      onClick={() => fijarVistaCompacta(!compacta)}
    >
      <Icono n="compactar" />
    </button>
  );
}

export function BarraContexto({ ficha }: { ficha: FichaPantalla }) {
  // The tab and the open panel exclude each other: the tab appears only while the assistant is
  // available and its panel is closed.
  const conPestana = useEstado(e => hayAsistente(e) && !e.iaAbierto);
  // The help button passes the current screen as `guia`. From the help screen itself it passes
  // nothing, as help would otherwise be asked for a guide to itself.
  const ayuda = `Ayuda · ${ficha.titulo}`;
  return (
    <header className="mv-contexto">
      <BotonMenu />
      <NombreObra />
      <ArchivoObra />
      <EstadoGuardado />
      <BotonBuscar />
      <BotonCompacta />
      {conPestana && <PestanaIa />}
      <button
        type="button"
        className="mv-icono"
        title={ayuda}
        aria-label={ayuda}
        onClick={() => navegarConVaciado("ayuda", ficha.id === "ayuda" ? {} : { guia: ficha.id })}
      >
        <Icono n="ayuda" t={18} />
      </button>
    </header>
  );
}
