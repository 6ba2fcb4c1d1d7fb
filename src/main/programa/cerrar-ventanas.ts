// Ninguna ventana se cierra y el programa no termina mientras haya trabajo que todavía se puede guardar.
import { mensajeDe } from "@marevia/shared/base/errores";
import { todoEscrito } from "../db/archivo/archivos";
import { mensajeUsuario } from "../db/filas/mensaje-usuario";
import type { ObraSesion } from "../db/sesion";
import type { Peticion } from "../escritorio/contrato";
import { avisarSinGuardar, cerrarSinGuardar, enlazarSesion } from "./app-obras";
import type { NucleoApp } from "./nucleo";
import type { VentanaObra } from "./ventana";

const PLAZO_VACIADO_MS = 15_000;
const REINTENTAR = "Reintentar";
const GUARDAR_COMO = "Guardar como…";
const SIN_GUARDAR = "Cerrar sin guardar";
const CANCELAR = "Cancelar";

/** `descartar`: el usuario aceptó perder los cambios de esa sesión, que sigue abierta. */
interface Decision {
  que: "seguir" | "descartar" | "cancelar";
  sesion?: ObraSesion;
}

/** Las que están en curso: cerrar la ventana y salir a la vez preguntan una sola vez. */
const decisiones = new Map<VentanaObra, Promise<Decision>>();

/** Cambios que se perderían al cerrar la sesión sin más. */
const conTrabajo = (sesion: ObraSesion | null): sesion is ObraSesion =>
  !!sesion &&
  !sesion.estaCerrada &&
  sesion.sucio &&
  (sesion.cerrojoPerdido || (!sesion.soloLectura && !!sesion.ruta));

/** Pide a la página que escriba lo que el usuario tiene a medio escribir. */
export async function vaciarRenderer({ win, wc }: VentanaObra): Promise<void> {
  if (win.destruida) return;
  let reloj: NodeJS.Timeout | undefined;
  const plazo = new Promise<never>((_, rechazar) => {
    reloj = setTimeout(() => rechazar(new Error("Tiempo de guardado agotado")), PLAZO_VACIADO_MS);
  });
  try {
    await Promise.race([wc.llamar("__vantrelVaciarPendientes"), plazo]);
  } finally {
    clearTimeout(reloj);
  }
}

async function vaciarOAvisar(app: NucleoApp, ventana: VentanaObra): Promise<boolean> {
  try {
    await vaciarRenderer(ventana);
    return true;
  } catch {
    const texto = "La ventana sigue abierta. Corrija o guarde la edición pendiente antes de salir.";
    app.aviso(ventana, "error", texto);
    return false;
  }
}

// ——— Preguntas ———

async function preguntar(
  app: NucleoApp,
  ventana: VentanaObra,
  mensaje: string,
  detalle: string,
  botones: string[],
): Promise<string | undefined> {
  const pregunta = { tipo: "aviso", titulo: "Marevia", mensaje, detalle, botones } as const;
  return botones[await app.escritorio.dialogos.preguntar(ventana.win, pregunta)];
}

const preguntarGuardado = (app: NucleoApp, ventana: VentanaObra, motivo: string) =>
  preguntar(
    app,
    ventana,
    "No se pudo guardar la obra",
    `${motivo}\n\nSi cierra sin guardar, se pierden los cambios hechos desde el último guardado.`,
    [REINTENTAR, GUARDAR_COMO, SIN_GUARDAR, CANCELAR],
  );

function preguntarCerrojoPerdido(app: NucleoApp, ventana: VentanaObra, alCerrar: boolean) {
  const detalle = `${ventana.sesion?.errorGuardado ?? "Otra PC tomó esta obra."}\n\nMarevia no escribe sobre el trabajo de la otra PC. Sus cambios sin guardar siguen abiertos aquí: guárdelos como una copia para no perderlos.`;
  return alCerrar
    ? preguntar(
        app,
        ventana,
        "Otra PC tomó esta obra y hay cambios sin guardar",
        `${detalle}\n\nSi cierra sin guardar, esos cambios se pierden.`,
        [GUARDAR_COMO, SIN_GUARDAR, CANCELAR],
      )
    : preguntar(app, ventana, "Otra PC tomó esta obra", detalle, [GUARDAR_COMO, "Más tarde"]);
}

async function guardarComoOAvisar(app: NucleoApp, ventana: VentanaObra): Promise<void> {
  try {
    await app.guardarComo(ventana);
  } catch (error) {
    app.aviso(ventana, "error", mensajeUsuario(error));
  }
}

/** Cuando otro equipo toma una obra con cambios que aquí ya no se pueden guardar. */
export async function ofrecerGuardarComo(app: NucleoApp, ventana: VentanaObra): Promise<void> {
  if (ventana.preguntandoCerrojo || ventana.cerrando || decisiones.has(ventana)) return;
  ventana.preguntandoCerrojo = true;
  try {
    const respuesta = await preguntarCerrojoPerdido(app, ventana, false);
    if (respuesta === GUARDAR_COMO) await guardarComoOAvisar(app, ventana);
  } finally {
    ventana.preguntandoCerrojo = false;
    app.notificarObra(ventana);
  }
}

// ——— Dejar una obra ———

function decidir(app: NucleoApp, ventana: VentanaObra): Promise<Decision> {
  const enCurso = decisiones.get(ventana);
  if (enCurso) return enCurso;
  const decision = guardarOPreguntar(app, ventana).finally(() => decisiones.delete(ventana));
  decisiones.set(ventana, decision);
  return decision;
}

async function guardarOPreguntar(app: NucleoApp, ventana: VentanaObra): Promise<Decision> {
  // El cuadro que ya está en la ventana ofrece lo mismo.
  if (ventana.preguntandoCerrojo || !(await vaciarOAvisar(app, ventana))) return { que: "cancelar" };
  for (;;) {
    const { sesion } = ventana;
    if (!conTrabajo(sesion)) return { que: "seguir" };
    let respuesta: string | undefined;
    if (sesion.cerrojoPerdido) respuesta = await preguntarCerrojoPerdido(app, ventana, true);
    else {
      try {
        await sesion.guardar();
        continue;
      } catch (error) {
        app.log("error", "No se pudo guardar al cerrar", error);
        // Perder el bloqueo tiene su propia pregunta, en la vuelta siguiente.
        if (sesion.cerrojoPerdido) continue;
        respuesta = await preguntarGuardado(app, ventana, mensajeDe(error));
      }
    }
    if (respuesta === SIN_GUARDAR) return { que: "descartar", sesion };
    if (respuesta === GUARDAR_COMO) await guardarComoOAvisar(app, ventana);
    else if (respuesta !== REINTENTAR) {
      app.notificarObra(ventana);
      return { que: "cancelar" };
    }
  }
}

/** Verdadero cuando la ventana puede cerrarse o cambiar de obra. */
export async function guardarAntesDeCerrar(app: NucleoApp, ventana: VentanaObra): Promise<boolean> {
  const { que, sesion } = await decidir(app, ventana);
  if (sesion) {
    if (ventana.sesion === sesion) ventana.soltar();
    await cerrarSinGuardar(app, sesion);
    app.notificarObra(ventana);
  }
  return que !== "cancelar";
}

// ——— Cerrar una ventana ———

export function alPedirCierre(app: NucleoApp, ventana: VentanaObra, peticion: Peticion): void {
  const { sesion, cerrando } = ventana;
  const hayObra = sesion && !sesion.estaCerrada;
  // También sin cambios: la página puede tener algo a medio escribir.
  if (!cerrando && hayObra && (sesion.cerrojoPerdido || (!sesion.soloLectura && sesion.ruta))) {
    peticion.evitar();
    if (!decisiones.has(ventana)) void cerrarVentana(app, ventana);
    return;
  }
  if (ventana.win.maximizada) return;
  app.ent
    .setConfig({ ventana: ventana.win.marco })
    .catch(error => app.log("warn", "No se guardó la posición de la ventana", error));
}

async function cerrarVentana(app: NucleoApp, ventana: VentanaObra): Promise<void> {
  try {
    if (!(await guardarAntesDeCerrar(app, ventana)) || ventana.win.destruida) return;
    ventana.cerrando = true;
    ventana.win.cerrar();
  } catch (error) {
    app.log("error", "Cerrar ventana", error);
    app.aviso(ventana, "error", "No se pudo guardar la obra. Revise las ediciones pendientes.");
  }
}

/** La ventana ya no existe, se haya pedido o no: lo que su obra tenga sin guardar se guarda ahora. */
export async function alDesaparecer(app: NucleoApp, ventana: VentanaObra): Promise<void> {
  const { sesion } = ventana;
  ventana.soltar();
  app.ventanas.delete(ventana.wc.id);
  const sueltan = app.alCerrarVentana.map(soltar => soltar(ventana));
  if (sesion) await despedir(app, ventana, sesion);
  await Promise.all(sueltan);
}

async function despedir(app: NucleoApp, ventana: VentanaObra, sesion: ObraSesion): Promise<void> {
  if (conTrabajo(sesion)) {
    try {
      await sesion.guardar();
    } catch (error) {
      app.log("error", "No se pudo guardar al cerrar", error);
      // Una que no llegó a cargar tampoco cargaría de nuevo: la obra ofrecerá los cambios al abrirse.
      if (!ventana.wc.cargando) return recuperarVentana(app, sesion, mensajeDe(error));
    }
  }
  await cerrarSinGuardar(app, sesion);
}

function recuperarVentana(app: NucleoApp, sesion: ObraSesion, motivo: string): void {
  const ventana = app.nuevaVentana();
  enlazarSesion(app, ventana, sesion);
  if (sesion.cerrojoPerdido) void ofrecerGuardarComo(app, ventana);
  else avisarSinGuardar(app, ventana, motivo);
}

// ——— Salir del programa ———

/** Pregunta ventana por ventana. Lo descartado se pierde en `cerrarTodo`, cuando ya todas aceptaron. */
export async function prepararSalida(app: NucleoApp): Promise<boolean> {
  await Promise.all(app.despedidas);
  const descartes = new Map<ObraSesion, number>();
  let porPreguntar = [...app.ventanas.values()];
  while (porPreguntar.length > 0) {
    for (const ventana of porPreguntar) {
      const { que, sesion } = await decidir(app, ventana);
      if (que === "cancelar") return false;
      if (sesion) descartes.set(sesion, sesion.db.version);
    }
    // Mientras una ventana preguntaba, en las demás se pudo seguir trabajando.
    const vaciadas = [...app.ventanas.values()].map(ventana => vaciarOAvisar(app, ventana));
    if ((await Promise.all(vaciadas)).includes(false)) return false;
    porPreguntar = [...app.ventanas.values()].filter(
      ({ sesion }) => conTrabajo(sesion) && descartes.get(sesion) !== sesion.db.version,
    );
  }
  for (const ventana of app.ventanas.values()) ventana.cerrando = true;
  return true;
}

export async function cerrarTodo(app: NucleoApp): Promise<void> {
  const sueltan = [...app.ventanas.values()].flatMap(ventana =>
    app.alCerrarVentana.map(soltar => soltar(ventana)),
  );
  for (const ventana of app.ventanas.values()) {
    const { sesion } = ventana;
    ventana.soltar();
    if (sesion) await cerrarSinGuardar(app, sesion);
  }
  await Promise.all(sueltan);
  await todoEscrito();
}
