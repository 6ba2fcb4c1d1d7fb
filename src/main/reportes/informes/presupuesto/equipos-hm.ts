// El costo horario de cada equipo y los parámetros que lo sustentan.
import { f2 } from "../../../../common/formato-num";
import { conImpuesto } from "../../../../common/internacional";
import { simboloMoneda } from "../../../../common/moneda";
import type { ObraSesion } from "../../../db/sesion";
import { proyectoDe } from "../../../servicios/filas";
import { calcularEquipoHm, type FichaHm } from "../../../servicios/presupuesto/equipos-hm-ficha";
import { leerEquiposHm } from "../../../servicios/presupuesto/equipos-hm-guardado";
import { esc, n4 } from "../../pagina";
import { cabecera, celda } from "../../piezas";

const TARIFAS = [
  "Código",
  "Equipo / Maquinaria",
  "HP",
  "Va sin IGV",
  "Ve (h)",
  "Deprec.",
  "Int.+Seg.",
  "Posesión (CP)",
  "Combust.",
  "Lubr.+Filt.",
  "Neumát.",
  "Mant.+Rep.",
  "Operador",
  "Operación (CO)",
];

const METODOLOGIA =
  "Metodología CAPECO / MTC: IMA = ((N+1)·Va + (N−1)·Vr) ÷ (2·N); Depreciación = (Va−Vr) ÷ Ve; Interés y seguros = (IMA × tasa anual) ÷ horas/año; Costo de Posesión (CP) = Depreciación + Interés/Seguros; Costo de Operación (CO) = Combustible + Lubricantes/Filtros + Neumáticos + Mantenimiento/Reparación + Operador incluido; Tarifa HM = CP + CO (sin IGV).";

export function pdfEquiposHm(sesion: ObraSesion): string {
  const equipos = leerEquiposHm(sesion);
  if (equipos.length === 0) return "<p>La obra aún no registra fichas de costo horario de equipos (HM).</p>";
  const moneda = simboloMoneda(proyectoDe(sesion));
  return `<table class="compacta">${cabecera([...TARIFAS, `Tarifa HM (${moneda})`], 2)}<tbody>${equipos.map(filaTarifa).join("")}</tbody></table>
<h2>Parámetros técnicos y sustento por equipo</h2>
<table class="compacta"><thead><tr><th>Código</th><th class="n">Rescate %</th><th class="n">Vida (años × h/año)</th><th class="n">IMA</th><th class="n">Tasa %</th><th>Combustible (consumo × precio)</th><th class="n">Lubr. %</th><th class="n">Mant. %</th><th class="n">Máq. seca</th><th>Fuente / Sustento</th></tr></thead>
<tbody>${equipos.map(ficha => filaParametros(ficha, moneda)).join("")}</tbody></table>
<p class="nota">${conImpuesto(METODOLOGIA)}</p>`;
}

function filaTarifa(ficha: FichaHm): string {
  const c = calcularEquipoHm(ficha);
  const recurso = ficha.recursoCod && ` <small>[Rec: ${esc(ficha.recursoCod)}]</small>`;
  const fuerte = (x: number) => `<b>${f2(x)}</b>`;
  const cifras = [
    ficha.potenciaHp === 0 ? "—" : String(ficha.potenciaHp),
    f2(ficha.valorAdquisicion),
    n4(c.vidaHoras, 0),
    f2(c.depreciacionHm),
    f2(c.interesSeguroHm),
    fuerte(c.posesionHm),
    f2(c.combustibleHm),
    f2(c.lubricantesHm),
    f2(c.neumaticosHm),
    f2(c.mantenimientoHm),
    f2(c.operadorCostoHm),
    fuerte(c.operacionHm),
    fuerte(c.tarifaHm),
  ];
  return `<tr><td>${esc(ficha.codigo)}</td><td>${esc(ficha.nombre)}${recurso}</td>${cifras.map(celda).join("")}</tr>`;
}

function filaParametros(f: FichaHm, moneda: string): string {
  const { ima, tarifaSecaHm } = calcularEquipoHm(f);
  const combustible = `${f.combustibleTipo}: ${f.galHora} × ${moneda} ${f2(f.precioCombustible)}`;
  return `<tr><td>${esc(f.codigo)}</td>${[`${f.rescatePct} %`, `${f.vidaAnios} × ${f.horasAnio}`, f2(ima), `${f.tasaAnualPct} %`].map(celda).join("")}<td>${esc(combustible)}</td>${[`${f.lubricantesPct} %`, `${f.mantenimientoPct} %`, f2(tarifaSecaHm)].map(celda).join("")}<td>${esc(f.fuente || "—")}</td></tr>`;
}
