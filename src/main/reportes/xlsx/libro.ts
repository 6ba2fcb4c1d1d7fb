// Los libros XLSX que se exportan: quién arma las hojas de cada uno.
import type { ResultadoMotor } from "@marevia/engine/tipos";
import { membreteDocumento } from "../../../common/membrete";
import { pendiente } from "../../../common/pendiente";
import { sesionDeFilas } from "../../db/lectura";
import { proyectoDe } from "../../servicios/filas";
import type { TipoLibro } from "../claves";
import { hojasApu } from "./apu";
import { hojaCalendario } from "./calendario";
import type { CtxLibro, DatosLibro } from "./contexto";
import { hojasCierres, hojasLiquidacion } from "./control";
import { libroCotizaciones } from "./cotizaciones";
import { Libro } from "./documento";
import { bytesDelLibro } from "./escritura";
import { hojaGastosGenerales } from "./gastos";
import { fijarIdentidadLibro } from "./identidad";
import { libroOferta } from "./oferta";
import { libroPolinomica } from "./polinomica";
import { libroPresupuesto } from "./presupuesto";
import { hojasRegistro } from "./registro";
import { hojaInsumos, hojaMetrados } from "./relaciones";
import { hojasRevision } from "./revision";
import { hojaValorizacion } from "./valorizacion";

const CONSTRUCTORES: Readonly<Record<TipoLibro, (c: CtxLibro) => unknown>> = {
  presupuesto: c => libroPresupuesto(c.libro, c.lectura, c.resultado(), c.ident, c.tipos),
  apu: hojasApu,
  insumos: hojaInsumos,
  metrados: hojaMetrados,
  gastos: c => hojaGastosGenerales(c.libro, c.lectura, c.resultado(), c.ident),
  polinomica: c => libroPolinomica(c.libro, c.lectura, c.resultado(), c.ident),
  oferta: c => libroOferta(c.libro, c.lectura, c.resultado(), c.ident, c.tipos),
  cotizaciones: c => libroCotizaciones(c.libro, c.lectura, c.resultado(), c.ident),

  valorizacion: hojaValorizacion,
  calendario: hojaCalendario,
  cierres: hojasCierres,
  liquidacion: hojasLiquidacion,

  registro: hojasRegistro,
  revision: hojasRevision,

  plantilla_metrados: pendiente("libro plantilla_metrados"),
  caov: pendiente("libro caov"),
  adquisicion: pendiente("libro adquisicion"),
  garantias: pendiente("libro garantias"),
  penalidades: pendiente("libro penalidades"),
  ampliaciones: pendiente("libro ampliaciones"),
  mayores: pendiente("libro mayores"),
  metrado_final: pendiente("libro metrado_final"),
  liquidacion_contrato: pendiente("libro liquidacion_contrato"),
  expediente_adicional: pendiente("libro expediente_adicional"),
  kardex: pendiente("libro kardex"),
};

/** Las hojas leen la obra antes de la primera espera: todas la ven igual. */
export async function libroXlsx(vista: TipoLibro, r: ResultadoMotor, datos: DatosLibro): Promise<Uint8Array> {
  const { sesion, filasTabla, ident, np, tipos, opciones = {}, hoy = "" } = datos;
  const lectura = sesion ?? sesionDeFilas(filasTabla);
  const libro = new Libro();
  const { ocultarMarcaSoftware } = datos;
  fijarIdentidadLibro(libro, {
    ...datos,
    membrete: datos.membrete || membreteDocumento(proyectoDe(lectura), { ocultarMarcaSoftware }),
  });
  await CONSTRUCTORES[vista]({
    ...{ libro, lectura, sesion, ident, np, tipos, opciones, hoy },
    resultado: () => r,
  });
  return bytesDelLibro(libro);
}
