// Lo que sustenta un documento de modificación: su presupuesto, su incidencia y quién lo aprueba.
import type { ResultadoMotor } from "@marevia/engine/tipos";
import { r2 } from "@marevia/shared/base/round";
import type { Fila } from "@marevia/shared/catalogo";
import type { ObraSesion } from "../../db/sesion";
import { clave, deCodigo, numero, type Proyecto, porId, proyectoDe, texto } from "../filas";
import { presupuestoPropio } from "../presupuesto/presupuesto-adicional-calculo";
import { soloPartidas } from "../presupuesto/presupuesto-adicional-estados";
import type { PartidaPropia, PresupuestoPropio } from "../presupuesto/presupuesto-adicional-tipos";
import { subpresupuestosPropios, TIPO_SUBP_ADICIONAL } from "../presupuesto/subpresupuestos-filas";
import { type IncidenciaContrato, incidenciaModificaciones } from "./incidencia";
import {
  type DocumentoModificacion,
  docDeFila,
  estaVigente,
  type RegistroDocumento,
  registroDe,
} from "./incidencia-documentos";
import { type NivelAprobacion, pctExactoDe, type TipoDocumento, tramoAprobacion } from "./incidencia-tramos";

interface Montos {
  cd: number | null;
  gg: number | null;
  ut: number | null;
  sub: number | null;
  igv: number | null;
  tot: number | null;
}

interface Incidencia extends NivelAprobacion {
  parcial: number | null;
  acumulada: number | null;
  /** Sin redondear. */
  acumuladaExacta: number | null;
}

export interface DatosExpedienteAdicional extends Montos, Incidencia {
  doc: string;
  tipo: TipoDocumento;
  regimen: string;
  /** Su fila en Documentos de modificación. */
  reg: RegistroDocumento | null;
  p: Proyecto;
  inc: IncidenciaContrato;
  /** Nulo mientras no esté en Modificaciones. */
  d: DocumentoModificacion | null;
  /** Su presupuesto propio, si lo tiene. */
  pp: PresupuestoPropio | null;
  ggFijos: number | null;
  ggVariables: number | null;
  /** Todavía no lo aprueban. */
  enTramite: boolean;
  /** Los que se anularon y el contrato vigente todavía lleva: sus filas siguen aprobadas. */
  anulados: readonly DocumentoModificacion[];
  /** Los deductivos vinculados a este adicional. */
  dvs: readonly DocumentoModificacion[];
  /** Un adicional que solo tiene el precio escrito en Contrato. */
  heredado: boolean;
}

/** «del adicional», «de la reducción». */
export const delDocumento = (tipo: TipoDocumento): string =>
  `${tipo === "Reducción" ? "de la" : "del"} ${tipo.toLowerCase()}`;

const SIN_INCIDENCIA: Incidencia = {
  ...{ parcial: null, acumulada: null, acumuladaExacta: null },
  ...{ tramo: "", aprobador: "", nivel: 0 },
};

export function datosExpedienteAdicional(
  sesion: ObraSesion,
  r: ResultadoMotor,
  pedido: string,
): DatosExpedienteAdicional | null {
  const inc = incidenciaModificaciones(sesion, r);
  const esEste = ({ doc }: { doc: string | null }) => clave(doc) === clave(pedido);
  const d = inc.docs.find(esEste) ?? null;
  const subp = subpresupuestosPropios(sesion).find(s => s.tipo === TIPO_SUBP_ADICIONAL && esEste(s));
  const pp = subp ? presupuestoPropio(sesion, r, subp.cod) : null;
  if (!d && !pp) return null;
  const doc = d?.doc ?? pp!.doc;
  const tipo = d?.tipo ?? "Adicional";
  const dvs = inc.docs.filter(x => x.tipo === "Deductivo vinculado" && clave(x.vinculado) === clave(doc));
  const reg = registroDe(sesion, doc, "primera");
  return {
    ...{ doc, tipo, regimen: inc.regimen, reg },
    ...{ p: proyectoDe(sesion) ?? {}, inc, d, pp, dvs },
    ...montosDe(d, pp),
    ...(d ? incidenciaDe(d) : siSeAprobara(inc, dvs, pp!.tot)),
    ggFijos: pp?.ggFijos ?? null,
    ggVariables: pp?.ggVariables ?? null,
    enTramite: d ? d.estado !== "Aprobado" && d.estado !== "Anulado" : texto(reg?.estado) !== "Anulado",
    anulados: inc.docs.filter(({ doc, estado }) => estado === "Anulado" && siguenAprobadas(sesion, doc)),
    heredado: !pp && tipo === "Adicional",
  };
}

const siguenAprobadas = ({ db }: ObraSesion, doc: string): boolean =>
  db
    .listado("modificaciones")
    .filter(fila => clave(docDeFila(fila)) === clave(doc))
    .every(({ estado }) => estado === "Aprobado");

function montosDe(d: DocumentoModificacion | null, pp: PresupuestoPropio | null): Montos {
  if (pp) {
    const { cd, gg, ut, sub, igv, tot } = pp;
    return { cd, gg, ut, sub, igv, tot };
  }
  const { cd, gg, ut, igv, total: tot } = d!;
  return { cd, gg, ut, sub: r2(cd + gg + ut), igv, tot };
}

const incidenciaDe = ({
  parcial,
  acumulada,
  acumuladaExacta,
  tramo,
  aprobador,
  nivel,
}: DocumentoModificacion): Incidencia => ({ parcial, acumulada, acumuladaExacta, tramo, aprobador, nivel });

/** Un presupuesto que aún no está en Modificaciones se suma a lo que ya rige, con sus deductivos. */
function siSeAprobara(
  { docs, mc, regimen, entrega }: IncidenciaContrato,
  dvs: readonly DocumentoModificacion[],
  tot: number | null,
): Incidencia {
  if (tot === null || mc === null || mc <= 0) return SIN_INCIDENCIA;
  const base = docs
    .filter(x => x.tipo !== "Reducción" && x.estado !== "Anulado" && (estaVigente(x) || dvs.includes(x)))
    .reduce((suma, { aporte }) => suma + aporte, 0);
  const acumulada = r2(((base + tot) / mc) * 100);
  const acumuladaExacta = pctExactoDe(base + tot, mc);
  return {
    ...{ parcial: r2((tot / mc) * 100), acumulada, acumuladaExacta },
    ...tramoAprobacion(acumuladaExacta ?? acumulada, regimen, entrega),
  };
}

/** Las partidas que el adicional agrega al contrato. */
export const partidasNuevas = (
  datos: Pick<DatosExpedienteAdicional, "pp"> | null,
): readonly PartidaPropia[] => soloPartidas(datos?.pp?.partidas ?? []);

/** El adicional que se abre cuando no se pide uno; vacío si la obra no tiene. */
export function primerAdicional(sesion: ObraSesion, r: ResultadoMotor): string {
  const propio = subpresupuestosPropios(sesion).find(({ tipo }) => tipo === TIPO_SUBP_ADICIONAL);
  const enModificaciones = () =>
    incidenciaModificaciones(sesion, r).docs.find(({ tipo }) => tipo === "Adicional")?.doc;
  return propio?.doc?.trim() || enModificaciones() || "";
}

type FilaPlanilla = Readonly<Fila<"metrados">>;
export interface FilaMedida extends Pick<FilaPlanilla, "veces" | "largo" | "ancho" | "alto" | "cdir"> {
  par: string | null;
  elem: string | null;
  metodo: string | null;
  metrado: number | null;
}

/** La planilla de una partida nueva, con el método y la cantidad que le da el cálculo. */
export function planillaNueva({ db }: ObraSesion, pp: PresupuestoPropio, cod: string): FilaMedida[] {
  const medidas = porId(pp.r?.metrados ?? []);
  const leidas = porId(pp.input?.metrados ?? []);
  return deCodigo<FilaPlanilla>(db.listado("metrados"), "par", cod).map(
    ({ id, par, elem, metodo, veces, largo, ancho, alto, cdir }) => ({
      ...{ par, elem, veces, largo, ancho, alto, cdir },
      metodo: texto(leidas.get(id)?.metodo) || metodo,
      metrado: numero(medidas.get(id)?.metrado),
    }),
  );
}
