// Los libros XLSX que se exportan: quién arma las hojas de cada uno.
import type { ResultadoMotor } from "@marevia/engine/tipos";
import { hoyGestion } from "@marevia/shared/texto/hora-local";
import { membreteDocumento } from "@marevia/shared/texto/membrete";
import { sesionDeFilas } from "../../db/filas/lectura";
import { proyectoDe } from "../../servicios/filas";
import { leerGestion } from "../../servicios/gestion/servicio";
import type { TipoLibro } from "../claves";
import { hojasLiquidacionContrato } from "./cierre/liquidacion-contrato";
import { hojasMetradoFinal } from "./cierre/metrado-final";
import type { CtxLibro, DatosLibro } from "./contexto";
import { hojasAdquisicion } from "./contrato/adquisicion";
import { libroAmpliaciones } from "./contrato/ampliaciones";
import { hojaCalendario } from "./contrato/calendario";
import { libroCaov } from "./contrato/caov";
import { libroExpedienteAdicional } from "./contrato/expediente-adicional";
import { hojasGarantias } from "./contrato/garantias";
import { hojasMayores } from "./contrato/mayores";
import { libroOferta } from "./contrato/oferta";
import { hojasPenalidades } from "./contrato/penalidades";
import { Libro } from "./documento";
import { hojasCierres, hojasLiquidacion } from "./ejecucion/control";
import { hojasRegistro } from "./ejecucion/registro";
import { hojasRevision } from "./ejecucion/revision";
import { hojaValorizacion } from "./ejecucion/valorizacion";
import { bytesDelLibro } from "./escritura";
import { hojaKardex } from "./gestion/kardex";
import { fijarIdentidadLibro } from "./identidad";
import { libroMetrados } from "./metrados/metrados";
import { libroPlantilla } from "./metrados/metrados-plantilla";
import { hojasApu } from "./presupuesto/apu";
import { libroCotizaciones } from "./presupuesto/cotizaciones";
import { hojaGastosGenerales } from "./presupuesto/gastos";
import { libroPolinomica } from "./presupuesto/polinomica";
import { libroPresupuesto } from "./presupuesto/presupuesto";
import { hojaInsumos } from "./relaciones";

/**
 * Record makes the compiler demand a builder for each TipoLibro. The builders receive the book in
 * c.libro and add their sheets to it; those listed by bare name take the whole context, and the
 * arrows unpack what the others need.
 */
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

  // The template takes the book alone, with its identity already set: no rows or results of the
  // work are passed in.
  plantilla_metrados: c => libroPlantilla(c.libro),
  caov: libroCaov,
  adquisicion: hojasAdquisicion,
  garantias: hojasGarantias,
  penalidades: hojasPenalidades,
  ampliaciones: c => libroAmpliaciones(c),
  // The date is asked for inside the arrow, when the book is built; taken outside, it would stay
  // fixed from the moment the module loaded.
  mayores: c => hojasMayores(c.libro, c.lectura, c.resultado(), c.ident, hoyGestion()),
  metrado_final: hojasMetradoFinal,
  liquidacion_contrato: c => hojasLiquidacionContrato(c, hoyGestion()),
  expediente_adicional: libroExpedienteAdicional,
  // This book needs datos.sesion: the assertion takes it for granted, and filasTabla alone leaves
  // it undefined.
  kardex: c => hojaKardex(c.libro, leerGestion(c.sesion!), c.ident, proyectoDe(c.lectura)),
};

/** Las hojas leen la obra antes de la primera espera: todas la ven igual. */
export async function libroXlsx(vista: TipoLibro, r: ResultadoMotor, datos: DatosLibro): Promise<Uint8Array> {
  const { sesion, filasTabla, ident, np, tipos, metrados, opciones = {}, hoy = "" } = datos;
  // An open session takes precedence; without one, the rows of filasTabla are wrapped so that the
  // builders read both sources in the same way.
  const lectura = sesion ?? sesionDeFilas(filasTabla);
  const libro = new Libro();
  const { ocultarMarcaSoftware } = datos;
  // Has to run before the builders, because the sheet headers copy the company, subtitle and logo
  // from the book as they are written. membrete goes after the spread to replace the one in datos,
  // and || makes an empty string fall back to the project's letterhead too.
  fijarIdentidadLibro(libro, {
    ...datos,
    membrete: datos.membrete || membreteDocumento(proyectoDe(lectura), { ocultarMarcaSoftware }),
  });
  const contexto = { libro, lectura, sesion, ident, np, tipos, metrados, opciones, hoy, resultado: () => r };
  // The builder travels as a function and bytesDelLibro runs it. No await may be placed above this
  // call, or the work could change between the request and the reading.
  return bytesDelLibro(libro, () => CONSTRUCTORES[vista](contexto));
}
