// Las obras de fuera de la carpeta de trabajo no se tocan: se trabaja en una copia propia, que se
// retoma cada vez que se abre el mismo archivo.
import {
  copyFileSync,
  existsSync,
  lstatSync,
  mkdirSync,
  readFileSync,
  realpathSync,
  renameSync,
  statSync,
  writeFileSync,
} from "node:fs";
import { basename, dirname, extname, isAbsolute, join, relative, sep } from "node:path";
import { ErrorUsuario } from "@marevia/shared/base/errores";
import { abrirBytes, type ContextoSesion } from "../db/apertura";
import { escribirNuevo, leerArchivo, recortar, sha256 } from "../db/archivo/archivos";
import { EXT, nombreLibre, ts } from "../db/archivo/carpetas-respaldo";
import { claveRuta, lockVigente } from "../db/archivo/lock";
import { type EntradaRespaldo, listarRespaldos } from "../db/archivo/respaldos";
import { ErrorAbierta, ErrorArchivo, ErrorVersion } from "../db/filas/errores";
import { exigirSoloDatos } from "../db/filas/solo-datos";
import { fechaHoraLocal } from "../db/filas/titular";
import { ObraSesion, type OpcionesApertura } from "../db/sesion";

const MAX_EXTERNA = 1024 ** 3;
/** Con los añadidos que lleva (copia, bloqueo, temporal), cabe en cualquier sistema de archivos. */
export const nombreCorto = (nombre: string): string => recortar(nombre.slice(0, 120), 200);

/** Lo que se recuerda, junto a la copia, del archivo del que salió. */
interface Origen {
  tamano: number;
  mtimeMs: number;
  sha256: string;
  /** La obra que había en él. */
  original?: string;
  /** La de la copia. */
  obraId?: string;
  reimportada?: { fecha: string; obraIdAnterior: string | null; apartada: string };
}

export class ErrorCopiaDanada extends ErrorUsuario {
  constructor(
    mensaje: string,
    readonly destino: string,
    readonly respaldo: EntradaRespaldo | undefined,
  ) {
    super(mensaje, "copia_danada");
  }
}

// ——— Dónde está cada cosa ———

/** Si el archivo, sin enlaces de por medio, está dentro de la carpeta. */
export function dentroDeGestion(archivo: string, carpeta: string): boolean {
  if (!existsSync(archivo) || !existsSync(carpeta)) return false;
  const desde = relative(realpathSync(carpeta), realpathSync(archivo));
  return desde !== "" && desde !== ".." && !desde.startsWith(`..${sep}`) && !isAbsolute(desde);
}

/** Si lo que se escriba en esa ruta quedará dentro de la carpeta. */
export function quedaEnGestion(ruta: string, carpeta: string): boolean {
  if (existsSync(ruta)) return dentroDeGestion(ruta, carpeta);
  const suya = dirname(ruta);
  return dentroDeGestion(suya, carpeta) || claveRuta(suya) === claveRuta(carpeta);
}

/** La copia del archivo externo, o de la otra obra que ahora ocupa su lugar. */
function rutaCopia(externo: string, carpeta: string, otraObra = ""): string {
  // Puede estar por escribirse.
  const real = existsSync(externo)
    ? realpathSync(externo)
    : join(realpathSync(dirname(externo)), basename(externo));
  const lugar = process.platform === "win32" ? real.toLowerCase() : real;
  const clave = sha256(Buffer.from(lugar + otraObra)).slice(0, 20);
  const nombre = nombreCorto(basename(real, extname(real)));
  return join(carpeta, `${nombre} - Copia - ${clave}${EXT}`);
}

/** Un mismo archivo externo da siempre la misma copia, mientras sea la misma obra. */
export function rutaCopiaGestion(ctx: ContextoSesion, externo: string, carpeta: string): string {
  const primera = rutaCopia(externo, carpeta);
  const original = leerOrigen(primera)?.original;
  if (!original || !origenCambio(externo, primera)) return primera;
  const obraId = obraIdDe(ctx, externo);
  return obraId === null || obraId === original ? primera : rutaCopia(externo, carpeta, `|${obraId}`);
}

function exigirSegura(copia: string, carpeta: string): void {
  if (!dentroDeGestion(copia, carpeta) || lstatSync(copia).isSymbolicLink()) {
    throw new ErrorUsuario("La copia de trabajo no tiene una ruta segura.");
  }
}

// ——— El archivo de origen ———

const rutaOrigen = (copia: string): string => `${copia}.origen.json`;

function leerOrigen(copia: string): Origen | null {
  try {
    const origen = JSON.parse(readFileSync(rutaOrigen(copia), "utf8"));
    return origen && typeof origen === "object" ? origen : null;
  } catch {
    return null;
  }
}

function escribirOrigen(copia: string, origen: Origen): void {
  try {
    writeFileSync(rutaOrigen(copia), JSON.stringify(origen));
  } catch {
    // Solo se pierde el aviso de que el archivo externo cambió.
  }
}

/** La obra que había en el archivo externo, si la copia salió de él. */
export function obraDeOrigen(externo: string, copia: string): string | undefined {
  const original = leerOrigen(copia)?.original;
  const suyas = ["", `|${original}`].map(obra => rutaCopia(externo, dirname(copia), obra));
  return suyas.includes(copia) ? original : undefined;
}

/** La copia de trabajo se guardó sobre el archivo del que salió: la próxima vez se retoma desde él. */
export function anotarDevuelta(externo: string, copia: string, huella: string): void {
  const { size, mtimeMs } = statSync(externo);
  escribirOrigen(copia, {
    ...leerOrigen(copia),
    tamano: size,
    mtimeMs: Math.round(mtimeMs),
    sha256: huella,
  });
}

/** Si el archivo externo ya no es el que se importó. */
function origenCambio(externo: string, copia: string): boolean {
  const origen = leerOrigen(copia);
  if (!origen) return false;
  try {
    const { size, mtimeMs } = statSync(externo);
    if (size === origen.tamano && Math.round(mtimeMs) === origen.mtimeMs) return false;
    return sha256(leerArchivo(externo)) !== origen.sha256;
  } catch {
    return false;
  }
}

// ——— Respaldos de la copia ———

function obraIdDeCopia(ctx: ContextoSesion, copia: string): string | null {
  const anotado = leerOrigen(copia)?.obraId;
  return typeof anotado === "string" ? anotado : obraIdDe(ctx, copia);
}

function obraIdDe({ SQL }: ContextoSesion, archivo: string): string | null {
  try {
    const sql = SQL.abrir(leerArchivo(archivo));
    try {
      exigirSoloDatos(sql);
      const id = sql.valor("SELECT obra_id FROM meta LIMIT 1");
      return typeof id === "string" ? id : null;
    } finally {
      sql.cerrar();
    }
  } catch {
    return null;
  }
}

function respaldoValido(ctx: ContextoSesion, archivo: string, obraId: string): boolean {
  try {
    const db = abrirBytes(ctx, leerArchivo(archivo), archivo);
    const suya = db.meta().obra_id === obraId;
    db.cerrar();
    return suya;
  } catch {
    return false;
  }
}

const ultimoRespaldoValido = (ctx: ContextoSesion, obraId: string | null): EntradaRespaldo | undefined =>
  obraId === null
    ? undefined
    : listarRespaldos(ctx.carpetaRespaldos, obraId).find(({ archivo }) =>
        respaldoValido(ctx, archivo, obraId),
      );

function errorCopiaDanada(ctx: ContextoSesion, externo: string, copia: string): ErrorCopiaDanada {
  const respaldo = ultimoRespaldoValido(ctx, obraIdDeCopia(ctx, copia));
  const reimportar =
    "reimportar el original como una copia nueva, con identidad nueva. La copia dañada se conserva para diagnóstico.";
  const salida = respaldo
    ? `. Puede recuperar su último respaldo válido (${fechaHoraLocal(respaldo.fecha)}), o ${reimportar}`
    : ` y no tiene un respaldo válido. Puede ${reimportar}`;
  const texto = `Su copia de trabajo de «${basename(externo)}» está vacía o dañada${salida}`;
  return new ErrorCopiaDanada(texto, copia, respaldo);
}

// ——— Abrir ———

const juntos = (...avisos: (string | undefined)[]): string => avisos.filter(Boolean).join("\n\n");

/** Retoma la copia de trabajo del archivo externo o, la primera vez, la crea. */
export function copiaGestion(
  ctx: ContextoSesion,
  externo: string,
  carpeta: string,
  soloLectura = false,
  { forzar = false }: Pick<OpcionesApertura, "forzar"> = {},
): ObraSesion {
  const estado = statSync(externo, { throwIfNoEntry: false });
  if (!estado?.isFile() || estado.size > MAX_EXTERNA) {
    throw new ErrorUsuario("Seleccione una obra válida de hasta 1 GB.");
  }
  mkdirSync(carpeta, { recursive: true });
  const copia = rutaCopiaGestion(ctx, externo, carpeta);
  if (existsSync(copia)) return retomar(ctx, externo, copia, carpeta, { soloLectura, forzar });
  const sesion = importar(ctx, copia, externo, leerExterno(ctx, externo));
  const anterior = rutaCopia(externo, carpeta);
  if (copia !== anterior && existsSync(anterior)) {
    sesion.avisoApertura = juntos(sesion.avisoApertura, AVISO_OTRA(basename(externo), basename(anterior)));
    sesion.avisoAperturaTipo = "aviso";
  }
  if (soloLectura) sesion.pasarASoloLectura();
  return sesion;
}

const AVISO_RETOMADA =
  "Se retomó su copia de trabajo existente. El original externo no se volvió a importar ni se sobrescribieron sus cambios. Para importar una revisión distinta, use otro nombre de archivo externo.";
const AVISO_CAMBIADA =
  "El archivo externo cambió desde que se importó, pero se retomó su copia de trabajo anterior (con sus cambios). La revisión nueva no se importó: para trabajar con ella, cópiela con otro nombre de archivo y ábrala.";
const AVISO_OTRA = (externo: string, anterior: string): string =>
  `«${externo}» ya no es el archivo que abrió antes desde ese lugar: trae otra obra, o la misma guardada de nuevo. Se abrió en una copia propia. Lo que trabajó en la anterior sigue en «${anterior}», en su carpeta de trabajo.`;

function retomar(
  ctx: ContextoSesion,
  externo: string,
  copia: string,
  carpeta: string,
  opciones: OpcionesApertura,
): ObraSesion {
  exigirSegura(copia, carpeta);
  let sesion: ObraSesion;
  try {
    sesion = ObraSesion.abrir(ctx, copia, opciones);
  } catch (error) {
    const danada = error instanceof ErrorArchivo && !(error.cause instanceof ErrorVersion);
    throw danada ? errorCopiaDanada(ctx, externo, copia) : error;
  }
  const cambio = origenCambio(externo, copia);
  const origen = leerOrigen(copia);
  if (origen && (!origen.obraId || (!origen.original && !cambio))) {
    const original = origen.original ?? (cambio ? undefined : (obraIdDe(ctx, externo) ?? undefined));
    escribirOrigen(copia, { ...origen, original, obraId: sesion.obraId });
  }
  const aviso = cambio ? AVISO_CAMBIADA : AVISO_RETOMADA;
  sesion.avisoApertura = juntos(sesion.avisoApertura, aviso);
  if (cambio) sesion.avisoAperturaTipo = "aviso";
  return sesion;
}

interface Externo {
  bytes: Uint8Array;
  origen: Origen;
}

/** Solo una obra sana: uno vacío o dañado dejaría una copia que después se retomaría siempre. */
function leerExterno(ctx: ContextoSesion, externo: string): Externo {
  const { size, mtimeMs } = statSync(externo);
  const bytes = leerArchivo(externo);
  const db = abrirBytes(ctx, bytes, externo);
  const original = db.meta().obra_id;
  db.cerrar();
  return { bytes, origen: { tamano: size, mtimeMs: Math.round(mtimeMs), sha256: sha256(bytes), original } };
}

function importar(
  ctx: ContextoSesion,
  copia: string,
  externo: string,
  { bytes, origen }: Externo,
  reimportada?: Origen["reimportada"],
): ObraSesion {
  const sesion = ObraSesion.nueva(ctx, copia, bytes, externo);
  escribirOrigen(copia, { ...origen, obraId: sesion.obraId, reimportada });
  return sesion;
}

// ——— Reemplazar una copia dañada ———

type RemedioCopia = "respaldo" | "reimportar";

/** Si la copia resulta sana, la retoma; la dañada solo se aparta cuando ya se leyó lo que la reemplaza. */
export function resolverCopiaDanada(
  ctx: ContextoSesion,
  externo: string,
  carpeta: string,
  accion: RemedioCopia,
): ObraSesion {
  const copia = rutaCopiaGestion(ctx, externo, carpeta);
  if (existsSync(copia)) {
    exigirSegura(copia, carpeta);
    const titular = lockVigente(copia);
    if (titular) throw new ErrorAbierta(titular);
    try {
      return retomar(ctx, externo, copia, carpeta, {});
    } catch (error) {
      if (!(error instanceof ErrorCopiaDanada)) throw error;
    }
  }
  const idAnterior = existsSync(copia) ? obraIdDeCopia(ctx, copia) : null;
  const { sesion, aviso, apartada } =
    accion === "respaldo"
      ? recuperarRespaldo(ctx, copia, idAnterior)
      : reimportar(ctx, externo, copia, idAnterior);
  const conservada = apartada ? ` La copia dañada se conservó como «${apartada}».` : "";
  sesion.avisoApertura = juntos(sesion.avisoApertura, aviso + conservada);
  sesion.avisoAperturaTipo = "aviso";
  return sesion;
}

interface Reemplazo {
  sesion: ObraSesion;
  aviso: string;
  /** Nombre con que quedó la copia dañada; vacío si no la había. */
  apartada: string;
}

function recuperarRespaldo(ctx: ContextoSesion, copia: string, obraId: string | null): Reemplazo {
  const respaldo = ultimoRespaldoValido(ctx, obraId);
  if (!respaldo) {
    throw new ErrorUsuario(
      "Esta copia de trabajo no tiene un respaldo válido. Reimporte el original como copia nueva.",
    );
  }
  const bytes = leerArchivo(respaldo.archivo);
  const { sesion, apartada } = conCopiaApartada(ctx, copia, () => {
    escribirNuevo(copia, bytes);
    return ObraSesion.abrir(ctx, copia);
  });
  const aviso = `Se recuperó el respaldo del ${fechaHoraLocal(respaldo.fecha)} de su copia de trabajo (la misma obra, con sus respaldos). Los cambios posteriores a esa fecha no están en él.`;
  return { sesion, aviso, apartada };
}

function reimportar(
  ctx: ContextoSesion,
  externo: string,
  copia: string,
  idAnterior: string | null,
): Reemplazo {
  const leido = leerExterno(ctx, externo);
  const fecha = new Date(ahora(ctx)).toISOString();
  const { sesion, apartada } = conCopiaApartada(ctx, copia, apartada =>
    importar(ctx, copia, externo, leido, { fecha, obraIdAnterior: idAnterior, apartada }),
  );
  const anterior = idAnterior ? ` (obra ${idAnterior.slice(0, 8)})` : "";
  const aviso = `Se reimportó el original como una copia nueva, con identidad nueva (obra ${sesion.obraId.slice(0, 8)}): no continúa los respaldos ni los cambios de la copia anterior${anterior}.`;
  return { sesion, aviso, apartada };
}

const ahora = ({ now = Date.now }: ContextoSesion): number => now();

/** Deja libre el lugar de la copia; si lo que va en su lugar falla, la devuelve a él. */
function conCopiaApartada(
  ctx: ContextoSesion,
  copia: string,
  reemplazar: (apartada: string) => ObraSesion,
): { sesion: ObraSesion; apartada: string } {
  if (!existsSync(copia)) return { sesion: reemplazar(""), apartada: "" };
  const nombre = `${basename(copia)}.danada-${ts(ahora(ctx))}`;
  const destino = nombreLibre(dirname(copia), nombre, "");
  renameSync(copia, destino);
  try {
    copyFileSync(rutaOrigen(copia), rutaOrigen(destino));
  } catch {
    // Puede no tenerlo.
  }
  try {
    const apartada = basename(destino);
    return { sesion: reemplazar(apartada), apartada };
  } catch (error) {
    renameSync(destino, copia);
    throw error;
  }
}
