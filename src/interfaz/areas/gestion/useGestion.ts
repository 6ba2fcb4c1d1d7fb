// El estado de una pantalla de gestión y las operaciones que pide al proceso principal.
import { mensajeDe } from "@marevia/shared/base/errores";
import { planDe, type TipoMovimiento } from "@marevia/shared/gestion/modelo";
import type { Entrada } from "@marevia/shared/gestion/modelo-lectores";
import { NOMBRES_G } from "@marevia/shared/gestion/modelo-tablas";
import { permisoGestion } from "@marevia/shared/gestion/permisos";
import { useEffect, useLayoutEffect, useMemo, useRef, useState } from "react";
import { mostrarAviso } from "../../nucleo/avisos";
import { useEstado } from "../../nucleo/estado";
import { textoConteo } from "../../nucleo/formato";
import { usePermisoEdicion } from "../../nucleo/permisos";
import { invocar } from "../../nucleo/puente";
import { useRecordado } from "../../nucleo/recordado";
import { CAMPOS_COLECCION, camposMovimiento, esDeHoy } from "./campos";
import { type Confirmacion, confirmacionDe } from "./confirmaciones";
import type { Gestion, PedidoEditor, RegistroConEvidencias } from "./gestion";
import { exigirSinCambios, hayIntentos, intentar, terminarIntento } from "./intento";
import { confirmacionSiembra, consentirSiembra, haySembrados } from "./siembra";
import { conLoAnterior, recordarAnterior, sugeridos } from "./sugeridos";
import { useTeclasHistorial } from "./teclas-historial";
import { SECCIONES, type Seccion } from "./titulos";
import { gestionVigente, useVistaGestion, type VistaGestion } from "./vista-gestion";
import { hoyDe } from "./vistas/fecha-base";

/** Para leer el aviso y alcanzar su botón. */
const CON_PASO_MS = 9000;

/** Al volver la conexión, la pantalla lo sabe sola. */
const REINTENTO_MS = 10_000;

const SIN_DESHACER =
  "Los registros de obra quedan en el historial y no se deshacen con Ctrl+Z. Corríjalos con «Editar» o con su operación de corrección.";

/**
 * Partial on purpose of its type: Salida and Traslado have no entry, and abrirMovimiento then
 * opens the form without a note.
 */
const NOTAS: { readonly [T in TipoMovimiento]?: string } = {
  Inicial:
    "Lo que ya había al empezar a llevar el almacén. Lo que llega después se recibe en su orden de compra; si vino sin ella, haga antes su requerimiento, su cotización y su orden.",
  Merma: "Lo que se perdió o se malogró, y lo que falta en el conteo físico.",
  Devolución:
    "Vuelve al almacén lo que salió a una actividad. Lo que regresa al proveedor no es una devolución: revierta su recepción y reciba solo lo bueno.",
  Recepción:
    "Reciba solo lo que se queda en obra: lo que regresa con el proveedor sigue pendiente en la orden.",
  Reversión:
    "Se revierte entera una entrada, una salida o una merma que ningún otro movimiento corrija; después se registra la correcta. Si la salida ya tiene una devolución, lo que sobre vuelve con otra; un traslado se corrige con otro de vuelta.",
};

/**
 * The operations in the first memo do not depend on what is on screen; the second memo joins them
 * with the current document into the Gestion that the views receive. That object is remade when
 * the document, the tab, the permissions or the busy state change, so its functions see the values
 * of the render they came from.
 */
export function useGestion(seccion: Seccion) {
  const { vista, error: errorLectura, leer, comprobar, poner } = useVistaGestion();
  const admite = usePermisoEdicion();
  const rol = useEstado(({ obra }) => obra.rol);
  const moneda = useEstado(({ obra }) => obra.moneda) ?? "PEN";
  const [error, fijarError] = useState("");
  // Only for drawing disabled buttons. What really stops a second operation is enMarcha, which
  // changes at once and not at the next render.
  const [ocupado, ocupar] = useState(false);
  const { pestanas } = SECCIONES[seccion];
  const [pestana, fijarPestana] = useRecordado(`pestana:${seccion}`, pestanas[0]!);
  const pedida = useEstado(e => e.params);
  // Applies the tab asked for in the navigation parameters. It depends on the parameters and not
  // on the current tab, so choosing another tab by hand does not bring the requested one back.
  useEffect(() => {
    const { pestana: suya } = pedida;
    if (typeof suya === "string" && pestanas.includes(suya)) fijarPestana(suya);
  }, [pedida, pestanas, fijarPestana]);
  // Unlike the tab's, this key does not carry the section: the same week is asked for from
  // whichever section.
  const [semana, verSemana] = useRecordado("semana", "");
  const [reciente, mostrarRegistro] = useState("");
  const [editor, fijarEditor] = useState<PedidoEditor | null>(null);
  const [evidencias, abrirEvidencias] = useState<RegistroConEvidencias | null>(null);
  // Un segundo clic llega antes de que la página se dibuje de nuevo.
  const enMarcha = useRef(false);
  /** La de ahora, para el botón de un aviso que salió antes. */
  const vigente = useRef<Gestion | null>(null);
  // Withdraws the last notice shown. It starts as an empty function so that the first call needs
  // no check.
  const retirar = useRef(() => {});
  const editable = admite && rol !== "lector";

  // En una obra compartida se registra en el servidor: lo que no se pudo leer de él, tampoco se podrá escribir.
  const impedimento = vista?.aviso ? `${vista.aviso} La edición compartida necesita conexión.` : "";
  // Polls only while there is an impediment. When comprobar brings a view without aviso, the text
  // becomes empty and the cleanup stops the timer.
  useEffect(() => {
    if (!impedimento) return;
    const reloj = setInterval(comprobar, REINTENTO_MS);
    return () => clearInterval(reloj);
  }, [impedimento, comprobar]);

  const operaciones = useMemo(() => {
    function decir({ texto, sigue }: Confirmacion): void {
      // The earlier notice goes first, so an old button does not stay beside the new one.
      retirar.current();
      const accion = sigue && {
        rotulo: sigue.rotulo,
        // The button can be pressed seconds later: it reads the Gestion of that moment, and does
        // nothing if there is none. Capturing it here would send an outdated document.
        hacer: () => void (vigente.current && sigue.hacer(vigente.current)),
      };
      retirar.current = mostrarAviso("ok", texto, undefined, accion && { accion, duracion: CON_PASO_MS });
    }
    /** `hacer` da null si no se consintió. */
    async function pedir<R extends VistaGestion>(
      hacer: () => Promise<R | null>,
      confirmar: (respuesta: R) => Confirmacion,
    ): Promise<boolean> {
      // A second call is dropped, not queued. The caller gets false, the same as for a failure,
      // and operar turns it into an empty id.
      if (enMarcha.current) return false;
      enMarcha.current = true;
      ocupar(true);
      fijarError("");
      try {
        const respuesta = await hacer();
        // Reached on success and also when consent was refused, but not when hacer throws: a
        // failed attempt stays open so that repeating it can be recognised.
        terminarIntento();
        if (!respuesta) return false;
        // The new document is put in place before the notice, so whatever follows starts from it.
        poner(respuesta);
        decir(confirmar(respuesta));
        return true;
      } catch (fallo) {
        fijarError(mensajeDe(fallo));
        // Si otro se adelantó, repetir ya parte de lo suyo.
        void leer();
        return false;
      } finally {
        // Also runs on the early return of a refused consent; without it no later operation would
        // start.
        enMarcha.current = false;
        ocupar(false);
      }
    }
    return {
      pedir,
      sembrar: (modo: "lean" | "campo") =>
        pedir(
          async () => {
            const previa = await invocar("gestion:sembrarDesdeObra", { modo, previa: true });
            // With nothing to create, the preview itself serves as the response: no consent is
            // asked, no second call is made, and the confirmation still tells the result.
            if (!haySembrados(previa.creados)) return previa;
            return (await consentirSiembra(previa)) ? invocar("gestion:sembrarDesdeObra", { modo }) : null;
          },
          ({ creados }) => confirmacionSiembra(creados),
        ),
      crearCatalogo: () =>
        pedir(
          () => invocar("gestion:catalogoInsumos"),
          ({ creados }) => ({
            texto:
              creados > 0
                ? `Se agregaron ${textoConteo(creados, "material", "materiales")} de Recursos al catálogo.`
                : "Todos los materiales de Recursos ya están en el catálogo.",
          }),
        ),
    };
  }, [poner, leer]);

  const gestion = useMemo((): Gestion | null => {
    if (!vista) return null;
    const { gestion: g, historial } = vista;
    const { pedir, sembrar } = operaciones;
    const libre = editable && !ocupado && !impedimento;
    const hoy = hoyDe({ vista });
    const abrirEditor = (pedido: PedidoEditor) => {
      terminarIntento(true);
      // The form shows this same error inside, so one left from an earlier operation must not
      // appear in it.
      fijarError("");
      // Si la conexión se cortó, se sabe antes de llenar nada.
      if (vista.compartida) void comprobar();
      fijarEditor({
        ...pedido,
        datos: sugeridos(g, conLoAnterior(pedido, hoy), {
          hoy,
          inicioObra: vista.inicioObra,
        }),
      });
    };
    return {
      vista,
      g,
      editable,
      impedimento,
      ocupado,
      libre,
      rol,
      permite(accion, tabla) {
        // The reason of the role comes before that of the connection. The empty impedimento has to
        // become null, because an empty string would count as a reason and disable everything.
        // While an operation runs, the button is disabled without a title.
        const motivo = permisoGestion(rol, accion, tabla) ?? (impedimento || null);
        return { disabled: !libre || motivo !== null, ...(motivo && { title: motivo }) };
      },
      moneda,
      pestana,
      reciente,
      semana,
      verSemana,
      sembrar,
      abrirEditor,
      abrirEvidencias,
      irATab(nueva) {
        fijarError("");
        fijarPestana(nueva);
      },
      // Resolves to the id of the record, or to an empty string if the operation did not go
      // through. It does not reject, since pedir catches what fails inside.
      async operar(accion, datos, tabla, etiqueta) {
        const pedida = { accion, tabla, datos: datos as Entrada };
        let suyo = "";
        const hecho = await pedir(
          async () => {
            // Taken before the reading, so that exigirSinCambios can compare the document as it
            // was with the one just read. If it throws, nothing is sent and the message ends up in
            // error.
            const alPedirla = gestionVigente();
            if (hayIntentos()) await leer();
            exigirSinCambios(pedida, alPedirla, gestionVigente());
            // Al guardar va solo lo escrito: vale también antes de que la pantalla muestre lo recién guardado.
            const { revision } = accion === "guardar" ? gestionVigente() : g;
            const operacion = intentar(pedida, gestionVigente());
            // An existing record keeps its id; a new one, with no id or an empty one, takes the
            // operation's. It is set outside the callback because the confirmation and the final
            // return need it.
            suyo = String(operacion.datos.id || operacion.id);
            // Con el plan que se vio: si otro cambió algo entre tanto, se sabe qué es de cada uno.
            const antes = accion === "planificar" ? planDe(g) : undefined;
            return invocar("gestion:operar", { ...operacion, revision, etiqueta, antes });
          },
          ({ gestion: nuevo }) => {
            // Marks what was saved or created. An operation on an existing record, such as
            // liberar_reserva with its id, leaves the earlier mark alone.
            if (accion === "guardar" || !pedida.datos.id) mostrarRegistro(suyo);
            if (esDeHoy(accion, tabla) && !pedida.datos.id) recordarAnterior(pedida, hoy);
            return confirmacionDe(nuevo, suyo, pedida, g, etiqueta);
          },
        );
        return hecho ? suyo : "";
      },
      historialPlan(que) {
        // The name of the step is read from the view prior to the request: the one in the response
        // already speaks of the next step.
        const [hecho, paso] =
          que === "deshacer"
            ? ["Deshecho", historial.siguienteDeshacer]
            : ["Rehecho", historial.siguienteRehacer];
        return pedir(
          () => invocar("gestion:historial", { que }),
          () => ({
            texto: `${hecho}: ${paso || "cambio del cronograma"}. Queda en el historial de la obra.`,
          }),
        );
      },
      abrirFormulario(pedida, registro, vuelve) {
        // A un plan comprometido o cerrado ya no entra nada.
        const faltaPlan =
          pedida === "compromisos" && !registro && g.semanas.every(({ estado }) => estado !== "Borrador");
        // A new commitment needs a plan in Borrador. With none, or with no plans at all, since
        // every is true on an empty list, the form for a plan opens instead. Editing an existing
        // commitment does not take this detour.
        const tabla = faltaPlan ? "semanas" : pedida;
        const { pantalla } = NOMBRES_G[tabla];
        abrirEditor({
          titulo: `${registro && "id" in registro ? "Editar" : "Nuevo"} · ${pantalla}`,
          campos: CAMPOS_COLECCION[tabla],
          datos: { ...registro },
          accion: "guardar",
          tabla,
          vuelve,
          ...(faltaPlan && {
            nota: "Cree primero un plan semanal en Borrador y luego agregue el compromiso.",
          }),
        });
      },
      abrirMovimiento(tipo, datos) {
        abrirEditor({
          titulo: tipo === "Inicial" ? "Registrar inventario inicial" : `${tipo} de material`,
          campos: camposMovimiento(tipo, g),
          datos: { ...datos, tipo },
          accion: "movimiento",
          ...(NOTAS[tipo] && { nota: NOTAS[tipo] }),
        });
      },
    };
  }, [
    vista,
    operaciones,
    leer,
    comprobar,
    editable,
    impedimento,
    ocupado,
    rol,
    moneda,
    pestana,
    reciente,
    semana,
    verSemana,
    fijarPestana,
  ]);

  useTeclasHistorial(que => {
    if (!gestion) return;
    const { historial } = gestion.vista;
    // Donde se ve el plan se vuelve atrás en él; en otra pestaña, solo si fue lo último que se hizo.
    const enPlan = pestana === "cronograma";
    // In the «cronograma» tab the count decides. In «semanas», with three changes to undo but
    // alFinal false, Ctrl+Z only shows SIN_DESHACER; redoing goes by its count in any tab.
    const sePuede = enPlan || que === "rehacer" ? historial[que] > 0 : historial.alFinal;
    // If it could be done but an operation is running or editing is not allowed, the key does
    // nothing and no notice appears.
    if (sePuede) return gestion.libre && gestion.historialPlan(que);
    mostrarAviso(
      "info",
      enPlan || que === "rehacer"
        ? `No hay cambios del cronograma para ${que} en esta sesión.`
        : SIN_DESHACER,
    );
  });
  useLayoutEffect(() => void (vigente.current = gestion), [gestion]);
  // The ref is read on leaving, not on mounting, so the notice withdrawn is the latest one, along
  // with its button.
  useEffect(() => () => retirar.current(), []);

  // En un formulario se lee dentro de él; fuera, en un aviso que no mueve lo que se va a pulsar.
  const suelto = editor ? "" : error || errorLectura;
  useEffect(() => {
    // Before the first document there is no notice: the error is kept and goes out in the returned
    // object.
    if (!suelto || !vista) return;
    retirar.current();
    retirar.current = mostrarAviso("error", suelto);
    // Clearing it lets the same message show again if the next attempt fails alike. The notice
    // stays, as this effect has no cleanup.
    fijarError("");
  }, [suelto, vista]);

  return {
    gestion,
    error: error || errorLectura,
    actualizar: leer,
    crearCatalogo: operaciones.crearCatalogo,
    editor,
    /** Cierra el formulario o, si se abrió para agregar algo a la lista de otro, vuelve a ese. */
    cerrarEditor(agregado?: string) {
      const { pedido, campo } = editor?.vuelve ?? {};
      terminarIntento();
      fijarError("");
      // If the form was opened to fill the field «material» and the new record is «x», the earlier
      // form returns with what was written plus material = «x». Without agregado it returns just
      // as it was left.
      const escrito = agregado && campo ? { ...pedido?.escrito, [campo]: agregado } : pedido?.escrito;
      fijarEditor(pedido ? { ...pedido, escrito } : null);
    },
    evidencias,
    cerrarEvidencias: () => abrirEvidencias(null),
  };
}
