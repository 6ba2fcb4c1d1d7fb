// Lo que ayuda a entender un fallo, sin datos de nadie: se muestra entero antes de guardarlo.
import { readdirSync, readFileSync } from "node:fs";
import { arch, homedir, hostname, release, totalmem, userInfo } from "node:os";
import { basename, extname, join } from "node:path";
import { utf8 } from "@marevia/shared/base/codec";
import { ErrorUsuario } from "@marevia/shared/base/errores";
import { TABLE_NAMES } from "@marevia/shared/catalogo";
import type { AppVantrel } from "../programa/app";
import { APP_VERSION } from "../programa/entorno";
import { manejarGrupo } from "../programa/registro";
import { escribirSalida, rutaSalida } from "../reportes/salida";

const LINEAS = 300;
const GB = 2 ** 30;

/** Lo que nombra a alguien o abre algo, y con qué se reemplaza. */
const PRIVADOS: readonly (readonly [RegExp, string])[] = [
  [/\bBearer\s+\S+/gi, "(clave)"],
  [/\b[\w.+-]+@[\w-]+\.[\w.]+/g, "(correo)"],
  [/\b[a-z][a-z0-9+.-]*:\/\/[^\s"')]+/gi, "(dirección)"],
  [
    /(?:\b[a-z]:|\\)\\[^"'\n]*?(?=["'\n]|\s→|$)|(?<![\w/])\/(?:[^\s/"']+\/)+[^\n"']*?(?=["'\n]|\s→|$)/gim,
    "(ruta)",
  ],
  [/\b(?:\d{1,3}\.){3}\d{1,3}\b/g, "(dirección)"],
  [/\b[0-9a-f]{24,}\b/gi, "(clave)"],
];

/** Los nombres más largos primero: uno puede contener a otro. */
export function sinDatosPropios(texto: string, nombres: readonly unknown[]): string {
  // Values that are not strings and names of one or two characters are dropped, since replacing
  // those everywhere would garble ordinary words. Filtering also makes a new array, so the sort
  // leaves the caller's list alone.
  const propios = nombres
    .filter((n): n is string => typeof n === "string" && n.trim().length > 2)
    .sort((a, b) => b.length - a.length);
  let limpio = texto;
  for (const nombre of propios) limpio = limpio.replaceAll(nombre, "(nombre)");
  // Each pattern sees what the earlier ones left, so their order counts: a bearer key containing
  // an @ is consumed whole before the e-mail pattern runs.
  for (const [patron, reemplazo] of PRIVADOS) limpio = limpio.replace(patron, reemplazo);
  return limpio;
}

function usuarioDelEquipo(): string | undefined {
  // userInfo throws when the system has no name for the user; the undefined returned then is
  // dropped later by sinDatosPropios.
  try {
    return userInfo().username;
  } catch {
    return undefined;
  }
}

/**
 * Goes through the files from the last name to the first and puts each one's lines in front, so
 * the result keeps reading order. It stops once 300 lines are gathered, then trims the front: 250
 * lines from the last file and 100 from the one before make 350, of which the first 50 go.
 */
function ultimasLineas(carpeta: string): string[] {
  const lineas: string[] = [];
  for (const archivo of readdirSync(carpeta).sort().reverse()) {
    if (lineas.length >= LINEAS) break;
    lineas.unshift(...readFileSync(join(carpeta, archivo), "utf8").split("\n").filter(Boolean));
  }
  return lineas.slice(-LINEAS);
}

function preparar({ ent, escritorio, nube, ventanas }: AppVantrel): string {
  const obras = [...ventanas.values()].flatMap(({ sesion }) => sesion ?? []);
  // Projects are numbered instead of named, and empty tables are left out.
  const conteos = obras.flatMap(({ db }, i) => [
    `Obra ${i + 1}:`,
    ...TABLE_NAMES.flatMap(tabla => {
      const n = db.contar(tabla);
      return n > 0 ? `  ${tabla}: ${n}` : [];
    }),
  ]);
  const { usuario, empresaNombre, empresaRuc, empresaSub, recientes, servidor } = ent.cfg;
  const nombres = [usuario, empresaNombre, empresaRuc, empresaSub, usuarioDelEquipo(), homedir(), hostname()];
  // Un fallo de red cita el servidor sin su https://.
  nombres.push(nube?.cuenta?.usuario, URL.parse(servidor)?.hostname);
  for (const { nombre, db } of obras) {
    // Every text field of the project's row counts as a name to hide; without a row, only the
    // session's name is added.
    const proyecto = db.obtener("proyecto", "proyecto");
    nombres.push(nombre, ...Object.values(proyecto ?? {}).filter(v => typeof v === "string"));
  }
  nombres.push(...recientes.map(ruta => basename(ruta, extname(ruta))));
  const registro = sinDatosPropios(ultimasLineas(ent.carpetaLogs).join("\n"), nombres);
  return [
    `Marevia ${APP_VERSION}`,
    `${process.platform} ${release()} ${arch()} · Node ${process.versions.node} · ${escritorio.version}`,
    `Memoria: ${(totalmem() / GB).toFixed(1)} GB`,
    ...conteos,
    "",
    "Últimas anotaciones del programa:",
    registro || "(ninguna)",
  ].join("\n");
}

/**
 * The text lives in this closure between the two calls, so preparing must come before sending, and
 * preparing again replaces it.
 */
export function registrarDiagnostico(app: AppVantrel): void {
  /** Lo que el usuario leyó: sale eso, y nada más. */
  let preparado: string | undefined;
  manejarGrupo(app, {
    "diagnostico:preparar": () => ({ texto: (preparado = preparar(app)) }),
    "diagnostico:enviar": async (remitente, { ruta: pedida, alServidor }) => {
      if (!preparado) throw new ErrorUsuario("Vuelva a preparar el diagnóstico antes de guardarlo.");
      if (alServidor === true) {
        await app.nube?.cliente().post("/api/v1/diagnosticos", { texto: preparado });
        // An object with a null path means the server branch was taken; a bare null means no path
        // was obtained.
        return { ruta: null };
      }
      const ruta = await rutaSalida(app, app.ventanaDe(remitente), "Diagnóstico de Marevia", "txt", pedida);
      if (!ruta) return null;
      await escribirSalida(ruta, utf8(preparado));
      return { ruta };
    },
  });
}
