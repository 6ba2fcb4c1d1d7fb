// La primera pantalla: seguir con una obra, abrir otra o empezar una nueva.

import { type ReactNode, useEffect, useState } from "react";
import { AyudaFlujo } from "../../kit/AyudaFlujo";
import { Boton } from "../../kit/Boton";
import { Icono } from "../../kit/Icono";
import { navegarA, useEstado } from "../../nucleo/estado";
import { acortarRuta } from "../../nucleo/formato";
import { guardarObraComo } from "../../nucleo/navegar";
import { invocarConAviso } from "../../nucleo/peticiones";
import { invocar } from "../../nucleo/puente";
import { textoInicio } from "../../textos/inicio";
import { abrirDemo, abrirObraConDialogos, crearObra, migrarLibro050, unaALaVez } from "./abrir-obra";
import { DialogoImportarS10, type PreviaAbierta } from "./DialogoImportarS10";
import "./inicio.css";

/**
 * A row of the "obra:recientes" reply. A row with `existe` false stays in the list, greyed out and
 * marked as not found, instead of being dropped. `ruta` also serves as the React key, so two rows
 * must not share a path.
 */
interface Reciente {
  ruta: string;
  nombre: string;
  existe: boolean;
}

/**
 * `destacada` changes nothing but the CSS class; leaving it out gives the plain button.
 */
interface PropsAccion {
  icono: string;
  titulo: string;
  texto: string;
  destacada?: boolean;
  onClick: () => void;
}

const Accion = ({ icono, titulo, texto, destacada, onClick }: PropsAccion) => (
  <button type="button" className={destacada ? "accion destacada" : "accion"} onClick={onClick}>
    <Icono n={icono} t={20} />
    <span>
      <strong>{titulo}</strong>
      {texto}
    </span>
  </button>
);

/**
 * With a path it opens that obra; without one, or with an empty string, it passes no `ruta`, which
 * leaves the choice of file to the opening request. It runs inside unaALaVez, so a click made
 * while another opening is under way is dropped, not queued.
 */
const abrir = (ruta?: string) =>
  unaALaVez(async () => {
    // A null result means the user cancelled or the opening failed, and then the start screen must
    // stay. Navigating regardless would show the panel with no newly opened obra behind it.
    if (await abrirObraConDialogos(ruta ? { ruta } : {})) navegarA("panel");
  });

/**
 * Shown while an obra is open. The visible path is shortened to fit and the full one stays in the
 * tooltip; `ruta` may be an empty string, because the caller passes that when the state holds no
 * path.
 */
function ObraAbierta({ nombre, ruta }: { nombre: string; ruta: string }) {
  return (
    <section className="obra-abierta" aria-label="Obra abierta">
      <div>
        <small>Obra abierta</small>
        <strong title={nombre}>{nombre}</strong>
        <span title={ruta}>{acortarRuta(ruta, 60)}</span>
      </div>
      <div className="acciones">
        <Boton variante="primario" onClick={() => navegarA("panel")}>
          Ir al Panel
        </Boton>
        <Boton
          icono="guardar"
          title="Guarda una copia con otro nombre y, si queda en la carpeta de obras, sigue trabajando en ella (Ctrl+Mayús+S)"
          onClick={guardarObraComo}
        >
          Guardar como…
        </Boton>
        <Boton onClick={() => invocarConAviso("obra:cerrar", {})}>Cerrar obra</Boton>
      </div>
    </section>
  );
}

/**
 * Gives the recent list and requests it again whenever the open obra changes. It starts empty and
 * keeps the previous list until a new reply arrives, so the panel does not flicker back to its
 * empty state between requests.
 */
function useRecientes(): readonly Reciente[] {
  // This id is not used inside the effect; it serves as its trigger. Without it in the
  // dependencies the list would be read once on mount and would miss an obra created or closed
  // later.
  const obraId = useEstado(({ obra }) => obra.obraId);
  const [recientes, fijarRecientes] = useState<readonly Reciente[]>([]);
  // biome-ignore lint/correctness/useExhaustiveDependencies: abrir, crear o cerrar una obra cambia la lista.
  useEffect(() => {
    // Belongs to a single run of the effect. If obra A's request is still pending when obra B
    // opens, A's flag turns false and its late reply is ignored, so it cannot overwrite B's newer
    // list.
    let vigente = true;
    // A failed request is swallowed on purpose by the second handler: the list keeps what it had
    // and no notice appears, since the rest of the screen works without it.
    invocar<Reciente[]>("obra:recientes").then(
      lista => vigente && fijarRecientes(lista),
      () => {},
    );
    // React runs this before the next effect run and on unmount, so a reply that arrives after
    // leaving the screen does not touch the state either.
    return () => {
      vigente = false;
    };
  }, [obraId]);
  return recientes;
}

/**
 * An empty array covers three cases that look alike here: no recent obras, a first request still
 * pending, and a first request that failed. In all three the user gets the button to open a file.
 */
function Recientes() {
  const recientes = useRecientes();
  return (
    <section>
      <h2>Obras recientes</h2>
      {recientes.length === 0 ? (
        <div className="sin-recientes">
          <Icono n="abrir" t={32} />
          <strong>Aquí verá sus últimas obras</strong>
          <button type="button" className="enlace" onClick={() => abrir()}>
            Abrir un archivo .vantrel
          </button>
        </div>
      ) : (
        <div className="lista-lateral">
          {recientes.map(({ ruta, nombre, existe }) => (
            <button key={ruta} type="button" title={ruta} disabled={!existe} onClick={() => abrir(ruta)}>
              <strong>
                {nombre}
                {!existe && " (no encontrada)"}
              </strong>
              <small>
                <bdi>{acortarRuta(ruta, 46)}</bdi>
              </small>
            </button>
          ))}
        </div>
      )}
    </section>
  );
}

/**
 * The second item of a pair has two uses: it is a screen name for navegarA and also the `guia`
 * passed to the help screen. A new step needs a value valid for both. `as const` keeps the literal
 * types, which a plain array would widen to string.
 */
const PRIMEROS_PASOS = [
  ["Configure su obra", "proyecto"],
  ["Prepare partidas, metrados y APU", "partidas"],
  ["Controle el avance y valorice", "avances"],
] as const;

/**
 * With an obra open, a step leads to its working screen; without one it leads to the help for that
 * screen. The second step, for example, goes to "partidas" in the first case and to "ayuda" with
 * guide "partidas" in the second.
 */
const PrimerosPasos = ({ conObra }: { conObra: boolean }) => (
  <section>
    <h2>Primeros pasos</h2>
    <div className="lista-lateral pasos">
      {PRIMEROS_PASOS.map(([texto, pantalla], i) => (
        <button
          key={texto}
          type="button"
          onClick={() => (conObra ? navegarA(pantalla) : navegarA("ayuda", { guia: pantalla }))}
        >
          <b>{i + 1}</b> {texto}
        </button>
      ))}
    </div>
    <AyudaFlujo rotulo="Cómo empezar" />
  </section>
);

const Bloque = ({ titulo, children }: { titulo: string; children: ReactNode }) => (
  <section>
    <h2>{titulo}</h2>
    <div className="accesos">{children}</div>
  </section>
);

/**
 * Arranges the screen around two pieces of shared state: whether an obra is open, which changes
 * the heading, the highlighted action and the first steps, and the international mode, which swaps
 * the normative shortcut for the library. The creating and opening buttons go through unaALaVez,
 * so they exclude one another.
 */
export function PantallaInicio() {
  const obra = useEstado(e => e.obra);
  const internacional = useEstado(e => e.modoInternacional);
  // Holds the S10 preview and at the same time decides whether the import dialogue has anything to
  // show: elegirS10 fills it and closing the dialogue sets it back to null.
  const [previaS10, fijarPreviaS10] = useState<PreviaAbierta | null>(null);

  // The lock covers the request for the preview, not the time the dialogue is open: it is released
  // as soon as the reply is stored. A null reply leaves the state at null.
  const elegirS10 = () => unaALaVez(async () => fijarPreviaS10(await invocarConAviso("s10:previa", {})));

  return (
    <div className="inicio">
      <div className="inicio-principal">
        <header>
          <p className="inicio-kicker">Gestión de obras</p>
          <h1>{obra.abierta ? "Continúe con su obra" : "¿En qué obra va a trabajar?"}</h1>
          <p className="inicio-texto">{textoInicio(internacional)}</p>
        </header>
        {obra.abierta && <ObraAbierta nombre={obra.nombre} ruta={obra.ruta ?? ""} />}
        <div className="empezar">
          <Accion
            destacada={!obra.abierta}
            icono="nuevo"
            titulo="Nueva obra"
            texto="Empiece con el proyecto vacío y el catálogo IU."
            onClick={crearObra}
          />
          <Accion
            icono="abrir"
            titulo="Abrir obra"
            texto="Archivos .vantrel de este equipo o de una unidad compartida."
            onClick={() => abrir()}
          />
        </div>
        <Bloque titulo="Accesos rápidos">
          <Accion
            icono="importar"
            titulo="Importar presupuesto S10"
            texto="Cree una obra desde un Excel (.xlsx) exportado de S10 con sus APU e insumos."
            onClick={elegirS10}
          />
          <Accion
            icono="biblioteca"
            titulo="Abrir la Demo"
            texto="Demo integral: presupuesto, cronogramas, Lean, compras, almacén y campo; el período 1 cerrado y el 2 listo para valorizar. Crea una copia nueva."
            onClick={abrirDemo}
          />
          {internacional ? (
            <Accion
              icono="libro"
              titulo="Biblioteca de partidas"
              texto="Recursos y análisis guardados"
              onClick={() => navegarA("biblioteca")}
            />
          ) : (
            <Accion
              icono="libro"
              titulo="Consultar normativa"
              texto="Leyes, directivas y reglamentos"
              onClick={() => navegarA("normativa")}
            />
          )}
        </Bloque>
        <p className="tenue">
          ¿Tiene una obra en la plantilla anterior de Excel?{" "}
          <button type="button" className="enlace" onClick={migrarLibro050}>
            Migrar libro compatible 0.5.0 (.xlsm)
          </button>
        </p>
      </div>
      <div className="inicio-lateral">
        <Recientes />
        <PrimerosPasos conObra={obra.abierta} />
      </div>
      <DialogoImportarS10 abierto={previaS10} modo="nueva" onCerrar={() => fijarPreviaS10(null)} />
    </div>
  );
}
