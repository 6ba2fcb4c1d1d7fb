// Cómo protege un período cerrado a cada tabla, y la regla de las que no tienen una propia.
import type { NombreTabla } from "../catalogo";
import { numero, texto, vacio } from "../leer";
import { memorizar } from "../memorizar";
import type { CambioFila, FilaObra, LectorObra, PermisosRegla } from "../tipos";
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

type ClasePolitica = "contrato" | "periodo" | "operacion" | "libre";

/** Los períodos de una fila; null es uno que no se puede leer. */
type PeriodosDeFila = (fila: FilaObra, lector: LectorObra) => readonly (number | null)[];

interface PoliticaTabla {
  clase: ClasePolitica;
  nombre?: string;
  /** Tiene una regla propia: la general no la examina. */
  propia?: true;
  libres?: ReadonlySet<string>;
  mensaje?: (per: number) => string;
  /** Solo la fila que ya existía se ata a su período. */
  soloExistentes?: true;
  /** Vacíos también dicen algo: no se completan. */
  conVacio?: ReadonlySet<string>;
  /** Si los importes de un cierre que no guardó lo que usó ya se explican sin la fila. */
  sobra?: (fila: FilaObra, lector: LectorObra) => boolean;
  periodos?: PeriodosDeFila;
  motivo?: string;
  /** El cierre guarda lo que se paga con ella. */
  seGuarda?: true;
}

const CONTRATO: PoliticaTabla = { clase: "contrato", propia: true };
const PERIODO: PoliticaTabla = { clase: "periodo", propia: true };
const OPERACION: PoliticaTabla = { clase: "operacion" };
const libre = (motivo: string): PoliticaTabla => ({ clase: "libre", motivo });

const EXPEDIENTE = libre("Las valorizaciones salen del contrato, su fórmula y lo que guardó cada cierre.");
const LIQUIDACION = libre(
  "El cálculo de un período cerrado no lee la recepción, la liquidación ni las garantías.",
);
const DOCUMENTACION = libre("Documenta o comprueba; no cambia ningún importe.");
/** Con su valorización propia, que el cierre guarda como se presentó. */
const mayores = (motivo: string): PoliticaTabla => ({ ...libre(motivo), seGuarda: true });
const COMPROBANTES = mayores("Sustentan una valorización propia, no la del período.");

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

export const POLITICA_CIERRES: Readonly<Record<NombreTabla, PoliticaTabla>> = {
  proyecto: CONTRATO,
  contrato: CONTRATO,
  modificaciones: CONTRATO,
  modif_docs: CONTRATO,
  programa: CONTRATO,
  programa_version: CONTRATO,
  reajuste_monomio: CONTRATO,
  subpresupuestos: CONTRATO,
  iu: CONTRATO,

  avances: PERIODO,
  planilla_avance: PERIODO,
  costos: PERIODO,
  calendario_manual: PERIODO,
  reajuste_indice: PERIODO,
  reajuste_tipo: PERIODO,
  factores_inei: PERIODO,
  informe_residente: PERIODO,
  informe_foto: PERIODO,
  galeria_uso: PERIODO,
  penalidades: {
    clase: "periodo",
    nombre: "la penalidad",
    libres: new Set(["supuesto", "doc", "asiento", "aprob_por", "aprob_rol", "ord"]),
    mensaje: mensajePenalidad,
    soloExistentes: true,
    conVacio: new Set(["momento"]),
    sobra: sobraEnElCierre,
    periodos: f => (texto(f.momento) === "Liquidación" || vacio(f.per) ? [] : [enteroDe(f.per)]),
  },
  adelantos: {
    clase: "periodo",
    nombre: "el adelanto para materiales",
    // El monomio y su índice tienen la suya: cuentan desde que se amortiza.
    libres: new Set(["numero", "garantia", "sust", "asiento", "ord", "mono", "iam"]),
    periodos: (f, lector) =>
      texto(f.tipo) === "Materiales" ? [periodoDeFecha(proyectoDe(lector)?.inicio, f.fecha)] : [],
  },
  regularizaciones: {
    clase: "periodo",
    nombre: "la regularización",
    libres: new Set(["doc", "fecha", "ord"]),
    periodos: f => (vacio(f.cobro) ? [] : [enteroDe(f.cobro)]),
  },

  cierres: OPERACION,
  cierre_detalle: OPERACION,
  registro: OPERACION,

  recursos: EXPEDIENTE,
  partidas: EXPEDIENTE,
  apu: EXPEDIENTE,
  metrados: EXPEDIENTE,
  polinomica: EXPEDIENTE,
  polinomica_mono: EXPEDIENTE,
  gg_desagregado: EXPEDIENTE,
  ppto_conceptos: EXPEDIENTE,
  mo_categorias: EXPEDIENTE,
  mo_componentes: EXPEDIENTE,
  cotizaciones: EXPEDIENTE,
  apu_oferta: EXPEDIENTE,

  garantias: LIQUIDACION,
  garantia_renov: LIQUIDACION,
  adelanto_cam: LIQUIDACION,
  cuenta_mancomunada: LIQUIDACION,
  recepcion: LIQUIDACION,
  recepcion_obs: LIQUIDACION,
  metrado_final: LIQUIDACION,
  entregables: LIQUIDACION,
  liquidacion_tramite: LIQUIDACION,
  liq_conceptos: LIQUIDACION,
  liq_comparativo: LIQUIDACION,
  constatacion: LIQUIDACION,
  inventario_obra: LIQUIDACION,
  inv_componentes: LIQUIDACION,

  bitacora: DOCUMENTACION,
  galeria_foto: DOCUMENTACION,
  adjuntos: DOCUMENTACION,
  informe_ia: DOCUMENTACION,
  sup_revision: DOCUMENTACION,
  sup_informe: DOCUMENTACION,
  problematica: DOCUMENTACION,
  ensayos: DOCUMENTACION,

  planilla_modif: libre("La cantidad que se valoriza es la de Modificaciones, protegida con su documento."),
  ampliaciones: mayores("El cálculo usa el plazo vigente del proyecto, que cambia con su documento."),
  suspensiones: mayores("Mueven el término vigente y el atraso de hoy; el cierre conserva sus importes."),
  mgg: mayores("Los mayores gastos generales tienen su propia valorización."),
  mcd: mayores("Los mayores costos directos tienen su propia valorización."),
  mgg_comprobantes: COMPROBANTES,
  mcd_comprobantes: COMPROBANTES,
  cobros: libre("Un cobro es un hecho posterior al cierre."),
  val_estado: libre("Lleva las fechas y el estado del trámite, no los importes."),
};

const politicaDe = (tabla: string): PoliticaTabla | undefined =>
  Object.hasOwn(POLITICA_CIERRES, tabla) ? POLITICA_CIERRES[tabla as NombreTabla] : undefined;

/** Si lo que cambia en la tabla puede cambiar un cierre. */
export const alimentaElCierre = (tabla: string): boolean => {
  const politica = politicaDe(tabla);
  return tabla !== "registro" && (politica?.clase !== "libre" || !!politica.seGuarda);
};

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
  const politica = politicaDe(tabla);
  if (!cambios.length || (politica && (politica.clase !== "periodo" || politica.propia))) return;
  const cerrados = periodosEnCerrado(lector);
  if (!cerrados.size || permisos.para(tabla)) return;
  if (politica) for (const cambio of cambios) examinar(lector, tabla, politica, cambio, cerrados);
  else if (cambios.some(c => camposCambiados(c, SOLO_ORDEN).length > 0))
    throw rechazoPeriodo(
      `Hay períodos cerrados y la tabla ${tabla} no está clasificada en las reglas de los períodos cerrados: no se modifica hasta que Marevia se actualice. Si un documento lo ordena, use «Cambios contractuales…» en Proyecto.`,
    );
}

export const mensajePeriodo = (per: number, nombre: string | undefined): string =>
  `El período ${per} está cerrado: ${nombre} de ese período no se agrega, cambia ni borra (los cierres conservan lo que se valorizó). Registre la corrección en un período abierto o en la liquidación; si un documento la ordena, use «Cambios contractuales…» en Proyecto (queda en el Registro).`;

function examinar(
  lector: LectorObra,
  tabla: string,
  politica: PoliticaTabla,
  cambio: CambioFila,
  cerrados: Periodos,
): void {
  const [antes, despues] = [siCompleta(tabla, cambio.antes), siCompleta(tabla, cambio.despues)];
  const cerradoDe = (fila: FilaObra | null): number | undefined =>
    (fila && politica.periodos ? politica.periodos(fila, lector) : [])
      .map(per => per ?? ultimoDe(cerrados))
      .find(per => cerrados.has(per));

  if (politica.soloExistentes && !antes && vacio(despues?.doc)) {
    const per = cerradoDe(despues);
    if (per !== undefined)
      throw rechazoPeriodo(
        `La penalidad es del período ${per}, que está cerrado: se registra con su documento (la notificación de la entidad) y se descuenta en una valorización posterior o en la liquidación (RLGCP 119.3). Complete «Documento».`,
        "doc",
      );
  }
  const campos = camposCambiados({ antes, despues }, politica.libres);
  if (!campos.length) return;
  const deAntes = cerradoDe(antes);
  const entroEnElCierre = (campo: string): boolean => {
    const conVacio = politica.conVacio?.has(campo);
    const usado = fueUsado(lector, tabla, cambio.id, { campo: conVacio ? "" : campo, per: deAntes });
    return usado ?? ((conVacio || !vacio(antes?.[campo])) && !(antes && politica.sobra?.(antes, lector)));
  };
  const aDonde = politica.soloExistentes ? undefined : cerradoDe(despues);
  const protegida = deAntes !== undefined && campos.some(entroEnElCierre);
  const per = protegida ? deAntes : aDonde === deAntes ? undefined : aDonde;
  if (per === undefined) return;
  throw rechazoPeriodo(politica.mensaje?.(per) ?? mensajePeriodo(per, politica.nombre));
}
