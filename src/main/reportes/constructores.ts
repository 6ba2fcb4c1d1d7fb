// Quién arma cada informe. El título, la hoja, las firmas y la identificación están en `claves`.
import { pendiente } from "../../common/pendiente";
import { liquidacionPresentada } from "../engine/revision";
import { texto } from "../servicios/filas";
import type { ClaveCuerpo } from "./claves";
import type { Constructor, CtxReporte, Cuerpo } from "./contexto";
import { pdfAdelantos } from "./informes/adelantos";
import { pdfAdquisicion } from "./informes/adquisicion";
import { cuerpoAmpliacion } from "./informes/ampliacion";
import { cuerpoCalendario } from "./informes/calendario";
import { pdfCaov } from "./informes/caov";
import { cuerpoCierre } from "./informes/cierre";
import { pdfCotizaciones } from "./informes/cotizaciones";
import { cuerpoCuaderno } from "./informes/cuaderno";
import { pdfEquiposHm } from "./informes/equipos-hm";
import { cuerpoExpedienteCostos } from "./informes/expediente-costos";
import { cuerpoFichas } from "./informes/fichas";
import { pdfGarantias } from "./informes/garantias";
import { pdfGastosGenerales } from "./informes/gastos";
import { indicadoresContractuales } from "./informes/indicadores-contractuales";
import { pdf08a, pdf12b, pdfInfobras } from "./informes/infobras";
import { informe } from "./informes/informe";
import { pdfInformeSupervisor } from "./informes/informe-supervisor";
import { cuerpoInsumos } from "./informes/insumos";
import { liquidacion, resultadoInterno } from "./informes/liquidacion";
import { pdfManoObra } from "./informes/mano-obra";
import { cuerpoMetrados } from "./informes/metrados";
import { pdfMgg } from "./informes/mgg";
import { pdfPenalidades } from "./informes/penalidades";
import { pdfPolinomica } from "./informes/polinomica";
import { cuerpoPresupuesto } from "./informes/presupuesto";
import { cuerpoReajuste } from "./informes/reajuste";
import { htmlDeducciones, modeloDeducciones } from "./informes/reajuste-deducciones";
import { htmlReajusteDiferido } from "./informes/reajuste-diferido";
import { htmlRegularizaciones } from "./informes/reajuste-regularizaciones";
import { pdfRegistro } from "./informes/registro";
import { pdfRevision } from "./informes/revision";
import { htmlValorizacionBloque } from "./informes/val-bloque";
import { pdfValorizacionIntereses } from "./informes/val-intereses";
import { pdfValorizacionMayores } from "./informes/val-mayores";
import { cuerpoValorizacion } from "./informes/valorizacion";
import { cuerpoSeace } from "./seace";

const apaisado = (cuerpo: string): Cuerpo => ({ cuerpo, horizontal: true });

/** De un solo documento, que va en el subtítulo, o de todos. */
function delDocumento({ opciones }: CtxReporte, armar: (doc: string) => string): Cuerpo {
  const doc = texto(opciones.doc);
  return { cuerpo: armar(doc), subtitulo: doc };
}

export const CONSTRUCTORES: Readonly<Record<ClaveCuerpo, Constructor>> = {
  presupuesto: cuerpoPresupuesto,
  fichas: cuerpoFichas,
  insumos: cuerpoInsumos,
  polinomica: c => pdfPolinomica(c.sesion, c.resultado()),
  metrados: cuerpoMetrados,
  gastos: c => pdfGastosGenerales(c.sesion, c.resultado()),
  cotizaciones: c => pdfCotizaciones(c.sesion, c.resultado()),
  mano_obra: c => pdfManoObra(c.sesion),
  equipos_hm: c => pdfEquiposHm(c.sesion),
  expediente_costos: cuerpoExpedienteCostos,

  calendario: cuerpoCalendario,
  valorizacion: cuerpoValorizacion,
  reajuste: cuerpoReajuste,
  reajuste_deducciones: c =>
    apaisado(htmlDeducciones(modeloDeducciones(c.sesion, c.resultado(), c.np), c.proyecto)),
  reajuste_regularizaciones: c => apaisado(htmlRegularizaciones(c.sesion, c.resultado())),
  reajuste_diferido: c => apaisado(htmlReajusteDiferido(c.sesion, c.resultado())),
  cierre: cuerpoCierre,
  liquidacion: c => liquidacion({ liquidacion: liquidacionPresentada(c.resultado()) }, c.moneda),
  resultado_interno: c => resultadoInterno({ liquidacion: liquidacionPresentada(c.resultado()) }, c.moneda),
  informe: c => informe(c.resultado(), indicadoresContractuales(c.sesion, c.resultado(), c.hoy)),
  cuaderno: cuerpoCuaderno,
  revision: c => pdfRevision(c.sesion, c.resultado(), c.hoy),
  registro: c => pdfRegistro(c.sesion, c.opciones),

  caov: c => pdfCaov(c.sesion, c.resultado(), c.np),
  adquisicion: c => pdfAdquisicion(c.sesion, c.resultado(), c.np),
  balance_materiales: pendiente("informe balance_materiales"),
  kardex: pendiente("informe kardex"),
  garantias: c => pdfGarantias(c.sesion, c.resultado(), c.hoy),
  adelantos: c => pdfAdelantos(c.sesion, c.resultado(), c.hoy),
  penalidades: c => pdfPenalidades(c.sesion, c.resultado()),
  ampliacion: cuerpoAmpliacion,
  mgg: c => delDocumento(c, doc => pdfMgg(c.sesion, c.resultado(), c.hoy, doc)),
  val_mayores: c => delDocumento(c, doc => pdfValorizacionMayores(c.sesion, c.resultado(), c.hoy, doc)),
  val_intereses: pdfValorizacionIntereses,
  val_bloque: htmlValorizacionBloque,
  seace: cuerpoSeace,
  informe_supervisor: pdfInformeSupervisor,
  calidad: pendiente("informe calidad"),
  infobras: pdfInfobras,
  f12b: pdf12b,
  f08a: pdf08a,
  sustento_avances: pendiente("informe sustento_avances"),
  sustento_modif: pendiente("informe sustento_modif"),
  expediente_adicional: pendiente("informe expediente_adicional"),
  acta_recepcion: pendiente("informe acta_recepcion"),
  metrado_final: pendiente("informe metrado_final"),
  liquidacion_contrato: pendiente("informe liquidacion_contrato"),
  acta_constatacion: pendiente("informe acta_constatacion"),
  liquidacion_comparativo: pendiente("informe liquidacion_comparativo"),
};
