// Los respaldos automáticos de la obra: cuándo se hace cada copia de seguridad, cuántas quedan y su lista.
import { existsSync, statSync } from "node:fs";
import { join } from "node:path";
import { pad } from "@marevia/shared/texto/valores";
import {
  borrarArchivo,
  escribirAparte,
  intentar,
  type OpcionesEscritura,
  quitarRestosViejos,
} from "./archivos";
import {
  carpetaRespaldo,
  carpetasRespaldos,
  EXT,
  entradas,
  escribirEnLibre,
  escribirRespaldo,
  nombreLibre,
  ts,
  verificarEspacioRespaldo,
} from "./carpetas-respaldo";
import { quitarFotosSueltas, sacarFotos } from "./fotos-aparte";

export const RESPALDOS_ROTATIVOS = 10;
export const RESPALDOS_DIARIOS = 7;

type TipoRespaldo = "cierre" | "premigracion" | "diario" | "rotativo" | "operacion";

/**
 * `fecha` is the file's modification time in ISO form, not the stamp in its name, so the two can
 * differ.
 */
export interface EntradaRespaldo {
  archivo: string;
  nombre: string;
  nombreObra: string;
  obraId: string;
  bytes: number;
  fecha: string;
  cierre: boolean;
  tipo: TipoRespaldo;
}

/**
 * The second group is the suffix that separates copies made in the same second. Anchoring at both
 * ends keeps names with a prefix, such as closings, out of the rotation.
 */
const ROTATIVO = /^(\d{8}-\d{6})(?:-(\d+))?\.vantrel$/;
const DIARIO = /^diario-(\d{8})\.vantrel$/;

/**
 * The Swedish locale writes dates as 2026-03-01, so dropping the hyphens gives the eight digits
 * `DIARIO` expects. The day changes at midnight in Lima, whatever the machine's time zone: 04:59
 * UTC on 2 March is still 1 March.
 */
const diaDeLima = new Intl.DateTimeFormat("sv-SE", { timeZone: "America/Lima" });

/** Borra las copias más antiguas; la que esté en uso se borrará con la siguiente. */
function podar(dir: string, deAntiguoANuevo: string[], max: number): void {
  quitarRestosViejos(dir);
  // Newest first, so the slice holds what exceeds `max`: with eleven names and a `max` of 10, only
  // the oldest goes.
  for (const nombre of deAntiguoANuevo.toReversed().slice(max))
    intentar(() => borrarArchivo(join(dir, nombre)));
}

/** Una obra que pesa menos no tiene tantas fotos: su copia las lleva dentro. */
const CON_MUCHAS_FOTOS = 8 * 1024 ** 2;

/** Si las fotos no se pueden guardar aparte, la copia las lleva dentro. */
async function escribirSinFotos(
  dir: string,
  bytes: Uint8Array,
  escribir: (opciones?: OpcionesEscritura) => Promise<string>,
): Promise<string> {
  if (bytes.length > CON_MUCHAS_FOTOS) {
    try {
      // The `await` matters: without it a rejected write would escape this `catch` and the plain
      // write below would not run.
      return await escribir({ alEscribir: copia => sacarFotos(copia, dir) });
    } catch {}
  }
  return escribir();
}

const nombres = (dir: string, forma: RegExp): string[] =>
  entradas(dir)
    .filter(e => e.isFile() && forma.test(e.name))
    .map(e => e.name);

/**
 * Orden de escritura. Un sello posterior a `ahora` se escribió con el reloj adelantado: cuenta como
 * el más antiguo, o desplazaría a todas las copias siguientes.
 */
function porSello(forma: RegExp, ahora: string) {
  const partes = (nombre: string) => {
    // A name without a suffix counts as 0 and so sorts before its `-1` sibling. `DIARIO` has no
    // second group, so there `n` stays 0.
    const [, sello = "", n = "0"] = forma.exec(nombre) ?? [];
    return { futuro: sello > ahora, sello, n: Number(n) };
  };
  return (x: string, y: string): number => {
    const a = partes(x);
    const b = partes(y);
    if (a.futuro !== b.futuro) return a.futuro ? -1 : 1;
    // Stamps have a fixed width, so comparing them as text follows time; the suffix is compared as
    // a number, which puts 10 after 9.
    return a.sello < b.sello ? -1 : a.sello > b.sello ? 1 : a.n - b.n;
  };
}

/**
 * Pruning comes after the write, so a failed write removes no earlier copy. The new copy's stamp
 * equals `sello`, so it doesn't count as future and sorts as recent.
 */
export async function respaldoRotativo(
  raiz: string,
  obraId: string,
  bytes: Uint8Array,
  max = RESPALDOS_ROTATIVOS,
  ahora = Date.now(),
  nombreObra?: string,
): Promise<string> {
  const dir = carpetaRespaldo(raiz, obraId, nombreObra);
  const sello = ts(ahora);
  verificarEspacioRespaldo(dir, bytes.length);
  const archivo = await escribirSinFotos(dir, bytes, opciones =>
    escribirEnLibre(dir, sello, bytes, opciones),
  );
  podar(dir, nombres(dir, ROTATIVO).sort(porSello(ROTATIVO, sello)), max);
  return archivo;
}

/** El primer guardado del día vale; los siguientes no lo reemplazan. */
export async function respaldoDiario(
  raiz: string,
  obraId: string,
  bytes: Uint8Array,
  ahora = Date.now(),
  nombre?: string,
  max = RESPALDOS_DIARIOS,
): Promise<string> {
  const dir = carpetaRespaldo(raiz, obraId, nombre);
  const dia = diaDeLima.format(ahora).replaceAll("-", "");
  const archivo = join(dir, `diario-${dia}${EXT}`);
  // Later saves of the day leave here, before writing or pruning.
  if (existsSync(archivo)) return archivo;
  await escribirSinFotos(dir, bytes, async opciones => {
    await escribirAparte(archivo, bytes, opciones);
    return archivo;
  });
  podar(dir, nombres(dir, DIARIO).sort(porSello(DIARIO, dia)), max);
  // The day's copy is already written, so a failure here must not make the backup fail.
  await quitarFotosSueltas(dir).catch(() => {});
  return archivo;
}

/**
 * Closings are not pruned: their names match neither `ROTATIVO` nor `DIARIO`. Period 3 gives
 * `cierre-P03-` followed by the stamp.
 */
export async function respaldoCierre(
  raiz: string,
  obraId: string,
  per: number,
  bytes: Uint8Array,
  ahora = Date.now(),
  nombreObra?: string,
): Promise<string> {
  const dir = carpetaRespaldo(raiz, obraId, nombreObra);
  verificarEspacioRespaldo(dir, bytes.length);
  const base = `cierre-P${pad(per)}-${ts(ahora)}`;
  return escribirSinFotos(dir, bytes, opciones => escribirEnLibre(dir, base, bytes, opciones));
}

export function respaldoOperacion(
  raiz: string,
  obraId: string,
  etiqueta: string,
  bytes: Uint8Array,
  ahora = Date.now(),
  nombreObra?: string,
): string {
  const dir = carpetaRespaldo(raiz, obraId, nombreObra);
  // Each run of other characters becomes one hyphen: "Antes de migrar a V2" gives
  // `antes-de-migrar-a-v2`. Accented letters are replaced too.
  const limpia = etiqueta.toLowerCase().replace(/[^a-z0-9-]+/g, "-");
  return escribirRespaldo(nombreLibre(dir, `${limpia}-${ts(ahora)}`), dir, bytes);
}

// --- Lista

function tipoDe(nombre: string): TipoRespaldo {
  if (nombre.startsWith("cierre-")) return "cierre";
  if (nombre.startsWith("premigracion-")) return "premigracion";
  if (nombre.startsWith("diario-")) return "diario";
  // `operacion` is also the fallback for unrecognised names, `sin-guardar.vantrel` among them.
  return ROTATIVO.test(nombre) ? "rotativo" : "operacion";
}

const descendente = (a: string, b: string): number => (a < b ? 1 : a > b ? -1 : 0);

/** De la copia más reciente a la más antigua. */
export const listarRespaldos = (raiz: string, obraId?: string): EntradaRespaldo[] =>
  carpetasRespaldos(raiz)
    .filter(c => obraId === undefined || c.obraId === obraId)
    .flatMap(({ dir, ...obra }) =>
      nombres(dir, /\.vantrel$/).flatMap(nombre => {
        const archivo = join(dir, nombre);
        const estado = statSync(archivo, { throwIfNoEntry: false });
        // A copy deleted after the folder was read is left out instead of failing the whole list.
        if (!estado) return [];
        const tipo = tipoDe(nombre);
        const fecha = estado.mtime.toISOString();
        return [{ archivo, nombre, ...obra, bytes: estado.size, fecha, cierre: tipo === "cierre", tipo }];
      }),
    )
    .sort((a, b) => descendente(a.fecha, b.fecha) || descendente(a.nombre, b.nombre));
