// El menú: qué pantallas hay, en qué grupos, y cuáles caben sin desplazarse.

import { PERFILES, type PerfilTrabajo } from "@marevia/shared/programa/perfiles";
import { useEffect, useLayoutEffect, useMemo, useRef, useState } from "react";
import { Icono } from "../kit/Icono";
import { ICONO_PANTALLA } from "../kit/iconos";
import { LogoApp } from "../kit/LogoApp";
import { type EstadoApp, fijarEstado, useEstado } from "../nucleo/estado";
import { navegarConVaciado } from "../nucleo/navegar";
import { mostrarError } from "../nucleo/peticiones";
import { invocar } from "../nucleo/puente";
import { AvisoUpdate } from "./AvisoUpdate";
import { FICHAS_PANTALLA, type FichaPantalla, ICONO_GRUPO, tituloPantalla } from "./fichas";
import { moverFocoConFlechas } from "./foco-lista";
import { type GrupoListado, gruposListados, plegarGrupos, representante } from "./plegado";

/** Guarda la preferencia y solo entonces cambia el menú. */
async function preferir(cambio: Partial<EstadoApp>) {
  // If saving fails, `fijarEstado` is never reached: the error is shown, and the checkbox or list
  // keeps its former value because it is drawn from the state.
  try {
    await invocar("app:settings:set", cambio);
    fijarEstado(cambio);
  } catch (error) {
    mostrarError(error);
  }
}

const Marca = ({ abierta }: { abierta: boolean }) => (
  <div className="marca">
    <LogoApp t={32} />
    <span>
      <strong>Marevia</strong>
      <small>{abierta ? "Gestión integral de obras" : "Presupuestos, APUs y control"}</small>
    </span>
  </div>
);

function BotonObra({ enInicio }: { enInicio: boolean }) {
  const abierta = useEstado(e => e.obra.abierta);
  const nombre = useEstado(e => e.obra.nombre) || "Obra";
  // The same button always leads to Inicio; only its texts change. With an obra open it shows the
  // name, or "Obra" if that is empty, so the second line has to say where the click goes.
  const [titulo, detalle] = abierta
    ? [nombre, "Inicio: obras y Demo"]
    : ["Inicio", "Abrir, crear o ver la Demo"];
  return (
    <button
      type="button"
      className="nav-obra-btn"
      data-nav="inicio"
      aria-current={enInicio ? "page" : undefined}
      title={abierta ? `${nombre} · ${detalle}` : "Inicio"}
      onClick={() => navegarConVaciado("inicio")}
    >
      <Icono n={abierta ? "abrir" : "casa"} t={18} />
      <span>
        <strong>{titulo}</strong>
        <small>{detalle}</small>
      </span>
    </button>
  );
}

function PerfilInternacional() {
  const completa = useEstado(e => e.internacionalObraCompleta);
  return (
    <div className="nav-perfil" data-region-activa="internacional">
      <label className="nav-marca">
        <input
          type="checkbox"
          id="chk-intl-ejecucion"
          checked={completa}
          onChange={evento => preferir({ internacionalObraCompleta: evento.target.checked })}
        />{" "}
        Activar ejecución, Lean y valorizaciones
      </label>
      <small>
        {completa
          ? "Obra completa activa (sin normativa peruana)."
          : "Nivel S10: presupuesto, APUs, metrados y programación."}
      </small>
    </div>
  );
}

/**
 * Choosing a profile also turns `mostrarTodas` off in the same request, so the two settings change
 * together or not at all. The options carry no `value`, so their text is what `onChange` receives.
 */
function PerfilPeru() {
  const perfil = useEstado(e => e.perfilTrabajo);
  const todas = useEstado(e => e.mostrarTodas);
  return (
    <div className="nav-perfil" data-region-activa="peru">
      <div className="nav-perfil-modo">
        <label htmlFor="perfil-trabajo">Modo de trabajo</label>
        <select
          id="perfil-trabajo"
          value={perfil}
          onChange={evento =>
            preferir({ perfilTrabajo: evento.target.value as PerfilTrabajo, mostrarTodas: false })
          }
        >
          {PERFILES.map(p => (
            <option key={p}>{p}</option>
          ))}
        </select>
      </div>
      <label className="nav-marca">
        <input
          type="checkbox"
          checked={todas}
          onChange={evento => preferir({ mostrarTodas: evento.target.checked })}
        />{" "}
        Ver todas las páginas
      </label>
      <small>Organice el menú; sus permisos y datos se conservan.</small>
    </div>
  );
}

/** Los grupos plegados y cómo cambiarlos: los del usuario o, si nunca tocó el menú, los que no caben. */
function usePlegados(grupos: readonly GrupoListado[], grupoActual: string) {
  // The scrolling list. Its visible height decides how many groups stay open, and
  // `NavegacionLateral` uses the same reference to find the current item.
  const lista = useRef<HTMLDivElement>(null);
  // Once this has a value, automatic folding stops for good, even if the value is an empty list:
  // `??` and the check in the effect only look for a missing choice.
  const elegidos = useEstado(e => e.navPlegados);
  const [automaticos, fijarAutomaticos] = useState<readonly string[]>([]);
  // Un grupo por el que se pasó queda abierto: al ir a otro, el menú no salta bajo el ratón.
  const [visitados, fijarVisitados] = useState<readonly string[]>([]);
  // Returning the same array when the group is already there avoids another render.
  useEffect(
    () => fijarVisitados(antes => (antes.includes(grupoActual) ? antes : [...antes, grupoActual])),
    [grupoActual],
  );
  // `grupos` is computed anew on each render, so as a dependency it could repeat the measurement
  // every time. This text, such as "a3,b5" for groups of 3 and 5 screens, changes only when the
  // groups, their order or their counts do.
  const medida = grupos.map(({ id, pantallas }) => `${id}${pantallas.length}`).join();

  // biome-ignore lint/correctness/useExhaustiveDependencies: `medida` resume los grupos; el actual ya está abierto.
  useLayoutEffect(() => {
    if (elegidos) return;
    // Measured in a layout effect, before the browser paints, so the user doesn't see the groups
    // open and then fold. It runs again when the window changes size.
    const ajustar = () => {
      const nuevos = plegarGrupos(grupos, grupoActual, lista.current?.clientHeight ?? 0);
      // Compares contents, not order: from ["a","b"] to ["b","a"] the old array is kept. A new one
      // would change `plegados` and make the menu scroll back to the current item on each resize.
      fijarAutomaticos(antes =>
        antes.length === nuevos.length && nuevos.every(id => antes.includes(id)) ? antes : nuevos,
      );
    };
    ajustar();
    window.addEventListener("resize", ajustar);
    return () => window.removeEventListener("resize", ajustar);
  }, [elegidos, medida]);

  // Memoized because `NavegacionLateral` scrolls whenever this array changes; a new one per render
  // would pull the list back while the user is scrolling it. Visited groups are left out of either
  // list, chosen or automatic.
  const plegados = useMemo(
    () => (elegidos ?? automaticos).filter(id => !visitados.includes(id)),
    [elegidos, automaticos, visitados],
  );
  const alternar = (id: string) => {
    // A visited group counts as open whatever the list says, so it has to leave `visitados` or it
    // could not be folded.
    fijarVisitados(antes => antes.filter(visitado => visitado !== id));
    // Starts from what is on screen, not from `elegidos`, so the first click turns the automatic
    // folding into the user's choice. With "a" and "b" folded, clicking "a" stores ["b"], and
    // clicking an open "c" stores ["a","b","c"].
    const navPlegados = plegados.includes(id) ? plegados.filter(p => p !== id) : [...plegados, id];
    fijarEstado({ navPlegados });
    // Here the menu changes first and the save follows. A failure is dropped silently: the fold
    // still holds in the state, unlike the settings that go through `preferir`.
    invocar("app:settings:set", { navPlegados }).catch(() => {});
  };
  return { lista, plegados, alternar };
}

interface PropsGrupo {
  grupo: GrupoListado;
  /** La pantalla del menú que representa a la actual. */
  actual: string;
  plegado: boolean;
  /** El título recibe el foco de Tab porque ninguna pantalla listada es la actual. */
  enfocable: boolean;
  alternar: (id: string) => void;
}

function Grupo({ grupo: { id, titulo, pantallas }, actual, plegado, enfocable, alternar }: PropsGrupo) {
  const internacional = useEstado(e => e.modoInternacional);
  const conActual = pantallas.some(p => p.id === actual);
  // The group with the current screen is drawn open even if it is listed as folded, so the current
  // item is never hidden. Clicking its title still records the change, which shows once another
  // group is current.
  const abierto = conActual || !plegado;
  return (
    <div className={["nav-grupo", abierto && "abierto", conActual && "con-actual"].filter(Boolean).join(" ")}>
      <button
        type="button"
        className="nav-grupo-titulo"
        data-nav-grupo={id}
        aria-expanded={abierto}
        title={titulo}
        tabIndex={enfocable ? 0 : -1}
        onClick={({ currentTarget: { parentElement: grupo } }) => {
          // The scroll below waits for the next frame, because the screens of a group being opened
          // are not on the page yet at this point.
          alternar(id);
          // El que se abre al pie de la lista muestra sus pantallas.
          requestAnimationFrame(() => grupo?.scrollIntoView({ block: "nearest" }));
        }}
      >
        <Icono n={ICONO_GRUPO[id]} t={15} />
        <span>{titulo}</span>
        {!abierto && <span className="nav-cuenta">{pantallas.length}</span>}
        <Icono n="chevron" t={12} />
      </button>
      {abierto &&
        pantallas.map(pantalla => {
          const dicho = tituloPantalla(pantalla.id, pantalla.titulo, internacional);
          // Only the current item can be reached with Tab; the others have -1 and are reached with
          // the arrows handled by the list. This keeps the whole menu to a single Tab stop.
          const esActual = pantalla.id === actual;
          return (
            <button
              key={pantalla.id}
              type="button"
              className="nav-item"
              data-nav={pantalla.id}
              data-grupo={id}
              aria-current={esActual ? "page" : undefined}
              title={pantalla.ayuda ?? dicho}
              tabIndex={esActual ? 0 : -1}
              onClick={() => navegarConVaciado(pantalla.id)}
            >
              <Icono n={ICONO_PANTALLA[pantalla.id] ?? ICONO_GRUPO[id]} />
              <span>{dicho}</span>
            </button>
          );
        })}
    </div>
  );
}

function FilaSistema({ pantalla }: { pantalla: string }) {
  // The dot marks something the user can act on, a version to download or one to install, so it
  // disappears while the download is running.
  const hayVersion = useEstado(e => e.update?.estado === "disponible" || e.update?.estado === "descargada");
  return (
    // biome-ignore lint/a11y/useSemanticElements: un grupo de botones, no de campos.
    <div className="nav-sistema" role="group" aria-label="Sistema">
      {FICHAS_PANTALLA.filter(({ grupo, oculta }) => grupo === "sistema" && !oculta).map(
        ({ id, titulo, icono = "ajustes" }) => (
          <button
            key={id}
            type="button"
            className="mv-icono"
            data-nav={id}
            aria-current={id === pantalla ? "page" : undefined}
            aria-label={titulo}
            title={titulo}
            onClick={() => navegarConVaciado(id)}
          >
            <Icono n={icono} t={17} />
            {id === "actualizaciones" && hayVersion && <span className="punto-aviso" />}
          </button>
        ),
      )}
    </div>
  );
}

export function NavegacionLateral({ ficha, abierta }: { ficha: FichaPantalla; abierta: boolean }) {
  const perfilTrabajo = useEstado(e => e.perfilTrabajo);
  const mostrarTodas = useEstado(e => e.mostrarTodas);
  const modoInternacional = useEstado(e => e.modoInternacional);
  const internacionalObraCompleta = useEstado(e => e.internacionalObraCompleta);
  const grupos = gruposListados(ficha, abierta, {
    perfilTrabajo,
    mostrarTodas,
    modoInternacional,
    internacionalObraCompleta,
  });
  // The screen shown may not have an entry of its own in the menu; this is the id of the one
  // marked in its place.
  const actual = representante(ficha);
  const { lista, plegados, alternar } = usePlegados(grupos, ficha.grupo);
  // If no listed screen is the current one, every item has `tabIndex` -1. The title of the first
  // group then takes the Tab stop, without which the keyboard could not enter the list.
  const actualListada = grupos.some(({ pantallas }) => pantallas.some(({ id }) => id === actual));

  // biome-ignore lint/correctness/useExhaustiveDependencies: se revela de nuevo al abrir una obra o plegar.
  useEffect(() => {
    // Searched inside the list only: the Inicio button and the system row also use `aria-current`,
    // but they lie outside it. Nothing is found when the current screen isn't listed, and then
    // nothing scrolls.
    const item = lista.current?.querySelector('[aria-current="page"]');
    const anterior = item?.previousElementSibling;
    // When the item is the first of its group, the title is brought into view too, so it doesn't
    // stay cut off above. The item goes last so that it wins if both don't fit.
    if (anterior?.matches(".nav-grupo-titulo")) anterior.scrollIntoView({ block: "nearest" });
    item?.scrollIntoView({ block: "nearest" });
  }, [ficha.id, abierta, plegados]);

  return (
    <nav className="lateral" aria-label="Pantallas">
      <Marca abierta={abierta} />
      <BotonObra enInicio={ficha.id === "inicio"} />
      {modoInternacional ? <PerfilInternacional /> : <PerfilPeru />}
      {/* biome-ignore lint/a11y/noStaticElementInteractions: las flechas mueven el foco entre los botones. */}
      <div className="nav" ref={lista} onKeyDown={evento => moverFocoConFlechas(evento, "button")}>
        {grupos.map((grupo, i) => (
          <Grupo
            key={grupo.id}
            grupo={grupo}
            actual={actual}
            plegado={plegados.includes(grupo.id)}
            enfocable={!actualListada && i === 0}
            alternar={alternar}
          />
        ))}
      </div>
      <AvisoUpdate />
      <FilaSistema pantalla={ficha.id} />
    </nav>
  );
}
