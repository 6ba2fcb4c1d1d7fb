// Los ensayos y protocolos del período de corte.
import type { ResultadoMotor } from "@marevia/engine/tipos";
import { fechaPe } from "@marevia/shared/norma/plazos-habiles";
import { cita } from "@marevia/shared/norma/regimen";
import { ensayosDelPeriodo } from "../../../servicios/ejecucion/calidad";
import { ambitoValorizacion } from "../../../servicios/ejecucion/valorizaciones-independientes-ambito";
import { type Lectura, numero, proyectoDe } from "../../../servicios/filas";
import { plural } from "../../../servicios/item-control";
import { columnas, lista } from "../../lista";
import { esc } from "../../pagina";

/**
 * Builds the HTML of the quality report for the period in r.config.corte. The trials are read
 * through sesion, narrowed to the partidas of the valuation when bloque gives a scope, and either
 * listed through COLUMNAS or replaced by a sentence saying there are none. Both outcomes share the
 * same heading, and the closing sentence counts the rows just listed.
 */
type Ensayo = ReturnType<typeof ensayosDelPeriodo>[number];

const COLUMNAS = columnas<Ensayo>(
  ["Fecha", ({ fecha }) => fechaPe(fecha)],
  ["Partida", ({ par }) => par],
  ["Elemento", ({ elemento }) => elemento],
  ["Ensayo o protocolo", ({ tipo }) => tipo],
  ["Norma", ({ norma }) => norma],
  ["Resultado", ({ resultado }) => resultado],
  ["Conformidad", ({ conforme }) => conforme],
  ["Laboratorio", ({ lab }) => lab],
  ["Certificado", ({ certificado }) => certificado],
);

export function pdfCalidad(sesion: Lectura, r: ResultadoMotor, bloque?: unknown): string {
  // Periods count from 1 and the calendar array from 0, so period 3 reads calendario[2]. A period
  // outside the calendar leaves the month blank.
  const per = numero(r.config.corte) ?? 1;
  const mes = r.calendario[per - 1]?.mes ?? "";
  const ambito = ambitoValorizacion(sesion, r, bloque);
  // Without a scope the optional call gives undefined, which is not null, so nothing is dropped.
  // With one, only partidas answered with null go.
  const ensayos = ensayosDelPeriodo(sesion, per).filter(({ par }) => ambito?.deLaPartida(par) !== null);
  const cabeza = `<div class="sub">${esc(`Valorización N° ${per} · ${mes}`)}</div>`;
  if (ensayos.length === 0) {
    const cuales = ambito ? "de las partidas de esta valorización" : "registrados";
    return `${cabeza}<p>No hay ensayos ni protocolos ${cuales} en el período.</p>`;
  }
  // The empty case has already returned, so n is at least 1 here.
  const [n, noConformes] = [
    ensayos.length,
    ensayos.filter(({ conforme }) => conforme === "No conforme").length,
  ];
  const observados = noConformes > 0 ? `; ${noConformes} no conforme${plural(noConformes)}` : "";
  const directiva = " (Directiva 018-2025-OECE-CD)";
  return `${cabeza}${lista(COLUMNAS, ensayos)}
<p>${n} control${n > 1 ? "es" : ""} en el período${observados}. Adjunte los certificados al expediente${cita(proyectoDe(sesion), directiva, directiva, "")}.</p>`;
}
