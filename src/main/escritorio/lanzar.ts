// El proceso del navegador. Necesita muy poco: arranca mientras el programa termina de cargarse.
import { type ChildProcess, spawn } from "node:child_process";
import { randomUUID } from "node:crypto";
import { existsSync, mkdirSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { ErrorUsuario } from "@marevia/shared/base/errores";
import { buscarNavegador } from "../../../scripts/buscar-navegador.mjs";

/** Lo que el navegador ofrecería por su cuenta dentro de las ventanas del programa. */
const PREFERENCIAS = {
  browser: { enable_spellchecking: false },
  spellcheck: { dictionaries: [] },
  translate: { enabled: false },
  credentials_enable_service: false,
  profile: { password_manager_enabled: false },
  autofill: { profile_enabled: false, credit_card_enabled: false },
};

const ARGUMENTOS = [
  "--remote-debugging-pipe",
  "--no-first-run",
  "--no-default-browser-check",
  "--hide-crash-restore-bubble",
  "--password-store=basic",
  "--use-mock-keychain",
  "--disable-component-update",
  // Cerrada la última ventana, la obra que no se pudo guardar vuelve a abrir la suya.
  "--keep-alive-for-test",
  // Las tres últimas abrirían dos procesos más por ventana, para una barra de direcciones que nadie ve.
  "--disable-features=Translate,WebUIOmniboxPopup,WebUIOmniboxAimPopup,WebUIOmniboxFullPopup",
  "--lang=es-PE",
  // Una ventana minimizada también debe poder guardar lo pendiente a tiempo.
  "--disable-background-timer-throttling",
  "--disable-renderer-backgrounding",
  // Lo que no pasa por nuestra intercepción (WebSocket, el propio navegador) muere aquí.
  "--proxy-server=http://127.0.0.1:9",
  "--proxy-bypass-list=<-loopback>",
  // Las llamadas entre navegadores van por UDP, que el proxy no ve.
  "--webrtc-ip-handling-policy=disable_non_proxied_udp",
];

export interface OpcionesNavegador {
  /** Carpeta del perfil; se crea si falta. */
  perfil: string;
  /** Sin ventanas a la vista: para imprimir y para pruebas. */
  invisible?: boolean;
}

export interface NavegadorLanzado {
  ejecutable: string;
  /** Lo que también necesita el proceso que encarga otra ventana. */
  comunes: string[];
  proceso: ChildProcess;
  /** Termina mal si el proceso no llegó a existir o acabó: nadie lo escucha mientras el programa se carga. */
  fallo: Promise<never>;
  /** Identifica a la ventana que abre por sí mismo, aún vacía. */
  primera: string | null;
}

/** Con `fondo` abre ya la primera ventana, lisa: encargarla después cuesta otro proceso. */
export function lanzarNavegador(
  { perfil, invisible = false }: OpcionesNavegador,
  fondo?: string,
): NavegadorLanzado {
  const ejecutable = buscarNavegador();
  if (!ejecutable) {
    throw new ErrorUsuario(
      "falta un navegador. Instale Chromium, Google Chrome o Microsoft Edge, o indique el suyo en VANTREL_NAVEGADOR.",
    );
  }
  if (!invisible && process.platform === "linux" && !process.env.DISPLAY && !process.env.WAYLAND_DISPLAY) {
    throw new ErrorUsuario("no hay pantalla donde abrir la ventana. Inicie Marevia desde el escritorio.");
  }
  const preferencias = join(perfil, "Default", "Preferences");
  if (!existsSync(preferencias)) {
    mkdirSync(dirname(preferencias), { recursive: true, mode: 0o700 });
    writeFileSync(preferencias, JSON.stringify(PREFERENCIAS));
  }
  // Como administrador, o heredando ajustes de compatibilidad, Chrome y Edge se relanzan solos en Windows
  // y la tubería se queda con el proceso que termina.
  const comunes = [`--user-data-dir=${perfil}`, "--do-not-de-elevate", "--edge-skip-compat-layer-relaunch"];
  // Como root el navegador no arranca con su aislamiento, y lo avisaría en una barra; solo pasa en pruebas.
  if (process.getuid?.() === 0) comunes.push("--no-sandbox", "--test-type");
  const primera = fondo && !invisible ? randomUUID() : null;
  const inicio = primera
    ? // La marca va en un comentario: la ventana se ve lisa.
      `--app=data:text/html,<title>Marevia</title><body bgcolor=${fondo!.slice(1)}><!--?v=${primera}`
    : "--no-startup-window";
  const propios = [...comunes, ...ARGUMENTOS, inicio, ...(invisible ? ["--headless=new"] : [])];
  const proceso = spawn(ejecutable, propios, {
    stdio: ["ignore", "ignore", "ignore", "pipe", "pipe"],
    // Grupo propio: Ctrl+C en la consola llega al programa, que cierra el navegador en orden.
    detached: process.platform !== "win32",
    env: { ...process.env, LANGUAGE: "es_PE:es" },
  });
  const fallo = new Promise<never>((_, rechazar) => {
    proceso
      .once("error", rechazar)
      .once("exit", codigo => rechazar(new Error(`Terminó con código ${codigo}.`)));
  });
  fallo.catch(() => {});
  return { ejecutable, comunes, proceso, fallo, primera };
}
