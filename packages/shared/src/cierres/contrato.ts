// Las reglas del contrato y el orden en que corren todas las de los cierres.
import { texto } from "../base/leer";
import { roundHalfAwayFromZero } from "../base/round";
import type { CambioFila, FilaObra, LectorObra, PermisosRegla } from "../base/tipos";
import { reglaDatosDelAdelanto } from "./adelantos";
import { ACCION_MIGRACION_V2, lasQueAutorizan, type Nota, permisosDelRegistro } from "./anotaciones";
import { reglasDocumentosAprobados } from "./documentos";
import { reglaIndiceSinMonomio, reglaIuConCierres, reglaMonomios } from "./formulas";
import { reglaFactoresInei, reglaIndicesCerrados } from "./indices";
import { reglaAmpliacionAprobada, reglaDiasMayoresGastos } from "./mayores-gastos";
import { type OpcionesReglas, reglaProyectoConCierres } from "./parametros";
import { reglasPeriodos } from "./periodos";
import {
  ErrorReglaCierre,
  hayCierres,
  proyectoDe,
  rechazoContrato,
  reglasGeneralesCierres,
  SIN_PERMISOS,
} from "./politica";
import { reglaPrograma, reglaVersionesAprobadas, reglaVersionesNuevas } from "./programa";
import { reglasSubpresupuestos } from "./subpresupuestos";

export {
  ACCION_CIERRE,
  ACCION_MIGRACION_V2,
  ACCION_REAPERTURA,
  type AmbitoPermiso,
  OPERACIONES_PERMISO,
  valorRegistro,
} from "./anotaciones";

type Cambios = readonly CambioFila[];
type Regla = (
  lector: LectorObra,
  cambios: Cambios,
  permisos: PermisosRegla,
  opciones: OpcionesReglas,
) => void;

/** Las que solo rigen cuando hay períodos cerrados. */
const CON_CIERRES = new Map<string, readonly Regla[]>([
  ["proyecto", [reglaProyectoConCierres]],
  ["programa", [reglaPrograma]],
  ["reajuste_monomio", [reglaMonomios]],
  ["reajuste_indice", [(l, c, p) => reglaIndicesCerrados(l, "reajuste_indice", c, p), reglaIndiceSinMonomio]],
  ["reajuste_tipo", [(l, c, p) => reglaIndicesCerrados(l, "reajuste_tipo", c, p)]],
  ["factores_inei", [reglaFactoresInei]],
  ["adelantos", [reglaDatosDelAdelanto]],
  ["iu", [reglaIuConCierres]],
  ["programa_version", [(_, c, p) => reglaVersionesNuevas(c, p)]],
]);

const SIEMPRE = new Map<string, Regla>([
  [
    "mgg",
    (l, c) => {
      reglaAmpliacionAprobada(l, "mgg", c);
      reglaDiasMayoresGastos(l, "mgg", c);
    },
  ],
  ["mcd", (l, c) => reglaAmpliacionAprobada(l, "mcd", c)],
  ["ampliaciones", (l, c) => reglaDiasMayoresGastos(l, "ampliaciones", c)],
  ["suspensiones", (l, c) => reglaDiasMayoresGastos(l, "suspensiones", c)],
  ["programa_version", (_, cambios) => reglaVersionesAprobadas(cambios)],
  ["modificaciones", reglaSumaAlzada],
  ["proyecto", reglaCalculo],
]);

export function reglasContractuales(
  lector: LectorObra,
  tabla: string,
  cambios: Cambios,
  permisos: PermisosRegla = SIN_PERMISOS,
  opciones: OpcionesReglas = {},
): void {
  const conCierres = CON_CIERRES.get(tabla);
  if (conCierres && hayCierres(lector))
    for (const regla of conCierres) regla(lector, cambios, permisos, opciones);
  SIEMPRE.get(tabla)?.(lector, cambios, permisos, opciones);
}

export const MSG_MM_SUMA_ALZADA =
  "En un contrato a suma alzada no se aprueban ni se valorizan mayores metrados (RLGCP 197.1 y 210.6; RLCE 194.4). Déjelo en Borrador como observación o tramítelo como prestación adicional autorizada.";

const esMayorMetradoAprobado = (f: FilaObra): boolean =>
  texto(f.tipo) === "Mayor metrado" && texto(f.estado) === "Aprobado";

function reglaSumaAlzada(lector: LectorObra, cambios: Cambios): void {
  if (!cambios.some(c => c.despues && esMayorMetradoAprobado(c.despues))) return;
  if (texto(proyectoDe(lector)?.sistema) === "Suma alzada")
    throw rechazoContrato(MSG_MM_SUMA_ALZADA, "regla_contrato");
}

const versionDe = (proyecto: FilaObra): "1" | "2" => (texto(proyecto.version_calculo) === "2" ? "2" : "1");
const tasa = (v: unknown): number | null => (typeof v === "number" ? roundHalfAwayFromZero(v, 4) : null);

const PAGOS_NUEVOS =
  "Si el porcentaje cambió por norma para pagos nuevos, registre la diferencia en Cobros y anótela en la Revisión del período.";
const MSG_DETRACCION = {
  "1": `La obra tiene períodos cerrados: no se cambia el porcentaje de detracción. La versión de cálculo 1 no calcula la detracción, pero «Migrar a la versión 2…» calcula la de los períodos ya cerrados con el porcentaje que encuentre: cambiarlo ahora cambiaría la detracción y el abono de esas valorizaciones. ${PAGOS_NUEVOS}`,
  "2": `La obra tiene períodos cerrados: no se cambia el porcentaje de detracción, porque cambiaría la detracción y el abono de las valorizaciones ya cerradas. ${PAGOS_NUEVOS}`,
};

/** Ningún permiso levanta estas reglas. */
function reglaCalculo(lector: LectorObra, cambios: Cambios): void {
  const conCierres = hayCierres(lector);
  for (const { antes, despues } of cambios) {
    if (!antes || !despues) continue;
    if (conCierres && versionDe(antes) !== versionDe(despues))
      throw rechazoContrato(
        "La obra tiene períodos cerrados: la versión de cálculo no se cambia a mano. Los cierres conservan importes calculados con la versión anterior y mezclar reglas dejaría meses sin reajustar o retenciones incoherentes. Use «Migrar a la versión 2…» en Proyecto: corre los índices al mes de pago, conserva los cierres y guarda un respaldo.",
      );
    if (conCierres && tasa(antes.detraccion) !== tasa(despues.detraccion))
      throw rechazoContrato(MSG_DETRACCION[versionDe(antes)]);
    const pasaASumaAlzada =
      texto(antes.sistema) !== "Suma alzada" && texto(despues.sistema) === "Suma alzada";
    if (pasaASumaAlzada && lector.listar("modificaciones").some(esMayorMetradoAprobado))
      throw rechazoContrato(
        "La obra tiene mayores metrados aprobados: no se cambia a suma alzada. Revise esas modificaciones primero.",
        "regla_contrato",
      );
  }
}

/** Todas las reglas de los cierres; la primera que no admite el cambio lo detiene. */
export function verificarReglasCierre(
  lector: LectorObra,
  tabla: string,
  cambios: Cambios,
  permisos: PermisosRegla = SIN_PERMISOS,
  opciones: OpcionesReglas = {},
): void {
  reglasContractuales(lector, tabla, cambios, permisos, opciones);
  reglasPeriodos(lector, tabla, cambios, permisos);
  reglasDocumentosAprobados(lector, tabla, cambios, permisos);
  if (tabla === "subpresupuestos") reglasSubpresupuestos(lector, cambios, permisos);
  reglasGeneralesCierres(lector, tabla, cambios, permisos);
}

/** Por qué no se admite el cambio, o null. `notas` son las filas del registro escritas con él: pueden autorizarlo. */
export function rechazoDeCierre(
  lector: LectorObra,
  cambio: CambioFila,
  notas: readonly Nota[] = [],
): string | null {
  if (notas.some(({ accion }) => accion === ACCION_MIGRACION_V2)) return null;
  try {
    const autorizan = lasQueAutorizan(notas, lector.listar("registro"));
    verificarReglasCierre(lector, cambio.tbl, [cambio], permisosDelRegistro(autorizan));
    return null;
  } catch (error) {
    if (error instanceof ErrorReglaCierre) return error.message;
    throw error;
  }
}
