// Quién arma cada informe. El título, la hoja, las firmas y la identificación están en `claves`.
import { pendiente } from "../../common/pendiente";
import { liquidacionPresentada } from "../engine/revision";
import type { ClaveCuerpo } from "./claves";
import type { Constructor, Cuerpo } from "./contexto";
import { cuerpoCalendario } from "./informes/calendario";
import { cuerpoCierre } from "./informes/cierre";
import { pdfCotizaciones } from "./informes/cotizaciones";
import { cuerpoCuaderno } from "./informes/cuaderno";
import { pdfEquiposHm } from "./informes/equipos-hm";
import { cuerpoExpedienteCostos } from "./informes/expediente-costos";
import { cuerpoFichas } from "./informes/fichas";
import { pdfGastosGenerales } from "./informes/gastos";
import { informe } from "./informes/informe";
import { cuerpoInsumos } from "./informes/insumos";
import { liquidacion, resultadoInterno } from "./informes/liquidacion";
import { pdfManoObra } from "./informes/mano-obra";
import { pdfPolinomica } from "./informes/polinomica";
import { cuerpoPresupuesto } from "./informes/presupuesto";
import { cuerpoReajuste } from "./informes/reajuste";
import { htmlDeducciones, modeloDeducciones } from "./informes/reajuste-deducciones";
import { htmlReajusteDiferido } from "./informes/reajuste-diferido";
import { htmlRegularizaciones } from "./informes/reajuste-regularizaciones";
import { pdfRegistro } from "./informes/registro";
import { pdfRevision } from "./informes/revision";
import { cuerpoValorizacion } from "./informes/valorizacion";

const apaisado = (cuerpo: string): Cuerpo => ({ cuerpo, horizontal: true });

export const CONSTRUCTORES: Readonly<Record<ClaveCuerpo, Constructor>> = {
  presupuesto: cuerpoPresupuesto,
  fichas: cuerpoFichas,
  insumos: cuerpoInsumos,
  polinomica: c => pdfPolinomica(c.sesion, c.resultado()),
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
  informe: c => informe(c.resultado()),
  cuaderno: cuerpoCuaderno,
  revision: c => pdfRevision(c.sesion, c.resultado(), c.hoy),
  registro: c => pdfRegistro(c.sesion, c.opciones),

  caov: pendiente("informe caov"),
  adquisicion: pendiente("informe adquisicion"),
  balance_materiales: pendiente("informe balance_materiales"),
  kardex: pendiente("informe kardex"),
  metrados: pendiente("informe metrados"),
  garantias: pendiente("informe garantias"),
  adelantos: pendiente("informe adelantos"),
  penalidades: pendiente("informe penalidades"),
  ampliacion: pendiente("informe ampliacion"),
  mgg: pendiente("informe mgg"),
  val_mayores: pendiente("informe val_mayores"),
  val_intereses: pendiente("informe val_intereses"),
  val_bloque: pendiente("informe val_bloque"),
  seace: pendiente("informe seace"),
  informe_supervisor: pendiente("informe informe_supervisor"),
  calidad: pendiente("informe calidad"),
  infobras: pendiente("informe infobras"),
  f12b: pendiente("informe f12b"),
  f08a: pendiente("informe f08a"),
  sustento_avances: pendiente("informe sustento_avances"),
  sustento_modif: pendiente("informe sustento_modif"),
  expediente_adicional: pendiente("informe expediente_adicional"),
  acta_recepcion: pendiente("informe acta_recepcion"),
  metrado_final: pendiente("informe metrado_final"),
  liquidacion_contrato: pendiente("informe liquidacion_contrato"),
  acta_constatacion: pendiente("informe acta_constatacion"),
  liquidacion_comparativo: pendiente("informe liquidacion_comparativo"),
};
