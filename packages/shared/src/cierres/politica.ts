// Cómo protege un período cerrado a cada tabla, y la regla de las que no tienen una propia.

import { numero, texto, vacio } from "../base/leer";
import { memorizar } from "../base/memorizar";
import type { CambioFila, FilaObra, LectorObra, PermisosRegla } from "../base/tipos";
import { isTableName, TABLES } from "../catalogo";
import { fueUsado } from "./bases";
import { periodoDeFecha } from "./calendario";
import { camposCambiados, enteroDe } from "./comparar";
import { siCompleta } from "./completas";

export { mesAaaamm, periodoDeFecha, periodosDelPlazo } from "./calendario";

type TipoRechazo = "contrato" | "periodo";
type MotivoRechazo = "periodo_cerrado" | "regla_contrato";

/** Una regla no admite el cambio; el mensaje es la frase que ve el usuario. */
export class ErrorReglaCierre extends Error {
  override name = "ErrorReglaCierre";
  constructor(
    mensaje: string,
    readonly tipo: TipoRechazo,
    readonly motivo: MotivoRechazo = "periodo_cerrado",
    /** El campo de la fila con el que sí se admitiría. */
    readonly falta?: string,
  ) {
    super(mensaje);
  }
}
/** Con esto terminan los rechazos que protegen lo valorizado. */
export const CIERRES_CONSERVADOS = "Los cierres conservan sus importes.";
export const rechazoPeriodo = (mensaje: string, falta?: string) =>
  new ErrorReglaCierre(mensaje, "periodo", "periodo_cerrado", falta);
export const rechazoContrato = (mensaje: string, motivo?: MotivoRechazo) =>
  new ErrorReglaCierre(mensaje, "contrato", motivo);

const nunca = () => false;
export const SIN_PERMISOS: PermisosRegla = { para: nunca, formula: nunca, indices: nunca };

/** Los períodos de una fila; null es uno que no se puede leer. */
type PeriodosDeFila = (fila: FilaObra, lector: LectorObra) => readonly (number | null)[];

interface ReglaGeneral {
  nombre: string;
  libres: ReadonlySet<string>;
  mensaje?: (per: number) => string;
  /** Solo la fila que ya existía se ata a su período. */
  soloExistentes?: true;
  /** Vacíos también dicen algo: no se completan. */
  conVacio?: ReadonlySet<string>;
  /** Si los importes de un cierre que no guardó lo que usó ya se explican sin la fila. */
  sobra?: (fila: FilaObra, lector: LectorObra) => boolean;
  periodos: PeriodosDeFila;
}

const CENTIMO = 0.005;

/** Las demás penalidades del mes suman justo lo que descontó su cierre: esta se registró después. */
function sobraEnElCierre(fila: FilaObra, lector: LectorObra): boolean {
  const delMes = (f: FilaObra) => enteroDe(f.per) === enteroDe(fila.per);
  const descontado = numero(lector.listar("cierres").find(delMes)?.peno);
  const otras = lector
    .listar("penalidades")
    .filter(p => p.id !== fila.id && delMes(p) && texto(p.momento) !== "Liquidación")
    .reduce((suma, p) => suma + (numero(p.monto) ?? 0), 0);
  return descontado !== null && Math.abs(otras - descontado) < CENTIMO;
}

const mensajePenalidad = (per: number) =>
  `La penalidad es del período ${per}, que está cerrado: entró en su valorización (la descontó o quedó pendiente para la liquidación) y no cambia de monto ni de período, ni se quita. Registre otra penalidad en un período abierto o en la liquidación; para anularla con su documento, use «Cambios contractuales…» en Proyecto (queda en el Registro).`;

/** Las atadas a un período que no tienen una regla propia. */
const GENERALES: Readonly<Record<string, ReglaGeneral>> = {
  penalidades: {
    nombre: "la penalidad",
    libres: new Set(["supuesto", "doc", "asiento", "aprob_por", "aprob_rol", "ord"]),
    mensaje: mensajePenalidad,
    soloExistentes: true,
    conVacio: new Set(["momento"]),
    sobra: sobraEnElCierre,
    periodos: f => (texto(f.momento) === "Liquidación" || vacio(f.per) ? [] : [enteroDe(f.per)]),
  },
  adelantos: {
    nombre: "el adelanto para materiales",
    // El monomio y su índice tienen la suya: cuentan desde que se amortiza.
    libres: new Set(["numero", "garantia", "sust", "asiento", "ord", "mono", "iam"]),
    periodos: (f, lector) =>
      texto(f.tipo) === "Materiales" ? [periodoDeFecha(proyectoDe(lector)?.inicio, f.fecha)] : [],
  },
  regularizaciones: {
    nombre: "la regularización",
    libres: new Set(["doc", "fecha", "ord"]),
    periodos: f => (vacio(f.cobro) ? [] : [enteroDe(f.cobro)]),
  },
};

/** Si lo que cambia en la tabla puede cambiar un cierre. */
export const alimentaElCierre = (tabla: string): boolean =>
  tabla !== "registro" && !(isTableName(tabla) && TABLES[tabla].cierre === "libre");

export const proyectoDe = (lector: LectorObra): FilaObra | null => lector.obtener("proyecto", "proyecto");

export type Periodos = ReadonlySet<number>;
const periodosDe = (filas: readonly FilaObra[]): Periodos =>
  new Set(filas.map(f => enteroDe(f.per)).filter(per => per !== null && per > 0) as number[]);
export const conFilaDeCierre = memorizar(periodosDe);
export const enEstadoCerrado = memorizar(filas =>
  periodosDe(filas.filter(f => texto(f.estado) === "Cerrado")),
);

/** Todo período con fila de cierre, en cualquier estado. */
export const periodosConCierre = (lector: LectorObra): Periodos => conFilaDeCierre(lector.listar("cierres"));
/** Solo los que están en estado «Cerrado». */
export const periodosEnCerrado = (lector: LectorObra): Periodos => enEstadoCerrado(lector.listar("cierres"));
export const ultimoDe = (periodos: Periodos): number => Math.max(0, ...periodos);

/** El período de la fila que cambia, si está entre esos. */
export const periodoCerrado = ({ antes, despues }: CambioFila, cerrados: Periodos): number | undefined =>
  [antes, despues].map(f => enteroDe(f?.per) ?? 0).find(per => cerrados.has(per));

export const hayCierres = (lector: LectorObra): boolean =>
  lector.listar("cierres").some(f => texto(f.estado) === "Cerrado");

const SOLO_ORDEN = new Set(["ord"]);

/** Las tablas atadas a un período que no tienen una regla propia. */
export function reglasGeneralesCierres(
  lector: LectorObra,
  tabla: string,
  cambios: readonly CambioFila[],
  permisos: PermisosRegla = SIN_PERMISOS,
): void {
  const regla = Object.hasOwn(GENERALES, tabla) ? GENERALES[tabla] : undefined;
  if (!cambios.length || (isTableName(tabla) && !regla)) return;
  const cerrados = periodosEnCerrado(lector);
  if (!cerrados.size || permisos.para(tabla)) return;
  if (regla) for (const cambio of cambios) examinar(lector, tabla, regla, cambio, cerrados);
  else if (cambios.some(c => camposCambiados(c, SOLO_ORDEN).length > 0))
    throw rechazoPeriodo(
      `Hay períodos cerrados y la tabla ${tabla} no está clasificada en las reglas de los períodos cerrados: no se modifica hasta que Marevia se actualice. Si un documento lo ordena, use «Cambios contractuales…» en Proyecto.`,
    );
}

export const mensajePeriodo = (per: number, nombre: string): string =>
  `El período ${per} está cerrado: ${nombre} de ese período no se agrega, cambia ni borra (los cierres conservan lo que se valorizó). Registre la corrección en un período abierto o en la liquidación; si un documento la ordena, use «Cambios contractuales…» en Proyecto (queda en el Registro).`;

function examinar(
  lector: LectorObra,
  tabla: string,
  regla: ReglaGeneral,
  cambio: CambioFila,
  cerrados: Periodos,
): void {
  const [antes, despues] = [siCompleta(tabla, cambio.antes), siCompleta(tabla, cambio.despues)];
  const cerradoDe = (fila: FilaObra | null): number | undefined =>
    (fila ? regla.periodos(fila, lector) : [])
      .map(per => per ?? ultimoDe(cerrados))
      .find(per => cerrados.has(per));

  if (regla.soloExistentes && !antes && vacio(despues?.doc)) {
    const per = cerradoDe(despues);
    if (per !== undefined)
      throw rechazoPeriodo(
        `La penalidad es del período ${per}, que está cerrado: se registra con su documento (la notificación de la entidad) y se descuenta en una valorización posterior o en la liquidación (RLGCP 119.3). Complete «Documento».`,
        "doc",
      );
  }
  const campos = camposCambiados({ antes, despues }, regla.libres);
  if (!campos.length) return;
  const deAntes = cerradoDe(antes);
  const entroEnElCierre = (campo: string): boolean => {
    const conVacio = regla.conVacio?.has(campo);
    const usado = fueUsado(lector, tabla, cambio.id, { campo: conVacio ? "" : campo, per: deAntes });
    return usado ?? ((conVacio || !vacio(antes?.[campo])) && !(antes && regla.sobra?.(antes, lector)));
  };
  const aDonde = regla.soloExistentes ? undefined : cerradoDe(despues);
  const protegida = deAntes !== undefined && campos.some(entroEnElCierre);
  const per = protegida ? deAntes : aDonde === deAntes ? undefined : aDonde;
  if (per === undefined) return;
  throw rechazoPeriodo(regla.mensaje?.(per) ?? mensajePeriodo(per, regla.nombre));
}
