// Quién arma cada informe. El título, la hoja, las firmas y la identificación están en `claves`.
import { liquidacionPresentada } from "../engine/revision";
import { leerGestion } from "../gestion/servicio";
import { texto } from "../servicios/filas";
import { panelValorizacion } from "./anexo-fotos";
import type { ClaveCuerpo } from "./claves";
import type { Constructor, CtxReporte, Cuerpo } from "./contexto";
import { pdfAdelantos } from "./informes/adelantos";
import { pdfAdquisicion } from "./informes/adquisicion";
import { pdfBalanceMateriales, pdfKardex } from "./informes/almacen";
import { cuerpoAmpliacion } from "./informes/ampliacion";
import { cuerpoCalendario } from "./informes/calendario";
import { pdfCalidad } from "./informes/calidad";
import { pdfCaov } from "./informes/caov";
import { cuerpoCierre } from "./informes/cierre";
import { pdfActaConstatacion } from "./informes/constatacion";
import { pdfCotizaciones } from "./informes/cotizaciones";
import { cuerpoCuaderno } from "./informes/cuaderno";
import { pdfEquiposHm } from "./informes/equipos-hm";
import { pdfExpedienteAdicional } from "./informes/expediente-adicional";
import { cuerpoExpedienteCostos } from "./informes/expediente-costos";
import { cuerpoFichas } from "./informes/fichas";
import { formatosLiquidacion, htmlFormatos } from "./informes/formatos-liquidacion";
import { pdfGarantias } from "./informes/garantias";
import { pdfGastosGenerales } from "./informes/gastos";
import { indicadoresContractuales } from "./informes/indicadores-contractuales";
import { pdf08a, pdf12b, pdfInfobras } from "./informes/infobras";
import { informe } from "./informes/informe";
import { pdfInformeSupervisor } from "./informes/informe-supervisor";
import { cuerpoInsumos } from "./informes/insumos";
import { liquidacion, resultadoInterno } from "./informes/liquidacion";
import { pdfComparativoLiquidacion, pdfLiquidacionContrato } from "./informes/liquidacion-contrato";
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
import { pdfActaRecepcion, pdfMetradoFinal } from "./informes/recepcion";
import { pdfRegistro } from "./informes/registro";
import { pdfRevision } from "./informes/revision";
import { pdfSustentoAvances, pdfSustentoModif } from "./informes/sustentos";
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
  balance_materiales: c => pdfBalanceMateriales(c.sesion, c.resultado(), leerGestion(c.sesion)),
  kardex: c => pdfKardex(leerGestion(c.sesion), c.moneda),
  garantias: c => pdfGarantias(c.sesion, c.resultado(), c.hoy),
  adelantos: c => pdfAdelantos(c.sesion, c.resultado(), c.hoy),
  penalidades: c => pdfPenalidades(c.sesion, c.resultado()),
  ampliacion: cuerpoAmpliacion,
  mgg: c => delDocumento(c, doc => pdfMgg(c.sesion, c.resultado(), c.hoy, doc)),
  val_mayores: c => delDocumento(c, doc => pdfValorizacionMayores(c.sesion, c.resultado(), c.hoy, doc)),
  val_intereses: pdfValorizacionIntereses,
  val_bloque: htmlValorizacionBloque,
  panel_fotos: panelValorizacion,
  seace: cuerpoSeace,
  informe_supervisor: pdfInformeSupervisor,
  calidad: c => pdfCalidad(c.sesion, c.resultado()),
  infobras: pdfInfobras,
  f12b: pdf12b,
  f08a: pdf08a,
  sustento_avances: pdfSustentoAvances,
  sustento_modif: pdfSustentoModif,
  expediente_adicional: pdfExpedienteAdicional,
  acta_recepcion: c => pdfActaRecepcion(c.sesion, c.resultado()),
  metrado_final: c => pdfMetradoFinal(c.sesion, c.resultado()),
  liquidacion_contrato: c =>
    apaisado(
      pdfLiquidacionContrato(c.sesion, c.resultado(), c.hoy) +
        htmlFormatos(formatosLiquidacion(c.sesion, c.resultado(), c.hoy)),
    ),
  acta_constatacion: c => pdfActaConstatacion(c.sesion, c.resultado()),
  liquidacion_comparativo: c => apaisado(pdfComparativoLiquidacion(c.sesion, c.resultado(), c.hoy)),
};
