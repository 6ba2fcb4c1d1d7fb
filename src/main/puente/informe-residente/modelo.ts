// El informe mensual del residente: como documento y como lo muestra su pantalla.

import { SECCIONES } from "@marevia/shared/programa/informe-residente";
import type { ObraSesion } from "../../db/sesion";
import { numero, texto } from "../../servicios/filas";
import { horizonte } from "../../servicios/horizonte";
import { cierresCerrados } from "../../servicios/periodos-cerrados";
import type { PuenteMotor } from "../puente";
import { fechaLarga, type ModeloInforme, num } from "./bloques";
import { type Contexto, contexto, estadoDe, rotuloPeriodo } from "./contexto";
import { esVinculo } from "./fotos";
import { fichaDeObra } from "./secciones/datos-generales";
import { bloquesDe } from "./secciones/index";

/**
 * Only selects fields: the order on the cover is that of the FICHA list, not of this set. The
 * literal types let the compiler reject a field that FICHA does not have.
 */
const PORTADA = new Set(["nombre", "cliente", "contratista", "ubic", "resp", "sup"] as const);

/**
 * Shared by the document and the screen, so both show the same title for the same options.
 */
const tituloDe = ({ opciones }: Contexto): string =>
  `Informe mensual del residente de obra N° ${opciones.numero}`;

interface PedidoInforme {
  hoy: string;
  /** Con las imágenes de las fotos. */
  conBytes: boolean;
}

/**
 * Takes per as it comes, without the range check that vistaInforme makes, so the caller must pass
 * a period the site has. Sections are filtered first and numbered afterwards, which keeps the
 * numbers consecutive. The site name falls back to the session's name when the project has none.
 */
export function armarInforme(
  sesion: ObraSesion,
  motor: PuenteMotor,
  per: number,
  { hoy, conBytes }: PedidoInforme,
): ModeloInforme & { numero: string } {
  // One context serves the title, the cover and every section, so they all speak of the same
  // period and date.
  const c = contexto(sesion, motor, per, hoy);
  return {
    per,
    numero: c.opciones.numero,
    titulo: tituloDe(c),
    subtitulo: rotuloPeriodo(c),
    obra: c.txt("nombre") || sesion.nombre,
    portada: [...fichaDeObra(c, PORTADA), ["Fecha del informe", fechaLarga(c.opciones.fecha) || "—"]],
    indice: c.opciones.indice,
    secciones: SECCIONES.filter(({ clave }) => estadoDe(c, clave).incluir).map(({ clave, titulo }, i) => ({
      clave,
      num: i + 1,
      titulo,
      bloques: bloquesDe(c, clave, conBytes),
    })),
  };
}

// ——— La pantalla ———

function seccionesPantalla(c: Contexto) {
  // Counts only the included sections. If the third of four is left out, the numbers are 1, 2,
  // null, 3, which match those of the document.
  let ultima = 0;
  return SECCIONES.map(({ clave, titulo, tipo }) => {
    // Renamed to escrito because texto is already the imported function.
    const { incluir, texto: escrito, tabla } = estadoDe(c, clave);
    return {
      clave,
      num: incluir ? ++ultima : null,
      titulo,
      tipo,
      incluir,
      texto: escrito,
      tabla,
      bloques: bloquesDe(c, clave, false),
      conContenido: escrito.trim() !== "" || tabla.flat().some(celda => celda.trim() !== ""),
    };
  });
}

export function vistaInforme(sesion: ObraSesion, motor: PuenteMotor, pedido: unknown, hoy: string) {
  const actual = motor.resultado();
  // The request arrives untyped, so it must prove to be a whole number between 1 and the horizon;
  // NaN, 2.5 and "2" all fail here.
  const delHorizonte =
    typeof pedido === "number" && Number.isInteger(pedido) && pedido >= 1 && pedido <= horizonte(actual);
  // The || covers both a missing cut-off and a cut-off of 0, since periods start at 1.
  const per = delHorizonte ? pedido : numero(actual.config.corte) || 1;
  const c = contexto(sesion, motor, per, hoy);
  const cerrados = cierresCerrados(sesion);
  const { periodo } = c;
  // A recorded closure wins over the state that the calendar gives.
  const estadoPeriodo = (n: number, estado = "") => (cerrados.has(n) ? "Cerrado" : estado);
  // The period list reaches per even beyond the contract's np: with np 6 and per 8 it takes eight
  // entries, so the chosen month can be selected. Items with a null or zero quantity in the period
  // are left out of partidasPeriodo.
  return {
    per,
    periodos: actual.calendario
      .slice(0, Math.max(numero(actual.config.np) ?? 0, per))
      .map(({ per: n, mes, estado, ini, fin }) => ({
        per: n,
        mes,
        estado: estadoPeriodo(n, estado),
        ini,
        fin,
      })),
    periodo: {
      per,
      mes: periodo?.mes ?? "",
      estado: estadoPeriodo(per, periodo?.estado),
      ini: periodo?.ini ?? null,
      fin: periodo?.fin ?? null,
      cerrado: c.cerrado,
      fechaCierre: c.fechaCierre,
    },
    titulo: tituloDe(c),
    opciones: c.opciones,
    secciones: seccionesPantalla(c),
    // Las de la galería las muestran también otros documentos.
    fotos: c.fotos.map(foto => ({ ...foto, compartida: esVinculo(sesion, foto.id) })),
    bitacora: c.bitacora.map(({ id, ref, fecha, frente, tipo, hechos, accion, estado, incluida }) => ({
      ...{ id, ref, fecha, frente, tipo, hechos, accion, estado, incluida },
    })),
    partidasPeriodo: c.r.valorizacion.lineas
      .filter(({ cant_act }) => numero(cant_act))
      .map(({ cod, item, desc, und, cant_act }) => ({ cod, item, desc, und, cant: num(cant_act) })),
    residente: texto(c.proyecto.resp),
    supervisor: texto(c.proyecto.sup),
  };
}
