// Los libros XLSX que se exportan: quién arma las hojas de cada uno.
import type { ResultadoMotor } from "@marevia/engine/tipos";
import { hoyGestion } from "../../../common/hora-local";
import { membreteDocumento } from "../../../common/membrete";
import { sesionDeFilas } from "../../db/lectura";
import { leerGestion } from "../../gestion/servicio";
import { proyectoDe } from "../../servicios/filas";
import type { TipoLibro } from "../claves";
import { hojasAdquisicion } from "./adquisicion";
import { libroAmpliaciones } from "./ampliaciones";
import { hojasApu } from "./apu";
import { hojaCalendario } from "./calendario";
import { libroCaov } from "./caov";
import type { CtxLibro, DatosLibro } from "./contexto";
import { hojasCierres, hojasLiquidacion } from "./control";
import { libroCotizaciones } from "./cotizaciones";
import { Libro } from "./documento";
import { bytesDelLibro } from "./escritura";
import { libroExpedienteAdicional } from "./expediente-adicional";
import { hojasGarantias } from "./garantias";
import { hojaGastosGenerales } from "./gastos";
import { fijarIdentidadLibro } from "./identidad";
import { hojaKardex } from "./kardex";
import { hojasLiquidacionContrato } from "./liquidacion-contrato";
import { hojasMayores } from "./mayores";
import { hojasMetradoFinal } from "./metrado-final";
import { libroMetrados } from "./metrados";
import { libroPlantilla } from "./metrados-plantilla";
import { libroOferta } from "./oferta";
import { hojasPenalidades } from "./penalidades";
import { libroPolinomica } from "./polinomica";
import { libroPresupuesto } from "./presupuesto";
import { hojasRegistro } from "./registro";
import { hojaInsumos } from "./relaciones";
import { hojasRevision } from "./revision";
import { hojaValorizacion } from "./valorizacion";

const CONSTRUCTORES: Readonly<Record<TipoLibro, (c: CtxLibro) => unknown>> = {
  presupuesto: c => libroPresupuesto(c.libro, c.lectura, c.resultado(), c.ident, c.tipos),
  apu: hojasApu,
  insumos: hojaInsumos,
  metrados: libroMetrados,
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

  plantilla_metrados: c => libroPlantilla(c.libro),
  caov: libroCaov,
  adquisicion: hojasAdquisicion,
  garantias: hojasGarantias,
  penalidades: hojasPenalidades,
  ampliaciones: c => libroAmpliaciones(c),
  mayores: c => hojasMayores(c.libro, c.lectura, c.resultado(), c.ident, hoyGestion()),
  metrado_final: hojasMetradoFinal,
  liquidacion_contrato: c => hojasLiquidacionContrato(c, hoyGestion()),
  expediente_adicional: libroExpedienteAdicional,
  kardex: c => hojaKardex(c.libro, leerGestion(c.sesion!), c.ident, proyectoDe(c.lectura)),
};

/** Las hojas leen la obra antes de la primera espera: todas la ven igual. */
export async function libroXlsx(vista: TipoLibro, r: ResultadoMotor, datos: DatosLibro): Promise<Uint8Array> {
  const { sesion, filasTabla, ident, np, tipos, metrados, opciones = {}, hoy = "" } = datos;
  const lectura = sesion ?? sesionDeFilas(filasTabla);
  const libro = new Libro();
  const { ocultarMarcaSoftware } = datos;
  fijarIdentidadLibro(libro, {
    ...datos,
    membrete: datos.membrete || membreteDocumento(proyectoDe(lectura), { ocultarMarcaSoftware }),
  });
  await CONSTRUCTORES[vista]({
    ...{ libro, lectura, sesion, ident, np, tipos, metrados, opciones, hoy },
    resultado: () => r,
  });
  return bytesDelLibro(libro);
}
