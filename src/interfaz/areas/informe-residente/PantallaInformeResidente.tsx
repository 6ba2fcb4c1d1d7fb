// La pantalla del informe del residente: elegir el período, completarlo y exportarlo a PDF o Word.
import { type ClaveGuardada, SEC_GENERAL } from "@marevia/shared/programa/informe-residente";
import { useEffect, useEffectEvent, useRef, useState } from "react";
import { Boton } from "../../kit/Boton";
import { CabeceraPantalla } from "../../kit/CabeceraPantalla";
import { pedirConfirmacion } from "../../kit/dialogos";
import { BotonMostrarAyuda, NotaAyuda } from "../../kit/NotaAyuda";
import { leerEstado, useEstado } from "../../nucleo/estado";
import { fechaCorta, numeroONulo, textoConteo } from "../../nucleo/formato";
import { usePermisoEdicion } from "../../nucleo/permisos";
import { avisarArchivo, invocarConAviso, vaciarConAviso } from "../../nucleo/peticiones";
import { useCabeceraVista, useVista } from "../../nucleo/vistas";
import { EsperaVista } from "../../tabla/EsperaVista";
import { useBloqueoModulo } from "../../tabla/useBloqueoModulo";
import { DatosDelInforme } from "./DatosDelInforme";
import type { DatosInforme } from "./datos";
import { EditorSeccion } from "./EditorSeccion";
import { ListaSecciones } from "./ListaSecciones";
import { type Formato, type Previa, VistaPrevia } from "./VistaPrevia";
import "./informe.css";

const TITULO = "Informe del residente";

/**
 * Holds only the chosen period. It starts from the navigation parameters, read once on mounting,
 * and may be null; from then on the screen uses the period that comes inside datos.
 */
export function PantallaInformeResidente() {
  const [per, elegirPeriodo] = useState(() => numeroONulo(leerEstado().params.per));
  const { datos, error, recargar } = useVista("informe_residente", { per });
  const cabecera = useCabeceraVista(datos);
  // Informe is mounted only when there is data, so below this point nothing has to handle its
  // absence. Loading and errors both stay in EsperaVista.
  if (!datos || !cabecera) return <EsperaVista titulo={TITULO} error={error} recargar={recargar} regla />;
  return <Informe datos={datos} alCambiarPeriodo={elegirPeriodo} />;
}

/** Por qué el informe no se puede cambiar; vacío si se puede. */
function useImpedimento({ periodo }: DatosInforme): { tipo: "ok" | "rev"; texto: string } | null {
  // The four hooks run before any return so that they are called in the same order on every
  // render.
  const permitido = usePermisoEdicion("informe_residente");
  const soloLectura = useEstado(({ obra }) => obra.soloLectura === true);
  const rol = useEstado(({ obra }) => obra.rol);
  const otro = useBloqueoModulo("informe_residente");
  // The order of the checks decides which reason is shown. A closed period wins over the rest and
  // is the only one of type "ok", since it is a normal state and not an obstacle.
  if (periodo.cerrado) {
    const cuando = periodo.fechaCierre ? ` el ${fechaCorta(periodo.fechaCierre)}` : "";
    const texto = `Período ${periodo.per} cerrado${cuando}: las cifras, los textos y las fotos se conservan. Para corregir, utiliza la reapertura del último período con su motivo.`;
    return { tipo: "ok", texto };
  }
  if (soloLectura) return { tipo: "rev", texto: "La obra está abierta en modo de solo lectura." };
  // The name of whoever is editing goes into the message, so the user knows whom to wait for.
  if (otro)
    return { tipo: "rev", texto: `Editando: ${otro}. El informe queda en solo lectura hasta que termine.` };
  // Both conditions are needed: the permission, and a role of admin or residente. A role that is
  // not known yet does not block by itself; the permission alone decides then.
  if (!permitido || (rol && rol !== "admin" && rol !== "residente"))
    return { tipo: "rev", texto: "Su rol en esta obra solo permite leer el informe del residente." };
  return null;
}

/** Lo firma el residente: antes de imprimir sabe qué queda sin escribir. */
const consentirVacias = (secciones: readonly { clave: string; num: number; titulo: string }[]) =>
  pedirConfirmacion(
    "Secciones por completar",
    <>
      <p>A estas secciones les falta algo. Las vacías saldrán como «Por completar»:</p>
      <ul>
        {secciones.map(({ clave, num, titulo }) => (
          <li key={clave}>
            {num}. {titulo}
          </li>
        ))}
      </ul>
    </>,
    "Exportar así",
  );

/**
 * Owns what the parts of the screen share: the open section, the task in progress and the preview.
 * The list, the editor and the preview receive it as props and report back through callbacks.
 */
function Informe(props: { datos: DatosInforme; alCambiarPeriodo: (per: number) => void }) {
  const { datos, alCambiarPeriodo } = props;
  const { per } = datos;
  const impedimento = useImpedimento(datos);
  // The single source of the read-only state. It goes down to the list and the editor but does not
  // affect the preview or the exports, which also work on a closed period.
  const editable = impedimento === null;
  const [clave, elegir] = useState<ClaveGuardada>("datos_generales");
  // Besides saying that something is running, it says what, so that only the button concerned
  // changes its text while all three are disabled.
  const [ocupado, ocupar] = useState<Formato | "previa" | null>(null);
  const [previa, mostrarPrevia] = useState<Previa | null>(null);

  /** El documento sale con lo último que se escribió, y de uno en uno. */
  const preparar = async (que: Formato | "previa", hacer: () => Promise<unknown>) => {
    // Disabling the buttons is not enough, because Ctrl+P reaches this point without going through
    // them.
    if (ocupado) return;
    ocupar(que);
    // Pending drafts are saved first, since the document is made from what is stored. If that
    // fails, nothing is generated and the buttons are released so the user can try again.
    if (await vaciarConAviso()) await hacer();
    ocupar(null);
  };
  // Stores whatever the call returns; with an empty result no preview opens.
  const verPrevia = () =>
    preparar("previa", async () => mostrarPrevia(await invocarConAviso("ir:vistaPrevia", { per })));
  // Exports in up to two calls. The first asks for a review and may come back with the sections
  // still to complete; only if the user accepts them does the second call produce the file without
  // reviewing again.
  const exportar = (formato: Formato) =>
    preparar(formato, async () => {
      let hecho = await invocarConAviso("ir:exportar", { per, formato, revisar: true });
      // Si se preguntó por lo que falta, ya se leyó.
      const aviso = hecho?.aviso;
      if (hecho?.porCompletar) {
        const [primera] = hecho.porCompletar;
        // Declining ends the export and opens the first pending section, ready to be completed.
        // This expects porCompletar, when present, to have at least one entry.
        if (!(await consentirVacias(hecho.porCompletar))) return elegir(primera!.clave);
        // Replaces the first reply, which is why the notice was set aside before the question.
        hecho = await invocarConAviso("ir:exportar", { per, formato });
      }
      // Without a path there is no file to announce, so it ends here with no success message. The
      // page count below is optional: if missing or 0, the parentheses are left out.
      if (!hecho?.ruta) return;
      const paginas = hecho.paginas ? ` (${textoConteo(hecho.paginas, "página", "páginas")})` : "";
      avisarArchivo(`${formato === "pdf" ? "PDF" : "Word"} guardado${paginas}`, hecho.ruta, aviso);
    });

  // An effect event sees the current period and task each time, although the listener is
  // registered only once. With an ordinary closure, Ctrl+P would keep exporting the period of the
  // first render.
  const alTeclear = useEffectEvent((evento: KeyboardEvent) => {
    // Lowercasing the key lets the shortcut work with Caps Lock on. Cmd counts as Ctrl, and
    // combinations with Alt are left to the system.
    if (evento.key.toLowerCase() !== "p" || !(evento.ctrlKey || evento.metaKey) || evento.altKey) return;
    // Keeps the browser's print dialog from opening, even when another task is running and the
    // export itself is ignored.
    evento.preventDefault();
    void exportar("pdf");
  });
  // The same atender is added and removed; passing a new function to removeEventListener would
  // leave the old one listening after the screen closes.
  useEffect(() => {
    const atender = (evento: KeyboardEvent) => alTeclear(evento);
    window.addEventListener("keydown", atender);
    return () => window.removeEventListener("keydown", atender);
  }, []);

  const editor = useRef<HTMLDivElement>(null);
  // biome-ignore lint/correctness/useExhaustiveDependencies: otra sección se lee desde su comienzo.
  useEffect(() => void editor.current!.closest(".pantalla")?.scrollTo(0, 0), [clave, per]);

  // If the open key is not among the sections, as with SEC_GENERAL, the general data is shown. The
  // editor's key joins period and section, so changing either mounts it afresh and no local state
  // passes from one to the other.
  const seccion = datos.secciones.find(suya => suya.clave === clave);
  return (
    <>
      <CabeceraPantalla
        titulo={TITULO}
        sub={datos.titulo}
        regla
        periodo={{
          per,
          onCambiar(nuevo) {
            // The preview belongs to the period being left, so it is closed before the new one is
            // requested.
            mostrarPrevia(null);
            alCambiarPeriodo(nuevo);
          },
        }}
      >
        <Boton disabled={ocupado !== null} onClick={verPrevia}>
          {ocupado === "previa" ? "Preparando…" : "Vista previa"}
        </Boton>
        <Boton
          disabled={ocupado !== null}
          title="Exportar a Word (.docx) editable"
          onClick={() => exportar("docx")}
        >
          {ocupado === "docx" ? "Generando…" : "Word"}
        </Boton>
        <Boton
          variante="primario"
          icono="pdf"
          disabled={ocupado !== null}
          title="PDF A4 (Ctrl+P)"
          onClick={() => exportar("pdf")}
        >
          {ocupado === "pdf" ? "Generando…" : "PDF"}
        </Boton>
        <BotonMostrarAyuda />
      </CabeceraPantalla>
      <NotaAyuda>
        Elija el período y complete cada sección. Las cifras y tablas las calcula Marevia (las mismas de
        Valorización; si el período está cerrado, las conservadas en el cierre); usted escribe los textos y
        agrega las fotos. Todo se guarda solo en la obra y se deshace con Ctrl+Z.
      </NotaAyuda>
      {impedimento && (
        <p className="ir-estado" data-tipo={impedimento.tipo} role="status">
          {impedimento.texto}
        </p>
      )}
      <div className="ir-partes">
        <ListaSecciones datos={datos} editable={editable} elegida={clave} alElegir={elegir} />
        <div key={`${per}:${clave}`} ref={editor} className="ir-editor">
          {clave === SEC_GENERAL || !seccion ? (
            <DatosDelInforme datos={datos} editable={editable} />
          ) : (
            <EditorSeccion datos={datos} seccion={seccion} editable={editable} />
          )}
        </div>
      </div>
      {previa && (
        <VistaPrevia
          previa={previa}
          per={per}
          ocupado={ocupado}
          exportar={exportar}
          alCerrar={() => mostrarPrevia(null)}
        />
      )}
    </>
  );
}
