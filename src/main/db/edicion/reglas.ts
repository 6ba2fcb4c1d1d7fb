// La puerta por la que pasa toda edición de la obra, dentro de su transacción.

import type { CambioFila, FilaObra, LectorObra, PermisosRegla } from "@marevia/shared/base/tipos";
import { diaDe } from "@marevia/shared/cierres/calendario";
import { camposCambiados } from "@marevia/shared/cierres/comparar";
import { reglasDocumentosAprobados } from "@marevia/shared/cierres/documentos";
import { reglasPeriodos } from "@marevia/shared/cierres/periodos";
import { periodoDeFecha, periodosConCierre, reglasGeneralesCierres } from "@marevia/shared/cierres/politica";
import { reglasSubpresupuestos } from "@marevia/shared/cierres/subpresupuestos";
import { ErrorPeriodoCerrado } from "../filas/errores";
import type { ObraDb } from "../filas/obra-db";
import { type GanchosPuerta, ganchosPuerta } from "./ganchos";
import { conErrorLocal, lectorDe, permisosDe, verificarReglasContractuales, verificarRol } from "./permisos";
import { anotarCambiosProtegidos } from "./registro";

type Cambios = readonly CambioFila[];

interface Edicion {
  db: ObraDb;
  lector: LectorObra;
  tabla: string;
  cambios: Cambios;
  permisos: PermisosRegla;
  deshacer: boolean;
  cualquiera: boolean;
  externas: GanchosPuerta;
}

interface Paso {
  /** Sin ellas, todas: la regla reconoce las suyas. */
  tablas?: readonly string[];
  verificar(edicion: Edicion): unknown;
}

type ReglaCompartida = (lector: LectorObra, tabla: string, cambios: Cambios, permisos: PermisosRegla) => void;
const compartida = (regla: ReglaCompartida, tablas?: readonly string[]): Paso => ({
  tablas,
  verificar: e =>
    conErrorLocal(
      () => regla(e.lector, e.tabla, e.cambios, e.permisos),
      (mensaje, falta) => new ErrorPeriodoCerrado(mensaje, falta),
    ),
});

// En este orden: la primera regla que no admite el cambio detiene la edición y su mensaje es el que se ve.
const PASOS_BASE: readonly Paso[] = [
  { verificar: e => e.cualquiera || verificarRol(e.db, e.tabla, e.cambios) },
  { verificar: e => verificarReglasContractuales(e.db, e.tabla, e.cambios, e.permisos) },
  {
    tablas: ["avances", "modificaciones"],
    verificar: e => e.externas.verificarSustentos(e.db, e.tabla, e.cambios, e.deshacer),
  },
  { tablas: ["bitacora"], verificar: e => verificarFotosVinculadas(e.lector, e.cambios) },
];
const PASOS_CIERRES: readonly Paso[] = [
  compartida(reglasPeriodos),
  compartida(reglasDocumentosAprobados, ["modif_docs", "contrato", "modificaciones"]),
  {
    tablas: ["modif_docs", "contrato", "modificaciones", "avances"],
    verificar: e => e.externas.verificarAprobacionModificacion(e.db, e.tabla, e.cambios, e.deshacer),
  },
  compartida(
    (lector, _, cambios, permisos) => reglasSubpresupuestos(lector, cambios, permisos),
    ["subpresupuestos"],
  ),
  { tablas: ["mgg"], verificar: e => e.externas.verificarAprobacionIntervenida(e.db, e.tabla, e.cambios) },
  compartida(reglasGeneralesCierres),
];

interface OpcionesPuerta {
  permisos?: PermisosRegla;
  /** Al deshacer o rehacer: ese paso escribe su propia anotación en el registro. */
  deshacer?: boolean;
  /** Si lo admite la obra, sea cual sea el rol de quien pregunta. */
  cualquiera?: boolean;
}

/** Volver a escribir lo que había, como al pegar encima, no es un cambio. */
const cambia = (cambio: CambioFila): boolean =>
  !cambio.antes || !cambio.despues || camposCambiados(cambio).length > 0;

function recorrer(pasos: readonly Paso[], edicion: Omit<Edicion, "lector" | "externas">): void {
  const cambios = edicion.cambios.filter(cambia);
  if (!cambios.length) return;
  const completa = { ...edicion, cambios, lector: lectorDe(edicion.db), externas: ganchosPuerta() };
  for (const { tablas, verificar } of pasos)
    if (!tablas || tablas.includes(edicion.tabla)) verificar(completa);
}

/** La primera parte de la puerta: rol, contrato, planillas de sustento y fotos vinculadas. */
export function verificarPeriodosBase(
  db: ObraDb,
  tabla: string,
  cambios: Cambios,
  opciones: OpcionesPuerta = {},
  permisos: PermisosRegla = opciones.permisos ?? permisosDe(db),
): void {
  recorrer(PASOS_BASE, { deshacer: false, cualquiera: false, ...opciones, db, tabla, cambios, permisos });
}

export function verificarPeriodos(
  db: ObraDb,
  tabla: string,
  cambios: Cambios,
  { permisos = permisosDe(db), deshacer = false, cualquiera = false }: OpcionesPuerta = {},
): void {
  verificarPeriodosBase(db, tabla, cambios, { deshacer, cualquiera }, permisos);
  recorrer(PASOS_CIERRES, { db, tabla, cambios, permisos, deshacer, cualquiera });
  if (!deshacer) anotarCambiosProtegidos(db, tabla, cambios);
}

function verificarFotosVinculadas(lector: LectorObra, cambios: Cambios): void {
  const movidas = cambios.filter(c => c.antes && c.antes.fecha !== c.despues?.fecha).map(c => c.id);
  if (!movidas.length) return;
  const usos = lector.listar("galeria_uso").filter(u => u.documento === "bitacora");
  if (usos.some(u => movidas.includes(String(u.registro))))
    throw new ErrorPeriodoCerrado(
      "Este registro tiene fotos vinculadas. Conserve su fecha o quite primero los vínculos desde la Galería.",
    );
}

/** Los períodos con cierre, en cualquier estado. */
export const periodosCerrados = (db: ObraDb): ReadonlySet<number> => periodosConCierre(lectorDe(db));

export function avanceProtegido(
  db: ObraDb,
  fila: Pick<FilaObra, "fecha">,
  cerrados: ReadonlySet<number> = periodosCerrados(db),
): boolean {
  if (!cerrados.size) return false;
  const inicio = lectorDe(db).obtener("proyecto", "proyecto")?.inicio;
  return !diaDe(inicio) || cerrados.has(periodoDeFecha(inicio, fila.fecha) ?? 0);
}
